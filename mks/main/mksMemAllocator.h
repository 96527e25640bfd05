// Standard containers whose memory counts under a tag of the screens' memory (mksMemMgr.h).
//
// A container can't report that it got no memory, so this uses the Safe calls: bound what a guest
// can make it hold.
#pragma once

#include <limits>

#include "mks/main/mksMemMgr.h"

template <typename T, MKSMemTag tag>
struct MKSMemAllocator {
    using value_type = T;
    // The standard's own rebinding knows type parameters only.
    template <typename U>
    struct rebind {
        using other = MKSMemAllocator<U, tag>;
    };

    MKSMemAllocator() = default;
    template <typename U>
    MKSMemAllocator(const MKSMemAllocator<U, tag>&) {}

    T* allocate(size_t count) {
        // A size that doesn't fit becomes one that no heap has, which the memory manager reports.
        const size_t most = std::numeric_limits<size_t>::max() / sizeof(T);
        return static_cast<T*>(MKSMemMgrSafeMallocAligned(
            tag, (count > most ? most : count) * sizeof(T), alignof(T) > 16 ? alignof(T) : 0));
    }
    void deallocate(T* block, size_t) { MKSMemMgrFree(tag, block); }

    template <typename U>
    bool operator==(const MKSMemAllocator<U, tag>&) const {
        return true;
    }
};
