// Between the sources of the checkpoint file. The format is defined in dumper.h.
#pragma once

#include <cstring>
#include <map>
#include <tuple>
#include <vector>

#include "lib/checkpointdumper/dumper.h"

inline constexpr uint32_t kDumperNarrowVersion = 7;        // the oldest; its offsets have 32 bits
inline constexpr uint32_t kDumperCompressingVersion = 11;  // the newest
inline constexpr size_t kDumperMaxName = 63;
inline constexpr size_t kDumperMaxValue = 8;

enum DumperItemType : uint8_t {
    DUMPER_ITEM_COMPRESSED_BLOCK = 62,
    DUMPER_ITEM_BLOCK = 63,
};

// An item whose head has been read.
struct DumperItem {
    uint8_t type;
    uint64_t size;          // of the value, or of the block as its reader gets it
    uint64_t value;         // unless it is a block
    uint64_t dataOffset;    // of a block
    uint64_t storedLength;  // likewise

    bool IsBlock() const { return type > kDumperMaxValue; }
};

// The block that is being read or written.
struct DumperBlock {
    uint64_t remaining = 0;
    uint64_t dataOffset = 0;
    uint64_t lengthOffset = 0;  // writing: where the stored length stands
    uint64_t scanPosition = 0;  // reading: where the search for items goes on afterwards

    // Of a compressed block; `records` is empty for others.
    std::vector<uint8_t> records;
    size_t first = 0;  // the bytes of `records` that are still to be decoded or written
    size_t end = 0;
    uint64_t unreadBytes = 0;      // of the stored length
    std::vector<uint8_t> scratch;  // a compressed page; reading: a page that is taken in parts
    size_t scratchFirst = 0;
    size_t scratchEnd = 0;

    bool IsCompressed() const { return !records.empty(); }
};

struct Dumper {
    DumperOpenFn open;
    void* userData;
    const DumperStorageOps* ops = nullptr;
    void* storage = nullptr;  // null while the file is closed
    uint64_t position = 0;
    bool ioError = false;
    uint64_t errorCode = 0;

    uint32_t magic = 0;
    uint32_t version = 0;
    uint32_t numGroups = 0;  // saving: so far
    DumperCompression compression = DumperCompression::None;
    std::vector<DumperGroup> groups;  // saving: as many as were announced

    bool tableWritten = false;
    bool complete = false;
    bool compressionDisabled = false;

    const DumperGroup* currentGroup = nullptr;  // being read
    bool scanEnded = false;                     // all of its items have been seen
    // Items of that group which a search has passed, and nobody has taken yet.
    std::multimap<std::tuple<std::string, int32_t, int32_t>, DumperItem> cache;

    std::optional<DumperBlock> block;
};

// Bytes in the order of the file.
class DumperEncoder {
  public:
    void Put(uint64_t number, size_t size) { Put(&number, size); }
    void Put(const void* data, size_t size) { bytes_.append(static_cast<const char*>(data), size); }
    void Pad(size_t size) { bytes_.append(size, '\0'); }
    size_t Size() const { return bytes_.size(); }
    const char* Data() const { return bytes_.data(); }

  private:
    std::string bytes_;
};

// Reads a number of `size` bytes and moves `*at` behind it.
inline uint64_t DumperTake(const uint8_t** at, size_t size) {
    uint64_t number = 0;
    memcpy(&number, *at, size);
    *at += size;
    return number;
}

// These move the position also when they fail, so that offsets stay consistent.
bool DumperRead(Dumper* dumper, void* buffer, size_t count);
bool DumperWrite(Dumper* dumper, const void* buffer, size_t count);
inline bool DumperWrite(Dumper* dumper, const DumperEncoder& bytes) {
    return DumperWrite(dumper, bytes.Data(), bytes.Size());
}
void DumperSeek(Dumper* dumper, uint64_t position);

// An item up to its value, or up to the fields of its block.
DumperEncoder DumperEncodeHead(DumperKey key, uint8_t type);
// Takes an item of the current group out of the cache, or searches on for it.
std::optional<DumperItem> DumperTakeItem(Dumper* dumper, DumperKey key);
