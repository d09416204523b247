#pragma once

// The records of single layer elements. The layers that they belong to are written and read in
// `layer_records.cpp`.

#include "zemfilesdk/geometry/layer.h"
#include "zemfilesdk/zemioplugins/native/layer_arrays_p.h"

namespace zemsdk_vq_infra::native {

using EType = KElement::ELayerElementType;

struct KKind;

/// What an element's record holds after its name and its modes, in both directions.
struct KBody {
    /// For a record, with its block open when it has one. Null when the record gives no element.
    KElement* (*mCreate)(KZem& file, KZemGeometry& geometry, bool hasBlock);
    void (*mWrite)(const KArrayWriter& out, const KKind& kind, const KElement& element);
    void (*mRead)(KZem& file, const KKind& kind, KElement& element, int version);
};

/// A slot of a layer, as files know it.
struct KKind {
    const char* mRecord;
    EType mType;
    bool mIsUV;
    const KBody& mBody;
    const char* mValues;
    const char* mIndices;

    bool IsTexture() const { return mType >= KElement::eDiffuseTextures && !mIsUV; }
    bool IsCrease() const { return mType == KElement::eEdgeCrease || mType == KElement::eVertexCrease; }
    /// Materials and textures: every geometry has them written, and an entry alone makes one.
    bool IsShading() const { return mType == KElement::eMaterial || IsTexture(); }
    KElement* Find(KZemLayer& layer) const { return layer.GetLayerElementOfType(mType, mIsUV); }
};

extern const KBody kNormals, kBinormals, kTangents, kGroups, kColors, kUVs, kSmoothing, kUserData,
    kVisibility, kCreases, kMaterials, kTextures;

bool GetsRecord(const KArrayWriter& out, const KKind& kind, const KElement& element);

/// User data with a field that has no values.
bool IsSkippedByReaders(const KKind& kind, const KElement& element);

void WriteElement(const KArrayWriter& out, const KKind& kind, KZemGeometry& geometry, const KElement& element,
                  int typedIndex);

/// What the block of a record tells of an element that `mCreate` has made.
void ReadElement(KZem& file, const KKind& kind, KElement& element);

}  // namespace zemsdk_vq_infra::native
