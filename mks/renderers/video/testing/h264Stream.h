// H.264 streams for tests, made and decoded by ffmpeg.
//
//     const H264Stream stream({.options = "ref=3:bframes=2"});
//     if (stream.pictures.empty()) { GTEST_SKIP() << "there is no ffmpeg with x264 here"; }
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

struct H264StreamOptions {
    const char* options;  // of x264
    uint32_t width = 176;
    uint32_t height = 144;
    uint32_t count = 16;
};

struct H264Stream {
    explicit H264Stream(const H264StreamOptions& options);

    uint32_t width;
    uint32_t height;
    // In the stream's order, each with the parameter sets before it.
    std::vector<std::vector<uint8_t>> pictures;
    std::vector<std::vector<uint8_t>> frames;  // as they are shown: NV12 without gaps
    // What libavcodec tells VA-API's test driver, on that X server; "" when it can't.
    std::string GetDriverLog(const std::string& display) const;

    // The fields of the first headers, by name.
    std::map<std::string, int64_t> TraceHeaders() const;

  private:
    std::vector<uint8_t> stream_;
};

// Has libva and libvdpau load the test drivers, from here on, in this process and its children.
// False when this process may not: as any library, they must be root's.
[[nodiscard]] bool H264Stream_UseTestDrivers();
