// The log of a VHDX image: changes to its metadata that may not have reached their place. They are
// never written to the file; whoever reads metadata sees them laid over it.
//
// The log is a ring of 4 KiB pages. An entry is a header, descriptors, and a page for each data
// descriptor. Integers are little-endian.
//
//     offset  length  header (64 bytes)
//     0       4       "loge"
//     4       4       CRC-32C of the entry, with 0 in this place
//     8       4       the entry's bytes
//     12      4       tail: the offset in the ring of the oldest entry that is still needed
//     16      8       sequence number
//     24      4       number of descriptors
//     32      16      the log's GUID
//     48      8       the file has at least this size
//     56      8       the file should have this size
//
//     offset  length  descriptor (32 bytes): "zero" or "desc"
//     4       4       desc: the page's last 4 bytes
//     8       8       desc: its first 8 bytes; zero: the number of bytes
//     16      8       offset in the file
//     24      8       sequence number
//
// A data page has "data" and the high half of the sequence number in place of its first 8 bytes,
// and the low half in place of its last 4.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <span>

#include "lib/disklib/diskLibError.h"
#include "lib/objlib/objLib.h"

using VhdxGuid = std::array<uint8_t, 16>;
inline constexpr size_t VHDX_PAGE_BYTES = 4096;

// Of a header or a log entry, whose own checksum is at offset 4.
bool Vhdx_ChecksumMatches(std::span<const uint8_t> record);

// The file as it would be with its log applied.
class VhdxOverlay {
  public:
    VhdxOverlay() = default;
    VhdxOverlay(ObjLibHandle file, uint64_t fileBytes)
        : file_(file), fileBytes_(fileBytes), endBytes_(fileBytes) {}

    // NEEDSREPAIR for a log without a whole sequence of entries, or a file that is too short for
    // it.
    [[nodiscard]] DiskLibError Replay(const VhdxGuid& guid, uint64_t logOffset, uint32_t logBytes);
    // Blocks.
    [[nodiscard]] DiskLibError Read(void* buffer, size_t bytes, uint64_t offset) const;

    uint64_t FileBytes() const { return fileBytes_; }
    // What lies between the file's end and this reads as zeros.
    uint64_t EndBytes() const { return endBytes_; }

  private:
    using Page = std::array<uint8_t, VHDX_PAGE_BYTES>;

    void Apply(std::span<const uint8_t> entry);
    void Zero(uint64_t offset, uint64_t end);
    bool IsZeroed(uint64_t offset) const;

    ObjLibHandle file_ = 0;  // borrowed
    uint64_t fileBytes_ = 0;
    uint64_t endBytes_ = 0;
    std::map<uint64_t, Page> pages_;      // by offset; they hold over the zeros
    std::map<uint64_t, uint64_t> zeros_;  // the end of each range by its offset; none overlap
};
