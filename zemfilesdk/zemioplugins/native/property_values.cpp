#include "zemfilesdk/zemioplugins/native/property_values_p.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/zemioplugins/native/binary_data_p.h"

namespace zemsdk_vq_infra::native {

namespace {

using KVector2 = zemVectorTemplate2<double>;
using KVector3 = zemVectorTemplate3<double>;
using KVector4 = zemVectorTemplate4<double>;
using KMatrix = zemVectorTemplate4<KVector4>;

const struct {
    char mLetter;
    ZemPropertyFlags::eZemPropertyFlags mFlag;
} kFlagLetters[] = {
    {'A', ZemPropertyFlags::eFlagAnimatable},  {'+', ZemPropertyFlags::eFlagAnimated},
    {'U', ZemPropertyFlags::eFlagUserDefined}, {'P', ZemPropertyFlags::eFlagP},
    {'L', ZemPropertyFlags::eFlagL},
};

constexpr char kEnumSeparator = '~';
/// Replaces "~" within an enumeration text, because readers split the list of texts at each "~". The
/// replacement consists of U+FF5E, which looks similar, and the invisible U+2060. `ReadEnumTexts` converts it
/// back.
constexpr std::string_view kEnumSeparatorInText = "\xEF\xBD\x9E\xE2\x81\xA0";

// Single values.

// clang-format off
void Write(KZem& file, signed char value)     { file.FieldWriteByte(value); }
void Write(KZem& file, unsigned char value)   { file.FieldWriteUByte(value); }
void Write(KZem& file, short value)           { file.FieldWriteShort(value); }
void Write(KZem& file, unsigned short value)  { file.FieldWriteUShort(value); }
void Write(KZem& file, int value)             { file.FieldWriteI(value); }
void Write(KZem& file, unsigned int value)    { file.FieldWriteUI(value); }
void Write(KZem& file, int64_t value)         { file.FieldWriteLL(value); }
void Write(KZem& file, uint64_t value)        { file.FieldWriteULL(value); }
void Write(KZem& file, bool value)            { file.FieldWriteB(value); }
void Write(KZem& file, zemHalfFloat value)    { file.FieldWriteF(value.value()); }
void Write(KZem& file, float value)           { file.FieldWriteF(value); }
void Write(KZem& file, double value)          { file.FieldWriteD(value); }
void Write(KZem& file, const KVector2& value) { file.FieldWriteDn(&value[0], 2); }
void Write(KZem& file, const KVector3& value) { file.FieldWrite3D(&value[0]); }
void Write(KZem& file, const KVector4& value) { file.FieldWrite4D(&value[0]); }
void Write(KZem& file, const KString& value)  { file.FieldWriteS(value); }
void Write(KZem& file, const KTime& value)    { file.FieldWriteT(value); }

void Read(KZem& file, signed char& value)    { value = file.FieldReadByte(); }
void Read(KZem& file, unsigned char& value)  { value = file.FieldReadUByte(); }
void Read(KZem& file, short& value)          { value = file.FieldReadShort(); }
void Read(KZem& file, unsigned short& value) { value = file.FieldReadUShort(); }
void Read(KZem& file, int& value)            { value = file.FieldReadI(); }
void Read(KZem& file, unsigned int& value)   { value = file.FieldReadUI(); }
void Read(KZem& file, int64_t& value)        { value = file.FieldReadLL(); }
void Read(KZem& file, uint64_t& value)       { value = file.FieldReadULL(); }
void Read(KZem& file, bool& value)           { value = file.FieldReadB(); }
void Read(KZem& file, zemHalfFloat& value)   { value = zemHalfFloat(file.FieldReadF()); }
void Read(KZem& file, float& value)          { value = file.FieldReadF(); }
void Read(KZem& file, double& value)         { value = file.FieldReadD(); }
void Read(KZem& file, KVector2& value)       { file.FieldReadDn(&value[0], 2); }
void Read(KZem& file, KVector3& value)       { file.FieldRead3D(&value[0]); }
void Read(KZem& file, KVector4& value)       { file.FieldRead4D(&value[0]); }
void Read(KZem& file, KString& value)        { value = file.FieldReadS(); }
void Read(KZem& file, KTime& value)          { value = file.FieldReadT(); }
// clang-format on

void Write(KZem& file, const KMatrix& matrix)
{
    for (int row = 0; row < 4; ++row) Write(file, matrix[row]);
}

void Read(KZem& file, KMatrix& matrix)
{
    for (int row = 0; row < 4; ++row) Read(file, matrix[row]);
}

void Write(KZem& file, const zemDistance& distance)
{
    // Files contain the name of the unit. Readers would mistake custom units for centimeters, so convert
    // distances in these units to centimeters.
    const KZemSystemUnit* const first = KZemSystemUnit::sPredefinedUnits;
    const bool named =
        std::any_of(first, first + KZemSystemUnit::kPredefinedUnitCount, [&](const auto& unit) {
            return unit.GetScaleFactorAsString(true) == distance.unitName();
        });
    const KZemSystemUnit unit = named ? distance.unit() : KZemSystemUnit::cm;
    file.FieldWriteF(float(named ? distance.value() : distance.valueAs(unit)));
    file.FieldWriteS(unit.GetScaleFactorAsString(true));
}

void Read(KZem& file, zemDistance& distance)
{
    const float value = file.FieldReadF();
    distance = zemDistance(value, file.FieldReadS());
}

void Write(KZem& file, const zemDateTime& dateTime)
{
    file.FieldWriteS(dateTime.toString());
}

void Write(KZem& file, const zemBlob& blob)
{
    KZemBinaryBlobReader source(blob);
    WriteBinaryData(file, source);
}

void Write(KZem& file, const zemURI& uris)
{
    file.FieldWriteS(std::to_string(uris.GetNumberOfURIs()).c_str());
    for (size_t i = 0; i < uris.GetNumberOfURIs(); ++i) file.FieldWriteS(uris.GetURI(i));
}

/// Reads the number of URIs, and then the URIs. Older files contain only a file name.
void Read(KZem& file, zemURI& uris)
{
    const KString first = file.FieldReadS();
    const char* end = nullptr;
    int64_t count = ParseInt64(first.Buffer(), 10, &end);
    if (*end || (count == 0 && std::strcmp(first.Buffer(), "0") != 0)) {
        uris.SetByFileName(first);
        return;
    }
    for (count = std::min<int64_t>(count, file.FieldReadGetRemain()); count > 0; --count)
        uris.AddURI(file.FieldReadS());
}

// Lists. Files contain the number of elements, followed by the elements.

/// The type of a list element in the file.
template <class T>
using KStoredElement = std::conditional_t<std::is_same_v<T, double>, float, T>;
/// The number of values that a list element has in the file.
template <class T>
constexpr int kValuesOfElement = std::is_same_v<T, KVector4>   ? 4
                                 : std::is_same_v<T, KVector3> ? 3
                                                               : 1;

template <class T>
void Write(KZem& file, const zemListTemplate<T>& list)
{
    file.FieldWriteUI(static_cast<unsigned int>(list.Size()));
    for (size_t i = 0; i < list.Size(); ++i) Write(file, KStoredElement<T>(list.Get(i)));
}

template <class T>
void Read(KZem& file, zemListTemplate<T>& list)
{
    const int64_t claimed = file.FieldReadUI();
    for (int64_t count = std::min<int64_t>(claimed, file.FieldReadGetRemain() / kValuesOfElement<T>);
         count > 0; --count) {
        KStoredElement<T> element{};
        Read(file, element);
        list.Add(element);
    }
}

// Values of properties.

template <class T>
void WriteValue(KZem& file, const KZemProperty& property, EZemType type)
{
    T value{};
    property.Get(&value, type);
    Write(file, value);
}

template <class T>
void ReadValue(KZem& file, KZemProperty& property, EZemType type, KError&)
{
    T value{};
    Read(file, value);
    property.Set(&value, type, true);
}

template <>
void ReadValue<zemDateTime>(KZem& file, KZemProperty& property, EZemType type, KError&)
{
    zemDateTime value;
    if (value.fromString(file.FieldReadS())) property.Set(&value, type, true);
}

template <>
void ReadValue<zemBlob>(KZem& file, KZemProperty& property, EZemType type, KError& readerError)
{
    KZemBinaryBlobTarget target;
    if (!ReadBinaryData(file, target, readerError)) return;
    const zemBlob value = target.GetBlob();
    property.Set(&value, type, true);
}

// Limits of properties. If a property has no limits, `GetMinLimit` and `GetMaxLimit` return infinite values.

template <class T>
void WriteLimit(KZem& file, double limit)
{
    if constexpr (std::is_integral_v<T>) {
        // The highest value of a 64-bit type is rounded up when it is converted to a double. Converting that
        // double back would exceed the range of the type, so use `high` itself.
        constexpr T low = std::numeric_limits<T>::min(), high = std::numeric_limits<T>::max();
        Write(file, limit >= double(high) ? high : limit > double(low) ? T(limit) : low);
    } else {
        Write(file, limit);
    }
}

template <class T>
double ReadLimit(KZem& file)
{
    T limit{};
    Read(file, limit);
    return double(limit);
}

/// The functions that write and read the values and limits of properties with a certain data type. Null for
/// types without values or without limits.
struct KValueKind {
    void (*mWriteValue)(KZem&, const KZemProperty&, EZemType) = nullptr;
    void (*mReadValue)(KZem&, KZemProperty&, EZemType, KError&) = nullptr;
    void (*mWriteLimit)(KZem&, double) = nullptr;
    double (*mReadLimit)(KZem&) = nullptr;
};

template <class T>
constexpr KValueKind kPlain = {WriteValue<T>, ReadValue<T>};
template <class T, class Limit = T>
constexpr KValueKind kLimited = {WriteValue<T>, ReadValue<T>, WriteLimit<Limit>, ReadLimit<Limit>};

/// Has an entry for each `EZemType`, in the order of the enumeration.
constexpr KValueKind kValueKinds[] = {
    {},
    kLimited<signed char>,
    kLimited<unsigned char>,
    kLimited<short>,
    kLimited<unsigned short>,
    kLimited<unsigned int>,
    kLimited<int64_t>,
    kLimited<uint64_t>,
    kLimited<zemHalfFloat, double>,
    kPlain<bool>,
    kLimited<int>,
    kPlain<float>,
    kLimited<double>,
    kPlain<KVector2>,
    kPlain<KVector3>,
    kPlain<KVector4>,
    kPlain<KMatrix>,
    kPlain<int>,  // enumerations
    kPlain<KString>,
    kPlain<KTime>,
    {},  // references
    kPlain<zemBlob>,
    kPlain<zemDistance>,
    kPlain<zemDateTime>,
    kPlain<zemURI>,
    kPlain<zemStringList>,
    kPlain<zemColor3List>,
    kPlain<zemColor4List>,
    kPlain<zemScalarList>,
    kPlain<zemIntegerList>,
};
static_assert(std::size(kValueKinds) == eZemTypeCount);

const KValueKind& GetValueKind(EZemType type)
{
    return kValueKinds[type > eZemNone && type < eZemTypeCount ? type : eZemNone];
}

EZemType GetTransferType(EZemType type)
{
    return type == eZemEnum ? eZemInteger : type;
}

bool HasLimitValues(const KZemProperty& property, const KValueKind& kind)
{
    return kind.mWriteLimit && property.GetFlag(ZemPropertyFlags::eFlagAnimatable) &&
           property.GetFlag(ZemPropertyFlags::eFlagUserDefined);
}

bool HasEnumTexts(const KZemProperty& property, EZemType type)
{
    return (type == eZemEnum || type == eZemIntegerList) &&
           property.GetFlag(ZemPropertyFlags::eFlagUserDefined);
}

bool IsReadWithoutValue(const KZemDataType& type)
{
    return type == DTEvent || type == DTAction || type == DTCompound;
}

void WriteLimits(KZem& file, KZemProperty& property, const KValueKind& kind)
{
    constexpr double infinity = std::numeric_limits<double>::infinity();
    // The record has to contain limits. If the property has none, set both limits to its current value. Don't
    // do this in a reference clone: it can share the limits with its original, which can be in another scene.
    if (!property.GetZemObject()->IsAReferenceTo() && property.GetMinLimit() == -infinity &&
        property.GetMaxLimit() == infinity) {
        double value = 0;
        property.Get(&value, eZemDouble);
        property.SetLimits(value, value);
    }
    kind.mWriteLimit(file, property.GetMinLimit());
    kind.mWriteLimit(file, property.GetMaxLimit());
}

/// Sets the limits that the record contains. Skips limits that are already correct, so that a property
/// without limits doesn't get infinite ones.
void ReadLimits(KZem& file, KZemProperty& property, const KValueKind& kind)
{
    if (file.FieldReadGetRemain() < 1) return;
    if (const double low = kind.mReadLimit(file); low != property.GetMinLimit()) property.SetMinLimit(low);
    if (file.FieldReadGetRemain() < 1) return;
    if (const double high = kind.mReadLimit(file); high != property.GetMaxLimit()) property.SetMaxLimit(high);
}

void WriteEnumTexts(KZem& file, const KZemProperty& property)
{
    std::string texts;
    for (int i = 0; i < property.GetEnumCount(); ++i) {
        if (i > 0) texts += kEnumSeparator;
        for (const char* letter = property.GetEnumValue(i); *letter; ++letter) {
            if (*letter == kEnumSeparator)
                texts += kEnumSeparatorInText;
            else
                texts += *letter;
        }
    }
    file.FieldWriteS(texts.c_str());
}

void ReadEnumTexts(KZem& file, KZemProperty& property, bool mayBeClosed)
{
    std::string texts = file.FieldReadS();
    if (mayBeClosed && !texts.empty() && texts.back() == kEnumSeparator) texts.pop_back();
    if (texts.empty()) return;
    for (size_t start = 0; start <= texts.size();) {
        const size_t end = std::min(texts.find(kEnumSeparator, start), texts.size());
        std::string text;
        while (start < end) {
            const bool isSeparator =
                texts.compare(start, kEnumSeparatorInText.size(), kEnumSeparatorInText) == 0;
            text += isSeparator ? kEnumSeparator : texts[start];
            start += isSeparator ? kEnumSeparatorInText.size() : 1;
        }
        property.AddEnumValue(text.c_str());
        start = end + 1;
    }
}

}  // namespace

std::string GetFlagLetters(const KZemProperty& property)
{
    std::string letters;
    for (const auto& row : kFlagLetters) {
        // Files mark a property as animated only if it is also animatable.
        const bool counts = row.mFlag != ZemPropertyFlags::eFlagAnimated ||
                            property.GetFlag(ZemPropertyFlags::eFlagAnimatable);
        if (counts && property.GetFlag(row.mFlag)) letters += row.mLetter;
    }
    return letters;
}

void SetFlagLetters(KZemProperty& property, std::string_view letters)
{
    for (const auto& row : kFlagLetters) {
        const bool on = letters.find(row.mLetter) != letters.npos;
        if (property.GetFlag(row.mFlag) != on) property.ModifyFlag(row.mFlag, on);
    }
}

void WritePropertyValue(KZem& file, const KZemProperty& property)
{
    const EZemType type = property.GetPropertyDataType().GetType();
    const KValueKind& kind = GetValueKind(type);
    if (kind.mWriteValue) kind.mWriteValue(file, property, GetTransferType(type));
}

void ReadPropertyValue(KZem& file, KZemProperty& property, KError& readerError)
{
    const EZemType type = property.GetPropertyDataType().GetType();
    const KValueKind& kind = GetValueKind(type);
    if (kind.mReadValue) kind.mReadValue(file, property, GetTransferType(type), readerError);
}

void WritePropertyValues(KZem& file, KZemProperty& property)
{
    const EZemType type = property.GetPropertyDataType().GetType();
    const KValueKind& kind = GetValueKind(type);
    WritePropertyValue(file, property);
    if (HasLimitValues(property, kind)) WriteLimits(file, property, kind);
    if (HasEnumTexts(property, type)) WriteEnumTexts(file, property);
}

void ReadPropertyValues(KZem& file, KZemProperty& property, const KZemDataType& recordType,
                        bool mayCloseEnumTexts, KError& readerError)
{
    const KZemDataType dataType = property.GetPropertyDataType();
    const EZemType type = dataType.GetType();
    const KValueKind& kind = GetValueKind(type);
    if (!kind.mReadValue || IsReadWithoutValue(recordType) || IsReadWithoutValue(dataType)) return;

    if (type == eZemEnum && HasEnumTexts(property, type)) {
        // Read the texts before setting the value. Otherwise, code that is notified of the new value couldn't
        // find its text.
        const int value = file.FieldReadI();
        ReadEnumTexts(file, property, mayCloseEnumTexts);
        property.Set(&value, eZemInteger, true);
        return;
    }
    // Don't change limits that a clone inherits. They belong to its original, which can be in another scene.
    const bool hasOwnLimits =
        !property.GetZemObject()->IsAReferenceTo() || property.GetValueInheritType() != eInheritTypeInherit;
    ReadPropertyValue(file, property, readerError);
    if (hasOwnLimits && HasLimitValues(property, kind)) ReadLimits(file, property, kind);
    if (HasEnumTexts(property, type)) ReadEnumTexts(file, property, mayCloseEnumTexts);
}

}  // namespace zemsdk_vq_infra::native
