// Giving one open disk of the running machine a new link in its chain. Main thread.
#pragma once

#include <string>

#include "lib/disklib/ioCounter.h"
#include "lib/user/msgList.h"

using BranchDiskDoneFn = void (*)(void* data, const MsgList& messages);  // none on success

// The machine is paused for the moment in which the chain changes. `done` is called once, possibly
// before this returns. The branch is cancelled when `progress` answers false.
void BranchDisk_Branch(const std::string& disk, DiskLibProgressCallback progress,
                       BranchDiskDoneFn done, void* data);
