#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "zemfilesdk/geometry/layer_element_array.h"

namespace zemsdk_vq_infra {

/// Describes which items of an array are shared with a node, and their indices in the node's list of
/// materials or textures. These items are called lent. When the list changes, `LayerElementArrayImp::Follow`
/// updates them.
struct LayerElementArrayImp::KLoan {
    static constexpr int kNoIndex = -1;

    /// Returns the object in `mList` that belongs to an item of the array, or null if there is none.
    void* Get(int item) const
    {
        const int index = size_t(item) < mIndices.size() ? mIndices[size_t(item)] : kNoIndex;
        return size_t(index) < mList.size() ? mList[size_t(index)] : nullptr;
    }

    /// Sets pointers in `mList` to null if their objects were destroyed after
    /// `KZemDestroyedObjects::GetCount` returned `seen`.
    void ClearDestroyedItems(uint64_t seen);
    /// Updates `mIndices` if objects in `mList` were destroyed. `list` is the node's current list, in which
    /// the later objects have moved to lower indices. Does nothing if other objects have replaced the
    /// destroyed ones, so that the later objects have kept their indices.
    void UpdateIndices(const std::vector<void*>& list);

    /// Replaces each object in the array and in `mList` with the result of `getOther`. Pointers to destroyed
    /// objects must already be null.
    static void Exchange(LayerElementArrayImp& items, const std::function<void*(void*)>& getOther);

    bool WriteTo(KZemStream& stream) const;
    bool ReadFrom(const KZemStream& stream);

    /// The unique id of the node that shares its materials or textures with the array.
    uint64_t mNode = 0;
    /// The node's materials or textures when the array was last updated.
    std::vector<void*> mList;
    /// For each item, its index in `mList`, or `kNoIndex`. Indices can be out of range if the list has become
    /// shorter.
    std::vector<int> mIndices;
    /// The version of `KZemGetNodeChanges` when the array was last updated. While the version stays the same,
    /// the node still has the same materials.
    uint64_t mSeenChanges = 0;
    /// Whether the array was filled with the node's whole list.
    bool mIsWholeList = false;
    /// Whether the items were copied from the array of another element. If the geometry then gets a node
    /// without materials or textures, these items are added to the node when the scene is saved.
    bool mIsCopy = false;
};

/// Makes `KLoan` accessible to code outside `LayerElementArrayImp`.
struct KLoanAccess : LayerElementArrayImp {
    using LayerElementArrayImp::KLoan;
};

}  // namespace zemsdk_vq_infra
