#include <algorithm>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <memory>
#include <new>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/geometry/layer_element_user_data.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/writer.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/native/layer_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/shape_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

using KElement = KZemLayerElement;
using EType = KElement::ELayerElementType;
template <class T>
using KItems = KZemLayerElementArrayTemplate<T>;

constexpr int kGeometryVersion = 124;
constexpr int kLayerVersion = 100;
constexpr int kCreaseVersion = 100;
/// The first with names.
constexpr int kElementVersion = 101;
constexpr int kIntSmoothingVersion = 102;

/// The most values that are made up to give all fields of user data one length.
constexpr int64_t kMaxUserDataPadding = 1 << 24;

// Words by the numbers that they stand for. The first also serves for what the table doesn't have.

constexpr const char* kMappingWords[] = {
    "NoMappingInformation", "ByVertice", "ByPolygonVertex", "ByPolygon", "ByEdge", "AllSame"};
constexpr const char* kReferenceWords[] = {"Direct", "Index", "IndexToDirect"};
constexpr const char* kBlendWords[] = {"Translucent", "Add", "Modulate", "Modulate2", "MaxBlend"};

template <size_t kCount>
const char* ToWord(const char* const (&words)[kCount], int number)
{
    return words[number >= 0 && number < int(kCount) ? number : 0];
}

template <size_t kCount>
int FromWord(const char* const (&words)[kCount], const char* word)
{
    for (size_t i = 1; i < kCount; ++i) {
        if (std::strcmp(words[i], word) == 0) return int(i);
    }
    return 0;
}

// Arrays.

/// What an item is made of.
template <class T>
using KNumberOf = std::conditional_t<std::is_arithmetic_v<T>, T, double>;

/// The items of an array, in one block for as long as it stays locked.
template <class T>
class KLockedItems {
public:
    KLockedItems(KItems<T>& array, KZemLayerElementArray::ELockMode mode)
        : mArray(array), mCount(array.GetCount()), mItems(mCount > 0 ? array.GetLocked(mode) : nullptr)
    {
    }
    KLockedItems(const KLockedItems&) = delete;
    KLockedItems& operator=(const KLockedItems&) = delete;
    ~KLockedItems()
    {
        if (mItems) mArray.Release(&mItems);
    }

    bool IsRefused() const { return mCount != 0 && !mItems; }
    int GetCount() const { return mItems ? mCount : 0; }
    T* begin() const { return mItems; }
    T* end() const { return mItems + GetCount(); }

private:
    KItems<T>& mArray;
    int mCount;
    T* mItems;
};

/// Reads the record of that name, which holds `components` numbers of type `Number` for each item.
template <class Number, class T>
void ReadLayerElementArray(KZem& file, const char* name, KItems<T>& array, int components)
{
    const KReadRecord record(file, name);
    if (!record) return;
    const KNumbers<Number> numbers = ReadNumbers<Number>(file);
    const int count = numbers.mCount / components;
    if (count == 0) return;
    array.Resize(count);
    const KLockedItems<T> items(array, KZemLayerElementArray::eReadWriteLock);
    if (items.GetCount() != count) throw std::bad_alloc();

    const Number* from = numbers.begin();
    if constexpr (std::is_arithmetic_v<T>) {
        std::copy_n(from, count, items.begin());
    } else {
        for (T& item : items) {
            std::memcpy(static_cast<void*>(&item), from, components * sizeof(Number));
            from += components;
        }
    }
}

template <class T>
void ReadItems(KZem& file, const char* name, KItems<T>& array, int components = 1)
{
    ReadLayerElementArray<KNumberOf<T>>(file, name, array, components);
}

/// Writes the arrays of one geometry's elements.
class KArrayWriter {
public:
    KArrayWriter(KZem& file, KZemGeometry& geometry, RecordWriteForm& form)
        : mFile(file), mForm(form), mNode(form.GetIndexedNode(geometry))
    {
        const KZemMesh* mesh = KZemCheckedCast<KZemMesh>(&geometry);
        for (int i = 0, count = mesh ? mesh->GetPolygonCount() : 0; i < count; ++i) {
            if (mesh->mPolygons[i].mSize < 1) mEmptyPolygons.push_back(i);
        }
    }

    /// The direct array of an element, or a field of its user data.
    template <class T>
    void WriteValues(const KElement& element, const char* name, KItems<T>& array, int components = 1) const
    {
        const KLockedItems<T> items(array, KZemLayerElementArray::eReadLock);
        if (Check(items))
            Write(name, items.begin(), items.GetCount(), components, HasValuesByPolygon(element));
    }

    /// An array with an entry for each component, after `convert`.
    template <class T, class Convert>
    void WriteConverted(const KElement& element, const char* name, KItems<T>& array, Convert convert) const
    {
        const KLockedItems<T> items(array, KZemLayerElementArray::eReadLock);
        if (!Check(items)) return;
        const auto converted = std::make_unique<decltype(convert(T()))[]>(items.GetCount());
        std::transform(items.begin(), items.end(), converted.get(), convert);
        Write(name, converted.get(), items.GetCount(), 1, IsByPolygon(element));
    }

    template <class T>
    void WriteIndices(const KZemLayerElementTemplate<T>& element, const char* name) const
    {
        const KLockedItems<int> items(element.GetIndexArray(), KZemLayerElementArray::eReadLock);
        if (Check(items)) Write(name, items.begin(), items.GetCount(), 1, IsByPolygon(element));
    }

