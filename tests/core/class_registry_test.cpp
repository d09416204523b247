#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/class_id_info.h"
#include "zemfilesdk/core/class_table_p.h"
#include "zemfilesdk/core/modules.h"
#include "zemfilesdk/platform/notice.h"
#include "zemfilesdk/shading/images/image.h"

#include "tests/core/registered_object.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

class ClassRegistry : public RegisteredObjectFixture {};

TEST(ClassId, InvalidIdReturnsEmptyValues)
{
    // An id that was created without arguments is invalid. Its functions can still be called.
    kZemClassId none;
    kZemClassId other;
    EXPECT_FALSE(none);
    EXPECT_TRUE(none == other);
    EXPECT_FALSE(none.Is(other));
    EXPECT_STREQ(none.GetName(), "");
    EXPECT_STREQ(none.GetZemFileTypeName(true), "");
    EXPECT_STREQ(none.GetObjectTypePrefix(), "");
    EXPECT_FALSE(none.GetParent());
    EXPECT_EQ(none.GetRootClassDefaultPropertyHandle(), nullptr);
    EXPECT_EQ(none.ClassInstanceIncRef(), 0);
    none.SetObjectTypePrefix("A::");
    none.Destroy();
}

TEST_F(ClassRegistry, BuiltInClassesHaveTypeNamesAndPrefixesForNativeFiles)
{
    EXPECT_EQ(manager->GetZemClassCount(), kZemClassTableSize);

    // Native files identify a class by a type name and a subtype name.
    const struct {
        const char* type;
        const char* subType;
        const char* name;  // Empty if there is no such class.
    } files[] = {
        {"Constraint", "", "KZemConstraint"},
        {"Constraint", "Custom", "KzemConstraintCustom"},  // Registered with this spelling.
        {"Geometry", "", "KZemGeometryBase"},
        {"Pose", "", "KZemPose"},
        {"", "KZemUIWidgetColor", ""},
        {"constraint", "", ""},
        {nullptr, nullptr, ""},
    };
    for (const auto& file : files) {
        EXPECT_STREQ(manager->FindZemFileClass(file.type, file.subType).GetName(), file.name) << file.name;
    }

    // Native files add the prefix to the names of objects. A class without a type name or prefix of its own
    // inherits that of its parent.
    const struct {
        const char* name;
        const char* fileType;
        const char* prefix;
    } inherited[] = {
        {"KZemMesh", "Geometry", "Geometry::"},
        {"KZemSkin", "Deformer", "Deformer::"},
        {"KZemAnimCurveKFCurve", "AnimationCurve", "AnimCurve::"},
        {"KZemGenericNode", "GenericNode", ""},
    };
    for (const auto& c : inherited) {
        kZemClassId classId = manager->FindClass(c.name);
        EXPECT_STREQ(classId.GetZemFileTypeName(true), c.fileType) << c.name;
        EXPECT_STREQ(classId.GetObjectTypePrefix(), c.prefix) << c.name;
    }
}

TEST_F(ClassRegistry, GetNextZemClassReturnsAllClassesSortedByName)
{
    std::vector<std::string> names;
    for (kZemClassId id = manager->GetNextZemClass({}); id; id = manager->GetNextZemClass(id)) {
        names.push_back(id.GetName());
    }
    EXPECT_EQ(int(names.size()), manager->GetZemClassCount());
    EXPECT_TRUE(std::is_sorted(names.begin(), names.end()));
}

TEST_F(ClassRegistry, FindClassReturnsFirstOfDuplicateClasses)
{
    const kZemClassId root = KZemObject::ClassId;
    const int count = manager->GetZemClassCount();
    // Native files identify a class by the last two arguments. `sameName` has the same name as the first
    // class, and `sameKey` has the same identification in files.
    const kZemClassId first = manager->Internal_RegisterZemClass("Rock", root, nullptr, "Stone", "Grey");
    const kZemClassId sameName = manager->Internal_RegisterZemClass("Rock", root, nullptr, "Stone", "Red");
    const kZemClassId sameKey = manager->Internal_RegisterZemClass("Pebble", root, nullptr, "Stone", "Grey");

    // The count includes each name only once.
    EXPECT_EQ(manager->GetZemClassCount(), count + 2);
    EXPECT_EQ(manager->FindClass("Rock"), first);
    EXPECT_EQ(manager->FindZemFileClass("Stone", "Grey"), first);
    EXPECT_EQ(manager->FindZemFileClass("Stone", "Red"), sameName);

    // Destroying the other classes doesn't affect the first class.
    kZemClassId(sameName).Destroy();
    kZemClassId(sameKey).Destroy();
    EXPECT_EQ(manager->FindClass("Rock"), first);
    EXPECT_EQ(manager->FindZemFileClass("Stone", "Grey"), first);
    EXPECT_FALSE(manager->FindZemFileClass("Stone", "Red"));
}

