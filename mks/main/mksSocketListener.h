// The VNC server's own port. On the MKS thread, under the MKS lock.
#pragma once

#include <string>

#include "lib/asyncsocket/asyncSocket.h"

// Listens on the address, or on all of them when it is empty. Port 0 listens nowhere, and is no
// failure. While the process that the machine leaves has the port, no other user gets it between
// two attempts: see TcpPort_Listen. Whoever gives up calls MKSSocketListener_Stop.
[[nodiscard]] AsyncSocketError MKSSocketListener_Start(const std::string& address, int port);
void MKSSocketListener_Stop();
// Sets TCP_NODELAY as the settings ask for. False when that failed.
bool MKSSocketListener_SetNoDelay(AsyncSocket* asock);
