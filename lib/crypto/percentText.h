// Secrets in text: some bytes are "%" and two lower-case hex digits.
//
// Unlike those of lib/misc/encoding/escape.h, these calls leave no copies behind.
#pragma once

#include <string_view>

#include "lib/misc/secret.h"

// Appends the bytes. Those for which `isPlain` is false are encoded: "%" has to be among them.
void PercentText_Append(std::string_view bytes, bool (*isPlain)(char), SecretText* text);

// A "%" without two digits (of either case) stays as it is. `valid` (may be null) tells whether
// there was none.
SecretText PercentText_Decode(std::string_view text, bool* valid);
