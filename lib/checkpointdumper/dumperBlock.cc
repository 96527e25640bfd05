// Blocks: their fields, and the records of compressed ones.
#include <algorithm>
#include <span>

#include "lib/checkpointdumper/dumper.h"
#include "lib/checkpointdumper/dumperInt.h"
#include "lib/checkpointdumper/fastLZ.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"

namespace {

// Writes and reads the blocks of a group: the fields of the head, then the data, as it is or as
// records. The open block is kept in the handle: beginning sets it, each transfer counts its
// `remaining` down, and ending clears it. A compressed save collects records in a buffer, and its
// stored length is filled in at the end, when it is known. A restore refills the same buffer from
// the file, decodes from it, and finally puts the position back to where the search for items goes
// on.
constexpr uint64_t kMaxUncompressedBlock = 10000;
constexpr size_t kPieceBytes = 4096;  // what a record stands for, but for a raw one
// A record announces at most 65,535 bytes, so with its head it takes at most 65,538 and fits when
// it is read.
constexpr size_t kRecordBufferBytes = 256 << 10;

enum RecordKind : uint8_t {
    RECORD_ZEROS = 0x10,
    RECORD_RAW = 0x11,
    RECORD_FASTLZ = 0x21,
};
constexpr size_t kRecordHeadBytes = 3;  // the kind and a length

// Sizing `records` is what makes a block compressed, as IsCompressed only tests whether it is
// empty.
void MakeCompressed(DumperBlock* block) {
    block->records.resize(kRecordBufferBytes);
    block->scratch.resize(FastLZ_MaxCompressedSize(kPieceBytes));
}

// --- Writing ---

// Leaves the position at the data.
DumperBlock WriteBlockHead(Dumper* dumper, DumperKey key, uint8_t type, uint64_t size,
                           uint32_t alignmentMask) {
    // The mask must be a power of two less one for the rounding below, and the padding, never
    // longer than the mask, must fit its 2-byte field.
    VERIFY(alignmentMask <= UINT16_MAX && (alignmentMask & (alignmentMask + 1)) == 0);
    DumperEncoder head = DumperEncodeHead(key, type);
    DumperBlock block = {.remaining = size, .lengthOffset = dumper->position + head.Size()};
    // With the length at 100, 18 bytes of fields and mask 0xFFF: 100 + 18 + 4,095 = 4,213, rounded
    // down to 4,096. The padding is then 4,096 - 118 = 3,978 bytes.
    const auto dataBehind = [&](size_t fieldBytes) {
        return (block.lengthOffset + fieldBytes + alignmentMask) & ~uint64_t{alignmentMask};
    };
    if (dumper->version == kDumperNarrowVersion) {
        block.dataOffset = dataBehind(4 + 4);
        head.Put(size, 4);
        head.Put(block.dataOffset, 4);
    } else {
        constexpr size_t kFieldBytes = 8 + 8 + 2;
        block.dataOffset = dataBehind(kFieldBytes);
        // The stored length. For a compressed block this is only a placeholder, which
        // Dumper_EndWriteBlock writes over.
        head.Put(size, 8);
        head.Put(size, 8);
        head.Put(block.dataOffset - block.lengthOffset - kFieldBytes, 2);
    }
    DumperWrite(dumper, head);
    DumperSeek(dumper, block.dataOffset);
    return block;
}

void FlushRecords(Dumper* dumper) {
    DumperWrite(dumper, dumper->block->records.data(), dumper->block->end);
    dumper->block->end = 0;
}

// Doesn't check for room: CompressPiece has made sure of a head and a full page. No piece is
// longer than a page, so the length fits 16 bits.
void AppendRecord(DumperBlock* block, RecordKind kind, std::span<const uint8_t> bytes) {
    uint8_t* const record = &block->records[block->end];
    const auto length = static_cast<uint16_t>(bytes.size());
    record[0] = kind;
    memcpy(record + 1, &length, sizeof length);
    memcpy(record + kRecordHeadBytes, bytes.data(), length);
    block->end += kRecordHeadBytes + length;
}

// Tries the cheapest record first: zeros, then FastLZ, then raw. A piece shorter than a page is
// always raw, since the other kinds stand for exactly 4,096 bytes.
void CompressPiece(Dumper* dumper, std::span<const uint8_t> piece) {
    DumperBlock* const block = &*dumper->block;
    if (block->records.size() - block->end < kRecordHeadBytes + kPieceBytes) {
        FlushRecords(dumper);
    }
    if (piece.size() == kPieceBytes) {
        // Comparing the page with itself moved by one byte shows that each byte equals the next;
        // as the first is 0, all are.
        if (piece[0] == 0 && memcmp(&piece[0], &piece[1], kPieceBytes - 1) == 0) {
            block->records[block->end++] = RECORD_ZEROS;
            return;
        }
        if (dumper->compression == DumperCompression::FastLZ) {
            const size_t length = FastLZ_Compress(piece, block->scratch.data());
            // A page that doesn't shrink is stored raw, which also keeps the record within the
            // room made above.
            if (length < kPieceBytes) {
                AppendRecord(block, RECORD_FASTLZ, {block->scratch.data(), length});
                return;
            }
        }
    }
    AppendRecord(block, RECORD_RAW, piece);
}

// --- Reading ---

// Makes sure that the next `count` bytes of the records are in the buffer.
bool BufferRecords(Dumper* dumper, size_t count) {
    DumperBlock& block = *dumper->block;
    const size_t buffered = block.end - block.first;
    if (buffered >= count) {
        return true;
    }
    // Fills the whole buffer, not just `count`, so that one transfer serves many records, but
    // never reads beyond the stored length. With 10 bytes left over and 1,000,000 unread, it reads
    // 262,134.
    const size_t more = std::min<uint64_t>(block.records.size() - buffered, block.unreadBytes);
    if (buffered + more < count) {
        Dumper_SetError(dumper, kDumperCorruption);
        return false;
    }
    memmove(block.records.data(), block.records.data() + block.first, buffered);
    block.first = 0;
    block.end = buffered + more;
    block.unreadBytes -= more;
    return DumperRead(dumper, &block.records[buffered], more);
}

// Decodes the next record into `piece`, which has room for kPieceBytes. Returns its length.
std::optional<size_t> DecodeRecord(Dumper* dumper, uint8_t* piece) {
    DumperBlock& block = *dumper->block;
    // Asks for the kind alone at first: a record of zeros has no length and may be the last byte
    // of the block.
    if (!BufferRecords(dumper, 1)) {
        return std::nullopt;
    }
    const uint8_t kind = block.records[block.first];
    if (kind == RECORD_ZEROS) {
        block.first++;
        memset(piece, 0, kPieceBytes);
        return kPieceBytes;
    }
    if (kind != RECORD_RAW && kind != RECORD_FASTLZ) {
        Log("DUMPER: DumperCheckInflate error - unrecognized tag %d\n", kind);
        Dumper_SetError(dumper, kDumperCompressionError);
        return std::nullopt;
    }
    if (!BufferRecords(dumper, kRecordHeadBytes)) {
        return std::nullopt;
    }
    uint16_t length;
    memcpy(&length, &block.records[block.first + 1], sizeof length);
    if (!BufferRecords(dumper, kRecordHeadBytes + length)) {
        return std::nullopt;
    }
    // Taken only now, because each BufferRecords may move the records to the front of the buffer
    // and change `first`.
    const std::span bytes(block.records.data() + block.first + kRecordHeadBytes, length);
    block.first += kRecordHeadBytes + length;
    // The length comes from the file and may exceed the page that `piece` has room for; such a
    // record ends as corruption below.
    if (kind == RECORD_RAW && length <= kPieceBytes) {
        memcpy(piece, bytes.data(), length);
        return length;
    }
    if (kind == RECORD_FASTLZ && FastLZ_Decompress(bytes, {piece, kPieceBytes}) == kPieceBytes) {
        return kPieceBytes;
    }
    Dumper_SetError(dumper, kDumperCorruption);
    return std::nullopt;
}

// Serves what an earlier call left in `scratch` before it decodes more. For 5,000 bytes out of
// full pages, the first page goes straight to the destination; the second is decoded into
// `scratch`, which gives 904 bytes and keeps 3,192 for the next call.
bool Decompress(Dumper* dumper, std::span<uint8_t> rest) {
    DumperBlock& block = *dumper->block;
    while (!rest.empty()) {
        if (block.scratchFirst != block.scratchEnd) {
            const size_t count = std::min(rest.size(), block.scratchEnd - block.scratchFirst);
            memcpy(rest.data(), &block.scratch[block.scratchFirst], count);
            block.scratchFirst += count;
            rest = rest.subspan(count);
            continue;
        }
        // A record that might not fit is decoded aside.
        const bool fits = rest.size() >= kPieceBytes;
        const std::optional<size_t> length =
            DecodeRecord(dumper, fits ? rest.data() : block.scratch.data());
        if (!length) {
            Log("DUMPER: Failed to decompress data block.\n");
            return false;
        }
        if (fits) {
            rest = rest.subspan(*length);
        } else {
            block.scratchFirst = 0;
            block.scratchEnd = *length;
        }
    }
    return true;
}

}  // namespace

