// Pictures of the guest's screens, as PNG files.
#pragma once

#include <cstdint>
#include <vector>

#include "mks/swb/swbScreen.h"

struct MKSScreenShot {
    SWBScreenDef screen;  // id SWB_NO_SCREEN: the whole desktop
    std::vector<uint8_t> png;
};
enum class MKSScreenShotOf { EachScreen, Desktop };

// Takes them with the next frame. `done` gets them on the thread that makes frames, with the MKS
// lock held; there are none when that failed. False when too many wait already.
using MKSScreenShotDoneFn = void (*)(void* data, const std::vector<MKSScreenShot>& shots);
bool MKSScreenShotMgr_Queue(MKSScreenShotOf what, MKSScreenShotDoneFn done, void* data);

// Takes those that wait. Within a frame, while MKSFrameWatcher::Screenshots watches.
void MKSScreenShotMgr_Serve();
// Takes them now. With the GL lock, the MKS lock and "mksScreenBufferLock" held.
std::vector<MKSScreenShot> MKSScreenShotMgr_Capture(MKSScreenShotOf what);
