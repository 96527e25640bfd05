/*
 * Checks images, local or on a web server, against a signed list of block hashes.
 * ToolsISO_LoadHashFile finds the list, has its layout checked by ToolsISO_ParseHashData and its
 * signature by ZlkSign_VerifyData, and hands it on only when both hold. From then on
 * ToolsISO_VerifyData compares blocks with it: for Verifier, which judges bytes that others have
 * read, and for ToolsISOReader, which reads them itself. Both own their open ToolsISOFile and
 * their list, and a null list lets data pass unchecked. Their Open has to succeed before any read.
 */
#include "lib/toolsversion/toolsImage.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <tuple>

#include "lib/cdromlib/toolsISO.h"
#include "lib/crypto/cryptoHash.h"
#include "lib/file/fileIO.h"
#include "lib/http/httpIO.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/string/strUtil.h"

namespace {

// Both strings fill their arrays exactly, with 31 and 7 characters and the NUL, so comparing
// `sizeof` bytes takes in the NUL too.
constexpr char kMagic[32] = "A Zorvan External Hashdata File";
constexpr char kAlgorithm[8] = "SHA-256";
constexpr uint32_t kHeaderSize = 512;
constexpr uint32_t kHashSize = 32;
constexpr uint32_t kMaxBlockSize = 4096;
constexpr uint32_t kSectorSize = 2048;
constexpr uint64_t kMaxFileSize = 256 << 20;

// The first rule that the file breaks, or null.
const char* FindFault(const ToolsISOHashData& hashes) {
    // The caller must have made sure of more than 512 bytes, as the fields are read before any
    // check.
    const uint8_t* const header = hashes.bytes.data();
    const uint64_t size = hashes.bytes.size();
    const auto metadata = LoadLittleEndian<uint32_t>(header + 32);
    const auto ownBlock = LoadLittleEndian<uint32_t>(header + 52);
    const uint64_t end = hashes.signedSize;
    if (memcmp(header, kMagic, sizeof kMagic) != 0) {
        return "invalid magic string";
    }
    if (metadata < kHeaderSize || metadata > size) {
        return "invalid metadata length";
    }
    // Leaves 512, 1024, 2048 and 4096. Zero fails the first comparison and never gets to the
    // modulo, and no block outgrows the array in Verifier::Verify.
    if (hashes.blockSize < kHeaderSize || hashes.blockSize > kMaxBlockSize ||
        kMaxBlockSize % hashes.blockSize != 0) {
        return "invalid blockSize";
    }
    if (memcmp(header + 96, kAlgorithm, sizeof kAlgorithm) != 0) {
        return "unsupported algorithm";
    }
    if (LoadLittleEndian<uint32_t>(header + 48) != kHashSize) {
        return "unexpected hashSize";
    }
    if (ownBlock != 0 && (ownBlock < kHeaderSize || ownBlock > kMaxBlockSize)) {
        return "hashFileBlockSize invalid";
    }
    if (hashes.firstHash < metadata) {
        return "firstHashOffset too small";
    }
    // The signed bytes must end just where the signature begins, so that nothing lies between
    // them. A file of 33,536 bytes with 256 of signature has 33,280 signed, and the signature must
    // start at 33,280.
    if (hashes.signature != 0 &&
        (hashes.signature >= size || hashes.signature != hashes.signedSize)) {
        return "signature is not at the end";
    }
    // Keeps all hashes inside the signed part, by a division because numHashes * 32 could
    // overflow. With 33,280 signed bytes and the first hash at 512, (33,280 - 512) / 32 allows
    // 1024 hashes.
    if (hashes.firstHash > end || hashes.numHashes == 0 ||
        hashes.numHashes > (end - hashes.firstHash) / kHashSize) {
        return "hashCount invalid";
    }
    return nullptr;
}

// Looks the algorithm up on the first call only. Initialization of a static is thread-safe, and a
// failed lookup stays null for the life of the process.
const CryptoHash* Algorithm() {
    static const CryptoHash* const hash = [] {
        const CryptoHash* found = nullptr;
        return CryptoHash_FromString(kAlgorithm, &found) == CryptoError::Success ? found : nullptr;
    }();
    return hash;
}

// ---- Files -------------------------------------------------------------------------------------

class LocalFile : public ToolsISOFile {
  public:
    ~LocalFile() override {
        if (isOpen_) {
            std::ignore = FileIO_Close(&file_);
        }
    }
    bool Open(const std::string& path) {
        isOpen_ = FileIO_Open(&file_, path, FIO_READ, FIO_ACT_OPEN) == FIO_SUCCESS;
        // A size of -1 makes size_ meaningless, but Open then returns false and ToolsISOFile::Open
        // drops the object.
        const int64_t size = isOpen_ ? FileIO_GetSize(file_) : -1;
        size_ = static_cast<uint64_t>(size);
        return size >= 0;
    }
    bool Read(std::span<uint8_t> data, uint64_t offset) override {
        return FileIO_Pread(file_, data.data(), data.size(), offset) == FIO_SUCCESS;
    }

