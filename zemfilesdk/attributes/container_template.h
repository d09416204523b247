#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

// Types of libxml2.
struct _xmlDoc;
struct _xmlNode;

namespace zemsdk_vq_infra {

/// Reads the template file of a container, and finds the names of the templates that this file extends. For
/// example, the following file extends the template "rig.limb":
///
/// ```
/// <templates><template><extends template="rig.limb"/></template></templates>
/// ```
class ZEMSDK_API KZemContainerTemplate : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemContainerTemplate);

public:
    /// The names of the templates that the file extends. `ParseTemplateFile` sets them.
    KArrayTemplate<KString> ExtendTemplates;
    /// The paths of the extended templates, in the same order as `ExtendTemplates`. Set the paths if native
    /// files should embed these templates too. Use an empty string for a template without a file.
    KArrayTemplate<KString> ExtendTemplateFiles;

    KZemContainerTemplate& operator=(const KZemContainerTemplate&) = delete;

    KString GetTypeName() const override;

    // Name and path of the template. By default, the template has the name of the container. The setters
    // return false and change nothing if the string is null or empty.
    bool SetTemplateName(const char* name);
    const char* GetTemplateName() const { return mTemplateName.Buffer(); }
    bool SetTemplatePath(const char* path);
    const char* GetTemplatePath() const { return mTemplatePath.Buffer(); }

    /// Reads the file at the template path, and sets `ExtendTemplates`. If several "template" elements extend
    /// other templates, only the last of these elements counts. Doesn't change the list if there is no such
    /// element, or if the file is missing or damaged.
    void ParseTemplateFile();

private:
    void GetExtendTemplates(_xmlNode* element);

    // `GetContent` and `GetProperty` return an empty string if `node` is null.
    static KString GetContent(_xmlNode* node);
    static KString GetProperty(_xmlNode* node, const char* name);

    KString mTemplateName;
    KString mTemplatePath;
    /// The parsed template file, owned by this object.
    _xmlDoc* TemplateDocument = nullptr;
};

}  // namespace zemsdk_vq_infra
