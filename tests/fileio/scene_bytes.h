#pragma once

#include <functional>
#include <string>

#include "zemfilesdk/fileio/engine.h"

namespace zemsdk_vq_infra {

enum ESceneForm { eBinaryScene, eEncryptedScene, eAsciiScene };

/// A scene file that is written in memory, and has passed `WalkRecords`. The main section is open when
/// `write` is called.
std::string WriteScene(const std::function<void(KZem&)>& write, ESceneForm form = eBinaryScene,
                       KZemFileHeaderInfo* info = nullptr);

/// A scene that an earlier version of the library wrote.
std::string ReadStoredScene(const std::string& name);

/// What a program that knows only the layout finds in a scene file; the test fails when that
/// program does. Enciphered files are deciphered for it.
std::string WalkRecords(const std::string& scene, bool encrypted = false);

}  // namespace zemsdk_vq_infra
