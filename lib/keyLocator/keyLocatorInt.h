// What the sources of this directory share.
#pragma once

#include <string>

#include "lib/keyLocator/keySafe.h"

// Keys in texts are encrypted under a password that isn't secret. It keeps them from the eyes of a
// passer-by, not from anybody who has the text. Hosts may set their own. What was written under the
// default stays readable; what is written under their own needs the same setting wherever it is
// read.
struct KeyTextPassword {
    const char* preference;
    const char* byDefault;  // files have it, so it can't change
};
// For locators and the cache.
constexpr KeyTextPassword KEY_LOCATOR_PASSWORD = {"keyLocator.exportPassword",
                                                  "{3B9E2A61-5C0D-4F7E-9A28-6D1B0C5E7F43}"};
CryptoError KeyLocatorWriteKey(const KeyTextPassword& password, const CryptoKey* key,
                               SecretText* text);
CryptoError KeyLocatorReadKey(const KeyTextPassword& password, std::string_view text,
                              std::shared_ptr<const CryptoKey>* key);

// The key that a Phrase leads to for those who know its passphrase.
KeyLocatorError KeyLocatorFollowPhrase(KeyLocatorState* state, const KeyLocator& phrase,
                                       std::string_view passphrase,
                                       std::shared_ptr<const CryptoKey>* key);

KeySafeError KeySafePassphrase_Reveal(const KeySafeUserRing::Passphrase& passphrase,
                                      SecretText* text);
