#pragma once

#include <algorithm>
#include <string_view>

#include "zemfilesdk/property/value_types.h"

namespace zemsdk_vq_infra {

template <class T>
struct ValueTag {
    using Type = T;
};

/// Calls `visit` with a `ValueTag` of the C++ type that stores values of the given type. Returns false for
/// `eZemNone` and invalid types.
///
/// For `eZemBool`, the C++ type is `unsigned char`, because other code could have set the byte to a value
/// other than 0 or 1. Reading such a byte as a `bool` is undefined behavior.
template <class Visitor>
bool VisitValueType(EZemType type, Visitor&& visit)
{
    switch (type) {
        case eZemByte:
            visit(ValueTag<signed char>());
            return true;
        case eZemUByte:
        case eZemBool:
        case eZemReference:
            visit(ValueTag<unsigned char>());
            return true;
        case eZemShort:
            visit(ValueTag<short>());
            return true;
        case eZemUShort:
            visit(ValueTag<unsigned short>());
            return true;
        case eZemUInteger:
            visit(ValueTag<unsigned int>());
            return true;
        case eZemLongLong:
            visit(ValueTag<int64_t>());
            return true;
        case eZemULongLong:
            visit(ValueTag<uint64_t>());
            return true;
        case eZemHalfFloat:
            visit(ValueTag<zemHalfFloat>());
            return true;
        case eZemInteger:
        case eZemEnum:
            visit(ValueTag<int>());
            return true;
        case eZemFloat:
            visit(ValueTag<float>());
            return true;
        case eZemDouble:
            visit(ValueTag<double>());
            return true;
        case eZemVector2:
            visit(ValueTag<zemVectorTemplate2<double>>());
            return true;
        case eZemVector3:
            visit(ValueTag<zemVectorTemplate3<double>>());
            return true;
        case eZemVector4:
            visit(ValueTag<zemVectorTemplate4<double>>());
            return true;
        case eZemMatrix:
            visit(ValueTag<zemVectorTemplate4<zemVectorTemplate4<double>>>());
            return true;
        case eZemString:
            visit(ValueTag<KString>());
            return true;
        case eZemTime:
            visit(ValueTag<KTime>());
            return true;
        case eZemBlob:
            visit(ValueTag<zemBlob>());
            return true;
        case eZemDistance:
            visit(ValueTag<zemDistance>());
            return true;
        case eZemDateTime:
            visit(ValueTag<zemDateTime>());
            return true;
        case eZemURI:
            visit(ValueTag<zemURI>());
            return true;
        case eZemStringList:
            visit(ValueTag<zemStringList>());
            return true;
        case eZemColor3List:
            visit(ValueTag<zemColor3List>());
            return true;
        case eZemColor4List:
            visit(ValueTag<zemColor4List>());
            return true;
        case eZemScalarList:
            visit(ValueTag<zemScalarList>());
            return true;
        case eZemIntegerList:
            visit(ValueTag<zemIntegerList>());
            return true;
        case eZemNone:
        case eZemTypeCount:
            break;
    }
    return false;
}

/// Splits the string at each `separator`, and calls `take` with each part that isn't empty.
template <class Taker>
void ForEachToken(const KString& text, char separator, Taker&& take)
{
    std::string_view rest(text.Buffer(), text.GetLen());
    while (!rest.empty()) {
        const size_t end = std::min(rest.find(separator), rest.size());
        if (end > 0) take(KString(rest.data(), end));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
}

}  // namespace zemsdk_vq_infra
