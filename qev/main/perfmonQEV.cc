// The machine's performance counters: what its disks and network adapters count, and its memory.
#include <atomic>
#include <optional>
#include <string>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/perfmon/diskCounters.h"
#include "lib/perfmon/netPerfmon.h"
#include "lib/perfmon/perfmon.h"
#include "lib/poll/poll.h"
#include "qev/calls/mainMem.h"
#include "qev/main/device/device.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/vm.h"

namespace {

constexpr int64_t kPeriodUs = 1'000'000;

// Owns the whole set. The machine and its counters are removed before it is reset.
Perfmon_Ptr perfmon;
// Null while counters are disabled or the machine could not be added. Power-off takes it as the
// sign that there are counters and a callback to remove.
PerfmonVM* machine = nullptr;
PerfmonCounter* lockedBytes = nullptr;
PerfmonCounter* memoryBytes = nullptr;
PerfmonCounter* touchedPercent = nullptr;

// Points to the variable that holds the counter, not to the counter, so that one loop can fill in
// and clear variables of the disk and network libraries too.
struct Row {
    PerfmonCounter** counter;
    const char* name;
    PerfmonCounterType type;
};
constexpr auto kCount = PerfmonCounterType::Count;
// The rows of this type are the ones that UpdateMemory sets; the others are only registered and
// removed here.
constexpr auto kValue = PerfmonCounterType::Value;
constexpr Row kRows[] = {
    {&diskLibPerfmonNumHostIOs, "DiskLibNumHostIOs", kCount},
    {&diskLibPerfmonNumHostReads, "DiskLibNumHostReads", kCount},
    {&diskLibPerfmonNumHostWrites, "DiskLibNumHostWrites", kCount},
    {&diskLibPerfmonNumHostIOBytes, "DiskLibNumHostIOBytes", kCount},
    {&diskLibPerfmonNumHostReadBytes, "DiskLibNumHostReadBytes", kCount},
    {&diskLibPerfmonNumHostWriteBytes, "DiskLibNumHostWriteBytes", kCount},
    {&lockedBytes, "MemoryGuestLockedMemoryBytes", kValue},
    {&memoryBytes, "MemoryGuestVirtualPhysicalMemoryBytes", kValue},
    {&touchedPercent, "MemoryPercentGuestPhysicalMemoryTouched", kValue},
    {&netPerfmonNumIOs, "NetNumIOs", kCount},
    {&netPerfmonNumIOBytes, "NetNumIOBytes", kCount},
    {&netPerfmonNumErrors, "NetNumErrors", kCount},
    {&netPerfmonNumSendIOs, "NetNumSendIOs", kCount},
    {&netPerfmonNumSendIOBytes, "NetNumSendIOBytes", kCount},
    {&netPerfmonNumSendErrors, "NetNumSendErrors", kCount},
    {&netPerfmonNumReceiveIOs, "NetNumReceiveIOs", kCount},
    {&netPerfmonNumReceiveIOBytes, "NetNumReceiveIOBytes", kCount},
    {&netPerfmonNumReceiveErrors, "NetNumReceiveErrors", kCount},
};

// The first key that is set wins; the machine's id is the last resort, so theCurrentVM must be set
// by then.
std::string GetMachineName() {
    for (const char* const key : {"displayName", "guestOS"}) {
        if (const std::optional<std::string> name = ConfigDB_GetString(nullptr, key)) {
            return *name;
        }
    }
    return std::to_string(theCurrentVM->id);
}

void Set(PerfmonCounter* counter, uint64_t value) {
    if (counter != nullptr) {
        // Another thread may read the value meanwhile, so the store must be whole. No other data
        // depends on it, so relaxed order is enough.
        std::atomic_ref(counter->value).store(value, std::memory_order_relaxed);
    }
}

void UpdateMemory(void*) {
    VMMonMemInfo info = {.numVMs = kVMMonMaxVMs};
    // The index is checked before it selects an entry of the array. On failure the counters keep
    // their last values.
    if (!VMMon_GetMemInfo(&info) || info.callerIndex >= kVMMonMaxVMs) {
        return;
    }
    const VMMonMemInfoVM& vm = info.vms[info.callerIndex];
    // Widened before the multiplication: 1,048,576 pages of 4,096 bytes are 2^32 bytes, one more
    // than 32 bits can hold.
    Set(lockedBytes, uint64_t{vm.locked} * kPageSize);
    Set(memoryBytes, uint64_t{MainMem_GetSizeMB()} << 20);
    Set(touchedPercent, vm.touchedPct);
}

// Returns true on every path, so a machine without counters still powers on.
bool Perfmon_PowerOn() {
    if (!ConfigDB_GetBool(true, "perfmon.enabled")) {
        return true;
    }
    perfmon = Perfmon_Create();
    machine = Perfmon_AddVM(perfmon.get(), GetMachineName());
    if (machine != nullptr) {
        for (const Row& row : kRows) {
            *row.counter = Perfmon_AddCounter(machine, row.name, row.type);
        }
        // Comes after the loop, so that the counters are in place before the first update.
        VERIFY(Poll_CallbackRTime(UpdateMemory, nullptr, kPeriodUs, true, nullptr) == PollSuccess);
    }
    return true;
}

void Perfmon_PowerOff(Device*) {
    if (machine != nullptr) {
        // Goes first, so that no new update starts on counters that are being removed. The
        // function and its null argument are the same as at registration.
        Poll_CallbackRemoveRTime(UpdateMemory, nullptr, true);
        for (const Row& row : kRows) {
            // The variable is already null when its counter is removed, so nobody can pick up the
            // old pointer from it afterwards.
            Perfmon_RemoveCounter(std::exchange(*row.counter, nullptr));
        }
        Perfmon_RemoveVM(perfmon.get(), std::exchange(machine, nullptr));
    }
    perfmon.reset();
}

POWERON_ROW(52, "Perfmon", Perfmon_PowerOn, Perfmon_PowerOff);

}  // namespace
