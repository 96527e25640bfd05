/*
 * Keeps contents encrypted in blocks of equal size, each with its IV and MAC, behind a header
 * block in the clear; without a key, calls go straight to the plain file. The EncFile_ functions
 * choose between the plain file, encrypted contents and compressed records, which are themselves
 * stored as encrypted contents. Everything encrypted passes through a buffer for one block, whose
 * changes reach the file when another block is needed or on a flush, with the header last.
 * Changing a key, or copying over an existing file, completes a second file first and then puts it
 * in place.
 */
#include "lib/encFile/encFile.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <cstring>
#include <iterator>
#include <optional>
#include <utility>

#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/crypto/cryptoRandom.h"
#include "lib/encFile/lzBlock.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/secret.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

namespace {

// No stored byte of a compressed record stands for more bytes than this.
constexpr uint64_t kLargestRatio = 255;

using Result = EncFileResult;

constexpr uint32_t kMagic = 0x8943DD9E;
// CreateContainer writes this version only when flags are used, and OpenContainer refuses anything
// above it.
constexpr uint32_t kNewestVersion = 2;
// The fields end at byte 44, and four zero bytes fill the header up to 48. The rest of block 0 is
// zeros.
constexpr size_t kHeaderSize = 48;
// Counts the whole block in the file, so IV and MAC are taken off it to get the data size.
constexpr uint32_t kNewBlockSize = 4096;
constexpr uint32_t kMinDataSize = 16;
constexpr uint32_t kMaxDataSize = 256 * 1024;
constexpr uint32_t kMaxPadding = 4096;
// Equals no offset that SeekBlock asks for, so the next access really seeks.
constexpr uint64_t kUnknown = UINT64_MAX;

// Of a compressed record.
constexpr size_t kRecordHeadSize = 16;
// Shorter writes are stored as they are, without trying to compress them.
constexpr uint64_t kMinCompressed = 16;

struct Header {
    uint32_t version = 1;
    uint32_t dataSize = 0;
    uint32_t ivSize = 0;
    uint32_t macSize = 0;
    uint32_t padding = 0;
    // Length of the encrypted contents. In a compressed file these are the records with their
    // 16-byte heads, and `uncompressedSize` has the length that callers see.
    uint64_t size = 0;
    uint64_t uncompressedSize = 0;
    uint32_t flags = 0;
};

// Only takes the fields apart. The caller checks the magic before and the values afterwards,
// before any size is used for a buffer.
Header DecodeHeader(const uint8_t* from) {
    return {
        .version = LoadLittleEndian<uint32_t>(from + 4),
        .dataSize = LoadLittleEndian<uint32_t>(from + 8),
        .ivSize = LoadLittleEndian<uint32_t>(from + 12),
        .macSize = LoadLittleEndian<uint32_t>(from + 16),
        .padding = LoadLittleEndian<uint32_t>(from + 20),
        .size = LoadLittleEndian<uint64_t>(from + 24),
        .uncompressedSize = LoadLittleEndian<uint64_t>(from + 32),
        .flags = LoadLittleEndian<uint32_t>(from + 40),
    };
}

void EncodeHeader(const Header& header, uint8_t* to) {
    StoreLittleEndian(to, kMagic);
    StoreLittleEndian(to + 4, header.version);
    StoreLittleEndian(to + 8, header.dataSize);
    StoreLittleEndian(to + 12, header.ivSize);
    StoreLittleEndian(to + 16, header.macSize);
    StoreLittleEndian(to + 20, header.padding);
    StoreLittleEndian(to + 24, header.size);
    StoreLittleEndian(to + 32, header.uncompressedSize);
    StoreLittleEndian(to + 40, header.flags);
    StoreLittleEndian(to + 44, uint32_t{0});
}

bool HasMagic(const uint8_t* bytes) { return LoadLittleEndian<uint32_t>(bytes) == kMagic; }

// The cast works because EncFileResult shares the values of FileIOResult and puts its own errors
// from BadMagic on, which EncFile_MsgError relies on too.
Result FromFile(FileIOResult result) { return static_cast<Result>(result); }

}  // namespace

// A container, or a plain file when there is no key. One block is kept in the clear; it is written
// when another one is needed or the file is flushed.
struct EncFile {
    FileIODescriptor file;
    uint64_t filePosition = kUnknown;  // where the file stands
    uint64_t position = 0;             // in the contents; of the records when compressed

    // The file's own clone; null marks a plain file, for which the block members below stay
    // unused.
    std::unique_ptr<CryptoKey> key;
    const CryptoKeyedHash* keyedHash = nullptr;
    // Starts out random at each opening. Its length is the cipher's block size, which also decides
    // the IV size of new containers and is compared with that of existing ones.
    std::vector<uint8_t> nextIV;  // the end of the last ciphertext written
    Header header;
    // The sizes in `header` are ahead of block 0 in the file. Flush clears this only once the
    // header is written.
    bool headerDirty = false;
    uint64_t blockSize = 0;   // in the file
    uint64_t blockCount = 1;  // in use, with the header's

    uint64_t block = 0;  // in the buffers, while `valid`
    bool valid = false;
    bool dirty = false;
    SecretBytes plain;
    // One block as it is in the file: ciphertext as long as `plain`, then IV, MAC and padding.
    std::vector<uint8_t> stored;

