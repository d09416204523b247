#pragma once

#include <memory>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemSdkManager;

/// Finds the files that objects name: images, videos, shaders, other documents.
///
/// A URL property holds one or several paths, joined with "|". They are looked for in the folders of the
/// object's document and then in the projects, which are named folders in an order that their owner chooses.
/// The document's folders are that of its embedded media, and those of the places where it lies and where it
/// was saved, each followed by the media folder beside the document there.
class ZEMSDK_API KZemXRefManager {
public:
    // Names of projects with a meaning of their own.
    static const char* const sTemporaryFileProject;
    static const char* const sConfigurationProject;
    static const char* const sLocalizationProject;
    /// Where the media that a scene file brings along are unpacked.
    static const char* const sEmbeddedFileProject;

    KZemXRefManager();
    virtual ~KZemXRefManager();
    KZemXRefManager(const KZemXRefManager&) = delete;
    KZemXRefManager& operator=(const KZemXRefManager&) = delete;

    // The projects. Names compare with case.

    /// A project of that name gets the new folder and keeps its place. Always true.
    bool AddXRefProject(const char* name, const char* url);
    bool AddXRefProject(const char* name, const char* extension, const char* url);
    /// The folder of the document's media, under the document's name. False when there is none.
    bool AddXRefProject(KZemDocument* document);
    bool RemoveXRefProject(const char* name);
    bool RemoveAllXRefProjects();
    int GetXRefProjectCount() const;
    /// These are null when there is no such project.
    const char* GetXRefProjectName(int index) const;
    const char* GetXRefProjectUrl(int index) const;
    const char* GetXRefProjectUrl(const char* name) const;
    bool HasXRefProject(const char* name) const;

    // The paths of a URL property.

    static int GetUrlCount(const KZemProperty& property);
    static int GetUrlCount(const KString& urls);
    static KString GetUrl(const KZemProperty& property, int index);
    static bool IsRelativeUrl(const KZemProperty& property, int index);

    // Finding. True when the result is the path of an existing file or folder.

    /// Looks in the projects, first for the whole path, then for the file name alone.
    bool GetResolvedUrl(const char* url, KString& result) const;
    /// Looks in the folders of the document, which may be null, then in the projects. A file whose absolute
    /// path leads nowhere any more is looked for where it lay as seen from the document, then by its name.
    bool GetResolvedUrl(const char* url, const KZemDocument* document, KString& result) const;
    bool GetResolvedUrl(const KZemProperty& property, int index, KString& result) const;
    /// What the second of these finds without falling back on the file name alone.
    bool GetPlacedUrl(const char* url, const KZemDocument* document, KString& result) const;
    /// The first file whose name begins with the prefix, which may name a folder too. Letters match without
    /// regard to case; a null extension stands for any, an empty one for none.
    bool GetFirstMatchingUrl(const char* prefix, const char* extension, const KZemDocument* document,
                             KString& result) const;

private:
    struct KProject {
        KString mName;
        KString mExtension;
        KString mUrl;
    };

    const KProject* FindProject(const char* name) const;
    bool FindInProjects(const KString& relativeUrl, KString& result) const;

    std::vector<std::unique_ptr<KProject>> mProjects;
};

/// The external references need no start of their own: both do nothing and answer true.
ZEMSDK_API bool Module_XRefInit(KZemSdkManager* manager);
ZEMSDK_API bool Module_XRefRelease(KZemSdkManager* manager);

}  // namespace zemsdk_vq_infra
