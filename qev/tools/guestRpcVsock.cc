// Commands from the guest over vSockets: only there the machine knows whether the guest's
// administrator gives them.
//
// A packet is a data map (lib/dict/dataMap.h), which begins with its length. The guest's has a kind
// and the command line, the machine's answer only a text.
#include <algorithm>
#include <array>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/dict/dataMap.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/err.h"
#include "qev/calls/vsock.h"
#include "qev/main/device/device.h"
#include "qev/tools/guestRpcInt.h"

namespace {

constexpr uint32_t kPort = 976;
constexpr uint32_t kMaxPacket = 0x10000;
constexpr uint32_t kFirstOpenPort = 1'024;  // lower ones belong to the guest's administrator
constexpr size_t kMaxConnections = 8;
enum PacketField : uint32_t { FIELD_KIND = 1, FIELD_PAYLOAD = 2 };
constexpr int64_t kKeepAlive = 2;  // a packet without a command

struct Connection {
    AsyncSocket* socket;
    GuestRpcChannelInfo info;
    std::vector<uint8_t> packet;  // with its length
    std::vector<uint8_t> answer;  // until it is sent

    ~Connection() { AsyncSocket_Close(socket); }
};
// Guarded by the default device lock, with which all callbacks run.
std::array<std::unique_ptr<Connection>, kMaxConnections> connections;
AsyncSocket* listener = nullptr;

void Close(Connection* connection) {
    GUEST_LOG("GuestRpc: Closing channel %u connection %d\n", connection->info.channel,
              AsyncSocket_GetID(connection->socket));
    connections[connection->info.channel].reset();
}

void ReceivePacket(Connection* connection);

// Also called, with less than all, when the connection closes.
void OnAnswerSent(const void*, int length, AsyncSocket* socket, void* data) {
    auto* const connection = static_cast<Connection*>(data);
    if (AsyncSocket_GetState(socket) == AsyncSocketConnected &&
        static_cast<size_t>(length) == connection->answer.size()) {
        ReceivePacket(connection);
    }
}

// False when the connection is to be closed.
bool Serve(Connection* connection) {
    DataMap packet;
    int64_t kind = 0;
    const std::string* command = nullptr;
    if (DataMap_Deserialize(connection->packet, &packet) != DataMapResult::Success ||
        DataMap_GetInt64(packet, FIELD_KIND, &kind) != DataMapResult::Success) {
        GUEST_LOG("GuestRpc: Error in dataMap decoding for conn %d\n",
                  AsyncSocket_GetID(connection->socket));
        return false;
    }
    if (DataMap_GetString(packet, FIELD_PAYLOAD, &command) != DataMapResult::Success) {
        GUEST_LOG("GuestRpc: Empty payload for conn %d\n", AsyncSocket_GetID(connection->socket));
        if (kind == kKeepAlive) {
            ReceivePacket(connection);
        }
        return kind == kKeepAlive;
    }
    constexpr char kProtocol[] = "RPCI vsock";
    const unsigned channel = connection->info.channel;
    GuestRpcAudit(kProtocol, channel, GuestRpcDirection::Incoming, {}, *command);
    std::string text;
    GuestRpcRunCommand(connection->info, *command, &text);
    GuestRpcAudit(kProtocol, channel, GuestRpcDirection::Outgoing, {}, text);
    DataMap answer;
    connection->answer.clear();
    return DataMap_SetString(&answer, FIELD_PAYLOAD, std::move(text), DataMapReplace::Yes) ==
               DataMapResult::Success &&
           DataMap_Serialize(answer, &connection->answer) == DataMapResult::Success &&
           AsyncSocket_Send(connection->socket, connection->answer.data(),
                            static_cast<int>(connection->answer.size()), OnAnswerSent,
                            connection) == ASOCKERR_SUCCESS;
}

void OnPacket(void*, int, AsyncSocket* socket, void* data) {
    auto* const connection = static_cast<Connection*>(data);
    // Nothing more is taken until the answer is on its way.
    AsyncSocket_CancelRecv(socket, nullptr, nullptr, nullptr);
    if (!Serve(connection)) {
        Close(connection);
    }
}

void OnLength(void*, int, AsyncSocket* socket, void* data) {
    auto* const connection = static_cast<Connection*>(data);
    const auto length = LoadBigEndian<uint32_t>(connection->packet.data());
    if (length == 0 || length > kMaxPacket) {
        GUEST_WARNING("GuestRpc: Msg size larger than expected, closing channel.\n");
        return Close(connection);
    }
    connection->packet.resize(sizeof length + length);
    if (AsyncSocket_Recv(socket, connection->packet.data() + sizeof length,
                         static_cast<int>(length), OnPacket, connection) != ASOCKERR_SUCCESS) {
        Close(connection);
    }
}

void ReceivePacket(Connection* connection) {
    connection->packet.resize(sizeof(uint32_t));
    if (AsyncSocket_Recv(connection->socket, connection->packet.data(), sizeof(uint32_t), OnLength,
                         connection) != ASOCKERR_SUCCESS) {
        Close(connection);
    }
}

void OnError(AsyncSocketError error, AsyncSocket* socket, void* data) {
    auto* const connection = static_cast<Connection*>(data);
    GUEST_LOG("GuestRpc: Got error for channel %u connection %d: %s\n", connection->info.channel,
              AsyncSocket_GetID(socket), AsyncSocket_Err2String(error));
    Close(connection);
}

// A free place, or that of a program without privileges. Null when there is none.
std::unique_ptr<Connection>* FindPlace() {
    auto place = std::ranges::find_if(connections,
                                      [](const auto& connection) { return connection == nullptr; });
    if (place == connections.end()) {
        place = std::ranges::find_if(
            connections, [](const auto& connection) { return !connection->info.isPrivileged; });
    }
    return place == connections.end() ? nullptr : &*place;
}

void OnAccept(AsyncSocket* socket, void*) {
    std::unique_ptr<Connection>* const place = FindPlace();
    if (place == nullptr) {
        GUEST_LOG("GuestRpc: Too many RPCI vsocket channels opened.\n");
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
    const auto channel = static_cast<uint16_t>(place - connections.data());
    place->reset(new Connection{
        .socket = socket,
        .info = {.channel = channel, .overVsock = true, .isPrivileged = port < kFirstOpenPort}});
    GUEST_LOG("GuestRpc: Got RPCI vsocket connection %d, assigned to channel %u.\n",
              AsyncSocket_GetID(socket), channel);
    AsyncSocket_SetErrorFn(socket, OnError, place->get());
    ReceivePacket(place->get());
}

}  // namespace

void GuestRpcVsock_Start() {
    if (!ConfigDB_GetBool(true, "guest_rpc.rpci.usevsocket")) {
        Log("GuestRpc: Using vsocket for RPCI messaging is disabled.\n");
        return;
    }
    const AsyncSocketPollParams poll = {.lock = Device_GetDefaultLock()};
    int error = 0;
    listener = AsyncSocketQEV_Listen(kPort, OnAccept, nullptr, &poll, &error);
    if (listener == nullptr) {
        Log("GuestRpc: Could not create RPCI listening socket: %s\n", Err_ErrnoToString(error));
    } else {
        Log("GuestRpc: Successfully created RPCI listening socket.\n");
    }
}

void GuestRpcVsock_CloseConnections() {
    for (auto& connection : connections) {
        connection.reset();
    }
}

void GuestRpcVsock_Stop() {
    GuestRpcVsock_CloseConnections();
    if (listener != nullptr) {
        AsyncSocket_Close(std::exchange(listener, nullptr));
    }
}
