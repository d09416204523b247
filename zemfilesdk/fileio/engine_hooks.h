#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemWriter;
class KZemXRefManager;

/// Functions of higher layers that the file engine calls. The engine can't include headers of these layers,
/// so the layers store pointers to their functions here.
struct KZemEngineHooks {
    bool (*mIsGenuine)(KZemWriter& writer) = nullptr;
    /// Returns the URL of the XRef project `project`: the folder that was added to `manager` under this name.
    /// Returns null if there is no such folder.
    const char* (*mGetXRefProjectUrl)(const KZemXRefManager& manager, const char* project) = nullptr;

    /// Whether `writer` belongs to the library, and not to a plug-in. Returns true if `mIsGenuine` is null.
    bool IsGenuine(KZemWriter& writer) const { return !mIsGenuine || mIsGenuine(writer); }

    /// Returns the result of `mGetXRefProjectUrl`, or null if no function is set. If the result is null, the
    /// engine chooses another folder for media.
    const char* GetXRefProjectUrl(const KZemXRefManager& manager, const char* project) const
    {
        return mGetXRefProjectUrl ? mGetXRefProjectUrl(manager, project) : nullptr;
    }
};

extern ZEMSDK_API KZemEngineHooks gZemEngineHooks;

}  // namespace zemsdk_vq_infra
