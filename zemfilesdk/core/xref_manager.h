#pragma once

#include <memory>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemSdkManager;

/// Finds the files that objects refer to, such as images, videos, shaders and other documents.
///
/// A URL property contains one or several paths, separated by "|". The manager searches for them in the
/// folders of the object's document, and then in the projects. Projects are named folders that hosts and
/// importers add.
///
/// The folders of a document are, in this order: the folder with its embedded media, the folder from which it
/// was read, and the folder in which it was last saved. The last two differ if the file was moved. After each
/// of these two, the manager also searches the media folder next to the document.
class ZEMSDK_API KZemXRefManager {
public:
    // Names of projects with a special meaning.
    static const char* const sTemporaryFileProject;
    static const char* const sConfigurationProject;
    static const char* const sLocalizationProject;
    /// The project into whose folder embedded media are extracted.
    static const char* const sEmbeddedFileProject;

    KZemXRefManager();
    virtual ~KZemXRefManager();
    KZemXRefManager(const KZemXRefManager&) = delete;
    KZemXRefManager& operator=(const KZemXRefManager&) = delete;

    // Projects. Their names are case-sensitive.

    /// Adds a project with the folder `url`. If there is a project with the same name, changes its folder
    /// instead, and keeps its position in the search order. Always returns true.
    ///
    /// If `url` is relative, each search for a file resolves it from the current folder.
    bool AddXRefProject(const char* name, const char* url);
    /// Works like the overload without `extension`, and ignores `extension`.
    bool AddXRefProject(const char* name, const char* extension, const char* url);
    /// Adds the media folder of a document as a project with the name of the document. Returns false if the
    /// folder isn't known or is a symbolic link.
    bool AddXRefProject(KZemDocument* document);
    bool RemoveXRefProject(const char* name);
    bool RemoveAllXRefProjects();
    int GetXRefProjectCount() const;
    /// `GetXRefProjectName` and `GetXRefProjectUrl` return null if there is no such project.
    const char* GetXRefProjectName(int index) const;
    const char* GetXRefProjectUrl(int index) const;
    const char* GetXRefProjectUrl(const char* name) const;
    bool HasXRefProject(const char* name) const;

    // The paths of a URL property.

    static int GetUrlCount(const KZemProperty& property);
    static int GetUrlCount(const KString& urls);
    static KString GetUrl(const KZemProperty& property, int index);
    static bool IsRelativeUrl(const KZemProperty& property, int index);

    // Searching. These functions return true if they find an existing file or folder, and store its path in
    // `result`.

    /// Searches the projects for a relative path, or checks whether an absolute path exists. If this fails,
    /// searches the projects for the file name alone.
    bool GetResolvedUrl(const char* url, KString& result) const;
    /// Searches the folders of the document, which can be null, and then the projects. If this fails,
    /// searches for the file name alone.
    ///
    /// If an absolute path doesn't exist any more, the document could have been moved together with its
    /// files. So the function also searches for a file with the same path relative to the document.
    bool GetResolvedUrl(const char* url, const KZemDocument* document, KString& result) const;
    bool GetResolvedUrl(const KZemProperty& property, int index, KString& result) const;
    /// Searches like `GetResolvedUrl` with a document, but never for the file name alone.
    bool GetPlacedUrl(const char* url, const KZemDocument* document, KString& result) const;
    /// Finds the first file whose name begins with `prefix`, which can include folders. Searches for a
    /// relative `prefix` in the folders of the document, and then in the projects. Ignores the case of
    /// letters in file names. If `extension` is null, files with any extension match. If it is empty, only
    /// files without an extension match.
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

/// `Module_XRefInit` and `Module_XRefRelease` do nothing and return true.
ZEMSDK_API bool Module_XRefInit(KZemSdkManager* manager);
ZEMSDK_API bool Module_XRefRelease(KZemSdkManager* manager);

}  // namespace zemsdk_vq_infra
