// What a virtual CPU's monitor is asked to do: the shared variable "monitorActionShared", one for
// each virtual CPU. Only monitorAction.cc, the interrupt code (its two masks) and the monitor touch
// it.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

// What a message is about. The monitor's half of the named module receives it.
enum MonitorMsgKind : uint32_t {
    MONITOR_MSG_CHANNEL = 0,          // ChannelMsg, for the channel's owner
    MONITOR_MSG_CHANNEL_FLAGGED = 1,  // the same, served ahead of a stop
    MONITOR_MSG_A20 = 3,              // none
    MONITOR_MSG_RESET = 6,            // u32: 1 the whole machine, 0 this virtual CPU
    MONITOR_MSG_CHECKPOINT = 7,       // none
    MONITOR_MSG_MEMORY_MAP = 10,      // u64: the generation of the guest's memory map
    MONITOR_MSG_CONTROL = 11,         // u32, from test code in the guest
    MONITOR_MSG_CPU_SIGNAL = 12,      // interrupts: SMI or NMI
    MONITOR_MSG_MSI = 13,             // interrupts
    MONITOR_MSG_MSI_SPECIAL = 14,     // interrupts: delivered as SMI, NMI, INIT or start-up
    MONITOR_MSG_TRACED_WRITE = 15,    // guest memory
    MONITOR_MSG_ST_CALLBACK = 16,     // ChannelMsg whose channel is the index of the callback
    MONITOR_MSG_PAGES_CHANGED = 17,   // guest memory
    MONITOR_MSG_POLL_DEADLINE = 19,   // none
    MONITOR_MSG_IO_SPACE = 24,        // none: the map of I/O ports has changed
    MONITOR_MSG_VPROBE = 30,          // VProbeMsg: a probe script comes or goes
    MONITOR_MSG_VTDELAY_ADDED = 32,   // virtual time
    MONITOR_MSG_VTDELAY_FIRED = 33,   // virtual time
    MONITOR_MSG_LAZY_TIMER = 37,      // time tracker
    MONITOR_MSG_STEAL_CLOCK = 38,     // time tracker
    MONITOR_MSG_PCI_ROUTE = 39,       // interrupts: a line moves between inputs of the PIC
    MONITOR_MSG_PCI_PLUGIN = 40,      // u32
};
inline constexpr int kMonitorMsgKinds = 43;

struct MonitorActionMsg {
    alignas(8) uint8_t body[52];  // a record by kind
    uint32_t kindWord;            // kMonitorMsgValid + kind; all ones in a slot never used

    MonitorMsgKind Kind() const { return static_cast<MonitorMsgKind>(kindWord & ~0x8000u); }
    template <typename Body>
    Body As() const {
        static_assert(std::is_trivially_copyable_v<Body> && sizeof(Body) <= sizeof body);
        Body result;
        memcpy(&result, body, sizeof result);
        return result;
    }
};
static_assert(offsetof(MonitorActionMsg, kindWord) == 52 && sizeof(MonitorActionMsg) == 56);
inline constexpr uint32_t kMonitorMsgValid = 0x8000;

inline constexpr size_t kChannelMsgPayload = 48;
struct ChannelMsg {
    uint16_t channel;
    uint16_t argument;
    uint8_t payload[kChannelMsgPayload];
};
static_assert(sizeof(ChannelMsg) == 52);

inline constexpr uint32_t kMonitorActionRingSlots = 32;

struct MonitorActionShared {
    uint8_t reserved0[64];
    std::atomic<uint64_t> pending[2];  // bit n of word n / 64: action n; cleared by the monitor
    std::atomic<uint8_t> anyPending;   // set with every action
    uint8_t reserved81[23];
    // Interrupt lines modulo 32, set under "intrLock" and cleared by the monitor.
    std::atomic<uint32_t> lineEdges;
    std::atomic<uint32_t> lineChanges;
    uint8_t reserved112[2];
    std::atomic<uint8_t> waiting;   // the thread waits in the process
    std::atomic<uint8_t> kickMode;  // the monitor's: MonitorKickMode
    std::atomic<uint32_t> overflowCount;
    MXEvent wakeUp;
    // The ring: messages in order, from `head` on.
    MXLock ringLock;
    uint32_t head;
    uint32_t count;
    uint32_t capacity;
    MonitorActionMsg ring[kMonitorActionRingSlots];
};
static_assert(offsetof(MonitorActionShared, pending) == 64);
static_assert(offsetof(MonitorActionShared, anyPending) == 80);
static_assert(offsetof(MonitorActionShared, lineEdges) == 104);
static_assert(offsetof(MonitorActionShared, lineChanges) == 108);
static_assert(offsetof(MonitorActionShared, waiting) == 114);
static_assert(offsetof(MonitorActionShared, overflowCount) == 116);
static_assert(offsetof(MonitorActionShared, wakeUp) == 120);
static_assert(offsetof(MonitorActionShared, ringLock) == 144);
static_assert(offsetof(MonitorActionShared, head) == 156);
static_assert(offsetof(MonitorActionShared, ring) == 168);
static_assert(sizeof(MonitorActionShared) == 1960);

// When a virtual CPU that runs in the monitor is kicked out of it.
enum MonitorKickMode : uint8_t {
    MONITOR_KICK_BY_CLASS = 0,  // for actions and messages of class 0
    MONITOR_KICK_ALWAYS = 1,    // any other value: never
};

inline constexpr SharedInterVCPU<MonitorActionShared> kSharedActions{"monitorActionShared"};
