#pragma once

#include <memory>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "tests/temporary_folder.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_data.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/errors.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/memory.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/primitives.h"

namespace chunk_test {

using namespace zemsdk_vq_infra;
using namespace std::string_literals;

using Codes = std::vector<ulongwxs>;

/// Returns the bytes of the values, as a file contains them.
template <class... T>
std::string Bytes(T... values)
{
    return (std::string(reinterpret_cast<const char*>(&values), sizeof values) + ...);
}

inline std::string Header(ulongwxs tag, size_t length)
{
    return Bytes(static_cast<ushortwxs>(tag), static_cast<ulongwxs>(length));
}

inline std::string Chunk(ulongwxs tag, const std::string& content = "")
{
    return Header(tag, content.size() + 6) + content;
}

/// Returns the codes on the error stack, and clears the stack.
inline Codes TakeErrors()
{
    Codes codes;
    for (const ErrorEntrywxs* entry = ReturnErrListwxs(); entry->code != 0; ++entry)
        codes.push_back(entry->code);
    ClearErrListwxs();
    return codes;
}

struct Releaser {
    void operator()(chunkwxs* chunk) const { ReleaseChunkwxs(&chunk); }
};
using Tree = std::unique_ptr<chunkwxs, Releaser>;

inline chunkwxs* Make(ulongwxs tag)
{
    chunkwxs* chunk = nullptr;
    InitChunkAswxs(&chunk, tag);
    return chunk;
}

/// Closes all files after each test. Also fails the test if there are still errors on the error stack. If a
/// test expects errors, it has to remove them, for example with `TakeErrors`.
class ChunkFixture : public testing::Test {
protected:
    void SetUp() override { ClearErrListwxs(); }
    void TearDown() override
    {
        EXPECT_EQ(TakeErrors(), Codes{});
        ReleaseAllFileswxs();
        ClearErrListwxs();
    }

    /// Writes the bytes to a new file, opens this file for reading, and makes it the current file.
    filewxs* Open(const std::string& bytes)
    {
        filewxs* file = OpenFilewxs(mFolder.Write("in" + std::to_string(mFiles++), bytes).c_str(), "rb");
        SetCurrentFilewxs(file);
        return file;
    }

    Tree Load(const std::string& bytes)
    {
        Tree top(Make(NULL_CHUNK));
        top->readindex = Open(bytes)->index;
        ReadChunkHeaderwxs(top.get(), &top->size);
        if (!ftkerrwxs) ReadChunkTreewxs(top.get());
        return top;
    }

    /// Opens a file for writing, makes it the current file, runs `call`, and returns the written bytes.
    template <class Call>
    std::string Written(Call call)
    {
        filewxs* file = OpenFilewxs((mFolder / "out").c_str(), "wb");
        if (file == nullptr) return "not opened";
        SetCurrentFilewxs(file);
        call();
        CloseFilewxs(file);
        return mFolder.Read("out");
    }

    std::string Save(const Tree& tree)
    {
        return Written([&] { WriteChunkwxs(tree.get(), GetCurrentFileIndexwxs()); });
    }

    TemporaryFolder mFolder;
    int mFiles = 0;
};

}  // namespace chunk_test
