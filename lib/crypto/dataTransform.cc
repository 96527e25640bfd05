/*
 * Moves bytes through a linked chain of stages, where the caller holds the head and each stage
 * owns the next one nearer the file. A write is pushed down: a stage changes or gathers the bytes
 * and calls Write on its next, and the end mark follows the last bytes so that each stage can
 * finish in turn. A read is pulled up: a stage asks its next for more only when it has nothing
 * left to work on. Buffers, counters and sector numbers live in the stages, so calls must come in
 * stream order. Failures add a message and travel up as false or a null stage.
 */
#include "lib/crypto/dataTransform.h"

#include <fcntl.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "lib/crypto/cryptoDataKey.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/misc/secret.h"
#include "lib/user/msgList.h"

// The defaults refuse both directions, so a stage overrides only what it supports. CanRead and
// CanWrite must be overridden along with Read and Write, because the functions that build a chain
// ask them before they accept a next stage.
struct DataTransform {
    virtual ~DataTransform() = default;
    virtual bool Read(std::span<uint8_t>, int64_t*, MsgList* messages) {
        MsgList_Append(messages, "@&!*@*@(msg.dt.read.unavailable)No read method is available.");
        return false;
    }
    virtual bool Write(DataTransformEnd, std::span<const uint8_t>, MsgList* messages) {
        MsgList_Append(messages, "@&!*@*@(msg.dt.write.unavailable)No write method is available.");
        return false;
    }
    virtual bool CanRead() const { return false; }
    virtual bool CanWrite() const { return false; }

    std::unique_ptr<DataTransform> next;
};

namespace {

using Stage = std::unique_ptr<DataTransform>;

// 1 MiB is 2048 sectors of 512 bytes. The encryptor and the decryptor rely on a whole number of
// sectors here: a full buffer can then always be processed without a remainder.
constexpr size_t kBufferSize = 1 << 20;

// Owners of a derived type don't convert by themselves.
template <typename T>
Stage AsStage(std::unique_ptr<T> stage) {
    // The deleter for DataTransform is specialised in the header and can't be made from the
    // default deleter of a derived type. The virtual destructor makes deletion through the base
    // pointer right.
    return Stage(stage.release());
}

bool IsReadable(const Stage& stage) { return stage != nullptr && stage->CanRead(); }
bool IsWritable(const Stage& stage) { return stage != nullptr && stage->CanWrite(); }

// Returns false so that callers can return the call itself. It reads errno, so nothing that may
// change errno can come between the failed call and this one.
bool AppendIOError(MsgList* messages) {
    MsgList_Append(messages, "@&!*@*@(msg.dt.raw.file.io.error)A raw file I/O error occurred: %s.",
                   Err_LastErrnoString());
    return false;
}

void AppendOpenError(const std::string& path, MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.dt.raw.file.open.failed)The raw file open on '%s' failed: %s.",
                   path.c_str(), Err_LastErrnoString());
}

void AppendSeekError(int error, MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.dt.raw.file.seek.error)A raw file seek error occurred: %s.",
                   Err_ErrnoToString(error));
}

// A new file in the place of what is there.
int Replace(const std::string& path, mode_t mode) {
    // The mode given to open counts only for a file that it creates, so an old file must go first.
    // A missing file is no error, hence the ignored result.
    Posix_Unlink(path);
    return Posix_Open(path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode);
}

// ---- Files -----------------------------------------------------------------------------------

// A stream with a large buffer of ours, which goes after the stream.
struct StreamStage : DataTransform {
    SecretBytes buffer;
    FileStream stream;

    // The stream writes from this memory until it is closed, so the vector must not be resized
    // afterwards.
    void UseLargeBuffer() {
        buffer.resize(kBufferSize);
        setvbuf(stream.get(), reinterpret_cast<char*>(buffer.data()), _IOFBF, buffer.size());
    }
};

