#include "zemfilesdk/shading/materials/surface_material.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"
#include "zemfilesdk/math/color.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemSurfaceMaterial);

const char* const KZemSurfaceMaterial::sShadingModel = "ShadingModel";
const char* const KZemSurfaceMaterial::sMultiLayer = "MultiLayer";
const char* const KZemSurfaceMaterial::sEmissive = "EmissiveColor";
const char* const KZemSurfaceMaterial::sEmissiveFactor = "EmissiveFactor";
const char* const KZemSurfaceMaterial::sAmbient = "AmbientColor";
const char* const KZemSurfaceMaterial::sAmbientFactor = "AmbientFactor";
const char* const KZemSurfaceMaterial::sDiffuse = "DiffuseColor";
const char* const KZemSurfaceMaterial::sDiffuseFactor = "DiffuseFactor";
const char* const KZemSurfaceMaterial::sBump = "Bump";
const char* const KZemSurfaceMaterial::sNormalMap = "NormalMap";
const char* const KZemSurfaceMaterial::sBumpFactor = "BumpFactor";
const char* const KZemSurfaceMaterial::sTransparentColor = "TransparentColor";
const char* const KZemSurfaceMaterial::sTransparencyFactor = "TransparencyFactor";
const char* const KZemSurfaceMaterial::sDisplacementColor = "DisplacementColor";
const char* const KZemSurfaceMaterial::sDisplacementFactor = "DisplacementFactor";
const char* const KZemSurfaceMaterial::sSpecular = "SpecularColor";
const char* const KZemSurfaceMaterial::sSpecularFactor = "SpecularFactor";
const char* const KZemSurfaceMaterial::sShininess = "ShininessExponent";
const char* const KZemSurfaceMaterial::sReflection = "ReflectionColor";
const char* const KZemSurfaceMaterial::sReflectionFactor = "ReflectionFactor";

const char* KZemSurfaceMaterial::sShadingModelDefault = "Unknown";
bool KZemSurfaceMaterial::sMultiLayerDefault = false;

KZemSurfaceMaterial::KZemSurfaceMaterial(KZemSdkManager& manager, const char* name)
    : KZemShadingObject(manager, name)
{
}

KZemSurfaceMaterial::~KZemSurfaceMaterial() = default;

bool KZemSurfaceMaterial::ConstructProperties(bool forceSet)
{
    // The table isn't static, because hosts can change the default values.
    const KZemPropertyTable table = {
        {KZemMember<&KZemSurfaceMaterial::mShadingModel>, sShadingModel, DTString, sShadingModelDefault},
        {KZemMember<&KZemSurfaceMaterial::mMultiLayer>, sMultiLayer, DTBool, sMultiLayerDefault},
    };
    KZemShadingObject::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemSurfaceMaterial::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemSurfaceMaterial>::Clone(*this, container, type);
}

KZemSurfaceMaterial& KZemSurfaceMaterial::operator=(const KZemSurfaceMaterial& other)
{
    const KZemNotificationBatch changes;
    if (this != &other) {
        CopyPropertiesFrom(other);
        // Copy the animation after the properties, because setting a property would change its copied
        // animation curves.
        KZemShadingObject::operator=(other);
    }
    return *this;
}

bool KZemSurfaceMaterial::operator==(const KZemSurfaceMaterial& other) const
{
    for (KZemProperty own = GetFirstProperty(); own.IsValid(); own = GetNextProperty(own)) {
        const KZemProperty others = own.GetParent().IsRoot()
                                        ? other.FindProperty(own.GetName())
                                        : other.FindPropertyHierarchical(own.GetHierarchicalName());
        const KZemDataType type = own.GetPropertyDataType();
        if (!others.IsValid() || others.GetPropertyDataType() != type) return false;
        // Don't compare the value of a compound property: it has none, and the loop also visits its children.
        if (type.GetType() != eZemNone && !own.CompareValue(others)) return false;
    }
    return true;
}

void KZemSurfaceMaterial::Reset()
{
    KZemTakeNodeContainer::Reset();
}

KString KZemSurfaceMaterial::GetTypeName() const
{
    return KString();
}

KStringList KZemSurfaceMaterial::GetTypeFlags() const
{
    return KStringList();
}

bool KZemSurfaceMaterial::GetColorParameter(KZemProperty property, KZemColor& color) const
{
    const auto value = KZemGet<zemVectorTemplate3<double>>(property);
    color.red = value[0];
    color.green = value[1];
    color.blue = value[2];
    return true;
}

bool KZemSurfaceMaterial::SetColorParameter(KZemProperty property, const KZemColor& color)
{
    const zemVectorTemplate3<double> value(color.red, color.green, color.blue);
    return property.Set(&value, eZemVector3);
}

bool KZemSurfaceMaterial::GetDoubleParameter(KZemProperty property, double& value) const
{
    value = KZemGet<double>(property);
    return true;
}

bool KZemSurfaceMaterial::SetDoubleParameter(KZemProperty property, double value)
{
    return property.Set(&value, eZemDouble);
}

}  // namespace zemsdk_vq_infra
