// Tables of data keys, and their way into and out of key safes.
#include "lib/disklib/dataKeys.h"

#include <cstdio>
#include <string>

#include "lib/crypto/cryptoDict.h"
#include "lib/disklib/contentId.h"
#include "lib/log/log.h"
#include "lib/string/str.h"

namespace {

// Keeps data keys in a table by ID and carries such tables through a text dictionary that is
// sealed in a key safe. DiskLibKeyTable_Seal writes each key with its ID and initialization vector
// under names numbered from 1, and DiskLibKeyTable_Import reads them back; both take the names
// from EntryNames, so the spellings agree. For a new disk, DiskLinkGetCreateDataKey finds the
// requested key or generates one and adds it to the table, which has to happen before the table is
// sealed.
struct EntryNames {
    explicit EntryNames(int number)
        : keyId(Str_AsprintfOrPanic("dataKey%d.keyID", number)),
          key(Str_AsprintfOrPanic("dataKey%d.key", number)),
          iv(Str_AsprintfOrPanic("dataKey%d.iv", number)) {}

    const std::string keyId;
    const std::string key;
    const std::string iv;
};

std::shared_ptr<CryptoDataKey> ImportKey(const CryptoDict& dict, const EntryNames& names) {
    const std::optional<std::string_view> text = CryptoDict_Get(dict, names.key);
    std::unique_ptr<CryptoKey> key;
    SecretBytes iv;
    // The order matters: `key` is dereferenced only after the import has succeeded. The vector
    // must be exactly one cipher block long, which is 16 bytes for AES.
    if (!text || CryptoKey_Import(*text, nullptr, &key) != CryptoError::Success ||
        CryptoCipher_GetType(CryptoKey_GetCipher(key.get())) != CryptoCipherType::Symmetric ||
        CryptoDict_GetBase64(dict, names.iv, &iv) != CryptoError::Success ||
        iv.size() != CryptoCipher_GetBlockSize(CryptoKey_GetCipher(key.get()))) {
        return nullptr;
    }
    return CryptoDataKey_Create(key.get(), iv);
}

}  // namespace

void DiskLibKeyTable_Add(DiskLibKeyTable* table, uint32_t keyId,
                         const std::shared_ptr<CryptoDataKey>& key) {
    // The first key under an ID stays; a later one with the same ID is dropped silently.
    if (DiskLibKeyTable_Find(*table, keyId) == nullptr) {
        // New entries go to the front, so sealing writes the newest as number 1, and importing
        // numbers 1, 2, 3 leaves them as 3, 2, 1. Lookups go by ID and do not depend on the order.
        table->entries.insert(table->entries.begin(), {keyId, key});
    }
}

std::shared_ptr<CryptoDataKey> DiskLibKeyTable_Find(const DiskLibKeyTable& table, uint32_t keyId) {
    for (const DiskLibKeyTable::Entry& entry : table.entries) {
        if (entry.keyId == keyId) {
            return entry.key;
        }
    }
    return nullptr;
}

uint32_t DiskLibKeyTable_Import(DiskLibKeyTable* table, std::string_view dictionary) {
    const CryptoDict dict = CryptoDict_FromText(dictionary);
    uint32_t imported = 0;
    // The numbering must have no gaps: with entries 1, 2 and 4 the loop ends at 3 and never sees
    // 4.
    for (int number = 1;; number++) {
        const EntryNames names(number);
        const std::optional<std::string_view> text = CryptoDict_Get(dict, names.keyId);
        uint32_t keyId;
        if (!text || sscanf(std::string(*text).c_str(), "%08x", &keyId) != 1) {
            return imported;
        }
        // An entry with a readable ID but an unusable key is skipped without ending the loop, and
        // is not counted.
        if (const std::shared_ptr<CryptoDataKey> key = ImportKey(dict, names)) {
            DiskLibKeyTable_Add(table, keyId, key);
            imported++;
        }
    }
}

