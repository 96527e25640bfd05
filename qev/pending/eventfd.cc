// Event descriptors, straight from the host, until lib/misc has its own.
#include <sys/eventfd.h>

#include "lib/misc/eventfd.h"
#include "qev/pending/pending.h"

PENDING int Eventfd_Create(uint32_t initialValue, int flags) {
    return eventfd(initialValue, flags);
}
PENDING int Eventfd_Read(int fd, uint64_t* value) { return eventfd_read(fd, value); }
PENDING int Eventfd_Write(int fd, uint64_t value) { return eventfd_write(fd, value); }