    // Compressed files: the place in the contents, and what was read of the current record but not
    // asked for yet.
    uint64_t uncompressedPosition = 0;
    // Holds decompressed bytes; those before `recordTaken` were already handed out. When both are
    // equal, ReadCompressed fetches the next record.
    SecretBytes record;
    size_t recordTaken = 0;

    bool IsCompressed() const { return (header.flags & ENCFILE_COMPRESSED) != 0; }

    // ---- Blocks ----

    void SetLayout() {
        // Has to run after the header's sizes are set and before anything uses IV() or MAC(),
        // which point into `stored`.
        blockSize = uint64_t{header.dataSize} + header.ivSize + header.macSize + header.padding;
        plain.assign(header.dataSize, 0);
        stored.assign(blockSize, 0);
    }
    // Rounds the data blocks up and adds the header's. With 4064 data bytes a block, a size of 0
    // gives 1, 4064 gives 2 and 4065 gives 3.
    void SetBlockCount() { blockCount = (header.size + header.dataSize - 1) / header.dataSize + 1; }
    std::span<uint8_t> IV() { return {&stored[header.dataSize], header.ivSize}; }
    std::span<uint8_t> MAC() { return {&stored[header.dataSize + header.ivSize], header.macSize}; }

    // Covers the block's number, ciphertext and IV, but not the padding. The number ties a block
    // to its place: moved elsewhere in the file, an intact block no longer matches. `stored` must
    // therefore hold the final ciphertext and IV before this is called for writing.
    Result ComputeMAC(uint64_t number, std::span<uint8_t> mac) const {
        if ((header.flags & ENCFILE_NO_MAC) != 0) {
            std::fill(mac.begin(), mac.end(), uint8_t{0});
            return Result::Success;
        }
        uint8_t numberBytes[8];
        StoreLittleEndian(numberBytes, number);
        const std::span<const uint8_t> pieces[] = {
            numberBytes, std::span(stored).first(header.dataSize + header.ivSize)};
        return CryptoKeyedHash_ComputeIov(keyedHash, CryptoKey_GetKeyData(key.get()), pieces,
                                          mac) == CryptoError::Success
                   ? Result::Success
                   : Result::CryptoFailed;
    }

    bool SeekBlock(uint64_t number) {
        const uint64_t offset = number * blockSize;
        // Reading or writing successive blocks needs no seek, since each transfer moves
        // `filePosition` on by one block.
        if (filePosition != offset) {
            filePosition = FileIO_Seek(file, static_cast<int64_t>(offset), FIO_SEEK_BEGIN) ==
                                   static_cast<int64_t>(offset)
                               ? offset
                               : kUnknown;
        }
        return filePosition == offset;
    }

    Result ReadBlock(uint64_t number) {
        constexpr char kStep[] = "EncFileReadBlock";
        // The buffers are about to be overwritten, so a failure on the way must leave them marked
        // as holding no block. Unsaved changes are lost here; callers run WriteBack first.
        valid = false;
        if (!SeekBlock(number)) {
            Log("%s: seek failed.\n", kStep);
            return Result::Error;
        }
        const FileIOResult read = FileIO_Read(file, stored.data(), stored.size());
        if (read != FIO_SUCCESS) {
            // After a failed transfer nobody knows how far the descriptor moved.
            filePosition = kUnknown;
            Log("%s: read failed: %s.\n", kStep, FileIO_ErrorEnglish(read));
            return FromFile(read);
        }
        filePosition += blockSize;
        if ((header.flags & ENCFILE_NO_MAC) == 0) {
            std::vector<uint8_t> mac(header.macSize);
            const Result result = ComputeMAC(number, mac);
            if (result != Result::Success) {
                Log("%s: MAC failed: %s\n", kStep, EncFile_ErrorEnglish(result));
                return result;
            }
            // Comes before decryption, so that altered ciphertext never reaches `plain`. A
            // different key fails here as well.
            if (!CryptoKeyedHash_Equal(mac, MAC())) {
                return Result::BadMAC;
            }
        }
        // The header block is stored in the clear; its MAC is still checked like that of the
        // others.
        if (number == 0) {
            std::copy_n(stored.begin(), plain.size(), plain.begin());
        } else {
            const CryptoError error =
                CryptoKey_CBCDecrypt(key.get(), IV(), stored.data(), plain.data(), plain.size());
            if (error != CryptoError::Success) {
                Log("%s: crypto failed: %s\n", kStep, CryptoError_ToString(error));
                return Result::CryptoFailed;
            }
        }
        block = number;
        valid = true;
        dirty = false;
        ClearTail();
        return Result::Success;
    }

    // What is behind the end of the contents isn't theirs.
    void ClearTail() {
        // Zero means that the last block is full, or that there are no contents, so nothing is
        // cleared. With 4064 data bytes a block and a size of 5000, 936 bytes of block 2 are used
        // and the bytes from 936 on become zeros. Only the buffer changes; Extend takes care of
        // the file.
        const uint64_t used = header.size % header.dataSize;
        if (valid && block != 0 && block == blockCount - 1 && used != 0) {
            std::fill(plain.begin() + static_cast<ptrdiff_t>(used), plain.end(), uint8_t{0});
        }
    }

