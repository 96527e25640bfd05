// The device "Cs440bx": PCI functions 00:00.0 and 00:01.0, and the ROM below 4 GiB.
//
//     Registers and state
//     Shadow memory below 1 MiB
//     Configuration accesses
//     Reset, checkpoint, power-on
//     The model's operations
#include "devices/chipset/cs440bx.h"

#include <algorithm>
#include <array>
#include <bit>
#include <memory>
#include <utility>

#include "devices/chipset/deviceHotPlug.h"
#include "devices/chipset/extCfg.h"
#include "devices/chipset/piix4Bridge.h"
#include "devices/chipset/piix4PM.h"
#include "devices/chipset/smram.h"
#include "devices/hotplug/hotButton.h"
#include "devices/hotplug/oemDevice.h"
#include "devices/mainmem/mainMem.h"
#include "devices/pci/pciBridge.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/misc/pageIn.h"
#include "qev/calls/backdoor.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"

namespace {

// ---- Registers and state -----------------------------------------------------------------------

enum HostRegister : uint32_t {
    APBASE = PCI_REG_BAR0,
    EXTCFG_IO = 0x40,
    EXTCFG_MMIO = 0x44,
    NBXCFG = 0x50,
    PAM_LOW = 0x58,
    PAM_HIGH = 0x5C,
    DRB_LOW = 0x60,
    DRB_HIGH = 0x64,
    SMRAM = 0x70,  // its third byte
    ACAPID = 0xA0,
    AGPSTAT = 0xA4,
    AGPCMD = 0xA8,
    AGPCTRL = 0xB0,
    APSIZE = 0xB4,
    ATTBASE = 0xB8,
    PLATFORM = 0xC0,
    PCIE_BASE = 0xC4,
    SCRATCH_LOW = 0xD0,
    SCRATCH_HIGH = 0xD4,
    OEM_WINDOW = 0xD8,
    MEMORY_PAGES = 0xFC,
};

constexpr uint32_t kNBXCFGWritable = 0xFF079FE8;
constexpr uint32_t kSMRAMShift = 16;
constexpr uint32_t kPCIeBaseWritable = 0xFFF0000F;
// The limit is exclusive: a restored version of 63 passes, 64 makes the restore fail.
constexpr uint32_t kVersions = 64;  // that a checkpoint may hold

constexpr uint32_t kAGPCapability = 0x00100002;  // version 1.0, the last one
constexpr uint32_t kAGPStatusAtReset = 0x1F000203;
constexpr uint32_t kAGPRates = 0x3;
constexpr uint32_t kAGPCMDWritable = 0x0303;
constexpr uint32_t kAGPCTRLWritable = 0xA080;
constexpr uint32_t kAPSIZEWritable = 0x3F;
constexpr uint32_t kATTBASEWritable = 0xFFFFF000;
constexpr uint32_t kAPBASEAlwaysWritable = 0xF0000000;
constexpr uint32_t kAPSIZEShift = 22;  // its bits make further ones of APBASE writable

constexpr uint16_t kAGPCommandWritable = 0x011F;
constexpr uint8_t kAGPLatencyWritable = 0xF8;
constexpr uint16_t kAGPControlWritable = 0x8D;

constexpr uint32_t kHostDevice = 0;
constexpr uint32_t kAGPDevice = 1;
// Bits 16 to 20; with hot plug, bits 16 to 31. Devices 0 and 1, registered below, are outside both
// masks.
constexpr uint32_t kFreeSlots = 0x001F0000;
constexpr uint32_t kFreeSlotsWithHotPlug = 0xFFFF0000;

constexpr uint32_t kBiosROMSize = 512 << 10;
constexpr uint32_t kEFIROMSize = 2 << 20;
// The first half of a BIOS ROM. The size is part of the checkpoint's format and is compared on
// restore.
constexpr uint32_t kSavedROMSize = 0x40000;
constexpr uint64_t kPagesBelow4GiB = uint64_t{1} << 20;

constexpr int kGetMemSizeCommand = 20;
constexpr uint32_t kGetMemSizeMark = 0x1177;

// A piece of the addresses below 1 MiB, and its two bits among the 64 of the PAM registers.
struct Segment {
    uint32_t firstPage;
    uint32_t numPages;
    // Counts through both registers as one number: from 32 on, the bits are in the second.
    uint32_t shift;
};
// Together these cover 0xC0000 to 0xFFFFF without a gap, one piece of 64 KiB and twelve of 16 KiB.
// The index of a segment is also its index in HostBridge::segmentMappings.
constexpr Segment kSegments[] = {
    {0xF0, 16, 12}, {0xC0, 4, 16}, {0xC4, 4, 20}, {0xC8, 4, 24}, {0xCC, 4, 28},
    {0xD0, 4, 32},  {0xD4, 4, 36}, {0xD8, 4, 40}, {0xDC, 4, 44}, {0xE0, 4, 48},
    {0xE4, 4, 52},  {0xE8, 4, 56}, {0xEC, 4, 60},
};
constexpr uint32_t kFirstROMSegmentPage = 0xE0;
constexpr uint32_t kPAMRead = 0x1;
constexpr uint32_t kPAMWrite = 0x2;

}  // namespace

