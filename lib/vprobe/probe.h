// The points at which probes are attached, in tables that the monitor sees.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "lib/vprobe/fire.h"
#include "lib/vprobe/probeName.h"
#include "lib/vprobe/variables.h"

struct VpCompiledProbe;
struct VpInstance;

struct VpProbe {
    uint32_t instance;  // 0
    uint32_t kind;      // VpProbeKind
    uint32_t value;     // the offset in bytes, or the period in microseconds
    uint32_t domain;    // VpDomain
    uint32_t flags;     // 0
    uint32_t reserved;
    VpHeapRef name;
    uint32_t codeOffset;
    uint32_t reserved2;
    VpHeapRef next;    // the next at the same point: a VpProbe without what follows
    uint8_t attached;  // of a row in a table
    uint8_t reserved3[7];
};
static_assert(sizeof(VpProbe) == 56 && offsetof(VpProbe, attached) == 48);

// The shared variable "vprobeStaticProbes", by VProbeStatic.
struct VpStaticProbes {
    VpProbe rows[kVProbeStatics];
};
static_assert(sizeof(VpStaticProbes) == 5544);

// The shared variable "vprobeDynProbes": timers, and places in the guest.
struct VpDynamicProbe {
    bool IsTimer() const { return probe.kind == VP_PROBE_TIMER; }

    VpProbe probe;
    union {
        uint64_t period;  // of a timer, in PTSC cycles
        uint8_t isRead;   // of an access: also reads count, not only writes
    };
    uint64_t address;  // of a place in the guest, linear
};
inline constexpr size_t kVpDynamicProbes = 64;
struct VpDynamicProbes {
    VpDynamicProbe rows[kVpDynamicProbes];
    uint16_t count;
    uint16_t reserved[3];
};
static_assert(sizeof(VpDynamicProbes) == 4616);

// The names of all static points, in the order of their numbers, and their domains.
struct VpStaticPoint {
    const char* name;
    VpDomain domain;
    bool isFired;  // by anything in this process
};
std::span<const VpStaticPoint, kVProbeStatics> VpStaticPoints();

// The tables of this process, from its machine's power-on to its power-off. Null: none.
void VpSetProbeTables(VpStaticProbes* staticProbes, VpDynamicProbes* dynamicProbes);

// Attaches all probes of a script. False, with the reason in `error`, leaves some attached: call
// VpDetachProbes. Both under safeCallLock, while vprobeExecMask is 0.
[[nodiscard]] bool VpAttachProbes(VpInstance* instance, std::span<const VpCompiledProbe> probes,
                                  std::string* error);
void VpDetachProbes();

// Runs the probes of a point although vprobeExecMask is 0: for the points QEVLoad and QEVUnload.
void VpFireUnmasked(VProbeStatic probe);
