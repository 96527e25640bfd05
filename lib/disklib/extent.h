// Extents: the pieces of a link's sectors, each kept in one file in one format.
//
// The road of a request:
//
//     link        DiskExtent_IssueIO     the extent finds out where each part of the range lives,
//     extent      DiskRoute::forward     and hands the parts back with their DiskPieceSource;
//     chain       DiskExtent_RWv         the chain reads from the parent, fills in zeros, or has
//                                        the extent transfer (and, for a write, allocate) the part.
//
// Neither call returns a result: every byte of the request is credited to its counter exactly once,
// inside the call or later. Vectors are borrowed for the call, and their start sector counts from
// the extent's first sector; the memory that they name must live until its bytes are credited.
//
// Locks: an extent's state is guarded by its chain's lock, which every call takes by itself. The
// calls marked "waits" may wait for completions, so their caller must not hold that lock.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "lib/disklib/diskLibError.h"
#include "lib/disklib/extentParams.h"
#include "lib/disklib/ioCounter.h"
#include "lib/disklib/spaceTally.h"
#include "lib/misc/containers/ioVector.h"

struct BitVector;
struct DiskExtentInterface;

// The head of an open extent; each format derives its record from it. Letting go of one releases
// its file as a crash would: DiskExtent_Close is the orderly end.
struct DiskExtent {
    DiskExtent(const DiskExtentInterface* table, const DiskExtentOpenParams& params)
        : interface(table),
          flags(params.flags),
          access(params.access),
          startSector(params.startSector),
          numSectors(params.numSectors),
          kind(params.kind),
          lock(params.lock) {}
    virtual ~DiskExtent() = default;
    DiskExtent(const DiskExtent&) = delete;
    DiskExtent& operator=(const DiskExtent&) = delete;

    const DiskExtentInterface* const interface;
    const uint32_t flags;  // DiskLibOpenFlags
    const DescriptorAccess access;
    uint64_t startSector;
    uint64_t numSectors;
    const DescriptorExtentKind kind;
    DiskChainLock* lock;  // may be null; replaced, while no request runs, when chains are joined
};

enum class DiskPieceSource : uint32_t {
    Extent = 0,  // the extent's own data
    Parent = 1,  // not in this extent: the parent's data, or zeros where there is no parent
    Zeros = 2,   // reads as zeros, whatever the parent holds
};

// Where an extent hands its pieces. It is copied along with requests that have to wait.
struct DiskRoute {
    // Called with the chain's lock held. Owes the counter the piece's bytes. An extent that needs
    // the parent's data around a write calls it too: with a read, Parent, and `hook` cleared.
    void (*forward)(const DiskRoute& route, DiskExtent* extent, const IOVector& piece,
                    DiskLibIOCounter* counter, DiskPieceSource source);
    // The caller's own; extents only pass them on.
    void* link = nullptr;
    void* chain = nullptr;
    void* hook = nullptr;
    uint32_t flags = 0;
    // Takes the place of `forward` in a read without data (IOV_ZERO_MARKER) that asks whether there
    // is data underneath the extent: `hook` is a bool that it sets then. Null where nothing is.
    void (*findData)(const DiskRoute& route, DiskExtent* extent, const IOVector& piece,
                     DiskLibIOCounter* counter, DiskPieceSource source) = nullptr;

    DiskRoute WithoutHook() const { return {forward, link, chain, nullptr, flags, findData}; }
};

// For an extent without a parent: its own data is transferred, and all else reads as zeros.
extern const DiskRoute diskRouteWithoutParent;

enum DiskIOMode : uint32_t {
    DISK_IO_MODE_NORMAL = 0,   // metadata is written by the normal policies
    DISK_IO_MODE_BIG_JOB = 1,  // by those for long jobs
    DISK_IO_MODE_ASYNC = 2,    // ends one DISK_IO_MODE_SYNC
    DISK_IO_MODE_SYNC = 3,     // requests are completed inside their calls
};

