#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/zemioplugins/native/motion_settings_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr std::pair<const char*, bool> kMotionOnly[] = {
    {"Export|AdvOptGrp|Zem|Model", false},
    {"Export|AdvOptGrp|Zem|Material", false},
    {"Export|AdvOptGrp|Zem|Texture", false},
    {"Export|AdvOptGrp|Zem|Shape", false},
    {"Export|AdvOptGrp|Zem|Gobo", false},
    {"Export|AdvOptGrp|Zem|Pivot", false},
    {"Export|AdvOptGrp|Zem|Global_Settings", false},
    {"Export|AdvOptGrp|Zem|EMBEDDED", false},
    {"Export|AdvOptGrp|Zem|Animation", true},
};

}  // namespace

KMotionSettings::KMotionSettings()
{
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    for (const auto& [path, on] : kMotionOnly) mFormer.emplace_back(path, settings.GetBoolProp(path, true));
    for (const auto& [path, on] : kMotionOnly) settings.SetBoolProp(path, on);
}

KMotionSettings::~KMotionSettings()
{
    for (const auto& [path, on] : mFormer) KZemIOSettings::IOSettingsRef().SetBoolProp(path, on);
}

}  // namespace zemsdk_vq_infra::native
