#include <cmath>
#include <cstring>
#include <limits>
#include <memory>
#include <utility>

#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/math/color.h"
#include "zemfilesdk/property/property_page.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/system_unit.h"
#include "zemfilesdk/shading/assets/asset_conversion_p.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

using namespace quillmar::platform::assets;
using IProperty = IPropertyConstTable::IProperty;
using IValue = IProperty::IValue;

namespace {

constexpr char kConnectionEnabled[] = "connectionEnabled";

struct KAssetType {
    const char* mType;
    const char* mClassName;
};
constexpr KAssetType kAssetTypes[] = {
    {"texture", "KZemTexture"},         {"materialappearance", "KZemSurfaceMaterial"},
    {"lightappearance", "KZemLight"},   {"proceduralgeometry", "KZemProceduralGeometry"},
    {"sceneeffect", "KZemSceneEffect"}, {"swatchscene", "KZemSwatchScene"},
    {"environment", "KZemEnvironment"}, {"RPCGeometry", "RPCGeometry"},
};
constexpr char kOtherClassName[] = "KZemObject";
constexpr char kRpcType[] = "RPCGeometry";

/// A unit of length, and the code by which the asset platform identifies it.
struct KUnit {
    int mCode;
    const KZemSystemUnit* mUnit;
};
constexpr KUnit kUnits[] = {
    {0x200E, &KZemSystemUnit::mm},   {0x200D, &KZemSystemUnit::cm},   {0x200C, &KZemSystemUnit::dm},
    {0x2001, &KZemSystemUnit::m},    {0x2009, &KZemSystemUnit::km},   {0x2016, &KZemSystemUnit::Inch},
    {0x2017, &KZemSystemUnit::Foot}, {0x201D, &KZemSystemUnit::Yard}, {0x2021, &KZemSystemUnit::Mile},
};

const KZemSystemUnit* FindUnit(int code)
{
    for (const KUnit& unit : kUnits) {
        if (unit.mCode == code) return unit.mUnit;
    }
    return nullptr;
}

int GetUnitCode(const KZemSystemUnit& sought)
{
    for (const KUnit& unit : kUnits) {
        if (*unit.mUnit == sought) return unit.mCode;
    }
    return 0;
}

// Conversion of values. A property can have one type in the object and another in the asset. If the object's
// value can't be converted to the asset's type, the asset keeps its initial value.

template <class T>
bool Get(const KZemProperty& property, T& value)
{
    return property.Get(&value, KZemTypeOf<T>::value);
}

template <class T>
void Set(KZemProperty& property, const T& value)
{
    property.Set(&value, KZemTypeOf<T>::value);
}

/// Copies the list in the property `from` to the entries of the asset value `to`. If `resizes` is false, `to`
/// keeps its number of entries. If the list is then shorter than `to`, the remaining entries get the value
/// that `List::Get` returns for an invalid index.
template <class List, class Value, class SetEntry>
void WriteEntries(const KZemProperty& from, Value& to, bool resizes, SetEntry setEntry)
{
    List list;
    if (!Get(from, list)) return;
    if (resizes) to.resize(int(list.Size()));
    for (int i = 0; i < to.count(); ++i) setEntry(list.Get(size_t(i)), i);
}

template <class List, class Value, class GetEntry>
void ReadEntries(const Value& from, KZemProperty& to, GetEntry getEntry)
{
    List list;
    for (int i = 0; i < from.count(); ++i) list.Add(getEntry(i));
    Set(to, list);
}

struct KBinaryForm {
    using Value = IProperty::IBinaryValue;
    static void Write(const KZemProperty& from, Value& to, bool)
    {
        zemBlob bytes;
        if (Get(from, bytes)) to.setData(bytes.Access(), size_t(bytes.Size()), 0);
    }
    static void Read(const Value& from, KZemProperty& to, EZemType)
    {
        const size_t size = from.size(0);
        if (size <= size_t(std::numeric_limits<int>::max())) Set(to, zemBlob(from.data(0), int(size)));
    }
};

struct KStringForm {
    using Value = IProperty::IStringValue;
    static void Write(const KZemProperty& from, Value& to, bool isList)
    {
        const auto set = [&](const KString& text, int i) { to.set(text.Buffer(), i); };
        if (isList) return WriteEntries<zemStringList>(from, to, true, set);
        KString text;
        if (Get(from, text)) set(text, 0);
    }
    static void Read(const Value& from, KZemProperty& to, EZemType type)
    {
        const auto get = [&](int i) { return KString(from.get(i).value()); };
        if (type == eZemStringList) return ReadEntries<zemStringList>(from, to, get);
        Set(to, get(0));
    }
};

struct KUriForm {
    using Value = IProperty::IUriValue;
    static void Write(const KZemProperty& from, Value& to, bool isList)
    {
        zemURI uris;
        if (!Get(from, uris)) return;
        if (isList) to.resize(int(uris.GetNumberOfURIs()));
        const int count = isList ? to.count() : int(uris.GetNumberOfURIs() > 0);
        for (int i = 0; i < count; ++i) to.set(uris.GetURI(size_t(i)).Buffer(), i);
    }
    static void Read(const Value& from, KZemProperty& to, EZemType)
    {
        zemURI uris;
        for (int i = 0; i < from.count(); ++i) uris.AddURI(from.get(i).value());
        Set(to, uris);
    }
};

struct KBooleanForm {
    using Value = IProperty::IBooleanValue;
    static void Write(const KZemProperty& from, Value& to, bool)
    {
        bool value = false;
        if (Get(from, value)) to.set(value, 0);
    }
    static void Read(const Value& from, KZemProperty& to, EZemType) { Set(to, from.get(0)); }
};

/// Converts integers and choices. `kResizes` is false for choices: the platform determines the length of a
/// list of choices, so `Write` must not change it.
template <bool kResizes>
struct KIntegerForm {
    using Value = IProperty::IIntegerValue;
    static void Write(const KZemProperty& from, Value& to, bool isList)
    {
        const auto set = [&](int value, int i) { to.set(value, i); };
        if (isList) return WriteEntries<zemIntegerList>(from, to, kResizes, set);
        int value = 0;
        if (Get(from, value)) set(value, 0);
    }
    static void Read(const Value& from, KZemProperty& to, EZemType type)
    {
        const auto get = [&](int i) { return from.get(i); };
        if (type == eZemIntegerList) return ReadEntries<zemIntegerList>(from, to, get);
        Set(to, get(0));
    }
};

struct KScalarForm {
    using Value = IProperty::IScalarValue;
    using Pair = zemVectorTemplate2<double>;
    using Triple = zemVectorTemplate3<double>;
    using Quadruple = zemVectorTemplate4<double>;
    using Matrix = zemVectorTemplate4<Quadruple>;

