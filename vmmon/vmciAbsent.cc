/*
 * Answers the device's requests within the process, without a driver. Callers reach the functions
 * through the table at the end. A refusal takes one of two forms: for known requests the call
 * itself succeeds and the record's `result` holds the error, while unknown requests and mappings
 * fail like system calls, with `errno` set.
 */
#include "vmmon/vmciAbsent.h"

#include <sys/eventfd.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>

#include "vmmon/vmciRequests.h"

namespace {

constexpr int32_t kUnreachable = -10, kNoMoreDatagrams = -6;

// A descriptor that never becomes readable.
int Open(const char*) { return eventfd(0, EFD_CLOEXEC); }

// `Record` must be the type that belongs to the request, since `result` lies at different offsets:
// 12 in a datagram's record, 8 in a detach record.
template <typename Record>
long Answer(uintptr_t argument, int32_t result) {
    reinterpret_cast<Record*>(argument)->result = result;
    return 0;
}

long Request(int, unsigned number, uintptr_t argument) {
    switch (number) {
        case IOCTL_VMCI_VERSION:
        case IOCTL_VMCI_VERSION2:
            return kVMCIVersion;
        case IOCTL_VMCI_INIT_CONTEXT:
            // The record stays as it is, so the caller finds the context id it asked for.
            return 0;
        case IOCTL_VMCI_DATAGRAM_SEND:
            return Answer<VMCIDatagramRecord>(argument, kUnreachable);
        case IOCTL_VMCI_DATAGRAM_RECEIVE:
            return Answer<VMCIDatagramRecord>(argument, kNoMoreDatagrams);
        case IOCTL_VMCI_NOTIFY: {
            // Doorbells can be linked, but nobody rings them.
            const bool rings = reinterpret_cast<VMCINotifyRecord*>(argument)->link == 0;
            return Answer<VMCINotifyRecord>(argument, rings ? kUnreachable : 0);
        }
        case IOCTL_VMCI_NOTIFY_SIGNAL:
            reinterpret_cast<VMCINotifySignalRecord*>(argument)->value = 0;
            return Answer<VMCINotifySignalRecord>(argument, 0);
        case IOCTL_VMCI_QUEUEPAIR_ALLOC:
            return Answer<VMCIQueuePairAlloc>(argument, kUnreachable);
        case IOCTL_VMCI_QUEUEPAIR_DETACH:
            return Answer<VMCIQueuePairDetach>(argument, kUnreachable);
        case IOCTL_VMCI_QUEUEPAIR_SETVA:
            return Answer<VMCIQueuePairSetVARecord>(argument, kUnreachable);
        case IOCTL_VMCI_GET_CPT_STATE:
            // A size of 0 says that there is no state to save.
            reinterpret_cast<VMCICheckpointStateRecord*>(argument)->size = 0;
            return Answer<VMCICheckpointStateRecord>(argument, 0);
        case IOCTL_VMCI_SET_CPT_STATE:
            return Answer<VMCICheckpointStateRecord>(argument, 0);
        // The two map requests end here, too.
        default:
            errno = ENOTTY;
            return -1;
    }
}

void* Map(int, size_t, off_t) {
    errno = ENODEV;
    return MAP_FAILED;
}

}  // namespace

// The descriptor is a real one, so the system's `close` will do.
const VMMonDeviceOps vmciAbsent = {.open = Open, .request = Request, .map = Map, .close = close};
