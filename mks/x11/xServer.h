// X servers that don't answer: one that is stopped, one at the other end of a network that has
// gone, or a program that only holds a server's name. The X library waits for them without end, and
// all who need the locks of the MKS wait with it.
//
// So a server is asked with a limit before a display is opened, and open connections are watched.
#pragma once

#include <cstdint>

enum class XServerState {
    Absent,   // nobody listens, or the name is one that only the library understands
    Silent,   // somebody listens, but hasn't answered for some seconds
    Foreign,  // belongs neither to this process's user nor to root
    Alive,
};
enum class XServerOwner { Anybody, UserOrRoot };

// Asks the server of a display, null for the environment's. Any thread; waits for some seconds at
// most, but for the host's name service.
XServerState XServer_Ask(const char* name, XServerOwner owner);

// Watches over a connection. Once a lock of the MKS has been held for some seconds and the server
// doesn't answer a new client either, the connection is shut down: then the library finds it lost,
// and goes on. A server that another client has grabbed gets a minute, and one over a network,
// which can't be told from such a server, 24 seconds, unless the machine powers off. Call
// XServer_Unwatch after the display has been closed. Any thread.
using XServerWatch = uint32_t;
XServerWatch XServer_Watch(int fd);
// The same for the connections that a library opens meanwhile to a display's server, null for the
// environment's. May wait for the host's name service.
XServerWatch XServer_WatchOpening(const char* name);
void XServer_Unwatch(XServerWatch watch);
void XServer_StopWatching();  // before the locks of the MKS go; may wait for some seconds
