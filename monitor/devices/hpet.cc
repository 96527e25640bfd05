// The monitor's half of the High Precision Event Timer: its registers and its timers.
//
// The main counter is computed from the guest's time whenever somebody looks. Matches that a
// periodic timer has missed make one interrupt: guests take the time from the counter.
#include <algorithm>
#include <atomic>

#include "devices/legacy/hpetShared.h"
#include "monitor/devices/halves.h"
#include "monitor/vcpu.h"
#include "vmcore/intr/intr.h"
#include "vmcore/time/timeTracker.h"

namespace {

// ---- Registers: all have 64 bits ---------------------------------------------------------------

enum Register : uint64_t {
    REG_CAPABILITIES = 0x000,
    REG_CONFIG = 0x010,
    REG_STATUS = 0x020,
    REG_COUNTER = 0x0F0,
    REG_TIMERS = 0x100,
};
enum TimerRegister : uint64_t {
    REG_TN_CONFIG = 0x00,
    REG_TN_COMPARATOR = 0x08,
    REG_TN_FSB_ROUTE = 0x10
};
constexpr uint64_t kTimerStride = 0x20;
constexpr int kRouteCapabilitiesShift = 32;

// What the guest has written of a register.
struct Written {
    uint64_t bits;
    uint64_t mask;