// Guarded by the default device lock.
struct HostBridge : Device {
    explicit HostBridge(const DeviceOps* deviceOps) : Device("Cs440bx", deviceOps) {}

    // The prefetchable bit of bars[0] doubles as the mark that the machine has a GART; see
    // HasGART.
    PCIConfigHeader header = {.vendorId = kPCIVendorIntel,
                              .deviceId = 0x7190,
                              .command = kPCICommandMemory | kPCICommandBusMaster,
                              .status = kPCIStatusDevselMedium,
                              .classRevision = 0x06000001};
    uint32_t nbxcfg = 0;
    std::array<uint32_t, 2> pam = {};
    std::array<uint8_t, 8> drb = {};
    uint8_t smramc = 0;
    struct {
        uint32_t capability, status, command, control, apertureSize, tableBase;
    } agp = {};
    uint32_t version = 0;  // the chipset's, when the machine was first powered on
    // The upper half of the PLATFORM register. Reset leaves this and the version alone.
    uint32_t hotPlugData = 0;
    uint32_t pcieBase = 0;
    std::array<uint32_t, 2> scratch = {};

    // Its windows are closed: each begins above its end.
    PCIBridgeHeader agpBridge = {
        .vendorId = kPCIVendorIntel,
        .deviceId = 0x7191,
        .status = kPCIStatusDevselMedium | kPCIStatus66MHz,
        .classRevision = 0x06040001,
        .headerType = kPCIHeaderTypeBridge,
        .ioBase = 0xF0,
        .secondaryStatus = kPCIStatusDevselMedium | kPCIStatusFastBackToBack | kPCIStatus66MHz,
        .memoryBase = 0xFFF0,
        .prefetchBase = 0xFFF0,
        .bridgeControl = 0x0080};

    ChipsetBiosRom rom = {};
    uint32_t romMapping = 0;
    std::array<uint32_t, std::size(kSegments)> segmentMappings = {};  // 0: main memory is seen
    bool changed = false;                                             // since the last checkpoint

    // Made in PowerOn once the root bus exists. Its state is saved as part of this device's
    // checkpoint group.
    std::unique_ptr<PIIX4Bridge> southBridge;
};

