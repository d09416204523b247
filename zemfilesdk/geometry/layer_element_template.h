#pragma once

#include <algorithm>
#include <climits>
#include <cstdint>
#include <memory>
#include <new>

#include "zemfilesdk/core/membership_hold.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_element.h"
#include "zemfilesdk/geometry/layer_element_array.h"

namespace zemsdk_vq_infra {

/// `RemapIndexTo`, which is the same for every type of value.
ZEMSDK_API int KZemRemapLayerElementIndices(KZemLayerElement& element,
                                            KZemLayerElementArrayTemplate<int>& indices,
                                            KZemLayerElement::EMappingMode mode);

/// A layer element with values of type `T`: a direct array of them, and an index array. The reference mode
/// says which of the two count.
template <class T>
class KZemLayerElementTemplate : public KZemLayerElement {
public:
    /// Copies the modes, and the arrays that the reference mode of `other` uses.
    KZemLayerElementTemplate& operator=(const KZemLayerElementTemplate& other)
    {
        const KZemMembershipHold hold;
        if (other.UsesDirectArray()) *mDirectArray = *other.mDirectArray;
        if (other.UsesIndexArray()) *mIndexArray = *other.mIndexArray;
        KZemLayerElement::operator=(other);
        return *this;
    }

    /// Compares the names, the modes and the arrays in use, as `KZemLayerElementArray::IsEqual` does.
    bool operator==(const KZemLayerElementTemplate& other) const
    {
        return (!other.UsesDirectArray() || AreEqual(*mDirectArray, *other.mDirectArray)) &&
               (!other.UsesIndexArray() || AreEqual(*mIndexArray, *other.mIndexArray)) &&
               KZemLayerElement::operator==(other);
    }

    // The arrays of a constant element aren't constant, since reading them in bulk takes a lock.
    KZemLayerElementArrayTemplate<T>& GetDirectArray() { return *mDirectArray; }
    KZemLayerElementArrayTemplate<T>& GetDirectArray() const { return *mDirectArray; }
    KZemLayerElementArrayTemplate<int>& GetIndexArray() { return *mIndexArray; }
    KZemLayerElementArrayTemplate<int>& GetIndexArray() const { return *mIndexArray; }

    /// True when at least one of the arrays could be cleared.
    bool Clear()
    {
        mDirectArray->Clear();
        mIndexArray->Clear();
        return mDirectArray->GetStatus() == LockAccessStatus::eSuccess ||
               mIndexArray->GetStatus() == LockAccessStatus::eSuccess;
    }

    /// Turns indices by polygon into indices by polygon vertex. 1 when done or when there is nothing to do, 0
    /// when the owner is no mesh or the indices can't be changed, -1 for other modes.
    int RemapIndexTo(EMappingMode mode) { return KZemRemapLayerElementIndices(*this, *mIndexArray, mode); }

    int MemorySize() const override { return MemorySizeWith(0); }

    bool ContentWriteTo(KZemStream& stream) const override
    {
        return mDirectArray->WriteItems(stream) && mIndexArray->WriteItems(stream) &&
               KZemLayerElement::ContentWriteTo(stream);
    }

    bool ContentReadFrom(const KZemStream& stream) override
    {
        return mDirectArray->ReadItems(stream) && mIndexArray->ReadItems(stream) &&
               KZemLayerElement::ContentReadFrom(stream);
    }

protected:
    KZemLayerElementTemplate() = default;
    ~KZemLayerElementTemplate() override = default;

    virtual void AllocateArrays()
    {
        mDirectArray = std::make_unique<KZemLayerElementArrayTemplate<T>>();
        mIndexArray = std::make_unique<KZemLayerElementArrayTemplate<int>>();
    }

    /// What the `Create` of every kind does with its new element. Null, and the element gone, without memory.
    template <class Kind>
    static Kind* SetUp(Kind* kind, KZemLayerContainer* owner, const char* name, const KZemDataType& type)
    {
        KZemLayerElementTemplate* element = kind;
        if (!element) return nullptr;
        try {
            element->SetName(name);
            element->SetType(&type);
            element->AllocateArrays();
            element->SetOwner(owner);
        } catch (const std::bad_alloc&) {
            element->Destroy();
            return nullptr;
        }
        return kind;
    }

    /// The bytes of both arrays and of what a kind holds beside them.
    int MemorySizeWith(int ownBytes) const
    {
        const int64_t bytes = mDirectArray->GetCount() * static_cast<int64_t>(sizeof(T)) +
                              mIndexArray->GetCount() * static_cast<int64_t>(sizeof(int)) + ownBytes;
        return static_cast<int>(std::min<int64_t>(bytes, INT_MAX));
    }

    std::unique_ptr<KZemLayerElementArrayTemplate<T>> mDirectArray;
    std::unique_ptr<KZemLayerElementArrayTemplate<int>> mIndexArray;

private:
    static bool AreEqual(const KZemLayerElementArray& a, const KZemLayerElementArray& b)
    {
        return a.GetCount() >= 0 && b.GetCount() >= 0 && a.IsEqual(b);
    }
};

}  // namespace zemsdk_vq_infra
