/*
 * Tests shading implementations against the wanted render API, shading language and versions, and
 * sorts other objects by class for shading code. The constructor only stores the four wanted
 * strings, and `Match` compares them with the properties of an implementation on each call, so the
 * filter keeps no result between calls. The two static functions don't use these strings. One
 * builds a query over classes, the other tests a single object directly.
 */
#include "zemfilesdk/shading/binding/implementation_filter.h"

#include "zemfilesdk/attributes/environment.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/shading/binding/implementation.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

namespace {

/// Creates criteria from a new query. Then releases the caller's reference to the query, so that it is
/// destroyed with the criteria.
KZemCriteria Take(KZemQuery* query)
{
    const KZemCriteria criteria(query);
    // Must come after the criteria are constructed, because they need the query to be still alive
    // when they take it over.
    if (query) query->Unref();
    return criteria;
}

}  // namespace

KZemImplementationFilter::KZemImplementationFilter(const char* shadingAPI, const char* shadingAPIVersion,
                                                   const char* shadingLanguage,
                                                   const char* shadingLanguageVersion)
    : mShadingAPI(shadingAPI), mShadingAPIVersion(shadingAPIVersion), mShadingLanguage(shadingLanguage),
      mShadingLanguageVersion(shadingLanguageVersion)
{
}

bool KZemImplementationFilter::Match(const KZemObject* object) const
{
    const auto accepts = [](const KString& wanted, const char* any,
                            const KZemTypedProperty<KString>& property) {
        // Only the filter's side can be a wildcard. If "HLSL" is wanted, a property that contains
        // "*" is rejected like any other different text.
        return wanted == any || wanted == property.Get();
    };
    // The cast gives null for an object of another class, so such an object doesn't match, even if
    // all four wanted values are "*".
    const KZemImplementation* it = KZemCheckedCast<KZemImplementation>(object);
    return it && accepts(mShadingLanguage, sCHR_ANY_SHADING_LANGUAGE, it->mShaderLanguage) &&
           accepts(mShadingLanguageVersion, sCHR_ANY_SHADING_LANGUAGE_VERSION, it->mShaderLanguageVersion) &&
           accepts(mShadingAPI, sCHR_ANY_SHADING_API, it->mRenderAPI) &&
           accepts(mShadingAPIVersion, sCHR_ANY_SHADING_API_VERSION, it->mRenderAPIVersion);
}

KZemCriteria KZemImplementationFilter::Criteria()
{
    KZemCriteria criteria = Take(KZemQueryClassId::Create(KZemLight::ClassId));
    for (const kZemClassId& classId :
         {KZemSurfaceMaterial::ClassId, KZemTexture::ClassId, KZemEnvironment::ClassId}) {
        const KZemCriteria ofClass = Take(KZemQueryClassId::Create(classId));
        // Each pass nests the previous result as the left operand: (light or material), then
        // ((light or material) or texture), and so on. The new query is complete before the
        // assignment replaces the old criteria, so the old query still exists while it is used
        // here.
        criteria = Take(KZemQueryOperator::Create(criteria.GetQuery(), eQueryOr, ofClass.GetQuery()));
    }
    return criteria;
}

bool KZemImplementationFilter::IsShadingObject(const KZemObject* object)
{
    return object && (object->Is(KZemLight::ClassId) || object->Is(KZemSurfaceMaterial::ClassId) ||
                      object->Is(KZemTexture::ClassId));
}

}  // namespace zemsdk_vq_infra
