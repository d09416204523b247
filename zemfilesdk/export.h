#pragma once

/// Marks the classes and functions that the shared library exports. On Windows, the macro imports them when a
/// host includes the header.
///
/// `ZEMSDK_TEMPLATE_API` marks class templates that hosts instantiate with their own types.
/// `ZEMSDK_PLUGIN_API` marks the functions that a plug-in exports for this library.
#if defined(_WIN32)
#if defined(ZEMSDK_BUILDING)
#define ZEMSDK_API __declspec(dllexport)
#else
#define ZEMSDK_API __declspec(dllimport)
#endif
#define ZEMSDK_TEMPLATE_API
#define ZEMSDK_PLUGIN_API __declspec(dllexport)
#else
#define ZEMSDK_API __attribute__((visibility("default")))
#define ZEMSDK_TEMPLATE_API ZEMSDK_API
#define ZEMSDK_PLUGIN_API ZEMSDK_API
#endif