    /// False, with the writer's error set, for an array that the host is writing to.
    template <class T>
    bool Check(const KLockedItems<T>& items) const
    {
        if (items.IsRefused())
            mForm.GetError().SetLastError(KZemWriter::eUnidentifiedError,
                                          "A layer element is locked for writing");
        return !items.IsRefused();
    }

    KZem& mFile;
    RecordWriteForm& mForm;
    /// Whose textures the indices count, or null.
    KZemNode* const mNode;

private:
    static bool IsByPolygon(const KElement& element)
    {
        return element.GetMappingMode() == KElement::eByPolygon;
    }
    static bool HasValuesByPolygon(const KElement& element)
    {
        const KElement::EReferenceMode mode = element.GetReferenceMode();
        return IsByPolygon(element) && mode != KElement::eIndex && mode != KElement::eIndexToDirect;
    }

    template <class T>
    void Write(const char* name, const T* items, int count, int components, bool isByPolygon) const
    {
        std::unique_ptr<T[]> kept;
        if (isByPolygon && !mEmptyPolygons.empty()) {
            kept = std::make_unique<T[]>(count);
            int keptCount = 0;
            for (int i = 0; i < count; ++i) {
                if (!std::binary_search(mEmptyPolygons.begin(), mEmptyPolygons.end(), i))
                    std::memcpy(static_cast<void*>(&kept[keptCount++]), items + i, sizeof(T));
            }
            items = kept.get();
            count = keptCount;
        }
        WriteNumberRecord(mFile, mForm, name, reinterpret_cast<const KNumberOf<T>*>(items), count, components,
                          sizeof(T));
    }

    std::vector<int> mEmptyPolygons;
};

// The kinds of element.

struct KKind;

/// What an element's record holds after its name and its modes, in both directions.
struct KBody {
    /// For a record, with its block open when it has one. Null when the record gives no element.
    KElement* (*mCreate)(KZem& file, KZemGeometry& geometry, bool hasBlock);
    void (*mWrite)(const KArrayWriter& out, const KKind& kind, const KElement& element);
    void (*mRead)(KZem& file, const KKind& kind, KElement& element, int version);
};

/// A slot of a layer, as files know it.
struct KKind {
    const char* mRecord;
    EType mType;
    bool mIsUV;
    const KBody& mBody;
    const char* mValues;
    const char* mIndices;

    bool IsTexture() const { return mType >= KElement::eDiffuseTextures && !mIsUV; }
    bool IsCrease() const { return mType == KElement::eEdgeCrease || mType == KElement::eVertexCrease; }
    /// Materials and textures: every geometry has them written, and an entry alone makes one.
    bool IsShading() const { return mType == KElement::eMaterial || IsTexture(); }
    KElement* Find(KZemLayer& layer) const { return layer.GetLayerElementOfType(mType, mIsUV); }
};

template <class Element>
KElement* Create(KZem&, KZemGeometry& geometry, bool)
{
    Element* element = Element::Create(&geometry, "");
    if (!element) throw std::bad_alloc();
    return element;
}

// Normals, binormals and tangents, without their w.

using KVectors = KZemLayerElementTemplate<KZemVector4>;

void WriteLayerElementsNormal(const KArrayWriter& out, const KKind& kind, const KElement& element)
{
    const auto& vectors = static_cast<const KVectors&>(element);
    out.WriteValues(vectors, kind.mValues, vectors.GetDirectArray(), 3);
    if (vectors.GetReferenceMode() != KElement::eDirect) out.WriteIndices(vectors, kind.mIndices);
}

void ReadLayerElementsNormal(KZem& file, const KKind& kind, KElement& element, int)
{
    auto& vectors = static_cast<KVectors&>(element);
    ReadItems(file, kind.mValues, vectors.GetDirectArray(), 3);
    if (vectors.GetReferenceMode() != KElement::eDirect)
        ReadItems(file, kind.mIndices, vectors.GetIndexArray());
}

// Whole items, and indices where the kind has a record for them and they lead to the items.

template <class T>
void WriteWholeItems(const KArrayWriter& out, const KKind& kind, const KElement& element)
{
    const auto& typed = static_cast<const KZemLayerElementTemplate<T>&>(element);
    out.WriteValues(typed, kind.mValues, typed.GetDirectArray(), sizeof(T) / sizeof(KNumberOf<T>));
    if (kind.mIndices && typed.GetReferenceMode() == KElement::eIndexToDirect)
        out.WriteIndices(typed, kind.mIndices);
}

template <class T>
void ReadWholeItems(KZem& file, const KKind& kind, KElement& element, int)
{
    auto& typed = static_cast<KZemLayerElementTemplate<T>&>(element);
    ReadItems(file, kind.mValues, typed.GetDirectArray(), sizeof(T) / sizeof(KNumberOf<T>));
    if (kind.mIndices && typed.GetReferenceMode() == KElement::eIndexToDirect)
        ReadItems(file, kind.mIndices, typed.GetIndexArray());
}

