// What emitted code and the runtime know of each other.
//
// Emitted code is a stack machine on the processor's own stack: every expression pushes one word of
// 8 bytes. Arithmetic, control flow and a thread's own integers are inline; for all else the code
// calls a function of the callout table, with its arguments on the stack, the first one on top:
//
//     uint64_t Callout(int count, uint64_t* args);
//
// Emitted code has no unwinding tables, so no C++ exception may pass through it. A callout whose
// function throws a VpError catches it, leaves the catch block and all scopes, and then calls
// longjmp into the innermost frame that VP_CALLOUT_EXC_PUSH opened, or into the one that was
// opened before VpTCEnter.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/misc/rateConv.h"
#include "lib/vprobe/variables.h"

enum VpCallout : uint32_t {
    VP_CALLOUT_RUNTIME = 0,
    VP_CALLOUT_BUILTIN = 1,
    VP_CALLOUT_LOAD = 2,
    VP_CALLOUT_STORE = 3,
    VP_CALLOUT_AGGR_SAMPLE = 4,
    VP_CALLOUT_BAG_INSERT = 5,
    VP_CALLOUT_BAG_READ = 6,
    VP_CALLOUT_BAG_ITERATE = 7,
    VP_CALLOUT_LOAD_STR = 8,
    VP_CALLOUT_SET_STR = 9,
    VP_CALLOUT_SPRINTF = 10,
    VP_CALLOUT_EXC_PUSH = 11,  // returns the jmp_buf of a new exception frame
    VP_CALLOUT_EXC_POP = 12,
    VP_CALLOUT_EXC_THROW = 13,
    VP_CALLOUT_SETJMP = 14,  // int (*)(jmp_buf), which emitted code calls as it is
    VP_CALLOUT_LONGJMP = 15,
    VP_CALLOUT_RAISE_CODE = 16,  // [[noreturn]] void (*)(VpRaisedCode), on an aligned stack
    VP_CALLOUT_READ_PMC = 17,
    VP_CALLOUT_READ_MSR = 18,
    VP_CALLOUT_GET_MEM_INFO = 19,
    VP_CALLOUT_GET_VMCS = 20,
    VP_CALLOUT_FIND_CONST = 21,
    VP_CALLOUT_PTSC_GET = 22,
};
inline constexpr size_t kVpCallouts = 23;

struct VpCalloutTable {
    const void* functions[kVpCallouts];  // by VpCallout
};
using VpCalloutFn = uint64_t (*)(int count, uint64_t* args);

// The errors that emitted code finds by itself.
enum VpRaisedCode : uint64_t {
    VP_RAISED_STACK = 1,
    VP_RAISED_ARGUMENTS = 2,
    VP_RAISED_DIVISION = 3,
    VP_RAISED_COST = 4,
    VP_RAISED_ASSERTION = 5,
};

// Built at every entry. The code has its address in rbx.
struct VpProbeFrame {
    uint64_t stackLimit;  // the lowest address that the stack pointer may have
    uint64_t reserved;
    const VpCalloutTable* callouts;
    const void* callCallout;  // VProbeExec_TCCallout
    VpPerThread* variables;   // the thread's own
    const VpInstance* instance;
    uint64_t numArguments;  // of the firing
    uint64_t cost;          // 0 at entry
};
static_assert(sizeof(VpProbeFrame) == 64);

extern "C" {
// Runs the code of a probe. Returns 0.
uint64_t VpTCEnter(VpProbeFrame* frame, const void* code);
// For emitted code alone: calls `callout` on an aligned stack.
uint64_t VProbeExec_TCCallout(int count, uint64_t* args, const void* callout);
}

// ---- Numbers that emitted code passes ----------------------------------------------------------

// The first argument of VP_CALLOUT_LOAD and VP_CALLOUT_LOAD_STR: where to read.
enum VpLoadSource : uint64_t {
    VP_LOAD_GUEST_LINEAR = 0,
    VP_LOAD_GUEST_PHYSICAL = 1,
    VP_LOAD_VARIABLE = 2,
    VP_LOAD_PROCESS = 5,
};

// The first argument of VP_CALLOUT_RUNTIME.
enum VpRuntimeCode : uint64_t {
    VP_RUNTIME_EXIT = 1,
    VP_RUNTIME_LOGINT = 2,
    VP_RUNTIME_LOGSTR = 3,
    VP_RUNTIME_WRITEINT = 4,
    VP_RUNTIME_LOGAGGR = 5,
    VP_RUNTIME_PRINTA = 6,
    VP_RUNTIME_PRINTSTACK = 7,
    VP_RUNTIME_CLEARAGGR = 8,
    VP_RUNTIME_STACK = 9,
    VP_RUNTIME_GETSYSTEMTIME = 10,
    VP_RUNTIME_SUSPENDVM = 11,
    VP_RUNTIME_DELAYUS = 12,
    VP_RUNTIME_LIVECORE = 13,
    VP_RUNTIME_FATAL = 14,
    VP_RUNTIME_ASSERT = 15,
    VP_RUNTIME_EXCNAME = 16,
    VP_RUNTIME_EXCDESC = 17,
    VP_RUNTIME_CMPXCHG = 18,
    VP_RUNTIME_FETCHADD = 19,
    VP_RUNTIME_SETGPR = 20,
    VP_RUNTIME_SETPHYSGPR = 21,
    VP_RUNTIME_GETGPR = 22,
    VP_RUNTIME_GETPHYSGPR = 23,
    VP_RUNTIME_TIMETOSTR = 24,
    VP_RUNTIME_STRERROR = 25,
    VP_RUNTIME_SETMEM = 26,
    VP_RUNTIME_ADDR2SYM = 27,
    VP_RUNTIME_SYM2ADDR = 28,
    VP_RUNTIME_LISTPROBES = 29,
    VP_RUNTIME_LISTGLOBALS = 30,
};

// The first argument of VP_CALLOUT_FIND_CONST.
enum VpConstKind : uint64_t { VP_CONST_RET = 0, VP_CONST_STRCPY = 1, VP_CONST_SEG = 2 };

// The host's time-stamp counter, whose rates the compiler puts into the code. VpEngineInit sets
// them.
extern uint64_t vpTSCHz;
extern RateConv_Ratio vpTSC2NS;
extern RateConv_Ratio vpTSC2US;
extern RateConv_Ratio vpTSC2MS;
