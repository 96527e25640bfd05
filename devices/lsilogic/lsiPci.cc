// The PCI function of an LSI Logic adapter.
#include <bit>
#include <utility>

#include "devices/lsilogic/lsiInt.h"
#include "devices/scsi/hbaCommon.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"

namespace {

constexpr uint16_t kVendorLSI = 0x1000;
constexpr uint16_t kSubsystemId = 0x1976;
constexpr uint16_t kStatusInterrupt = 0x0008;
constexpr uint32_t kBarTypeMask = 0xF;
// Above these the guest only asks for the size.
constexpr uint32_t kHighestLowBar = 0xFFEFFFFF;
constexpr uint32_t kHighestUpperDword = 2047;

// The capabilities of each model, by their offsets.
constexpr uint8_t kParallelMSICap = 0xE0, kParallelAFCap = 0xF8;
constexpr uint8_t kSASExpressCap = 0xB0, kSASMSICap = 0xC4, kSASMSIEnd = 0xDC, kSASPowerCap = 0xE0;

constexpr uint32_t kSmallPorts = 0xFF80, kLargePorts = 0xFF00;
constexpr uint32_t Mask(uint32_t kilobytes) { return -(kilobytes << 10); }

constexpr std::pair<LSIRegister, const char*> kPorts[] = {
    {LSI_DOORBELL, "LSILogic SystemDoorBell"},
    {LSI_WRITE_SEQUENCE, "LSILogic Write Sequence"},
    {LSI_DIAGNOSTIC, "LSILogic Diagnostic"},
    {LSI_DIAGNOSTIC_DATA, "LSILogic DiagRWData"},
    {LSI_DIAGNOSTIC_ADDRESS, "LSILogic DiagRWAddress"},
    {LSI_INTERRUPT_STATUS, "LSILogic IntStatus"},
    {LSI_INTERRUPT_MASK, "LSILogic IntMask"},
    {LSI_REQUEST_QUEUE, "LSILogic RequestQueue"},
    {LSI_REPLY_QUEUE, "LSILogic ReplyQueue"},
    {LSI_PRIORITY_QUEUE, "LSILogic HiPriRequestQueue"},
};

// ---- Configuration space at power-on -----------------------------------------------------------

void SetWindows(LSIAdapter* adapter, uint32_t portMask, uint32_t firstMask, uint32_t secondMask) {
    adapter->portMask = portMask;
    adapter->windows[0].mask = firstMask;
    adapter->windows[1].mask = secondMask;
    for (const LSIAdapter::Window& window : adapter->windows) {
        adapter->header.bars[window.bar] = secondMask != 0 ? kPCIBarMemory64 : 0;
    }
}

void BuildSAS(LSIAdapter* adapter, bool functionReset) {
    PCIConfigHeader& header = adapter->header;
    header.deviceId = 0x0054;
    header.classRevision = 0x01070001;
    header.capabilities = kSASExpressCap;
    SetWindows(adapter, kLargePorts, Mask(16), Mask(64));
    PCI_PCIeCapInit(&adapter->express, PCIePortType::Endpoint);
    adapter->express.deviceCapabilities |= functionReset ? kPCIeDeviceFLRCapable : 0;
    adapter->express.next = kSASMSICap;
    PCI_MSICapInit(&adapter->msi, kPCIMSI64Bit | kPCIMSIMaskable);
    adapter->msi.next = kSASPowerCap;
    PCI_PMCapInit(&adapter->powerManagement, 0);
}

void BuildParallel(LSIAdapter* adapter, bool functionReset) {
    PCIConfigHeader& header = adapter->header;
    header.deviceId = 0x0030;
    header.classRevision = 0x01000001;
    header.status = 0x0280;
    header.minGrant = 6;
    header.maxLatency = 0xFF;
    if (!HWVersionQEV_ConfigGetBool("lsilogic.useSubsysID")) {
        header.subsystemVendorId = header.subsystemId = 0;
    }
    if (HWVersionQEV_ConfigGetBool("lsilogic.iobar256")) {
        SetWindows(adapter, kLargePorts, Mask(128), Mask(128));
    } else {
        SetWindows(adapter, kSmallPorts, Mask(4), 0);
    }
    if (functionReset) {
        PCI_AFCapInit(&adapter->advancedFeatures);
        header.capabilities = kParallelAFCap;
    }
    if (ConfigDB_GetBool(true, "lsilogic.msiDisable")) {
        PCI_MSICapInitEmpty(&adapter->msi);
    } else {
        PCI_MSICapInit(&adapter->msi, kPCIMSI64Bit | kPCIMSIMaskable);
        adapter->msi.next = std::exchange(header.capabilities, kParallelMSICap);
    }
}

void BuildConfigSpace(LSIAdapter* adapter) {
    adapter->header = {.vendorId = kVendorLSI,
                       .bars = {kPCIBarIO},
                       .subsystemVendorId = kPCIVendorSystem,
                       .subsystemId = kSubsystemId,
                       .interruptLine = 0xFF,
                       .interruptPin = 1};
    (adapter->IsSAS() ? BuildSAS : BuildParallel)(adapter,
                                                  HWVersionQEV_ConfigGetBool("lsi.supportsFLR"));
    adapter->header.status |= adapter->header.capabilities != 0 ? kPCIStatusCapabilities : 0;
}

// ---- Decoding ----------------------------------------------------------------------------------

void ApplyPorts(LSIAdapter* adapter) {
    const PCIConfigHeader& header = adapter->header;
    const auto base = static_cast<uint16_t>(
        (header.command & kPCICommandIO) != 0 ? header.bars[0] & adapter->portMask : 0);
    const uint16_t old = std::exchange(adapter->portBase, base);
    for (const auto& [offset, name] : kPorts) {
        if (old != base && old != 0) {
            IOSpace_UnregisterPorts(static_cast<uint16_t>(old + offset), 1, adapter->portOwner);
        }
        if (old != base && base != 0) {
            IOSpace_RegisterPortSCB({.port = static_cast<uint16_t>(base + offset),
                                     .name = name,
                                     .owner = adapter->portOwner,
                                     .flags = IOSPACE_NO_VM_LOCK,
                                     .lock = adapter->lock},
                                    SCB_GetHandle("LSILogicCommonIOHandler"), adapter->shared);
        }
    }
}

bool Is64Bit(const PCIConfigHeader& header, int bar) {
    return (header.bars[bar] & kPCIBarMemory64) != 0;
}

void ApplyWindow(const PCIConfigHeader& header, LSIAdapter::Window* window) {
    const uint32_t lower = header.bars[window->bar] & window->mask;
    const uint32_t upper = Is64Bit(header, window->bar) ? header.bars[window->bar + 1] : 0;
    const bool decodes = (header.command & kPCICommandMemory) != 0 && window->mask != 0 &&
                         (upper == 0 ? lower <= kHighestLowBar : upper <= kHighestUpperDword);
    const uint64_t address = decodes ? uint64_t{upper} << 32 | lower : 0;
    if (std::exchange(window->address, address) == address) {
        return;
    }
    if (window->mapping != 0) {
        PhysMem_UnmapRegion(std::exchange(window->mapping, 0));
    }
    if (address != 0) {
        window->mapping =
            PhysMem_MapRegion(window->region, address / kPageSize, PHYSMEM_PRIORITY_DEVICE);
    }
}

void ApplyDecoding(LSIAdapter* adapter) {
    ApplyPorts(adapter);
    for (LSIAdapter::Window& window : adapter->windows) {
        ApplyWindow(adapter->header, &window);
    }
    OPROM_UpdateMapping(adapter->rom.get(), adapter->header.command, adapter->header.romBase);
}

// Programming the interrupt takes it back, so its level is set again.
void ApplyInterruptMode(LSIAdapter* adapter) {
    PCI_MSICapApply(&adapter->msi, &adapter->shared->interrupt, adapter->header.command);
    adapter->shared->RecalcInterrupt();
}

void AccessEmptyWindow(void*, uint64_t, uint32_t size, uint32_t direction, void* buffer) {
    if ((direction & PHYSMEM_DIRECTION_READ) != 0) {
        memset(buffer, 0, size);
    }
}

// ---- Accesses ----------------------------------------------------------------------------------

void WriteHeader(LSIAdapter* adapter, uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = adapter->header;
    for (const LSIAdapter::Window& window : adapter->windows) {
        const uint32_t lower = PCI_REG_BAR0 + 4 * static_cast<uint32_t>(window.bar);
        if (offset == lower) {
            header.bars[window.bar] =
                (header.bars[window.bar] & kBarTypeMask) | (value & window.mask);
        } else if (offset == lower + 4 && Is64Bit(header, window.bar)) {
            header.bars[window.bar + 1] = value;
        }
    }
    switch (offset) {
        case PCI_REG_COMMAND:
            header.command = value & (kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster |
                                      (adapter->msi.id != 0 ? kPCICommandINTxDisable : 0));
            ApplyInterruptMode(adapter);
            break;
        case PCI_REG_CACHE_LINE:
            header.latencyTimer = adapter->IsSAS() ? 0 : value >> 8 & 0xF8;
            break;
        case PCI_REG_BAR0:
            header.bars[0] = (value & adapter->portMask) | kPCIBarIO;
            break;
        case PCI_REG_ROM:
            if (const auto size = static_cast<uint32_t>(OPROM_GetSize(adapter->rom.get()))) {
                header.romBase = value & (-size | kPCIROMEnable);
            }
            break;
        case PCI_REG_INTERRUPT:
            header.interruptLine = static_cast<uint8_t>(value);
            break;
    }
    ApplyDecoding(adapter);
}

void LSILogicPCIConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value,
                             void* context) {
    auto* const adapter = static_cast<LSIAdapter*>(context);
    const uint32_t offset = PCI_DwordOffset(address);
    const bool sas = adapter->IsSAS();
    const auto within = [=](uint32_t first, uint32_t end) {
        return offset >= first && offset < end;
    };
    const uint32_t msiCap = sas ? kSASMSICap : kParallelMSICap;
    adapter->shared->dirty = 1;
    if (within(msiCap, sas ? kSASMSIEnd : kParallelAFCap)) {
        PCI_MSICapConfigAccess(&adapter->msi, &adapter->shared->interrupt, adapter->header.command,
                               (offset - msiCap) / 4, flags, value);
        adapter->shared->RecalcInterrupt();
    } else if (sas && within(kSASExpressCap, kSASMSICap)) {
        PCI_PCIeCapConfigAccess(&adapter->express, adapter, (offset - kSASExpressCap) / 4, flags,
                                value, PCIePortType::Endpoint, nullptr);
    } else if (sas && within(kSASPowerCap, kSASPowerCap + sizeof(PCIPMCapability))) {
        PCI_PMCapConfigAccess(&adapter->powerManagement, (offset - kSASPowerCap) / 4, flags, value);
    } else if (!sas && within(kParallelAFCap, kPCIConfigSize)) {
        PCI_AFCapConfigAccess(&adapter->advancedFeatures, adapter, (offset - kParallelAFCap) / 4,
                              flags, value);
    } else if (PCI_IsWrite(flags)) {
        WriteHeader(adapter, offset, *value);
    } else {
        *value = offset < kPCIHeaderSize ? PCI_ReadImage(adapter->header, offset) : 0;
        if (offset == PCI_REG_COMMAND &&
            IntrSource_GetINTxLevel(&adapter->shared->interrupt) != 0) {
            *value |= uint32_t{kStatusInterrupt} << 16;
        }
    }
}

