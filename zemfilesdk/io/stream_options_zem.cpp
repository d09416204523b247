#include "zemfilesdk/io/stream_options_zem.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/document_info.h"

namespace zemsdk_vq_infra {

KZemStreamOptionsZem::KZemStreamOptionsZem(KZemSdkManager& manager, const char* name)
    : KZemStreamOptions(manager, name)
{
}

KZemStreamOptionsZem::~KZemStreamOptionsZem() = default;

void KZemStreamOptionsZem::Destruct(bool recursive, bool dependents)
{
    SetDocumentInfo(nullptr);
    KDeleteArrayElements(mTakeInfo);
    KZemStreamOptions::Destruct(recursive, dependents);
}

KZemObject* KZemStreamOptionsZem::Clone(KZemObject* container, ECloneType type) const
{
    KZemObject* made = type == eDeepClone ? KZemStreamOptions::Clone(container, type) : nullptr;
    if (auto* clone = dynamic_cast<KZemStreamOptionsZem*>(made)) {
        clone->SetTakes(mTakeInfo);
        const KZemDocumentInfo* info = GetDocumentInfo();
        if (info) clone->SetDocumentInfo(info->TypedClone(nullptr, eDeepClone));
    }
    return made;
}

void KZemStreamOptionsZem::Reset()
{
    KDeleteArrayElements(mTakeInfo);
    if (KZemDocumentInfo* info = GetDocumentInfo()) DisconnectSrcObject(info);
    mDocumentInfo = nullptr;

    KZemStreamOptions::Reset();
    const bool on = true;
    for (KZemProperty option = GetFirstProperty(); option.IsValid(); option = GetNextProperty(option)) {
        if (option.GetPropertyDataType() == DTBool) option.Set(&on, eZemBool);
    }
}

void KZemStreamOptionsZem::SetTakes(const KArrayTemplate<KZemTakeInfo*>& takes)
{
    // Copy the takes before deleting the old ones, since `takes` can be `mTakeInfo` itself.
    KArrayTemplate<KZemTakeInfo*> copies;
    for (int i = 0; i < takes.GetCount(); ++i) {
        if (takes[i]) copies.Add(new KZemTakeInfo(*takes[i]));
    }
    KDeleteArrayElements(mTakeInfo);
    mTakeInfo = copies;
}

KZemDocumentInfo* KZemStreamOptionsZem::GetDocumentInfo() const
{
    // Check that the scene information still belongs to the options: the manager might have destroyed it, or
    // the host might have disconnected it.
    KZemDocumentInfo* info = mDocumentInfo.Get();
    return IsConnectedSrcObject(info) ? info : nullptr;
}

void KZemStreamOptionsZem::SetDocumentInfo(KZemDocumentInfo* info)
{
    KZemDocumentInfo* old = GetDocumentInfo();
    if (old && old == info) return;
    if (old) old->Destroy();
    mDocumentInfo = info;
    if (info) ConnectSrcObject(info);
}

// The reader's options.

KZEM_BIND_OBJECT(KZemStreamOptionsZemReader);

KZemStreamOptionsZemReader::KZemStreamOptionsZemReader(KZemSdkManager& manager, const char* name)
    : KZemStreamOptionsZem(manager, name)
{
}

KZemStreamOptionsZemReader::~KZemStreamOptionsZemReader() = default;

void KZemStreamOptionsZemReader::Construct(const KZemObject* from)
{
    const auto* options = dynamic_cast<const KZemStreamOptionsZemReader*>(from);
    if (options == from) {
        Construct(options);
    } else {
        KZemObject::Construct(from);
    }
}

void KZemStreamOptionsZemReader::Construct(const KZemStreamOptionsZemReader* from)
{
    KZemObject::Construct(from);
    if (!from) Reset();
}

KZemObject* KZemStreamOptionsZemReader::Clone(KZemObject* container, ECloneType type) const
{
    KZemObject* made = KZemStreamOptionsZem::Clone(container, type);
    if (auto* clone = dynamic_cast<KZemStreamOptionsZemReader*>(made)) {
        clone->mOpeningTake = mOpeningTake;
        clone->mTakeSnapshot = mTakeSnapshot;
    }
    return made;
}

const KZemTakeInfo* KZemStreamOptionsZemReader::FindTake(const char* name) const
{
    for (int i = 0; i < mTakeInfo.GetCount(); ++i) {
        if (mTakeInfo[i]->mName == name) return mTakeInfo[i];
    }
    return nullptr;
}

// The writer's options.

KZEM_BIND_OBJECT(KZemStreamOptionsZemWriter);

KZemStreamOptionsZemWriter::KZemStreamOptionsZemWriter(KZemSdkManager& manager, const char* name)
    : KZemStreamOptionsZem(manager, name)
{
}

KZemStreamOptionsZemWriter::~KZemStreamOptionsZemWriter() = default;

KZemObject* KZemStreamOptionsZemWriter::Clone(KZemObject* container, ECloneType type) const
{
    KZemObject* made = KZemStreamOptionsZem::Clone(container, type);
    if (auto* clone = dynamic_cast<KZemStreamOptionsZemWriter*>(made)) clone->mDefaults = mDefaults;
    return made;
}

void KZemStreamOptionsZemWriter::Construct(const KZemObject* from)
{
    const auto* options = dynamic_cast<const KZemStreamOptionsZemWriter*>(from);
    if (options == from) {
        Construct(options);
    } else {
        KZemObject::Construct(from);
        Reset();
    }
}

void KZemStreamOptionsZemWriter::Construct(const KZemStreamOptionsZemWriter* from)
{
    KZemObject::Construct(from);
    Reset();
}

}  // namespace zemsdk_vq_infra
