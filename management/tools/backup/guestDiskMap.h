// Which parts of its disks the guest uses, as the tools of a Windows guest tell it in a file:
//
//     Version = "BITMAPPER_V2"        V1: disks are known by "adapter", V2: by "signature"
//     maxBitmapSize = "262144"
//     maxDisks = "2"                  as the machine has told
//     numDisks = "1"                  that follow; each ends with its bitmap
//     signature = "305419896"
//     adapter = "scsi0:0"
//     diskSize = "34359738368"        bytes
//     bitAlign = "64"                 KB that a bit stands for
//     diskBitmapSize = "65536"        bytes
//     diskBitmap = "…"                in Base64; the lowest bit of a byte comes first
//
// Main thread.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct GuestDiskBitmap {
    std::string signature;
    std::string adapter;
    uint64_t diskBytes = 0;
    uint32_t blockKB = 0;
    std::vector<uint8_t> used;  // a bit for each block of the disk

    // Whether the guest uses any of these bytes. True for what lies behind its disk.
    bool IsUsed(uint64_t firstByte, uint64_t endByte) const;
};
struct GuestDiskMap {
    enum class Key { Adapter, Signature };
    Key key = Key::Adapter;
    std::vector<GuestDiskBitmap> disks;
};

// Empty, with a line in the log, for a file with a fault. `numDisks` are the machine's.
std::optional<GuestDiskMap> GuestDiskMap_Parse(std::string_view file, uint32_t numDisks);

// Asks the guest. `done` is called once, possibly before this returns, and not any more when the
// machine powers off; it gets nothing from a guest that can't tell.
using GuestDiskMapDoneFn = std::function<void(std::optional<GuestDiskMap> map)>;
void GuestDiskMap_Fetch(uint32_t numDisks, GuestDiskMapDoneFn done);
