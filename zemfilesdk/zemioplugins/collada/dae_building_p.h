#pragma once

#include <string>

#include <libxml/tree.h>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/string_list.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/math/affine_matrix.h"
#include "zemfilesdk/math/color.h"
#include "zemfilesdk/math/matrix.h"
#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

// Creates the XML elements of Collada files. Functions that add an element return it.
//
// Texts and attribute values can contain any bytes: markup characters are escaped, invalid control characters
// are removed, and bytes that aren't valid UTF-8 are interpreted as Latin-1. The functions throw
// `std::bad_alloc` if memory runs out, and `std::length_error` if a text would be too long to be read again.

constexpr int kDaeDigits = 7;
/// Significant digits of matrices, angles and scalings. Other numbers have fewer digits, but here even a
/// small error moves distant points visibly.
constexpr int kDaeMatrixDigits = 12;

/// Formats the number with `FormatDigits`. Returns "INF", "-INF" or "NaN" if it isn't finite, as XML schemas
/// require.
ZEMSDK_API std::string DaeFormat(double value, int digits = kDaeDigits);

/// Creates an element without a parent. The caller adds it to a parent or frees it.
ZEMSDK_API xmlNode* DaeNewElement(const char* name);
ZEMSDK_API xmlNode* DaeAddElement(xmlNode* parent, const char* name, const char* text = nullptr);
/// Adds an element that contains the number, formatted with `DaeFormat`.
ZEMSDK_API xmlNode* DaeAddElement(xmlNode* parent, const char* name, double value);
ZEMSDK_API void DaeAddAttribute(xmlNode* element, const char* name, const char* value);
ZEMSDK_API void DaeAddAttribute(xmlNode* element, const char* name, int value);
/// Adds an attribute that refers to the element with this id. Its value is "#" followed by the id.
ZEMSDK_API void DaeAddReference(xmlNode* element, const char* name, const char* id);

/// Writes numbers as the text of an element, separated by spaces or line feeds.
///
/// Meshes have millions of numbers, so they are written directly into the memory of the document, without a
/// temporary string.
class ZEMSDK_API KDaeNumbers {
public:
    /// `element` must not contain any text yet.
    explicit KDaeNumbers(xmlNode* element) : mElement(element) {}
    KDaeNumbers(const KDaeNumbers&) = delete;
    KDaeNumbers& operator=(const KDaeNumbers&) = delete;
    ~KDaeNumbers();

    void Add(int number);
    void Add(double number, int digits = kDaeDigits);
    void EndLine() { Append("\n", 1); }
    /// Whether the text has room for `count` more integers, whatever their values. The length of the text is
    /// limited, because libxml2 can't read longer texts.
    bool HasRoomFor(size_t count) const;

private:
    /// Appends a number or a line feed. Adds a space between two numbers.
    void Append(const char* text, size_t length);

    xmlNode* mElement;
    xmlNode* mNode = nullptr;
    size_t mLength = 0;
    size_t mCapacity = 0;
};

/// Adds an `input` element. Omits the attributes `offset` and `set` if they are -1, and `source` if
/// `sourceId` is null.
ZEMSDK_API xmlNode* DaeAddInput(xmlNode* parent, const char* semantic, const char* sourceId, int offset = -1,
                                int set = -1);

// The `DaeAdd...Array` functions add an array of values to a source. The attribute `count` is the number of
// single values, not of vectors or colors.

/// Adds an element with the name that `DaeArrayElementName` returns for `type`. For an unknown type, adds an
/// element `array` with the attribute `type`.
ZEMSDK_API xmlNode* DaeAddArray(xmlNode* parent, const char* type, const char* text, const char* id,
                                int count);
ZEMSDK_API xmlNode* DaeAddFloatArray(xmlNode* parent, const char* arrayId,
                                     const KArrayTemplate<double>& values, int digits = kDaeDigits);
