#pragma once

#include <memory>
#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_element_template.h"
#include "zemfilesdk/property/data_type.h"

namespace zemsdk_vq_infra {

/// A host's own data on the components of a geometry: named fields, each with an array of values.
///
/// Fields of bool, int, float and double have an array; those of other types keep only their name and type.
/// The direct array holds the addresses of these arrays, and the index array serves them all.
class ZEMSDK_API KZemLayerElementUserData : public KZemLayerElementTemplate<void*> {
public:
    /// One field for each of `types`, without values.
    static KZemLayerElementUserData* Create(KZemLayerContainer* owner, const char* name, int id,
                                            const KArrayTemplate<KZemDataType>& types,
                                            const KArrayTemplate<const char*>& names);
    /// With the id, the fields and the values of `other`, but without its name, modes and indices.
    static KZemLayerElementUserData* Create(KZemLayerContainer* owner, const KZemLayerElementUserData& other);

    /// Takes the id, the fields and their values, and the indices when both elements use theirs. The name and
    /// the modes stay. Throws `std::bad_alloc` when the fields find no memory.
    KZemLayerElementUserData& operator=(const KZemLayerElementUserData& other);

    int GetId() const { return mId; }
    /// The number of fields.
    int GetDirectArrayCount() const { return mDirectArray->GetCount(); }

    // A name means the first field that has it. What isn't there gives null, `DTNone` or -1.

    const char* GetDataName(int index) const;
    KZemDataType GetDataType(int index) const;
    KZemDataType GetDataType(const char* name) const;
    /// The number of values of a field.
    int GetArrayCount(int index) const;

    /// The array of a field, to be cast to the `KZemLayerElementArrayTemplate` of the field's type. `valid`
    /// tells whether there is such a field. Null also while the direct array is locked.
    KZemLayerElementArrayTemplate<void*>* GetDirectArrayVoid(int index, bool* valid = nullptr);
    KZemLayerElementArrayTemplate<void*>* GetDirectArrayVoid(int index, bool* valid = nullptr) const;
    KZemLayerElementArrayTemplate<void*>* GetDirectArrayVoid(const char* name, bool* valid = nullptr);
    KZemLayerElementArrayTemplate<void*>* GetDirectArrayVoid(const char* name, bool* valid = nullptr) const;

    void ResizeAllDirectArrays(int count);
    void RemoveFromAllDirectArrays(int index);
    /// Removes the fields and the indices. False, with nothing removed, while the direct array is locked.
    bool Clear();

    /// The values of the fields aren't counted.
    int MemorySize() const override;
    /// The record holds the id and the fields with their values; reading it replaces those that are there.
    bool ContentWriteTo(KZemStream& stream) const override;
    bool ContentReadFrom(const KZemStream& stream) override;

protected:
    KZemLayerElementUserData() = default;
    ~KZemLayerElementUserData() override = default;

    void AllocateArrays() override;

private:
    /// Gives each field its empty array.
    void Init();
    int FindField(const char* name) const;

    int mId = 0;
    std::vector<KZemDataType> mDataTypes;
    std::vector<KString> mDataNames;
    /// One for each data type, null for those without an array.
    std::vector<std::unique_ptr<KZemLayerElementArray>> mFieldArrays;
};

}  // namespace zemsdk_vq_infra