DiskLibError DiskLibKeyTable_Seal(const KeySafeUserRing& ring, const DiskLibKeyTable& table,
                                  KeySafe* safe) {
    if (ring.entries.empty()) {
        return DISKLIB_NOKEY;
    }
    CryptoDict dict;
    int number = 1;
    for (const DiskLibKeyTable::Entry& entry : table.entries) {
        const EntryNames names(number++);
        SecretText key;
        const CryptoError error =
            CryptoKey_Export(CryptoDataKey_GetKey(entry.key.get()), nullptr, &key);
        if (error != CryptoError::Success) {
            return DiskLib_MakeErrorFromCrypto(error);
        }
        // Eight hexadecimal digits, the form that the import scans: ID 26 is written as 0000001a.
        CryptoDict_Set(&dict, names.keyId, Str_AsprintfOrPanic("%08x", entry.keyId));
        CryptoDict_Set(&dict, names.key, key);
        CryptoDict_SetBase64(&dict, names.iv, CryptoDataKey_GetIV(entry.key.get()));
    }
    const SecretText text = CryptoDict_Write(dict, CryptoDictForm::MultiLine);
    return DiskLib_MakeErrorFromKeySafe(KeySafe_Create(ring, Secret_AsBytes(text), safe));
}

DiskLibError DiskLibNewKeySafeFromUserRing(const KeySafeUserRing& ring, KeySafe* safe) {
    // A safe for nobody could never be opened again.
    if (ring.entries.empty()) {
        return DISKLIB_NOKEY;
    }
    const CryptoCipher* cipher;
    KeySafeError error = KeySafeUserRing_GetAppropriateCipher(ring, &cipher);
    if (error != KeySafeError::Success) {
        Log("DISKLIB-DL-ENCRYPT: %s: failed to obtain cipher: %s\n", __func__,
            KeySafe_Err2String(error));
        return DiskLib_MakeErrorFromKeySafe(error);
    }
    std::unique_ptr<CryptoKey> generated;
    const CryptoError cryptoError = CryptoKey_Generate(cipher, &generated);
    if (cryptoError != CryptoError::Success) {
        Log("DISKLIB-DL-ENCRYPT: %s: CryptoCipher_Generate failed\n", __func__);
        return DiskLib_MakeErrorFromCrypto(cryptoError);
    }
    std::shared_ptr<const CryptoKey> key = std::move(generated);
    error = KeySafe_Seal(ring, &key, safe);
    if (error != KeySafeError::Success) {
        Log("DISKLIB-DL-ENCRYPT: %s: KeySafe_Seal failed\n", __func__);
    }
    return DiskLib_MakeErrorFromKeySafe(error);
}

DiskLibError DiskLibCreateCryptoParam_SetCipherByName(DiskLibCreateCryptoParam* param,
                                                      std::string_view name) {
    const CryptoCipher* cipher;
    const CryptoError error = CryptoCipher_FromString(name, &cipher);
    // After an unknown name the cipher that was set before stays in place.
    if (error == CryptoError::Success) {
        param->cipher = cipher;
    }
    return DiskLib_MakeErrorFromCrypto(error);
}

DiskLibError DiskLinkGetCreateDataKey(DiskLibCreateCryptoParam* param,
                                      std::shared_ptr<CryptoDataKey>* key) {
    // Cleared first, so that with encryption off the caller gets success and a null key. MakeKeys
    // relies on that to tell whether there is anything to seal.
    key->reset();
    if (param == nullptr || !param->enabled) {
        return DISKLIB_SUCCESS;
    }
    // A nonzero ID asks for a key that must already be in the table. If it is absent the answer is
    // DISKLIB_NEEDKEY, and no other key is generated in its place.
    if (param->keyId != 0) {
        *key = DiskLibKeyTable_Find(param->keyTable, param->keyId);
        return *key == nullptr ? DISKLIB_NEEDKEY : DISKLIB_SUCCESS;
    }
    const CryptoError error = CryptoDataKey_Generate(param->cipher, key);
    if (error != CryptoError::Success) {
        return DiskLib_MakeErrorFromCrypto(error);
    }
    // Repeats until the ID is free, because DiskLibKeyTable_Add ignores an ID that is taken and
    // the new key would then be missing from the sealed table. The ID stays in `param` for the
    // caller.
    do {
        param->keyId = DiskLibGenerateId();
    } while (DiskLibKeyTable_Find(param->keyTable, param->keyId) != nullptr);
    DiskLibKeyTable_Add(&param->keyTable, param->keyId, *key);
    return DISKLIB_SUCCESS;
}
