#pragma once

#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Options of all exports that are others for a while. What the host chooses in the meantime stays.
class ZEMSDK_API KZemOptionOverride {
public:
    KZemOptionOverride() = default;
    KZemOptionOverride(const KZemOptionOverride&) = delete;
    KZemOptionOverride& operator=(const KZemOptionOverride&) = delete;
    ~KZemOptionOverride();

    void Set(const char* path, bool value);
    /// Replaces the list of properties whose files aren't embedded.
    void SkipOnly(std::initializer_list<const char*> names);

    /// Whether that list names any.
    static bool IsAnySkipped();

private:
    struct KSwitch {
        const char* mPath;
        bool mValue;
        bool mWasChosen;
    };

    struct KSkipped {
        KString mChild;
        /// None where there was no such child.
        std::optional<KString> mText;
        KString mGivenText;
    };

    std::vector<KSwitch> mSwitches;
    std::vector<KSkipped> mSkipped;
};

/// Export options that only this thread sees, until the object is destroyed. If the host sets such an option
/// in this thread meanwhile, the host's value holds.
class ZEMSDK_API KZemThreadOptions {
public:
    KZemThreadOptions();
    KZemThreadOptions(const KZemThreadOptions&) = delete;
    KZemThreadOptions& operator=(const KZemThreadOptions&) = delete;
    ~KZemThreadOptions();

    void Set(const char* path, bool value) { mSwitches[path] = value; }
    /// Replaces the list of properties whose files aren't embedded.
    void SkipOnly(std::initializer_list<const char*> names) { mSkipped = names; }

    /// Returns null if the thread has no value of its own for the option.
    static const bool* Find(const char* path);
    /// Removes the thread's own value for the option.
    static void Forget(const char* path);
    /// Returns null if the thread uses the host's list.
    static const std::vector<const char*>* GetSkipped();

private:
    std::map<std::string, bool, std::less<>> mSwitches;
    std::optional<std::vector<const char*>> mSkipped;
    KZemThreadOptions* const mPrevious;
};

}  // namespace zemsdk_vq_infra
