#pragma once

// Character poses. Each is a scene of its own, which every version stores in the form of version 5.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemCharacterPose;

namespace native {

/// Fills the scene of the pose from the open block "PoseScene". False when it could not be read: the caller
/// destroys the pose. The mark of the file is afterwards as it was before.
ZEMSDK_API bool ReadCharacterPoseScene(KZem& file, KZemCharacterPose& pose, RecordReadForm& form);
/// Into the open block; the same holds for the mark. A failure goes into the form's error record.
ZEMSDK_API void WriteCharacterPoseScene(KZem& file, KZemCharacterPose& pose, RecordWriteForm& form);

// The record "PoseScene" around these, which is all that the open block of a pose holds.

ZEMSDK_API bool ReadCharacterPose(KZem& file, KZemCharacterPose& pose, RecordReadForm& form);
ZEMSDK_API void WriteCharacterPose(KZem& file, KZemCharacterPose& pose, RecordWriteForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
