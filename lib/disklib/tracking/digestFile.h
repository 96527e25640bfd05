// Digests: a hash of every block of a data disk, kept in a disk of its own beside it.
//
// The digest of a child link is a child of its parent's digest, and so starts with its hashes. A
// digest records the content id of the data that it was made from, and gives out no hash once the
// data disk has another. It holds nothing that can't be computed again: whatever is in doubt, after
// a crash too, is dropped. The format is in digestFormat.h.
//
// A digest belongs to the thread that has its data disk's handle, and all calls block.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "lib/disklib/diskLib.h"
#include "lib/misc/containers/bitVector.h"

// The extra values of DISKLIB_DIGEST.
enum [[nodiscard]] DigestLibError : uint32_t{
    DIGEST_SUCCESS = 0, DIGEST_MEM = 1,       DIGEST_IO = 2,           DIGEST_CRYPTO = 3,
    DIGEST_FAILED = 4,  DIGEST_CANCELLED = 5, DIGEST_FILENOTFOUND = 6, DIGEST_DISKLIBERROR = 7,
    DIGEST_INVALID = 8, DIGEST_TOOLARGE = 9,  DIGEST_UNKNOWN = 10,
};

// Texts that live as long as the process: a message string (lib/user/msg.h), and its English text.
const char* DigestLib_Err2MsgString(DigestLibError error);
const char* DigestLib_Err2String(DigestLibError error);

inline constexpr uint64_t DIGEST_MAX_CAPACITY = 0x40000000;  // sectors of a data disk

enum DigestAlgorithm : uint8_t {
    DIGEST_SHA1 = 1,
    DIGEST_SHA256 = 2,
};

// Both sizes are powers of two, in bytes. A region is what one bit of the journal stands for.
struct DigestOptions {
    uint32_t journalCoverage = 8 << 20;  // of a region: 1 MiB or more
    uint32_t blockSize = 4096;           // from 4 KiB to 64 MiB, and a region at most
    uint8_t algorithm = DIGEST_SHA1;
    bool dualHash = false;     // an entry is the SHA-1 hash, and then the SHA-256 hash
    uint8_t storedOption = 0;  // kept in the header for other programs
};

inline void DigestLib_InitDefaultOptions(DigestOptions* options) { *options = {}; }

// ---- Making, opening and closing ----------------------------------------------------------------

struct DigestLibFile;

// Null is allowed. A unique_ptr calls it by itself.
DigestLibError DigestLib_FileClose(DigestLibFile* digest);

template <>
struct std::default_delete<DigestLibFile> {
    void operator()(DigestLibFile* digest) const { static_cast<void>(DigestLib_FileClose(digest)); }
};

// The capacity of a digest disk for a data disk of `capacity`, both in sectors. Null stands for the
// host's configured options, of which there are none: DIGEST_UNKNOWN.
DigestLibError DigestLib_FileGetCreateSize(uint64_t capacity, const DigestOptions* options,
                                           uint64_t* sectors);
DigestLibError DigestLib_FileGetSizeForCapacity(const DigestLibFile* digest, uint64_t capacity,
                                                uint64_t* sectors);

// Turns a disk that was just created into the digest of `dataDisk`, which must outlive the record.
// A new one has no hashes, and the default options for null. An inherited one is a child disk: it
// has its parent's options, and those of its hashes that the data disk's top link leaves right.
enum class DigestOrigin { New, Inherited };
DigestLibError DigestLib_FileInit(const std::string& path, const DigestOptions* options,
                                  uint64_t capacity, DigestOrigin origin, uint32_t contentId,
                                  DiskLibHandle* dataDisk, std::unique_ptr<DigestLibFile>* digest);

