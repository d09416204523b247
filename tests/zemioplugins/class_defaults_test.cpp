// Tests the default values of classes in native files, including defaults that a host has changed, and
// classes that a host has registered. Files don't store a value for each object that has the default.

#include "tests/zemioplugins/export_fixture.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/attributes/null.h"
#include "zemfilesdk/attributes/skeleton.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/collection.h"
#include "zemfilesdk/io/importer.h"

using namespace zemsdk_vq_infra;

namespace harbour {

/// A custom class of a host: derives from a class of the library, and adds the property "Power" with the
/// default value 3.
template <class Base>
class WithPower : public Base {
public:
    using Base::Base;

protected:
    bool ConstructProperties(bool forceSet) override
    {
        Base::ConstructProperties(forceSet);
        const double power = 3;
        mPower.FindOrCreate(mPower, this, "Power", &power, forceSet, ZemPropertyFlags::eFlagAnimatable);
        return true;
    }

private:
    KZemTypedProperty<double> mPower;
};

#define HOST_CLASS(Class, Base)                                                                              \
    class Class : public WithPower<Base> {                                                                   \
        KZEM_DECLARE_OBJECT(Class);                                                                          \
    };                                                                                                       \
    KZEM_DEFINE_OBJECT(Class);                                                                               \
    Class::Class(KZemSdkManager& manager, const char* name) : WithPower<Base>(manager, name) {}              \
    Class::~Class() = default

HOST_CLASS(Engine, KZemNode);
HOST_CLASS(Beacon, KZemLight);
HOST_CLASS(Crew, KZemCollection);

}  // namespace harbour

namespace {

using namespace harbour;

struct Form {
    int format;
    const char* version;
};
/// The native formats whose files contain templates: version 7 as binary and ASCII, and version 6 if it is
/// exported as "ZEM200900v7".
const Form kFormsWithTemplates[] = {{3, ""}, {4, ""}, {0, "ZEM200900v7"}};

class ClassDefaults : public ExportFixture {
protected:
    template <class T>
    void Register(const char* name, const kZemClassId& parent, const char* typeName = nullptr)
    {
        T::ClassId = manager->Internal_RegisterZemClass(name, parent, &KZemObjectBinding<T>::CreateFunction,
                                                        typeName, name);
    }

    /// Exports the scene, and imports the file into a new scene.
    KZemScene* ExportAndImport(const Form& form)
    {
        version = form.version;
        EXPECT_TRUE(Export("scene.zem", form.format)) << message;
        return Read();
    }

    KZemScene* Read()
    {
        KZemScene* read = KZemScene::Create(manager, "");
        KZemImporter* importer = KZemImporter::Create(manager, "");
        EXPECT_TRUE(importer->Initialize((folder / "scene.zem").c_str()) && importer->Import(read));
        importer->Destroy();
        return read;
    }
};

double GetNumber(KZemObject* object, const char* property)
{
    return object ? KZemGet<double>(object->FindProperty(property)) : -1;
}

}  // namespace