struct RawFileWriter : StreamStage {
    bool CanWrite() const override { return true; }
    bool Write(DataTransformEnd end, std::span<const uint8_t> data, MsgList* messages) override {
        if (!data.empty() && fwrite(data.data(), 1, data.size(), stream.get()) != data.size()) {
            return AppendIOError(messages);
        }
        // The last bytes may be those that the disk has no room for.
        return end == DataTransformEnd::No || fflush(stream.get()) == 0 || AppendIOError(messages);
    }
};

struct RawFileReader : StreamStage {
    bool CanRead() const override { return true; }
    bool Read(std::span<uint8_t> out, int64_t* count, MsgList* messages) override {
        *count = 0;
        // Without this, fread would return 0 and an empty request would look like the end of the
        // file.
        if (out.empty()) {
            return true;
        }
        // A short read without an error is the last part of the file. It is handed out with its
        // length, and the call after it gets 0 bytes and reports the end.
        const size_t got = fread(out.data(), 1, out.size(), stream.get());
        if (got < out.size() && ferror(stream.get()) != 0) {
            return AppendIOError(messages);
        }
        *count = got == 0 ? DATA_TRANSFORM_END : static_cast<int64_t>(got);
        return true;
    }
};

// The end mark closes the file, because only gzclose writes out what zlib still holds and the gzip
// trailer, and its result tells whether that worked. The destructor closes a file that never got
// so far, and has nobody to tell about errors.
struct GzipFileWriter : DataTransform {
    gzFile file = nullptr;

    ~GzipFileWriter() override {
        if (file != nullptr) {
            gzclose(file);
        }
    }
    bool CanWrite() const override { return true; }
    bool Write(DataTransformEnd end, std::span<const uint8_t> data, MsgList* messages) override {
        // gzwrite takes an unsigned length but returns an int, so a piece must fit in an int for
        // the comparison to hold.
        constexpr size_t kMaxWrite = 1 << 30;
        bool written = true;
        while (written && !data.empty()) {
            const size_t length = std::min(data.size(), kMaxWrite);
            written = gzwrite(file, data.data(), static_cast<unsigned>(length)) ==
                      static_cast<int>(length);
            data = data.subspan(length);
        }
        if (written && end == DataTransformEnd::Yes) {
            // The pointer is cleared before the result is known, since gzclose frees the handle
            // even when it fails. The destructor would otherwise close it twice.
            written = gzclose(std::exchange(file, nullptr)) == Z_OK;
        }
        if (!written) {
            MsgList_Append(
                messages, "@&!*@*@(msg.dt.gzip.file.write.error)A GZIP file write error occurred.");
        }
        return written;
    }
};

// ---- Compression -----------------------------------------------------------------------------

Stage RefuseGzipNext(MsgList* messages) {
    MsgList_Append(
        messages,
        "@&!*@*@(msg.dt.gzip.stream.next.invalid)The GZIP stream next transform is invalid.");
    return nullptr;
}

Stage FailGzipInit(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.dt.gzip.stream.init.failed)GZIP stream initialization failed.");
    return nullptr;
}

bool AppendTransferError(MsgList* messages) {
    MsgList_Append(
        messages,
        "@&!*@*@(msg.dt.gzip.stream.transfer.error)A GZIP stream transfer error occurred.");
    return false;
}

// If deflateInit fails, the destructor still runs on the zeroed z_stream, which deflateEnd rejects
// without harm.
struct Deflater : DataTransform {
    z_stream zlib = {};
    SecretBytes output = SecretBytes(kBufferSize);

    ~Deflater() override { deflateEnd(&zlib); }
    bool CanWrite() const override { return true; }
    bool Write(DataTransformEnd end, std::span<const uint8_t> data, MsgList* messages) override {
        // zlib counts input in 32 bits. For 2.5 GiB, two pieces of 1 GiB go ahead without a flush,
        // and only the last 0.5 GiB carries the caller's end mark.
        constexpr size_t kMaxInput = 1 << 30;
        while (data.size() > kMaxInput) {
            if (!Deflate(Z_NO_FLUSH, data.first(kMaxInput), messages)) {
                return false;
            }
            data = data.subspan(kMaxInput);
        }
        // The end mark goes on by itself, after Z_FINISH has pushed out the rest of the compressed
        // stream. It must not travel with output inside Deflate, which can't tell beforehand which
        // piece is the last.
        return end == DataTransformEnd::No ? Deflate(Z_NO_FLUSH, data, messages)
                                           : Deflate(Z_FINISH, data, messages) &&
                                                 next->Write(DataTransformEnd::Yes, {}, messages);
    }

