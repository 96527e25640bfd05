// The PCI function of a BusLogic adapter, and where its ports are.
#include <utility>

#include "devices/busLogic/busLogic.h"
#include "devices/scsi/hbaCommon.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"

namespace {

constexpr uint16_t kVendorBusLogic = 0x104B, kDeviceMultiMaster = 0x1040;
constexpr uint32_t kSCSIClassRevision = 0x01000001;
constexpr uint16_t kStatusMediumFastBackToBack = 0x0280;
constexpr uint8_t kAFCap = 0x40;
// Clearing the low five bits aligns a base to 32. A driver that sizes BAR0 by writing all ones
// reads back 0xFFFFFFE0 plus the I/O flag, so it finds a range of 32 ports although only four of
// them are registered.
constexpr uint32_t kBarMask = ~uint32_t{0x1F};  // of both; the memory window is never decoded
constexpr uint8_t kLatencyMask = 0xF0;
constexpr int32_t kDefaultROMSize = 0x4000;

using PortNames = std::array<const char*, kBusLogicRegisters>;
constexpr PortNames kPCIPorts = {"Buslogic CSR", "BusLogic Data", "Bus Logic Intr",
                                 "BusLogic Geometry"};
constexpr PortNames kISAPorts = {"BusLogic CSR", "BusLogic Data", "BusLogic Interrupt",
                                 "BusLogic Geometry"};

// Start-up and reset both come through here. The whole header is assigned, so fields not named
// fall back to their defaults, and what a guest wrote to the bases, the command and the interrupt
// line is lost. Ports are not touched: a caller with ports registered has to apply the decoding
// afterwards.
void BusLogicPCIConfigInit(BusLogicAdapter* adapter) {
    PCIConfigHeader& header = adapter->header;
    header = {.vendorId = kVendorBusLogic,
              .deviceId = kDeviceMultiMaster,
              .status = kStatusMediumFastBackToBack,
              .classRevision = kSCSIClassRevision,
              .bars = {kPCIBarIO},
              .interruptLine = 0xFF,
              .interruptPin = 1,
              .minGrant = 6,
              .maxLatency = 0xFF};
    // The subsystem IDs stay unset only if the first setting is off and the legacy one is on.
    if (HWVersionQEV_ConfigGetBool("qev.alwaysUseSubsysID") ||
        !ConfigDB_GetBool(false, "qev.useLegacySubsysID")) {
        header.subsystemVendorId = kVendorBusLogic;
        header.subsystemId = kDeviceMultiMaster;
    }
    // The status bit, the pointer and the capability itself belong together. AccessConfig takes a
    // nonzero pointer as the sign that the capability exists.
    if (HWVersionQEV_ConfigGetBool("buslogic.supportsFLR")) {
        header.status |= kPCIStatusCapabilities;
        header.capabilities = kAFCap;
        PCI_AFCapInit(&adapter->advancedFeatures);
    }
}

// Moves one set of the registers from `*decoded` to `base`.
void MovePorts(BusLogicAdapter* adapter, const PortNames& names, uint16_t base, uint16_t* decoded) {
    // The new base is recorded at once, and an unchanged one ends the call. That matters because
    // each header write leads here, even one that has nothing to do with ports, and the same ports
    // must not be registered twice.
    const uint16_t old = std::exchange(*decoded, base);
    if (old == base) {
        return;
    }
    // Zero stands for "not decoded": a move from zero has nothing to remove, and a move to zero
    // removes the old ports and registers none.
    if (old != 0) {
        IOSpace_UnregisterPorts(old, kBusLogicRegisters, adapter->portOwner);
    }
    for (uint16_t offset = 0; base != 0 && offset < kBusLogicRegisters; offset++) {
        // The interrupt register goes without the VM lock, and its handler gets just the shared
        // area. The other three hold the VM lock and get the whole adapter.
        const bool inMonitor = offset == BUSLOGIC_INTERRUPT;
        const IOSpacePort port = {.port = static_cast<uint16_t>(base + offset),
                                  .name = names[offset],
                                  .owner = adapter->portOwner,
                                  .flags = inMonitor ? IOSPACE_NO_VM_LOCK : IOSPACE_VM_LOCK,
                                  .lock = adapter->lock};
        if (inMonitor) {
            IOSpace_RegisterPortSCB(port, SCB_GetHandle("BusLogicInterruptRegister"),
                                    adapter->shared);
        } else {
            IOSpace_RegisterPort(port, BusLogicAccessPort, adapter);
        }
    }
}

// Registers without a case here are read-only: a write to them changes nothing in the header.
void WriteHeader(BusLogicAdapter* adapter, uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = adapter->header;
    switch (offset) {
        case PCI_REG_COMMAND:
            header.command = value & (kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster);
            break;
        case PCI_REG_CACHE_LINE:
            // The timer is the second byte of this register, and its low four bits stay zero:
            // 0x4F08 gives 0x4F, then 0x40. The cache line size in the first byte is dropped.
            header.latencyTimer = value >> 8 & kLatencyMask;
            break;
        case PCI_REG_BAR0:
            header.bars[0] = (value & kBarMask) | kPCIBarIO;
            break;
        case PCI_REG_BAR0 + sizeof(uint32_t):
            header.bars[1] = value & kBarMask;
            break;
        case PCI_REG_ROM:
            // For a power of two, -size is the address mask: 0x4000 gives 0xFFFFC000, which is
            // also how a guest learns the size. Without a ROM the base keeps its value, since a
            // mask made from zero would have no address bits.
            if (const auto size = static_cast<uint32_t>(OPROM_GetSize(adapter->rom.get()))) {
                header.romBase = value & (-size | kPCIROMEnable);
            }
            break;
        case PCI_REG_INTERRUPT:
            header.interruptLine = static_cast<uint8_t>(value);
            break;
    }
    BusLogicPCI_ApplyDecoding(adapter);
}

void AccessConfig(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const adapter = static_cast<BusLogicAdapter*>(context);
    const uint32_t offset = PCI_DwordOffset(address);
    // Accesses to the capability are handled apart from the header, so they don't lead to new
    // decoding. Without the capability these offsets are treated like the rest, and reads beyond
    // the header give zero.
    if (adapter->header.capabilities != 0 && offset >= kAFCap &&
        offset < kAFCap + sizeof(PCIAFCapability)) {
        PCI_AFCapConfigAccess(&adapter->advancedFeatures, adapter, (offset - kAFCap) / 4, flags,
                              value);
    } else if (PCI_IsWrite(flags)) {
        WriteHeader(adapter, offset, *value);
    } else {
        *value = offset < kPCIHeaderSize ? PCI_ReadImage(adapter->header, offset) : 0;
    }
}

}  // namespace