    // Encrypts into `stored`, computes the MAC over the result and writes the block. The order
    // matters, as the MAC covers both ciphertext and IV. After a failure `dirty` is still set, so
    // a later WriteBack tries again.
    Result WriteBlock() {
        constexpr char kStep[] = "EncFileWriteBlock";
        if (block == 0) {
            std::copy(plain.begin(), plain.end(), stored.begin());
            std::fill(IV().begin(), IV().end(), uint8_t{0});
        } else {
            std::copy(nextIV.begin(), nextIV.end(), IV().begin());
            const CryptoError error =
                CryptoKey_CBCEncrypt(key.get(), nextIV, plain.data(), stored.data(), plain.size());
            if (error != CryptoError::Success) {
                Log("%s: crypto failed: %s.\n", kStep, CryptoError_ToString(error));
                return Result::CryptoFailed;
            }
            // The last cipher block becomes the IV of whichever block is written next. This
            // happens before the write, so even a repeated attempt after a failed write encrypts
            // with another IV.
            std::copy_n(&stored[plain.size() - nextIV.size()], nextIV.size(), nextIV.begin());
        }
        const Result result = ComputeMAC(block, MAC());
        if (result != Result::Success) {
            Log("%s: MAC failed: %s.\n", kStep, EncFile_ErrorEnglish(result));
            return result;
        }
        if (!SeekBlock(block)) {
            Log("%s: seek failed.\n", kStep);
            return Result::Error;
        }
        const FileIOResult written = FileIO_Write(file, stored.data(), stored.size());
        if (written != FIO_SUCCESS) {
            filePosition = kUnknown;
            Log("%s: write failed: %s.\n", kStep, FileIO_ErrorEnglish(written));
            return FromFile(written);
        }
        filePosition += blockSize;
        dirty = false;
        return Result::Success;
    }

    // Changes in a buffer that isn't valid are dropped on purpose, as after Shrink has cut the
    // block off.
    Result WriteBack() { return valid && dirty ? WriteBlock() : Result::Success; }

    // Gets an existing block into the buffers.
    Result Load(uint64_t number) {
        if (valid && block == number) {
            return Result::Success;
        }
        // There is a single buffer, so the old block must be stored first. If that fails, it stays
        // loaded with its changes.
        const Result result = WriteBack();
        return result == Result::Success ? ReadBlock(number) : result;
    }

    // ---- Contents ----

    struct Piece {
        uint64_t block;
        size_t offset;
        size_t length;
    };
    // Cuts a request at the end of the current block. With 4064 data bytes a block, position 5000
    // and 4000 bytes remaining, this gives block 2, offset 936 and length 3128. The 1 is added
    // because block 0 is the header's.
    Piece NextPiece(size_t remaining) const {
        const size_t offset = position % header.dataSize;
        return {position / header.dataSize + 1, offset,
                std::min(remaining, header.dataSize - offset)};
    }

    // The caller sets `*moved` to zero. It grows with each piece, so it tells what was copied even
    // on failure: of 100 bytes asked for with 40 left, it gives 40 and EndOfFile.
    Result Read(uint8_t* to, size_t length, size_t* moved) {
        while (*moved < length) {
            if (position >= header.size) {
                return Result::EndOfFile;
            }
            const Piece piece = NextPiece(
                static_cast<size_t>(std::min<uint64_t>(length - *moved, header.size - position)));
            const Result result = Load(piece.block);
            if (result != Result::Success) {
                return result;
            }
            std::copy_n(plain.data() + piece.offset, piece.length, to + *moved);
            *moved += piece.length;
            position += piece.length;
        }
        return Result::Success;
    }

    // Makes the block the last one in use. The blocks before it that the file doesn't have yet, or
    // still has from longer contents, become zeros.
    Result Extend(uint64_t number) {
        constexpr char kStep[] = "EncFile_Write";
        // The old end may have bytes of longer contents behind it, which now come into view.
        Result result = Result::Success;
        if (header.size % header.dataSize != 0) {
            result = Load(blockCount - 1);
            // Loading has cleared the bytes behind the end in the buffer only; marking the block
            // makes WriteBack store the zeros, too.
            dirty = dirty || result == Result::Success;
        }
        if (result == Result::Success) {
            // Must come before `plain` is filled with zeros, or the changes of the block in it
            // would be lost.
            result = WriteBack();
        }
        if (result != Result::Success) {
            Log("%s: error 1.\n", kStep);
            return result;
        }
        std::fill(plain.begin(), plain.end(), uint8_t{0});
        // Counts with the member itself, because WriteBlock takes the block's number from it. With
        // 2 blocks in use and `number` 5, it writes blocks 2, 3 and 4 and leaves 5 in the buffer
        // as zeros. While this runs the buffer isn't valid, so a failure doesn't leave a filler
        // block there as if loaded.
        for (block = blockCount; block < number; block++) {
            valid = false;
            result = WriteBlock();
            if (result != Result::Success) {
                Log("%s: error 2.\n", kStep);
                return result;
            }
        }
        valid = true;
        // Raised only after all filler blocks are written, so after a failure the next attempt
        // starts at the same block again.
        blockCount = number + 1;
        return Result::Success;
    }

