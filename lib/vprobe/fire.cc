// The tables of attached probes.
#include "lib/vprobe/fire.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstddef>
#include <cstdlib>

#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/vprobe/compiler.h"
#include "lib/vprobe/emitted.h"
#include "lib/vprobe/environment.h"
#include "lib/vprobe/exec.h"
#include "lib/vprobe/instance.h"
#include "lib/vprobe/probe.h"

std::atomic<uint32_t> vprobeExecMask = 0;

namespace {

constexpr VpStaticPoint kPoints[] = {
#define STATIC_PROBE(number, domain, name, isFired) {#name, VP_DOMAIN_##domain, isFired},
#include "lib/vprobe/staticProbes.def"
#undef STATIC_PROBE
};
static_assert(std::size(kPoints) == kVProbeStatics);

constexpr uint32_t kShortestPeriodUs = 100;

// The rows of points without probes aren't looked at: they may be changing. A bit for each point.
std::atomic<uint64_t> pointsInUse[kVProbeStatics / 64 + 1];

VpStaticProbes* staticProbes = nullptr;
VpDynamicProbes* dynamicProbes = nullptr;

// ---- Attaching ---------------------------------------------------------------------------------

struct AttachFailure {
    std::string text;
};

class Attacher {
  public:
    explicit Attacher(VpInstance* instance) : instance_(*instance) {}

    void Attach(const VpCompiledProbe& probe);

  private:
    void AttachStatic(const VpCompiledProbe& probe);
    void AttachTimer(const VpCompiledProbe& probe);
    void AttachGuest(const VpCompiledProbe& probe);
    static VpDynamicProbe* NewDynamicRow();
    void Append(VpProbe* first, const VpCompiledProbe& probe);

