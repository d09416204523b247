#pragma once

#include <cstdio>

namespace zemsdk_vq_infra::platform {

/// Locks a stream for the calling thread, until the end of the scope. `ReadCharacter` is then faster than
/// `getc`, which locks the stream for each character.
class StreamLock {
public:
    explicit StreamLock(FILE* stream);
    ~StreamLock();
    StreamLock(const StreamLock&) = delete;
    StreamLock& operator=(const StreamLock&) = delete;

    /// Reads a character like `getc`.
    int ReadCharacter();

private:
    FILE* mStream;
};

}  // namespace zemsdk_vq_infra::platform
