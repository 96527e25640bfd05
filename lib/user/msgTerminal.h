// Text for people on the process's terminal.
#pragma once

#include <optional>
#include <span>
#include <string>

// Writes to a descriptor of the process, such as STDOUT_FILENO, in the locale's encoding, and in
// the order of the calls. Returns when the text is out, but never waits for a terminal that takes
// none, such as that of a frozen SSH connection: its text follows when it goes on, or is lost when
// there is too much of it. Control characters other than newlines and tabs are hidden: texts quote
// files and clients, which mustn't command the terminal. Any thread.
void MsgTerminalWrite(int fd, const std::string& text);
// The same, over what is on the terminal's last line.
void MsgTerminalRewriteLine(int fd, const std::string& text);

// A question in two steps, for whoever has something else to do until the user has answered. The
// labels are localised texts.
void MsgTerminalAsk(std::span<const std::string> labels, const std::string& text);
// Waits for the rest of a line on the standard input, for at most `timeoutMs` (-1: without limit).
// Empty until one names one of `count` labels. Where the input has ended, the answer is
// `whenEnded`; without that it will come from elsewhere, and the call only waits.
std::optional<unsigned> MsgTerminalTakeAnswer(size_t count, std::optional<unsigned> whenEnded,
                                              int timeoutMs);
