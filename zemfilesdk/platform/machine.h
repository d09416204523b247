#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// What the system says about the machine and its user. Texts are empty when it says nothing.

ZEMSDK_API std::string GetHostName();

/// The first two numbers of the system's version. Both 0 when unknown.
ZEMSDK_API void GetSystemVersion(int& major, int& minor);

ZEMSDK_API int GetProcessorCount();

/// The processors that this process may run on, the first 64 of them.
ZEMSDK_API uint64_t GetProcessMask();

/// The program's file, with its folder.
ZEMSDK_API std::string GetProgramPath();

/// How many bytes this process can still take.
ZEMSDK_API uint64_t GetFreeMemory();

/// The numbers of the serial ports that exist, ascending. Port 1 is /dev/ttyS0.
ZEMSDK_API std::vector<int> GetSerialPorts();

/// The folder that is this user's own.
ZEMSDK_API std::string GetHomeFolder();

/// Where this library keeps the settings of this user. It may not exist yet.
ZEMSDK_API std::string GetUserConfigFolder();

/// Where this user keeps documents.
ZEMSDK_API std::string GetUserDocumentsFolder();

/// Ends this process (-1) or the one with that id. False for any other number.
ZEMSDK_API bool EndProcess(int process);

}  // namespace zemsdk_vq_infra::platform