constexpr auto WriteLayerElementsUV = &WriteWholeItems<KZemVector2>;
constexpr auto ReadLayerElementsUV = &ReadWholeItems<KZemVector2>;
constexpr auto WriteLayerElementsVertexColor = &WriteWholeItems<KZemColor>;
constexpr auto ReadLayerElementsVertexColor = &ReadWholeItems<KZemColor>;
constexpr auto WriteLayerElementsVisibility = &WriteWholeItems<bool>;
constexpr auto ReadLayerElementsVisibility = &ReadWholeItems<bool>;

// Materials and polygon groups: indices alone.

void WriteLayerElementsMaterial(const KArrayWriter& out, const KKind& kind, const KElement& element)
{
    const auto& materials = static_cast<const KZemLayerElementMaterial&>(element);
    if (materials.GetMappingMode() != KElement::eAllSame) return out.WriteIndices(materials, kind.mIndices);
    const KLockedItems<int> indices(materials.GetIndexArray(), KZemLayerElementArray::eReadLock);
    const int first = indices.GetCount() > 0 ? *indices.begin() : 0;
    if (out.Check(indices)) WriteNumberRecord(out.mFile, out.mForm, kind.mIndices, &first, 1);
}

void ReadLayerElementsMaterial(KZem& file, const KKind& kind, KElement& element, int)
{
    ReadItems(file, kind.mIndices, static_cast<KZemLayerElementMaterial&>(element).GetIndexArray());
}

void WriteLayerElementsPolygonGroup(const KArrayWriter& out, const KKind& kind, const KElement& element)
{
    out.WriteIndices(static_cast<const KZemLayerElementPolygonGroup&>(element), kind.mIndices);
}

void ReadLayerElementsPolygonGroup(KZem& file, const KKind& kind, KElement& element, int)
{
    ReadItems(file, kind.mIndices, static_cast<KZemLayerElementPolygonGroup&>(element).GetIndexArray());
}

// Smoothing.

bool IsWrittenAsBools(const KArrayWriter& out, const KElement& smoothing)
{
    return out.mForm.WritesSmoothingAsBools() && smoothing.GetMappingMode() == KElement::eByEdge;
}

struct KDestroyMesh {
    void operator()(KZemMesh* mesh) const { mesh->Destroy(); }
};
using KTemporaryMesh = std::unique_ptr<KZemMesh, KDestroyMesh>;

/// A form of bools has no room for smoothing groups. The answer is a mesh with the same polygons, whose layer
/// 0 has the element as hard and soft edges; null where the element goes out as it is.
KTemporaryMesh ConvertSmoothingGroups(const KArrayWriter& out, const KKind& kind, const KElement& element,
                                      const KZemGeometry& geometry)
{
    if (kind.mType != EType::eSmoothing || !out.mForm.WritesSmoothingAsBools() ||
        element.GetMappingMode() != KElement::eByPolygon)
        return nullptr;
    const auto& groups = static_cast<const KZemLayerElementSmoothing&>(element);
    const KZemMesh* mesh = KZemCheckedCast<KZemMesh>(&geometry);
    if (!mesh || groups.GetDirectArray().IsWriteLocked()) return nullptr;

    KTemporaryMesh copy(KZemMesh::Create(mesh->GetZemSdkManager(), ""));
    KZemLayer* layer = copy ? copy->GetOrCreateLayer(0) : nullptr;
    auto* smoothing = layer ? KZemLayerElementSmoothing::Create(copy.get(), element.GetName()) : nullptr;
    if (!smoothing) throw std::bad_alloc();
    copy->SetControlPointCount(mesh->GetControlPointsCount());
    copy->mPolygons = mesh->mPolygons;
    copy->mPolygonVertices = mesh->mPolygonVertices;
    copy->mEdges = mesh->mEdges;
    smoothing->SetMappingMode(KElement::eByPolygon);
    smoothing->GetDirectArray() = groups.GetDirectArray();
    layer->SetSmoothing(smoothing);
    const KZemGeometryConverter converter(mesh->GetZemSdkManager());
    if (!converter.ComputeEdgeSmoothingFromPolygonSmoothing(copy.get())) return nullptr;
    return copy;
}

void WriteLayerElementsSmoothing(const KArrayWriter& out, const KKind& kind, const KElement& element)
{
    KItems<int>& values = static_cast<const KZemLayerElementSmoothing&>(element).GetDirectArray();
    if (IsWrittenAsBools(out, element)) {
        out.WriteConverted(element, kind.mValues, values, [](int value) { return value != 0; });
    } else {
        out.WriteValues(element, kind.mValues, values);
    }
}

void ReadLayerElementsSmoothing(KZem& file, const KKind& kind, KElement& element, int version)
{
    KItems<int>& values = static_cast<KZemLayerElementSmoothing&>(element).GetDirectArray();
    if (version >= kIntSmoothingVersion) {
        ReadItems(file, kind.mValues, values);
    } else {
        ReadLayerElementArray<bool>(file, kind.mValues, values, 1);
    }
}

// Textures: a file counts them among those of the node.

