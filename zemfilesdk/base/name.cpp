#include "zemfilesdk/base/name.h"

#include <new>
#include <string_view>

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
    // Don't use `name` after the first assignment: it can point to the old characters of `mInitialName`,
    // which this assignment replaces.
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
    std::string_view rest = GetNameSpace();
    for (bool more = !rest.empty(); more;) {
        const size_t position = rest.rfind(separator);
        more = position != std::string_view::npos;
        const std::string_view text = rest.substr(more ? position + 1 : 0);
        KString* part = new KString(text.data(), text.size());
        if (parts.Add(part) < 0) {
            delete part;
            KDeleteArrayElements(parts);
            throw std::bad_alloc();
        }
        rest = rest.substr(0, position);
    }
    return parts;
}

}  // namespace zemsdk_vq_infra
