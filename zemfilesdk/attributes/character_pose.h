#pragma once

#include "zemfilesdk/attributes/character_link.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemCharacter;
class KZemXMatrix;

/// A pose of a character. It is stored in a scene of its own, which contains copies of the posed nodes, and a
/// character with these copies in its slots.
class ZEMSDK_API KZemCharacterPose : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemCharacterPose);

public:
    /// Returns null unless `type` is `eDeepClone`.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Adds copies of the nodes in `other` to the existing nodes. Also copies the character's input,
    /// settings, slots and control set. The slots and the control set then refer to nodes in this pose: the
    /// first ones with the same names as the original nodes.
    KZemCharacterPose& operator=(const KZemCharacterPose& other);

    KString GetTypeName() const override;

    /// Removes all nodes, and replaces the character with a new one.
    void Reset();

    // Content of the pose. These functions return null after the scene of the pose has been destroyed, for
    // example when the SDK manager was cleared.
    /// Returns the scene that contains the posed nodes and the character.
    KZemScene* GetPoseScene() const;
    KZemNode* GetRootNode() const;
    KZemCharacter* GetCharacter() const;

    /// Sets `offset` to a matrix of the slot's translation, rotation and scaling offsets. Returns false if
    /// the slot isn't used.
    bool GetOffset(ECharacterNodeId id, KZemXMatrix& offset) const;
    /// Returns the local translation, rotation and scaling of the slot's node, without animation and limits.
    /// Returns false if the slot has no node.
    bool GetLocalPosition(ECharacterNodeId id, KZemVector4& t, KZemVector4& r, KZemVector4& s) const;
    /// Returns the global matrix of the slot's node, without animation. If the node has a target, it isn't
    /// rotated toward the target. Returns false if the slot has no node.
    bool GetGlobalPosition(ECharacterNodeId id, KZemXMatrix& global) const;

protected:
    void Destruct(bool recursive, bool dependents) override;

private:
    KZemWeakPointer<KZemScene> mScene;
};

}  // namespace zemsdk_vq_infra
