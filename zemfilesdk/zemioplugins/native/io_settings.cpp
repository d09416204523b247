#include "zemfilesdk/zemioplugins/native/io_settings_p.h"

#include "zemfilesdk/io/format_stream_options.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/settings_lock_p.h"
#include "zemfilesdk/io/thread_options_p.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra::native {

namespace {

template <class Settings>
struct KSwitch {
    const char* mOption;
    bool Settings::*mValue;
};

constexpr KSwitch<KWriteSettings> kWriteSwitches[] = {
    {"Export|AdvOptGrp|Zem|Model", &KWriteSettings::mAttributes},
    {"Export|AdvOptGrp|Zem|Texture", &KWriteSettings::mTexture},
    {"Export|AdvOptGrp|Zem|Material", &KWriteSettings::mMaterial},
    {"Export|AdvOptGrp|Zem|Gobo", &KWriteSettings::mGobo},
    {"Export|AdvOptGrp|Zem|Animation", &KWriteSettings::mAnimation},
    {"Export|AdvOptGrp|Zem|Character", &KWriteSettings::mCharacter},
    {"Export|AdvOptGrp|Zem|Global_Settings", &KWriteSettings::mGlobalSettings},
    {"Export|AdvOptGrp|Zem|Pivot", &KWriteSettings::mPivot},
    {"Export|AdvOptGrp|Zem|Constraint", &KWriteSettings::mConstraint},
    {"Export|AdvOptGrp|Zem|COLLAPSE EXTERNALS", &KWriteSettings::mCollapseExternals},
    {"Export|AdvOptGrp|Zem|EMBEDDED", &KWriteSettings::mEmbedded},
    {"Export|AdvOptGrp|Zem|Compress_Arrays", &KWriteSettings::mCompressArrays},
};

constexpr KSwitch<KReadSettings> kReadSwitches[] = {
    {"Import|AdvOptGrp|FileFormat|Zem|Texture", &KReadSettings::mTexture},
    {"Import|AdvOptGrp|FileFormat|Zem|Material", &KReadSettings::mMaterial},
    {"Import|AdvOptGrp|FileFormat|Zem|Link", &KReadSettings::mLink},
    {"Import|AdvOptGrp|FileFormat|Zem|Shape", &KReadSettings::mShape},
    {"Import|AdvOptGrp|FileFormat|Zem|Gobo", &KReadSettings::mGobo},
    {"Import|AdvOptGrp|FileFormat|Zem|Animation", &KReadSettings::mAnimation},
    {"Import|AdvOptGrp|FileFormat|Zem|Character", &KReadSettings::mCharacter},
    {"Import|AdvOptGrp|FileFormat|Zem|Global_Settings", &KReadSettings::mGlobalSettings},
    {"Import|AdvOptGrp|FileFormat|Zem|Pivot", &KReadSettings::mPivot},
    {"Import|AdvOptGrp|FileFormat|Zem|Constraint", &KReadSettings::mConstraint},
    {"Import|AdvOptGrp|FileFormat|Zem|Merge_Layer_and_Timewarp", &KReadSettings::mMergeLayerAndTimewarp},
};

template <class Settings, size_t COUNT>
Settings GetSwitches(const KSwitch<Settings> (&switches)[COUNT])
{
    Settings settings;
    for (const auto& [option, value] : switches)
        settings.*value = KZemIOSettings::IOSettingsRef().GetBoolProp(option, settings.*value);
    return settings;
}

void AddTexts(const KZemProperty& option, KSet2<KString>& texts)
{
    if (option.GetPropertyDataType().GetType() == eZemString) {
        if (const KString text = KZemGet<KString>(option); !text.IsEmpty()) texts.Insert(text);
    }
    for (KZemProperty child = option.GetChild(); child.IsValid(); child = child.GetSibling())
        AddTexts(child, texts);
}

}  // namespace

void KWriteSettings::KeepOnlyNodesAndRigs()
{
    mAttributes = mTexture = mMaterial = mGobo = mAnimation = mGlobalSettings = mPivot = mEmbedded = false;
}

KSet2<KString> GetHostsSkippedProperties()
{
    KSet2<KString> names;
    const KZemIOSettings& host = KZemIOSettings::IOSettingsRef();
    const KZemSettingsLock lock(KZemSettingsMutex());
    const KZemProperty list = host.GetProperty(kZemSkippedProperties);
    if (list.IsValid() && KZemThreadOptions::IsSkippedListFromHost()) AddTexts(list, names);
    return names;
}

KWriteSettings GetWriteSettings(const KZemStreamOptions* options)
{
    KWriteSettings settings = GetSwitches(kWriteSwitches);
    const KZemIOSettings& host = KZemIOSettings::IOSettingsRef();
    settings.mCompressMinsize =
        host.GetIntProp("Export|AdvOptGrp|Zem|Compress_Minsize", settings.mCompressMinsize);
    settings.mCompressLevel = host.GetIntProp("Export|AdvOptGrp|Zem|Compress_Level", settings.mCompressLevel);
    if (const auto ofThread = KZemThreadOptions::FindSkipped()) {
        for (const char* name : *ofThread) settings.mSkippedProperties.Insert(name);
    } else {
        settings.mSkippedProperties = GetHostsSkippedProperties();
    }
    if (host.GetBoolProp("Export|AdvOptGrp|Zem|Password_Enable", true))
        settings.mPassword = host.GetStringProp("Export|AdvOptGrp|Zem|Password", "");
    if (dynamic_cast<const KZemStreamOptionsMotionWriter*>(options)) {
        settings.KeepOnlyNodesAndRigs();
        settings.mAnimation = true;
    }
    return settings;
}

KReadSettings GetReadSettings()
{
    KReadSettings settings = GetSwitches(kReadSwitches);
    settings.mCurrentTakeName = KZemIOSettings::IOSettingsRef().GetStringProp(
        "Import|AdvOptGrp|FileFormat|Zem|Current_Take_Name", "");
    return settings;
}

}  // namespace zemsdk_vq_infra::native
