// Checks a bind pose and reports its faults to the user.

#include "zemfilesdk/io/user_notification.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/pose.h"

namespace zemsdk_vq_infra {

bool KZemPose::IsValidBindPoseVerbose(KZemNode* root, KZemUserNotification* notification, double tolerance)
{
    if (!notification) return IsValidBindPose(root, tolerance);

    struct {
        KZemUserNotification::AEid mEntry;
        KArrayTemplate<KZemNode*> mNodes;
    } faults[] = {
        {KZemUserNotification::eBindPoseIncompleteNodeParents, {}},
        {KZemUserNotification::eBindPoseIncompleteLinkNodes, {}},
        {KZemUserNotification::eBindPoseIncompleteLinkParents, {}},
        {KZemUserNotification::eBindPoseMismatchedMatrices, {}},
    };
    if (IsValidBindPoseVerbose(root, faults[0].mNodes, faults[1].mNodes, faults[2].mNodes, faults[3].mNodes,
                               tolerance))
        return true;

    if (GetLastErrorID() == eNotABindPose)
        notification->AddDetail(KZemUserNotification::eBindPoseInvalid, KString(GetName()));
    if (GetLastErrorID() == eNullRoot)
        notification->AddDetail(KZemUserNotification::eBindPoseInvalidArgument);
    for (const auto& fault : faults) {
        for (int i = 0; i < fault.mNodes.GetCount(); ++i)
            notification->AddDetail(fault.mEntry, fault.mNodes[i]);
    }
    return false;
}

}  // namespace zemsdk_vq_infra
