/*
 * Manages the fields of a user data element in three vectors that share one index per field:
 * types, names and owned value arrays. The inherited direct array holds only the raw addresses of
 * those value arrays, so `Init` fills both together and `Clear` empties both. Creation, assignment
 * and reading from a stream follow the same path: the types are set first, then `Init` builds
 * empty arrays from them, and values, if there are any, come last. Lookups by name become an index
 * through `FindField` and then work like lookups by index.
 */
#include "zemfilesdk/geometry/layer_element_user_data.h"

#include <utility>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/geometry/content_stream_p.h"

namespace zemsdk_vq_infra {

namespace {

// Null is a normal result here, for a field that has a name and a type but no values, so users of
// `mFieldArrays` test each entry first. The value of a type added here must also fit into the
// buffer in `RemoveFromAllDirectArrays`.
std::unique_ptr<KZemLayerElementArray> MakeFieldArray(EZemType type)
{
    switch (type) {
        case eZemBool:
            return std::make_unique<KZemLayerElementArrayTemplate<bool>>();
        case eZemInteger:
            return std::make_unique<KZemLayerElementArrayTemplate<int>>();
        case eZemFloat:
            return std::make_unique<KZemLayerElementArrayTemplate<float>>();
        case eZemDouble:
            return std::make_unique<KZemLayerElementArrayTemplate<double>>();
        default:
            return nullptr;
    }
}

// `WriteDataType` writes the index of a data type in `KZemDataTypeTable`, and its value type. If the table
// doesn't contain the data type, `ReadDataType` returns the basic data type for its values.

bool WriteDataType(KZemStream& stream, const KZemDataType& type)
{
    // The search runs backwards and ends at -1 if the table doesn't have the type. This -1 is
    // written as it is, and the value type after it still lets the reader choose a basic type.
    int index = KZemDataTypeTable::GetCount() - 1;
    while (index >= 0 && KZemDataTypeTable::Get(index) != type) {
        --index;
    }
    return content_stream::Write(stream, index) && content_stream::Write(stream, type.GetType());
}

bool ReadDataType(const KZemStream& stream, KZemDataType& type)
{
    int index = -1;
    EZemType valueType = eZemNone;
    if (!content_stream::Read(stream, index) || !content_stream::Read(stream, valueType) ||
        valueType < eZemNone || valueType >= eZemTypeCount) {
        return false;
    }
    // The index counts only if the entry there has the stored value type, which guards against a
    // table with a different order. For example, index -1 with `eZemDouble` skips the table and
    // gives `GetZemDataType(eZemDouble)`.
    if (index >= 0 && index < KZemDataTypeTable::GetCount() &&
        KZemDataTypeTable::Get(index).GetType() == valueType) {
        type = KZemDataTypeTable::Get(index);
    } else {
        type = valueType == eZemNone ? DTNone : GetZemDataType(valueType);
    }
    return true;
}

/// Writes the number of items, and then the items.
template <class T>
bool WriteList(KZemStream& stream, const std::vector<T>& list, bool (*write)(KZemStream&, const T&))
{
    return content_stream::Write(stream, static_cast<int>(list.size())) &&
           std::all_of(list.begin(), list.end(), [&](const T& item) { return write(stream, item); });
}

template <class T>
bool ReadList(const KZemStream& stream, std::vector<T>& list, bool (*read)(const KZemStream&, T&))
{
    int count = 0;
    if (!content_stream::Read(stream, count) || count < 0) return false;
    for (int i = 0; i < count; ++i) {
        // The new item is added before it is read, so a failure leaves a partly filled list.
        // `ContentReadFrom` therefore passes local lists, not the members.
        if (!read(stream, list.emplace_back())) return false;
    }
    return true;
}

template <class T>
bool IsIndexOf(const std::vector<T>& list, int index)
{
    return index >= 0 && static_cast<size_t>(index) < list.size();
}

}  // namespace

KZemLayerElementUserData* KZemLayerElementUserData::Create(KZemLayerContainer* owner, const char* name,
                                                           int id, const KArrayTemplate<KZemDataType>& types,
                                                           const KArrayTemplate<const char*>& names)
{
    auto* element = new (std::nothrow) KZemLayerElementUserData;
    if (!element) return KThrowOnAllocFailure::ReturnNullOrThrow();
    try {
        // `Init`, which `AllocateArrays` calls, builds the arrays from `mDataTypes`, so the types
        // have to be in place before `SetUp`.
        element->mId = id;
        element->mDataTypes.assign(types.GetArray(), types.GetArray() + types.GetCount());
        element->mDataNames.assign(names.GetArray(), names.GetArray() + names.GetCount());
    } catch (const std::bad_alloc&) {
        element->Destroy();
        return KThrowOnAllocFailure::ReturnNullOrThrow();
    }
    return KCheckAllocated(SetUp(element, owner, name, DTLayerElementUserData));
}

KZemLayerElementUserData* KZemLayerElementUserData::Create(KZemLayerContainer* owner,
                                                           const KZemLayerElementUserData& other)
{
    // Starts without fields, because the assignment below clears the element and builds the fields
    // of `other` anyway.
    KZemLayerElementUserData* element = Create(owner, "", other.mId, {}, {});
    if (!element) return nullptr;
    try {
        *element = other;
    } catch (const std::bad_alloc&) {
        element->Destroy();
        return KThrowOnAllocFailure::ReturnNullOrThrow();
    }
    return element;
}

void KZemLayerElementUserData::AllocateArrays()
{
    KZemLayerElementTemplate::AllocateArrays();
    Init();
}

void KZemLayerElementUserData::Init()
{
    for (const KZemDataType& type : mDataTypes) {
        // A field without an array still adds a null to both containers, so that field i stays at
        // index i in each. For an int, a type without an array and a double, the direct array gets
        // an address, a null and an address, and its count is 3. Since this only appends, both
        // containers must be empty before.
        mFieldArrays.push_back(MakeFieldArray(type.GetType()));
        if (mDirectArray->Add(mFieldArrays.back().get()) < 0) throw std::bad_alloc();
    }
}

bool KZemLayerElementUserData::Clear()
{
    // The direct array is emptied before the field arrays are deleted, so it never keeps addresses
    // of deleted arrays. Its status after the call shows whether it was locked.
    mDirectArray->Clear();
    // If the direct array is locked, a caller can be using the fields' arrays, so don't delete them.
    if (mDirectArray->GetStatus() != LockAccessStatus::eSuccess) return false;
    mFieldArrays.clear();
    mDataNames.clear();
    mDataTypes.clear();
    mIndexArray->Clear();
    return true;
}

KZemLayerElementUserData& KZemLayerElementUserData::operator=(const KZemLayerElementUserData& other)
{
    // Self-assignment must stop here, since `Clear` would delete the very values that are to be
    // copied.
    if (this == &other || !Clear()) return *this;
    mId = other.mId;
    mDataNames = other.mDataNames;
    mDataTypes = other.mDataTypes;
    Init();
    for (size_t i = 0; i < other.mFieldArrays.size(); ++i) {
        // Both elements now have the same types, so the arrays at index i hold the same type of
        // value, or are both null.
        if (!mFieldArrays[i] || !other.mFieldArrays[i]) continue;
        mFieldArrays[i]->CopyItems(*other.mFieldArrays[i]);
        if (mFieldArrays[i]->GetStatus() == LockAccessStatus::eBadValue) throw std::bad_alloc();
    }
    if (UsesIndexArray() && other.UsesIndexArray()) *mIndexArray = *other.mIndexArray;
    return *this;
}

// Fields.

int KZemLayerElementUserData::FindField(const char* name) const
{
    const auto found = std::find(mDataNames.begin(), mDataNames.end(), KString(name));
    return found == mDataNames.end() ? -1 : static_cast<int>(found - mDataNames.begin());
}

const char* KZemLayerElementUserData::GetDataName(int index) const
{
    return IsIndexOf(mDataNames, index) ? mDataNames[index].Buffer() : nullptr;
}

KZemDataType KZemLayerElementUserData::GetDataType(int index) const
{
    return IsIndexOf(mDataTypes, index) ? mDataTypes[index] : DTNone;
}

KZemDataType KZemLayerElementUserData::GetDataType(const char* name) const
{
    return GetDataType(FindField(name));
}

int KZemLayerElementUserData::GetArrayCount(int index) const
{
    return IsIndexOf(mFieldArrays, index) && mFieldArrays[index] ? mFieldArrays[index]->GetCount() : -1;
}

KZemLayerElementArrayTemplate<void*>* KZemLayerElementUserData::GetDirectArrayVoid(int index,
                                                                                   bool* valid) const
{
    const bool isField = index >= 0 && index < GetDirectArrayCount();
    if (valid) *valid = isField;
    // An item of the direct array is itself an address, so the reference to it is read as a
    // `void**`. `valid` depends only on the index and can be true although the result is null.
    void* item = isField ? mDirectArray->GetReference(index, eZemReference) : nullptr;
    return item ? static_cast<KZemLayerElementArrayTemplate<void*>*>(*static_cast<void**>(item)) : nullptr;
}

KZemLayerElementArrayTemplate<void*>* KZemLayerElementUserData::GetDirectArrayVoid(int index, bool* valid)
{
    // `std::as_const` selects the const overload. Without it, this function would call itself
    // without end.
    return std::as_const(*this).GetDirectArrayVoid(index, valid);
}

KZemLayerElementArrayTemplate<void*>* KZemLayerElementUserData::GetDirectArrayVoid(const char* name,
                                                                                   bool* valid) const
{
    return GetDirectArrayVoid(FindField(name), valid);
}

KZemLayerElementArrayTemplate<void*>* KZemLayerElementUserData::GetDirectArrayVoid(const char* name,
                                                                                   bool* valid)
{
    return GetDirectArrayVoid(FindField(name), valid);
}

void KZemLayerElementUserData::ResizeAllDirectArrays(int count)
{
    for (const auto& array : mFieldArrays) {
        if (array) array->Resize(count);
    }
}

void KZemLayerElementUserData::RemoveFromAllDirectArrays(int index)
{
    double room = 0;  // Large enough for a value of any field.
    // `room` only receives the removed values, one field after the other, and nothing reads them.
    void* removed = &room;
    for (const auto& array : mFieldArrays) {
        if (array) array->RemoveAt(index, &removed, eZemNone);
    }
}

// Memory size, and content in streams.

int KZemLayerElementUserData::MemorySize() const
{
    return MemorySizeWith(sizeof(mId));
}

bool KZemLayerElementUserData::ContentWriteTo(KZemStream& stream) const
{
    // The types precede the values because the reader needs them to create the arrays that it
    // reads the values into. The last call goes to `KZemLayerElement` and bypasses the template
    // class, since the direct array holds addresses, which mean nothing in a stream.
    return content_stream::Write(stream, mId) && WriteList(stream, mDataNames, content_stream::WriteText) &&
           WriteList(stream, mDataTypes, WriteDataType) &&
           std::all_of(mFieldArrays.begin(), mFieldArrays.end(),
                       [&](const auto& array) { return !array || array->WriteItems(stream); }) &&
           mIndexArray->WriteItems(stream) && KZemLayerElement::ContentWriteTo(stream);
}

bool KZemLayerElementUserData::ContentReadFrom(const KZemStream& stream)
{
    int id = 0;
    std::vector<KString> names;
    std::vector<KZemDataType> types;
    // `Clear` comes last in this condition, so malformed names or types, or a locked direct array,
    // leave the existing fields unchanged. A failure further down, among the values, leaves the
    // new fields in place with only some of their values.
    if (!content_stream::Read(stream, id) || !ReadList(stream, names, content_stream::ReadText) ||
        !ReadList(stream, types, ReadDataType) || !Clear()) {
        return false;
    }
    mId = id;
    mDataNames = std::move(names);
    mDataTypes = std::move(types);
    Init();
    return std::all_of(mFieldArrays.begin(), mFieldArrays.end(),
                       [&](const auto& array) { return !array || array->ReadItems(stream); }) &&
           mIndexArray->ReadItems(stream) && KZemLayerElement::ContentReadFrom(stream);
}

}  // namespace zemsdk_vq_infra
