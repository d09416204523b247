#include "zemfilesdk/base/throw_on_alloc_failure_p.h"

#include <new>

namespace zemsdk_vq_infra {

namespace {

thread_local bool sIsOn = false;

}  // namespace

KThrowOnAllocFailure::KThrowOnAllocFailure(bool isOn) : mOuter(sIsOn)
{
    sIsOn = isOn;
}

KThrowOnAllocFailure::~KThrowOnAllocFailure()
{
    sIsOn = mOuter;
}

bool KThrowOnAllocFailure::IsActive()
{
    return sIsOn;
}

decltype(nullptr) KThrowOnAllocFailure::ReturnNullOrThrow()
{
    if (sIsOn) throw std::bad_alloc();
    return nullptr;
}

}  // namespace zemsdk_vq_infra
