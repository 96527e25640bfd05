// Memory for large tables that begin as zeros and are mostly never used. The host provides a page
// when it is first touched, which on a virtual host takes longer than all else that is done with
// it.
#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <memory>
#include <new>

namespace soft {

inline void* ZeroedMemory_Allocate(size_t bytes) {
    void* const memory =
        mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) {
        throw std::bad_alloc();
    }
    return memory;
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
Zeroed<T> ZeroedMemory_Make() {
    return Zeroed<T>(static_cast<T*>(ZeroedMemory_Allocate(sizeof(T))));
}

}  // namespace soft
