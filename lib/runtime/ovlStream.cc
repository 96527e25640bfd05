/*
 * Runs reads and writes that may have to wait, on a plain descriptor or an SSL socket.
 * OvlStream_Start tries at once; if the call would block, the operation is kept in its direction's
 * slot, and the caller repeats OvlStream_Continue until the result is no longer OVL_PENDING. This
 * relies on a non-blocking descriptor, since otherwise the system call itself waits.
 */
#include "lib/runtime/ovlStream.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <optional>

#include "lib/misc/host/fdUtil.h"
#include "lib/ssl/ssl.h"

namespace {

struct Operation {
    // Only the address is kept, so the caller's buffer has to stay valid while the operation is
    // pending.
    void* buffer;
    size_t length;
};

}  // namespace

struct OvlStream {
    int fd;
    SSLSock* socket;  // null for a plain descriptor
    // Indexed by OvlDirection: one read and one write can wait side by side.
    std::optional<Operation> pending[2];
};

namespace {

ssize_t Transfer(OvlStream* stream, OvlDirection direction, const Operation& operation) {
    if (stream->socket == nullptr) {
        return direction == OvlDirection::Read
                   ? read(stream->fd, operation.buffer, operation.length)
                   : write(stream->fd, operation.buffer, operation.length);
    }
    // The SSL calls take an int, so a longer request is shortened and `count` tells how much was
    // moved.
    const int length = static_cast<int>(std::min<size_t>(operation.length, INT_MAX));
    return direction == OvlDirection::Read
               ? SSL_SockRead(stream->socket, operation.buffer, length)
               : SSL_SockWrite(stream->socket, operation.buffer, length);
}

OvlResult Attempt(OvlStream* stream, OvlDirection direction, const Operation& operation,
                  size_t* count) {
    ssize_t moved;
    do {
        // A failing call that doesn't set errno would otherwise be judged by an older EAGAIN or
        // EINTR.
        errno = 0;
        moved = Transfer(stream, direction, operation);
    } while (moved < 0 && errno == EINTR);

    // A partial transfer is complete too; the caller starts another for the rest. Zero bytes are a
    // valid result for a write but mean the end for a read.
    if (moved > 0 || (moved == 0 && direction == OvlDirection::Write)) {
        *count = static_cast<size_t>(moved);
        return OVL_DONE;
    }
    if (moved == 0 ||
        (stream->socket != nullptr && SSL_SockGetLastError(stream->socket) == SSL_SOCK_CLOSED)) {
        return OVL_END_OF_STREAM;
    }
    if (errno == EAGAIN) {
        stream->pending[static_cast<int>(direction)] = operation;
        return OVL_PENDING;
    }
    return OVL_SYSTEM_ERROR;
}

}  // namespace

bool Ovl_Init() { return true; }
void Ovl_Exit() {}

OvlStream* OvlStream_Create(int fd) { return new OvlStream{fd, nullptr, {}}; }

OvlStream* OvlStream_Create(SSLSock* socket) {
    return new OvlStream{SSL_SockGetFd(socket), socket, {}};
}

// The stream owns what it was created on and closes it here.
void OvlStream_Destroy(OvlStream* stream) {
    if (stream->socket != nullptr) {
        SSL_SockClose(stream->socket);
    } else {
        close(stream->fd);
    }
    delete stream;
}

int OvlStream_GetEvent(const OvlStream* stream, OvlDirection) { return stream->fd; }

size_t OvlStream_CountReadable(const OvlStream* stream) {
    // Bytes that are already decrypted have left the descriptor, so asking it alone would miss
    // them.
    const int decrypted = stream->socket == nullptr ? 0 : SSL_SockPending(stream->socket);
    return static_cast<size_t>(std::max(decrypted, 0)) + FdUtil_CountReadable(stream->fd);
}

OvlResult OvlStream_Start(OvlStream* stream, OvlDirection direction, void* buffer, size_t length,
                          size_t* count) {
    if (stream->pending[static_cast<int>(direction)]) {
        return OVL_BUSY;
    }
    return Attempt(stream, direction, {buffer, length}, count);
}

OvlResult OvlStream_Continue(OvlStream* stream, OvlDirection direction, size_t* count) {
    std::optional<Operation>& pending = stream->pending[static_cast<int>(direction)];
    if (!pending) {
        return OVL_NOTHING_PENDING;
    }
    // Copied and cleared before the attempt, because Attempt fills the same slot again on EAGAIN;
    // clearing afterwards would lose the operation.
    const Operation operation = *pending;
    pending.reset();
    return Attempt(stream, direction, operation, count);
}
