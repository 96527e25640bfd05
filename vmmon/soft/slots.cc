#include "vmmon/soft/slots.h"

#include <algorithm>
#include <cerrno>

#include "vmmon/soft/architecture.h"
#include "vmmon/soft/rules.h"

namespace soft {
namespace {

constexpr unsigned kWordBits = 64;

uint64_t StartOf(const Slot& slot) { return slot.Region().guest_phys_addr; }
uint64_t EndOf(const Slot& slot) { return StartOf(slot) + slot.Region().memory_size; }

// A slot's pages follow one another, there as well.
CodePages::Page* FindCodePages(const kvm_userspace_memory_region& region) {
    const auto* const first = reinterpret_cast<const uint8_t*>(region.userspace_addr);
    CodePages::Page* const page = CodePages::Find(first);
    return page != nullptr && CodePages::Find(first + region.memory_size - 1) ==
                                  page + region.memory_size / kPageSize - 1
               ? page
               : nullptr;
}

}  // namespace

Slot::Slot(const kvm_userspace_memory_region& region)
    : region_(region), codePages_(FindCodePages(region)) {
    if ((region.flags & KVM_MEM_LOG_DIRTY_PAGES) != 0) {
        written_.resize((region.memory_size / kPageSize + kWordBits - 1) / kWordBits);
    }
}

uint64_t Slot::PageOf(uint64_t physical) const {
    return (physical - region_.guest_phys_addr) / kPageSize;
}

uint8_t* Slot::HostAddress(uint64_t physical) const {
    return reinterpret_cast<uint8_t*>(region_.userspace_addr + physical - region_.guest_phys_addr);
}

bool Slot::IsLogged(uint64_t page) const {
    return written_.empty() ||
           (__atomic_load_n(&written_[page / kWordBits], __ATOMIC_RELAXED) >> page % kWordBits &
            1) != 0;
}

bool Slot::IsWriteNoted(uint64_t physical) const {
    const uint64_t page = PageOf(physical);
    return IsLogged(page) && (codePages_ == nullptr || codePages_[page].Get() == CodePages::kOpen);
}

void Slot::NoteWrite(uint64_t physical) {
    const uint64_t page = PageOf(physical);
    if (!IsLogged(page)) {
        __atomic_fetch_or(&written_[page / kWordBits], uint64_t{1} << page % kWordBits,
                          __ATOMIC_RELAXED);
    }
    if (codePages_ != nullptr) {
        codePages_[page].Open();
    }
}

bool Slot::TakeLog(uint64_t* bitmap) {
    std::ranges::copy(written_, bitmap);
    std::ranges::fill(written_, 0);
    return !written_.empty();
}

Slot* Slots::Find(uint64_t physical) {
    const auto slot = std::ranges::upper_bound(slots_, physical, {}, EndOf);
    return slot != slots_.end() && StartOf(*slot) <= physical ? &*slot : nullptr;
}

std::vector<Slot>::iterator Slots::FindNumber(uint32_t number) {
    return std::ranges::find(slots_, number, [](const Slot& slot) { return slot.Region().slot; });
}

int Slots::Set(const kvm_userspace_memory_region& wanted) {
    if (const int error = CheckRecord(wanted); error != 0) {
        return error;
    }
    const auto old = FindNumber(wanted.slot);
    const bool exists = old != slots_.end();
    if (wanted.memory_size == 0) {
        if (!exists) {
            return EINVAL;
        }
        slots_.erase(old);
        return 0;
    }
    // A slot can only move, or have its log turned on or off.
    if (exists && (old->Region().memory_size != wanted.memory_size ||
                   old->Region().userspace_addr != wanted.userspace_addr ||
                   ((old->Region().flags ^ wanted.flags) & KVM_MEM_READONLY) != 0)) {
        return EINVAL;
    }
    if (exists && StartOf(*old) == wanted.guest_phys_addr && old->Region().flags == wanted.flags) {
        return 0;
    }
    Slot slot(wanted);
    if (std::ranges::any_of(slots_, [&](const Slot& other) {
            return other.Region().slot != wanted.slot && StartOf(other) < EndOf(slot) &&
                   StartOf(slot) < EndOf(other);
        })) {
        return EEXIST;
    }
    if (exists) {
        slots_.erase(old);
    }
    const auto place = std::ranges::upper_bound(slots_, StartOf(slot), {}, StartOf);
    slots_.insert(place, std::move(slot));
    return 0;
}

uint64_t Slots::GuestMemoryBytes() const {
    uint64_t bytes = 0;
    for (const Slot& slot : slots_) {
        bytes += slot.HasCodePages() ? slot.Region().memory_size : 0;
    }
    return bytes;
}

int Slots::TakeLog(const kvm_dirty_log& log) {
    const auto slot = FindNumber(log.slot);
    return slot != slots_.end() && slot->TakeLog(static_cast<uint64_t*>(log.dirty_bitmap)) ? 0
                                                                                           : ENOENT;
}

}  // namespace soft
