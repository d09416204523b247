#include "zemfilesdk/property/value_copy.h"

#include <climits>
#include <cstring>
#include <initializer_list>
#include <limits>
#include <string>

#include "zemfilesdk/property/value_types_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr uint32_t Types(std::initializer_list<EZemType> types)
{
    uint32_t mask = 0;
    for (EZemType type : types) mask |= 1u << type;
    return mask;
}

constexpr uint32_t kBytes = Types({eZemByte, eZemUByte});
constexpr uint32_t kShorts = Types({eZemShort, eZemUShort});
constexpr uint32_t kFloat = Types({eZemFloat});
constexpr uint32_t kFromNumber =
    kBytes | kShorts | kFloat |
    Types({eZemUInteger, eZemInteger, eZemEnum, eZemLongLong, eZemULongLong, eZemHalfFloat, eZemBool,
           eZemDouble, eZemVector2, eZemVector3, eZemString, eZemBlob});

/// For each type, the types to which its values can be converted. Don't add conversions: if a conversion is
/// missing, setting a property fails and leaves its value unchanged. Callers rely on this.
// clang-format off
constexpr uint32_t kDestinations[eZemTypeCount] = {
    /* eZemNone */        0,
    /* eZemByte */        kFromNumber,
    /* eZemUByte */       kFromNumber,
    /* eZemShort */       kFromNumber & ~kBytes,
    /* eZemUShort */      kFromNumber & ~kBytes & ~Types({eZemShort}),
    /* eZemUInteger */    kFromNumber & ~kBytes & ~kShorts,
    /* eZemLongLong */    kFromNumber & ~kBytes & ~kShorts & ~kFloat,
    /* eZemULongLong */   kFromNumber & ~kBytes & ~kShorts & ~kFloat,
    /* eZemHalfFloat */   Types({eZemHalfFloat, eZemFloat, eZemDouble, eZemVector2, eZemVector3, eZemString, eZemBlob}),
    /* eZemBool */        kFromNumber,
    /* eZemInteger */     kFromNumber,
    /* eZemFloat */       kFromNumber,
    /* eZemDouble */      kFromNumber,
    /* eZemVector2 */     Types({eZemDouble, eZemVector2, eZemString, eZemBlob}),
    /* eZemVector3 */     Types({eZemDouble, eZemVector3, eZemVector4, eZemString, eZemBlob}),
    /* eZemVector4 */     Types({eZemDouble, eZemVector3, eZemVector4, eZemString, eZemBlob}),
    /* eZemMatrix */      Types({eZemDouble, eZemMatrix, eZemString, eZemBlob}),
    /* eZemEnum */        kFromNumber,
    /* eZemString */      (kFromNumber & ~Types({eZemHalfFloat, eZemFloat, eZemVector2, eZemVector3})) |
                              Types({eZemDateTime, eZemURI, eZemStringList}),
    /* eZemTime */        Types({eZemDouble, eZemString, eZemTime, eZemBlob}),
    /* eZemReference */   0,
    /* eZemBlob */        Types({eZemString, eZemBlob}),
    /* eZemDistance */    Types({eZemHalfFloat, eZemFloat, eZemDouble, eZemString, eZemDistance}),
    /* eZemDateTime */    Types({eZemString, eZemDateTime}),
    /* eZemURI */         Types({eZemString, eZemURI, eZemStringList}),
    /* eZemStringList */  Types({eZemString, eZemStringList}),
    /* eZemColor3List */  Types({eZemString, eZemColor3List}),
    /* eZemColor4List */  Types({eZemString, eZemColor4List}),
    /* eZemScalarList */  Types({eZemString, eZemScalarList}),
    /* eZemIntegerList */ Types({eZemString, eZemIntegerList}),
};
// clang-format on

template <class T>
const T& As(const void* value)
{
    return *static_cast<const T*>(value);
}

