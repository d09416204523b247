#include <gmock/gmock.h>

#include <set>

#include "tests/attributes/manager_fixture.h"
#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/collection.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/xref_manager.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/shading/assets/embedded_files_accumulator.h"

using namespace zemsdk_vq_infra;

class StepRecorder : public KZemProcessor {
    KZEM_DECLARE_OBJECT(StepRecorder);

public:
    std::vector<std::string> steps;
    bool begins = true;

protected:
    bool internal_ProcessCollectionBegin(KZemCollection*) override
    {
        steps.push_back("begin");
        return begins;
    }
    bool internal_ProcessCollectionEnd(KZemCollection*) override
    {
        steps.push_back("end");
        return false;
    }
    bool internal_ProcessObject(KZemObject* object) override
    {
        steps.push_back(object->GetName());
        return false;
    }
};

KZEM_DEFINE_OBJECT(StepRecorder);
StepRecorder::StepRecorder(KZemSdkManager& manager, const char* name) : KZemProcessor(manager, name) {}
StepRecorder::~StepRecorder() = default;

namespace {

class Processor : public ManagerFixture {
protected:
    Processor()
    {
        StepRecorder::ClassId = manager->Internal_RegisterZemClass(
            "StepRecorder", KZemProcessor::ClassId, &KZemObjectBinding<StepRecorder>::CreateFunction);
        manager->GetXRefManager().AddXRefProject("files", folder.Path().c_str());
    }

    static KZemProperty AddUrlProperty(const KZemProperty& parent, const char* property,
                                       const std::string& files)
    {
        KZemProperty url = KZemProperty::Create(parent, property, DTXRefUri);
        KZemTypedProperty<zemURI>(url).Set(zemURI(files.c_str()));
        return url;
    }

    /// Returns "path=URL object.property#index ..." for each file, with the path relative to the folder.
    std::vector<std::string> List(const KZemEmbeddedFilesAccumulator& accumulator) const
    {
        std::vector<std::string> lines;
        const auto& files = accumulator.GetEmbeddedFiles();
        for (auto file = files.Begin(); file != files.End(); ++file) {
            std::set<std::string> uses;
            const auto& consumers = file->GetValue().mConsumers;
            for (auto user = consumers.Begin(); user != consumers.End(); ++user) {
                for (auto use = user->GetValue().Begin(); use != user->GetValue().End(); ++use) {
                    uses.insert(std::string(user->GetKey()->GetName()) + "." +
                                use->GetValue().mPropName.Buffer() + "#" +
                                std::to_string(use->GetValue().mIndex));
                }
            }
            lines.push_back(folder.Shorten(file->GetKey().Buffer()) + "=" + file->GetValue().mUrl.Buffer());
            for (const std::string& use : uses) lines.back() += " " + use;
        }
        return lines;
    }

    TemporaryFolder folder;
    KZemCollection* collection = KZemCollection::Create(manager, "top");
};

TEST_F(Processor, ProcessCollectionVisitsMembersBetweenBeginAndEnd)
{
    StepRecorder* recorder = StepRecorder::Create(manager, "");
    EXPECT_TRUE(recorder->ProcessCollection(collection));
    KZemObject* first = KZemObject::Create(collection, "a");
    KZemObject::Create(KZemCollection::Create(collection, "b"), "hidden");
    EXPECT_TRUE(recorder->ProcessCollection(collection));
    EXPECT_FALSE(recorder->ProcessObject(first));
    recorder->begins = false;
    EXPECT_FALSE(recorder->ProcessCollection(collection));
    // The steps of the four calls: an empty collection, a collection with the members "a" and "b", the single
    // object "a", and a collection that the processor has refused to begin. "hidden" is a member of "b", and
    // isn't visited.
    EXPECT_THAT(recorder->steps,
                testing::ElementsAre("begin", "end", "begin", "a", "b", "end", "a", "begin"));

    // The base class ignores all objects.
    KZemProcessor* plain = KZemProcessor::Create(manager, "");
    EXPECT_FALSE(plain->ProcessObject(first));
    EXPECT_TRUE(plain->ProcessCollection(collection));
}

TEST_F(Processor, CloneHasClassAndNameOfOriginal)
{
    const StepRecorder* recorder = StepRecorder::Create(manager, "r");
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        const StepRecorder* clone = recorder->TypedClone(collection, type);
        ASSERT_NE(clone, nullptr);
        EXPECT_STREQ(clone->GetName(), "r");
        EXPECT_TRUE(collection->IsConnectedSrcObject(clone));
    }
    EXPECT_EQ(recorder->Clone(nullptr, KZemObject::eNoClone), nullptr);
}

