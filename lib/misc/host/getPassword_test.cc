/*
 * Runs the password prompts in a child process on a pseudo-terminal and compares everything shown
 * there with the expected text. Since the terminal's output is captured, an echoed password would
 * show up as a difference. The child also reports what it got and whether echo is on again
 * afterwards.
 */
#include "lib/misc/host/getPassword.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <string>
#include <vector>

namespace {

// Asks in a child on a terminal of its own, where each answer is typed once its prompt is there.
// Gives everything that was shown, with what the child got behind it.
std::string Talk(bool confirm, const std::vector<std::pair<std::string, std::string>>& answers) {
    int terminal;
    const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
    if (child == 0) {
        const std::optional<SecretText> password = GetPasswordConfirmed("password: ", confirm);
        termios now;
        const bool echoes = tcgetattr(STDIN_FILENO, &now) == 0 && (now.c_lflag & ECHO) != 0;
        fprintf(stderr, "got %s%s\n", password ? password->c_str() : "nothing",
                echoes ? "" : ", and silence");
        // Leaves at once, so that the child doesn't go on with the parent's tests or run its exit
        // handlers.
        _exit(0);
    }
    std::string shown;
    auto more = [&] {
        char buffer[256];
        const ssize_t got = read(terminal, buffer, sizeof buffer);  // fails when the child has gone
        shown.append(buffer, got > 0 ? static_cast<size_t>(got) : 0);
        return got > 0;
    };
    // The search goes on behind the last prompt found, so that a second "password: " isn't
    // mistaken for the first.
    size_t seen = 0;
    for (const auto& [prompt, answer] : answers) {
        size_t at;
        // Typing has to wait for the prompt: GetPassword drops earlier input when it turns off the
        // echo.
        while ((at = shown.find(prompt, seen)) == std::string::npos && more()) {
        }
        seen = at + prompt.size();
        EXPECT_EQ(write(terminal, answer.data(), answer.size()),
                  static_cast<ssize_t>(answer.size()));
    }
    while (more()) {
    }
    close(terminal);
    waitpid(child, nullptr, 0);
    // The terminal turns each "\n" of the output into "\r\n".
    std::erase(shown, '\r');
    return shown;
}

TEST(GetPassword, ReadsWithoutEcho) {
    EXPECT_EQ(Talk(false, {{"password: ", "secret\n"}}), "password: \ngot secret\n");
    // "\x04" is Ctrl-D, which ends the input when typed on an empty line.
    EXPECT_EQ(Talk(false, {{"password: ", "\x04"}}), "password: \ngot nothing\n");
    EXPECT_EQ(Talk(true, {{"password: ", "\n"}}), "password: \ngot \n");
    EXPECT_EQ(Talk(true, {{"password: ", "one\n"},
                          {"again: ", "two\n"},
                          {"password: ", "three\n"},
                          {"again: ", "three\n"}}),
              "password: \nagain: \nno match\npassword: \nagain: \ngot three\n");
}

}  // namespace