    // Puts the block of the piece into the buffer, ready to be changed: it may be there already,
    // lie behind the last one in use, or have to be read.
    Result PrepareWrite(const Piece& piece) {
        constexpr char kStep[] = "EncFile_Write";
        if (valid && block == piece.block) {
            return Result::Success;
        }
        if (piece.block >= blockCount) {
            return Extend(piece.block);
        }
        Result result = WriteBack();
        if (result != Result::Success) {
            Log("%s: error 1.\n", kStep);
            return result;
        }
        // A piece that covers the whole block needs no reading, since Write replaces every byte of
        // `plain` at once. A smaller one must keep the bytes around it.
        if (piece.length < header.dataSize) {
            result = ReadBlock(piece.block);
            if (result != Result::Success) {
                Log("%s: error 3.\n", kStep);
                return result;
            }
        }
        block = piece.block;
        valid = true;
        return Result::Success;
    }

    Result Write(const uint8_t* from, size_t length, size_t* moved) {
        // Keeps positions and sizes within int64_t, which EncFile_Seek and EncFile_GetSize return.
        if (length > INT64_MAX - position) {
            return FromFile(FIO_FILE_TOO_BIG);
        }
        while (*moved < length) {
            const Piece piece = NextPiece(length - *moved);
            const Result result = PrepareWrite(piece);
            if (result != Result::Success) {
                return result;
            }
            std::copy_n(from + *moved, piece.length, plain.data() + piece.offset);
            dirty = true;
            *moved += piece.length;
            position += piece.length;
            // Only bytes behind the old end make the contents longer; overwriting earlier ones
            // leaves the header as it is.
            if (position > header.size) {
                header.size = position;
                headerDirty = true;
            }
        }
        return Result::Success;
    }

    // The blocks behind the new end stay in the file.
    void Shrink(uint64_t size) {
        header.size = size;
        headerDirty = true;
        SetBlockCount();
        // A block behind the new end is dropped together with its unsaved changes. SetBlockCount
        // has to run before, as this and ClearTail compare with the new count.
        valid = valid && block < blockCount;
        ClearTail();
    }

    // ---- Compressed contents ----

    Result WriteRecord(const uint8_t* from, size_t length) {
        // The compressor takes the length as int32_t, and ReadRecord refuses longer records.
        if (length > INT_MAX) {
            return FromFile(FIO_FILE_TOO_BIG);
        }
        SecretBytes bytes(kRecordHeadSize + LZBlock_MaxCompressedSize(length));
        size_t storedLength = length;
        if (length >= kMinCompressed) {
            storedLength =
                LZBlock_Compress(from, static_cast<int32_t>(length), &bytes[kRecordHeadSize]);
            if (storedLength == 0) {
                Warning("%s: compression failure\n", "EncFileWriteCompressed");
                return Result::Corrupt;
            }
        }
        // Compression that saves nothing is discarded. Equal lengths in the head are what tells
        // ReadRecord that the bytes are stored as they are, so 10 bytes become a record of 16 +
        // 10.
        if (storedLength >= length) {
            storedLength = length;
            std::copy_n(from, length, &bytes[kRecordHeadSize]);
        }
        StoreLittleEndian(&bytes[0], uint64_t{length});
        StoreLittleEndian(&bytes[8], uint64_t{storedLength});
        const uint64_t start = position;
        const uint64_t oldSize = header.size;
        size_t moved = 0;
        const Result result = Write(bytes.data(), kRecordHeadSize + storedLength, &moved);
        if (result != Result::Success) {
            // Nobody could read past a part of a record.
            position = start;
            // Write may have raised the size and the block count for the pieces it got through;
            // this takes both back.
            Shrink(oldSize);
            return result;
        }
        uncompressedPosition += length;
        if (uncompressedPosition > header.uncompressedSize) {
            header.uncompressedSize = uncompressedPosition;
            headerDirty = true;
        }
        return result;
    }

    // Reads the record at `position` into `record`. At the end of the contents, reading the head
    // gives EndOfFile, which thereby becomes the result for compressed files.
    Result ReadRecord() {
        uint8_t head[kRecordHeadSize];
        size_t moved = 0;
        Result result = Read(head, sizeof head, &moved);
        if (result != Result::Success) {
            return result;
        }
        const auto length = LoadLittleEndian<uint64_t>(head);
        const auto storedLength = LoadLittleEndian<uint64_t>(head + 8);
        // A writer never makes records that break these, nor can anybody without the key, unless
        // the file has no authentication.
        if (length > INT_MAX || storedLength > length || storedLength > header.size - position ||
            length > storedLength * kLargestRatio) {
            // The checks limit the memory that a head can ask for: 10 stored bytes may stand for
            // at most 2550. The earlier ones keep the product from overflowing, as `storedLength`
            // is at most INT_MAX by then.
            return Result::Corrupt;
        }
        SecretBytes bytes(storedLength);
        moved = 0;
        result = Read(bytes.data(), bytes.size(), &moved);
        if (result != Result::Success) {
            return result;
        }
        recordTaken = 0;
        if (storedLength == length) {
            record.swap(bytes);
            return Result::Success;
        }
        record.resize(length);
        if (LZBlock_Decompress(bytes.data(), bytes.size(), record.data(), record.size()) !=
            length) {
            // Half-decompressed bytes must not be handed out. Empty, the record also equals
            // `recordTaken`, so the next call reads again.
            record.clear();
            Warning("%s: decompression error\n", "EncFileReadCompressed");
            return Result::Corrupt;
        }
        return Result::Success;
    }