TEST_F(Processor, EmbeddedFilesAccumulatorListsFilesOfURLProperties)
{
    for (const char* name : {"a.png", "b.png", "skipped.png", "own.png", "sub/c.png"}) folder.Write(name);
    MakePipe(folder / "pipe");
    // `ProcessCollection` doesn't search the properties of the collection itself, so this file isn't found.
    AddUrlProperty(collection->GetRootProperty(), "File", "own.png");
    const KZemProperty one = KZemObject::Create(collection, "one")->GetRootProperty();
    // A URL property can contain several paths. Missing files, pipes and folders are ignored.
    AddUrlProperty(one, "File", "lost.png|" + folder / "b.png" + "|pipe|sub|a.png");
    const KZemProperty group = AddUrlProperty(one, "Group", "");
    AddUrlProperty(group, "Skipped", "skipped.png");
    // This isn't a URL property, so its file isn't found.
    KZemProperty text = KZemProperty::Create(one, "Text", DTString);
    KZemTypedProperty<KString>(text).Set(KString("own.png"));
    // Nested documents are searched too.
    KZemDocument* inner = KZemDocument::Create(collection, "inner");
    AddUrlProperty(inner->GetRootProperty(), "Skipped", "a.png");
    AddUrlProperty(AddUrlProperty(KZemObject::Create(inner, "two")->GetRootProperty(), "Group", ""), "File",
                   "b.png");

    // The accumulator ignores the property "Skipped" of "Group", but not the one of "inner".
    KSet2<KString> skipped;
    skipped.Insert("Group|Skipped");
    KZemEmbeddedFilesAccumulator accumulator(*manager, "", skipped);
    KZemEmbeddedFilesAccumulator assigned = accumulator;
    EXPECT_TRUE(accumulator.ProcessCollection(collection));
    // Each line starts with the path and the URL of a file. Then it lists the properties that refer to the
    // file, in the form "object.property#index". The index is the position of the file's path in the
    // property.
    const std::vector<std::string> expected = {"/a.png=a.png inner.Skipped#0 one.File#4",
                                               "/b.png=b.png one.File#1 two.Group|File#0"};
    EXPECT_EQ(List(accumulator), expected);
    // A copy of an accumulator contains the files that were found before it was copied.
    EXPECT_TRUE(List(assigned).empty());
    assigned = accumulator;
    EXPECT_EQ(List(assigned), expected);
    EXPECT_EQ(List(KZemEmbeddedFilesAccumulator(accumulator)), expected);
}

TEST_F(Processor, EmbeddedFilesAccumulatorSearchesDeepCyclesOfCollections)
{
    // Each of these collections contains the next one, and the last contains the first. A recursive function
    // could overflow the stack here.
    KZemCollection* last = collection;
    for (int i = 0; i < 30000; ++i) last = KZemCollection::Create(last, "last");
    last->ConnectSrcObject(collection);
    AddUrlProperty(last->GetRootProperty(), "File", "a.png");
    KZemEmbeddedFilesAccumulator accumulator(*manager, "", {});
    EXPECT_TRUE(accumulator.ProcessCollection(collection));
    // The file doesn't exist yet.
    EXPECT_TRUE(List(accumulator).empty());
    folder.Write("a.png");
    EXPECT_TRUE(accumulator.ProcessObject(collection));
    EXPECT_EQ(List(accumulator), std::vector<std::string>{"/a.png=a.png last.File#0"});
}

}  // namespace
