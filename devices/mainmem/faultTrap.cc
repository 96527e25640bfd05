// The trap over userfaultfd.
#include "devices/mainmem/faultTrap.h"

#include <fcntl.h>
#include <linux/userfaultfd.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/syscall.h>

#include <algorithm>
#include <cerrno>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/eventfd.h"
#include "lib/misc/host/id.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"

namespace {

// Catches a process's own faults in a range of guest memory through userfaultfd, either on missing
// pages or on writes to protected ones. Start registers the range and launches a thread, Serve,
// which turns each fault into a page number and calls the handler while the faulting thread
// sleeps. That thread goes on once the page is settled by Supply, SupplyZeros or Unprotect. The
// destructor stops the thread first and then lifts the registration.
constexpr int kDescriptorFlags = O_CLOEXEC | O_NONBLOCK;

// The system call is for privileged processes; the device is for whoever may open it.
int OpenFaultDescriptor() {
    const RootScope root;
    const auto faults = static_cast<int>(syscall(SYS_userfaultfd, kDescriptorFlags));
    // The device is tried for a lack of permission alone; another error, such as a kernel without
    // the call, goes straight back to the caller. The root scope lasts to the end, so it covers
    // opening the device too.
    if (faults >= 0 || errno != EPERM) {
        return faults;
    }
    const Descriptor device(open("/dev/userfaultfd", O_RDWR | O_CLOEXEC));
    return device ? ioctl(device.Get(), USERFAULTFD_IOC_NEW, kDescriptorFlags) : -1;
}

int Ask(const Descriptor& faults, unsigned long request, void* argument) {
    return ioctl(faults.Get(), request, argument) == 0 ? 0 : errno;
}

}  // namespace

std::unique_ptr<MainMemFaultTrap> MainMemFaultTrap::Create(Kind kind, std::span<uint8_t> memory,
                                                           Handler handler) {
    std::unique_ptr<MainMemFaultTrap> trap(new MainMemFaultTrap(memory.data(), handler));
    // On failure the half-started trap is destroyed here. Its destructor goes by threadRuns_ and
    // bytes_ to see how far Start came.
    if (const int error = trap->Start(kind, memory.size())) {
        Log("MainMem: Faults in guest memory can't be trapped, '%s' (%d).\n",
            Err_ErrnoToString(error), error);
        return nullptr;
    }
    return trap;
}

int MainMemFaultTrap::Start(Kind kind, uint64_t bytes) {
    faults_.Reset(OpenFaultDescriptor());
    if (!faults_) {
        return errno;
    }
    const bool missing = kind == Kind::Missing;
    // The memory is a shared mapping, for which the kernel has separate features. It refuses the
    // request if it lacks the one asked for, so an old kernel fails here and not at the first
    // fault.
    uffdio_api api = {
        .api = UFFD_API,
        .features =
            missing ? uint64_t{UFFD_FEATURE_MISSING_SHMEM} : UFFD_FEATURE_WP_HUGETLBFS_SHMEM,
    };
    uffdio_register range = {
        .range = {AddressOf(0), bytes},
        .mode = missing ? UFFDIO_REGISTER_MODE_MISSING : UFFDIO_REGISTER_MODE_WP,
    };
    // The kernel accepts no other request before UFFDIO_API, so the order matters. The second is
    // skipped if the first fails, which leaves errno as the first set it.
    if (Ask(faults_, UFFDIO_API, &api) != 0 || Ask(faults_, UFFDIO_REGISTER, &range) != 0) {
        return errno;
    }
    if (missing) {
        // Before Linux 6.4, the host may make a large page out of a few small ones, with zeros in
        // the place of those that are still missing.
        madvise(base_, bytes, MADV_NOHUGEPAGE);
    }
    stop_.Reset(Eventfd_Create(0, EFD_CLOEXEC));
    if (!stop_) {
        return errno;
    }
    // From here on the destructor lifts the registration piece by piece; with bytes_ still zero it
    // skips that.
    bytes_ = bytes;
    threadRuns_ = VThread_CreateThread(Serve, this, "vmem", &thread_);
    return threadRuns_ ? 0 : EAGAIN;
}

