#pragma once

// Reads and writes the records of meshes, except for the properties. Also writes the control points of other
// geometries.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemMesh;
class KZemVector4;
class KZemXMatrix;

namespace native {

/// Writes the smoothness, control points, polygons, edges and layers. Does nothing if the mesh has no control
/// points. The content of the mesh must be loaded into memory.
ZEMSDK_API void WriteMesh(KZem& file, KZemMesh& mesh, RecordWriteForm& form);

// The steps of `WriteMesh`.

/// Writes the smoothness and the preview division levels. Does nothing if the smoothness is below 2, unless
/// the file stores the mesh as a clone of a mesh with a smoothness of 2 or more.
ZEMSDK_API void WriteMeshSmoothness(KZem& file, const KZemMesh& mesh, RecordWriteForm& form);
ZEMSDK_API void WriteMeshVertices(KZem& file, const KZemMesh& mesh, RecordWriteForm& form);
/// Writes the control point index of each polygon corner. Leaves out polygons without corners, because the
/// record marks the end of a polygon at its last corner.
ZEMSDK_API void WriteMeshPolygonVertexIndex(KZem& file, const KZemMesh& mesh, RecordWriteForm& form);
ZEMSDK_API void WriteMeshEdges(KZem& file, const KZemMesh& mesh, RecordWriteForm& form);

/// Reads the smoothness, control points, polygons, edges and layers. Corrects invalid indices in polygons and
/// edges. Doesn't read "Link" records, which describe the influence of bones: use `ReadLinks` for them.
ZEMSDK_API void ReadMesh(KZem& file, KZemMesh& mesh, RecordReadForm& form);

// The steps of `ReadMesh`. Except for `RepairIndices`, they don't check the indices in the file.

ZEMSDK_API void ReadMeshSmoothness(KZem& file, KZemMesh& mesh);
ZEMSDK_API void ReadMeshVertices(KZem& file, KZemMesh& mesh);
/// Reads the polygons. They replace all existing polygons, including those that a clone has copied from its
/// original. If the new polygons are different, removes the edges and layers of the old ones.
ZEMSDK_API void ReadMeshPolygonVertexIndex(KZem& file, KZemMesh& mesh);
ZEMSDK_API void ReadMeshEdges(KZem& file, KZemMesh& mesh);

/// Makes sure that all indices in polygons and edges are valid. If polygons refer to missing control points,
/// adds these points, as long as the mesh gets no more points than corners. Without this limit, a small file
/// could use up the memory. Replaces all other invalid indices with 0.
ZEMSDK_API void RepairIndices(KZemMesh& mesh);

/// Writes a record with the control points, transformed by `pivot`. Also writes their weights if `withWeight`
/// is true. Writes no record if `count` is below 1.
ZEMSDK_API void WriteControlPoints(KZem& file, const char* name, int count, const KZemVector4* points,
                                   const KZemXMatrix& pivot, bool withWeight, RecordWriteForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