template <class T>
T& As(void* value)
{
    return *static_cast<T*>(value);
}

/// Reads a number with `memcpy`. `value` can also point to an enumeration, or to a class with the same memory
/// layout, and reading these through a `T*` would be undefined behavior.
template <class T>
T Load(const void* value)
{
    T number;
    std::memcpy(&number, value, sizeof number);
    return number;
}

template <class T>
bool Store(void* dst, T number)
{
    std::memcpy(dst, &number, sizeof number);
    return true;
}

/// Truncates a number toward zero. Returns the lowest or highest `T` if the number is out of range, and 0 for
/// NaN.
template <class T>
T ToInteger(double value)
{
    constexpr double kEnd = T(1) << (sizeof(T) * 8 - 2);
    if (value >= 2 * kEnd) return std::numeric_limits<T>::max();
    if (value <= -2 * kEnd) return std::numeric_limits<T>::min();
    return value == value ? T(value) : T(0);
}

KString ToText(double value)
{
    return KString(value);
}

template <class T, class = std::enable_if_t<std::is_integral_v<T>>>
KString ToText(T value)
{
    return std::to_string(value).c_str();
}

/// Converts a number to a floating-point type, a vector or a string. Returns false for other types.
bool CopyReal(void* dst, EZemType dstType, double value)
{
    switch (dstType) {
        case eZemHalfFloat:
            As<zemHalfFloat>(dst) = zemHalfFloat(float(value));
            return true;
        case eZemFloat:
            return Store(dst, float(value));
        case eZemDouble:
            return Store(dst, value);
        case eZemVector2:
            As<zemVectorTemplate2<double>>(dst) = value;
            return true;
        case eZemVector3:
            As<zemVectorTemplate3<double>>(dst) = value;
            return true;
        case eZemString:
            As<KString>(dst) = ToText(value);
            return true;
        default:
            return false;
    }
}

/// Converts an integer to another type. Conversions to integers and strings don't use a `double` in between,
/// which would lose digits of large numbers.
template <class T>
bool CopyInteger(void* dst, EZemType dstType, T value)
{
    switch (dstType) {
        case eZemByte:
        case eZemUByte:
            return Store(dst, uint8_t(value));
        case eZemShort:
        case eZemUShort:
            return Store(dst, uint16_t(value));
        case eZemUInteger:
        case eZemInteger:
        case eZemEnum:
            return Store(dst, uint32_t(value));
        case eZemLongLong:
        case eZemULongLong:
            return Store(dst, uint64_t(value));
        case eZemBool:
            return Store(dst, value != 0);
        case eZemHalfFloat:
            As<zemHalfFloat>(dst) = zemHalfFloat(float(value));
            return true;
        case eZemFloat:
            return Store(dst, float(value));
        case eZemString:
            As<KString>(dst) = ToText(value);
            return true;
        default:
            return CopyReal(dst, dstType, double(value));
    }
}

bool CopyFloating(void* dst, EZemType dstType, double value)
{
    switch (dstType) {
        case eZemByte:
        case eZemUByte:
            return Store(dst, uint8_t(ToInteger<int32_t>(value)));
        case eZemShort:
        case eZemUShort:
            return Store(dst, uint16_t(ToInteger<int32_t>(value)));
        case eZemInteger:
        case eZemEnum:
            return Store(dst, ToInteger<int32_t>(value));
        case eZemUInteger:
            return Store(dst, uint32_t(ToInteger<int64_t>(value)));
        case eZemLongLong:
            return Store(dst, ToInteger<int64_t>(value));
        case eZemULongLong:
            if (value >= 0x1p63) return Store(dst, value < 0x1p64 ? uint64_t(value) : UINT64_MAX);
            return Store(dst, uint64_t(ToInteger<int64_t>(value)));
        case eZemBool:
            return Store(dst, value != 0.0);
        default:
            return CopyReal(dst, dstType, value);
    }
}

