// Text for people on the process's terminal.
#pragma once

#include <string>

// Writes to a descriptor of the process, such as STDOUT_FILENO, in the locale's encoding, and in
// the order of the calls. Returns when the text is out, but never waits for a terminal that takes
// none, such as that of a frozen SSH connection: its text follows when it goes on, or is lost when
// there is too much of it. Any thread.
void MsgTerminalWrite(int fd, const std::string& text);
