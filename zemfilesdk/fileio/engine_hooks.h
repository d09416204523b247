#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemWriter;
class KZemXRefManager;

/// What the file engine asks of the layers above it. They set these before the first project; while one is
/// null, its default answer holds.
struct KZemEngineHooks {
    bool (*mIsGenuine)(KZemWriter& writer) = nullptr;
    /// Null when the manager has no project of that name.
    const char* (*mGetXRefProjectUrl)(const KZemXRefManager& manager, const char* project) = nullptr;

    /// Whether the writer belongs to the library, and not to a plug-in. True by default.
    bool IsGenuine(KZemWriter& writer) const { return !mIsGenuine || mIsGenuine(writer); }

    /// Null by default: the engine then looks for another folder.
    const char* GetXRefProjectUrl(const KZemXRefManager& manager, const char* project) const
    {
        return mGetXRefProjectUrl ? mGetXRefProjectUrl(manager, project) : nullptr;
    }
};

extern ZEMSDK_API KZemEngineHooks gZemEngineHooks;

}  // namespace zemsdk_vq_infra
