// Data keys: sectors, records and sealed buffers.
#include "lib/crypto/cryptoDataKey.h"

#include <endian.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/crypto/cryptoRandom.h"

// The vector has at least kBlockSize bytes, which both ways of making a data key ensure. Create
// may store a longer one, of which CryptoDataKey_CryptSector uses the first 16 bytes.
struct CryptoDataKey {
    std::unique_ptr<CryptoKey> key;
    SecretBytes iv;
};

namespace {

constexpr size_t kBlockSize = 16;  // of every symmetric cipher
constexpr size_t kMacSize = 20;

using Block = std::array<uint8_t, kBlockSize>;

size_t Padding(size_t payloadLength) {
    // The outer remainder turns a full block of padding into none: 33 bytes give 16 - 1 = 15,
    // while 32 give 16 % 16 = 0.
    return (kBlockSize - payloadLength % kBlockSize) % kBlockSize;
}

// A record's parts.
struct Record {
    std::span<uint8_t> text;  // payload and padding
    std::span<uint8_t> iv;
    std::span<uint8_t> mac;
    std::span<uint8_t> authenticated;  // text and iv

    // Needs at least 36 bytes, or the subtraction wraps; callers check with HasRecordSize first.
    // The members must stay declared in this order, because iv is placed by the size of text. With
    // a payload of 33 the whole is 84 bytes: text 0 to 47, iv 48 to 63, mac 64 to 83.
    Record(std::span<uint8_t> whole)
        : text(whole.first(whole.size() - kBlockSize - kMacSize)),
          iv(whole.subspan(text.size(), kBlockSize)),
          mac(whole.last(kMacSize)),
          authenticated(whole.first(whole.size() - kMacSize)) {}
};

// False when the record is too short or the payload doesn't fit it.
bool HasRecordSize(const CryptoDataKey* dataKey, std::span<const uint8_t> record,
                   size_t payloadLength) {
    // The first comparison keeps the subtraction from wrapping when the payload is longer than the
    // record.
    return payloadLength <= record.size() &&
           record.size() - payloadLength == CryptoDataKey_GetRecordOverhead(dataKey, payloadLength);
}

// Both writing and reading a record compute the MAC here, so the two can't drift apart. The order
// of the pieces and the width of the number are part of the stored format: changing either makes
// existing records fail.
CryptoError Authenticate(const CryptoDataKey* dataKey, uint64_t recordNumber, const Record& record,
                         std::span<const uint8_t> extra, std::span<uint8_t> mac) {
    uint8_t number[8];
    for (size_t i = 0; i < sizeof number; i++) {
        // The multiplication binds tighter than the shift, so byte i holds bits 8 * i and up.
        // Record 258 becomes 02 01 and six zeros, whatever the byte order of the machine.
        number[i] = static_cast<uint8_t>(recordNumber >> 8 * i);
    }
    const std::span<const uint8_t> pieces[] = {number, record.authenticated, extra};
    return CryptoKeyedHash_ComputeIov(CryptoKeyedHash_HMAC_SHA_1,
                                      CryptoKey_GetKeyData(dataKey->key.get()), pieces, mac);
}

}  // namespace

std::shared_ptr<CryptoDataKey> CryptoDataKey_Create(const CryptoKey* key,
                                                    std::span<const uint8_t> iv) {
    if (CryptoCipher_GetType(CryptoKey_GetCipher(key)) != CryptoCipherType::Symmetric ||
        iv.size() < kBlockSize) {
        return nullptr;
    }
    // With a clone, the data key doesn't depend on how long the caller's key lives.
    std::unique_ptr<CryptoKey> clone = CryptoKey_Clone(key);
    return clone == nullptr ? nullptr
                            : std::shared_ptr<CryptoDataKey>(new CryptoDataKey{
                                  std::move(clone), SecretBytes(iv.begin(), iv.end())});
}

