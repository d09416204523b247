#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

// Of libxml2.
struct _xmlDoc;
struct _xmlNode;

namespace zemsdk_vq_infra {

/// Reads the template file of a container, for the names of the templates that it extends:
///
/// ```
/// <templates><template><extends template="rig.limb"/></template></templates>
/// ```
class ZEMSDK_API KZemContainerTemplate : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemContainerTemplate);

public:
    /// The names of the extended templates, which `ParseTemplateFile` finds.
    KArrayTemplate<KString> ExtendTemplates;
    /// The files of these in the same order, which the host lists to have them embedded with the container.
    /// The text is empty for one that has no file.
    KArrayTemplate<KString> ExtendTemplateFiles;

    KZemContainerTemplate& operator=(const KZemContainerTemplate&) = delete;

    KString GetTypeName() const override;

    // The setters refuse null and the empty text.
    bool SetTemplateName(const char* name);
    const char* GetTemplateName() const { return mTemplateName.Buffer(); }
    bool SetTemplatePath(const char* path);
    const char* GetTemplatePath() const { return mTemplatePath.Buffer(); }

    /// Fills `ExtendTemplates` from the last "template" element that extends any. Without such an element,
    /// and when the file is missing or damaged, the list stays as it is.
    void ParseTemplateFile();

private:
    void GetExtendTemplates(_xmlNode* element);

    // Empty for null.
    static KString GetContent(_xmlNode* node);
    static KString GetProperty(_xmlNode* node, const char* name);

    KString mTemplateName;
    KString mTemplatePath;
    /// Owned.
    _xmlDoc* TemplateDocument = nullptr;
};

}  // namespace zemsdk_vq_infra
