// Between the module VProbe of the process, which compiles scripts and prints their output, and the
// monitor, which says when they begin and end.
//
// A load or an unload begins as a message of kind MONITOR_MSG_VPROBE. For a load the monitor calls
// VPROBE_CALL_LOAD, and when that has succeeded START and LOAD_VERDICT; for an unload it calls STOP
// and UNLOAD. A request is answered once: by a LOAD that fails, or by the last call of its row.
#pragma once

#include <atomic>
#include <cstdint>

#include "lib/vprobe/probe.h"
#include "lib/vprobe/variables.h"
#include "vmcore/sharedArea.h"

enum VProbeMsgType : uint32_t { VPROBE_MSG_LOAD = 0, VPROBE_MSG_UNLOAD = 1 };

struct VProbeMsg {
    VProbeMsgType type;
    // The script has but an empty probe at VMMLoad: measure with it what firing costs.
    uint32_t measure;
    uint64_t request;
    // For an unload: of this script alone, by the request that loaded it. 0: of any. One that has
    // gone by itself is answered with UNLOAD_VERDICT.
    uint64_t script;
};

enum VProbeCallType : uint32_t {
    VPROBE_CALL_WAKE_DRAIN = 0,
    VPROBE_CALL_LOAD = 1,
    VPROBE_CALL_UNLOAD = 2,
    VPROBE_CALL_START = 3,
    VPROBE_CALL_STOP = 4,
    VPROBE_CALL_LOAD_VERDICT = 5,    // with "vprobeOpResult" and "vprobeOpErrMsg"
    VPROBE_CALL_UNLOAD_VERDICT = 6,  // likewise
    VPROBE_CALL_TICK = 7,            // ten times a second while a script is loaded
};

// The arguments of USERCALL_VPROBE.
struct VProbeCall {
    VProbeCallType type;
    uint8_t result;  // out
    uint8_t reserved[3];
    uint64_t request;  // of the message
};

inline constexpr size_t kVProbeErrorSize = 256;
struct VProbeErrorText {
    char text[kVProbeErrorSize];
};
inline constexpr SharedPerVM<VProbeErrorText> kSharedVProbeError{"vprobeOpErrMsg"};
inline constexpr SharedPerVM<uint8_t> kSharedVProbeResult{"vprobeOpResult"};

inline constexpr SharedPerVM<VpStaticProbes> kSharedVProbeStatics{"vprobeStaticProbes"};
inline constexpr SharedPerVM<VpDynamicProbes> kSharedVProbeTimers{"vprobeDynProbes"};
inline constexpr SharedPerVM<VpExecState> kSharedVProbeExecState{"vmmExecState"};
inline constexpr SharedPerVM<VpGlobalData> kSharedVProbeGlobalData{"vprobeGlobalData"};

// What a firing costs, in TSC cycles.
inline constexpr SharedPerVM<uint32_t> kSharedVProbeStaticCost{"vprobeStaticFireOvhd"};
inline constexpr SharedPerVM<uint32_t> kSharedVProbeDynamicCost{"vprobeDynamicFireOvhd"};

// Where the code, the heap and the contexts of the virtual CPUs are.
inline constexpr uint32_t kVProbeMostCodePages = 256;
struct VProbeCodePages {
    uint64_t mpns[kVProbeMostCodePages];
};
inline constexpr SharedPerVM<uint32_t> kSharedVProbeNumCodePages{"vprobeTCNumPages"};
inline constexpr SharedPerVM<VProbeCodePages> kSharedVProbeCodePages{"vprobeTCMPNs"};
inline constexpr SharedPerVM<uint32_t> kSharedVProbeNumHeapPages{"vprobePerDomainHeapNumPages"};
inline constexpr SharedPerVM<uint64_t> kSharedVProbeHeapVPN{"vprobePerDomainHeapVPN"};
inline constexpr SharedPerVCPU<uint64_t> kSharedVProbeContextVPN{"vprobePerThreadVPN"};