enum DiskShrinkMode : uint32_t {
    SHRINK_DEFAULT = 0,  // as SHRINK_COPY
    SHRINK_IN_PLACE = 1,
    SHRINK_COPY = 2,
};

// The shrink of an extent in steps, between which requests go on:
//
//     while (!done) { stop the requests; Advance(&done); let them go on; Work(); }
//
// Letting go of it at any moment cancels the shrink; the extent must still be open then. One thread
// at a time uses it. A step that fails is the last one.
class DiskExtentShrink {
  public:
    virtual ~DiskExtentShrink() = default;
    // Short, and waits. No request may be issued meanwhile.
    [[nodiscard]] virtual DiskLibError Advance(bool* done) = 0;
    // Long. Nothing but requests may use the extent meanwhile.
    [[nodiscard]] virtual DiskLibError Work() { return DISKLIB_SUCCESS; }
};
// All steps, for an extent without requests.
[[nodiscard]] DiskLibError DiskExtentShrink_Run(DiskExtentShrink* shrink);

enum class DiskCheckDepth { Quick, Full };

// The operations of a format. Each slot serves the call of the same name below, which also says
// what a null slot stands for, and is entered with the chain's lock held unless that call "waits".
struct DiskExtentInterface {
    const char* name;

    DiskLibError (*open)(const DiskExtentOpenParams& params, std::string_view line,
                         const std::string& descriptorDir, std::unique_ptr<DiskExtent>* extent);
    DiskLibError (*close)(DiskExtent* extent);
    void (*issueIO)(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                    DiskLibIOCounter* counter);
    void (*rwv)(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                DiskLibIOCounter* counter);

    DiskLibError (*checkCreateParam)(const DiskLibExtentCreateParam& entry);
    bool (*spaceNeededForCreate)(const DiskLibExtentCreateParam& entry,
                                 DiskLibSpaceNeededList* tally);
    DiskLibError (*create)(DiskLibExtentCreateParam* entry,
                           const std::shared_ptr<CryptoDataKey>& dataKey, uint64_t startSector,
                           DiskLibProgress* progress);
    std::string (*createExtentLine)(const DiskLibExtentCreateParam& entry,
                                    const std::string& descriptorDir);
    uint64_t (*getDescriptorOffset)(const DiskLibExtentCreateParam& entry);

    DiskLibError (*getInfo)(DiskExtent* extent, DiskExtentInfo* info);
    void (*setInfo)(DiskExtent* extent, const DiskExtentInfo& info);
    DiskLibError (*getFragmentation)(DiskExtent* extent, uint32_t* fragmented, uint32_t* allocated);
    DiskLibError (*defragment)(DiskExtent* extent, DiskLibProgress* progress,
                               const std::string& temporaryDir);
    DiskLibError (*beginShrink)(DiskExtent* extent, DiskLibProgress* progress, bool hasParent,
                                uint32_t mode, const std::string& temporaryDir,
                                std::unique_ptr<DiskExtentShrink>* shrink);
    std::optional<uint64_t> (*getAllocatedSectors)(DiskExtent* extent);
    DiskLibError (*check)(DiskExtent* extent, DiskCheckDepth depth, DiskCheckSummary* summary,
                          std::unique_ptr<DiskExtentProblems>* problems);
    DiskLibError (*repair)(DiskExtent* extent, const DiskExtentProblems& problems);
    DiskLibError (*getLegacyInfo)(DiskExtent* extent, DescriptorLegacyInfo* info);
    DiskLibError (*setLegacyInfo)(DiskExtent* extent, const DescriptorLegacyInfo& info);

