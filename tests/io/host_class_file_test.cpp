// Tests how objects of a host's own classes are saved in native files and read again.

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

void AddWeight(KZemObject& object)
{
    const double weight = 3;
    KZemTypedProperty<double> property;
    property.FindOrCreate(property, &object, "Weight", &weight, false);
}

}  // namespace

class Rock : public KZemObject {
    KZEM_DECLARE_OBJECT(Rock);

protected:
    bool ConstructProperties(bool forceSet) override
    {
        KZemObject::ConstructProperties(forceSet);
        AddWeight(*this);
        return true;
    }
};
KZEM_DEFINE_OBJECT(Rock);
Rock::Rock(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}
Rock::~Rock() = default;

class Hill : public KZemNode {
    KZEM_DECLARE_OBJECT(Hill);

protected:
    bool ConstructProperties(bool forceSet) override
    {
        KZemNode::ConstructProperties(forceSet);
        AddWeight(*this);
        return true;
    }
};
KZEM_DEFINE_OBJECT(Hill);
Hill::Hill(KZemSdkManager& manager, const char* name) : KZemNode(manager, name) {}
Hill::~Hill() = default;

using HostClassInFiles = ManagerFixture;

TEST_F(HostClassInFiles, ObjectsKeepTheirClassButNodesBecomeKZemNode)
{
    // Register two classes of a host. `Rock` derives from `KZemObject`, and `Hill` from `KZemNode`. Both add
    // the property "Weight".
    Rock::ClassId = manager->Internal_RegisterZemClass("Rock", KZemObject::ClassId,
                                                       &KZemObjectBinding<Rock>::CreateFunction, "Rock");
    Hill::ClassId = manager->Internal_RegisterZemClass("Hill", KZemNode::ClassId,
                                                       &KZemObjectBinding<Hill>::CreateFunction, "Hill");
    KZemScene* scene = KZemScene::Create(manager, "");
    Hill* hill = Hill::Create(scene, "Hill");
    scene->GetRootNode()->AddChild(hill);
    for (KZemObject* object :
         {static_cast<KZemObject*>(hill), static_cast<KZemObject*>(Rock::Create(scene, "Rock"))})
        KZemTypedProperty<double>(object->FindProperty("Weight")).Set(7);

    const TemporaryFolder folder;
    const std::string name = folder / "a.zem";
    constexpr int kBinary6 = 0;
    constexpr int kBinary7 = 3;
    // Save an object of each class to a native file, and read the file again.
    for (const int format : {kBinary6, kBinary7}) {
        KZemExporter* exporter = KZemExporter::Create(manager, "");
        exporter->SetFileFormat(format);
        ASSERT_TRUE(exporter->Initialize(name.c_str()) && exporter->Export(scene));
        KZemScene* copy = KZemScene::Create(manager, "");
        KZemImporter* importer = KZemImporter::Create(manager, "");
        ASSERT_TRUE(importer->Initialize(name.c_str()) && importer->Import(copy));
        const std::pair<const char*, kZemClassId> cases[] = {{"Rock", Rock::ClassId},
                                                             {"Hill", KZemNode::ClassId}};
        for (const auto& [objectName, classId] : cases) {
            const KZemObject* object = copy->FindSrcObject(objectName);
            ASSERT_TRUE(object) << objectName;
            EXPECT_EQ(object->GetClassId(), classId) << objectName;
            // Both objects keep the property that their class has added.
            EXPECT_EQ(KZemGet<double>(object->FindProperty("Weight")), 7) << objectName;
        }
    }
}
