#include "devices/heci/heciHost.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include "lib/file/fileIO.h"
#include "lib/misc/host/id.h"

namespace {

enum Request : unsigned long {
    REQUEST_CONNECT = 0xC00C4801,
    REQUEST_ENUMERATE = 0xC00C4820,
    REQUEST_PROPERTIES = 0xC00C4821,
};

struct [[gnu::packed]] Argument {
    uint32_t size;
    void* data;
};
static_assert(sizeof(Argument) == 12);

bool Ask(int fd, Request request, void* data, uint32_t size) {
    Argument argument = {size, data};
    const RootScope root;
    return ioctl(fd, request, &argument) >= 0;
}

}  // namespace

int HECIHost_Open() { return File_OpenPrivileged(kHECIHostPath, O_RDWR | O_NONBLOCK | O_CLOEXEC); }

bool HECIHost_Enumerate(int fd, HECIClientMap* clients) {
    return Ask(fd, REQUEST_ENUMERATE, clients, sizeof *clients);
}

bool HECIHost_GetProperties(int fd, uint8_t client, HECIClientProperties* properties) {
    *properties = {.protocol = {client}};
    return Ask(fd, REQUEST_PROPERTIES, properties, sizeof *properties);
}

bool HECIHost_Connect(int fd, const std::array<uint8_t, 16>& protocol) {
    std::array<uint8_t, 16> copy = protocol;
    return Ask(fd, REQUEST_CONNECT, copy.data(), copy.size());
}

ssize_t HECIHost_Read(int fd, void* buffer, size_t size) {
    return lseek(fd, 0, SEEK_SET) == -1 ? -1 : read(fd, buffer, size);
}

ssize_t HECIHost_Write(int fd, const void* buffer, size_t size) { return write(fd, buffer, size); }