    bool (*poll)(DiskExtent* extent);
    DiskLibError (*setIOMode)(DiskExtent* extent, uint32_t mode);
    void (*restoreIOMode)(DiskExtent* extent);
    DiskLibError (*invalidateGrains)(DiskExtent* extent, uint64_t chunkSectors,
                                     DiskLibProgress* progress, const BitVector* unusedChunks);
    DiskLibError (*getAllocatedSectorChunks)(DiskExtent* extent, uint64_t chunkSectors,
                                             uint64_t start, uint64_t count, uint64_t bitmapSector,
                                             BitVector* bitmap);
    DiskLibError (*sync)(DiskExtent* extent);
    DiskLibError (*getSizeInfo)(DiskExtent* extent, DiskExtentSizeInfo* sizes);
    DiskLibError (*getSpaceUsedInfo)(DiskExtent* extent, DiskExtentFileSpace* space);
    DiskLibError (*shrinkCancel)(DiskExtent* extent);
};

// Null for a kind that has no format, or whose extents have an open of their own.
const DiskExtentInterface* DiskExtent_InterfaceOfKind(DescriptorExtentKind kind);

// ---- Opening and closing ------------------------------------------------------------------------

// In the format of `params.kind`. `line` is what follows the type word of the extent's line, such
// as `"disk-flat.vuvu" 0`; a relative name in it starts from `descriptorDir`, which may be empty. A
// file that is refused is not changed, except that a legacy header records the need for a repair.
[[nodiscard]] DiskLibError DiskExtent_Open(const DiskExtentOpenParams& params,
                                           std::string_view line, const std::string& descriptorDir,
                                           std::unique_ptr<DiskExtent>* extent);
// Waits. The extent is gone also on failure, which says that something written may not be kept.
DiskLibError DiskExtent_Close(std::unique_ptr<DiskExtent> extent);

// ---- Requests -----------------------------------------------------------------------------------

// The range lies inside the extent. It may be one without data (IOV_ZERO_MARKER). A format without
// a map forwards the whole request as its own.
void DiskExtent_IssueIO(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                        DiskLibIOCounter* counter);
// Takes any range inside the extent, mapped before or not. Its entries must name real memory.
void DiskExtent_RWv(DiskExtent* extent, const DiskRoute& route, const IOVector& request,
                    DiskLibIOCounter* counter);

// Waits for the extent's requests. True when there were some.
bool DiskExtent_Poll(DiskExtent* extent);
// Waits. On success every write that has been credited is on stable storage, with its metadata.
[[nodiscard]] DiskLibError DiskExtent_Sync(DiskExtent* extent);
[[nodiscard]] DiskLibError DiskExtent_SetIOMode(DiskExtent* extent, uint32_t mode);  // waits
// Writes the metadata that a periodic policy has held back.
void DiskExtent_RestoreIOMode(DiskExtent* extent);

// ---- Creation, in the format of `entry.kind` ----------------------------------------------------

[[nodiscard]] DiskLibError DiskExtent_CheckCreateParam(const DiskLibExtentCreateParam& entry);
// Adds what the new extent takes at once to the tally. False when it can't grow to its full size.
[[nodiscard]] bool DiskExtent_SpaceNeededForCreate(const DiskLibExtentCreateParam& entry,
                                                   DiskLibSpaceNeededList* tally);
// `startSector` is the extent's place in its link, by which sectors are encrypted. The file is
// synced; one that this call has made is deleted again on failure. `progress` may be null.
[[nodiscard]] DiskLibError DiskExtent_Create(DiskLibExtentCreateParam* entry,
                                             const std::shared_ptr<CryptoDataKey>& dataKey,
                                             uint64_t startSector, DiskLibProgress* progress);
// The type word and the rest of the line, with its "\n". Empty for a format that can't be created.
std::string DiskExtent_CreateExtentLine(const DiskLibExtentCreateParam& entry,
                                        const std::string& descriptorDir);
// The sector of a sparse file's embedded descriptor; 0 for other formats.
uint64_t DiskExtent_GetDescriptorOffset(const DiskLibExtentCreateParam& entry);

// ---- Information --------------------------------------------------------------------------------

