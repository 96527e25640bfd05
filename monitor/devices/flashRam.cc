// Writes to the flash part of the firmware's ROM, which holds the ESCD.
#include "devices/firmware/flashRamShared.h"
#include "monitor/devices/halves.h"
#include "vmcore/memory/physMem.h"

namespace {

FlashRamRequest window;  // written before guest code runs

void Start(MonitorVCPU* vcpu) {
    auto* const request = Monitor_NewArguments<FlashRamRequest>(vcpu);
    request->kind = FLASH_RAM_QUERY;
    Monitor_Call(vcpu, kFlashRamUserCall);
    window = *request;
}
MONITOR_START_HANDLER(Start);

}  // namespace

void MonitorFlash_ServeWrite(MonitorVCPU* vcpu, const MonitorMMIOAccess& access) {
    const uint64_t page = access.offset >> kPageShift;
    if (access.region != window.region || page < window.firstPage ||
        page - window.firstPage >= window.numPages) {
        return;
    }
    auto* const request = Monitor_NewArguments<FlashRamRequest>(vcpu);
    request->kind = FLASH_RAM_WRITE;
    request->address = static_cast<uint32_t>(access.offset);
    request->size = access.size;
    request->value = access.value;
    Monitor_Call(vcpu, kFlashRamUserCall);
}
