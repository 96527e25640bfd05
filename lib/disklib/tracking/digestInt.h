// What the files of the digest library share among themselves.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "lib/disklib/tracking/digestFormat.h"
#include "lib/log/log.h"

inline constexpr uint8_t DIGEST_SHA1_BYTES = 20;
inline constexpr uint8_t DIGEST_SHA256_BYTES = 32;

struct DigestLibFile {
    bool IsWritable() const { return !(flags & (OPEN_RDONLY | OPEN_NOIO)); }

    DigestHeader header = {};  // zeros while the open is deferred; not sound in every case
    DiskLibHandle* dataDisk = nullptr;
    std::unique_ptr<DiskLibHandle> disk;
    std::string path;
    uint32_t flags = 0;  // those of `disk`
    // Of whole sectors; null until DigestLibInitBitmaps.
    std::unique_ptr<BitVector> journal;
    std::unique_ptr<BitVector> hashBitmap;
    bool heldByAttach = false;
};

// Passes a failure on to the caller.
#define DIGEST_TRY(call)                        \
    do {                                        \
        const DigestLibError tryError = (call); \
        if (tryError != DIGEST_SUCCESS) {       \
            return tryError;                    \
        }                                       \
    } while (false)

// How many units it takes to hold `count`.
constexpr uint64_t DigestUnits(uint64_t count, uint64_t unit) { return (count + unit - 1) / unit; }
constexpr uint64_t DigestRoundUp(uint64_t count, uint64_t unit) {
    return DigestUnits(count, unit) * unit;
}

// Logs a failure of the disk library, and answers it with `result`.
DigestLibError DigestCheck(DiskLibError error, const char* function, const char* what,
                           DigestLibError result = DIGEST_IO);

// At any byte of a disk.
DigestLibError DigestRead(DiskLibHandle* disk, uint64_t offset, std::span<uint8_t> bytes);
DigestLibError DigestWrite(DiskLibHandle* disk, uint64_t offset, std::span<const uint8_t> bytes);

bool DigestIsSound(const DigestLibFile& digest);
// Whether a sound digest was made from what its data disk holds now.
bool DigestMatchesData(const DigestLibFile& digest);

// Loads them unless they are. DIGEST_INVALID for a digest that isn't sound.
DigestLibError DigestLibInitBitmaps(DigestLibFile* digest);
// Takes the regions of the journal out of the hash bitmap, in memory. False when it has none.
bool DigestApplyJournal(DigestLibFile* digest);
// Stores the hash bitmap, and then the journal and the header. What was written earlier is on
// stable storage before each of the two steps, so that neither vouches for what a
// crash could take back.
DigestLibError DigestLibFileFlush(DigestLibFile* digest, bool valid);
