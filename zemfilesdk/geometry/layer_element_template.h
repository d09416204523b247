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

/// Implements `KZemLayerElementTemplate::RemapIndexTo`, which doesn't depend on the type of the values.
ZEMSDK_API int KZemRemapLayerElementIndices(KZemLayerElement& element,
                                            KZemLayerElementArrayTemplate<int>& indices,
                                            KZemLayerElement::EMappingMode mode);

/// A layer element with two arrays: the direct array with values of type `T`, and the index array. The
/// reference mode defines which of them are used.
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

    /// Compares the names, the modes, and the arrays that the reference mode uses.
    /// `KZemLayerElementArray::IsEqual` compares the arrays, so elements whose arrays have never had items
    /// aren't equal.
    bool operator==(const KZemLayerElementTemplate& other) const
    {
        return (!other.UsesDirectArray() || AreEqual(*mDirectArray, *other.mDirectArray)) &&
               (!other.UsesIndexArray() || AreEqual(*mIndexArray, *other.mIndexArray)) &&
               KZemLayerElement::operator==(other);
    }

    // Arrays. They aren't `const` even if the element is, since reading an array with `GetLocked` also locks
    // it.
    KZemLayerElementArrayTemplate<T>& GetDirectArray() { return *mDirectArray; }
    KZemLayerElementArrayTemplate<T>& GetDirectArray() const { return *mDirectArray; }
    KZemLayerElementArrayTemplate<int>& GetIndexArray() { return *mIndexArray; }
    KZemLayerElementArrayTemplate<int>& GetIndexArray() const { return *mIndexArray; }

    /// Removes all items from both arrays. Returns false if neither array could be cleared.
    bool Clear()
    {
        mDirectArray->Clear();
        mIndexArray->Clear();
        return mDirectArray->GetStatus() == LockAccessStatus::eSuccess ||
               mIndexArray->GetStatus() == LockAccessStatus::eSuccess;
    }

    /// Changes the mapping mode of an element with indices. Supports only the change from `eByPolygon` to
    /// `eByPolygonVertex`.
    ///
    /// Returns 1 on success, if the element already has this mode, or if the mode of the element is unknown.
    /// Returns 0 if the owner isn't a mesh or the indices can't be changed. Returns -1 if the element has no
    /// indices, or if the change isn't supported.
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

    /// Initializes a new element for the `Create` functions of derived classes. If memory runs out, destroys
    /// the element and returns null.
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

    /// Returns the size of both arrays in bytes, plus `ownBytes` for the other data of a derived class.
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
