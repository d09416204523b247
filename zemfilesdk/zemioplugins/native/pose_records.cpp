#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/zemioplugins/native/pose_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kPoseVersion = 100;
constexpr int kMatrixSize = 16;

void ReadPoseNode(KZem& file, KZemPose& pose, RecordReadForm& form)
{
    KZemNode* node = KZemCheckedCast<KZemNode>(form.ReadObjectKey("Node"));
    KZemMatrix matrix;
    if (const KReadRecord record{file, "Matrix"}) ReadFixedArray<double>(file, kMatrixSize, matrix);
    const bool isLocal = !pose.IsBindPose() && file.FieldReadB("Local", false);
    if (node) pose.Add(node, matrix, isLocal);
}

}  // namespace

void WritePose(KZem& file, KZemPose& pose, RecordWriteForm& form)
{
    file.FieldWriteS("Type", pose.IsBindPose() ? "BindPose" : "RestPose");
    file.FieldWriteI("Version", kPoseVersion);
    form.WriteProperties(pose);
    WritePoseNodes(file, pose, form);
}

void WritePoseNodes(KZem& file, const KZemPose& pose, RecordWriteForm& form)
{
    const int count = pose.GetCount();
    file.FieldWriteI("NbPoseNodes", count);
    for (int i = 0; i < count; ++i) {
        const KWriteBlock block(file, "PoseNode");
        form.WriteObjectKey("Node", *pose.GetNode(i));
        WriteNumberRecord<double>(file, form, "Matrix", pose.GetMatrix(i), kMatrixSize);
        if (!pose.IsBindPose()) file.FieldWriteB("Local", pose.IsLocalMatrix(i));
    }
}

void ReadPose(KZem& file, KZemPose& pose, RecordReadForm& form)
{
    form.ReadProperties(pose);
    const int count = std::min(file.FieldReadI("NbPoseNodes", 0), file.FieldGetInstanceCount("PoseNode"));
    for (int i = 0; i < count; ++i) {
        if (const KReadBlock block{file, "PoseNode"}) ReadPoseNode(file, pose, form);
    }
}

}  // namespace zemsdk_vq_infra::native