bool Dumper_BeginWriteBlock(Dumper* dumper, DumperKey key, uint64_t size, uint32_t alignmentMask) {
    // The choice is made once, from the announced size, and goes into the tag; exactly 10,000
    // bytes stay uncompressed.
    const bool compress = size > kMaxUncompressedBlock && !dumper->compressionDisabled &&
                          dumper->compression != DumperCompression::None;
    DumperBlock block =
        WriteBlockHead(dumper, key, compress ? DUMPER_ITEM_COMPRESSED_BLOCK : DUMPER_ITEM_BLOCK,
                       size, alignmentMask);
    // No block is opened after an error, so the calls for its data, which verify that there is
    // one, must not follow.
    if (dumper->ioError) {
        return false;
    }
    if (compress) {
        MakeCompressed(&block);
    }
    dumper->block = std::move(block);
    return true;
}

void Dumper_WriteBlockData(Dumper* dumper, const void* data, size_t count) {
    VERIFY(dumper->block.has_value());
    // Too much data isn't stopped here. The unsigned counter wraps, so that 10 - 12 gives 2^64 -
    // 2, and Dumper_EndWriteBlock returns false because it isn't 0.
    dumper->block->remaining -= count;
    if (!dumper->block->IsCompressed()) {
        DumperWrite(dumper, data, count);
        return;
    }
    const std::span bytes(static_cast<const uint8_t*>(data), count);
    // Pieces are counted from the start of each call, not of the block: a call with 5,000 bytes
    // gives a page and a raw record of 904.
    for (size_t done = 0; done < count && !dumper->ioError; done += kPieceBytes) {
        CompressPiece(dumper, bytes.subspan(done, std::min(count - done, kPieceBytes)));
    }
}

