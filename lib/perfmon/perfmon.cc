/*
 * Keeps machines in a list and each machine's counters in a deque, so callers can hold plain
 * pointers to both. Removing a counter only frees its slot for the next one added to that machine;
 * the memory goes when the machine or the registry does.
 */
#include "lib/perfmon/perfmon.h"

#include "lib/string/str.h"

#include <algorithm>
#include <deque>
#include <list>
#include <string>

struct PerfmonVM {
    std::string name;
    std::deque<PerfmonCounter> counters;  // grows at its end only, so that counters never move
};

struct Perfmon {
    std::list<PerfmonVM> vms;
};

Perfmon_Ptr Perfmon_Create() { return Perfmon_Ptr(new Perfmon); }

void Perfmon_Destroy(Perfmon* perfmon) { delete perfmon; }

PerfmonVM* Perfmon_AddVM(Perfmon* perfmon, std::string_view name) {
    constexpr size_t maxVMs = 500;
    if (perfmon->vms.size() >= maxVMs) {
        return nullptr;
    }
    return &perfmon->vms.emplace_back(PerfmonVM{std::string(name), {}});
}

void Perfmon_RemoveVM(Perfmon* perfmon, PerfmonVM* vm) {
    if (perfmon != nullptr) {
        // Compares addresses, since several machines may have the same name.
        perfmon->vms.remove_if([vm](const PerfmonVM& other) { return &other == vm; });
    }
}

PerfmonCounter* Perfmon_AddCounter(PerfmonVM* vm, std::string_view name, PerfmonCounterType type) {
    auto slot = std::ranges::find(vm->counters, 0, &PerfmonCounter::useCount);
    if (slot == vm->counters.end()) {
        slot = vm->counters.emplace(slot);
    }
    // The precision is needed because a string_view may lack a terminating zero.
    Str_Snprintf(slot->name, sizeof slot->name, "%.*s", static_cast<int>(name.size()), name.data());
    slot->type = type;
    slot->useCount = 1;
    // Atomic, because another thread may still be counting through the slot's former pointer.
    std::atomic_ref(slot->value).store(0, std::memory_order_relaxed);
    return &*slot;
}

void Perfmon_RemoveCounter(PerfmonCounter* counter) {
    if (counter != nullptr) {
        counter->useCount--;
    }
}