  private:
    FileIODescriptor file_;
    bool isOpen_ = false;
};

class WebFile : public ToolsISOFile {
  public:
    ~WebFile() override {
        // Open can fail at the size query with the connection already made, so this goes by the
        // pointer and not by Open's result.
        if (connection_ != nullptr) {
            std::ignore = HttpIO_Close(connection_);
        }
    }
    bool Open(const std::string& url) {
        constexpr int kRetries = 4;
        constexpr int kTimeoutMs = 15'000;
        url_ = url;
        return HttpIO_Init() &&
               HttpIO_Open(url, kRetries, kTimeoutMs, nullptr, {}, &connection_) == HTTP_SUCCESS &&
               HttpIO_GetSize(connection_, url, &size_) == HTTP_SUCCESS;
    }
    bool Read(std::span<uint8_t> data, uint64_t offset) override {
        // An empty file is read with no bytes, which succeeds without asking the server.
        return data.empty() || HttpIO_Read(connection_, url_, offset, data.data(), data.size(),
                                           nullptr, nullptr) == HTTP_SUCCESS;
    }

  private:
    std::string url_;
    HttpIOConnection* connection_ = nullptr;
};

// The name of a file that belongs to the image.
std::string Companion(const std::string& image, const char* extension) {
    constexpr std::string_view kImage = ".iso";
    // In a URL something may follow the image's name: one that ends in "tools.iso?v=2" becomes
    // "tools.iso.sha?v=2". Local names, and URLs without a lower-case ".iso", get the ending at
    // their very end.
    const size_t at = ToolsISO_IsURL(image) ? image.find(kImage) : std::string::npos;
    return at == std::string::npos ? image + extension
                                   : std::string(image).insert(at + kImage.size(), extension);
}

bool IsUnprotected(const std::string& image) { return StrUtil_StartsWithNoCase(image, "http://"); }

// ---- For drives --------------------------------------------------------------------------------

class Verifier : public ToolsISOVerifier {
  public:
    explicit Verifier(std::unique_ptr<ToolsISOHashData> hashes) : hashes_(std::move(hashes)) {}

    bool Open(const std::string& name, uint64_t size) {
        size_ = size;
        image_ = ToolsISOFile::Open(name);
        return image_ != nullptr;
    }

    // Below a sector for small blocks, because Verify refuses data that crosses into the next
    // block. For blocks of 4096 bytes it stays at 2048, and Verify completes the block itself.
    uint32_t BlockSize() const override {
        return hashes_ == nullptr ? kSectorSize : std::min(hashes_->blockSize, kSectorSize);
    }
    // Hashes may cover more than a sector: the rest of the block is read again.
    bool Verify(uint64_t offset, std::span<const uint8_t> data) override {
        // ToolsISO_LoadHashFile lets this happen only when hashes are optional and the image
        // doesn't come over plain HTTP.
        if (hashes_ == nullptr) {
            return true;
        }
        // With blocks of 4096 bytes, 2048 bytes at offset 6144 give `within` 2048 and `start`
        // 4096: they are the second half of the block that has to be hashed.
        const uint64_t within = offset % hashes_->blockSize;
        const uint64_t start = offset - within;
        if (start >= size_ || data.size() > hashes_->blockSize - within) {
            return false;
        }
        std::array<uint8_t, kMaxBlockSize> block;
        // The image's last block may be short, and its hash covers only the bytes that exist. The
        // check of `start` above keeps the subtraction from wrapping.
        const size_t length = std::min<uint64_t>(hashes_->blockSize, size_ - start);
        if (within == 0 && data.size() == length) {
            return ToolsISO_VerifyData(*hashes_, start, data);
        }
        // The hash speaks for the bytes read here, so the caller's must equal them as well.
        // Without the comparison, data that differs from this second read would pass.
        return within + data.size() <= length &&
               image_->Read(std::span(block).first(length), start) &&
               std::ranges::equal(data, std::span(block).subspan(within, data.size())) &&
               ToolsISO_VerifyData(*hashes_, start, std::span(block).first(length));
    }

