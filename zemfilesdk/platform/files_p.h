#pragma once

#include <cstdio>
#include <string>

namespace zemsdk_vq_infra::platform {

class Descriptor;

/// Letters and digits that make a name nobody else's; always as many.
std::string GetUniqueSuffix();

/// True also where the file system has no such operation.
bool Sync(int file);

/// As `CopyContent`.
bool CopyBytes(FILE* from, int to);

/// Opens what a replacement of this process is writing under that name, by the flags of `open`, in the folder
/// that it holds. Nothing is open afterwards when something else has taken the name. False when no
/// replacement has it.
bool OpenHeld(const std::string& nativeName, int flags, Descriptor& file);

}  // namespace zemsdk_vq_infra::platform
