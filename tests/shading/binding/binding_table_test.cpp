#include <gtest/gtest.h>

#include "tests/shading/shading_fixture.h"
#include "zemfilesdk/attributes/environment.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/geometry/layer.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/binding/binding_operator.h"
#include "zemfilesdk/shading/binding/binding_table.h"
#include "zemfilesdk/shading/binding/entry_view.h"
#include "zemfilesdk/shading/binding/implementation.h"
#include "zemfilesdk/shading/binding/implementation_filter.h"
#include "zemfilesdk/shading/materials/surface_phong.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

using BindingTable = ManagerFixture;
using EntryView = ManagerFixture;
using Implementation = ManagerFixture;

TEST_F(BindingTable, NewTableHasPropertiesWithDefaultValues)
{
    // The name, the data type and the value of each property.
    const std::vector<std::string> expected = {
        "TargetName:KString=",      "TargetType:KString=",    "CodeAbsoluteURL:XRefUri=",
        "CodeRelativeURL:XRefUri=", "CodeTAG:KString=shader", "DescAbsoluteURL:XRefUri=",
        "DescRelativeURL:XRefUri=", "DescTAG:KString=shader"};
    EXPECT_EQ(Describe(*KZemBindingTable::Create(manager, "")), expected);
    // The base class can't be instantiated.
    EXPECT_EQ(KZemBindingTableBase::Create(manager, ""), nullptr);
}

TEST_F(BindingTable, EntriesAreFoundBySourceOrDestination)
{
    KZemBindingTable* table = KZemBindingTable::Create(manager, "");
    EXPECT_EQ(table->GetEntryForSource(""), nullptr);
    for (int i = 0; i < 50; ++i) {
        KZemBindingTableEntry& entry = table->AddNewEntry();
        entry.SetSource(KString("s") + KString(i));
        entry.SetDestination(KString("d") + KString(i % 10));
    }
    EXPECT_EQ(table->GetEntryForSource("s49"), &table->GetEntry(49));
    // Five entries have this destination. The first of them is returned.
    EXPECT_EQ(table->GetEntryForDestination("d3"), &table->GetEntry(3));
    // The source must match exactly.
    for (const char* name : {"S1", "s", "d1", (const char*)nullptr})
        EXPECT_EQ(table->GetEntryForSource(name), nullptr);
}

TEST_F(BindingTable, ClonesKeepEntriesAndValuesAfterOriginalIsDestroyed)
{
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        KZemBindingTable* table = KZemBindingTable::Create(manager, "table");
        // Give each property a value that isn't its default.
        for (KZemProperty p = table->GetFirstProperty(); p.IsValid(); p = table->GetNextProperty(p)) {
            KZemTypedProperty<KString>(p).Set(p.GetName() + "!");
        }
        table->AddNewEntry().SetSource("colour");
        table->GetEntry(0).SetUserDataPtr(this);
        const auto values = Describe(*table);

        KZemObject* container = KZemObject::Create(manager, "");
        KZemBindingTable* clone = table->TypedClone(container, type);
        ASSERT_NE(clone, nullptr);
        EXPECT_STREQ(clone->GetName(), type == KZemObject::eDeepClone ? "" : "table");
        EXPECT_TRUE(container->IsConnectedSrcObject(clone));
        table->Destroy();
        EXPECT_EQ(Describe(*clone), values);
        ASSERT_EQ(clone->GetEntryCount(), 1u);
        EXPECT_STREQ(clone->GetEntry(0).GetSource(), "colour");
        EXPECT_EQ(clone->GetEntry(0).GetUserDataPtr(), this);
    }
}