void WriteLayerElementsTexture(const KArrayWriter& out, const KKind& kind, const KElement& element)
{
    const auto& textures = static_cast<const KZemLayerElementTexture&>(element);
    out.mFile.FieldWriteC("BlendMode", ToWord(kBlendWords, textures.GetBlendMode()));
    out.mFile.FieldWriteD("TextureAlpha", textures.GetAlpha());
    if (textures.GetReferenceMode() != KElement::eIndexToDirect)
        return out.WriteIndices(textures, kind.mIndices);

    std::unordered_map<const KZemObject*, int> positions;
    for (int i = 0, count = out.mNode->GetSrcObjectCount(KZemTexture::ClassId); i < count; ++i)
        positions.emplace(out.mNode->GetSrcObject(KZemTexture::ClassId, i), i);
    const KLockedItems<KZemTexture*> direct(textures.GetDirectArray(), KZemLayerElementArray::eReadLock);
    if (!out.Check(direct)) return;
    out.WriteConverted(textures, kind.mIndices, textures.GetIndexArray(), [&](int index) {
        if (index < 0 || index >= direct.GetCount()) return -1;
        const auto found = positions.find(direct.begin()[index]);
        return found != positions.end() ? found->second : -1;
    });
}

void ReadLayerElementsTexture(KZem& file, const KKind& kind, KElement& element, int)
{
    auto& textures = static_cast<KZemLayerElementTexture&>(element);
    textures.SetBlendMode(
        KZemLayerElementTexture::EBlendMode(FromWord(kBlendWords, file.FieldReadC("BlendMode", ""))));
    textures.SetAlpha(file.FieldReadD("TextureAlpha", 0.0));
    if (textures.GetReferenceMode() != KElement::eDirect)
        ReadItems(file, kind.mIndices, textures.GetIndexArray());
}

// User data.

constexpr const char* kUserDataId = "UserDataId";
constexpr const char* kUserDataArray = "UserDataArray";
constexpr const char* kUserDataType = "UserDataType";
constexpr const char* kUserDataName = "UserDataName";

bool HasValues(const KZemDataType& type)
{
    const EZemType code = type.GetType();
    return code == eZemBool || code == eZemInteger || code == eZemFloat || code == eZemDouble;
}

/// Calls `action` with the array of a field as the class that it has; not for a field without values.
template <class Action>
void VisitField(const KZemLayerElementUserData& data, int field, Action action)
{
    void* array = data.GetDirectArrayVoid(field);
    switch (array ? data.GetDataType(field).GetType() : eZemNone) {
        case eZemBool:
            return action(*static_cast<KItems<bool>*>(array));
        case eZemInteger:
            return action(*static_cast<KItems<int>*>(array));
        case eZemFloat:
            return action(*static_cast<KItems<float>*>(array));
        case eZemDouble:
            return action(*static_cast<KItems<double>*>(array));
        default:
            return;
    }
}

KElement* CreateUserData(KZem& file, KZemGeometry& geometry, bool hasBlock)
{
    if (!hasBlock) return nullptr;
    KArrayTemplate<KZemDataType> types;
    std::vector<KString> names;
    while (const KReadRecord record{file, kUserDataArray}) {
        const KReadBlock block(file);
        if (!block) continue;
        names.emplace_back(file.FieldReadC(kUserDataName, ""));
        const KZemDataType& type =
            geometry.GetZemSdkManager()->GetZemDataTypeFromName(file.FieldReadC(kUserDataType, ""));
        if (!HasValues(type)) return nullptr;
        if (types.Add(type) < 0) throw std::bad_alloc();
    }
    file.FieldReadResetPosition();

    KArrayTemplate<const char*> texts;
    texts.SetCount(int(names.size()));
    std::transform(names.begin(), names.end(), texts.GetArray(),
                   [](const KString& name) { return name.Buffer(); });
    KElement* data =
        KZemLayerElementUserData::Create(&geometry, "", file.FieldReadI(kUserDataId, 0), types, texts);
    if (!data) throw std::bad_alloc();
    return data;
}

void WriteLayerElementsUserData(const KArrayWriter& out, const KKind& kind, const KElement& element)
{
    const auto& data = static_cast<const KZemLayerElementUserData&>(element);
    out.mFile.FieldWriteI(kUserDataId, data.GetId());
    for (int field = 0; field < data.GetDirectArrayCount(); ++field) {
        const KWriteBlock block(out.mFile, kUserDataArray);
        const char* name = data.GetDataName(field);
        out.mFile.FieldWriteC(kUserDataType, data.GetDataType(field).GetName());
        out.mFile.FieldWriteC(kUserDataName, name ? name : "");
        VisitField(data, field, [&](auto& values) { out.WriteValues(data, kind.mValues, values); });
    }
    if (data.GetReferenceMode() == KElement::eIndexToDirect) out.WriteIndices(data, kind.mIndices);
}

void ReadLayerElementsUserData(KZem& file, const KKind& kind, KElement& element, int)
{
    auto& data = static_cast<KZemLayerElementUserData&>(element);
    int field = 0;
    int longest = 0;
    int64_t total = 0;
    while (const KReadRecord record{file, kUserDataArray}) {
        const KReadBlock block(file);
        if (!block) continue;
        VisitField(data, field++, [&](auto& values) {
            ReadItems(file, kind.mValues, values);
            longest = std::max(longest, values.GetCount());
            total += values.GetCount();
        });
    }
    // One index array serves all fields.
    const int64_t padding = int64_t(longest) * field - total;
    if (padding > 0 && padding <= kMaxUserDataPadding) data.ResizeAllDirectArrays(longest);
    if (data.GetReferenceMode() == KElement::eIndexToDirect)
        ReadItems(file, kind.mIndices, data.GetIndexArray());
}

