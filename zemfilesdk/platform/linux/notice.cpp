#include "zemfilesdk/platform/notice.h"

#include <cerrno>
#include <climits>
#include <string>
#include <system_error>

#include <poll.h>
#include <unistd.h>

#include "zemfilesdk/platform/notice_p.h"

namespace zemsdk_vq_infra::platform {

void ShowSystemNotice(const char* caption, const char* text)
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

std::string GetLastErrorText()
{
    return std::generic_category().message(errno);
}

}  // namespace zemsdk_vq_infra::platform
