#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/object_filter.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/query.h"

namespace zemsdk_vq_infra {

/// Selects implementations by render API, shading language and their versions. "*" matches any value. Other
/// values are case-sensitive.
class ZEMSDK_API KZemImplementationFilter : public KZemObjectFilter {
public:
    static constexpr const char* sCHR_ANY_SHADING_API = "*";
    static constexpr const char* sCHR_ANY_SHADING_API_VERSION = "*";
    static constexpr const char* sCHR_ANY_SHADING_LANGUAGE = "*";
    static constexpr const char* sCHR_ANY_SHADING_LANGUAGE_VERSION = "*";

    KString mShadingAPI;
    KString mShadingAPIVersion;
    KString mShadingLanguage;
    KString mShadingLanguageVersion;

    explicit KZemImplementationFilter(const char* shadingAPI = sCHR_ANY_SHADING_API,
                                      const char* shadingAPIVersion = sCHR_ANY_SHADING_API_VERSION,
                                      const char* shadingLanguage = sCHR_ANY_SHADING_LANGUAGE,
                                      const char* shadingLanguageVersion = sCHR_ANY_SHADING_LANGUAGE_VERSION);

    bool Match(const KZemObject* object) const override;

    /// Returns criteria that select lights, surface materials, textures and environments.
    static KZemCriteria Criteria();
    /// Whether the object is a light, a surface material or a texture. Returns false for an environment,
    /// although `Criteria` selects environments.
    static bool IsShadingObject(const KZemObject* object);
};

}  // namespace zemsdk_vq_infra
