// Calls into the guest's main memory, for the layers below, which can't include the owner's own
// headers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <string>

// The size of the guest's memory; 0 while there is no machine. Any thread.
uint32_t MainMem_GetSizeMB();
// A power-on from a checkpoint sets it, in the place of the configuration.
void MainMem_SetSizeMB(uint32_t sizeMB);
int32_t MainMem_GetConfigSizeMB();  // unchecked
// The size that the checkpoint being restored holds. Memory may have been added since.
uint32_t MainMem_GetCheckpointSizeMB();
void MainMem_SetCheckpointSizeMB(uint32_t sizeMB);

// The highest guest page that main memory may occupy. Any thread.
uint64_t MainMem_GetLastPPN();
bool MainMem_HasMultipleRegions();  // a hole splits it

// Whether the file is a checkpoint's memory image that the running machine has taken over as its
// memory: it must not be deleted with the checkpoint.
bool MainMem_IsPageFile(const std::string& path);
// The machine's memory is no checkpoint's image any more, and goes with the machine. It gets the
// name under which the next power-on finds it if this process dies.
void MainMem_ReleaseImage();
// How much of the next suspended state needn't be written: a file that has been taken over becomes
// an image again. 0 for a machine that runs on none.
uint64_t MainMem_GetImageBytes();

// Before the stun of a lazy snapshot, while the guest runs: does a part of the work for which it
// would be paused. True when there is more to do. Call it without the virtual machine's lock, which
// the guest may need.
bool MainMem_ProtectAhead();
// For a snapshot that isn't taken after all: takes back what that has done, if anything. It takes
// the longer the more memory there is, so let the guest run meanwhile.
void MainMem_ForgetProtection();
// A lazy save or restore goes on without the pauses that leave the disk to the guest.
void MainMem_HurryLazy();

// Reports it if another program has cut the file that holds the memory, since nothing else explains
// the faults then. A panic calls this on any thread, with any lock held: it must neither wait nor
// fail.
void MainMem_PanicHook();

extern uint64_t pmemSize;  // bytes of the guest's persistent memory