bool CreateRegions(LSIAdapter* adapter) {
    auto& [registers, empty] = adapter->windows;
    registers.region = PhysMem_CreateMMIORegion(
        1, 0, Str_AsprintfOrPanic("LSI_MEM_%d", adapter->index).c_str(),
        SCB_GetHandle("LSILogicMemoryMappedHandler"), SharedArea_GetRef(adapter->shared), nullptr);
    empty.region =
        PhysMem_CreateUserMMIORegion(-Mask(adapter->IsSAS() ? 64 : 128) / kPageSize, 0,
                                     Str_AsprintfOrPanic("LSI_MEM2_%d", adapter->index).c_str(),
                                     AccessEmptyWindow, nullptr, nullptr);
    return registers.region < kPhysMemRegions && empty.region < kPhysMemRegions;
}

bool IsWindowMask(uint32_t mask) {
    return std::has_single_bit(-mask) && mask >= Mask(128) && mask <= Mask(4);
}

}  // namespace

bool LSILogicPCIInit(LSIAdapter* adapter) {
    LSILogicShared* const shared = adapter->shared;
    const bool sas = adapter->IsSAS();
    if (!CreateRegions(adapter)) {
        return false;
    }
    BuildConfigSpace(adapter);
    adapter->portOwner = IOSpace_NewOwnerId();
    const PCIHandle handle = PCIHandle::Dynamic(&shared->requester);
    uint32_t line;
    adapter->function =
        sas ? PCI_RegisterPCIeDevice(LSILogicPCIConfigAccess, adapter, adapter, handle)
            : PCI_RegisterDevice(LSILogicPCIConfigAccess, adapter, adapter, &line, handle);
    if (adapter->function == nullptr) {
        Warning("LSILogic: Failed to register PCI slot.\n");
        return false;
    }
    IntrSource_Init(&shared->interrupt, PCI_GetIntxRoute(adapter->function), shared->requester);
    adapter->rom = OPROM_Create(
        static_cast<uint32_t>(ConfigDB_GetInt32(0x4000, "lsilogic.opromsize")),
        sas ? "SAS1068BIOS" : "LSIBIOS", sas ? "sas1068bios" : "lsibios", OvhdUser_LSIBIOS);
    PCI_SetOptionROMInitHook(adapter->function, [](void* context) {
        const auto& owner = *static_cast<LSIAdapter*>(context);
        return HBACommon_OPROMInit(owner, owner.rom.get(), owner.header);
    });
    return true;
}

