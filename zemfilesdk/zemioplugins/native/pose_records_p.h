#pragma once

// The bodies of bind and rest poses.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemPose;

namespace native {

ZEMSDK_API void WritePose(KZem& file, KZemPose& pose, RecordWriteForm& form);

/// The entries, with their number before them.
ZEMSDK_API void WritePoseNodes(KZem& file, const KZemPose& pose, RecordWriteForm& form);

/// The caller has told the pose whether it is a bind pose.
ZEMSDK_API void ReadPose(KZem& file, KZemPose& pose, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
