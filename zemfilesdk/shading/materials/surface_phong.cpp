#include "zemfilesdk/shading/materials/surface_phong.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemSurfacePhong);

static const char* const kPhong = "Phong";

zemVectorTemplate3<double> KZemSurfacePhong::sSpecularDefault(0.2, 0.2, 0.2);
double KZemSurfacePhong::sSpecularFactorDefault = 1.0;
double KZemSurfacePhong::sShininessDefault = 20.0;
zemVectorTemplate3<double> KZemSurfacePhong::sReflectionDefault(0.0, 0.0, 0.0);
double KZemSurfacePhong::sReflectionFactorDefault = 1.0;

KZemSurfacePhong::KZemSurfacePhong(KZemSdkManager& manager, const char* name)
    : KZemSurfaceLambert(manager, name)
{
}

KZemSurfacePhong::~KZemSurfacePhong() = default;

bool KZemSurfacePhong::ConstructProperties(bool forceSet)
{
    using Self = KZemSurfacePhong;
    // The table isn't static, because hosts can change the default values.
    const KZemPropertyTable table = {
        {KZemMember<&Self::mSpecularColor>, sSpecular, DTColor3, sSpecularDefault},
        {KZemMember<&Self::mSpecularFactor>, sSpecularFactor, DTDouble, sSpecularFactorDefault},
        {KZemMember<&Self::mShininess>, sShininess, DTDouble, sShininessDefault},
        {KZemMember<&Self::mReflectionColor>, sReflection, DTColor3, sReflectionDefault},
        {KZemMember<&Self::mReflectionFactor>, sReflectionFactor, DTDouble, sReflectionFactorDefault},
    };
    KZemSurfaceLambert::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    // `forceSet` is true when the class gets its default values. Don't set the shading model of other objects
    // here, because a reference clone has to keep the shading model of its original.
    if (forceSet) {
        const KString model = kPhong;
        mShadingModel.Set(&model, eZemString, false);
    }
    return true;
}

void KZemSurfacePhong::Init()
{
    KZemTakeNodeContainer::Init();
    mShadingModel.Set(kPhong);
}

KZemObject* KZemSurfacePhong::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemSurfacePhong>::Clone(*this, container, type);
}

KZemSurfacePhong& KZemSurfacePhong::operator=(const KZemSurfacePhong& other)
{
    KZemSurfaceLambert::operator=(other);
    return *this;
}

}  // namespace zemsdk_vq_infra
