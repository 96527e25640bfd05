// Key fobs: keys that the host's own key store hands out by name. This host has none.
#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "lib/misc/secret.h"

struct MsgList;

struct KeyFob {
    std::optional<SecretText> keyInfo;  // identifies the key
    SecretText cipherName;
    SecretBytes key;
};

// Null, with a message.
std::unique_ptr<KeyFob> KeyFob_Lookup(std::string_view name, MsgList* messages);
