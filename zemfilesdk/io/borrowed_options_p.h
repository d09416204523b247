#pragma once

#include <initializer_list>
#include <optional>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Options of all exports that are others for a while. What the host chooses in the meantime stays.
class ZEMSDK_API KZemBorrowedOptions {
public:
    KZemBorrowedOptions() = default;
    KZemBorrowedOptions(const KZemBorrowedOptions&) = delete;
    KZemBorrowedOptions& operator=(const KZemBorrowedOptions&) = delete;
    ~KZemBorrowedOptions();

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

}  // namespace zemsdk_vq_infra
