// Memory for large tables that begin as zeros and are mostly never used. The host provides a page
// when it is first touched, which on a virtual host takes longer than all else that is done with
// it.
#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>

#include "lib/misc/page.h"

namespace soft {

// Null, with errno, when the host refuses it.
inline void* ZeroedMemory_TryAllocate(size_t bytes) {
    void* const memory =
        mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) {
        return nullptr;
    }
    madvise(memory, bytes, MADV_NOHUGEPAGE);  // each would take up what thousands of entries need
    return memory;
}
inline void* ZeroedMemory_Allocate(size_t bytes) {
    void* const memory = ZeroedMemory_TryAllocate(bytes);
    return memory != nullptr ? memory : throw std::bad_alloc();
}
// Makes it zeros again. The host gets back the pages that lie in it.
inline void ZeroedMemory_Clear(void* memory, size_t bytes) {
    auto* const start = static_cast<uint8_t*>(memory);
    const size_t before = -reinterpret_cast<uintptr_t>(start) % kPageSize;
    const size_t whole = bytes > before ? (bytes - before) / kPageSize * kPageSize : 0;
    if (whole == 0 || madvise(start + before, whole, MADV_DONTNEED) != 0) {
        memset(start, 0, bytes);
        return;
    }
    memset(start, 0, before);
    memset(start + before + whole, 0, bytes - before - whole);
}
inline void ZeroedMemory_Free(void* memory, size_t bytes) { munmap(memory, bytes); }

// For a type that needs no constructor.
template <typename T>
struct ZeroedMemory_Deleter {
    void operator()(T* record) const { ZeroedMemory_Free(record, sizeof *record); }
};
template <typename T>
using Zeroed = std::unique_ptr<T, ZeroedMemory_Deleter<T>>;
template <typename T>
Zeroed<T> ZeroedMemory_TryMake() {
    return Zeroed<T>(static_cast<T*>(ZeroedMemory_TryAllocate(sizeof(T))));
}
template <typename T>
Zeroed<T> ZeroedMemory_Make() {
    return Zeroed<T>(static_cast<T*>(ZeroedMemory_Allocate(sizeof(T))));
}

}  // namespace soft
