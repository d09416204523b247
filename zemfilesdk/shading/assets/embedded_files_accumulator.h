#pragma once

#include "zemfilesdk/base/red_black_tree.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/assets/processor.h"

namespace zemsdk_vq_infra {

/// Collects the files to which the URL properties of objects refer, for writers that embed these files.
///
/// `ProcessCollection` also searches nested collections. Folders, devices and missing files are ignored. The
/// SDK manager doesn't own the accumulator: create the accumulator on the stack, and make sure that it is
/// destroyed before the manager.
class ZEMSDK_API KZemEmbeddedFilesAccumulator : public KZemProcessor {
public:
    /// Identifies a URL in an object by its property and its index.
    struct PropertyUrlIndex {
        /// The hierarchical name of the property.
        KString mPropName;
        /// The index of the URL in the property, which can contain several URLs.
        int mIndex = 0;

        bool operator<(const PropertyUrlIndex& other) const
        {
            return mPropName == other.mPropName ? mIndex < other.mIndex : mPropName < other.mPropName;
        }
    };
    using PropertyUrlSet = KSet2<PropertyUrlIndex>;

    /// A file, and the properties that refer to it.
    struct EmbeddedFileRecord {
        /// The URL of the file. If properties refer to the file by different URLs, this is the last one
        /// found.
        KString mUrl;
        KMap<KZemObject*, PropertyUrlSet> mConsumers;
    };
    /// The collected files. The keys are their absolute paths.
    using EmbeddedFilesMap = KMap<KString, EmbeddedFileRecord>;

    /// `skippedProperties` contains the hierarchical names of properties to ignore.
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
