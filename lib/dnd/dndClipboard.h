// What a drag or a copy carries: one content in up to ten formats.
//
// Serialised, all numbers little-endian:
//
//     u32 11; then for each format u8 present, u32 size and so many bytes; at last u8 changed
//
// The file list of old guests (format 2) is
//
//     u64 0, u32 length of the names, u32 length of the paths, the names, the paths
//
// where each name or path is its u32 length and its bytes.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

enum DnDFormat : uint32_t {
    DND_FORMAT_TEXT = 1,  // UTF-8
    DND_FORMAT_FILE_LIST = 2,
    DND_FORMAT_RTF = 3,
    DND_FORMAT_FILE_LIST_URI = 4,
    DND_FORMAT_FILE_CONTENTS = 5,
    DND_FORMAT_IMAGE = 6,
    DND_FORMAT_LAST = 10,
};

// What the peers of a drag or a copy can do, and may.
enum DnDCaps : uint32_t {
    DND_CAP_VALID = 0x1,
    DND_CAP_DND = 0x2,
    DND_CAP_CP = 0x4,
    DND_CAP_DND_TEXT = 0x8,
    DND_CAP_CP_TEXT = 0x10,
    DND_CAP_DND_RTF = 0x20,
    DND_CAP_CP_RTF = 0x40,
    DND_CAP_DND_IMAGE = 0x80,
    DND_CAP_CP_IMAGE = 0x100,
    DND_CAP_DND_FILES = 0x200,
    DND_CAP_CP_FILES = 0x400,
    DND_CAP_DND_FILE_CONTENTS = 0x800,
    DND_CAP_CP_FILE_CONTENTS = 0x1000,
    DND_CAP_CP_ACTIVE = 0x2000,  // the clipboard travels without being asked for
};

inline constexpr size_t kDnDClipboardMaxSize = 4'194'191;

class DnDClipboard {
  public:
    explicit DnDClipboard(size_t maxSize = kDnDClipboardMaxSize) : maxSize_(maxSize) {}

    bool isChanged = true;

    void Clear();
    bool ClearItem(uint32_t format);  // false for a format that isn't one
    // Replaces the item. False, with the item gone, for one that is too large by itself and for a
    // text that isn't UTF-8. When all together are too large, others go: 10, 6, 3 and then 1.
    bool SetItem(uint32_t format, std::span<const uint8_t> data);
    const std::vector<uint8_t>* GetItem(uint32_t format) const;  // null when there is none
    bool ItemExists(uint32_t format) const;                      // and isn't empty
    bool IsEmpty() const;
    size_t TotalSize() const;

    std::vector<uint8_t> Serialize() const;
    // False, with all items gone, when the bytes aren't a clipboard.
    bool Unserialize(std::span<const uint8_t> bytes);
    // Removes the formats that no capability allows. True when nothing is left.
    bool FilterByCaps(uint32_t caps);

  private:
    size_t maxSize_;
    std::array<std::optional<std::vector<uint8_t>>, DND_FORMAT_LAST + 1> items_;  // 0 isn't used
};
