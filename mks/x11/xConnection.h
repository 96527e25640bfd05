// The connection to the host's X server.
#pragma once

// For the first window of the machine, and after the last one. False, with the reason in the log,
// when there is no display to connect to. On the MKS thread, with the MKS lock held.
[[nodiscard]] bool XConnection_ConnectHost();
void XConnection_DisconnectHost();

// The renderer has changed, and with it how pictures reach the server.
void XConnection_Refresh();
