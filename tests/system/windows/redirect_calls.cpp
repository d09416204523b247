/*
 * Redirects calls between modules by overwriting addresses in the import tables of this process.
 * `FindFunction` returns the address to look for, and `RedirectCalls` replaces the entries that
 * contain it. Modules that are loaded later keep their original addresses.
 */
#include "tests/system/windows/redirect_calls.h"

#include <vector>

#include <windows.h>

#include <psapi.h>

void* FindFunction(const wchar_t* library, const char* name)
{
    const HMODULE module = GetModuleHandleW(library);
    // `RedirectCalls` finds no match for a null result, because its search ends at the first null
    // entry.
    return module ? reinterpret_cast<void*>(GetProcAddress(module, name)) : nullptr;
}

void RedirectCalls(void* function, void* replacement, const wchar_t* caller)
{
    std::vector<HMODULE> modules(1000);
    DWORD size = 0;
    EnumProcessModules(GetCurrentProcess(), modules.data(), DWORD(modules.size() * sizeof(HMODULE)), &size);
    // `size` is in bytes: with handles of 8 bytes, 80 means 10 modules.
    modules.resize(size / sizeof(HMODULE));
    for (const HMODULE module : modules) {
        if (caller && module != GetModuleHandleW(caller)) continue;
        // The handle of a module is the address where it is loaded, and the positions in its
        // headers are relative to this.
        auto* const start = reinterpret_cast<char*>(module);
        const auto* dosHeader = reinterpret_cast<const IMAGE_DOS_HEADER*>(start);
        const auto* headers = reinterpret_cast<const IMAGE_NT_HEADERS*>(start + dosHeader->e_lfanew);
        const auto& imports = headers->OptionalHeader.DataDirectory[IMAGE_DIRECTORY_ENTRY_IMPORT];
        if (imports.Size == 0) continue;
        // There is a descriptor for each DLL from which the module imports functions. `FirstThunk` is the
        // position of a list with the addresses of these functions. The module calls them by this list.
        const auto* descriptor = reinterpret_cast<IMAGE_IMPORT_DESCRIPTOR*>(start + imports.VirtualAddress);
        for (; descriptor->FirstThunk; ++descriptor) {
            for (auto* address = reinterpret_cast<void**>(start + descriptor->FirstThunk); *address;
                 ++address) {
                if (*address != function) continue;
                DWORD protection = 0;
                // The list can be read-only, and then writing to it would crash.
                VirtualProtect(address, sizeof *address, PAGE_READWRITE, &protection);
                *address = replacement;
                VirtualProtect(address, sizeof *address, protection, &protection);
            }
        }
    }
}
