#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/io_events.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemObject;
class KZemSdkManager;
struct KZemExternalDocRefListenerData;

/// Loads the documents that a file refers to while that file is read:
///
/// ```
/// KZemExternalDocRefListener listener(*manager, fileName);
/// listener.BindHandler(*scene, &KZemExternalDocRefListener::HandleEvent);
/// importer->Import(scene);
/// ```
///
/// What it loads belongs to the manager, and stays when the listener goes.
class ZEMSDK_API KZemExternalDocRefListener : public kzemevents::KZemListener {
public:
    KZemExternalDocRefListener(KZemSdkManager& manager, const KString& documentFilePath);
    virtual ~KZemExternalDocRefListener();

    /// The file that is read next. Relative references start from its folder.
    virtual void SetDocumentFilePath(const KString& path);

    /// Whether no file has changed since it was loaded.
    virtual bool AreAllExternalDocumentsStillValid() const;
    /// False once a reference has led to a document whose file had changed, until the documents are unloaded.
    virtual bool WereAllExternalDocumentsValid() const;
    /// Destroys every document of the manager whose "DocumentUrl" is one of the loaded files.
    virtual void UnloadExternalDocuments();

    /// A document at root level is loaded each time, unless another one that was loaded has needed it. One
    /// below a parent is loaded unless it is there already, as soon as its parent is. What they refer to in
    /// further files is loaded with them.
    virtual void HandleEvent(const KZemEventReferencedDocument* event);
    /// The form that `BindHandler` takes.
    void HandleEvent(const KZemEventReferencedDocument& event) { HandleEvent(&event); }

protected:
    virtual KString MakeFilenameAbsolute(const KString& path) const;
    /// By its `GetPathToRootDocument`.
    virtual KZemDocument* FindDocument(const KString& fullName);
    /// The parent may be null. Null when the file can't be imported.
    virtual KZemDocument* LoadDocument(KZemObject* parent, const KString& className, const KString& filePath);
    /// False while the parent is missing. A file that can't be loaded is told to the log and not tried again.
    virtual bool ConnectToParentLibrary(const KZemExternalDocumentInfo& info);
    virtual void TryConnectingDanglingLibraries();

private:
    /// With the documents to which that file refers. Null when it can't be imported, which the message tells.
    KZemDocument* ImportDocument(KZemObject* parent, const KString& objectType, const KString& fileName);

    std::unique_ptr<KZemExternalDocRefListenerData> mData;
};

}  // namespace zemsdk_vq_infra