// clang-format off
constexpr KBody kNormals    = {&Create<KZemLayerElementNormal>,       WriteLayerElementsNormal,       ReadLayerElementsNormal};
constexpr KBody kBinormals  = {&Create<KZemLayerElementBinormal>,     WriteLayerElementsNormal,       ReadLayerElementsNormal};
constexpr KBody kTangents   = {&Create<KZemLayerElementTangent>,      WriteLayerElementsNormal,       ReadLayerElementsNormal};
constexpr KBody kGroups     = {&Create<KZemLayerElementPolygonGroup>, WriteLayerElementsPolygonGroup, ReadLayerElementsPolygonGroup};
constexpr KBody kColors     = {&Create<KZemLayerElementVertexColor>,  WriteLayerElementsVertexColor,  ReadLayerElementsVertexColor};
constexpr KBody kUVs        = {&Create<KZemLayerElementUV>,           WriteLayerElementsUV,           ReadLayerElementsUV};
constexpr KBody kSmoothing  = {&Create<KZemLayerElementSmoothing>,    WriteLayerElementsSmoothing,    ReadLayerElementsSmoothing};
constexpr KBody kUserData   = {&CreateUserData,                       WriteLayerElementsUserData,     ReadLayerElementsUserData};
constexpr KBody kVisibility = {&Create<KZemLayerElementVisibility>,   WriteLayerElementsVisibility,   ReadLayerElementsVisibility};
constexpr KBody kCreases    = {&Create<KZemLayerElementCrease>,       WriteWholeItems<double>,        ReadWholeItems<double>};
constexpr KBody kMaterials  = {&Create<KZemLayerElementMaterial>,     WriteLayerElementsMaterial,     ReadLayerElementsMaterial};
constexpr KBody kTextures   = {&Create<KZemLayerElementTexture>,      WriteLayerElementsTexture,      ReadLayerElementsTexture};

constexpr KKind UVs(const char* record, EType channel)      { return {record, channel, true,  kUVs,      "UV",    "UVIndex"}; }
constexpr KKind Textures(const char* record, EType channel) { return {record, channel, false, kTextures, nullptr, "TextureId"}; }

/// In the order of their records.
constexpr KKind kKinds[] = {
    {"LayerElementNormal",       EType::eNormal,       false, kNormals,    "Normals",      "NormalsIndex"},
    {"LayerElementBinormal",     EType::eBinormal,     false, kBinormals,  "Binormals",    "BinormalsIndex"},
    {"LayerElementTangent",      EType::eTangent,      false, kTangents,   "Tangents",     "TangentsIndex"},
    {"LayerElementPolygonGroup", EType::ePolygonGroup, false, kGroups,     nullptr,        "PolygonGroup"},
    {"LayerElementColor",        EType::eVertexColor,  false, kColors,     "Colors",       "ColorIndex"},
    UVs("LayerElementUV",                   EType::eDiffuseTextures),
    UVs("LayerElementEmissiveUV",           EType::eEmissiveTextures),
    UVs("LayerElementEmissiveFactorUV",     EType::eEmissiveFactorTextures),
    UVs("LayerElementAmbientUV",            EType::eAmbientTextures),
    UVs("LayerElementAmbientFactorUV",      EType::eAmbientFactorTextures),
    UVs("LayerElementDiffuseFactorUV",      EType::eDiffuseFactorTextures),
    UVs("LayerElementSpecularUV",           EType::eSpecularTextures),
    UVs("LayerElementSpecularFactorUV",     EType::eSpecularFactorTextures),
    UVs("LayerElementShininessUV",          EType::eShininessTextures),
    UVs("LayerElementBumpUV",               EType::eBumpTextures),
    UVs("LayerElementNormalMapUV",          EType::eNormalMapTextures),
    UVs("LayerElementTransparentUV",        EType::eTransparentTextures),
    UVs("LayerElementTransparencyFactorUV", EType::eTransparencyFactorTextures),
    UVs("LayerElementReflectionUV",         EType::eReflectionTextures),
    UVs("LayerElementReflectionFactorUV",   EType::eReflectionFactorTextures),
    UVs("LayerElementDisplacementUV",       EType::eDisplacementTextures),
    {"LayerElementSmoothing",    EType::eSmoothing,    false, kSmoothing,  "Smoothing",    nullptr},
    {"LayerElementUserData",     EType::eUserData,     false, kUserData,   "UserData",     "UserDataIndex"},
    {"LayerElementVisibility",   EType::eVisibility,   false, kVisibility, "Visibility",   nullptr},
    {"LayerElementEdgeCrease",   EType::eEdgeCrease,   false, kCreases,    "EdgeCrease",   nullptr},
    {"LayerElementVertexCrease", EType::eVertexCrease, false, kCreases,    "VertexCrease", nullptr},
    {"LayerElementMaterial",     EType::eMaterial,     false, kMaterials,  nullptr,        "Materials"},
    Textures("LayerElementTexture",                    EType::eDiffuseTextures),
    Textures("LayerElementEmissive_Textures",          EType::eEmissiveTextures),
    Textures("LayerElementEmissiveFactorTextures",     EType::eEmissiveFactorTextures),
    Textures("LayerElementAmbientTextures",            EType::eAmbientTextures),
    Textures("LayerElementAmbientFactorTextures",      EType::eAmbientFactorTextures),
    Textures("LayerElementDiffuseFactorTextures",      EType::eDiffuseFactorTextures),
    Textures("LayerElementSpecularTextures",           EType::eSpecularTextures),
    Textures("LayerElementSpecularFactorTextures",     EType::eSpecularFactorTextures),
    Textures("LayerElementShininessTextures",          EType::eShininessTextures),
    Textures("LayerElementBumpTextures",               EType::eBumpTextures),
    Textures("LayerElementNormalMapTextures",          EType::eNormalMapTextures),
    Textures("LayerElementTransparentTextures",        EType::eTransparentTextures),
    Textures("LayerElementTransparencyFactorTextures", EType::eTransparencyFactorTextures),
    Textures("LayerElementReflectionTextures",         EType::eReflectionTextures),
    Textures("LayerElementReflectionFactorTextures",   EType::eReflectionFactorTextures),
    Textures("LayerElementDisplacementTextures",       EType::eDisplacementTextures),
};
// clang-format on

