// PNG files, by way of libpng.
//
// The library reports an error by a jump out of its innermost function, back to Guarded. No object
// with a destructor may be made on the way there.
#include <setjmp.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "lib/image/imageUtilInt.h"
#include "lib/image/libPng.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"

namespace {

[[noreturn]] void ReportError(png_structp png, png_const_charp message) {
    Log("PNG: %s\n", message);
    LibPng_Get()->png_longjmp(png, 1);
    NOT_REACHED();
}

void ReportWarning(png_structp, png_const_charp message) { Log("PNG: %s\n", message); }

// Calls `function`, which calls the library. False when that has met an error.
template <typename Function>
[[gnu::noinline]] bool Guarded(png_structp png, const Function& function) {
    if (setjmp(*LibPng_Get()->png_set_longjmp_fn(png, longjmp, sizeof(jmp_buf))) != 0) {
        return false;
    }
    function();
    return true;
}

void ReadBytes(png_structp png, png_bytep to, size_t length) {
    auto* const rest = static_cast<std::span<const uint8_t>*>(LibPng_Get()->png_get_io_ptr(png));
    if (length > rest->size()) {
        LibPng_Get()->png_error(png, "Unable to read data: Not enough input data");
    }
    memcpy(to, rest->data(), length);
    *rest = rest->subspan(length);
}

void WriteBytes(png_structp png, png_bytep from, size_t length) {
    auto* const output = static_cast<DynBuf*>(LibPng_Get()->png_get_io_ptr(png));
    if (!DynBuf_Append(output, from, length)) {
        LibPng_Get()->png_error(png, "Unable to append data: Out of memory");
    }
}

class Reader {
  public:
    explicit Reader(std::span<const uint8_t> data)
        : rest_(data),
          png_(lib_.png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, ReportError,
                                           ReportWarning)),
          info_(png_ != nullptr ? lib_.png_create_info_struct(png_) : nullptr) {}
    ~Reader() { lib_.png_destroy_read_struct(&png_, &info_, nullptr); }
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    bool Read(ImageInfo* image, uint32_t flags) {
        if (info_ == nullptr ||
            !Guarded(png_, [this, image, flags] { ReadHeader(image, flags); }) || image->bpp == 0 ||
            !ImageUtilAllocate(image, image->width, image->height, image->depth, image->bpp)) {
            return false;
        }
        std::vector<uint8_t*> rows(image->height);
        for (uint32_t i = 0; i < image->height; i++) {
            rows[i] = image->data.get() + size_t{i} * image->stride;
        }
        if (flags & IMAGE_READ_BOTTOM_UP) {
            std::reverse(rows.begin(), rows.end());
        }
        return Guarded(png_, [this, &rows] {
            lib_.png_read_image(png_, rows.data());
            lib_.png_read_end(png_, nullptr);
        });
    }

  private:
    // Sets the picture's sizes and palette, and asks the library for rows that suit. A `bpp` of 0
    // is a kind of file that isn't supported.
    void ReadHeader(ImageInfo* image, uint32_t flags) {
        lib_.png_set_read_fn(png_, &rest_, ReadBytes);
        lib_.png_read_info(png_, info_);
        int bitDepth = 0;
        int colorType = 0;
        lib_.png_get_IHDR(png_, info_, &image->width, &image->height, &bitDepth, &colorType,
                          nullptr, nullptr, nullptr);
        image->depth = 24;
        if (colorType == PNG_COLOR_TYPE_RGBA) {
            image->bpp = flags & IMAGE_READ_KEEP_ALPHA ? 32 : 24;
            if (image->bpp == 24) {
                lib_.png_set_strip_alpha(png_);
            }
        } else if (colorType == PNG_COLOR_TYPE_RGB) {
            image->bpp = flags & IMAGE_READ_ADD_ALPHA ? 32 : 24;
            if (image->bpp == 32) {
                lib_.png_set_filler(png_, 0xFF, PNG_FILLER_AFTER);
            }
        } else if (colorType == PNG_COLOR_TYPE_PALETTE) {
            image->bpp = 8;
            image->depth = 8;
            lib_.png_set_packing(png_);
            png_colorp colors = nullptr;
            int count = 0;
            lib_.png_get_PLTE(png_, info_, &colors, &count);
            image->numColors = static_cast<uint32_t>(count);
            for (int i = 0; i < count; i++) {
                image->palette[i] = colors[i].red << 16 | colors[i].green << 8 | colors[i].blue;
            }
        }
        lib_.png_set_strip_16(png_);
        lib_.png_set_bgr(png_);
        lib_.png_read_update_info(png_, info_);
    }

    const LibPng& lib_ = *LibPng_Get();
    std::span<const uint8_t> rest_;
    png_structp png_;
    png_infop info_;
};

}  // namespace

