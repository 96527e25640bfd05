// Guest RPC over vSockets, in both directions: only there the machine knows whether the guest's
// administrator speaks.
//
// A packet is a data map (lib/dict/dataMap.h), which begins with its length. The guest's has a kind
// and a text, the machine's only a text.
#include <algorithm>
#include <array>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "devices/vsock/asyncVmciSocket.h"
#include "lib/config/configDB.h"
#include "lib/dict/dataMap.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/err.h"
#include "management/tools/rpc/guestRpcInt.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "vmcore/time/vmTime.h"

namespace {

constexpr uint32_t kMaxPacket = 0x10000;
constexpr uint32_t kFirstOpenPort = 1'024;  // lower ones belong to the guest's administrator
enum PacketField : uint32_t { FIELD_KIND = 1, FIELD_PAYLOAD = 2 };
constexpr int64_t kKeepAlive = 2;  // a packet without a text

struct Connection;

// Commands from the guest, and messages to it.
struct Service {
    const char* name;
    uint32_t port;
    const char* setting;
    bool isDefault;                                                    // without the setting
    bool (*receive)(Connection* connection, const std::string& text);  // false: close it
    AsyncSocket* listener = nullptr;
    std::array<std::unique_ptr<Connection>, kGuestRpcVsockChannels> connections = {};
};

struct Connection {
    Service* service;
    AsyncSocket* socket;
    GuestRpcChannelInfo info;
    int64_t lastActivityUs;
    std::vector<uint8_t> packet = {};  // with its length
    uint32_t missing = 0;              // the length of a packet of which only that has come
    uint64_t command = 0;              // the last one
    bool isClosing = false;

