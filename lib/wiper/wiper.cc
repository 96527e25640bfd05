/*
 * Finds the mounted file systems whose free space can be wiped, and wipes it by filling it with
 * files of zeros. The mount table is read anew for each query, and its entries are classified by
 * file system and, on request, by whether they can be written. A wipe is a state that the caller
 * drives: each Wiper_Next either creates a file or writes a limited number of blocks to the newest
 * one, until it reports 100 percent or an error. The files stay open in the state, and closing
 * them gives the space back.
 */
#include "lib/wiper/wiper.h"

#include <sys/sysmacros.h>

#include <algorithm>
#include <memory>
#include <string_view>

#include "lib/file/file.h"
#include "lib/file/fileIO.h"
#include "lib/log/log.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"

namespace {

constexpr char kMountTable[] = "/etc/mtab";

// ---- Kinds of file systems ---------------------------------------------------------------------

enum class Device { Any, Disk };

// A row's message is the reason why a file system can't be wiped, and is empty for the others.
// With Device::Any the mount's device isn't looked at, as ZFS names a dataset there and not a
// device node.
struct FileSystem {
    std::string_view name;
    WiperType type;
    const char* message = "";
    Device device = Device::Disk;
};
// Names are compared whole, and a type without a row, such as tmpfs, counts as unknown and isn't
// wiped.
constexpr FileSystem kFileSystems[] = {
    {"autofs", WiperType::NotWipable, "autofs filesystem."},
    {"devpts", WiperType::NotWipable, "devpts filesystem."},
    {"nfs", WiperType::NotWipable, "Remote filesystem."},
    {"smbfs", WiperType::NotWipable, "Remote filesystem."},
    {"swap", WiperType::NotWipable, "Swap partition."},
    {"proc", WiperType::NotWipable, "proc filesystem."},
    {"ext2", WiperType::Ext2},
    {"ext3", WiperType::Ext3},
    {"ext4", WiperType::Ext4},
    {"hfs", WiperType::HFS},
    {"msdos", WiperType::FAT},
    {"ntfs", WiperType::NTFS},
    {"pcfs", WiperType::PCFS},
    {"reiserfs", WiperType::ReiserFS},
    {"ufs", WiperType::UFS},
    {"vfat", WiperType::FAT},
    {"zfs", WiperType::ZFS, "", Device::Any},
    {"xfs", WiperType::XFS},
    {"btrfs", WiperType::Btrfs},
};

// Whether a driver of disks has the number: the kernel lists the drivers that it has loaded.
bool IsDiskMajor(unsigned number) {
    // These numbers are accepted without a look at /proc/devices. Any other must be listed there
    // under one of the driver names.
    constexpr unsigned kFixed[] = {3, 8, 22, 43};
    constexpr std::string_view kDrivers[] = {"ide0", "ide1",          "sd",    "md",
                                             "nbd",  "device-mapper", "blkext"};
    if (std::ranges::find(kFixed, number) != std::end(kFixed)) {
        return true;
    }
    const std::unique_ptr<FILE, int (*)(FILE*)> devices(Posix_Fopen("/proc/devices", "r"), fclose);
    bool inBlockDevices = false;
    for (std::string line; devices && Util_ReadLine(devices.get(), &line) == UtilReadLine::Line;) {
        unsigned listed;
        char driver[62];
        // Character devices come first in the list and have numbers of their own, so a match only
        // counts once this heading has been seen.
        inBlockDevices |= line.starts_with("Block devices:");
        if (inBlockDevices && sscanf(line.c_str(), "%u %61s", &listed, driver) == 2 &&
            listed == number && std::ranges::find(kDrivers, driver) != std::end(kDrivers)) {
            return true;
        }
    }
    return false;
}

// Compares whole options: "ro,errors=remount-rw" doesn't have the option "rw".
bool HasOption(std::string_view options, std::string_view wanted) {
    while (!options.empty()) {
        const std::string_view option = options.substr(0, options.find(','));
        if (option == wanted) {
            return true;
        }
        // The last option has no comma behind it, so the minimum keeps the removal within the
        // text.
        options.remove_prefix(std::min(option.size() + 1, options.size()));
    }
    return false;
}

// Why nothing can be written there; empty when it can.
const char* FindObstacle(const FileSystem& fileSystem, const WiperMount& mount) {
    if (fileSystem.device == Device::Any) {
        return Posix_Access(mount.mountPoint, W_OK) == 0 ? "" : "Mount point not writable.";
    }
    struct stat status;
    if (Posix_Stat(mount.device, &status) != 0) {
        return "Unknown device.";
    }
    if (!S_ISBLK(status.st_mode)) {
        return "Not a block device.";
    }
    // st_rdev is the number of the device itself; st_dev would be that of the file system that
    // holds its node.
    if (!IsDiskMajor(major(status.st_rdev))) {
        return "Not a disk device.";
    }
    return HasOption(mount.options, "rw") ? "" : "Not writable.";
}

std::optional<std::vector<WiperMount>> ReadMountTable() {
    const std::unique_ptr<FILE, decltype(&endmntent)> table(Posix_Setmntent(kMountTable, "r"),
                                                            endmntent);
    if (table == nullptr) {
        Log("Could not open %s\n", kMountTable);
        return {};
    }
    std::vector<WiperMount> mounts;
    // The entry's strings are only good until the next call, so they are taken over before the
    // loop goes on.
    while (const mntent* const entry = Posix_Getmntent(table.get())) {
        mounts.push_back({entry->mnt_fsname, entry->mnt_dir, entry->mnt_type, entry->mnt_opts});
    }
    return mounts;
}

}  // namespace

