// Pictures in memory, and as PNG and BMP files.
//
// A picture from a file is outside input: one that is broken, or larger than any window can be, is
// refused. Each call works on its caller's records only, so any thread may make it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "lib/misc/allocate.h"
#include "lib/misc/containers/dynBuf.h"
#include "lib/region/rect.h"

enum ImageFlags : uint32_t {
    IMAGE_BOTTOM_UP = 0x1,  // the first row in memory is the picture's last
};

struct ImageInfo {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t depth = 0;  // colour bits a pixel: 8 (with a palette), 15, 16, 24 or 32
    uint32_t bpp = 0;  // bits a pixel takes: 8, 16, 24 or 32. 24 in 32 has alpha, or nothing, above
    uint32_t stride = 0;  // bytes from one row to the next
    uint32_t flags = 0;   // ImageFlags
    HeapPtr<uint8_t> data;
    uint32_t numColors = 0;
    std::array<uint32_t, 256> palette = {};  // 0x00RRGGBB
};

// Frees the rows. The record's destructor does so too.
void ImageUtil_FreeImageData(ImageInfo* image);

// What a PNG file becomes. Grey pictures are refused; those with a palette have 8 bits a pixel.
enum ImageReadFlags : uint32_t {
    IMAGE_READ_KEEP_ALPHA = 0x1,  // RGBA files: 32 bits a pixel, else 24 without alpha
    IMAGE_READ_ADD_ALPHA = 0x2,   // RGB files: 32 bits a pixel with an alpha of 0xFF, else 24
    IMAGE_READ_BOTTOM_UP = 0x4,   // the picture's first row comes last; `flags` don't tell
};
// False for what isn't a picture that can be used; `image` is then empty.
[[nodiscard]] bool ImageUtil_ReadPNGBuffer(ImageInfo* image, std::span<const uint8_t> data,
                                           uint32_t flags);
[[nodiscard]] bool ImageUtil_ReadPNGFile(ImageInfo* image, const std::string& path, uint32_t flags);
// Always 32 bits a pixel, also from a palette.
[[nodiscard]] bool ImageUtil_ReadPNGFileAs32(ImageInfo* image, const std::string& path,
                                             uint32_t flags);

struct ImageUtilPngOptions {
    std::optional<int> compressionLevel;  // 0 to 9; else the library's own choice
    bool stripAlpha = false;              // 32-bit pixels: write the colours only
    bool noFiltering = false;             // faster, and larger
};

// The buffer is empty after a failure. So is one that didn't fit into memory.
[[nodiscard]] bool ImageUtil_ConstructPNGBuffer(const ImageInfo& image,
                                                const ImageUtilPngOptions& options, DynBuf* buffer);
[[nodiscard]] bool ImageUtil_ConstructBMPBuffer(const ImageInfo& image, DynBuf* buffer);
[[nodiscard]] bool ImageUtil_WritePNGFile(const ImageInfo& image, const std::string& path,
                                          const ImageUtilPngOptions& options);
enum class ImageFormat { PNG = 0, BMP = 1 };
// PNG without alpha.
[[nodiscard]] bool ImageUtil_WriteImage(const ImageInfo& image, const std::string& path,
                                        ImageFormat format);

// Writes a PNG row by row, for pictures that aren't in memory as a whole. Rows have 32-bit pixels
// and come from the top; there are exactly `height` of them. A failure on the way makes all later
// calls fail.
//
//     ImageUtilPngWriter writer;
//     ImageUtil_PngWriterBegin32(&writer, width, height, {});
//     while (...) ImageUtil_PngWriterWriteRow(&writer, row);
//     if (ImageUtil_PngWriterEnd(&writer, &buffer)) ...
struct ImageUtilPngWriter {
    ImageUtilPngWriter();
    ~ImageUtilPngWriter();
    ImageUtilPngWriter(const ImageUtilPngWriter&) = delete;
    ImageUtilPngWriter& operator=(const ImageUtilPngWriter&) = delete;

    struct State;
    std::unique_ptr<State> state;  // null before the beginning, after the end and after a failure
};
void ImageUtil_PngWriterBegin32(ImageUtilPngWriter* writer, uint32_t width, uint32_t height,
                                const ImageUtilPngOptions& options);
bool ImageUtil_PngWriterWriteRow(ImageUtilPngWriter* writer, const void* row);
// Replaces the contents of `buffer` by the file. Empty after a failure.
[[nodiscard]] bool ImageUtil_PngWriterEnd(ImageUtilPngWriter* writer, DynBuf* buffer);

// Puts pictures of one format together, each with its top left corner at its position. What none
// covers is 0, which is transparent where the format has alpha.
[[nodiscard]] bool ImageUtil_Combine(std::span<const ImageInfo* const> images,
                                     std::span<const miPoint> positions, ImageInfo* result);
// Cuts `source` out of a picture with 32 bits a pixel, and scales it to the size of `destination`,
// whose corner is (0, 0). An x2 or y2 of -1 means the whole source; in the destination, one that
// keeps the proportions. False for boxes that make no sense.
[[nodiscard]] bool ImageUtil_CropAndScale(const ImageInfo& image, const miBox& source,
                                          const miBox& destination, ImageInfo* result);
// Multiplies colours by their alpha. Does nothing to a picture with fewer than 32 bits a pixel.
void ImageUtil_PremultiplyAlpha(ImageInfo* image);