void LSILogicPCIExit(LSIAdapter* adapter) {
    adapter->header.command = 0;
    ApplyDecoding(adapter);
    IntrSource_Detach(&adapter->shared->interrupt);
    PCI_UnregisterFunctionAndSlot(adapter->function);
}

void LSILogicPCIReset(LSIAdapter* adapter) {
    BuildConfigSpace(adapter);
    ApplyDecoding(adapter);
    ApplyInterruptMode(adapter);
}

bool LSILogicPCICheckpoint(CheckpointState* state, LSIAdapter* adapter) {
    PCIConfigHeader& header = adapter->header;
    auto& [registers, empty] = adapter->windows;
    if (Checkpoint_IsRestoring()) {  // older files lack these
        SetWindows(adapter, kSmallPorts, Mask(4), 0);
        header.subsystemVendorId = header.subsystemId = 0;
    }
    Checkpoint_Uint16(state, "pciCmd", &header.command);
    Checkpoint_Uint8(state, "pciLatencyTimer", &header.latencyTimer);
    Checkpoint_Uint32(state, "pciBase10Mask", &adapter->portMask);
    Checkpoint_Uint32(state, "pciBase14Mask", &registers.mask);
    Checkpoint_Uint32(state, "pciBase1CMask", &empty.mask);
    uint32_t* bar = header.bars;
    for (const char* name : {"pciBase10", "pciBase14", "pciBase18", "pciBase1C", "pciBase20"}) {
        Checkpoint_Uint32(state, name, bar++);
    }
    Checkpoint_Uint8(state, "pciIntrLine", &header.interruptLine);
    Checkpoint_Uint16(state, "pciSubsysVID", &header.subsystemVendorId);
    Checkpoint_Uint16(state, "pciSubsysID", &header.subsystemId);
    if ((adapter->portMask != kSmallPorts && adapter->portMask != kLargePorts) ||
        !IsWindowMask(registers.mask) || (empty.mask != 0 && !IsWindowMask(empty.mask)) ||
        !OPROM_Checkpoint(state, adapter->rom.get(), -1, header.command, &header.romBase,
                          "pciRomBaseAddr") ||
        !PCI_MSICapCheckpoint(state, &adapter->msi) ||
        (adapter->IsSAS() && (!PCI_PCIeCapCheckpoint(state, &adapter->express) ||
                              !PCI_PMCapCheckpoint(state, &adapter->powerManagement)))) {
        return false;
    }
    if (Checkpoint_IsRestoring()) {
        ApplyDecoding(adapter);
        PCI_MSICapApply(&adapter->msi, &adapter->shared->interrupt, header.command);
    }
    return true;
}
