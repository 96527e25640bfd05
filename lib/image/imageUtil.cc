#include "lib/image/imageUtil.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "lib/file/fileIO.h"
#include "lib/image/imageUtilInt.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/raster/rasterConv.h"
#include "lib/raster/rasterScale.h"
#include "lib/raster/rasterops.h"

namespace {

// No window is larger than this. A small file can hold a picture that is.
constexpr uint32_t kMaxSide = 32767;
constexpr uint64_t kMaxPixels = 8192 * 8192;

constexpr int64_t kMaxFileSize = 0x7FFFFFFF;

constexpr uint32_t PaddedStride(uint32_t width, uint32_t bpp) {
    return static_cast<uint32_t>((uint64_t{width} * bpp / 8 + 3) / 4 * 4);
}

// A Windows bitmap: two headers, the palette as 0x00RRGGBB, and the rows from the bottom up.
// Everything is little-endian, and fields that aren't mentioned are 0.
constexpr size_t kBMPHeaderSize = 54;
constexpr size_t kBMPInfoHeaderOffset = 14;
std::array<uint8_t, kBMPHeaderSize> BMPHeader(uint32_t width, uint32_t height, uint16_t bpp,
                                              uint32_t colorCount, uint32_t imageSize) {
    const auto dataOffset = static_cast<uint32_t>(kBMPHeaderSize + colorCount * sizeof(uint32_t));
    std::array<uint8_t, kBMPHeaderSize> header = {'B', 'M'};
    StoreLittleEndian<uint32_t>(&header[2], dataOffset + imageSize);  // the file's size
    StoreLittleEndian<uint32_t>(&header[10], dataOffset);
    StoreLittleEndian<uint32_t>(&header[14], kBMPHeaderSize - kBMPInfoHeaderOffset);
    StoreLittleEndian<uint32_t>(&header[18], width);
    StoreLittleEndian<uint32_t>(&header[22], height);
    StoreLittleEndian<uint16_t>(&header[26], 1);  // planes
    StoreLittleEndian<uint16_t>(&header[28], bpp);
    StoreLittleEndian<uint32_t>(&header[34], imageSize);
    StoreLittleEndian<uint32_t>(&header[46], colorCount);
    return header;
}

bool ImageUtilWriteBuf(const DynBuf& buffer, const std::string& path) {
    const auto report = [&path](const char* format, FileIOResult result) {
        Log(format, "ImageUtilWriteBuf", path.c_str(), FileIO_ErrorEnglish(result), int{result});
        return false;
    };
    FileIODescriptor file;
    FileIOResult result = FileIO_Open(&file, path, FIO_WRITE, FIO_ACT_CREATE_EMPTY);
    if (result != FIO_SUCCESS) {
        return report("%s: Failed open file '%s': %s (%d)\n", result);
    }
    result = FileIO_Write(file, buffer.data, buffer.size);
    const FileIOResult closed = FileIO_Close(&file);
    if (result != FIO_SUCCESS || closed != FIO_SUCCESS) {
        return report("%s: Failed to write file '%s': %s (%d)\n",
                      result != FIO_SUCCESS ? result : closed);
    }
    return true;
}

// One side of the result of a cut: -1 keeps the proportions.
int64_t ScaledSide(int64_t wanted, int64_t source, int64_t otherWanted, int64_t otherSource) {
    if (wanted != -1) {
        return wanted;
    }
    return otherWanted == -1 ? source : source * otherWanted / otherSource;
}

}  // namespace

void ImageUtil_FreeImageData(ImageInfo* image) { image->data.reset(); }

bool ImageUtilAllocate(ImageInfo* image, uint32_t width, uint32_t height, uint32_t depth,
                       uint32_t bpp) {
    if (width > kMaxSide || height > kMaxSide || uint64_t{width} * height > kMaxPixels) {
        Log("Image: %u x %u pixels are too many\n", width, height);
        return false;
    }
    image->width = width;
    image->height = height;
    image->depth = depth;
    image->bpp = bpp;
    image->stride = PaddedStride(width, bpp);
    const size_t size = std::max<size_t>(size_t{image->stride} * height, 1);
    image->data.reset(static_cast<uint8_t*>(calloc(size, 1)));
    return image->data != nullptr;
}

const uint8_t* ImageUtilRow(const ImageInfo& image, uint32_t y) {
    const uint32_t row = image.flags & IMAGE_BOTTOM_UP ? image.height - 1 - y : y;
    return image.data.get() + size_t{row} * image.stride;
}

uint32_t ImageUtilRasterDepth(const ImageInfo& image) {
    return image.bpp == 16 ? image.depth : image.bpp;
}

const uint32_t* ImageUtilPalette(const ImageInfo& image) {
    return image.bpp == 8 ? image.palette.data() : nullptr;
}