TEST_F(EntryView, ViewCanReadAndWriteEntryOnlyIfEntryTypeMatches)
{
    KZemBindingTableEntry entry;
    // An entry has a source and a destination, each with its own type. A view accesses the source if the
    // second argument is true, and otherwise the destination. If the third argument is true, the view also
    // sets the type. Here, only the source gets a type.
    KZemOperatorEntryView(&entry, true, true).SetOperatorName("sum");
    EXPECT_STREQ(entry.GetEntryType(true), "KZemOperatorEntry");
    EXPECT_STREQ(entry.GetEntryType(false), "ZemUnknownEntry");

    // A view for constants can't access the source until `Create` changes its type.
    KZemConstantEntryView constant(&entry, true, false);
    constant.SetConstantName("other");
    EXPECT_STREQ(constant.GetConstantName(), "");
    EXPECT_STREQ(entry.GetSource(), "sum");
    EXPECT_TRUE(constant.Create());
    EXPECT_STREQ(constant.GetConstantName(), "sum");

    // A view without an entry does nothing.
    KZemSemanticEntryView nothing(nullptr, true, true);
    nothing.SetSemantic("COLOR1");
    EXPECT_FALSE(nothing.Create());
    EXPECT_EQ(nothing.GetIndex(), 0);
}

TEST_F(EntryView, SemanticIsSplitIntoNameAndIndex)
{
    // Digits at the end are an index only if at least two characters precede them.
    const struct {
        const char* name;
        const char* semantic;
        int index;
    } cases[] = {{"TEXCOORD12", "TEXCOORD", 12},
                 {"COLOR", "COLOR", 0},
                 {"A1", "A1", 0},
                 {"42", "42", 0},
                 {"", "", 0},
                 {"2D3", "2D", 3}};
    for (const auto& c : cases) {
        KZemBindingTableEntry entry;
        KZemSemanticEntryView view(&entry, false, false);
        view.SetSemantic(c.name);
        // With and without the index.
        EXPECT_EQ(Text(view.GetSemantic(true)), c.name);
        EXPECT_EQ(Text(view.GetSemantic(false)), c.semantic);
        EXPECT_EQ(view.GetIndex(), c.index) << c.name;
    }
}

TEST_F(EntryView, EntryForLayerElementContainsIndexOfLayerAndTypeOfElement)
{
    KZemMesh* mesh = KZemMesh::Create(manager, "");
    mesh->CreateLayer();
    mesh->CreateLayer();
    const auto type = KZemLayerElement::ELayerElementType(3);
    KZemLayerElement* element = mesh->GetLayer(1)->CreateLayerElementOfType(type);
    ASSERT_NE(element, nullptr);

    KZemBindingTableEntry entry;
    KZemLayerEntryView view(&entry, true, true);
    view.SetLayerElement(1, type, false);
    // The index of the layer, the type of the element, and 0 because the element doesn't contain UVs.
    EXPECT_STREQ(entry.GetSource(), "1,3,0");
    EXPECT_EQ(view.GetLayerElement(mesh), element);
    // No element is found if the text doesn't have three parts, or if the layer or the type doesn't exist.
    for (const char* text : {"1,3", "1,3,0,0", "2,3,0", "-1,3,0", "1,9999,0", "1,-4,1"}) {
        entry.SetSource(text);
        EXPECT_EQ(view.GetLayerElement(mesh), nullptr) << text;
    }
}

TEST_F(Implementation, TablesAndOperatorsAreFoundByTargetNameOrType)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemImplementation* implementation = KZemImplementation::Create(scene, "");
    // This object has the runtime class of a table, but not the C++ class. So `GetTable(0)` returns null.
    KZemObject* pretender = KZemObject::Create(manager, "");
    pretender->SetRuntimeClassId(KZemBindingTable::ClassId);
    implementation->ConnectSrcObject(pretender);

    KZemBindingTable* first = implementation->AddNewTable("root", "shader");
    KZemBindingTable* second = implementation->AddNewTable("root", "light");
    KZemBindingOperator* op = implementation->AddNewBindingOperator("sum", "AddOp");
    // The name of a table is its target name with a number, such as "root 7". The next table gets the next
    // number.
    EXPECT_EQ(second->GetName(), "root " + std::to_string(std::stoi(first->GetName() + 5) + 1));
    EXPECT_EQ(first->GetDocument(), scene);
    EXPECT_EQ(implementation->GetTable(0), nullptr);
    EXPECT_EQ(implementation->GetTable(2), second);
    EXPECT_EQ(implementation->GetTableByTargetType("light"), second);
    // There is no root table until `mRootBindingName` contains the target name of a table.
    EXPECT_EQ(implementation->GetRootTable(), nullptr);
    implementation->mRootBindingName.Set("root");
    EXPECT_EQ(implementation->GetRootTable(), first);
    EXPECT_EQ(implementation->GetBindingOperatorCount(), 1);
    EXPECT_EQ(implementation->GetOperatorByTargetName("sum"), op);
    EXPECT_EQ(implementation->GetOperatorByTargetName("root"), nullptr);
}

