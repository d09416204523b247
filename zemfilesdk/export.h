#pragma once

/// Marks what the shared library exports. A host sees the import side of it.
#if defined(_WIN32)
#if defined(ZEMSDK_BUILDING)
#define ZEMSDK_API __declspec(dllexport)
#else
#define ZEMSDK_API __declspec(dllimport)
#endif
#else
#define ZEMSDK_API __attribute__((visibility("default")))
#endif
