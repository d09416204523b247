#pragma once

#include "zemfilesdk/base/red_black_tree.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/assets/processor.h"

namespace zemsdk_vq_infra {

/// Gathers the files that objects name, for a writer that embeds them: where each lies, and who uses it.
///
/// `ProcessCollection` reads the members, and those of members that are collections, each collection once.
/// Only regular files count. The accumulator is no object of the registry: it lives on the stack, and goes
/// before its manager does.
class ZEMSDK_API KZemEmbeddedFilesAccumulator : public KZemProcessor {
public:
    /// One use of a file.
    struct PropertyUrlIndex {
        /// The hierarchical name.
        KString mPropName;
        /// The place of the URL among those of the property.
        int mIndex = 0;

        bool operator<(const PropertyUrlIndex& other) const
        {
            return mPropName == other.mPropName ? mIndex < other.mIndex : mPropName < other.mPropName;
        }
    };
    using PropertyUrlSet = KSet2<PropertyUrlIndex>;

    /// A file, and the properties that refer to it.
    struct EmbeddedFileRecord {
        /// As the last property that named the file holds it.
        KString mUrl;
        KMap<KZemObject*, PropertyUrlSet> mConsumers;
    };
    /// By the full path of the file.
    using EmbeddedFilesMap = KMap<KString, EmbeddedFileRecord>;

    /// Properties are skipped by their hierarchical names.
    KZemEmbeddedFilesAccumulator(KZemSdkManager& manager, const char* name,
                                 const KSet2<KString>& skippedProperties);
    KZemEmbeddedFilesAccumulator(const KZemEmbeddedFilesAccumulator& other);
    KZemEmbeddedFilesAccumulator& operator=(const KZemEmbeddedFilesAccumulator& other);
    ~KZemEmbeddedFilesAccumulator() override;

    const EmbeddedFilesMap& GetEmbeddedFiles() const { return mEmbeddedFiles; }

private:
    void Destruct(bool recursive, bool dependents) override;
    bool internal_ProcessObject(KZemObject* object) override;
    bool internal_ProcessCollection(KZemCollection* collection) override;

    void GatherFiles(KZemObject& object);

    EmbeddedFilesMap mEmbeddedFiles;
    KSet2<KString> mSkippedProperties;
    bool mIsDestructed = false;
};

}  // namespace zemsdk_vq_infra
