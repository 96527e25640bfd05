// The names of probes, which say where they fire:
//
//     [DOMAIN[digits]:]POINT                       a point with a name: "Disk_IOStart"
//     [DOMAIN[digits]:]ENTER:FUNCTION              also EXIT:, READ:, WRITE:
//     [DOMAIN[digits]:]OFFSET:FUNCTION:BYTES
//     [DOMAIN[digits]:]TIMER:PERIOD[sec|msec|usec] microseconds without a unit; also PROFILE:
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

enum VpDomain : uint32_t {
    VP_DOMAIN_NONE = 1,  // none is named
    VP_DOMAIN_HOST = 2,
    VP_DOMAIN_QEV = 3,  // this process
    VP_DOMAIN_VMM = 4,  // the monitor
    VP_DOMAIN_UW = 5,
    VP_DOMAIN_GUEST = 6,
    VP_DOMAIN_POSIX = 7,
};
// "QEV"; empty for what is no domain.
std::string_view VpDomainName(uint32_t domain);

enum VpProbeKind : uint32_t {
    VP_PROBE_STATIC = 1,
    VP_PROBE_OFFSET = 2,
    VP_PROBE_ENTER = 4,
    VP_PROBE_EXIT = 8,
    VP_PROBE_TIMER = 16,
    VP_PROBE_ACCESS = 32,
    VP_PROBE_PROFILE = 64,
};

struct VpProbeName {
    std::string whole;
    std::string point;  // empty for timers
    VpDomain domain = VP_DOMAIN_NONE;
    VpProbeKind kind = VP_PROBE_STATIC;
    uint32_t value = 0;  // the offset in bytes, or the period in microseconds
    bool isRead = false;
    bool isWrite = false;
};

// Throws a VpCompileFailure for a name that is none, or not of a domain that has probes here.
VpProbeName VpProbeParseName(std::string_view name);
