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
        xmlSetStructuredErrorFunc(this, [](void* self, auto error) {
            if (error->code == XML_ERR_NO_MEMORY) static_cast<KXmlSilence*>(self)->mLacksMemory = true;
        });
    }
    ~KXmlSilence() { xmlSetStructuredErrorFunc(mContext, mHandler); }
    KXmlSilence(const KXmlSilence&) = delete;
    KXmlSilence& operator=(const KXmlSilence&) = delete;

    /// Whether there was no memory for something. libxml2 may leave that out, and go on.
    bool LacksMemory() const { return mLacksMemory; }

private:
    bool mLacksMemory = false;
    void* mContext = xmlStructuredErrorContext;
    xmlStructuredErrorFunc mHandler = xmlStructuredError;
};

}  // namespace zemsdk_vq_infra