namespace {

// Valid from the start of PowerOn until PowerOff clears the pointer.
HostBridge* TheBridge() { return theCurrentVM->hostBridge; }

bool HasGART(const HostBridge& bridge) {
    // The answer travels with the checkpoint, since "base10" holds this register. WriteAGP sets
    // the bit again on each write of APBASE, so a guest can't lose the GART by writing there.
    return (bridge.header.bars[0] & kPCIBarPrefetchable) != 0;
}

bool HasPCIeWindow(const HostBridge& bridge) { return (bridge.version & CHIPSET_HOTPLUG) != 0; }

// Where SMRAM isn't emulated, the register starts out locked. With chipset.smramLock set, the
// guest's writes to it are then ignored.
uint8_t SMRAMControlAtReset() { return SMRAM_IsEmulated() ? 0 : kSMRAMLocked; }

// The rows of up to four double-sided modules, in units of 8 MB.
void ComputeRowBoundaries(HostBridge* bridge) {
    constexpr uint32_t kLargestModule = 256;
    constexpr size_t kLastModuleRow = 6;
    uint32_t remaining = MainMem_GetSizeMB() / 8;
    uint32_t boundary = 0;
    // Each pass makes one module of two equal rows, the largest power of two that fits, up to 256
    // units. 248 MB are 31 units: 16 gives 0x08 and 0x10, 8 gives 0x14 and 0x18, 4 gives 0x1A and
    // 0x1C, and the last module takes the 3 left, 0x1D and 0x1F. With nothing left, the rows
    // repeat the last boundary.
    for (size_t row = 0; row < bridge->drb.size(); row += 2) {
        const uint32_t module =
            row == kLastModuleRow ? remaining : std::min(std::bit_floor(remaining), kLargestModule);
        bridge->drb[row] = static_cast<uint8_t>(boundary + module / 2);
        boundary += module;
        bridge->drb[row + 1] = static_cast<uint8_t>(boundary);
        remaining -= module;
    }
}

// ---- Shadow memory below 1 MiB -----------------------------------------------------------------

uint32_t ModeOf(const HostBridge& bridge, const Segment& segment) {
    // For the segment at 0xE4 the shift is 52, so this takes bits 20 and 21 of pam[1]. A value of
    // 0x01230123 there gives 2, writable but not readable.
    return bridge.pam[segment.shift / 32] >> segment.shift % 32 & (kPAMRead | kPAMWrite);
}

// Hides main memory behind the end of the ROM, or behind nothing.
uint32_t CoverSegment(const HostBridge& bridge, const Segment& segment) {
    if (segment.firstPage < kFirstROMSegmentPage) {
        return PhysMem_MapRegionRange(kPhysMemBusError, segment.firstPage, kPhysMemAllVCPUs, 0,
                                      segment.numPages, PHYSMEM_PRIORITY_HOLE);
    }
    // Places the last MiB of the ROM's addresses at the first MiB of memory, so both end together.
    // For page 0xE0 a BIOS ROM of 128 pages gives 128 - 256 + 224 = 96, and an EFI ROM of 512
    // pages gives 480. Both are 32 pages before the end of the ROM.
    const uint64_t romPage = bridge.rom.size / kPageSize - kMainMemPagesPerMB + segment.firstPage;
    return PhysMem_MapRegionRange(bridge.rom.region, segment.firstPage, kPhysMemAllVCPUs, romPage,
                                  segment.numPages, PHYSMEM_PRIORITY_DEVICE);
}

// Reads and writes can't go to different places, so a segment that is only writable drops writes.
void SetPAM(HostBridge* bridge, std::array<uint32_t, 2> pam) {
    // The modes have to be taken before the new registers are stored, because the protection below
    // is changed only where the old and new modes differ.
    std::array<uint32_t, std::size(kSegments)> oldModes;
    for (size_t i = 0; i < std::size(kSegments); i++) {
        oldModes[i] = ModeOf(*bridge, kSegments[i]);
    }
    bridge->pam = pam;
    for (size_t i = 0; i < std::size(kSegments); i++) {
        const Segment& segment = kSegments[i];
        const uint32_t mode = ModeOf(*bridge, segment);
        // Main memory is read-only in just one of the four modes, readable without writable. Going
        // from 3 to 1 sets the protection and going from 1 to 0 lifts it, though the segment is
        // covered then.
        if ((mode == kPAMRead) != (oldModes[i] == kPAMRead)) {
            PhysMem_SetReadOnly(kPhysMemMainMemory, segment.firstPage, segment.numPages,
                                mode == kPAMRead);
        }
        uint32_t& mapping = bridge->segmentMappings[i];
        // The mapping itself, not the old mode, tells whether a segment is covered. That lets
        // PowerOn call this with registers that are 0 already and still get the covers.
        if ((mode & kPAMRead) == 0 && mapping == 0) {
            mapping = CoverSegment(*bridge, segment);
        } else if ((mode & kPAMRead) != 0 && mapping != 0) {
            // The entry becomes 0 along with the unmapping, so neither a later change nor PowerOff
            // unmaps it a second time.
            PhysMem_UnmapRegion(std::exchange(mapping, 0));
        }
    }
}

// ---- Configuration accesses --------------------------------------------------------------------

uint32_t ReadHost(const HostBridge& bridge, uint32_t offset) {
    switch (offset) {
        case EXTCFG_IO:
            // The two bases live in the extended configuration device. No copy is kept here that
            // could differ from them.
            return ExtCfgDevice_GetIOBase();
        case EXTCFG_MMIO:
            return ExtCfgDevice_GetMMIOBase();
        case NBXCFG:
            return bridge.nbxcfg;
        case PAM_LOW:
        case PAM_HIGH:
            return PCI_ReadImage(bridge.pam, offset - PAM_LOW);
        case DRB_LOW:
        case DRB_HIGH:
            return PCI_ReadImage(bridge.drb, offset - DRB_LOW);
        case SMRAM:
            // The register is the byte at 0x72, so it sits in bits 16 to 23 of the doubleword at
            // 0x70.
            return uint32_t{bridge.smramc} << kSMRAMShift;
        case ACAPID:
            return bridge.agp.capability;
        case AGPSTAT:
            return bridge.agp.status;
        case AGPCMD:
            return bridge.agp.command;
        case AGPCTRL:
            return bridge.agp.control;
        case APSIZE:
            return bridge.agp.apertureSize;
        case ATTBASE:
            return bridge.agp.tableBase;
        case PLATFORM:
            // The version was cut to 8 bits at power-on and is checked on restore, so it doesn't
            // run into the hot plug data above it.
            return bridge.hotPlugData << 16 | bridge.version;
        case PCIE_BASE:
            return bridge.pcieBase;
        case SCRATCH_LOW:
        case SCRATCH_HIGH:
            return PCI_ReadImage(bridge.scratch, offset - SCRATCH_LOW);
        case OEM_WINDOW:
            return OEMDevice_Read();
        case MEMORY_PAGES:
            // Widened before the multiplication, so that a large memory doesn't overflow on the
            // way. 256 MB give 0x10000 pages.
            return static_cast<uint32_t>(uint64_t{MainMem_GetSizeMB()} * kMainMemPagesPerMB);
        default:
            return PCI_ReadImage(bridge.header, offset);
    }
}

// The bit that closes SMRAM to data accesses is kept, without an effect.
void WriteSMRAMControl(HostBridge* bridge, uint8_t value) {
    // Without this setting the lock bit is stored like the others and stops nothing.
    if (HWVersionQEV_ConfigGetBool("chipset.smramLock")) {
        if ((bridge->smramc & kSMRAMLocked) != 0) {
            return;
        }
        // A value that locks and opens at once ends up locked and closed: 0x5A is stored as 0x1A.
        // From then on writes return early, until Reset replaces the register.
        if ((value & kSMRAMLocked) != 0) {
            value &= static_cast<uint8_t>(~kSMRAMOpen);
        }
    }
    bridge->smramc = value;
    SMRAM_Apply(value);
}

void WriteAGP(HostBridge* bridge, uint32_t offset, uint32_t value) {
    auto& agp = bridge->agp;
    switch (offset) {
        case APBASE:
            // The size register decides how many address bits stick below the top four. With 0x30
            // there, 0xFFFFFFFF is stored as 0xFC000008, which a guest that sizes the register
            // reads as 64 MB.
            bridge->header.bars[0] =
                (value & (kAPBASEAlwaysWritable | agp.apertureSize << kAPSIZEShift)) |
                kPCIBarPrefetchable;
            break;
        case AGPSTAT:
            // Just the two rate bits can be written; the rest of the status stays as ResetAGP made
            // it.
            agp.status = (agp.status & ~kAGPRates) | (value & kAGPRates);
            break;
        case AGPCMD:
            agp.command = value & kAGPCMDWritable;
            break;
        case AGPCTRL:
            agp.control = value & kAGPCTRLWritable;
            break;
        case APSIZE:
            // The base already in APBASE isn't recomputed. The new size counts from the next write
            // there.
            agp.apertureSize = value & kAPSIZEWritable;
            break;
        case ATTBASE:
            agp.tableBase = value & kATTBASEWritable;
            break;
        default:
            break;
    }
}

void WriteHost(HostBridge* bridge, uint32_t offset, uint32_t value) {
    // Set even for a write that is dropped below. That costs at most a save that wasn't needed,
    // while a missed change would be lost.
    bridge->changed = true;
    switch (offset) {
        case EXTCFG_IO:
            ExtCfgDevice_SetIOBase(value);
            break;
        case EXTCFG_MMIO:
            ExtCfgDevice_SetMMIOBase(value);
            break;
        case NBXCFG:
            bridge->nbxcfg = value & kNBXCFGWritable;
            break;
        case PAM_LOW:
            // SetPAM takes both registers, so the half that isn't written is passed on as it is.
            SetPAM(bridge, {value, bridge->pam[1]});
            break;
        case PAM_HIGH:
            SetPAM(bridge, {bridge->pam[0], value});
            break;
        case SMRAM:
            WriteSMRAMControl(bridge, static_cast<uint8_t>(value >> kSMRAMShift));
            break;
        case PCIE_BASE:
            // The window exists only with hot plug in the version, and the lock holds until Reset
            // opens it. The masked value goes to the PCI code, so the register and the window
            // agree.
            if (HasPCIeWindow(*bridge) && !PCI_IsPCIeBaseLocked()) {
                bridge->pcieBase = value & kPCIeBaseWritable;
                PCI_SetPCIeBase(bridge->pcieBase);
            }
            break;
        case SCRATCH_LOW:
        case SCRATCH_HIGH:
            // 0xD0 gives index 0 and 0xD4 gives 1.
            bridge->scratch[(offset - SCRATCH_LOW) / 4] = value;
            break;
        case OEM_WINDOW:
            OEMDevice_Write(value);
            break;
        default:
            // Without a GART the remaining registers are read-only. Even with one, WriteAGP
            // ignores offsets it doesn't know, so the command register in the header keeps its
            // initial value.
            if (HasGART(*bridge)) {
                WriteAGP(bridge, offset, value);
            }
    }
}

void AccessHost(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const bridge = static_cast<HostBridge*>(context);
    if (PCI_IsWrite(flags)) {
        WriteHost(bridge, PCI_DwordOffset(address), *value);
    } else {
        *value = ReadHost(*bridge, PCI_DwordOffset(address));
    }
}

// Nothing lies behind this bridge, so it has no bus.
void AccessAGPBridge(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const bridge = static_cast<HostBridge*>(context);
    PCIBridgeHeader& header = bridge->agpBridge;
    const uint32_t offset = PCI_DwordOffset(address);
    if (!PCI_IsWrite(flags)) {
        *value = PCI_ReadImage(header, offset);
        return;
    }
    // Past the reads, which leave the checkpoint valid.
    bridge->changed = true;
    if (offset == PCI_REG_COMMAND) {
        header.command = *value & kAGPCommandWritable;
    } else if (offset == PCI_REG_BUS_NUMBERS) {
        header.primaryBus = static_cast<uint8_t>(*value);
        header.secondaryBus = static_cast<uint8_t>(*value >> 8);
        header.subordinateBus = static_cast<uint8_t>(*value >> 16);
        header.secondaryLatencyTimer = static_cast<uint8_t>(*value >> 24) & kAGPLatencyWritable;
    } else if (offset == PCI_REG_INTERRUPT) {
        // Bridge control is the upper half of this doubleword. What is written to the interrupt
        // bytes in the lower half is dropped.
        header.bridgeControl = static_cast<uint16_t>(*value >> 16) & kAGPControlWritable;
    } else {
        PCIBridge_WriteWindow(&header, offset, *value);
    }
}

// The size counts the holes in main memory, too.
uint32_t ServeGetMemSize(void*) {
    // The mark in RBX lets a guest tell a real answer from a register left as it was.
    VC_SetReg32(VCPU_RBX, kGetMemSizeMark);
    return static_cast<uint32_t>((MainMem_GetLastPPN() + 1) / kMainMemPagesPerMB);
}

// ---- Reset, checkpoint, power-on ---------------------------------------------------------------

void ResetAGP(HostBridge* bridge) {
    if (ConfigDB_GetBool(false, "chipset.enableGART")) {
        bridge->header.bars[0] = kPCIBarPrefetchable;
    }
    // Asks the register and not the setting, so a machine restored with a GART gets its AGP
    // registers reset even where the setting is off.
    if (HasGART(*bridge)) {
        bridge->header.capabilities = ACAPID;
        // The registers not named here become 0, among them the aperture size and the table base.
        bridge->agp = {.capability = kAGPCapability, .status = kAGPStatusAtReset};
    }
}

void Reset(Device* device) {
    auto* const bridge = static_cast<HostBridge*>(device);
    bridge->changed = true;
    SetPAM(bridge, {});
    // Stored directly, because WriteSMRAMControl would ignore the value while the register is
    // locked.
    bridge->smramc = SMRAMControlAtReset();
    SMRAM_Apply(bridge->smramc);
    if (HasPCIeWindow(*bridge)) {
        bridge->pcieBase = 0;
        // The lock has to go, or WriteHost would ignore the base that the firmware sets after the
        // reset.
        PCI_UnlockPCIeBase();
        PCI_SetPCIeBase(0);
    }
    ResetAGP(bridge);
    // Lets the firmware place the power management ports again, which PIIX4PM_Lock had prevented.
    PIIX4PM_ResetLock();
    bridge->nbxcfg = 0;
    bridge->scratch = {};
}

bool CheckpointRegisters(CheckpointState* state, HostBridge* bridge) {
    // A restore reads into this copy. Written straight into the bridge, the new modes would look
    // like the old ones to SetPAM, and no protection would be changed.
    std::array<uint32_t, 2> pam = bridge->pam;
    Checkpoint_Uint32(state, "base10", &bridge->header.bars[0]);
    for (uint32_t i = 0; i < pam.size(); i++) {
        Checkpoint_Uint32(state, {"pam", i}, &pam[i]);
        // The row boundaries are written but not read back, since PowerOn computes them from the
        // memory size.
        if (Checkpoint_IsSaving()) {
            uint32_t rows = PCI_ReadImage(bridge->drb, 4 * i);
            Checkpoint_Uint32(state, {"drb", i}, &rows);
        }
        Checkpoint_Uint32(state, {"biospad", i}, &bridge->scratch[i]);
    }
    Checkpoint_Uint32(state, "nbxcfg", &bridge->nbxcfg);
    Checkpoint_Uint8(state, "smramc", &bridge->smramc);
    Checkpoint_Uint32(state, "agpID", &bridge->agp.capability);
    Checkpoint_Uint32(state, "agpStat", &bridge->agp.status);
    Checkpoint_Uint32(state, "agpCmd", &bridge->agp.command);
    Checkpoint_Uint32(state, "agpCtrl", &bridge->agp.control);
    Checkpoint_Uint32(state, "agpApSize", &bridge->agp.apertureSize);
    Checkpoint_Uint32(state, "agpApTable", &bridge->agp.tableBase);
    Checkpoint_Uint32(state, "pcieBase", &bridge->pcieBase);
    Checkpoint_Uint32(state, "version2", &bridge->version);
    Checkpoint_Uint32(state, "pciHPData", &bridge->hotPlugData);
    PCI_CheckpointPCIeBaseLock(state);
    if (Checkpoint_IsSaving()) {
        return true;
    }
    SetPAM(bridge, pam);
    SMRAM_Apply(bridge->smramc);
    // The version just restored decides, not the one this machine was powered on with. Without the
    // window, a saved base is discarded before it reaches the PCI code.
    if (!HasPCIeWindow(*bridge)) {
        bridge->pcieBase = 0;
    }
    PCI_SetPCIeBase(bridge->pcieBase);
    // A false answer makes Checkpoint fail the restore before it gets to the ROM.
    return bridge->version < kVersions;
}

// The flash ROM device saves the ROM, too; older versions look for it here.
bool CheckpointROM(CheckpointState* state, const ChipsetBiosRom& rom) {
    // A save writes the image for either firmware. A restore into a machine with the larger EFI
    // ROM leaves these items unread.
    if (!Checkpoint_IsSaving() && rom.size != kBiosROMSize) {
        return true;
    }
    uint32_t size = kSavedROMSize;
    Checkpoint_Uint32(state, "biosRomSize", &size);
    // On a restore, `size` now holds the checkpoint's value. Letting another one through would
    // make the block below the wrong length, possibly longer than the ROM.
    if (size != kSavedROMSize) {
        Log("440BX: CPT: BIOS ROM sizes 0x%x, 0x%x differ\n", size, kSavedROMSize);
        return false;
    }
    Checkpoint_Block(state, "romImage", rom.bytes, size);
    if (Checkpoint_IsSaving()) {
        // Written for the older readers; a restore here doesn't look at it.
        uint8_t readOnlyPages[] = {0xFF, 0xFF};
        uint32_t length = sizeof readOnlyPages;
        Checkpoint_Uint32(state, "biosRomBMSize", &length);
        Checkpoint_Block(state, "RomRObitmap", readOnlyPages, length);
    }
    return true;
}

void CheckpointAGPBridge(CheckpointState* state, PCIBridgeHeader* header) {
    Checkpoint_Uint16(state, "commandReg", &header->command);
    Checkpoint_Uint8(state, "busNum", &header->primaryBus);
    Checkpoint_Uint8(state, "busNum2", &header->secondaryBus);
    Checkpoint_Uint8(state, "subBusNum", &header->subordinateBus);
    Checkpoint_Uint8(state, "latencyTimer2", &header->secondaryLatencyTimer);
    Checkpoint_Uint8(state, "ioBase", &header->ioBase);
    Checkpoint_Uint8(state, "ioLimit", &header->ioLimit);
    Checkpoint_Uint16(state, "memBase", &header->memoryBase);
    Checkpoint_Uint16(state, "memLimit", &header->memoryLimit);
    Checkpoint_Uint16(state, "prefetchMemBase", &header->prefetchBase);
    Checkpoint_Uint16(state, "prefetchMemLimit", &header->prefetchLimit);
    Checkpoint_Uint16(state, "bridgeCtrl", &header->bridgeControl);
}

int32_t Checkpoint(CheckpointState* state, void*) {
    HostBridge* const bridge = TheBridge();
    // Cleared for saving and restoring alike: after either, the state and the checkpoint agree.
    bridge->changed = false;
    if (!CheckpointRegisters(state, bridge) || !CheckpointROM(state, bridge->rom)) {
        return CHECKPOINT_FAILED;
    }
    CheckpointAGPBridge(state, &bridge->agpBridge);
    if (!Chipset_CheckpointPCIHole(state)) {
        return CHECKPOINT_FAILED;
    }
    bridge->southBridge->Checkpoint(state);
    return CHECKPOINT_DONE;
}

bool SaveNeeded(void*) {
    // The lock of the PCI Express base is kept by the PCI code but saved in this group, so its
    // changes count here as well.
    return TheBridge()->changed || TheBridge()->southBridge->SaveNeeded() ||
           PCI_PCIeBaseLockChanged();
}

void PowerOff(Device* device) {
    auto* const bridge = static_cast<HostBridge*>(device);
    // PowerOn may have failed halfway, so each resource is checked before it is given up. The
    // mappings go before the memory that they show.
    if (bridge->romMapping != 0) {
        PhysMem_UnmapRegion(bridge->romMapping);
    }
    for (const uint32_t mapping : bridge->segmentMappings) {
        if (mapping != 0) {
            PhysMem_UnmapRegion(mapping);
        }
    }
    if (bridge->rom.bytes != nullptr) {
        Mem_Unmap(bridge->rom.bytes);
    }
    // Cleared before the default power-off takes over the device, so that TheBridge doesn't hand
    // out a pointer to it any more.
    theCurrentVM->hostBridge = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .postPowerOn = [](Device*) { PIIX4PM_Resume(); },
    .reset = Reset,
};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .saveNeeded = SaveNeeded,
};

