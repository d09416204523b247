#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

// Bindings are static objects in other source files, and their constructors use this pointer. So it must be
// initialized at compile time, before any constructor runs.
static KZemClassBinding* gFirstBinding = nullptr;

KZemClassBinding::KZemClassBinding(const char* registeredName, kZemClassId* classId,
                                   KZemClassCreateFunction create, const KZemClassCreateFunction* variable)
    : mRegisteredName(registeredName), mClassId(classId), mCreate(create), mVariable(variable),
      mNext(gFirstBinding)
{
    gFirstBinding = this;
}

KZemClassBinding::~KZemClassBinding()
{
    for (KZemClassBinding** link = &gFirstBinding; *link; link = &(*link)->mNext) {
        if (*link == this) {
            *link = mNext;
            return;
        }
    }
}

const KZemClassBinding* KZemClassBinding::GetFirst()
{
    return gFirstBinding;
}

}  // namespace zemsdk_vq_infra
