#include "zemfilesdk/geometry/patch.h"

#include <cstdint>

#include "zemfilesdk/geometry/clone_p.h"
#include "zemfilesdk/geometry/content_stream_p.h"
#include "zemfilesdk/geometry/control_points_p.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemPatch);

namespace {

template <class T>
bool ReadField(const KZemStream& stream, T& field)
{
    return content_stream::Read(stream, field);
}

/// Reads a byte and converts it to `bool`, since a damaged stream can contain values other than 0 and 1.
bool ReadField(const KZemStream& stream, bool& field)
{
    uint8_t byte = 0;
    if (!content_stream::Read(stream, byte)) return false;
    field = byte != 0;
    return true;
}

}  // namespace

KZemPatch::KZemPatch(KZemSdkManager& manager, const char* name) : KZemGeometry(manager, name) {}

KZemPatch::~KZemPatch() = default;

void KZemPatch::Destruct(bool recursive, bool dependents)
{
    mU = {};
    mV = {};
    KZemGeometry::Destruct(recursive, dependents);
}

KZemPatch& KZemPatch::operator=(const KZemPatch& other)
{
    if (this == &other) return *this;
    mU = other.mU;
    mV = other.mV;
    mSurfaceMode = other.mSurfaceMode;
    KZemGeometry::operator=(other);
    return *this;
}

KZemObject* KZemPatch::Clone(KZemObject* container, ECloneType type) const
{
    return CloneGeometry(*this, container, type);
}

KString KZemPatch::GetTypeName() const
{
    return "Patch";
}

KStringList KZemPatch::GetTypeFlags() const
{
    return KStringList();
}

KZemNodeAttribute::EAttributeType KZemPatch::GetAttributeType() const
{
    return ePatch;
}

void KZemPatch::Reset()
{
    if (!ContentEnsure()) return;
    mU = {};
    mV = {};
    mSurfaceMode = eDefaultSurfaceMode;
}

void KZemPatch::InitControlPoints(int uCount, EPatchType uType, int vCount, EPatchType vType)
{
    if (!ContentEnsure()) return;
    InitGrid(*this, uCount, vCount);
    mU.mCount = uCount;
    mU.mType = uType;
    mV.mCount = vCount;
    mV.mType = vType;
}

void KZemPatch::SetStep(int uStep, int vStep)
{
    if (!ContentEnsure()) return;
    mU.mStep = uStep;
    mV.mStep = vStep;
}

void KZemPatch::SetClosed(bool uClosed, bool vClosed)
{
    mU.mIsClosed = uClosed;
    mV.mIsClosed = vClosed;
}

void KZemPatch::SetUCapped(bool bottom, bool top)
{
    if (!ContentEnsure()) return;
    mU.mIsBottomCapped = bottom;
    mU.mIsTopCapped = top;
}

void KZemPatch::SetVCapped(bool bottom, bool top)
{
    if (!ContentEnsure()) return;
    mV.mIsBottomCapped = bottom;
    mV.mIsTopCapped = top;
}

void KZemPatch::SetSurfaceMode(ESurfaceMode mode)
{
    if (ContentEnsure()) mSurfaceMode = mode;
}

// Reading and writing the content.

template <class Patch, class Visit>
bool KZemPatch::VisitContent(Patch& patch, Visit visit)
{
    auto& u = patch.mU;
    auto& v = patch.mV;
    return visit(u.mType) && visit(v.mType) && visit(u.mCount) && visit(v.mCount) && visit(u.mStep) &&
           visit(v.mStep) && visit(u.mIsBottomCapped) && visit(u.mIsTopCapped) && visit(v.mIsBottomCapped) &&
           visit(v.mIsTopCapped) && visit(patch.mSurfaceMode);
}

bool KZemPatch::ContentWriteTo(KZemStream& stream) const
{
    return VisitContent(*this, [&](const auto& field) { return content_stream::Write(stream, field); }) &&
           KZemGeometry::ContentWriteTo(stream);
}

bool KZemPatch::ContentReadFrom(const KZemStream& stream)
{
    if (!VisitContent(*this, [&](auto& field) { return ReadField(stream, field); })) return false;
    if (!IsGridSize(mU.mCount, mV.mCount)) {
        InitGrid(*this, mU.mCount, mV.mCount);
        return false;
    }
    // The counts come from the stream and can be wrong, so don't allocate control points for them. The base
    // class allocates the control points while it reads them.
    return KZemGeometry::ContentReadFrom(stream);
}

}  // namespace zemsdk_vq_infra
