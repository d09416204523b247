#pragma once

// Creates the object of a record and reads its content, depending on the type of the record.

#include <vector>

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/zemioplugins/native/deformer_records_p.h"
#include "zemfilesdk/zemioplugins/native/video_records_p.h"

namespace zemsdk_vq_infra {

class KZemCharacter;
class KZemDocument;

namespace native {

/// The sub-type of "Document" records that contain a library.
inline constexpr const char* kLibrarySubType = "Library";

/// Describes the object in a record: its type, its name and, for a reference clone, its original. Open the
/// block of the record before you call `ReadObjectRecord` or `ReadGenericRecord`, which read the content of
/// the object from this block.
struct KObjectRecord {
    const char* mTypeName;
    const char* mSubType;
    const char* mName;
    /// The original if the record contains a reference clone. Null if the object isn't a clone, or if the
    /// original is missing.
    KZemObject* mReference;
};

/// Data that is collected while the object records of a file are read.
struct KCollectedData {
    KReadClusters& mClusters;
    std::vector<KZemCharacter*>& mCharacters;
    KExtractedImages& mExtractedImages;
};

/// Creates the object of a record and reads its content. The caller must register and connect the object.
/// Returns null if the object can't be created. Also returns null for records without an object of their own,
/// such as the settings of the scene.
KZemObject* ReadObjectRecord(KZem& file, KZemDocument& document, const KObjectRecord& record,
                             RecordReadForm& form, const KCollectedData& collected);

/// Reads a record that contains only properties. Creates an object of the class `classId` for it, or returns
/// null if this fails.
KZemObject* ReadGenericRecord(const kZemClassId& classId, const KObjectRecord& record, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
