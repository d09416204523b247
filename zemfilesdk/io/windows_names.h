#pragma once

/// <windows.h> defines macros for some names. For example, a call of `GetMessage` in a host becomes a call of
/// `GetMessageA` or `GetMessageW`. `ZEMSDK_WINDOWS_NAMES` declares member functions with these two names,
/// which call the function `name`. Before a class that uses it, `#undef` the macro that <windows.h> defines.
#if defined(_WIN32)
#define ZEMSDK_WINDOWS_NAMES(name)                                                                           \
    ZEMSDK_WINDOWS_NAME(name, name##A)                                                                       \
    ZEMSDK_WINDOWS_NAME(name, name##W)
#define ZEMSDK_WINDOWS_NAME(name, alias)                                                                     \
    template <typename... Arguments>                                                                         \
    decltype(auto) alias(Arguments&&... arguments)                                                           \
    {                                                                                                        \
        return name(static_cast<Arguments&&>(arguments)...);                                                 \
    }                                                                                                        \
    template <typename... Arguments>                                                                         \
    decltype(auto) alias(Arguments&&... arguments) const                                                     \
    {                                                                                                        \
        return name(static_cast<Arguments&&>(arguments)...);                                                 \
    }
#else
#define ZEMSDK_WINDOWS_NAMES(name)
#endif
