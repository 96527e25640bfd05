// Containers whose memory comes from the heap of the monitor's loader (lib/misc/l2Libc.h): its own
// arena while an image is built, the ordinary heap otherwise.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "lib/misc/l2Libc.h"

template <typename T>
struct LoaderAllocator {
    using value_type = T;

    LoaderAllocator() = default;
    template <typename U>
    LoaderAllocator(const LoaderAllocator<U>&) {}

    // The arena's blocks aren't aligned: the byte below an aligned block tells how far it was
    // moved.
    T* allocate(size_t count) {
        size_t bytes;
        if (__builtin_mul_overflow(count, sizeof(T), &bytes) || bytes > SIZE_MAX - kAlignment) {
            bytes = SIZE_MAX - kAlignment;  // which no heap has
        }
        char* block = static_cast<char*>(L2Libc_Malloc(bytes + kAlignment));
        const size_t shift = kAlignment - reinterpret_cast<uintptr_t>(block) % kAlignment;
        block[shift - 1] = static_cast<char>(shift);
        return reinterpret_cast<T*>(block + shift);
    }
    void deallocate(T* memory, size_t) {
        char* block = reinterpret_cast<char*>(memory);
        L2Libc_Free(block - block[-1]);
    }
    template <typename U>
    bool operator==(const LoaderAllocator<U>&) const {
        return true;
    }

  private:
    static constexpr size_t kAlignment = alignof(std::max_align_t);
    static_assert(alignof(T) <= kAlignment);
};

template <typename T>
using LoaderVector = std::vector<T, LoaderAllocator<T>>;
template <typename T>
using LoaderList = std::list<T, LoaderAllocator<T>>;
using LoaderString = std::basic_string<char, std::char_traits<char>, LoaderAllocator<char>>;
template <typename Value>
using LoaderNameMap =
    std::unordered_map<std::string_view, Value, std::hash<std::string_view>, std::equal_to<>,
                       LoaderAllocator<std::pair<const std::string_view, Value>>>;
