#include "qev/main/host/startMemory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "lib/misc/page.h"
#include "lib/misc/pageIn.h"

// By the linker.
extern "C" const char __ehdr_start;
extern "C" const char etext;

namespace {

constexpr uintptr_t kHugePageSize = 2 << 20;
constexpr size_t kHeapSize = 2 * kHugePageSize;  // nearly what the smallest machine needs

// Lets the heap go on at the next boundary of huge pages, and grow by two of them in one step.
void BringInHeap() {
    // Around what it gives out the C library keeps notes, on one more page on each side: a page
    // that is in use can't become part of a huge one.
    constexpr size_t kBlockSize = kHeapSize + 2 * kPageSize;
    // It maps a block of this size by itself, until it has freed one.
    void* volatile block = malloc(kBlockSize);  // volatile: or the compiler leaves out both calls
    free(block);

    const auto end = reinterpret_cast<uintptr_t>(sbrk(0));
    const uintptr_t first = (end + kPageSize + kHugePageSize - 1) & ~(kHugePageSize - 1);
    if (sbrk(static_cast<intptr_t>(first - kPageSize - end)) == reinterpret_cast<void*>(-1)) {
        return;
    }
    block = malloc(kBlockSize);
    if (reinterpret_cast<uintptr_t>(sbrk(0)) >= first + kHeapSize) {  // it may be another library's
        auto* const heap = reinterpret_cast<void*>(first);
        madvise(heap, kHeapSize, MADV_HUGEPAGE);
        PageIn_ForWriting(heap, kHeapSize);
    }
    free(block);
}

}  // namespace

void StartMemory_BringIn() {
    PageIn_ForReading(&__ehdr_start, static_cast<size_t>(&etext - &__ehdr_start));
    BringInHeap();
}
