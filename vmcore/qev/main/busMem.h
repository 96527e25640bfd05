// What guest memory and the memory scheduler share.
#pragma once

struct PhysMemPageRef;

// The page with the list (memRelease.h) in which the monitor tells what the guest's balloon takes
// or returns.
extern PhysMemPageRef* busmemBalloonPageList;

void BusMem_LogBalloon();  // the state of the guest's balloon
