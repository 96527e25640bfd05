// The H.264 library beside memcpy and libavcodec's parser.
#include <benchmark/benchmark.h>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <cstring>
#include <random>

#include "mks/lib/vmva/h264Context.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/renderers/video/testing/h264Stream.h"

namespace {

// Slices of 64 KiB, whose bytes are as good as random.
std::vector<uint8_t> MakeSlices() {
    // 1 MiB in all, which makes 16 slices.
    constexpr size_t kSize = 1 << 20, kSliceSize = 1 << 16;
    std::mt19937 random(1);
    std::vector<uint8_t> data(kSize);
    for (uint8_t& byte : data) {
        // From 1 to 255, never 0, so that the noise can't form a start code by chance.
        byte = static_cast<uint8_t>(random() % 255 + 1);
    }
    // Lone zeros, which a search for start codes meets often but which lead to none.
    for (size_t i = 0; i < kSize; i += 100) {
        data[i] = 0;
    }
    for (size_t i = 0; i < kSize; i += kSliceSize) {
        // The start code 00 00 01 and one header byte, at the beginning of each 64 KiB.
        data[i] = data[i + 1] = 0;
        data[i + 2] = 1;
        data[i + 3] = 0x41;
    }
    return data;
}

// The yardstick for FilterUnits: the same input, the same size of output, and the same count of
// bytes, so that the two rates can be compared directly.
void CopyBytes(benchmark::State& state) {
    const std::vector<uint8_t> data = MakeSlices();
    std::vector<uint8_t> copy(data.size());
    for (auto unused : state) {
        // The buffers are made before the loop, so only the copying is timed.
        memcpy(copy.data(), data.data(), data.size());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * data.size()));
}
BENCHMARK(CopyBytes);

void FilterUnits(benchmark::State& state) {
    const std::vector<uint8_t> data = MakeSlices();
    std::vector<uint8_t> copy(data.size());
    for (auto unused : state) {
        VMVAH264_FilterNALUnits(data, H264_SLICE_UNITS, copy.data());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * data.size()));
}
BENCHMARK(FilterUnits);

// Made at the first call and then shared, so both parsers get the same 30 pictures. The callers
// fetch it before their timed loops, which keeps the making of it out of the results.
const H264Stream& GetStream() {
    static const H264Stream stream({.options = "weightp=0:ref=3:bframes=2:slices=4",
                                    .width = 1920,
                                    .height = 1080,
                                    .count = 30});
    return stream;
}

void ParseByLibavcodec(benchmark::State& state) {
    const H264Stream& stream = GetStream();
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264));
    AVCodecParserContext* const parser = av_parser_init(AV_CODEC_ID_H264);
    // One run of bytes without picture boundaries, since finding these is part of the parser's
    // work.
    std::vector<uint8_t> data;
    for (const std::vector<uint8_t>& picture : stream.pictures) {
        data.insert(data.end(), picture.begin(), picture.end());
    }
    for (auto unused : state) {
        for (size_t at = 0; at < data.size();) {
            uint8_t* out;
            int size;
            // The result is the number of bytes consumed, from where the next call goes on. The
            // pictures found in out and size are not used.
            at +=
                static_cast<size_t>(av_parser_parse2(parser, context, &out, &size, &data[at],
                                                     static_cast<int>(data.size() - at), 0, 0, 0));
        }
    }
    av_parser_close(parser);
    avcodec_free_context(&context);
    // Counted in pictures, 30 for each round, as in Parse.
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * stream.pictures.size()));
}
BENCHMARK(ParseByLibavcodec);

// With the decoder's records of each picture.
void Parse(benchmark::State& state) {
    const H264Stream& stream = GetStream();
    // Stands in for the renderer and accepts whatever it is asked, so the time is that of parsing
    // and filling the records, without any decoding by a host.
    mksRenderOps.active.VideoDecoderQuery = [](uint32_t, const MKSRenderImageId&,
                                               std::span<const MKSRenderVideoData>,
                                               uint32_t) { return true; };
    VMVAH264DecodeContext* const context = VMVAH264Decode_CreateContext(0);
    for (auto unused : state) {
        for (const std::vector<uint8_t>& picture : stream.pictures) {
            // Pictures go in one by one, already separated, unlike in ParseByLibavcodec.
            benchmark::DoNotOptimize(VMVAH264Decode_DecodeBuffer(context, {.sid = 0}, picture));
        }
    }
    VMVAH264Decode_DestroyContext(context);
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * stream.pictures.size()));
}
BENCHMARK(Parse);

}  // namespace
