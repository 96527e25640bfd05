#include "vmcore/memory/guestPaging.h"

#include <span>

namespace {

constexpr uint64_t kCR0Paging = uint64_t{1} << 31;
constexpr uint64_t kCR4LargePages = 1 << 4;
constexpr uint64_t kCR4PAE = 1 << 5;
constexpr uint64_t kEFERLongModeActive = 1 << 10;

constexpr uint64_t kPresent = 1 << 0;
constexpr uint64_t kWritable = 1 << 1;
constexpr uint64_t kUser = 1 << 2;
constexpr uint64_t kLargePage = 1 << 7;
constexpr uint64_t kNoExecute = uint64_t{1} << 63;

constexpr uint64_t kAddressBits = 0x000ffffffffff000;  // of an entry of 8 bytes

// A level of the tables, from the top.
struct Level {
    int shift;  // the lowest address bit of its index
    int indexBits;
    bool mayBePage;  // an entry may map a large page
    bool hasRights;  // its entries have the bits of what is allowed
};
constexpr Level kLongMode[] = {
    {39, 9, false, true}, {30, 9, true, true}, {21, 9, true, true}, {12, 9, false, true}};
constexpr Level kPAE[] = {{30, 2, false, false}, {21, 9, true, true}, {12, 9, false, true}};
constexpr Level kLegacy[] = {{22, 10, true, true}, {12, 10, false, true}};
constexpr Level kLegacySmall[] = {{22, 10, false, true}, {12, 10, false, true}};

bool IsCanonical(uint64_t address) { return int64_t(address << 16) >> 16 == int64_t(address); }

// The page that a large entry of 4 bytes maps has its address bits from 32 on in bits 13 to 20.
uint64_t LegacyLargePage(uint64_t entry) {
    return (entry & 0xffc00000) | (entry >> 13 & 0xff) << 32;
}

}  // namespace

std::optional<GuestTranslation> GuestPaging_Translate(const GuestPagingState& state,
                                                      uint64_t linearAddress,
                                                      const GuestEntryReader& readEntry) {
    if (!(state.cr0 & kCR0Paging)) {
        return GuestTranslation{linearAddress, true, true, true};
    }
    const bool isPAE = state.cr4 & kCR4PAE;
    const bool isLong = isPAE && (state.efer & kEFERLongModeActive);
    if (isLong ? !IsCanonical(linearAddress) : linearAddress > UINT32_MAX) {
        return {};
    }
    std::span<const Level> levels = kLegacySmall;
    if (isLong) {
        levels = kLongMode;
    } else if (isPAE) {
        levels = kPAE;
    } else if (state.cr4 & kCR4LargePages) {
        levels = kLegacy;
    }
    const int entryBytes = isPAE ? 8 : 4;
    // The first table of PAE is the only one that isn't a page.
    uint64_t table =
        isLong ? state.cr3 & kAddressBits : state.cr3 & (isPAE ? 0xffffffe0 : 0xfffff000);
    uint64_t rights = kWritable | kUser;
    bool executable = true;
    for (const Level& level : levels) {
        const uint64_t index = linearAddress >> level.shift & ((1 << level.indexBits) - 1);
        const std::optional<uint64_t> entry = readEntry(table + index * entryBytes, entryBytes);
        if (!entry || !(*entry & kPresent)) {
            return {};
        }
        if (level.hasRights) {
            rights &= *entry;
            executable &= !(isPAE && (*entry & kNoExecute));
        }
        table = isPAE ? *entry & kAddressBits : *entry & 0xfffff000;
        const bool isLarge = level.mayBePage && (*entry & kLargePage);
        if (isLarge || level.shift == 12) {
            const uint64_t offsetBits = (uint64_t{1} << level.shift) - 1;
            const uint64_t page = isLarge && !isPAE ? LegacyLargePage(*entry) : table & ~offsetBits;
            return GuestTranslation{page | (linearAddress & offsetBits), bool(rights & kWritable),
                                    bool(rights & kUser), executable};
        }
    }
    return {};
}