CryptoError CryptoDataKey_Generate(const CryptoCipher* cipher,
                                   std::shared_ptr<CryptoDataKey>* dataKey) {
    // Clearing first means that every failure below leaves the caller with null and not with an
    // earlier data key.
    dataKey->reset();
    // Must come before the vector is allocated, as the block size of an asymmetric cipher is
    // SIZE_MAX.
    if (CryptoCipher_GetType(cipher) != CryptoCipherType::Symmetric) {
        return CryptoError::Failed;
    }
    std::unique_ptr<CryptoKey> key;
    SecretBytes iv(CryptoCipher_GetBlockSize(cipher));
    CryptoError error = CryptoKey_Generate(cipher, &key);
    if (error == CryptoError::Success) {
        error = CryptoRandom_GetBytes(iv);
    }
    if (error == CryptoError::Success) {
        dataKey->reset(new CryptoDataKey{std::move(key), std::move(iv)});
    }
    return error;
}

const CryptoKey* CryptoDataKey_GetKey(const CryptoDataKey* dataKey) { return dataKey->key.get(); }
std::span<const uint8_t> CryptoDataKey_GetIV(const CryptoDataKey* dataKey) { return dataKey->iv; }
const CryptoCipher* CryptoDataKey_GetCipher(const CryptoDataKey* dataKey) {
    return CryptoKey_GetCipher(dataKey->key.get());
}

CryptoError CryptoDataKey_CryptSector(CryptoDirection direction, const CryptoDataKey* dataKey,
                                      uint64_t sector, const uint8_t* input, uint8_t* output) {
    const CryptoKey* key = dataKey->key.get();
    const bool encrypt = direction == CryptoDirection::Encrypt;
    Block vector = {};
    if (CryptoCipher_IsXTS(CryptoKey_GetCipher(key))) {
        // The tweak is the sector number in little-endian order and eight zero bytes: sector 0xff
        // gives ff and fifteen zeros. The data key's own vector plays no part here.
        const uint64_t number = htole64(sector);
        memcpy(vector.data(), &number, sizeof number);
        return (encrypt ? CryptoKey_XTSEncrypt : CryptoKey_XTSDecrypt)(key, vector, input, output,
                                                                       CRYPTO_SECTOR_SIZE);
    }
    uint64_t head;
    memcpy(vector.data(), dataKey->iv.data(), kBlockSize);
    memcpy(&head, vector.data(), sizeof head);
    // Big-endian, unlike the tweak above: sector 1 changes the last of the eight bytes, so a
    // vector starting f0 to f7 then ends that half in f6. This order decides what is on disk and
    // can't change.
    head ^= htobe64(sector);
    memcpy(vector.data(), &head, sizeof head);
    // The vector is encrypted in both directions, since decryption needs the very vector that
    // encryption used. Only the CBC step below follows the direction.
    CryptoError error = CryptoKey_ECBEncrypt(key, vector.data(), vector.data(), kBlockSize);
    if (error == CryptoError::Success) {
        error = (encrypt ? CryptoKey_CBCEncrypt : CryptoKey_CBCDecrypt)(key, vector, input, output,
                                                                        CRYPTO_SECTOR_SIZE);
    }
    explicit_bzero(vector.data(), vector.size());
    return error;
}

size_t CryptoDataKey_GetRecordOverhead(const CryptoDataKey*, size_t payloadLength) {
    return kBlockSize + Padding(payloadLength) + kMacSize;
}

size_t CryptoDataKey_GetMaxRecordOverhead(const CryptoDataKey* dataKey) {
    // One byte of payload needs 15 bytes of padding, the most there can be: 16 + 15 + 20 = 51.
    return CryptoDataKey_GetRecordOverhead(dataKey, 1);
}

