// From linear to physical addresses, by the three kinds of page table, and on to the host's.
#include <optional>

#include "vmmon/soft/memory.h"
#include "vmmon/soft/slots.h"

namespace soft {
namespace {

// An entry of a table.
constexpr uint64_t kPagePresent = 1 << 0;
constexpr uint64_t kPageWritable = 1 << 1;
constexpr uint64_t kPageUser = 1 << 2;
constexpr uint64_t kPageAccessed = 1 << 5;
constexpr uint64_t kPageDirty = 1 << 6;
constexpr uint64_t kPageLarge = 1 << 7;
constexpr uint64_t kPageGlobal = 1 << 8;
constexpr uint64_t kLargePagePAT = 1 << 12;
constexpr uint64_t kPageNoExecute = uint64_t{1} << 63;
constexpr uint64_t kPageAddress = 0x000FFFFFFFFFF000;
// The four entries at the top of PAE tables have no rights of their own. Their accessed bit is
// reserved, too, but systems set it.
constexpr uint64_t kPAETopReserved = kPageNoExecute | 0x1C6;
// The PAE table at the top has four entries of eight bytes and is aligned to 32, not to a page, so
// bits 5 to 11 of CR3 belong to its address.
constexpr uint64_t kPAETopAddress = 0xFFFFFFE0;  // in CR3

// The error code of a page fault.
constexpr uint32_t kFaultProtection = 1 << 0;
constexpr uint32_t kFaultWrite = 1 << 1;
constexpr uint32_t kFaultUser = 1 << 2;
constexpr uint32_t kFaultReserved = 1 << 3;
constexpr uint32_t kFaultFetch = 1 << 4;

// Walk compares formats by the address of these constants, so it has to refer to one of the three
// and never to a copy.
struct Format {
    unsigned levels;
    unsigned indexBits;
    unsigned entryBytes;
};
constexpr Format kFormat32 = {2, 10, 4};
constexpr Format kFormatPAE = {3, 9, 8};
constexpr Format kFormatLong = {4, 9, 8};
constexpr unsigned kMaxLevels = 4;
constexpr unsigned kDirectoryLevel = 1;  // the only one with large pages; page tables are level 0

struct Mapping {
    uint64_t physical;
    // False for a clean page that was only read: the first write has to walk again, to set the
    // dirty bit.
    bool writable;  // without a look at the tables
    TLB::Kind kind;
};

// One attempt at one access. Run goes down the tables and checks the rights before it marks an
// entry, so an access that faults leaves the tables as they were. After a lost race a new Walk
// starts again from CR3.
class Walk {
  public:
    Walk(CPU& cpu, uint64_t linear, Access access, Privilege privilege)
        : cpu_(cpu),
          linear_(linear),
          access_(access),
          isUser_(privilege == Privilege::User),
          format_(cpu.IsLongMode()           ? kFormatLong
                  : (cpu.cr4 & kCR4PAE) != 0 ? kFormatPAE
                                             : kFormat32),
          hasNoExecute_(&format_ != &kFormat32 && (cpu.efer & kEFERNXE) != 0) {}

    // Nothing when another processor has changed an entry meanwhile.
    std::optional<Mapping> Run();

  private:
    // What Mark needs to go back to an entry: its slot, its guest address and the value that the
    // decisions were based on, which must still be there when it's marked.
    struct Step {
        Slot* slot;
        uint64_t address;
        uint64_t entry;
    };

    [[noreturn]] void Fail(uint32_t error) const;
    Step ReadEntry(uint64_t table, uint64_t index) const;
    uint64_t ReservedBits(unsigned level, bool isLarge) const;
    [[nodiscard]] bool Mark(const Step& step, uint64_t bits) const;
    bool IsPAETop(unsigned level) const {
        return &format_ == &kFormatPAE && level == format_.levels - 1;
    }
    unsigned ShiftOf(unsigned level) const { return kPageShift + level * format_.indexBits; }

