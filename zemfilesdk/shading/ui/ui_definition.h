#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/ui/ui_object.h"

namespace zemsdk_vq_infra {

/// How a host shows the properties of an object: a page with a "Title", and its widgets. Those of the top
/// level are its sources, in order; the children of a widget are the widget's sources.
class ZEMSDK_API KZemUIDefinition : public KZemUIObject {
    KZEM_DECLARE_OBJECT(KZemUIDefinition);

public:
    /// Clones have no widgets.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
};

/// One widget of a description. Its kind is its runtime class, such as "KZemUIWidgetColor".
class ZEMSDK_API KZemUIWidgetDefinition : public KZemUIObject {
    KZEM_DECLARE_OBJECT(KZemUIWidgetDefinition);

public:
    /// Clones are of the same kind, and have no children.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
};

}  // namespace zemsdk_vq_infra
