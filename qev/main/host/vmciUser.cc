#include "qev/main/host/vmciUser.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>

#include "lib/file/fileIO.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/user/msg.h"
#include "vmmon/device.h"
#include "vmmon/vmciAbsent.h"

namespace {

constexpr const char* kDevicePath = "/dev/vmci";

int deviceFd = -1;
uint32_t deviceContextId = 0;  // while it is open
uint32_t driverVersion = 0;

int OpenHostDevice(const char* node) {
    const int fd = File_OpenPrivileged(node, O_RDWR | O_CLOEXEC);
    if (fd >= 0 || errno == EINTR) {
        return fd;
    }
    Log("VMCI: This host has no \"%s\": the machine reaches no other ones.\n", node);
    vmciDevice = &vmciAbsent;
    return vmciAbsent.open(node);
}
long RequestHostDevice(int fd, unsigned number, uintptr_t argument) {
    return ioctl(fd, number, argument);
}
void* MapHostDevice(int fd, size_t bytes, off_t offset) {
    return mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, fd, offset);
}
constexpr VMMonDeviceOps kHostDevice = {
    .open = OpenHostDevice,
    .request = RequestHostDevice,
    .map = MapHostDevice,
    .close = close,
};

// The record's result, or `failed` when the driver can't be asked.
template <typename Record>
int32_t Request(VMCIRequest number, Record* record, int32_t failed) {
    record->result = VMCI_FAILED;
    const bool asked =
        vmciDevice->request(deviceFd, number, reinterpret_cast<uintptr_t>(record)) >= 0;
    return asked ? record->result : failed;
}

template <typename Record>
int32_t LoggedRequest(const char* caller, VMCIRequest number, Record* record) {
    record->result = VMCI_FAILED;
    if (vmciDevice->request(deviceFd, number, reinterpret_cast<uintptr_t>(record)) < 0) {
        Log("%s failed.\n", caller);
        return VMCI_FAILED;
    }
    return record->result;
}

bool CheckVersion(int fd) {
    uint32_t own = kVMCIVersion;
    long version = vmciDevice->request(fd, IOCTL_VMCI_VERSION2, reinterpret_cast<uintptr_t>(&own));
    if (version == -1) {
        version = vmciDevice->request(fd, IOCTL_VMCI_VERSION, 0);
    }
    if (version == -1) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vmciLinux.noVersion)Could not get vmci driver version: %s.\n",
            Err_LastErrnoString());
        return false;
    }
    driverVersion = static_cast<uint32_t>(version);
    if (driverVersion < kVMCIVersion) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vmciLinux.badVersion)Version mismatch with vmci driver: expecting %d.%d, "
            "got %d.%d.\n",
            static_cast<int>(kVMCIVersion >> 16), static_cast<int>(kVMCIVersion & 0xffff),
            static_cast<int>(driverVersion >> 16), static_cast<int>(driverVersion & 0xffff));
        return false;
    }
    return true;
}

bool InitContext(int fd, uint32_t* contextId, uint32_t flags) {
    VMCIInitContextRecord record = {*contextId, flags};
    if (vmciDevice->request(fd, IOCTL_VMCI_INIT_CONTEXT, reinterpret_cast<uintptr_t>(&record)) ==
        0) {
        *contextId = record.contextId;
        return true;
    }
    const int error = errno;
    Log("%s: failed to initialize VMCI = %d\n", "VMMon_VMCIInit", error);
    if (error == EEXIST) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vmciLinux.dupEntry)Given VMCI context id %u is in use by another VM.\n"
            "Please choose another context id or remove the \"vmci0.id\" line from your config "
            "file to get a dynamically generated context id.\n",
            *contextId);
    }
    return false;
}

}  // namespace

const VMMonDeviceOps* vmciDevice = &kHostDevice;

int VMMon_VMCIInit(uint32_t* contextId, uint32_t flags) {
    if (deviceFd >= 0) {
        *contextId = deviceContextId;
        return deviceFd;
    }
    int fd;
    do {
        fd = vmciDevice->open(kDevicePath);
    } while (fd < 0 && errno == EINTR);
    if (fd < 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vmciLinux.openAccessDenied)Failed to open device \"%s\": %s\nPlease make "
            "sure that the kernel module 'vmci' is loaded.\n",
            kDevicePath, Err_LastErrnoString());
        return -1;
    }
    if (!CheckVersion(fd) || !InitContext(fd, contextId, flags)) {
        vmciDevice->close(fd);
        return -1;
    }
    deviceFd = fd;
    deviceContextId = *contextId;
    return fd;
}

