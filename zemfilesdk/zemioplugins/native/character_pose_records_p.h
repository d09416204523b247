#pragma once

// Reads and writes the records of character poses. A character pose contains a scene, which all native
// versions store in the format of version 5.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemCharacterPose;

namespace native {

/// Reads the scene of a pose from the open block "PoseScene". If this returns false, the caller must destroy
/// the pose.
ZEMSDK_API bool ReadCharacterPoseScene(KZem& file, KZemCharacterPose& pose, RecordReadForm& form);
/// Writes the scene of a pose into the open block "PoseScene". If this fails, sets the error of `form`.
ZEMSDK_API void WriteCharacterPoseScene(KZem& file, KZemCharacterPose& pose, RecordWriteForm& form);

/// Reads the properties and the scene of a pose from the open block of its record. If this returns false, the
/// caller must destroy the pose.
ZEMSDK_API bool ReadCharacterPose(KZem& file, KZemCharacterPose& pose, RecordReadForm& form);
/// Writes the scene of a pose, including the block "PoseScene", into the open block of the pose's record.
ZEMSDK_API void WriteCharacterPose(KZem& file, KZemCharacterPose& pose, RecordWriteForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