    // Runs zlib until it leaves room in the output buffer. A full buffer may mean that more is
    // waiting, so the loop goes round again; room left over means that the input is used up and,
    // with Z_FINISH, that the stream is complete.
    bool Deflate(int flush, std::span<const uint8_t> data, MsgList* messages) {
        zlib.next_in = const_cast<uint8_t*>(data.data());
        zlib.avail_in = static_cast<uInt>(data.size());
        do {
            zlib.next_out = output.data();
            zlib.avail_out = static_cast<uInt>(output.size());
            // Z_BUF_ERROR is let through on purpose: it only says that there was nothing to do, as
            // after an empty write or when the round before filled the buffer exactly. Such a
            // round has length 0 and ends the loop.
            if (deflate(&zlib, flush) == Z_STREAM_ERROR) {
                return AppendTransferError(messages);
            }
            const size_t length = output.size() - zlib.avail_out;
            if (length > 0 &&
                !next->Write(DataTransformEnd::No, std::span(output).first(length), messages)) {
                return false;
            }
        } while (zlib.avail_out == 0);
        return true;
    }
};

// Each Read makes at most one call to the next stage and one to inflate, so it may return 0 bytes
// before the end, for example when the input held only the stream's header.
struct Inflater : DataTransform {
    z_stream zlib = {};
    SecretBytes input = SecretBytes(kBufferSize);
    bool ended = false;

    ~Inflater() override { inflateEnd(&zlib); }
    bool CanRead() const override { return true; }
    bool Read(std::span<uint8_t> out, int64_t* count, MsgList* messages) override {
        *count = 0;
        if (out.empty()) {
            return true;
        }
        if (!ended && zlib.avail_in == 0) {
            int64_t got;
            if (!next->Read(input, &got, messages)) {
                return false;
            }
            if (got == DATA_TRANSFORM_END) {  // in the middle of the compressed stream
                return AppendTransferError(messages);
            }
            zlib.next_in = input.data();
            zlib.avail_in = static_cast<uInt>(got);
        }
        // What follows the compressed stream is no data.
        if (ended) {
            *count = DATA_TRANSFORM_END;
            return true;
        }
        // The next stage may give 0 bytes without being at its end. Calling inflate with no input
        // could yield Z_BUF_ERROR, which the check below takes for a broken stream.
        if (zlib.avail_in == 0) {
            return true;
        }
        // avail_out has 32 bits, so a larger request is served in part and the caller reads again.
        const size_t room = std::min(out.size(), size_t{1} << 30);
        zlib.next_out = out.data();
        zlib.avail_out = static_cast<uInt>(room);
        const int result = inflate(&zlib, Z_SYNC_FLUSH);
        if (result != Z_OK && result != Z_STREAM_END) {
            return AppendTransferError(messages);
        }
        // The last bytes are still counted and returned by this call. The end is reported by the
        // next one.
        ended = result == Z_STREAM_END;
        *count = static_cast<int64_t>(room - zlib.avail_out);
        return true;
    }
};

// ---- Encryption ------------------------------------------------------------------------------

constexpr char kFooterMagic[] = "DataTransformCryptoFooter";
constexpr size_t kFooterSize = 4096;
constexpr size_t kFooterSizeV1 = 512;
constexpr uint32_t kFooterVersion = 2;
// In the footer's last sector.
constexpr size_t kPaddingOffset = 504;
// The padding at 504 and the version at 508 take 4 bytes each and so fill the sector up to 512.
constexpr size_t kVersionOffset = 508;

Stage RefuseCipherNext(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.dt.cipher.next.invalid)The crypto next transform is invalid.");
    return nullptr;
}

