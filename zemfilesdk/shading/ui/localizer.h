#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

/// Translates the host's own texts into the current language of the SDK manager.
class ZEMSDK_API KZemLocalizer {
public:
    explicit KZemLocalizer(KZemSdkManager& manager) : mManager(manager) {}

    /// Returns the translation of the text, or the text itself if there is no translation.
    KString Translate(const KString& text) const;

private:
    KZemSdkManager& mManager;
};

}  // namespace zemsdk_vq_infra
