#pragma once

// Includes the interface of Windows. Include this header instead of <windows.h>, and after all others.

#ifndef WIN32_LEAN_AND_MEAN
#define WIN32_LEAN_AND_MEAN
#endif
#ifndef NOMINMAX
#define NOMINMAX
#endif
#include <windows.h>

// <windows.h> defines these names as macros, and this library has functions with the same names.
#undef DeleteFile
#undef GetMessage
#undef ReplaceFile
