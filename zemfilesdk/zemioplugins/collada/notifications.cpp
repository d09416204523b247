#include "zemfilesdk/zemioplugins/collada/notifications_p.h"

#include <algorithm>
#include <string>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/user_notification.h"

namespace zemsdk_vq_infra {

namespace {

void Notify(KZemSdkManager& manager, const KString& text)
{
    if (KZemUserNotification* notification = manager.GetUserNotification())
        notification->AddDetail(KZemUserNotification::eReadingOrWritingFile, text);
}

}  // namespace

void DaeNotifyError(KZemSdkManager& manager, const KString& text)
{
    Notify(manager, KString("ERROR: ") + text);
}

void DaeNotifyWarning(KZemSdkManager& manager, const KString& text)
{
    Notify(manager, KString("Warning: ") + text);
}

void DaeAddToMessage(KString& message, const KString& text)
{
    // Limit the length of the message. A damaged file can cause thousands of lines that aren't similar.
    constexpr size_t kMaxMessageLength = 16 * 1024;
    if (message.GetLen() > kMaxMessageLength) return;
    const std::string line = text.Buffer();
    size_t end = line.find_first_of("(\"0123456789");
    for (const char* start : {": ", " node ", " Node "}) end = std::min(end, line.find(start));
    const std::string known = std::string("\n") + message.Buffer();
    if (known.find("\n" + line.substr(0, end)) != std::string::npos) return;
    message += text;
    if (line.empty() || line.back() != '\n') message += "\n";
}

}  // namespace zemsdk_vq_infra