    /// Returns the data type with which an object stores this asset value. A value with a unit is stored as a
    /// `DTDistance` if possible, and otherwise as a `DTDouble2` that contains the number and the code of its
    /// unit.
    static const KZemDataType& PickType(const Value& value, unsigned flags)
    {
        if (value.unit() != 0)
            return flags & IProperty::eDistance && FindUnit(value.unit()) ? DTDistance : DTDouble2;
        switch (value.count()) {
            case 3:
                return DTDouble3;
            case 4:
                return DTDouble4;
            case 16:
                return DTDouble44;
            default:
                return DTDouble;
        }
    }

    static void Write(const KZemProperty& from, Value& to, bool isList)
    {
        const auto set = [&](double value, int i) { to.set(value, i); };
        if (isList) return WriteEntries<zemScalarList>(from, to, true, set);
        const EZemType type = from.GetPropertyDataType().GetType();
        if (type == eZemDistance) {
            zemDistance distance;
            if (Get(from, distance)) SetWithUnit(to, distance.value(), GetUnitCode(distance.unit()));
        } else if (type == eZemVector2) {
            Pair pair;
            if (Get(from, pair)) SetWithUnit(to, pair[0], ToCode(pair[1]));
        } else if (to.count() == 3) {
            WriteComponents<Triple>(from, to, 3);
        } else if (to.count() == 4) {
            WriteComponents<Quadruple>(from, to, 4);
        } else if (to.count() == 16) {
            Matrix matrix;
            for (int i = 0; Get(from, matrix) && i < 16; ++i) set(matrix[i / 4][i % 4], i);
        } else {
            double value = 0;
            if (Get(from, value)) set(value, 0);
        }
    }

