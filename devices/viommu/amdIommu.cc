// AMD's IOMMU, as the process's devices meet it: its PCI function, and the remapping of their
// interrupts through the guest's tables. The monitor translates the addresses.

#include "devices/chipset/extCfg.h"
#include "devices/pci/pci.h"
#include "devices/pci/pciCap.h"
#include "devices/viommu/viommuInt.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "vmcore/intr/intrSource.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorAction.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedCallbacks.h"

namespace {

// ---- Registers ---------------------------------------------------------------------------------

// "amdiRegs": the first of those that the guest sees in memory.
struct AMDIommuRegisters {
    uint64_t deviceTable;  // bits 0 to 8: its size in pages, less one
    uint64_t commandBuffer;
    uint64_t eventLog;
    uint64_t control;
    uint64_t others[8];
};
// The area is shared by name, so its size and layout have to agree with the monitor's.
static_assert(sizeof(AMDIommuRegisters) == 96);
constexpr uint64_t kControlEnable = 0x1;
// Bits 12 to 51, as the table starts on a page.
constexpr uint64_t kTableAddressMask = 0xFFFFFFFFFF000;
// The largest value, 511, means 512 pages. At 32 bytes an entry that is 65536 entries, one for
// every 16-bit device number.
constexpr uint64_t kTableSizeMask = 0x1FF;

constexpr uint32_t kDeviceNumber = 2;  // on bus 0
constexpr uint32_t kReservedDevice = 20;
constexpr uint32_t kRegisterPages = 4;
// The last address of 40 bits. Power-on demands that the whole range up to it is valid.
constexpr uint64_t kHighestAddress = 0xFFFFFFFFFF;

// Whatever else the guest writes to the command register is dropped and reads as 0.
constexpr uint16_t kWritableCommand =
    kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster | kPCICommandINTxDisable;

struct ConfigSpace {
    PCIConfigHeader header;
    uint32_t capability;  // of IOMMUs
    uint32_t baseLow;
    uint32_t baseHigh;
    uint32_t range;
    uint32_t miscellaneous;
};
// The second byte of the IOMMU capability, 0x54, links to this one. The header's 64 bytes and the
// five words after it end just here, which the assertion below keeps true.
constexpr uint32_t kMSICapability = 0x54;
static_assert(sizeof(ConfigSpace) == kMSICapability);

struct AMDIommu : Device {
    explicit AMDIommu(const DeviceOps* deviceOps) : Device("AMDIOMMU", deviceOps) {}

    // Null until the late power-on, so no interrupt may be remapped before that.
    AMDIommuRegisters* registers = nullptr;
    ConfigSpace config = {};
    PCIMSICapability msi = {};
    IntrSource interrupt = {};
    ExtCfgRegionPtr window;
};
// The callbacks use this one instance instead of their arguments. It is set on creation and
// cleared by PowerOff.
AMDIommu* amdIommu = nullptr;

void InitConfig() {
    // Fields not named here become 0. The guest can't move the base, because AMDIommu_ConfigAccess
    // ignores such writes, so it keeps matching the page where the registers are mapped.
    amdIommu->config = {
        .header = {.vendorId = 0x1022,
                   .deviceId = 0x1577,
                   .status = kPCIStatusCapabilities,
                   .classRevision = 0x08060000,
                   .subsystemVendorId = 0x1022,
                   .subsystemId = 0x1577,
                   .capabilities = 0x40,
                   .interruptLine = 0xFF,
                   .interruptPin = 1,
                   .minGrant = 6,
                   .maxLatency = 0xFF},
        .capability = 0x000B540F,
        .baseLow = (kVIOMMURegistersGPPN << kPageShift) | 1,
        .miscellaneous = 0x00142800,
    };
    PCI_MSICapInit(&amdIommu->msi, kPCIMSI64Bit | kPCIMSIMaskable);
}

// Works on whole words of 32 bits. The MSI capability takes its own reads and writes, with offset
// 0x58 being its word 1. Elsewhere reads come from the image, and of the writes only that of the
// command register has an effect.
void AMDIommu_ConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void*) {
    const uint32_t offset = PCI_DwordOffset(address);
    PCIConfigHeader& header = amdIommu->config.header;
    if (offset >= kMSICapability && offset < kMSICapability + sizeof amdIommu->msi) {
        PCI_MSICapConfigAccess(&amdIommu->msi, &amdIommu->interrupt, header.command,
                               (offset - kMSICapability) / sizeof *value, flags, value);
    } else if (!PCI_IsWrite(flags)) {
        *value = PCI_ReadImage(amdIommu->config, offset);
    } else if (offset == PCI_REG_COMMAND) {
        header.command = *value & kWritableCommand;
        // The MSI state depends on the command register too, so it has to be applied again after
        // each change.
        PCI_MSICapApply(&amdIommu->msi, &amdIommu->interrupt, header.command);
    }
}

