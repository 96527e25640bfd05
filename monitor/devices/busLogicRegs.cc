// The interrupt register of a BusLogic adapter (devices/busLogic/busLogicShared.h).
#include "devices/busLogic/busLogicShared.h"
#include "lib/log/guestLog.h"
#include "monitor/devices/halves.h"

namespace {

void AccessInterruptRegister(MonitorVCPU*, MonitorPortAccess* access) {
    if (access->size != 1) {
        return;
    }
    if (access->isWrite) {
        GUEST_LOG("BUSLOGIC: Write of 0x%X to read-only interrupt register (port 0x%x) ignored\n",
                  access->value, access->port);
    } else {
        access->value = static_cast<const BusLogicShared*>(access->data)->interrupt;
    }
}

}  // namespace

MONITOR_PORT_HANDLER("BusLogicInterruptRegister", AccessInterruptRegister);
