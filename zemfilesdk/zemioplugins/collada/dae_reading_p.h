#pragma once

#include <string>

#include <libxml/tree.h>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/math/affine_matrix.h"
#include "zemfilesdk/math/color.h"
#include "zemfilesdk/math/vector.h"
#include "zemfilesdk/scene/axis_system.h"

namespace zemsdk_vq_infra {

// Reads the XML elements of Collada files. Names are case-sensitive. An element can be null: it then has no
// name, text, attributes or children.

/// Profile of the `technique` elements with data that is specific to this library.
constexpr const char* kDaeOwnProfile = "TOVI";
/// Name of the light that contains the ambient color of a scene.
constexpr const char* kDaeAmbientName = "SceneAmbientMesh";
/// Name of an element in the `extra` data of a `node`. It contains "FALSE" if the node is written as a joint,
/// although it isn't a skeleton in the scene. Other programs expect a joint wherever a skin follows a node.
constexpr const char* kDaeBone = "bone";
/// Name of an element in the `extra` data of a `node`. It contains "TRUE" if the writer has added the node
/// only for other programs. The reader ignores such nodes.
constexpr const char* kDaeFiller = "filler";

/// Returns the axes of a Collada file. The file specifies only the up axis, and is always right-handed.
ZEMSDK_API KZemAxisSystem DaeGetAxes(KZemAxisSystem::eUpVector up);

/// An array that owns the objects to which it points, and deletes them.
template <class T>
class KDaeOwnedArray : public KArrayTemplate<T*> {
public:
    KDaeOwnedArray() = default;
    KDaeOwnedArray(const KDaeOwnedArray&) = delete;
    KDaeOwnedArray& operator=(const KDaeOwnedArray&) = delete;
    ~KDaeOwnedArray() { KDeleteArrayElements(*this); }
};

/// Owns the strings that `DaeParseTokens` and `DaeReadNameSource` create.
using KDaeNames = KDaeOwnedArray<KString>;

/// The attribute `url` of an element such as `instance_geometry`, which refers to another element.
struct ColladaUrl {
    KString url;
    /// The part after the first "#", which is the id of the other element. Empty if there is no "#".
    KString fragment;
};

/// The child elements of an element, without text and comments. Supports range-based loops:
/// `for (xmlNode* child : DaeChildren(parent))`.
class DaeChildren {
public:
    class Iterator {
    public:
        explicit Iterator(xmlNode* node) : mNode(node) {}
        xmlNode* operator*() const { return mNode; }
        Iterator& operator++()
        {
            mNode = xmlNextElementSibling(mNode);
            return *this;
        }
        bool operator!=(const Iterator& other) const { return mNode != other.mNode; }

    private:
        xmlNode* mNode;
    };

