#include "zemfilesdk/core/class_defaults_p.h"

#include <utility>

#include "zemfilesdk/core/class_id_info.h"
#include "zemfilesdk/property/property_page_p.h"

namespace zemsdk_vq_infra {

static thread_local KZemNewClassDefaults* tInnermost = nullptr;

KZemNewClassDefaults::KZemNewClassDefaults(const kZemClassId& classId)
    : mClassId(classId), mRoot(KZemPropertyHandle::Create(classId.GetName(), eZemNone)),
      mOuter(std::exchange(tInnermost, this))
{
}

KZemNewClassDefaults::~KZemNewClassDefaults()
{
    tInnermost = mOuter;
    if (mRoot.Valid()) mRoot.GetPage()->DestroyWhenUnused();
}

void KZemNewClassDefaults::Publish()
{
    const KZemClassPageLock lock(KZemClassPageMutex());
    KZemPropertyHandle& root = kZemClassId(mClassId).GetClassIdInfo()->mClassDefaultRoot;
    if (!root.Valid()) root = std::exchange(mRoot, KZemPropertyHandle());
}

KZemPropertyHandle* KZemNewClassDefaults::Find(const kZemClassId& classId)
{
    KZemNewClassDefaults* defaults = tInnermost;
    while (defaults && !(defaults->mClassId == classId && defaults->mRoot.Valid()))
        defaults = defaults->mOuter;
    return defaults ? &defaults->mRoot : nullptr;
}

KZemPropertyHandle KZemInheritClassDefaults(const kZemClassId& classId)
{
    const KZemClassIdInfo* info = classId.GetClassIdInfo();
    // A class that isn't registered has no defaults, so return the root of an empty page.
    if (!info) return KZemPropertyHandle::Create();
    const KZemClassPageLock lock(KZemClassPageMutex());
    KZemPropertyPage* page = info->mClassDefaultRoot.GetPage();
    if (!page) {
        const KZemPropertyHandle* unfinished = KZemNewClassDefaults::Find(classId);
        if (!unfinished) return KZemPropertyHandle();
        page = unfinished->GetPage();
    }
    return KZemPropertyHandle(KZemClassPage::CreateInstance(*page));
}

void KZemDestroyUnusedDefaults(const kZemClassId& classId)
{
    KZemClassIdInfo* info = kZemClassId(classId).GetClassIdInfo();
    if (!info) return;
    const KZemClassPageLock lock(KZemClassPageMutex());
    // Check the number of objects again: another thread may have created one since the caller checked it.
    if (info->mInstanceCount > 0 || !info->mClassDefaultRoot.Valid()) return;
    info->mClassDefaultRoot.Destroy();
    info->mClassDefaultRoot = KZemPropertyHandle();
}

}  // namespace zemsdk_vq_infra