// The mount point is returned in every case. Without the check for writability the table alone
// decides, and no device is touched.
WiperPartition WiperPartitionClassify(const WiperMount& mount, WiperCheck check) {
    const auto* const row = std::ranges::find(kFileSystems, mount.fileSystem, &FileSystem::name);
    if (row == std::end(kFileSystems)) {
        return {mount.mountPoint, WiperType::NotWipable, "Unknown filesystem. Contact Zorvan."};
    }
    if (row->type != WiperType::NotWipable && check == WiperCheck::Writability) {
        if (const std::string obstacle = FindObstacle(*row, mount); !obstacle.empty()) {
            return {mount.mountPoint, WiperType::NotWipable, obstacle};
        }
    }
    return {mount.mountPoint, row->type, row->message};
}

bool Wiper_Init() { return true; }

// Returns an empty text on success. The space is zeroed first, so it holds no old values after a
// failure.
std::string Wiper_GetSpace(const std::string& path, WiperSpace* space) {
    *space = {};
    struct statfs status;
    if (Posix_Statfs(path, &status) != 0) {
        return "Unable to statfs() the mount point";
    }
    // Widened first, so that the products below are computed in 64 bits.
    const auto blockBytes = static_cast<uint64_t>(status.f_bsize);
    space->availableBytes = blockBytes * status.f_bavail;
    // Some blocks may be reserved for root. With blocks of 4096 bytes, 1000 free and 950
    // available, root gets 4096000 free bytes and others 3891200; availableBytes is 3891200 for
    // both.
    space->freeBytes = blockBytes * (geteuid() == 0 ? status.f_bfree : status.f_bavail);
    space->totalBytes = blockBytes * status.f_blocks;
    return {};
}

std::optional<WiperPartition> Wiper_SinglePartitionOpen(const std::string& path, WiperCheck check) {
    const std::optional<std::vector<WiperMount>> mounts = ReadMountTable();
    if (!mounts) {
        return {};
    }
    const std::string trimmed = File_TrimTrailingSlashes(path);
    // Trimming can leave nothing of the root's path, which is "/" in the table.
    const std::string wanted = trimmed.empty() ? "/" : trimmed;
    auto found = std::ranges::find(*mounts, wanted, &WiperMount::mountPoint);
    if (found == mounts->end()) {
        // Failing an exact match, the first mount below the path is taken. The added slash makes
        // "/data" match "/data/a" but not "/database".
        found = std::ranges::find_if(*mounts, [&](const WiperMount& mount) {
            return mount.mountPoint.starts_with(trimmed + '/');
        });
    }
    if (found == mounts->end()) {
        Log("Could not find a mount point for %s in %s\n", path.c_str(), kMountTable);
        return {};
    }
    return WiperPartitionClassify(*found, check);
}

// Mounts that can't be wiped are in the list too, with their reasons. Nothing is returned only
// when the table can't be opened, which differs from an empty list.
std::optional<std::vector<WiperPartition>> Wiper_PartitionListOpen(WiperCheck check) {
    const std::optional<std::vector<WiperMount>> mounts = ReadMountTable();
    if (!mounts) {
        return {};
    }
    std::vector<WiperPartition> partitions;
    for (const WiperMount& mount : *mounts) {
        partitions.push_back(WiperPartitionClassify(mount, check));
    }
    return partitions;
}

// ---- Wiping ------------------------------------------------------------------------------------

