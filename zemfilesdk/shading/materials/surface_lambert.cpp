#include "zemfilesdk/shading/materials/surface_lambert.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemSurfaceLambert);

static const char* const kLambert = "Lambert";

zemVectorTemplate3<double> KZemSurfaceLambert::sEmissiveDefault(0.0, 0.0, 0.0);
double KZemSurfaceLambert::sEmissiveFactorDefault = 1.0;
zemVectorTemplate3<double> KZemSurfaceLambert::sAmbientDefault(0.2, 0.2, 0.2);
double KZemSurfaceLambert::sAmbientFactorDefault = 1.0;
zemVectorTemplate3<double> KZemSurfaceLambert::sDiffuseDefault(0.8, 0.8, 0.8);
double KZemSurfaceLambert::sDiffuseFactorDefault = 1.0;
zemVectorTemplate3<double> KZemSurfaceLambert::sBumpDefault(0.0, 0.0, 0.0);
zemVectorTemplate3<double> KZemSurfaceLambert::sNormalMapDefault(0.0, 0.0, 0.0);
double KZemSurfaceLambert::sBumpFactorDefault = 1.0;
zemVectorTemplate3<double> KZemSurfaceLambert::sTransparentDefault(0.0, 0.0, 0.0);
double KZemSurfaceLambert::sTransparencyFactorDefault = 0.0;
zemVectorTemplate3<double> KZemSurfaceLambert::sDisplacementDefault(0.0, 0.0, 0.0);
double KZemSurfaceLambert::sDisplacementFactorDefault = 1.0;

KZemSurfaceLambert::KZemSurfaceLambert(KZemSdkManager& manager, const char* name)
    : KZemSurfaceMaterial(manager, name)
{
}

KZemSurfaceLambert::~KZemSurfaceLambert() = default;

bool KZemSurfaceLambert::ConstructProperties(bool forceSet)
{
    using Self = KZemSurfaceLambert;
    // The table isn't static, because hosts can change the default values.
    const KZemPropertyTable table = {
        {KZemMember<&Self::mEmissiveColor>, sEmissive, DTColor3, sEmissiveDefault},
        {KZemMember<&Self::mEmissiveFactor>, sEmissiveFactor, DTDouble, sEmissiveFactorDefault},
        {KZemMember<&Self::mAmbientColor>, sAmbient, DTColor3, sAmbientDefault},
        {KZemMember<&Self::mAmbientFactor>, sAmbientFactor, DTDouble, sAmbientFactorDefault},
        {KZemMember<&Self::mDiffuseColor>, sDiffuse, DTColor3, sDiffuseDefault},
        {KZemMember<&Self::mDiffuseFactor>, sDiffuseFactor, DTDouble, sDiffuseFactorDefault},
        {KZemMember<&Self::mBump>, sBump, DTDouble3, sBumpDefault},
        {KZemMember<&Self::mNormalMap>, sNormalMap, DTDouble3, sNormalMapDefault},
        {KZemMember<&Self::mBumpFactor>, sBumpFactor, DTDouble, sBumpFactorDefault},
        {KZemMember<&Self::mTransparentColor>, sTransparentColor, DTColor3, sTransparentDefault},
        {KZemMember<&Self::mTransparencyFactor>, sTransparencyFactor, DTDouble, sTransparencyFactorDefault},
        {KZemMember<&Self::mDisplacementColor>, sDisplacementColor, DTColor3, sDisplacementDefault},
        {KZemMember<&Self::mDisplacementFactor>, sDisplacementFactor, DTDouble, sDisplacementFactorDefault},
    };
    KZemSurfaceMaterial::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    // `forceSet` is true when the class gets its default values. Don't set the shading model of other objects
    // here, because a reference clone has to keep the shading model of its original.
    if (forceSet) {
        const KString model = kLambert;
        mShadingModel.Set(&model, eZemString, false);
    }
    return true;
}

void KZemSurfaceLambert::Init()
{
    KZemTakeNodeContainer::Init();
    mShadingModel.Set(kLambert);
}

KZemObject* KZemSurfaceLambert::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemSurfaceLambert>::Clone(*this, container, type);
}

KZemSurfaceLambert& KZemSurfaceLambert::operator=(const KZemSurfaceLambert& other)
{
    KZemSurfaceMaterial::operator=(other);
    return *this;
}

}  // namespace zemsdk_vq_infra