    explicit DaeChildren(xmlNode* parent) : mFirst(xmlFirstElementChild(parent)) {}
    Iterator begin() const { return Iterator(mFirst); }
    Iterator end() const { return Iterator(nullptr); }

private:
    xmlNode* mFirst;
};

ZEMSDK_API const char* DaeGetName(xmlNode* element);
ZEMSDK_API bool DaeIsNamed(xmlNode* element, const char* name);

/// Returns the text of the element and its descendants.
ZEMSDK_API KString DaeGetContent(xmlNode* element);
ZEMSDK_API KString DaeGetAttribute(xmlNode* element, const char* name);
/// Returns the id in a reference such as "#mesh" or "file.dae#mesh": the part after the first "#". Returns
/// the whole reference if it has no "#".
ZEMSDK_API KString DaeGetId(const KString& reference);
/// Returns the id in an attribute that refers to another element.
ZEMSDK_API KString DaeGetReference(xmlNode* element, const char* name);
ZEMSDK_API int DaeGetOffsetAttribute(xmlNode* element);
ZEMSDK_API ColladaUrl DaeGetUrl(xmlNode* element);
/// Decodes the percent codes of a URL: "a%20b" becomes "a b".
ZEMSDK_API std::string DaeDecodePercentCodes(const std::string& text);

// Functions that search the child elements. They return the first match, or null if there is none.

ZEMSDK_API xmlNode* DaeFindChild(xmlNode* parent, const char* name);
/// Appends all children with this name to `children`.
ZEMSDK_API void DaeFindChildren(xmlNode* parent, const char* name, KArrayTemplate<xmlNode*>& children);
ZEMSDK_API xmlNode* DaeFindChildById(xmlNode* parent, const char* id);
ZEMSDK_API xmlNode* DaeGetTechniqueCommon(xmlNode* element);
/// Returns the first `technique` element, whatever its profile.
ZEMSDK_API xmlNode* DaeGetTechnique(xmlNode* element);
ZEMSDK_API xmlNode* DaeGetTechniqueByProfile(xmlNode* element, const char* profile);
/// Returns the accessor in the common technique of a source.
ZEMSDK_API xmlNode* DaeGetAccessor(xmlNode* source);

/// Returns the name of the array element for a type: "float_array" for "float", and "Name_array" for "name".
/// Also supports "int", "bool" and "IDREF". Returns an empty string for other types.
ZEMSDK_API KString DaeArrayElementName(const char* type);
ZEMSDK_API xmlNode* DaeFindArrayElement(xmlNode* source, const char* type);

// Functions that parse numbers. They move `cursor` to the next value, and return 0 for a missing value.

ZEMSDK_API double DaeParseDouble(const char*& cursor);
/// Reads the digits up to the next space, and ignores characters such as a decimal point: "1.5" becomes 15.
/// Limits the result to the range of `int`.
ZEMSDK_API int DaeParseInt(const char*& cursor);
ZEMSDK_API int DaeParseInt(const KString& text);
/// Returns the first three numbers of the text, with 0 as the fourth component. Returns (1, 1, 1, 0) for an
/// empty text.
ZEMSDK_API KZemVector4 DaeParseDouble3(const char* text);
/// Reads a matrix and transposes it: the translation is in the last column of the text, but in the last row
/// of `matrix`.
ZEMSDK_API void DaeParseMatrix(const char*& cursor, KZemXMatrix& matrix);

// The `DaeRead...Source` functions replace the content of the array with the values of a source.
// `DaeReadMatrixSource` appends the values instead.
//
// If a source contains more values than it declares, the functions ignore the additional ones. If it contains
// fewer, they read the existing ones and return false. They also return false if a source contains values but
// doesn't declare their number.

/// Reads all numbers, whatever the stride of the source.
ZEMSDK_API bool DaeReadFloatSource(xmlNode* source, KArrayTemplate<double>& values);
/// Reads names or, if the source has an `IDREF_array`, ids. Deletes the previous strings in `names`.
ZEMSDK_API bool DaeReadNameSource(xmlNode* source, KArrayTemplate<KString*>& names);
/// Reads the first two numbers of each item. Ignores further ones, such as a third texture coordinate.
/// Returns false if the items have only one number.
ZEMSDK_API bool DaeReadVector2Source(xmlNode* source, KArrayTemplate<KZemVector2>& vectors);
/// Reads the first three numbers of each item, and ignores further ones.
ZEMSDK_API bool DaeReadVector3Source(xmlNode* source, KArrayTemplate<KZemVector4>& vectors);
/// Reads colors with three or four components. If the accessor has no attribute `count`, returns true and
/// leaves the array unchanged.
ZEMSDK_API bool DaeReadColorSource(xmlNode* source, KArrayTemplate<KZemColor>& colors);
ZEMSDK_API bool DaeReadMatrixSource(xmlNode* source, KArrayTemplate<KZemXMatrix>& matrices);

// Functions that parse a list of values and return its length. They overwrite the existing items of the
// array, starting with the first one, and append the remaining values.

/// Appends the matrices. Existing items are kept.
ZEMSDK_API int DaeParseMatrices(const char* text, KArrayTemplate<KZemXMatrix>& matrices);
ZEMSDK_API int DaeParseInts(const char* text, KArrayTemplate<int>& values);
/// Appends the integers in the text of the element. Existing items are kept.
ZEMSDK_API int DaeReadInts(xmlNode* element, KArrayTemplate<int>& values);
ZEMSDK_API int DaeParseTokens(const char* text, KArrayTemplate<KString*>& tokens);
ZEMSDK_API int DaeParseColors4(const char* text, KArrayTemplate<KZemColor>& colors);
ZEMSDK_API int DaeParseColors3(const char* text, KArrayTemplate<KZemColor>& colors);
ZEMSDK_API int DaeParseVector2s(const char* text, KArrayTemplate<KZemVector2>& vectors, int stride);
ZEMSDK_API int DaeParseVector3s(const char* text, KArrayTemplate<KZemVector4>& vectors, int stride = 3);

// `DaeDeleteRecords` and `DaeDeleteObjects` delete all objects in the array, and then empty it.

struct ColladaCurveTarget;
ZEMSDK_API void DaeDeleteRecords(KArrayTemplate<ColladaCurveTarget*>& records);
template <class T>
void DaeDeleteObjects(KArrayTemplate<T*>& items)
{
    KDeleteArrayElements(items);
}

}  // namespace zemsdk_vq_infra