  private:
    const std::unique_ptr<ToolsISOHashData> hashes_;  // null: there are none
    // An opening of its own, to read again the blocks of which Verify gets only a part.
    std::unique_ptr<ToolsISOFile> image_;
    uint64_t size_ = 0;
};

}  // namespace

bool ToolsISO_IsURL(const std::string& name) {
    return StrUtil_StartsWithNoCase(name, "http://") || StrUtil_StartsWithNoCase(name, "https://");
}

std::unique_ptr<ToolsISOFile> ToolsISOFile::Open(const std::string& name) {
    // Generic, so that one body serves both classes. When their Open fails, the object goes out of
    // scope here and its destructor closes what it had opened.
    const auto open = [&](auto file) -> std::unique_ptr<ToolsISOFile> {
        if (!file->Open(name)) {
            Log("ToolsISO: open of %s failed\n", name.c_str());
            return nullptr;
        }
        return file;
    };
    return ToolsISO_IsURL(name) ? open(std::make_unique<WebFile>())
                                : open(std::make_unique<LocalFile>());
}

bool ToolsISO_ReadFile(const std::string& name, std::vector<uint8_t>* bytes) {
    const std::unique_ptr<ToolsISOFile> file = ToolsISOFile::Open(name);
    // The limit comes before the resize, so that a huge size told by a server doesn't become an
    // allocation.
    if (file == nullptr || file->Size() > kMaxFileSize) {
        return false;
    }
    bytes->resize(file->Size());
    // A failed read leaves `*bytes` resized but without valid content; callers may use it only
    // after true.
    if (file->Read(*bytes, 0)) {
        return true;
    }
    Log("ToolsISO: read of %s failed\n", name.c_str());
    return false;
}

std::unique_ptr<ToolsISOHashData> ToolsISO_ParseHashData(std::vector<uint8_t> bytes) {
    // At least one hash must follow the header, and FindFault relies on the header being complete.
    if (bytes.size() <= kHeaderSize) {
        Log("ToolsISO: Error hashDataSize is too small.\n");
        return nullptr;
    }
    const uint8_t* const header = bytes.data();
    const uint64_t size = bytes.size();
    const auto signatureSize = LoadLittleEndian<uint64_t>(header + 88);
    // A signature size above the file's would wrap the subtraction. Capped, it leaves no signed
    // bytes, and FindFault refuses the file.
    auto hashes = std::make_unique<ToolsISOHashData>(
        ToolsISOHashData{.bytes = {},
                         .blockSize = LoadLittleEndian<uint32_t>(header + 44),
                         .firstHash = LoadLittleEndian<uint64_t>(header + 64),
                         .numHashes = LoadLittleEndian<uint64_t>(header + 72),
                         .signature = LoadLittleEndian<uint64_t>(header + 80),
                         .signedSize = size - std::min(size, signatureSize)});
    // Has to come before FindFault, which reads the header from `hashes->bytes`.
    hashes->bytes = std::move(bytes);
    if (const char* const fault = FindFault(*hashes)) {
        Log("ToolsISO: Error %s.\n", fault);
        return nullptr;
    }
    return hashes;
}

