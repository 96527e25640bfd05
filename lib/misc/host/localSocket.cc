#include "lib/misc/host/localSocket.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>

#include "lib/misc/descriptor.h"

void LocalSocket_RemoveStale(const std::string& path) {
    sockaddr_un address = {.sun_family = AF_UNIX};
    struct stat status;
    if (path.size() >= sizeof address.sun_path || lstat(path.c_str(), &status) != 0 ||
        !S_ISSOCK(status.st_mode)) {
        return;
    }
    path.copy(address.sun_path, path.size());
    // A datagram socket can't connect to a stream socket: the error tells whether anybody has that,
    // and its owner sees nothing. Sandboxes that don't tell these errors apart need the second.
    for (const int type : {SOCK_DGRAM, SOCK_STREAM}) {
        const Descriptor probe(socket(AF_UNIX, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
        if (connect(probe.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) ==
                0 ||
            errno != ECONNREFUSED) {
            return;
        }
    }
    unlink(path.c_str());
}

ucred LocalSocket_GetPeer(int fd) {
    ucred peer = {.pid = 0, .uid = UINT32_MAX, .gid = UINT32_MAX};
    socklen_t size = sizeof peer;
    getsockopt(fd, SOL_SOCKET, SO_PEERCRED, &peer, &size);
    return peer;
}