    // Requests needn't match records: one of 3000 bytes serves three calls for 1000 each from a
    // single ReadRecord, and a longer request goes through several records.
    Result ReadCompressed(uint8_t* to, size_t length, size_t* moved) {
        while (*moved < length) {
            if (recordTaken == record.size()) {
                const uint64_t start = position;
                const Result result = ReadRecord();
                if (result != Result::Success) {
                    // Back to the record's head, because the next call would otherwise take the
                    // middle of the record for one.
                    position = start;
                    return result;
                }
            }
            const size_t count = std::min(length - *moved, record.size() - recordTaken);
            std::copy_n(record.data() + recordTaken, count, to + *moved);
            recordTaken += count;
            *moved += count;
            uncompressedPosition += count;
        }
        return Result::Success;
    }

    void Rewind() {
        position = uncompressedPosition = 0;
        record.clear();
        recordTaken = 0;
    }

    // ---- Opening ----

    Result OpenPlain() {
        uint8_t magic[4];
        // Reads at a fixed offset, so the caller still starts at the beginning. A container opened
        // without a key is refused rather than read as ciphertext. A file too short for the magic
        // counts as plain.
        if (FileIO_Pread(file, magic, sizeof magic, 0) == FIO_SUCCESS && HasMagic(magic)) {
            return Result::NeedKey;
        }
        return Result::Success;
    }

    Result CreateContainer(uint32_t flags) {
        const auto ivSize = static_cast<uint32_t>(nextIV.size());
        const auto macSize = static_cast<uint32_t>(CryptoKeyedHash_GetOutputSize(keyedHash));
        header.version = flags == 0 ? 1 : kNewestVersion;
        // With an IV and a MAC of 16 bytes each this leaves 4064. Padding stays 0, so the block
        // takes exactly 4096 bytes in the file.
        header.dataSize = kNewBlockSize - ivSize - macSize;
        header.ivSize = ivSize;
        header.macSize = macSize;
        header.flags = flags;
        SetLayout();
        filePosition = 0;
        // Makes Flush write the header block although there are no contents yet, so even an empty
        // container can be opened again.
        headerDirty = true;
        const Result result = Flush();
        if (result != Result::Success) {
            // With a part of a header the file could never be opened again.
            static_cast<void>(FileIO_Truncate(file, 0));
        }
        return result;
    }

    Result OpenContainer(uint32_t allowedFlags) {
        uint8_t bytes[kHeaderSize];
        const FileIOResult read = FileIO_Read(file, bytes, sizeof bytes);
        if (read != FIO_SUCCESS) {
            // Shorter than any container.
            return read == FIO_EOF ? Result::BadMagic : FromFile(read);
        }
        if (!HasMagic(bytes)) {
            return Result::BadMagic;
        }
        header = DecodeHeader(bytes);
        if (header.version > kNewestVersion) {
            return Result::BadVersion;
        }
        // Anybody can set the flag that switches authentication off, so it needs the opener's
        // consent.
        if ((header.flags & ~allowedFlags & ENCFILE_NO_MAC) != 0 ||
            header.ivSize != nextIV.size() ||
            header.macSize != CryptoKeyedHash_GetOutputSize(keyedHash) ||
            header.dataSize % header.ivSize != 0) {
            // A key whose cipher has another block size ends here. CBC works on whole cipher
            // blocks, so the data size must be a multiple of the IV size.
            return Result::BadMAC;
        }
        // The header itself has to fit.
        if (header.dataSize < std::max<size_t>(kMinDataSize, kHeaderSize) ||
            header.dataSize > kMaxDataSize || header.padding > kMaxPadding ||
            header.uncompressedSize > INT64_MAX) {
            return Result::Corrupt;
        }
        SetLayout();
        const int64_t fileSize = FileIO_GetSize(file);
        if (fileSize < 0) {
            return Result::Error;
        }
        // A partial block at the end of the file doesn't count. With blocks of 4096 and 4064 data
        // bytes, a file of 12288 bytes has 3 blocks and room for 8128 bytes of contents. Zero
        // blocks are ruled out first, as the subtraction would wrap.
        const uint64_t blocks = static_cast<uint64_t>(fileSize) / blockSize;
        if (blocks == 0 || header.size > (blocks - 1) * header.dataSize) {
            return Result::Corrupt;
        }
        SetBlockCount();
        // The header had to be decoded before its MAC could be located; this checks it, unless the
        // flag says there is none.
        return ReadBlock(0);
    }

    // The contents' block goes first because the header is then built in the same buffer. If that
    // write fails, `headerDirty` stays set and the next flush repeats it.
    Result Flush() {
        Result result = WriteBack();
        if (result == Result::Success && headerDirty) {
            std::fill(plain.begin(), plain.end(), uint8_t{0});
            EncodeHeader(header, plain.data());
            block = 0;
            valid = dirty = true;
            result = WriteBlock();
            headerDirty = result != Result::Success;
            valid = !headerDirty;  // or reads would fail as long as writes do
        }
        return result;
    }

    // The header promises the blocks, so they are stored before it.
    Result Sync() {
        Result result = WriteBack();
        if (result == Result::Success && headerDirty) {
            // Without a changed header this isn't needed, as EncFile_Sync ends with a sync of its
            // own. With one, the file is synced twice: for the blocks here and for the header
            // there.
            result = FromFile(FileIO_Sync(file));
        }
        return result == Result::Success ? Flush() : result;
    }
};

