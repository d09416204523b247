#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// The key under which a text of a widget is translated; whoever collects texts and whoever looks them up
/// goes by it.
///
/// The label has the widget's "labelid", or its "id" when that is missing or empty; every other text has that
/// and the name of its attribute, as in "Gloss:tooltip". The texts of a widget with neither are their own
/// keys.
ZEMSDK_API KString KZemGetUITextKey(const KZemObject& widget, const char* attribute, const char* text);

}  // namespace zemsdk_vq_infra
