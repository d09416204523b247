#pragma once

#include <memory>
#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_element_template.h"
#include "zemfilesdk/property/data_type.h"

namespace zemsdk_vq_infra {

/// A host's own data for the components of a geometry: named fields, each with an array of values.
///
/// Only fields with values of type bool, int, float or double have an array. Other fields have only a name
/// and a type. The direct array contains the addresses of the fields' arrays. All fields share the index
/// array.
class ZEMSDK_API KZemLayerElementUserData : public KZemLayerElementTemplate<void*> {
public:
    /// Creates an element with a field for each data type in `types`. `names` has the names of the fields in
    /// the same order. The fields have no values yet.
    static KZemLayerElementUserData* Create(KZemLayerContainer* owner, const char* name, int id,
                                            const KArrayTemplate<KZemDataType>& types,
                                            const KArrayTemplate<const char*>& names);
    /// Creates an element with the id, the fields and the values of `other`, but not with its name, modes and
    /// indices.
    static KZemLayerElementUserData* Create(KZemLayerContainer* owner, const KZemLayerElementUserData& other);

    /// Copies the id, the fields and their values, but not the name and the modes. Copies the indices if the
    /// reference modes of both elements use them. Changes nothing if the direct array is locked. Throws
    /// `std::bad_alloc` if memory runs out.
    KZemLayerElementUserData& operator=(const KZemLayerElementUserData& other);

    int GetId() const { return mId; }
    /// Returns the number of fields.
    int GetDirectArrayCount() const { return mDirectArray->GetCount(); }

    // Fields. If several fields have the same name, these functions use the first one. If no field has the
    // name or index, they return null, `DTNone` or -1.

    const char* GetDataName(int index) const;
    KZemDataType GetDataType(int index) const;
    KZemDataType GetDataType(const char* name) const;
    /// Returns the number of values of a field, or -1 if the field has no array.
    int GetArrayCount(int index) const;

    /// Returns the array of a field. Cast it to the `KZemLayerElementArrayTemplate` for the type of the
    /// field. Returns null if the field has no array, or while the direct array is locked. Sets `valid` to
    /// whether the field exists.
    KZemLayerElementArrayTemplate<void*>* GetDirectArrayVoid(int index, bool* valid = nullptr);
    KZemLayerElementArrayTemplate<void*>* GetDirectArrayVoid(int index, bool* valid = nullptr) const;
    KZemLayerElementArrayTemplate<void*>* GetDirectArrayVoid(const char* name, bool* valid = nullptr);
    KZemLayerElementArrayTemplate<void*>* GetDirectArrayVoid(const char* name, bool* valid = nullptr) const;

    void ResizeAllDirectArrays(int count);
    void RemoveFromAllDirectArrays(int index);
    /// Removes all fields and indices. If the direct array is locked, removes nothing and returns false.
    bool Clear();

    /// Returns the size in bytes, without the values of the fields.
    int MemorySize() const override;
    /// `ContentWriteTo` also writes the id, the fields and their values. `ContentReadFrom` replaces the
    /// existing fields.
    bool ContentWriteTo(KZemStream& stream) const override;
    bool ContentReadFrom(const KZemStream& stream) override;

protected:
    KZemLayerElementUserData() = default;
    ~KZemLayerElementUserData() override = default;

    void AllocateArrays() override;

private:
    /// Creates an empty array for each field, if its type can have one.
    void Init();
    int FindField(const char* name) const;

    int mId = 0;
    std::vector<KZemDataType> mDataTypes;
    std::vector<KString> mDataNames;
    /// The array of each field, or null if the type of the field has none.
    std::vector<std::unique_ptr<KZemLayerElementArray>> mFieldArrays;
};

}  // namespace zemsdk_vq_infra
