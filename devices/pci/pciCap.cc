// One section for each capability, in the order of the header.
#include "devices/pci/pciCap.h"

#include <cstring>

#include "devices/pci/pciBridge.h"
#include "devices/pci/pciInt.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/intr/intrSource.h"

namespace {

// Bits that the guest clears by writing 1 to them.
uint32_t ClearedBits(PCIConfigFlags flags, uint32_t value, uint32_t clearable) {
    return PCI_ByteEnableMask(flags) & value & clearable;
}

template <typename Register>
void Replace(Register* reg, uint32_t writable, uint32_t value) {
    *reg = static_cast<Register>((*reg & ~writable) | (value & writable));
}

}  // namespace

PCICapPresence PCICapCheckpointId(CheckpointState* state, const char* name, int index1, int index2,
                                  uint8_t ownId, uint8_t id) {
    if (Checkpoint_Uint8(state, {name, index1, index2}, &id)) {
        return id == ownId ? PCICapPresence::Present : PCICapPresence::Absent;
    }
    if (Checkpoint_IsSaving()) {
        return PCICapPresence::Failed;
    }
    return Checkpoint_IsGroupMissing(state) ? PCICapPresence::Kept : PCICapPresence::Absent;
}

// ---- Message-signalled interrupts --------------------------------------------------------------

namespace {

constexpr uint32_t kMSICapableShift = 1;
constexpr uint32_t kMSIEnabledShift = 4;
constexpr uint32_t kMSICountMask = 7;
constexpr uint32_t kMSIEnabledField = kMSICountMask << kMSIEnabledShift;
constexpr uint32_t kMSIWritable = kPCIMSIEnable | kMSIEnabledField;

enum MSIRegister : uint32_t {
    MSI_CONTROL,
    MSI_ADDRESS_LOW,
    MSI_ADDRESS_HIGH,
    MSI_DATA,
    MSI_MASK,
    MSI_PENDING,
    MSI_NO_REGISTER,
};

uint32_t CapableLog2(const PCIMSICapability& cap) {
    return cap.control >> kMSICapableShift & kMSICountMask;
}
uint32_t NumCapable(const PCIMSICapability& cap) { return 1u << CapableLog2(cap); }
uint32_t NumEnabled(const PCIMSICapability& cap) {
    return 1u << (cap.control >> kMSIEnabledShift & kMSICountMask);
}

// The upper address and the mask take room only where the function has them.
MSIRegister MSIRegisterAt(const PCIMSICapability& cap, uint32_t index) {
    if (cap.id != PCI_CAP_MSI || index > MSI_PENDING) {
        return MSI_NO_REGISTER;
    }
    if (index >= MSI_ADDRESS_HIGH && (cap.control & kPCIMSI64Bit) == 0) {
        index++;
    }
    return index > MSI_DATA && (cap.control & kPCIMSIMaskable) == 0
               ? MSI_NO_REGISTER
               : static_cast<MSIRegister>(index);
}

uint32_t ReadMSI(const PCIMSICapability& cap, const IntrSource* sources, MSIRegister reg) {
    switch (reg) {
        case MSI_CONTROL:
            return PCI_ReadImage(cap, 0);
        case MSI_ADDRESS_LOW:
            return cap.addressLow;
        case MSI_ADDRESS_HIGH:
            return cap.addressHigh;
        case MSI_DATA:
            return cap.data;
        case MSI_MASK:
            return cap.mask;
        case MSI_PENDING: {
            uint32_t pending = 0;
            for (uint32_t i = 0; i < NumEnabled(cap); i++) {
                pending |= uint32_t{IntrSource_IsPending(&sources[i])} << i;
            }
            return pending;
        }
        default:
            return 0;
    }
}

void WriteMSI(PCIMSICapability* cap, IntrSource* sources, uint16_t command, MSIRegister reg,
              uint32_t value) {
    switch (reg) {
        case MSI_CONTROL:
            Replace(&cap->control, kMSIWritable, value >> 16);
            if (NumEnabled(*cap) > NumCapable(*cap)) {
                Replace(&cap->control, kMSIEnabledField, CapableLog2(*cap) << kMSIEnabledShift);
            }
            break;
        case MSI_ADDRESS_LOW:
            cap->addressLow = value & ~3u;
            break;
        case MSI_ADDRESS_HIGH:
            cap->addressHigh = value;
            break;
        case MSI_DATA:
            cap->data = static_cast<uint16_t>(value);
            break;
        case MSI_MASK:
            cap->mask = value & static_cast<uint32_t>((uint64_t{1} << NumCapable(*cap)) - 1);
            if ((command & kPCICommandBusMaster) != 0) {
                for (uint32_t i = 0; i < NumEnabled(*cap); i++) {
                    IntrSource_SetMSIMasked(&sources[i], (cap->mask >> i & 1) != 0);
                }
            }
            return;
        default:
            return;
    }
    PCI_MSICapApply(cap, sources, command);
}

}  // namespace

