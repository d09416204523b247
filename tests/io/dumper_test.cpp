#include "zemfilesdk/io/dumper.h"

#include "tests/temporary_folder.h"
#include "zemfilesdk/attributes/null.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/shading/binding/binding_table.h"
#include "zemfilesdk/shading/binding/implementation.h"

using namespace zemsdk_vq_infra;
using testing::HasSubstr;
using testing::Not;

namespace {

class Dumper : public testing::Test {
protected:
    Dumper() { options.mShowIds = false; }
    ~Dumper() override { manager->Destroy(); }

    template <typename Start>
    std::string Dump(const Start& start)
    {
        KZemDumper((folder / "dump").c_str(), "w").Dump(start, options);
        return folder.Read("dump");
    }

    TemporaryFolder folder;
    KZemDumperOptions options;
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemObject* pot = KZemObject::Create(manager, "pot");
};

}  // namespace

TEST_F(Dumper, WritesEachConnectedObjectInDetailOnlyOnce)
{
    // "pot" and "lid" are connected to each other. The dump contains the content of each object only once.
    // Where an object occurs again, only its name is written.
    KZemObject* lid = KZemObject::Create(KZemDocument::Create(manager, "shelf"), "lid");
    pot->ConnectSrcObject(lid);
    lid->ConnectSrcObject(pot);
    const int two = 2;
    KZemProperty cups = KZemProperty::Create(pot, "Cups", DTInteger);
    cups.Set(&two, eZemInteger);
    KZemProperty::Create(cups, "Picture", DTBlob);
    KZemProperty::Create(pot, "Cover", DTReference).ConnectSrcObject(lid);

    EXPECT_EQ(Dump(pot), R"(
. . . . pot [KZemObject] <shelf> {
. . . . . connect-to -> lid [KZemObject] <shelf> {
        . . connect-to -> pot
        . }
        . Cups [Integer] { 2
        . . Picture [Blob] { <blob> }
        . }
        . Cover [Reference] { )"
                         R"(
        . . connect-to -> lid
        . }
        })");

    // If `mChildLimit` is 0, no child properties are written.
    options.mChildLimit = 0;
    EXPECT_EQ(Dump(cups), "\n        Cups [Integer] { 2 }");

    // `mVisitBudget` limits how many objects and properties are written in detail. The two objects use up
    // this limit, so each property of "pot" becomes a line with a 0.
    options = KZemDumperOptions();
    options.mVisitBudget = 2;
    options.mIndentWidth = 1;
    options.mShowDocument = false;
    const std::string potId = std::to_string(pot->GetUniqueID());
    // Lines with the name of an object start with its id, in a column of eight characters.
    const auto column = [](std::string id) { return "\n" + id.append(8 - id.size(), ' '); };
    EXPECT_EQ(Dump(pot), column(potId) + "pot [KZemObject]  {" + column(std::to_string(lid->GetUniqueID())) +
                             ".connect-to -> lid [KZemObject]  {\n        . connect-to -> " + potId +
                             "\n        .}\n        .0\n        .0\n        }");
}

TEST_F(Dumper, WritesOriginalsImplementationsAndBindingsUnlessDisabled)
{
    KZemImplementation* shader = KZemImplementation::Create(manager, "shader");
    KZemBindingTable* table = KZemBindingTable::Create(shader, "table");
    KZemBindingTableEntry& entry = table->AddNewEntry();
    entry.SetSource("Diffuse");
    entry.SetEntryType("From", true);
    entry.SetDestination("color");
    entry.SetEntryType("To", false);
    KZemObject* original = KZemNull::Create(manager, "original");
    KZemObject* clone = original->Clone(nullptr, KZemObject::eReferenceClone);
    original->AddImplementation(shader);

    // Leave out the properties, which aren't tested here.
    options.mChildLimit = 0;
    const std::string all = Dump(clone);
    EXPECT_THAT(all, HasSubstr("\n. . . . . reference-to -> original ["));
    EXPECT_THAT(all, HasSubstr("\n. . . . . . implementation -> shader [KZemImplementation]"));
    EXPECT_THAT(all, HasSubstr("\n        . . . . Diffuse [From] <=> color [To]\n        . . . }"));

    options.mFollowReference = false;
    options.mImplementationLimit = options.mBindingEntries = 0;
    EXPECT_THAT(Dump(clone), Not(HasSubstr("reference-to")));
    EXPECT_THAT(Dump(original), Not(HasSubstr("implementation")));
    EXPECT_THAT(Dump(table), Not(HasSubstr("<=>")));
}

TEST_F(Dumper, WritesChainOf100000ObjectsWithLimitedIndentation)
{
    KZemObject* last = pot;
    for (int i = 0; i < 100'000; ++i) {
        KZemObject* next = KZemObject::Create(manager, "link");
        last->ConnectSrcObject(next);
        last = next;
    }
    last->SetName("last");
    const std::string text = Dump(pot);
    const size_t name = text.find("connect-to -> last [");
    ASSERT_NE(name, text.npos);
    // The indentation is limited to 134 characters. Before it, there are a line break and eight characters
    // for the id.
    EXPECT_EQ(name - text.rfind('\n', name), 1u + 8 + 134);
}

TEST_F(Dumper, DoesNothingWithoutObjectOrFile)
{
    EXPECT_EQ(Dump(static_cast<KZemObject*>(nullptr)), "");
    EXPECT_EQ(Dump(KZemProperty()), "");
    // The folder "missing" doesn't exist, so the file can't be created.
    KZemDumper dumper((folder / "missing/dump").c_str(), "w");
    EXPECT_EQ(dumper.GetFile(), nullptr);
    dumper.Dump(pot, options);
}
