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

// How the Collada reader takes elements apart. Names are compared exactly, and only children that are
// elements count. A null element has no name, text, attributes or children.

/// The profile under which documents keep what only this library knows.
constexpr const char* kDaeOwnProfile = "TOVI";
/// What the light is called that has the ambient colour of a scene.
constexpr const char* kDaeAmbientName = "SceneAmbientMesh";
/// Is "FALSE" in the own technique of a joint that only is one since a skin moves with it.
constexpr const char* kDaeBone = "bone";
/// Is "TRUE" in that of an element that stands for no node of the scene.
constexpr const char* kDaeFiller = "filler";

/// Documents are right-handed and name the axis that points up. What is in front follows from it.
ZEMSDK_API KZemAxisSystem DaeGetAxes(KZemAxisSystem::eUpVector up);

/// An array of objects that go with it.
template <class T>
class KDaeOwnedArray : public KArrayTemplate<T*> {
public:
    KDaeOwnedArray() = default;
    KDaeOwnedArray(const KDaeOwnedArray&) = delete;
    KDaeOwnedArray& operator=(const KDaeOwnedArray&) = delete;
    ~KDaeOwnedArray() { KDeleteArrayElements(*this); }
};

/// What `DaeParseTokens` and `DaeReadNameSource` fill.
using KDaeNames = KDaeOwnedArray<KString>;

/// The attribute "url" of an element that instances another one.
struct ColladaUrl {
    KString url;
    /// Behind the first '#'; empty without one.
    KString fragment;
};

/// The child elements, in the order of the document: `for (xmlNode* child : DaeChildren(parent))`.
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

/// The text of the element and all below it.
ZEMSDK_API KString DaeGetContent(xmlNode* element);
ZEMSDK_API KString DaeGetAttribute(xmlNode* element, const char* name);
/// What a reference to another element calls it: all behind the first '#', in front of which the name of a
/// file may stand.
ZEMSDK_API KString DaeGetId(const KString& reference);
/// The id in an attribute that is such a reference.
ZEMSDK_API KString DaeGetReference(xmlNode* element, const char* name);
ZEMSDK_API int DaeGetOffsetAttribute(xmlNode* element);
ZEMSDK_API ColladaUrl DaeGetUrl(xmlNode* element);
/// Of an address: "a%20b" is "a b".
ZEMSDK_API std::string DaeDecodePercentCodes(const std::string& text);

// Children, null where there is none. Of several the first counts.

ZEMSDK_API xmlNode* DaeFindChild(xmlNode* parent, const char* name);
/// Appends.
ZEMSDK_API void DaeFindChildren(xmlNode* parent, const char* name, KArrayTemplate<xmlNode*>& children);
ZEMSDK_API xmlNode* DaeFindChildById(xmlNode* parent, const char* id);
ZEMSDK_API xmlNode* DaeGetTechniqueCommon(xmlNode* element);
/// Whatever its profile.
ZEMSDK_API xmlNode* DaeGetTechnique(xmlNode* element);
ZEMSDK_API xmlNode* DaeGetTechniqueByProfile(xmlNode* element, const char* profile);
/// In the common technique of a source.
ZEMSDK_API xmlNode* DaeGetAccessor(xmlNode* source);

/// "float_array" for "float"; "Name_array" for "name"; also of "int", "bool" and "IDREF". Else empty.
ZEMSDK_API KString DaeArrayElementName(const char* type);
ZEMSDK_API xmlNode* DaeFindArrayElement(xmlNode* source, const char* type);

// Texts. A cursor moves to the next value, and a missing value is 0.

ZEMSDK_API double DaeParseDouble(const char*& cursor);
/// Takes all digits up to the next blank: "1.5" is 15. Saturates.
ZEMSDK_API int DaeParseInt(const char*& cursor);
/// Of an attribute, say.
ZEMSDK_API int DaeParseInt(const KString& text);
/// 1, 1, 1 for an empty text. The fourth component is 0.
ZEMSDK_API KZemVector4 DaeParseDouble3(const char* text);
/// The text has the translation in the last column, the matrix in the last row.
ZEMSDK_API void DaeParseMatrix(const char*& cursor, KZemXMatrix& matrix);

// The arrays of a source. False when there are fewer values than the source says; further ones are passed
// over. Either way the array then holds those that are there, and nothing else; matrices are appended.

/// All values, whatever the stride.
ZEMSDK_API bool DaeReadFloatSource(xmlNode* source, KArrayTemplate<double>& values);
/// Also reads references by id. Deletes the names that the array held.
ZEMSDK_API bool DaeReadNameSource(xmlNode* source, KArrayTemplate<KString*>& names);
/// The first two values of each stride.
ZEMSDK_API bool DaeReadVector2Source(xmlNode* source, KArrayTemplate<KZemVector2>& vectors);
/// The first three values of each stride.
ZEMSDK_API bool DaeReadVector3Source(xmlNode* source, KArrayTemplate<KZemVector4>& vectors);
/// Without a count the array stays, and the answer is true.
ZEMSDK_API bool DaeReadColorSource(xmlNode* source, KArrayTemplate<KZemColor>& colors);
ZEMSDK_API bool DaeReadMatrixSource(xmlNode* source, KArrayTemplate<KZemXMatrix>& matrices);

// Lists: the items of the array are overwritten, further ones appended. The answer is the number of both.

/// Only appends.
ZEMSDK_API int DaeParseMatrices(const char* text, KArrayTemplate<KZemXMatrix>& matrices);
ZEMSDK_API int DaeParseInts(const char* text, KArrayTemplate<int>& values);
/// Only appends those in the text of an element.
ZEMSDK_API int DaeReadInts(xmlNode* element, KArrayTemplate<int>& values);
ZEMSDK_API int DaeParseTokens(const char* text, KArrayTemplate<KString*>& tokens);
ZEMSDK_API int DaeParseColors4(const char* text, KArrayTemplate<KZemColor>& colors);
ZEMSDK_API int DaeParseColors3(const char* text, KArrayTemplate<KZemColor>& colors);
ZEMSDK_API int DaeParseVector2s(const char* text, KArrayTemplate<KZemVector2>& vectors, int stride);
ZEMSDK_API int DaeParseVector3s(const char* text, KArrayTemplate<KZemVector4>& vectors, int stride = 3);

// Deletes the items, the last one first, and empties the array.

struct ColladaCurveTarget;
ZEMSDK_API void DaeDeleteRecords(KArrayTemplate<ColladaCurveTarget*>& records);
template <class T>
void DaeDeleteObjects(KArrayTemplate<T*>& items)
{
    KDeleteArrayElements(items);
}

}  // namespace zemsdk_vq_infra
