// The 2D operations, one after the other, and the pictures that they give: what each renderer draws
// is compared with what the basic one draws.
//
//     const std::vector<PlainSceneStep> expected = PlainScene_DrawOnBasic();
//     ... start and install another renderer ...
//     EXPECT_EQ(PlainScene_Compare(expected, PlainScene_Draw()), "");
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct PlainSceneStep {
    std::string name;
    std::vector<uint32_t> pixels;
    int tolerance;  // of each channel: GL rounds, and weighs what it scales, as it likes
};

std::vector<PlainSceneStep> PlainScene_Draw();         // on the active renderer
std::vector<PlainSceneStep> PlainScene_DrawOnBasic();  // starts and stops it
// Names the steps that differ, with their first bad pixel.
std::string PlainScene_Compare(const std::vector<PlainSceneStep>& expected,
                               const std::vector<PlainSceneStep>& steps);
