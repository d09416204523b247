#include "zemfilesdk/attributes/container.h"

#include <string>

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra;

using Container = ManagerFixture;

static std::string ListExtended(const KZemContainerTemplate& source)
{
    std::string list;
    for (int i = 0; i < source.ExtendTemplates.GetCount(); ++i) {
        list += std::string(source.ExtendTemplates[i].Buffer()) + ";";
    }
    return list;
}

TEST_F(Container, HasTemplateWithSameNameUntilTemplateIsDestroyed)
{
    KZemContainer* container = KZemContainer::Create(manager, "rig");
    // The container already has this property, so `CreateProperty` returns it.
    EXPECT_EQ(container->CreateProperty("viewName", DTDouble, ""), container->ViewName);
    KZemContainerTemplate* source = container->GetContainerTemplate();
    // The setters ignore empty and null strings.
    EXPECT_FALSE(source->SetTemplateName(""));
    EXPECT_FALSE(source->SetTemplatePath(nullptr));
    EXPECT_STREQ(source->GetTemplateName(), "rig");
    EXPECT_STREQ(source->GetTemplatePath(), "");
    source->Destroy();
    EXPECT_EQ(container->GetContainerTemplate(), nullptr);
}

TEST_F(Container, DestroyingContainerDestroysItsTemplate)
{
    KZemContainer::Create(manager, "goes with the manager");
    KZemContainer::Create(manager, "rig")->Destroy();
    EXPECT_EQ(CountLiving<KZemContainerTemplate>(), 1);  // The template of the first container.
}

TEST_F(Container, ParseTemplateFileReadsNamesOfExtendedTemplates)
{
    // A template that extends two others.
    const std::string two = "<template><extends template='A'/><!-- --><extends template='B'/></template>";
    // `list` contains the names in `ExtendTemplates` after reading the file. If several "template" elements
    // extend others, only the last of these elements counts. If none does, or if the file is invalid, the
    // previous name "old" remains.
    const struct {
        std::string text;
        const char* list;
    } cases[] = {
        {"<templates>" + two + "</templates>", "A;B;"},
        {"<templates>" + two + "<template><extends template='D'/></template></templates>", "D;"},
        {"<templates>" + two + "<template/></templates>", "A;B;"},
        {"<templates><template><extends/></template></templates>", ";"},
        {"<templates><x>" + two + "</x><extends template='D'/></templates>", "old;"},
        {"<Templates>" + two + "</Templates>", "old;"},
        {"<templates>" + two, "old;"},
        {"", "old;"},
        {"<?xml version='1.0' encoding='EUC-JP'?><templates>\xff\xff\xfe</templates>", "old;"},
        {"\x1f\x8b\x08 packed and cut short", "old;"},
    };
    const TemporaryFolder folder;
    KZemContainerTemplate* source = KZemContainerTemplate::Create(manager, "rig");
    testing::internal::CaptureStderr();
    for (const auto& c : cases) {
        const std::string path = folder.Write("rig.template", c.text);
        source->ExtendTemplates.Clear();
        source->ExtendTemplates.Add("old");
        source->SetTemplatePath(path.c_str());
        source->ParseTemplateFile();
        EXPECT_EQ(ListExtended(*source), c.list) << c.text;
    }
    // A missing file and a folder.
    for (const char* name : {"missing", "."}) {
        source->SetTemplatePath((folder / name).c_str());
        source->ParseTemplateFile();
        EXPECT_EQ(ListExtended(*source), "old;");
    }
    // Invalid files don't cause any output.
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}
