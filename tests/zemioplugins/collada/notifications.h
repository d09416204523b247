#pragma once

#include <string>
#include <vector>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/accumulator_entry.h"
#include "zemfilesdk/io/user_notification.h"

namespace zemsdk_vq_infra {

/// Returns the errors and warnings that readers and writers have reported so far.
inline std::vector<std::string> ListNotifications(KZemSdkManager& manager)
{
    std::vector<std::string> messages;
    const auto* entry = manager.GetUserNotification()->GetEntry(KZemUserNotification::eReadingOrWritingFile);
    for (int i = 0; entry && i < entry->GetDetailsCount(); ++i)
        messages.push_back(entry->GetDetail(i)->Buffer());
    return messages;
}

}  // namespace zemsdk_vq_infra
