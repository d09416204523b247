#include <filesystem>

#include <gtest/gtest.h>

#include "tests/shading/shading_fixture.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/xref_manager.h"
#include "zemfilesdk/shading/assets/memory_asset_library.h"
#include "zemfilesdk/shading/binding/binding_functions.h"
#include "zemfilesdk/shading/binding/binding_table.h"
#include "zemfilesdk/shading/binding/implementation.h"
#include "zemfilesdk/shading/binding/implementation_file_p.h"
#include "zemfilesdk/shading/materials/surface_phong.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr char kHLSL[] = "ImplementationHLSL";

const std::string kDescription = R"(<any render="Foo">
  <LANGUAGE name="HLSL" version="3"/><api name="DirectX" version="9"/><root_bindings name="root"/><?api ?>
  <constants>
    <float name="f" val="1"/><integer name="i" val="4"/><boolean name="b" val="YES"/>
    <color name="c" valR="2" valB="0.5"/><string name="s" val="text"/>
  </constants>
  <constants><float name="f" val="2.5"/></constants>
  <bindings name="root">
    <desc val="a.fx|lost.fx"/><code val="lost.fx|a.fx" tag="main"/>
    <MAP_INTERFACE source="DiffuseColor" destination="tint"/><map_bindings source="other" destination="more"/>
    <map_operator source="sum" destination="size"/><map_constant source="s"/><unknown/>
  </bindings>
  <bindings target="light"/>
  <operator name="sum" function="AddOp">
    <map_bindings source="other" destination="X"/>
    <map_constant source="f" destination="X"/><map_interface source="DiffuseFactor" destination="Y"/>
  </operator>
</any>)";

class ImplementationFile : public ManagerFixture {
protected:
    void Name(KZemObject* object, const char* kind, const std::string& file)
    {
        KZemTypedProperty<KString>(KZemProperty::Create(object, kind, DTString)).Set(file.c_str());
    }

    KZemImplementation* Add(KZemObject* object, const char* api, const char* language)
    {
        KZemImplementation* implementation = KZemImplementation::Create(manager, "");
        implementation->mRenderAPI.Set(api);
        implementation->mShaderLanguage.Set(language);
        if (object) object->AddImplementation(implementation);
        return implementation;
    }

    TemporaryFolder folder;
    KZemSurfacePhong* material = KZemSurfacePhong::Create(manager, "");
};

TEST_F(ImplementationFile, DescriptionFileIsSearchedInFolderOfDocument)
{
    // A material can refer to an XML file that describes its implementation. Relative paths are relative to
    // the folder of the document, not to the current folder.
    //
    // The document is in the folder "there", and "here" becomes the current folder. Both folders contain an
    // "own.xml", but "lost.xml" exists only in the current folder. The attribute "render" becomes the name of
    // the implementation.
    folder.Write("here/own.xml",
                 "<any render=\"here\"><api name=\"DirectX\"/><language name=\"HLSL\"/></any>");
    folder.Write("here/lost.xml", kDescription);
    folder.Write("there/own.xml",
                 "<any render=\"there\"><api name=\"DirectX\"/><language name=\"HLSL\"/></any>");
    KZemDocument* document = KZemDocument::Create(manager, "");
    KZemTypedProperty<KString>(document->GetDocumentInfo()->mSrcDocumentUrl)
        .Set((folder / "there/scene.zem").c_str());
    document->ConnectSrcObject(material);
    KZemObject* other = KZemSurfacePhong::Create(document, "");
    Name(material, kHLSL, "own.xml");
    Name(other, kHLSL, "lost.xml");
    const std::filesystem::path current = std::filesystem::current_path();
    std::filesystem::current_path(folder / "here");
    const KZemImplementation* own = GetImplementation(material, kHLSL);
    const KZemImplementation* lost = GetImplementation(other, kHLSL);
    std::filesystem::current_path(current);
    ASSERT_NE(own, nullptr);
    EXPECT_STREQ(own->GetName(), "there");
    EXPECT_EQ(lost, nullptr);
}