TEST_F(ClassRegistry, CreateClassUsesAncestorIfClassHasNoCreateFunction)
{
    // The third argument is the create function of the class. Without it, `CreateClass` creates an object of
    // the nearest ancestor that has such a function. Only the runtime class of this object is "Rock".
    const kZemClassId rock = manager->Internal_RegisterZemClass("Rock", KZemObject::ClassId, nullptr);
    KZemPlug* object = manager->CreateClass(rock, "a");
    ASSERT_NE(object, nullptr);
    EXPECT_EQ(object->GetClassId(), KZemObject::ClassId);
    EXPECT_EQ(object->GetRuntimeClassId(), rock);
    EXPECT_TRUE(object->IsRuntimePlug());

    // `CreateClass` returns null if no ancestor has a create function either, or if the class is invalid.
    const kZemClassId orphan = manager->Internal_RegisterZemClass("Orphan", {}, nullptr);
    EXPECT_EQ(manager->CreateClass(orphan, "a"), nullptr);
    EXPECT_EQ(manager->CreateClass({}, "a"), nullptr);
    EXPECT_EQ(KZemPlug::Create(manager, "a"), nullptr);
}

TEST_F(ClassRegistry, UnregisteringClassDestroysItsObjectsInAllManagers)
{
    KZemSdkManager* other = KZemSdkManager::Create();
    const kZemClassId rock =
        manager->Internal_RegisterZemClass("Rock", KZemObject::ClassId, nullptr, "Stone");
    const kZemClassId pebble = manager->Internal_RegisterZemClass("Pebble", rock, nullptr);

    // "Pebble" is derived from "Rock", so its objects are destroyed too. So is `builtByAncestor`, a
    // `KZemObject` with the runtime class "Rock".
    Make("Pebble", "pebble");
    Make("Rock", "rock");
    RegisteredObject::Create(*other, "Rock", "rock of another manager");
    KZemPlug* builtByAncestor = manager->CreateClass(rock, "made under the class");
    KZemObject* bystander = Make("KZemObject", "bystander");
    bystander->ConnectSrcObject(static_cast<KZemObject*>(builtByAncestor));

    other->UnregisterRuntimeZemClass("Rock");
    EXPECT_THAT(RegisteredObject::deleted, UnorderedElementsAre("pebble", "rock", "rock of another manager"));
    EXPECT_EQ(bystander->GetSrcObjectCount(), 0);  // `builtByAncestor` was destroyed too.
    EXPECT_FALSE(manager->FindClass("Rock"));
    EXPECT_FALSE(manager->FindZemFileClass("Stone", ""));
    // "Pebble" stays registered. Its new parent is the former parent of "Rock".
    EXPECT_EQ(pebble.GetParent(), KZemObject::ClassId);

    other->Destroy();
}

TEST_F(ClassRegistry, ModuleImageInitRegistersOnlyMissingClasses)
{
    // `Module_ImageInit` registers the classes for images. `KZemImage` is still registered, so it keeps its
    // id.
    const kZemClassId image = manager->FindClass("KZemImage");
    manager->UnregisterRuntimeZemClass("KZemRawImage");
    EXPECT_TRUE(Module_ImageInit(manager));
    EXPECT_EQ(KZemImage::ClassId, image);
    EXPECT_EQ(manager->FindClass("KZemRawImage").GetParent(), image);
}

TEST_F(ClassRegistry, StaticClassIdsAreValidUntilLastManagerIsDestroyed)
{
    // All managers share the static class ids, such as `KZemObject::ClassId`.
    KZemSdkManager* second = KZemSdkManager::Create();
    manager->Destroy();
    manager = nullptr;
    EXPECT_EQ(second->FindClass("KZemObject"), KZemObject::ClassId);
    EXPECT_STREQ(second->FindZemFileClass("Constraint", "Aim").GetName(), "KZemConstraintAim");

    second->Destroy();
    EXPECT_FALSE(KZemObject::ClassId);
}

TEST(ClassTable, CreatingManagerFailsIfClassBindingHasNoRowOrIsDuplicate)
{
    // A `KZemClassBinding` connects a C++ class with the row of the class table that has the same name. If
    // this is impossible, no manager can be created, and a message for the user contains the name.
    // `ReplaceNotice` intercepts this message.
    static std::string notice;
    const auto old = platform::ReplaceNotice([](const char*, const char* text) { notice = text; });
    // The class table has no row "KZemRock", and "KZemObject" already has a binding.
    for (const char* name : {"KZemRock", "KZemObject"}) {
        notice.clear();
        static kZemClassId classId;
        const KZemClassBinding binding(name, &classId, nullptr);
        EXPECT_EQ(KZemSdkManager::Create(), nullptr) << name;
        EXPECT_THAT(notice, HasSubstr(name));
    }
    platform::ReplaceNotice(old);
}

TEST(ClassTable, EveryRowHasClassBindingExceptWidgetClasses)
{
    // A `KZemClassBinding` connects a row of the class table with its C++ class.
    for (const KZemClassRow& row : kZemClassTable) {
        // Widget classes have no C++ class of their own, and use that of their parent.
        if (row.mParent && std::string(row.mParent) == "KZemUIWidgetDefinition") continue;
        const KZemClassBinding* binding = KZemClassBinding::GetFirst();
        while (binding && std::string(binding->GetRegisteredName()) != row.mName)
            binding = binding->GetNext();
        EXPECT_TRUE(binding) << row.mName;
    }
}
