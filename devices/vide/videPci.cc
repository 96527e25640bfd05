// The IDE function of the south bridge, and the ports that it decodes.
#include <utility>

#include "devices/chipset/chipset.h"
#include "devices/vide/videInt.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"

namespace {

constexpr uint32_t kFunctionNumber = 1;
constexpr uint16_t kDeviceId = 0x7111;
constexpr uint16_t kStatus = 0x0280;
constexpr uint32_t kClassRevision = 0x01018A01;
constexpr uint32_t kNativeModeBits = 0x0500;  // of the programming interface, one for each channel
constexpr int kBusMasterBar = 4;

constexpr uint32_t kIDETimingRegister = 0x40;
constexpr uint32_t kSlaveTimingRegister = 0x44;
constexpr uint32_t kUDMARegister = 0x48;
constexpr uint32_t kDecodeEnable = 0x8000;  // of a channel's timing

constexpr uint16_t kTaskFilePorts = 8;
constexpr uint16_t kControlOffset = 0x206;
constexpr struct {
    uint16_t offset;
    const char* name;
    const char* callback;
} kChannelPorts[] = {
    {0, "IDE data", "hdData"},
    {1, "IDE error reg", "hdError"},
    {2, "IDE sector count", "hdSectorCount"},
    {3, "IDE sector number", "hdSectorNum"},
    {4, "IDE cyl low", "hdCylLow"},
    {5, "IDE cyl high", "hdCylHigh"},
    {6, "IDE drive head", "hdDriveHead"},
    {7, "IDE status/command", "hdStatusCmd"},
    {kControlOffset, "IDE alt status/control", "hdAltstatCtrl"},
};

IOSpacePort Port(const VIDEController& controller, uint32_t port, const char* name,
                 uint32_t owner) {
    return {.port = static_cast<uint16_t>(port),
            .name = name,
            .owner = owner,
            .flags = IOSPACE_VM_LOCK,
            .lock = controller.lock};
}

void DecodeChannel(VIDEController* controller, const VIDEChannel& channel, bool on) {
    if (std::exchange(controller->decoding[channel.number], on) == on) {
        return;
    }
    if (!on) {
        IOSpace_UnregisterPorts(channel.baseAddr, kTaskFilePorts, channel.portOwner);
        IOSpace_UnregisterPorts(channel.baseAddr + kControlOffset, 1, channel.portOwner);
        return;
    }
    for (const auto& [offset, name, callback] : kChannelPorts) {
        IOSpace_RegisterPortSCB(
            Port(*controller, channel.baseAddr + offset, name, channel.portOwner),
            SCB_GetHandle(callback), &channel);
    }
}

// A base of 0 is none.
void DecodeBusMaster(VIDEController* controller, uint16_t base) {
    const uint16_t old = std::exchange(controller->busMasterBase, base);
    if (old != base && old != 0) {
        IOSpace_UnregisterPorts(old, kVIDEBusMasterPorts, controller->busMasterOwner);
    }
    if (old != base && base != 0) {
        IOSpace_RegisterPortRangeSCB(
            Port(*controller, base, "IDEBusMaster", controller->busMasterOwner),
            kVIDEBusMasterPorts, SCB_GetHandle("VIDEBusMasterReg"), controller->shared);
    }
}

void Write(VIDEConfigSpace* config, uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = config->header;
    switch (offset) {
        case PCI_REG_COMMAND:
            header.command = value & (kPCICommandIO | kPCICommandBusMaster);
            break;
        case PCI_REG_CLASS:
            header.classRevision = kClassRevision | (value & kNativeModeBits);
            break;
        case PCI_REG_CACHE_LINE:
            header.latencyTimer = value >> 8 & 0xF0;
            break;
        case PCI_REG_BAR4:
            header.bars[kBusMasterBar] = (value & -kVIDEBusMasterPorts) | kPCIBarIO;
            break;
        case kIDETimingRegister:
            config->ideTiming = value;
            break;
        case kSlaveTimingRegister:
            config->slaveTiming = value & 0xFF;
            break;
        case kUDMARegister:
            config->udmaControl = value & 0x0F;
            config->udmaTiming = value >> 16 & 0xCCCC;
            break;
    }
}

void VIDEPCIConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const controller = static_cast<VIDEController*>(context);
    const uint32_t offset = PCI_DwordOffset(address);
    if (!PCI_IsWrite(flags)) {
        *value = offset < sizeof(VIDEConfigSpace) ? PCI_ReadImage(controller->config, offset) : 0;
        return;
    }
    const bool wasMaster = controller->shared->busMasterEnabled != 0;
    Write(&controller->config, offset, *value);
    VIDEPCIApply(controller);
    if (wasMaster && controller->shared->busMasterEnabled == 0) {
        for (VIDEChannel& channel : controller->shared->channels) {
            VIDEBusMasterStop(controller, &channel);
        }
    }
}

}  // namespace

void VIDEPCIApply(VIDEController* controller) {
    const VIDEConfigSpace& config = controller->config;
    const bool io = (config.header.command & kPCICommandIO) != 0;
    for (const VIDEChannel& channel : controller->shared->channels) {
        const bool enabled = (config.ideTiming >> 16 * channel.number & kDecodeEnable) != 0;
        DecodeChannel(controller, channel, io && enabled && channel.baseAddr != 0);
    }
    const uint32_t base = config.header.bars[kBusMasterBar] & -kVIDEBusMasterPorts;
    DecodeBusMaster(controller, io ? static_cast<uint16_t>(base) : 0);
    controller->shared->busMasterEnabled = (config.header.command & kPCICommandBusMaster) != 0;
}

bool VIDEPCIInit(VIDEController* controller) {
    PCIConfigHeader& header = controller->config.header;
    header = {.vendorId = kPCIVendorIntel,
              .deviceId = kDeviceId,
              .status = kStatus,
              .classRevision = kClassRevision,
              .interruptLine = 0xFF};
    header.bars[kBusMasterBar] = kPCIBarIO;
    Chipset_SetSubsystemIds(&header);
    controller->busMasterOwner = IOSpace_NewOwnerId();
    controller->function = Chipset_RegisterPCIFunction(
        {VIDEPCIConfigAccess, controller, controller}, kFunctionNumber, kChipsetHandleIDE);
    return controller->function != nullptr;
}

void VIDEPCIExit(VIDEController* controller) {
    controller->config.header.command = 0;
    VIDEPCIApply(controller);
    PCI_UnregisterFunction(controller->function);
}
