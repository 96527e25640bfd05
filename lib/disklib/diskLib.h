// Virtual disks: opening one, learning about it, reading and writing its sectors.
//
//     DiskLibHandle* disk;
//     DiskLibError error = DiskLib_Open(path, OPEN_LOCK | OPEN_PARENT, ring, &disk);
//     if (DiskLib_Failed(error)) { ... DiskLib_Err2String(error) ... }
//     error = DiskLib_Read(disk, 0, 1, sector);
//     error = DiskLib_FirstError(error, DiskLib_Close(disk));
//
// A disk is a chain of links, the newest on top; a link is a descriptor and the extents that it
// lists. Writes go to the top link, and reads fall through to the first link that holds the sector.
//
// | header          | offers                                                        |
// |-----------------|---------------------------------------------------------------|
// | diskDatabase.h  | the named texts that a disk carries, and its geometry         |
// | diskSpace.h     | what a disk takes on the host                                 |
// | diskPath.h      | the names of parents and extents                              |
// | create/         | new disks, and new links on top of a disk                     |
// | jobs/           | clone, combine, attach, grow, rename, delete, shrink          |
// | upkeep/         | keys, allocation maps, questions about links                  |
// | changes/        | change tracking and digests                                   |
// | host/           | the host's own disks                                          |
// | storage/        | object stores, filters and sidecars, which this host lacks    |
//
// Calls answer NOINIT before DiskLib_Init and INVAL for a null handle. DiskLib_RWv, DiskLib_Read,
// DiskLib_Write, DiskLib_PollIO, DiskLib_Sync and the database may be used on any threads at once;
// everything else on a handle belongs to one thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lib/disklib/contentId.h"
#include "lib/disklib/createType.h"
#include "lib/disklib/diskLibError.h"
#include "lib/disklib/diskLibOptions.h"
#include "lib/disklib/ioCounter.h"
#include "lib/disklib/openFlags.h"
#include "lib/misc/containers/ioVector.h"
#include "lib/objlib/objLib.h"
#include "lib/unicode/unicode.h"

struct CryptoCipher;
struct DevCreatPartitionList;
struct DiskLibHandle;
struct KeySafeUserRing;

// Counted: each start that succeeds has its end. The first one sets the options to their defaults,
// and the last end closes the disks that are still open.
bool DiskLib_Init();
void DiskLib_Exit();

// ---- Information -----------------------------------------------------------------------------

// "Top" is the link that was named, "bottom" the last one that is open. Texts are empty where there
// is none.
struct DiskLibInfo {
    uint64_t capacity = 0;                             // sectors
    DiskLibCreateType createType = DISKLIB_TYPE_NONE;  // of the bottom link
    DiskLibCreateType topCreateType = DISKLIB_TYPE_NONE;
    uint32_t logicalSectorSize = DISKLIB_SECTOR_SIZE;  // bytes, as the guest is told
    uint32_t physicalSectorSize = DISKLIB_SECTOR_SIZE;
    uint32_t openFlags = 0;

    uint32_t numLinks = 0;
    std::vector<std::string> linkFileNames;  // of the descriptors, top first

    // Of the top link.
    uint32_t contentID = 0;
    bool childUntouched = false;  // nothing was written since it was made
    bool deletable = true;
    bool encodingInHeader = false;
    UnicodeEncoding encoding = UnicodeEncoding::Unknown;
    uint32_t compressAlgorithm = 0;
    std::shared_ptr<const ObjLibExtParams> objParams;
    bool encryptedDescriptor = false;
    bool hasDataKeys = false;  // its sectors are encrypted
    uint32_t keyID = 0;
    const CryptoCipher* dataKeyCipher = nullptr;  // null unless the key is at hand
    std::string digestFileName;
    std::string digestType;
    std::vector<std::string> ioFilters;
    bool isNativeLinkedClone = false;

    // Of the bottom link: what it builds on that isn't open.
    std::string parentFileNameHint;
    uint32_t parentContentID = DISKLIB_CID_NO_PARENT;
    std::string nativeParentHint;
    uint32_t nativeParentContentID = 0;
    uint64_t immutableLength = 0;

    // Of disks that lie on a disk of the host.
    std::string deviceName;
    std::shared_ptr<const DevCreatPartitionList> partitions;

    uint32_t numIOs = 0;
    uint32_t numMergedIOs = 0;
    uint32_t numSplitIOs = 0;
};

[[nodiscard]] DiskLibError DiskLib_GetInfo(DiskLibHandle* handle, DiskLibInfo* info);
// Stores the create type and the parent's hints and content ids in the bottom link, the content id
// and the key id in the top one.
[[nodiscard]] DiskLibError DiskLib_SetInfo(DiskLibHandle* handle, const DiskLibInfo& info);