constexpr size_t kKindCount = std::size(kKinds);

/// The places in `kKinds`, in the order of the entries of a "Layer" record.
const std::vector<size_t>& GetEntryOrder()
{
    static const std::vector<size_t> order = [] {
        std::vector<size_t> places;
        const auto add = [&](auto matches) {
            for (size_t i = 0; i < kKindCount; ++i) {
                if (matches(kKinds[i])) places.push_back(i);
            }
        };
        const auto addType = [&](int type, bool isUV = false) {
            add([&](const KKind& kind) { return kind.mType == type && kind.mIsUV == isUV; });
        };
        for (const EType type : {EType::eNormal, EType::eBinormal, EType::eTangent}) addType(type);
        add([](const KKind& kind) { return kind.IsShading(); });
        addType(EType::ePolygonGroup);
        for (int channel = EType::eDiffuseTextures; channel < EType::eTypeCount; ++channel)
            addType(channel, true);
        for (const EType type : {EType::eVertexColor, EType::eSmoothing, EType::eUserData, EType::eVisibility,
                                 EType::eEdgeCrease, EType::eVertexCrease})
            addType(type);
        return places;
    }();
    return order;
}

// Writing.

constexpr int kNoRecord = -1;

bool GetsRecord(const KArrayWriter& out, const KKind& kind, const KElement& element)
{
    const KElement::EMappingMode mapping = element.GetMappingMode();
    const KElement::EReferenceMode reference = element.GetReferenceMode();
    if (kind.IsTexture() && !out.mNode) return false;
    if (!kind.mValues) return reference != KElement::eDirect;
    if (kind.mIsUV || kind.mType == EType::eVertexColor) return reference != KElement::eIndex;
    if (kind.mType == EType::eSmoothing)
        return reference == KElement::eDirect &&
               (mapping == KElement::eByPolygon || mapping == KElement::eByEdge);
    return true;
}

/// User data with a field that has no values.
bool IsSkippedByReaders(const KKind& kind, const KElement& element)
{
    if (kind.mType != EType::eUserData) return false;
    const auto& data = static_cast<const KZemLayerElementUserData&>(element);
    for (int field = 0; field < data.GetDirectArrayCount(); ++field) {
        if (!HasValues(data.GetDataType(field))) return true;
    }
    return false;
}

void WriteElement(const KArrayWriter& out, const KKind& kind, const KElement& element, int typedIndex)
{
    KZem& file = out.mFile;
    const KWriteRecord record(file, kind.mRecord);
    file.FieldWriteI(typedIndex);
    const KWriteBlock block(file);

    const bool isIntSmoothing = kind.mType == EType::eSmoothing && !IsWrittenAsBools(out, element);
    file.FieldWriteI("Version", kind.IsCrease()  ? kCreaseVersion
                                : isIntSmoothing ? kIntSmoothingVersion
                                                 : kElementVersion);
    file.FieldWriteS("Name", GuardName(element.GetName()));
    file.FieldWriteC("MappingInformationType", ToWord(kMappingWords, element.GetMappingMode()));
    file.FieldWriteC("ReferenceInformationType", ToWord(kReferenceWords, element.GetReferenceMode()));
    kind.mBody.mWrite(out, kind, element);
}

/// Readers number the records by their positions, so those that they skip come last.
void WriteElements(const KArrayWriter& out, const KKind& kind, KZemGeometry& geometry, KTypedIndices& indices)
{
    int typedIndex = 0;
    const int layerCount = geometry.GetLayerCount();
    for (const bool skipped : {false, true}) {
        for (int layer = 0; layer < layerCount; ++layer) {
            const KElement* element = kind.Find(*geometry.GetLayer(layer));
            if (!element || !GetsRecord(out, kind, *element) || IsSkippedByReaders(kind, *element) != skipped)
                continue;
            std::vector<int>& byLayer = indices[kind.mRecord];
            byLayer.resize(layerCount, kNoRecord);
            byLayer[layer] = typedIndex;
            const KTemporaryMesh converted = ConvertSmoothingGroups(out, kind, *element, geometry);
            if (converted) element = converted->GetLayer(0)->GetSmoothing();
            WriteElement(out, kind, *element, typedIndex++);
        }
    }
}

