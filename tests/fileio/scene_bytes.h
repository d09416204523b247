#pragma once

#include <functional>
#include <string>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/fileio/engine.h"

namespace zemsdk_vq_infra {

enum ESceneForm { eBinaryScene, eEncryptedScene, eAsciiScene };

/// A scene file that is written in memory. The main section is open when `write` is called.
inline std::string WriteScene(const std::function<void(KZem&)>& write, ESceneForm form = eBinaryScene,
                              KZemFileHeaderInfo* info = nullptr)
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
    return bytes;
}

/// What a program that knows only the layout finds in a binary scene file. Enciphered ones are deciphered
/// for it.
std::string WalkRecords(const std::string& scene, bool encrypted = false);

}  // namespace zemsdk_vq_infra
