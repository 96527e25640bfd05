// The space of the host's file systems, and wiping what is free there: zeros in every free block
// let the virtual disk below shrink.
//
//     std::unique_ptr<WiperState> wipe = Wiper_Start(partition);
//     for (int percent = 0; percent < 100;) {
//         if (const std::string error = Wiper_Next(wipe.get(), &percent); !error.empty()) { ... }
//     }
//
// For a program of the guest's tools that prepares a disk for shrinking. This program doesn't link
// it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

bool Wiper_Init();  // true

struct WiperSpace {
    uint64_t availableBytes = 0;  // to ordinary users
    uint64_t freeBytes = 0;       // to this process
    uint64_t totalBytes = 0;
};
// Of the file system that has the path. The result says what is wrong; it is empty on success.
std::string Wiper_GetSpace(const std::string& path, WiperSpace* space);

// The numbers are passed on to clients.
enum class WiperType : uint32_t {
    NotWipable = 0,
    Ext2 = 1,
    Ext3 = 2,
    ReiserFS = 3,
    NTFS = 4,
    FAT = 5,
    UFS = 6,
    PCFS = 7,
    Ext4 = 8,
    HFS = 9,
    ZFS = 10,
    XFS = 11,
    Btrfs = 12,
};
struct WiperPartition {
    std::string mountPoint;
    WiperType type = WiperType::NotWipable;
    std::string message;  // why it can't be wiped
};
// Whether it is looked at that the file system can be written and lies on a disk.
enum class WiperCheck { TypeOnly, Writability };

// The file system that is mounted at the path, else the first one below it.
std::optional<WiperPartition> Wiper_SinglePartitionOpen(const std::string& path, WiperCheck check);
std::optional<std::vector<WiperPartition>> Wiper_PartitionListOpen(WiperCheck check);

// A wipe in progress.
struct WiperState;
// Ends it, which frees the space again. Null is allowed; a unique_ptr does it by itself.
void Wiper_Cancel(WiperState* state);

template <>
struct std::default_delete<WiperState> {
    void operator()(WiperState* state) const { Wiper_Cancel(state); }
};

std::unique_ptr<WiperState> Wiper_Start(const WiperPartition& partition);
// Writes up to 2 MiB. Done, with the space free again, at 100 percent or after an error, which the
// result tells; it is empty otherwise.
std::string Wiper_Next(WiperState* state, int* percent);

// For tests: what a line of the mount table says.
struct WiperMount {
    std::string device, mountPoint, fileSystem, options;
};
WiperPartition WiperPartitionClassify(const WiperMount& mount, WiperCheck check);
