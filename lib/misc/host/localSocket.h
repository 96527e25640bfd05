// The files of local sockets.
#pragma once

#include <string>

// Removes the file if it is that of a socket whose process has ended without removing it. Anything
// else stays, also a socket that doesn't listen yet. Listeners don't notice.
void LocalSocket_RemoveStale(const std::string& path);