// ---- Interrupts --------------------------------------------------------------------------------

enum EventCode : uint8_t {
    EVENT_ILLEGAL_DEVICE_ENTRY = 1,
    EVENT_PAGE_FAULT = 2,
    EVENT_DEVICE_TABLE = 3,
};
// These flags go to bits 48 and up of the event. The two below include this one.
constexpr uint16_t kEventInterrupt = 0x008;
constexpr uint16_t kEventInterruptReserved = 0x088;
constexpr uint16_t kEventInterruptPresent = 0x098;

// An entry of the guest's event log, which the monitor appends.
struct Event {
    uint64_t what;
    uint64_t address;
};
constexpr auto kEventMessage = static_cast<MonitorMsgKind>(36);

// Only sends the event to the monitor. Code 2 with flags 0x008 for device 0x10 gives
// 0x2008000000000010. Flags must stay below 12 bits, or they would run into the code.
void AMDIommu_LogEvent(EventCode code, uint16_t flags, uint16_t device, uint64_t address) {
    const Event event = {uint64_t{code} << 60 | uint64_t{flags} << 48 | device, address};
    MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(kEventMessage, event),
                             MonitorAction_TargetVCPU());
}

// One entry for each device, 32 bytes as the guest lays them out. An entry of zeros has its valid
// bit clear, so Decide lets everything pass.
struct DeviceTableEntry {
    uint64_t translation[2];
    uint64_t interrupts;
    uint64_t reserved;
};
constexpr uint64_t kInterruptsValid = 0x1;
// Bits 6 to 51, so the table is aligned to 64 bytes.
constexpr uint64_t kInterruptTableMask = 0xFFFFFFFFFFFC0;
// This and the next two are bit numbers within the interrupts word, not masks.
constexpr int kInitPass = 56;
constexpr int kExtIntPass = 57;
constexpr int kNMIPass = 58;

// The values of bits 8 to 10 of the message data, and of the type in an interrupt table entry.
enum DeliveryMode : uint32_t {
    DELIVERY_FIXED = 0,
    DELIVERY_LOWEST_PRIORITY = 1,
    DELIVERY_SMI = 2,
    DELIVERY_NMI = 4,
    DELIVERY_INIT = 5,
    DELIVERY_EXTINT = 7,
};

enum class Decision { Block, Pass, Remap };

// Chooses from the device's entry and the delivery mode alone and changes nothing. The address is
// that of the entry and serves only the event.
Decision Decide(const DeviceTableEntry& entry, uint32_t data, uint16_t device, uint64_t address,
                bool reportFaults) {
    const auto passIf = [&](int bit) {
        return (entry.interrupts >> bit & 1) != 0 ? Decision::Pass : Decision::Block;
    };
    if ((entry.interrupts & kInterruptsValid) == 0) {
        return Decision::Pass;
    }
    // The special modes have their own bits in the entry. Only fixed and lowest priority go on to
    // the control field below, so these are the only ones that Remap gets to see. Modes without a
    // name here are blocked.
    switch (data >> 8 & 0x7) {
        case DELIVERY_FIXED:
        case DELIVERY_LOWEST_PRIORITY:
            break;
        case DELIVERY_SMI:
            return Decision::Pass;
        case DELIVERY_NMI:
            return passIf(kNMIPass);
        case DELIVERY_INIT:
            return passIf(kInitPass);
        case DELIVERY_EXTINT:
            return passIf(kExtIntPass);
        default:
            return Decision::Block;
    }
    switch (entry.interrupts >> 60 & 0x3) {
        case 0:
            return Decision::Block;
        case 1:
            return Decision::Pass;
        case 2:
            return Decision::Remap;
        // The value 3 is reserved, which makes the entry itself illegal. Plain blocking, by
        // contrast, logs nothing.
        default:
            if (reportFaults) {
                AMDIommu_LogEvent(EVENT_ILLEGAL_DEVICE_ENTRY, kEventInterruptReserved, device,
                                  address);
            }
            return Decision::Block;
    }
}

