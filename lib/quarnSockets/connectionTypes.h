// Which transports the connections of a remote display use.
//
// One choice for the process, made at start by the name of a setting, gives the transport of each
// of its three connections. It is made before other threads read it.
#pragma once

#include <cstdint>
#include <string>

// The choice.
enum QuarnConnectionType : int {
    QuarnConnectionMixedMode = 0,
    QuarnConnectionTcpOnly = 1,
    QuarnConnectionUdpOnly = 2,
    QuarnConnectionLegacy = 3,
};

// What follows for one connection. The same words as above, with other numbers.
enum QuarnTransportType : int {
    CONNECTION_TYPE_TCP_ONLY = 0,
    CONNECTION_TYPE_UDP_ONLY = 1,
    CONNECTION_TYPE_MIXED_MODE = 2,
    CONNECTION_TYPE_LEGACY = 3,
};

// "Mixed-mode", "TCP-only", "UDP-only" or "Legacy" in any case; other names are Mixed-mode. Null is
// Legacy here, and Mixed-mode in TypeFromName.
void QuarnConnection_SetTypes(const char* name);
QuarnConnectionType QuarnConnection_TypeFromName(const char* name);

void QuarnConnection_SetType(QuarnConnectionType type);
QuarnConnectionType QuarnConnection_GetType();
const char* QuarnConnection_TypeName(QuarnConnectionType type);  // "unknown" for other numbers

QuarnTransportType QuarnConnection_GetBrokerType();
QuarnTransportType QuarnConnection_GetWebSocketType();
QuarnTransportType QuarnConnection_GetDataType();
// Only UDP, or UDP beside TCP.
bool QuarnConnection_BrokerUsesUdp();
bool QuarnConnection_WebSocketUsesUdp();
bool QuarnConnection_DataUsesUdp();

// "wss://host:port/path", or "ws:" when not secure. A null host is this one. `path` begins with
// "/".
std::string QuarnConnection_FormatWebSocketUrl(const std::string& path, bool secure,
                                               const char* host, uint16_t port);
