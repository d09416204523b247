#include "tests/system/memory.h"

#include <new>
#include <vector>

#include <malloc.h>
#include <windows.h>

#include "tests/system/windows/redirect_calls.h"

size_t GetBlockSize(void* block)
{
    return block ? _msize(block) : 0;
}

double GetHeapInUse()
{
    std::vector<HANDLE> heaps(GetProcessHeaps(0, nullptr));
    heaps.resize(GetProcessHeaps(DWORD(heaps.size()), heaps.data()));
    double bytes = 0;
    for (const HANDLE heap : heaps) {
        HeapLock(heap);
        PROCESS_HEAP_ENTRY entry = {};
        while (HeapWalk(heap, &entry)) {
            if (entry.wFlags & PROCESS_HEAP_ENTRY_BUSY) bytes += entry.cbData;
        }
        HeapUnlock(heap);
    }
    return bytes;
}

namespace {

// These functions call the operators of the program.

void* Allocate(size_t size)
{
    return ::operator new(size);
}

/// Returns null if there isn't enough memory.
void* TryToAllocate(size_t size) noexcept
{
    try {
        return ::operator new(size);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void* TryToAllocateNothrow(size_t size, const std::nothrow_t&) noexcept
{
    return TryToAllocate(size);
}

void Release(void* block) noexcept
{
    ::operator delete(block);
}

void ReleaseSized(void* block, size_t) noexcept
{
    ::operator delete(block);
}

}  // namespace

void ShareOperatorNewWithLibrary()
{
    // The linker has replaced the functions only in the program. With MinGW, the library calls those in the
    // DLL of the compiler.
    const struct {
        const char* name;
        void* replacement;
    } functions[] = {
        // `new`, and `new[]`.
        {"_Znwy", reinterpret_cast<void*>(Allocate)},
        {"_Znay", reinterpret_cast<void*>(Allocate)},
        // The same with `std::nothrow`.
        {"_ZnwyRKSt9nothrow_t", reinterpret_cast<void*>(TryToAllocateNothrow)},
        {"_ZnayRKSt9nothrow_t", reinterpret_cast<void*>(TryToAllocateNothrow)},
        // `delete` and `delete[]`, without and with the size of the block.
        {"_ZdlPv", reinterpret_cast<void*>(Release)},
        {"_ZdaPv", reinterpret_cast<void*>(Release)},
        {"_ZdlPvy", reinterpret_cast<void*>(ReleaseSized)},
        {"_ZdaPvy", reinterpret_cast<void*>(ReleaseSized)},
    };
    for (const auto& f : functions) RedirectCalls(FindFunction(L"libstdc++-6.dll", f.name), f.replacement);

    // With MinGW, the library calls `malloc` and `free` only for other purposes. Don't redirect these calls.
    if (GetModuleHandleW(L"libstdc++-6.dll")) return;
    // Visual Studio links the operators into the library itself, where they call `malloc` and `free`.
    for (const wchar_t* library : {L"zemfilesdk.dll", L"zemfilesdkd.dll"}) {
        for (const wchar_t* runtime : {L"ucrtbase.dll", L"ucrtbased.dll"}) {
            RedirectCalls(FindFunction(runtime, "malloc"), reinterpret_cast<void*>(TryToAllocate), library);
            RedirectCalls(FindFunction(runtime, "free"), reinterpret_cast<void*>(Release), library);
        }
    }
}
