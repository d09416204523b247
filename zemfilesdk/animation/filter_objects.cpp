/*
 * Implements curve filter objects that an SDK manager can hold. The base class supplies neutral
 * answers: no keys, nothing to apply, no error. The concrete classes inherit from
 * KZemKFCurveFilterOwner, whose overrides forward each call to the filter held by value in
 * mFilter, so only constructors and destructors are needed for them here.
 */
#include "zemfilesdk/animation/filter_objects.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

// One binding for each class that has KZEM_DECLARE_OBJECT in the header. The
// KZemKFCurveFilterOwner template has neither.
KZEM_BIND_OBJECT(KZemKFCurveFilters);
KZEM_BIND_OBJECT(KZemKFCurveFilterConstantKeyReducer);
KZEM_BIND_OBJECT(KZemKFCurveFilterMatrixConverter);
KZEM_BIND_OBJECT(KZemKFCurveFilterResample);
KZEM_BIND_OBJECT(KZemKFCurveFilterTSS);
KZEM_BIND_OBJECT(KZemKFCurveFilterUnroll);

KZemKFCurveFilters::KZemKFCurveFilters(KZemSdkManager& manager, const char* name) : KZemObject(manager, name)
{
    // GetError hands out this record when there is no filter, so it has to start without an error.
    mNoError.ClearLastError();
}

KZemKFCurveFilters::~KZemKFCurveFilters() = default;

const char* KZemKFCurveFilters::GetName()
{
    return nullptr;
}

// Start and stop time share mTime here, because the setters of this class ignore their argument.
// The reference has to point to a member, as it outlives the call.
KTime& KZemKFCurveFilters::GetStartTime()
{
    return mTime;
}

void KZemKFCurveFilters::SetStartTime(const KTime&) {}

KTime& KZemKFCurveFilters::GetStopTime()
{
    return mTime;
}

void KZemKFCurveFilters::SetStopTime(const KTime&) {}

int KZemKFCurveFilters::GetStartKey(KFCurve&)
{
    return 0;
}

int KZemKFCurveFilters::GetStopKey(KFCurve&)
{
    return 0;
}

bool KZemKFCurveFilters::NeedApply(KFCurve&)
{
    return false;
}

bool KZemKFCurveFilters::NeedApply(KFCurve**, int)
{
    return false;
}

bool KZemKFCurveFilters::NeedApply(KFCurveNode&, bool)
{
    return false;
}

bool KZemKFCurveFilters::Apply(KFCurve&)
{
    return false;
}

bool KZemKFCurveFilters::Apply(KFCurve**, int)
{
    return false;
}

bool KZemKFCurveFilters::Apply(KFCurveNode&, bool)
{
    return false;
}

void KZemKFCurveFilters::Reset() {}

KError& KZemKFCurveFilters::GetError()
{
    return mNoError;
}

// The owner template declares this function as const, which hides this one instead of overriding
// it. A call through a KZemKFCurveFilters pointer therefore ends here.
int KZemKFCurveFilters::GetLastErrorID()
{
    return -1;
}

char* KZemKFCurveFilters::GetLastErrorString()
{
    return nullptr;
}

KZemKFCurveFilterConstantKeyReducer::KZemKFCurveFilterConstantKeyReducer(KZemSdkManager& manager,
                                                                         const char* name)
    : KZemKFCurveFilterOwner(manager, name)
{
}

KZemKFCurveFilterConstantKeyReducer::~KZemKFCurveFilterConstantKeyReducer() = default;

KZemKFCurveFilterMatrixConverter::KZemKFCurveFilterMatrixConverter(KZemSdkManager& manager, const char* name)
    : KZemKFCurveFilterOwner(manager, name)
{
}

KZemKFCurveFilterMatrixConverter::~KZemKFCurveFilterMatrixConverter() = default;

KZemKFCurveFilterResample::KZemKFCurveFilterResample(KZemSdkManager& manager, const char* name)
    : KZemKFCurveFilterOwner(manager, name)
{
}

KZemKFCurveFilterResample::~KZemKFCurveFilterResample() = default;

KZemKFCurveFilterTSS::KZemKFCurveFilterTSS(KZemSdkManager& manager, const char* name)
    : KZemKFCurveFilterOwner(manager, name)
{
}

KZemKFCurveFilterTSS::~KZemKFCurveFilterTSS() = default;

KZemKFCurveFilterUnroll::KZemKFCurveFilterUnroll(KZemSdkManager& manager, const char* name)
    : KZemKFCurveFilterOwner(manager, name)
{
}

KZemKFCurveFilterUnroll::~KZemKFCurveFilterUnroll() = default;

}  // namespace zemsdk_vq_infra
