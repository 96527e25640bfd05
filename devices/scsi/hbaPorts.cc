#include "devices/scsi/hbaPorts.h"

#include <utility>

#include "devices/pci/pciRegs.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"

void HBAPorts::Apply(uint16_t command, uint32_t bar, MXUserRecLock* lock, void* shared) {
    bar &= -kHBAPorts;
    const auto wanted =
        static_cast<uint16_t>((command & kPCICommandIO) != 0 && bar <= UINT16_MAX ? bar : 0);
    const uint16_t old = std::exchange(base, wanted);
    if (old == wanted) {
        return;
    }
    uint16_t offset = 0;
    for (const char* const name : {offsetName, dataName}) {
        if (old != 0) {
            IOSpace_UnregisterPorts(static_cast<uint16_t>(old + offset), 1, owner);
        }
        if (wanted != 0) {
            IOSpace_RegisterPortSCB({.port = static_cast<uint16_t>(wanted + offset),
                                     .name = name,
                                     .owner = owner,
                                     .flags = IOSPACE_NO_VM_LOCK,
                                     .lock = lock},
                                    SCB_GetHandle(handler), shared);
        }
        offset += kHBAPorts / 2;
    }
}
