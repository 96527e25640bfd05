// The guest's memory: KVM's slots, and their logs of written pages.
#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "vmmon/codePages.h"
#include "vmmon/kvm.h"

namespace soft {

class Slot {
  public:
    explicit Slot(const kvm_userspace_memory_region& region);

    const kvm_userspace_memory_region& Region() const { return region_; }
    bool IsWritable() const { return (region_.flags & KVM_MEM_READONLY) == 0; }
    bool HasCodePages() const { return codePages_ != nullptr; }
    // These three take an address within the slot. Processors call them side by side.
    uint8_t* HostAddress(uint64_t physical) const;
    // Before a write: the page is in the log, and nobody watches its code any more. As long as both
    // hold, further writes needn't be noted.
    void NoteWrite(uint64_t physical);
    bool IsWriteNoted(uint64_t physical) const;

    // A bit for each page. False in a slot without a log.
    [[nodiscard]] bool TakeLog(uint64_t* bitmap);

  private:
    uint64_t PageOf(uint64_t physical) const;
    bool IsLogged(uint64_t page) const;  // true in a slot without a log

    kvm_userspace_memory_region region_;
    CodePages::Page* codePages_;     // null: they are never watched
    std::vector<uint64_t> written_;  // empty without a log
};

class Slots {
  public:
    Slot* Find(uint64_t physical);  // null: there is no memory

    // These return 0 or an error number. No processor may execute meanwhile, and all drop their
    // translations afterwards.
    int Set(const kvm_userspace_memory_region& wanted);
    int TakeLog(const kvm_dirty_log& log);
    // Without that of devices.
    uint64_t GuestMemoryBytes() const;

    // Held for a locked access that crosses a cache line. Hosts punish the real thing, so these
    // are atomic only among themselves.
    std::mutex splitLock;

  private:
    std::vector<Slot>::iterator FindNumber(uint32_t number);

    std::vector<Slot> slots_;  // by address
};

}  // namespace soft
