/*
 * Compresses one piece of data after another into a single zlib stream, which is opened by the
 * first call and ended by the destructor, and flushes after each piece so that the client can
 * decode it at once.
 */
#include "lib/vnc/vncDeflate.h"

VNCDeflate::~VNCDeflate() {
    if (level_ != 0) {
        deflateEnd(&stream_);
    }
}

bool VNCDeflate::Compress(std::span<const uint8_t> input, int level, std::vector<uint8_t>* output) {
    constexpr size_t kStep = 16384;
    if (level_ == 0) {
        if (deflateInit(&stream_, level) != Z_OK) {
            return false;
        }
        level_ = level;
    }
    size_t length = output->size();
    // Makes room for 16 KiB behind what is there, and counts what the zlib call has used of it.
    const auto step = [&](auto deflateStep) {
        output->resize(length + kStep);
        stream_.next_out = output->data() + length;
        stream_.avail_out = kStep;
        const int result = deflateStep();
        length = output->size() - stream_.avail_out;
        return result == Z_OK || result == Z_BUF_ERROR;  // the latter: there was nothing to do
    };
    bool isGood = true;
    if (level != level_) {  // with no input waiting, this is done in one step
        stream_.avail_in = 0;
        isGood = step([&] { return deflateParams(&stream_, level, Z_DEFAULT_STRATEGY); });
        level_ = level;
    }
    stream_.next_in = const_cast<uint8_t*>(input.data());
    stream_.avail_in = static_cast<uInt>(input.size());
    do {
        // A full buffer may mean that more is waiting. If it was just enough, the next call finds
        // nothing to do, which `step` accepts.
        isGood = isGood && step([&] { return deflate(&stream_, Z_SYNC_FLUSH); });
    } while (isGood && stream_.avail_out == 0);
    output->resize(length);
    return isGood;
}
