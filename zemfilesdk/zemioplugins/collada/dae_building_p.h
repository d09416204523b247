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

// How the Collada writer puts elements together. Each function answers the element that it made. Texts and
// attributes may hold anything: markup is escaped, control characters are left out, and bytes that are no
// UTF-8 count as Latin-1. Memory that runs out throws; a text that is too long to be read again is a
// `std::length_error`.

constexpr int kDaeDigits = 7;
/// Matrices, angles and scalings: they also move what lies far away.
constexpr int kDaeMatrixDigits = 12;

/// As `FormatDigits` has it, and the words that schemas have for what isn't finite.
ZEMSDK_API std::string DaeFormat(double value, int digits = kDaeDigits);

/// An element without a parent, which the caller adds to one or frees.
ZEMSDK_API xmlNode* DaeNewElement(const char* name);
ZEMSDK_API xmlNode* DaeAddElement(xmlNode* parent, const char* name, const char* text = nullptr);
/// As `DaeFormat` has it.
ZEMSDK_API xmlNode* DaeAddElement(xmlNode* parent, const char* name, double value);
ZEMSDK_API void DaeAddAttribute(xmlNode* element, const char* name, const char* value);
ZEMSDK_API void DaeAddAttribute(xmlNode* element, const char* name, int value);
/// "#" and the id.
ZEMSDK_API void DaeAddReference(xmlNode* element, const char* name, const char* id);

/// The text of an element that is nothing but numbers, with blanks or line feeds between them. Meshes have
/// millions of those, so the text grows where the document keeps it.
class ZEMSDK_API KDaeNumbers {
public:
    /// The element has no text yet, and gets one with the first number.
    explicit KDaeNumbers(xmlNode* element) : mElement(element) {}
    KDaeNumbers(const KDaeNumbers&) = delete;
    KDaeNumbers& operator=(const KDaeNumbers&) = delete;
    ~KDaeNumbers();

    void Add(int number);
    void Add(double number, int digits = kDaeDigits);
    void EndLine() { Append("\n", 1); }
    /// Whether so many more whole numbers are sure to fit into a text that can be read again.
    bool HasRoomFor(size_t count) const;

private:
    /// Behind a blank where a number follows another.
    void Append(const char* text, size_t length);

    xmlNode* mElement;
    xmlNode* mNode = nullptr;
    size_t mLength = 0;
    size_t mRoom = 0;
};

/// Offset and set are left out when they are -1, the source when it is null.
ZEMSDK_API xmlNode* DaeAddInput(xmlNode* parent, const char* semantic, const char* sourceId, int offset = -1,
                                int set = -1);

// The arrays of a source. The count is that of single values.

/// The types are those of `DaeArrayElementName`.
ZEMSDK_API xmlNode* DaeAddArray(xmlNode* parent, const char* type, const char* text, const char* id,
                                int count);
ZEMSDK_API xmlNode* DaeAddFloatArray(xmlNode* parent, const char* arrayId,
                                     const KArrayTemplate<double>& values, int digits = kDaeDigits);
ZEMSDK_API xmlNode* DaeAddFloatArray2(xmlNode* parent, const char* arrayId,
                                      const KArrayTemplate<KZemVector2>& vectors);
/// Without the fourth components.
ZEMSDK_API xmlNode* DaeAddFloatArray3(xmlNode* parent, const char* arrayId,
                                      const KArrayTemplate<KZemVector4>& vectors);
ZEMSDK_API xmlNode* DaeAddFloatArray4(xmlNode* parent, const char* arrayId,
                                      const KArrayTemplate<KZemColor>& colors);
ZEMSDK_API xmlNode* DaeAddNameArray(xmlNode* parent, const char* arrayId, const KStringList& names);

/// A stride of 1 and an empty name are left out.
ZEMSDK_API xmlNode* DaeAddAccessor(xmlNode* technique, const char* sourceRef, int count, int stride,
                                   const char* paramName, const char* paramType);

// Sources. Their array has the id of the source and "-array".

ZEMSDK_API xmlNode* DaeAddVector2Source(xmlNode* parent, const char* id, const KZemVector2* vectors,
                                        int count);
ZEMSDK_API xmlNode* DaeAddVector2Source(xmlNode* parent, const char* id,
                                        const KArrayTemplate<KZemVector2>& vectors);
/// Of handles of curves: a time and a value for each.
ZEMSDK_API xmlNode* DaeAddPointSource(xmlNode* parent, const char* id,
                                      const KArrayTemplate<KZemVector2>& points);
ZEMSDK_API xmlNode* DaeAddVector3Source(xmlNode* parent, const char* id, const KZemVector4* vectors,
                                        int count);
ZEMSDK_API xmlNode* DaeAddVector3Source(xmlNode* parent, const char* id,
                                        const KArrayTemplate<KZemVector4>& vectors);
ZEMSDK_API xmlNode* DaeAddColorSource(xmlNode* parent, const char* id,
                                      const KArrayTemplate<KZemColor>& colors);
/// Row by row, as they are stored.
ZEMSDK_API xmlNode* DaeAddMatrixSource(xmlNode* parent, const char* id,
                                       const KArrayTemplate<KZemMatrix>& matrices);
/// Transposed, as the format has transforms.
ZEMSDK_API xmlNode* DaeAddXMatrixSource(xmlNode* parent, const char* id,
                                        const KArrayTemplate<KZemXMatrix>& matrices);
/// In the common technique or in that of the library's own profile.
ZEMSDK_API xmlNode* DaeAddNameSource(xmlNode* parent, const char* id, const KStringList& names,
                                     const char* paramType, bool common);
/// With one accessor for each parameter, or one without a name when there are none.
ZEMSDK_API xmlNode* DaeAddFloatSource(xmlNode* parent, const char* id, const KStringList& paramNames,
                                      const KArrayTemplate<double>& values, bool common);

/// Transposed, and ended by a line feed.
ZEMSDK_API KString DaeMatrixText(const KZemXMatrix& matrix);

// A parameter of an effect: an element that holds the value in one of its own.

ZEMSDK_API xmlNode* DaeAddColor(xmlNode* parent, const char* name, const double* rgb);
ZEMSDK_API xmlNode* DaeAddFloat(xmlNode* parent, const char* name, double value);

}  // namespace zemsdk_vq_infra