    static void Read(const Value& from, KZemProperty& to, EZemType type)
    {
        const auto get = [&](int i) { return from.get(i); };
        switch (type) {
            case eZemScalarList:
                return ReadEntries<zemScalarList>(from, to, get);
            case eZemDistance:
                return Set(to, zemDistance(get(0), *FindUnit(from.unit())));
            case eZemVector2:
                return Set(to, Pair(get(0), from.unit()));
            case eZemVector3:
                return Set(to, Triple(get(0), get(1), get(2)));
            case eZemVector4:
                return Set(to, Quadruple(get(0), get(1), get(2), get(3)));
            case eZemMatrix: {
                Matrix matrix;
                for (int i = 0; i < 16; ++i) matrix[i / 4][i % 4] = get(i);
                return Set(to, matrix);
            }
            default:
                return Set(to, get(0));
        }
    }

private:
    static void SetWithUnit(Value& to, double value, int unit)
    {
        to.setUnit(unit);
        to.set(value, 0);
    }
    static int ToCode(double number)
    {
        return std::fabs(number) <= std::numeric_limits<int>::max() ? int(number) : 0;
    }
    template <class Vector>
    static void WriteComponents(const KZemProperty& from, Value& to, int count)
    {
        Vector vector;
        if (!Get(from, vector)) return;
        for (int i = 0; i < count; ++i) to.set(vector[i], i);
    }
};

struct KColorForm {
    using Value = IProperty::IColorValue;
    using Color = zemVectorTemplate4<double>;

    static void Write(const KZemProperty& from, Value& to, bool isList)
    {
        const auto set = [&](const Color& c, int i) { to.set(c[0], c[1], c[2], c[3], i); };
        if (isList) return WriteEntries<zemColor4List>(from, to, true, set);
        Color color;
        if (Get(from, color)) set(color, 0);
    }
    /// Clamps the components of a single color to the range from 0 to 1. Colors in a list aren't clamped.
    static void Read(const Value& from, KZemProperty& to, EZemType type)
    {
        const auto get = [&](int i) {
            Color c;
            from.get(c[0], c[1], c[2], c[3], i);
            return c;
        };
        if (type == eZemColor4List) return ReadEntries<zemColor4List>(from, to, get);
        const Color c = get(0);
        const KZemColor clamped(c[0], c[1], c[2], c[3]);
        Set(to, Color(clamped.red, clamped.green, clamped.blue, clamped.alpha));
    }
};

template <class Form>
void WriteValue(const KZemProperty& from, IValue* to, bool isList)
{
    if (auto* value = dynamic_cast<typename Form::Value*>(to)) Form::Write(from, *value, isList);
}

template <class Form>
void ReadValue(const IValue* from, KZemProperty& to, EZemType type)
{
    if (auto* value = dynamic_cast<const typename Form::Value*>(from)) Form::Read(*value, to, type);
}

/// Describes how one kind of asset property is converted. `mWrite` and `mRead` are null for references, which
/// have connections instead of values.
struct KKind {
    int mKind;
    /// The type of the object's property, unless the asset's property is a list. Null if the type depends on
    /// the value.
    const KZemDataType* mSingleType;
    const KZemDataType* mListType;
    void (*mWrite)(const KZemProperty& from, IValue* to, bool isList);
    void (*mRead)(const IValue* from, KZemProperty& to, EZemType type);
};

template <class Form>
constexpr KKind Row(int kind, const KZemDataType* single, const KZemDataType* list)
{
    return {kind, single, list, &WriteValue<Form>, &ReadValue<Form>};
}

const KKind kKinds[] = {
    Row<KBinaryForm>(IProperty::eBinary, &DTBlob, &DTBlob),
    Row<KStringForm>(IProperty::eString, &DTString, &DTStringList),
    Row<KStringForm>(IProperty::eIdentifier, &DTString, &DTStringList),
    Row<KStringForm>(IProperty::eText, &DTString, &DTStringList),
    Row<KUriForm>(IProperty::eUri, &DTXRefUri, &DTXRefUri),
    Row<KBooleanForm>(IProperty::eBoolean, &DTBool, &DTBool),
    Row<KIntegerForm<true>>(IProperty::eInteger, &DTInteger, &DTIntegerList),
    Row<KIntegerForm<false>>(IProperty::eChoice, &DTEnum, &DTIntegerList),
    Row<KScalarForm>(IProperty::eScalar, nullptr, &DTScalarList),
    Row<KColorForm>(IProperty::eColor, &DTColor4, &DTColor4List),
    {IProperty::eReference, &DTReference, &DTReference, nullptr, nullptr},
    {IProperty::eReferenceList, &DTReference, &DTReference, nullptr, nullptr},
};

const KKind* FindKind(int number)
{
    for (const KKind& kind : kKinds) {
        if (kind.mKind == number) return &kind;
    }
    return nullptr;
}

const KZemDataType& PickType(const KKind& kind, const IProperty& property)
{
    if (property.flags() & IProperty::eList) return *kind.mListType;
    if (kind.mSingleType) return *kind.mSingleType;
    const auto* value = dynamic_cast<const IProperty::IScalarValue*>(property.constValue());
    return value ? KScalarForm::PickType(*value, property.flags()) : DTDouble;
}

/// Calls `visit` for each property of an instance. Releases the property table even if an exception is
/// thrown.
template <class Visit>
void ForEachProperty(IAssetInstance& instance, Visit visit)
{
    const auto giveBack = [&](IPropertyTable* table) noexcept {
        try {
            instance.releaseProperties(table);
        } catch (...) {
        }
    };
    const std::unique_ptr<IPropertyTable, decltype(giveBack)> table(instance.properties(0), giveBack);
    for (; table && table->valid(); table->next()) {
        if (IProperty* property = table->current()) visit(*property);
    }
}

template <class Visit>
void ForEachConstProperty(const IAssetInstance& instance, Visit visit)
{
    const auto giveBack = [&](IPropertyConstTable* table) noexcept {
        try {
            instance.releaseConstProperties(table);
        } catch (...) {
        }
    };
    const std::unique_ptr<IPropertyConstTable, decltype(giveBack)> table(instance.constProperties(0),
                                                                         giveBack);
    for (; table && table->valid(); table->next()) {
        if (const IProperty* property = table->current()) visit(*property);
    }
}

/// Whether the object is a texture that is connected to a node. Such a texture isn't converted to an asset,
/// because layer elements refer to it by its index among the textures of the node.
bool IsTextureOfNode(const KZemObject& object)
{
    return object.Is(KZemTexture::ClassId) && object.GetDstObject(KZemNode::ClassId);
}

bool IsEmbeddedUri(const UTF8String& uri)
{
    // The length of the prefix without its final '/'. Normalizing a URI can replace this '/' by '\'.
    constexpr size_t kStem = sizeof(kEmbeddedUriPrefix) - 2;
    return std::strncmp(uri.value(), kEmbeddedUriPrefix, kStem) == 0 &&
           (uri.value()[kStem] == '/' || uri.value()[kStem] == '\\');
}

}  // namespace

