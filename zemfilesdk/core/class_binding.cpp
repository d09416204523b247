#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

// The constructors of bindings use this pointer, and run while static objects in other source files are
// initialized. So the pointer must be initialized earlier, at compile time.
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
