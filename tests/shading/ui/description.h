#pragma once

#include <string>
#include <vector>

#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/shading/ui/ui_definition.h"

using Lines = std::vector<std::string>;

/// Returns a line "class name attribute=value ..." for the object and each of its descendant widgets. Each
/// line is indented by the level of the widget.
inline Lines Describe(const zemsdk_vq_infra::KZemObject& object, const std::string& indent = "")
{
    using namespace zemsdk_vq_infra;
    Lines lines = {indent + object.GetRuntimeClassId().GetName() + " " + object.GetName()};
    for (KZemProperty p = object.GetFirstProperty(); p.IsValid(); p = object.GetNextProperty(p)) {
        lines[0] += " " + std::string(p.GetName()) + "=" + KZemGet<KString>(p).Buffer();
    }
    for (int i = 0; const KZemObject* widget = object.GetSrcObject(KZemUIWidgetDefinition::ClassId, i); ++i) {
        const Lines below = Describe(*widget, indent + " ");
        lines.insert(lines.end(), below.begin(), below.end());
    }
    return lines;
}
