/*
 * Keeps the current connection type and, derived from it, the transports for the broker, the web
 * socket and the data. A setter takes the type by name or number and copies its row of a table
 * into currentRoles, which the getters and the UsesUdp questions read. Until a setter is called,
 * mixed mode holds. The URL at the end doesn't depend on any of this.
 */
#include "lib/quarnSockets/connectionTypes.h"

#include <strings.h>

#include "lib/log/log.h"
#include "lib/string/str.h"

namespace {

struct Roles {
    QuarnTransportType broker;
    QuarnTransportType webSocket;
    QuarnTransportType data;
};

// By connection type.
struct Row {
    const char* name;
    Roles roles;
};
// The index of a row is the number of its QuarnConnectionType, for lookups in both directions, so
// rows and enum must keep the same order. In mixed mode only the data may leave TCP.
constexpr Row kTypes[] = {
    {"Mixed-mode",
     {CONNECTION_TYPE_TCP_ONLY, CONNECTION_TYPE_TCP_ONLY, CONNECTION_TYPE_MIXED_MODE}},
    {"TCP-only", {CONNECTION_TYPE_TCP_ONLY, CONNECTION_TYPE_TCP_ONLY, CONNECTION_TYPE_TCP_ONLY}},
    {"UDP-only", {CONNECTION_TYPE_UDP_ONLY, CONNECTION_TYPE_UDP_ONLY, CONNECTION_TYPE_UDP_ONLY}},
    {"Legacy", {CONNECTION_TYPE_LEGACY, CONNECTION_TYPE_LEGACY, CONNECTION_TYPE_LEGACY}},
};

const char* SymbolicName(QuarnTransportType type) {
    // Without a default, compilers can warn about an enumerator that has no case; other values
    // reach the return below.
    switch (type) {
        case CONNECTION_TYPE_TCP_ONLY:
            return "CONNECTION_TYPE_TCP_ONLY";
        case CONNECTION_TYPE_UDP_ONLY:
            return "CONNECTION_TYPE_UDP_ONLY";
        case CONNECTION_TYPE_MIXED_MODE:
            return "CONNECTION_TYPE_MIXED_MODE";
        case CONNECTION_TYPE_LEGACY:
            return "CONNECTION_TYPE_LEGACY";
    }
    return "unknown";
}

// With four rows, 0 to 3 are known. Ask this before using a type as an index.
bool IsKnown(QuarnConnectionType type) {
    return type >= 0 && static_cast<size_t>(type) < std::size(kTypes);
}

bool UsesUdp(QuarnTransportType type) {
    return type == CONNECTION_TYPE_UDP_ONLY || type == CONNECTION_TYPE_MIXED_MODE;
}

QuarnConnectionType currentType = QuarnConnectionMixedMode;
Roles currentRoles = kTypes[QuarnConnectionMixedMode].roles;

}  // namespace

QuarnConnectionType QuarnConnection_TypeFromName(const char* name) {
    // A null name ends the loop before strcasecmp could see it, and gets mixed mode like an
    // unknown name. Case doesn't matter: "tcp-ONLY" finds row 1.
    for (size_t i = 0; name != nullptr && i < std::size(kTypes); i++) {
        if (strcasecmp(name, kTypes[i].name) == 0) {
            return static_cast<QuarnConnectionType>(i);
        }
    }
    return QuarnConnectionMixedMode;
}

void QuarnConnection_SetTypes(const char* name) {
    // Null has to be caught here, because it means Legacy, while QuarnConnection_TypeFromName
    // would make it mixed mode.
    QuarnConnection_SetType(name == nullptr ? QuarnConnectionLegacy
                                            : QuarnConnection_TypeFromName(name));
    Log("Quarn-Connection: Connection types: Broker=%s Websocket=%s Data=%s\n",
        SymbolicName(currentRoles.broker), SymbolicName(currentRoles.webSocket),
        SymbolicName(currentRoles.data));
}

void QuarnConnection_SetType(QuarnConnectionType type) {
    currentType = type;
    // An unknown number is kept as the type, but the roles stay those of the last known one.
    if (IsKnown(type)) {
        currentRoles = kTypes[type].roles;
    }
}

QuarnConnectionType QuarnConnection_GetType() { return currentType; }

const char* QuarnConnection_TypeName(QuarnConnectionType type) {
    return IsKnown(type) ? kTypes[type].name : "unknown";
}

QuarnTransportType QuarnConnection_GetBrokerType() { return currentRoles.broker; }
QuarnTransportType QuarnConnection_GetWebSocketType() { return currentRoles.webSocket; }
QuarnTransportType QuarnConnection_GetDataType() { return currentRoles.data; }

bool QuarnConnection_BrokerUsesUdp() { return UsesUdp(currentRoles.broker); }
bool QuarnConnection_WebSocketUsesUdp() { return UsesUdp(currentRoles.webSocket); }
bool QuarnConnection_DataUsesUdp() { return UsesUdp(currentRoles.data); }

std::string QuarnConnection_FormatWebSocketUrl(const std::string& path, bool secure,
                                               const char* host, uint16_t port) {
    return Str_AsprintfOrPanic("%s://%s:%u%s", secure ? "wss" : "ws",
                               host != nullptr ? host : "localhost", port, path.c_str());
}
