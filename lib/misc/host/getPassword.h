// Asks for a password on the terminal.
#pragma once

#include <optional>

#include "lib/misc/secret.h"

// One line of standard input, typed without echo behind `prompt` (null for none), which goes to
// standard error. Blocks. Empty when standard input is no terminal or ends.
std::optional<SecretText> GetPassword(const char* prompt);

// Asks twice with `confirm`, until both answers are the same; an empty password counts at once.
std::optional<SecretText> GetPasswordConfirmed(const char* prompt, bool confirm);
