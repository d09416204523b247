#pragma once

#include "zemfilesdk/attributes/character_link.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemCharacter;
class KZemXMatrix;

/// A character standing in a pose: a scene of its own with copies of the posed nodes, and one character that
/// is bound to them.
class ZEMSDK_API KZemCharacterPose : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemCharacterPose);

public:
    /// Deep clones only.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Adds copies of the other's nodes to those that are here, takes the input and the settings of its
    /// character, and binds slots and control set to the first nodes here that bear the same names.
    KZemCharacterPose& operator=(const KZemCharacterPose& other);

    KString GetTypeName() const override;

    /// Leaves no nodes, and a new character.
    void Reset();

    // These three are null once the scene was destroyed, as a manager does that is cleared or closes.
    /// What readers fill and writers store.
    KZemScene* GetPoseScene() const;
    KZemNode* GetRootNode() const;
    KZemCharacter* GetCharacter() const;

    /// False for a slot that isn't used.
    bool GetOffset(ECharacterNodeId id, KZemXMatrix& offset) const;
    /// From the default take, without limits. False for a slot without a node.
    bool GetLocalPosition(ECharacterNodeId id, KZemVector4& t, KZemVector4& r, KZemVector4& s) const;
    /// From the default take, without the aim at a target. False for a slot without a node.
    bool GetGlobalPosition(ECharacterNodeId id, KZemXMatrix& global) const;

protected:
    void Destruct(bool recursive, bool dependents) override;

private:
    KZemWeakPointer<KZemScene> mScene;
};

}  // namespace zemsdk_vq_infra