bool AppendCipherFailure(CryptoError error, MsgList* messages) {
    MsgList_Append(messages, "@&!*@*@(msg.dt.cipher.failure)A cipher operation failed (%d).",
                   static_cast<int>(error));
    return false;
}

// Gives null on any failure, with a message already added, so callers only test the pointer.
std::shared_ptr<CryptoDataKey> MakeDataKey(std::string_view cipherName,
                                           std::span<const uint8_t> keyBytes,
                                           std::span<const uint8_t> iv, MsgList* messages) {
    if (keyBytes.empty() || iv.empty()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dt.cipher.invalid.keyOrIv)The crypto key or IV is invalid.");
        return nullptr;
    }
    const CryptoCipher* cipher;
    if (CryptoCipher_FromString(cipherName, &cipher) != CryptoError::Success) {
        // A string_view need not end in a zero byte, which %s needs, hence the copy.
        MsgList_Append(messages, "@&!*@*@(msg.dt.cipher.unknown)The '%s' cipher is unknown.",
                       std::string(cipherName).c_str());
        return nullptr;
    }
    std::unique_ptr<CryptoKey> key;
    CryptoError error = CryptoKey_Create(cipher, keyBytes, &key);
    std::shared_ptr<CryptoDataKey> dataKey;
    if (error == CryptoError::Success) {
        dataKey = CryptoDataKey_Create(key.get(), iv);
        // Set in advance for the case that no data key comes back, which has no error code of its
        // own. When there is one, the value is not used.
        error = CryptoError::Failed;
    }
    if (dataKey == nullptr) {
        AppendCipherFailure(error, messages);
    }
    return dataKey;
}

// Sectors are numbered through the whole stream.
struct SectorStage : DataTransform {
    std::shared_ptr<CryptoDataKey> dataKey;
    uint64_t sector = 0;

    // Works in place. The size must be a multiple of the sector size, or the last step would run
    // past the end. The number goes on from call to call, so every sector must pass through here
    // once and in order; a skipped or repeated one would shift all that follow.
    bool Crypt(CryptoDirection direction, std::span<uint8_t> data, MsgList* messages) {
        for (size_t at = 0; at < data.size(); at += CRYPTO_SECTOR_SIZE) {
            const CryptoError error =
                CryptoDataKey_CryptSector(direction, dataKey.get(), sector++, &data[at], &data[at]);
            if (error != CryptoError::Success) {
                return AppendCipherFailure(error, messages);
            }
        }
        return true;
    }
};

// Writing pushes encrypted sectors down, reading pulls plain bytes up and encrypts them. Both
// directions share the buffer, its fill count and the sector number, so one encryptor serves
// either writers or readers, not both.
struct Encryptor : SectorStage {
    SecretBytes buffer = SecretBytes(kBufferSize);
    size_t filled = 0;
    size_t taken = 0;  // by readers
    bool inputEnded = false;

    bool CanRead() const override { return true; }
    bool CanWrite() const override { return true; }

