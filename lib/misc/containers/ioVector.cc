// The record of one disk request.
#include "lib/misc/containers/ioVector.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstring>

#include "lib/log/log.h"
#include "lib/misc/allocate.h"
#include "lib/panic/panic.h"

namespace {

// One block holds the header with its entries right behind it. Sectors, bytes and direction are
// left unset for the caller to fill in.
std::unique_ptr<IOVector> Allocate(uint32_t numEntries) {
    auto* vector = static_cast<IOVector*>(
        Util_MallocOrPanic(sizeof(IOVector) + size_t{numEntries} * sizeof(iovec)));
    vector->numEntries = numEntries;
    vector->entries = reinterpret_cast<iovec*>(vector + 1);
    // Null says that there is no separate entry list to free.
    vector->allocEntries = nullptr;
    return std::unique_ptr<IOVector>{vector};
}

// Most requests have a single entry, which needs no call.
void CopyEntries(const iovec* source, uint32_t numEntries, iovec* destination) {
    if (numEntries == 1) {
        *destination = *source;
    } else {
        memcpy(destination, source, size_t{numEntries} * sizeof(iovec));
    }
}

// A new vector with the header's values and the first `numEntries` of its entries.
std::unique_ptr<IOVector> Copy(const IOVector* source, uint32_t numEntries) {
    // Copies the entry list but not the data: both vectors point to the same memory afterwards.
    std::unique_ptr<IOVector> vector = Allocate(numEntries);
    vector->startSector = source->startSector;
    vector->numSectors = source->numSectors;
    vector->numBytes = source->numBytes;
    vector->read = source->read;
    CopyEntries(source->entries, numEntries, vector->entries);
    return vector;
}

// Walks the memory of an entry list.
class Cursor {
  public:
    // Between calls the cursor is either at the end or on an entry with bytes left, so Length() is
    // above 0 until AtEnd(). Length() and Memory() must not be called at the end.
    Cursor(std::span<const iovec> entries, IOVPosition start)
        : entries_(entries), index_(start.index), offset_(start.offset) {
        SkipFinished();
    }

    bool AtEnd() const { return index_ == entries_.size(); }
    // The bytes that follow in one piece.
    size_t Length() const { return entries_[index_].iov_len - offset_; }
    char* Memory() const {
        VERIFY(entries_[index_].iov_base);
        return static_cast<char*>(entries_[index_].iov_base) + offset_;
    }
    void Advance(size_t length) {  // at most Length()
        offset_ += length;
        SkipFinished();
    }

  private:
    void SkipFinished() {
        // A loop, because empty entries may follow. With lengths 4, 0 and 8, advancing by 4 from
        // the start leads straight to the third entry.
        while (index_ < entries_.size() && offset_ >= entries_[index_].iov_len) {
            index_++;
            offset_ = 0;
        }
    }

    std::span<const iovec> entries_;
    size_t index_;
    size_t offset_;
};

// Calls copy(memory, bytes done so far, length) for each piece of the next `length` bytes. Returns
// how many there were.
template <typename Copier>
size_t ForPieces(Cursor cursor, size_t length, Copier copy) {
    // For entries of 4 and 8 bytes and a length of 10, the pieces are 4 bytes at 0 and 6 bytes at
    // 4. The result is below `length` when the entries end first.
    size_t done = 0;
    while (done < length && !cursor.AtEnd()) {
        size_t piece = std::min(cursor.Length(), length - done);
        copy(cursor.Memory(), done, piece);
        cursor.Advance(piece);
        done += piece;
    }
    return done;
}

size_t CopyOut(Cursor cursor, void* buffer, size_t length) {
    VERIFY(buffer || length == 0);
    return ForPieces(cursor, length, [&](const char* memory, size_t done, size_t piece) {
        memcpy(static_cast<char*>(buffer) + done, memory, piece);
    });
}

size_t CopyIn(const void* buffer, size_t length, Cursor cursor) {
    VERIFY(buffer || length == 0);
    return ForPieces(cursor, length, [&](char* memory, size_t done, size_t piece) {
        memcpy(memory, static_cast<const char*>(buffer) + done, piece);
    });
}

bool IsZero(const char* bytes, size_t length) {
    // Takes 64 bytes at a time and combines them into 16, in which a byte is zero only if all four
    // under it are. The loads need no alignment.
    for (; length >= 64; bytes += 64, length -= 64) {
        auto* blocks = reinterpret_cast<const __m128i*>(bytes);
        __m128i any =
            _mm_or_si128(_mm_or_si128(_mm_loadu_si128(blocks), _mm_loadu_si128(blocks + 1)),
                         _mm_or_si128(_mm_loadu_si128(blocks + 2), _mm_loadu_si128(blocks + 3)));
        // The comparison yields one bit for each zero byte. A single other byte at position 3
        // gives 0xFFF7 instead of 0xFFFF.
        if (_mm_movemask_epi8(_mm_cmpeq_epi8(any, _mm_setzero_si128())) != 0xFFFF) {
            return false;
        }
    }
    // The last bytes, fewer than 64. No bytes at all count as zero.
    return std::all_of(bytes, bytes + length, [](char byte) { return byte == 0; });
}

}  // namespace

