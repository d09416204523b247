#include <cstdlib>
#include <functional>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/core/object_property_changed.h"
#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/message_emitter.h"

#include "tests/core/registered_object.h"

using namespace zemsdk_vq_infra;

namespace {

struct Saved : kzemevents::KZemEvent<Saved> {
    static const char* ZemEventName() { return "Saved"; }
};

/// Receives the event `Saved` from its container, like a plug-in.
struct Plugin : kzemevents::KZemListener {
    Plugin(kzemevents::KZemEmitter& container, std::function<void()> action) : action(std::move(action))
    {
        BindHandler(container, &Plugin::OnSaved);
    }
    void OnSaved(const Saved&) { action(); }

    std::function<void()> action;
};

/// Calls `action` when it is destroyed, for example by an SDK manager that is being destroyed itself.
template <class Base>
struct CallingWhenDestroyed : Base {
    using Base::Base;
    ~CallingWhenDestroyed() override { action(); }

    std::function<void()> action;
};

}  // namespace

class SdkManager : public RegisteredObjectFixture {
protected:
    static KZemObject* AsObject(KZemLibrary* library) { return reinterpret_cast<KZemObject*>(library); }
};

TEST_F(SdkManager, CreatesRootSystemAndUserLibraries)
{
    EXPECT_EQ(KZemSdkManager::GetDefaultKZemManager(), manager);
    EXPECT_EQ(manager->GetLastErrorID(), KZemSdkManager::eNoError);

    KZemObject* root = AsObject(manager->GetRootLibrary());
    EXPECT_STREQ(root->GetName(), "Zem Libraries");
    EXPECT_STREQ(AsObject(manager->GetSystemLibraries())->GetName(), "Zem System Libraries");
    // This name really contains three spaces.
    EXPECT_STREQ(AsObject(manager->GetUserLibraries())->GetName(), "Zem User   Libraries");
    EXPECT_TRUE(root->IsConnectedSrcObject(AsObject(manager->GetSystemLibraries())));
    EXPECT_TRUE(root->IsConnectedSrcObject(AsObject(manager->GetUserLibraries())));

    // The manager doesn't keep a pointer to a destroyed library.
    root->Destroy(true);
    EXPECT_EQ(manager->GetRootLibrary(), nullptr);
}

TEST_F(SdkManager, DestroyingFirstManagerDoesNotAffectSecond)
{
    KZemSdkManager* second = KZemSdkManager::Create();
    EXPECT_EQ(KZemSdkManager::GetDefaultKZemManager(), manager);
    Make("KZemNode", "of the first");
    RegisteredObject* kept = RegisteredObject::Create(*second, "KZemNode", "of the second");

    manager->Destroy();
    manager = nullptr;
    // The second manager doesn't become the default manager.
    EXPECT_EQ(KZemSdkManager::GetDefaultKZemManager(), nullptr);
    EXPECT_THAT(RegisteredObject::deleted, testing::ElementsAre("of the first"));
    EXPECT_STREQ(kept->GetName(), "of the second");
    EXPECT_TRUE(DTBool.Valid());

    second->Destroy();
    EXPECT_THAT(RegisteredObject::deleted, testing::ElementsAre("of the first", "of the second"));

    manager = KZemSdkManager::Create();
    EXPECT_EQ(KZemSdkManager::GetDefaultKZemManager(), manager);
}

TEST(SdkManagers, CanBeCreatedAndDestroyedRepeatedly)
{
    // The build with sanitizers reports memory leaks, for example of the class that is registered twice.
    for (int i = 0; i < 1000; ++i) {
        KZemSdkManager* manager = KZemSdkManager::Create();
        KZemObject* container = KZemObject::Create(manager, "container");
        ASSERT_NE(KZemObject::Create(container, "member"), nullptr);
        manager->CreateZemDataType("mine", eZemDouble);
        manager->Internal_RegisterZemClass("Rock", KZemObject::ClassId, nullptr, "Rock");
        manager->Internal_RegisterZemClass("Rock", KZemObject::ClassId, nullptr, "Rock");
        manager->Destroy();
    }
}

TEST(SdkManagers, CanBeCreatedAndDestroyedWhileAnotherIsBeingDestroyed)
{
    for (const bool isLate : {false, true}) {
        SCOPED_TRACE(isLate);
        KZemSdkManager* ending = KZemSdkManager::Create();
        KZemSdkManager* other = KZemSdkManager::Create();
        KZemSdkManager* late = nullptr;
        // This function is called while `ending` is being destroyed. It calls `Destroy` for `ending` again,
        // destroys a second manager, and creates a third.
        const auto action = [&] {
            ending->Destroy();
            other->Destroy();
            late = KZemSdkManager::Create();
        };
        // A manager destroys its objects first, and its message emitter later. `isLate` selects which of them
        // calls `action`.
        if (isLate) {
            auto* emitter = new CallingWhenDestroyed<KZemMessageEmitter>;
            emitter->action = action;
            ending->SetMessageEmitter(emitter);
        } else {
            RegisteredObject::Create<CallingWhenDestroyed<RegisteredObject>>(*ending, "KZemNode")->action =
                action;
        }
        ending->Destroy();

        // Data types such as `DTBool` and the import settings exist until the last manager is destroyed.
        EXPECT_TRUE(DTBool.Valid());
        EXPECT_NE(KZemObject::Create(late, ""), nullptr);
        EXPECT_TRUE(KZemIOSettings::IsIOSettingsAllocated());
        late->Destroy();
        EXPECT_FALSE(DTBool.Valid());
        EXPECT_FALSE(KZemIOSettings::IsIOSettingsAllocated());
    }
}

