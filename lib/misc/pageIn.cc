#include "lib/misc/pageIn.h"

#include <sys/mman.h>

#include <cstdint>

#include "lib/misc/errnoGuard.h"
#include "lib/misc/page.h"

namespace {

void Populate(const void* memory, size_t bytes, int advice) {
    const ErrnoGuard keep;
    const uintptr_t first = reinterpret_cast<uintptr_t>(memory) & ~(kPageSize - 1);
    const uintptr_t end = reinterpret_cast<uintptr_t>(memory) + bytes;
    madvise(reinterpret_cast<void*>(first), end - first, advice);
}

}  // namespace

void PageIn_ForWriting(void* memory, size_t bytes) { Populate(memory, bytes, MADV_POPULATE_WRITE); }

void PageIn_ForReading(const void* memory, size_t bytes) {
    Populate(memory, bytes, MADV_POPULATE_READ);
}
