#include "zemfilesdk/core/object_watch_p.h"

namespace zemsdk_vq_infra {

namespace {

thread_local KZemObjectWatch* sInnermost = nullptr;

}  // namespace

KZemObjectWatch::KZemObjectWatch(const KZemPlug& object) : mObject(&object), mOuter(sInnermost)
{
    sInnermost = this;
}

KZemObjectWatch::~KZemObjectWatch()
{
    sInnermost = mOuter;
}

void KZemObjectWatch::TrackDestroyed(const KZemPlug& object)
{
    for (KZemObjectWatch* watch = sInnermost; watch; watch = watch->mOuter) {
        if (watch->mObject == &object) watch->mObject = nullptr;
    }
}

}  // namespace zemsdk_vq_infra
