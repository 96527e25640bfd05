// The configuration space of vlance and qevnet adapters.
#include "devices/net/portFunction.h"

#include "devices/pci/pci.h"
#include "lib/config/configDB.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

constexpr uint8_t kRevision = 0x10;
constexpr uint8_t kMinGrant = 6;
constexpr uint8_t kLatencyTimerBits = 0xF0;
constexpr uint16_t kCommandBits = kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster;
constexpr size_t kROMSize = 0x10000;

void WriteCommand(PortFunction* function, uint32_t value) {
    const bool wasBusMaster = function->IsBusMaster();
    function->header.command = value & kCommandBits;
    if (wasBusMaster && !function->IsBusMaster()) {
        function->StopDMA();
    }
    if (value == kPortFunctionReset) {
        function->ResetByCommand();
    }
}

void AccessConfig(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const function = static_cast<PortFunction*>(context);
    PCIConfigHeader& header = function->header;
    if (!PCI_IsWrite(flags)) {
        *value = PCI_ReadImage(header, PCI_DwordOffset(address));
        return;
    }
    switch (PCI_DwordOffset(address)) {
        case PCI_REG_COMMAND:
            WriteCommand(function, *value);
            break;
        case PCI_REG_CACHE_LINE:
            header.latencyTimer = *value >> 8 & kLatencyTimerBits;
            break;
        case PCI_REG_BAR0:
            header.bars[0] = (*value & ~(function->IOSize() - 1)) | kPCIBarIO;
            break;
        case PCI_REG_ROM:
            if (const auto size = static_cast<uint32_t>(OPROM_GetSize(function->rom.get()))) {
                header.romBase = *value & (~(size - 1) | kPCIROMEnable);
            }
            break;
        case PCI_REG_INTERRUPT:
            header.interruptLine = static_cast<uint8_t>(*value);
            break;
    }
    function->PlacePorts();
    OPROM_UpdateMapping(function->rom.get(), header.command, header.romBase);
}

}  // namespace

PortFunction::PortFunction(int index, const DeviceOps* deviceOps)
    : Device(Str_AsprintfOrPanic("Ethernet%d", index), deviceOps), number(index) {}

bool PortFunction_Register(PortFunction* function, const PortFunctionIdentity& identity) {
    const bool hasSubsystem = HWVersionQEV_ConfigGetBool("qev.alwaysUseSubsysID") ||
                              !ConfigDB_GetBool(false, "qev.useLegacySubsysID");
    function->header = {.vendorId = identity.vendorId,
                        .deviceId = identity.deviceId,
                        .status = kPCIStatusDevselMedium | kPCIStatusFastBackToBack,
                        .classRevision = kAdapterClass | kRevision,
                        .bars = {kPCIBarIO},
                        .subsystemVendorId = hasSubsystem ? identity.vendorId : uint16_t{0},
                        .subsystemId = hasSubsystem ? identity.deviceId : uint16_t{0},
                        .interruptLine = UINT8_MAX,
                        .interruptPin = kAdapterInterruptPin,
                        .minGrant = kMinGrant,
                        .maxLatency = UINT8_MAX};
    if (PCI_RegisterDevice(AccessConfig, function, function, &function->line,
                           PCIHandle::Dynamic(&function->requester)) == nullptr) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.ethernet.badPCI)Unable to allocate a PCI Ethernet controller. Too many "
            "PCI devices are already configured.\n");
        return false;
    }
    function->rom = OPROM_Create(ConfigDB_GetBool(false, "%s", identity.noROMKey) ? 0 : kROMSize,
                                 "VnicGuest", identity.romName, OvhdUser_VnicGuest);
    return true;
}

void PortFunction_Unregister(PortFunction* function) {
    function->ports.Remove();
    function->rom.reset();
    PCI_UnregisterDevice(function);
}

bool PortFunction_CheckpointROM(CheckpointState* state, PortFunction* function) {
    return OPROM_Checkpoint(state, function->rom.get(), -1, function->header.command,
                            &function->header.romBase, "pciRomBaseAddr");
}
