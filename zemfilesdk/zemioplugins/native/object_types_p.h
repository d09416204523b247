#pragma once

// The class and the body for each type of object record.

#include <vector>

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/zemioplugins/native/deformer_records_p.h"
#include "zemfilesdk/zemioplugins/native/video_records_p.h"

namespace zemsdk_vq_infra {

class KZemCharacter;
class KZemDocument;

namespace native {

/// Tells a library from other documents.
inline constexpr const char* kLibrarySubType = "Library";

/// The values of a record whose block is open.
struct KObjectRecord {
    const char* mTypeName;
    const char* mSubType;
    const char* mName;
    /// The object that the record stands for, or null.
    KZemObject* mReference;
};

/// What one read gathers from the records of its objects.
struct KReadGatherings {
    KReadClusters& mClusters;
    std::vector<KZemCharacter*>& mCharacters;
    KExtractedImages& mExtractedImages;
};

/// Makes the object and reads its body; the caller registers and connects it. Null for what gets no object,
/// as the settings of the scene, or can't be made.
KZemObject* ReadObjectRecord(KZem& file, KZemDocument& document, const KObjectRecord& record,
                             RecordReadForm& form, const KReadGatherings& gatherings);

/// The same for a record of which only the properties are known.
KZemObject* ReadGenericRecord(const kZemClassId& classId, const KObjectRecord& record, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
