#include "zemfilesdk/shading/assets/processor.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/collection.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemProcessor);

KZemProcessor::KZemProcessor(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

KZemProcessor::~KZemProcessor() = default;

KZemObject* KZemProcessor::Clone(KZemObject* container, ECloneType type) const
{
    KZemPlug* made = nullptr;
    if (type == eReferenceClone) {
        made = GetZemSdkManager()->CreateClassFrom(GetClassId(), GetName(), this);
    } else if (type == eDeepClone) {
        made = GetZemSdkManager()->CreateClass(GetClassId(), GetName());
    }
    KZemProcessor* clone = KZemObjectBinding<KZemProcessor>::Keep(made);
    if (clone && container) container->ConnectSrcObject(clone);
    return clone;
}

bool KZemProcessor::ProcessCollection(KZemCollection* collection)
{
    if (!collection || !internal_ProcessCollectionBegin(collection)) return false;
    const bool result = internal_ProcessCollection(collection);
    internal_ProcessCollectionEnd(collection);
    return result;
}

bool KZemProcessor::ProcessObject(KZemObject* object)
{
    return internal_ProcessObject(object);
}

bool KZemProcessor::internal_ProcessCollectionBegin(KZemCollection*)
{
    return true;
}

bool KZemProcessor::internal_ProcessCollectionEnd(KZemCollection*)
{
    return true;
}

bool KZemProcessor::internal_ProcessObject(KZemObject*)
{
    return false;
}

bool KZemProcessor::internal_ProcessCollection(KZemCollection* collection)
{
    const int count = collection->GetSrcObjectCount(KZemObject::ClassId);
    for (int i = 0; i < count; ++i) {
        // `internal_ProcessObject` can remove members, so there may no longer be `count` members.
        KZemObject* member = collection->GetSrcObject(KZemObject::ClassId, i);
        if (!member) break;
        internal_ProcessObject(member);
    }
    return true;
}

}  // namespace zemsdk_vq_infra
