// The items of a group: their heads, the search for one, and values.
#include <algorithm>

#include "lib/checkpointdumper/dumper.h"
#include "lib/checkpointdumper/dumperInt.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"

namespace {

// The fields of a tag.
constexpr int kNameLengthShift = 8;
// For example, a 4-byte value with a name of 5 bytes and one index has the tag 5 << 8 | 1 << 6 | 4
// = 0x544.
constexpr int kNumIndicesShift = 6;
constexpr uint16_t kNumIndicesMask = 0x3;
constexpr uint16_t kTypeMask = 0x3F;

constexpr size_t kTagBytes = 2;
constexpr size_t kIndexBytes = 4;
constexpr uint32_t kMaxIndices = 2;
// Stored length, size and length of the padding: 8 + 8 + 2.
constexpr size_t kBlockFieldBytes = 18;
constexpr size_t kNarrowBlockFieldBytes = 8;
// The densest record: one stored byte stands for a whole page. DecodeBlock uses it to bound the
// size that a compressed block may claim.
constexpr uint64_t kMaxBytesPerStoredByte = 4096;  // a record of zeros

using CacheKey = decltype(Dumper::cache)::key_type;

// Drops a second index that comes without a first, so that the key equals the one ReadNextItem
// builds for an item without indices.
CacheKey CacheKeyOf(DumperKey key) {
    return {std::string(key.name), key.index1, key.index1 == -1 ? -1 : key.index2};
}

// False when the block doesn't lie in the rest of its group. `at` is at its fields, and the
// position behind them.
bool DecodeBlock(const Dumper* dumper, const uint8_t* at, uint64_t groupEnd, DumperItem* item) {
    if (dumper->version == kDumperNarrowVersion) {
        // The one size of version 7 serves as both, and its offset is absolute; later versions
        // count the padding from the end of the fields.
        item->size = item->storedLength = DumperTake(&at, 4);
        item->dataOffset = DumperTake(&at, 4);
    } else {
        item->storedLength = DumperTake(&at, 8);
        item->size = DumperTake(&at, 8);
        item->dataOffset = dumper->position + DumperTake(&at, 2);
    }
    // An offset before the position would send the search backwards. The offset is compared with
    // the group's end first, so that the subtraction can't wrap, and no sum of numbers from the
    // file can overflow.
    if (item->dataOffset < dumper->position || item->dataOffset > groupEnd ||
        item->storedLength > groupEnd - item->dataOffset) {
        return false;
    }
    // The division rounds down, so 10 stored bytes allow a compressed block to claim up to 45,055
    // bytes.
    return item->type == DUMPER_ITEM_BLOCK
               ? item->size <= item->storedLength
               : item->size / kMaxBytesPerStoredByte <= item->storedLength;
}

// Reads the head of the current group's next item, and leaves the position at the data of a block.
// False at the group's end and after an error.
bool ReadNextItem(Dumper* dumper, CacheKey* key, DumperItem* item) {
    if (dumper->currentGroup == nullptr || dumper->scanEnded || dumper->ioError) {
        return false;
    }
    // Must be at a tag. A block that is being read has to be ended before the next search, as its
    // data would be taken for items.
    const uint64_t start = dumper->position;
    const uint64_t groupEnd = dumper->currentGroup->offset + dumper->currentGroup->size;
    uint16_t tag = 0;
    // A group may end at its size, at a failed read or at the tag 0. Each is remembered, so that
    // later searches don't read on into what follows.
    if (start >= groupEnd || !DumperRead(dumper, &tag, kTagBytes) || tag == 0) {
        dumper->scanEnded = true;
        return false;
    }
    const uint32_t nameLength = tag >> kNameLengthShift;
    const uint32_t numIndices = tag >> kNumIndicesShift & kNumIndicesMask;
    *item = {.type = static_cast<uint8_t>(tag & kTypeMask)};
    const auto corrupt = [&] {
        Log("DUMPER: Found corrupt checkpoint file @%lu. Tag <%u.%u.%u>.\n", start, nameLength,
            numIndices, item->type);
        Dumper_SetError(dumper, kDumperCorruption);
        return false;
    };
    // The type of a value is also its number of bytes.
    size_t fieldBytes = item->type;
    if (item->IsBlock()) {
        fieldBytes =
            dumper->version == kDumperNarrowVersion ? kNarrowBlockFieldBytes : kBlockFieldBytes;
    }
    const size_t headBytes = nameLength + numIndices * kIndexBytes + fieldBytes;
    // The tag's fields can hold more than the format allows: names up to 255 bytes, 3 indices,
    // types 9 to 61. Refusing these keeps the read below within `head`, and the last test keeps it
    // within the group.
    if (nameLength == 0 || nameLength > kDumperMaxName || numIndices > kMaxIndices ||
        item->type == 0 || (item->IsBlock() && item->type < DUMPER_ITEM_COMPRESSED_BLOCK) ||
        kTagBytes + headBytes > groupEnd - start) {
        return corrupt();
    }
    uint8_t head[kDumperMaxName + kMaxIndices * kIndexBytes + kBlockFieldBytes];
    if (!DumperRead(dumper, head, headBytes)) {
        Log("DUMPER: Unexpected read errors dumping an item.\n");
        return false;
    }
    const uint8_t* at = head + nameLength;
    auto& [name, index1, index2] = *key;
    name.assign(head, head + nameLength);
    index1 = numIndices > 0 ? static_cast<int32_t>(DumperTake(&at, kIndexBytes)) : -1;
    index2 = numIndices > 1 ? static_cast<int32_t>(DumperTake(&at, kIndexBytes)) : -1;
    if (!item->IsBlock()) {
        item->size = item->type;
        item->value = DumperTake(&at, item->type);
        return true;
    }
    return DecodeBlock(dumper, at, groupEnd, item) || corrupt();
}

// Reading the head of a value has already moved the position behind it; only a block has data left
// to pass.
void PassOver(Dumper* dumper, const DumperItem& item) {
    if (item.IsBlock()) {
        DumperSeek(dumper, item.dataOffset + item.storedLength);
    }
}

// Of a block, only the place and the sizes are kept, not the data, so the cache stays small
// however long the block is.
void Keep(Dumper* dumper, CacheKey key, const DumperItem& item) {
    dumper->cache.emplace(std::move(key), item);
    PassOver(dumper, item);
}

// Searches on, and keeps the other items that it meets.
std::optional<DumperItem> Scan(Dumper* dumper, const CacheKey& wanted) {
    CacheKey key;
    DumperItem item;
    while (ReadNextItem(dumper, &key, &item)) {
        // The wanted item isn't cached, and if it is a block, the position stays at its data.
        if (key == wanted) {
            return item;
        }
        // The search never goes back, so an item that is passed here can later be found only in
        // the cache.
        Keep(dumper, key, item);
    }
    return std::nullopt;
}

// Whether a value can be handed over as one of another size.
bool IsConvertible(DumperKey key, const DumperItem& item, size_t size) {
    constexpr char kName[] = "DumperGetItemData";
    const std::string name(key.name);
    const auto wanted = static_cast<uint32_t>(size);
    if (item.IsBlock() || size > kDumperMaxValue) {
        Warning("%s(\"%s\", %d, %d) size mismatch: expecting %u, got %lu.\n", kName, name.c_str(),
                key.index1, key.index2, wanted, item.size);
        return false;
    }
    // The file doesn't say whether a value is signed. A single byte 0xFF may be 255 or -1, which
    // differ once widened, so a set top bit is refused.
    if (item.value >> (8 * item.size - 1) != 0) {
        Log("%s(\"%s\", %d, %d) size mismatch on signed value: expecting %u, got %lu, value "
            "0x%lx\n",
            kName, name.c_str(), key.index1, key.index2, wanted, item.size, item.value);
        return false;
    }
    // The top bit of the new size must be clear too: from 4 bytes to 1, 100 passes, but 200 >> 7
    // is 1 and is refused.
    if (item.value >> (8 * size - 1) != 0) {
        Log("%s(\"%s\", %d, %d) size mismatch on too big value: expecting %u, got %lu, value "
            "0x%lx\n",
            kName, name.c_str(), key.index1, key.index2, wanted, item.size, item.value);
        return false;
    }
    Log("%s(\"%s\", %d, %d) size mismatch: expecting %u, got %lu, upgraded.\n", kName, name.c_str(),
        key.index1, key.index2, wanted, item.size);
    return true;
}

}  // namespace

