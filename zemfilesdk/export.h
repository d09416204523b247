#pragma once

/// Marks the classes and functions that the shared library exports. On Windows, the macro imports them when a
/// host includes the header.
#if defined(_WIN32)
#if defined(ZEMSDK_BUILDING)
#define ZEMSDK_API __declspec(dllexport)
#else
#define ZEMSDK_API __declspec(dllimport)
#endif
#else
#define ZEMSDK_API __attribute__((visibility("default")))
#endif