TEST_F(Implementation, ClonesHaveConstantsAndPropertiesButNotRenderNameOfOriginal)
{
    KZemImplementation* implementation = KZemImplementation::Create(manager, "");
    implementation->mRenderName = "render";
    implementation->mShaderLanguage.Set("HLSL");
    KZemTypedProperty<int>(KZemProperty::Create(implementation->GetConstants(), "n", DTInteger)).Set(7);
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        const KZemImplementation* clone = implementation->TypedClone(nullptr, type);
        EXPECT_EQ(KZemGet<int>(clone->GetConstants().Find("n")), 7);
        EXPECT_EQ(Text(clone->mShaderLanguage.Get()), "HLSL");
        // `mRenderName` isn't a property, so it isn't copied.
        EXPECT_TRUE(clone->mRenderName.IsEmpty());
    }
    // Other implementations don't have the constants.
    EXPECT_FALSE(KZemImplementation::Create(manager, "")->GetConstants().GetChild().IsValid());
}

TEST_F(Implementation, FilterChecksShadingLanguageRenderAPIAndVersions)
{
    KZemImplementation* implementation = KZemImplementation::Create(manager, "");
    implementation->mRenderAPIVersion.Set("9");
    implementation->mShaderLanguageVersion.Set("3");
    using Filter = KZemImplementationFilter;
    // A filter consists of the render API, its version, the shading language and its version. "*" matches
    // everything. By default, an implementation has the API "MentalRay" and the language "MentalRaySL".
    const struct {
        Filter filter;
        bool matches;
    } cases[] = {{Filter(), true},
                 {Filter("MentalRay", "9", "MentalRaySL", "3"), true},
                 {Filter("mentalray", "*", "*", "*"), false},
                 {Filter("*", "3", "*", "*"), false},
                 {Filter("*", "*", "HLSL", "*"), false},
                 {Filter("*", "*", "*", "9"), false}};
    KZemLight* light = KZemLight::Create(manager, "");
    light->AddImplementation(implementation);
    for (const auto& c : cases) {
        EXPECT_EQ(light->GetImplementationCount(&c.filter), int(c.matches)) << "row " << &c - cases;
        // `Match` accepts only implementations, not the objects that have them.
        EXPECT_FALSE(c.filter.Match(light));
        EXPECT_FALSE(c.filter.Match(nullptr));
    }
}

TEST_F(Implementation, FilterCriteriaSelectShadingObjectsAndEnvironments)
{
    // `isSelected` says whether `Criteria` selects the object. `isShading` is the result of
    // `IsShadingObject`, which is false for environments.
    const struct {
        KZemObject* object;
        bool isSelected;
        bool isShading;
    } cases[] = {{KZemLight::Create(manager, ""), true, true},
                 {KZemSurfacePhong::Create(manager, ""), true, true},
                 {KZemTexture::Create(manager, ""), true, true},
                 {KZemEnvironment::Create(manager, ""), true, false},
                 {KZemMesh::Create(manager, ""), false, false}};
    for (const auto& c : cases) {
        KZemObject* holder = KZemObject::Create(manager, "");
        holder->ConnectSrcObject(c.object);
        EXPECT_EQ(holder->GetSrcObjectCount(KZemImplementationFilter::Criteria()), int(c.isSelected));
        EXPECT_EQ(KZemImplementationFilter::IsShadingObject(c.object), c.isShading);
    }
}

}  // namespace
