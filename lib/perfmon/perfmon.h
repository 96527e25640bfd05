// Performance counters: named 64-bit numbers, grouped by virtual machine.
//
// The registry lives in sections laid out for sharing, which on this host are private memory of
// the process. Create, add and remove on one thread, the main thread; any thread may count:
//
//     Perfmon_Count(netPerfmonNumIOs, 1);
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>

enum class PerfmonCounterType : int32_t {
    Value = 0,  // holds a current value
    Count = 1,  // counts events or bytes
};

struct PerfmonCounter {
    char name[40];
    PerfmonCounterType type;
    int32_t useCount;  // 0: the slot is free
    uint64_t value;    // changed with atomic operations only
};
static_assert(sizeof(PerfmonCounter) == 56);

struct Perfmon;
struct PerfmonVM;

void Perfmon_Destroy(Perfmon* perfmon);  // with the machines that it added
struct Perfmon_Deleter {
    void operator()(Perfmon* perfmon) const { Perfmon_Destroy(perfmon); }
};
using Perfmon_Ptr = std::unique_ptr<Perfmon, Perfmon_Deleter>;

// An instance of the registry. Blanks of the name become "_". Null when it can't be set up.
Perfmon_Ptr Perfmon_Create(std::string_view name, int processNumber);

// A machine, named with at most 511 bytes; the instance owns it. Null when there are 500 already.
PerfmonVM* Perfmon_AddVM(Perfmon* perfmon, std::string_view name);
void Perfmon_RemoveVM(Perfmon* perfmon, PerfmonVM* vm);  // nulls are accepted

// A counter at 0, named with at most 39 bytes, that stays in place until it or its machine is
// removed. Null when no memory can be had.
PerfmonCounter* Perfmon_AddCounter(Perfmon* perfmon, PerfmonVM* vm, std::string_view name,
                                   PerfmonCounterType type);
void Perfmon_RemoveCounter(Perfmon* perfmon, PerfmonVM* vm, PerfmonCounter* counter);

// Adds to a counter; does nothing when there is none.
inline void Perfmon_Count(PerfmonCounter* counter, uint64_t amount) {
    if (counter != nullptr) {
        std::atomic_ref(counter->value).fetch_add(amount, std::memory_order_relaxed);
    }
}
