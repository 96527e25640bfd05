#include "lib/authenticode/authVerify.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstring>

#include "lib/crypto/cryptoHash.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/ssl/openssl.h"

// PE/COFF headers. Offsets are relative to the PE signature, whose own offset in the image is the
// 32-bit number at 60.
//
//     offset  size
//          0     4  "PE", two zero bytes
//          6     2  number of sections
//         20     2  size of the optional header, which begins at 24
//         24     2  its kind: 0x10B PE32, 0x20B PE32+
//         84     4  size of all headers
//         88     4  checksum
//        116     4  number of data directories (PE32+: 132)
//        152     8  directory 4, the certificate table: offset in the image, size (PE32+: 168)
//
// A section header has 40 bytes: size of the data at 16, its offset in the image at 20.
//
// A certificate table entry has its length with this header (4 bytes), a revision (2), a type (2)
// and data. Entries begin at multiples of 8.

struct AuthenticodeHashParams {
    const char* name;  // for CryptoHash_FromString
    EFIGuid guid;
    std::span<const uint8_t> objectId;  // DER value
};

struct AuthenticodeImage {
    AuthenticodeReadFn read;
    uint64_t size;
    void* userData;
    uint32_t peOffset;
    std::array<uint8_t, 264> headers;  // from peOffset
    size_t securityDirectory;          // in `headers`; 0 for none
};

namespace {

constexpr size_t kChecksum = 88;
constexpr size_t kSectionHeaderSize = 40;
constexpr size_t kEntryHeaderSize = 8;
constexpr size_t kGuidEntryHeaderSize = 24;
constexpr size_t kLargestEntry = 1 << 20;
constexpr size_t kChunk = 2 << 20;

constexpr uint16_t kPkcsSignedData = 2;
constexpr uint16_t kUefiGuid = 0x0EF1;
constexpr EFIGuid kPkcs7Guid = {
    0x4aafd29d, 0x68df, 0x49ee, {0x8a, 0xa9, 0x34, 0x7d, 0x37, 0x56, 0x65, 0xa7}};

constexpr uint8_t kSha1Id[] = {0x2B, 0x0E, 0x03, 0x02, 0x1A};
constexpr uint8_t kSha256Id[] = {0x60, 0x86, 0x48, 0x01, 0x65, 0x03, 0x04, 0x02, 0x01};

// Numbers are little-endian, as the processor's.
template <typename Number>
Number Get(const uint8_t* bytes) {
    Number value;
    memcpy(&value, bytes, sizeof value);
    return value;
}

bool Read(const AuthenticodeImage* image, uint64_t offset, void* buffer, size_t size) {
    return size <= image->size && offset <= image->size - size &&
           image->read(image->userData, offset, buffer, size);
}

struct CertificateTable {
    uint32_t offset = 0;
    uint32_t size = 0;
};

CertificateTable TableOf(const AuthenticodeImage* image) {
    if (image->securityDirectory == 0) {
        return {};
    }
    const uint8_t* entry = &image->headers[image->securityDirectory];
    return {Get<uint32_t>(entry), Get<uint32_t>(entry + 4)};
}

// The running hash of parts of an image. Once a part fails, the hash has failed.
class ImageHash {
  public:
    ImageHash(const AuthenticodeImage* image, const CryptoHash* hash)
        : image_(image), state_(CryptoHash_Begin(hash)) {}

    // A part of no size may begin anywhere, as sections without data do.
    void Add(uint64_t begin, uint64_t size) {
        if (size == 0) {
            return;
        }
        if (size > image_->size || begin > image_->size - size) {
            state_.reset();
        }
        buffer_.resize(std::max<size_t>(buffer_.size(), std::min<uint64_t>(size, kChunk)));
        while (state_ != nullptr && size > 0) {
            size_t part = std::min<uint64_t>(size, buffer_.size());
            if (!Read(image_, begin, buffer_.data(), part) ||
                CryptoHash_Process(state_.get(), {buffer_.data(), part}) != CryptoError::Success) {
                state_.reset();
            }
            begin += part;
            size -= part;
        }
    }

    bool Finish(std::span<uint8_t> digest) {
        return state_ != nullptr &&
               CryptoHash_End(std::move(state_), digest) == CryptoError::Success;
    }

  private:
    const AuthenticodeImage* image_;
    std::unique_ptr<CryptoHashState> state_;
    std::vector<uint8_t> buffer_;
};

}  // namespace

const AuthenticodeHashParams SHA1HashParameters = {
    "SHA-1",
    {0x826ca512, 0xcf10, 0x4ac9, {0xb1, 0x87, 0xbe, 0x01, 0x49, 0x66, 0x31, 0xbd}},
    kSha1Id};
const AuthenticodeHashParams SHA256HashParameters = {
    "SHA-256",
    {0xc1c41626, 0x504c, 0x4092, {0xac, 0xa9, 0x41, 0xf9, 0x36, 0x93, 0x43, 0x28}},
    kSha256Id};

