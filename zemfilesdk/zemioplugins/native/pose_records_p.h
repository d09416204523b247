#pragma once

// Reads and writes the records of bind poses and rest poses.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemPose;

namespace native {

ZEMSDK_API void WritePose(KZem& file, KZemPose& pose, RecordWriteForm& form);

/// Writes the number of nodes in the pose, and a "PoseNode" record for each of them.
ZEMSDK_API void WritePoseNodes(KZem& file, const KZemPose& pose, RecordWriteForm& form);

/// Reads the properties and nodes of a pose. Call `KZemPose::SetIsBindPose` first, because only rest poses
/// can contain local matrices.
ZEMSDK_API void ReadPose(KZem& file, KZemPose& pose, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