    bool EncryptBuffer(MsgList* messages) {
        // Only the end of the stream can fail here, because a full buffer is a whole number of
        // sectors. Callers without a block padder must bring whole sectors themselves.
        if (filled % CRYPTO_SECTOR_SIZE != 0) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dt.cipher.stream.error)Attempt to write data that is not a "
                           "multiple of the block size.");
            return false;
        }
        return Crypt(CryptoDirection::Encrypt, std::span(buffer).first(filled), messages);
    }

    // Empties the buffer whether or not it could be written. An empty buffer counts as success and
    // passes nothing on.
    bool Flush(MsgList* messages) {
        const bool written =
            filled == 0 ||
            (EncryptBuffer(messages) &&
             next->Write(DataTransformEnd::No, std::span(buffer).first(filled), messages));
        filled = 0;
        return written;
    }

    bool Write(DataTransformEnd end, std::span<const uint8_t> data, MsgList* messages) override {
        // Checked on each call, not at creation, because only the call shows which direction is
        // used.
        if (!IsWritable(next)) {
            RefuseCipherNext(messages);
            return false;
        }
        while (!data.empty()) {
            // There is always room here, since a full buffer is flushed at once. With 1.5 MiB
            // written to an empty buffer, 1 MiB goes on now and 0.5 MiB waits for the next write
            // or the end mark.
            const size_t length = std::min(data.size(), buffer.size() - filled);
            std::copy_n(data.data(), length, &buffer[filled]);
            filled += length;
            data = data.subspan(length);
            if (filled == buffer.size() && !Flush(messages)) {
                return false;
            }
        }
        return end == DataTransformEnd::No ||
               (Flush(messages) && next->Write(DataTransformEnd::Yes, {}, messages));
    }

    bool Read(std::span<uint8_t> out, int64_t* count, MsgList* messages) override {
        *count = 0;
        if (!IsReadable(next)) {
            RefuseCipherNext(messages);
            return false;
        }
        if (out.empty()) {
            return true;
        }
        if (taken == filled && !inputEnded) {
            taken = filled = 0;
            // Gathers until the buffer is full or the input ends, since the next stage may return
            // any number of bytes and only whole sectors can be encrypted.
            while (filled < buffer.size() && !inputEnded) {
                int64_t got;
                if (!next->Read(std::span(buffer).subspan(filled), &got, messages)) {
                    return false;
                }
                inputEnded = got == DATA_TRANSFORM_END;
                filled += inputEnded ? 0 : static_cast<size_t>(got);
            }
            if (!EncryptBuffer(messages)) {
                return false;
            }
        }
        // Nothing is left only after the input has ended, as otherwise the loop above has filled
        // the buffer. A length of 0 can therefore stand for the end.
        const size_t length = std::min(out.size(), filled - taken);
        std::copy_n(buffer.data() + taken, length, out.data());
        taken += length;
        *count = length == 0 ? DATA_TRANSFORM_END : static_cast<int64_t>(length);
        return true;
    }
};

// Passes data through and only counts it. The count of the whole stream decides the padding, so
// nothing may be written to the next stage past this one.
struct BlockPadder : DataTransform {
    uint64_t length = 0;

    bool CanWrite() const override { return true; }
    bool Write(DataTransformEnd end, std::span<const uint8_t> data, MsgList* messages) override {
        length += data.size();
        if (!next->Write(DataTransformEnd::No, data, messages)) {
            return false;
        }
        if (end == DataTransformEnd::No) {
            return true;
        }
        // The negation wraps modulo 2^64, a multiple of 512, which gives the distance to the next
        // sector boundary. After 1000 bytes it is 24, after 1024 bytes 0.
        const size_t padding = -length % CRYPTO_SECTOR_SIZE;
        // The vector starts zeroed, which supplies the padding and the unused parts of the footer.
        // After 1000 bytes the tail has 24 + 4096 = 4120 bytes and the stream 5120, ten sectors.
        std::vector<uint8_t> tail(padding + kFooterSize);
        uint8_t* last = tail.data() + tail.size() - CRYPTO_SECTOR_SIZE;
        // The size includes the terminating zero byte, and the decryptor compares it too.
        memcpy(last, kFooterMagic, sizeof kFooterMagic);
        StoreLittleEndian<uint32_t>(last + kPaddingOffset, static_cast<uint32_t>(padding));
        StoreLittleEndian<uint32_t>(last + kVersionOffset, kFooterVersion);
        return next->Write(DataTransformEnd::Yes, tail, messages);
    }
};

// The buffer has three marks, with taken <= ready <= filled. Bytes up to taken are handed out,
// those up to ready are known to be data, and those up to filled are decrypted but may turn out to
// be padding or footer.
struct Decryptor : SectorStage {
    // The end of the stream is held back until it is known to be the end: the largest footer and
    // the most padding that a footer can tell of.
    static constexpr size_t kHeldBack = 2 * kFooterSize;

