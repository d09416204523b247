#pragma once

#include <cstddef>

/// Returns the size of a block that was allocated with `malloc` or `new`. It can be larger than requested.
size_t GetBlockSize(void* block);

/// Returns the number of allocated bytes in this process. The result is always the same if another allocator
/// replaces `malloc`.
double GetHeapInUse();

/// Makes the library use the `operator new` and `operator delete` that this program defines. On Linux, this
/// is always the case, and the function does nothing.
void ShareOperatorNewWithLibrary();
