#pragma once

// Reads and writes the slots of characters and control sets. All versions of the native format store them in
// the same blocks and groups.

#include <functional>

#include "zemfilesdk/attributes/character_link.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemNode;
class KZemScene;

namespace native {

/// The kind of object that the slots belong to. Control sets have no slots for floor contacts and props.
enum ESlotOwner { eCharacterSlots, eControlSetSlots };

/// A function that writes or reads the content of a slot. The block of the slot is already open.
using KSlotBody = std::function<void(ECharacterNodeId)>;
/// A function that returns whether to write a slot that is part of a group. Slots outside of groups are
/// always written.
using KSlotFilter = std::function<bool(ECharacterNodeId)>;

/// Writes the slots of a character or control set, except for the slots of the game mode. For slots in
/// groups, `isWritten` decides whether to write them.
void WriteSlots(KZem& file, ESlotOwner owner, const KSlotFilter& isWritten, const KSlotBody& writeBody);
void ReadSlots(KZem& file, ESlotOwner owner, const KSlotBody& readBody);

// The slots of a group. The block of the group must be open. It contains a "LINK" record for each slot.

void WriteSlotGroup(KZem& file, ECharacterGroupId group, const KSlotFilter& isWritten,
                    const KSlotBody& writeBody);
/// Reads the slots of a group. Each record contains the name of its slot. If the first record has no name,
/// the slots are identified by the order of the records instead.
void ReadSlotGroup(KZem& file, ECharacterGroupId group, const KSlotBody& readBody);

/// Whether the node is in the scene or in a document that is nested in the scene.
bool IsOfScene(const KZemNode& node, const KZemScene& scene);
/// Whether the slot has data that must be written: a template name, or a node in the scene.
bool IsSlotWritten(const KZemCharacterLink& link, const KZemScene& scene);

enum ESlotDetail {
    eSlotTransform,
    /// The transform, the rotation offset of the parent, and the rotation space.
    eSlotTransformAndSpace,
};
/// Writes the values of a character's slot, except for its node. If the slot has properties for its offsets,
/// their values are written instead of those in `link`.
void WriteSlotValues(KZem& file, KZemCharacterLink& link, ESlotDetail detail);
void ReadSlotValues(KZem& file, KZemCharacterLink& link);

ZEMSDK_API void WriteCharacterRotationSpace(KZem& file, const KZemCharacterLink& link);
/// Reads the rotation space of a slot. If the record is missing, the slot has no rotation space.
ZEMSDK_API void ReadCharacterRotationSpace(KZem& file, KZemCharacterLink& link);

}  // namespace native
}  // namespace zemsdk_vq_infra