const EFIGuid* Authenticode_HashParamsGuid(const AuthenticodeHashParams* params) {
    return &params->guid;
}

// ---- Images ----------------------------------------------------------------------------------

AuthenticodeImage* Authenticode_Open(AuthenticodeReadFn read, uint64_t imageSize, void* userData) {
    auto image = std::make_unique<AuthenticodeImage>();
    *image = {read, imageSize, userData};
    std::array<uint8_t, 64> dosHeader;
    if (!Read(image.get(), 0, dosHeader.data(), dosHeader.size())) {
        return nullptr;
    }
    if (Get<uint16_t>(&dosHeader[0]) != 0x5A4D) {
        Log("AUTHENTICODE: The image is not a Windows Portable Executable (1).\n");
        return nullptr;
    }
    image->peOffset = Get<uint32_t>(&dosHeader[60]);
    const uint8_t* headers = image->headers.data();
    if (!Read(image.get(), image->peOffset, image->headers.data(), image->headers.size())) {
        return nullptr;
    }
    if (Get<uint32_t>(headers) != 0x00004550) {
        Log("AUTHENTICODE: The image is not a Windows Portable Executable (2).\n");
        return nullptr;
    }
    uint16_t kind = Get<uint16_t>(headers + 24);
    if (kind != 0x10B && kind != 0x20B) {
        Log("AUTHENTICODE: The image architecture is not supported.\n");
        return nullptr;
    }
    size_t shift = kind == 0x10B ? 0 : 16;
    if (Get<uint32_t>(headers + 116 + shift) > 4) {
        image->securityDirectory = 152 + shift;
    }
    return image.release();
}

void Authenticode_Close(AuthenticodeImage* image) { delete image; }

bool Authenticode_HasSignatures(const AuthenticodeImage* image) { return TableOf(image).size != 0; }

std::optional<std::vector<uint8_t>> Authenticode_HashImage(const AuthenticodeImage* image,
                                                           const AuthenticodeHashParams* params) {
    const CryptoHash* hash;
    VERIFY(CryptoHash_FromString(params->name, &hash) == CryptoError::Success);
    ImageHash running(image, hash);

    // The headers, without the checksum and the certificate table's directory entry.
    const uint8_t* headers = image->headers.data();
    const uint64_t pe = image->peOffset;
    const uint32_t headersSize = Get<uint32_t>(headers + 84);
    running.Add(0, pe + kChecksum);
    uint64_t position = pe + kChecksum + 4;
    if (image->securityDirectory != 0) {
        uint64_t entry = pe + image->securityDirectory;
        running.Add(position, entry - position);
        position = entry + 8;
    }
    if (headersSize < position) {
        return std::nullopt;
    }
    running.Add(position, headersSize - position);

    // The sections, in the order of the file.
    std::vector<uint8_t> table(Get<uint16_t>(headers + 6) * kSectionHeaderSize);
    if (!Read(image, pe + 24 + Get<uint16_t>(headers + 20), table.data(), table.size())) {
        return std::nullopt;
    }
    struct Section {
        uint32_t offset;
        uint32_t size;
    };
    std::vector<Section> sections;
    for (size_t i = 0; i < table.size(); i += kSectionHeaderSize) {
        sections.push_back({Get<uint32_t>(&table[i + 20]), Get<uint32_t>(&table[i + 16])});
    }
    std::ranges::stable_sort(sections, {}, &Section::offset);
    uint64_t sum = headersSize;
    for (const Section& section : sections) {
        sum += section.size;
        if (sum > image->size) {
            return std::nullopt;  // sections that overlap could keep us busy for hours
        }
        running.Add(section.offset, section.size);
    }

    // What follows them, up to the certificate table.
    uint64_t tableSize = TableOf(image).size;
    if (sum < image->size) {
        uint64_t remaining = image->size - sum;
        if (remaining < tableSize) {
            return std::nullopt;
        }
        running.Add(sum, remaining - tableSize);
    }
    std::vector<uint8_t> digest(CryptoHash_GetOutputSize(hash));
    if (!running.Finish(digest)) {
        return std::nullopt;
    }
    return digest;
}

// ---- Signatures ------------------------------------------------------------------------------

bool Authenticode_ForEachSignature(const AuthenticodeImage* image, AuthenticodeSignatureFn each,
                                   void* userData) {
    const CertificateTable table = TableOf(image);
    std::vector<uint8_t> entry;
    uint64_t position = 0;
    while (position + kEntryHeaderSize <= table.size) {
        const uint64_t offset = table.offset + position;
        uint8_t header[kEntryHeaderSize];
        if (!Read(image, offset, header, sizeof header)) {
            return false;
        }
        uint64_t length = Get<uint32_t>(header);
        if (length < kEntryHeaderSize || length > table.size - position) {
            return false;
        }
        if (length <= kLargestEntry) {
            entry.resize(length);
            if (!Read(image, offset, entry.data(), length)) {
                return false;
            }
            size_t dataOffset = kEntryHeaderSize;
            uint16_t type = Get<uint16_t>(header + 6);
            if (type == kUefiGuid && length >= kGuidEntryHeaderSize &&
                Get<EFIGuid>(&entry[kEntryHeaderSize]) == kPkcs7Guid) {
                dataOffset = kGuidEntryHeaderSize;
            } else if (type != kPkcsSignedData) {
                return false;
            }
            if (!each(image, std::span(entry).subspan(dataOffset), userData)) {
                return false;
            }
        }
        position += (length + 7) & ~uint64_t{7};
    }
    return position == table.size;
}

