#include "zemfilesdk/shading/ui/localization.h"

#include <cstring>
#include <iterator>

#include "zemfilesdk/shading/ui/localization_p.h"

namespace zemsdk_vq_infra {

namespace {

bool IsEmpty(const char* text)
{
    return !text || !*text;
}

}  // namespace

const char* KZemLocalizationPrivate::Keep(const char* text)
{
    if (IsEmpty(text)) return "";
    const auto known = mPool.find(text);
    if (known != mPool.end()) return known->data();
    const size_t size = std::strlen(text) + 1;
    const auto* copy = static_cast<char*>(std::memcpy(mMemory.allocate(size, 1), text, size));
    return mPool.emplace(copy, size - 1).first->data();
}

const KZemLocalizationPrivate::KEntry* KZemLocalizationPrivate::Find(const char* id) const
{
    if (IsEmpty(id)) return nullptr;
    const auto found = mEntries.find(id);
    return found != mEntries.end() ? &found->second : nullptr;
}

KZemLocalization::KZemLocalization(const char* localeName)
    : mPrivate(std::make_unique<KZemLocalizationPrivate>(localeName))
{
}

KZemLocalization::~KZemLocalization() = default;

KZemLocalization* KZemLocalization::Create(const char* localeName)
{
    return new KZemLocalization(localeName);
}

const KString& KZemLocalization::GetLocaleName() const
{
    return mPrivate->mLocaleName;
}

void KZemLocalization::AddLocalizedMessage(const char* id, const char* source, const char* target)
{
    const char* key = IsEmpty(id) ? source : id;
    if (!target || IsEmpty(key)) return;
    key = mPrivate->Keep(key);
    const KZemLocalizationPrivate::KEntry entry = {key, mPrivate->Keep(source), mPrivate->Keep(target)};
    // Passing the end as a hint makes this fast for texts from files, which are usually sorted by id.
    mPrivate->mEntries.insert_or_assign(mPrivate->mEntries.end(), key, entry);
}

const char* KZemLocalization::GetLocalizedMessage(const char* id, const char* defaultText) const
{
    const KZemLocalizationPrivate::KEntry* entry = mPrivate->Find(id);
    return entry ? entry->mTarget : defaultText ? defaultText : id;
}

bool KZemLocalization::HasLocalizedMessage(const char* id) const
{
    return mPrivate->Find(id) != nullptr;
}

int KZemLocalization::GetLocalizedCount() const
{
    return static_cast<int>(mPrivate->mEntries.size());
}

bool KZemLocalization::GetLocalizedMessageByIndex(int index, KString* id, KString* source,
                                                  KString* target) const
{
    if (index < 0 || index >= GetLocalizedCount()) return false;
    const KZemLocalizationPrivate::KEntry& entry = std::next(mPrivate->mEntries.begin(), index)->second;
    if (id) *id = entry.mId;
    if (source) *source = entry.mSource;
    if (target) *target = entry.mTarget;
    return true;
}

}  // namespace zemsdk_vq_infra
