#include "zemfilesdk/io/stream_options.h"

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

namespace {

template <typename T>
void EmptyIf(KZemProperty& option, const KZemDataType& type, const T& empty)
{
    if (option.GetPropertyDataType() == type) option.Set(&empty, KZemTypeOf<T>::value);
}

}  // namespace

KZEM_BIND_OBJECT(KZemStreamOptions);

KZemStreamOptions::KZemStreamOptions(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

KZemStreamOptions::~KZemStreamOptions() = default;

KZemObject* KZemStreamOptions::Clone(KZemObject* container, ECloneType type) const
{
    // Create the clone with `GetClassId`, so that it has the same derived class as this object.
    KZemSdkManager& manager = *GetZemSdkManager();
    KZemPlug* made = type == eReferenceClone ? manager.CreateClassFrom(GetClassId(), GetName(), this)
                     : type == eDeepClone    ? manager.CreateClass(GetClassId(), GetName())
                                             : nullptr;
    auto* clone = dynamic_cast<KZemStreamOptions*>(made);
    if (!clone) {
        if (made) made->Destroy();
        return nullptr;
    }
    if (type == eDeepClone) {
        for (KZemProperty option = GetFirstProperty(); option.IsValid(); option = GetNextProperty(option)) {
            clone->SetOption(option);
        }
    }
    if (container) container->GetRootProperty().ConnectSrcObject(clone);
    return clone;
}

void KZemStreamOptions::Reset()
{
    for (KZemProperty option = GetFirstProperty(); option.IsValid(); option = GetNextProperty(option)) {
        EmptyIf(option, DTBool, false);
        EmptyIf(option, DTInteger, 0);
        EmptyIf(option, DTDouble, 0.0);
        EmptyIf(option, DTFloat, 0.0f);
        EmptyIf(option, DTString, KString());
        EmptyIf(option, DTTime, KTime(0));
    }
}

KZemProperty KZemStreamOptions::GetOption(const char* name) const
{
    KZemProperty option = GetFirstProperty();
    while (option.IsValid() && option.GetName() != name) option = GetNextProperty(option);
    return option;
}

bool KZemStreamOptions::SetOption(KZemProperty option)
{
    KZemProperty own = option.IsValid() ? FindProperty(option.GetName()) : KZemProperty();
    if (!own.IsValid()) return false;
    own.CopyValue(option);
    return true;
}

bool KZemStreamOptions::CopyFrom(const KZemStreamOptions* source)
{
    if (!source) return false;
    KZemProperty from = source->GetFirstProperty();
    for (KZemProperty to = GetFirstProperty(); to.IsValid(); to = GetNextProperty(to)) {
        const bool isSame = from.IsValid() && from.GetPropertyDataType() == to.GetPropertyDataType() &&
                            from.GetName() == to.GetName();
        if (!isSame) return false;
        to.CopyValue(from);
        from = source->GetNextProperty(from);
    }
    return true;
}

}  // namespace zemsdk_vq_infra