const KKind* FindKind(const char* recordName)
{
    const KKind* kind = std::find_if(kKinds, std::end(kKinds), [recordName](const KKind& known) {
        return std::strcmp(known.mRecord, recordName) == 0;
    });
    return kind != std::end(kKinds) ? kind : nullptr;
}

// Reading.

/// One kind's elements on their way from the records to the layers.
struct KReadElements {
    static constexpr int kNoEntry = -1;

    bool mIsWanted = true;
    /// By typed index; null for a record that holds a place and nothing else.
    std::vector<KElement*> mElements;
    std::vector<bool> mHasEntry;
    /// The typed index that each layer gets. It is past the elements where an entry alone makes one.
    std::vector<int> mByLayer;

    void Assign(int layer, int typedIndex)
    {
        if (layer >= int(mByLayer.size())) mByLayer.resize(layer + 1, kNoEntry);
        mByLayer[layer] = typedIndex;
    }
};

void ReadElement(KZem& file, const KKind& kind, KElement& element)
{
    const int version = file.FieldReadI("Version", 0);
    if (version >= kElementVersion || kind.IsCrease())
        element.SetName(KZemObject::StripPrefix(file.FieldReadS("Name", "")).Buffer());
    element.SetMappingMode(
        KElement::EMappingMode(FromWord(kMappingWords, file.FieldReadC("MappingInformationType", ""))));
    if (kind.mType != EType::eSmoothing && !kind.IsCrease()) {
        element.SetReferenceMode(KElement::EReferenceMode(
            FromWord(kReferenceWords, file.FieldReadC("ReferenceInformationType", ""))));
    }
    kind.mBody.mRead(file, kind, element, version);
}

KReadElements ReadElements(KZem& file, const KKind& kind, KZemGeometry& geometry)
{
    KReadElements read;
    while (const KReadRecord record{file, kind.mRecord}) {
        const KReadBlock block(file);
        KElement* element = kind.mBody.mCreate(file, geometry, bool(block));
        if (element && block) ReadElement(file, kind, *element);
        if (element || !block) read.mElements.push_back(element);
    }
    read.mHasEntry.resize(read.mElements.size());
    return read;
}

void ReadLayerRecords(KZem& file, KZemGeometry& geometry, KReadElements (&read)[kKindCount])
{
    while (const KReadRecord record{file, "Layer"}) {
        const int layer = file.FieldReadI();
        const KReadBlock block(file);
        if (!block || layer < 0 || layer >= kMaxLayerCount) continue;
        while (const KReadRecord entryRecord{file, "LayerElement"}) {
            const KReadBlock entry(file);
            if (!entry) continue;
            geometry.GetOrCreateLayer(layer);
            const int typedIndex = file.FieldReadI("TypedIndex", 0);
            const KKind* kind = FindKind(file.FieldReadC("Type", ""));
            if (!kind || typedIndex < 0) continue;

            KReadElements& list = read[kind - kKinds];
            if (!list.mIsWanted) continue;
            if (typedIndex < int(list.mElements.size()) && list.mElements[typedIndex]) {
                list.mHasEntry[typedIndex] = true;
                list.Assign(layer, typedIndex);
            } else if (typedIndex == 0 && kind->IsShading()) {
                list.Assign(layer, typedIndex);
            }
        }
    }
}

void AssignElementsWithoutEntry(KReadElements& list)
{
    int layer = 0;
    for (int i = 0; i < int(list.mElements.size()); ++i) {
        if (list.mHasEntry[i] || !list.mElements[i]) continue;
        while (layer < int(list.mByLayer.size()) && list.mByLayer[layer] != KReadElements::kNoEntry) ++layer;
        if (layer < kMaxLayerCount) list.Assign(layer, i);
    }
}

void Store(KZemLayer& layer, const KKind& kind, KElement* element)
{
    if (kind.mIsUV) return layer.SetUVs(static_cast<KZemLayerElementUV*>(element), kind.mType);
    switch (kind.mType) {
        case EType::eNormal:
            return layer.SetNormals(static_cast<KZemLayerElementNormal*>(element));
        case EType::eBinormal:
            return layer.SetBinormals(static_cast<KZemLayerElementBinormal*>(element));
        case EType::eTangent:
            return layer.SetTangents(static_cast<KZemLayerElementTangent*>(element));
        case EType::eMaterial:
            return layer.SetMaterials(static_cast<KZemLayerElementMaterial*>(element));
        case EType::ePolygonGroup:
            return layer.SetPolygonGroups(static_cast<KZemLayerElementPolygonGroup*>(element));
        case EType::eVertexColor:
            return layer.SetVertexColors(static_cast<KZemLayerElementVertexColor*>(element));
        case EType::eSmoothing:
            return layer.SetSmoothing(static_cast<KZemLayerElementSmoothing*>(element));
        case EType::eVertexCrease:
            return layer.SetVertexCrease(static_cast<KZemLayerElementCrease*>(element));
        case EType::eEdgeCrease:
            return layer.SetEdgeCrease(static_cast<KZemLayerElementCrease*>(element));
        case EType::eUserData:
            return layer.SetUserData(static_cast<KZemLayerElementUserData*>(element));
        case EType::eVisibility:
            return layer.SetVisibility(static_cast<KZemLayerElementVisibility*>(element));
        default:
            layer.SetTextures(kind.mType, static_cast<KZemLayerElementTexture*>(element));
            // However many layers name it, it ends with its geometry.
            element->DecRefCount();
    }
}