bool ToolsISO_LoadHashFile(const std::string& image, uint64_t size, ToolsISOHashes need,
                           const ZlkSignTrust& trust, std::unique_ptr<ToolsISOHashData>* hashes) {
    *hashes = nullptr;
    std::vector<uint8_t> bytes;
    if (!ToolsISO_ReadFile(Companion(image, ".sha"), &bytes)) {
        // True with null `*hashes` tells the caller to go on without checks. A hash file that is
        // there but has a fault, or lacks a good signature, fails even when hashes are optional.
        const bool isOptional = need == ToolsISOHashes::Optional && !IsUnprotected(image);
        Log("ToolsISO: Unable to read hash file %s.sha%s.\n", image.c_str(),
            isOptional ? ", ignoring" : "");
        return isOptional;
    }
    // A hash takes 32 bytes for a block of at least 512, so the file should be far smaller than
    // its image.
    if (bytes.size() >= size) {
        Log("ToolsISO: Hash file '%s.sha' too big (%zu bytes).\n", image.c_str(), bytes.size());
        return false;
    }
    // Parsing comes before the signature check because the header tells where the signature is and
    // how much it covers. Until that check has passed, nothing parsed reaches the caller.
    auto parsed = ToolsISO_ParseHashData(std::move(bytes));
    if (parsed == nullptr) {
        return false;
    }
    std::vector<uint8_t> signature;
    // FindFault has made sure that this offset is in the file and equals signedSize, so the copy
    // is just the unsigned rest.
    if (parsed->signature != 0) {
        signature.assign(parsed->bytes.begin() + static_cast<ptrdiff_t>(parsed->signature),
                         parsed->bytes.end());
    } else if (!ToolsISO_ReadFile(Companion(image, ".sig"), &signature)) {
        Log("ToolsISO: Unable to read signature file '%s.sig'.\n", image.c_str());
        return false;
    }
    std::string error;
    if (!ZlkSign_VerifyData(signature, parsed->Signed(), trust, &error)) {
        Log("ToolsISO: Signature verification failed for '%s': %s\n", image.c_str(), error.c_str());
        return false;
    }
    *hashes = std::move(parsed);
    return true;
}

bool ToolsISO_VerifyData(const ToolsISOHashData& hashes, uint64_t offset,
                         std::span<const uint8_t> data) {
    if (offset % hashes.blockSize != 0) {
        Log("ToolsISO: Error offset %lu is not aligned to blockSize %u.\n", offset,
            hashes.blockSize);
        return false;
    }
    const std::unique_ptr<CryptoHashState> state = CryptoHash_Begin(Algorithm());
    if (state == nullptr) {
        return false;
    }
    // Hash number `block` belongs to the block at `block * blockSize`: for blocks of 2048 bytes,
    // offset 6144 starts with number 3, whose hash is 96 bytes behind the first. Empty data at an
    // aligned offset passes.
    for (uint64_t block = offset / hashes.blockSize; !data.empty(); block++) {
        // Also keeps `expected` below within the file's bytes, since FindFault has checked
        // numHashes against their length.
        if (block >= hashes.numHashes) {
            Log("ToolsISO: Error %zu bytes of unsigned data.\n", data.size());
            return false;
        }
        // Only the image's last block can be shorter and still match; part of any other gives a
        // different digest.
        const size_t length = std::min<size_t>(data.size(), hashes.blockSize);
        std::array<uint8_t, kHashSize> digest;
        const uint8_t* const expected = hashes.bytes.data() + hashes.firstHash + block * kHashSize;
        if (CryptoHash_ComputeNext(state.get(), data.first(length), digest) !=
                CryptoError::Success ||
            memcmp(digest.data(), expected, kHashSize) != 0) {
            Log("ToolsISO: Error hash mismatch at offset 0x%lx!\n", block * hashes.blockSize);
            return false;
        }
        data = data.subspan(length);
    }
    return true;
}

std::unique_ptr<ToolsISOVerifier> ToolsISO_CreateVerifier(const std::string& image, uint64_t size,
                                                          ToolsISOSignature signature) {
    const ToolsISOHashes need = signature == ToolsISOSignature::Validate ? ToolsISOHashes::Required
                                                                         : ToolsISOHashes::Optional;
    std::unique_ptr<ToolsISOHashData> hashes;
    // Uses the default paths of ZlkSignTrust. Null is returned for bad hashes as well as for an
    // image that can't be opened afterwards.
    if (!ToolsISO_LoadHashFile(image, size, need, {}, &hashes)) {
        return nullptr;
    }
    auto verifier = std::make_unique<Verifier>(std::move(hashes));
    return verifier->Open(image, size) ? std::move(verifier) : nullptr;
}

// ---- For everybody else ------------------------------------------------------------------------