bool Dumper_EndWriteBlock(Dumper* dumper) {
    VERIFY(dumper->block.has_value());
    const DumperBlock& block = *dumper->block;
    if (block.IsCompressed()) {
        FlushRecords(dumper);
        // Goes back to fill in the length, then returns to the end of the records, where the next
        // item belongs.
        const uint64_t end = dumper->position;
        const uint64_t storedLength = end - block.dataOffset;
        DumperSeek(dumper, block.lengthOffset);
        DumperWrite(dumper, &storedLength, sizeof storedLength);
        DumperSeek(dumper, end);
    }
    // Read before the reset, which destroys what `block` refers to.
    const bool whole = block.remaining == 0;
    dumper->block.reset();
    return whole;
}

bool Dumper_SkipBlockData(Dumper* dumper, uint64_t count) {
    // In a compressed block, the number of data bytes doesn't tell how far to move in the file.
    if (!dumper->block || dumper->block->IsCompressed() || count > dumper->block->remaining) {
        return false;
    }
    dumper->block->remaining -= count;
    DumperSeek(dumper, dumper->position + count);
    return true;
}

bool Dumper_ReserveBlock(Dumper* dumper, DumperKey key, uint64_t size, uint32_t alignmentMask) {
    // The records of an open compressed block are still being put out at the position, and the new
    // head would land among them.
    if (dumper->block && dumper->block->IsCompressed()) {
        return false;
    }
    WriteBlockHead(dumper, key, DUMPER_ITEM_BLOCK, size, alignmentMask);
    DumperSeek(dumper, dumper->position + size);
    return true;
}

