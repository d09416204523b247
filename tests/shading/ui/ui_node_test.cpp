#include "zemfilesdk/shading/ui/ui_node.h"

#include "tests/shading/ui/interface_fixture.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/shading/ui/localization.h"
#include "zemfilesdk/shading/ui/localization_manager.h"
#include "zemfilesdk/shading/ui/localizer.h"
#include "zemfilesdk/shading/ui/xliff.h"

using namespace zemsdk_vq_infra;

using UINode = InterfaceFixture;

TEST_F(UINode, ViewIsUpdatedOnlyWhenItsPropertyChanges)
{
    // The widget "Gloss" shows the property "Gloss". There is no widget for "Size".
    Widget(page, "Float", {{"id", "Gloss"}});
    Set("Gloss", 0.5);
    Set("Size", 1.0);
    Build();
    Set("Size", 2.0);
    EXPECT_EQ(Node("Gloss").View().updates, 0);
    Set("Gloss", 0.7);
    EXPECT_EQ(Node("Gloss").View().updates, 1);
    // Adopting the same view again keeps it. Adopting null deletes the view.
    Node("Gloss").AdoptView(&Node("Gloss").View());
    EXPECT_EQ(RecordingView::deleted, 0);
    Node("Gloss").AdoptView(nullptr);
    EXPECT_EQ(RecordingView::deleted, 1);
    // Without a view, the property can still change, and the object can be destroyed.
    Set("Gloss", 0.9);
    object->Destroy();
    EXPECT_FALSE(Node("Gloss").GetProperty().IsValid());
    EXPECT_FALSE(Node("Gloss").GetZemObject());
}

TEST_F(UINode, WidgetTextsAreTranslatedByIdOrByTextIfWidgetHasNoId)
{
    Widget(page, "Float",
           {{"id", "Gloss"}, {"label", "Gloss"}, {"tooltip", "How shiny"}, {"maxlabel", "Mirror"}});
    Widget(page, "Float",
           {{"id", "Shine"}, {"labelid", "Common"}, {"label", "Shine"}, {"tooltip", "How shiny"}});
    Widget(page, "Label", {{"label", "Free text"}});
    Build();
    const KZemUIView& gloss = Node("Gloss").View();
    const KZemUIView& shine = Node("Shine").View();
    const KZemUIView& free = Node("").View();
    EXPECT_EQ(gloss.GetToolTip(), "How shiny");
    EXPECT_EQ(gloss.GetMaxLabel(), "Mirror");
    EXPECT_EQ(gloss.GetCaption(), "");

    // Adds translations. Their ids are the "labelid" or the "id" of a widget, followed by the attribute if
    // the text isn't the label. The last one has no id.
    const TemporaryFolder folder;
    const std::unique_ptr<KZemLocalization> french(KZemLocalization::Create("fra"));
    french->AddLocalizedMessage("Gloss", "Gloss", "Brillance");
    french->AddLocalizedMessage("Gloss:caption", "", "Finition");
    french->AddLocalizedMessage("Common", "Shine",
                                "\xC3\x89"
                                "clat");
    french->AddLocalizedMessage("Common:tooltip", "How shiny", "\xC3\x80 quel point");
    french->AddLocalizedMessage(nullptr, "Free text", "Texte libre");
    ASSERT_TRUE(SaveXLIFF(french.get(), (folder / "Paint-fra.xlf").c_str()));
    KZemLocalizationManager texts;
    texts.SetLocalizationRepositoryFolder(folder.Path().c_str());
    texts.SetLocalizationBaseNamePrefix("Paint");
    manager->AddLocalization(&texts);
    ASSERT_TRUE(manager->SetLocale("fra"));

    EXPECT_EQ(gloss.GetName(), "Gloss");
    EXPECT_EQ(gloss.GetLabel(), "Brillance");
    EXPECT_EQ(gloss.GetCaption(), "Finition");
    // There is no translation with the id "Gloss:tooltip".
    EXPECT_EQ(gloss.GetToolTip(), "How shiny");
    EXPECT_EQ(shine.GetLabel(), "\xC3\x89"
                                "clat");
    EXPECT_EQ(shine.GetToolTip(), "\xC3\x80 quel point");
    EXPECT_EQ(free.GetLabel(), "Texte libre");
    EXPECT_EQ(KZemLocalizer(*manager).Translate("Free text"), "Texte libre");
    EXPECT_EQ(KZemLocalizer(*manager).Translate("Other text"), "Other text");
    manager->RemoveLocalization(&texts);
}
