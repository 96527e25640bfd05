// Data encrypted under a password, as text that tells how to decrypt it:
//
//     type=wrappedData:pass2key=PBKDF2-HMAC-SHA-1:cipher=AES-128:rounds=1000:salt=BASE64:
//     mac=HMAC-SHA-1:data=BASE64
//
// in one line, as lib/crypto/cryptoDict.h writes it. The data is what CryptoKey_EncryptWithMAC
// makes of it with the derived key. Thread-safe.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "lib/crypto/cryptoError.h"
#include "lib/misc/secret.h"

CryptoError Crypto_PasswordWrapData(std::string_view password, std::span<const uint8_t> data,
                                    SecretText* text);
// Decrypts with whatever algorithms the text names. BadPassword when the data doesn't decrypt: the
// password is wrong or the text was changed.
CryptoError Crypto_PasswordUnwrapData(std::string_view password, std::string_view text,
                                      SecretBytes* data);
