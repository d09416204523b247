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
    /// Creates an element. `hasBlock` is true if the block of the element's record is open. Returns null for
    /// user data that has no block or contains an unsupported data type.
    KElement* (*mCreate)(KZem& file, KZemGeometry& geometry, bool hasBlock);
    void (*mWrite)(const KArrayWriter& out, const KKind& kind, const KElement& element);
    void (*mRead)(KZem& file, const KKind& kind, KElement& element, int version);
};

/// Describes how files store one kind of layer element, such as normals or the UVs of diffuse textures.
struct KKind {
    const char* mRecord;
    EType mType;
    bool mIsUV;
    const KBody& mBody;
    const char* mValues;
    const char* mIndices;

    bool IsTexture() const { return mType >= KElement::eDiffuseTextures && !mIsUV; }
    bool IsCrease() const { return mType == KElement::eEdgeCrease || mType == KElement::eVertexCrease; }
    /// Whether the elements contain materials or textures. `WriteLayers` writes such elements for all
    /// geometries, and other elements only for meshes.
    bool IsShading() const { return mType == KElement::eMaterial || IsTexture(); }
    KElement* Find(KZemLayer& layer) const { return layer.GetLayerElementOfType(mType, mIsUV); }
};

extern const KBody kNormals, kBinormals, kTangents, kGroups, kColors, kUVs, kSmoothing, kUserData,
    kVisibility, kCreases, kMaterials, kTextures;

bool GetsRecord(const KArrayWriter& out, const KKind& kind, const KElement& element);

/// Whether readers ignore the element, because it contains user data with a field of an unsupported type.
bool IsSkippedByReaders(const KKind& kind, const KElement& element);

void WriteElement(const KArrayWriter& out, const KKind& kind, KZemGeometry& geometry, const KElement& element,
                  int typedIndex);

/// Reads the open block of a record into `element`, which `mCreate` has created.
void ReadElement(KZem& file, const KKind& kind, KElement& element);

}  // namespace zemsdk_vq_infra::native