    CPU& cpu_;
    const uint64_t linear_;
    const Access access_;
    const bool isUser_;
    // Declared before hasNoExecute_, whose initializer uses it.
    const Format& format_;
    const bool hasNoExecute_;
};

void Walk::Fail(uint32_t error) const {
    // CR2 has to be set first, since Raise doesn't return. As an example, a user's write to a
    // read-only page has kFaultProtection from Run, and with write and user added the error code
    // is 7.
    cpu_.cr2 = linear_;
    Raise(kPageFault, error | (access_ == Access::Write ? kFaultWrite : 0) |
                          (isUser_ ? kFaultUser : 0) |
                          (access_ == Access::Fetch && hasNoExecute_ ? kFaultFetch : 0));
}

Walk::Step Walk::ReadEntry(uint64_t table, uint64_t index) const {
    const uint64_t address = table + index * format_.entryBytes;
    Slot* const slot = cpu_.slots->Find(address);
    if (slot == nullptr) {
        // A table outside of all slots ends as a fault with error code 9 and the bits of the
        // access, as if a reserved bit were set.
        Fail(kFaultProtection | kFaultReserved);
    }
    const void* const host = slot->HostAddress(address);
    // The entry is read once, in its full size. One of four bytes is widened with zeros, so the
    // checks of bits 32 and up find nothing in it.
    return {slot, address,
            format_.entryBytes == 4 ? HostLoad<uint32_t>(host) : HostLoad<uint64_t>(host)};
}

uint64_t Walk::ReservedBits(unsigned level, bool isLarge) const {
    const uint64_t beyond = ~uint64_t{0} << cpu_.physicalBits;
    // With 36 physical bits, bits 36 to 51 are reserved in long mode, where the bits above them
    // are ignored, but bits 36 to 62 with PAE.
    uint64_t bits = beyond & (cpu_.IsLongMode() ? kPageAddress : ~kPageNoExecute);
    bits |= hasNoExecute_ ? 0 : kPageNoExecute;
    // This also refuses large pages above the directory, as with 1 GiB pages.
    bits |= level > kDirectoryLevel ? kPageLarge : 0;
    bits |= IsPAETop(level) ? kPAETopReserved : 0;
    // The bits between the PAT bit and the page's address: for 2 MiB it's 0x200000 - 0x2000 =
    // 0x1FE000, or bits 13 to 20.
    return bits | (isLarge ? (uint64_t{1} << ShiftOf(level)) - 2 * kLargePagePAT : 0);
}

// False when the entry is no longer what was read. Tables that can't be written stay unmarked.
bool Walk::Mark(const Step& step, uint64_t bits) const {
    if ((step.entry & bits) == bits || !step.slot->IsWritable()) {
        return true;
    }
    // A mark is a write to guest memory, too, and has to be noted like one by the guest.
    step.slot->NoteWrite(step.address);
    void* const host = step.slot->HostAddress(step.address);
    return format_.entryBytes == 4 ? HostReplace(host, static_cast<uint32_t>(step.entry),
                                                 static_cast<uint32_t>(step.entry | bits))
                                   : HostReplace(host, step.entry, step.entry | bits);
}

std::optional<Mapping> Walk::Run() {
    const bool hasLargePages = &format_ != &kFormat32 || (cpu_.cr4 & kCR4PSE) != 0;
    Step steps[kMaxLevels];
    uint64_t table = cpu_.cr3 & (&format_ == &kFormatPAE ? kPAETopAddress : kPageAddress);
    uint64_t allowed = kPageWritable | kPageUser;
    bool executable = true;
    bool isLarge = false;
    unsigned level = format_.levels;
    // Afterwards `level` is that of the entry that maps the page, 0 or kDirectoryLevel, and
    // `steps` is filled from there up.
    while (level != 0 && !isLarge) {
        level--;
        // In the 32-bit format 0xC03ABC has index 3 in the directory (shift 22) and index 3 in the
        // page table (shift 12).
        steps[level] =
            ReadEntry(table, linear_ >> ShiftOf(level) & ((1u << format_.indexBits) - 1));
        const uint64_t entry = steps[level].entry;
        // Comes before the look at reserved bits, because an entry that isn't present may hold
        // anything.
        if ((entry & kPagePresent) == 0) {
            Fail(0);
        }
        isLarge = level == kDirectoryLevel && hasLargePages && (entry & kPageLarge) != 0;
        if ((entry & ReservedBits(level, isLarge)) != 0) {
            Fail(kFaultProtection | kFaultReserved);
        }
        // A right holds only if all levels grant it. The top of PAE tables is left out, since its
        // zeros there would take all rights away.
        allowed &= IsPAETop(level) ? allowed : entry;
        executable = executable && (entry & kPageNoExecute) == 0;
        // In the last round this is the page itself. For a large one it may still contain the PAT
        // bit, which the offset's mask removes below.
        table = entry & kPageAddress;
    }
    const bool writes = access_ == Access::Write;
    const bool writable = (allowed & kPageWritable) != 0 || (!isUser_ && (cpu_.cr0 & kCR0WP) == 0);
    // Rights are checked after the whole descent, so an absent entry further down is reported
    // rather than a right that is missing above it.
    if ((isUser_ && (allowed & kPageUser) == 0) || (writes && !writable) ||
        (access_ == Access::Fetch && !executable)) {
        Fail(kFaultProtection);
    }
    for (unsigned above = format_.levels - 1; above > level; above--) {
        if (!IsPAETop(above) && !Mark(steps[above], kPageAccessed)) {
            return {};
        }
    }
    // Only the entry that maps the page has a dirty bit to set; those above it just become
    // accessed.
    if (!Mark(steps[level], kPageAccessed | (writes ? kPageDirty : 0))) {
        return {};
    }
    const bool isGlobal = (steps[level].entry & kPageGlobal) != 0 && (cpu_.cr4 & kCR4PGE) != 0;
    const uint64_t offsetMask = (uint64_t{1} << ShiftOf(level)) - 1;
    // With a 2 MiB page at 0x200000, linear address 0x612345 keeps its low 21 bits, 0x12345, and
    // becomes 0x212345.
    return Mapping{.physical = (table & ~offsetMask) | (linear_ & offsetMask),
                   .writable = writable && (writes || (steps[level].entry & kPageDirty) != 0),
                   .kind = {.isLarge = isLarge, .isGlobal = isGlobal}};
}

// A walk is repeated when it loses a race for an entry, or when it has marked an entry that it uses
// on two levels. The races end when the other processors are kicked.
Mapping FindMapping(CPU& cpu, uint64_t linear, Access access, Privilege privilege) {
    if ((cpu.cr0 & kCR0PG) == 0) {
        return {.physical = linear, .writable = true, .kind = {}};
    }
    for (;;) {
        if (const std::optional<Mapping> mapping = Walk(cpu, linear, access, privilege).Run()) {
            return *mapping;
        }
    }
}

}  // namespace

// Only the page of `linear` is looked up, so the piece must not reach into the next one. A hit
// gives no physical address; without a host address the caller has to go by the physical one.
Piece Translate(CPU& cpu, uint64_t linear, unsigned bytes, Access access, Privilege privilege) {
    TLB& tlb = *(privilege == Privilege::User ? cpu.userTLB : cpu.supervisorTLB);
    const uint64_t page = linear & ~(kPageSize - 1);
    const DataTranslation data = tlb.Data(linear);
    const CodeTranslation& code = tlb.Code(linear);
    const bool isFetch = access == Access::Fetch;
    // Reads and writes have tags of their own. A page that is known for reads alone misses on a
    // write and takes the long way below.
    if ((isFetch ? code.tag : data.tags[static_cast<size_t>(access)]) == page) {
        return {
            .physical = 0,
            .host = reinterpret_cast<uint8_t*>(linear + (isFetch ? code.distance : data.distance)),
            .bytes = bytes};
    }
    // Not needed before the lookup, as only addresses that have passed here are inserted.
    if (!IsCanonical(linear)) {
        Raise(kGeneralProtection);
    }
    const Mapping mapping = FindMapping(cpu, linear, access, privilege);
    Slot* const slot = cpu.slots->Find(mapping.physical);
    const bool watchesData = (cpu.debugging.written | cpu.debugging.accessed) != 0;
    // Follows FindMapping, so that an access that faults isn't noted.
    if (watchesData) [[unlikely]] {
        NoteAccess(cpu, linear, bytes, access);
    }
    if (slot == nullptr || (access == Access::Write && !slot->IsWritable())) {
        // No memory, or memory that can't be written. Nothing is inserted, so the next such access
        // comes here again.
        return {.physical = mapping.physical, .host = nullptr, .bytes = bytes};
    }
    if (access == Access::Write) {
        slot->NoteWrite(mapping.physical);
    }
    uint8_t* const host = slot->HostAddress(mapping.physical);
    // May wrap around; adding `linear` on a hit wraps it back.
    const uintptr_t distance = reinterpret_cast<uintptr_t>(host) - linear;
    if (isFetch) {
        tlb.Insert(linear, CodeTranslation{page, distance}, mapping.kind);
    } else {
        // A page whose write isn't noted yet gets no tag for writes. Its first write then misses
        // and reaches NoteWrite above.
        const bool writable =
            mapping.writable && slot->IsWritable() && slot->IsWriteNoted(mapping.physical);
        DataTranslation entry = {{page, writable ? page : kNoPage}, distance};
        if (watchesData) [[unlikely]] {
            // Hits skip NoteAccess, so the entry has to be adapted to what is watched before it's
            // inserted.
            HideWatched(cpu.debugging, page, &entry);
        }
        tlb.Insert(linear, entry, mapping.kind);
    }
    return {.physical = mapping.physical, .host = host, .bytes = bytes};
}

// Both privileges use the same tables, so a change of them concerns both TLBs.
void DropTranslations(CPU& cpu) {
    cpu.supervisorTLB->DropAll();
    cpu.userTLB->DropAll();
}

void DropLocalTranslations(CPU& cpu) {
    cpu.supervisorTLB->DropLocal();
    cpu.userTLB->DropLocal();
}

}  // namespace soft
