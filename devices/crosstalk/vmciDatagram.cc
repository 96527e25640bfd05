// Where the guest's datagrams go: to other machines through the host's driver, or to resources of
// this process; and the doorbells, with which other machines wake it.
#include <algorithm>
#include <array>

#include "devices/crosstalk/vmciFilter.h"
#include "devices/crosstalk/vmciInt.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/page.h"
#include "qev/main/host/vmciUser.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr size_t kHandleSize = 8;
// Compared before each receive, so the last datagram may pass it: with 0x21FFF bytes taken one
// more is fetched, with 0x22000 none.
constexpr size_t kMaxHostBytes = 0x21FFF;  // taken from the host's driver at once

// Does not check the length. Callers must compare the payload's size first.
template <typename Value>
Value Get(const VMCIMessage& message, size_t offset) {
    return LoadLittleEndian<Value>(message.payload.data() + offset);
}
VMCIHandle GetHandle(const VMCIMessage& message) {
    return VMCIHandle::FromWord(Get<uint64_t>(message, 0));
}

// The payload is a count, four bytes that are not read, and then the resource ids. With three ids
// it must have 8 + 3 * 4 = 20 bytes. Bit i of the answer tells whether the id at position i
// exists, so if just the first and third do, the answer is 5.
int32_t Query(VMCIDevice*, const VMCIMessage& message) {
    constexpr size_t kList = 8;
    constexpr uint32_t kMaxCount = 31;
    if (message.payload.size() < kList) {
        return VMCI_ERROR_INVALID_ARGS;
    }
    const auto count = Get<uint32_t>(message, 0);
    // At most 31 ids keep the answer's sign bit clear; a 32nd could make it look like an error.
    if (count > kMaxCount || message.payload.size() != kList + count * sizeof(uint32_t)) {
        return VMCI_ERROR_INVALID_ARGS;
    }
    uint32_t present = 0;
    for (uint32_t i = 0; i < count; i++) {
        const auto resource = Get<uint32_t>(message, kList + i * sizeof(uint32_t));
        const bool isPresent = resource < VMCI_FIRST_FREE_RESOURCE || VMCIHasHandler(resource);
        present |= (isPresent ? 1u : 0u) << i;
    }
    return static_cast<int32_t>(present);
}

int32_t GetContextId(VMCIDevice* device, const VMCIMessage& message) {
    return message.payload.empty() ? static_cast<int32_t>(device->contextId)
                                   : int32_t{VMCI_ERROR_INVALID_ARGS};
}

int32_t SetBitmap(VMCIDevice* device, const VMCIMessage& message) {
    if ((device->capabilities & VMCI_CAPABILITY_NOTIFICATION) == 0) {
        return VMCI_ERROR_DST_UNREACHABLE;
    }
    if (message.payload.size() != sizeof(uint64_t)) {
        return VMCI_ERROR_INVALID_ARGS;
    }
    // The payload has 8 bytes either way, but without the PPN64 capability only the lower 4 count.
    const uint64_t page = (device->capabilities & VMCI_CAPABILITY_PPN64) != 0
                              ? Get<uint64_t>(message, 0)
                              : Get<uint32_t>(message, 0);
    // VMCIRingDoorbell writes to this page without checking it again, so a bad number has to be
    // refused here. The page set before then stays in use.
    if (page >= UINT32_MAX || !PhysMem_ArePagesValid(&page, 1)) {
        return VMCI_ERROR_INVALID_ARGS;
    }
    device->bitmapPage = page;
    return VMCI_SUCCESS;
}

// What all requests for doorbells need.
int32_t CheckDoorbellRequest(const VMCIDevice& device, const VMCIMessage& message, size_t size) {
    // Success is 0, so callers can test the result directly. The size is compared before the
    // handle is read, which keeps the read within the payload.
    if ((device.capabilities & VMCI_CAPABILITY_NOTIFICATION) == 0) {
        return VMCI_ERROR_DST_UNREACHABLE;
    }
    return message.payload.size() != size || GetHandle(message) == kVMCINoHandle
               ? VMCI_ERROR_INVALID_ARGS
               : VMCI_SUCCESS;
}

int32_t LinkDoorbell(VMCIDevice* device, const VMCIMessage& message) {
    if (const int32_t result = CheckDoorbellRequest(*device, message, 2 * kHandleSize)) {
        return result;
    }
    const auto index = Get<uint64_t>(message, kHandleSize);
    // Compared with all 64 bits, before the cast: 0x100000000 would otherwise become index 0.
    if (index >= kVMCINotifyIndexes) {
        return VMCI_ERROR_INVALID_ARGS;
    }
    if (!device->pci.IsBusMaster()) {
        return VMCI_ERROR_UNAVAILABLE;
    }
    return VMCILinkDoorbell(device, GetHandle(message), static_cast<uint32_t>(index));
}

