// What the sources of this directory share.
#pragma once

#include <string>

#include "lib/keyLocator/keySafe.h"

// The password under which keys are written into locator and cache texts.
std::string KeyLocatorExportPassword();
// The same for the texts of user rings.
std::string KeySafeExportPassword();

KeySafeError KeySafePassphrase_Reveal(const KeySafeUserRing::Passphrase& passphrase,
                                      SecretText* text);
