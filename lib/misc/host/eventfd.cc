/*
 * Creates event descriptors by direct system calls, falling back to the older call on ENOSYS, and
 * turns the byte counts of read and write into 0 or -1.
 */
#include "lib/misc/host/eventfd.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

int Eventfd_Create(uint32_t initialValue, int flags) {
    const long fd = syscall(SYS_eventfd2, initialValue, flags);
    if (fd != -1 || errno != ENOSYS) {
        return static_cast<int>(fd);
    }
    // Sandboxes may know the older call only.
    if (flags != 0) {
        errno = EINVAL;
        return -1;
    }
    return static_cast<int>(syscall(SYS_eventfd, initialValue));
}

namespace {

int Complete(ssize_t transferred) {
    if (transferred == sizeof(uint64_t)) {
        return 0;
    }
    // A transfer of another length sets no errno, so it gets one here; after -1 the system call's
    // own stays.
    if (transferred != -1) {
        errno = EINVAL;
    }
    return -1;
}

}  // namespace

int Eventfd_Read(int fd, uint64_t* value) { return Complete(read(fd, value, sizeof *value)); }

int Eventfd_Write(int fd, uint64_t value) { return Complete(write(fd, &value, sizeof value)); }
