#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The name of an object. It consists of an initial name, a current name and a namespace.
///
/// Writers whose format restricts names change the current name, and restore it afterwards.
class ZEMSDK_API KName {
public:
    KName(const char* initialName = "");

    /// Copies the initial name and the current name, but not the namespace.
    KName(const KName& other);
    KName& operator=(const KName& other);

    /// Sets both the initial name and the current name.
    void SetInitialName(const char* name);
    void SetCurrentName(const char* name);
    void SetNameSpace(const char* nameSpace);

    const char* GetInitialName() const { return mInitialName.Buffer(); }
    const char* GetCurrentName() const { return mCurrentName.Buffer(); }
    const char* GetNameSpace() const { return mNameSpace.Buffer(); }

    /// Returns true if the current name equals the initial name, and false if they differ. This is the
    /// opposite of what the function's name suggests.
    bool IsRenamed() const { return mCurrentName == mInitialName; }

    /// Splits the namespace at `separator`, and returns its parts, innermost first. For "a:b:c", these are
    /// "c", "b" and "a". The caller has to delete the strings.
    KArrayTemplate<KString*> GetNameSpaceArray(char separator) const;

private:
    KString mInitialName;
    KString mCurrentName;
    KString mNameSpace;
};

}  // namespace zemsdk_vq_infra
