// The register halves of devices: what the monitor serves itself, over a record that it shares with
// the device's other half in the process.
//
// A half consists of two files here, and lands without a change to any other:
//
//     NAME.inc   its shared variables and the names of its functions, in the form of
//                monitor/interface.inc:
//                    SHARED(per_vm_qev, "hpetBlock", 2048)
//                    CALLBACK("HPETMemHandler")
//     NAME.cc    the functions, each claiming its name:
//                    MONITOR_MMIO_HANDLER("HPETMemHandler", AccessRegister);
//
// The process half then gives the SCB_GetHandle of that name to PhysMem_CreateMMIORegion or
// IOSpace_RegisterPortSCB. A device that only shares variables has only the first file.
//
// All functions of a half run on the monitor's stack of a virtual CPU. They take shared locks with
// MX_LockRec, in the order of their ranks, and may raise interrupts (intr.h, intrSource.h). For
// everything else they ask the process:
//
//     auto* const request = Monitor_NewArguments<AHCIRequest>(vcpu);
//     request->port = port;
//     Monitor_Call(vcpu, USERCALL_AHCI);  // the answer is in `request`
//
// Most user calls take the VM lock (rank 1000), so a half that makes one holds either no lock of a
// higher rank or the VM lock as well.
//
// Tests run both halves without a processor: see testing/halvesGuest.h.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "vmcore/userCalls.h"

struct ChannelMsg;
class IOSpaceAccessScope;
struct MonitorVCPU;

// ---- User calls --------------------------------------------------------------------------------

UserCallBlock* Monitor_GetCallBlock(MonitorVCPU* vcpu);
// Returns when the process has served the call, whose arguments are in the block.
void Monitor_Call(MonitorVCPU* vcpu, int number);

// The zeroed arguments of the next call. They last until the call after it.
template <typename Request>
Request* Monitor_NewArguments(MonitorVCPU* vcpu) {
    Request* const request = Monitor_GetCallBlock(vcpu)->As<Request>();
    memset(static_cast<void*>(request), 0, sizeof *request);
    return request;
}

// ---- Accesses ----------------------------------------------------------------------------------
//
// `value` holds what the guest writes, without bits above `size` bytes. For a read it starts as all
// ones, and the guest gets its low `size` bytes. Accesses may be unaligned.

// One element of an IN or OUT. The locks that the port was registered with are held.
struct MonitorPortAccess {
    uint16_t port;
    uint32_t size;  // 1, 2 or 4
    bool isWrite;
    uint32_t value;
    void* data;                 // as registered: in the shared area, or null
    IOSpaceAccessScope* locks;  // for handlers that must release them early
};
using MonitorPortFn = void (*)(MonitorVCPU* vcpu, MonitorPortAccess* access);

// An access within one page of a region. No lock is held.
struct MonitorMMIOAccess {
    uint32_t region;
    uint64_t offset;  // within the region
    uint32_t size;    // 1 to 8
    bool isWrite;
    uint64_t value;
    uint32_t regionValue;  // given to PhysMem_CreateMMIORegion: usually a SharedAreaRef
};
using MonitorMMIOFn = void (*)(MonitorVCPU* vcpu, MonitorMMIOAccess* access);

// A configuration access to a function that has asked for it (PCI_SetMonitorConfigHandler). The
// function's lock is held if it ranks below the VM lock; no other is.
struct MonitorConfigAccess {
    uint32_t offset;  // 0 to 0xFFF
    uint32_t size;    // 1, 2 or 4
    bool isWrite;
    uint32_t value;
    void* data;  // as registered: in the shared area, or null
};
// False leaves the access to the function's handler in the process.
using MonitorConfigFn = bool (*)(MonitorVCPU* vcpu, MonitorConfigAccess* access);

// Finds a page of a region made by PhysMem_CreateSCBLockerRegion with `value`: its address in the
// process, or null. It is asked whenever the memory map is made anew.
using MonitorPageLockerFn = void* (*)(MonitorVCPU* vcpu, uint64_t value, uint64_t page);

// A message of MonitorAction_PostMsg. `channel` is the whole name that the channel was registered
// under. No lock is held.
using MonitorChannelFn = void (*)(MonitorVCPU* vcpu, std::string_view channel,
                                  const ChannelMsg& msg);

// Once in each power-on, on virtual CPU 0, before guest code runs. All devices are powered on and,
// if the machine resumes, restored: the place to look up shared variables and to set timers.
using MonitorStartFn = void (*)(MonitorVCPU* vcpu);

// ---- Claims ------------------------------------------------------------------------------------

