#include "zemfilesdk/base/change_counter_p.h"

#include <utility>

#include "zemfilesdk/base/shared_state_p.h"

namespace zemsdk_vq_infra {

namespace {

/// Each new counter starts 2^48 after the previous one, so that two counters never have the same count.
constexpr int kRangeBits = 48;

std::atomic<uint64_t> gCreatedCount{0};
KChangeCounter* gFirstUnused = nullptr;

}  // namespace

KChangeCounter KChangeCounter::sCommon(1);

KChangeCounter::KChangeCounter() : mCount(++gCreatedCount << kRangeBits) {}

KChangeCounter::KOwner KChangeCounter::Create()
{
    const KSharedStateLock lock(gSharedStateMutex);
    if (!gFirstUnused) return KOwner(new KChangeCounter);
    return KOwner(std::exchange(gFirstUnused, gFirstUnused->mNextUnused));
}

void KChangeCounter::KRecycle::operator()(KChangeCounter* counter) const
{
    const KSharedStateLock lock(gSharedStateMutex);
    counter->mNextUnused = std::exchange(gFirstUnused, counter);
}

}  // namespace zemsdk_vq_infra