// Functions that convert objects to asset instances.

KZemAssetReference<IAssetInstance> KZemAssetConverter::CreateAssetInstance(KZemObject* object,
                                                                           IAssetLibraryManager& platform)
{
    IAssetInstance* instance = FindOrCreateInstance(object, platform);
    while (!mUnwrittenObjects.empty()) {
        KZemObject* next = mUnwrittenObjects.back();
        mUnwrittenObjects.pop_back();
        WriteInstanceProperties(*next, *mInstancesByObject.at(next), platform);
    }
    return Reference(instance ? instance->newReference() : nullptr);
}

IAssetInstance* KZemAssetConverter::FindOrCreateInstance(KZemObject* object, IAssetLibraryManager& platform)
{
    if (!object) return nullptr;
    const auto known = mInstancesByObject.find(object);
    if (known != mInstancesByObject.end()) return known->second.get();

    const KZemProperty schemaName = object->FindProperty("BaseSchema");
    if (!schemaName.IsValid() || IsTextureOfNode(*object)) return nullptr;
    const IAssetSchema* schema = platform.findSchema(KZemGet<KString>(schemaName).Buffer());
    if (!schema) return nullptr;
    Reference instance(platform.createInstance(schema, "", object->GetName()));
    if (!instance) return nullptr;
    mUnwrittenObjects.push_back(object);
    return mInstancesByObject.emplace(object, std::move(instance)).first->second.get();
}

void KZemAssetConverter::WriteInstanceProperties(KZemObject& object, IAssetInstance& instance,
                                                 IAssetLibraryManager& platform)
{
    ForEachProperty(instance, [&](IProperty& to) {
        if (to.flags() & IProperty::eReadOnly) return;
        const KZemProperty from = object.FindProperty(to.name().value());
        if (!from.IsValid()) return;

        const KKind* kind = FindKind(to.kind());
        if (kind && kind->mWrite) kind->mWrite(from, to.value(), to.flags() & IProperty::eList);

        const KZemProperty enabled = from.Find(kConnectionEnabled);
        to.setConnectionEnabled(!enabled.IsValid() || KZemGet<bool>(enabled));
        for (KZemObject* object : KZemSources(from)) {
            if (IAssetInstance* source = FindOrCreateInstance(object, platform)) to.connect(source);
        }
    });
}

// Functions that convert asset instances to objects.

KZemObject* KZemAssetConverter::GetAssetObject(IAssetInstance* instance, KZemSdkManager& manager)
{
    KZemObject* object = FindOrCreateObject(instance, manager);
    while (!mUnreadInstances.empty()) {
        IAssetInstance* next = mUnreadInstances.back();
        mUnreadInstances.pop_back();
        if (KZemObject* made = mObjectsByInstance.at(next).mObject.Get())
            ReadInstanceProperties(*next, *made, manager);
    }
    return object;
}