bool ImageUtil_ReadPNGBuffer(ImageInfo* image, std::span<const uint8_t> data, uint32_t flags) {
    *image = {};
    constexpr uint8_t kSignature[] = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
    if (data.size() < sizeof kSignature ||
        memcmp(data.data(), kSignature, sizeof kSignature) != 0 || LibPng_Get() == nullptr) {
        return false;
    }
    ImageInfo result;
    if (!Reader(data).Read(&result, flags)) {
        return false;
    }
    *image = std::move(result);
    return true;
}

struct ImageUtilPngWriter::State {
    ~State() { lib.png_destroy_write_struct(&png, &info); }

    const LibPng& lib = *LibPng_Get();
    png_structp png = nullptr;
    png_infop info = nullptr;
    uint32_t rowsLeft = 0;
    DynBuf output;
};

ImageUtilPngWriter::ImageUtilPngWriter() = default;
ImageUtilPngWriter::~ImageUtilPngWriter() = default;

void ImageUtilPngWriterBegin(ImageUtilPngWriter* writer, const ImageInfo& image,
                             const ImageUtilPngOptions& options) {
    writer->state.reset();
    if (LibPng_Get() == nullptr) {
        return;
    }
    auto state = std::make_unique<ImageUtilPngWriter::State>();
    const LibPng& lib = state->lib;
    state->png =
        lib.png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, ReportError, ReportWarning);
    state->info = state->png != nullptr ? lib.png_create_info_struct(state->png) : nullptr;
    if (state->info == nullptr) {
        return;
    }
    state->rowsLeft = image.height;
    const bool hasAlpha = image.bpp == 32 && !options.stripAlpha;
    const int colorType = image.bpp == 8 ? PNG_COLOR_TYPE_PALETTE
                          : hasAlpha     ? PNG_COLOR_TYPE_RGBA
                                         : PNG_COLOR_TYPE_RGB;
    png_color colors[256] = {};
    const uint32_t colorCount = std::min<uint32_t>(image.numColors, std::size(colors));
    for (uint32_t i = 0; i < colorCount; i++) {
        colors[i] = {.red = static_cast<png_byte>(image.palette[i] >> 16),
                     .green = static_cast<png_byte>(image.palette[i] >> 8),
                     .blue = static_cast<png_byte>(image.palette[i])};
    }
    const bool succeeded = Guarded(state->png, [&] {
        lib.png_set_write_fn(state->png, &state->output, WriteBytes, nullptr);
        lib.png_set_IHDR(state->png, state->info, image.width, image.height, 8, colorType,
                         PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
        if (options.compressionLevel) {
            lib.png_set_compression_level(state->png, *options.compressionLevel);
        }
        if (options.noFiltering) {
            lib.png_set_filter(state->png, PNG_FILTER_TYPE_BASE, PNG_NO_FILTERS);
        }
        if (colorType == PNG_COLOR_TYPE_PALETTE) {
            lib.png_set_PLTE(state->png, state->info, colors, static_cast<int>(colorCount));
        }
        lib.png_write_info(state->png, state->info);
        // What follows is about the rows that are handed in.
        lib.png_set_bgr(state->png);
        if (image.bpp == 32 && !hasAlpha) {
            lib.png_set_filler(state->png, 0, PNG_FILLER_AFTER);
        }
    });
    if (succeeded) {
        writer->state = std::move(state);
    }
}

void ImageUtil_PngWriterBegin32(ImageUtilPngWriter* writer, uint32_t width, uint32_t height,
                                const ImageUtilPngOptions& options) {
    ImageUtilPngWriterBegin(writer, {.width = width, .height = height, .depth = 24, .bpp = 32},
                            options);
}

bool ImageUtil_PngWriterWriteRow(ImageUtilPngWriter* writer, const void* row) {
    ImageUtilPngWriter::State* const state = writer->state.get();
    if (state == nullptr || state->rowsLeft == 0 || !Guarded(state->png, [state, row] {
            state->lib.png_write_row(state->png, static_cast<png_const_bytep>(row));
        })) {
        writer->state.reset();
        return false;
    }
    --state->rowsLeft;
    return true;
}

bool ImageUtil_PngWriterEnd(ImageUtilPngWriter* writer, DynBuf* buffer) {
    const std::unique_ptr<ImageUtilPngWriter::State> state = std::move(writer->state);
    DynBuf_Destroy(buffer);
    if (state == nullptr || state->rowsLeft != 0 ||
        !Guarded(state->png, [&] { state->lib.png_write_end(state->png, state->info); })) {
        return false;
    }
    *buffer = std::move(state->output);
    return true;
}