void PCI_MSICapInit(PCIMSICapability* cap, uint16_t control) {
    *cap = {.id = PCI_CAP_MSI, .control = control};
}

void PCI_MSICapInitEmpty(PCIMSICapability* cap) { *cap = {}; }

void PCI_MSICapReset(PCIMSICapability* cap) {
    if (cap->id == PCI_CAP_MSI) {
        *cap = {.id = cap->id,
                .next = cap->next,
                .control = static_cast<uint16_t>(cap->control & ~kMSIWritable)};
    }
}

void PCI_MSICapConfigAccess(PCIMSICapability* cap, IntrSource* sources, uint16_t command,
                            uint32_t index, PCIConfigFlags flags, uint32_t* value) {
    const MSIRegister reg = MSIRegisterAt(*cap, index);
    if (PCI_IsWrite(flags)) {
        WriteMSI(cap, sources, command, reg, *value);
    } else {
        *value = ReadMSI(*cap, sources, reg);
    }
}

void PCI_MSICapApply(const PCIMSICapability* cap, IntrSource* sources, uint16_t command) {
    const uint32_t numEnabled = NumEnabled(*cap);
    for (uint32_t i = 0; i < NumCapable(*cap); i++) {
        IntrSource* const source = &sources[i];
        if (!cap->IsEnabled()) {
            IntrSource_Set(source, 0);
            IntrSource_SetINTx(source, i != 0 || (command & kPCICommandINTxDisable) != 0);
            continue;
        }
        if (i >= numEnabled) {
            IntrSource_Set(source, 0);
        }
        const bool masked =
            i >= numEnabled || (cap->mask >> i & 1) != 0 || (command & kPCICommandBusMaster) == 0;
        IntrSource_SetMSI(source, uint64_t{cap->addressHigh} << 32 | cap->addressLow,
                          (cap->data & ~(numEnabled - 1)) | i, masked);
    }
}

bool PCI_MSICapCheckpoint(CheckpointState* state, PCIMSICapability* cap, int index1, int index2) {
    const PCICapPresence presence =
        PCICapCheckpointId(state, "pci.msi.capabilityId", index1, index2, PCI_CAP_MSI, cap->id);
    if (presence == PCICapPresence::Absent) {
        cap->id = 0;
        cap->control = 0;
    }
    if (presence != PCICapPresence::Present) {
        return presence != PCICapPresence::Failed;
    }
    PCIMSICapability moved = *cap;  // the counts index the device's sources: checked first
    uint64_t address = uint64_t{cap->addressHigh} << 32 | cap->addressLow;
    if (!Checkpoint_Uint8(state, {"pci.msi.nextCapability", index1, index2}, &moved.next) ||
        !Checkpoint_Uint16(state, {"pci.msi.messageControl", index1, index2}, &moved.control) ||
        !Checkpoint_Uint64(state, {"pci.msi.messageAddress", index1, index2}, &address) ||
        !Checkpoint_Uint16(state, {"pci.msi.messageData", index1, index2}, &moved.data) ||
        !Checkpoint_Uint32(state, {"pci.msi.maskBits", index1, index2}, &moved.mask) ||
        NumCapable(moved) > NumCapable(*cap) || NumEnabled(moved) > NumCapable(moved)) {
        return false;
    }
    moved.id = PCI_CAP_MSI;
    moved.addressLow = static_cast<uint32_t>(address);
    moved.addressHigh = static_cast<uint32_t>(address >> 32);
    *cap = moved;
    return true;
}