void StoreElements(KZem& file, KZemGeometry& geometry, const KKind& kind, const KReadElements& list)
{
    std::unordered_set<KElement*> replaced;
    for (int i = 0; i < int(list.mByLayer.size()); ++i) {
        const int typedIndex = list.mByLayer[i];
        if (typedIndex == KReadElements::kNoEntry) continue;
        KZemLayer* layer = geometry.GetOrCreateLayer(i);
        if (!layer) throw std::bad_alloc();
        KElement* element = typedIndex < int(list.mElements.size()) ? list.mElements[typedIndex] : nullptr;
        if (!element) {
            element = kind.mBody.mCreate(file, geometry, false);
            element->SetMappingMode(KElement::eAllSame);
            element->SetReferenceMode(KElement::eDirect);
        }
        if (KElement* former = kind.Find(*layer)) replaced.insert(former);
        Store(*layer, kind, element);
    }

    // What a clone brought from its original would double the memory of every instance.
    for (int i = 0; i < geometry.GetLayerCount() && !replaced.empty(); ++i) {
        for (const KKind& other : kKinds) replaced.erase(other.Find(*geometry.GetLayer(i)));
    }
    for (KElement* element : replaced) element->Destroy();
}

}  // namespace

void WriteLayers(KZem& file, KZemGeometry& geometry, RecordWriteForm& form)
{
    file.FieldWriteI("GeometryVersion", kGeometryVersion);
    const KArrayWriter out(file, geometry, form);
    const bool isMesh = geometry.GetAttributeType() == KZemNodeAttribute::eMesh;
    KTypedIndices indices;
    for (const KKind& kind : kKinds) {
        if (isMesh || kind.IsShading()) WriteElements(out, kind, geometry, indices);
    }
    WriteLayerRecords(file, geometry, indices);
    // The shapes of a trimmed surface are those of its NURBS surface.
    if (geometry.GetAttributeType() != KZemNodeAttribute::eTrimNurbsSurface)
        WriteShapes(file, geometry, form);
}

void WriteLayerElements(KZem& file, KZemGeometry& geometry, const char* recordName, KTypedIndices& indices,
                        RecordWriteForm& form)
{
    if (const KKind* kind = FindKind(recordName))
        WriteElements(KArrayWriter(file, geometry, form), *kind, geometry, indices);
}

void WriteChannelElements(KZem& file, KZemGeometry& geometry, EChannelElements elements,
                          KTypedIndices& indices, RecordWriteForm& form)
{
    const KArrayWriter out(file, geometry, form);
    for (const KKind& kind : kKinds) {
        if (elements == eChannelUVs ? kind.mIsUV : kind.IsTexture())
            WriteElements(out, kind, geometry, indices);
    }
}

void WriteLayerRecords(KZem& file, KZemGeometry& geometry, const KTypedIndices& indices)
{
    for (int i = 0, number = 0; i < geometry.GetLayerCount(); ++i) {
        KZemLayer& layer = *geometry.GetLayer(i);
        if (std::none_of(kKinds, std::end(kKinds), [&](const KKind& kind) { return kind.Find(layer); }))
            continue;
        const KWriteRecord record(file, "Layer");
        file.FieldWriteI(number++);
        const KWriteBlock block(file);
        file.FieldWriteI("Version", kLayerVersion);
        for (const size_t place : GetEntryOrder()) {
            const KKind& kind = kKinds[place];
            if (!kind.Find(layer)) continue;
            // Without a record of its own, an entry would name that of another layer if there is one.
            const auto written = indices.find(kind.mRecord);
            const int typedIndex = written != indices.end() ? written->second[i] : 0;
            if (typedIndex == kNoRecord) continue;
            const KWriteBlock entry(file, "LayerElement");
            file.FieldWriteC("Type", kind.mRecord);
            file.FieldWriteI("TypedIndex", typedIndex);
        }
    }
}

void ReadLayerElements(KZem& file, KZemGeometry& geometry, const char* recordName,
                       std::vector<KZemLayerElement*>& elements)
{
    const KKind* kind = FindKind(recordName);
    if (!kind) return;
    const KReadElements read = ReadElements(file, *kind, geometry);
    elements.insert(elements.end(), read.mElements.begin(), read.mElements.end());
}

const char* GetMappingModeWord(int mode)
{
    return ToWord(kMappingWords, mode);
}

int FindMappingMode(const char* word)
{
    return FromWord(kMappingWords, word);
}

void ReadLayers(KZem& file, KZemGeometry& geometry, RecordReadForm&,
                const std::vector<std::string_view>& recordNames)
{
    KReadElements read[kKindCount];
    for (size_t i = 0; i < kKindCount; ++i) {
        read[i].mIsWanted = recordNames.empty() || std::count(recordNames.begin(), recordNames.end(),
                                                              std::string_view(kKinds[i].mRecord)) > 0;
        if (read[i].mIsWanted) read[i] = ReadElements(file, kKinds[i], geometry);
    }
    ReadLayerRecords(file, geometry, read);
    for (size_t i = 0; i < kKindCount; ++i) {
        AssignElementsWithoutEntry(read[i]);
        StoreElements(file, geometry, kKinds[i], read[i]);
    }
}

}  // namespace zemsdk_vq_infra::native
