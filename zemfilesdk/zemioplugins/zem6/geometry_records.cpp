// Geometry, its layers and its deformers: the steps of their records.

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/zemioplugins/native/deformer_records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

// Writing.

void KZemWriterZem6Impl::WriteMeshSmoothness(const KZemMesh& mesh)
{
    native::WriteMeshSmoothness(*mFile, mesh, *this);
}

void KZemWriterZem6Impl::WriteMeshVertices(const KZemMesh& mesh)
{
    native::WriteMeshVertices(*mFile, mesh, *this);
}

void KZemWriterZem6Impl::WriteLayerElementNormals(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, "LayerElementNormal", indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementBinormals(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, "LayerElementBinormal", indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementTangents(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, "LayerElementTangent", indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementPolygonGroups(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, "LayerElementPolygonGroup", indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementVertexColors(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, "LayerElementColor", indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementSmoothing(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, "LayerElementSmoothing", indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementUserData(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, "LayerElementUserData", indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementVisibility(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, "LayerElementVisibility", indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementEdgeCrease(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, "LayerElementEdgeCrease", indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementVertexCrease(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, "LayerElementVertexCrease", indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementMaterials(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, "LayerElementMaterial", indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementTexture(KZemGeometry& geometry, const char* recordName,
                                                  KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, recordName, indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementTextures(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteChannelElements(*mFile, geometry, native::eChannelTextures, indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementUV(KZemGeometry& geometry, const char* recordName,
                                             KTypedIndices& indices)
{
    native::WriteLayerElements(*mFile, geometry, recordName, indices, *this);
}

void KZemWriterZem6Impl::WriteLayerElementUVs(KZemGeometry& geometry, KTypedIndices& indices)
{
    native::WriteChannelElements(*mFile, geometry, native::eChannelUVs, indices, *this);
}

void KZemWriterZem6Impl::WriteLayers(KZemGeometry& geometry, const KTypedIndices& indices)
{
    native::WriteLayerRecords(*mFile, geometry, indices);
}

void KZemWriterZem6Impl::WriteNurb(KZemNurb& nurb)
{
    native::WriteNurb(*mFile, nurb, *this);
}

void KZemWriterZem6Impl::WriteNurbsSurface(KZemNurbsSurface& surface)
{
    native::WriteNurbsSurface(*mFile, surface, *this);
}

void KZemWriterZem6Impl::WriteNurbsCurve(KZemNurbsCurve& curve)
{
    native::WriteNurbsCurve(*mFile, curve, *this);
}

void KZemWriterZem6Impl::WritePatch(KZemPatch& patch)
{
    native::WritePatch(*mFile, patch, *this);
}

void KZemWriterZem6Impl::WriteCluster(KZemCluster& cluster)
{
    native::WriteCluster(*mFile, cluster, *this);
}

void KZemWriterZem6Impl::WriteDeformers(KZemDocument& document)
{
    native::WriteDeformers(*mFile, GetMembersByDepth(document), *this);
}

void KZemWriterZem6Impl::WriteGeometryWeightedMaps(KZemDocument& document)
{
    native::WriteGeometryWeightedMaps(*mFile, GetMembersByDepth(document), *this);
}

// Reading.

void KZemReaderZem6Impl::ReadMeshSmoothness(KZemMesh& mesh)
{
    native::ReadMeshSmoothness(*mFile, mesh);
}

void KZemReaderZem6Impl::ReadMeshVertices(KZemMesh& mesh)
{
    native::ReadMeshVertices(*mFile, mesh);
}

void KZemReaderZem6Impl::ReadMeshPolygonVertexIndex(KZemMesh& mesh)
{
    native::ReadPolygonVertexIndex(*mFile, mesh);
}

void KZemReaderZem6Impl::ReadMeshEdges(KZemMesh& mesh)
{
    native::ReadMeshEdges(*mFile, mesh);
}

void KZemReaderZem6Impl::ReadLayerElementNormals(KZemGeometry& geometry, KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, "LayerElementNormal", elements);
}

void KZemReaderZem6Impl::ReadLayerElementBinormals(KZemGeometry& geometry, KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, "LayerElementBinormal", elements);
}

void KZemReaderZem6Impl::ReadLayerElementTangents(KZemGeometry& geometry, KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, "LayerElementTangent", elements);
}

void KZemReaderZem6Impl::ReadLayerElementPolygonGroups(KZemGeometry& geometry, KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, "LayerElementPolygonGroup", elements);
}

void KZemReaderZem6Impl::ReadLayerElementVertexColors(KZemGeometry& geometry, KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, "LayerElementColor", elements);
}

void KZemReaderZem6Impl::ReadLayerElementSmoothing(KZemGeometry& geometry, KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, "LayerElementSmoothing", elements);
}

void KZemReaderZem6Impl::ReadLayerElementUserData(KZemGeometry& geometry, KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, "LayerElementUserData", elements);
}

void KZemReaderZem6Impl::ReadLayerElementVisibility(KZemGeometry& geometry, KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, "LayerElementVisibility", elements);
}

void KZemReaderZem6Impl::ReadLayerElementEdgeCrease(KZemGeometry& geometry, KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, "LayerElementEdgeCrease", elements);
}

void KZemReaderZem6Impl::ReadLayerElementVertexCrease(KZemGeometry& geometry, KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, "LayerElementVertexCrease", elements);
}

void KZemReaderZem6Impl::ReadLayerElementMaterials(KZemGeometry& geometry, KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, "LayerElementMaterial", elements);
}

void KZemReaderZem6Impl::ReadLayerElementTexture(KZemGeometry& geometry, const char* recordName,
                                                 KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, recordName, elements);
}

void KZemReaderZem6Impl::ReadLayerElementUV(KZemGeometry& geometry, const char* recordName,
                                            KLayerElements& elements)
{
    native::ReadLayerElements(*mFile, geometry, recordName, elements);
}

}  // namespace zemsdk_vq_infra