TEST_F(ImplementationFile, GetImplementationReadsAllElementsAndCachesResult)
{
    // `kDescription` describes an implementation with constants, two binding tables and an operator.
    const std::string shader = folder.Write("shaders/a.fx");
    folder.Write("shaders/foo.xml", kDescription);
    manager->GetXRefManager().AddXRefProject("host", folder.Path().c_str());
    Name(material, kHLSL, "shaders/foo.xml");
    const KZemImplementation* it = GetImplementation(material, kHLSL);
    ASSERT_NE(it, nullptr);
    EXPECT_STREQ(it->GetName(), "Foo");
    // The name "Foo", and the versions 3 and 9.
    EXPECT_EQ(Text(it->mRenderName + it->mShaderLanguageVersion.Get() + it->mRenderAPIVersion.Get()),
              "Foo39");

    std::string constants;
    for (KZemProperty p = it->GetConstants().GetChild(); p.IsValid(); p = p.GetSibling()) {
        constants += Text(p.GetName() + "=" + KZemGet<KString>(p) + " ");
    }
    // The file defines "f" twice, and the second value is used. The red component of "c" is 2 in the file,
    // and is limited to 1.
    EXPECT_EQ(constants, "f=2.500000 i=4 b=true c=1.000000,0.000000,0.500000,1.000000 s=text ");

    const KZemBindingTable* root = it->GetRootTable();
    ASSERT_NE(root, nullptr);
    // The file "lost.fx" doesn't exist, so its path is empty.
    const std::vector<std::string> values = {"TargetName:KString=root",
                                             "TargetType:KString=default",
                                             "CodeAbsoluteURL:XRefUri=|" + shader,
                                             "CodeRelativeURL:XRefUri=|" + shader,
                                             "CodeTAG:KString=main",
                                             "DescAbsoluteURL:XRefUri=" + shader + "|",
                                             "DescRelativeURL:XRefUri=" + shader + "|",
                                             "DescTAG:KString=shader"};
    EXPECT_EQ(Describe(*root), values);
    std::string entries;
    for (size_t i = 0; i < root->GetEntryCount(); ++i) {
        const KZemBindingTableEntry& entry = root->GetEntry(i);
        EXPECT_STREQ(entry.GetEntryType(false), "ZemSemanticEntry");
        entries += std::string(entry.GetEntryType(true)) + ":" + entry.GetSource() + ">" +
                   entry.GetDestination() + " ";
    }
    // Each entry: the type and the name of its source, and its destination.
    EXPECT_EQ(entries, "KZemPropertyEntry:DiffuseColor>tint KZemBindingsEntry:other>more "
                       "KZemOperatorEntry:sum>size KZemConstantEntry:s> ");
    // The second table has no name.
    EXPECT_EQ(it->GetTableByTargetName(""), it->GetTable(1));

    float x = 0, y = 0;
    EXPECT_TRUE(EvaluateEntryAs(it->GetOperatorByTargetName("sum"), material, "X", x));
    EXPECT_TRUE(EvaluateEntryAs(it->GetOperatorByTargetName("sum"), material, "Y", y));
    // The constant "f" is 2.5, and the property "DiffuseFactor" is 1.
    EXPECT_EQ(x + y, 3.5f);

    // The second call doesn't read the file again.
    EXPECT_EQ(GetImplementation(material, kHLSL), it);
    EXPECT_EQ(material->GetSrcObjectCount(KZemImplementation::ClassId), 1);
    // While the file is read, the SDK manager also searches for files in its folder, but not afterwards.
    EXPECT_FALSE(manager->GetXRefManager().HasXRefProject("Implementation Path"));
}

TEST_F(ImplementationFile, GetImplementationReturnsNullForUnsuitableFile)
{
    // No path, a path that libxml2 would read as the standard input, a missing file, a folder, an empty file
    // and an incomplete file.
    const std::string files[] = {"",
                                 "-",
                                 folder / "lost.xml",
                                 folder.Path(),
                                 folder.Write("empty.xml"),
                                 folder.Write("cut.xml", kDescription.substr(0, kDescription.size() / 2))};
    for (const std::string& file : files) {
        Name(material, kHLSL, file);
        EXPECT_EQ(GetImplementation(material, kHLSL), nullptr) << file;
    }
    EXPECT_EQ(CountLiving<KZemImplementation>(), 0);

    // This file describes an HLSL implementation, which is created, but not connected to the material.
    Name(material, "ImplementationCGFX", folder.Write("foo.xml", kDescription));
    EXPECT_EQ(GetImplementation(material, "ImplementationCGFX"), nullptr);
    EXPECT_EQ(material->GetSrcObjectCount(KZemImplementation::ClassId), 0);
    EXPECT_EQ(CountLiving<KZemImplementation>(), 1);
}