ZEMSDK_API xmlNode* DaeAddFloatArray2(xmlNode* parent, const char* arrayId,
                                      const KArrayTemplate<KZemVector2>& vectors);
/// Writes the first three components of each vector.
ZEMSDK_API xmlNode* DaeAddFloatArray3(xmlNode* parent, const char* arrayId,
                                      const KArrayTemplate<KZemVector4>& vectors);
ZEMSDK_API xmlNode* DaeAddFloatArray4(xmlNode* parent, const char* arrayId,
                                      const KArrayTemplate<KZemColor>& colors);
ZEMSDK_API xmlNode* DaeAddNameArray(xmlNode* parent, const char* arrayId, const KStringList& names);

/// Adds an `accessor` element with one parameter. Omits the attribute `stride` if it is 1, and the name of
/// the parameter if it is empty or null.
ZEMSDK_API xmlNode* DaeAddAccessor(xmlNode* technique, const char* sourceRef, int count, int stride,
                                   const char* paramName, const char* paramType);

// The `DaeAdd...Source` functions add a source with its array and accessor. The id of the array is the id of
// the source followed by "-array".

ZEMSDK_API xmlNode* DaeAddVector2Source(xmlNode* parent, const char* id, const KZemVector2* vectors,
                                        int count);
ZEMSDK_API xmlNode* DaeAddVector2Source(xmlNode* parent, const char* id,
                                        const KArrayTemplate<KZemVector2>& vectors);
/// Adds the ends of the Bezier handles of a curve. Each point consists of a time and a value.
ZEMSDK_API xmlNode* DaeAddPointSource(xmlNode* parent, const char* id,
                                      const KArrayTemplate<KZemVector2>& points);
ZEMSDK_API xmlNode* DaeAddVector3Source(xmlNode* parent, const char* id, const KZemVector4* vectors,
                                        int count);
ZEMSDK_API xmlNode* DaeAddVector3Source(xmlNode* parent, const char* id,
                                        const KArrayTemplate<KZemVector4>& vectors);
ZEMSDK_API xmlNode* DaeAddColorSource(xmlNode* parent, const char* id,
                                      const KArrayTemplate<KZemColor>& colors);
/// Writes the matrices row by row, without transposing them.
ZEMSDK_API xmlNode* DaeAddMatrixSource(xmlNode* parent, const char* id,
                                       const KArrayTemplate<KZemMatrix>& matrices);
/// Writes the transposed matrices, since Collada has the translation in the last column instead of the last
/// row.
ZEMSDK_API xmlNode* DaeAddXMatrixSource(xmlNode* parent, const char* id,
                                        const KArrayTemplate<KZemXMatrix>& matrices);
/// Adds names with one accessor. The accessor is in the element `technique_common` if `common` is true,
/// otherwise in a `technique` element with the profile `kDaeOwnProfile`.
ZEMSDK_API xmlNode* DaeAddNameSource(xmlNode* parent, const char* id, const KStringList& names,
                                     const char* paramType, bool common);
/// Adds numbers with an accessor for each parameter, or with a single accessor if `paramNames` is empty.
/// `common` selects the element for the accessors, as in `DaeAddNameSource`.
ZEMSDK_API xmlNode* DaeAddFloatSource(xmlNode* parent, const char* id, const KStringList& paramNames,
                                      const KArrayTemplate<double>& values, bool common);

/// Returns the 16 numbers of the transposed matrix, followed by a line feed.
ZEMSDK_API KString DaeMatrixText(const KZemXMatrix& matrix);

// `DaeAddColor` and `DaeAddFloat` add a parameter of an effect. Its value is in a nested element:
// `<diffuse><color>1 0 0 1</color></diffuse>`.

ZEMSDK_API xmlNode* DaeAddColor(xmlNode* parent, const char* name, const double* rgb);
ZEMSDK_API xmlNode* DaeAddFloat(xmlNode* parent, const char* name, double value);

}  // namespace zemsdk_vq_infra
