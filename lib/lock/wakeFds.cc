/*
 * Wakes a poller through an event descriptor, or through a pipe where Eventfd_Create fails. Equal
 * descriptors mark the first kind, which WakeFds_Close must close only once. Reads and writes
 * don't block, and ErrorOf takes their EAGAIN, from a descriptor that is empty or full, as
 * success.
 */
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
    VERIFY(WakeFds_TryOpen(&fds));
    return fds;
}

bool WakeFds_TryOpen(WakeFds* fds) {
    if (const int event = Eventfd_Create(0, 0); event != -1) {
        *fds = {.readFd = event, .writeFd = event};
    } else {
        int ends[2];
        if (pipe(ends) != 0) {
            return false;
        }
        *fds = {.readFd = ends[0], .writeFd = ends[1]};
        SetNonBlocking(fds->writeFd);
    }
    // For an event descriptor this covers writing too, both fields being the same descriptor.
    SetNonBlocking(fds->readFd);
    return true;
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
