// Asks for a password on the terminal.
#include "lib/misc/host/getPassword.h"

#include <termios.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "lib/log/log.h"
#include "lib/misc/util.h"

std::optional<SecretText> GetPassword(const char* prompt) {
    termios before;
    if (tcgetattr(STDIN_FILENO, &before) != 0) {
        Warning("%s: couldn't get console attributes\n", __func__);
        return std::nullopt;
    }
    termios silent = before;
    // Only the echo goes; the terminal still edits lines, so the user can correct typing errors.
    silent.c_lflag &= ~static_cast<tcflag_t>(ECHO);
    // TCSAFLUSH also drops input that was typed before the prompt, so it can't become part of the
    // password.
    if (tcsetattr(STDIN_FILENO, TCSAFLUSH, &silent) != 0) {
        Warning("%s: couldn't set console attributes\n", __func__);
        return std::nullopt;
    }
    if (prompt != nullptr) {
        fputs(prompt, stderr);
        fflush(stderr);
    }
    std::optional<SecretText> password;
    std::string line;
    line.reserve(4096);  // the longest line of a terminal: nothing is left behind by growing
    if (Util_ReadLine(stdin, &line) == UtilReadLine::Line) {
        password.emplace(line);
    }
    // Clears the whole capacity and not just the length, also when no line was read. Unlike
    // memset, explicit_bzero isn't optimized away for memory that is about to be freed.
    explicit_bzero(line.data(), line.capacity());
    fputs("\n", stderr);  // the user's wasn't echoed
    if (tcsetattr(STDIN_FILENO, TCSAFLUSH, &before) != 0) {
        // The password was read all the same, so this failure doesn't withhold it.
        Log("%s: couldn't reset console attributes\n", __func__);
    }
    return password;
}

std::optional<SecretText> GetPasswordConfirmed(const char* prompt, bool confirm) {
    for (;;) {
        std::optional<SecretText> password = GetPassword(prompt);
        if (!confirm || !password || password->empty()) {
            return password;
        }
        const std::optional<SecretText> again = GetPassword("again: ");
        if (!again) {
            // When input ends at the second question, the first answer is dropped too, as it was
            // never confirmed.
            return std::nullopt;
        }
        if (*again == *password) {
            return password;
        }
        fputs("no match\n", stderr);
    }
}
