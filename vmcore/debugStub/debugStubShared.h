// What the debugger stub (debugStub.cc) and the monitor tell each other.
//
// The machine stops as a whole. The flag MONITOR_CONTROL_ENABLE_GUESTDEBUGGER asks for that; either
// side sets it. When all virtual CPUs stand and their "__VC" is complete, the one with the reason
// makes its call, and the process sets `inDebugger`. Both are cleared when the guest goes on. For a
// step the first one stays set, and only the virtual CPU `stepping` runs.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "vmcore/sharedArea.h"

enum DebugStubReason : uint8_t {
    DEBUGSTUB_NO_REASON = 0,
    DEBUGSTUB_INTERRUPT = 1,
    DEBUGSTUB_STEP = 2,
    DEBUGSTUB_BREAKPOINT = 3,
    DEBUGSTUB_WATCHPOINT = 4,
};

// Arguments of messages on the channel "debugStubChannel".
enum DebugStubMsg : uint16_t {
    DEBUGSTUB_MSG_STOP = 0,          // to one virtual CPU, which then has the reason
    DEBUGSTUB_MSG_ADD = 4,           // DebugStubPoint: to all, like the next two
    DEBUGSTUB_MSG_REMOVE = 5,        // DebugStubPoint
    DEBUGSTUB_MSG_CODE_CHANGED = 6,  // INT3 instructions have come or gone
};

enum DebugStubPointKind : uint32_t {
    DEBUGSTUB_EXECUTE = 1,
    DEBUGSTUB_WRITE = 2,
    DEBUGSTUB_ACCESS = 4,
};

struct DebugStubPoint {
    uint64_t address;  // linear
    uint32_t kind;     // DebugStubPointKind; 0: none for now
    uint32_t length;
};

// The arguments of USERCALL_DEBUG_STUB.
enum DebugStubCallType : uint32_t {
    DEBUGSTUB_CALL_IS_BREAKPOINT = 1,  // whose INT3 the caller has met
    DEBUGSTUB_CALL_ENTER = 2,          // the machine has stopped
    DEBUGSTUB_CALL_ENTER_TOO = 3,      // the same
    DEBUGSTUB_CALL_POINT_REFUSED = 7,  // by the host
};
struct DebugStubCall {
    DebugStubCallType type;
    uint8_t waits;           // ENTER: for a debugger, if none is there
    uint8_t isBreakpoint;    // out
    DebugStubReason reason;  // ENTER
    uint8_t reserved;
    uint64_t address;  // of the watchpoint that has been met, or the point that was refused
};

inline constexpr size_t kDebugStubPoints = 4;  // as many as processors have

struct DebugStubShared {
    int32_t channel;
    // Bit n: point n is in use. The process changes points only while they aren't, and tells the
    // monitor afterwards (debugPoints.h).
    std::atomic<uint32_t> used;
    uint8_t allowed;
    std::atomic<uint8_t> inDebugger;
    uint8_t hasINT3;                // instructions of the stub's are in guest memory
    std::atomic<uint8_t> ofProbes;  // bit n: point n is a probe script's, or was when last in use
    uint8_t reserved12[4];
    DebugStubPoint points[kDebugStubPoints];
    std::atomic<int32_t> stepping;  // the virtual CPU's number plus 1; 0: none
    uint8_t reserved84[60];
};
static_assert(offsetof(DebugStubShared, points) == 16 && sizeof(DebugStubShared) == 144);
inline constexpr SharedPerVM<DebugStubShared> kSharedDebugStub{"debugStubShared"};
