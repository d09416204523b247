#pragma once

#include <cstdio>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;
class KZemProperty;

/// How deep and how wide a dump goes.
struct KZemDumperOptions {
    static constexpr int kDefaultLimit = 1000000;

    /// Characters for each level, up to 134 in all.
    int mIndentWidth = 2;
    /// The properties that one dump writes in full, an object counting as one. The rest look like repeats.
    int mVisitBudget = kDefaultLimit;
    /// For the host's own use.
    int mThirdLimit = kDefaultLimit;
    /// Of each property.
    int mChildLimit = kDefaultLimit;
    int mConnectionLimit = kDefaultLimit;
    /// Of each object.
    int mImplementationLimit = kDefaultLimit;
    /// Above 0, all entries of binding tables are listed.
    int mBindingEntries = kDefaultLimit;
    bool mFollowReference = true;
    /// Without ids, repeats give names, and two dumps of equal scenes are equal.
    bool mShowIds = true;
    bool mShowDocument = true;
};

/// Writes an object or a property as text for people to read, with the properties below it and with the
/// objects that it refers to, is implemented by or has as sources. An object that is reached again takes a
/// single line.
class ZEMSDK_API KZemDumper {
public:
    /// To standard output.
    KZemDumper();
    /// The stream stays the caller's.
    explicit KZemDumper(FILE* file);
    /// `mode` is that of `fopen`.
    KZemDumper(const char* path, const char* mode);
    ~KZemDumper();
    KZemDumper(const KZemDumper&) = delete;
    KZemDumper& operator=(const KZemDumper&) = delete;

    /// Null when the file couldn't be opened; nothing is dumped then.
    FILE* GetFile() const { return mFile; }

    void Dump(const KZemProperty& property, const KZemDumperOptions& options = KZemDumperOptions());
    void Dump(const KZemObject* object, const KZemDumperOptions& options = KZemDumperOptions());

private:
    FILE* mFile;
    bool mIsOwned = false;
};

}  // namespace zemsdk_vq_infra
