/*
 * Talks to the host's ACPI daemon over a local stream socket and turns its lines into events.
 * Connect opens the socket and makes it non-blocking; after that Next hands out one event a call,
 * and has Receive fetch more bytes only when received_ holds no complete line. Lines that came
 * before the daemon ended are still handed out afterwards.
 */
#include "lib/hostPower/acpid.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/id.h"

namespace {

int ConnectTo(int fd, const std::string& name) {
    sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
    memcpy(address.sun_path, name.data(), name.size());
    const auto connectNow = [&] {
        return connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    };
    // Root is held for this one connect; a socket of another name is reached with the rights in
    // force.
    if (name == kAcpidDefaultSocket) {
        const RootScope root;
        return connectNow();
    }
    return connectNow();
}

}  // namespace

bool Acpid::Connect(const std::string& socketName) {
    const std::string function = user_ + "AcpidConnect";
    const char* self = function.c_str();
    if (socketName.size() > sizeof sockaddr_un::sun_path) {
        Warning("%s: socket name issue\n", self);
        return false;
    }
    Descriptor fd(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!fd) {
        Warning("%s: socket creation failed (%s)\n", self, Err_LastErrnoString());
        return false;
    }
    if (ConnectTo(fd.Get(), socketName) != 0) {
        Log("%s: couldn't connect to acpid at %s (%s)\n", self, socketName.c_str(),
            Err_LastErrnoString());
        return false;
    }
    // Set only after connecting, so that connect itself can't return unfinished. Receive relies on
    // it to stop with EAGAIN.
    if (fcntl(fd.Get(), F_SETFL, O_NONBLOCK) != 0) {
        Warning("%s: couldn't set socket flags (%s)\n", self, Err_LastErrnoString());
        return false;
    }
    socket_ = std::move(fd);
    return true;
}

void Acpid::Receive() {
    char buffer[1024];
    while (socket_) {
        const ssize_t length = recv(socket_.Get(), buffer, sizeof buffer, 0);
        if (length > 0) {
            received_.append(buffer, static_cast<size_t>(length));
        } else if (length < 0 && errno == EINTR) {
            continue;
        } else if (length < 0 && errno == EAGAIN) {
            return;
        } else {
            // Zero bytes mean that the daemon closed the connection.
            socket_.Reset();
        }
    }
}

std::optional<AcpidEvent> Acpid::Next() {
    if (received_.find('\n') == std::string::npos) {
        Receive();
    }
    for (size_t end; (end = received_.find('\n')) != std::string::npos;) {
        const std::string line = received_.substr(0, end);
        received_.erase(0, end + 1);
        char deviceClass[64];
        char device[16];
        unsigned long type;
        unsigned long data;
        // "battery BAT0 00000080 00000001" yields all four. "button/lid LID open" stops at two and
        // "close" at three, its c being a hexadecimal digit, so both reach the comparison below.
        if (sscanf(line.c_str(), "%63s %15s %lx %lx", deviceClass, device, &type, &data) == 4) {
            return AcpidEvent{deviceClass, type};
        }
        if (line == "button/lid LID open" || line == "button/lid LID close") {
            return AcpidEvent{"button/lid", ACPID_STATUS_CHANGED};
        }
        if (!toldBadFormat_) {
            toldBadFormat_ = true;
            Log("%s: acpid message had bad format\n", (user_ + "AcpidParseMessage").c_str());
        }
    }
    return {};
}
