#include "zemfilesdk/attributes/character_link.h"

namespace zemsdk_vq_infra {

KZemCharacterLink::KZemCharacterLink(const KZemCharacterLink& other)
{
    *this = other;
}

KZemCharacterLink& KZemCharacterLink::operator=(const KZemCharacterLink& other)
{
    if (this == &other) return *this;
    LinkNode = other.LinkNode;
    TemplateName = other.TemplateName;
    TOffset = other.TOffset;
    ROffset = other.ROffset;
    SOffset = other.SOffset;
    ParentROffset = other.ParentROffset;
    HasRotationSpace = other.HasRotationSpace;
    RotationLimits = other.RotationLimits;
    PreRotation = other.PreRotation;
    PostRotation = other.PostRotation;
    RotationOrder = other.RotationOrder;
    AxisLength = other.AxisLength;
    return *this;
}

void KZemCharacterLink::Reset()
{
    *this = KZemCharacterLink();
    for (KZemProperty* property : {&LinkProperty, &TOffsetProperty, &ROffsetProperty, &SOffsetProperty,
                                   &ParentROffsetProperty, &TemplateNameProperty}) {
        *property = KZemProperty();
    }
}

}  // namespace zemsdk_vq_infra