DumperEncoder DumperEncodeHead(DumperKey key, uint8_t type) {
    VERIFY(!key.name.empty() && key.name.size() <= kDumperMaxName);
    // Without a first index the second is ignored, as in CacheKeyOf.
    const uint32_t numIndices = key.index1 == -1 ? 0 : key.index2 == -1 ? 1 : 2;
    DumperEncoder head;
    head.Put(key.name.size() << kNameLengthShift | numIndices << kNumIndicesShift | type,
             kTagBytes);
    head.Put(key.name.data(), key.name.size());
    const int32_t indices[kMaxIndices] = {key.index1, key.index2};
    head.Put(indices, numIndices * kIndexBytes);
    return head;
}

std::optional<DumperItem> DumperTakeItem(Dumper* dumper, DumperKey key) {
    const CacheKey wanted = CacheKeyOf(key);
    // Equal keys stand in the order in which they were added, so items of the same key are handed
    // out in the order of the file.
    const auto cached = dumper->cache.lower_bound(wanted);
    if (cached != dumper->cache.end() && cached->first == wanted) {
        return dumper->cache.extract(cached).mapped();
    }
    // An item that doesn't exist costs a search through the rest of the group, which leaves all
    // the items met in the cache.
    return Scan(dumper, wanted);
}

void Dumper_WriteItem(Dumper* dumper, DumperKey key, const void* data, size_t size) {
    VERIFY(size != 0 && size <= kDumperMaxValue);
    DumperEncoder item = DumperEncodeHead(key, static_cast<uint8_t>(size));
    item.Put(data, size);
    DumperWrite(dumper, item);
}