    VpInstance& instance_;
};

// All but the last word of a probe, which only rows of tables have.
void Fill(VpProbe* row, const VpCompiledProbe& probe) {
    row->kind = probe.name.kind;
    row->value = probe.name.value;
    row->domain = probe.name.domain;
    row->name = probe.nameRef;
    row->codeOffset = probe.codeOffset;
}

void Attacher::Append(VpProbe* first, const VpCompiledProbe& probe) {
    constexpr uint32_t kChainedSize = offsetof(VpProbe, attached);
    if (first->attached == 0) {
        Fill(first, probe);
        first->attached = 1;
        return;
    }
    const auto ref =
        VpHeapAlloc(&instance_.perDomainHeap, VP_HEAP_PROBE, alignof(VpProbe), kChainedSize);
    if (!ref) {
        throw AttachFailure{"out of memory"};
    }
    Fill(VpHeapResolve<VpProbe>(instance_, *ref), probe);
    VpProbe* last = first;
    while (last->next) {
        last = VpHeapResolve<VpProbe>(instance_, last->next);
    }
    last->next = *ref;
}

void Attacher::AttachStatic(const VpCompiledProbe& probe) {
    const char* const whole = probe.name.whole.c_str();
    for (size_t i = 0; i < kVProbeStatics; i++) {
        const VpStaticPoint& point = kPoints[i];
        if (probe.name.point == point.name && probe.name.domain == point.domain) {
            if (!point.isFired) {
                throw AttachFailure{Str_AsprintfOrPanic("nothing fires the probe %s here", whole)};
            }
            Append(&staticProbes->rows[i], probe);
            pointsInUse[i / 64] |= uint64_t{1} << i % 64;
            return;
        }
    }
    throw AttachFailure{Str_AsprintfOrPanic("invalid static probe: %s", whole)};
}

void Attacher::AttachTimer(const VpCompiledProbe& probe) {
    if (probe.name.value < kShortestPeriodUs) {
        throw AttachFailure{"Timer period below the 100 usec limit"};
    }
    constexpr uint64_t kUsPerSecond = 1000000;
    const auto period = static_cast<uint64_t>(
        (static_cast<unsigned __int128>(probe.name.value) * vpTSCHz + kUsPerSecond / 2) /
        kUsPerSecond);
    for (VpDynamicProbe& row : std::span(dynamicProbes->rows).first(dynamicProbes->count)) {
        if (row.IsTimer() && row.period == period) {
            return Append(&row.probe, probe);
        }
    }
    VpDynamicProbe* const row = NewDynamicRow();
    row->period = period;
    Append(&row->probe, probe);
}

VpDynamicProbe* Attacher::NewDynamicRow() {
    if (dynamicProbes->count == kVpDynamicProbes) {
        throw AttachFailure{"too dynamic probes"};
    }
    return &dynamicProbes->rows[dynamicProbes->count++];
}

void Attacher::AttachGuest(const VpCompiledProbe& probe) {
    const char* const name = probe.name.whole.c_str();
    const std::string& point = probe.name.point;
    char* end = nullptr;
    errno = 0;
    uint64_t address = strtoull(point.c_str(), &end, 0);
    if (point.empty() || isdigit(static_cast<uint8_t>(point[0])) == 0 || *end != '\0' ||
        errno == ERANGE) {
        throw AttachFailure{Str_AsprintfOrPanic("could not resolve GUEST probe %s", name)};
    }
    address += probe.name.kind == VP_PROBE_OFFSET ? probe.name.value : 0;
    for (VpDynamicProbe& row : std::span(dynamicProbes->rows).first(dynamicProbes->count)) {
        if (row.IsTimer() || row.address != address) {
            continue;
        }
        if (row.probe.kind != probe.name.kind || (row.isRead != 0) != probe.name.isRead) {
            throw AttachFailure{Str_AsprintfOrPanic("Cannot instrument both %s and %s",
                                                    VpHeapResolve<char>(instance_, row.probe.name),
                                                    name)};
        }
        return Append(&row.probe, probe);
    }
    VpDynamicProbe* const row = NewDynamicRow();
    row->address = address;
    row->isRead = probe.name.isRead;
    Append(&row->probe, probe);
    if (!VpEnvWatchGuest(*row)) {
        throw AttachFailure{
            VpEnvHasBreakpoints()
                ? Str_AsprintfOrPanic("too few of the processor's breakpoints are left for %s",
                                      name)
                : Str_AsprintfOrPanic("this host's KVM has no breakpoints for %s", name)};
    }
}

void Attacher::Attach(const VpCompiledProbe& probe) {
    const char* const name = probe.name.whole.c_str();
    const VpProbeKind kind = probe.name.kind;
    constexpr uint32_t kCodeKinds = VP_PROBE_OFFSET | VP_PROBE_ENTER | VP_PROBE_EXIT;
    switch (probe.name.domain) {
        case VP_DOMAIN_QEV:
            if (kind == VP_PROBE_STATIC) {
                return AttachStatic(probe);
            }
            throw AttachFailure{Str_AsprintfOrPanic("invalid probe type in QEV domain: %s", name)};
        case VP_DOMAIN_VMM:
            if (kind == VP_PROBE_STATIC) {
                return AttachStatic(probe);
            }
            if (kind == VP_PROBE_TIMER) {
                return AttachTimer(probe);
            }
            if ((kind & kCodeKinds) != 0) {
                throw AttachFailure{"dynamic probes in VMM are experimental"};
            }
            throw AttachFailure{Str_AsprintfOrPanic("invalid probe type in VMM domain: %s", name)};
        case VP_DOMAIN_GUEST:
            if ((kind & (kCodeKinds | VP_PROBE_ACCESS)) != 0) {
                return AttachGuest(probe);
            }
            throw AttachFailure{
                Str_AsprintfOrPanic("invalid probe type in GUEST domain: %s", name)};
        default:
            NOT_REACHED();
    }
}

}  // namespace

void VProbeFire(VProbeStatic probe, size_t numValues, const uint64_t* values) {
    const auto point = static_cast<size_t>(probe);
    if ((pointsInUse[point / 64] >> point % 64 & 1) != 0) {
        VpFireProbes(staticProbes->rows[point], numValues, values);
    }
}

void VpFireUnmasked(VProbeStatic probe) {
    VpFireProbesUnmasked(staticProbes->rows[static_cast<size_t>(probe)], 0, nullptr);
}

std::span<const VpStaticPoint, kVProbeStatics> VpStaticPoints() { return kPoints; }

void VpSetProbeTables(VpStaticProbes* newStaticProbes, VpDynamicProbes* newDynamicProbes) {
    staticProbes = newStaticProbes;
    dynamicProbes = newDynamicProbes;
}

bool VpAttachProbes(VpInstance* instance, std::span<const VpCompiledProbe> probes,
                    std::string* error) {
    Attacher attacher(instance);
    int line = 0;
    try {
        for (const VpCompiledProbe& probe : probes) {
            line = probe.line;
            attacher.Attach(probe);
        }
    } catch (const AttachFailure& failure) {
        *error = Str_AsprintfOrPanic("line %d: %s", line, failure.text.c_str());
        return false;
    }
    return true;
}

void VpDetachProbes() {
    for (auto& points : pointsInUse) {
        points = 0;
    }
    VpEnvForgetGuest();
    *staticProbes = {};
    *dynamicProbes = {};
}
