// Surfaces, shapes and shadow planes, as version 7 puts their shared bodies together.

#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/geometry/nurbs_curve.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/settings_records_p.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7_p.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7_p.h"

namespace zemsdk_vq_infra {

namespace {

template <class Surface>
bool ReadSurface(KZemReaderZem7Impl& reader, Surface& surface,
                 bool (*readBody)(KZem&, Surface&, RecordReadForm&))
{
    reader.ReadProperties(surface);
    const bool isSound = readBody(*reader.mFile, surface, reader);
    reader.ReadLinks(surface);
    reader.ReadShapes(surface);
    return isSound;
}

}  // namespace

// Writing.

bool KZemWriterZem7Impl::WriteNurb(KZemNurb& nurb)
{
    native::WriteNurb(*mFile, nurb, *this);
    return true;
}

bool KZemWriterZem7Impl::WriteNurbsSurface(KZemNurbsSurface& surface)
{
    native::WriteNurbsSurface(*mFile, surface, *this);
    return true;
}

bool KZemWriterZem7Impl::WriteNurbsCurve(KZemNurbsCurve& curve)
{
    native::WriteNurbsCurve(*mFile, curve, *this);
    return true;
}

bool KZemWriterZem7Impl::WritePatch(KZemPatch& patch)
{
    native::WritePatch(*mFile, patch, *this);
    return true;
}

bool KZemWriterZem7Impl::WriteTrimNurbsSurface(KZemTrimNurbsSurface& surface)
{
    native::WriteTrimNurbsSurface(*mFile, surface, *this);
    return true;
}

bool KZemWriterZem7Impl::WriteBoundary(KZemBoundary& boundary)
{
    native::WriteBoundary(*mFile, boundary, *this);
    return true;
}

bool KZemWriterZem7Impl::WritePatchType(KZemPatch::EPatchType type)
{
    native::WritePatchType(*mFile, type);
    return true;
}

bool KZemWriterZem7Impl::WriteShape(KZemShape& shape, const char* name, KZemGeometry& geometry)
{
    native::WriteShape(*mFile, shape, name, geometry, *this);
    return true;
}

void KZemWriterZem7Impl::WriteShadowPlanes(KZemScene& scene)
{
    native::WriteShadowPlanes(*mFile, scene.GetGlobalLightSettings());
}

// Reading.

bool KZemReaderZem7Impl::ReadNurb(KZemNurb& nurb)
{
    return ReadSurface(*this, nurb, native::ReadNurb);
}

bool KZemReaderZem7Impl::ReadNurbsSurface(KZemNurbsSurface& surface)
{
    return ReadSurface(*this, surface, native::ReadNurbsSurface);
}

bool KZemReaderZem7Impl::ReadPatch(KZemPatch& patch)
{
    return ReadSurface(*this, patch, native::ReadPatch);
}

bool KZemReaderZem7Impl::ReadNurbsCurve(KZemNurbsCurve& curve)
{
    ReadProperties(curve);
    return native::ReadNurbsCurve(*mFile, curve, *this);
}

void KZemReaderZem7Impl::ReadShadowPlanes(KZemScene& scene)
{
    native::ReadShadowPlanes(*mFile, scene.GetGlobalLightSettings());
}

}  // namespace zemsdk_vq_infra