bool Dumper_BeginReadGroup(Dumper* dumper, std::string_view name) {
    // Items left from a group that wasn't ended must not answer for this one.
    dumper->cache.clear();
    dumper->scanEnded = false;
    dumper->currentGroup = Dumper_FindGroup(dumper, name);
    if (dumper->currentGroup == nullptr) {
        Log("DUMPER: Group '%s' not found.\n", std::string(name).c_str());
        return false;
    }
    DumperSeek(dumper, dumper->currentGroup->offset);
    return true;
}

void Dumper_EndReadGroup(Dumper* dumper) {
    // Reading to the end finds damage in what nobody has asked for, and keeps a stream in step.
    CacheKey key;
    DumperItem item;
    while (ReadNextItem(dumper, &key, &item)) {
        // Unlike Scan, keeps nothing, since the cache is about to be cleared.
        PassOver(dumper, item);
    }
    dumper->cache.clear();
    // Without a current group ReadNextItem returns false, so nothing is found until the next group
    // is begun.
    dumper->currentGroup = nullptr;
}

bool Dumper_ReadItem(Dumper* dumper, DumperKey key, void* destination, size_t size) {
    constexpr int32_t kMaxLoggedIndex = 2;  // an absent array would fill the log
    const std::optional<DumperItem> item = DumperTakeItem(dumper, key);
    if (!item) {
        if (key.index1 <= kMaxLoggedIndex && key.index2 <= kMaxLoggedIndex) {
            Log("DUMPER: Item '%s' [%d, %d] not found.\n", std::string(key.name).c_str(),
                key.index1, key.index2);
        }
        return false;
    }
    // A value of the right size is handed over with any bits, negative or not. A block always goes
    // to IsConvertible, which refuses it.
    if ((item->IsBlock() || item->size != size) && !IsConvertible(key, *item, size)) {
        // A mismatch is an error of the handle, while an item that is merely absent leaves the
        // handle usable.
        Dumper_SetError(dumper, kDumperCorruption);
        return false;
    }
    // Copies the low bytes. Those above the stored size are 0, so a 1-byte 5 read as 4 bytes is 05
    // 00 00 00.
    memcpy(destination, &item->value, size);
    return true;
}

bool Dumper_HasItem(Dumper* dumper, DumperKey key) {
    const CacheKey wanted = CacheKeyOf(key);
    if (dumper->cache.contains(wanted)) {
        return true;
    }
    const std::optional<DumperItem> item = Scan(dumper, wanted);
    if (item) {
        // Scan has taken the item, so it is put into the cache for the read that may follow, and
        // the position moves past the data of a block.
        Keep(dumper, wanted, *item);
    }
    return item.has_value();
}
