#include "tests/fileio/scene_bytes.h"

#include <cstdio>
#include <cstring>

#include "tests/system/program.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/encrypted_file.h"
#include "zemfilesdk/base/memory.h"

namespace zemsdk_vq_infra {

namespace {

constexpr size_t kHeaderSize = 27;
constexpr size_t kNullRecordSize = 13;
constexpr size_t kKeyBlockSize = 160;
constexpr size_t kKeyOffset = 72;

}  // namespace

std::string Decipher(std::string scene)
{
    uint32_t headerEnd = 0;
    std::memcpy(&headerEnd, scene.data() + kHeaderSize, sizeof(headerEnd));
    const size_t keyBlock = headerEnd + kNullRecordSize;
    const size_t start = keyBlock + kKeyBlockSize;
    std::string plain(scene.size() - start, '\0');
    KChainedFile base;
    base.Open(scene.data(), scene.size(), false);
    base.SetPosition(int64_t(start));
    KEncryptedFile cipher(&scene[keyBlock + kKeyOffset], int64_t(start), &base, KChainedFile::eRead, false);
    EXPECT_EQ(cipher.Read(plain.data(), plain.size()), plain.size());
    return scene.substr(0, start) + plain;
}

std::string WriteScene(const std::function<void(KZem&)>& write, ESceneForm form, KZemFileHeaderInfo* info)
{
    KZem file;
    file.Zem7Support(true);
    EXPECT_TRUE(file.ProjectCreate(nullptr, 0, nullptr, form != eAsciiScene, form == eEncryptedScene, info));
    write(file);
    void* block = nullptr;
    uint64_t size = 0;
    EXPECT_TRUE(file.ProjectClose(&block, &size)) << file.GetLastErrorString();
    std::string bytes(static_cast<const char*>(block), size);
    ZemSdkFree(block);
    WalkRecords(bytes, form == eEncryptedScene);
    return bytes;
}

std::string ReadStoredScene(const std::string& name)
{
    std::ifstream file(FILEIO_TESTS "scenes/" + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string WalkRecords(const std::string& scene, bool encrypted)
{
    const TemporaryFolder folder;
    const std::string path = folder.Write("scene.zem", encrypted ? Decipher(scene) : scene);
    const std::string walker = scene[0] == ';' ? "walk_text.py" : "walk_records.py";
    std::vector<std::string> arguments = {path};
    if (encrypted) arguments.push_back("enciphered");
    const ProgramResult result = RunPython(FILEIO_TESTS + walker, arguments);
    EXPECT_EQ(result.exitCode, 0) << result.errors;
    return result.output;
}

}  // namespace zemsdk_vq_infra
