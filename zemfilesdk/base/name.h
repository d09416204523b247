#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The name of an object: as first given, as it is now, and the name space around it.
///
/// A writer whose format allows fewer names changes the current name and sets it back afterwards.
class ZEMSDK_API KName {
public:
    KName(const char* initialName = "");

    /// Copies take both names; the name space belongs to the place, not to the name.
    KName(const KName& other);
    KName& operator=(const KName& other);

    /// Sets the current name too.
    void SetInitialName(const char* name);
    void SetCurrentName(const char* name);
    void SetNameSpace(const char* nameSpace);

    const char* GetInitialName() const { return mInitialName.Buffer(); }
    const char* GetCurrentName() const { return mCurrentName.Buffer(); }
    const char* GetNameSpace() const { return mNameSpace.Buffer(); }

    /// Mind the sense: true while the current name still equals the initial one, false once they differ.
    bool IsRenamed() const { return mCurrentName == mInitialName; }

    /// The parts of the name space, innermost first: "a:b:c" gives "c", "b", "a". The caller deletes them.
    KArrayTemplate<KString*> GetNameSpaceArray(char separator) const;

private:
    KString mInitialName;
    KString mCurrentName;
    KString mNameSpace;
};

}  // namespace zemsdk_vq_infra
