#pragma once

#include <utility>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"

namespace zemsdk_vq_infra::native {

/// Calls a function at the end of the scope, even if an exception is thrown. If the function runs out of
/// memory, calls it again, and gives up after 100 attempts. So the function must be able to start over after
/// it has stopped halfway.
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
