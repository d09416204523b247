#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemDocument;

// Events before and after the import or export of a native file of version 6 or 7.
// `KZemSdkManager::EmitPluginsEvent` sends them to all plug-ins.

/// Sent before a file is read into the document.
class ZEMSDK_API KZemEventPreImport : public kzemevents::KZemEvent<KZemEventPreImport> {
public:
    explicit KZemEventPreImport(KZemDocument* document) : mDocument(document) {}
    static const char* ZemEventName() { return "KZemEventPreImport"; }

    KZemDocument* mDocument;
};

/// Sent after a file has been read into the document. If reading fails, this event isn't sent.
class ZEMSDK_API KZemEventPostImport : public kzemevents::KZemEvent<KZemEventPostImport> {
public:
    explicit KZemEventPostImport(KZemDocument* document) : mDocument(document) {}
    static const char* ZemEventName() { return "KZemEventPostImport"; }

    KZemDocument* mDocument;
};

/// Sent before the document is written to a file.
class ZEMSDK_API KZemEventPreExport : public kzemevents::KZemEvent<KZemEventPreExport> {
public:
    explicit KZemEventPreExport(KZemDocument* document) : mDocument(document) {}
    static const char* ZemEventName() { return "KZemEventPreExport"; }

    KZemDocument* mDocument;
};

/// Sent after the document has been written to a file. The writer of version 6 sends this event even if
/// writing has failed.
class ZEMSDK_API KZemEventPostExport : public kzemevents::KZemEvent<KZemEventPostExport> {
public:
    explicit KZemEventPostExport(KZemDocument* document) : mDocument(document) {}
    static const char* ZemEventName() { return "KZemEventPostExport"; }

    KZemDocument* mDocument;
};

/// Describes a document in another file. The file that is being read refers to this document.
struct KZemExternalDocumentInfo {
    KString mObjectName;
    /// The class of the document: "Document", "Library" or "Scene".
    KString mObjectType;
    /// The names of the parent documents, starting with the root document, joined with "::". Empty if the
    /// document has no parent.
    KString mNamePrefix;
    KString mFilePathUrl;
};

/// Sent by a document while a file is read into it, if this file refers to objects in other files. Each of
/// the other files gets an event of its own. Listeners can load the other file, so that the reader finds its
/// objects.
class ZEMSDK_API KZemEventReferencedDocument : public kzemevents::KZemEvent<KZemEventReferencedDocument>,
                                               public KZemExternalDocumentInfo {
public:
    static const char* ZemEventName() { return "KZemEventReferencedDocument"; }

    /// Listeners can append lines about the other file, for example if they can't load it. The text becomes a
    /// part of the importer's message (`KZemIO::GetMessage`).
    mutable KString mMessage;
};

}  // namespace zemsdk_vq_infra
