#pragma once

// The bodies of NURBS, patches, trimmed surfaces, boundaries and subdivisions. The property block is the
// caller's.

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

/// Destroys what a copy has got of the curves on a surface, of boundaries, and of their curves.
void DestroyCopiedCurves(KZemGeometry& copy);

// Nothing is written for a geometry without control points. A NURBS surface with a flip flag goes out as its
// flipped copy. Its clusters and the curves on it have records of their own, which follow the flags.

/// Renumbers the control points of a cluster's record where the geometry asks for flipped links.
void ApplyFlipLinks(const KZemGeometry& geometry, std::vector<int>& indices);

/// Calls `write` with the surface as it goes out. The clusters of a copy are flipped already.
ZEMSDK_API void WithFlippedNurb(KZemNurb& nurb, RecordWriteForm& form,
                                const std::function<void(KZemNurb&)>& write);
// The same bodies without layers, for a version that has these in another form.
ZEMSDK_API void WriteNurbGrid(KZem& file, const KZemNurb& nurb, int version, RecordWriteForm& form);
ZEMSDK_API void WritePatchGrid(KZem& file, const KZemPatch& patch, RecordWriteForm& form);

ZEMSDK_API void WriteNurb(KZem& file, KZemNurb& nurb, RecordWriteForm& form);
ZEMSDK_API void WriteNurbsSurface(KZem& file, KZemNurbsSurface& surface, RecordWriteForm& form);
ZEMSDK_API void WriteNurbsCurve(KZem& file, KZemNurbsCurve& curve, RecordWriteForm& form);
ZEMSDK_API void WritePatch(KZem& file, KZemPatch& patch, RecordWriteForm& form);
/// One word into the open record; none for a type that has no word.
ZEMSDK_API void WritePatchType(KZem& file, KZemPatch::EPatchType type);

/// False, with nothing written, without a surface or without a curve in the first boundary.
ZEMSDK_API bool WriteTrimNurbsSurface(KZem& file, KZemTrimNurbsSurface& surface, RecordWriteForm& form);
/// False, with nothing written, without a curve.
ZEMSDK_API bool WriteBoundary(KZem& file, KZemBoundary& boundary, RecordWriteForm& form);
ZEMSDK_API void WriteSubdiv(KZem& file, const KZemSubdiv& subdiv);

/// The body of whichever of these the attribute is; nothing for any other.
void WriteSurface(KZem& file, KZemNodeAttribute& attribute, RecordWriteForm& form);

// These answer whether every check passed. A failed one is noted in the errors of the file and of the reader,
// and the object keeps what could be read. Those of surfaces end with `ReadLayers`; "Link" and "Shape"
// records are the caller's next steps. Those of grids stop before the layers.

ZEMSDK_API bool ReadNurbGrid(KZem& file, KZemNurb& nurb, RecordReadForm& form);
ZEMSDK_API bool ReadPatchGrid(KZem& file, KZemPatch& patch, RecordReadForm& form);
ZEMSDK_API bool ReadNurb(KZem& file, KZemNurb& nurb, RecordReadForm& form);
ZEMSDK_API bool ReadNurbsSurface(KZem& file, KZemNurbsSurface& surface, RecordReadForm& form);
ZEMSDK_API bool ReadNurbsCurve(KZem& file, KZemNurbsCurve& curve, RecordReadForm& form);
ZEMSDK_API bool ReadPatch(KZem& file, KZemPatch& patch, RecordReadForm& form);
/// The next word of the open record; linear for one that is unknown or missing.
ZEMSDK_API KZemPatch::EPatchType ReadPatchType(KZem& file);

// Their parts arrive through connections, after which `AssembleSurfaces` is due. A boundary has nothing
// to read.

ZEMSDK_API void ReadTrimNurbsSurface(KZem& file, KZemTrimNurbsSurface& surface, RecordReadForm& form);
ZEMSDK_API void ReadSubdiv(KZem& file, KZemSubdiv& subdiv, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
