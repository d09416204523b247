#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemLibrary;
class KZemObject;

/// Sent after the SDK has loaded a system library for a document that refers to it.
class ZEMSDK_API KZemEventPopulateSystemLibrary
    : public kzemevents::KZemEvent<KZemEventPopulateSystemLibrary> {
public:
    explicit KZemEventPopulateSystemLibrary(KZemLibrary* library) : mLibrary(library) {}
    static const char* ZemEventName() { return "KZemEventPopulateSystemLibrary"; }

    KZemLibrary* GetLibrary() const { return mLibrary; }

private:
    KZemLibrary* mLibrary;
};

// Events that hosts and plug-ins send to each other. The SDK never sends them itself.

/// Requests an update of a system library.
class ZEMSDK_API KZemEventUpdateSystemLibrary : public kzemevents::KZemEvent<KZemEventUpdateSystemLibrary> {
public:
    explicit KZemEventUpdateSystemLibrary(KZemLibrary* library) : mLibrary(library) {}
    static const char* ZemEventName() { return "KZemEventUpdateSystemLibrary"; }

    KZemLibrary* GetLibrary() const { return mLibrary; }

private:
    KZemLibrary* mLibrary;
};

/// Requests that the translations of a library are written to files.
class ZEMSDK_API KZemEventWriteLocalization : public kzemevents::KZemEvent<KZemEventWriteLocalization> {
public:
    explicit KZemEventWriteLocalization(KZemLibrary* library) : mLibrary(library) {}
    static const char* ZemEventName() { return "KZemEventWriteLocalization"; }

    KZemLibrary* GetLibrary() const { return mLibrary; }

private:
    KZemLibrary* mLibrary;
};

/// Asks for the object that represents an asset file.
class ZEMSDK_API KZemEventMapAssetFileToAssetObject
    : public kzemevents::KZemEvent<KZemEventMapAssetFileToAssetObject> {
public:
    explicit KZemEventMapAssetFileToAssetObject(const char* filePath) : mFilePath(filePath) {}
    static const char* ZemEventName() { return "KZemEventMapAssetFileToAssetObject"; }

    const char* GetFilePath() const { return mFilePath.Buffer(); }

    /// The object that represents the file, or null if no handler has found one. Handlers of the event set
    /// this member. It is mutable because handlers receive a constant event.
    mutable KZemObject* mAsset = nullptr;

private:
    KString mFilePath;
};

}  // namespace zemsdk_vq_infra
