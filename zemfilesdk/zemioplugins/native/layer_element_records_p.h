#pragma once

// Reads and writes the records of layer elements. `layer_records.cpp` reads and writes the layers that
// contain these elements.

#include "zemfilesdk/geometry/layer.h"
#include "zemfilesdk/zemioplugins/native/layer_arrays_p.h"

namespace zemsdk_vq_infra::native {

using EType = KElement::ELayerElementType;

struct KKind;

/// The functions that create, write and read one kind of layer element. `WriteElement` and `ReadElement`
/// process the name, the mapping mode and the reference mode before they call `mWrite` or `mRead`.
struct KBody {
    /// Creates an element for the open record. `hasBlock` is true if the record has a block, which is then
    /// open. For user data, returns null if the record has no block or contains an unsupported data type.
    KElement* (*mCreate)(KZem& file, KZemGeometry& geometry, bool hasBlock);
    void (*mWrite)(const KArrayWriter& out, const KKind& kind, const KElement& element);
    void (*mRead)(KZem& file, const KKind& kind, KElement& element, int version);
};

/// Describes how files store the layer elements of one slot.
struct KKind {
    const char* mRecord;
    EType mType;
    bool mIsUV;
    const KBody& mBody;
    const char* mValues;
    const char* mIndices;

    bool IsTexture() const { return mType >= KElement::eDiffuseTextures && !mIsUV; }
    bool IsCrease() const { return mType == KElement::eEdgeCrease || mType == KElement::eVertexCrease; }
    /// Whether the slot contains materials or textures. Files contain these for every geometry, but other
    /// layer elements only for meshes. If a layer refers to materials or textures without a record, the
    /// reader creates the element.
    bool IsShading() const { return mType == KElement::eMaterial || IsTexture(); }
    KElement* Find(KZemLayer& layer) const { return layer.GetLayerElementOfType(mType, mIsUV); }
};

extern const KBody kNormals, kBinormals, kTangents, kGroups, kColors, kUVs, kSmoothing, kUserData,
    kVisibility, kCreases, kMaterials, kTextures;

bool GetsRecord(const KArrayWriter& out, const KKind& kind, const KElement& element);

/// Whether readers ignore the element's record, because it is user data with a field of an unsupported type.
bool IsSkippedByReaders(const KKind& kind, const KElement& element);

void WriteElement(const KArrayWriter& out, const KKind& kind, KZemGeometry& geometry, const KElement& element,
                  int typedIndex);

/// Reads the open block of a record into an element that `mCreate` has returned.
void ReadElement(KZem& file, const KKind& kind, KElement& element);

}  // namespace zemsdk_vq_infra::native
