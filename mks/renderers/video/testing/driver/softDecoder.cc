/*
 * Turns the pictures that a driver submits into H.264 packets and decodes them with libavcodec
 * once their pixels are wanted. Add puts a stream header made of the caller's records before the
 * slices and stores the packet's index in the picture. Finish replays the packets up to that index
 * in a new decoder and copies out the frame that matches. Pictures have to be added in decoding
 * order, since slices refer to earlier pictures.
 */
#include "mks/renderers/video/testing/driver/softDecoder.h"

#include <algorithm>
#include <cstring>

#include "mks/lib/vmva/h264Convert.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace {

void Copy(const AVFrame& frame, SoftPicture* picture) {
    const uint32_t width = picture->width, height = picture->height;
    uint8_t* to = picture->nv12.data();
    for (uint32_t y = 0; y < height; y++, to += width) {
        memcpy(to, frame.data[0] + static_cast<ptrdiff_t>(y) * frame.linesize[0],
               std::min<size_t>(width, static_cast<size_t>(frame.width)));
    }
    for (uint32_t y = 0; y < height / 2; y++, to += width) {
        for (uint32_t x = 0; x < width / 2; x++) {
            to[2 * x] = frame.data[1][static_cast<ptrdiff_t>(y) * frame.linesize[1] + x];
            to[2 * x + 1] = frame.data[2][static_cast<ptrdiff_t>(y) * frame.linesize[2] + x];
        }
    }
}

}  // namespace

void SoftDecoder::Add(const DXVA_PicParams_H264& picture, const DXVA_Qmatrix_H264& matrices,
                      std::span<const uint8_t> units, SoftPicture* target) {
    const std::span lists(reinterpret_cast<const uint8_t*>(&matrices), sizeof matrices);
    std::vector<uint8_t> packet = VMVAH264_WriteStreamHeader(picture, lists).value();
    packet.insert(packet.end(), units.begin(), units.end());
    // The index before the push: with 2 packets stored, this one is number 2. A target that is
    // added again loses its old number, but the old packet stays for pictures that refer to it.
    target->number = static_cast<int64_t>(packets_.size());
    packets_.push_back(std::move(packet));
}

// Other pictures may follow this one before it comes out, so all is decoded up to here.
void SoftDecoder::Finish(SoftPicture* picture) const {
    // Nothing is waiting, so the pixels stay as they are.
    if (picture->number < 0) {
        return;
    }
    const int64_t number = picture->number;
    picture->number = -1;
    av_log_set_level(AV_LOG_QUIET);
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264));
    context->thread_count = 1;
    AVPacket* packet = av_packet_alloc();
    AVFrame* frame = av_frame_alloc();
    const auto receive = [&] {
        while (avcodec_receive_frame(context, frame) == 0) {
            if (frame->pts == number) {
                Copy(*frame, picture);
            }
        }
    };
    avcodec_open2(context, nullptr, nullptr);
    for (int64_t i = 0; i <= number; i++) {
        const std::vector<uint8_t>& data = packets_[static_cast<size_t>(i)];
        av_new_packet(packet, static_cast<int>(data.size()));
        memcpy(packet->data, data.data(), data.size());
        // The index comes back as the frame's pts, so receive knows the right frame in whatever
        // order they come out.
        packet->pts = i;
        avcodec_send_packet(context, packet);
        av_packet_unref(packet);
        receive();
    }
    // A null packet drains the decoder: frames held back for reordering come out now.
    avcodec_send_packet(context, nullptr);
    receive();
    av_frame_free(&frame);
    av_packet_free(&packet);
    avcodec_free_context(&context);
}

void SoftDecoder_ToZigZag(const uint8_t (&lists4x4)[6][16], const uint8_t (&lists8x8)[2][64],
                          DXVA_Qmatrix_H264* matrices) {
    // Along the diagonals, up and down in turn.
    const auto convert = [](const uint8_t* raster, int side, uint8_t* zigzag) {
        // With side 4 the raster indices go 0, 1, 4, 8, 5, 2 and so on to 15. Past the corner,
        // places outside the square are skipped.
        for (int diagonal = 0; diagonal < 2 * side - 1; diagonal++) {
            for (int i = 0; i <= diagonal; i++) {
                const int x = diagonal % 2 != 0 ? diagonal - i : i;
                const int y = diagonal - x;
                if (x < side && y < side) {
                    *zigzag++ = raster[y * side + x];
                }
            }
        }
    };
    for (size_t i = 0; i < 6; i++) {
        convert(lists4x4[i], 4, matrices->bScalingLists4x4[i]);
    }
    for (size_t i = 0; i < 2; i++) {
        convert(lists8x8[i], 8, matrices->bScalingLists8x8[i]);
    }
}

uint32_t SoftPicture_ToRGB(const SoftPicture& picture, uint32_t x, uint32_t y) {
    const uint8_t* const chroma = &picture.nv12[size_t{picture.width} * (picture.height + y / 2)];
    // Fixed point with 8 fraction bits. Luma 126 with neutral chroma gives 298 * 110 = 32780, and
    // (32780 + 128) >> 8 = 128 in each channel.
    const int luma = 298 * (picture.nv12[size_t{picture.width} * y + x] - 16);
    const int u = chroma[x & ~1U] - 128, v = chroma[x | 1] - 128;
    const auto pack = [](int value, int shift) {
        return static_cast<uint32_t>(std::clamp((value + 128) >> 8, 0, 255)) << shift;
    };
    return 0xFF000000 | pack(luma + 409 * v, 16) | pack(luma - 100 * u - 208 * v, 8) |
           pack(luma + 516 * u, 0);
}