// With the data disk's open flags; `path` is a full one. A writable digest that doesn't match its
// data is started anew. The record stays null, with success, under OPEN_NOFILTERS outside shared
// mode. A digest that is missing is taken out of the data disk's database.
//
// With OPEN_NOIO, and with OPEN_NOFILTERS in shared mode, the open is deferred: the disk is open,
// but nothing is read from it until DigestLib_InitAsMultiWriter.
DigestLibError DigestLib_FileOpen(const std::string& path, DiskLibHandle* dataDisk, uint32_t flags,
                                  std::unique_ptr<DigestLibFile>* digest);
// After a failure the digest is good for closing only.
DigestLibError DigestLib_InitAsMultiWriter(DiskLibHandle* dataDisk, DigestLibFile* digest,
                                           uint32_t flags);

DigestLibError DigestLib_FileUnlink(const std::string& path);

// ---- Following the data disk --------------------------------------------------------------------

DiskLibHandle* DigestLib_GetDigestDisk(const DigestLibFile* digest);  // borrowed
// Gives the digest another disk, or none, and returns the one that it had.
std::unique_ptr<DiskLibHandle> DigestLib_SetDigestDisk(DigestLibFile* digest,
                                                       std::unique_ptr<DiskLibHandle> disk);
uint32_t DigestLib_GetJournalCoverageSectors(const DigestLibFile* digest);  // 0 while deferred

// Around attaching the digest's disk to another.
DigestLibError DigestLib_AttachBegin(DigestLibFile* digest);
DigestLibError DigestLib_AttachEnd(DigestLibFile* digest);

// Gives `target`, the open digest disk of a new child with that content id and capacity, its own
// copy of the header and the bitmaps.
DigestLibError DigestLib_FlushMetaDataToDisk(uint32_t contentId, DiskLibHandle* target,
                                             DigestLibFile* digest, uint64_t capacity);

// For a data disk that grows to `capacity`, after the digest's disk has been grown to
// DigestLib_FileGetSizeForCapacity. The new blocks have no hashes.
DigestLibError DigestLibFileGrowDisk(DigestLibFile* digest, uint64_t capacity);

// ---- Hashes -------------------------------------------------------------------------------------
//
// Nothing writes to the data disk while one of these runs.

// Hashes the regions whose bits are set. The others of a base link are taken to be zeros. Progress
// is counted in regions, over all links.
enum class DigestLink { Base, Child };
DigestLibError DigestLib_FileProcessLink(DigestLibFile* digest, DiskLibProgressCallback progress,
                                         DigestLink link, uint32_t linksDone, uint32_t numLinks,
                                         const BitVector* regions);
// Hashes the regions in which a block lacks its hash.
DigestLibError DigestLib_FileHashRecompute(DigestLibFile* digest, DiskLibProgressCallback progress);
// False also under OPEN_NOIO, where it can't be told.
bool DigestLib_FileNeedRecompute(DigestLibFile* digest);

// The entries are hexadecimal pairs with blanks between them.
struct DigestMismatch {
    uint64_t sector;
    std::string stored;
    std::string computed;
};
// Reads all the data of a writable digest. A check that ends early is a failure.
DigestLibError DigestLib_DiskCheck(DigestLibFile* digest, DiskLibProgressCallback progress,
                                   std::vector<DigestMismatch>* mismatches);

struct DigestInfo {
    uint32_t blockSize = 0;  // these two in bytes
    uint32_t journalCoverage = 0;
    uint32_t numBlocks = 0;
    uint32_t numValidHashes = 0;
    uint32_t entrySize = 0;
    uint32_t contentID = 0;
    std::string digestFileName;
    std::string diskFileName;
    bool formatFlag = false;
    bool dualHash = false;
    bool incomplete = false;  // some block lacks its hash
};
DigestLibError DigestLib_DigestGetInfo(DigestLibFile* digest, const DiskLibInfo& diskInfo,
                                       DigestInfo* info);

// Sorts the sectors, each of which begins a block. For the i-th of them then, bit i tells whether
// the block has a hash, and if so entry i of `entries` is that.
DigestLibError DigestLib_FileGetHashByOffset(DigestLibFile* digest, std::span<uint64_t> sectors,
                                             BitVector* found, std::span<uint8_t> entries);