void IOV_Free(IOVector* vector) {
    // Entries behind the header go with its block; a separate list needs its own call.
    if (vector && vector->allocEntries) {
        free(vector->allocEntries);
    }
    free(vector);
}

std::unique_ptr<IOVector> IOV_Allocate(uint32_t numEntries) { return Allocate(numEntries); }

std::unique_ptr<IOVector> IOV_Duplicate(const IOVector* vector) {
    return Copy(vector, vector->numEntries);
}

void IOV_DuplicateInto(const IOVector* source, std::span<iovec> entries, IOVector* destination) {
    *destination = *source;
    destination->entries = entries.data();
    // The assignment above copied the source's pointer. Kept, it would make two vectors own one
    // list.
    destination->allocEntries = nullptr;
    // The caller's array is used when it is large enough; otherwise the destination gets a list of
    // its own, noted in allocEntries.
    if (source->numEntries > entries.size()) {
        destination->allocEntries =
            static_cast<iovec*>(Util_MallocOrPanic(size_t{source->numEntries} * sizeof(iovec)));
        destination->entries = destination->allocEntries;
    }
    CopyEntries(source->entries, source->numEntries, destination->entries);
}

// Takes the first `numSectors` off the vector and returns them as a new one; the vector keeps the
// rest. The data stays where it is, but the vector's entry list may be changed in place.
std::unique_ptr<IOVector> IOV_Split(IOVector* vector, uint64_t numSectors, uint32_t sectorSize) {
    VERIFY(numSectors <= vector->numSectors);
    std::unique_ptr<IOVector> piece;
    if (IOV_IsZeroMarker(vector)) {
        piece = Copy(vector, 1);
        // Both parts keep the marker entry, so the size follows from the sectors instead of from
        // entry lengths.
        piece->numBytes = numSectors * sectorSize;
    } else if (numSectors == vector->numSectors) {
        piece = Copy(vector, vector->numEntries);
        vector->numEntries = 0;
    } else {
        // Splitting 4 sectors of 512 bytes off entries of 1536 and 1024 bytes wants 2048. Two
        // entries make 2560, so the second is shared: the piece gets its first 512 bytes, the
        // vector keeps the other 512.
        uint64_t wanted = numSectors * sectorSize;
        uint64_t bytes = 0;
        uint32_t taken = 0;
        while (bytes < wanted && taken < vector->numEntries) {
            bytes += vector->entries[taken++].iov_len;
        }
        piece = Copy(vector, taken);
        if (bytes > wanted) {
            // Counts the shared entry back, so that it stays in the vector too, shortened from the
            // front.
            iovec& shared = vector->entries[--taken];
            size_t head = shared.iov_len - (bytes - wanted);
            piece->entries[taken].iov_len = head;
            shared = {static_cast<char*>(shared.iov_base) + head, bytes - wanted};
            bytes = wanted;
        }
        // Below the wanted size when the entries ran out early.
        piece->numBytes = bytes;
        // Moves past the entries handed over. The list can still be freed, as IOV_Free goes by
        // allocEntries and the header, not by this pointer.
        vector->entries += taken;
        vector->numEntries -= taken;
    }
    piece->numSectors = numSectors;
    vector->startSector += numSectors;
    vector->numSectors -= numSectors;
    // Needs the final size of the piece, so it comes after all three branches.
    vector->numBytes -= piece->numBytes;
    return piece;
}

void IOV_Zero(const IOVector* vector) {
    if (IOV_IsZeroMarker(vector)) {
        return;
    }
    std::span<const iovec> entries{vector->entries, vector->numEntries};
    size_t zeroed = ForPieces({entries, {}}, vector->numBytes,
                              [](char* memory, size_t, size_t piece) { memset(memory, 0, piece); });
    // The entries must hold at least numBytes; any memory beyond that is left as it was.
    VERIFY(zeroed == vector->numBytes);
}

bool IOV_IsZero(const IOVector* vector) {
    // Goes by the entry lengths, not by numBytes. A vector without entries counts as zero.
    return std::all_of(vector->entries, vector->entries + vector->numEntries, [](const iovec& e) {
        return IsZero(static_cast<const char*>(e.iov_base), e.iov_len);
    });
}

