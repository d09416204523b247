#include "zemfilesdk/zemioplugins/native/character_pose_records_p.h"

#include "zemfilesdk/attributes/character_pose.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

bool ReadCharacterPose(KZem& file, KZemCharacterPose& pose, RecordReadForm& form)
{
    form.ReadProperties(pose);
    const KReadBlock block(file, "PoseScene");
    return block && ReadCharacterPoseScene(file, pose, form);
}

void WriteCharacterPose(KZem& file, KZemCharacterPose& pose, RecordWriteForm& form)
{
    const KWriteBlock block(file, "PoseScene");
    WriteCharacterPoseScene(file, pose, form);
}

}  // namespace zemsdk_vq_infra::native
