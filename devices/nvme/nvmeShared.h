// What the two halves of an NVMe controller share: its queues as NVMe 1.0 lays them out, its
// record, and the requests and messages between the halves.
//
// The half in the monitor (monitor/devices/nvmeRegs.cc) serves the registers and doorbells and
// decides when an entry of a submission queue is executed. The half in the process (nvmeInt.h)
// executes it and posts its completion. The controller's lock guards all of this.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "vmcore/intr/intrSource.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

inline constexpr uint32_t kNVMEQueues = 16;  // of each kind, with the admin queue
inline constexpr uint16_t kNVMEAdminQueue = 0;
inline constexpr uint32_t kNVMEMaxQueueEntries = 256;  // of the others
inline constexpr uint32_t kNVMEVectors = 16;
inline constexpr uint32_t kNVMEMaxNamespaces = 15;
inline constexpr uint32_t kNVMEMaxEvents = 4;

// The pages of the register region: the registers, then these.
inline constexpr uint32_t kNVMEDoorbells = 0x1000;
inline constexpr uint32_t kNVMEMSIXTable = 0x2000;
inline constexpr uint32_t kNVMEMSIXPending = 0x3000;
inline constexpr uint32_t kNVMERegionSize = 0x4000;

// ---- In guest memory ---------------------------------------------------------------------------

struct NVMESubmission {
    uint8_t opcode;
    uint8_t flags;
    uint16_t commandId;
    uint32_t namespaceId;
    uint64_t reserved[2];
    uint64_t prp1;
    uint64_t prp2;
    uint32_t cdw10;
    uint32_t cdw11;
    uint32_t cdw12;
    uint32_t cdw13To15[3];
};
static_assert(sizeof(NVMESubmission) == 64);

// The status code below its type.
enum NVMEStatus : uint16_t {
    NVME_SUCCESS = 0x000,
    NVME_INVALID_OPCODE = 0x001,
    NVME_INVALID_FIELD = 0x002,
    NVME_TRANSFER_ERROR = 0x004,
    NVME_ABORT_REQUESTED = 0x007,
    NVME_INVALID_NAMESPACE = 0x00B,
    NVME_LBA_OUT_OF_RANGE = 0x080,
    NVME_INVALID_COMPLETION_QUEUE = 0x100,
    NVME_INVALID_QUEUE_ID = 0x101,
    NVME_INVALID_QUEUE_SIZE = 0x102,
    NVME_TOO_MANY_EVENT_REQUESTS = 0x105,
    NVME_INVALID_VECTOR = 0x108,
    NVME_INVALID_LOG_PAGE = 0x109,
    NVME_QUEUE_IN_USE = 0x10C,
    NVME_FLUSH_FAILED = 0x4280,  // a write fault, and the bit "do not retry"
};

struct NVMECompletion {
    uint32_t result;
    uint32_t reserved;
    uint16_t sqHead;
    uint16_t sqId;
    uint16_t commandId;
    uint16_t status;  // an NVMEStatus above the phase tag
};
static_assert(sizeof(NVMECompletion) == 16);

// ---- The controller's record -------------------------------------------------------------------

struct NVMEQueueRecord {
    static constexpr uint8_t kPhase = 0x01;
    static constexpr uint8_t kContiguous = 0x02;
    static constexpr uint8_t kInterrupts = 0x04;  // of a completion queue
    static constexpr uint8_t kNoCoalescing = 0x08;
    static constexpr int kPriorityShift = 2;  // of a submission queue
    static constexpr uint8_t kValid = 0x10;

    uint64_t base;
    uint16_t head;
    uint16_t tail;
    uint16_t size;  // in entries
    uint16_t link;  // a submission queue's completion queue; a completion queue's vector
    uint8_t flags;
    uint8_t reserved17;
    // Of a completion queue: entries that are there, or are promised to commands that have begun.
    uint16_t inFlight;
    uint32_t reserved20;

    bool IsValid() const { return (flags & kValid) != 0; }
    bool HasRoom() const { return size > inFlight + 1; }
    uint16_t After(uint16_t index) const { return index + 1 == size ? 0 : index + 1; }
};
static_assert(sizeof(NVMEQueueRecord) == 24);

struct NVMERegisters {
    uint32_t interruptMask;
    uint32_t configuration;
    uint32_t status;
    uint32_t reserved;
};

// Asynchronous Event Requests that wait for an event, and events that wait for a request.
struct NVMEHeldRequests {
    uint16_t count;
    uint16_t commandIds[kNVMEMaxEvents];
    uint16_t reserved;
};
struct NVMEQueuedEvents {
    uint32_t count;
    uint32_t events[kNVMEMaxEvents];  // as the result of a completion
};