MainMemFaultTrap::~MainMemFaultTrap() {
    if (threadRuns_) {
        // Makes stop_ readable, which ends the loop in Serve.
        VERIFY(Eventfd_Write(stop_.Get(), 1) == 0);
        VThread_DestroyThread(thread_);
    }
    // Closing the descriptor isn't enough while a forked child still has a copy of it.
    if (bytes_ != 0) {
        // All faults of the process wait while the host changes the entries of a range.
        constexpr uint64_t kPieceBytes = 32 << 20;
        // A range of 100 MiB goes in pieces of 32, 32, 32 and 4 MiB, and other faults get their
        // turn in between.
        for (uint64_t done = 0; done < bytes_; done += kPieceBytes) {
            uffdio_range piece = {AddressOf(0) + done, std::min(kPieceBytes, bytes_ - done)};
            Ask(faults_, UFFDIO_UNREGISTER, &piece);
        }
        uffdio_range range = {AddressOf(0), bytes_};
        // Threads that still sleep on a fault try their access again and now find ordinary memory.
        Ask(faults_, UFFDIO_WAKE, &range);
        madvise(base_, bytes_, MADV_HUGEPAGE);  // as the paging file has it
    }
}

void MainMemFaultTrap::Serve(void* data) {
    auto* const trap = static_cast<MainMemFaultTrap*>(data);
    pollfd sources[] = {{.fd = trap->faults_.Get(), .events = POLLIN},
                        {.fd = trap->stop_.Get(), .events = POLLIN}};
    // An interrupted poll leaves revents unset, so the loop goes round again without looking at
    // them.
    while (poll(sources, std::size(sources), -1) < 0 || sources[1].revents == 0) {
        uffd_msg message;
        // The descriptor doesn't block, so when there is nothing to read this fails and the loop
        // returns to poll, where it can also notice the stop.
        if (read(trap->faults_.Get(), &message, sizeof message) == sizeof message &&
            message.event == UFFD_EVENT_PAGEFAULT) {
            trap->handler_(trap, (message.arg.pagefault.address - trap->AddressOf(0)) / kPageSize);
        }
    }
}

uint64_t MainMemFaultTrap::AddressOf(uint64_t page) const {
    return reinterpret_cast<uintptr_t>(base_) + page * kPageSize;
}

int MainMemFaultTrap::Supply(uint64_t firstPage, std::span<const uint8_t> contents) {
    uffdio_copy copy = {
        .dst = AddressOf(firstPage),
        .src = reinterpret_cast<uintptr_t>(contents.data()),
        .len = contents.size(),
    };
    int error;
    while ((error = Ask(faults_, UFFDIO_COPY, &copy)) == EAGAIN) {  // after a part of it
        // The field holds the bytes copied, or a negative error if there were none. After 5 of 16
        // pages, the next round starts at the sixth and asks for 11.
        const uint64_t done = copy.copy > 0 ? static_cast<uint64_t>(copy.copy) : 0;
        copy = {.dst = copy.dst + done, .src = copy.src + done, .len = copy.len - done};
    }
    return error;
}

// Pages that are already there keep their contents. With the second of four present, the first
// round fills one page, the next meets EEXIST and steps over one, and the third fills the last
// two.
int MainMemFaultTrap::SupplyZeros(uint64_t firstPage, uint64_t numPages) {
    const uint64_t end = AddressOf(firstPage + numPages);
    for (uint64_t next = AddressOf(firstPage); next < end;) {
        uffdio_zeropage zeros = {.range = {next, end - next}};
        const int error = Ask(faults_, UFFDIO_ZEROPAGE, &zeros);
        if (error != 0 && error != EEXIST && error != EAGAIN) {
            return error;
        }
        if (zeros.zeropage > 0) {
            next += static_cast<uint64_t>(zeros.zeropage);
        } else if (error == EEXIST) {
            next += kPageSize;
        }
    }
    // Filling a page wakes those who wait for it, but stepping over one doesn't, so they are woken
    // here.
    uffdio_range range = {AddressOf(firstPage), numPages * kPageSize};
    return Ask(faults_, UFFDIO_WAKE, &range);
}

int MainMemFaultTrap::SetProtection(uint64_t firstPage, uint64_t numPages, uint64_t mode) {
    uffdio_writeprotect protection = {.range = {AddressOf(firstPage), numPages * kPageSize},
                                      .mode = mode};
    int error;
    // Asks for the whole range again, which is harmless since setting the same protection twice
    // changes nothing.
    while ((error = Ask(faults_, UFFDIO_WRITEPROTECT, &protection)) == EAGAIN) {
    }
    return error;
}

int MainMemFaultTrap::Protect(uint64_t firstPage, uint64_t numPages) {
    return SetProtection(firstPage, numPages, UFFDIO_WRITEPROTECT_MODE_WP);
}

int MainMemFaultTrap::Unprotect(uint64_t firstPage, uint64_t numPages) {
    // Mode 0 lifts the protection and also wakes the threads whose writes were held up.
    return SetProtection(firstPage, numPages, 0);
}
