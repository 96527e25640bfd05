// The machine as its engine runs it, and the place of the monitor behind vmmon.
//
// vmmon makes the machine, with the devices that the engine serves itself (both 8259s, I/O
// APIC, local APICs, PIT, port 0x61), and destroys it; it makes virtual CPUs leave guest code and
// keeps a clock thread. What the virtual CPUs execute is the monitor's business: it registers
// itself here and makes its requests of the engine directly.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "vmmon/engine.h"
#include "vmmon/requests.h"

struct VMMonVCPU {
    VMMonUnit unit;
    uint32_t apicId;
    kvm_run* run;  // shared with the engine
};

struct VMMonGuest {
    const std::unique_ptr<VMMonEngine> engine;
    const VMMonUnit host = {engine.get(), kVMMonHostUnit};
    const VMMonUnit vm = {engine.get(), kVMMonMachineUnit};
    std::vector<VMMonVCPU> vcpus;
};

struct VMMonMonitor {
    // What the monitor image that the process loads must say of itself: both are built from one
    // list of names.
    std::string_view hostParameters;
    // Runs a virtual CPU on the calling thread, which is always the same, until it has a call for
    // the process; returns the call's number, or -1 with errno. A kick sets the run record's
    // "immediate_exit" and ends a KVM_RUN that is under way; clearing that is the monitor's part,
    // before it looks at what it was kicked for.
    int (*runVCPU)(VMMonGuest* guest, int vcpu);
    // On the clock thread, from the machine's creation to its release, at most once a millisecond.
    // Returns in how many it is to be called again. May be null.
    uint32_t (*tick)(VMMonGuest* guest, uint32_t elapsedMs);
};
// Without a monitor machines can be made, but not run. `monitor` stays the caller's; called before
// a machine is made.
void VMMonGuest_SetMonitor(const VMMonMonitor* monitor);

// Has the clock tick within a millisecond, whatever the last tick has returned. Any thread.
void VMMonGuest_WakeClock();

// Below: the device's own calls. Main thread, unless said otherwise.

// Makes the process's machine, with a virtual CPU for each APIC id. 0, or an error number.
[[nodiscard]] int VMMonGuest_Create(std::unique_ptr<VMMonEngine> engine,
                                    std::string_view hostParameters,
                                    std::span<const uint32_t> apicIds);
// No virtual CPU may be running. Does nothing without a machine.
void VMMonGuest_Release();
// On the virtual CPU's thread: -1 with errno, or the monitor's call.
int VMMonGuest_RunVCPU(uint32_t vcpu);
// Any thread, while the machine exists.
void VMMonGuest_Kick(uint32_t vcpu);
void VMMonGuest_KickSet(const VCPUSet& set);
