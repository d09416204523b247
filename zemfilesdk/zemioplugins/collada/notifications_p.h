#pragma once

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

// `DaeNotifyError` and `DaeNotifyWarning` add `text` to the user notification of the SDK manager, if it has
// one.

void DaeNotifyError(KZemSdkManager& manager, const KString& text);
void DaeNotifyWarning(KZemSdkManager& manager, const KString& text);

/// Adds `text` to the message of a reader or writer, unless the message already contains a similar line. This
/// keeps the message short if the same problem occurs many times.
///
/// Two lines are similar if they are equal up to the first name or number.
void DaeAddToMessage(KString& message, const KString& text);

}  // namespace zemsdk_vq_infra
