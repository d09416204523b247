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
void WriteMesh(KZem& file, KZemMesh& mesh, RecordWriteForm& form);

/// Points, polygons and edges, then `ReadLayers`. "Link" records are the caller's next step (`ReadLinks`).
void ReadMesh(KZem& file, KZemMesh& mesh, RecordReadForm& form);

/// A whole record with the points, transformed by the pivot; none for a count below 1.
void WriteControlPoints(KZem& file, const char* name, int count, const KZemVector4* points,
                        const KZemXMatrix& pivot, bool withWeight, RecordWriteForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
