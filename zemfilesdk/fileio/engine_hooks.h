#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemWriter;
class KZemXRefManager;

/// Functions of higher layers that the file engine calls. The engine can't include these layers, so the
/// layers store pointers to their functions here. If a pointer is null, `IsGenuine` or `GetXRefProjectUrl`
/// returns a default value.
struct KZemEngineHooks {
    bool (*mIsGenuine)(KZemWriter& writer) = nullptr;
    /// Returns the URL of the XRef project called `project`, or null if `manager` has no such project.
    const char* (*mGetXRefProjectUrl)(const KZemXRefManager& manager, const char* project) = nullptr;

    /// Whether `writer` belongs to the library, and not to a plug-in. Returns true if `mIsGenuine` is null.
    bool IsGenuine(KZemWriter& writer) const { return !mIsGenuine || mIsGenuine(writer); }

    /// Returns the URL of an XRef project, or null if `manager` has no such project or `mGetXRefProjectUrl`
    /// is null. The engine then chooses another folder for media.
    const char* GetXRefProjectUrl(const KZemXRefManager& manager, const char* project) const
    {
        return mGetXRefProjectUrl ? mGetXRefProjectUrl(manager, project) : nullptr;
    }
};

extern ZEMSDK_API KZemEngineHooks gZemEngineHooks;

}  // namespace zemsdk_vq_infra
