#pragma once

#include <functional>
#include <string>

#include "zemfilesdk/fileio/engine.h"

namespace zemsdk_vq_infra {

enum ESceneForm { eBinaryScene, eEncryptedScene, eAsciiScene };

/// Writes a scene file in memory and returns its bytes. `write` adds the records of the main section. The
/// test fails if `WalkRecords` can't parse the file.
std::string WriteScene(const std::function<void(KZem&)>& write, ESceneForm form = eBinaryScene,
                       KZemFileHeaderInfo* info = nullptr);

/// Returns the bytes of a scene that was saved by an earlier version of the library.
std::string ReadStoredScene(const std::string& name);

/// Parses a scene file with a Python program that doesn't use the library, and returns the records as text.
/// The test fails if the program finds an error. Encrypted files are decrypted first.
std::string WalkRecords(const std::string& scene, bool encrypted = false);

/// Decrypts a scene. The key is stored in the file itself, after the records of the header.
std::string Decipher(std::string scene);

}  // namespace zemsdk_vq_infra
