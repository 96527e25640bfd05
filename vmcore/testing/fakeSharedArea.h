// For tests: a shared area without a monitor's image. Included by one source of a test program.
//
// Variables come into being, zeroed, when they are first looked up, each on cache lines of its own
// and, where it fits, within a page. A lookup with another size fails the test. Reserved ones have
// the size and alignment that were asked for. Functions of the monitor (sharedCallbacks.h) exist,
// too: their addresses are places in fakeSharedArea::callbacks. PowerOn is needed for what goes
// through the tables of pointers (vcpuRegisters.h, too) and to start afresh.
#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/intr/vcpuLapic.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/time/vcpuTimes.h"

namespace fakeSharedArea {

inline constexpr size_t kLength = 256 << 20;  // of addresses; pages come when they are touched

struct Variable {
    void* address;
    size_t size;
};
inline std::mutex mutex;
inline std::map<std::tuple<int, int, std::string>, Variable> variables;
inline size_t used = 0;
inline std::vector<VCPUTimes*> times;
inline std::vector<VCPULapic*> lapics;
inline std::vector<VCPUContext*> contexts;

struct Reservation {
    uint32_t size;
    uint32_t alignment = 64;
};
inline std::map<std::string, Reservation> reservations;

inline std::vector<std::string> callbacks;  // names, by handle

// Every pointer into the area ends.
inline void PowerOff() {
    std::lock_guard guard(mutex);
    vcpuTimesPtrs = nullptr;
    lapicPtrs = nullptr;
    vcpuContextPtrs = nullptr;
    variables.clear();
    reservations.clear();
    if (sharedAreaBase != nullptr) {
        munmap(std::exchange(sharedAreaBase, nullptr), kLength);
    }
    used = 0;
}

inline void* Allocate(size_t size, size_t alignment) {
    if (sharedAreaBase == nullptr) {
        sharedAreaBase = mmap(nullptr, kLength, PROT_READ | PROT_WRITE,
                              MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    }
    if (used % 4096 + size > 4096) {
        alignment = std::max<size_t>(alignment, 4096);
    }
    used = (used + alignment - 1) / alignment * alignment;
    void* address = static_cast<char*>(sharedAreaBase) + used;
    used += size;
    return address;
}

inline void PowerOn(int numVCPUs) {
    PowerOff();
    times.clear();
    lapics.clear();
    contexts.clear();
    for (int vcpu = 0; vcpu < numVCPUs; vcpu++) {
        times.push_back(SharedArea_GetInterVCPU<VCPUTimes>(vcpu, "vcpuTimes"));
        lapics.push_back(SharedArea_GetInterVCPU<VCPULapic>(vcpu, "lapic"));
        contexts.push_back(kSharedContext.Get(vcpu));
    }
    vcpuTimesPtrs = times.data();
    lapicPtrs = lapics.data();
    vcpuContextPtrs = contexts.data();
}

}  // namespace fakeSharedArea

void* SharedArea_Lookup(SharedAreaClass which, int copy, const char* name, size_t size,
                        uint32_t* offset) {
    using namespace fakeSharedArea;
    std::lock_guard guard(mutex);
    auto found = variables.find({which, copy, name});
    if (found == variables.end()) {
        const auto reserved = reservations.find(name);
        const bool isReserved = which == SHARED_PER_VM_QEV && reserved != reservations.end();
        const Reservation place =
            isReserved ? reserved->second : Reservation{.size = static_cast<uint32_t>(size)};
        found = variables
                    .emplace(std::tuple(which, copy, name),
                             Variable{Allocate(place.size, place.alignment), place.size})
                    .first;
    }
    EXPECT_EQ(found->second.size, size) << name;
    if (offset != nullptr) {
        *offset = 0;  // each is a copy of its own
    }
    return found->second.address;
}
SharedAreaRef SharedArea_GetRef(const void* address) {
    if (address == nullptr) {
        return 0;
    }
    const auto offset =
        static_cast<size_t>(static_cast<const char*>(address) - static_cast<char*>(sharedAreaBase));
    EXPECT_LT(offset, fakeSharedArea::kLength) << "no address of the shared area";
    return static_cast<SharedAreaRef>(offset + 4096);
}
void* SharedArea_GetPerVM(const char* name, size_t size) {
    return SharedArea_Lookup(SHARED_PER_VM_QEV, 0, name, size, nullptr);
}
void* SharedArea_GetInterVCPU(int vcpu, const char* name, size_t size) {
    return SharedArea_Lookup(SHARED_INTER_VCPU_QEV, vcpu, name, size, nullptr);
}
void* SharedArea_GetPerVCPU(int vcpu, const char* name, size_t size) {
    return SharedArea_Lookup(SHARED_PER_VCPU_QEV, vcpu, name, size, nullptr);
}
void SharedArea_ReserveAligned(const std::string& name, uint32_t size, uint32_t alignment) {
    fakeSharedArea::reservations[name] = {size, alignment};
}
void SharedArea_Reserve(const std::string& name, uint32_t size) {
    SharedArea_ReserveAligned(name, size, 64);
}
uint32_t SCB_GetHandle(const char* name) {
    using fakeSharedArea::callbacks;
    std::lock_guard guard(fakeSharedArea::mutex);
    auto found = std::ranges::find(callbacks, name);
    if (found == callbacks.end()) {
        found = callbacks.insert(found, name);
    }
    return static_cast<uint32_t>(found - callbacks.begin());
}
uint64_t SCB_GetCallback(uint32_t handle) { return handle; }