// One of the list of all claims of its kind, which is complete before main begins.
template <typename Function>
struct MonitorClaim {
    MonitorClaim(const char* claimed, Function handler)
        : name(claimed), function(handler), next(First()) {
        First() = this;
    }
    static const MonitorClaim*& First() {
        static const MonitorClaim* first = nullptr;
        return first;
    }

    const char* const name;
    const Function function;
    const MonitorClaim* const next;
};

#define MONITOR_CLAIM_JOIN(a, b) a##b
#define MONITOR_CLAIM_NAME(line) MONITOR_CLAIM_JOIN(monitorClaim, line)
#define MONITOR_CLAIM(type, name, function) \
    static const MonitorClaim<type> MONITOR_CLAIM_NAME(__LINE__)(name, function)

// `name` is that of a CALLBACK line.
#define MONITOR_PORT_HANDLER(name, function) MONITOR_CLAIM(MonitorPortFn, name, function)
#define MONITOR_MMIO_HANDLER(name, function) MONITOR_CLAIM(MonitorMMIOFn, name, function)
#define MONITOR_CONFIG_HANDLER(name, function) MONITOR_CLAIM(MonitorConfigFn, name, function)
#define MONITOR_PAGE_LOCKER(name, function) MONITOR_CLAIM(MonitorPageLockerFn, name, function)
// For all channels whose names begin with `prefix`: "E1000_" serves every adapter's.
#define MONITOR_CHANNEL_HANDLER(prefix, function) MONITOR_CLAIM(MonitorChannelFn, prefix, function)
#define MONITOR_START_HANDLER(function) MONITOR_CLAIM(MonitorStartFn, "", function)

// ---- Timers ------------------------------------------------------------------------------------

// A deadline in the guest's apparent time (TimeTracker_GetApparentTime), which stops while the
// machine is paused. Objects have static storage duration, and have no deadline when a machine
// starts.
//
// `expire` runs once for each deadline, on virtual CPU 0 with no lock held, about a millisecond
// late at most when the host keeps up. Another virtual CPU may just have set a new deadline, so it
// takes the device's lock and looks at the time.
class MonitorTimer {
  public:
    explicit MonitorTimer(void (*expire)(MonitorVCPU* vcpu));
    MonitorTimer(const MonitorTimer&) = delete;
    MonitorTimer& operator=(const MonitorTimer&) = delete;

    // On any virtual CPU. A deadline replaces the one before it.
    void Set(uint64_t apparentTime);
    void Cancel() { deadline_ = kNever; }

    // For the monitor's loop and its clock thread.
    static bool IsAnyDue();
    static uint64_t EarliestDeadline();  // UINT64_MAX: there is none
    static void ExpireDue(MonitorVCPU* vcpu);
    static void CancelAll();

  private:
    static constexpr uint64_t kNever = UINT64_MAX;
    static bool HasPassed(uint64_t deadline);

    void (*const expire_)(MonitorVCPU* vcpu);
    MonitorTimer* const next_;
    std::atomic<uint64_t> deadline_ = kNever;
};

// ---- Memory of devices -------------------------------------------------------------------------

struct MonitorPageRange {
    uint64_t first = 0;
    uint64_t end = 0;  // behind the last one

    bool IsEmpty() const { return first >= end; }
};
// Pages of a region that the guest has written since the last call; between the first and the last
// there may be others. Pages that the guest has ceased to see count as written. One region at a
// time can be watched. With no lock held.
MonitorPageRange MonitorMemory_TakeWritten(MonitorVCPU* vcpu, uint32_t region);

// ---- For the rest of the monitor ---------------------------------------------------------------

// Binds the claims to the addresses of this machine's image. Before the virtual CPUs start.
void MonitorHalves_Bind();
void MonitorHalves_Start(MonitorVCPU* vcpu);

// The function behind an address of the image (SCB_GetCallback); null when no half claims it.
MonitorPortFn MonitorHalves_FindPortHandler(uint64_t callback);
MonitorMMIOFn MonitorHalves_FindMMIOHandler(uint64_t callback);
MonitorConfigFn MonitorHalves_FindConfigHandler(uint64_t callback);
MonitorPageLockerFn MonitorHalves_FindPageLocker(uint64_t callback);

void MonitorHalves_ServeChannel(MonitorVCPU* vcpu, const ChannelMsg& msg);

// Whether the guest is in a sleep state, in which no virtual CPU runs its code. Asked each time
// before one would; it wakes the guest when that has been asked for.
bool MonitorPIIX4_IsAsleep(MonitorVCPU* vcpu);

// A write to memory that the guest may only read: the flash part of the firmware's ROM takes some.
void MonitorFlash_ServeWrite(MonitorVCPU* vcpu, const MonitorMMIOAccess& access);
