// The record of one disk request: a run of sectors whose data lies in a list of memory regions.
//
// It travels from the storage controllers through the disk layers, which split it, to the
// asynchronous-I/O managers. Making, splitting and copying it touches the list, never the data, and
// takes at most one allocation. The regions belong to whoever made the request. No call takes a
// lock; a record belongs to one thread at a time.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

struct IOVector {
    uint64_t startSector;
    uint64_t numSectors;
    uint64_t numBytes;    // that the entries carry for this request; they may be longer in all
    uint32_t numEntries;  // from `entries` on
    bool read;            // data flows into the entries
    iovec* entries;
    iovec* allocEntries;  // an array that IOV_Free releases, or null
};

// The base of the single, empty entry of a vector that stands for zeros without any memory. The
// layers that make and pass on such vectors test for it before they touch data.
inline void* const IOV_ZERO_MARKER = reinterpret_cast<void*>(0xF0F0);

inline bool IOV_IsZeroMarker(const IOVector* vector) {
    return vector->numEntries != 0 && vector->entries[0].iov_base == IOV_ZERO_MARKER &&
           vector->entries[0].iov_len == 0;
}

// Frees a vector that IOV_Allocate, IOV_Duplicate or IOV_Split made. Null is allowed. A unique_ptr
// calls it by itself.
void IOV_Free(IOVector* vector);

template <>
struct std::default_delete<IOVector> {
    void operator()(IOVector* vector) const { IOV_Free(vector); }
};

// A vector with `numEntries` entries behind it in the same block. The caller fills in the entries
// and the sectors, bytes and direction.
[[nodiscard]] std::unique_ptr<IOVector> IOV_Allocate(uint32_t numEntries);

// Fills in a vector and its only entry, both in the caller's storage.
inline void IOV_InitSingleEntry(IOVector* vector, iovec* entry, uint64_t startSector,
                                uint64_t numSectors, uint32_t sectorSize, void* buffer, bool read) {
    *entry = {buffer, numSectors * sectorSize};
    *vector = {startSector, numSectors, numSectors * sectorSize, 1, read, entry, nullptr};
}

[[nodiscard]] std::unique_ptr<IOVector> IOV_Duplicate(const IOVector* vector);
// Copies into the caller's vector and entries. When those are too few, the entries come from the
// heap: the caller frees destination->allocEntries, which is null otherwise.
void IOV_DuplicateInto(const IOVector* source, std::span<iovec> entries, IOVector* destination);

// Moves the first `numSectors` sectors into a new vector. The old one keeps the rest and its entry
// storage; an entry across the border is in both, cut to size. There must be as many sectors.
[[nodiscard]] std::unique_ptr<IOVector> IOV_Split(IOVector* vector, uint64_t numSectors,
                                                  uint32_t sectorSize);

// Writes zeros over the first numBytes bytes.
void IOV_Zero(const IOVector* vector);
// True when every byte of every entry is zero, also beyond numBytes.
bool IOV_IsZero(const IOVector* vector);

// Where a byte of the list lies.
struct IOVPosition {
    size_t index;   // of the entry; the number of entries when the list is shorter
    size_t offset;  // in that entry
};
// Logs an offset that lies beyond the list.
IOVPosition IOV_FindEntry(std::span<const iovec> entries, size_t offset);

// Copies between the entries, in order, and a flat buffer, until `size` bytes are copied or the
// entries end.
void IOV_GatherToBuffer(std::span<const iovec> entries, void* buffer, size_t size);
void IOV_ScatterFromBuffer(const void* buffer, size_t size, std::span<const iovec> entries);
// The same from byte `offset` of the list on. Returns the bytes copied, which are 0 for an offset
// beyond the list.
size_t IOV_CopyOutAt(std::span<const iovec> entries, void* buffer, size_t length, size_t offset);
size_t IOV_CopyInAt(const void* buffer, size_t length, std::span<const iovec> entries,
                    size_t offset);
// Copies the data of the sectors that both vectors have. A sector has 1 << `sectorShift` bytes.
// Returns the bytes copied.
size_t IOV_CopyOverlap(const IOVector* source, const IOVector* destination, uint32_t sectorShift);

// Writes the vector to the log. Null is allowed.
void IOV_Log(const IOVector* vector);
