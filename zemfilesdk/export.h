#pragma once

/// Marks the classes and functions that hosts can use. The shared library exports them, and hosts on Windows
/// import them.
#if defined(_WIN32)
#if defined(ZEMSDK_BUILDING)
#define ZEMSDK_API __declspec(dllexport)
#else
#define ZEMSDK_API __declspec(dllimport)
#endif
#else
#define ZEMSDK_API __attribute__((visibility("default")))
#endif
