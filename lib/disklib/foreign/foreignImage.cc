/*
 * Supplies what the readers of other programs' disk images share: a made-up legacy description
 * with a geometry, a test for overlapping blocks, and the decoding and placing of stored paths. A
 * description starts out without a parent, and ForeignImage_SetParent then turns it into that of a
 * child. A stored path is decoded first and then joined to the image's directory. The functions
 * keep no state between calls.
 */
#include "lib/disklib/foreign/foreignImage.h"

#include <algorithm>

#include "lib/disklib/common/extentFile.h"
#include "lib/file/file.h"

namespace {

constexpr uint32_t kMaxCylinders = 65535;
constexpr uint32_t kMaxHeads = 16;
constexpr uint32_t kMinHeads = 4;
constexpr uint32_t kFewCylinders = 1024;

// The fewest sectors a track with which the disk has few cylinders; else the most that there can
// be.
void SetGeometry(uint64_t capacity, DescriptorLegacyInfo* info) {
    const uint64_t sectors = std::min<uint64_t>(capacity, kMaxCylinders * kMaxHeads * 255);
    info->heads = kMaxHeads;
    // The default for large disks; the branches below replace it when fewer sectors a track will
    // do.
    info->sectors = sectors >= kMaxCylinders * kMaxHeads * 63 ? 255 : 63;
    const uint64_t heads =
        std::max<uint64_t>(DivideRoundingUp(sectors / 17, kFewCylinders), kMinHeads);
    // 20000 sectors make 1176 tracks of 17, which 4 heads cover in 294 cylinders. 400000 sectors
    // would need 23 heads, more than there can be, so they get 31 sectors and 16 heads.
    if (heads <= kMaxHeads && sectors / 17 < heads * kFewCylinders) {
        info->heads = heads;
        info->sectors = 17;
    } else if (sectors / 31 < kMaxHeads * kFewCylinders) {
        info->sectors = 31;
    }
    info->cylinders = sectors / info->sectors / info->heads;
}

}  // namespace

DescriptorLegacyInfo ForeignImage_LegacyInfo(uint64_t capacity, uint32_t virtualHWVersion) {
    DescriptorLegacyInfo info = {.capacity = capacity,
                                 .memberCapacity = capacity,
                                 .contentID = FOREIGN_CONTENT_ID,
                                 .toolsVersion = 1,
                                 .virtualHWVersion = virtualHWVersion,
                                 .adapter = LEGACY_ADAPTER_BUSLOGIC};
    SetGeometry(capacity, &info);
    return info;
}

void ForeignImage_SetParent(const std::string& parentPath, DescriptorLegacyInfo* info) {
    info->hasParent = true;
    info->parentFileName = parentPath;
    info->parentContentID = FOREIGN_CONTENT_ID;
    // A child states no geometry of its own.
    info->cylinders = info->heads = info->sectors = 0;
}

bool ForeignImage_BlocksOverlap(std::vector<uint32_t> firstSectors, uint32_t absent,
                                uint64_t blockSectors) {
    // The list is a copy, so the caller's order survives. Absent entries share one value and would
    // otherwise count as overlapping.
    std::erase(firstSectors, absent);
    std::ranges::sort(firstSectors);
    // Once sorted, neighbours are enough: if any two blocks overlap, some adjacent pair does.
    // Starts at 8 and 12 with 8 sectors each overlap, and equal starts do too.
    return std::ranges::adjacent_find(firstSectors, [=](uint32_t first, uint32_t next) {
               return next - first < blockSectors;
           }) != firstSectors.end();
}

std::optional<std::string> ForeignImage_DecodePath(std::span<const uint8_t> bytes,
                                                   UnicodeEncoding encoding) {
    // An even size also keeps the second byte of each pair in the loop below within the span.
    if (bytes.size() % 2 != 0) {
        return std::nullopt;
    }
    size_t length = 0;
    while (length < bytes.size() && (bytes[length] | bytes[length + 1]) != 0) {
        length += 2;
    }
    if (length == 0 || !Unicode_IsBufferValid(bytes.data(), length, encoding)) {
        return std::nullopt;
    }
    std::string path = Unicode_AllocWithLength(bytes.data(), length, encoding);
    std::ranges::replace(path, '\\', '/');
    return path;
}

std::string ForeignImage_PathBeside(const std::string& imagePath, const std::string& relative) {
    std::string directory;
    // If the full path can't be found, the path as given is split instead.
    File_SplitName(File_FullPath(imagePath).value_or(imagePath), &directory, nullptr);
    return directory + relative;
}
