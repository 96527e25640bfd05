/*
 * Moves bytes through descriptors and connects sockets within a time limit. The timeout becomes
 * one deadline at the start, and Wait polls against it, so repeated waits in Fully share the time
 * instead of starting it anew. The reason for a failure travels in errno, which is why it is set
 * or kept with care on each way out.
 */
#include "lib/misc/host/fdUtil.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>

#include "lib/misc/host/hostinfo.h"

namespace {

uint64_t Deadline(int timeoutMs) {
    // A negative timeout counts as 0, not as forever as in poll. The widening comes before the
    // multiplication, which would overflow an int from 2148 ms on.
    return Hostinfo_MonotonicTimeNS() + static_cast<uint64_t>(std::max(timeoutMs, 0)) * 1'000'000;
}

bool Wait(int fd, short event, uint64_t deadlineNs) {
    for (;;) {
        const uint64_t now = Hostinfo_MonotonicTimeNS();
        const uint64_t leftNs = now < deadlineNs ? deadlineNs - now : 0;
        pollfd polled = {fd, event, 0};
        // Rounds up, so that 1 ns left waits 1 ms instead of spinning with 0. With no time left,
        // poll still looks once, and a descriptor that is ready counts.
        const int ready = poll(&polled, 1, static_cast<int>((leftNs + 999'999) / 1'000'000));
        if (ready > 0) {
            // POLLHUP isn't among the errors, so that a read can still fetch the remaining data
            // and see the end of the stream.
            if ((polled.revents & (POLLERR | POLLNVAL)) != 0) {
                errno = (polled.revents & POLLNVAL) != 0 ? EBADF : EIO;
                return false;
            }
            return true;
        }
        if (ready < 0 && errno != EINTR) {
            return false;
        }
        if (leftNs == 0) {
            errno = ETIMEDOUT;
            return false;
        }
    }
}

template <typename Step>
bool Fully(int fd, short event, size_t length, size_t* done, int timeoutMs, Step step) {
    const uint64_t deadlineNs = Deadline(timeoutMs);
    size_t moved = 0;
    // With a length of 0 there is no wait at all, and the result is true.
    while (moved < length && Wait(fd, event, deadlineNs)) {
        const ssize_t result = step(moved);
        if (result > 0) {
            moved += static_cast<size_t>(result);
        } else if (result == 0) {
            errno = 0;
            // The end of the stream has no error of its own; an errno of 0 sets it apart from a
            // failure.
            break;
        } else if (errno != EINTR && errno != EAGAIN) {
            // After EINTR or EAGAIN the loop waits again, still for the same deadline.
            break;
        }
    }
    if (done != nullptr) {
        *done = moved;
    }
    return moved == length;
}

}  // namespace

bool FdUtil_WaitReadable(int fd, int timeoutMs) { return Wait(fd, POLLIN, Deadline(timeoutMs)); }
bool FdUtil_WaitWritable(int fd, int timeoutMs) { return Wait(fd, POLLOUT, Deadline(timeoutMs)); }

bool FdUtil_ReadFully(int fd, void* buffer, size_t length, size_t* done, int timeoutMs) {
    return Fully(fd, POLLIN, length, done, timeoutMs, [&](size_t moved) {
        return read(fd, static_cast<char*>(buffer) + moved, length - moved);
    });
}

bool FdUtil_WriteFully(int fd, const void* data, size_t length, size_t* done, int timeoutMs) {
    return Fully(fd, POLLOUT, length, done, timeoutMs, [&](size_t moved) {
        return write(fd, static_cast<const char*>(data) + moved, length - moved);
    });
}

size_t FdUtil_CountReadable(int fd) {
    int count = 0;
    return ioctl(fd, FIONREAD, &count) == 0 ? static_cast<size_t>(std::max(count, 0)) : 0;
}

bool FdUtil_SetNonBlocking(int fd) {
    const int flags = fcntl(fd, F_GETFL);
    return flags != -1 && fcntl(fd, F_SETFL, flags | O_NONBLOCK) == 0;
}

bool FdUtil_Connect(int socket, const sockaddr* address, socklen_t length, int timeoutMs) {
    if (connect(socket, address, length) == 0) {
        return true;
    }
    if (errno != EINPROGRESS) {
        return false;
    }
    const int waitError = FdUtil_WaitWritable(socket, timeoutMs) ? 0 : errno;
    // After a timeout the connection is still being made, and ETIMEDOUT is the answer. Otherwise
    // the socket's own error, such as ECONNREFUSED, replaces the general EIO from Wait.
    if (waitError != ETIMEDOUT) {
        int error = 0;  // says more than that the socket has one
        socklen_t size = sizeof error;
        if (getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error != 0) {
            errno = error;
            return false;
        }
    }
    // getsockopt may have changed errno, so the wait's result is put back.
    errno = waitError;
    return waitError == 0;
}
