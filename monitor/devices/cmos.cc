// The monitor's half of the CMOS RAM and real-time clock: its two ports and its three interrupts.
//
// The periodic interrupt follows the guest's time. Updates happen when the host's second changes,
// since the calendar is the host's plus whole seconds. Events whose interrupt is disabled set no
// timer: they are noticed when the guest looks.
#include <sys/time.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "devices/chipset/piix4Shared.h"
#include "devices/legacy/cmosShared.h"
#include "devices/legacy/hpetShared.h"
#include "monitor/devices/halves.h"
#include "vmcore/intr/intr.h"
#include "vmcore/time/timeTracker.h"

namespace {

constexpr uint64_t kUsPerSecond = 1'000'000;
constexpr uint64_t kUpdateWarningUs = 2228;  // as long as the chip shows an update
constexpr uint64_t kCrystalHz = 32768;

// Looked up before guest code runs.
CMOSShared* cmos;
HPETShared* hpet;

void Expire(MonitorVCPU*);
MonitorTimer timer(Expire);

// ---- Events ------------------------------------------------------------------------------------

bool IsEnabled(uint8_t event) { return (cmos->ram[CMOS_B] & event) != 0; }
bool IsPending(uint8_t event) { return (cmos->ram[CMOS_C] & event) != 0; }
bool DividerRuns() { return (cmos->ram[CMOS_A] & CMOS_A_DIVIDER_RESET) != CMOS_A_DIVIDER_RESET; }
bool ClockRuns() { return DividerRuns() && (cmos->ram[CMOS_B] & CMOS_B_SET) == 0; }

uint64_t UsIntoSecond() {
    timeval now;
    gettimeofday(&now, nullptr);
    return static_cast<uint64_t>(now.tv_usec);
}

// In apparent time; 0 without periodic events.
uint64_t GetPeriod() {
    constexpr int kSlowAliases = 7;  // rates 1 and 2 are rates 8 and 9
    const int rate = cmos->ram[CMOS_A] & CMOS_A_RATE;
    if (rate == 0 || !DividerRuns()) {
        return 0;
    }
    return *ttApparentHz / (kCrystalHz >> ((rate <= 2 ? rate + kSlowAliases : rate) - 1));
}

// A guest that keeps time by counting interrupts gets those of the last second that it has missed,
// each when it has acknowledged the one before.
void NotePeriod(uint64_t now) {
    const uint64_t period = GetPeriod();
    const uint64_t elapsed = now - cmos->periodStart;
    if (period == 0 || elapsed < period) {
        return;
    }
    if (!IsEnabled(CMOS_PERIODIC) || elapsed > *ttApparentHz) {
        cmos->periodStart = now - elapsed % period;
    } else if (!IsPending(CMOS_PERIODIC)) {
        cmos->periodStart += period;
    }
    cmos->ram[CMOS_C] |= CMOS_PERIODIC;
}

void AlignUpdates(uint64_t now) {
    cmos->lastUpdate = now - UsIntoSecond() * *ttApparentHz / kUsPerSecond;
}

void NoteUpdate(uint64_t now) {
    const uint64_t second = *ttApparentHz;
    const uint64_t before = cmos->lastUpdate;
    if (now - before < second) {
        return;
    }
    AlignUpdates(now);
    // The two clocks differ a little: the host's second may be just about to change.
    if (ClockRuns() && cmos->lastUpdate - before > second / 2) {
        cmos->ram[CMOS_C] |= CMOS_UPDATE_ENDED;
    }
}

// After every change: the line, and the timer for what can raise it.
void Update() {
    const bool interrupt = IsPending(cmos->ram[CMOS_B] & CMOS_EVENTS);
    cmos->ram[CMOS_C] = (cmos->ram[CMOS_C] & CMOS_EVENTS) | (interrupt ? CMOS_C_INTERRUPT : 0);
    const bool lineIsHPETs = (std::atomic_ref(hpet->config).load() & HPET_LEGACY) != 0;
    Intr_SetLevel(kCMOSLine, &cmos->level, interrupt && !lineIsHPETs);

    uint64_t deadline = UINT64_MAX;
    if (IsEnabled(CMOS_PERIODIC) && !IsPending(CMOS_PERIODIC) && GetPeriod() != 0) {
        deadline = cmos->periodStart + GetPeriod();
    }
    if (IsEnabled(CMOS_UPDATE_ENDED) && !IsPending(CMOS_UPDATE_ENDED)) {
        deadline = std::min(deadline, cmos->lastUpdate + *ttApparentHz);
    }
    timer.Set(deadline);
}

// Missed periods come from the timer only, so that a handler that reads register C until it is
// clear comes to an end.
void NoteEventsForGuest() {
    const uint64_t now = TimeTracker_GetApparentTime();
    NoteUpdate(now);
    if (!IsEnabled(CMOS_PERIODIC)) {
        NotePeriod(now);
    }
}

void Expire(MonitorVCPU*) {
    const MXRecLockScope lock(SharedArea_FromRef<MXRecLock>(cmos->lock));
    const uint64_t now = TimeTracker_GetApparentTime();
    NoteUpdate(now);
    NotePeriod(now);
    Update();
}

// Guests whose HPET has the line take the alarm as an event of the power management.
void RaiseAlarm(MonitorVCPU* vcpu, std::string_view, const ChannelMsg&) {
    {
        const MXRecLockScope lock(SharedArea_FromRef<MXRecLock>(cmos->lock));
        cmos->ram[CMOS_C] |= CMOS_ALARM;
        Update();
    }
    Monitor_NewArguments<PIIX4PMRequest>(vcpu)->kind = PIIX4PM_RTC_ALARM;
    Monitor_Call(vcpu, USERCALL_POWER_MANAGEMENT);
}
MONITOR_CHANNEL_HANDLER(kCMOSAlarmChannel, RaiseAlarm);

// ---- Accesses ----------------------------------------------------------------------------------

bool IsCalendar(CMOSRegister reg) {
    return reg == CMOS_SECONDS || reg == CMOS_MINUTES || reg == CMOS_HOURS ||
           (reg >= CMOS_WEEKDAY && reg <= CMOS_YEAR) || reg == CMOS_CENTURY;
}

uint8_t AskProcess(MonitorVCPU* vcpu, CMOSCommand command, CMOSRegister reg, uint8_t data) {
    auto* const request = Monitor_NewArguments<CMOSRequest>(vcpu);
    *request = {command, reg, data};
    Monitor_Call(vcpu, USERCALL_CMOS);
    return request->data;
}

uint8_t Read(MonitorVCPU* vcpu, CMOSRegister reg) {
    if (IsCalendar(reg)) {
        return AskProcess(vcpu, CMOS_READ, reg, 0);
    }
    if (reg == CMOS_A && cmos->showsUpdates != 0 && ClockRuns() &&
        UsIntoSecond() >= kUsPerSecond - kUpdateWarningUs) {
        return cmos->ram[reg] | CMOS_A_UPDATING;
    }
    if (reg == CMOS_C) {
        NoteEventsForGuest();
        const uint8_t events = std::exchange(cmos->ram[reg], 0) & CMOS_EVENTS;
        Update();
        return events | (IsEnabled(events) ? CMOS_C_INTERRUPT : 0);
    }
    return cmos->ram[reg] | (reg == CMOS_D ? CMOS_D_VALID : 0);
}

void Write(MonitorVCPU* vcpu, CMOSRegister reg, uint8_t value) {
    if (reg == CMOS_A) {
        NoteEventsForGuest();
        value &= static_cast<uint8_t>(~CMOS_A_UPDATING);
        if (std::exchange(cmos->ram[reg], value) != value) {
            cmos->periodStart = TimeTracker_GetApparentTime();
        }
        Update();
    } else if (reg == CMOS_B) {
        NoteEventsForGuest();
        AskProcess(vcpu, CMOS_WRITE, reg, value);
        Update();
    } else if (reg <= CMOS_YEAR || reg == CMOS_D || reg == CMOS_CENTURY) {
        AskProcess(vcpu, CMOS_WRITE, reg, value);
    } else if (reg != CMOS_C) {
        cmos->ram[reg] = value;
    }
}

// A wider access to the index port reaches the data port, too.
void AccessPort(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    auto* byte = reinterpret_cast<uint8_t*>(&access->value);
    if (access->port == kCMOSIndexPort) {
        if (access->isWrite) {
            cmos->index = *byte & cmos->indexMask;
        }
        if (access->size == 1) {
            return;
        }
        byte++;
    }
    const auto reg = static_cast<CMOSRegister>(cmos->index);
    if (access->isWrite) {
        Write(vcpu, reg, *byte);
    } else {
        *byte = Read(vcpu, reg);
    }
}
MONITOR_PORT_HANDLER("CMOSPortHandler", AccessPort);

// The timer takes up what a checkpoint, or the NVRAM, has left enabled.
void Start(MonitorVCPU*) {
    cmos = kSharedCMOS.Get();
    hpet = kSharedHPET.Get();
    if (cmos->lock != 0) {
        AlignUpdates(TimeTracker_GetApparentTime());
        timer.Set(0);
    }
}
MONITOR_START_HANDLER(Start);

}  // namespace