// ---- Power management --------------------------------------------------------------------------

void PCI_PMCapInit(PCIPMCapability* cap, uint16_t capabilities) {
    constexpr uint16_t kDefault = 0xC803;
    *cap = {.id = PCI_CAP_PM, .capabilities = capabilities == 0 ? kDefault : capabilities};
}

void PCI_PMCapConfigAccess(PCIPMCapability* cap, uint32_t index, PCIConfigFlags flags,
                           uint32_t* value) {
    constexpr uint32_t kControlDword = 1;
    const bool present = cap->id == PCI_CAP_PM;
    if (!PCI_IsWrite(flags)) {
        *value = !present                 ? 0
                 : index == 0             ? PCI_ReadImage(*cap, 0)
                 : index == kControlDword ? cap->controlStatus
                                          : 0;
    } else if (present && index == kControlDword) {
        Replace(&cap->controlStatus, kPCIPMStateMask | kPCIPMEEnable, *value);
        Replace(&cap->controlStatus, ClearedBits(flags, *value, kPCIPMEStatus), 0);
    }
}

bool PCI_PMCapCheckpoint(CheckpointState* state, PCIPMCapability* cap, int index1, int index2) {
    const PCICapPresence presence =
        PCICapCheckpointId(state, "pci.pme.capabilityId", index1, index2, PCI_CAP_PM, cap->id);
    if (presence == PCICapPresence::Absent) {
        *cap = {};
    } else if (presence == PCICapPresence::Present) {
        cap->id = PCI_CAP_PM;
        Checkpoint_Uint8(state, {"pci.pme.nextCapability", index1, index2}, &cap->next);
        Checkpoint_Uint16(state, {"pci.pme.pmCapability", index1, index2}, &cap->capabilities);
        Checkpoint_Uint16(state, {"pci.pme.ctrlStsReg", index1, index2}, &cap->controlStatus);
    }
    return presence != PCICapPresence::Failed;
}

// ---- PCI Express -------------------------------------------------------------------------------