namespace {

// Into a file that isn't there yet; on failure it isn't there afterwards either.
Result CopyToNew(const std::string& source, const CryptoKey* sourceKey,
                 const std::string& destination, const CryptoKey* destinationKey) {
    std::unique_ptr<EncFile> from;
    std::unique_ptr<EncFile> to;
    Result result = EncFile_Open(source, FIO_READ, FIO_ACT_OPEN, sourceKey, &from);
    if (result != Result::Success) {
        return result;
    }
    const int64_t size = EncFile_GetSize(from.get());
    if (size < 0) {
        return Result::Error;
    }
    // An existing destination fails here and is left alone, since the unlinking below is reached
    // only for a file that this call created. The copy of a compressed container isn't compressed,
    // because EncFile_Open passes no flags.
    result =
        EncFile_Open(destination, FIO_READ | FIO_WRITE, FIO_ACT_CREATE_NEW, destinationKey, &to);
    if (result != Result::Success) {
        return result;
    }
    result = EncFile_CopyData(from.get(), to.get(), static_cast<uint64_t>(size));
    // Closing writes the last block and the header, so its failure makes the copy worthless even
    // if all the data went through.
    const Result closed = EncFile_Close(std::move(to));
    if (result == Result::Success) {
        result = closed;
    }
    if (result != Result::Success) {
        File_Unlink(destination);
    }
    return result;
}

// A copy that waits beside the destination, of which links are followed, to take its place.
Result Prepare(const std::string& source, const CryptoKey* sourceKey,
               const std::string& destination, const CryptoKey* destinationKey,
               EncFileRekey* copy) {
    // Whatever copy the object still holds would otherwise be left behind on disk.
    EncFile_RekeyAbort(copy);
    const std::optional<std::string> path = File_FullPath(destination);
    if (!path) {
        return Result::NotFound;
    }
    std::array<uint8_t, 4> bytes;
    if (CryptoRandom_GetBytes(bytes) != CryptoError::Success) {
        return Result::CryptoFailed;
    }
    // The random bytes keep simultaneous copies apart; EF BE 00 00 gives ".tmp0000beef". Should
    // the name exist after all, CopyToNew fails without touching that file.
    const std::string temporaryPath =
        *path + Str_AsprintfOrPanic(".tmp%08x", LoadLittleEndian<uint32_t>(bytes.data()));
    const Result result = CopyToNew(source, sourceKey, temporaryPath, destinationKey);
    // Only a finished copy is recorded, as CopyToNew has already removed a failed one and
    // EncFile_RekeyAbort unlinks what is recorded.
    if (result == Result::Success) {
        copy->path = *path;
        copy->temporaryPath = temporaryPath;
    }
    return result;
}

}  // namespace

// ---- Errors ----------------------------------------------------------------------------------

const char* EncFile_MsgError(EncFileResult result) {
    // The order must follow the enumerators from BadMagic on, because the difference from it is
    // the index.
    static constexpr const char* kMessages[] = {
        "@&!*@*@(msg.encfile.badMagic)Encrypted data file signature bytes missing.",
        "@&!*@*@(msg.encfile.badversion)Unsupported encrypted file version.",
        "@&!*@*@(msg.encfile.badmac)Message authentication code mismatch.",
        "@&!*@*@(msg.encfile.nomem)Memory exhausted.",
        "@&!*@*@(msg.encfile.corrupt)Encrypted data file corrupt.",
        "@&!*@*@(msg.encfile.crypto)Encryption operation failed.",
        "@&!*@*@(msg.encfile.needkey)Cannot open the encrypted file without a key.",
    };
    // For a result below BadMagic the unsigned subtraction wraps to a huge number, so a single
    // comparison sends it to FileIO_MsgError.
    const auto own = static_cast<size_t>(result) - static_cast<size_t>(Result::BadMagic);
    return own < std::size(kMessages) ? kMessages[own]
                                      : FileIO_MsgError(static_cast<FileIOResult>(result));
}

const char* EncFile_ErrorEnglish(EncFileResult result) {
    // Skips the message's identifier, which ends at the first ')'. Each message, including those
    // of FileIO_MsgError, must contain one.
    return strchr(EncFile_MsgError(result), ')') + 1;
}

// ---- Opening and closing ---------------------------------------------------------------------

EncFileResult EncFile_Open(const std::string& path, uint32_t flags, FileIOAction action,
                           const CryptoKey* key, std::unique_ptr<EncFile>* file) {
    // New files are for the owner alone. No flags means that new containers are neither compressed
    // nor without MACs, and that existing ones without MACs are refused.
    return EncFile_OpenEx(path, flags, action, 0600, 0, key, file);
}

