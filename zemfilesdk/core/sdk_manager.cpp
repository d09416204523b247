#include "zemfilesdk/core/sdk_manager.h"

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/core/notification_batch_pause_p.h"
#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/shading/ui/localization.h"
#include "zemfilesdk/shading/ui/localization_manager.h"

namespace zemsdk_vq_infra {

namespace {

void* gAssetLibraryManager = nullptr;
quillmar::platform::assets::ILibraryRequest* gAssetLibraryRequest = nullptr;

}  // namespace

// Errors.

KError& KZemSdkManager::GetError()
{
    return mPrivate->mError;
}

KZemSdkManager::EError KZemSdkManager::GetLastErrorID() const
{
    return static_cast<EError>(mPrivate->mError.GetLastErrorID());
}

const char* KZemSdkManager::GetLastErrorString() const
{
    return mPrivate->mError.GetLastErrorString();
}

// Services.

KZemIOPluginRegistry* KZemSdkManager::GetIOPluginRegistry() const
{
    return mPrivate->mIOPluginRegistry.get();
}

KZemXRefManager& KZemSdkManager::GetXRefManager()
{
    return *mPrivate->mXRefManager;
}

KZemPreviewManager& KZemSdkManager::GetPreviewManager()
{
    return *mPrivate->mPreviewManager;
}

KZemLibrary* KZemSdkManager::GetRootLibrary() const
{
    return KZemAsLibrary(mPrivate->mRootLibrary);
}

KZemLibrary* KZemSdkManager::GetSystemLibraries() const
{
    return KZemAsLibrary(mPrivate->mSystemLibraries);
}

KZemLibrary* KZemSdkManager::GetUserLibraries() const
{
    return KZemAsLibrary(mPrivate->mUserLibraries);
}

KZemUserNotification* KZemSdkManager::GetUserNotification() const
{
    return mPrivate->mUserNotification;
}

void KZemSdkManager::SetUserNotification(KZemUserNotification* notification)
{
    mPrivate->mUserNotification = notification;
}

void* KZemSdkManager::GetQMARAssetLibraryManager()
{
    return gAssetLibraryManager;
}

void KZemSdkManager::SetQMARAssetLibraryManager(void* manager)
{
    gAssetLibraryManager = manager;
}

quillmar::platform::assets::ILibraryRequest* KZemSdkManager::GetQMARAssetLibraryRequest()
{
    return gAssetLibraryRequest;
}

void KZemSdkManager::SetQMARAssetLibraryRequest(quillmar::platform::assets::ILibraryRequest* request)
{
    gAssetLibraryRequest = request;
}

void KZemSdkManager::AddLocalization(KZemLocalizationManager* localization)
{
    mPrivate->mLocalizations.Add(localization);
}

void KZemSdkManager::RemoveLocalization(KZemLocalizationManager* localization)
{
    mPrivate->mLocalizations.RemoveIt(localization);
}

bool KZemSdkManager::SetLocale(const char* locale)
{
    const auto& managers = mPrivate->mLocalizations;
    bool areSet = managers.GetCount() > 0;
    if (areSet) mPrivate->mLocale = locale;
    for (int i = 0; i < managers.GetCount(); ++i) {
        areSet = managers[i]->SetCurrentLocalization(locale) && areSet;
    }
    return areSet;
}

KString KZemSdkManager::Localize(const char* id, const char* defaultText) const
{
    const auto& managers = mPrivate->mLocalizations;
    for (int i = 0; i < managers.GetCount(); ++i) {
        const KZemLocalization* localization = managers[i]->GetLocalization(mPrivate->mLocale);
        if (localization && localization->HasLocalizedMessage(id)) {
            return localization->GetLocalizedMessage(id, defaultText);
        }
    }
    return defaultText ? defaultText : id;
}

// Plug-ins.

int KZemSdkManager::GetPluginCount() const
{
    return GetPlugins().GetCount();
}

bool KZemSdkManager::EmitPluginsEvent(const kzemevents::KZemEventBase& event)
{
    const KZemNotificationBatchPause pause;
    // Iterate by index, since a handler can load or unload plug-ins, which changes the list.
    const auto& emitters = mPrivate->mPluginEmitters;
    const KZemHostCall call;
    for (size_t i = 0; i < emitters.size(); ++i) emitters[i]->EmitEvent(event);
    return true;
}

// Data types.

KZemDataType KZemSdkManager::CreateZemDataType(const char* name, EZemType type)
{
    const bool isValid = name && type >= eZemNone && type < eZemTypeCount;
    return isValid ? KZemDataTypeTable::Create(name, type) : KZemDataType();
}

const KZemDataType& KZemSdkManager::GetZemDataTypeFromName(const char* name) const
{
    return KZemDataTypeTable::Find(name);
}

const KZemDataType& KZemSdkManager::GetZemDataType(int index) const
{
    return KZemDataTypeTable::Get(index);
}

int KZemSdkManager::GetZemDataTypeCount() const
{
    return KZemDataTypeTable::GetCount();
}

// Helpers.

KString KZemSdkManager::PrefixName(const char* prefix, const char* name)
{
    const KString bare = KZemObject::StripPrefix(name);
    return bare.IsEmpty() ? bare : KString(prefix) + bare;
}

bool KZemSdkManager::SetMemoryAllocator(KZemMemoryAllocator* allocator)
{
    if (!allocator) return false;
    const KZemMemoryAllocator& a = *allocator;
    const bool isComplete =
        a.mMallocHandler && a.mCallocHandler && a.mReallocHandler && a.mFreeHandler && a.mMsizeHandler;
    if (isComplete) {
        SetMallocHandler(a.mMallocHandler);
        SetCallocHandler(a.mCallocHandler);
        SetReallocHandler(a.mReallocHandler);
        SetFreeHandler(a.mFreeHandler);
        SetMsizeHandler(a.mMsizeHandler);
    }
    if (a.mMallocHandler_Debug && a.mCallocHandler_Debug && a.mReallocHandler_Debug && a.mFreeHandler_Debug &&
        a.mMsizeHandler_Debug) {
        SetMallocHandler_Debug(a.mMallocHandler_Debug);
        SetCallocHandler_Debug(a.mCallocHandler_Debug);
        SetReallocHandler_Debug(a.mReallocHandler_Debug);
        SetFreeHandler_Debug(a.mFreeHandler_Debug);
        SetMsizeHandler_Debug(a.mMsizeHandler_Debug);
    }
    return isComplete;
}

}  // namespace zemsdk_vq_infra