CryptoError CryptoDataKey_EncryptRecord(const CryptoDataKey* dataKey, uint64_t recordNumber,
                                        std::span<uint8_t> record, size_t payloadLength,
                                        std::span<const uint8_t> extra) {
    if (!HasRecordSize(dataKey, record, payloadLength)) {
        return CryptoError::BufferSize;
    }
    const Record parts(record);
    // CryptoDataKey_DecryptRecord refuses a record whose padding isn't zero, so whatever the
    // caller left behind the payload has to go before encryption.
    std::ranges::fill(parts.text.subspan(payloadLength), 0);
    CryptoError error = CryptoRandom_GetBytes(parts.iv);
    if (error == CryptoError::Success) {
        error = CryptoKey_CBCEncrypt(dataKey->key.get(), parts.iv, parts.text.data(),
                                     parts.text.data(), parts.text.size());
    }
    // The MAC covers the encrypted text and the vector, so it can only be computed once both are
    // in place.
    return error == CryptoError::Success
               ? Authenticate(dataKey, recordNumber, parts, extra, parts.mac)
               : error;
}

CryptoError CryptoDataKey_DecryptRecord(const CryptoDataKey* dataKey, uint64_t recordNumber,
                                        std::span<uint8_t> record, size_t payloadLength,
                                        std::span<const uint8_t> extra) {
    if (!HasRecordSize(dataKey, record, payloadLength)) {
        return CryptoError::BufferSize;
    }
    const Record parts(record);
    uint8_t mac[kMacSize];
    // Checked before anything is decrypted, so a record that fails here is left as it was.
    CryptoError error = Authenticate(dataKey, recordNumber, parts, extra, mac);
    if (error == CryptoError::Success && !CryptoKeyedHash_Equal(mac, parts.mac)) {
        error = CryptoError::Failed;
    }
    explicit_bzero(mac, sizeof mac);
    if (error == CryptoError::Success) {
        error = CryptoKey_CBCDecrypt(dataKey->key.get(), parts.iv, parts.text.data(),
                                     parts.text.data(), parts.text.size());
    }
    // The MAC doesn't cover payloadLength, and lengths from 1 to 16 all make records of 52 bytes.
    // A record written with 16 and read with 15 passes the MAC, and is refused here if its last
    // byte isn't zero.
    if (error == CryptoError::Success &&
        std::ranges::any_of(parts.text.subspan(payloadLength), [](uint8_t b) { return b != 0; })) {
        // The text has been decrypted in place by now, so it is wiped to keep it from the caller.
        // Unlike after a failed MAC, the record is lost.
        explicit_bzero(parts.text.data(), parts.text.size());
        error = CryptoError::Failed;
    }
    return error;
}

// Everything is made in a local buffer and moved at the end. On failure the caller's buffer is
// emptied, so it never keeps older data or a key without its sealed bytes.
bool CryptoSealedBuffer_Seal(std::span<const uint8_t> data, CryptoSealedBuffer* buffer) {
    const CryptoCipher* cipher;
    CryptoSealedBuffer made;
    const bool sealed =
        CryptoCipher_FromString(CRYPTO_DEFAULT_CIPHER, &cipher) == CryptoError::Success &&
        CryptoKey_Generate(cipher, &made.key) == CryptoError::Success &&
        CryptoKey_EncryptWithMAC(made.key.get(), CryptoKeyedHash_HMAC_SHA_1, data, &made.sealed) ==
            CryptoError::Success;
    *buffer = sealed ? std::move(made) : CryptoSealedBuffer{};
    return sealed;
}

std::optional<SecretBytes> CryptoSealedBuffer_Unseal(const CryptoSealedBuffer& buffer) {
    SecretBytes data;
    // A null key marks a buffer that was never sealed or whose sealing failed. It has to be tested
    // first, before the key is used.
    if (buffer.key == nullptr ||
        CryptoKey_DecryptWithMAC(buffer.key.get(), CryptoKeyedHash_HMAC_SHA_1, buffer.sealed,
                                 &data) != CryptoError::Success) {
        return std::nullopt;
    }
    return data;
}