void AppendNumbers(KString& text, const double* numbers, int count)
{
    for (int i = 0; i < count; i++) {
        if (i > 0) text += ',';
        text += numbers[i];
    }
}

bool CopyVector(void* dst, EZemType dstType, const double* numbers, int count)
{
    if (dstType == eZemDouble) return Store(dst, numbers[0]);
    if (dstType == eZemString) {
        KString text;
        AppendNumbers(text, numbers, count);
        As<KString>(dst).Swap(text);
        return true;
    }
    // All other conversions are between vectors of three and four numbers. They copy three numbers. If `dst`
    // has a fourth number, it keeps its value.
    std::memcpy(dst, numbers, 3 * sizeof(double));
    return true;
}

template <class T>
bool Parse(void* dst, const KString& text)
{
    T value{};
    zemCopyStr(value, text);
    return Store(dst, value);
}

bool CopyText(void* dst, EZemType dstType, const KString& text)
{
    switch (dstType) {
        case eZemByte:
        case eZemUByte:
            return Parse<unsigned char>(dst, text);
        case eZemShort:
        case eZemUShort:
            return Parse<unsigned short>(dst, text);
        case eZemInteger:
        case eZemEnum:
            return Parse<int>(dst, text);
        case eZemUInteger:
            return Parse<unsigned int>(dst, text);
        case eZemLongLong:
            return Parse<int64_t>(dst, text);
        case eZemULongLong:
            return Parse<uint64_t>(dst, text);
        case eZemBool:
            return Parse<bool>(dst, text);
        case eZemDouble:
            return Parse<double>(dst, text);
        case eZemBlob:
            if (text.GetLen() > size_t(INT_MAX)) return false;
            As<zemBlob>(dst).Assign(text.Buffer(), int(text.GetLen()));
            return true;
        case eZemDateTime:
            return As<zemDateTime>(dst).fromString(text);
        case eZemURI:
            As<zemURI>(dst).SetByFileName(text);
            return true;
        case eZemStringList:
            ForEachToken(text, ':', [&](const KString& item) { As<zemStringList>(dst).Add(item); });
            return true;
        default:
            return false;
    }
}

/// Appends the items of `list` to `text`, with a ":" before each item.
template <class List, class Appender>
bool AppendList(KString& text, const List& list, Appender&& append)
{
    for (size_t i = 0; i < list.Size(); i++) {
        text += ':';
        append(list.Get(i));
    }
    return true;
}

/// Converts a time, blob, distance, date, URI or list to a string.
bool CopyToText(KString& text, const void* src, EZemType srcType)
{
    const auto append = [&](const auto& item) { text += item; };
    switch (srcType) {
        case eZemTime: {
            char time[64];
            text = As<KTime>(src).GetTimeString(time, 5);
            return true;
        }
        case eZemBlob:
            text = "<blob>";
            return true;
        case eZemDistance: {
            const zemDistance& distance = As<zemDistance>(src);
            text = ToText(distance.value()) + " " + distance.unitName();
            return true;
        }
        case eZemDateTime:
            text = As<zemDateTime>(src).toString();
            return true;
        case eZemURI:
            text = As<zemURI>(src).ConvertToFileName();
            return true;
        case eZemStringList:
            return AppendList(text, As<zemStringList>(src), append);
        case eZemColor3List:
            return zemColor3ListToString(text, As<zemColor3List>(src));
        case eZemColor4List:
            return zemColor4ListToString(text, As<zemColor4List>(src));
        case eZemScalarList:
            return AppendList(text, As<zemScalarList>(src), append);
        case eZemIntegerList:
            return AppendList(text, As<zemIntegerList>(src), append);
        default:
            return false;
    }
}

}  // namespace

