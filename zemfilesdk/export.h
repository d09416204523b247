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

// Microsoft's compiler warns if an exported class has a member or a base class that isn't exported, such as
// `std::string`. This is safe, because hosts use the same standard library.
#if defined(_MSC_VER)
#pragma warning(disable : 4251 4275)
#endif

/// `ZEMSDK_PRINTF` lets the compiler check the arguments of a function that works like `printf`. `format` is
/// the position of the format string, and `arguments` that of the first value. The first parameter has the
/// position 1, or 2 in a member function.
///
/// `ZEMSDK_VIEW` marks types that are also used to access the elements of other objects. Without this macro,
/// GCC could optimize such accesses incorrectly.
#if defined(__clang__)
#define ZEMSDK_PRINTF(format, arguments) __attribute__((__format__(printf, format, arguments)))
#define ZEMSDK_VIEW __attribute__((may_alias))
#elif defined(__GNUC__)
#define ZEMSDK_PRINTF(format, arguments) __attribute__((__format__(gnu_printf, format, arguments)))
#define ZEMSDK_VIEW __attribute__((may_alias))
#else
#define ZEMSDK_PRINTF(format, arguments)
#define ZEMSDK_VIEW
#endif

/// `ZEMSDK_CATCH_ASSIGNMENT_TO_COPY` declares operators that catch assignments to the result of a getter,
/// which would only change a copy. The second operator is deprecated instead of deleted: otherwise g++ would
/// warn about `memcpy` into objects of the class. Microsoft's compiler would reject the second operator,
/// because it accepts only one defaulted copy assignment in a class.
#if defined(_MSC_VER)
#define ZEMSDK_CATCH_ASSIGNMENT_TO_COPY(Class) Class& operator=(Class&&)&& = delete
#else
#define ZEMSDK_CATCH_ASSIGNMENT_TO_COPY(Class)                                                               \
    Class& operator=(Class&&)&& = delete;                                                                    \
    [[deprecated("it changes a copy")]] Class& operator=(const Class&)&& = default
#endif