IOVPosition IOV_FindEntry(std::span<const iovec> entries, size_t offset) {
    size_t start = 0;
    for (size_t i = 0; i < entries.size(); i++) {
        // `start` never exceeds `offset`, so the difference cannot wrap. Empty entries are passed
        // over: with lengths 4, 0 and 8, offset 6 gives entry 2, offset 2.
        if (offset - start < entries[i].iov_len) {
            return {i, offset - start};
        }
        start += entries[i].iov_len;
    }
    int count = static_cast<int>(entries.size());
    Log("IOV: %s:%d i %d (of %d), offsets: entry %zu, iov %zu invalid iov offset\n", VERIFY_SOURCE,
        __LINE__, count, count, start, offset);
    // A position at the end, from which a Cursor yields nothing, so callers copy 0 bytes. An
    // offset equal to the total length ends here too.
    return {entries.size(), 0};
}

void IOV_GatherToBuffer(std::span<const iovec> entries, void* buffer, size_t size) {
    // The count is dropped: if the entries are shorter than `size`, the rest of the buffer keeps
    // its content.
    CopyOut({entries, {}}, buffer, size);
}

void IOV_ScatterFromBuffer(const void* buffer, size_t size, std::span<const iovec> entries) {
    CopyIn(buffer, size, {entries, {}});
}

size_t IOV_CopyOutAt(std::span<const iovec> entries, void* buffer, size_t length, size_t offset) {
    // With a length of 0 the offset is not looked up, so one at the very end logs no complaint.
    return length ? CopyOut({entries, IOV_FindEntry(entries, offset)}, buffer, length) : 0;
}

size_t IOV_CopyInAt(const void* buffer, size_t length, std::span<const iovec> entries,
                    size_t offset) {
    return length ? CopyIn(buffer, length, {entries, IOV_FindEntry(entries, offset)}) : 0;
}

size_t IOV_CopyOverlap(const IOVector* source, const IOVector* destination, uint32_t sectorShift) {
    // For a source of 8 sectors from 10 and a destination of 8 from 14, the overlap starts at 14.
    // With sectors of 512 bytes, 2048 bytes of the source are skipped and 2048 copied.
    uint64_t start = std::max(source->startSector, destination->startSector);
    uint64_t sourceSkip = start - source->startSector;  // in sectors
    uint64_t destinationSkip = start - destination->startSector;
    // Rounded up, so that nothing overflows: numBytes may end inside a sector.
    auto endsBefore = [&](const IOVector* vector, uint64_t sectors) {
        // Compares with the sector of the last byte: 4096 bytes in sectors of 512 end in sector 7,
        // so skipping 8 is too far. Zero bytes are tested first, because subtracting 1 would wrap.
        return vector->numBytes == 0 || sectors > (vector->numBytes - 1) >> sectorShift;
    };
    if (endsBefore(source, sourceSkip) || endsBefore(destination, destinationSkip)) {
        Log("IOV: %s:%d iov [%lu:%lu] and [%lu:%lu] - no overlap!\n", VERIFY_SOURCE, __LINE__,
            source->startSector, source->numSectors, destination->startSector,
            destination->numSectors);
        return 0;
    }
    size_t sourceOffset = sourceSkip << sectorShift;
    size_t destinationOffset = destinationSkip << sectorShift;
    std::span<const iovec> from{source->entries, source->numEntries};
    std::span<const iovec> to{destination->entries, destination->numEntries};
    Cursor input{from, IOV_FindEntry(from, sourceOffset)};
    Cursor output{to, IOV_FindEntry(to, destinationOffset)};
    // Both offsets lie below numBytes after the test above, so neither difference wraps.
    size_t length =
        std::min(source->numBytes - sourceOffset, destination->numBytes - destinationOffset);
    size_t copied = 0;
    while (copied < length && !input.AtEnd() && !output.AtEnd()) {
        // The two lists may be cut at different places, so a piece ends wherever either entry
        // does.
        size_t piece = std::min({input.Length(), output.Length(), length - copied});
        memcpy(output.Memory(), input.Memory(), piece);
        input.Advance(piece);
        output.Advance(piece);
        copied += piece;
    }
    // Less than the overlap if either list holds fewer bytes than its numBytes says.
    return copied;
}

void IOV_Log(const IOVector* vector) {
    if (!vector) {
        Log("###### iov is NULL!! ######\n");
        return;
    }
    Log("###### dumping content of iov ######\n");
    Log("%s\n", vector->read ? "READ" : "WRITE");
    Log("startSector = %ld\n", static_cast<long>(vector->startSector));
    Log("numSectors = %ld\n", static_cast<long>(vector->numSectors));
    Log("numBytes = %ld\n", static_cast<long>(vector->numBytes));
    Log("numEntries = %d\n", static_cast<int>(vector->numEntries));
    for (uint32_t i = 0; i < vector->numEntries; i++) {
        Log("  entries[%d] = %p / %zu\n", static_cast<int>(i), vector->entries[i].iov_base,
            vector->entries[i].iov_len);
    }
}