namespace {

enum ExpressDword : uint32_t {
    EXPRESS_DEVICE_CONTROL = 2,
    EXPRESS_LINK_CONTROL = 4,
    EXPRESS_SLOT_CONTROL = 6,
    EXPRESS_ROOT_CONTROL = 7,
    EXPRESS_ROOT_STATUS = 8,  // the last one that the guest reaches
};

constexpr uint16_t kExpressVersion = 2;
constexpr uint16_t kExpressTypeMask = 0xF0;
constexpr uint16_t kExpressHasSlot = 0x100;

constexpr uint32_t kDeviceErrorReporting = 0xF;
constexpr uint32_t kDeviceStartFLR = 1u << 15;
constexpr uint32_t kDeviceErrorStatus = 0xF0000;

constexpr uint32_t kLinkSpeedAndWidth = 0x202;  // 5 GT/s, 32 lanes
constexpr uint32_t kLinkSupportsL0s = 0x400;
constexpr uint32_t kLinkStatusUp = kLinkSpeedAndWidth << 16;
constexpr uint32_t kLinkWritable = 0xC3;  // ASPM, common clock, extended synch
constexpr uint32_t kLinkDisable = 0x10;
constexpr uint32_t kLinkEvents = kPCIeLinkBandwidthChanged | kPCIeLinkAutonomousChanged;

constexpr uint32_t kSlotHasPowerController = 0x2;
constexpr uint32_t kSlotPowerLimit = 0xF0 << 7;
constexpr uint32_t kSlotNoCommandCompleted = 1u << 18;
// The enables of power faults and presence changes, both indicators, and the power.
constexpr uint32_t kSlotWritable = 0x7CA;
constexpr uint32_t kSlotEvents =
    kPCIeSlotEventEnables << kPCIeSlotEventShift | kPCIeSlotLinkChanged;

constexpr uint32_t kRootWritable = 0xF;
constexpr uint32_t kRootCRSEnable = 0x10;
constexpr uint32_t kRootCRSCapable = 1u << 16;

bool HasRootRegisters(PCIePortType type) {
    return type == PCIePortType::RootPort || type == PCIePortType::EventCollector;
}

bool LeadsToSlot(PCIePortType type) {
    return type == PCIePortType::RootPort || type == PCIePortType::DownstreamPort;
}

void WriteDeviceControl(PCIeCapability* cap, Device* owner, PCIConfigFlags flags, uint32_t value) {
    const uint32_t status = kDeviceErrorStatus & ~ClearedBits(flags, value, kDeviceErrorStatus);
    cap->deviceControlStatus =
        (cap->deviceControlStatus & status) | (value & kDeviceErrorReporting);
    if ((cap->deviceCapabilities & kPCIeDeviceFLRCapable) != 0 && (value & kDeviceStartFLR) != 0) {
        PCI_ResetDevice(owner);
    }
}

void WriteLinkControl(PCIeCapability* cap, PCIConfigFlags flags, uint32_t value, PCIePortType type,
                      PCIBus* secondaryBus) {
    if (type == PCIePortType::IntegratedEndpoint) {
        return;
    }
    const bool canDisable = LeadsToSlot(type) || type == PCIePortType::ExpressToPCIBridge;
    if (canDisable && secondaryBus != nullptr &&
        (value & ~cap->linkControlStatus & kLinkDisable) != 0) {
        PCIBridge_ResetSecondaryBus(secondaryBus);
    }
    Replace(&cap->linkControlStatus, kLinkWritable | (canDisable ? kLinkDisable : 0), value);
    cap->linkControlStatus &= ~ClearedBits(flags, value, kLinkEvents);
}

void WriteSlotControl(PCIeCapability* cap, PCIConfigFlags flags, uint32_t value,
                      PCIBus* secondaryBus) {
    if ((cap->capabilities & kExpressHasSlot) == 0) {
        return;
    }
    const bool hotPlug = (cap->slotCapabilities & kPCIeSlotHotPlugCapable) != 0;
    const uint32_t writable =
        kSlotWritable | (hotPlug ? kPCIeSlotInterruptEnable : 0) |
        ((cap->slotCapabilities & kPCIeSlotHasButton) != 0 ? kPCIeSlotButtonEnable : 0) |
        ((cap->linkCapabilities & kPCIeLinkReportsActive) != 0 ? kPCIeSlotLinkChangedEnable : 0);
    const bool powersOff = (value & ~cap->slotControlStatus & kPCIeSlotPowerOff) != 0;
    Replace(&cap->slotControlStatus, writable, value);
    cap->slotControlStatus &= ~ClearedBits(flags, value, kSlotEvents);
    if (powersOff && hotPlug) {
        PCI_HotRemoveSlot(secondaryBus, 0);
    }
}

void WriteRootControl(PCIeCapability* cap, uint32_t value) {
    const bool hasCRS = (cap->rootControlCapabilities & kRootCRSCapable) != 0;
    Replace(&cap->rootControlCapabilities, UINT16_MAX,
            value & (kRootWritable | (hasCRS ? kRootCRSEnable : 0)));
}

// A checkpoint may hold registers that a function of its kind doesn't have.
void DropAbsentRegisters(PCIeCapability* cap) {
    if ((cap->linkCapabilities & kPCIeLinkReportsActive) == 0) {
        cap->linkControlStatus =
            (cap->linkControlStatus & (kLinkEvents | kLinkWritable | kLinkDisable)) | kLinkStatusUp;
    }
    if ((cap->capabilities & kExpressHasSlot) == 0) {
        cap->slotCapabilities = cap->slotControlStatus = 0;
    }
    if (!HasRootRegisters(static_cast<PCIePortType>(cap->capabilities & kExpressTypeMask))) {
        cap->rootControlCapabilities = cap->rootStatus = 0;
    }
}

}  // namespace