    uint64_t Into(uint64_t old, uint64_t writable = UINT64_MAX) const {
        return (old & ~(mask & writable)) | (bits & mask & writable);
    }
};

HPETShared* hpet;  // looked up before guest code runs

void Expire(MonitorVCPU*);
MonitorTimer nextMatch(Expire);

// ---- Counting ----------------------------------------------------------------------------------

bool IsRunning() { return (hpet->config & HPET_ENABLE) != 0; }

uint64_t GetCounter(uint64_t now) {
    return IsRunning()
               ? hpet->counterMark + RateConv_Convert(hpet->fromApparent, now - hpet->apparentMark)
               : hpet->counter;
}

void SetCounter(uint64_t counter, uint64_t now) {
    hpet->counter = hpet->counterMark = counter;
    hpet->apparentMark = now;
}

uint64_t WidthOf(const HPETTimer& timer) {
    return (timer.config & HPET_TN_32BIT) != 0 ? UINT32_MAX : UINT64_MAX;
}

// The counter has got to `counter`, which doesn't match any more.
void Arm(HPETTimer* timer, uint64_t counter) {
    const uint64_t wait = (timer->comparator - counter - 1) & WidthOf(*timer);
    timer->nextMatch = counter + 1 + std::min(wait, kHPETLongestWait);
}

// ---- Interrupts --------------------------------------------------------------------------------

void SetLevel(int i, bool asserted) {
    if (HPETTimer& timer = hpet->timers[i]; asserted != (timer.level != 0)) {
        Intr_SetLevel(HPET_GetLine(*hpet, i), &timer.level, asserted);
    }
}

void Fire(int i, uint64_t counter) {
    HPETTimer& timer = hpet->timers[i];
    const uint64_t width = WidthOf(timer);
    if (((timer.nextMatch ^ timer.comparator) & width) == 0) {  // else it has only waited long
        const uint64_t period = timer.lastWrite & width;
        if ((timer.config & HPET_TN_PERIODIC) != 0 && period != 0) {
            const uint64_t periods = (counter - timer.nextMatch) / period + 1;
            timer.comparator = (timer.comparator + periods * period) & width;
        }
        if ((timer.config & HPET_TN_LEVEL) != 0) {
            hpet->status |= uint64_t{1} << i;
        } else if ((timer.config & HPET_TN_ENABLE) != 0) {
            Intr_PostEdge(HPET_GetLine(*hpet, i));
        }
    }
    Arm(&timer, counter);
}

void FireDueTimers(uint64_t counter) {
    for (int i = 0; i < kHPETTimers && IsRunning(); i++) {
        if (static_cast<int64_t>(counter - hpet->timers[i].nextMatch) >= 0) {
            Fire(i, counter);
        }
    }
}

// After every change: the lines, and the deadline of the next interrupt.
void Update(uint64_t counter, uint64_t now) {
    uint64_t wait = UINT64_MAX;
    for (int i = 0; i < kHPETTimers; i++) {
        const HPETTimer& timer = hpet->timers[i];
        const bool enabled = IsRunning() && (timer.config & HPET_TN_ENABLE) != 0;
        SetLevel(i, enabled && (timer.config & HPET_TN_LEVEL) != 0 && (hpet->status >> i & 1) != 0);
        if (enabled) {
            wait = std::min(wait, timer.nextMatch - counter);
        }
    }
    if (wait == UINT64_MAX) {
        nextMatch.Cancel();
    } else {
        nextMatch.Set(now + RateConv_Convert(hpet->toApparent, wait) + 1);
    }
}

void Expire(MonitorVCPU*) {
    const MXLockScope lock(&hpet->lock);
    const uint64_t now = TimeTracker_GetApparentTime();
    const uint64_t counter = GetCounter(now);
    FireDueTimers(counter);
    Update(counter, now);
}

// ---- Accesses ----------------------------------------------------------------------------------

// -1 for other registers.
int TimerOf(uint64_t reg) {
    const uint64_t index = (reg - REG_TIMERS) / kTimerStride;
    return index < kHPETTimers ? static_cast<int>(index) : -1;
}

uint64_t Read(uint64_t reg, uint64_t counter) {
    if (const int i = TimerOf(reg); i >= 0) {
        const HPETTimer& timer = hpet->timers[i];
        switch (reg % kTimerStride) {
            case REG_TN_CONFIG:
                return timer.config;
            case REG_TN_COMPARATOR:
                return timer.comparator;
            case REG_TN_FSB_ROUTE:
                return timer.fsbRoute;
        }
    }
    switch (reg) {
        case REG_CAPABILITIES:
            return hpet->capabilities;
        case REG_CONFIG:
            return hpet->config;
        case REG_STATUS:
            return hpet->status;
        case REG_COUNTER:
            return hpet->counterLastRead = counter;
        default:
            return 0;
    }
}

void WriteTimerConfig(int i, Written written) {
    HPETTimer& timer = hpet->timers[i];
    SetLevel(i, false);  // the line may be another afterwards
    uint64_t writable = HPET_TN_LEVEL | HPET_TN_ENABLE | HPET_TN_PERIODIC | HPET_TN_32BIT;
    const uint64_t line = (written.Into(timer.config) & HPET_TN_ROUTE) >> kHPETRouteShift;
    if ((timer.config >> kRouteCapabilitiesShift >> line & 1) != 0) {
        writable |= HPET_TN_ROUTE;
    }
    timer.config = written.Into(timer.config, writable);
    timer.setsValue |= written.Into(0, HPET_TN_SET_VALUE) != 0;
    timer.comparator &= WidthOf(timer);
    timer.lastWrite &= WidthOf(timer);
    if ((timer.config & HPET_TN_LEVEL) == 0) {
        hpet->status &= ~(uint64_t{1} << i);
    }
}

void WriteTimer(int i, uint64_t reg, Written written, uint64_t counter) {
    HPETTimer& timer = hpet->timers[i];
    if (reg == REG_TN_CONFIG) {
        WriteTimerConfig(i, written);
    } else if (reg == REG_TN_COMPARATOR) {
        timer.lastWrite = written.Into(timer.lastWrite, WidthOf(timer));
        if (std::exchange(timer.setsValue, 0) != 0 || (timer.config & HPET_TN_PERIODIC) == 0) {
            timer.comparator = written.Into(timer.comparator, WidthOf(timer));
        }
    } else if (reg == REG_TN_FSB_ROUTE) {
        timer.fsbRoute = written.Into(timer.fsbRoute);
    }
    Arm(&timer, counter);
}

void WriteConfig(MonitorVCPU* vcpu, Written written, uint64_t counter, uint64_t now) {
    const uint64_t config = written.Into(hpet->config, HPET_ENABLE | HPET_LEGACY);
    const uint64_t changed = config ^ hpet->config;
    if ((changed & HPET_ENABLE) != 0) {
        SetCounter(counter, now);
    }
    if ((changed & HPET_LEGACY) != 0) {
        SetLevel(0, false);
        SetLevel(1, false);
        MonitorPIT_SetHPETLegacy(vcpu, (config & HPET_LEGACY) != 0);
    }
    std::atomic_ref(hpet->config) = config;
}

void Write(MonitorVCPU* vcpu, uint64_t reg, Written written, uint64_t counter, uint64_t now) {
    if (const int i = TimerOf(reg); i >= 0) {
        WriteTimer(i, reg % kTimerStride, written, counter);
    } else if (reg == REG_CONFIG) {
        WriteConfig(vcpu, written, counter, now);
    } else if (reg == REG_STATUS) {
        hpet->status &= ~written.Into(0);
    } else if (reg == REG_COUNTER) {
        SetCounter(written.Into(counter), now);
        for (HPETTimer& timer : hpet->timers) {
            Arm(&timer, hpet->counter);
        }
    }
}

// What reaches beyond a register is dropped, or reads as zeros.
void AccessRegister(MonitorVCPU* vcpu, MonitorMMIOAccess* access) {
    const uint64_t reg = access->offset / sizeof(uint64_t) * sizeof(uint64_t);
    const uint64_t shift = 8 * (access->offset - reg);
    const MXLockScope lock(&hpet->lock);
    const uint64_t now = TimeTracker_GetApparentTime();
    const uint64_t counter = GetCounter(now);
    if (!access->isWrite && reg == REG_COUNTER) {  // the guest's clock: as short as can be
        access->value = Read(reg, counter) >> shift;
        return;
    }
    FireDueTimers(counter);
    if (access->isWrite) {
        const uint64_t mask = UINT64_MAX >> 8 * (sizeof mask - access->size);
        Write(vcpu, reg, {access->value << shift, mask << shift}, counter, now);
    } else {
        access->value = Read(reg, counter) >> shift;
    }
    Update(GetCounter(now), now);
}
MONITOR_MMIO_HANDLER("HPETMemHandler", AccessRegister);

// The timer takes up what a checkpoint has left running.
void Start(MonitorVCPU*) {
    hpet = kSharedHPET.Get();
    if (hpet->ready != 0) {
        nextMatch.Set(0);
    }
}
MONITOR_START_HANDLER(Start);

}  // namespace
