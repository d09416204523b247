#include "zemfilesdk/io/thread_options_p.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "zemfilesdk/io/settings_lock_p.h"

namespace zemsdk_vq_infra {

namespace {

/// The newest is the last.
auto& gThreadOptions = *new std::vector<KZemThreadOptions*>;

/// Unlike a thread id, the number is never used for a second thread.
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
    return std::nullopt;
}

std::optional<std::vector<const char*>> KZemThreadOptions::FindSkipped()
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    for (auto options = gThreadOptions.rbegin(); options != gThreadOptions.rend(); ++options) {
        if ((*options)->mThread == GetThreadNumber() && (*options)->mSkipped) return (*options)->mSkipped;
    }
    return std::nullopt;
}

void KZemThreadOptions::Forget(const char* path)
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    for (KZemThreadOptions* options : gThreadOptions) {
        const auto found = options->mSwitches.find(path);
        if (found != options->mSwitches.end()) options->mSwitches.erase(found);
        // The host can set the option itself or one of its children.
        if (std::strncmp(path, kZemSkippedProperties, std::strlen(kZemSkippedProperties)) == 0)
            options->mSkipped.reset();
    }
}

}  // namespace zemsdk_vq_infra