[[nodiscard]] DiskLibError DiskLib_GetCID(DiskLibHandle* handle, uint32_t* cid);
// Gives the top link new content ids now: `cid`, or a random one for 0. Does nothing for a handle
// with OPEN_NO_CID_UPDATE.
[[nodiscard]] DiskLibError DiskLib_UpdateContentIDEx(DiskLibHandle* handle, uint32_t cid);
[[nodiscard]] DiskLibError DiskLib_UpdateContentID(DiskLibHandle* handle);

// ---- Opening and closing ---------------------------------------------------------------------

// Flags are DiskLibOpenFlags. The ring, which may be null, opens encrypted disks. After a failure
// nothing is open and `*handle` is null.
[[nodiscard]] DiskLibError DiskLib_Open(const std::string& path, uint32_t flags,
                                        const KeySafeUserRing* ring, DiskLibHandle** handle);
[[nodiscard]] DiskLibError DiskLib_OpenWithInfo(const std::string& path, uint32_t flags,
                                                const KeySafeUserRing* ring, DiskLibHandle** handle,
                                                DiskLibInfo* info);
// Waits for the disk's requests first. The handle is gone afterwards, also on failure. A unique_ptr
// closes by itself, and only logs a failure.
DiskLibError DiskLib_Close(DiskLibHandle* handle);

template <>
struct std::default_delete<DiskLibHandle> {
    void operator()(DiskLibHandle* handle) const { DiskLib_Close(handle); }
};

// Loads what OPEN_NOFILTERS has put off, change tracking among it.
[[nodiscard]] DiskLibError DiskLib_ForceLoadFilters(DiskLibHandle* handle);
// In shared mode (OPEN_NO_RDONLY_PARENTS): reads the descriptors again, which another process may
// have changed. A link whose descriptor can't be read keeps the old one.
[[nodiscard]] DiskLibError DiskLib_ReopenDescriptors(DiskLibHandle* handle,
                                                     const KeySafeUserRing* ring);
// The descriptor that failed to open last, in any thread; empty when there is none.
std::string DiskLib_GetLastFailedDescriptor();

// What is wrong with the metadata of one link.
struct DiskLibCheckDetails;
struct DiskLibCheckResult {
    bool needsRepair = false;
    bool unrepairable = false;
    bool mayLoseData = false;  // the repair could drop what the guest wrote
    uint64_t lostSectors = 0;  // the same for legacy disks, as an estimate
    std::shared_ptr<DiskLibCheckDetails> details;
};
[[nodiscard]] DiskLibError DiskLib_Check(const std::string& path, const KeySafeUserRing* ring,
                                         DiskLibCheckResult* result);
[[nodiscard]] DiskLibError DiskLib_Repair(const std::string& path, const KeySafeUserRing* ring,
                                          const DiskLibCheckResult& result);

// ---- Sectors ---------------------------------------------------------------------------------

// Without a completion these block and return the result. With one they return ASYNC, and it runs
// exactly once, without any lock of the library held: inside the call, in the poll loop, or on a
// thread that polls the disk. The vector is the caller's again after the call, its memory after the
// completion.
DiskLibError DiskLib_RWv(DiskLibHandle* handle, const IOVector* vector,
                         DiskLibDoneFn done = nullptr, void* clientData = nullptr);
DiskLibError DiskLib_Read(DiskLibHandle* handle, uint64_t startSector, uint64_t numSectors,
                          void* buffer, DiskLibDoneFn done = nullptr, void* clientData = nullptr);
DiskLibError DiskLib_Write(DiskLibHandle* handle, uint64_t startSector, uint64_t numSectors,
                           const void* buffer, DiskLibDoneFn done = nullptr,
                           void* clientData = nullptr);
// The same for a request that may touch what the disk's extents protect: the user has allowed it.
DiskLibError DiskLib_RWvUnchecked(DiskLibHandle* handle, const IOVector* vector,
                                  DiskLibDoneFn done = nullptr, void* clientData = nullptr);

// Blocks until the requests that were issued are completed. Their completions run on this thread or
// end on another, so the caller must not hold a lock that they take.
DiskLibError DiskLib_PollIO(DiskLibHandle* handle);
// Blocks until every completed write would survive a power cut. It may wait as DiskLib_PollIO does.
[[nodiscard]] DiskLibError DiskLib_Sync(DiskLibHandle* handle);

enum DiskLibIOMode : uint32_t {
    DISKLIB_IO_NORMAL = 0,   // metadata is written as the options say
    DISKLIB_IO_BIG_JOB = 1,  // as they say for long jobs: later
    DISKLIB_IO_ASYNC = 2,    // ends DISKLIB_IO_SYNC
    DISKLIB_IO_SYNC = 3,     // requests are done when their call returns
};
DiskLibError DiskLib_SetIOMode(DiskLibHandle* handle, DiskLibIOMode mode);
// The periodic work of all open disks: writes metadata that was put off.
void DiskLib_RestoreIOModeAll();