// Brings the registered ports and the ROM mapping in line with the header. Whoever changes the
// command, a base or `isaBase` calls this afterwards. The I/O bit of the PCI command governs the
// ISA ports too.
void BusLogicPCI_ApplyDecoding(BusLogicAdapter* adapter) {
    const PCIConfigHeader& header = adapter->header;
    const bool on = (header.command & kPCICommandIO) != 0;
    MovePorts(adapter, kPCIPorts, static_cast<uint16_t>(on ? header.bars[0] & kBarMask : 0),
              &adapter->decodedPCIBase);
    MovePorts(adapter, kISAPorts, on ? adapter->isaBase : 0, &adapter->decodedISABase);
    OPROM_UpdateMapping(adapter->rom.get(), header.command, header.romBase);
}

// The header is filled in before registration makes it reachable through AccessConfig, and
// registration yields the line that the interrupt source needs. On failure it returns before the
// interrupt source and the ROM are set up.
bool BusLogicPCI_Init(BusLogicAdapter* adapter) {
    BusLogicPCIConfigInit(adapter);
    adapter->portOwner = IOSpace_NewOwnerId();
    uint32_t line;
    adapter->function = PCI_RegisterDevice(AccessConfig, adapter, adapter, &line,
                                           PCIHandle::Dynamic(&adapter->requester));
    if (adapter->function == nullptr) {
        return false;
    }
    IntrSource_Init(&adapter->shared->source, line, adapter->requester);
    const auto romSize =
        static_cast<uint32_t>(ConfigDB_GetInt32(kDefaultROMSize, "buslogic.opromsize"));
    if (romSize == 0) {
        Warning("PCI SCSI: SCSI Option ROM disabled!\n");
    }
    adapter->rom = OPROM_Create(romSize, "SBIOS", "sbios", OvhdUser_SBIOS);
    PCI_SetOptionROMInitHook(adapter->function, [](void* context) {
        const auto& owner = *static_cast<BusLogicAdapter*>(context);
        return HBACommon_OPROMInit(owner, owner.rom.get(), owner.header);
    });
    return true;
}

// With the command at zero both bases become zero, so the ports are gone before the function is
// unregistered.
void BusLogicPCI_Exit(BusLogicAdapter* adapter) {
    adapter->header.command = 0;
    BusLogicPCI_ApplyDecoding(adapter);
    IntrSource_Detach(&adapter->shared->source);
    PCI_UnregisterFunctionAndSlot(adapter->function);
}

void BusLogicPCI_Reset(BusLogicAdapter* adapter) {
    BusLogicPCIConfigInit(adapter);
    BusLogicPCI_ApplyDecoding(adapter);
}

bool BusLogicPCI_Checkpoint(CheckpointState* state, BusLogicAdapter* adapter) {
    PCIConfigHeader& header = adapter->header;
    Checkpoint_Uint16(state, "pciCmd", &header.command);
    Checkpoint_Uint8(state, "pciLatencyTimer", &header.latencyTimer);
    Checkpoint_Uint32(state, "pciBase10", &header.bars[0]);
    Checkpoint_Uint32(state, "pciBase14", &header.bars[1]);
    Checkpoint_Uint8(state, "pciIntrLine", &header.interruptLine);
    if (!OPROM_Checkpoint(state, adapter->rom.get(), -1, header.command, &header.romBase,
                          "pciRomBaseAddr")) {
        return false;
    }
    // The decoded bases are not in the checkpoint. They are worked out again from the restored
    // header, which has to be complete by now.
    if (Checkpoint_IsRestoring()) {
        BusLogicPCI_ApplyDecoding(adapter);
    }
    return true;
}