KZemObject* KZemAssetConverter::FindOrCreateObject(IAssetInstance* instance, KZemSdkManager& manager)
{
    if (!instance) return nullptr;
    const auto known = mObjectsByInstance.find(instance);
    if (known != mObjectsByInstance.end()) return known->second.mObject.Get();

    const IAssetSchema* schema = instance->schema();
    const UTF8String type = schema ? schema->typeName() : UTF8String();
    const KZemAssetReference<IAssetDescriptor> descriptor(instance->descriptor());
    const UTF8String name = descriptor ? descriptor->name() : UTF8String();
    const char* className = kOtherClassName;
    for (const KAssetType& row : kAssetTypes) {
        if (type == row.mType) className = row.mClassName;
    }
    const kZemClassId classId = manager.FindClass(className);
    if (!classId) return nullptr;

    Reference reference(instance->newReference());
    KZemPlug* plug = manager.CreateClass(classId, name.value());
    KZemObject* object = KZemCheckedCast<KZemObject>(plug);
    if (!object) {
        if (plug) plug->Destroy();
        return nullptr;
    }
    mObjectsByInstance.emplace(instance, KAssetObject{std::move(reference), object});
    mUnreadInstances.push_back(instance);
    return object;
}

void KZemAssetConverter::ReadInstanceProperties(IAssetInstance& instance, KZemObject& object,
                                                KZemSdkManager& manager)
{
    ForEachConstProperty(instance, [&](const IProperty& from) {
        const KKind* kind = FindKind(from.kind());
        if (!kind) return;
        const KZemDataType& type = PickType(*kind, from);
        KZemProperty to = KZemProperty::Create(&object, from.name().value(), type);
        if (!to.IsValid()) return;
        if (kind->mRead) kind->mRead(from.constValue(), to, type.GetType());

        to.SetVespariPropFlags(eVespariPropertyFlags(from.flags()));
        UTF8String first, second;
        from.texts(first, second);
        if (from.flags() & IProperty::eHasTexts && !first.isEmpty())
            to.ModifyFlag(ZemPropertyFlags::eFlagP, true);
        if (!from.connectionEnabled()) {
            KZemProperty enabled = KZemProperty::Create(to, kConnectionEnabled, DTBool);
            Set(enabled, false);
        }
        for (int i = 0, count = from.connectionCount(); i < count; ++i) {
            const Reference source(from.connection(i));
            if (KZemObject* sourceObject = FindOrCreateObject(source.get(), manager))
                to.ConnectSrcObject(sourceObject);
        }
    });

    const IAssetSchema* schema = instance.schema();
    if (schema && schema->typeName() == kRpcType) {
        KZemProperty assetType = KZemProperty::Create(&object, "assettype", DTString);
        Set(assetType, KString(kRpcType));
        assetType.ModifyFlag(ZemPropertyFlags::eFlagL, true);
    }
}

void KZemAssetConverter::DestroyObjects()
{
    const KZemPropertyPage::KTeardown teardown;
    mUnreadInstances.clear();
    for (const auto& [instance, made] : std::exchange(mObjectsByInstance, {})) {
        // Destroying one of the previous objects may have destroyed this object too.
        if (KZemObject* object = made.mObject.Get()) object->Destroy();
    }
}

// Embedded files.

void KZemAssetConverter::ExtractAssetFiles(IAssetInstance* instance, IAssetLibrary& library,
                                           const KString& folder)
{
    std::vector<IAssetInstance*> open;
    const auto enter = [&](IAssetInstance* found) {
        if (!found || mExtractedInstances.count(found) > 0) return;
        mExtractedInstances.emplace(found, found->newReference());
        open.push_back(found);
    };
    enter(instance);
    while (!open.empty()) {
        IAssetInstance& next = *open.back();
        open.pop_back();
        ForEachProperty(next, [&](IProperty& property) {
            for (int i = 0, count = property.connectionCount(); i < count; ++i)
                enter(Reference(property.connection(i)).get());

            auto* uris = dynamic_cast<IProperty::IUriValue*>(property.value());
            for (int i = 0; uris && i < uris->count(); ++i) {
                const UTF8String uri = uris->get(i);
                if (!IsEmbeddedUri(uri)) continue;
                auto file = mExtractedFiles.find(uri);
                if (file == mExtractedFiles.end()) {
                    UTF8String path;
                    if (!library.extractFile(path, uri, folder.Buffer(), false)) continue;
                    file = mExtractedFiles.emplace(uri, path).first;
                }
                uris->set(file->second, i);
            }
        });
    }
}

}  // namespace zemsdk_vq_infra
