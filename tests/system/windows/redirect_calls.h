#pragma once

/// Returns a function that a loaded DLL exports, or null.
void* FindFunction(const wchar_t* library, const char* name);

/// Makes the program and its DLLs call `replacement` instead of `function`, which is a function of another
/// DLL. Calls inside this other DLL don't change. `replacement` can call the function by its pointer.
///
/// If `caller` isn't null, only the calls of this DLL change.
void RedirectCalls(void* function, void* replacement, const wchar_t* caller = nullptr);
