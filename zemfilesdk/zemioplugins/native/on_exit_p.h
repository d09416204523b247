#pragma once

#include <utility>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"

namespace zemsdk_vq_infra::native {

/// Calls a function when the scope is left, also by an exception. Where memory runs out it begins again.
template <class Function>
class KOnExit {
public:
    explicit KOnExit(Function function) : mFunction(std::move(function)) {}
    KOnExit(const KOnExit&) = delete;
    KOnExit& operator=(const KOnExit&) = delete;
    ~KOnExit() { KRetryOnAllocFailure(mFunction); }

private:
    Function mFunction;
};

}  // namespace zemsdk_vq_infra::native