// Replaces the address by the destination and builds new data from the guest's interrupt table.
// When it returns false both are unchanged and the interrupt is to be dropped.
bool Remap(const DeviceTableEntry& entry, uint16_t device, uint64_t* address, uint32_t* data,
           bool reportFaults) {
    constexpr uint32_t kMaxEntries = 2048;
    constexpr uint32_t kEnabled = 0x1;
    constexpr uint32_t kKeptData = 0xE000;
    // The field is an exponent: 0 means one entry, 11 means 2048. The values 12 to 15 are refused
    // below without an event.
    const uint32_t numEntries = 1u << (entry.interrupts >> 1 & 0xF);
    const uint32_t index = *data & (kMaxEntries - 1);
    // Entries have 4 bytes, so index 5 lies 20 bytes into the table. A fault reports this address.
    const uint64_t place = (entry.interrupts & kInterruptTableMask) + index * sizeof(uint32_t);
    const auto refuse = [&](uint16_t flags) {
        if (reportFaults) {
            AMDIommu_LogEvent(EVENT_PAGE_FAULT, flags, device, place);
        }
        return false;
    };
    if (numEntries > kMaxEntries) {
        return false;
    }
    uint32_t remapped = 0;
    // Checked before the read, so that an index past the end never fetches memory outside the
    // table.
    if (index >= numEntries || !PhysMem_IsValidRange(place, sizeof remapped)) {
        return refuse(kEventInterrupt);
    }
    PhysMem_Read(place, &remapped, sizeof remapped, 0, PHYSMEM_REQUESTER_DIRECT);
    // An entry of 0x00410345 is enabled, with type 1, logical destination 3 and vector 0x41. The
    // address becomes 3 and the data 0x941, plus bits 13 to 15 of the old data.
    const uint32_t type = remapped >> 2 & 0x7;
    if ((remapped & kEnabled) == 0 || type > DELIVERY_LOWEST_PRIORITY) {
        // The flags tell the guest whether the entry was missing or was there with a type that
        // can't be remapped.
        return refuse((remapped & kEnabled) != 0 ? kEventInterruptPresent : kEventInterrupt);
    }
    *address = remapped >> 8 & 0xFF;
    *data = (remapped >> 16 & 0xFF) | type << 8 | (remapped >> 6 & 1) << 11 | (*data & kKeptData);
    return true;
}

// Finds the device's entry, lets Decide judge it and then drops, remaps or passes the message. On
// success the address holds only the destination, and bit 11 of the data tells whether that is
// logical.
bool AMDIommu_RemapMSI(IntrSource* source, uint64_t* address, uint32_t* data, bool reportFaults) {
    const uint16_t device = PCI_GetBdfByHandle(source->sourceId);
    const uint64_t table = amdIommu->registers->deviceTable;
    const uint64_t place = (table & kTableAddressMask) + device * sizeof(DeviceTableEntry);
    DeviceTableEntry entry = {};  // which lets everything pass
    // While the guest has the IOMMU off, the entry stays zero and interrupts pass.
    if ((amdIommu->registers->control & kControlEnable) != 0) {
        // With a size field of 0 the table is one page of 128 entries, so device 128 is the first
        // to be refused: 128 * 32 is 4096.
        if (device * sizeof entry >= ((table & kTableSizeMask) + 1) << kPageShift) {
            if (reportFaults) {
                AMDIommu_LogEvent(EVENT_DEVICE_TABLE, kEventInterrupt, device, place);
            }
            return false;
        }
        if (PhysMem_IsValidRange(place, sizeof entry)) {
            PhysMem_Read(place, &entry, sizeof entry, 0, PHYSMEM_REQUESTER_DIRECT);
        }
    }
    switch (Decide(entry, *data, device, place, reportFaults)) {
        case Decision::Block:
            return false;
        case Decision::Remap:
            return Remap(entry, device, address, data, reportFaults);
        case Decision::Pass:
            break;
    }
    // Clears bits 11 to 13, of which bit 11 then takes the destination mode from bit 2 of the
    // address. Address 0xFEE0300C with data 0x41 becomes destination 3 with data 0x841.
    constexpr uint32_t kPassedData = 0xC7FF;
    *data = (*data & kPassedData) | (*address >> 2 & 1) << 11;
    *address = *address >> 12 & 0xFF;
    return true;
}

