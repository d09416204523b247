#pragma once

#include <libxml/globals.h>
#include <libxml/xmlerror.h>

namespace zemsdk_vq_infra {

/// While an object of this class exists, libxml2 prints no errors in the thread that created the object. The
/// parser options aren't sufficient for this: libxml2 would still print some errors to the standard error
/// output, for example if it can't read a file or decode its text.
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

    /// Whether libxml2 has run out of memory since this object was created. libxml2 can continue after that,
    /// so the result can be incomplete without any other sign of an error.
    bool LacksMemory() const { return mLacksMemory; }

private:
    bool mLacksMemory = false;
    void* mContext = xmlStructuredErrorContext;
    xmlStructuredErrorFunc mHandler = xmlStructuredError;
};

}  // namespace zemsdk_vq_infra
