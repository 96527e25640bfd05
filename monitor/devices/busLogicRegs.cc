// The interrupt register of a BusLogic adapter (devices/busLogic/busLogicShared.h).
#include "devices/busLogic/busLogicShared.h"
#include "lib/log/guestLog.h"
#include "monitor/devices/halves.h"
#include "qev/main/qev.h"

namespace {

// Longer than a handler waits for one of the host's processors, and fewer than the 10,000 reads
// after which drivers give up.
constexpr uint16_t kMostHiddenReads = 1000;

// Linux's driver polls for the end of a host adapter command; its interrupt handler acknowledges
// the same end, and then sets a flag that ends the poll, too. When both see it, on two processors,
// the flag can come after the next command has begun, which the driver then takes for complete.
// Real processors are hardly ever that late, but virtual ones wait for the host's. So while the
// first to see the end of a command deals with it, the command goes on for the others.
uint32_t ReadInterruptRegister(BusLogicInterruptRegister* interrupt) {
    if ((interrupt->bits & BUSLOGIC_CMDC) == 0) {
        return interrupt->bits;
    }
    const auto reader = static_cast<uint16_t>(QEV_GetCurrentVCPU() + 1);
    if (interrupt->reader == 0) {
        interrupt->reader = reader;
        return interrupt->bits;
    }
    if (interrupt->reader == reader) {  // which leaves the acknowledgement to others
        interrupt->hiddenReads = kMostHiddenReads;
    }
    if (interrupt->hiddenReads == kMostHiddenReads) {
        return interrupt->bits;
    }
    interrupt->hiddenReads++;
    return 0;
}

void AccessInterruptRegister(MonitorVCPU*, MonitorPortAccess* access) {
    if (access->size != 1) {
        return;
    }
    if (access->isWrite) {
        GUEST_LOG("BUSLOGIC: Write of 0x%X to read-only interrupt register (port 0x%x) ignored\n",
                  access->value, access->port);
    } else {
        access->value =
            ReadInterruptRegister(&static_cast<BusLogicShared*>(access->data)->interrupt);
    }
}

}  // namespace

MONITOR_PORT_HANDLER("BusLogicInterruptRegister", AccessInterruptRegister);
