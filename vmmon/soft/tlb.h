// The translations that a processor has cached, from linear addresses straight to the host's.
#pragma once

#include <algorithm>
#include <bitset>
#include <cstdint>

#include "vmmon/soft/architecture.h"
#include "vmmon/soft/zeroedMemory.h"

namespace soft {

inline constexpr uint64_t kNoPage = 1;

// Where a page's data is, while compiled code and the interpreter need no further look.
struct DataTranslation {
    // The page's linear address where it may be read, and where it may be written. A page that can
    // be written can be read.
    uint64_t tags[2];
    uintptr_t distance;  // from linear to host addresses
};

// Those of data. Compiled code looks a page up at each access, so that nothing counts more than how
// few instructions that takes: the place of a page is bits 12 to 31 of its address, without a mask,
// and an access lies in the page if its distance from the tag is small enough. So many places are
// mostly empty, and in memory that is never touched.
//
// An empty place has the tag of a page that belongs to another one, which no address there is near
// to: that of page 0, which memory that is all zeros has from the start, or in page 0's own place
// that of page 1.
class DataTranslations {
  public:
    static constexpr unsigned kEntries = 1 << 20;

    DataTranslations() { Forget(0); }

    DataTranslation Of(uint64_t linear) const {
        const uint32_t place = PlaceOf(linear);
        return {{tags_[0].values[place], tags_[1].values[place]}, distances_.values[place]};
    }
    // kNoPage stands for a tag that is missing.
    void Insert(uint64_t linear, const DataTranslation& entry, bool isGlobal) {
        List& list = lists_[isGlobal];
        if (list.count == kListed) {
            Drop(&list);
        }
        const uint32_t place = PlaceOf(linear);
        list.places[list.count++] = place;
        if (const size_t page = place / kPlacesInPage; !touched_.test(page)) {
            touched_.set(page);
            numTouched_++;
        }
        for (size_t kind = 0; kind < 2; kind++) {
            tags_[kind].values[place] =
                entry.tags[kind] != kNoPage ? entry.tags[kind] : EmptyTag(place);
        }
        distances_.values[place] = entry.distance;
    }
    // From the page at `linear` on.
    void Drop(uint64_t linear, unsigned numPages) {
        for (unsigned i = 0; i < numPages; i++) {
            Forget(PlaceOf(linear + i * kPageSize));
        }
    }
    void DropLocal() {
        Drop(&lists_[0]);
        if (numTouched_ > kMostTouched) {
            GiveBack();
        }
    }
    // Drops all, and leaves the host its memory.
    void GiveBack() {
        DropAll();
        for (Column* const column : {&tags_[0], &tags_[1], &distances_}) {
            ZeroedMemory_Clear(column->values, sizeof column->values);
        }
        Forget(0);
        touched_.reset();
        numTouched_ = 0;
    }
    void DropAll() {
        for (List& list : lists_) {
            Drop(&list);
        }
    }
    void DropWriteTags() {
        for (const List& list : lists_) {
            for (uint32_t i = 0; i < list.count; i++) {
                tags_[1].values[list.places[i]] = EmptyTag(list.places[i]);
            }
        }
    }

    // For compiled code: those of page 0.
    const uint64_t* FirstTag(size_t kind) const { return tags_[kind].values; }
    const uintptr_t* FirstDistance() const { return distances_.values; }

  private:
    // Systems put each program at other addresses, so that all of the memory would be touched in
    // time. It is given back when so many pages of each column are in use, which takes a gigabyte
    // in one piece.
    static constexpr unsigned kMostTouched = 512;
    static constexpr uint32_t kPlacesInPage = kPageSize / sizeof(uint64_t);

    // Then all of a kind are dropped.
    static constexpr uint32_t kListed = 8192;
    struct List {
        uint32_t count;
        uint32_t places[kListed];
    };
    // What belongs together mustn't lie in the same set of the host's caches.
    struct alignas(64) Column {
        uint64_t values[kEntries];
        uint64_t apart[21 * 64 / sizeof(uint64_t)];
    };

    static uint32_t PlaceOf(uint64_t linear) { return static_cast<uint32_t>(linear) >> kPageShift; }
    static uint64_t EmptyTag(uint32_t place) { return place == 0 ? kPageSize : 0; }
    void Forget(uint32_t place) {
        tags_[0].values[place] = tags_[1].values[place] = EmptyTag(place);
    }
    void Drop(List* list) {
        for (uint32_t i = 0; i < list->count; i++) {
            Forget(list->places[i]);
        }
        list->count = 0;
    }

