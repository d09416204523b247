/*
 * Moves an object by cutting its link to the old document and linking it to the new one, and
 * undoes a list of such moves in two passes.
 */
#include "zemfilesdk/zemioplugins/native/moved_objects_p.h"

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/scene/take_node_container.h"

namespace zemsdk_vq_infra::native {

void MoveObject(KZemObject& object, KZemDocument* document)
{
    KZemDocument* home = object.GetDocument();
    if (home == document) return;
    auto* animated = KZemCheckedCast<KZemTakeNodeContainer>(&object);
    const int take = animated ? animated->GetCurrentTakeNodeIndex() : 0;
    // Don't call `ConnectSrcObject` on the document: it would also move the sources of the object.
    if (home) object.DisconnectDstObject(home);
    if (document) object.ConnectDstObject(document);
    if (animated) animated->SetCurrentTakeNode(take);
}

void ReturnObjects(const std::vector<KMovedObject>& moved)
{
    // Return all objects before restoring any file names, because a move can make relative names
    // absolute again.
    for (const KMovedObject& entry : moved) MoveObject(*entry.mObject, entry.mOwner);
    for (const KMovedObject& entry : moved) {
        entry.mPaths.Restore();
        if (entry.mIsRootMember) entry.mOwner->AddRootMember(entry.mObject);
    }
}

}  // namespace zemsdk_vq_infra::native
