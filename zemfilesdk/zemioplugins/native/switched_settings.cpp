#include "zemfilesdk/zemioplugins/native/switched_settings_p.h"

#include "zemfilesdk/io/io_settings.h"

namespace zemsdk_vq_infra::native {

KSwitchedSettings::KSwitchedSettings(const KValues& values)
{
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    for (const auto& [path, on] : values) mFormer.emplace_back(path, settings.GetBoolProp(path, true));
    for (const auto& [path, on] : values) settings.SetBoolProp(path, on);
}

KSwitchedSettings::~KSwitchedSettings()
{
    for (const auto& [path, on] : mFormer) KZemIOSettings::IOSettingsRef().SetBoolProp(path, on);
}

}  // namespace zemsdk_vq_infra::native