    DataTransformFooter footer = DataTransformFooter::Required;
    SecretBytes buffer = SecretBytes(kBufferSize + kHeldBack);
    size_t filled = 0;  // decrypted
    size_t ready = 0;   // to hand out
    size_t taken = 0;
    bool ended = false;

    bool CanRead() const override { return true; }
    bool Read(std::span<uint8_t> out, int64_t* count, MsgList* messages) override {
        *count = 0;
        if (out.empty()) {
            return true;
        }
        // More is fetched only when all known data is handed out. Unless the stream has ended, a
        // successful Fill leaves some ready, so a length of 0 below means the end.
        if (taken == ready && !ended && !Fill(messages)) {
            return false;
        }
        const size_t length = std::min(out.size(), ready - taken);
        std::copy_n(buffer.data() + taken, length, out.data());
        taken += length;
        *count = length == 0 ? DATA_TRANSFORM_END : static_cast<int64_t>(length);
        return true;
    }

    bool Fill(MsgList* messages) {
        // Moves the held-back tail to the front. It is already decrypted, so only what is read
        // behind it may go through Crypt, or it would be garbled and the sector numbers would run
        // ahead.
        std::copy(buffer.begin() + ready, buffer.begin() + filled, buffer.begin());
        const size_t decrypted = filled - ready;
        filled = decrypted;
        ready = taken = 0;
        while (filled < buffer.size() && !ended) {
            int64_t got;
            if (!next->Read(std::span(buffer).subspan(filled), &got, messages)) {
                return false;
            }
            ended = got == DATA_TRANSFORM_END;
            filled += ended ? 0 : static_cast<size_t>(got);
        }
        // A partial sector can only occur at the end: a full buffer is 1 MiB + 8192 bytes, a whole
        // number of sectors.
        if (filled % CRYPTO_SECTOR_SIZE != 0 && footer == DataTransformFooter::Required) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dt.cipher.size.invalid)The crypto data ended with an "
                           "unacceptable size.");
            return false;
        }
        // Reached with a remainder only when the footer is optional. A part of a sector can't be
        // decrypted and is dropped: of 1300 bytes, 1024 remain.
        filled -= filled % CRYPTO_SECTOR_SIZE;
        if (!Crypt(CryptoDirection::Decrypt,
                   std::span(buffer).subspan(decrypted, filled - decrypted), messages)) {
            return false;
        }
        if (ended) {
            return FindEnd(messages);
        }
        // The buffer is full here, so exactly 1 MiB becomes ready and 8192 bytes wait for the next
        // Fill. If the stream then turns out to have ended, footer and padding are still in hand.
        ready = filled - kHeldBack;
        return true;
    }

    // Cuts padding and footer off.
    bool FindEnd(MsgList* messages) {
        const uint8_t* last = buffer.data() + filled - CRYPTO_SECTOR_SIZE;
        if (filled == 0 || memcmp(last, kFooterMagic, sizeof kFooterMagic) != 0) {
            // With an optional footer, everything decrypted is data, including the bytes held back
            // so far.
            ready = footer == DataTransformFooter::Optional ? filled : 0;
            return footer == DataTransformFooter::Optional || AppendFooterMissing(messages);
        }
        const auto padding = LoadLittleEndian<uint32_t>(last + kPaddingOffset);
        const auto version = LoadLittleEndian<uint32_t>(last + kVersionOffset);
        if (version != 1 && version != kFooterVersion) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.dt.cipher.footerUnknownVersion)The crypto footer version "
                           "is unknown.");
            return false;
        }
        const size_t size = version == 1 ? kFooterSizeV1 : kFooterSize;
        if (filled < size) {
            return AppendFooterMissing(messages);
        }
        // The first limit is what kHeldBack counts on: more padding could reach into data already
        // handed out. The second keeps the subtraction below from wrapping in short streams.
        if (padding > size || padding > filled - size) {
            MsgList_Append(
                messages,
                "@&!*@*@(msg.dt.cipher.padding.invalid)The crypto footer padding is invalid.");
            return false;
        }
        // For 1000 bytes of data in version 2, 5120 - 4096 - 24 gives 1000 again. In version 1 the
        // stream is 1536 bytes, and 1536 - 512 - 24 gives the same.
        ready = filled - size - padding;
        return true;
    }

    static bool AppendFooterMissing(MsgList* messages) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dt.cipher.footerMissing)The crypto footer is missing.");
        return false;
    }
};