bool ImageUtil_ReadPNGFile(ImageInfo* image, const std::string& path, uint32_t flags) {
    *image = {};
    FileIODescriptor file;
    if (FileIO_Open(&file, path, FIO_READ, FIO_ACT_OPEN) != FIO_SUCCESS) {
        return false;
    }
    const int64_t size = FileIO_GetSize(file);
    if (size <= 0 || size > kMaxFileSize) {
        return false;
    }
    const HeapPtr<uint8_t> data(static_cast<uint8_t*>(malloc(size)));
    return data != nullptr && FileIO_Read(file, data.get(), size) == FIO_SUCCESS &&
           ImageUtil_ReadPNGBuffer(image, {data.get(), static_cast<size_t>(size)}, flags);
}

bool ImageUtil_ReadPNGFileAs32(ImageInfo* image, const std::string& path, uint32_t flags) {
    ImageInfo source;
    if (!ImageUtil_ReadPNGFile(&source, path,
                               flags | IMAGE_READ_KEEP_ALPHA | IMAGE_READ_ADD_ALPHA)) {
        *image = {};
        return false;
    }
    if (source.bpp == 32) {
        *image = std::move(source);
        return true;
    }
    ImageInfo expanded;
    const bool succeeded = ImageUtilAllocate(&expanded, source.width, source.height, 24, 32);
    if (succeeded) {
        Raster_ConvertIndexedTo32(expanded.data.get(), expanded.stride, source.data.get(),
                                  source.stride, source.palette.data(), 0, 0, 0, 0, source.width,
                                  source.height);
    }
    *image = std::move(expanded);
    return succeeded;
}

bool ImageUtil_ConstructPNGBuffer(const ImageInfo& image, const ImageUtilPngOptions& options,
                                  DynBuf* buffer) {
    ImageUtilPngWriter writer;
    ImageUtilPngWriterBegin(&writer, image, options);
    const bool isConverted = image.bpp == 16;
    std::vector<uint8_t> converted(isConverted ? size_t{image.width} * 3 : 0);
    for (uint32_t y = 0; y < image.height; y++) {
        const uint8_t* row = ImageUtilRow(image, y);
        if (isConverted) {
            Raster_ConvertPixels(converted.data(), 0, 24, row, 0, image.depth, nullptr, 0, 0, 0, 0,
                                 image.width, 1);
            row = converted.data();
        }
        if (!ImageUtil_PngWriterWriteRow(&writer, row)) {
            break;
        }
    }
    return ImageUtil_PngWriterEnd(&writer, buffer);
}

bool ImageUtil_ConstructBMPBuffer(const ImageInfo& image, DynBuf* buffer) {
    DynBuf_Destroy(buffer);
    const bool hasPalette = image.bpp == 8;
    const uint32_t colorCount =
        hasPalette ? std::min<uint32_t>(image.numColors, image.palette.size()) : 0;
    const uint16_t bpp = hasPalette ? 8 : 24;
    std::vector<uint8_t> row(PaddedStride(image.width, bpp));
    const uint64_t imageSize = uint64_t{row.size()} * image.height;
    if (imageSize > UINT32_MAX - kBMPHeaderSize - sizeof image.palette) {
        return false;
    }
    const auto header =
        BMPHeader(image.width, image.height, bpp, colorCount, static_cast<uint32_t>(imageSize));
    bool succeeded = DynBuf_Append(buffer, header.data(), header.size()) &&
                     DynBuf_Append(buffer, image.palette.data(), colorCount * sizeof(uint32_t));
    for (uint32_t y = image.height; succeeded && y-- != 0;) {
        const uint8_t* const source = ImageUtilRow(image, y);
        if (hasPalette) {
            memcpy(row.data(), source, image.width);
        } else {
            Raster_ConvertPixels(row.data(), 0, 24, source, 0, ImageUtilRasterDepth(image), nullptr,
                                 0, 0, 0, 0, image.width, 1);
        }
        succeeded = DynBuf_Append(buffer, row.data(), row.size());
    }
    if (!succeeded) {
        DynBuf_Destroy(buffer);
    }
    return succeeded;
}

bool ImageUtil_WritePNGFile(const ImageInfo& image, const std::string& path,
                            const ImageUtilPngOptions& options) {
    DynBuf buffer;
    return ImageUtil_ConstructPNGBuffer(image, options, &buffer) && ImageUtilWriteBuf(buffer, path);
}

bool ImageUtil_WriteImage(const ImageInfo& image, const std::string& path, ImageFormat format) {
    if (format == ImageFormat::PNG) {
        return ImageUtil_WritePNGFile(image, path, {.stripAlpha = true});
    }
    DynBuf buffer;
    return ImageUtil_ConstructBMPBuffer(image, &buffer) && ImageUtilWriteBuf(buffer, path);
}

