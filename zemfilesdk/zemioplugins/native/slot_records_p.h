#pragma once

// The slots of characters and of their control sets: the same blocks and groups in every version.

#include <functional>

#include "zemfilesdk/attributes/character_link.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemNode;
class KZemScene;

namespace native {

/// A control set has no contacts with the floor, and no props.
enum ESlotOwner { eCharacterSlots, eControlSetSlots };

/// Writes or reads the open block of one slot.
using KSlotBody = std::function<void(ECharacterNodeId)>;
/// Whether a slot gets a record in its group. Slots without a group always have their block.
using KSlotFilter = std::function<bool(ECharacterNodeId)>;

/// All blocks, but for those of the game mode.
void WriteSlots(KZem& file, ESlotOwner owner, const KSlotFilter& isWritten, const KSlotBody& writeBody);
void ReadSlots(KZem& file, ESlotOwner owner, const KSlotBody& readBody);

// The "LINK" records of the open block.

void WriteSlotGroup(KZem& file, ECharacterGroupId group, const KSlotFilter& isWritten,
                    const KSlotBody& writeBody);
/// By name, or by position when the first record has none.
void ReadSlotGroup(KZem& file, ECharacterGroupId group, const KSlotBody& readBody);

/// Whether the node belongs to the scene, or to a document within it.
bool IsOfScene(const KZemNode& node, const KZemScene& scene);
/// A slot has something to tell when it has a template name or a node of the scene.
bool IsSlotWritten(const KZemCharacterLink& link, const KZemScene& scene);

enum ESlotDetail {
    eSlotTransform,
    /// Also the rotation of the parent and the rotation space.
    eSlotTransformAndSpace,
};
/// What a character knows of a slot, but for its node. The properties are asked where the link has them.
void WriteSlotValues(KZem& file, KZemCharacterLink& link, ESlotDetail detail);
void ReadSlotValues(KZem& file, KZemCharacterLink& link);

ZEMSDK_API void WriteCharacterRotationSpace(KZem& file, const KZemCharacterLink& link);
/// Without the record, the slot has no rotation space.
ZEMSDK_API void ReadCharacterRotationSpace(KZem& file, KZemCharacterLink& link);

}  // namespace native
}  // namespace zemsdk_vq_infra
