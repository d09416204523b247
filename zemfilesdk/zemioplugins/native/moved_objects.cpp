#include "zemfilesdk/zemioplugins/native/moved_objects_p.h"

#include "zemfilesdk/core/document.h"

namespace zemsdk_vq_infra::native {

void MoveObject(KZemObject& object, KZemDocument* document)
{
    if (object.GetDocument() == document) return;
    // Geometry joins no document while it is in another.
    object.SetDocument(nullptr);
    object.SetDocument(document);
}

void ReturnObjects(const std::vector<KMovedObject>& moved)
{
    // One that returns may take along a source whose home is elsewhere. Each round settles one more level;
    // only a circle of sources with different homes would never come to rest.
    bool isSettled = false;
    for (size_t round = 0; !isSettled && round <= moved.size(); ++round) {
        isSettled = true;
        for (const KMovedObject& entry : moved) {
            if (entry.mObject->GetDocument() == entry.mHome) continue;
            MoveObject(*entry.mObject, entry.mHome);
            isSettled = false;
        }
    }
    for (const KMovedObject& entry : moved) {
        if (entry.mIsRootMember) entry.mHome->AddRootMember(entry.mObject);
    }
}

}  // namespace zemsdk_vq_infra::native
