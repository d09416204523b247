#pragma once

#include <utility>

namespace zemsdk_vq_infra::native {

/// Calls a function when the scope is left, also by an exception.
template <class Function>
class KOnExit {
public:
    explicit KOnExit(Function function) : mFunction(std::move(function)) {}
    KOnExit(const KOnExit&) = delete;
    KOnExit& operator=(const KOnExit&) = delete;
    ~KOnExit() { mFunction(); }

private:
    Function mFunction;
};

}  // namespace zemsdk_vq_infra::native
