#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Functions that return information about the machine, this process and its user. Strings are empty if the
/// information isn't available.

ZEMSDK_API std::string GetHostName();

/// Gets the major and minor version of Windows or of the Linux kernel. Both are 0 if the version is unknown.
ZEMSDK_API void GetSystemVersion(int& major, int& minor);

ZEMSDK_API int GetProcessorCount();

/// Returns the processors on which this process may run, as a bit mask. On a machine with more than 64
/// processors, the mask contains only the first 64 or, on Windows, those in one processor group.
ZEMSDK_API uint64_t GetProcessMask();

/// Returns the absolute path of the running program.
ZEMSDK_API std::string GetProgramPath();

/// Returns the number of bytes that this process can still allocate.
ZEMSDK_API uint64_t GetFreeMemory();

/// Returns the numbers of the existing serial ports in ascending order. Port 1 is `COM1` on Windows, and
/// `/dev/ttyS0` on Linux.
ZEMSDK_API std::vector<int> GetSerialPorts();

/// Returns the user's home folder.
ZEMSDK_API std::string GetHomeFolder();

/// Returns the folder for the user's settings of this library. The folder might not exist yet.
ZEMSDK_API std::string GetUserConfigFolder();

/// Returns the user's folder for documents.
ZEMSDK_API std::string GetUserDocumentsFolder();

/// Ends a process immediately, or this process if `process` is -1. On Windows, other values of `process` are
/// handles with the right PROCESS_TERMINATE, not ids. On other systems, they are ids. Returns false for 0 and
/// other negative numbers, and if the process can't be ended.
ZEMSDK_API bool EndProcess(int process);

}  // namespace zemsdk_vq_infra::platform
