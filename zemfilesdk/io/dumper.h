#pragma once

#include <cstdio>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;
class KZemProperty;

/// Options for `KZemDumper`: the format of the text, and limits for its length.
struct KZemDumperOptions {
    static constexpr int kDefaultLimit = 1000000;

    /// The number of characters by which each nested level is indented. The whole indentation is at most 134
    /// characters wide.
    int mIndentWidth = 2;
    /// The maximum number of objects and properties that are written with their content. Each further object
    /// or property gets a single line without details.
    int mVisitBudget = kDefaultLimit;
    /// Not used by the library.
    int mThirdLimit = kDefaultLimit;
    /// The maximum number of child properties that are written for each object or property.
    int mChildLimit = kDefaultLimit;
    /// The maximum number of source objects that are written for each object or property.
    int mConnectionLimit = kDefaultLimit;
    /// The maximum number of shader implementations (`KZemImplementation`) that are written for each object.
    int mImplementationLimit = kDefaultLimit;
    /// If this is greater than 0, all entries of binding tables are written, otherwise none.
    int mBindingEntries = kDefaultLimit;
    /// Whether the originals of reference clones are written.
    bool mFollowReference = true;
    /// Whether the unique ids of objects are written. Without ids, equal scenes have equal dumps.
    bool mShowIds = true;
    /// Whether the name of an object's document is written after the object.
    bool mShowDocument = true;
};

/// Writes an object or a property as readable text, for debugging. The text also contains its child
/// properties, source objects and implementations, and the originals of reference clones, at any depth. If an
/// object occurs several times, its content is written only once.
class ZEMSDK_API KZemDumper {
public:
    /// Writes to standard output.
    KZemDumper();
    /// Writes to `file`, which the caller has to close.
    explicit KZemDumper(FILE* file);
    /// Writes to the file at `path`. `mode` is the same as for `fopen`, such as "w".
    KZemDumper(const char* path, const char* mode);
    ~KZemDumper();
    KZemDumper(const KZemDumper&) = delete;
    KZemDumper& operator=(const KZemDumper&) = delete;

    /// Returns null if the file couldn't be opened. `Dump` then does nothing.
    FILE* GetFile() const { return mFile; }

    void Dump(const KZemProperty& property, const KZemDumperOptions& options = KZemDumperOptions());
    void Dump(const KZemObject* object, const KZemDumperOptions& options = KZemDumperOptions());

private:
    FILE* mFile;
    bool mIsOwned = false;
};

}  // namespace zemsdk_vq_infra