bool ImageUtil_Combine(std::span<const ImageInfo* const> images, std::span<const miPoint> positions,
                       ImageInfo* result) {
    *result = {};
    if (images.empty()) {
        return true;
    }
    miBox bounds = {};
    int64_t covered = 0;
    bool haveSameFormat = true;
    for (size_t i = 0; i < images.size(); i++) {
        const ImageInfo& image = *images[i];
        miBox box;
        if (image.width > kMaxSide || image.height > kMaxSide ||
            !Rect_SetXYWHClamped(&box, positions[i].x, positions[i].y,
                                 static_cast<int32_t>(image.width),
                                 static_cast<int32_t>(image.height))) {
            return false;
        }
        Rect_Union(&bounds, box);
        covered += int64_t{image.width} * image.height;
        haveSameFormat = haveSameFormat && ImageUtilPalette(image) == nullptr &&
                         ImageUtilRasterDepth(image) == ImageUtilRasterDepth(*images[0]);
    }
    const auto width = static_cast<uint32_t>(Rect_Width(bounds));
    const auto height = static_cast<uint32_t>(Rect_Height(bounds));
    // Pixels that no picture covers need an alpha to say so.
    const ImageInfo& first = *images[0];
    const bool keepsFormat =
        haveSameFormat && (first.bpp == 32 || covered == int64_t{width} * height);
    if (!ImageUtilAllocate(result, width, height, keepsFormat ? first.depth : 24,
                           keepsFormat ? first.bpp : 32)) {
        return false;
    }
    for (size_t i = 0; i < images.size(); i++) {
        const ImageInfo& image = *images[i];
        if (image.data == nullptr) {
            continue;
        }
        const auto x = static_cast<uint32_t>(positions[i].x - bounds.x1);
        const auto y = static_cast<uint32_t>(positions[i].y - bounds.y1);
        for (uint32_t row = 0; row < image.height; row++) {
            Raster_ConvertPixels(result->data.get(), result->stride, ImageUtilRasterDepth(*result),
                                 ImageUtilRow(image, row), 0, ImageUtilRasterDepth(image),
                                 ImageUtilPalette(image), 0, 0, x, y + row, image.width, 1);
        }
        if (result->bpp == 32 && image.bpp != 32) {
            Raster_SetAlpha(result->data.get(), result->stride, 0xFF, x, y, image.width,
                            image.height);
        }
    }
    return true;
}

bool ImageUtil_CropAndScale(const ImageInfo& image, const miBox& source, const miBox& destination,
                            ImageInfo* result) {
    *result = {};
    const auto imageWidth = static_cast<int64_t>(image.width);
    const auto imageHeight = static_cast<int64_t>(image.height);
    miBox from = source;
    from.x2 = from.x2 == -1 ? static_cast<int32_t>(image.width) : from.x2;
    from.y2 = from.y2 == -1 ? static_cast<int32_t>(image.height) : from.y2;
    if (image.bpp != 32 || image.data == nullptr || from.x1 < 0 || from.y1 < 0 ||
        Rect_IsEmpty(from) || from.x2 > imageWidth || from.y2 > imageHeight ||
        destination.x1 != 0 || destination.y1 != 0) {
        return false;
    }
    const int64_t width =
        ScaledSide(destination.x2, Rect_Width(from), destination.y2, Rect_Height(from));
    const int64_t height =
        ScaledSide(destination.y2, Rect_Height(from), destination.x2, Rect_Width(from));
    if (width <= 0 || height <= 0 || width > kMaxSide || height > kMaxSide ||
        !ImageUtilAllocate(result, static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                           image.depth, image.bpp)) {
        return false;
    }
    if (image.flags & IMAGE_BOTTOM_UP) {  // the rows keep their order, so the box is turned over
        result->flags = IMAGE_BOTTOM_UP;
        from = {from.x1, static_cast<int32_t>(image.height) - from.y2, from.x2,
                static_cast<int32_t>(image.height) - from.y1};
    }
    const miBox to = {0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height)};
    Raster_ScaleImage(result->data.get(), result->stride, to, to, image.data.get(), image.stride,
                      from, RasterFilter::Smooth);
    return true;
}

void ImageUtil_PremultiplyAlpha(ImageInfo* image) {
    if (image->bpp < 32) {
        return;
    }
    for (uint32_t y = 0; y < image->height; y++) {
        uint8_t* const row = image->data.get() + size_t{y} * image->stride;
        for (size_t i = 0; i < size_t{image->width} * 4; i += 4) {
            for (size_t channel = i; channel < i + 3; channel++) {
                row[channel] = static_cast<uint8_t>(row[channel] * row[i + 3] / 255);
            }
        }
    }
}
