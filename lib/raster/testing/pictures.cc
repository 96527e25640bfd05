/*
 * Compares a picture that a test has made with a PNG file kept beside the test's source, and
 * reports differences as failures at the caller's line. ExpectPicture finds the file from the name
 * of the test, then either writes it anew, if QEV_UPDATE_PICTURES is set, or reads it and hands
 * both pictures to Compare. Compare brings them to 32 bits first, so their formats may differ.
 * After a failure the picture is written to a directory of its own, with a map of the differences
 * if the sizes agree. PictureOf makes a picture from plain 32-bit pixels.
 */
#include "lib/raster/testing/pictures.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "lib/raster/rasterConv.h"

namespace {

ImageInfo Empty(uint32_t width, uint32_t height, uint32_t bpp) {
    // The stride is 4 bytes a pixel at 24 bits too, which leaves unused bytes at the end of those
    // rows.
    ImageInfo picture{
        .width = width, .height = height, .depth = 24, .bpp = bpp, .stride = width * 4};
    // Zeroed memory makes the picture black and gives the unused bytes a definite value. A height
    // of 0 still asks for one row.
    picture.data.reset(static_cast<uint8_t*>(calloc(picture.stride, std::max(height, 1u))));
    return picture;
}

// With the same format on both sides, pixels can be compared byte by byte.
ImageInfo As32(const ImageInfo& picture) {
    ImageInfo result = Empty(picture.width, picture.height, 32);
    // At 16 bits a pixel the depth is passed on, since it may be smaller than the space a pixel
    // takes. A palette goes along only at 8 bits.
    Raster_ConvertTo32(result.data.get(), result.stride, picture.data.get(), picture.stride,
                       picture.bpp == 16 ? picture.depth : picture.bpp,
                       picture.bpp == 8 ? picture.palette.data() : nullptr, 0, 0, 0, 0,
                       picture.width, picture.height);
    return result;
}

struct Difference {
    int largest = 0;
    uint32_t x = 0;  // where that is
    uint32_t y = 0;
    uint32_t pixels = 0;  // beyond the tolerance
    ImageInfo picture;    // black where both are the same
};

// Both pictures must have the same size, which ExpectPicture checks first: the loops and the
// offsets serve both.
Difference Compare(const ImageInfo& expected, const ImageInfo& got, int tolerance) {
    constexpr int kContrast = 8;  // so that small differences can be seen
    const ImageInfo a = As32(expected);
    const ImageInfo b = As32(got);
    Difference result{.picture = Empty(got.width, got.height, 24)};
    for (uint32_t y = 0; y < got.height; y++) {
        for (uint32_t x = 0; x < got.width; x++) {
            const size_t pixel = size_t{y} * a.stride + x * 4;
            int largest = 0;
            // All four bytes count, the one in bits 24 to 31 included.
            for (size_t i = pixel; i < pixel + 4; i++) {
                largest = std::max(largest, std::abs(a.data.get()[i] - b.data.get()[i]));
            }
            // Writes one grey value to all three colours: a difference of 3 shows as 24, and 32 or
            // more as 255.
            memset(result.picture.data.get() + size_t{y} * result.picture.stride + x * 3,
                   std::min(largest * kContrast, 255), 3);
            result.pixels += largest > tolerance;
            // Differences within the tolerance are noted here too. Among equal ones the first from
            // the top left is kept.
            if (largest > result.largest) {
                result.largest = largest;
                result.x = x;
                result.y = y;
            }
        }
    }
    return result;
}

}  // namespace

void ExpectPicture(const std::string& name, const ImageInfo& picture, int tolerance,
                   const char* file, int line) {
    const std::filesystem::path test = file;
    // For lib/a_test.cc and the name "box" this is "a_test.box", so names need to be unique only
    // within one test file.
    const std::string fileName = test.stem().string() + "." + name;
    const std::string expectedPath =
        std::filesystem::path(QEV_SOURCE_DIR) / test.parent_path() / (fileName + ".png");
    // Nothing is compared in this case, so the test accepts whatever was drawn and the new file
    // has to be looked at by a person.
    if (getenv("QEV_UPDATE_PICTURES") != nullptr) {
        if (!ImageUtil_WritePNGFile(picture, expectedPath, {})) {
            ADD_FAILURE_AT(file, line) << "Can't write " << expectedPath;
        }
        return;
    }

    const std::filesystem::path build =
        std::filesystem::path(QEV_BINARY).parent_path().parent_path();
    const std::string gotPath = build / "pictures" / (fileName + ".png");
    const std::string differencePath = build / "pictures" / (fileName + ".difference.png");
    // Gives back text for the failure message, so a picture that can't be written doesn't hide the
    // failure itself.
    const auto leave = [](const ImageInfo& result, const std::string& path) {
        std::filesystem::create_directories(std::filesystem::path(path).parent_path());
        const bool isWritten = ImageUtil_WritePNGFile(result, path, {});
        return isWritten ? path : "nothing, since " + path + " can't be written";
    };
    ImageInfo expected;
    if (!ImageUtil_ReadPNGFile(&expected, expectedPath, IMAGE_READ_KEEP_ALPHA)) {
        ADD_FAILURE_AT(file, line)
            << "There is no " << expectedPath << ".\n  Got: " << leave(picture, gotPath)
            << "\n  QEV_UPDATE_PICTURES=1 keeps it.";
        return;
    }
    if (expected.width != picture.width || expected.height != picture.height) {
        ADD_FAILURE_AT(file, line) << name << " has " << picture.width << " x " << picture.height
                                   << " pixels, not " << expected.width << " x " << expected.height
                                   << ".\n  Got: " << leave(picture, gotPath);
        return;
    }
    const Difference difference = Compare(expected, picture, tolerance);
    // The tolerance has been applied in the count already, so a single pixel beyond it is enough
    // to fail.
    if (difference.pixels != 0) {
        ADD_FAILURE_AT(file, line)
            << name << " differs in " << difference.pixels << " pixels, the most by "
            << difference.largest << " at (" << difference.x << ", " << difference.y
            << ").\n  Expected:   " << expectedPath << "\n  Got:        " << leave(picture, gotPath)
            << "\n  Difference: " << leave(difference.picture, differencePath);
    }
}

ImageInfo PictureOf(const void* pixels, uint32_t width, uint32_t height, uint32_t stride) {
    ImageInfo picture = Empty(width, height, 24);
    // Going to 24 bits leaves out bits 24 to 31, so whatever the caller has there doesn't affect
    // the comparison.
    Raster_ConvertFrom32(picture.data.get(), picture.stride, 24, pixels, stride, 0, 0, 0, 0, width,
                         height);
    return picture;
}
