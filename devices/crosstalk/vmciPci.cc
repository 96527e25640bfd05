// The PCI function of "vmci0": ports of 64 bytes, and with MSI-X a window for its tables.
//
// The guest writes a datagram to DATA_OUT and finds its result in RESULT_LOW. It reads those for it
// from DATA_IN: each fills a multiple of 8 bytes, and what follows the last one is all ones.
#include <algorithm>
#include <cstring>
#include <utility>

#include "devices/chipset/chipset.h"
#include "devices/crosstalk/vmciFilter.h"
#include "devices/crosstalk/vmciInt.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/page.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/powerCycle.h"

namespace {

constexpr uint16_t kVendor = 0x1C7B, kDeviceId = 0x0740;
constexpr uint32_t kClassRevision = 0x08800010;
constexpr uint16_t kStatusMediumFastBackToBack = 0x0280;
constexpr uint16_t kMSIControl = 0x80;
constexpr uint16_t kLatencyTimerBits = 0xF000;
constexpr uint8_t kPortBar = 0, kMSIXBar = 1;  // and 2
constexpr uint16_t kPortBytes = 64;
constexpr PCICapabilityPlace kCapabilities[] = {{PCIDeviceCap::MSI, 0x40},
                                                {PCIDeviceCap::MSIX, 0x58}};
constexpr PCIPorts::Range kPorts[] = {
    {VMCI_STATUS, "VMCI status"},
    {VMCI_CONTROL, "VMCI control"},
    {VMCI_ICR, "VMCI ICR"},
    {VMCI_IMR, "VMCI IMR"},
    {VMCI_DATA_OUT, "VMCI dataOut"},
    {VMCI_DATA_IN, "VMCI dataIn"},
    {VMCI_CAPABILITIES, "VMCI capabilities"},
    {VMCI_RESULT_LOW, "VMCI resultLow"},
    {VMCI_RESULT_HIGH, "VMCI resultHigh"},
};

// Of datagrams that wait for the guest. This process's own events have room beyond the others.
constexpr size_t kMaxPending = 0x21FFF;
constexpr size_t kMaxPendingEvents = 0x2DFFF;
constexpr size_t kSlotAlignment = 8;

VMCIDevice* DeviceOf(PCIDevice* pci) { return static_cast<VMCIDevice*>(pci->owner); }

// ---- From the guest ----------------------------------------------------------------------------

void SetResult(VMCIDevice* device, int32_t result) {
    device->resultLow = static_cast<uint32_t>(result);
    device->resultHigh = 0;
}

// Whole datagrams are dispatched, others wait for the rest. Returns the elements that it took.
uint32_t WriteData(VMCIDevice* device, uint32_t count, uint32_t size, const uint8_t* data) {
    VMCIDevice::Output& output = device->output;
    const size_t length = size_t{count} * size;
    size_t taken = length;
    if (output.total == 0) {
        if (!output.bytes.empty() || length < kVMCIDatagramHeader) {
            const size_t missing = kVMCIDatagramHeader - output.bytes.size();
            taken = std::min(length, (missing + size - 1) / size * size);
        }
        output.bytes.insert(output.bytes.end(), data, data + taken);
        if (output.bytes.size() < kVMCIDatagramHeader) {
            return static_cast<uint32_t>(taken / size);
        }
        const auto payload = LoadLittleEndian<uint64_t>(output.bytes.data() + 16);
        output.received = output.bytes.size();
        output.total =
            payload + kVMCIDatagramHeader < payload ? UINT64_MAX : payload + kVMCIDatagramHeader;
    } else {
        output.received += length;
        if (output.total <= kVMCIMaxDatagram && output.received <= output.total) {
            output.bytes.insert(output.bytes.end(), data, data + length);
        }
    }
    if (output.received < output.total) {
        if (output.total > kVMCIMaxDatagram) {
            output.bytes.clear();
        }
        SetResult(device, VMCI_ERROR_INCOMPLETE);
    } else {
        VMCIDevice::Output whole = std::exchange(output, {});
        const bool isValid = whole.received == whole.total && whole.total <= kVMCIMaxDatagram;
        SetResult(device,
                  isValid ? VMCIDispatch(device, whole.bytes) : int32_t{VMCI_ERROR_INVALID_ARGS});
    }
    return static_cast<uint32_t>(taken / size);
}

// ---- To the guest ------------------------------------------------------------------------------

void DropFirst(VMCIDevice* device) {
    device->pendingBytes -= device->pending.front().size();
    device->pending.pop_front();
    device->inputOffset = 0;
}

void ReadData(VMCIDevice* device, std::span<uint8_t> buffer) {
    std::ranges::fill(buffer, UINT8_MAX);
    while (!buffer.empty() && !device->pending.empty()) {
        const std::vector<uint8_t>& datagram = device->pending.front();
        const size_t offset = device->inputOffset;
        const size_t slot =
            (datagram.size() + kSlotAlignment - 1) / kSlotAlignment * kSlotAlignment;
        if (offset == 0 && slot > buffer.size() && buffer.size() < kVMCIDatagramHeader) {
            return;
        }
        const size_t length = std::min(datagram.size() - offset, buffer.size());
        memcpy(buffer.data(), datagram.data() + offset, length);
        if (offset + length < datagram.size()) {
            device->inputOffset += length;
            return;
        }
        buffer = buffer.subspan(std::min(slot - offset, buffer.size()));
        DropFirst(device);
    }
}

// ---- Ports -------------------------------------------------------------------------------------

void WriteControl(VMCIDevice* device, uint32_t value) {
    if ((value & VMCI_CONTROL_RESET) != 0) {
        VMCIReset(device);
    }
    if ((value & VMCI_CONTROL_INTR_ENABLE) != 0) {
        device->status |= 1;
    }
    if ((value & VMCI_CONTROL_INTR_DISABLE) != 0) {
        device->status &= ~1u;
    }
    VMCIUpdateInterrupts(device);
}

void WriteRegister(VMCIDevice* device, uint32_t offset, uint32_t value, uint32_t size) {
    switch (offset) {
        case VMCI_CONTROL:
            return WriteControl(device, value);
        case VMCI_IMR:
            memcpy(&device->mask, &value, size);
            return VMCIUpdateInterrupts(device);
        case VMCI_CAPABILITIES:
            device->capabilities = value & device->hostCapabilities;
            return;
        case VMCI_DATA_IN:
            return;
        default:
            GUEST_LOG("VMCI: Invalid %s to inline port 0x%x, size %d, data 0x%x.\n", "OUT", offset,
                      size, value);
    }
}

uint32_t ReadRegister(VMCIDevice* device, uint32_t offset) {
    switch (offset) {
        case VMCI_STATUS:
            return device->status;
        case VMCI_ICR: {
            const uint32_t causes = std::exchange(device->causes, 0);
            VMCIUpdateInterrupts(device);
            return causes;
        }
        case VMCI_IMR:
            return device->mask;
        case VMCI_CAPABILITIES:
            return device->hostCapabilities;
        case VMCI_RESULT_LOW:
            return device->resultLow;
        case VMCI_RESULT_HIGH:
            return device->resultHigh;
        case VMCI_DATA_OUT:
            SetResult(device, VMCI_ERROR_NO_ACCESS);
            return UINT32_MAX;
        default:
            return UINT32_MAX;
    }
}

uint32_t Access(PCIDevice* pci, uint32_t offset, bool isWrite, uint32_t count, uint32_t size,
                void* buffer) {
    VMCIDevice* const device = DeviceOf(pci);
    auto* const bytes = static_cast<uint8_t*>(buffer);
    if (isWrite && offset == VMCI_DATA_OUT) {
        return WriteData(device, count, size, bytes);
    }
    if (!isWrite && offset == VMCI_DATA_IN) {
        ReadData(device, {bytes, size_t{count} * size});
        return count;
    }
    uint32_t value = 0;
    if (isWrite) {
        memcpy(&value, bytes, size);
        WriteRegister(device, offset, value, size);
    } else {
        value = ReadRegister(device, offset);
        memcpy(bytes, &value, size);
    }
    return 1;
}

// ---- Configuration space -----------------------------------------------------------------------

void BuildConfigSpace(VMCIDevice* device) {
    PCIDevice& pci = device->pci;
    pci.header = {.vendorId = kVendor,
                  .deviceId = kDeviceId,
                  .status = kStatusMediumFastBackToBack,
                  .classRevision = kClassRevision,
                  .subsystemVendorId = kVendor,
                  .subsystemId = kDeviceId,
                  .interruptLine = UINT8_MAX,
                  .interruptPin = 1,
                  .minGrant = 6,
                  .maxLatency = UINT8_MAX};
    PCIDevice_InitCapabilities(
        &pci, {.msixTable = kMSIXBar, .msixPending = kPageSize | kMSIXBar, .msi = kMSIControl});
}

void CommandChanged(PCIDevice* pci, uint16_t before) {
    VMCIDevice* const device = DeviceOf(pci);
    if (((before ^ pci->header.command) & kPCICommandBusMaster) == 0 || Checkpoint_IsRestoring()) {
        return;
    }
    if (!pci->IsBusMaster()) {
        VMCIUnlinkAllDoorbells(device);
        VMCIQueuePairs_ReleaseAll();
    }
    VMCIDevice_DispatchEvent(pci->IsBusMaster() ? VMCI_EVENT_MEMORY_ON : VMCI_EVENT_MEMORY_OFF,
                             kVMCINoHandle);
}

constexpr PCIDeviceOps kPCIOps = {
    .commandChanged = CommandChanged,
    .accessString = Access,
    .interruptsChanged = [](PCIDevice* pci) { VMCIUpdateInterrupts(DeviceOf(pci)); },
    .reset =
        [](PCIDevice* pci) {
            BuildConfigSpace(DeviceOf(pci));
            VMCIReset(DeviceOf(pci));
        },
};

std::span<const PCICapabilityPlace> Capabilities() {
    return HWVersionQEV_ConfigGetBool("vmci.msix") ? std::span(kCapabilities)
                                                   : std::span<const PCICapabilityPlace>();
}

// A message goes out each time; a line stays up.
void Assert(VMCIDevice* device, int vector, bool on) {
    IntrSource* const source = &device->interrupts[vector];
    if (on && device->pci.intrType != PCIIntrType::INTx) {
        IntrSource_Set(source, 0);
    }
    IntrSource_Set(source, on ? 1 : 0);
}

}  // namespace

