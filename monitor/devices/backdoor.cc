// The backdoor's low-bandwidth port. The process serves all commands; it reads their arguments from
// the virtual CPU's registers.
#include "devices/firmware/backdoorShared.h"
#include "monitor/devices/halves.h"
#include "vmcore/ports/ioSpace.h"

namespace {

void AccessPort(MonitorVCPU* vcpu, MonitorPortAccess* access) {
    auto* const request = Monitor_NewArguments<BackdoorRequest>(vcpu);
    request->size = access->size;
    request->direction = access->isWrite ? IOSPACE_OUT : IOSPACE_IN;
    Monitor_Call(vcpu, USERCALL_BACKDOOR);
    access->value = request->data;
}
MONITOR_PORT_HANDLER("BackdoorPortHandler", AccessPort);

}  // namespace