TEST_F(SdkManager, HasNoPluginsOrTranslationsByDefault)
{
    EXPECT_FALSE(manager->SetLocale("deu"));
    // Without a translation, `Localize` returns the default text. If there is none, it returns the id.
    EXPECT_STREQ(manager->Localize("id", "text"), "text");
    EXPECT_STREQ(manager->Localize("id"), "id");
    EXPECT_FALSE(manager->LoadPlugin("no library"));
    EXPECT_EQ(manager->GetPlugins().GetCount(), 0);
    EXPECT_EQ(manager->FindPlugin("name", "1"), nullptr);
}

TEST_F(SdkManager, EmitPluginsEventNotifiesPluginsInLoadingOrder)
{
    kzemevents::KZemEmitter first;
    kzemevents::KZemEmitter second;
    auto& loaded = KZemSdkManagerPrivate::Of(*manager).mPluginEmitters;
    // Plug-in `a` was loaded before `b`, but `b` is created first here.
    loaded = {&first, &second};
    std::string notified;
    Plugin b(second, [&] { notified += 'b'; });
    Plugin a(first, [&] { notified += 'a'; });
    // The plug-ins only listen to the event `Saved`, so the first event doesn't reach them.
    EXPECT_TRUE(manager->EmitPluginsEvent(KZemObjectPropertyChanged(KZemProperty())));
    EXPECT_TRUE(manager->EmitPluginsEvent(Saved()));
    EXPECT_EQ(notified, "ab");

    // A plug-in can unload all plug-ins when it is notified. The next plug-in isn't notified then.
    a.action = [&] { loaded.clear(); };
    manager->EmitPluginsEvent(Saved());
    EXPECT_EQ(notified, "ab");
}

TEST_F(SdkManager, CreateZemDataTypeRequiresNameAndValidType)
{
    const int count = manager->GetZemDataTypeCount();
    EXPECT_FALSE(manager->CreateZemDataType(nullptr, eZemDouble).Valid());
    EXPECT_FALSE(manager->CreateZemDataType("Depth", eZemTypeCount).Valid());
    const KZemDataType first = manager->CreateZemDataType("Depth", eZemDouble);
    // Several data types can have the same name.
    manager->CreateZemDataType("Depth", eZemInteger);
    EXPECT_EQ(manager->GetZemDataTypeCount(), count + 2);
    EXPECT_TRUE(manager->GetZemDataTypeFromName("Depth") == first);  // Not the second type with this name.
}

TEST(SdkManagerNames, PrefixNameReplacesOldPrefix)
{
    // The old prefix ends at the first "::". If the name without this prefix is empty, the new prefix isn't
    // added.
    const struct {
        const char* prefix;
        const char* name;
        const char* result;
    } cases[] = {
        {"Model::", "Cube", "Model::Cube"},    {"Model::", "Material::Cube", "Model::Cube"},
        {"Model::", "A::B::C", "Model::B::C"}, {"Model::", "", ""},
        {"Model::", "Material::", ""},         {nullptr, "Material::Cube", "Cube"},
        {"", "Material::Cube", "Cube"},        {"Model::", nullptr, ""},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(KZemSdkManager::PrefixName(c.prefix, c.name).Buffer(), c.result) << c.result;
    }
}

TEST(SdkManagerMemory, SetMemoryAllocatorSetsNormalAndDebugFunctionsSeparately)
{
    // An allocator has five normal functions, and a debug version of each. Each group is set only if all five
    // functions exist. `calls` counts the calls of `malloc` and `debugMalloc`.
    static int calls;
    calls = 0;
    const auto malloc = [](size_t size) { return ++calls, std::malloc(size); };
    const auto debugMalloc = [](size_t size, int, const char*, int) { return ++calls, std::malloc(size); };
    const auto debugCalloc = [](size_t count, size_t size, int, const char*, int) {
        return std::calloc(count, size);
    };
    const auto debugRealloc = [](void* block, size_t size, int, const char*, int) {
        return std::realloc(block, size);
    };
    const auto debugFree = [](void* block, int) { std::free(block); };
    const auto debugMsize = [](void*, int) { return size_t(0); };

    class Allocator : public KZemDefaultMemoryAllocator {
    } allocator;
    allocator.mMallocHandler = malloc;
    allocator.mFreeHandler = nullptr;
    allocator.mMallocHandler_Debug = debugMalloc;
    allocator.mCallocHandler_Debug = debugCalloc;
    allocator.mReallocHandler_Debug = debugRealloc;
    allocator.mFreeHandler_Debug = debugFree;
    allocator.mMsizeHandler_Debug = debugMsize;

    EXPECT_FALSE(KZemSdkManager::SetMemoryAllocator(nullptr));
    // A normal function is missing, so only the debug functions are set.
    EXPECT_FALSE(KZemSdkManager::SetMemoryAllocator(&allocator));
    ZemSdkFree(ZemSdkMalloc(1));
    EXPECT_EQ(calls, 0);
    ZemSdkFree_Debug(ZemSdkMalloc_Debug(1, 0, "", 0), 0);
    EXPECT_EQ(calls, 1);

    allocator.mFreeHandler = [](void* block) { std::free(block); };
    EXPECT_TRUE(KZemSdkManager::SetMemoryAllocator(&allocator));
    ZemSdkFree(ZemSdkMalloc(1));
    EXPECT_EQ(calls, 2);

    // Restore the default functions.
    KZemDefaultMemoryAllocator normal;
    EXPECT_TRUE(KZemSdkManager::SetMemoryAllocator(&normal));
    SetMallocHandler_Debug(nullptr);
    SetCallocHandler_Debug(nullptr);
    SetReallocHandler_Debug(nullptr);
    SetFreeHandler_Debug(nullptr);
    SetMsizeHandler_Debug(nullptr);
}
