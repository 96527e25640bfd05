/*
 * Packs a grain into a record of header, zlib stream and padding, and unpacks any stretch of it
 * again. Building compresses straight into the record behind the header, stores the size and then
 * encrypts in place. Extracting goes the other way: it holds the header and the lengths against
 * the bytes at hand, decrypts in place, and inflates from the stream's start up to the wanted
 * bytes. Both directions take the layout from the same two helpers for header and cipher overhead,
 * so a change there changes how existing records are read.
 */
#include "lib/disklib/sparse/grainRecord.h"

#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <mutex>

#include "lib/crypto/cryptoDataKey.h"
#include "lib/disklib/common/extentFile.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/panic/panic.h"

namespace {

constexpr size_t kSizeFieldBytes = sizeof(uint32_t);
constexpr size_t kMarkedHeaderBytes = sizeof(uint64_t) + kSizeFieldBytes;
constexpr size_t kScratchBytes = 8192;

size_t HeaderBytes(const GrainRecordFormat& format) {
    return format.markers ? kMarkedHeaderBytes : kSizeFieldBytes;
}

// What a stream of that many bytes may take when they can't be compressed.
uint64_t StreamBound(uint64_t bytes) { return bytes + bytes / 512 + 13; }

size_t CipherOverhead(const GrainRecordFormat& format, size_t streamBytes) {
    return format.dataKey != nullptr ? CryptoDataKey_GetRecordOverhead(format.dataKey, streamBytes)
                                     : 0;
}

void LogVersionOnce() {
    static std::once_flag once;
    // Records may be handled on several threads at once, hence the once flag.
    std::call_once(once, [] { Log("Using zlib version %s\n", zlibVersion()); });
}

// With room for the bound, zlib can only fail for want of memory.
uint32_t Compress(std::span<const iovec> input, uint8_t* output, uint64_t room) {
    LogVersionOnce();
    // The fields that aren't named become zero, which makes zlib use its own allocator.
    z_stream stream = {.next_out = output, .avail_out = static_cast<uInt>(room)};
    int status = deflateInit(&stream, Z_BEST_SPEED);
    for (const iovec& entry : input) {
        // An empty entry is passed over, because deflate may answer a call without input with
        // Z_BUF_ERROR, and that would end in the panic below.
        if (status == Z_OK && entry.iov_len != 0) {
            stream.next_in = static_cast<Bytef*>(entry.iov_base);
            stream.avail_in = entry.iov_len;
            status = deflate(&stream, Z_NO_FLUSH);
        }
    }
    if (status == Z_OK) {
        status = deflate(&stream, Z_FINISH);
    }
    // The status of the first step that failed, deflateInit included, is carried down to here.
    if (status != Z_STREAM_END) {
        Panic("Deflate failed (%s)\n", zError(status));
    }
    deflateEnd(&stream);
    return stream.total_out;
}

// Reads one stream strictly forwards. The first status other than Z_OK stays, and later calls then
// inflate nothing more.
class Inflater {
  public:
    explicit Inflater(std::span<uint8_t> input)
        : stream_{.next_in = input.data(), .avail_in = static_cast<uInt>(input.size())},
          status_(inflateInit(&stream_)) {}
    ~Inflater() { inflateEnd(&stream_); }
    // A copy would share zlib's inner state, and both destructors would free it.
    Inflater(const Inflater&) = delete;
    Inflater& operator=(const Inflater&) = delete;

    // False unless all the bytes came.
    bool Fill(void* output, size_t bytes) {
        stream_.next_out = static_cast<Bytef*>(output);
        stream_.avail_out = bytes;
        // When the input runs out, inflate makes no progress and returns Z_BUF_ERROR, which ends
        // the loop.
        while (status_ == Z_OK && stream_.avail_out != 0) {
            status_ = inflate(&stream_, Z_SYNC_FLUSH);
        }
        return stream_.avail_out == 0 && (status_ == Z_OK || status_ == Z_STREAM_END);
    }
    // A zlib stream can't be entered in the middle, so the bytes are inflated and dropped: 20,000
    // of them as 8192, 8192 and 3616.
    bool Skip(uint64_t bytes) {
        uint8_t scratch[kScratchBytes];
        while (bytes > 0 && Fill(scratch, std::min(bytes, sizeof scratch))) {
            bytes -= std::min(bytes, sizeof scratch);
        }
        return bytes == 0;
    }
    bool Ended() const { return status_ == Z_STREAM_END; }
    const char* Error() const { return zError(status_); }