int32_t UnlinkDoorbell(VMCIDevice* device, const VMCIMessage& message) {
    if (const int32_t result = CheckDoorbellRequest(*device, message, kHandleSize)) {
        return result;
    }
    if (!device->pci.IsBusMaster()) {
        return VMCI_ERROR_UNAVAILABLE;
    }
    const VMCIHandle handle = GetHandle(message);
    // The device forgets the doorbell before the driver is told. If the driver then fails, the
    // guest gets that error, but the doorbell is gone from the map.
    if (device->doorbells.erase(handle.resource) == 0) {
        return VMCI_ERROR_NOT_FOUND;
    }
    return VMCINotifyResource(handle.Word(), false);
}

int32_t NotifyDoorbell(VMCIDevice* device, const VMCIMessage& message) {
    const int32_t result = CheckDoorbellRequest(*device, message, kHandleSize);
    return result != VMCI_SUCCESS ? result : VMCINotify(GetHandle(message).Word(), false);
}

// Both answers are errors. Only a payload that has at least 4 bytes, but not exactly 8, and starts
// with kVMCINoId is called invalid; everything else is called obsolete.
int32_t RefuseMap(VMCIDevice*, const VMCIMessage& message) {
    const bool isInvalid = message.payload.size() >= sizeof(uint32_t) &&
                           message.payload.size() != sizeof(uint64_t) &&
                           Get<uint32_t>(message, 0) == kVMCINoId;
    return isInvalid ? VMCI_ERROR_INVALID_ARGS : VMCI_ERROR_OBSOLETE;
}

// The guest gets its events in any case, so there is nothing to keep.
int32_t AnswerSubscription(const VMCIMessage& message, int32_t otherEvents) {
    constexpr size_t kSize = 16, kEvent = 8;
    if (message.payload.size() != kSize || Get<uint32_t>(message, 0) != 1) {
        return VMCI_ERROR_INVALID_ARGS;
    }
    // Just one event is answered with success. For the others the two table entries differ: the
    // first says no access, the second not found.
    return Get<uint32_t>(message, kEvent) == VMCI_EVENT_QUEUE_PAIRS_RESUMED ? int32_t{VMCI_SUCCESS}
                                                                            : otherEvents;
}

using Resource = int32_t (*)(VMCIDevice* device, const VMCIMessage& message);
// The position is the resource number that the guest addresses, so the order is part of the
// interface: 0 is Query, 3 is LinkDoorbell. An entry left out would shift those after it and leave
// a null pointer at the end.
constexpr std::array<Resource, VMCI_FIRST_FREE_RESOURCE> kResources = {
    Query,
    GetContextId,
    SetBitmap,
    LinkDoorbell,
    UnlinkDoorbell,
    NotifyDoorbell,
    RefuseMap,
    RefuseMap,
    [](VMCIDevice*, const VMCIMessage& message) {
        return AnswerSubscription(message, VMCI_ERROR_NO_ACCESS);
    },
    [](VMCIDevice*, const VMCIMessage& message) {
        return AnswerSubscription(message, VMCI_ERROR_NOT_FOUND);
    },
    VMCIAllocQueuePair,
    VMCIDetachQueuePair,
};

void TakeNotifications(VMCIDevice* device) {
    if (device->doorbells.empty() || !device->pci.IsBusMaster()) {
        return;
    }
    // There is room for one handle per linked doorbell. The driver changes bytes to what it wrote:
    // with three doorbells 24 bytes are offered, and 8 coming back mean one handle. The minimum
    // below stops a larger answer from growing the list with empty handles.
    std::vector<uint64_t> handles(device->doorbells.size());
    uint64_t bytes = handles.size() * sizeof handles[0];
    uint64_t unused = 0;
    if (VMCINotifySignal(reinterpret_cast<uintptr_t>(handles.data()), &bytes, 0, &unused) < 0) {
        return;
    }
    handles.resize(std::min<uint64_t>(handles.size(), bytes / sizeof handles[0]));
    for (const uint64_t word : handles) {
        const VMCIHandle handle = VMCIHandle::FromWord(word);
        if (!device->isFiltering || VMCIFilter_CheckDoorbell(handle)) {
            VMCIRingDoorbell(device, handle);
        }
    }
}

}  // namespace

// Serves both the guest's requests and the restore of a checkpoint. Callers must have checked that
// the index is below kVMCINotifyIndexes, because VMCIRingDoorbell uses it as an offset without
// another look.
int32_t VMCILinkDoorbell(VMCIDevice* device, VMCIHandle handle, uint32_t index) {
    if (device->doorbells.contains(handle.resource)) {
        return VMCI_ERROR_ALREADY_EXISTS;
    }
    if (device->doorbells.size() >= kVMCINotifyIndexes) {
        return VMCI_ERROR_NO_RESOURCES;
    }
    device->doorbells[handle.resource] = index;
    const int32_t result = VMCINotifyResource(handle.Word(), true);
    // Takes the entry back, so that the map holds no doorbell that the driver refused.
    if (result < 0) {
        device->doorbells.erase(handle.resource);
    }
    return result;
}

