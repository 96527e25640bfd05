// The PCI Express function of a paravirtual RDMA adapter: its windows.
#include <cstring>

#include "devices/zorud/zorudInt.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"

namespace {

constexpr uint16_t kDeviceId = 0x0820;
constexpr uint32_t kClassRevision = 0x02070001;  // InfiniBand, revision 1
constexpr uint8_t kMinGrant = 6;
constexpr uint32_t kLatencyMask = 0xF000;
constexpr uint16_t kPowerCapabilities = 0xC803;

// The values are the numbers of the function's base address registers.
enum Bar : uint8_t { BAR_MSIX, BAR_REGISTERS, BAR_DOORBELLS };
// The pending bits take the second half of the 0x2000-byte window, behind the table. The
// capability carries the window's number in the low bits of this offset.
constexpr uint32_t kMSIXPending = 0x1000;

ZORUDDevice* DeviceOf(PCIDevice* pci) { return static_cast<ZORUDDevice*>(pci->owner); }

// Serves the guest's reads and writes of the windows. Only aligned accesses of four bytes reach
// the registers and doorbells. Any other write is dropped, and any other read gives zeros, so the
// buffer is never left unset.
void Access(PCIDevice* pci, const PCIWindow& window, uint64_t offset, bool isWrite, uint32_t size,
            void* buffer) {
    ZORUDDevice* const device = DeviceOf(pci);
    uint32_t value = 0;
    if (size != sizeof value || offset % sizeof value != 0 || window.bar == BAR_MSIX) {
        if (!isWrite) {
            memset(buffer, 0, size);
        }
    } else if (isWrite) {
        memcpy(&value, buffer, sizeof value);
        if (window.bar == BAR_REGISTERS) {
            ZORUD_WriteRegister(device, offset, value);
        } else {
            // The page number is dropped, so all doorbell pages act alike: with 4096-byte pages,
            // offset 0x3008 is doorbell 8.
            ZORUD_WriteDoorbell(device, offset % kPageSize, value);
        }
    } else {
        // Doorbells can only be written and read as zero.
        value = window.bar == BAR_REGISTERS ? ZORUD_ReadRegister(device, offset) : 0;
        memcpy(buffer, &value, sizeof value);
    }
}

// The shared state keeps its own copy of the interrupt mode, which has to be renewed whenever the
// PCI function's mode may have changed.
void NoteIntrMode(PCIDevice* pci) {
    DeviceOf(pci)->shared->intrMode = pci->intrType == PCIIntrType::MSIX  ? ZORUD_INTR_MSIX
                                      : pci->intrType == PCIIntrType::MSI ? ZORUD_INTR_MSI
                                                                          : ZORUD_INTR_INTX;
}

// With pages of 4096 bytes, the 0x100000 bytes of doorbells are 256 pages.
void InitConfigSpace(PCIDevice* pci) {
    // The doorbells have a page for each user context.
    pci->windows = {{.bar = BAR_MSIX, .size = 0x2000},
                    {.bar = BAR_REGISTERS, .size = 0x2000},
                    {.bar = BAR_DOORBELLS, .type = kPCIBarMemory64, .size = 0x100000}};
    pci->header = {.vendorId = kPCIVendorSystem,
                   .deviceId = kDeviceId,
                   .classRevision = kClassRevision,
                   .headerType = kPCIHeaderTypeMultiFunction,
                   .subsystemVendorId = kPCIVendorSystem,
                   .subsystemId = kDeviceId,
                   .interruptLine = UINT8_MAX,
                   .interruptPin = kAdapterInterruptPin,
                   .minGrant = kMinGrant,
                   .maxLatency = UINT8_MAX};
    // The guest can switch only memory decoding and bus mastering. All windows are in memory
    // space, so there is no I/O decoding to enable.
    pci->writableCommand = kPCICommandMemory | kPCICommandBusMaster;
    pci->writableCacheLine = kLatencyMask;
    PCIDevice_InitCapabilities(pci, {.power = kPowerCapabilities,
                                     .msixTable = BAR_MSIX,
                                     .msixPending = kMSIXPending | BAR_MSIX});
}

}  // namespace

// The places follow one another without gaps: power management takes the 8 bytes from 0x40, and
// the Express capability the 60 from 0x48. Moving one means moving those after it.
const std::array<PCICapabilityPlace, 4> zorudCapabilities = {{{PCIDeviceCap::Power, 0x40},
                                                              {PCIDeviceCap::Express, 0x48},
                                                              {PCIDeviceCap::MSI, 0x84},
                                                              {PCIDeviceCap::MSIX, 0x9C}}};

const PCIDeviceOps zorudPCIOps = {
    .access = Access,
    .interruptsChanged = NoteIntrMode,
    .reset = [](PCIDevice* pci) { ZORUD_Reset(DeviceOf(pci)); },
    .pendingVectors = [](PCIDevice* pci) { return uint64_t{DeviceOf(pci)->shared->pending}; },
};

// The configuration space has to be complete before the function is registered. Registering also
// fills in `requester`, which every access to guest memory needs, so none can come earlier.
bool ZORUD_PCIInit(ZORUDDevice* device) {
    InitConfigSpace(&device->pci);
    device->shared->intrMode = ZORUD_INTR_INTX;
    return PCIDevice_Register(&device->pci, PCIPlace::Express(), &device->requester);
}

void ZORUD_PCIDestroy(ZORUDDevice* device) { PCIDevice_Unregister(&device->pci); }

bool ZORUD_PCICheckpoint(CheckpointState* state, ZORUDDevice* device) {
    if (!PCIDevice_Checkpoint(state, &device->pci)) {
        return false;
    }
    PCIDevice_CheckpointSources(state, &device->pci);
    // Derived again from the PCI function once its state has been through the checkpoint, so the
    // two can't disagree.
    NoteIntrMode(&device->pci);
    return true;
}
