#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra {
class KZem;
}

namespace zemsdk_vq_infra::native {

/// For each class, the values and flags that a file declares common to its objects.
class ZEMSDK_API KPropertyTemplateMap {
public:
    bool Contains(const kZemClassId& classId) const;
    /// Takes over the template object, whose properties have been read, for a class that has none yet.
    /// `presets` are those that it held itself before: construction sets them whatever the class defaults
    /// are.
    void Add(const kZemClassId& classId, KZemObject* templateObject,
             const std::vector<KZemProperty>& presets = {});
    /// Destroys the template objects. Every read ends with it: the manager may go before the reader does.
    void Clear() { mTemplates.clear(); }

    /// Leaves alone what the object has modified. False when there is no template of its class.
    bool ApplyTo(KZemObject* object) const;

private:
    struct KDestroy {
        void operator()(KZemObject* object) const { object->Destroy(); }
    };
    /// A property in which the template differs from its class.
    struct KOverride {
        KZemProperty mProperty;
        KString mName;
        /// Empty at the top.
        KString mParentName;
        bool mHasValue;
        bool mIsPreset;
        int32_t mFlags;
    };
    struct KTemplate {
        std::unique_ptr<KZemObject, KDestroy> mObject;
        std::vector<KOverride> mOverrides;
    };

    std::map<const KZemClassIdInfo*, KTemplate> mTemplates;
};

/// Reads the section: appends the type words, each once, and takes the first template of each class, whose
/// property block `readProperties` reads.
void ReadDefinitions(KZem& file, KZemSdkManager& manager, std::vector<KString>& typeNames,
                     KPropertyTemplateMap& templates, const std::function<void(KZemObject&)>& readProperties);

/// The record "PropertyTemplate" with the defaults of the class; none for a class without properties.
void WritePropertyTemplate(KZem& file, kZemClassId classId, const char* blockName,
                           const std::function<void(KZemProperty&)>& writeProperty);

}  // namespace zemsdk_vq_infra::native