TEST_F(ClassDefaults, ImportedObjectsKeepTheirValuesIfClassDefaultsHaveChanged)
{
    // Files of some native formats contain the defaults of each class. For each object, they contain only the
    // values that differ from these defaults. So if a host changes the defaults after the export, the
    // importer must still use those from the file.
    //
    // `usual` is the library's default of `property`. All these classes have the type "NodeAttribute" in
    // files, but each class has its own defaults.
    const struct {
        const char* node;
        KZemNodeAttribute* attribute;
        const char* property;
        double usual;
    } cases[] = {
        {"light", KZemLight::Create(scene, ""), "Intensity", 100},
        {"camera", KZemCamera::Create(scene, ""), "NearPlane", 10},
        {"null", KZemNull::Create(scene, ""), "Size", 100},
        {"bone", KZemSkeleton::Create(scene, ""), "Size", 100},
    };
    const auto setDefaults = [&](double change) {
        for (const auto& c : cases) {
            const double value = c.usual + change;
            c.attribute->GetClassRootProperty().Find(c.property).Set(&value, eZemDouble);
        }
    };
    for (const auto& c : cases) AddNode(c.node)->SetNodeAttribute(c.attribute);
    for (const Form& form : kFormsWithTemplates) {
        for (const double readersChange : {0, 5, 7}) {
            // Add 5 to the usual defaults for the export, and `readersChange` for the import.
            setDefaults(5);
            version = form.version;
            ASSERT_TRUE(Export("scene.zem", form.format)) << message;
            setDefaults(readersChange);
            const KZemScene* read = Read();
            for (const auto& c : cases) {
                KZemNode* node = read->FindNodeByName(c.node);
                ASSERT_TRUE(node && node->GetNodeAttribute()) << c.node;
                EXPECT_EQ(GetNumber(node->GetNodeAttribute(), c.property), c.usual + 5)
                    << c.node << ", format " << form.format << ", defaults changed by " << readersChange;
            }
        }
    }
    setDefaults(0);
}

TEST_F(ClassDefaults, ObjectsOfUnregisteredClassesGetDefaultsFromFile)
{
    // `Engine` derives from `KZemNode`, and `Beacon` from `KZemLight`. Both classes add the property "Power",
    // whose default is 3.
    for (const Form& form : kFormsWithTemplates) {
        Register<Engine>("Engine", KZemNode::ClassId);
        Register<Beacon>("Beacon", KZemLight::ClassId, "NodeAttribute");
        KZemNode* engine = Engine::Create(scene->GetRootNode(), "engine");
        engine->SetNodeAttribute(Beacon::Create(scene, "beacon"));
        version = form.version;
        ASSERT_TRUE(Export("scene.zem", form.format)) << message;
        manager->UnregisterRuntimeZemClass("Engine");
        manager->UnregisterRuntimeZemClass("Beacon");

        // The importer doesn't know these classes any more, so it must get their defaults from the file.
        KZemNode* read = Read()->FindNodeByName("engine");
        ASSERT_TRUE(read);
        EXPECT_EQ(GetNumber(read, "Power"), 3) << form.format;
        EXPECT_EQ(GetNumber(read->GetNodeAttribute(), "Power"), 3) << form.format;
        // `Beacon` inherits this default from `KZemLight`.
        EXPECT_EQ(GetNumber(read->GetNodeAttribute(), "Intensity"), 100) << form.format;
    }
}

TEST_F(ClassDefaults, CollectionsOfCustomClassAreSavedWithTheirMembers)
{
    Register<Crew>("Crew", KZemCollection::ClassId);
    KZemCollection* crew = Crew::Create(scene, "crew");
    crew->ConnectSrcObject(AddNode("captain"));
    // The binary formats of versions 7 and 6.
    for (const int format : {3, 0}) {
        const KZemScene* read = ExportAndImport({format, ""});
        KZemObject* copy = read->FindSrcObject("crew");
        ASSERT_TRUE(copy) << format;
        // `Crew` adds the property "Power", whose default is 3.
        EXPECT_EQ(GetNumber(copy, "Power"), 3);
        EXPECT_TRUE(copy->IsConnectedSrcObject(read->FindNodeByName("captain")));
    }
}

TEST_F(ClassDefaults, FocalLengthThatIsRoundedInTextFileStillCountsAsDefault)
{
    constexpr int kTextFormat = 4;
    // The default focal length has more digits than the text file contains. The importer must still recognize
    // it as the default, and not store it as the camera's own value.
    AddNode("eye")->SetNodeAttribute(KZemCamera::Create(scene, ""));
    const KZemCamera* camera = ExportAndImport({kTextFormat, ""})->FindNodeByName("eye")->GetCamera();
    ASSERT_TRUE(camera);
    EXPECT_EQ(camera->FocalLength.GetValueInheritType(), eInheritTypeInherit);
}