    Column tags_[2];
    Column distances_;
    List lists_[2];  // where all entries are, local and global ones, and some that have gone
    std::bitset<kEntries / kPlacesInPage> touched_;  // pages of each column
    unsigned numTouched_ = 0;
};

// Pages of the host's memory: those that were noted are found, and a few others.
class PageFilter {
  public:
    void Note(uintptr_t host) { *ByteOf(host) |= MaskOf(host); }
    bool MayHave(uintptr_t host) const { return (*ByteOf(host) & MaskOf(host)) != 0; }
    void Clear() { std::ranges::fill(bits_, uint8_t{0}); }

    // For compiled code.
    const uint8_t* ByteOf(uintptr_t host) const { return &bits_[PlaceOf(host) / 8]; }
    static uint8_t MaskOf(uintptr_t host) { return static_cast<uint8_t>(1 << PlaceOf(host) % 8); }

  private:
    static constexpr size_t kPlaces = 1 << 17;

    static size_t PlaceOf(uintptr_t host) { return host / kPageSize % kPlaces; }
    uint8_t* ByteOf(uintptr_t host) { return &bits_[PlaceOf(host) / 8]; }

    uint8_t bits_[kPlaces / 8];
};

// The same as DataTranslation for instructions.
struct CodeTranslation {
    uint64_t tag;
    uintptr_t distance;
};
inline constexpr CodeTranslation kNoCode = {kNoPage, 0};

// Direct-mapped, since compiled code looks pages up itself: the entry of a page is at its number
// modulo kEntries.
//
// A new table lies in memory that is all zeros, and touches next to nothing of it. A tag of 0 would
// mean page 0, which only two entries are ever compared with: its own, and that of the last page,
// from where an access may reach over the end of the addresses.
template <typename Entry, unsigned kEntries, Entry kNone>
class TranslationTable {
  public:
    TranslationTable() { entries_[0] = entries_[kEntries - 1] = kNone; }

    static constexpr uint32_t kIndexMask = (kEntries - 1) * sizeof(Entry);  // of offsets in bytes

    Entry& Of(uint64_t linear) { return entries_[IndexOf(linear)]; }
    const Entry* First() const { return entries_; }

    void Insert(uint64_t linear, const Entry& entry, bool isGlobal) {
        if (!isGlobal && numLocal_ <= kListed) {
            if (numLocal_ < kListed) {
                local_[numLocal_] = IndexOf(linear);
            }
            numLocal_++;
        }
        hasGlobal_ |= isGlobal;
        Of(linear) = entry;
    }
    // From the page at `linear` on.
    void Drop(uint64_t linear, unsigned numPages) {
        for (unsigned i = 0; i < std::min(numPages, kEntries); i++) {
            Of(linear + i * kPageSize) = kNone;
        }
    }
    bool HasLocal() const { return numLocal_ != 0; }
    bool HasGlobal() const { return hasGlobal_; }
    void DropLocal() {
        if (numLocal_ > kListed) {
            Clear();
        }
        for (unsigned i = 0; i < numLocal_; i++) {
            entries_[local_[i]] = kNone;
        }
        numLocal_ = 0;
    }
    void DropAll() {
        if (hasGlobal_) {
            Clear();
        } else {
            DropLocal();
        }
    }

  private:
    // Takes as long as thousands of the guest's instructions.
    void Clear() {
        std::ranges::fill(entries_, kNone);
        hasGlobal_ = false;
        numLocal_ = 0;
    }

    static constexpr unsigned kListed = 1024;

    static uint16_t IndexOf(uint64_t linear) { return (linear >> kPageShift) % kEntries; }

    alignas(64) Entry entries_[kEntries];
    // Where each entry is that isn't global, and some that have been replaced. Some systems change
    // their tables at every system call, and use few pages in between.
    uint16_t local_[kListed];
    unsigned numLocal_ = 0;  // more than kListed: they are anywhere
    bool hasGlobal_ = false;
};

// Where compiled code goes on at an address that is known only when a jump runs: mostly behind a
// call. Looked up by compiled code itself, like the translations.
//
// The address is compared whole: the guest may jump to any, and only one that code has been fetched
// from may lead to code. In memory that is all zeros, only the first place could be taken for that
// of address 0.
struct KnownJump {
    uint64_t rip;
    const uint8_t* code;
};
class KnownJumps {
  public:
    KnownJumps() { Forget(0); }

    // An entry's offset is twice the address under this mask: calls don't follow one another more
    // closely.
    static constexpr uint32_t kMask = 0x7FF8;

    void Forget(uint64_t rip) {
        const uint64_t place = (rip & kMask) / kStep;
        entries_[place] = {place == 0 ? kStep : 0, nullptr};
    }
    // Often there is little to forget: some systems change their tables at every system call.
    void Clear() {
        numClears_++;
        if (numListed_ > kListed) {
            std::ranges::fill(entries_, KnownJump{});
            Forget(0);
        } else {
            for (uint32_t i = 0; i < numListed_; i++) {
                Forget(listed_[i]);
            }
        }
        numListed_ = 0;
    }

