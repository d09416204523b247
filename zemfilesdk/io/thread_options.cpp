#include "zemfilesdk/io/thread_options_p.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <string>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/settings_lock_p.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

namespace {

/// All existing objects, the oldest first.
auto& gThreadOptions = *new std::vector<KZemThreadOptions*>;
/// The host's values of those options whose properties `ShowInProperties` has changed. The keys are the paths
/// of the options.
auto& gHostValues = *new std::map<std::string, bool, std::less<>>;
/// The names that `ShowInProperties` has added to the list `kZemSkippedProperties`. Each name is the value of
/// an option nested in that list.
auto& gShownNames = *new std::vector<const char*>;
bool gHasHostChangedNames = false;

/// Sets the property of an option without notifying listeners. They are notified only if the host changes an
/// option.
template <class T>
void SetProperty(const std::string& path, const T& value)
{
    const KZemPropertyHandle root = KZemIOSettings::IOSettingsRef().GetPropertyHandle();
    root.Find(path.c_str(), "|", true).Set(&value, KZemTypeOf<T>::value, true);
}

std::string GetPathOfName(size_t index)
{
    return std::string(kZemSkippedProperties) + "|#" + std::to_string(index);
}

/// Whether there are several managers. If so, their threads can be reading the properties at any time.
bool HasSeveralManagers()
{
    return KZemSdkManagerPrivate::GetManagers().size() > 1;
}

/// Restores the host's values in the properties.
void RestoreProperties()
{
    if (!KZemIOSettings::IsIOSettingsAllocated()) return;
    const KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    for (const auto& [path, value] : gHostValues) SetProperty(path, value);
    for (size_t i = 0; i < gShownNames.size(); ++i) {
        const std::string path = GetPathOfName(i);
        // Keep the name if the host has changed it.
        if (settings.GetStringProp(path.c_str(), "") != gShownNames[i]) continue;
        SetProperty(path, KString());
        if (!HasSeveralManagers()) settings.GetProperty(path.c_str()).Destroy();
    }
}

/// Returns a number that identifies the calling thread. Unlike the id of a thread, it is never used again for
/// another thread.
uint64_t GetThreadNumber()
{
    static std::atomic<uint64_t> lastNumber{0};
    static thread_local const uint64_t number = ++lastNumber;
    return number;
}

}  // namespace

KZemThreadOptions::KZemThreadOptions() : mThread(GetThreadNumber())
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    gThreadOptions.push_back(this);
}

KZemThreadOptions::~KZemThreadOptions()
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    gThreadOptions.erase(std::find(gThreadOptions.begin(), gThreadOptions.end(), this));
    if (!gThreadOptions.empty()) return;
    KRetryOnAllocFailure(RestoreProperties);
    gShownNames.clear();
    gHostValues.clear();
}

void KZemThreadOptions::MoveToThisThread()
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    mThread = GetThreadNumber();
}

void KZemThreadOptions::Set(const char* path, bool value)
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    mSwitches[path] = value;
}

void KZemThreadOptions::ShowInProperties() const
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    if (HasSeveralManagers()) return;
    const KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    for (const auto& [path, value] : mSwitches) {
        bool hostValue = false;
        if (!settings.GetProperty(path.c_str()).Get(&hostValue, eZemBool)) continue;
        gHostValues.emplace(path, hostValue);
        SetProperty(path, value);
    }

    const KZemProperty list = settings.GetProperty(kZemSkippedProperties);
    if (!mSkipped || !list.IsValid()) return;
    gShownNames = *mSkipped;
    gHasHostChangedNames = false;
    for (size_t i = 0; i < gShownNames.size(); ++i) {
        const std::string path = GetPathOfName(i);
        KZemProperty::Create(list, path.c_str() + path.find('#'), DTString);
        SetProperty(path, KString(gShownNames[i]));
    }
}

void KZemThreadOptions::SkipOnly(std::initializer_list<const char*> names)
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    mSkipped = names;
}

std::optional<bool> KZemThreadOptions::Find(const char* path)
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    for (auto options = gThreadOptions.rbegin(); path && options != gThreadOptions.rend(); ++options) {
        if ((*options)->mThread != GetThreadNumber()) continue;
        const auto found = (*options)->mSwitches.find(path);
        if (found != (*options)->mSwitches.end()) return found->second;
    }
    // `ShowInProperties` may have replaced the host's value in the property by a value for another thread. If
    // there are several managers, both threads can run at the same time, so return the host's value. If there
    // is a single manager, only one thread at a time uses the library, and it uses the value in the property.
    if (!path || !HasSeveralManagers()) return std::nullopt;
    const auto host = gHostValues.find(path);
    return host != gHostValues.end() ? std::optional<bool>(host->second) : std::nullopt;
}

std::optional<std::vector<const char*>> KZemThreadOptions::FindSkipped()
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    for (auto options = gThreadOptions.rbegin(); options != gThreadOptions.rend(); ++options) {
        if ((*options)->mThread == GetThreadNumber() && (*options)->mSkipped) return (*options)->mSkipped;
    }
    return std::nullopt;
}

bool KZemThreadOptions::IsSkippedListFromHost()
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    return gShownNames.empty() || gHasHostChangedNames;
}

void KZemThreadOptions::Forget(const char* path)
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    // The host can set the whole list of skipped properties, or a single name in it, whose path starts with
    // that of the list.
    const bool isSkippedList =
        std::strncmp(path, kZemSkippedProperties, std::strlen(kZemSkippedProperties)) == 0;
    gHasHostChangedNames = gHasHostChangedNames || isSkippedList;
    gHostValues.erase(path);
    for (KZemThreadOptions* options : gThreadOptions) {
        const auto found = options->mSwitches.find(path);
        if (found != options->mSwitches.end()) options->mSwitches.erase(found);
        if (isSkippedList) options->mSkipped.reset();
    }
}

}  // namespace zemsdk_vq_infra
