// How managers come and go, and their services.

#include "zemfilesdk/core/sdk_manager.h"

#include <algorithm>
#include <new>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/start_up.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/core/class_table_p.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/property/property_page.h"
#include "zemfilesdk/property/string_symbol.h"
#include "zemfilesdk/shading/ui/localization.h"
#include "zemfilesdk/shading/ui/localization_manager.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrors[] = {"Object not found", ""};

/// The first one alive started what all share, and the last one stops it.
std::vector<KZemSdkManager*> gManagers;
KZemSdkManager* gDefaultManager = nullptr;

void* gAssetLibraryManager = nullptr;
quillmar::platform::assets::ILibraryRequest* gAssetLibraryRequest = nullptr;

constexpr int kLibraryRow = KZemFindClassRow("KZemLibrary");

}  // namespace

KZemSdkManagerPrivate::KZemSdkManagerPrivate() : mError(kErrors, 2) {}

const std::vector<KZemSdkManager*>& KZemSdkManagerPrivate::GetManagers()
{
    return gManagers;
}

void KZemSdkManagerPrivate::StartService(KZemSdkManager& manager, KZemStartUpStep::EStep step)
{
    const KZemStartUpStep* record = KZemStartUpStep::Find(step);
    if (record && !mServices[step]) mServices[step] = record->Start(manager);
}

void KZemSdkManagerPrivate::StopService(KZemSdkManager& manager, KZemStartUpStep::EStep step)
{
    if (const KZemStartUpStep* record = KZemStartUpStep::Find(step)) record->Stop(manager, mServices[step]);
    mServices[step] = nullptr;
}

KZemSdkManager* KZemSdkManager::Create()
{
    KZemSdkManager* manager = new (std::nothrow) KZemSdkManager;
    if (manager && !manager->mPrivate->mClassesAreSound) {
        manager->Destroy();
        return nullptr;
    }
    return manager;
}

void KZemSdkManager::Destroy()
{
    delete this;
}

KZemSdkManager* KZemSdkManager::GetDefaultKZemManager()
{
    return gDefaultManager;
}

KZemSdkManager::KZemSdkManager() : mPrivate(new KZemSdkManagerPrivate)
{
    const bool isFirst = gManagers.empty();
    gManagers.push_back(this);
    if (isFirst) {
        gDefaultManager = this;
        KBaseLib_Init();
        KZemStringSymbol::AllocateGlobalStringSymbolMap();
    }
    mPrivate->StartService(*this, KZemStartUpStep::ePreviewManager);
    mPrivate->StartService(*this, KZemStartUpStep::eXRefManager);
    mPrivate->StartService(*this, KZemStartUpStep::eIOPluginRegistry);
    if (isFirst) {
        mPrivate->mClassesAreSound = ClassInit();
        KZemTypesInit(this);
    } else {
        KZemAddTableFileClasses(mPrivate->mFileClasses);
    }
    KTime_GetGlobalTimeModeObject();
    mPrivate->StartService(*this, KZemStartUpStep::eIOSettings);
    if (void* settings = mPrivate->mServices[KZemStartUpStep::eIOSettings]) {
        KZemIOSettings& made = *static_cast<KZemIOSettings*>(settings);
        FillCommonIOSettings(made, true);
        FillCommonIOSettings(made, false);
        FillIOSettingsForReadersRegistered(made);
        FillIOSettingsForWritersRegistered(made);
    }

    const auto createLibrary = [this](KZemObject* container, const char* name) {
        return static_cast<KZemObject*>(CreateClass(container, KZemGetRowClassId(kLibraryRow), name));
    };
    mPrivate->mRootLibrary = createLibrary(nullptr, "Zem Libraries");
    mPrivate->mSystemLibraries = createLibrary(mPrivate->mRootLibrary, "Zem System Libraries");
    mPrivate->mUserLibraries = createLibrary(mPrivate->mRootLibrary, "Zem User   Libraries");

    const KZemObjectList& objects = mPrivate->mLists[KZemSdkManagerPrivate::eAllObjects];
    for (int i = 0; i < objects.GetCount(); ++i) mPrivate->mOwnObjects.push_back(objects.Get(i));
}

KZemSdkManager::~KZemSdkManager()
{
    const bool isLast = gManagers.size() == 1;
    UnloadPlugins();
    if (gDefaultManager == this) gDefaultManager = nullptr;
    if (isLast) {
        mPrivate->StopService(*this, KZemStartUpStep::eIOSettings);
    } else {
        mPrivate->HandOverSettings(*(gManagers.front() == this ? gManagers[1] : gManagers.front()));
    }

    {
        // Originals in the libraries may have their clones anywhere.
        const KZemPropertyPage::KTeardown teardown;
        // Each pointer is forgotten with its object.
        if (mPrivate->mUserLibraries) mPrivate->mUserLibraries->Destroy();
        if (mPrivate->mSystemLibraries) mPrivate->mSystemLibraries->Destroy();
        if (mPrivate->mRootLibrary) mPrivate->mRootLibrary->Destroy();
        mPrivate->mOwnObjects.clear();
        KZemSdkManager::Clear(nullptr, true);
    }

    if (isLast) {
        KZemTypesRelease(this);
        ClassRelease();
    }
    mPrivate->StopService(*this, KZemStartUpStep::eIOPluginRegistry);
    mPrivate->StopService(*this, KZemStartUpStep::eXRefManager);
    mPrivate->StopService(*this, KZemStartUpStep::ePreviewManager);
    mPrivate->StopService(*this, KZemStartUpStep::eMessageEmitter);

    gManagers.erase(std::find(gManagers.begin(), gManagers.end(), this));
    if (isLast) {
        // The XML parser stays as it is: the host shares it, and may be using it.
        KZemStringSymbol::FreeGlobalStringSymbolMap();
        KBaseLib_Terminate();
    }
    delete mPrivate;
}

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
    return static_cast<KZemIOPluginRegistry*>(mPrivate->mServices[KZemStartUpStep::eIOPluginRegistry]);
}

KZemXRefManager& KZemSdkManager::GetXRefManager()
{
    return *static_cast<KZemXRefManager*>(mPrivate->mServices[KZemStartUpStep::eXRefManager]);
}

KZemPreviewManager& KZemSdkManager::GetPreviewManager()
{
    return *static_cast<KZemPreviewManager*>(mPrivate->mServices[KZemStartUpStep::ePreviewManager]);
}

KZemLibrary* KZemSdkManager::GetRootLibrary() const
{
    return KZemObjectAs<KZemLibrary>(mPrivate->mRootLibrary);
}

KZemLibrary* KZemSdkManager::GetSystemLibraries() const
{
    return KZemObjectAs<KZemLibrary>(mPrivate->mSystemLibraries);
}

KZemLibrary* KZemSdkManager::GetUserLibraries() const
{
    return KZemObjectAs<KZemLibrary>(mPrivate->mUserLibraries);
}

KZemMessageEmitter& KZemSdkManager::GetMessageEmitter()
{
    mPrivate->StartService(*this, KZemStartUpStep::eMessageEmitter);
    return *static_cast<KZemMessageEmitter*>(mPrivate->mServices[KZemStartUpStep::eMessageEmitter]);
}

KZemUserNotification* KZemSdkManager::GetUserNotification() const
{
    return static_cast<KZemUserNotification*>(mPrivate->mServices[KZemStartUpStep::eUserNotification]);
}

void KZemSdkManager::SetUserNotification(KZemUserNotification* notification)
{
    mPrivate->mServices[KZemStartUpStep::eUserNotification] = notification;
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
    // By index: a handler may load plug-ins, or unload them all.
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