VMCIDevice::VMCIDevice(const std::string& deviceName, const DeviceOps* deviceOps)
    : Device(deviceName, deviceOps), pci(this, kPCIOps, Capabilities(), interrupts) {}

void VMCIUpdateInterrupts(VMCIDevice* device) {
    if (device->inCheckpoint || PowerCycle_HasStopped() || device->pci.function == nullptr) {
        return;
    }
    const uint32_t causes = (device->status & 1) != 0 ? device->causes & device->mask : 0;
    const bool isMSIX = device->pci.intrType == PCIIntrType::MSIX;
    Assert(device, 0, isMSIX ? (causes & VMCI_CAUSE_DATAGRAM) != 0 : causes != 0);
    Assert(device, 1, isMSIX && (causes & VMCI_CAUSE_NOTIFICATION) != 0);
}

int32_t VMCIQueueForGuest(VMCIDevice* device, std::vector<uint8_t> datagram) {
    const VMCIMessage message = VMCIDecode(datagram);
    if (!device->isActive) {
        return VMCI_ERROR_NO_DEVICE;
    }
    if (device->isFiltering && !VMCIFilter_CheckToGuest(message)) {
        return VMCI_ERROR_NO_ACCESS;
    }
    const size_t bytes = device->pendingBytes + datagram.size();
    const bool isEvent = message.source == VMCIHandle{kVMCIHostContext, 0};
    if (bytes > (isEvent ? kMaxPendingEvents : kMaxPending)) {
        return VMCI_ERROR_NO_RESOURCES;
    }
    device->pending.push_back(std::move(datagram));
    device->pendingBytes = bytes;
    device->causes |= VMCI_CAUSE_DATAGRAM;
    VMCIUpdateInterrupts(device);
    return VMCI_SUCCESS;
}

