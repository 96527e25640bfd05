// The requests that "/dev/vmci" takes, and their records. Each record's `result` is the driver's
// answer; a handle holds a context in its low and a resource in its high 32 bits.
#pragma once

#include <cstdint>

// Major and minor.
inline constexpr uint32_t kVMCIVersion = 11 << 16 | 0;          // the oldest driver that will do
inline constexpr uint32_t kVMCIDoorbellVersion = 10 << 16 | 0;  // drivers before have no doorbells

enum VMCIRequest : unsigned {
    IOCTL_VMCI_VERSION = 1951,
    IOCTL_VMCI_INIT_CONTEXT = 1952,
    IOCTL_VMCI_QUEUEPAIR_SETVA = 1956,
    IOCTL_VMCI_NOTIFY = 1957,
    IOCTL_VMCI_NOTIFY_SIGNAL = 1958,
    IOCTL_VMCI_VERSION2 = 1959,
    IOCTL_VMCI_QUEUEPAIR_ALLOC = 1960,
    IOCTL_VMCI_QUEUEPAIR_DETACH = 1962,
    IOCTL_VMCI_DATAGRAM_SEND = 1963,
    IOCTL_VMCI_DATAGRAM_RECEIVE = 1964,
    IOCTL_VMCI_REQUEST_MAP = 1965,
    IOCTL_VMCI_REMOVE_MAP = 1966,
    IOCTL_VMCI_GET_CPT_STATE = 1969,
    IOCTL_VMCI_SET_CPT_STATE = 1970,
};

struct VMCIInitContextRecord {
    uint32_t contextId;  // in and out
    uint32_t flags;
};

struct VMCIDatagramRecord {
    uint64_t address;
    uint32_t size;
    int32_t result;
};

struct VMCIQueuePairSetVARecord {
    uint64_t handle;
    uint64_t address;  // 0 unmaps
    uint64_t numPages;
    uint32_t reserved;
    int32_t result;
};

struct VMCIMapRecord {
    uint32_t id;
    int32_t result;
};

struct VMCICheckpointStateRecord {
    uint64_t buffer;
    uint32_t kind;
    uint32_t size;
    int32_t result;
};

struct VMCINotifyRecord {
    uint64_t handle;
    uint16_t action;
    uint16_t link;  // 1 links a doorbell, 2 unlinks it, 0 rings it
    int32_t result;
};

struct VMCINotifySignalRecord {
    uint64_t handle;
    uint64_t value;
    uint64_t argument;
    uint64_t pointer;
    int32_t result;
};

// `result` fields are filled by the driver.
struct VMCIQueuePairAlloc {
    uint64_t handle;
    uint32_t peer;
    uint32_t flags;
    uint64_t produceSize;
    uint64_t consumeSize;
    uint64_t address;  // of the contiguous mapping of both queues
    uint64_t numPages;
    int32_t result;
};
struct VMCIQueuePairDetach {
    uint64_t handle;
    int32_t result;
};
