/*
 * Holds one content in several formats, keeps their total below a limit, and turns it into bytes
 * and back. Each format has a slot in items_, and SetItem is the one way in, for local data as for
 * those that Unserialize gets from a peer, so size and UTF-8 are checked in one place.
 * FilterByCaps drops what the capabilities don't allow.
 */
#include "lib/dnd/dndClipboard.h"

#include <algorithm>

#include "lib/hgfsServer/hgfsPack.h"
#include "lib/unicode/unicode.h"

namespace {

// Slot 0 counts too, hence 11, the number that also goes on the wire.
constexpr uint32_t kCount = DND_FORMAT_LAST + 1;

bool IsFormat(uint32_t format) { return format >= 1 && format <= DND_FORMAT_LAST; }

// Formats 7 to 10 have no row, so the filter leaves them as they are.
constexpr struct {
    uint32_t format;
    uint32_t caps;  // one of them is enough
} kFiltered[] = {
    {DND_FORMAT_TEXT, DND_CAP_DND_TEXT | DND_CAP_CP_TEXT},
    {DND_FORMAT_RTF, DND_CAP_DND_RTF | DND_CAP_CP_RTF},
    {DND_FORMAT_IMAGE, DND_CAP_DND_IMAGE | DND_CAP_CP_IMAGE},
    {DND_FORMAT_FILE_LIST, DND_CAP_DND_FILES | DND_CAP_CP_FILES},
    {DND_FORMAT_FILE_LIST_URI, DND_CAP_DND_FILES | DND_CAP_CP_FILES},
    {DND_FORMAT_FILE_CONTENTS, DND_CAP_DND_FILE_CONTENTS | DND_CAP_CP_FILE_CONTENTS},
};

}  // namespace

void DnDClipboard::Clear() {
    isChanged = true;
    items_ = {};
}

bool DnDClipboard::ClearItem(uint32_t format) {
    if (IsFormat(format)) {
        items_[format].reset();
    }
    return IsFormat(format);
}

bool DnDClipboard::SetItem(uint32_t format, std::span<const uint8_t> data) {
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    // ClearItem also checks the range, and removes the old item before the new one is judged. data
    // must therefore not point into that item.
    if (!ClearItem(format) || data.size() >= maxSize_ ||
        (format == DND_FORMAT_TEXT && !Unicode_IsValidUTF8String(text))) {
        return false;
    }
    items_[format].emplace(data.begin(), data.end());
    // With a limit of 100, an image of 60 and a new text of 50 make 110: there is no 10 to remove,
    // the image goes, and 50 is left.
    for (const uint32_t other : {10u, 6u, 3u, 1u}) {
        if (TotalSize() < maxSize_) {
            break;
        }
        items_[other].reset();
    }
    return true;
}

const std::vector<uint8_t>* DnDClipboard::GetItem(uint32_t format) const {
    return IsFormat(format) && items_[format] ? &*items_[format] : nullptr;
}

bool DnDClipboard::ItemExists(uint32_t format) const {
    const std::vector<uint8_t>* const item = GetItem(format);
    return item != nullptr && !item->empty();
}

bool DnDClipboard::IsEmpty() const { return TotalSize() == 0; }

size_t DnDClipboard::TotalSize() const {
    size_t size = 0;
    for (const auto& item : items_) {
        size += item ? item->size() : 0;
    }
    return size;
}

std::vector<uint8_t> DnDClipboard::Serialize() const {
    std::vector<uint8_t> bytes;
    HgfsWriter writer(&bytes);
    writer.Put(kCount);
    for (uint32_t format = 1; format < kCount; ++format) {
        // An absent item still takes its flag and a size of 0, so an empty clipboard is 4 + 10 * 5
        // + 1 = 55 bytes.
        const std::vector<uint8_t> item = items_[format].value_or(std::vector<uint8_t>());
        writer.Put<uint8_t>(items_[format] ? 1 : 0).Put(static_cast<uint32_t>(item.size()));
        bytes.insert(bytes.end(), item.begin(), item.end());
    }
    writer.Put<uint8_t>(isChanged ? 1 : 0);
    return bytes;
}

bool DnDClipboard::Unserialize(std::span<const uint8_t> bytes) {
    items_ = {};
    HgfsReader reader(bytes);
    // A larger count is cut to the slots there are; a smaller one leaves the later formats absent.
    const uint32_t count = std::min(reader.Take<uint32_t>(), kCount);
    for (uint32_t format = 1; format < count; ++format) {
        const bool isPresent = reader.Take<uint8_t>() != 0;
        const auto size = reader.Take<uint32_t>();
        if (isPresent && size != 0) {
            const std::span<const uint8_t> item = reader.Bytes(size);
            if (!reader.Ok() || !SetItem(format, item)) {
                items_ = {};
                return false;
            }
        }
    }
    // Catches input that ended within a flag or a size, which the loop doesn't check.
    if (!reader.Ok()) {
        items_ = {};
        return false;
    }
    // The flag may be missing, and isChanged then keeps its value.
    if (reader.Left() == 1) {
        isChanged = reader.Take<uint8_t>() != 0;
    }
    return true;
}

bool DnDClipboard::FilterByCaps(uint32_t caps) {
    for (const auto& [format, allowing] : kFiltered) {
        if ((caps & allowing) == 0) {
            items_[format].reset();
        }
    }
    return IsEmpty();
}