  private:
    // Must stay declared before status_, whose initializer runs inflateInit on it.
    z_stream stream_;
    int status_;
};

bool Decompress(std::span<uint8_t> input, uint64_t grainBytes, uint64_t skip,
                std::span<const iovec> output, bool reachesEnd) {
    LogVersionOnce();
    Inflater inflater(input);
    bool good = inflater.Skip(skip);
    for (const iovec& entry : output) {
        good = good && inflater.Fill(entry.iov_base, entry.iov_len);
        // After the loop `skip` is the place in the grain at which the output ends.
        skip += entry.iov_len;
    }
    // Inflate may not get to the stream's end and its checksum until it is asked for more than the
    // data, hence the one byte extra. Output that ends at byte 61,440 of a grain of 65,536 asks
    // for 4097 more. Whether they come doesn't matter, only whether the stream ends.
    if (good && reachesEnd) {
        // The disk's last grain may be stored whole or only as far as the disk goes.
        inflater.Skip(grainBytes - skip + 1);
    }
    // A stream that ends although the output should stop short of the data's end is refused as
    // well.
    if (!good || inflater.Ended() != reachesEnd) {
        Warning("Inflate failed (%s)\n", inflater.Error());
        return false;
    }
    return true;
}

}  // namespace

uint64_t GrainRecord_MaxSectors(const GrainRecordFormat& format) {
    // Counts the longer header for either format. A grain of 128 sectors without a key gives 12 +
    // 65,677 bytes, which is 129 sectors.
    return DivideRoundingUp(kMarkedHeaderBytes + StreamBound(SectorsToBytes(format.grainSectors)) +
                                CipherOverhead(format, 1),
                            DISKLIB_SECTOR_SIZE);
}

std::optional<uint64_t> GrainRecord_Build(const GrainRecordFormat& format, uint64_t diskSector,
                                          std::span<const iovec> grain, uint8_t* record) {
    uint8_t* const payload = record + HeaderBytes(format);
    // The size is the last field of either header: at byte 8 of 12 with markers, at byte 0 of 4
    // without.
    uint8_t* const sizeField = payload - kSizeFieldBytes;
    const uint32_t size =
        Compress(grain, payload, StreamBound(SectorsToBytes(format.grainSectors)));
    if (format.markers) {
        StoreLittleEndian(record, diskSector);
    }
    StoreLittleEndian(sizeField, size);
    const size_t payloadBytes = size + CipherOverhead(format, size);
    // The size field is authenticated along with the stream, so it must have its final value
    // before this call.
    if (format.dataKey != nullptr &&
        CryptoDataKey_EncryptRecord(format.dataKey, diskSector, {payload, payloadBytes}, size,
                                    {sizeField, kSizeFieldBytes}) != CryptoError::Success) {
        return std::nullopt;
    }
    const uint64_t sectors =
        DivideRoundingUp(HeaderBytes(format) + payloadBytes, DISKLIB_SECTOR_SIZE);
    // Keeps the buffer's old contents out of the file. A header of 12 and a payload of 1000 bytes
    // take two sectors, of which the last 12 bytes are cleared.
    std::fill(payload + payloadBytes, record + SectorsToBytes(sectors), 0);
    return sectors;
}

std::optional<uint64_t> GrainRecord_Extract(const GrainRecordFormat& format, uint64_t diskSector,
                                            std::span<uint8_t> stored, uint64_t skip,
                                            std::span<const iovec> output, bool reachesEnd) {
    const size_t headerBytes = HeaderBytes(format);
    // The length is tested first, so that neither the marker nor the size is read beyond the
    // stored bytes.
    if (stored.size() < headerBytes ||
        (format.markers && LoadLittleEndian<uint64_t>(stored.data()) != diskSector)) {
        return std::nullopt;
    }
    const std::span<const uint8_t> sizeField = stored.first(headerBytes).last(kSizeFieldBytes);
    const auto size = LoadLittleEndian<uint32_t>(sizeField.data());
    const size_t payloadBytes = size + CipherOverhead(format, size);
    // The size comes from the file and must fit before anything is decrypted. The subtraction
    // can't wrap, since `stored` has at least the header.
    if (payloadBytes > stored.size() - headerBytes) {
        return std::nullopt;
    }
    const std::span<uint8_t> payload = stored.subspan(headerBytes, payloadBytes);
    if (format.dataKey != nullptr &&
        CryptoDataKey_DecryptRecord(format.dataKey, diskSector, payload, size, sizeField) !=
            CryptoError::Success) {
        return std::nullopt;
    }
    if (!Decompress(payload.first(size), SectorsToBytes(format.grainSectors), skip, output,
                    reachesEnd)) {
        return std::nullopt;
    }
    return DivideRoundingUp(headerBytes + payloadBytes, DISKLIB_SECTOR_SIZE);
}
