#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemLibrary;
class KZemObject;

/// A library of the system has been loaded from its file, because another document refers to it.
class ZEMSDK_API KZemEventPopulateSystemLibrary
    : public kzemevents::KZemEvent<KZemEventPopulateSystemLibrary> {
public:
    explicit KZemEventPopulateSystemLibrary(KZemLibrary* library) : mLibrary(library) {}
    static const char* ZemEventName() { return "KZemEventPopulateSystemLibrary"; }

    KZemLibrary* GetLibrary() const { return mLibrary; }

private:
    KZemLibrary* mLibrary;
};

// The library sends none of the following: hosts and plug-ins tell each other.

/// A library of the system is to be brought up to date.
class ZEMSDK_API KZemEventUpdateSystemLibrary : public kzemevents::KZemEvent<KZemEventUpdateSystemLibrary> {
public:
    explicit KZemEventUpdateSystemLibrary(KZemLibrary* library) : mLibrary(library) {}
    static const char* ZemEventName() { return "KZemEventUpdateSystemLibrary"; }

    KZemLibrary* GetLibrary() const { return mLibrary; }

private:
    KZemLibrary* mLibrary;
};

/// The texts of a library are to be written.
class ZEMSDK_API KZemEventWriteLocalization : public kzemevents::KZemEvent<KZemEventWriteLocalization> {
public:
    explicit KZemEventWriteLocalization(KZemLibrary* library) : mLibrary(library) {}
    static const char* ZemEventName() { return "KZemEventWriteLocalization"; }

    KZemLibrary* GetLibrary() const { return mLibrary; }

private:
    KZemLibrary* mLibrary;
};

/// Asks which object stands for the file of an asset.
class ZEMSDK_API KZemEventMapAssetFileToAssetObject
    : public kzemevents::KZemEvent<KZemEventMapAssetFileToAssetObject> {
public:
    explicit KZemEventMapAssetFileToAssetObject(const char* filePath) : mFilePath(filePath) {}
    static const char* ZemEventName() { return "KZemEventMapAssetFileToAssetObject"; }

    const char* GetFilePath() const { return mFilePath.Buffer(); }

    /// The answer, which a handler sets through the constant event that it gets.
    mutable KZemObject* mAsset = nullptr;

private:
    KString mFilePath;
};

}  // namespace zemsdk_vq_infra
