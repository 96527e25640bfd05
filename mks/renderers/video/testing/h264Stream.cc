/*
 * Makes H.264 streams by running ffmpeg in a shell, and keeps both the stream, cut into pictures,
 * and the frames that ffmpeg decodes from it for comparison. The constructor does all of that; the
 * stream's bytes stay in memory so that later calls can write them to a file again and have ffmpeg
 * decode them with a VA-API driver or list their header fields. A command that fails leaves an
 * empty result instead of raising an error, and callers are to check for it.
 */
#include "mks/renderers/video/testing/h264Stream.h"

#include <stdlib.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>

#include "lib/misc/testing/testDirectory.h"

namespace {

// A file that can't be opened reads as empty.
std::vector<uint8_t> Read(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// A picture begins with a parameter set, or with the slice that has its first macroblock.
std::vector<std::vector<uint8_t>> Split(const std::vector<uint8_t>& stream) {
    std::vector<std::vector<uint8_t>> pictures;
    const std::vector<uint8_t> code = {0, 0, 1};
    // True at first so that a leading parameter set opens the first picture, before anything is
    // added to the last one.
    bool hasSlice = true;
    auto begin = std::search(stream.begin(), stream.end(), code.begin(), code.end());
    while (begin != stream.end()) {
        // The search starts behind this unit's own start code, or it would find that one again.
        const auto end = std::search(begin + 3, stream.end(), code.begin(), code.end());
        // The low five bits of the header byte are the unit's type: 0x65 gives 5, a slice of an
        // IDR picture, and 0x67 gives 7, a parameter set.
        const uint32_t type = begin[3] & 0x1FU;
        const bool isSlice = type == 1 || type == 5;
        // A slice header begins with the number of its first macroblock in Exp-Golomb code, where
        // 0 is the single bit 1. A set top bit thus means macroblock 0 and a new picture, while
        // further slices of the same picture have it clear. Of several parameter sets in a row
        // only the first opens a picture, as hasSlice is false after it.
        if (hasSlice && (!isSlice || (begin[4] & 0x80) != 0)) {
            pictures.emplace_back();
            hasSlice = false;
        }
        hasSlice |= isSlice;
        // A start code may have a zero more in front.
        const bool hasZero = end != stream.end() && end[-1] == 0;
        // That zero belongs to the next start code, so it is left out here and each unit begins
        // with exactly three bytes of code.
        pictures.back().insert(pictures.back().end(), begin, hasZero ? end - 1 : end);
        begin = end;
    }
    return pictures;
}

}  // namespace

H264Stream::H264Stream(const H264StreamOptions& options)
    : width(options.width), height(options.height) {
    const TestDirectory directory;
    const std::string size = std::to_string(width) + "x" + std::to_string(height);
    const std::string file = directory.Path("stream.264");
    const std::string raw = directory.Path("frames");
    // The caller's options end the x264 list, so they are joined by colons too. The filter drops
    // types 6 and 9, SEI and access unit delimiters. Input from /dev/null keeps ffmpeg from
    // reading the terminal.
    const std::string make =
        "ffmpeg -v quiet -f lavfi -i testsrc2=size=" + size +
        ":rate=25,noise=alls=12:allf=t,fade=in:0:16 " + "-frames:v " +
        std::to_string(options.count) +
        " -pix_fmt yuv420p -c:v libx264 -x264-params threads=1:b-pyramid=none:" + options.options +
        " -bsf:v 'filter_units=remove_types=6|9' -f h264 " + file + " </dev/null";
    const std::string decode = "ffmpeg -v quiet -i " + file +
                               " -pix_fmt nv12 -vsync passthrough -f rawvideo " + raw +
                               " </dev/null";
    // Decoding runs only if encoding worked. On failure both lists stay empty, which is how a test
    // sees that ffmpeg or x264 is lacking.
    if (system(make.c_str()) != 0 || system(decode.c_str()) != 0) {
        return;
    }
    stream_ = Read(file);
    pictures = Split(stream_);
    const std::vector<uint8_t> all = Read(raw);
    // NV12 takes 12 bits a pixel: 176x144 makes 38016 bytes.
    const auto frameSize = static_cast<ptrdiff_t>(width * height * 3 / 2);
    // Comparing the distance left keeps the iterator inside the data, and an incomplete frame at
    // the end is dropped.
    for (auto at = all.begin(); all.end() - at >= frameSize; at += frameSize) {
        frames.emplace_back(at, at + frameSize);
    }
}

std::string H264Stream::GetDriverLog(const std::string& display) const {
    const TestDirectory directory;
    const std::string file = directory.Path("stream.264"), log = directory.Path("log");
    std::ofstream(file, std::ios::binary)
        .write(reinterpret_cast<const char*>(stream_.data()),
               static_cast<std::streamsize>(stream_.size()));
    // These two variables hold for this command only. The choice of driver is inherited from the
    // process, so H264Stream_UseTestDrivers has to come before.
    const std::string decode = "DISPLAY=" + display + " QEV_VIDEO_LOG=" + log +
                               " ffmpeg -v quiet -init_hw_device vaapi=va:,connection_type=x11 "
                               "-hwaccel vaapi -hwaccel_device va -i " +
                               file + " -f null - </dev/null";
    if (system(decode.c_str()) != 0) {
        return "";
    }
    const std::vector<uint8_t> text = Read(log);
    return {text.begin(), text.end()};
}

std::map<std::string, int64_t> H264Stream::TraceHeaders() const {
    const TestDirectory directory;
    const std::string file = directory.Path("stream.264"), log = directory.Path("log");
    std::ofstream(file, std::ios::binary)
        .write(reinterpret_cast<const char*>(stream_.data()),
               static_cast<std::streamsize>(stream_.size()));
    // The stream is copied, not decoded; the filter prints each header field to stderr, which
    // becomes the log.
    const std::string trace = "ffmpeg -v trace -i " + file +
                              " -c copy -bsf:v trace_headers -f null - </dev/null 2>" + log;
    std::map<std::string, int64_t> fields;
    if (system(trace.c_str()) != 0) {
        return fields;
    }
    // "[trace_headers @ 0x1234] 0           profile_idc            01100100 = 100"
    std::ifstream lines(log);
    for (std::string line; std::getline(lines, line);) {
        const size_t begin = line.find("] "), value = line.rfind(" = ");
        if (!line.starts_with("[trace_headers") || value == std::string::npos) {
            continue;
        }
        std::istringstream words(line.substr(begin + 2));
        std::string position, name;
        words >> position >> name;
        // emplace keeps the first value of a name, so later headers don't replace it. The line
        // above gives profile_idc and 100; the 3 skips " = ".
        fields.emplace(name, atoll(line.c_str() + value + 3));
    }
    return fields;
}

bool H264Stream_UseTestDrivers() {
    // Taken from the program's own path, so the working directory doesn't matter.
    const std::string directory =
        std::filesystem::read_symlink("/proc/self/exe").parent_path().string() + "/drivers";
    setenv("LIBVA_DRIVERS_PATH", directory.c_str(), 1);
    setenv("LIBVA_DRIVER_NAME", "qev", 1);
    setenv("LIBVA_MESSAGING_LEVEL", "0", 1);
    setenv("VDPAU_DRIVER_PATH", directory.c_str(), 1);
    setenv("VDPAU_DRIVER", "qev", 1);
    struct stat status;
    // The variables are set even when this is false; it tells whether the VA-API driver is there
    // and belongs to root.
    return stat((directory + "/qev_drv_video.so").c_str(), &status) == 0 && status.st_uid == 0;
}
