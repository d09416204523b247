#pragma once

#include <cstddef>

/// Ends this process without any clean-up, as if the user had killed it. Call the functions in this header
/// only in the child process of a death test.
[[noreturn]] void KillThisProcess();

/// Ends this process in the same way as soon as it writes a file with more than `size` bytes.
void KillAtFileSize(size_t size);

/// Whether the exit status of a death test means that one of these functions has ended the process.
bool WasKilled(int exitStatus);
