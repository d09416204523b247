#pragma once

// Reads and writes the records of NURBS, patches, trimmed surfaces, boundaries and subdivision surfaces,
// except for their property blocks.

#include <functional>
#include <vector>

#include "zemfilesdk/geometry/patch.h"
#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemBoundary;
class KZemNurb;
class KZemNurbsCurve;
class KZemNurbsSurface;
class KZemSubdiv;
class KZemTrimNurbsSurface;

namespace native {

/// Destroys the curves and boundaries that belong to `copy`, the copy of a surface or boundary. They have
/// been copied together with it.
void DestroyCopiedCurves(KZemGeometry& copy);

// Writing. `WriteNurb`, `WriteNurbsSurface`, `WriteNurbsCurve` and `WritePatch` write nothing if the geometry
// has no control points.
//
// NURBS surfaces have flags that exchange U and V in files: `GetApplyFlipUV` for the surface, and
// `GetApplyFlipLinks` for the clusters of its skins. If one of the flags is set, a flipped copy is written
// instead of the surface. The clusters and the curves on the surface have their own records, so they are
// converted separately.

/// Converts the control point indices of a cluster to those of the flipped surface. Does nothing unless
/// `GetApplyFlipLinks` is true for the geometry. Don't call this function for the clusters of a flipped copy,
/// because their indices are already converted.
void ApplyFlipLinks(const KZemGeometry& geometry, std::vector<int>& indices);

/// Calls `write` with the surface that has to be written. This is `nurb` itself, or a flipped copy if a flip
/// flag is set. Doesn't call `write` if the surface has no control points.
ZEMSDK_API void WithFlippedNurb(KZemNurb& nurb, RecordWriteForm& form,
                                const std::function<void(KZemNurb&)>& write);
// `WriteNurbGrid` and `WritePatchGrid` write surfaces without their layers. Version 5 needs these functions,
// because it stores layers in a different form.
ZEMSDK_API void WriteNurbGrid(KZem& file, const KZemNurb& nurb, int version, RecordWriteForm& form);
ZEMSDK_API void WritePatchGrid(KZem& file, const KZemPatch& patch, RecordWriteForm& form);

ZEMSDK_API void WriteNurb(KZem& file, KZemNurb& nurb, RecordWriteForm& form);
ZEMSDK_API void WriteNurbsSurface(KZem& file, KZemNurbsSurface& surface, RecordWriteForm& form);
ZEMSDK_API void WriteNurbsCurve(KZem& file, KZemNurbsCurve& curve, RecordWriteForm& form);
ZEMSDK_API void WritePatch(KZem& file, KZemPatch& patch, RecordWriteForm& form);
/// Writes the word for the patch type to the open record. Writes nothing if the type is unknown.
ZEMSDK_API void WritePatchType(KZem& file, KZemPatch::EPatchType type);

/// Writes a trimmed surface. Returns false and writes nothing if it has no NURBS surface, or if its first
/// boundary has no curves.
ZEMSDK_API bool WriteTrimNurbsSurface(KZem& file, KZemTrimNurbsSurface& surface, RecordWriteForm& form);
/// Writes a boundary. Returns false and writes nothing if it has no curves.
ZEMSDK_API bool WriteBoundary(KZem& file, KZemBoundary& boundary, RecordWriteForm& form);
ZEMSDK_API void WriteSubdiv(KZem& file, const KZemSubdiv& subdiv);

/// Writes the attribute with the function above for its class. Writes nothing if there is no such function.
void WriteSurface(KZem& file, KZemNodeAttribute& attribute, RecordWriteForm& form);

// Reading. The following functions return false if the file contains invalid data. The error is then set in
// the file and in the reader, and the object keeps the data that could be read.
//
// `ReadNurb`, `ReadNurbsSurface` and `ReadPatch` also read the layers. Afterwards, the caller reads the
// records "Link" and "Shape".

ZEMSDK_API bool ReadNurbGrid(KZem& file, KZemNurb& nurb, RecordReadForm& form);
ZEMSDK_API bool ReadPatchGrid(KZem& file, KZemPatch& patch, RecordReadForm& form);
ZEMSDK_API bool ReadNurb(KZem& file, KZemNurb& nurb, RecordReadForm& form);
ZEMSDK_API bool ReadNurbsSurface(KZem& file, KZemNurbsSurface& surface, RecordReadForm& form);
ZEMSDK_API bool ReadNurbsCurve(KZem& file, KZemNurbsCurve& curve, RecordReadForm& form);
ZEMSDK_API bool ReadPatch(KZem& file, KZemPatch& patch, RecordReadForm& form);
/// Reads the word for a patch type from the open record. Returns `eLinear` if the word is unknown or missing.
ZEMSDK_API KZemPatch::EPatchType ReadPatchType(KZem& file);

// The parts of trimmed surfaces and subdivision surfaces, such as boundaries and meshes, are separate
// objects. After all connections have been read, call `AssembleSurfaces` to complete the surfaces. Boundaries
// need no function here, because only their property block is read.

ZEMSDK_API void ReadTrimNurbsSurface(KZem& file, KZemTrimNurbsSurface& surface, RecordReadForm& form);
ZEMSDK_API void ReadSubdiv(KZem& file, KZemSubdiv& subdiv, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