// The map keeps only resources, so the handles are rebuilt from contextId; changing that id before
// this call would name other handles to the driver. Failures are ignored and the map is emptied
// regardless.
void VMCIUnlinkAllDoorbells(VMCIDevice* device) {
    for (const auto& [resource, index] : device->doorbells) {
        VMCINotifyResource(VMCIHandle{device->contextId, resource}.Word(), false);
    }
    device->doorbells.clear();
}

int32_t VMCIRingDoorbell(VMCIDevice* device, VMCIHandle handle) {
    // The write below goes to guest memory, so the guest must have set a page and allowed bus
    // mastering, and the device must be active.
    if (!device->isActive || device->bitmapPage == kVMCINoPage || !device->pci.IsBusMaster()) {
        return VMCI_ERROR_UNAVAILABLE;
    }
    const auto doorbell = device->doorbells.find(handle.resource);
    if (doorbell == device->doorbells.end()) {
        return VMCI_ERROR_NOT_FOUND;
    }
    const uint8_t rung = 1;  // the guest clears the whole byte
    // The byte is set before the cause is raised, so that a guest woken by the interrupt finds it.
    // With 4096-byte pages, page 0x1234 and index 5 give address 0x1234005.
    PhysMem_Write(device->bitmapPage * kPageSize + doorbell->second, &rung, sizeof rung, 0,
                  PHYSMEM_REQUESTER_CHIPSET);
    device->causes |= VMCI_CAUSE_NOTIFICATION;
    VMCIUpdateInterrupts(device);
    return VMCI_SUCCESS;
}

// The filter comes first and covers both ways out. A datagram for another context goes to the
// driver as the guest wrote it; one for the host context ends in the table or, from
// VMCI_FIRST_FREE_RESOURCE on, in a registered handler.
int32_t VMCIDispatch(VMCIDevice* device, std::span<uint8_t> datagram) {
    VMCIMessage message = VMCIDecode(datagram);
    if (device->isFiltering && !VMCIFilter_CheckToHost(message)) {
        return VMCI_ERROR_NO_ACCESS;
    }
    if (message.destination.context != kVMCIHostContext) {
        return VMCIDatagramSend(reinterpret_cast<const VMCIDatagram*>(datagram.data()));
    }
    const uint32_t resource = message.destination.resource;
    if (resource >= VMCI_NUM_RESOURCES) {
        GUEST_LOG("VMCIDatagram: Destination resource %d invalid.\n", resource);
        return VMCI_ERROR_INVALID_RESOURCE;
    }
    // Handlers see the device's own context id, whatever source the guest wrote. Only the decoded
    // message changes, not the datagram.
    message.source.context = device->contextId;
    return resource < VMCI_FIRST_FREE_RESOURCE ? kResources[resource](device, message)
                                               : VMCICallHandler(resource, message);
}

// Notifications are taken first, then datagrams until the driver has none left or the limit is
// reached. Each receive returns the size of the next datagram, or 0 for none, and that sizes the
// next buffer; the first one has to assume the largest.
void VMCIPollHost(void* data) {
    auto* const device = static_cast<VMCIDevice*>(data);
    TakeNotifications(device);
    size_t size = kVMCIMaxDatagram;
    for (size_t taken = 0; size > 0 && taken <= kMaxHostBytes;) {
        std::vector<uint8_t> datagram(size);
        const int32_t next = VMCIDatagramReceive(datagram.data(), static_cast<uint32_t>(size));
        if (next < 0) {
            // An empty queue is the usual end of the loop and not worth a line in the log.
            if (next != VMCI_ERROR_NO_MORE_DATAGRAMS) {
                Log("VMCI: Ioctl to receive datagram failed (%d).\n", next);
            }
            return;
        }
        const auto payload = LoadLittleEndian<uint64_t>(datagram.data() + 16);
        // Compared by subtraction, as adding the header to a 64-bit length could wrap around. size
        // is never below the header, so the subtraction can't wrap either.
        if (payload > size - kVMCIDatagramHeader) {
            return;
        }
        datagram.resize(kVMCIDatagramHeader + payload);
        // Counted before the move, which takes the contents away. A datagram that can't be queued
        // still counts, and is lost.
        taken += datagram.size();
        const int32_t result = VMCIQueueForGuest(device, std::move(datagram));
        if (result < 0) {
            Log("VMCI: Failed to queue datagram (%d).\n", result);
        }
        // The driver's answer is kept between a bare header and the largest datagram, which the
        // check of the payload length relies on.
        size = next == 0 ? 0
                         : std::clamp<size_t>(static_cast<size_t>(next), kVMCIDatagramHeader,
                                              kVMCIMaxDatagram);
    }
}
