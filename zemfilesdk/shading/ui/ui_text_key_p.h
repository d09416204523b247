#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// Returns the key under which the translation of a widget's text is stored.
///
/// The key of the label is the value of the widget's attribute "labelid", or of "id" if "labelid" is missing
/// or empty. For other texts, the key also contains a colon and the name of the text's attribute, as in
/// "Gloss:tooltip". If the widget has neither "labelid" nor "id", the key is the text itself.
ZEMSDK_API KString KZemGetUITextKey(const KZemObject& widget, const char* attribute, const char* text);

}  // namespace zemsdk_vq_infra
