#include "zemfilesdk/platform/notice.h"

#include <atomic>
#include <climits>
#include <string>

#include <poll.h>
#include <unistd.h>

namespace zemsdk_vq_infra::platform {

namespace {

void WriteNotice(const char* caption, const char* text)
{
    std::string line = std::string(caption) + ": " + text;
    // Truncate long lines: a pipe that is ready accepts PIPE_BUF bytes without blocking, but not always more.
    if (line.size() > PIPE_BUF - 1) line.resize(PIPE_BUF - 1);
    for (char& letter : line) {
        const auto code = static_cast<unsigned char>(letter);
        if (code < 0x20 || code == 0x7F) letter = ' ';
    }
    line += '\n';
    pollfd ready{STDERR_FILENO, POLLOUT, 0};
    if (poll(&ready, 1, 0) != 1 || ready.revents != POLLOUT) return;
    if (write(STDERR_FILENO, line.data(), line.size()) < 0) return;
}

std::atomic<NoticeFunction> gNotice{&WriteNotice};

}  // namespace

void ShowNotice(const char* caption, const char* text)
{
    gNotice.load()(caption != nullptr ? caption : "", text != nullptr ? text : "");
}

NoticeFunction ReplaceNotice(NoticeFunction function)
{
    return gNotice.exchange(function != nullptr ? function : &WriteNotice);
}

}  // namespace zemsdk_vq_infra::platform
