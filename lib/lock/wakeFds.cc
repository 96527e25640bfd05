#include "lib/lock/wakeFds.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "lib/misc/host/eventfd.h"
#include "lib/panic/panic.h"

namespace {

void SetNonBlocking(int fd) { VERIFY(fcntl(fd, F_SETFL, fcntl(fd, F_GETFL) | O_NONBLOCK) == 0); }

int ErrorOf(bool done) { return done || errno == EAGAIN ? 0 : errno; }

}  // namespace

WakeFds WakeFds_Open() {
    WakeFds fds;
    fds.readFd = fds.writeFd = Eventfd_Create(0, 0);
    if (fds.readFd == -1) {
        int ends[2];
        VERIFY(pipe(ends) == 0);
        fds = {.readFd = ends[0], .writeFd = ends[1]};
        SetNonBlocking(fds.writeFd);
    }
    SetNonBlocking(fds.readFd);
    return fds;
}

void WakeFds_Close(const WakeFds& fds) {
    if (fds.writeFd != fds.readFd) {
        close(fds.writeFd);
    }
    close(fds.readFd);
}

int WakeFds_Wake(const WakeFds& fds) { return ErrorOf(Eventfd_Write(fds.writeFd, 1) == 0); }

int WakeFds_Drain(const WakeFds& fds) {
    char wakeUps[64];  // of a pipe; an event descriptor has one word
    return ErrorOf(read(fds.readFd, wakeUps, sizeof wakeUps) != -1);
}