EncFileResult EncFile_OpenEx(const std::string& path, uint32_t flags, FileIOAction action,
                             mode_t mode, uint32_t newFileFlags, const CryptoKey* key,
                             std::unique_ptr<EncFile>* file) {
    // Closes a file that the caller still had there, and leaves null for every failure below.
    file->reset();
    auto opened = std::make_unique<EncFile>();
    if (key != nullptr) {
        const CryptoCipher* cipher = CryptoKey_GetCipher(key);
        if (CryptoCipher_GetType(cipher) != CryptoCipherType::Symmetric ||
            CryptoKeyedHash_FromString("HMAC-SHA-1-128", &opened->keyedHash) !=
                CryptoError::Success) {
            return Result::CryptoFailed;
        }
        opened->key = CryptoKey_Clone(key);
        opened->nextIV.resize(CryptoCipher_GetBlockSize(cipher));
        if (opened->key == nullptr ||
            CryptoRandom_GetBytes(opened->nextIV) != CryptoError::Success) {
            return Result::CryptoFailed;
        }
    }
    // Reading is always needed, even by a caller who only writes: the header, and blocks that are
    // changed in part, have to be read.
    const FileIOResult created = FileIO_Create(&opened->file, path, flags | FIO_READ, action, mode);
    if (created != FIO_SUCCESS) {
        return FromFile(created);
    }
    Result result;
    if (key == nullptr) {
        result = opened->OpenPlain();
    } else {
        // An empty file becomes a new container whatever the action was. `newFileFlags` sets the
        // features of a new container; for an existing one it only says whether missing MACs are
        // accepted.
        const int64_t size = FileIO_GetSize(opened->file);
        result = size < 0    ? Result::Error
                 : size == 0 ? opened->CreateContainer(newFileFlags)
                             : opened->OpenContainer(newFileFlags);
    }
    if (result == Result::Success) {
        *file = std::move(opened);
    } else {
        opened->valid = opened->headerDirty = false;  // there is nothing to save
        // Only with this action is the file certain to be one that this call created.
        if (action == FIO_ACT_CREATE_NEW) {
            static_cast<void>(FileIO_CloseAndUnlink(&opened->file));
        }
    }
    return result;
}

EncFileResult EncFile_Close(std::unique_ptr<EncFile> file) {
    if (file == nullptr) {
        return Result::Success;
    }
    // The descriptor is closed even if flushing fails, and the earlier error is the one reported.
    const Result flushed = EncFile_Flush(file.get());
    const Result closed = FromFile(FileIO_Close(&file->file));
    return flushed == Result::Success ? closed : flushed;
}

// Dropping the pointer without EncFile_Close still saves the changes, but nobody learns of a
// failure.
void std::default_delete<EncFile>::operator()(EncFile* file) const {
    if (FileIO_IsValid(file->file)) {
        static_cast<void>(EncFile_Flush(file));
    }
    delete file;
}

EncFileResult EncFile_Flush(EncFile* file) {
    return file->key == nullptr ? Result::Success : file->Flush();
}

EncFileResult EncFile_Sync(EncFile* file) {
    const Result result = file->key == nullptr ? Result::Success : file->Sync();
    return result == Result::Success ? FromFile(FileIO_Sync(file->file)) : result;
}

// ---- Contents --------------------------------------------------------------------------------

EncFileResult EncFile_Read(EncFile* file, void* buffer, size_t length, size_t* moved) {
    // Takes the count when the caller doesn't want it. It is zeroed up front because the methods
    // below add to it.
    size_t count = 0;
    size_t* const counted = moved == nullptr ? &count : moved;
    *counted = 0;
    if (file->key == nullptr) {
        return FromFile(FileIO_Read(file->file, buffer, length, counted));
    }
    auto* to = static_cast<uint8_t*>(buffer);
    return file->IsCompressed() ? file->ReadCompressed(to, length, counted)
                                : file->Read(to, length, counted);
}

EncFileResult EncFile_Write(EncFile* file, const void* data, size_t length, size_t* moved) {
    size_t count = 0;
    size_t* const counted = moved == nullptr ? &count : moved;
    *counted = 0;
    if (file->key == nullptr) {
        return FromFile(FileIO_Write(file->file, data, length, counted));
    }
    const auto* from = static_cast<const uint8_t*>(data);
    // An empty write goes past WriteRecord, so it leaves no record with a head and nothing in it.
    if (!file->IsCompressed() || length == 0) {
        return file->Write(from, length, counted);
    }
    // A record counts as a whole or not at all, since WriteRecord takes back what it wrote on
    // failure.
    const Result result = file->WriteRecord(from, length);
    *counted = result == Result::Success ? length : 0;
    return result;
}

int64_t EncFile_Seek(EncFile* file, int64_t offset, FileIOSeekOrigin origin) {
    if (file->key == nullptr) {
        return FileIO_Seek(file->file, offset, origin);
    }
    // Callers of a compressed file count in uncompressed bytes; `position` would be that of the
    // records.
    const uint64_t current = file->IsCompressed() ? file->uncompressedPosition : file->position;
    int64_t base = 0;
    switch (origin) {
        case FIO_SEEK_BEGIN:
            break;
        case FIO_SEEK_CURRENT:
            base = static_cast<int64_t>(current);
            break;
        case FIO_SEEK_END:
            base = EncFile_GetSize(file);
            break;
        default:
            NOT_REACHED();
    }
    int64_t target;
    if (__builtin_add_overflow(base, offset, &target)) {
        return -1;
    }
    if (target < 0) {
        file->Rewind();
        return 0;
    }
    if (file->IsCompressed()) {
        return static_cast<uint64_t>(target) == current ? target : -1;
    }
    // May lie behind the end: reading there gives EndOfFile, and writing there fills the gap with
    // zeros through Extend.
    file->position = static_cast<uint64_t>(target);
    return target;
}

// With a key this comes from the header in memory, so it includes writes that haven't been
// flushed.
int64_t EncFile_GetSize(const EncFile* file) {
    return file->key == nullptr
               ? FileIO_GetSize(file->file)
               : static_cast<int64_t>(file->IsCompressed() ? file->header.uncompressedSize
                                                           : file->header.size);
}

