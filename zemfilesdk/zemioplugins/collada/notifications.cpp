#include "zemfilesdk/zemioplugins/collada/notifications_p.h"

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

}  // namespace zemsdk_vq_infra
