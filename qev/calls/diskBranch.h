// Giving one open disk of the running machine a new link in its chain. Main thread.
#pragma once

#include <string>

#include "lib/user/msgList.h"

using BranchDiskDoneFn = void (*)(void* data, const MsgList& messages);  // none on success

// The machine is paused for the moment in which the chain changes. `done` is called once, possibly
// before this returns. While the branch waits for others, `isWanted` is false once it is cancelled.
void BranchDisk_Branch(const std::string& disk, bool (*isWanted)(void* data), BranchDiskDoneFn done,
                       void* data);
