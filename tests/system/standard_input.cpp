#include "tests/system/standard_input.h"

#include <gtest/gtest.h>

#ifdef _WIN32
#include <fcntl.h>
#include <io.h>
#else
#include <unistd.h>
#endif

namespace {

constexpr int kStandardInput = 0;

/// Creates a pipe with space for `size` bytes. `ends[0]` is for reading, and `ends[1]` for writing.
int OpenPipe(int (&ends)[2], [[maybe_unused]] size_t size)
{
#ifdef _WIN32
    return _pipe(ends, unsigned(size), _O_BINARY);
#else
    return pipe(ends);
#endif
}

}  // namespace

StandardInput::StandardInput(const std::string& content) : mBefore(dup(kStandardInput))
{
    int ends[2];
    EXPECT_EQ(OpenPipe(ends, content.size()), 0);
    EXPECT_EQ(size_t(write(ends[1], content.data(), unsigned(content.size()))), content.size());
    close(ends[1]);
    dup2(ends[0], kStandardInput);
    close(ends[0]);
}

StandardInput::~StandardInput()
{
    dup2(mBefore, kStandardInput);
    close(mBefore);
}
