// Local sockets: their files, and who is at the other end.
#pragma once

#include <sys/socket.h>

#include <string>

// Removes the file if it is that of a socket whose process has ended without removing it. Anything
// else stays, also a socket that doesn't listen yet. Listeners don't notice.
void LocalSocket_RemoveStale(const std::string& path);

// The process that has connected, or that listened when this one did. It has no id here when it is
// in another container. For any other kind of socket: process 0 of a user that nobody is.
ucred LocalSocket_GetPeer(int fd);
