/*
 * Models, in plain steps, what x86 processors do with page tables, cached translations and a
 * handful of instructions. Call decodes a function and sends its accesses through Load, Store and
 * AddTo, which go through Translate to physical memory. Where the outcome isn't modelled it throws
 * Unknown, and where it would hang on a stale translation it throws OutOfDate. Changes to memory
 * are logged, so TakeBack can undo what happened since BeginStep.
 */
#include "vmmon/testing/modelMachine.h"

#include <algorithm>

namespace modelMachine {
namespace {

constexpr uint64_t kEntryAddress = 0xFFFFFF000;

// The error code of a page fault.
constexpr uint64_t kFaultProtection = 1 << 0;
constexpr uint64_t kFaultWrite = 1 << 1;
constexpr uint64_t kFaultUser = 1 << 2;
constexpr uint64_t kFaultReserved = 1 << 3;
constexpr uint64_t kFaultFetch = 1 << 4;

bool StartsPage(uint64_t linear) { return linear % kPageSize == 0; }

}  // namespace

// ---- Memory ------------------------------------------------------------------------------------

void Machine::Put(uint64_t physical, uint64_t value, unsigned bytes) {
    // Each old byte is logged before it is replaced, also for the marks that Translate sets in
    // page tables. The lowest byte goes first.
    for (unsigned i = 0; i < bytes; i++) {
        replaced_.emplace_back(physical + i, memory_[physical + i]);
        memory_[physical + i] = static_cast<uint8_t>(value >> 8 * i);
    }
}

// Makes the last step final: its old bytes are forgotten and its pages join those written for
// good.
void Machine::BeginStep() {
    replaced_.clear();
    writtenPages_.insert(writtenByStep_.begin(), writtenByStep_.end());
    writtenByStep_.clear();
}

void Machine::TakeBack() {
    writtenByStep_.clear();
    // Goes from the newest to the oldest. A byte that went from 1 to 2 to 3 has logged 1 and then
    // 2, and has to end as 1. Processors aren't restored, just memory.
    for (; !replaced_.empty(); replaced_.pop_back()) {
        memory_[replaced_.back().first] = replaced_.back().second;
    }
}

uint64_t Machine::PlaceOf(uint64_t physical) const {
    // The subtraction is unsigned, so an address below the window wraps to a huge number and fails
    // the test. With a window of 0x1000 bytes at 0x200000 from 0x1000, address 0x200010 is found
    // at 0x1010.
    const bool isInWindow = physical - window.address < window.bytes && window.from != kNothing;
    const uint64_t place = isInWindow ? window.from + physical - window.address : physical;
    return place < memory_.size() ? place : kNothing;
}

uint64_t Machine::Translate(Processor& cpu, uint64_t linear, Access access) {
    const Space& space = spaces_[cpu.space];
    const bool writes = access == Access::Write;
    // The walk has two levels, and the first index isn't reduced: 512 entries of 2 MiB reach 1
    // GiB, and a higher address would leave the directory.
    if (linear >= uint64_t{1} << 30) {
        throw Unknown();
    }
    uint64_t places[2];
    unsigned levels = 0;
    uint64_t all = UINT64_MAX;  // the bits that the entries have in common
    uint64_t any = 0;
    uint64_t entry = space.directory;
    bool isPresent = true;
    bool isReserved = false;
    uint64_t mappedBytes = space.LargeBytes();
    // With 2 MiB per directory entry, address 0x403000 takes entry 2 and then, from the remaining
    // 0x3000, entry 3 of that table. A large, absent or reserved entry ends the walk early.
    for (uint64_t index = linear / mappedBytes;; index = linear % mappedBytes / kPageSize) {
        places[levels] = (entry & kEntryAddress) + index * space.entryBytes;
        entry = Get(places[levels++], space.entryBytes);
        all &= entry;
        any |= entry;
        isPresent = (entry & kIsPresent) != 0;
        isReserved = !cpu.hasNoExecute && (entry & kIsData) != 0;
        if (levels == 2 || !isPresent || isReserved || (entry & kIsLarge) != 0) {
            break;
        }
    }
    mappedBytes = levels == 2 ? kPageSize : mappedBytes;
    const uint64_t physical = (entry & kEntryAddress) + linear % mappedBytes;
    // Writing and user access need the permission of each level, while one level is enough to
    // forbid execution. Even under a large page the record is for a single small page.
    Translation now = {
        .page = linear / kPageSize,
        .physical = physical / kPageSize,
        .rights = (all & (kIsWritable | kIsForUsers)) | (entry & kIsDirty) | (any & kIsData),
        .mappedBytes = mappedBytes,
        .isGlobal = cpu.hasGlobal && (entry & kIsGlobal) != 0};
    // A processor may go on using a cached translation until it is dropped. If that one leads
    // elsewhere or allows more than the tables do now, as after a page was made read-only, the
    // result can't be foretold. A cached translation that allows less is no obstacle, because the
    // tables are walked again.
    for (const Translation& cached : cpu.cached) {
        if (cached.page == now.page &&
            (!isPresent || isReserved || cached.physical != now.physical ||
             (all & kIsAccessed) == 0 || (cached.rights & ~now.rights & ~kIsData) != 0 ||
             (now.rights & ~cached.rights & kIsData) != 0)) {
            throw OutOfDate{linear};
        }
    }
    const bool isAllowed =
        (!cpu.isUser || (all & kIsForUsers) != 0) &&
        (!writes || (all & kIsWritable) != 0 || (!cpu.isUser && !cpu.protectsPages)) &&
        (access != Access::Fetch || (any & kIsData) == 0);
    if (!isPresent || isReserved || !isAllowed) {
        const bool tellsFetch = cpu.hasNoExecute && space.entryBytes != 4;
        // A user's write to a read-only page gives 1 + 2 + 4 = 7, and to an absent page 2 + 4 = 6.
        // The tables are still unmarked at this point.
        throw PageFault{(isPresent ? kFaultProtection : 0) |
                            (isPresent && isReserved ? kFaultReserved : 0) |
                            (writes ? kFaultWrite : 0) | (cpu.isUser ? kFaultUser : 0) |
                            (access == Access::Fetch && tellsFetch ? kFaultFetch : 0),
                        linear};
    }
    for (unsigned level = 0; level < levels; level++) {
        const bool isLast = level == levels - 1;
        const uint64_t marked =
            Get(places[level], 1) | kIsAccessed | (writes && isLast ? kIsDirty : 0);
        Put(places[level], marked, 1);
    }
    // The rights were gathered before the dirty bit was set, and the cached record has to agree
    // with the tables as they are now.
    now.rights |= writes ? kIsDirty : 0;
    if (std::ranges::find(cpu.cached, now) == cpu.cached.end()) {
        cpu.cached.push_back(now);
    }
    return physical;
}

uint64_t Machine::Load(Processor& cpu, uint64_t linear, unsigned bytes, Access access) {
    // Two ranges overlap when each starts before the other ends. With 0x1000 watched, 4 bytes at
    // 0xFFD hit, but those at 0xFFC end just before it.
    cpu.isWatchHit |= cpu.watchesReads && access == Access::Read && cpu.watched < linear + bytes &&
                      linear < cpu.watched + sizeof(uint32_t);
    uint64_t value = 0;
    uint64_t physical = 0;
    for (unsigned i = 0; i < bytes; i++, physical++) {
        if (i == 0 || StartsPage(linear + i)) {
            physical = Translate(cpu, linear + i, access);
        }
        const uint64_t place = PlaceOf(physical);
        if (place == kNothing && access == Access::Fetch) {
            throw Unknown();
        }
        value |= uint64_t{place != kNothing ? memory_[place] : DeviceByte(physical)} << 8 * i;
    }
    return value;
}

// Both pages of an access are looked up before anything is stored.
void Machine::Store(Processor& cpu, uint64_t linear, uint64_t value, unsigned bytes) {
    cpu.isWatchHit |= cpu.watched < linear + bytes && linear < cpu.watched + sizeof(uint32_t);
    std::vector<uint64_t> places;
    for (unsigned i = 0; i < bytes; i++) {
        places.push_back(i == 0 || StartsPage(linear + i)
                             ? Translate(cpu, linear + i, Access::Write)
                             : places.back() + 1);
    }
    // Bytes without memory behind them are dropped, as are those for a read-only window. Pages
    // written through the window aren't recorded as written.
    for (unsigned i = 0; i < bytes; i++) {
        const uint64_t place = PlaceOf(places[i]);
        const bool isDirect = place == places[i];
        if (place != kNothing && (isDirect || !window.isReadOnly)) {
            Put(place, value >> 8 * i & 0xFF, 1);
        }
        if (isDirect) {
            writtenByStep_.push_back(place / kPageSize);
        }
    }
}

void Machine::AddTo(Processor& cpu, uint64_t linear, uint32_t value) {
    constexpr unsigned kBytes = sizeof value;
    // Both pages are checked for writing before the value is read, so a missing right is reported
    // as a write's fault and nothing has been added. The sum wraps, as Store keeps its low 4
    // bytes.
    Translate(cpu, linear, Access::Write);  // also where the value is read
    if (const uint64_t last = linear + kBytes - 1; last / kPageSize != linear / kPageSize) {
        Translate(cpu, last / kPageSize * kPageSize, Access::Write);
    }
    Store(cpu, linear, value + Load(cpu, linear, kBytes), kBytes);
}

void Machine::DropPage(Processor& cpu, uint64_t linear) {
    // Under a large page, an address anywhere in it drops its records: with 2 MiB, 0x5FF000 also
    // drops 0x403000, since both divide to 2. Global ones go too.
    std::erase_if(cpu.cached, [&](const Translation& cached) {
        return cached.page * kPageSize / cached.mappedBytes == linear / cached.mappedBytes;
    });
}

void Machine::DropLocal(Processor& cpu) {
    std::erase_if(cpu.cached, [](const Translation& cached) { return !cached.isGlobal; });
}

// ---- Instructions ------------------------------------------------------------------------------

void Machine::Call(Processor& cpu, uint64_t function, uint64_t data, uint32_t count) {
    constexpr unsigned kMaxSteps = 1000;
    constexpr unsigned kValueBytes = sizeof(uint32_t);
    uint64_t rip = function;
    // JG is modelled just for flags that SUB left from the count. Other arithmetic clears this,
    // and a JG after it throws.
    bool isCountInFlags = false;
    const auto fetch = [&]<typename T>(T) {
        uint64_t value = 0;
        for (unsigned i = 0; i < sizeof(T); i++) {
            value |= Load(cpu, rip++, 1, Access::Fetch) << 8 * i;
        }
        return static_cast<T>(value);
    };
    const auto expect = [&](auto bytes) {
        if (fetch(bytes) != bytes) {
            throw Unknown();
        }
    };
    // The distance counts from the end of the instruction. It is fetched as an argument, so `rip`
    // is already past it here, and a jump not taken skips it as well.
    const auto jumpIf = [&](bool condition, int32_t distance) {
        rip += condition ? static_cast<uint64_t>(int64_t{distance}) : 0;
    };
    for (unsigned step = 0; step < kMaxSteps; step++) {
        const auto eax = static_cast<uint32_t>(cpu.rax);
        const bool hasBreakpoint = rip == cpu.breakpoint;
        const uint8_t opcode = fetch(uint8_t{});
        // Counted after the fetch, so an instruction whose first byte faults is no hit.
        cpu.hits += hasBreakpoint;
        switch (opcode) {
            case 0x03:  // ADD (RBX), EAX
                expect(uint8_t{0x03});
                cpu.rax = static_cast<uint32_t>(eax + Load(cpu, data, kValueBytes));
                isCountInFlags = false;
                break;
            case 0x05:  // ADD immediate, EAX
                cpu.rax = eax + fetch(uint32_t{});
                isCountInFlags = false;
                break;
            case 0x35:  // XOR immediate, EAX
                cpu.rax = eax ^ fetch(uint32_t{});
                isCountInFlags = false;
                break;
            case 0x7F:  // JG
                if (!isCountInFlags) {
                    throw Unknown();
                }
                jumpIf(static_cast<int32_t>(count) > 0, fetch(int8_t{}));
                break;
            case 0x83:  // SUB immediate, ECX
                expect(uint8_t{0xE9});
                // The immediate is signed: 0x01 takes 1 away and 0xFF adds 1.
                count -= static_cast<uint32_t>(int32_t{fetch(int8_t{})});
                isCountInFlags = true;
                break;
            case 0x89:  // MOV EAX, (RBX)
                expect(uint8_t{0x03});
                Store(cpu, data, eax, kValueBytes);
                break;
            case 0x90:  // NOP
                break;
            case 0xC3:  // RET
                return;
            case 0xE9:  // JMP
                jumpIf(true, fetch(int32_t{}));
                break;
            case 0xF0:  // LOCK ADD EAX, (RBX)
                expect(uint16_t{0x0301});
                AddTo(cpu, data, eax);
                isCountInFlags = false;
                break;
            case 0xFF:  // JMP RDX, which holds the function's address
                expect(uint8_t{0xE2});
                rip = function;
                break;
            default:
                throw Unknown();
        }
        // An instruction counts as one hit even when it both reads and writes the watched bytes.
        cpu.hits += std::exchange(cpu.isWatchHit, false);
    }
    throw Unknown();  // perhaps it never ends
}

}  // namespace modelMachine