struct WiperState {
    struct File {
        FileIODescriptor descriptor;  // without a name: its space goes with the descriptor
        uint64_t bytes = 0;
    };

    std::string mountPoint;
    std::vector<File> files;
    // True whenever there is no file to go on with, at the start too, so WriteBlocks can rely on
    // `files` not being empty.
    bool needsFile = true;
    // Only grows, so a name that was taken isn't tried again.
    uint32_t nextNumber = 0;
};

namespace {

constexpr size_t kBlockBytes = 64 << 10;

// Tries wiper0, wiper1 and so on. Only new files are created, so an existing one of that name is
// skipped and keeps its contents. Other failures end the search.
std::string AddFile(WiperState* state) {
    for (;;) {
        const std::string path =
            File_PathJoin(state->mountPoint, "wiper" + std::to_string(state->nextNumber++));
        WiperState::File file;
        // Zeros that are only in the host's cache when the file goes never reach the disk.
        const FileIOResult result = FileIO_Open(
            &file.descriptor, path, FIO_WRITE | FIO_SYNC | FIO_DELETE_ON_OPEN, FIO_ACT_CREATE_NEW);
        if (result == FIO_SUCCESS) {
            state->files.push_back(std::move(file));
            state->needsFile = false;
            return {};
        }
        if (result != FIO_EXISTS) {
            return "error.create";
        }
    }
}

// Sets `full` when there is no room left.
std::string WriteBlocks(WiperState* state, bool* full) {
    // At most 32 blocks of 64 KiB, or 2 MiB, in a call, so that the caller regularly gets to
    // report progress or cancel.
    constexpr int kBlocks = 32;
    constexpr uint64_t kLargestFile = INT32_MAX;  // that every file system holds
    static constexpr uint8_t kZeros[kBlockBytes] = {};
    WiperState::File& file = state->files.back();
    for (int i = 0; i < kBlocks; i++) {
        // 32767 blocks make 2147418112 bytes; one more would make 2147483648, just over the limit.
        // The next call then starts another file.
        if (file.bytes + kBlockBytes > kLargestFile) {
            state->needsFile = true;
            return {};
        }
        switch (FileIO_Write(file.descriptor, kZeros, kBlockBytes)) {
            case FIO_SUCCESS:
                file.bytes += kBlockBytes;
                break;
            // The file system's own limit can be lower; that calls for another file and isn't an
            // error.
            case FIO_FILE_TOO_BIG:
                state->needsFile = true;
                return {};
            case FIO_DEVICE_FULL:
                *full = true;
                return {};
            case FIO_QUOTA_EXCEEDED:
                return "User's disk quota exceeded";
            default:
                return "Unable to write to a wiper file";
        }
    }
    return {};
}

}  // namespace

// Touches no disk: the first file is created by the first Wiper_Next.
std::unique_ptr<WiperState> Wiper_Start(const WiperPartition& partition) {
    return std::unique_ptr<WiperState>(new WiperState{.mountPoint = partition.mountPoint});
}

// One step of the wipe. An empty result means success, and the caller goes on until the percentage
// is 100. After an error the percentage is left unchanged.
std::string Wiper_Next(WiperState* state, int* percent) {
    constexpr uint64_t kLeftFree = 5 << 20;  // other programs need some
    constexpr int kDone = 100;
    WiperSpace space;
    std::string error = Wiper_GetSpace(state->mountPoint, &space);
    // Measured before the step, so the end is noticed either here, with 5 MiB or less available,
    // or by a write that finds the device full.
    bool full = error.empty() && space.availableBytes <= kLeftFree;
    if (error.empty() && !full) {
        error = state->needsFile ? AddFile(state) : WriteBlocks(state, &full);
    }
    if (full || !error.empty()) {
        // Closing the files frees their space at once, after an error as well as at the end. With
        // none left, the next step must create one.
        state->files.clear();
        state->needsFile = true;
    }
    // 100 is kept for the end; before it the value is from 0 to 99. With a quarter of the space
    // available, 0.25 * 99 is cut to 24, which gives 75.
    if (full) {
        *percent = kDone;
    } else if (error.empty()) {
        *percent = kDone - 1 -
                   static_cast<int>(static_cast<double>(space.availableBytes) /
                                    static_cast<double>(space.totalBytes) * (kDone - 1));
    }
    return error;
}

// Takes ownership of the state, so a caller that holds it in the unique_ptr from Wiper_Start must
// release it first. Files still open are closed with it.
void Wiper_Cancel(WiperState* state) { delete state; }
