#include "zemfilesdk/shading/ui/ui_text_key_p.h"

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

KString KZemGetUITextKey(const KZemObject& widget, const char* attribute, const char* text)
{
    KString key = KZemGet<KString>(widget.FindProperty("labelid"));
    if (key.IsEmpty()) key = KZemGet<KString>(widget.FindProperty("id"));
    if (key.IsEmpty()) return text;
    return KString(attribute) == "label" ? key : key + ":" + attribute;
}

}  // namespace zemsdk_vq_infra