// ---- Power-on ----------------------------------------------------------------------------------

constexpr uint32_t kWindowOffset = 1280;  // in the extended configuration space

// Tells the guest where the registers are and that they take 16384 bytes. A read may ask for any
// part of this record.
uint32_t ReadWindow(void*, uint32_t offset, uint32_t length, void* buffer) {
    constexpr VIOMMUWindow kWindow = {kVIOMMURegistersGPPN << kPageShift,
                                      kRegisterPages * kPageSize};
    return ExtCfgDevice_ReadRecord(kWindow, offset, length, buffer);
}

bool AMDIommu_LatePowerOn() {
    if (!PhysMem_IsValidRange(0, kHighestAddress + 1)) {
        Log("%s: not enough PA bits\n", "AMDIommuLatePowerOn");
        return false;
    }
    amdIommu->registers = SharedArea_GetPerVM<AMDIommuRegisters>("amdiRegs");
    // Accesses to these pages go to the handler named here, so this code learns of register writes
    // only through the shared area.
    const uint32_t region = PhysMem_CreateMMIORegion(
        kRegisterPages, 0, "AMDIommu", SCB_GetHandle("AMDIommu_MemHandler"), 0, nullptr);
    if (region == kPhysMemNoRegion) {
        return false;
    }
    PhysMem_MapRegion(region, kVIOMMURegistersGPPN, PHYSMEM_PRIORITY_DEVICE);
    amdIommu->window.reset(ExtCfgDevice_RegisterRegion("AMDI", kWindowOffset, sizeof(VIOMMUWindow),
                                                       ReadWindow, nullptr, nullptr));
    if (amdIommu->window == nullptr) {
        Log("%s: Couldn't register ext cfg CB\n", "AMDIommuLatePowerOn");
        return false;
    }
    // The configuration and the interrupt source must be ready before the function is registered
    // below, since AMDIommu_ConfigAccess uses both.
    InitConfig();
    amdIommu->lock = Device_GetDefaultLock();
    IntrSource_Init(&amdIommu->interrupt, kIntrNoLine, 0);
    // The second slot is claimed only once the function has its own, and failing at either fails
    // the power-on.
    return PCI_RegisterFunctionAtSlot(PCI_GetRootBus(), kDeviceNumber, AMDIommu_ConfigAccess,
                                      nullptr, amdIommu, PCIHandle::None()) != nullptr &&
           PCI_ClaimSlot(PCI_GetRootBus(), kReservedDevice) != nullptr;
}

// What the monitor keeps of the IOMMU can't be saved.
int32_t RefuseCheckpoint(CheckpointState*, void*) {
    Log("AMDIOMMU: a machine with this IOMMU can't be saved.\n");
    return CHECKPOINT_FAILED;
}

void PowerOff(Device* device) {
    // The powerOff of kOps still uses this pointer to release the window, so it has to run before
    // this.
    amdIommu = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = RefuseCheckpoint};

constexpr VIOMMUOps kOps = {
    .isRemappableMSI = [](uint64_t) { return true; },
    .remapMSI = AMDIommu_RemapMSI,
    .allowsCompatibilityMSI = [](uint32_t) { return true; },
    .powerOnLate = AMDIommu_LatePowerOn,
    .powerOff = [] { amdIommu->window.reset(); },
};

}  // namespace

bool AMDIommu_Create() {
    amdIommu = new AMDIommu(&kDeviceOps);
    amdIommu->checkpointOps = &kCheckpointOps;
    // From here on others can reach the callbacks, though the registers are still null until
    // AMDIommu_LatePowerOn has run.
    viommuOps = kOps;
    Device_Register(amdIommu);
    return true;
}
