// The descriptor of an open link: finding out what a path holds, opening the extents that it lists,
// and storing changes.
//
// Others are kept out by the lock file of the descriptor's path, which is taken before the
// descriptor is read, and by those of extents in other files, since two descriptors may list the
// same one. They are held as long as the record lives.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "lib/disklib/dataKeys.h"
#include "lib/disklib/descriptor/descriptorText.h"
#include "lib/disklib/extent.h"
#include "lib/file/fileIO.h"

// What is behind a descriptor. From Vhdx on these are images of other programs, for which a
// descriptor is made up and never stored.
enum class DescriptorKind {
    Text,          // in a file of its own, or inside a sparse extent
    Encrypted,     // the same in a package
    LegacyText,    // only its version lines are stored
    LegacySparse,  // the headers of the extents stand in for it
    SparseMember,  // a sparse extent whose descriptor is elsewhere: no disk
    Vhdx,
    VpcSparse,
    VpcFlat,
    Nbd,
    Parallels2xSparse,
    Parallels2xFlat,
    Parallels3x,
    Plugin,
};

struct DiskDescriptor {
    std::string path;
    DescriptorKind kind = DescriptorKind::Text;
    // Where it lies inside a sparse extent, in bytes; a size of 0 for a file of its own.
    uint64_t embeddedOffset = 0;
    uint64_t embeddedSize = 0;
    std::optional<KeySafe> packageSafe;  // unlocked; of DescriptorKind::Encrypted
    DescriptorContents contents;
    bool dirty = false;  // the file may differ from `contents`
    FileIODescriptor lock;
    std::vector<FileIODescriptor> extentLocks;  // by real path
};

using DiskExtentList = std::vector<std::unique_ptr<DiskExtent>>;

// What all links of a chain are opened with.
struct DescriptorOpenContext {
    const KeySafeUserRing* ring = nullptr;
    DiskLibKeyTable keys;  // gathers the data keys: a child may hold those of its parents
    DiskChainLock* lock = nullptr;
};

// Finds the kind and reads nothing else. INVALIDDISK for a file that is no disk.
[[nodiscard]] DiskLibError DescriptorIdentify(const std::string& path, DescriptorKind* kind);

// `dataKey` stays null for a link that isn't encrypted, and with OPEN_NOIO also when the key is not
// at hand. Nothing is written.
[[nodiscard]] DiskLibError DescriptorOpen(const std::string& path, uint32_t openFlags,
                                          DescriptorOpenContext* context,
                                          DiskDescriptor* descriptor, DiskExtentList* extents,
                                          std::shared_ptr<CryptoDataKey>* dataKey);
// One of its extents. Of `params` the flags, the start, the lock and the key count.
[[nodiscard]] DiskLibError DescriptorOpenExtent(const DescriptorExtent& line,
                                                DiskExtentOpenParams params,
                                                const std::string& directory,
                                                std::unique_ptr<DiskExtent>* extent);
// Reads a text or a package again; other kinds stay as they are. Unchanged on failure.
[[nodiscard]] DiskLibError DescriptorReread(DiskDescriptor* descriptor,
                                            const KeySafeUserRing* ring);

// Whether a write would get as far as the file.
[[nodiscard]] DiskLibError Descriptor_CheckStorable(DiskDescriptor* descriptor);
// Stores a dirty descriptor; it is on stable storage afterwards. `extents` are the link's.
[[nodiscard]] DiskLibError Descriptor_Write(DiskDescriptor* descriptor,
                                            std::span<const std::unique_ptr<DiskExtent>> extents);
// Creates the file of a descriptor that has one of its own; nothing is left of it on failure.
[[nodiscard]] DiskLibError Descriptor_WriteNew(DiskDescriptor* descriptor,
                                               const std::string& permissionHint);

void DiskLib_SetLastFailedDescriptor(const std::string& path);
