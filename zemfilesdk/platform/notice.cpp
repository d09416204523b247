#include "zemfilesdk/platform/notice.h"

#include <atomic>

#include "zemfilesdk/platform/notice_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

std::atomic<NoticeFunction> gNotice{&ShowSystemNotice};

}  // namespace

void ShowNotice(const char* caption, const char* text)
{
    gNotice.load()(caption != nullptr ? caption : "", text != nullptr ? text : "");
}

NoticeFunction ReplaceNotice(NoticeFunction function)
{
    return gNotice.exchange(function != nullptr ? function : &ShowSystemNotice);
}

}  // namespace zemsdk_vq_infra::platform
