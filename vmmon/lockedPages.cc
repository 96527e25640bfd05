/*
 * Keeps a sparse bitmap of page numbers and brings pages in before it records them. Locking and
 * allocating set bits through Record, unlocking and freeing clear them through Forget, and the
 * queries read the same state under the same lock. A block comes into being with its first page
 * and goes with its last. Nothing here calls mlock: a bit is a record, and what it promises rests
 * on the earlier write or population of the page.
 */
#include "vmmon/lockedPages.h"

#include <sys/mman.h>

#include <bit>
#include <csetjmp>
#include <map>
#include <memory>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/misc/page.h"
#include "lib/sig/sig.h"
#include "vmmon/requests.h"

namespace {

// Machines lock millions of pages, mostly in long runs: a bit for each, in blocks of 2 MiB.
constexpr uint64_t kPagesPerBlock = 512;
constexpr uint64_t kPagesPerWord = 64;

struct Block {
    uint64_t words[kPagesPerBlock / kPagesPerWord] = {};
    // Number of bits set in `words`, so that Forget sees an empty block without scanning it.
    uint32_t count = 0;
};

struct Mapping {
    void* address;
    size_t bytes;
};

struct State {
    std::unique_ptr<MXUserExclLock> lock{MXUser_CreateExclLock("vmmonPages", 0xff000004)};
    // Guarded by `lock`:
    std::map<uint64_t, Block> blocks;  // by page number / kPagesPerBlock; none is empty
    uint32_t count = 0;
    std::vector<Mapping> allocated;
};

State& GetState() {
    static State& state = *new State;  // threads may use it until the process ends
    return state;
}

struct Place {
    uint64_t block;
    size_t word;
    uint64_t bit;
};
// Page 1,000 is in block 1 at offset 488, which is word 7, bit 40. The bit can be taken from `mpn`
// itself because a block is a whole number of words.
constexpr Place PlaceOf(uint64_t mpn) {
    return {mpn / kPagesPerBlock, mpn % kPagesPerBlock / kPagesPerWord,
            uint64_t{1} << mpn % kPagesPerWord};
}

// The caller holds the lock. Recording a page twice counts it once, so a single Forget undoes any
// number of locks.
void Record(State* state, uint64_t mpn) {
    const Place place = PlaceOf(mpn);
    Block& block = state->blocks[place.block];
    if ((block.words[place.word] & place.bit) == 0) {
        block.words[place.word] |= place.bit;
        block.count++;
        state->count++;
    }
}

// The caller holds the lock. Pages without a record are passed over, so LockedPages_FreeAllocated
// may meet some that were unlocked one by one.
void Forget(State* state, uint64_t mpn) {
    const Place place = PlaceOf(mpn);
    const auto found = state->blocks.find(place.block);
    if (found == state->blocks.end() || (found->second.words[place.word] & place.bit) == 0) {
        return;
    }
    found->second.words[place.word] &= ~place.bit;
    state->count--;
    if (--found->second.count == 0) {
        state->blocks.erase(found);
    }
}

// Brings the page in, by a write that changes nothing: what was only read may be the one page of
// zeros that the host has, or a hole in a file on a full disk. A fault is an answer: the page isn't
// mapped, or there is no room for it.
bool Touch(uint64_t address) {
    jmp_buf fault;
    if (setjmp(fault) != 0) {
        return false;
    }
    Sig_SetFaultJmpBuf(&fault);
    // The locked OR is atomic: a write to the same byte by another thread at that moment isn't
    // lost.
    asm volatile("lock orb $0, %0" : "+m"(*reinterpret_cast<char*>(address)));
    Sig_SetFaultJmpBuf(nullptr);
    return true;
}

}  // namespace

bool LockedPages_Lock(uint64_t address) {
    // Before the lock is taken: a fault jumps out of Touch, and the page may take long to come in.
    if (!Touch(address)) {
        return false;
    }
    State& state = GetState();
    ExclLockScope hold(state.lock.get());
    Record(&state, address >> kPageShift);
    return true;
}

void LockedPages_Unlock(uint64_t mpn) {
    State& state = GetState();
    ExclLockScope hold(state.lock.get());
    Forget(&state, mpn);
}

bool LockedPages_Contains(uint64_t mpn) {
    State& state = GetState();
    ExclLockScope hold(state.lock.get());
    const Place place = PlaceOf(mpn);
    const auto found = state.blocks.find(place.block);
    return found != state.blocks.end() && (found->second.words[place.word] & place.bit) != 0;
}

uint64_t LockedPages_Next(uint64_t mpn) {
    State& state = GetState();
    ExclLockScope hold(state.lock.get());
    const uint64_t from = mpn == kVMMonNoMPN ? 0 : mpn + 1;
    for (auto block = state.blocks.lower_bound(from / kPagesPerBlock); block != state.blocks.end();
         ++block) {
        const uint64_t first = block->first * kPagesPerBlock;
        // After page 1,000, `from` is 1,001 and `first` 512: 489 are skipped, so the search starts
        // in word 7 with the bits below 41 masked off. In later blocks nothing is skipped.
        const uint64_t skipped = from > first ? from - first : 0;
        for (size_t word = skipped / kPagesPerWord; word < std::size(block->second.words); word++) {
            uint64_t bits = block->second.words[word];
            if (word == skipped / kPagesPerWord) {
                bits &= ~uint64_t{0} << skipped % kPagesPerWord;
            }
            if (bits != 0) {
                return first + word * kPagesPerWord + std::countr_zero(bits);
            }
        }
    }
    return kVMMonNoMPN;
}

uint32_t LockedPages_Count() {
    State& state = GetState();
    ExclLockScope hold(state.lock.get());
    return state.count;
}

bool LockedPages_Allocate(uint32_t count, uint64_t* mpns) {
    const size_t bytes = count * kPageSize;
    // MAP_POPULATE asks for the pages during the call, so they are recorded without Touch. A count
    // of 0 fails, as mmap refuses an empty length.
    void* const pages = mmap(nullptr, bytes, PROT_READ | PROT_WRITE,
                             MAP_PRIVATE | MAP_ANONYMOUS | MAP_POPULATE, -1, 0);
    if (pages == MAP_FAILED) {
        return false;
    }
    State& state = GetState();
    ExclLockScope hold(state.lock.get());
    state.allocated.push_back({pages, bytes});
    for (uint32_t i = 0; i < count; i++) {
        mpns[i] = (reinterpret_cast<uintptr_t>(pages) >> kPageShift) + i;
        Record(&state, mpns[i]);
    }
    return true;
}

void LockedPages_FreeAllocated() {
    State& state = GetState();
    ExclLockScope hold(state.lock.get());
    for (const Mapping& mapping : state.allocated) {
        const uint64_t first = reinterpret_cast<uintptr_t>(mapping.address) >> kPageShift;
        for (uint64_t page = 0; page < mapping.bytes >> kPageShift; page++) {
            // Under the same lock as munmap: once unmapped, these addresses can go to another
            // thread, whose new record must not be cleared here.
            Forget(&state, first + page);
        }
        munmap(mapping.address, mapping.bytes);
    }
    state.allocated.clear();
}