bool EncFile_Truncate(EncFile* file, int64_t size) {
    if (file->key == nullptr) {
        return FileIO_Truncate(file->file, size);
    }
    const int64_t oldSize = EncFile_GetSize(file);
    if (size == oldSize) {
        return true;
    }
    // Records can't be cut in the middle, so compressed contents can only be emptied.
    if (size < 0 || (file->IsCompressed() && size != 0)) {
        return false;
    }
    if (size > oldSize) {
        // Writing one zero as the new last byte makes Extend fill everything before it. Growing
        // from 100 to 10000 bytes writes at 9999; the caller's position is put back whether or not
        // that works.
        const uint64_t position = std::exchange(file->position, static_cast<uint64_t>(size) - 1);
        const uint8_t zero = 0;
        size_t moved = 0;
        const Result result = file->Write(&zero, 1, &moved);
        file->position = position;
        return result == Result::Success;
    }
    if (file->IsCompressed()) {
        file->Rewind();
    }
    // Right in both cases: compressed contents get here only to be emptied, and for others the
    // field isn't used.
    file->header.uncompressedSize = 0;
    file->Shrink(static_cast<uint64_t>(size));
    return true;
}

bool EncFile_IsEncrypted(const EncFile* file) { return file->key != nullptr; }
FileIODescriptor* EncFile_GetFileIODescriptor(EncFile* file) { return &file->file; }
// Needed after moving the descriptor from outside, because SeekBlock skips the seek when the
// remembered position matches.
void EncFile_InvalidateFilePosition(EncFile* file) { file->filePosition = kUnknown; }

// ---- Whole files -----------------------------------------------------------------------------

EncFileResult EncFile_IsEncryptedFile(const std::string& path) {
    FileIODescriptor file;
    uint8_t magic[4];
    FileIOResult result = FileIO_Open(&file, path, FIO_READ, FIO_ACT_OPEN);
    if (result == FIO_SUCCESS) {
        result = FileIO_Read(file, magic, sizeof magic);
    }
    // A file with fewer than four bytes gives the error of the read, not BadMagic.
    if (result != FIO_SUCCESS) {
        return FromFile(result);
    }
    return HasMagic(magic) ? Result::Success : Result::BadMagic;
}

// Copies from the current position of one file to that of the other. The source must have `count`
// bytes left, or this ends with its EndOfFile after copying a part.
EncFileResult EncFile_CopyData(EncFile* source, EncFile* destination, uint64_t count) {
    constexpr size_t kPlainPiece = 16 * 1024;
    // With pieces of one block's data, an aligned copy loads each source block once, and a
    // destination with the same layout gets whole blocks that needn't be read first. In a
    // compressed destination each piece becomes a record.
    const size_t pieceSize = source->key != nullptr        ? source->header.dataSize
                             : destination->key != nullptr ? destination->header.dataSize
                                                           : kPlainPiece;
    SecretBytes piece(pieceSize);
    while (count > 0) {
        const auto length = static_cast<size_t>(std::min<uint64_t>(count, pieceSize));
        Result result = EncFile_Read(source, piece.data(), length);
        if (result == Result::Success) {
            result = EncFile_Write(destination, piece.data(), length);
        }
        if (result != Result::Success) {
            return result;
        }
        count -= length;
    }
    return Result::Success;
}

EncFileResult EncFile_CopyFile(const std::string& source, const CryptoKey* sourceKey,
                               const std::string& destination, const CryptoKey* destinationKey,
                               EncFileOverwrite overwrite) {
    if (overwrite == EncFileOverwrite::No) {
        // Fails if the destination exists.
        return CopyToNew(source, sourceKey, destination, destinationKey);
    }
    // What is there stays until the copy is whole.
    EncFileRekey copy;
    const Result result = Prepare(source, sourceKey, destination, destinationKey, &copy);
    return result == Result::Success ? EncFile_RekeyCommit(&copy) : result;
}

// ---- Changing a file's key -------------------------------------------------------------------

EncFileRekey::~EncFileRekey() { EncFile_RekeyAbort(this); }

EncFileResult EncFile_RekeyBegin(const std::string& path, const CryptoKey* oldKey,
                                 const CryptoKey* newKey, EncFileRekey* rekey) {
    // The copy holds the contents as of now, so later changes to the old file are lost at the
    // commit. A null key stands for a plain file, which allows encrypting and decrypting as well.
    return Prepare(path, oldKey, path, newKey, rekey);
}

EncFileResult EncFile_RekeyCommit(EncFileRekey* rekey) {
    // Needs a successful EncFile_RekeyBegin before it. A commit, even a failed one, uses up the
    // copy, so it can't be repeated.
    VERIFY(!rekey->temporaryPath.empty());
    const bool replaced = File_ReplaceFile(rekey->path, rekey->temporaryPath);
    if (replaced) {
        // The copy now is the file itself, so the abort below must find no name to unlink.
        rekey->temporaryPath.clear();
    }
    EncFile_RekeyAbort(rekey);
    return replaced ? Result::Success : Result::Error;
}

// Clears the names as well, so that a second call, such as the destructor's, does nothing.
void EncFile_RekeyAbort(EncFileRekey* rekey) {
    if (!rekey->temporaryPath.empty()) {
        File_Unlink(rekey->temporaryPath);
    }
    rekey->path.clear();
    rekey->temporaryPath.clear();
}