void PCI_PCIeCapInit(PCIeCapability* cap, PCIePortType type) {
    *cap = {.id = PCI_CAP_EXPRESS,
            .capabilities = static_cast<uint16_t>(static_cast<uint16_t>(type) | kExpressVersion)};
    if (type == PCIePortType::IntegratedEndpoint) {
        return;
    }
    cap->linkCapabilities = kLinkSpeedAndWidth | kLinkSupportsL0s;
    cap->linkControlStatus = kLinkStatusUp;
    if (!LeadsToSlot(type)) {
        return;
    }
    cap->capabilities |= kExpressHasSlot;
    cap->slotCapabilities = kSlotHasPowerController | kSlotPowerLimit | kSlotNoCommandCompleted;
    cap->slotControlStatus = kPCIeSlotPowerOff;
    if ((Chipset_GetVersion() & CHIPSET_DEVICE_HOTPLUG) != 0) {
        cap->slotCapabilities |= kPCIeSlotHasButton | kPCIeSlotHotPlugCapable;
    }
    if (HWVersionQEV_ConfigGetBool("pcie.reportDataLink")) {
        cap->linkCapabilities |= kPCIeLinkReportsActive;
    }
}

void PCI_PCIeCapConfigAccess(PCIeCapability* cap, Device* owner, uint32_t index,
                             PCIConfigFlags flags, uint32_t* value, PCIePortType type,
                             PCIBus* secondaryBus) {
    const bool exists = cap->id == PCI_CAP_EXPRESS && index <= EXPRESS_ROOT_STATUS;
    if (!PCI_IsWrite(flags)) {
        *value = exists ? PCI_ReadImage(*cap, index * 4) : 0;
        return;
    }
    if (!exists) {
        return;
    }
    switch (index) {
        case EXPRESS_DEVICE_CONTROL:
            WriteDeviceControl(cap, owner, flags, *value);
            break;
        case EXPRESS_LINK_CONTROL:
            WriteLinkControl(cap, flags, *value, type, secondaryBus);
            break;
        case EXPRESS_SLOT_CONTROL:
            WriteSlotControl(cap, flags, *value, secondaryBus);
            break;
        case EXPRESS_ROOT_CONTROL:
            if (HasRootRegisters(type)) {
                WriteRootControl(cap, *value);
            }
            break;
        case EXPRESS_ROOT_STATUS:
            if (ClearedBits(flags, *value, kPCIeRootPMEStatus) != 0) {
                cap->rootStatus = 0;
            }
            break;
        default:
            break;
    }
}

bool PCI_PCIeCapCheckpoint(CheckpointState* state, PCIeCapability* cap, int index1, int index2) {
    constexpr struct {
        const char* name;
        uint32_t PCIeCapability::*field;
    } kItems[] = {
        {"pci.pcie.devCapReg", &PCIeCapability::deviceCapabilities},
        {"pci.pcie.devCtrlStsReg", &PCIeCapability::deviceControlStatus},
        {"pci.pcie.linkCapReg", &PCIeCapability::linkCapabilities},
        {"pci.pcie.linkCtrlStsReg", &PCIeCapability::linkControlStatus},
        {"pci.pcie.SlotCapReg", &PCIeCapability::slotCapabilities},
        {"pci.pcie.SlotCtrlStsReg", &PCIeCapability::slotControlStatus},
        {"pci.pcie.RootCtrlCapReg", &PCIeCapability::rootControlCapabilities},
        {"pci.pcie.RootStsReg", &PCIeCapability::rootStatus},
    };
    const bool saving = Checkpoint_IsSaving();
    if (!Checkpoint_Uint8(state, {"pci.pcie.capabilityId", index1, index2}, &cap->id)) {
        return !saving;
    }
    if (cap->id != PCI_CAP_EXPRESS) {
        cap->id = 0;
        return true;
    }
    Checkpoint_Uint8(state, {"pci.pcie.nextCapability", index1, index2}, &cap->next);
    Checkpoint_Uint16(state, {"pci.pcie.pcieCapability", index1, index2}, &cap->capabilities);
    for (const auto& item : kItems) {
        Checkpoint_Uint32(state, {item.name, index1, index2}, &(cap->*item.field));
    }
    if (!saving) {
        DropAbsentRegisters(cap);
    }
    return true;
}

// ---- Advanced Features -------------------------------------------------------------------------

namespace {

constexpr uint8_t kAFLength = 6;
constexpr uint8_t kAFHasTransactionsPending = 0x1;
constexpr uint8_t kAFHasFLR = 0x2;
constexpr uint32_t kAFControlDword = 1;
constexpr uint32_t kAFStartFLR = 0x1;

}  // namespace

