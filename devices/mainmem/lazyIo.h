// Moving main memory between the host's RAM and a checkpoint's memory file while the guest runs.
//
// One rule keeps that correct: nobody reads a page before its block has been restored, or changes
// one before its block has been saved. The process keeps it by calling MainMemCpt_FinishRange
// before it hands pages out, and the guest is made to by a trap (faultTrap.h). Meanwhile workers go
// through the blocks that nobody has asked for, with pauses that leave the disk to the guest.
//
// Main thread, unless said otherwise.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>

class MainMemBitmap;

// Protects a part of memory ahead of the stun of a lazy save, so that the guest is paused for a
// shorter time. It runs on, and a write costs it a fault at most once for a block. True when there
// is more to do; a save may begin earlier. Call it without the virtual machine's lock.
bool MainMemCpt_ProtectAhead();
// There won't be a save.
void MainMemCpt_ForgetPreparation();

// Both answer CHECKPOINT_LAZY when the work has begun, whose end is then reported to the
// checkpoint; CHECKPOINT_FAILED; or nothing, where this host or this paging file can't trap the
// guest.
std::optional<int32_t> MainMemCpt_BeginLazySave(const std::string& path);
// Into a paging file that is still empty. The blocks of the `urgent` pages come first, without
// pauses.
std::optional<int32_t> MainMemCpt_BeginLazyRestore(const std::string& path,
                                                   const MainMemBitmap& urgent);
// For an image that has been taken over, whose pages the host brings in when they are used: asks it
// for these ahead of the guest. Nothing waits for that, and nothing is reported.
void MainMemCpt_BeginPrefetch(const MainMemBitmap& urgent);

// The guest is about to run.
void MainMemCptStartWorkers();
// Somebody waits for the end: there are no more pauses.
void MainMemCpt_Hurry();

extern std::atomic<bool> mainMemLazyActive;
void MainMemCptFinishBlocks(uint64_t firstPage, uint64_t numPages);
// Returns when the pages may be used. A page that can't be read ends the process: whatever stood in
// for it might reach the guest's disks. Any thread, with any lock up to "physMemLock".
inline void MainMemCpt_FinishRange(uint64_t firstPage, uint64_t numPages) {
    if (mainMemLazyActive.load(std::memory_order_acquire)) [[unlikely]] {
        MainMemCptFinishBlocks(firstPage, numPages);
    }
}

enum class MainMemFinish {
    Complete,     // does all that is left
    PoweringOff,  // the same for a save; a restore isn't needed any more
    Cancel,
    Abort,  // the checkpoint has failed, and wants no report
};
// Ends the work in the background now. A restore that remains incomplete goes on serving the pages
// that are asked for.
void MainMemCpt_Finish(MainMemFinish how);

// When nobody uses guest memory any more.
void MainMemCptTeardown();
