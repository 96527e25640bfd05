// Packing and unpacking encrypted descriptors.
#include "lib/disklib/descriptor/descriptorPackage.h"

#include <array>

#include "lib/crypto/cryptoKey.h"
#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"

namespace {

// The adapter's 16 bytes, then two 4-byte numbers at offsets 16 and 20, make 24.
constexpr size_t kHeaderBytes = 24;
constexpr size_t kAdapterBytes = 16;
constexpr size_t kHWVersionOffset = 16;
constexpr size_t kCIDOffset = 20;
constexpr uint32_t kDefaultHWVersion = 3;

// Cuts the next blob off the front of `rest`. The result is a view into the same bytes, so the
// package must outlive it. When the blob is incomplete, `rest` is left unchanged.
std::optional<std::string_view> TakeBlob(std::string_view* rest) {
    if (rest->size() < sizeof(uint32_t)) {
        return std::nullopt;
    }
    const auto length = LoadLittleEndian<uint32_t>(Secret_AsBytes(*rest).data());
    // The check above keeps the subtraction from wrapping. With 10 bytes left, a length of 6 just
    // fits and 7 is refused.
    if (length > rest->size() - sizeof length) {
        return std::nullopt;
    }
    const std::string_view blob = rest->substr(sizeof length, length);
    rest->remove_prefix(sizeof length + length);
    return blob;
}

void AppendBlob(std::string* package, std::string_view blob) {
    std::array<uint8_t, sizeof(uint32_t)> length;
    StoreLittleEndian(length.data(), static_cast<uint32_t>(blob.size()));
    package->append(Secret_AsText(length)).append(blob);
}

// Takes the first two blobs and returns the second.
std::optional<std::string_view> TakeKeySafe(std::string_view* rest) {
    const std::optional<std::string_view> header = TakeBlob(rest);
    // The fixed size of the first blob is what tells a package from other bytes.
    return header && header->size() == kHeaderBytes ? TakeBlob(rest) : std::nullopt;
}

// Needs an unlocked safe. One without data gives NEEDKEY, and a key that is not symmetric counts
// as damage.
DiskLibError DescriptorGetKeyFromKeySafe(const KeySafe& safe, std::unique_ptr<CryptoKey>* key) {
    if (!safe.data) {
        return DISKLIB_NEEDKEY;
    }
    const CryptoError error = CryptoKey_Import(Secret_AsText(*safe.data), nullptr, key);
    if (error != CryptoError::Success) {
        return DiskLib_MakeErrorFromCrypto(error);
    }
    if (CryptoCipher_GetType(CryptoKey_GetCipher(key->get())) != CryptoCipherType::Symmetric) {
        Log("DISKLIB-DSCPTR: %s: imported key not symmetric\n", __func__);
        return DISKLIB_NEEDSREPAIR;
    }
    return DISKLIB_SUCCESS;
}

std::array<uint8_t, kHeaderBytes> ComposeHeader(const DescriptorContents& contents) {
    // Starts from zeros so that a short adapter name is padded. One of 16 bytes fills its field
    // without a terminator, and a longer one is cut.
    std::array<uint8_t, kHeaderBytes> header = {};
    contents.db.GetText(DDB_ADAPTER_TYPE)
        .copy(reinterpret_cast<char*>(header.data()), kAdapterBytes);
    StoreLittleEndian(&header[kHWVersionOffset],
                      contents.db.Get(DDB_HW_VERSION)
                          ? static_cast<uint32_t>(contents.db.GetNumber(DDB_HW_VERSION))
                          : kDefaultHWVersion);
    StoreLittleEndian(&header[kCIDOffset], contents.cid);
    return header;
}

}  // namespace

// The view is passed by value, so the caller's is not consumed. The third blob is not looked at.
bool DescriptorIsPackage(std::string_view bytes) { return TakeKeySafe(&bytes).has_value(); }

DiskLibError DescriptorFileDecrypt(std::string_view package, const KeySafeUserRing& ring,
                                   KeySafe* safe, SecretBytes* text) {
    // The order matters: TakeKeySafe moves `package` past two blobs, so that TakeBlob finds the
    // encrypted text.
    const std::optional<std::string_view> safeText = TakeKeySafe(&package);
    const std::optional<std::string_view> encrypted = TakeBlob(&package);
    if (!safeText || !encrypted) {
        Log("DISKLIB-DSCPTR: %s: error unpackaging descriptor\n", __func__);
        return DISKLIB_NEEDSREPAIR;
    }
    const KeySafeError importError =
        KeySafe_Import(safeText->substr(0, safeText->find('\0')), safe);
    if (importError != KeySafeError::Success) {
        Log("DISKLIB-DSCPTR: %s: KeySafe_Import failed\n", __func__);
        return DiskLib_MakeErrorFromKeySafe(importError);
    }
    if (KeySafe_Unlock(nullptr, safe, &ring) != KeySafeError::Success) {
        Log("DISKLIB-DSCPTR:%s: KeySafe_Unlock failed\n", __func__);
        return DISKLIB_NEEDKEY;
    }
    std::unique_ptr<CryptoKey> key;
    const DiskLibError error = DescriptorGetKeyFromKeySafe(*safe, &key);
    if (DiskLib_Failed(error)) {
        return error;
    }
    // The MAC is checked along with the decryption, so a changed text and a key that doesn't fit
    // both end here as NEEDSREPAIR.
    if (CryptoKey_DecryptWithMAC(key.get(), CryptoKeyedHash_HMAC_SHA_1, Secret_AsBytes(*encrypted),
                                 text) != CryptoError::Success) {
        Log("DISKLIB-DSCPTR:%s: CryptoKey_DecryptWithMAC failed\n", __func__);
        return DISKLIB_NEEDSREPAIR;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DescriptorFileEncrypt(const DescriptorContents& contents, std::string_view text,
                                   const KeySafe& safe, std::string* package) {
    package->clear();
    std::unique_ptr<CryptoKey> key;
    SecretBytes encrypted;
    SecretText safeText;
    // Takes the key from an unlocked safe, such as DescriptorFileDecrypt leaves behind. Each later
    // step runs only if those before it succeeded.
    DiskLibError error = DescriptorGetKeyFromKeySafe(safe, &key);
    if (!DiskLib_Failed(error)) {
        error = DiskLib_MakeErrorFromCrypto(CryptoKey_EncryptWithMAC(
            key.get(), CryptoKeyedHash_HMAC_SHA_1, Secret_AsBytes(text), &encrypted));
    }
    if (!DiskLib_Failed(error)) {
        error = DiskLib_MakeErrorFromKeySafe(KeySafe_Export(safe, &safeText));
    }
    if (!DiskLib_Failed(error)) {
        // The package is put together once nothing can fail any more, so after an error it is
        // empty and not half written. The order of the blobs is the one TakeKeySafe and
        // DescriptorFileDecrypt read.
        AppendBlob(package, Secret_AsText(ComposeHeader(contents)));
        AppendBlob(package, safeText);
        AppendBlob(package, Secret_AsText(encrypted));
    }
    return error;
}