    // For compiled code, which enters them, and lists their masked addresses as long as there is
    // room.
    const KnownJump* First() const { return entries_; }
    uint32_t NumClears() const { return numClears_; }  // each may be a change of where code is
    static constexpr uint32_t kListed = 255;
    const uint32_t* NumListed() const { return &numListed_; }  // up to kListed + 1
    const uint16_t* Listed() const { return listed_; }

  private:
    static constexpr uint32_t kStep = sizeof(KnownJump) / 2;

    alignas(64) KnownJump entries_[kMask / kStep + 1];
    uint32_t numListed_ = 0;
    uint32_t numClears_ = 0;
    uint16_t listed_[kListed + 1];
};

// Only pages of memory slots enter. A page that can be written has its bit in the slot's log.
//
// Instructions have a table of their own. A system's code is a few megabytes in one piece, which
// fit there side by side, while the data that it works on would replace them again and again.
class TLB {
  public:
    // What the guest's tables say of a page.
    struct Kind {
        bool isLarge;   // it is part of one of 2 or 4 MiB
        bool isGlobal;  // it outlives a change of the tables
    };

    DataTranslation Data(uint64_t linear) const { return data_.Of(linear); }
    CodeTranslation& Code(uint64_t linear) { return code_.Of(linear); }

    void Insert(uint64_t linear, const DataTranslation& entry, Kind kind) {
        NoteLarge(linear, kind);
        data_.Insert(linear, entry, kind.isGlobal);
        if (entry.tags[1] != kNoPage) {
            writable_.Note(linear + entry.distance);
        }
    }
    void Insert(uint64_t linear, const CodeTranslation& entry, Kind kind) {
        NoteLarge(linear, kind);
        fetched_.set(PlaceOf(linear));
        code_.Insert(linear, entry, kind.isGlobal);
    }
    // What may be read can still be.
    void DropWriteTags() {
        data_.DropWriteTags();
        writable_.Clear();
    }
    // A page of any size.
    void Drop(uint64_t linear) {
        const bool mayBeLarge = large_.test(RegionOf(linear));
        if (mayBeLarge || fetched_.test(PlaceOf(linear))) {
            jumps_.Clear();
        }
        const uint64_t first = mayBeLarge ? linear & ~(kLargestPage - 1) : linear;
        const unsigned numPages = mayBeLarge ? kLargestPage / kPageSize : 1;
        data_.Drop(first, numPages);
        code_.Drop(first, numPages);
    }
    void DropLocal() {
        if (code_.HasLocal()) {
            jumps_.Clear();
            if (!code_.HasGlobal()) {
                fetched_.reset();
            }
        }
        data_.DropLocal();
        code_.DropLocal();
    }
    void DropAll() {
        jumps_.Clear();
        data_.DropAll();
        writable_.Clear();
        code_.DropAll();
        large_.reset();
        fetched_.reset();
    }

    // The same, and leaves the host most of its memory.
    void GiveBack() {
        DropAll();
        data_.GiveBack();
    }

    // Before code of that kind runs (compiler.h): the jumps belong to one kind.
    void ChooseJumps(uint64_t codeTag) {
        if (jumpTag_ != codeTag) {
            jumpTag_ = codeTag;
            jumps_.Clear();
        }
    }

    using CodeTable = TranslationTable<CodeTranslation, 8192, kNoCode>;
    // Pages of the host that have had a write tag since all were dropped.
    const PageFilter& Writable() const { return writable_; }
    const DataTranslations& DataEntries() const { return data_; }
    const CodeTable& CodeEntries() const { return code_; }
    KnownJumps& Jumps() { return jumps_; }

  private:
    static constexpr uint64_t kLargestPage = 4 << 20;
    static constexpr unsigned kRegions = 1021;  // a prime, so that all bits of an address count

    static size_t RegionOf(uint64_t linear) { return linear / kLargestPage % kRegions; }
    void NoteLarge(uint64_t linear, Kind kind) {
        if (kind.isLarge) {
            large_.set(RegionOf(linear));
        }
    }

    static constexpr unsigned kFetchedPages = 1 << 14;
    static size_t PlaceOf(uint64_t linear) { return linear / kPageSize % kFetchedPages; }

    DataTranslations data_;
    PageFilter writable_;
    CodeTable code_;
    KnownJumps jumps_;
    uint64_t jumpTag_ = 0;
    // Pages that may have been in the second table, and so may be known to jumps.
    std::bitset<kFetchedPages> fetched_;
    std::bitset<kRegions> large_;  // where a part of a large page may be cached
};

// A part of an access that lies within one page.
struct Piece {
    uint64_t physical;
    uint8_t* host;  // null: there is no memory that allows the access
    unsigned bytes;
};

// Stands in for an operand that is read and written, but isn't one stretch of the host's memory.
struct Bounce {
    uint64_t value;
    Piece pieces[2];
    bool holdsSplitLock;
};

}  // namespace soft
