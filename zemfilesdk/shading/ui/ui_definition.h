#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/ui/ui_object.h"

namespace zemsdk_vq_infra {

/// Describes a page with widgets, in which a host shows the properties of an object. The attribute "Title"
/// contains the title of the page.
///
/// The widgets at the top level are sources of the page, and child widgets are sources of their parent
/// widget. The order of the sources is the order in which the widgets are shown.
class ZEMSDK_API KZemUIDefinition : public KZemUIObject {
    KZEM_DECLARE_OBJECT(KZemUIDefinition);

public:
    /// The clone has no widgets.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
};

/// Describes a widget of a page. The runtime class of the description is the kind of widget, such as
/// "KZemUIWidgetColor".
class ZEMSDK_API KZemUIWidgetDefinition : public KZemUIObject {
    KZEM_DECLARE_OBJECT(KZemUIWidgetDefinition);

public:
    /// The clone is the same kind of widget, but has no child widgets.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
};

}  // namespace zemsdk_vq_infra
