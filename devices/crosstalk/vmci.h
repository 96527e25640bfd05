// The device "vmci0", through which the guest exchanges datagrams with this process and with other
// machines, rings doorbells, and shares memory as queues.
//
//     vmci.cc            power-on and power-off, and the calls below
//     vmciPci.cc         the function's registers, the datagrams that pass them, interrupts
//     vmciDatagram.cc    the resources of this process that the guest sends datagrams to, doorbells
//     vmciQueuePair.h    queues in guest memory
//     vmciFilter.h       whom the guest may talk to
//     vmciCheckpoint.cc  what survives a suspend
//
// An address has two numbers: a context, which is a machine or this process (0), and a resource
// within it.
//
// A machine has at most one such device, from its power-on to its power-off. Calls on any thread,
// which must not hold locks that come after the default device lock. Without a device they answer
// VMCI_ERROR_NO_DEVICE.
#pragma once

#include <cstdint>
#include <span>

struct VMCIHandle {
    uint32_t context;
    uint32_t resource;

    static constexpr VMCIHandle FromWord(uint64_t word) {
        return {static_cast<uint32_t>(word), static_cast<uint32_t>(word >> 32)};
    }
    constexpr uint64_t Word() const { return uint64_t{resource} << 32 | context; }
    bool operator==(const VMCIHandle&) const = default;
};
inline constexpr uint32_t kVMCINoId = 0xFFFFFFFF;  // any context, or none
inline constexpr VMCIHandle kVMCINoHandle = {kVMCINoId, kVMCINoId};
inline constexpr uint32_t kVMCIHostContext = 0;
inline constexpr uint32_t kVMCIMaxDatagram = 0x11000;  // with its header
inline constexpr uint32_t kVMCIDatagramHeader = 24;

// The guest sees these. 0 and above are a request's answer.
enum VMCIError : int32_t {
    VMCI_SUCCESS = 0,
    VMCI_ERROR_INVALID_RESOURCE = -1,
    VMCI_ERROR_INVALID_ARGS = -2,
    VMCI_ERROR_NO_MEM = -3,
    VMCI_ERROR_BUFFER_TOO_SMALL = -5,
    VMCI_ERROR_NO_MORE_DATAGRAMS = -6,
    VMCI_ERROR_NO_ACCESS = -7,
    VMCI_ERROR_INVALID_HANDLE = -8,
    VMCI_ERROR_DST_UNREACHABLE = -10,
    VMCI_ERROR_NOT_INITIALIZED = -13,
    VMCI_ERROR_NO_RESOURCES = -19,
    VMCI_ERROR_UNAVAILABLE = -20,
    VMCI_ERROR_NOT_FOUND = -21,
    VMCI_ERROR_ALREADY_EXISTS = -22,
    VMCI_ERROR_INVALID_SIZE = -24,
    VMCI_ERROR_INCOMPLETE = -27,
    VMCI_ERROR_UNKNOWN_EVENT = -29,
    VMCI_ERROR_OBSOLETE = -30,
    VMCI_ERROR_QUEUE_FULL = -35,
    VMCI_ERROR_QUEUE_EMPTY = -36,
    VMCI_ERROR_NO_DEVICE = -39,
    VMCI_ERROR_DETACHED = -40,
};

bool VMCIDevice_IsPresent();
uint32_t VMCIDevice_GetContextId();  // of the machine; kVMCINoId without a device

// ---- Datagrams ---------------------------------------------------------------------------------

struct VMCIMessage {
    VMCIHandle destination;
    VMCIHandle source;
    std::span<const uint8_t> payload;
};

// The answer goes to the sender. On a virtual CPU's thread, with the default device lock held.
using VMCIDatagramFn = int32_t (*)(void* data, const VMCIMessage& message);

// Takes the datagrams to a resource of this process: 12 to 15, the others are the device's.
[[nodiscard]] int32_t VMCIDevice_CreateDatagramHandle(uint32_t resource, VMCIDatagramFn handler,
                                                      void* data, VMCIHandle* handle);
// The handler isn't called any more when this returns.
int32_t VMCIDevice_DestroyDatagramHandle(VMCIHandle handle);

// Queues a datagram for the guest.
int32_t VMCIDevice_SendDatagram(const VMCIMessage& message);

// ---- Events within the process -----------------------------------------------------------------

enum VMCIEvent : uint32_t {
    VMCI_EVENT_CONTEXT_ID = 0,           // to the guest
    VMCI_EVENT_QUEUE_PAIRS_RESUMED = 2,  // to the guest
    VMCI_EVENT_PEER_ATTACHED = 3,
    VMCI_EVENT_PEER_DETACHED = 4,  // to the guest, too
    VMCI_EVENT_MEMORY_ON = 5,      // the guest lets its memory be used, or doesn't any more
    VMCI_EVENT_MEMORY_OFF = 6,
};

// `handle` is the queue pair's. With the default device lock held.
using VMCIEventFn = void (*)(void* data, VMCIEvent event, VMCIHandle handle);
// Events 3 to 6.
[[nodiscard]] int32_t VMCIDevice_SubscribeEvent(VMCIEvent event, VMCIEventFn callback, void* data,
                                                uint32_t* id);
int32_t VMCIDevice_UnsubscribeEvent(uint32_t id);
int32_t VMCIDevice_DispatchEvent(VMCIEvent event, VMCIHandle handle);
