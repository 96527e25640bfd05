// What the managers share whose requests outlive the call that queues them.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <span>

#include "lib/aiomgr/aioMgr.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"

// A request with its own copy of the list, which takes no allocation for the usual lengths.
class KeptRequest : public AIORequest {
  public:
    explicit KeptRequest(const AIORequest& request) : AIORequest(request) {
        iovec* copy = few_.data();
        if (entries.size() > few_.size()) {
            many_ = std::make_unique<iovec[]>(entries.size());
            copy = many_.get();
        }
        std::copy(entries.begin(), entries.end(), copy);
        entries = {copy, entries.size()};
    }
    KeptRequest(const KeptRequest&) = delete;
    KeptRequest& operator=(const KeptRequest&) = delete;

  private:
    std::array<iovec, 16> few_;
    std::unique_ptr<iovec[]> many_;
};

// Direct I/O takes offsets, lengths and memory in multiples of this.
inline constexpr uint64_t kDirectAlignment = 512;

inline bool IsDirectAligned(uint64_t value) { return value % kDirectAlignment == 0; }

inline bool AreDirectAligned(std::span<const iovec> entries) {
    return std::all_of(entries.begin(), entries.end(), [](const iovec& entry) {
        return IsDirectAligned(reinterpret_cast<uintptr_t>(entry.iov_base) | entry.iov_len);
    });
}

// Whether the entries have room for `size` bytes.
inline bool Hold(std::span<const iovec> entries, uint64_t size) {
    for (const iovec& entry : entries) {
        if (size <= entry.iov_len) {
            return true;
        }
        size -= entry.iov_len;
    }
    return size == 0;
}

// Memory for direct I/O whose data lies elsewhere, warm for the usual lengths.
struct DirectBufferDeleter {
    void operator()(uint8_t* buffer) const {
        if (!FileIOAligned_PoolFree(buffer)) {
            free(buffer);
        }
    }
};
using DirectBuffer = std::unique_ptr<uint8_t[], DirectBufferDeleter>;

inline DirectBuffer AllocateDirectBuffer(size_t size) {
    void* buffer = FileIOAligned_PoolMalloc(size);
    if (buffer == nullptr) {
        buffer = aligned_alloc(kPageSize, (size + kPageSize - 1) / kPageSize * kPageSize);
        VERIFY_ALLOCATED(buffer);
    }
    return DirectBuffer(static_cast<uint8_t*>(buffer));
}
