// Builds a user interface for the properties of a material. An XML file describes the widgets, and another
// file translates them. This program prints the widgets as text; yours would draw them with its GUI toolkit.
//
// Usage: build/examples/bin/material_interface

#include <cstdio>
#include <memory>
#include <string>

#include "temporary_folder.h"
#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// Describes the widgets. The id of each widget is the name of the property that it edits. The last widget is
/// hidden while the reflection factor is 0.
constexpr const char* kDescription = R"(<qmarui>
  <PageInfo><Title>Paint</Title></PageInfo>
  <Fields>
    <Color id="DiffuseColor" label="Color"/>
    <Float id="ReflectionFactor" label="Reflection" tooltip="0 is matte, 1 is a mirror"/>
    <Color id="ReflectionColor" label="Reflection color">
      <Dependency on="ReflectionFactor" requires="0" not="true" else="hidden"/>
    </Color>
  </Fields>
</qmarui>
)";

/// Writes the French translation, as a translator's program would.
bool WriteTranslation(const std::string& fileName)
{
    const std::unique_ptr<KZemLocalization> french(KZemLocalization::Create("fra"));
    french->AddLocalizedMessage("DiffuseColor", "Color", "Couleur");
    french->AddLocalizedMessage("ReflectionFactor", "Reflection", "Réflexion");
    french->AddLocalizedMessage("ReflectionFactor:tooltip", "0 is matte, 1 is a mirror",
                                "0 est mat, 1 est un miroir");
    french->AddLocalizedMessage("ReflectionColor", "Reflection color", "Couleur de la réflexion");
    return SaveXLIFF(french.get(), fileName.c_str());
}

/// A widget that is printed as text. The library shows and hides it according to the description.
class TextView : public KZemUIView {
public:
    using KZemUIView::KZemUIView;
    void Destroy() override { delete this; }

    void Print() const
    {
        const KZemProperty& property = GetParentUINode()->GetProperty();
        if (!mIsVisible || !property.IsValid()) return;
        std::printf("  %s:", GetLabel().Buffer());
        if (property.GetPropertyDataType().GetType() == eZemVector3) {
            const auto color = KZemGet<zemVectorTemplate3<double>>(property);
            std::printf(" %g %g %g", color[0], color[1], color[2]);
        } else {
            std::printf(" %g", KZemGet<double>(property));
        }
        const KString toolTip = GetToolTip();
        if (!toolTip.IsEmpty()) std::printf(" (%s)", toolTip.Buffer());
        std::printf("\n");
    }

private:
    bool SpecificIsVisible() const override { return mIsVisible; }
    void SpecificSetVisible(bool visible) override { mIsVisible = visible; }

    bool mIsVisible = true;
};

/// Creates a `TextView`. The library creates one of these nodes for each widget in the description.
class TextNode : public KZemUINode {
public:
    explicit TextNode(KZemUINode* parent = nullptr) : KZemUINode(parent) {}
    KZemUINode* CreateNode(KZemUINode* parent) override { return new TextNode(parent); }
    void Destroy() override { delete this; }

private:
    void SpecificBuild(KZemUINode*) override { AdoptView(new TextView(this)); }
};

void Print(KZemUINode& root, const char* title)
{
    std::printf("%s:\n", title);
    KZemUIApplyRecursive(root, [](KZemUINode& node) {
        if (const auto* view = static_cast<const TextView*>(node.GetView())) view->Print();
    });
}

void ShowMaterial(KZemSdkManager* manager, const std::string& description)
{
    KZemSurfacePhong* paint = KZemSurfacePhong::Create(manager, "Paint");
    paint->GetReflectionFactor().Set(0);
    // This property contains the path of the description. Without it, the library chooses the widgets itself,
    // from the properties of the material.
    KZemTypedProperty<KString> path = KZemProperty::Create(paint, "UIDefinition", DTString);
    path.Set(description.c_str());

    KZemUIDefinitionBuilder definition;
    definition.Build(*paint);
    TextNode root;
    KZemUIBuilder builder;
    KZemUIInstance* widgets = builder.Build(definition.GetUIDefinition(), *paint, root);

    Print(root, "Widgets of a matte material");
    manager->SetLocale("fra");
    Print(root, "In French");
    paint->GetReflectionFactor().Set(0.4);
    Print(root, "With a reflection, which also shows the widget for its color");
    builder.Destroy(widgets);
}

}  // namespace

int main()
{
    const TemporaryFolder folder("interface");
    const std::string description = folder.Write("paint.xml", kDescription);
    const bool isWritten = WriteTranslation(folder / "paint-fra.xlf");

    KZemSdkManager* manager = KZemSdkManager::Create();
    // The library looks for translations in this folder, in files such as "paint-fra.xlf".
    KZemLocalizationManager translations;
    translations.SetLocalizationRepositoryFolder(folder.Path().u8string().c_str());
    translations.SetLocalizationBaseNamePrefix("paint");
    manager->AddLocalization(&translations);
    ShowMaterial(manager, description);

    manager->RemoveLocalization(&translations);
    manager->Destroy();
    return isWritten ? 0 : 1;
}
