#include "zemfilesdk/shading/binding/binding_table.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemBindingTable);

KZemBindingTable::KZemBindingTable(KZemSdkManager& manager, const char* name)
    : KZemBindingTableBase(manager, name)
{
}

KZemBindingTable::~KZemBindingTable() = default;

bool KZemBindingTable::ConstructProperties(bool forceSet)
{
    using Self = KZemBindingTable;
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&Self::mTargetName>, sTargetName, DTString, sDefaultTargetName},
        {KZemMember<&Self::mTargetType>, sTargetType, DTString, sDefaultTargetType},
        {KZemMember<&Self::mCodeAbsoluteURL>, sCodeAbsoluteURL, DTXRefUri, zemURI(sDefaultCodeAbsoluteURL)},
        {KZemMember<&Self::mCodeRelativeURL>, sCodeRelativeURL, DTXRefUri, zemURI(sDefaultCodeRelativeURL)},
        {KZemMember<&Self::mCodeTAG>, sCodeTAG, DTString, sDefaultCodeTAG},
        {KZemMember<&Self::mDescAbsoluteURL>, sDescAbsoluteURL, DTXRefUri, zemURI(sDefaultDescAbsoluteURL)},
        {KZemMember<&Self::mDescRelativeURL>, sDescRelativeURL, DTXRefUri, zemURI(sDefaultDescRelativeURL)},
        {KZemMember<&Self::mDescTAG>, sDescTAG, DTString, sDefaultDescTAG},
    };
    KZemBindingTableBase::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemBindingTable::Clone(KZemObject* container, ECloneType type) const
{
    return CloneTable(*this, container, type);
}

KZemBindingTable& KZemBindingTable::operator=(const KZemBindingTable& other)
{
    KZemBindingTableBase::operator=(other);
    mTargetName.Set(other.mTargetName.Get());
    mTargetType.Set(other.mTargetType.Get());
    mDescRelativeURL.Set(other.mDescRelativeURL.Get());
    mDescAbsoluteURL.Set(other.mDescAbsoluteURL.Get());
    mDescTAG.Set(other.mDescTAG.Get());
    mCodeRelativeURL.Set(other.mCodeRelativeURL.Get());
    mCodeAbsoluteURL.Set(other.mCodeAbsoluteURL.Get());
    mCodeTAG.Set(other.mCodeTAG.Get());
    return *this;
}

}  // namespace zemsdk_vq_infra
