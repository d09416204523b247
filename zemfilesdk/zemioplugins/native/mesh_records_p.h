#pragma once

// The bodies of meshes, and the control points of every geometry. The property block is the caller's.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemMesh;
class KZemVector4;
class KZemXMatrix;

namespace native {

/// Points, polygons and edges, then `WriteLayers`; nothing for a mesh without control points. The content is
/// loaded.
ZEMSDK_API void WriteMesh(KZem& file, KZemMesh& mesh, RecordWriteForm& form);

// The steps of that.

/// No record for a mesh that isn't smoothed, unless a reader clones it of one that is.
ZEMSDK_API void WriteMeshSmoothness(KZem& file, const KZemMesh& mesh, RecordWriteForm& form);
ZEMSDK_API void WriteMeshVertices(KZem& file, const KZemMesh& mesh, RecordWriteForm& form);
/// Polygons without corners are left out: the record marks an end by a corner.
ZEMSDK_API void WriteMeshPolygonVertexIndex(KZem& file, const KZemMesh& mesh, RecordWriteForm& form);
ZEMSDK_API void WriteMeshEdges(KZem& file, const KZemMesh& mesh, RecordWriteForm& form);

/// Points, polygons and edges, then `ReadLayers`. "Link" records are the caller's next step (`ReadLinks`).
/// Afterwards every corner names a control point that is there, and every edge a corner.
ZEMSDK_API void ReadMesh(KZem& file, KZemMesh& mesh, RecordReadForm& form);

// The steps of that, which take all indices as they are.

ZEMSDK_API void ReadMeshSmoothness(KZem& file, KZemMesh& mesh);
ZEMSDK_API void ReadMeshVertices(KZem& file, KZemMesh& mesh);
/// The polygons of the record replace those that a clone has from its original.
ZEMSDK_API void ReadMeshPolygonVertexIndex(KZem& file, KZemMesh& mesh);
ZEMSDK_API void ReadMeshEdges(KZem& file, KZemMesh& mesh);

/// After them: corners and edges name what is there. Missing points are added, but never more than the file
/// has paid for with corners.
ZEMSDK_API void RepairIndices(KZemMesh& mesh);

/// A whole record with the points, transformed by the pivot; none for a count below 1.
ZEMSDK_API void WriteControlPoints(KZem& file, const char* name, int count, const KZemVector4* points,
                                   const KZemXMatrix& pivot, bool withWeight, RecordWriteForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