bool CreateROM(HostBridge* bridge) {
    ChipsetBiosRom& rom = bridge->rom;
    rom.size = Firmware_IsBIOS() ? kBiosROMSize : kEFIROMSize;
    rom.bytes =
        static_cast<uint8_t*>(Mem_Map(OvhdUser_FlashRam, rom.size, nullptr, MEM_SHARED | MEM_KEEP));
    // A false answer leaves what was made so far in the bridge, and PowerOff gives it back.
    if (rom.bytes == nullptr) {
        return false;
    }
    PageIn_ForWriting(rom.bytes, rom.size);  // the firmware's image is about to fill it
    const auto numPages = static_cast<uint32_t>(rom.size / kPageSize);
    rom.region = PhysMem_CreateMemRegion(numPages, 0, "FlashRam", rom.bytes, OvhdUser_FlashRam);
    if (rom.region == kPhysMemNoRegion) {
        return false;
    }
    // Protects the region from the guest; rom.bytes is a separate mapping that was made for
    // writing the image.
    PhysMem_SetReadOnly(rom.region, 0, numPages, true);
    bridge->romMapping =
        PhysMem_MapRegion(rom.region, kPagesBelow4GiB - numPages, PHYSMEM_PRIORITY_DEVICE);
    return true;
}

// The device is registered first, so that a failed power-on takes it along.
bool PowerOn() {
    auto* const bridge = new HostBridge(&kDeviceOps);
    theCurrentVM->hostBridge = bridge;
    bridge->lock = Device_GetDefaultLock();
    bridge->checkpointOps = &kCheckpointOps;
    Device_Register(bridge);
    Chipset_SetSubsystemIds(&bridge->header);
    // Has to be known before the slot mask is chosen, as HasPCIeWindow reads it.
    bridge->version = Chipset_GetVersion() & UINT8_MAX;
    bridge->smramc = SMRAMControlAtReset();
    ResetAGP(bridge);
    ComputeRowBoundaries(bridge);

    PCIBus* const bus = PCI_CreateBus(nullptr, 0, PCIBusKind::Root);
    PCI_SetBusNumber(bus, 0);
    PCI_SetSlotMask(bus, HasPCIeWindow(*bridge) ? kFreeSlotsWithHotPlug : kFreeSlots,
                    PCISlotKind::Conventional);
    PCI_RegisterFunctionAtSlot(bus, kHostDevice, AccessHost, bridge, bridge, PCIHandle::None());
    PCI_RegisterFunctionAtSlot(bus, kAGPDevice, AccessAGPBridge, bridge, bridge, PCIHandle::None());
    bridge->southBridge = std::make_unique<PIIX4Bridge>(bridge, bus);
    if (!CreateROM(bridge)) {
        return false;
    }
    // The registers are 0 already, but no segment is covered yet, so this covers all 13. It needs
    // the ROM region and therefore comes after CreateROM.
    SetPAM(bridge, {});
    Backdoor_RegisterCommand(kGetMemSizeCommand, "getMemSizeDisable", ServeGetMemSize, nullptr,
                             bridge->lock, BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE);
    return true;
}

