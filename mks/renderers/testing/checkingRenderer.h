// A 3D renderer for tests that holds its callers to the rules of mksRenderOpsTable.h: objects
// exist, images and boxes are inside their surfaces, and whatever has changed in a context's state
// is marked. A call that breaks one ends the process, and says which.
//
// Surfaces have real contents, which copies change. Draws and clears draw nothing.
//
//     MKSRenderOps_InstallRenderer(checkingRenderOps);
//     renderMainIn.has3D = true;
//     ... hostile commands ...
//     EXPECT_GT(numCheckedDraws, 0u);
#pragma once

#include <cstdint>

#include "mks/renderers/mksRenderOpsTable.h"

extern const MKSRenderOpsTable checkingRenderOps;
extern uint32_t numCheckedDraws;