// Reads and drops whole blocks until `offset` bytes are gone.
bool Skip(FILE* stream, int64_t offset, MsgList* messages) {
    // An offset of 5000 drops two blocks, 8192 bytes, and an offset of 0 reads nothing.
    char block[4096];
    for (int64_t skipped = 0; skipped < offset;) {
        const size_t got = fread(block, 1, sizeof block, stream);
        if (got < sizeof block && ferror(stream) != 0) {
            return AppendIOError(messages);
        }
        // The input ended within a block. There is no errno for that, so ESPIPE stands in for the
        // message.
        if (got < sizeof block) {
            AppendSeekError(ESPIPE, messages);
            return false;
        }
        skipped += static_cast<int64_t>(got);
    }
    return true;
}

}  // namespace

// Deleting a stage destroys its next through this same function, so the whole chain goes, down to
// the file. Nothing is written on with an end mark on the way.
void DataTransform_Destroy(DataTransform* head) { delete head; }

bool DataTransform_Write(DataTransform* head, DataTransformEnd end, std::span<const uint8_t> data,
                         MsgList* messages) {
    return head->Write(end, data, messages);
}

bool DataTransform_Read(DataTransform* head, std::span<uint8_t> buffer, int64_t* count,
                        MsgList* messages) {
    return head->Read(buffer, count, messages);
}

// ---- File ends -------------------------------------------------------------------------------

Stage DataTransform_CreateRawFileWriter(const std::string& path, std::span<const uint8_t> prefix,
                                        mode_t mode, MsgList* messages) {
    auto stage = std::make_unique<RawFileWriter>();
    if (path == "-") {
        // The stage now owns standard output and closes it when the chain goes.
        stage->stream.reset(stdout);
    } else {
        const int fd = Replace(path, mode);
        stage->stream.reset(fd < 0 ? nullptr : fdopen(fd, "wb"));
        if (stage->stream == nullptr) {
            // The message comes before close, which could change errno.
            AppendOpenError(path, messages);
            if (fd >= 0) {
                close(fd);
            }
            return nullptr;
        }
        // Standard output is left with its own buffer, since setvbuf is not allowed once a stream
        // has been written to.
        stage->UseLargeBuffer();
    }
    // The prefix goes straight to the file stage, so later stages neither compress nor encrypt it.
    // If it fails, the stage is destroyed here and closes the file.
    return stage->Write(DataTransformEnd::No, prefix, messages) ? AsStage(std::move(stage))
                                                                : nullptr;
}

Stage DataTransform_CreateGzipFileWriter(const std::string& path, mode_t mode, int level,
                                         int strategy, MsgList* messages) {
    const int fd = Replace(path, mode);
    if (fd < 0) {
        MsgList_Append(messages, "@&!*@*@(msg.dt.gzip.file.open.failed)GZIP file open failed.");
        return nullptr;
    }
    auto stage = std::make_unique<GzipFileWriter>();
    stage->file = gzdopen(fd, "wb");
    if (stage->file == nullptr) {
        // Until gzdopen succeeds the descriptor is still ours to close. Afterwards it belongs to
        // the gzFile, and the stage's destructor closes both if setting the parameters fails.
        close(fd);
    }
    if (stage->file == nullptr || gzsetparams(stage->file, level, strategy) != Z_OK) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dt.gzip.file.init.failed)GZIP file initialization failed.");
        return nullptr;
    }
    return AsStage(std::move(stage));
}