    ~Connection() {
        isClosing = true;
        AsyncSocket_Close(socket);
    }
};

bool ReceiveCommand(Connection* connection, const std::string& text);
bool ReceiveAnswer(Connection* connection, const std::string& text);

// Guarded by the default device lock, with which all callbacks run.
Service rpci = {"RPCI", 976, "guest_rpc.rpci.usevsocket", true, ReceiveCommand};
Service tclo = {"TCLO", 975, "guest_rpc.tclo.usevsocket", false, ReceiveAnswer};

void Close(Connection* connection) {
    GUEST_LOG("GuestRpc: Closing channel %u connection %d\n", connection->info.channel,
              AsyncSocket_GetID(connection->socket));
    Service* const service = connection->service;
    const unsigned channel = connection->info.channel;
    service->connections[channel].reset();
    if (service == &tclo) {
        GuestRpcTclo_ConnectionClosed(channel);
    }
}

// ---- Packets -----------------------------------------------------------------------------------

void ReceivePacket(Connection* connection);

struct Outgoing {
    std::vector<uint8_t> bytes;
    Connection* connection;
};

// Also called when the connection closes.
void OnSent(const void*, int, AsyncSocket*, void* data) {
    const std::unique_ptr<Outgoing> outgoing(static_cast<Outgoing*>(data));
    Connection* const connection = outgoing->connection;
    // Until now nothing more was taken of who gives commands.
    if (!connection->isClosing && connection->service == &rpci) {
        ReceivePacket(connection);
    }
}

bool Send(Connection* connection, std::string_view text) {
    DataMap packet;
    auto outgoing = std::make_unique<Outgoing>(Outgoing{{}, connection});
    if (DataMap_SetString(&packet, FIELD_PAYLOAD, std::string(text), DataMapReplace::Yes) !=
            DataMapResult::Success ||
        DataMap_Serialize(packet, &outgoing->bytes) != DataMapResult::Success ||
        AsyncSocket_Send(connection->socket, outgoing->bytes.data(),
                         static_cast<int>(outgoing->bytes.size()), OnSent,
                         outgoing.get()) != ASOCKERR_SUCCESS) {
        return false;
    }
    static_cast<void>(outgoing.release());
    return true;
}

bool ReceiveCommand(Connection* connection, const std::string& text) {
    static constexpr char kProtocol[] = "RPCI vsock";
    static uint64_t lastCommand = 0;
    const unsigned channel = connection->info.channel;
    const uint64_t command = ++lastCommand;
    connection->command = command;
    GuestRpcAudit(kProtocol, channel, GuestRpcDirection::Incoming, {}, text);
    GuestRpcRunCommand(connection->info, text, [=](const std::string& answer) {
        Connection* const current = rpci.connections[channel].get();
        if (current == nullptr || current->command != command) {
            return;  // closed meanwhile
        }
        GuestRpcAudit(kProtocol, channel, GuestRpcDirection::Outgoing, {}, answer);
        if (!Send(current, answer)) {
            Close(current);
        }
    });
    return true;
}

bool ReceiveAnswer(Connection* connection, const std::string& text) {
    const unsigned channel = connection->info.channel;
    GuestRpcTclo_Receive(channel, text);
    if (tclo.connections[channel].get() == connection) {  // else the protocol was broken
        ReceivePacket(connection);
    }
    return true;
}

// False when the connection is to be closed.
bool Serve(Connection* connection) {
    DataMap packet;
    int64_t kind = 0;
    const std::string* text = nullptr;
    if (DataMap_Deserialize(connection->packet, &packet) != DataMapResult::Success ||
        DataMap_GetInt64(packet, FIELD_KIND, &kind) != DataMapResult::Success) {
        GUEST_LOG("GuestRpc: Error in dataMap decoding for conn %d\n",
                  AsyncSocket_GetID(connection->socket));
        return false;
    }
    const bool hasText = DataMap_GetString(packet, FIELD_PAYLOAD, &text) == DataMapResult::Success;
    if (kind == kKeepAlive) {
        ReceivePacket(connection);
        return true;
    }
    if (!hasText) {
        GUEST_LOG("GuestRpc: Empty payload for conn %d\n", AsyncSocket_GetID(connection->socket));
        return false;
    }
    return connection->service->receive(connection, *text);
}

void OnPacket(void*, int, AsyncSocket* socket, void* data) {
    auto* const connection = static_cast<Connection*>(data);
    connection->lastActivityUs = VmTime_ReadVirtualTime();
    connection->missing = 0;
    // The same receive would be posted again.
    AsyncSocket_CancelRecvEx(socket, nullptr, nullptr, nullptr, true);
    if (!Serve(connection)) {
        Close(connection);
    }
}

void ReceiveRest(Connection* connection, uint32_t length) {
    connection->missing = length;
    connection->packet.resize(sizeof length + length);
    StoreBigEndian(connection->packet.data(), length);
    if (AsyncSocket_Recv(connection->socket, connection->packet.data() + sizeof length,
                         static_cast<int>(length), OnPacket, connection) != ASOCKERR_SUCCESS) {
        Close(connection);
    }
}

void OnLength(void*, int, AsyncSocket*, void* data) {
    auto* const connection = static_cast<Connection*>(data);
    const auto length = LoadBigEndian<uint32_t>(connection->packet.data());
    if (length == 0 || length > kMaxPacket) {
        GUEST_WARNING("GuestRpc: Msg size larger than expected, closing channel.\n");
        return Close(connection);
    }
    ReceiveRest(connection, length);
}

void ReceivePacket(Connection* connection) {
    connection->packet.resize(sizeof(uint32_t));
    if (AsyncSocket_Recv(connection->socket, connection->packet.data(), sizeof(uint32_t), OnLength,
                         connection) != ASOCKERR_SUCCESS) {
        Close(connection);
    }
}

// ---- Connections -------------------------------------------------------------------------------

void OnError(AsyncSocketError error, AsyncSocket* socket, void* data) {
    auto* const connection = static_cast<Connection*>(data);
    GUEST_LOG("GuestRpc: Got error for channel %u connection %d: %s\n", connection->info.channel,
              AsyncSocket_GetID(socket), AsyncSocket_Err2String(error));
    Close(connection);
}

// A free place, or for a command that of a program without privileges. Null when there is none.
std::unique_ptr<Connection>* FindPlace(Service* service) {
    auto& connections = service->connections;
    auto place = std::ranges::find_if(connections,
                                      [](const auto& connection) { return connection == nullptr; });
    if (place == connections.end() && service == &rpci) {
        place = std::ranges::find_if(
            connections, [](const auto& connection) { return !connection->info.isPrivileged; });
    }
    return place == connections.end() ? nullptr : &*place;
}

void OnAccept(AsyncSocket* socket, void* data) {
    auto* const service = static_cast<Service*>(data);
    std::unique_ptr<Connection>* const place = FindPlace(service);
    if (place == nullptr) {
        GUEST_LOG("GuestRpc: Too many %s vsocket channels opened.\n", service->name);
        AsyncSocket_Close(socket);
        return;
    }
    uint32_t port = kFirstOpenPort;
    if (AsyncSocket_GetRemoteVsockAddr(socket, nullptr, &port) != ASOCKERR_SUCCESS) {
        GUEST_LOG(
            "GuestRpc: Could not verify remote bind port for connection %d, assume unprivileged.\n",
            AsyncSocket_GetID(socket));
        port = kFirstOpenPort;
    }
    const auto channel = static_cast<uint16_t>(place - service->connections.data());
    place->reset(new Connection{
        .service = service,
        .socket = socket,
        .info = {.channel = channel, .overVsock = true, .isPrivileged = port < kFirstOpenPort},
        .lastActivityUs = VmTime_ReadVirtualTime()});
    Connection* const connection = place->get();
    GUEST_LOG("GuestRpc: Got %s vsocket connection %d, assigned to channel %u.\n", service->name,
              AsyncSocket_GetID(socket), channel);
    AsyncSocket_SetErrorFn(socket, OnError, connection);
    ReceivePacket(connection);
    if (service == &tclo && place->get() == connection) {
        GuestRpcTclo_Connected(channel);
    }
}

AsyncSocketPollParams PollParams() { return {.lock = Device_GetDefaultLock()}; }

void Listen(Service* service) {
    if (!ConfigDB_GetBool(service->isDefault, "%s", service->setting)) {
        Log("GuestRpc: Using vsocket for %s messaging is disabled.\n", service->name);
        return;
    }
    const AsyncSocketPollParams poll = PollParams();
    int error = 0;
    service->listener = AsyncSocketQEV_Listen(service->port, OnAccept, service, &poll, &error);
    if (service->listener == nullptr) {
        Log("GuestRpc: Could not create %s listening socket: %s\n", service->name,
            Err_ErrnoToString(error));
    } else {
        Log("GuestRpc: Successfully created %s listening socket.\n", service->name);
    }
}

// ---- Checkpoints -------------------------------------------------------------------------------

bool SaveConnection(CheckpointState* state, int index, Connection* connection) {
    const AsyncSocketPollParams poll = PollParams();
    const CheckpointItems item(state, index);
    bool isOpen = connection != nullptr;
    return item("rpci_channel.hasVsockConn", &isOpen) &&
           (!isOpen || (AsyncSocketQEV_Checkpoint(&connection->socket, nullptr, nullptr, &poll,
                                                  state, index) &&
                        item("rpci_channel.vsockconn.isPriv", &connection->info.isPrivileged) &&
                        item("rpci_channel.vsockconn.packetLen", &connection->missing)));
}

// A connection that can't be restored is lost, as on a reset: the guest makes another.
std::unique_ptr<Connection> RestoreConnection(CheckpointState* state, int index) {
    const AsyncSocketPollParams poll = PollParams();
    const CheckpointItems item(state, index);
    bool isOpen = false;
    AsyncSocket* socket = nullptr;
    if (!item("rpci_channel.hasVsockConn", &isOpen) || !isOpen) {
        return nullptr;
    }
    const bool isRestored =
        AsyncSocketQEV_Checkpoint(&socket, nullptr, nullptr, &poll, state, index);
    if (socket == nullptr) {
        Log("GuestRpc: Error in calling AsyncSocketQEV_Checkpoint for channel id=%d\n", index);
        return nullptr;
    }
    std::unique_ptr<Connection> connection(
        new Connection{.service = &rpci,
                       .socket = socket,
                       .info = {.channel = static_cast<uint16_t>(index), .overVsock = true},
                       .lastActivityUs = 0});
    AsyncSocket_SetErrorFn(socket, OnError, connection.get());
    const bool isWhole = isRestored &&
                         item("rpci_channel.vsockconn.isPriv", &connection->info.isPrivileged) &&
                         item("rpci_channel.vsockconn.packetLen", &connection->missing) &&
                         connection->missing <= kMaxPacket;
    return isWhole ? std::move(connection) : nullptr;
}

}  // namespace

