#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Binds a source to a destination in a binding table. Each of these two sides has a name and an entry type,
/// which defines what the name refers to. The views in `entry_view.h` read and write the name and the entry
/// type together.
class ZEMSDK_API KZemBindingTableEntry {
public:
    /// Creates an entry with empty names and with the entry type "ZemUnknownEntry" on both sides.
    KZemBindingTableEntry();

    const char* GetSource() const { return mSource.Buffer(); }
    void SetSource(const char* source) { mSource = source; }
    const char* GetDestination() const { return mDestination.Buffer(); }
    void SetDestination(const char* destination) { mDestination = destination; }

    const char* GetEntryType(bool asSource) const;
    void SetEntryType(const char* type, bool asSource);

    /// A pointer for the host. The library doesn't use it, but copies it with the entry.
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