struct NVMENamespace {
    uint8_t present;
    uint8_t sectorShift;
    uint32_t target;
    SharedAreaRef controllerRef;
    uint64_t capacity;  // in sectors
};

enum NVMEInterruptType : uint32_t { NVME_INTX = 0, NVME_MSI = 1, NVME_MSIX = 2 };

// "nvmeShared", one for each of the "numNvmeAdapters" controllers, in the order of their numbers.
struct NVMEShared {
    IntrSource interrupts[kNVMEVectors];
    MXRecLock lock;
    uint16_t channel;
    uint8_t busMaster;
    uint8_t ready;  // 0: the controller has been removed
    uint32_t number;
    uint32_t rank;  // its place among the records
    uint32_t adapterIndex;
    NVMEInterruptType intrType;
    NVMERegisters registers;
    uint32_t ioRegister;  // which the data port reaches
    uint32_t supportedNamespaces;
    NVMEQueueRecord sQueues[kNVMEQueues];
    NVMEQueueRecord cQueues[kNVMEQueues];
    uint32_t numIOSQAllowed;
    uint32_t numIOCQAllowed;
    NVMEHeldRequests heldRequests;
    NVMEQueuedEvents queuedEvents;
    uint8_t eventMask;
    NVMENamespace namespaces[kNVMEMaxNamespaces];  // by id, from 1
    uint32_t requester;                            // of its accesses to guest memory
    uint32_t reserved2020;
    uint8_t hotAddRemoveDone;  // the ids may differ from those that a power-on would give
    uint8_t reserved[871];
};
static_assert(sizeof(NVMEShared) == 2896);

inline constexpr SharedPerVM<uint32_t> kSharedNumNVMEAdapters{"numNvmeAdapters"};

inline std::span<NVMEShared> NVMEGetSharedRecords() {
    const uint32_t count = *kSharedNumNVMEAdapters.Get();
    return {static_cast<NVMEShared*>(SharedArea_GetPerVM("nvmeShared", count * sizeof(NVMEShared))),
            count};
}

// ---- Requests to the process -------------------------------------------------------------------

enum NVMEAction : uint32_t {
    NVME_ACTION_EXECUTE = 1,
    NVME_ACTION_RESET = 2,  // the admin queues stay
    NVME_ACTION_FLUSH = 3,  // before a shutdown
    NVME_ACTION_FLUSH_UNIT = 4,
    NVME_ACTION_FIRST_WRITE = 5,
    NVME_ACTION_POWER_RESET = 6,
    NVME_ACTION_MSIX = 7,
    NVME_ACTION_HOT_PLUG = 8,
};

enum NVMEResult : uint32_t {
    NVME_UNREADABLE = 0,  // the entry gets no completion
    NVME_COMPLETED = 1,
    NVME_SUBMITTED = 2,  // the process ends it, and may have done so already
    NVME_FAILED = 3,
    NVME_HELD = 4,
};

struct NVMEConfigWrite {
    uint32_t value;
    uint32_t dword;  // of configuration space
    uint32_t flags;  // PCIConfigFlags
};

struct NVMERequest {
    uint32_t controller;  // its number
    NVMEAction action;
    uint32_t unit;
    uint16_t sqId;
    uint16_t slot;
    NVMEResult result;
    union {
        uint32_t hotPlugKind;  // HBAHotPlugKind
        NVMEConfigWrite configWrite;
        struct {
            uint32_t offset;  // in the register region
            uint16_t size;
            uint32_t isWrite;
            uint8_t data[8];
        } msix;
    };
};

// On the channel "nvmeN", beside kHBAHotPlugMessage.
enum NVMEMessage : uint16_t {
    NVME_MESSAGE_ISSUE = 102,        // the queues may have entries that have had to wait
    NVME_MESSAGE_POWER_RESET = 103,  // NVMEConfigWrite: the function returns to full power
};

// ---- What both halves do -----------------------------------------------------------------------

// Raises no interrupt.
void NVMEPostCompletion(NVMEShared* shared, uint16_t sqId, uint16_t commandId, NVMEStatus status,
                        uint32_t result = 0);

// The completion queue has got an entry.
void NVMESignalQueue(NVMEShared* shared, uint32_t cqId);
// For all queues, after a change of the mask or of the kind of interrupt.
void NVMEUpdateInterrupt(NVMEShared* shared);