TEST_F(ImplementationFile, GetImplementationReturnsLastImplementationOfKind)
{
    // Each kind, and the render API and shading language of an implementation of this kind.
    const struct {
        const char* kind;
        const char* api;
        const char* language;
    } cases[] = {{"ImplementationPreview", "PreviewColorAPI", "any"},
                 {"ImplementationMentalRay", "MentalRay", "MentalRaySL"},
                 {"ImplementationCGFX", "any", "CGFX"},
                 {kHLSL, "DirectX", "HLSL"},
                 {"ImplementationGeneric", "Vespari", "any"}};
    for (const auto& c : cases) {
        EXPECT_EQ(GetImplementation(material, c.kind), nullptr) << c.kind;
        Add(material, c.api, c.language);
        const KZemImplementation* second = Add(material, c.api, c.language);
        EXPECT_EQ(GetImplementation(material, c.kind), second) << c.kind;
    }
    // An unknown kind (names are case-sensitive), no kind, and no object.
    EXPECT_EQ(GetImplementation(material, "implementationhlsl"), nullptr);
    EXPECT_EQ(GetImplementation(material, nullptr), nullptr);
    EXPECT_EQ(GetImplementation(nullptr, kHLSL), nullptr);
}

TEST_F(ImplementationFile, ReferenceCloneUsesImplementationOfOriginal)
{
    // `reference` is a clone of the material and has no implementation of its own.
    KZemObject* reference = material->Clone(nullptr, KZemObject::eReferenceClone);
    // The clone refers to a missing description file.
    Name(reference, kHLSL, folder / "lost.xml");
    // The material has a reference clone of an implementation. The result is the original of this clone.
    KZemImplementation* original = Add(nullptr, "DirectX", "HLSL");
    material->AddImplementation(original->TypedClone(nullptr, KZemObject::eReferenceClone));
    EXPECT_EQ(GetImplementation(reference, kHLSL), original);
}

TEST_F(ImplementationFile, GetImplementationFindsFilesThroughPathResolver)
{
    folder.Write("shaders/library/foo.xml", kDescription);
    const std::string shader = folder.Write("shaders/library/a.fx");
    KZemMemoryAssetLibraryManager assets(folder.Path().c_str());
    KZemObject* object = KZemObject::Create(manager, "");
    Name(object, kHLSL, "library/foo.xml");
    // "library/foo.xml" isn't found until the resolver also searches the folder "shaders".
    EXPECT_EQ(GetImplementation(object, kHLSL, *assets.pathResolver()), nullptr);
    assets.pathResolver()->addSearchPath("shaders");
    const KZemImplementation* it = GetImplementation(object, kHLSL, *assets.pathResolver());
    ASSERT_NE(it, nullptr);
    // The description refers to "a.fx" and "lost.fx". The second file doesn't exist, so its path is empty.
    EXPECT_EQ(Text(it->GetRootTable()->mDescAbsoluteURL.Get().ConvertToFileName()), shader + "|");
}

TEST_F(ImplementationFile, GetImplementationFindsFilesThroughHostCallback)
{
    // The description refers to two shader files: "a.fx", which the callback finds, and "lost.fx", which it
    // doesn't find. Their paths are relative to the folder of the description.
    const std::string file = folder.Write("foo.xml", kDescription);
    for (const std::string prefix : {"library/", ""}) {
        KZemObject* object = KZemObject::Create(manager, "");
        Name(object, kHLSL, prefix + "foo.xml");
        const KZemImplementation* it =
            GetImplementation(object, kHLSL, [&](const KString& path, KString& resolved) {
                resolved = Text(path) == prefix + "foo.xml" ? file.c_str() : "/found/a.fx";
                // The result is true only for "a.fx". But the path of the description is used nevertheless.
                return Text(path) == prefix + "a.fx";
            });
        ASSERT_NE(it, nullptr);
        EXPECT_EQ(Text(it->GetRootTable()->mDescAbsoluteURL.Get().ConvertToFileName()), "/found/a.fx|");
    }
}

}  // namespace
