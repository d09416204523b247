#include "zemfilesdk/platform/thread_slot.h"

#include <array>
#include <atomic>
#include <memory>
#include <new>
#include <utility>

#include "zemfilesdk/platform/windows/api_p.h"

// No header declares this function of Windows.
extern "C" BOOLEAN NTAPI RtlDllShutdownInProgress();

namespace zemsdk_vq_infra::platform {

namespace {

constexpr size_t kMaxSlots = 64;
/// How often `EndThread` searches for values that the functions of other slots have set again.
constexpr int kMaxRounds = 4;

/// The values of a thread, by the index of the slot.
using Values = std::array<void*, kMaxSlots>;

std::array<ThreadSlot::Destroyer, kMaxSlots> gDestroyers;
std::atomic<unsigned int> gSlotCount{0};

/// Windows calls this function at the end of each thread that has set a value.
void NTAPI EndThread(void* values);

/// Returns the index under which Windows stores the `Values` of each thread. All slots share a single index,
/// since a process can have only 128 of them in older versions of Windows.
DWORD GetIndex()
{
    static const DWORD index = FlsAlloc(EndThread);
    if (index == FLS_OUT_OF_INDEXES) throw std::bad_alloc();
    return index;
}

Values* GetValues()
{
    return static_cast<Values*>(FlsGetValue(GetIndex()));
}

void NTAPI EndThread(void* block)
{
    // At the end of the process, Windows has already ended all other threads. They could have locked a mutex
    // that the functions of the slots need.
    if (RtlDllShutdownInProgress()) return;
    const std::unique_ptr<Values> values(static_cast<Values*>(block));
    // The functions can use the slots.
    FlsSetValue(GetIndex(), block);
    bool isEmpty = false;
    for (int round = 0; round < kMaxRounds && !isEmpty; ++round) {
        isEmpty = true;
        for (size_t i = 0; i < kMaxSlots; ++i) {
            void* value = std::exchange((*values)[i], nullptr);
            if (value == nullptr) continue;
            gDestroyers[i](value);
            isEmpty = false;
        }
    }
    FlsSetValue(GetIndex(), nullptr);
}

}  // namespace

ThreadSlot::ThreadSlot(Destroyer destroy) : mIndex(gSlotCount++)
{
    if (mIndex >= kMaxSlots) throw std::bad_alloc();
    gDestroyers[mIndex] = destroy;
}

void* ThreadSlot::Get() const
{
    const Values* values = GetValues();
    return values != nullptr ? (*values)[mIndex] : nullptr;
}

void ThreadSlot::Set(void* value) const
{
    Values* values = GetValues();
    if (values == nullptr) {
        auto created = std::make_unique<Values>();
        if (!FlsSetValue(GetIndex(), created.get())) throw std::bad_alloc();
        values = created.release();
    }
    (*values)[mIndex] = value;
}

}  // namespace zemsdk_vq_infra::platform
