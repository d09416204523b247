#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/ui/ui_object.h"

namespace zemsdk_vq_infra {

/// Describes how a host shows the properties of an object: as a page with widgets. The attribute "Title"
/// contains the title of the page. The widgets at the top level are sources of the page, and child widgets
/// are sources of their parent widget. Widgets are shown in the order of these sources.
class ZEMSDK_API KZemUIDefinition : public KZemUIObject {
    KZEM_DECLARE_OBJECT(KZemUIDefinition);

public:
    /// The clone has no widgets.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
};

/// Describes a widget of a page. Its runtime class is the kind of widget, such as "KZemUIWidgetColor".
class ZEMSDK_API KZemUIWidgetDefinition : public KZemUIObject {
    KZEM_DECLARE_OBJECT(KZemUIWidgetDefinition);

public:
    /// The clone is the same kind of widget, but has no child widgets.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
};

}  // namespace zemsdk_vq_infra
