// The PCI Express function of a qevnet3 adapter: its windows and ports.
#include <cstring>

#include "devices/qevnet3/qevnet3Int.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

constexpr uint8_t kRevision = 1;
constexpr size_t kROMSize = 0x10000;

constexpr uint32_t kMSIXBar = 2;
constexpr uint16_t kAddressPort = 0;
constexpr uint16_t kDataPort = 4;
constexpr PCIPorts::Range kPorts[] = {{kAddressPort, "Qevnet3 IOADDR"},
                                      {kDataPort, "Qevnet3 IODATA"}};

constexpr uint16_t kPowerCapabilities = 0xFE03;  // version 3, with all states and events from each

Qevnet3Adapter* AdapterOf(PCIDevice* pci) { return static_cast<Qevnet3Adapter*>(pci->owner); }

// `offset` is that in the region, in which the windows follow each other.
void AccessRegister(Qevnet3Adapter* adapter, uint64_t offset, bool isWrite, uint32_t size,
                    void* buffer) {
    uint32_t value = 0;
    adapter->changed = true;
    if (offset >= QEVNET3_MSIX_TABLE) {
        PCIDevice_AccessMSIX(&adapter->pci, kMSIXBar, offset - QEVNET3_MSIX_TABLE, isWrite, size,
                             buffer);
    } else if (size != sizeof value || offset % sizeof value != 0) {
        if (!isWrite) {
            memset(buffer, 0, size);
        }
    } else if (isWrite) {
        memcpy(&value, buffer, size);
        Qevnet3_WriteRegister(adapter, offset, value);
    } else {
        value = Qevnet3_ReadRegister(adapter, offset);
        memcpy(buffer, &value, size);
    }
}

void Access(PCIDevice* pci, const PCIWindow& window, uint64_t offset, bool isWrite, uint32_t size,
            void* buffer) {
    Qevnet3Adapter* const adapter = AdapterOf(pci);
    if (!window.IsPorts()) {
        AccessRegister(adapter, uint64_t{window.firstPage} * kPageSize + offset, isWrite, size,
                       buffer);
    } else if (offset == kDataPort) {
        AccessRegister(adapter, adapter->ioAddress, isWrite, size, buffer);
    } else if (isWrite) {
        memcpy(&adapter->ioAddress, buffer, size);
    } else {
        memcpy(buffer, &adapter->ioAddress, size);
    }
}

void CommandChanged(PCIDevice* pci, uint16_t before) {
    Qevnet3Adapter* const adapter = AdapterOf(pci);
    adapter->changed = true;
    if (((before ^ pci->header.command) & kPCICommandBusMaster) != 0 && !Checkpoint_IsRestoring()) {
        Qevnet3_BusMasterChanged(adapter);
    }
}

void InitConfigSpace(PCIDevice* pci, const MACAddress& mac) {
    pci->windows = {{.bar = 0, .size = kPageSize},
                    {.bar = 1, .size = kPageSize},
                    {.bar = kMSIXBar, .size = 2 * kPageSize},
                    {.bar = 3, .type = kPCIBarIO, .size = 16, .ports = kPorts}};
    pci->header = {.vendorId = kPCIVendorSystem,
                   .deviceId = kQevnet3DeviceId,
                   .classRevision = kAdapterClass | kRevision,
                   .subsystemVendorId = kPCIVendorSystem,
                   .subsystemId = kQevnet3DeviceId,
                   .interruptLine = UINT8_MAX,
                   .interruptPin = kAdapterInterruptPin};
    pci->writableCacheLine = UINT8_MAX;
    pci->extended = PCIExtendedCap::SerialNumber;
    PCIDevice_InitCapabilities(
        pci, {.power = kPowerCapabilities,
              .msixTable = kMSIXBar,
              .msixPending = (QEVNET3_MSIX_PENDING - QEVNET3_MSIX_TABLE) | kMSIXBar});

    // The upper dword comes first.
    const uint8_t serial[] = {0xFF, mac[2], mac[1], mac[0], mac[5], mac[4], mac[3], 0xFF};
    const uint8_t olderSerial[] = {mac[0], mac[1], mac[2], 0xFF, 0xFE, mac[3], mac[4], mac[5]};
    PCI_DevSerialCapInit(
        &pci->serial, HWVersionQEV_ConfigGetBool("vorivi3.serialNumberV2") ? serial : olderSerial);
}

}  // namespace

const std::array<PCICapabilityPlace, 4> qevnet3Capabilities = {{{PCIDeviceCap::Power, 0x40},
                                                                {PCIDeviceCap::Express, 0x48},
                                                                {PCIDeviceCap::MSI, 0x84},
                                                                {PCIDeviceCap::MSIX, 0x9C}}};

const PCIDeviceOps qevnet3PCIOps = {
    .commandChanged = CommandChanged,
    .access = Access,
    .interruptsChanged = [](PCIDevice* pci) { Qevnet3_DeliverIntrs(AdapterOf(pci)); },
    .reset = [](PCIDevice* pci) { Qevnet3_Reset(AdapterOf(pci), true); },
    .pendingVectors = [](PCIDevice* pci) { return uint64_t{AdapterOf(pci)->setup.posted}; },
};

bool Qevnet3_InitPCI(Qevnet3Adapter* adapter) {
    PCIDevice& pci = adapter->pci;
    InitConfigSpace(&pci, adapter->mac->configuredAddress);
    if (!PCIDevice_Register(&pci, PCIPlace::Express(), &adapter->mac->callbacks.dmaRequester)) {
        return false;
    }
    pci.rom = OPROM_Create(ConfigDB_GetBool(false, "vorivi3.noOprom") ? 0 : kROMSize, "VnicGuest",
                           "nx3bios", OvhdUser_VnicGuest);
    return true;
}

void Qevnet3_ExitPCI(Qevnet3Adapter* adapter) { PCIDevice_Unregister(&adapter->pci); }

void Qevnet3_PostPowerOn(Qevnet3Adapter* adapter) {
    constexpr uint16_t kWaking = kPCIPMEStatus | kPCIPMEEnable;
    adapter->changed = true;
    if ((adapter->pci.power.controlStatus & kWaking) == kWaking) {
        Log("Qevnet3 PCI: XXX: There is a possibility that qevnet3 needed to trigger MSI but it "
            "missed.\n");
    }
}

bool Qevnet3_CheckpointPCI(CheckpointState* state, Qevnet3Adapter* adapter) {
    if (!PCIDevice_Checkpoint(state, &adapter->pci)) {
        return false;
    }
    PCIDevice_CheckpointSources(state, &adapter->pci);
    Checkpoint_Item(state, "ioAddress", &adapter->ioAddress);
    return true;
}