void VMMon_VMCIExit() {
    if (deviceFd >= 0) {
        vmciDevice->close(deviceFd);
        deviceFd = -1;
    }
}

int32_t VMCIDatagramSend(const VMCIDatagram* datagram) {
    VMCIDatagramRecord record = {
        .address = reinterpret_cast<uintptr_t>(datagram),
        .size = static_cast<uint32_t>(datagram->payloadSize + sizeof(VMCIDatagram))};
    return Request(IOCTL_VMCI_DATAGRAM_SEND, &record, VMCI_UNAVAILABLE);
}

int32_t VMCIDatagramReceive(void* buffer, uint32_t size) {
    VMCIDatagramRecord record = {.address = reinterpret_cast<uintptr_t>(buffer), .size = size};
    return Request(IOCTL_VMCI_DATAGRAM_RECEIVE, &record, VMCI_UNAVAILABLE);
}

int32_t VMMon_VMCIQueuePairAlloc(VMCIQueuePairAlloc* record) {
    return LoggedRequest(__func__, IOCTL_VMCI_QUEUEPAIR_ALLOC, record);
}

int32_t VMMon_VMCIQueuePairMap(uint64_t handle, void* address, uint64_t numPages) {
    VMCIQueuePairSetVARecord record = {
        .handle = handle, .address = reinterpret_cast<uintptr_t>(address), .numPages = numPages};
    return LoggedRequest(__func__, IOCTL_VMCI_QUEUEPAIR_SETVA, &record);
}

int32_t VMMon_VMCIQueuePairUnmap(uint64_t handle) {
    VMCIQueuePairSetVARecord record = {.handle = handle};
    return LoggedRequest(__func__, IOCTL_VMCI_QUEUEPAIR_SETVA, &record);
}

int32_t VMMon_VMCIQueuePairDetach(VMCIQueuePairDetach* record) {
    return LoggedRequest(__func__, IOCTL_VMCI_QUEUEPAIR_DETACH, record);
}

int32_t VMMon_VMCIRequestMap(uint32_t id) {
    VMCIMapRecord record = {.id = id};
    return LoggedRequest(__func__, IOCTL_VMCI_REQUEST_MAP, &record);
}

int32_t VMMon_VMCIRemoveMap(uint32_t id) {
    VMCIMapRecord record = {.id = id};
    return LoggedRequest(__func__, IOCTL_VMCI_REMOVE_MAP, &record);
}

int32_t VMMon_VMCIGetCheckpointState(uint32_t kind, uint32_t* size, void* buffer) {
    VMCICheckpointStateRecord record = {
        .buffer = reinterpret_cast<uintptr_t>(buffer), .kind = kind, .size = *size};
    const int32_t result = LoggedRequest(__func__, IOCTL_VMCI_GET_CPT_STATE, &record);
    if (result == 0 || result == VMCI_NO_MEMORY_FOR_RESULT) {
        *size = record.size;
    }
    return result;
}

int32_t VMMon_VMCISetCheckpointState(uint32_t kind, uint32_t size, const void* buffer) {
    VMCICheckpointStateRecord record = {
        .buffer = reinterpret_cast<uintptr_t>(buffer), .kind = kind, .size = size};
    return LoggedRequest(__func__, IOCTL_VMCI_SET_CPT_STATE, &record);
}

int32_t VMCINotify(uint64_t handle, bool flag) {
    if (driverVersion < kVMCIDoorbellVersion) {
        return VMCI_UNAVAILABLE;
    }
    VMCINotifyRecord record = {.handle = handle, .action = flag};
    return Request(IOCTL_VMCI_NOTIFY, &record, VMCI_FAILED);
}

int32_t VMCINotifyResource(uint64_t handle, bool enable) {
    if (driverVersion < kVMCIDoorbellVersion) {
        return VMCI_UNAVAILABLE;
    }
    VMCINotifyRecord record = {
        .handle = handle, .action = 1, .link = static_cast<uint16_t>(enable ? 1 : 2)};
    return Request(IOCTL_VMCI_NOTIFY, &record, VMCI_FAILED);
}

int32_t VMCINotifySignal(uint64_t handle, uint64_t* value, uint64_t argument, uint64_t* pointer) {
    if (driverVersion < kVMCIDoorbellVersion) {
        *value = 0;
        *pointer = 0;
        return 0;
    }
    VMCINotifySignalRecord record = {
        .handle = handle, .value = *value, .argument = argument, .pointer = *pointer};
    const int32_t result = Request(IOCTL_VMCI_NOTIFY_SIGNAL, &record, VMCI_FAILED);
    *value = record.value;
    *pointer = record.pointer;
    return result;
}
