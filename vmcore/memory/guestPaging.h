// Guest-linear addresses into guest-physical ones, through the guest's page tables, for whoever
// looks at a guest from outside.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

struct GuestPagingState {
    uint64_t cr0 = 0;
    uint64_t cr3 = 0;
    uint64_t cr4 = 0;
    uint64_t efer = 0;
};

struct GuestTranslation {
    uint64_t physicalAddress;
    // What the tables allow. Nobody is stopped by it here.
    bool writable;
    bool user;
    bool executable;
};

// Reads an entry of 4 or 8 bytes; nothing where there is no memory.
using GuestEntryReader =
    std::function<std::optional<uint64_t>(uint64_t physicalAddress, int bytes)>;

// Nothing if the address isn't mapped, or isn't canonical. Any thread; the guest may change its
// tables meanwhile.
std::optional<GuestTranslation> GuestPaging_Translate(const GuestPagingState& state,
                                                      uint64_t linearAddress,
                                                      const GuestEntryReader& readEntry);
