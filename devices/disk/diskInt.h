// Between the source files of the disk layer. Calls that fail leave their messages pending on the
// calling thread.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "devices/disk/disk.h"
#include "lib/disklib/diskLib.h"
#include "lib/disklib/extent.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/lock/userLock.h"

struct FTConfigDevice;

using DiskLibPtr = std::unique_ptr<DiskLibHandle>;

// The machine's keys, for the time of a call into the disk library.
class DiskKeys {
  public:
    DiskKeys();
    const KeySafeUserRing* Get() const { return ring_ ? &*ring_ : nullptr; }

  private:
    std::optional<KeySafeUserRing> ring_;
};

// ---- disk.cc ----

std::optional<DiskMode> DiskParseMode(std::string_view text);
bool DiskIsNonPersistent(DiskMode mode);
// The path of a disk's file as found in the machine's search path, else the name itself.
std::string DiskFindFile(const std::string& name);
// Moves the thread's pending messages into the list, which may be null.
void DiskTakeMessages(MsgList* messages);

// ---- diskOpen.cc ----

extern std::atomic<uint32_t> readyToNativeSnapshot;

enum class DiskWriteThrough { AsConfigured, Always };
// Opens a hard disk as its settings say. Any thread, while nobody else uses the handle.
[[nodiscard]] bool DiskDDB(DiskHandle* disk, DiskWriteThrough writeThrough);
void DiskUpdateChangeTracking(DiskHandle* disk);
void DiskAutoDetectVirtualSSD(DiskHandle* disk);

// ---- diskRecovery.cc ----

// DiskLib_Open that explains its failures and mends what it can.
[[nodiscard]] DiskLibError Disk_OpenWithRetries(const std::string& path, uint32_t flags,
                                                DiskLibPtr* handle);

// ---- diskRedo.cc ----

// Makes a new link on top of `*chain`, which was opened from `*path`, and opens it with `flags`.
// Both then stand for the new top. After a failure no new file is left and the chain is closed, but
// for one that can't have another link (TOOMANYREDO).
enum class DiskRedoPlace { WorkingDirectory, WithParent };
[[nodiscard]] DiskLibError DiskCreateRedoLog(uint32_t flags, DiskRedoPlace place, std::string* path,
                                             DiskLibPtr* chain);
// Commits, discards or keeps the redo log that an earlier run has left. `backing->redoLog` is empty
// afterwards unless it is kept. False when the disk must not be opened.
[[nodiscard]] bool DiskSettleOldRedoLog(const std::string& name, DiskBacking* backing);
[[nodiscard]] DiskLibError DiskUnlink(const std::string& path);
std::string DiskGetModeName(DiskMode mode);  // localised

// ---- diskShrink.cc ----

DiskShrinkMode DiskGetShrinkMode(const DiskHandle* disk);
// Tells the user, unless it has succeeded.
void DiskReportShrinkFailure(const std::string& name, const std::string& fileName,
                             DiskLibError error);
// The guest was paused for a while: its tools set its clock, if the settings say so.
void DiskCatchUpGuestClock();

// ---- diskClassJobs.cc ----

// Shrinks all disks that can shrink, while the guest runs but for short stops. The user hears of
// failures.
void DiskClassShrinkForGuest();
// Cancels what runs on worker threads for the disk, and waits for its end: before it powers off.
void DiskClassStopJobsOn(const DiskHandle* disk);
void DiskClassForgetJobs();  // the machine has powered off

// ---- diskPower.cc ----

// Held around questions and posted messages while disks are opened in parallel; null otherwise.
MXUserExclLock* DiskGetDialogLock();
bool DiskGetMustDelay();  // "disk.mustDelay"

enum class DiskOpenTime { Later, Now };
// Creates and registers a handle; for a passthrough device it does nothing.
[[nodiscard]] bool DiskNewHandle(const FTConfigDevice& device, DiskOpenTime openTime,
                                 DiskWriteThrough writeThrough);

// ---- diskIo.cc ----

void DiskStopFlushing();  // when all disks have gone
// Completes what is in flight, but for requests that await room on the host.
bool DiskDrainForNow(DiskHandle* disk);

// ---- diskRoom.cc ----
//
// All with the VM lock held.

// A request that awaits room on the host is made again, or ends with its error.
enum class DiskRetry { Yes, No };
using DiskRetryFn = void (*)(void* data, DiskRetry retry);

// Keeps a request that has failed for lack of room, and pauses the guest. False when the request
// has to end with its error. `*hasWaited` begins as false, and tells whoever ends the request to
// call DiskEndWait.
[[nodiscard]] bool DiskAwaitRoom(DiskHandle* disk, DiskRetryFn retry, void* data, bool* hasWaited);
void DiskEndWait(DiskHandle* disk);
bool DiskMayAwaitRoom();                        // else all requests are to end
void DiskFailWaiting(DiskHandle* disk);         // ends those that wait
void DiskAppendNoRoom(const DiskHandle& disk);  // to the messages of an operation that it refuses
// Try once more, for one disk or all. True when none of their requests is left that has waited;
// false, with a pending message, when there is still no room for one.
[[nodiscard]] bool DiskTryForRoomOf(DiskHandle* disk);
[[nodiscard]] bool DiskTryForRoom();
void DiskForgetRoom();  // when all disks have gone

// ---- diskPacing.cc ----

// Takes the delayed continuation off its queue, or puts it there, if there is one.
void DiskSuspendContinuation(DiskHandle* disk);
void DiskResumeContinuation(DiskHandle* disk);
void DiskStopPacing(DiskHandle* disk);  // before the handle goes

// ---- diskCheckpoint.cc ----

extern const CheckpointGroupOps diskCheckpointOps;
extern const CheckpointGroupOps diskCDROMCheckpointOps;
// Whether the disks allow an operation to stop the guest; else with a pending message.
[[nodiscard]] bool DiskMayStun(CheckpointOperation operation);
