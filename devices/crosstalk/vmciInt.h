// The device "vmci0", between its source files. Its lock, the default device lock, guards the
// record and is held for all calls.
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "devices/crosstalk/vmci.h"
#include "devices/pci/pciDevice.h"
#include "qev/main/device/device.h"

struct CheckpointState;

// What the guest finds behind the ports.
enum VMCIRegister : uint16_t {
    VMCI_STATUS = 0,  // bit 0: interrupts are on
    VMCI_CONTROL = 4,
    VMCI_ICR = 8,  // why there is an interrupt; reading it clears it
    VMCI_IMR = 12,
    VMCI_DATA_OUT = 16,
    VMCI_DATA_IN = 20,
    VMCI_CAPABILITIES = 24,
    VMCI_RESULT_LOW = 28,
    VMCI_RESULT_HIGH = 32,
};
enum VMCIControl : uint32_t {
    VMCI_CONTROL_RESET = 0x1,
    VMCI_CONTROL_INTR_ENABLE = 0x2,
    VMCI_CONTROL_INTR_DISABLE = 0x4,
};
enum VMCICause : uint32_t { VMCI_CAUSE_DATAGRAM = 0x1, VMCI_CAUSE_NOTIFICATION = 0x2 };
enum VMCICapability : uint32_t {
    VMCI_CAPABILITY_DATAGRAM = 0x4,
    VMCI_CAPABILITY_NOTIFICATION = 0x8,
    VMCI_CAPABILITY_PPN64 = 0x10,
};

// The device's own resources in this process. Others take 12 to 15.
enum VMCIResource : uint32_t {
    VMCI_RESOURCE_QUERY = 0,
    VMCI_RESOURCE_CONTEXT_ID = 1,
    VMCI_RESOURCE_SET_BITMAP = 2,
    VMCI_RESOURCE_DOORBELL_LINK = 3,
    VMCI_RESOURCE_DOORBELL_UNLINK = 4,
    VMCI_RESOURCE_DOORBELL_NOTIFY = 5,
    VMCI_RESOURCE_MAP = 6,
    VMCI_RESOURCE_UNMAP = 7,
    VMCI_RESOURCE_SUBSCRIBE = 8,
    VMCI_RESOURCE_UNSUBSCRIBE = 9,
    VMCI_RESOURCE_QUEUE_PAIR_ALLOC = 10,
    VMCI_RESOURCE_QUEUE_PAIR_DETACH = 11,
    VMCI_FIRST_FREE_RESOURCE = 12,
    VMCI_NUM_RESOURCES = 16,
};
inline constexpr uint32_t kVSockGuestResource = 1;  // for sockets' control packets to the guest
inline constexpr size_t kVMCIAllocSize = 40;        // of a request without its list of pages
inline constexpr uint32_t kVMCINotifyIndexes = 4096;
inline constexpr uint64_t kVMCINoPage = ~uint64_t{0};

struct VMCIDevice : Device {
    VMCIDevice(const std::string& name, const DeviceOps* deviceOps);

    PCIDevice pci;
    IntrSource interrupts[2] = {};  // datagrams, or all but with MSI-X; notifications
    uint32_t requester = 0;

    uint32_t contextId = kVMCINoId;
    int hostDevice = -1;  // borrowed
    uint32_t hostCapabilities = 0;
    uint32_t capabilities = 0;  // that the guest has taken up
    uint32_t status = 0;
    uint32_t causes = 0;
    uint32_t mask = 0;
    uint32_t resultLow = 0;
    uint32_t resultHigh = 0;
    bool isActive = false;      // false while the machine is paused
    bool inCheckpoint = false;  // no interrupts
    bool isFiltering = false;
    uint64_t bitmapPage = kVMCINoPage;

    // The datagram that the guest is writing: its header until `total` is known, then all of it,
    // unless it is too long to be kept.
    struct Output {
        std::vector<uint8_t> bytes;
        uint64_t received = 0;
        uint64_t total = 0;
    } output;

    std::deque<std::vector<uint8_t>> pending;  // for the guest
    size_t pendingBytes = 0;
    size_t inputOffset = 0;  // what it has read of the first one

    std::unordered_map<uint32_t, uint32_t> doorbells;  // notify indexes by resource
};

// Null when the machine has none. Changes with the device's lock held.
extern VMCIDevice* vmciCurrentDevice;

std::vector<uint8_t> VMCIEncode(const VMCIMessage& message);
// Of a whole datagram, whose size the caller has checked.
VMCIMessage VMCIDecode(std::span<const uint8_t> datagram);

// vmci.cc
// Calls the handler of another subsystem's resource.
int32_t VMCICallHandler(uint32_t resource, const VMCIMessage& message);
bool VMCIHasHandler(uint32_t resource);

// vmciPci.cc
[[nodiscard]] bool VMCIPCIInit(VMCIDevice* device);
void VMCIPCIReset(VMCIDevice* device);
void VMCIReset(VMCIDevice* device);  // the registers behind the ports
void VMCIUpdateInterrupts(VMCIDevice* device);
[[nodiscard]] int32_t VMCIQueueForGuest(VMCIDevice* device, std::vector<uint8_t> datagram);
// An event for the guest; `payload` follows the event's number.
[[nodiscard]] int32_t VMCISendGuestEvent(VMCIDevice* device, VMCIEvent event,
                                         std::span<const uint64_t> payload);

// vmciDatagram.cc
// A datagram of the guest: the result that it sees.
int32_t VMCIDispatch(VMCIDevice* device, std::span<uint8_t> datagram);
void VMCIUnlinkAllDoorbells(VMCIDevice* device);
int32_t VMCILinkDoorbell(VMCIDevice* device, VMCIHandle handle, uint32_t index);
int32_t VMCIRingDoorbell(VMCIDevice* device, VMCIHandle handle);
// Takes what the host's driver has for the guest.
void VMCIPollHost(void* device);

// vmciQueuePair.cc
int32_t VMCIAllocQueuePair(VMCIDevice* device, const VMCIMessage& message);
int32_t VMCIDetachQueuePair(VMCIDevice* device, const VMCIMessage& message);
void VMCIQueuePairs_ReleaseAll();
[[nodiscard]] bool VMCICheckpointQueuePairs(CheckpointState* state);
[[nodiscard]] bool VMCISyncQueuePairs(VMCIDevice* device);

// vmciCheckpoint.cc
extern const CheckpointGroupOps vmciCheckpointOps;
