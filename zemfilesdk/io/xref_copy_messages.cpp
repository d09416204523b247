// Reports to the host that a referenced file couldn't be copied.

#include "zemfilesdk/io/log_msg.h"
#include "zemfilesdk/shading/assets/xref_copy.h"

namespace zemsdk_vq_infra {

void KZemProcessorXRefCopy::EmitFailedCopy(const KZemProperty& property, const KString& source,
                                           const KString& destination) const
{
    KZemLogMsg* message =
        KZemLogMsg::CreateErrorLogMsg("{object}.{property}: Unable to copy copy \"{source}\" to \"{dest}\".");
    if (!message) return;
    const KZemObject* object = property.GetZemObject();
    message->Add("object", object ? object->GetName() : "");
    message->Add("property", property.GetHierarchicalName().Buffer());
    message->Add("source", source.Buffer());
    message->Add("dest", destination.Buffer());
    EmitMessage(message);
}

}  // namespace zemsdk_vq_infra