FileStream DataTransform_OpenRawFile(const std::string& path, int64_t offset, MsgList* messages) {
    if (offset < 0) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dt.raw.file.invalidStartingOffset)The specified starting "
                       "offset is invalid.");
        return nullptr;
    }
    if (path == "-") {
        // On failure standard input stays open; on success the returned stream owns it.
        return FileStream(Skip(stdin, offset, messages) ? stdin : nullptr);
    }
    FileStream stream(Posix_Fopen(path, "rb"));
    if (stream == nullptr) {
        AppendOpenError(path, messages);
    } else if (fseeko(stream.get(), offset, SEEK_SET) != 0) {
        // errno is passed on before the stream is closed, which might change it. An offset past
        // the end of a regular file is no error here: the first read then finds the end.
        AppendSeekError(errno, messages);
        stream.reset();
    }
    return stream;
}

// Takes over a stream that must not be null. It keeps the buffer it came with, since it may have
// been read from already.
Stage DataTransform_CreateRawStreamReader(FileStream stream) {
    auto stage = std::make_unique<RawFileReader>();
    stage->stream = std::move(stream);
    return AsStage(std::move(stage));
}

Stage DataTransform_CreateRawFileReader(const std::string& path, int64_t offset,
                                        MsgList* messages) {
    auto stage = std::make_unique<RawFileReader>();
    stage->stream = DataTransform_OpenRawFile(path, offset, messages);
    if (stage->stream == nullptr) {
        return nullptr;
    }
    if (path != "-") {
        stage->UseLargeBuffer();
    }
    return AsStage(std::move(stage));
}

// ---- Stages ----------------------------------------------------------------------------------

Stage DataTransform_CreateDeflater(int level, Stage next, MsgList* messages) {
    // The parameter owns the next stage, so a refusal destroys it and everything behind it. The
    // same holds for the other stages: after a failure the caller has no chain left to clean up.
    if (!IsWritable(next)) {
        return RefuseGzipNext(messages);
    }
    // The stage is on the heap before deflateInit runs, because zlib's state keeps a pointer to
    // the z_stream, which must not move afterwards.
    auto stage = std::make_unique<Deflater>();
    stage->next = std::move(next);
    return deflateInit(&stage->zlib, level) == Z_OK ? AsStage(std::move(stage))
                                                    : FailGzipInit(messages);
}

Stage DataTransform_CreateInflater(Stage next, MsgList* messages) {
    if (!IsReadable(next)) {
        return RefuseGzipNext(messages);
    }
    auto stage = std::make_unique<Inflater>();
    stage->next = std::move(next);
    return inflateInit(&stage->zlib) == Z_OK ? AsStage(std::move(stage)) : FailGzipInit(messages);
}

Stage DataTransform_CreateEncryptor(std::string_view cipherName, std::span<const uint8_t> key,
                                    std::span<const uint8_t> iv, Stage next, MsgList* messages) {
    // The next stage isn't checked here, since the encryptor can be written to or read from. A
    // null or unfit one is refused at the first call.
    auto stage = std::make_unique<Encryptor>();
    stage->next = std::move(next);
    stage->dataKey = MakeDataKey(cipherName, key, iv, messages);
    return stage->dataKey == nullptr ? nullptr : AsStage(std::move(stage));
}

Stage DataTransform_CreateBlockPadder(Stage next, MsgList* messages) {
    if (!IsWritable(next)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.dt.blockPadding.next.invalid)The block padding next transform "
                       "is invalid.");
        return nullptr;
    }
    auto stage = std::make_unique<BlockPadder>();
    stage->next = std::move(next);
    return AsStage(std::move(stage));
}

Stage DataTransform_CreateDecryptor(DataTransformFooter footer, std::string_view cipherName,
                                    std::span<const uint8_t> key, std::span<const uint8_t> iv,
                                    Stage next, MsgList* messages) {
    if (!IsReadable(next)) {
        return RefuseCipherNext(messages);
    }
    // Nothing is read yet, so a wrong key or a missing footer shows only when the stream is read.
    auto stage = std::make_unique<Decryptor>();
    stage->next = std::move(next);
    stage->footer = footer;
    stage->dataKey = MakeDataKey(cipherName, key, iv, messages);
    return stage->dataKey == nullptr ? nullptr : AsStage(std::move(stage));
}