[[nodiscard]] DiskLibError DiskExtent_GetInfo(DiskExtent* extent, DiskExtentInfo* info);
// Takes note of a new file name, after the file was moved.
void DiskExtent_SetInfo(DiskExtent* extent, const DiskExtentInfo& info);
// For images whose header stands in for a descriptor; NOTSUPPORTED for others.
[[nodiscard]] DiskLibError DiskExtent_GetLegacyInfo(DiskExtent* extent, DescriptorLegacyInfo* info);
[[nodiscard]] DiskLibError DiskExtent_SetLegacyInfo(DiskExtent* extent,
                                                    const DescriptorLegacyInfo& info);

// A format that has no file of its own reports zeros, and flags that change no sum.
[[nodiscard]] DiskLibError DiskExtent_GetSizeInfo(DiskExtent* extent, DiskExtentSizeInfo* sizes);
[[nodiscard]] DiskLibError DiskExtent_GetSpaceUsedInfo(DiskExtent* extent,
                                                       DiskExtentFileSpace* space);
// In grains; both 0 for formats without.
[[nodiscard]] DiskLibError DiskExtent_GetFragmentation(DiskExtent* extent, uint32_t* fragmented,
                                                       uint32_t* allocated);
// The work of a shrink or a defragmentation; 0 where these do nothing. Empty when it can't be told.
std::optional<uint64_t> DiskExtent_GetAllocatedSectors(DiskExtent* extent);
// Sets the bit of every chunk that holds a sector of [start, start + count) which the extent has
// itself; a format without a map has all. Sector `start` of the extent is sector `bitmapSector` of
// the range that the bitmap covers. Bits beyond the bitmap are left out.
[[nodiscard]] DiskLibError DiskExtent_GetAllocatedSectorChunks(DiskExtent* extent,
                                                               uint64_t chunkSectors,
                                                               uint64_t start, uint64_t count,
                                                               uint64_t bitmapSector,
                                                               BitVector* bitmap);

// ---- Upkeep -------------------------------------------------------------------------------------
//
// These block until they are done, and no request may be issued meanwhile. After a failure, a
// cancel or a crash the extent has the contents that it had. `progress` may be null.

// Waits, and does nothing for formats without grains. A copy is built beside the file, or in
// `temporaryDir` (may be empty) when there is no room.
[[nodiscard]] DiskLibError DiskExtent_Defragment(DiskExtent* extent, DiskLibProgress* progress,
                                                 const std::string& temporaryDir);
// In steps, for which see DiskExtentShrink. *shrink stays null for formats without grains.
[[nodiscard]] DiskLibError DiskExtent_BeginShrink(DiskExtent* extent, DiskLibProgress* progress,
                                                  bool hasParent, uint32_t mode,
                                                  const std::string& temporaryDir,
                                                  std::unique_ptr<DiskExtentShrink>* shrink);
[[nodiscard]] DiskLibError DiskExtent_ShrinkCancel(DiskExtent* extent);
// Waits. Discards each grain whose chunks are all set in `unusedChunks`, where bit 0 is the chunk
// at the link's first sector. INVAL for formats without grains.
[[nodiscard]] DiskLibError DiskExtent_InvalidateGrains(DiskExtent* extent, uint64_t chunkSectors,
                                                       DiskLibProgress* progress,
                                                       const BitVector* unusedChunks);

// Works on an extent that is open with OPEN_NOIO. `problems` stays null when nothing is wrong.
[[nodiscard]] DiskLibError DiskExtent_Check(DiskExtent* extent, DiskCheckDepth depth,
                                            DiskCheckSummary* summary,
                                            std::unique_ptr<DiskExtentProblems>* problems);
// On the same file, open for writing. NEEDSREPAIR, with nothing changed, for what is unrepairable.
[[nodiscard]] DiskLibError DiskExtent_Repair(DiskExtent* extent,
                                             const DiskExtentProblems& problems);
