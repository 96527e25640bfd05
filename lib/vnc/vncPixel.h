// Pixels as a client wants them.
//
// Inside, a pixel is 0x00RRGGBB. A converter turns it into the bytes that go over the wire, the
// first one in the lowest 8 bits; encoders compare and count pixels in that form.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

inline constexpr size_t RFB_PIXEL_FORMAT_LENGTH = 16;  // with 3 bytes of padding

struct VNCPixelFormat {
    uint8_t bitsPerPixel = 32;  // 8, 16 or 32
    uint8_t depth = 24;
    bool isBigEndian = false;
    bool isTrueColour = true;  // else a pixel is the index of a colour
    uint16_t redMax = 255;
    uint16_t greenMax = 255;
    uint16_t blueMax = 255;
    uint8_t redShift = 16;
    uint8_t greenShift = 8;
    uint8_t blueShift = 0;

    bool operator==(const VNCPixelFormat&) const = default;
};

VNCPixelFormat VNCPixelFormatRead(const uint8_t* bytes);
void VNCPixelFormatWrite(const VNCPixelFormat& format, uint8_t* bytes);
bool VNCPixelFormatIsValid(const VNCPixelFormat& format);

// For clients without true colours: how the colours are spread over the 256 indexes.
inline constexpr VNCPixelFormat VNC_INDEXED_COLOURS = {.bitsPerPixel = 8,
                                                       .depth = 8,
                                                       .redMax = 7,
                                                       .greenMax = 7,
                                                       .blueMax = 3,
                                                       .redShift = 0,
                                                       .greenShift = 3,
                                                       .blueShift = 6};

enum class VNCPixelForm {
    Full,     // as the client's format says
    Compact,  // ZRLE: without the byte that has no colours
    Tight,    // R, G, B, if the client has 8 bits of each
};

class VNCPixelConverter {
  public:
    VNCPixelConverter(const VNCPixelFormat& format, VNCPixelForm form);

    size_t bytes() const { return bytes_; }  // of a pixel: 1 to 4
    void Convert(std::span<uint32_t> pixels) const;

  private:
    enum class Kind { Same, Swapped, Any };
    size_t bytes_;
    Kind kind_;
    std::array<uint32_t, 256> red_;
    std::array<uint32_t, 256> green_;
    std::array<uint32_t, 256> blue_;
};

// Appends converted pixels of that many bytes each.
void VNCPutPixels(std::vector<uint8_t>* output, std::span<const uint32_t> pixels, size_t bytes);
