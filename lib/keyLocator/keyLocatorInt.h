// What the sources of this directory share.
#pragma once

#include <string>

#include "lib/keyLocator/keySafe.h"

// The password under which keys are written into locator and cache texts.
std::string KeyLocatorExportPassword();
// The key that a Phrase leads to for those who know its passphrase.
KeyLocatorError KeyLocatorFollowPhrase(KeyLocatorState* state, const KeyLocator& phrase,
                                       std::string_view passphrase,
                                       std::shared_ptr<const CryptoKey>* key);

KeySafeError KeySafePassphrase_Reveal(const KeySafeUserRing::Passphrase& passphrase,
                                      SecretText* text);