void Dumper_WriteRawBlockData(Dumper* dumper, const void* data, size_t count) {
    if (dumper->block) {
        VERIFY(!dumper->block->IsCompressed());
        dumper->block->remaining -= count;
    }
    DumperWrite(dumper, data, count);
}

// Takes the item out of the search, so a block can be opened once. A value of that name is used up
// too, and reported as not found.
bool Dumper_BeginReadBlock(Dumper* dumper, DumperKey key, uint64_t* size) {
    const std::optional<DumperItem> item = DumperTakeItem(dumper, key);
    if (!item || !item->IsBlock()) {
        Log("DUMPER: Block item '%s' [%d, %d] not found.\n", std::string(key.name).c_str(),
            key.index1, key.index2);
        return false;
    }
    // A difference is only logged. A caller that expects 8,192 bytes of a block of 4,096 gets
    // `*size` lowered to 4,096.
    if (*size != kDumperAnySize && *size != item->size) {
        Log("DUMPER: Requested %lu bytes, found %lu bytes.\n", *size, item->size);
    }
    *size = std::min(*size, item->size);
    // The search is before the data of a block that it has just found, and behind any other.
    dumper->block = {
        .remaining = item->size,
        .dataOffset = item->dataOffset,
        .scanPosition = std::max(dumper->position, item->dataOffset + item->storedLength),
        .unreadBytes = item->storedLength,
    };
    if (item->type == DUMPER_ITEM_COMPRESSED_BLOCK) {
        if (dumper->compression != DumperCompression::None) {
            MakeCompressed(&*dumper->block);
        } else {  // the file says that it compresses nothing: the records are the data
            // The size of such an item may exceed its stored length, so the smaller one keeps
            // reads within the block.
            dumper->block->remaining = std::min(item->size, item->storedLength);
        }
    }
    // May go back: a block from the cache can have its data at 4,096 while the search has come to
    // 9,000. `scanPosition` then keeps the 9,000.
    DumperSeek(dumper, item->dataOffset);
    return true;
}

bool Dumper_ReadBlockData(Dumper* dumper, void* destination, size_t count) {
    VERIFY(dumper->block.has_value());
    // Reading past the end is an error of the handle, not just of this call.
    if (count > dumper->block->remaining) {
        Dumper_SetError(dumper, kDumperCorruption);
    }
    if (dumper->ioError) {
        return false;
    }
    dumper->block->remaining -= count;
    return dumper->block->IsCompressed()
               ? Decompress(dumper, {static_cast<uint8_t*>(destination), count})
               : DumperRead(dumper, destination, count);
}

// The data needn't have been read to its end. Only for blocks from Dumper_BeginReadBlock: one that
// is being written has a `scanPosition` of 0.
void Dumper_EndBlock(Dumper* dumper) {
    VERIFY(dumper->block.has_value());
    DumperSeek(dumper, dumper->block->scanPosition);
    dumper->block.reset();
}
