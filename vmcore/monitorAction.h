// Asking the monitor of a virtual CPU to do something.
//
// An action is one of 128 bits: raising it makes the monitor run the handler registered for it, and
// raising it again before that changes nothing. A message is a small record that is queued; the
// monitor receives a virtual CPU's messages in the order in which they were posted. Both get the
// virtual CPU's attention: it leaves guest code or wakes up where that matters.
//
// Any thread may call, from the power-on of "MonitorAction" to its power-off; nothing here blocks
// on a virtual CPU. Posting takes the ring's lock (rank 2000), so no lock of a higher rank may be
// held. Functions without a virtual CPU among their arguments act on the caller's own, and on
// virtual CPU 0 from threads that run none (MonitorAction_TargetVCPU).
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "qev/calls/vcpus.h"
#include "vmcore/monitorActionShared.h"

struct VCPUSet;

int MonitorAction_TargetVCPU();

// ---- Messages ----------------------------------------------------------------------------------

// A message whose body is `body`, for instance a record or a uint32_t.
template <typename Body>
MonitorActionMsg MonitorAction_BuildMsg(MonitorMsgKind kind, const Body& body) {
    static_assert(std::is_trivially_copyable_v<Body> && sizeof(Body) <= 52);
    MonitorActionMsg msg = {};
    memcpy(msg.body, &body, sizeof body);
    msg.kindWord = kMonitorMsgValid + kind;
    return msg;
}
inline MonitorActionMsg MonitorAction_BuildMsg(MonitorMsgKind kind) {
    MonitorActionMsg msg = {};
    msg.kindWord = kMonitorMsgValid + kind;
    return msg;
}

void MonitorAction_EnqueueMsg(const MonitorActionMsg& msg, int vcpu);
void MonitorAction_PostMsgToAll(const MonitorActionMsg& msg);

// For the monitor's half of a device: a message on its channel (channel.h), with up to 48 bytes of
// payload; a longer one ends the process. `flagged` messages are received even by a virtual CPU
// that is being stopped.
void MonitorAction_PostMsg(int channel, uint16_t argument, const void* payload, size_t length,
                           bool flagged);
void MonitorAction_PostMsgToVCPU(int channel, uint16_t argument, const void* payload, size_t length,
                                 bool flagged, int vcpu);
void MonitorAction_PostMsgToSet(int channel, uint16_t argument, const void* payload, size_t length,
                                bool flagged, const VCPUSet& vcpus);

// A PCI device plug-in's access is pending (1) or complete (0).
void MonitorAction_PostPluginNotice(uint32_t value, int vcpu);

// ---- Actions -----------------------------------------------------------------------------------

// Those that the process raises, or whose handlers matter to it. From 46 on, up to 126, numbers are
// given out by MonitorAction_AllocHandler.
enum MonitorActionNumber : uint32_t {
    MONITOR_ACTION_FAST_IPI = 2,
    MONITOR_ACTION_EXIT = 10,  // ends the virtual CPUs' threads
    MONITOR_ACTION_RELEASE_REQUESTS = 17,
    MONITOR_ACTION_BALLOON_RESET = 18,
    MONITOR_ACTION_VTSC_STOP_ALL = 20,
    MONITOR_ACTION_STEAL_CLOCK_UPDATE = 21,
    MONITOR_ACTION_TOOLS_TIME_SYNC = 22,
    MONITOR_ACTION_TIMER = 23,
    MONITOR_ACTION_INTR_LINE = 24,
    MONITOR_ACTION_INTR = 25,
    MONITOR_ACTION_LOCAL_INTR = 26,
    MONITOR_ACTION_NOP = 27,  // only gets attention
    MONITOR_ACTION_STATS = 33,
    MONITOR_ACTION_DRAIN_LOG = 34,
    MONITOR_ACTION_PAUSE = 38,
    MONITOR_ACTION_CONTROL_FLAGS = 40,
    MONITOR_ACTION_MACHINE_CHECK = 43,
    MONITOR_ACTION_PT_OVERFLOW = 44,
    MONITOR_ACTION_MESSAGES = 45,  // the ring has messages
    MONITOR_ACTION_CONTINUE = 127,
};
inline constexpr uint32_t kMonitorActions = 128;
inline constexpr uint32_t kMonitorActionNone = UINT32_MAX;

void MonitorAction_Raise(uint32_t action, int vcpu);
// True when one of the virtual CPUs wasn't executing in the monitor.
bool MonitorAction_RaiseOnSet(uint32_t action, const VCPUSet& vcpus);
bool MonitorAction_RaiseOnAll(uint32_t action);

void MonitorAction_RequestExit();
// A key or button has woken a machine that was powered on into suspension. Does nothing otherwise.
void MonitorAction_WakeFromPoweronSuspend();

bool MonitorAction_IsPending(int vcpu);  // some action is

// Registers the handler of an action, an address in the monitor (SCB_GetCallback) with two words of
// data. Bit n of `classes` puts the action into class n, of ten. With the VM lock held, or while
// the machine powers on.
void MonitorAction_RegisterHandler(uint32_t action, uint64_t handler, uint32_t data, uint32_t data2,
                                   uint32_t classes);
// The same for the lowest free number, which is returned; kMonitorActionNone when there is none.
uint32_t MonitorAction_AllocHandler(uint64_t handler, uint32_t data, uint32_t data2,
                                    uint32_t classes);

// Logs what every virtual CPU has pending; ends the process when `bugNr` isn't 0.
void MonitorAction_Dump(int bugNr);

// What the caller of MonitorActionSetBit must do, with no ring lock held.
enum MonitorActionAttention : uint32_t {
    MONITOR_ATTENTION_KICK = 0x1,  // make the virtual CPU leave the monitor
    MONITOR_ATTENTION_WAKE = 0x2,  // signal its event, if its thread waits
};
uint32_t MonitorActionSetBit(MonitorActionShared* shared, uint32_t action, int vcpu,
                             bool kickByClass);
