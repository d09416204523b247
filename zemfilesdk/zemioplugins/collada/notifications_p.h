#pragma once

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

// What the reader and the writer tell the manager's user notification, if it has one.

void DaeNotifyError(KZemSdkManager& manager, const KString& text);
void DaeNotifyWarning(KZemSdkManager& manager, const KString& text);

/// Adds a line to the message of a reader or writer, unless it has one of that kind. Texts of a kind are
/// alike up to the first name or number in them.
void DaeAddToMessage(KString& message, const KString& text);

}  // namespace zemsdk_vq_infra
