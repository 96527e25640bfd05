// A paravirtual RDMA adapter's accesses to guest memory. The guest may change all of it at any
// time, page directories included, so nothing that was read there is kept.
#include <algorithm>
#include <atomic>
#include <cstring>

#include "devices/zorud/zorudInt.h"
#include "lib/misc/page.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

// 512 with pages of 4096 bytes.
constexpr uint32_t kEntries = kPageSize / sizeof(uint64_t);    // of a directory, and of a table
// The first page of a ring holds two pairs of indices, and this is the offset of the second.
constexpr uint64_t kDeviceIndices = sizeof(ZORUDRingIndices);  // those of the rings it fills

// The page address at that place of a directory or table; nullopt when there is none.
std::optional<uint64_t> ReadEntry(const ZORUDDevice& device, uint64_t page, uint32_t index) {
    uint64_t entry = 0;
    // In an aligned page an entry can't straddle two pages. An entry with low bits set is refused
    // below, not rounded.
    if (page % kPageSize != 0 || !ZORUD_CopyGuest(device, page + index * sizeof entry, &entry,
                                                  sizeof entry, ZORUDCopy::FromGuest)) {
        return std::nullopt;
    }
    return entry % kPageSize == 0 ? std::optional(entry) : std::nullopt;
}

}  // namespace

// Copies page by page, so a failure may leave the earlier pages copied. A length of zero succeeds
// without touching memory.
bool ZORUD_CopyGuest(const ZORUDDevice& device, uint64_t address, void* buffer, uint64_t length,
                     ZORUDCopy direction) {
    auto* bytes = static_cast<uint8_t*>(buffer);
    const bool toGuest = direction == ZORUDCopy::ToGuest;
    while (length != 0) {
        const uint64_t size = std::min(length, kPageSize - address % kPageSize);
        PhysMemHandle handle;
        if (!PhysMem_GetChecked(address, size, toGuest ? PHYSMEM_WRITE : PHYSMEM_READ,
                                device.requester, &handle)) {
            return false;
        }
        const bool isMemory = handle.IsMemory();
        if (isMemory) {
            memcpy(toGuest ? handle.data : bytes, toGuest ? bytes : handle.data, size);
        }
        // Released before the check, so that the early return doesn't keep the handle.
        PhysMem_Release(&handle);
        if (!isMemory) {
            return false;
        }
        address += size;
        bytes += size;
        length -= size;
    }
    return true;
}

// Treats the ring's pages as one contiguous range and walks the directory again for each page.
// With pages of 4096 bytes, offset 0x201010 is page 513: entry 1 of the directory, entry 1 of that
// table, byte 0x10.
bool ZORUD_CopyPages(const ZORUDDevice& device, const ZORUDRing& ring, uint64_t offset,
                     void* buffer, uint64_t length, ZORUDCopy direction) {
    auto* bytes = static_cast<uint8_t*>(buffer);
    while (length != 0) {
        const uint64_t index = offset / kPageSize;
        const uint64_t size = std::min(length, kPageSize - offset % kPageSize);
        if (index >= std::min(ring.numPages, kZORUDMaxRingPages)) {
            return false;
        }
        const auto table = ReadEntry(device, ring.directory, index / kEntries);
        const auto page = table ? ReadEntry(device, *table, index % kEntries) : std::nullopt;
        if (!page || !ZORUD_CopyGuest(device, *page + offset % kPageSize, bytes, size, direction)) {
            return false;
        }
        offset += size;
        bytes += size;
        length -= size;
    }
    return true;
}

// With `clear` 0 it only reads one byte, which shows that the directory, its first table and the
// first page can be reached. `clear` may be at most kPageSize, the size of the buffer.
bool ZORUD_InitRing(const ZORUDDevice& device, const ZORUDRing& ring, size_t clear) {
    uint8_t bytes[kPageSize] = {};
    return clear == 0 ? ZORUD_CopyPages(device, ring, 0, bytes, 1, ZORUDCopy::FromGuest)
                      : ZORUD_CopyPages(device, ring, 0, bytes, clear, ZORUDCopy::ToGuest);
}

bool ZORUD_WriteRing(const ZORUDDevice& device, const ZORUDRing& ring,
                     std::span<const uint8_t> element) {
    if (ring.numPages < 2 || ring.numPages > kZORUDMaxRingPages) {
        return false;
    }
    // The first page is for indices. Four pages of 4096 bytes and elements of 64 leave room for
    // 192, rounded down to 128 slots. The element must not be empty.
    const auto numSlots =
        std::bit_floor(static_cast<uint32_t>((ring.numPages - 1) * kPageSize / element.size()));
    ZORUDRingIndices indices;
    // Indices count to twice the number of slots, which tells a full ring from an empty one. With
    // 128 slots, tail 130 and head 2 mean full, while equal indices mean empty.
    if (!ZORUD_CopyPages(device, ring, kDeviceIndices, &indices, sizeof indices,
                         ZORUDCopy::FromGuest) ||
        (indices.tail | indices.head) >= 2 * numSlots ||
        indices.tail == (indices.head ^ numSlots)) {
        return false;
    }
    const uint64_t place = kPageSize + (indices.tail & (numSlots - 1)) * element.size();
    if (!ZORUD_CopyPages(device, ring, place, const_cast<uint8_t*>(element.data()), element.size(),
                         ZORUDCopy::ToGuest)) {
        return false;
    }
    std::atomic_thread_fence(std::memory_order_release);  // the element before its index
    uint32_t tail = (indices.tail + 1) & (2 * numSlots - 1);
    // Writes the tail alone, the first field of the pair, so that a head the guest moved meanwhile
    // isn't overwritten.
    return ZORUD_CopyPages(device, ring, kDeviceIndices, &tail, sizeof tail, ZORUDCopy::ToGuest);
}