// With lengths of two bytes, as all signatures of practical size have them, the first digest
// algorithm is at byte 32.
const AuthenticodeHashParams* Authenticode_HashParamsForSignature(
    std::span<const uint8_t> signature) {
    constexpr size_t kAlgorithm = 32;
    if (signature.size() < kAlgorithm || signature[1] != 0x82) {
        return nullptr;
    }
    for (const AuthenticodeHashParams* params : {&SHA1HashParameters, &SHA256HashParameters}) {
        std::span<const uint8_t> id = params->objectId;
        if (signature.size() >= kAlgorithm + id.size() &&
            std::ranges::equal(signature.subspan(kAlgorithm, id.size()), id)) {
            return params;
        }
    }
    return nullptr;
}

namespace {

// The value of the signed content, a sequence that ends with the image's digest.
std::span<const uint8_t> SignedContent(PKCS7* signature) {
    constexpr char kIndirectData[] = "1.3.6.1.4.1.311.2.1.4";
    if (OBJ_obj2nidFn(signature->type) != NID_pkcs7_signed || signature->d.sign == nullptr ||
        signature->d.sign->contents == nullptr) {
        return {};
    }
    const PKCS7* content = signature->d.sign->contents;
    char type[64];
    OBJ_obj2txtFn(type, sizeof type, content->type, 1);
    if (strcmp(type, kIndirectData) != 0 || content->d.other == nullptr ||
        content->d.other->type != V_ASN1_SEQUENCE) {
        return {};
    }
    const ASN1_STRING* sequence = content->d.other->value.sequence;
    const unsigned char* value = ASN1_STRING_dataFn(const_cast<ASN1_STRING*>(sequence));
    long length;
    int tag;
    int tagClass;
    // The error bit is 0x80; 0x01 is set for indefinite lengths.
    int form = ASN1_get_objectFn(&value, &length, &tag, &tagClass, ASN1_STRING_lengthFn(sequence));
    if ((form & 0x81) != 0) {
        return {};
    }
    return {value, static_cast<size_t>(length)};
}

// Whether the signature of `content` leads to this certificate.
bool VerifyAgainst(PKCS7* signature, std::span<const uint8_t> content,
                   std::span<const uint8_t> certificate) {
    const unsigned char* der = certificate.data();
    X509* trusted = d2i_X509Fn(nullptr, &der, static_cast<long>(certificate.size()));
    X509_STORE* store = X509_STORE_newFn();
    BIO* stream = BIO_new_mem_bufFn(content.data(), static_cast<int>(content.size()));
    bool verified = false;
    if (trusted != nullptr && store != nullptr && stream != nullptr &&
        X509_STORE_add_certFn(store, trusted) == 1) {
        // The certificate needn't be a root, and dates don't count.
        X509_STORE_set_flagsFn(store, X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_NO_CHECK_TIME);
        X509_STORE_set_purposeFn(store, X509_PURPOSE_ANY);
        // PKCS7_verify leaks memory when a digest algorithm is unknown, which the guest could
        // repeat.
        BIO* digests = PKCS7_dataInitFn(signature, nullptr);
        verified = digests != nullptr &&
                   PKCS7_verifyFn(signature, nullptr, store, stream, nullptr, PKCS7_BINARY) == 1;
        BIO_free_allFn(digests);
    }
    BIO_freeFn(stream);
    X509_STORE_freeFn(store);
    X509_freeFn(trusted);
    return verified;
}

}  // namespace

bool Authenticode_VerifySignature(std::span<const uint8_t> signature,
                                  std::optional<std::span<const uint8_t>> certificate,
                                  std::span<const uint8_t> digest) {
    if (signature.empty() || digest.empty() || signature.size() > INT_MAX ||
        (certificate && certificate->size() > INT_MAX)) {
        return false;
    }
    const unsigned char* der = signature.data();
    PKCS7* decoded = d2i_PKCS7Fn(nullptr, &der, static_cast<long>(signature.size()));
    if (decoded == nullptr) {
        ERR_clear_errorFn();
        return false;
    }
    std::span<const uint8_t> content = SignedContent(decoded);
    bool verified = content.size() >= digest.size() &&
                    std::ranges::equal(content.last(digest.size()), digest) &&
                    (!certificate || VerifyAgainst(decoded, content, *certificate));
    PKCS7_freeFn(decoded);
    ERR_clear_errorFn();
    return verified;
}
