// The interrupt register of a BusLogic adapter (devices/busLogic/busLogicShared.h).
#include "devices/busLogic/busLogicShared.h"
#include "lib/log/guestLog.h"
#include "monitor/devices/halves.h"
#include "qev/main/qev.h"
#include "vmcore/time/timeTracker.h"

namespace {

// How many of them a second has. Longer than a virtual CPU waits for one of the host's processors;
// drivers give a command up after a second.
constexpr uint64_t kHidingTimesPerSecond = 2;

template <int adapter>
void Expire(MonitorVCPU*);
// One for each adapter.
MonitorTimer timers[] = {MonitorTimer(Expire<0>), MonitorTimer(Expire<1>), MonitorTimer(Expire<2>),
                         MonitorTimer(Expire<3>)};

// The end of a command stays unacknowledged: everybody sees it again.
template <int adapter>
void Expire(MonitorVCPU*) {
    BusLogicShared& shared = kSharedBusLogic.Get()->at(adapter);
    const MXRecLockScope lock(&shared.lock);
    BusLogicInterruptRegister& interrupt = shared.interrupt;
    if (interrupt.hiddenUntil != 0 && interrupt.hiddenUntil <= TimeTracker_GetApparentTime()) {
        IntrSource_Set(&shared.source, interrupt.wasAsserted ? 1 : 0);
        interrupt.wasAsserted = false;
    }
}

// Linux's driver polls for the end of a host adapter command; its interrupt handler acknowledges
// the same end, and then sets a flag that ends the poll, too. When both see it, on two processors,
// the flag can come after the next command has begun, which the driver then takes for complete.
// Real processors are hardly ever that late, but virtual ones wait for the host's. So while the
// first to see the end of a command deals with it, the command goes on for the others. The line is
// down meanwhile, or the handler would be called again and again.
uint32_t ReadInterruptRegister(BusLogicShared* shared) {
    BusLogicInterruptRegister& interrupt = shared->interrupt;
    if ((interrupt.bits & BUSLOGIC_CMDC) == 0) {
        return interrupt.bits;
    }
    const auto reader = static_cast<uint16_t>(QEV_GetCurrentVCPU() + 1);
    if (interrupt.reader == 0) {
        interrupt.reader = reader;
    }
    if (interrupt.reader == reader) {
        return interrupt.bits;
    }
    const uint64_t now = TimeTracker_GetApparentTime();
    if (interrupt.hiddenUntil == 0) {
        interrupt.wasAsserted = shared->source.level != 0;
        interrupt.hiddenUntil = now + *ttApparentHz / kHidingTimesPerSecond;
        IntrSource_Set(&shared->source, 0);
        timers[shared - kSharedBusLogic.Get()->data()].Set(interrupt.hiddenUntil);
    }
    return now < interrupt.hiddenUntil ? 0 : interrupt.bits;
}

void AccessInterruptRegister(MonitorVCPU*, MonitorPortAccess* access) {
    if (access->size != 1) {
        return;
    }
    if (access->isWrite) {
        GUEST_LOG("BUSLOGIC: Write of 0x%X to read-only interrupt register (port 0x%x) ignored\n",
                  access->value, access->port);
    } else {
        access->value = ReadInterruptRegister(static_cast<BusLogicShared*>(access->data));
    }
}

}  // namespace

MONITOR_PORT_HANDLER("BusLogicInterruptRegister", AccessInterruptRegister);