// ---- The model's operations --------------------------------------------------------------------

PCIFunction* RegisterPCIFunction(const ChipsetPCIFunction& function, uint32_t number,
                                 PCIHandle handle) {
    // The functions of other devices join the south bridge's slot, so PowerOn has to have made
    // that bridge first.
    return PCI_RegisterFunction(TheBridge()->southBridge->Slot(), number, function.handler,
                                function.context, function.owner, handle);
}

bool PressButton(uint32_t button) {
    if (button != kChipsetSleepButton) {
        return HotButton_Press(button) == HOT_BUTTON_PRESSED;
    }
    // The setting is asked first; with the button unavailable, no press reaches the power
    // management code.
    return HWVersionQEV_ConfigGetBool("sleepButton.available") && PIIX4PM_PressButton();
}

}  // namespace

constinit const ChipsetOps cs440bx = {
    .powerOn = PowerOn,
    .setGlobalSMISource = PIIX4PM_SetGlobalSMISource,
    .registerPCIFunction = RegisterPCIFunction,
    .isOnlineStandby = PIIX4PM_IsOnlineStandby,
    .getBiosRomRegion = [] { return &TheBridge()->rom; },
    .pressButton = PressButton,
    .setGPESource = PIIX4PM_SetGPESource,
    .sleepRequest =
        [](ChipsetSleepKind kind) {
            // Other kinds of request are answered false and have no effect. Unlike PressButton,
            // this doesn't ask whether the button is available.
            return kind == ChipsetSleepKind::SleepButton && PIIX4PM_PressButton();
        },
    .pciHotPlugReady = DeviceHotPlug_IsReady,
    .pciHotPlugNotify = DeviceHotPlug_Notify,
};
