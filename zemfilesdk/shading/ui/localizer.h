#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

/// Translates a host's own texts into the language of the manager.
class ZEMSDK_API KZemLocalizer {
public:
    explicit KZemLocalizer(KZemSdkManager& manager) : mManager(manager) {}

    /// The text itself when there is no translation.
    KString Translate(const KString& text) const;

private:
    KZemSdkManager& mManager;
};

}  // namespace zemsdk_vq_infra
