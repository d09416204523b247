#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemDocument;

// The native readers and writers send these four to the plug-ins (`KZemSdkManager::EmitPluginsEvent`).

/// The document is about to be filled.
class ZEMSDK_API KZemEventPreImport : public kzemevents::KZemEvent<KZemEventPreImport> {
public:
    explicit KZemEventPreImport(KZemDocument* document) : mDocument(document) {}
    static const char* ZemEventName() { return "KZemEventPreImport"; }

    KZemDocument* mDocument;
};

/// The document has been filled.
class ZEMSDK_API KZemEventPostImport : public kzemevents::KZemEvent<KZemEventPostImport> {
public:
    explicit KZemEventPostImport(KZemDocument* document) : mDocument(document) {}
    static const char* ZemEventName() { return "KZemEventPostImport"; }

    KZemDocument* mDocument;
};

/// The document is about to be written.
class ZEMSDK_API KZemEventPreExport : public kzemevents::KZemEvent<KZemEventPreExport> {
public:
    explicit KZemEventPreExport(KZemDocument* document) : mDocument(document) {}
    static const char* ZemEventName() { return "KZemEventPreExport"; }

    KZemDocument* mDocument;
};

/// The document has been written.
class ZEMSDK_API KZemEventPostExport : public kzemevents::KZemEvent<KZemEventPostExport> {
public:
    explicit KZemEventPostExport(KZemDocument* document) : mDocument(document) {}
    static const char* ZemEventName() { return "KZemEventPostExport"; }

    KZemDocument* mDocument;
};

/// A document in another file, to which the file being read refers.
struct KZemExternalDocumentInfo {
    KString mObjectName;
    /// "Document", "Library" or "Scene".
    KString mObjectType;
    /// The full name of its parent, which stands before "::" in its own; empty when there is none.
    KString mNamePrefix;
    KString mFilePathUrl;
};

/// Emitted on a document that is being read, for each object that refers to another file. A listener may load
/// that file before the reader looks for it.
class ZEMSDK_API KZemEventReferencedDocument : public kzemevents::KZemEvent<KZemEventReferencedDocument>,
                                               public KZemExternalDocumentInfo {
public:
    static const char* ZemEventName() { return "KZemEventReferencedDocument"; }

    /// What a listener has to tell of that file. It goes into the message of the importer, line by line.
    mutable KString mMessage;
};

}  // namespace zemsdk_vq_infra
