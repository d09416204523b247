#include "zemfilesdk/core/start_up_step.h"

namespace zemsdk_vq_infra {

// Records link themselves while libraries load, so the head needs no initialiser that runs.
static KZemStartUpStep* gFirstStep = nullptr;

KZemStartUpStep::KZemStartUpStep(EStep step, StartFunction start, StopFunction stop, FindFunction find)
    : mStep(step), mStart(start), mStop(stop), mFind(find), mNext(gFirstStep)
{
    gFirstStep = this;
}

KZemStartUpStep::~KZemStartUpStep()
{
    for (KZemStartUpStep** link = &gFirstStep; *link; link = &(*link)->mNext) {
        if (*link == this) {
            *link = mNext;
            return;
        }
    }
}

const KZemStartUpStep* KZemStartUpStep::Find(EStep step)
{
    const KZemStartUpStep* record = gFirstStep;
    while (record && record->mStep != step) record = record->mNext;
    return record;
}

}  // namespace zemsdk_vq_infra
