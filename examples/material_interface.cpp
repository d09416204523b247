// The interface of a material, printed as text in two languages. Its description and the translations come
// from files; when a value changes, the widgets that depend on it appear.

#include <cstdio>
#include <fstream>
#include <memory>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr const char* kDescription = R"(<qmarui>
  <PageInfo><Title>Paint</Title></PageInfo>
  <Fields>
    <Color id="DiffuseColor" label="Colour"/>
    <Float id="ReflectionFactor" label="Mirror" tooltip="0 is dull, 1 is a mirror"/>
    <Color id="ReflectionColor" label="Colour of the mirror">
      <Dependency on="ReflectionFactor" requires="0" not="true" else="hidden"/>
    </Color>
  </Fields>
</qmarui>
)";

/// What a toolkit would draw. The library tells the view when it is to appear or to go.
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
        std::printf(toolTip.IsEmpty() ? "\n" : " (%s)\n", toolTip.Buffer());
    }

private:
    bool SpecificIsVisible() const override { return mIsVisible; }
    void SpecificSetVisible(bool visible) override { mIsVisible = visible; }

    bool mIsVisible = true;
};

/// The library makes one for each widget.
class TextNode : public KZemUINode {
public:
    explicit TextNode(KZemUINode* parent = nullptr) : KZemUINode(parent) {}
    KZemUINode* CreateNode(KZemUINode* parent) override { return new TextNode(parent); }
    void Destroy() override { delete this; }

private:
    void SpecificBuild(KZemUINode*) override { AdoptView(new TextView(this)); }
};

struct PrintView {
    void operator()(KZemUINode& node) const
    {
        if (const auto* view = static_cast<const TextView*>(node.GetView())) view->Print();
    }
};

/// Writes what a translator would send back.
bool WriteFrench(const char* fileName)
{
    const std::unique_ptr<KZemLocalization> french(KZemLocalization::Create("fra"));
    french->AddLocalizedMessage("DiffuseColor", "Colour", "Couleur");
    french->AddLocalizedMessage("ReflectionFactor", "Mirror", "Miroir");
    french->AddLocalizedMessage("ReflectionFactor:tooltip", "0 is dull, 1 is a mirror",
                                "0 est mat, 1 est un miroir");
    french->AddLocalizedMessage("ReflectionColor", "Colour of the mirror", "Couleur du miroir");
    return SaveXLIFF(french.get(), fileName);
}

}  // namespace

int main()
{
    const KString reserved = GetTempNameInDir(nullptr, "paint");
    const KString page = reserved + ".xml";
    const KString french = reserved + "-fra.xlf";
    std::ofstream(page.Buffer()) << kDescription;
    if (!WriteFrench(french)) return 1;

    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemLocalizationManager texts;
    texts.SetLocalizationRepositoryFolder(ExtractDirectory(reserved));
    texts.SetLocalizationBaseNamePrefix(ExtractFileName(reserved));
    manager->AddLocalization(&texts);

    // The material says where its description is. Without one, it is made from the properties.
    KZemSurfacePhong* paint = KZemSurfacePhong::Create(manager, "Paint");
    paint->GetReflectionFactor().Set(0);
    KZemTypedProperty<KString> description = KZemProperty::Create(paint, "UIDefinition", DTString);
    description.Set(page);
    {
        KZemUIDefinitionBuilder descriptions;
        descriptions.Build(*paint);
        TextNode root;
        KZemUIBuilder builder;
        KZemUIInstance* ui = builder.Build(descriptions.GetUIDefinition(), *paint, root);

        std::printf("A dull paint:\n");
        KZemUIApplyRecursive<PrintView>(root);
        manager->SetLocale("fra");
        std::printf("The same in French:\n");
        KZemUIApplyRecursive<PrintView>(root);
        paint->GetReflectionFactor().Set(0.4);
        std::printf("And when it shines:\n");
        KZemUIApplyRecursive<PrintView>(root);
        builder.Destroy(ui);
    }

    manager->RemoveLocalization(&texts);
    manager->Destroy();
    for (const KString& name : {page, french, reserved}) KFile::Remove(name);
    return 0;
}
