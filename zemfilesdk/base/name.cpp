#include "zemfilesdk/base/name.h"

namespace zemsdk_vq_infra {

KName::KName(const char* initialName) : mInitialName(initialName), mCurrentName(initialName) {}

KName::KName(const KName& other) : mInitialName(other.mInitialName), mCurrentName(other.mCurrentName) {}

KName& KName::operator=(const KName& other)
{
    mInitialName = other.mInitialName;
    mCurrentName = other.mCurrentName;
    return *this;
}

void KName::SetInitialName(const char* name)
{
    // The name may be the current one: the initial name is the safe source for both.
    mInitialName = name;
    mCurrentName = mInitialName;
}

void KName::SetCurrentName(const char* name)
{
    mCurrentName = name;
}

void KName::SetNameSpace(const char* nameSpace)
{
    mNameSpace = nameSpace;
}

KArrayTemplate<KString*> KName::GetNameSpaceArray(char separator) const
{
    KArrayTemplate<KString*> parts;
    KString rest(mNameSpace);
    if (rest.IsEmpty()) return parts;
    for (int position; (position = rest.ReverseFind(separator)) >= 0; rest = rest.Left(size_t(position)))
        parts.Add(new KString(rest.Mid(size_t(position) + 1)));
    parts.Add(new KString(rest));
    return parts;
}

}  // namespace zemsdk_vq_infra
