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

/// While a file is being read, loads the documents to which it refers. For example, these documents can
/// contain the originals of reference clones.
///
/// ```
/// KZemExternalDocRefListener listener(*manager, fileName);
/// listener.BindHandler(*scene, &KZemExternalDocRefListener::HandleEvent);
/// importer->Import(scene);
/// ```
///
/// The SDK manager owns the loaded documents. They still exist after the listener has been destroyed.
class ZEMSDK_API KZemExternalDocRefListener : public kzemevents::KZemListener {
public:
    KZemExternalDocRefListener(KZemSdkManager& manager, const KString& documentFilePath);
    virtual ~KZemExternalDocRefListener();

    /// Sets the path of the file that will be read next. Relative references in this file are relative to its
    /// folder.
    virtual void SetDocumentFilePath(const KString& path);

    /// Returns false if one of the loaded files has changed since it was loaded.
    virtual bool AreAllExternalDocumentsStillValid() const;
    /// Returns false if a reference has led to a document that was already loaded, but whose file had changed
    /// since then. Returns true again after `UnloadExternalDocuments`.
    virtual bool WereAllExternalDocumentsValid() const;
    /// Destroys the loaded documents, and all other documents of the SDK manager whose "DocumentUrl" is one
    /// of the loaded files.
    virtual void UnloadExternalDocuments();

    /// Loads the document to which the event refers, and the documents to which that document refers.
    ///
    /// - A document with a parent is loaded only once, as soon as its parent exists.
    /// - A document without a parent is loaded only once for all references in the files that this listener
    ///   loads. For each reference in the file that the host opens, the document is loaded again. An
    ///   exception is a document that was loaded for one of the other files, and that the host's file hasn't
    ///   used yet.
    virtual void HandleEvent(const KZemEventReferencedDocument* event);
    /// An overload for `BindHandler`, which passes events by reference.
    void HandleEvent(const KZemEventReferencedDocument& event) { HandleEvent(&event); }

protected:
    virtual KString MakeFilenameAbsolute(const KString& path) const;
    /// Returns the document whose `GetPathToRootDocument` is `fullName`, or null if there is none.
    virtual KZemDocument* FindDocument(const KString& fullName);
    /// Imports a file into a new document, and connects this document to `parent`, which can be null. Returns
    /// null if the file can't be imported.
    virtual KZemDocument* LoadDocument(KZemObject* parent, const KString& className, const KString& filePath);
    /// Loads a document and connects it to its parent. Returns false if the parent doesn't exist yet. If the
    /// file can't be loaded, logs this and returns true, so that the caller doesn't try again.
    virtual bool ConnectToParentLibrary(const KZemExternalDocumentInfo& info);
    /// Loads the documents whose parents didn't exist before, but exist now.
    virtual void TryConnectingDanglingLibraries();

private:
    /// Imports a file and the documents to which it refers. If this fails, returns null, and adds the reason
    /// to the message of the current event.
    KZemDocument* ImportDocument(KZemObject* parent, const KString& objectType, const KString& fileName);

    std::unique_ptr<KZemExternalDocRefListenerData> mData;
};

}  // namespace zemsdk_vq_infra
