// Pictures as the expected results of tests.
//
//     constexpr int kRounding = 2;  // the filter's
//     ExpectPicture("smooth", PictureOf(pixels, width, height, stride), kRounding);
//
// compares with the file "NAME_test.smooth.png" beside NAME_test.cc. When they differ, the test
// fails and leaves what it got and the difference in the build directory's "pictures"; the message
// has the paths. After a look at them, run the test with QEV_UPDATE_PICTURES=1 to make new files of
// what it draws, and have them reviewed with the change. Keep the pictures small.
#pragma once

#include <cstdint>
#include <string>

#include "lib/image/imageUtil.h"

// Each channel of each pixel may differ by `tolerance` of 255, for which the case should have a
// reason. Alpha counts if the picture has 32 bits a pixel.
void ExpectPicture(const std::string& name, const ImageInfo& picture, int tolerance,
                   const char* file = __builtin_FILE(), int line = __builtin_LINE());

// A copy of the colours of 32-bit pixels.
ImageInfo PictureOf(const void* pixels, uint32_t width, uint32_t height, uint32_t stride);
