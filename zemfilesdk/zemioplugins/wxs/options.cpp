#include "zemfilesdk/zemioplugins/wxs/options_p.h"

#include "zemfilesdk/io/io_settings.h"

namespace zemsdk_vq_infra {

namespace wxs {

namespace {

const struct {
    const char* name;
    bool KOptions::*value;
} kOptions[] = {
    {"Texture", &KOptions::texture},
    {"Material", &KOptions::material},
    {"Animation", &KOptions::animation},
    {"Mesh", &KOptions::mesh},
    {"Light", &KOptions::light},
    {"Camera", &KOptions::camera},
    {"Filter", &KOptions::filter},
    {"AmbientLight", &KOptions::ambientLight},
    {"Smoothgroup", &KOptions::smoothgroup},
    {"TexuvbyPoly", &KOptions::texUVByPoly},
    {"ReferenceNode", &KOptions::referenceNode},
    {"Rescaling", &KOptions::rescaling},
};

}  // namespace

KOptions ReadOptions(const char* direction)
{
    KOptions options;
    for (const auto& option : kOptions) {
        const KString path = KString(direction) + "|AdvOptGrp|FileFormat|Brix_wxs|" + option.name;
        options.*option.value = KZemIOSettings::IOSettingsRef().GetBoolProp(path.Buffer(), true);
    }
    return options;
}

}  // namespace wxs

}  // namespace zemsdk_vq_infra
