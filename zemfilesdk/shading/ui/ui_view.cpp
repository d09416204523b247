#include "zemfilesdk/shading/ui/ui_view.h"

#include "zemfilesdk/shading/ui/ui_node_p.h"
#include "zemfilesdk/shading/ui/ui_text_key_p.h"

namespace zemsdk_vq_infra {

namespace {

KString Translate(const KZemUINode* node, const char* attribute)
{
    const KZemUIObject* definition = node ? KZemUINodePrivate::Of(*node).GetDefinition() : nullptr;
    if (!definition) return KString();
    const KString text = node->RetreiveAttribute(attribute);
    return definition->Localize(KZemGetUITextKey(*definition, attribute, text), text);
}

}  // namespace

KZemUIView::KZemUIView(KZemUINode* parent) : mParent(parent) {}

KZemUIView::~KZemUIView() = default;

bool KZemUIView::SpecificIsVisible() const
{
    return true;
}

void KZemUIView::SpecificSetVisible(bool) {}

bool KZemUIView::SpecificIsEnabled() const
{
    return true;
}

void KZemUIView::SpecificSetEnabled(bool) {}

void KZemUIView::SpecificUpdateProperty() {}

KString KZemUIView::GetName() const
{
    return mParent ? mParent->RetreiveAttribute("id") : KString();
}

KString KZemUIView::GetLabel() const
{
    return Translate(mParent, "label");
}

KString KZemUIView::GetCaption() const
{
    return Translate(mParent, "caption");
}

KString KZemUIView::GetToolTip() const
{
    return Translate(mParent, "tooltip");
}

KString KZemUIView::GetMinLabel() const
{
    return Translate(mParent, "minlabel");
}

KString KZemUIView::GetMaxLabel() const
{
    return Translate(mParent, "maxlabel");
}

}  // namespace zemsdk_vq_infra
