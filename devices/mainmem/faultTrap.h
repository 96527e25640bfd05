// Stopping whoever touches certain pages of main memory, until they have been dealt with.
//
// The guest reaches its memory through the process's own mapping, without asking. So that it can
// run while its memory is being restored or saved, the host's kernel reports its faults to a thread
// of the process (userfaultfd). That works for memory of the host, not for files on a disk, and
// only where the process is allowed to see the faults of the kernel, in which KVM runs the guest.
//
// A trap is made and destroyed on the main thread; its other calls may be made on any.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "lib/misc/descriptor.h"
#include "lib/thread/vthread.h"

class MainMemFaultTrap {
  public:
    enum class Kind {
        Missing,  // every access to a page that the memory doesn't hold yet
        Write,    // writes to pages that have been protected
    };
    // Runs on the trap's thread, and ends with Supply, SupplyZeros or Unprotect for the page. It
    // must not need a lock that is held while guest memory is touched.
    using Handler = void (*)(MainMemFaultTrap* trap, uint64_t page);

    // Null, with a line in the log, where the host doesn't offer it.
    static std::unique_ptr<MainMemFaultTrap> Create(Kind kind, std::span<uint8_t> memory,
                                                    Handler handler);
    // Lets everybody go on. Missing pages are zeros from then on.
    ~MainMemFaultTrap();

    // These wake who waits for the pages. They answer 0 or an error number.

    // Fills missing pages; nobody sees a page before it is whole.
    [[nodiscard]] int Supply(uint64_t firstPage, std::span<const uint8_t> contents);
    // Leaves the pages alone that are there already.
    [[nodiscard]] int SupplyZeros(uint64_t firstPage, uint64_t numPages);
    [[nodiscard]] int Protect(uint64_t firstPage, uint64_t numPages);
    [[nodiscard]] int Unprotect(uint64_t firstPage, uint64_t numPages);

  private:
    MainMemFaultTrap(uint8_t* base, Handler handler) : base_(base), handler_(handler) {}
    int Start(Kind kind, uint64_t bytes);
    static void Serve(void* trap);
    uint64_t AddressOf(uint64_t page) const;
    int SetProtection(uint64_t firstPage, uint64_t numPages, uint64_t mode);

    uint8_t* const base_;
    const Handler handler_;
    uint64_t bytes_ = 0;  // that are trapped
    Descriptor faults_;
    Descriptor stop_;
    bool threadRuns_ = false;
    VThreadID thread_ = {};
};