bool GuestRpcVsock_Checkpoint(CheckpointState* state) {
    for (int i = 0; auto& connection : rpci.connections) {
        if (Checkpoint_IsRestoring()) {
            connection = RestoreConnection(state, i++);
        } else if (!SaveConnection(state, i++, connection.get())) {
            return false;
        }
    }
    return true;
}

void GuestRpcVsock_Resume() {
    for (const auto& connection : rpci.connections) {
        if (connection == nullptr) {
            continue;
        }
        connection->lastActivityUs = VmTime_ReadVirtualTime();
        if (connection->missing != 0) {
            ReceiveRest(connection.get(), connection->missing);
        } else {
            ReceivePacket(connection.get());
        }
    }
}

void GuestRpcVsock_Start() {
    Listen(&rpci);
    Listen(&tclo);
}

void GuestRpcVsock_CloseConnections() {
    for (Service* const service : {&rpci, &tclo}) {
        for (auto& connection : service->connections) {
            if (connection != nullptr) {
                Close(connection.get());
            }
        }
    }
}

void GuestRpcVsock_Stop() {
    GuestRpcVsock_CloseConnections();
    for (Service* const service : {&rpci, &tclo}) {
        if (service->listener != nullptr) {
            AsyncSocket_Close(std::exchange(service->listener, nullptr));
        }
    }
}

bool GuestRpcVsock_Send(unsigned channel, std::string_view text) {
    Connection* const connection = tclo.connections[channel].get();
    return connection != nullptr && Send(connection, text);
}

void GuestRpcVsock_Close(unsigned channel) { tclo.connections[channel].reset(); }

int64_t GuestRpcVsock_GetLastActivity(unsigned channel) {
    const Connection* const connection = tclo.connections[channel].get();
    return connection != nullptr ? connection->lastActivityUs : 0;
}
