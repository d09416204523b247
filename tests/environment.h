#pragma once

#include <stdlib.h>

/// Sets an environment variable of this process, or removes it if `value` is null.
inline void SetEnvironment(const char* name, const char* value)
{
#ifdef _WIN32
    _putenv_s(name, value != nullptr ? value : "");
#else
    value != nullptr ? setenv(name, value, 1) : unsetenv(name);
#endif
}
