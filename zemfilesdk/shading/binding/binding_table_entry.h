#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Binds a named source to a named destination. The entry type of each side says what its name stands for;
/// the views of `entry_view.h` read and write both together.
class ZEMSDK_API KZemBindingTableEntry {
public:
    /// Without names, and of the type "ZemUnknownEntry" on both sides.
    KZemBindingTableEntry();

    const char* GetSource() const { return mSource.Buffer(); }
    void SetSource(const char* source) { mSource = source; }
    const char* GetDestination() const { return mDestination.Buffer(); }
    void SetDestination(const char* destination) { mDestination = destination; }

    const char* GetEntryType(bool asSource) const;
    void SetEntryType(const char* type, bool asSource);

    /// The host's own: copies share it, and nothing here reads or frees it.
    void* GetUserDataPtr() { return mUserData; }
    const void* GetUserDataPtr() const { return mUserData; }
    void SetUserDataPtr(void* data) { mUserData = data; }

private:
    KString mSource;
    KString mDestination;
    KString mSourceType;
    KString mDestinationType;
    void* mUserData = nullptr;
};

}  // namespace zemsdk_vq_infra
