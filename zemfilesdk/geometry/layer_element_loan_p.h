#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "zemfilesdk/geometry/layer_element_array.h"

namespace zemsdk_vq_infra {

/// The state of a loan; `LayerElementArrayImp` tells what that is.
struct LayerElementArrayImp::KLoan {
    static constexpr int kNoIndex = -1;

    /// What the node has lent for an item. Null when its list has become too short.
    void* Get(int item) const
    {
        const int place = size_t(item) < mIndices.size() ? mIndices[size_t(item)] : kNoIndex;
        return size_t(place) < mList.size() ? mList[size_t(place)] : nullptr;
    }

    /// For the objects that were destroyed since their count was `seen`.
    void ClearDestroyedItems(uint64_t seen);
    /// When objects were destroyed, and those after them have moved up in the node's list, which is `list`
    /// now, their places do so too. They stay where the destroyed ones had been exchanged for others before.
    void CloseUpLike(const std::vector<void*>& list);

    /// Puts other objects in the place of lent items, and of those that the node had. None may be destroyed.
    static void Exchange(LayerElementArrayImp& items, const std::function<void*(void*)>& getOther);

    bool WriteTo(KZemStream& stream) const;
    bool ReadFrom(const KZemStream& stream);

    /// The unique id of the node.
    uint64_t mNode = 0;
    /// Its materials or textures when the array was last in step with them.
    std::vector<void*> mList;
    /// For each item where it stands in the list, or stood before the list became shorter.
    std::vector<int> mIndices;
    /// The version of `KZemGetNodeChanges` at that time: it also counts the connections of nodes.
    uint64_t mSeenChanges = 0;
    /// The items were read from the node: its whole list, whatever that becomes.
    bool mIsMirror = false;
    /// They came from the array of another element. A further node that has none then gets them.
    bool mIsCopy = false;
};

/// For the neighbours of the arrays.
struct KLoanAccess : LayerElementArrayImp {
    using LayerElementArrayImp::KLoan;
};

}  // namespace zemsdk_vq_infra
