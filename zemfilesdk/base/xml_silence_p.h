#pragma once

#include <libxml/globals.h>
#include <libxml/xmlerror.h>

namespace zemsdk_vq_infra {

/// While one lives, libxml2 reports nothing on this thread. Whatever the options of the parser, it would
/// print failures of reading and of decoding to the host's standard error.
class KXmlSilence {
public:
    KXmlSilence()
    {
        xmlSetStructuredErrorFunc(nullptr, [](void*, auto) {});
    }
    ~KXmlSilence() { xmlSetStructuredErrorFunc(mContext, mHandler); }
    KXmlSilence(const KXmlSilence&) = delete;
    KXmlSilence& operator=(const KXmlSilence&) = delete;

private:
    void* mContext = xmlStructuredErrorContext;
    xmlStructuredErrorFunc mHandler = xmlStructuredError;
};

}  // namespace zemsdk_vq_infra
