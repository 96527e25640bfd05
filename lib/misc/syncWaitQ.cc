#include "lib/misc/syncWaitQ.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "lib/lock/lockRanks.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

namespace {

// Called with the error of every call that failed to make a descriptor.
void SyncWaitQPanicOnFdLimit(int error) {
    if (error == ENFILE) {
        Panic("%s: The system limit on the total number of open files has been reached.\n",
              __func__);
    }
    if (error == EMFILE) {
        Panic("%s: Too many file descriptors are in use by the process.\n", __func__);
    }
}

// ---- Anonymous queues ------------------------------------------------------------------------

bool OpenSignal(WakeFds* signal) {
    if (!WakeFds_TryOpen(signal)) {
        SyncWaitQPanicOnFdLimit(errno);
        return false;
    }
    return true;
}

int AddAnon(SyncWaitQ* queue) {
    int fd;
    {
        const ExclLockScope locked(queue->lock.get());
        queue->waiters = true;
        fd = fcntl(queue->signal.readFd, F_DUPFD_CLOEXEC, 0);
    }
    if (fd == -1) {
        SyncWaitQPanicOnFdLimit(errno);
    }
    return fd;
}

bool SyncWaitQWakeUpAnon(SyncWaitQ* queue) {
    WakeFds signal;
    if (!OpenSignal(&signal)) {
        queue->waiters = true;  // they wait for the next wake-up
        return false;
    }
    {
        const ExclLockScope locked(queue->lock.get());
        std::swap(queue->signal, signal);
    }
    const int error = WakeFds_Wake(signal);
    WakeFds_Close(signal);
    if (error != 0) {
        Log(signal.readFd == signal.writeFd ? "%s: eventfd_write failed, %s (%d)\n"
                                            : "%s: write to pipe failed, %s (%d)\n",
            __func__, Err_ErrnoToString(error), error);
    }
    return error == 0;
}

// ---- Named queues ----------------------------------------------------------------------------
//
// Adds and wake-ups of several processes run beside each other without a lock. Two rules keep every
// waiter from being forgotten:
//  - An Add notes the sequence before it sets `waiters`, and a wake-up advances the sequence after
//    it has cleared `waiters`. A wake-up that clears the flag of an Add therefore either finds its
//    FIFO, or the Add finds the sequence changed.
//  - Whoever removes a FIFO has woken those who have it open.

std::string FifoName(const SyncWaitQ* queue, uint64_t sequence) {
    return Str_AsprintfOrPanic("%s.%lx", queue->path.c_str(), sequence);
}

// None, with errno, on failure. Opened for both directions, a FIFO needs no peer, and writing to it
// raises no SIGPIPE. Any other file that somebody has put in its place is refused.
Descriptor OpenFifo(const std::string& name) {
    Descriptor fifo(Posix_Open(name, O_RDWR | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
    if (!fifo) {
        SyncWaitQPanicOnFdLimit(errno);
        return fifo;
    }
    struct stat status;
    if (fstat(fifo.Get(), &status) != 0 || !S_ISFIFO(status.st_mode)) {
        fifo.Reset();
        errno = EEXIST;
    }
    return fifo;
}

// Since nobody reads from the FIFO, it stays readable for all who have it open. Returns 0 or an
// error number.
int WakeAndRemoveFifo(const Descriptor& fifo, const std::string& name) {
    const int error = WakeFds_Wake({.readFd = fifo.Get(), .writeFd = fifo.Get()});
    if (error == 0) {
        Posix_Unlink(name);
    }
    return error;
}

int AddNamed(SyncWaitQ* queue) {
    const uint64_t sequence = queue->sequence;
    queue->waiters = true;
    const std::string name = FifoName(queue, sequence);
    Descriptor fifo;
    do {
        if (Posix_Mkfifo(name, 0600) != 0 && errno != EEXIST) {
            return -1;
        }
        fifo = OpenFifo(name);
    } while (!fifo && errno == ENOENT);  // a wake-up has just removed it
    if (fifo && queue->sequence != sequence && WakeAndRemoveFifo(fifo, name) != 0) {
        return -1;
    }
    return fifo.Take();
}

bool SyncWaitQWakeUpNamed(SyncWaitQ* queue) {
    const std::string name = FifoName(queue, queue->sequence++);
    const Descriptor fifo = OpenFifo(name);
    if (!fifo) {
        const int error = errno;
        if (error == ENOENT) {  // an Add is about to make it, or has removed it
            return true;
        }
        Log("%s: open failed, %s (%d)\n", __func__, Err_ErrnoToString(error), error);
        return false;
    }
    const int error = WakeAndRemoveFifo(fifo, name);
    if (error != 0) {
        Log("%s: write failed, %s (%d)\n", __func__, Err_ErrnoToString(error), error);
    }
    return error == 0;
}

}  // namespace

bool SyncWaitQ_Init(SyncWaitQ* queue, const std::string& path) {
    VERIFY(!queue->initialised);
    if (path.empty()) {
        if (!OpenSignal(&queue->signal)) {
            return false;
        }
        queue->lock.reset(MXUser_CreateExclLock("syncWaitQLock", kLeafRank));
    }
    queue->path = path;
    queue->sequence = 0;
    queue->waiters = false;
    queue->initialised = true;
    return true;
}

void SyncWaitQ_Destroy(SyncWaitQ* queue) {
    if (!std::exchange(queue->initialised, false)) {
        return;
    }
    if (queue->path.empty()) {
        WakeFds_Close(queue->signal);
        queue->lock.reset();
    } else {
        Posix_Unlink(FifoName(queue, queue->sequence));
        queue->path.clear();
    }
}

int SyncWaitQ_Add(SyncWaitQ* queue) {
    VERIFY(queue->initialised);
    return queue->path.empty() ? AddAnon(queue) : AddNamed(queue);
}

bool SyncWaitQ_Remove(SyncWaitQ* queue, int fd) { return close(fd) == 0 && queue->initialised; }

bool SyncWaitQ_WakeUp(SyncWaitQ* queue) {
    // An exchange and no plain load: what the caller queued before must be visible to a waiter
    // whose Add comes too late for this wake-up.
    if (!queue->waiters.exchange(false)) {
        return true;
    }
    return queue->path.empty() ? SyncWaitQWakeUpAnon(queue) : SyncWaitQWakeUpNamed(queue);
}
