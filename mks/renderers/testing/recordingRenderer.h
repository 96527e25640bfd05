// A renderer for tests: it writes down what it is told, and has the basic renderer do it, so that a
// test can look at both the calls and the picture.
//
//     MKSRenderOps_InstallRenderer(recordingRenderOps);
//     ... code that renders ...
//     EXPECT_THAT(TakeRenderCalls(), ElementsAre("FillRect 0 #ff000000 (0,0 640x480)"));
//
// Surfaces appear by their ids, rectangles as (x,y widthxheight).
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "mks/renderers/mksRenderOpsTable.h"

extern const MKSRenderOpsTable recordingRenderOps;

// Since the last call. Maps are only counted.
std::vector<std::string> TakeRenderCalls();
int TakeNumRenderMaps();

// A pixel of a surface with 32 bits a pixel.
uint32_t GetPixel(uint32_t surface, uint32_t x, uint32_t y);
