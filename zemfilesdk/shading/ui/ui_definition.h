#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/ui/ui_object.h"

namespace zemsdk_vq_infra {

/// Describes a page with widgets, in which a host shows the properties of an object. The attribute "Title"
/// contains the title of the page.
///
/// The widgets at the top level are connected to the page as its sources. In the same way, child widgets are
/// connected to their parent widget. The order of the sources is the order in which the widgets are shown.
class ZEMSDK_API KZemUIDefinition : public KZemUIObject {
    KZEM_DECLARE_OBJECT(KZemUIDefinition);

public:
    /// Creates a clone of the page without its widgets.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
};

/// Describes a widget of a page. The kind of widget is the runtime class of the description
/// (`GetRuntimeClassId`), such as "KZemUIWidgetColor".
class ZEMSDK_API KZemUIWidgetDefinition : public KZemUIObject {
    KZEM_DECLARE_OBJECT(KZemUIWidgetDefinition);

public:
    /// Creates a clone of the same kind of widget, but without its child widgets.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
};

}  // namespace zemsdk_vq_infra
