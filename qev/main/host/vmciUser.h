// Requests to the host's driver for sockets and queues between machines, "/dev/vmci".
//
// A host without the driver gets vmmon/vmciAbsent.h in its place.
//
// The driver is opened when a machine with such a device powers on, and closed when the process
// ends. Every other call needs it open and may then be made on any thread. A handle holds a context
// in its low and a resource in its high 32 bits. Results are the driver's: 0 or above is success.
#pragma once

#include <cstdint>

#include "vmmon/vmciRequests.h"

struct VMMonDeviceOps;

// Tests install their own.
extern const VMMonDeviceOps* vmciDevice;

enum VMCIResult : int32_t {
    VMCI_NO_MEMORY_FOR_RESULT = -5,  // the buffer is too small
    VMCI_FAILED = -13,               // the driver can't be asked
    VMCI_UNAVAILABLE = -20,          // the same, or the driver is too old
};

// Opens the driver and makes the machine's context; `*contextId` becomes the one that the driver
// chose. Returns the driver's descriptor, which stays this module's, or -1 with a message pending.
// The context stays for the process's later machines, which get its number. Main thread.
int VMMon_VMCIInit(uint32_t* contextId, uint32_t flags);
// Main thread, when no other thread uses the driver.
void VMMon_VMCIExit();

// The payload follows the record.
struct VMCIDatagram {
    uint64_t destination;
    uint64_t source;
    uint64_t payloadSize;
};
int32_t VMCIDatagramSend(const VMCIDatagram* datagram);
int32_t VMCIDatagramReceive(void* buffer, uint32_t size);

int32_t VMMon_VMCIQueuePairAlloc(VMCIQueuePairAlloc* record);
int32_t VMMon_VMCIQueuePairMap(uint64_t handle, void* address, uint64_t numPages);
int32_t VMMon_VMCIQueuePairUnmap(uint64_t handle);
int32_t VMMon_VMCIQueuePairDetach(VMCIQueuePairDetach* record);
int32_t VMMon_VMCIRequestMap(uint32_t id);
int32_t VMMon_VMCIRemoveMap(uint32_t id);

// State that the driver keeps for the machine, by kind. `*size` is the buffer's and becomes the
// state's, also when the buffer is too small.
int32_t VMMon_VMCIGetCheckpointState(uint32_t kind, uint32_t* size, void* buffer);
int32_t VMMon_VMCISetCheckpointState(uint32_t kind, uint32_t size, const void* buffer);

// Doorbells.
int32_t VMCINotify(uint64_t handle, bool flag);
int32_t VMCINotifyResource(uint64_t handle, bool enable);
// Both outputs are in and out; 0 on drivers without doorbells.
int32_t VMCINotifySignal(uint64_t handle, uint64_t* value, uint64_t argument, uint64_t* pointer);