bool zemCopy(void* dst, EZemType dstType, const void* src, EZemType srcType)
{
    if (srcType < 0 || srcType >= eZemTypeCount || dstType < 0 || dstType >= eZemTypeCount) return false;
    if (!(kDestinations[srcType] & (1u << dstType))) return false;

    if (srcType == dstType)
        return VisitValueType(srcType, [&](auto tag) {
            using T = typename decltype(tag)::Type;
            if constexpr (std::is_trivially_copyable_v<T>)
                std::memmove(dst, src, sizeof(T));
            else
                As<T>(dst) = As<T>(src);
        });
    if (dstType == eZemBlob && srcType != eZemString) {
        As<zemBlob>(dst).Assign(src, int(zemGetSize(srcType)));
        return true;
    }

    switch (srcType) {
        case eZemByte:
            return CopyInteger(dst, dstType, Load<int8_t>(src));
        case eZemUByte:
            return CopyInteger(dst, dstType, Load<uint8_t>(src));
        case eZemShort:
            return CopyInteger(dst, dstType, Load<int16_t>(src));
        case eZemUShort:
            return CopyInteger(dst, dstType, Load<uint16_t>(src));
        case eZemInteger:
        case eZemEnum:
            return CopyInteger(dst, dstType, Load<int32_t>(src));
        case eZemUInteger:
            return CopyInteger(dst, dstType, Load<uint32_t>(src));
        case eZemLongLong:
            return CopyInteger(dst, dstType, Load<int64_t>(src));
        case eZemULongLong:
            return CopyInteger(dst, dstType, Load<uint64_t>(src));
        case eZemBool:
            if (dstType != eZemString) return CopyInteger(dst, dstType, Load<uint8_t>(src));
            As<KString>(dst) = Load<uint8_t>(src) ? "true" : "false";
            return true;

        case eZemHalfFloat:
            return CopyReal(dst, dstType, As<zemHalfFloat>(src).value());
        case eZemFloat:
            return CopyFloating(dst, dstType, Load<float>(src));
        case eZemDouble:
            return CopyFloating(dst, dstType, Load<double>(src));

        case eZemVector2:
            return CopyVector(dst, dstType, static_cast<const double*>(src), 2);
        case eZemVector3:
            return CopyVector(dst, dstType, static_cast<const double*>(src), 3);
        case eZemVector4:
            return CopyVector(dst, dstType, static_cast<const double*>(src), 4);
        case eZemMatrix:
            return CopyVector(dst, dstType, static_cast<const double*>(src), 16);

        case eZemString:
            return CopyText(dst, dstType, As<KString>(src));
        case eZemTime:
            if (dstType == eZemDouble) return Store(dst, As<KTime>(src).GetSecondDouble());
            break;
        case eZemDistance:
            if (dstType != eZemString) return CopyReal(dst, dstType, As<zemDistance>(src).internalValue());
            break;
        case eZemURI:
            if (dstType == eZemStringList) {
                const zemURI& uri = As<zemURI>(src);
                for (size_t i = 0; i < uri.GetNumberOfURIs(); i++) As<zemStringList>(dst).Add(uri.GetURI(i));
                return true;
            }
            break;
        default:
            break;
    }
    return dstType == eZemString && CopyToText(As<KString>(dst), src, srcType);
}

bool zemIsEqual(const void* a, const void* b, EZemType type)
{
    if (type == eZemReference) return false;
    bool equal = false;
    VisitValueType(type, [&](auto tag) {
        using T = typename decltype(tag)::Type;
        equal = As<T>(a) == As<T>(b);
    });
    return equal;
}

bool zemColor3ListToString(KString& text, const zemColor3List& list)
{
    return AppendList(text, list,
                      [&](const zemVectorTemplate3<double>& color) { AppendNumbers(text, color, 3); });
}

bool zemColor4ListToString(KString& text, const zemColor4List& list)
{
    return AppendList(text, list,
                      [&](const zemVectorTemplate4<double>& color) { AppendNumbers(text, color, 4); });
}

}  // namespace zemsdk_vq_infra