ToolsISOReader::Result ToolsISOReader::Open(const std::string& name, ToolsISOHashes need,
                                            const ZlkSignTrust& trust,
                                            std::unique_ptr<ToolsISOReader>* reader) {
    auto opened = std::make_unique<ToolsISOReader>();
    // The image is opened first because ToolsISO_LoadHashFile compares its size with the hash
    // file's. `*reader` is set only on success.
    opened->file_ = ToolsISOFile::Open(name);
    if (opened->file_ == nullptr) {
        return Result::Inaccessible;
    }
    if (!ToolsISO_LoadHashFile(name, opened->Size(), need, trust, &opened->hashes_)) {
        return Result::BadSignature;
    }
    *reader = std::move(opened);
    return Result::Success;
}

bool ToolsISOReader::Read(std::span<uint8_t> data, uint64_t offset) {
    // Subtracting, after the offset is known to be within the image, avoids the overflow that
    // `offset + data.size()` could have.
    if (offset > Size() || data.size() > Size() - offset) {
        return false;
    }
    if (hashes_ == nullptr) {
        return file_->Read(data, offset);
    }
    const uint64_t block = hashes_->blockSize;
    const uint64_t first = offset / block * block;
    // Rounds out to whole blocks, but not past the image. With blocks of 2048 bytes and an image
    // of 5000, 100 bytes at 4500 need 4096 to 5000, and the copy starts 404 bytes into them.
    const uint64_t end = std::min((offset + data.size() + block - 1) / block * block, Size());
    if (first == offset && end == offset + data.size()) {
        // Whole blocks go straight into the caller's buffer, which therefore holds unverified
        // bytes when this returns false.
        return file_->Read(data, offset) && ToolsISO_VerifyData(*hashes_, offset, data);
    }
    std::vector<uint8_t> whole(end - first);
    if (!file_->Read(whole, first) || !ToolsISO_VerifyData(*hashes_, first, whole)) {
        return false;
    }
    memcpy(data.data(), whole.data() + (offset - first), data.size());
    return true;
}

ToolsISOReader::Result ToolsISO_OpenFiles(const std::string& image, ToolsISOHashes need,
                                          uint32_t extensions,
                                          std::unique_ptr<Iso9660Reader>* reader) {
    std::unique_ptr<ToolsISOReader> blocks;
    const ToolsISOReader::Result result = ToolsISOReader::Open(image, need, {}, &blocks);
    if (result != ToolsISOReader::Result::Success) {
        return result;
    }
    // Neither lambda captures anything; the ToolsISOReader travels as the context, so each block
    // of the file system is verified on its way through Read.
    const auto read = [](void* context, void* buffer, size_t length, uint64_t offset) {
        return static_cast<ToolsISOReader*>(context)->Read({static_cast<uint8_t*>(buffer), length},
                                                           offset);
    };
    const auto close = [](void* context) {
        delete static_cast<ToolsISOReader*>(context);
        return true;
    };
    // On failure `blocks` still owns the context and deletes it, so `close` must not have run by
    // then.
    if (Iso9660_Open(read, close, blocks.get(), extensions, reader) != ISO9660_SUCCESS) {
        return ToolsISOReader::Result::Inaccessible;
    }
    // From here `close` deletes the object; keeping it in `blocks` as well would free it twice.
    static_cast<void>(blocks.release());  // the reader's
    return result;
}

bool ToolsISO_IsReachable(const std::string& url) {
    constexpr int kTimeoutMs = 15'000;
    // The poll loop may meet the connection on its own thread.
    const std::unique_ptr<MXUserRecLock> lock(MXUser_CreateRecLock("toolsImageLock", 0xf0006000));
    HttpIOConnection* connection = nullptr;
    uint64_t size = 0;
    if (!HttpIO_Init() ||
        HttpIO_Open(url, 1, kTimeoutMs, lock.get(), {}, &connection) != HTTP_SUCCESS) {
        return false;
    }
    const HttpError error = HttpIO_GetSize(connection, url, &size);
    // Closed while `lock` still exists, as the connection was opened with it. The size itself is
    // of no interest, only whether it could be had.
    std::ignore = HttpIO_Close(connection);
    return error == HTTP_SUCCESS;
}
