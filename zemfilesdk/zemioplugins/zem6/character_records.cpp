// Constraints, characters and poses: the steps of their records.

#include "zemfilesdk/attributes/constraint.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/character_pose_records_p.h"
#include "zemfilesdk/zemioplugins/native/constraint_records_p.h"
#include "zemfilesdk/zemioplugins/native/pose_records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

// Hands each step for constraints, control set plugs, characters and poses to a function in
// `native`, so the record layout is defined there and not in these methods. Steps for a whole
// document or scene pass on the list from `GetMembersByDepth`, and the others pass on a single
// object. Each step dereferences `mFile` unchecked, so it must be set first.
void KZemWriterZem6Impl::WriteConstraint(KZemConstraint& constraint, const KZemScene& scene)
{
    native::WriteConstraintRecord(*mFile, constraint, scene, *this);
}

void KZemWriterZem6Impl::WriteConstraints(KZemDocument& document, const KZemScene& scene)
{
    // The members come from `document`, while `scene` is passed on separately, because the
    // document need not be a scene.
    native::WriteConstraints(*mFile, scene, GetMembersByDepth(document), *this);
}

void KZemWriterZem6Impl::WriteControlSetPlugs(KZemScene& scene)
{
    native::WriteControlSetPlugs(*mFile, GetMembersByDepth(scene), *this);
}

void KZemWriterZem6Impl::WriteCharacterLinkGroup(KZemCharacter& character, ECharacterGroupId group,
                                                 const KZemScene& scene)
{
    // Unlike the steps that pass `*this`, this one gives the native function no access to the
    // writer, and so none to its settings.
    native::WriteCharacterGroup(*mFile, character, group, scene);
}

void KZemWriterZem6Impl::WriteCharacterLink(KZemCharacter& character, ECharacterNodeId id,
                                            const KZemScene& scene)
{
    native::WriteCharacterLink(*mFile, character, id, scene);
}

void KZemWriterZem6Impl::WriteCharacterRotationSpace(const KZemCharacterLink& link)
{
    native::WriteCharacterRotationSpace(*mFile, link);
}

void KZemWriterZem6Impl::WritePoses(KZemScene& scene)
{
    native::WritePoses(*mFile, GetMembersByDepth(scene), *this);
}

void KZemWriterZem6Impl::WritePoseNodes(KZemPose& pose)
{
    native::WritePoseNodes(*mFile, pose, *this);
}

void KZemWriterZem6Impl::WriteCharacterPoses(KZemScene& scene)
{
    native::WriteCharacterPoses(*mFile, GetMembersByDepth(scene), *this);
}

void KZemWriterZem6Impl::WriteCharacterPoseScene(KZemCharacterPose& pose)
{
    native::WriteCharacterPoseScene(*mFile, pose, *this);
}

void KZemReaderZem6Impl::ReadCharacterRotationSpace(KZemCharacterLink& link)
{
    // Counterpart of `WriteCharacterRotationSpace`, so a change to the layout must be made on both
    // sides.
    native::ReadCharacterRotationSpace(*mFile, link);
}

}  // namespace zemsdk_vq_infra
