// Pictures as JPEG, by the host's libjpeg-turbo. Few sessions need it, so it is loaded at run time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

class VNCJpeg {
  public:
    VNCJpeg() = default;
    ~VNCJpeg();
    VNCJpeg(const VNCJpeg&) = delete;
    VNCJpeg& operator=(const VNCJpeg&) = delete;

    // The file, valid until the next call. Empty when the host has no such library. The quality is
    // 1 to 100.
    std::span<const uint8_t> Compress(std::span<const uint32_t> pixels, size_t width, int quality);

  private:
    void* compressor_ = nullptr;
    std::vector<uint8_t> file_;
};