void PCI_AFCapInit(PCIAFCapability* cap) {
    *cap = {.id = PCI_CAP_AF,
            .length = kAFLength,
            .capabilities = kAFHasTransactionsPending | kAFHasFLR};
}

void PCI_AFCapConfigAccess(const PCIAFCapability* cap, Device* owner, uint32_t index,
                           PCIConfigFlags flags, uint32_t* value) {
    const bool exists = cap->id == PCI_CAP_AF && index <= kAFControlDword;
    if (!PCI_IsWrite(flags)) {
        *value = exists ? PCI_ReadImage(*cap, index * 4) : 0;
    } else if (exists && index == kAFControlDword && (*value & kAFStartFLR) != 0 &&
               (cap->capabilities & kAFHasFLR) != 0) {
        PCI_ResetDevice(owner);
    }
}

// ---- The device's serial number ----------------------------------------------------------------

void PCI_DevSerialCapInit(PCIDevSerialCapability* cap, std::span<const uint8_t, 8> serial) {
    constexpr uint16_t kId = 3;
    constexpr uint16_t kVersion = 1;
    *cap = {.id = kId, .nextAndVersion = kVersion};
    memcpy(&cap->upper, serial.data(), sizeof cap->upper);
    memcpy(&cap->lower, serial.data() + sizeof cap->upper, sizeof cap->lower);
}

void PCI_DevSerialCapConfigAccess(const PCIDevSerialCapability* cap, uint32_t index,
                                  PCIConfigFlags flags, uint32_t* value) {
    if (!PCI_IsWrite(flags)) {
        *value = PCI_ReadImage(*cap, index * 4);
    }
}

bool PCI_DevSerialCapCheckpoint(CheckpointState* state, PCIDevSerialCapability* cap, int index1,
                                int index2) {
    Checkpoint_Uint16(state, {"pcie.devSerial.capabilityId", index1, index2}, &cap->id);
    Checkpoint_Uint16(state, {"pcie.devSerial.nextCap_capVer", index1, index2},
                      &cap->nextAndVersion);
    Checkpoint_Uint32(state, {"pcie.devSerial.lowerSerialNum", index1, index2}, &cap->lower);
    return Checkpoint_Uint32(state, {"pcie.devSerial.upperSerialNum", index1, index2}, &cap->upper);
}

// ---- Advanced error reporting ------------------------------------------------------------------

namespace {

enum AERDword : uint32_t {
    AER_HEADER = 0,
    AER_UNCORRECTABLE_MASK = 2,
    AER_UNCORRECTABLE_SEVERITY = 3,
    AER_CORRECTABLE_MASK = 5,
};
constexpr uint32_t kAERIdAndVersion = 0x00010001;
constexpr uint32_t kUncorrectableErrors = 0x003FF030;
constexpr uint32_t kFatalByDefault = 0x00062030;
constexpr uint32_t kCorrectableErrors = 0x000031C1;
constexpr uint32_t kAdvisoryError = 0x00002000;

}  // namespace

void PCI_AERCapInit(PCIAERCapability* cap) {
    *cap = {};
    cap->dwords[AER_HEADER] = kAERIdAndVersion;
    cap->dwords[AER_UNCORRECTABLE_SEVERITY] = kFatalByDefault;
    cap->dwords[AER_CORRECTABLE_MASK] = kAdvisoryError;
}

void PCI_AERCapConfigAccess(PCIAERCapability* cap, uint32_t index, PCIConfigFlags flags,
                            uint32_t* value) {
    if (!PCI_IsWrite(flags)) {
        *value = index < std::size(cap->dwords) ? cap->dwords[index] : 0;
    } else if (index == AER_UNCORRECTABLE_MASK || index == AER_UNCORRECTABLE_SEVERITY) {
        cap->dwords[index] = *value & kUncorrectableErrors;
    } else if (index == AER_CORRECTABLE_MASK) {
        cap->dwords[index] = *value & kCorrectableErrors;
    }
}

void PCI_AERCapCheckpoint(CheckpointState* state, PCIAERCapability* cap) {
    Checkpoint_Block(state, "aerRegs", cap->dwords, sizeof cap->dwords);
}
