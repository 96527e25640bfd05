#include "lib/toolsversion/toolsImage.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <tuple>

#include "lib/cdromlib/toolsISO.h"
#include "lib/crypto/cryptoHash.h"
#include "lib/file/fileIO.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"

namespace {

constexpr char kMagic[32] = "A Zorvan External Hashdata File";
constexpr char kAlgorithm[8] = "SHA-256";
constexpr uint32_t kHeaderSize = 512;
constexpr uint32_t kHashSize = 32;
constexpr uint32_t kMaxBlockSize = 4096;
constexpr uint32_t kSectorSize = 2048;
constexpr int64_t kMaxFileSize = 256 << 20;

// The first rule that the file breaks, or null.
const char* FindFault(const ToolsISOHashData& hashes) {
    const uint8_t* const header = hashes.bytes.data();
    const uint64_t size = hashes.bytes.size();
    const auto metadata = LoadLittleEndian<uint32_t>(header + 32);
    const auto ownBlock = LoadLittleEndian<uint32_t>(header + 52);
    const uint64_t end = hashes.signature != 0 ? hashes.signature : size;
    if (memcmp(header, kMagic, sizeof kMagic) != 0) {
        return "invalid magic string";
    }
    if (metadata < kHeaderSize || metadata > size) {
        return "invalid metadata length";
    }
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
    if (hashes.signature != 0 &&
        (hashes.signature >= size ||
         LoadLittleEndian<uint64_t>(header + 88) != size - hashes.signature)) {
        return "signature is not at the end";
    }
    if (hashes.firstHash > end || hashes.numHashes == 0 ||
        hashes.numHashes > (end - hashes.firstHash) / kHashSize) {
        return "hashCount invalid";
    }
    return nullptr;
}

const CryptoHash* Algorithm() {
    static const CryptoHash* const hash = [] {
        const CryptoHash* found = nullptr;
        return CryptoHash_FromString(kAlgorithm, &found) == CryptoError::Success ? found : nullptr;
    }();
    return hash;
}

class Verifier : public ToolsISOVerifier {
  public:
    explicit Verifier(std::unique_ptr<ToolsISOHashData> hashes) : hashes_(std::move(hashes)) {}
    ~Verifier() override {
        if (isOpen_) {
            std::ignore = FileIO_Close(&image_);
        }
    }

    bool Open(const std::string& path, uint64_t size) {
        size_ = size;
        isOpen_ = FileIO_Open(&image_, path, FIO_READ, FIO_ACT_OPEN) == FIO_SUCCESS;
        return isOpen_;
    }

    uint32_t BlockSize() const override {
        return hashes_ == nullptr ? kSectorSize : std::min(hashes_->blockSize, kSectorSize);
    }
    // Hashes may cover more than a sector: the rest of the block is read again.
    bool Verify(uint64_t offset, std::span<const uint8_t> data) override {
        if (hashes_ == nullptr) {
            return true;
        }
        const uint64_t within = offset % hashes_->blockSize;
        const uint64_t start = offset - within;
        if (start >= size_ || data.size() > hashes_->blockSize - within) {
            return false;
        }
        std::array<uint8_t, kMaxBlockSize> block;
        const size_t length = std::min<uint64_t>(hashes_->blockSize, size_ - start);
        if (within == 0 && data.size() == length) {
            return ToolsISO_VerifyData(*hashes_, start, data);
        }
        return within + data.size() <= length &&
               FileIO_Pread(image_, block.data(), length, start) == FIO_SUCCESS &&
               std::ranges::equal(data, std::span(block).subspan(within, data.size())) &&
               ToolsISO_VerifyData(*hashes_, start, std::span(block).first(length));
    }

  private:
    const std::unique_ptr<ToolsISOHashData> hashes_;  // null: there are none
    FileIODescriptor image_;
    bool isOpen_ = false;
    uint64_t size_ = 0;
};

}  // namespace

bool ToolsISO_ReadFile(const std::string& path, std::vector<uint8_t>* bytes) {
    FileIODescriptor file;
    if (FileIO_Open(&file, path, FIO_READ, FIO_ACT_OPEN) != FIO_SUCCESS) {
        return false;
    }
    const int64_t size = FileIO_GetSize(file);
    bool ok = size >= 0 && size <= kMaxFileSize;
    if (ok) {
        bytes->resize(static_cast<size_t>(size));
        ok = FileIO_Pread(file, bytes->data(), bytes->size(), 0) == FIO_SUCCESS;
    }
    if (!ok) {
        Log("ToolsISO: read of %s failed\n", path.c_str());
    }
    return FileIO_Close(&file) == FIO_SUCCESS && ok;
}

std::unique_ptr<ToolsISOHashData> ToolsISO_ParseHashData(std::vector<uint8_t> bytes) {
    if (bytes.size() <= kHeaderSize) {
        Log("ToolsISO: Error hashDataSize is too small.\n");
        return nullptr;
    }
    const uint8_t* const header = bytes.data();
    auto hashes = std::make_unique<ToolsISOHashData>(
        ToolsISOHashData{.bytes = {},
                         .blockSize = LoadLittleEndian<uint32_t>(header + 44),
                         .firstHash = LoadLittleEndian<uint64_t>(header + 64),
                         .numHashes = LoadLittleEndian<uint64_t>(header + 72),
                         .signature = LoadLittleEndian<uint64_t>(header + 80)});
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
    if (!ToolsISO_ReadFile(image + ".sha", &bytes)) {
        const bool isOptional = need == ToolsISOHashes::Optional;
        Log("ToolsISO: Unable to read hash file %s.sha%s.\n", image.c_str(),
            isOptional ? ", ignoring" : "");
        return isOptional;
    }
    if (bytes.size() >= size) {
        Log("ToolsISO: Hash file '%s.sha' too big (%zu bytes).\n", image.c_str(), bytes.size());
        return false;
    }
    auto parsed = ToolsISO_ParseHashData(std::move(bytes));
    if (parsed == nullptr) {
        return false;
    }
    std::vector<uint8_t> signature;
    if (parsed->signature != 0) {
        signature.assign(parsed->bytes.begin() + static_cast<ptrdiff_t>(parsed->signature),
                         parsed->bytes.end());
    } else if (!ToolsISO_ReadFile(image + ".sig", &signature)) {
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
    for (uint64_t block = offset / hashes.blockSize; !data.empty(); block++) {
        if (block >= hashes.numHashes) {
            Log("ToolsISO: Error %zu bytes of unsigned data.\n", data.size());
            return false;
        }
        const size_t length = std::min<size_t>(data.size(), hashes.blockSize);
        std::array<uint8_t, kHashSize> digest;
        const uint8_t* const expected = hashes.bytes.data() + hashes.firstHash + block * kHashSize;
        if (CryptoHash_Compute(Algorithm(), data.first(length), digest) != CryptoError::Success ||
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
    if (!ToolsISO_LoadHashFile(image, size, need, {}, &hashes)) {
        return nullptr;
    }
    auto verifier = std::make_unique<Verifier>(std::move(hashes));
    return verifier->Open(image, size) ? std::move(verifier) : nullptr;
}