int32_t VMCISendGuestEvent(VMCIDevice* device, VMCIEvent event, std::span<const uint64_t> payload) {
    std::vector<uint8_t> bytes((1 + payload.size()) * sizeof(uint64_t));
    StoreLittleEndian<uint64_t>(bytes.data(), event);
    for (size_t i = 0; i < payload.size(); i++) {
        StoreLittleEndian(bytes.data() + (1 + i) * sizeof(uint64_t), payload[i]);
    }
    return VMCIQueueForGuest(device,
                             VMCIEncode({{device->contextId, 0}, {kVMCIHostContext, 0}, bytes}));
}

void VMCIReset(VMCIDevice* device) {
    VMCIUnlinkAllDoorbells(device);
    device->bitmapPage = kVMCINoPage;
    device->pending.clear();
    device->pendingBytes = 0;
    device->inputOffset = 0;
    device->output = {};
    device->causes = device->mask = device->status = 0;
    device->capabilities = 0;
    VMCIUpdateInterrupts(device);
}

void VMCIPCIReset(VMCIDevice* device) {
    const uint16_t before = std::exchange(device->pci.header.command, 0);
    CommandChanged(&device->pci, before);
    BuildConfigSpace(device);
    VMCIReset(device);
    PCIDevice_Reset(&device->pci);
}

bool VMCIPCIInit(VMCIDevice* device) {
    PCIDevice& pci = device->pci;
    pci.windows = {{.bar = kPortBar, .type = kPCIBarIO, .size = kPortBytes, .ports = kPorts}};
    if (!pci.capabilities.empty()) {
        pci.windows.push_back({.bar = kMSIXBar, .type = kPCIBarMemory64, .size = 2 * kPageSize});
    }
    pci.writableCacheLine = kLatencyTimerBits;
    BuildConfigSpace(device);
    const PCIPlace place =
        HWVersionQEV_ConfigGetBool("vmci.onChipset")
            ? PCIPlace::SouthBridge(CHIPSET_FUNCTION_VMCI, kChipsetHandleVMCI.fixed)
            : PCIPlace::Conventional();
    return PCIDevice_Register(&pci, place, &device->requester);
}
