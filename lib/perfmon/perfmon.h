// Performance counters: named 64-bit numbers, grouped by virtual machine.
//
// Whoever counts keeps a pointer to its counter, null while there is none:
//
//     Perfmon_Count(netPerfmonNumIOs, 1);
//
// Machines and counters are added and removed on one thread, the main thread; any thread may
// count.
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

struct Perfmon;
struct PerfmonVM;

void Perfmon_Destroy(Perfmon* perfmon);  // with its machines and counters
struct Perfmon_Deleter {
    void operator()(Perfmon* perfmon) const { Perfmon_Destroy(perfmon); }
};
using Perfmon_Ptr = std::unique_ptr<Perfmon, Perfmon_Deleter>;
Perfmon_Ptr Perfmon_Create();

// A machine, which the registry owns. Null when there are 500 already.
PerfmonVM* Perfmon_AddVM(Perfmon* perfmon, std::string_view name);
void Perfmon_RemoveVM(Perfmon* perfmon, PerfmonVM* vm);  // with its counters; accepts nulls

// A counter at 0, named with at most 39 bytes. It stays in place until it is removed.
PerfmonCounter* Perfmon_AddCounter(PerfmonVM* vm, std::string_view name, PerfmonCounterType type);
void Perfmon_RemoveCounter(PerfmonCounter* counter);  // accepts null

// Adds to a counter; does nothing when there is none.
inline void Perfmon_Count(PerfmonCounter* counter, uint64_t amount) {
    if (counter != nullptr) {
        std::atomic_ref(counter->value).fetch_add(amount, std::memory_order_relaxed);
    }
}
