// Clients' connections: reading requests off their sockets and writing to them.
#include <algorithm>
#include <utility>

#include "lib/log/log.h"
#include "lib/ssl/ssl.h"
#include "management/automation/automationInt.h"
#include "management/automation/connectionTransfer.h"
#include "qev/main/config/configLayers.h"

namespace {

// What may wait for a client that doesn't read. More than the largest message.
constexpr size_t kMaxQueuedBytes = 2 * kJolMaxMessage;

std::vector<VMAutomationConnectionPtr> connections;  // newest first
uint32_t connectionsMade = 0;

VMAutomationConnectionPtr Find(const void* connection) {
    const auto found = std::ranges::find(connections, connection, &VMAutomationConnectionPtr::get);
    return found == connections.end() ? nullptr : *found;
}

void VMAutomationConnectionError(AsyncSocketError error, AsyncSocket*, void* data) {
    const VMAutomationConnectionPtr connection = Find(data);
    if (connection != nullptr) {
        Log("VMAutomation: Connection Error (%d) on connection %u.\n", error, connection->id);
        VMAutomationCloseConnection(connection, VMAutomationEnd::Closed);
    }
}

void Answer(const VMAutomationConnectionPtr& connection, const JolRequestHeader& request,
            JolError error) {
    VMAutomation_Refuse(connection, request, error);
    VMAutomationListenForNextMessage(connection);
}

// ---- Receiving -------------------------------------------------------------------------------

void Receive(const VMAutomationConnectionPtr& connection, AsyncSocketRecvFn done) {
    if (connection->socket == nullptr) {
        return;  // closed by what the last request has brought about
    }
    uint8_t* const buffer = connection->message.data() + connection->received;
    const int length = static_cast<int>(connection->message.size() - connection->received);
    const AsyncSocketError error =
        connection->privileged && !connection->isSSL
            ? AsyncSocket_RecvPassedFd(connection->socket, buffer, length, done, connection.get())
            : AsyncSocket_Recv(connection->socket, buffer, length, done, connection.get());
    if (error != ASOCKERR_SUCCESS) {
        Warning("VMAutomation: Failed to receive next message: %s.\n",
                AsyncSocket_Err2String(error));
        VMAutomationCloseConnection(connection, VMAutomationEnd::Closed);
    }
}

// Another process passes descriptors, with the header or behind it.
void TakeDescriptor(const VMAutomationConnectionPtr& connection) {
    if (const int fd = AsyncSocket_GetReceivedFd(connection->socket); fd >= 0) {
        connection->passedFd.Reset(fd);
    }
}

void Process(const VMAutomationConnectionPtr& connection) {
    const JolError error =
        VMAutomation_AuthenticateSequenceNumber(connection.get(), connection->message);
    if (error != JOL_OK) {
        Log("%s: VMAutomation_AuthenticateSequenceNumber failed error=%ld \n",
            "VMAutomationReceiveData", static_cast<long>(error));
        JolRequestHeader request;
        (void)JolMsg_CheckRequest(connection->message, &request);
        return Answer(connection, request, error);
    }
    VMAutomationProcessMessage(connection, std::exchange(connection->message, {}),
                               std::move(connection->passedFd), VMAutomationOrigin::Socket);
    VMAutomationListenForNextMessage(connection);
}

void VMAutomationReceiveData(void*, int, AsyncSocket*, void* data) {
    if (const VMAutomationConnectionPtr connection = Find(data); connection != nullptr) {
        TakeDescriptor(connection);
        Process(connection);
    }
}

// The header has come.
void VMAutomationReceiveMessage(void*, int, AsyncSocket*, void* data) {
    const VMAutomationConnectionPtr connection = Find(data);
    if (connection == nullptr) {
        return;
    }
    TakeDescriptor(connection);
    JolRequestHeader request;
    const JolError error = JolMsg_CheckRequest(connection->message, &request);
    if (error != JOL_OK) {
        Warning("VMAutomation: Invalid request message received over AsyncSocket.\n");
        return Answer(connection, request, error);
    }
    if (request.common.totalLength == connection->message.size()) {
        return Process(connection);
    }
    VMAutomation_ReceiveRest(connection);
}

}  // namespace

const std::vector<VMAutomationConnectionPtr>& VMAutomation_GetConnections() { return connections; }

VMAutomationConnectionPtr VMAutomationNewConnection(int fd, bool privileged, bool isSSL) {
    Descriptor descriptor(fd);
    const int32_t max = ConfigDB_GetInt32(30, "vmautomation.maxNumConnections");
    const auto open = static_cast<int>(connections.size());
    if (open >= max) {
        Log("VMAutomation: Cannot accept new connections, already have %d open connections "
            "(max %d)\n",
            open, max);
        return nullptr;
    }
    SSLSock* const sslSock = SSL_SockNew(descriptor.Take(), true);
    const AsyncSocketPollParams poll = {.pollClass = PollMaskMainThread};
    AsyncSocketError error = ASOCKERR_SUCCESS;
    AsyncSocket* const socket = AsyncSocket_AttachToSSLSock(sslSock, &poll, &error);
    if (socket == nullptr) {
        Warning("VMAutomation: Unable to attach AsyncSocket to the SSL socket.\n");
        SSL_SockClose(sslSock);
        return nullptr;
    }
    auto connection = std::make_shared<VMAutomationConnection>();
    connection->privileged = privileged;
    connection->isSSL = isSSL;
    AsyncSocket_SetErrorFn(socket, VMAutomationConnectionError, connection.get());
    // An answer is on its way before the process ends or the machine goes on.
    AsyncSocket_SetSendLowLatencyMode(socket, true);
    if (isSSL && !AsyncSocket_AcceptSSL(socket, nullptr)) {
        Warning("VMAutomation: Unable to accept new connection on the SSL socket.\n");
        AsyncSocket_Close(socket);
        return nullptr;
    }
    connection->socket = socket;
    return connection;
}

void VMAutomationAddConnection(const VMAutomationConnectionPtr& connection) {
    connection->id = connectionsMade++;
    connections.insert(connections.begin(), connection);
}

void VMAutomationListenForNextMessage(const VMAutomationConnectionPtr& connection) {
    connection->message.assign(kJolHeaderSize, 0);
    connection->received = 0;
    connection->passedFd.Reset();
    Receive(connection, VMAutomationReceiveMessage);
}

void VMAutomation_ReceiveRest(const VMAutomationConnectionPtr& connection) {
    JolRequestHeader request;
    connection->received = connection->message.size();
    if (connection->received < kJolHeaderSize) {
        connection->message.resize(kJolHeaderSize);
        return Receive(connection, VMAutomationReceiveMessage);
    }
    (void)JolMsg_CheckRequest(connection->message, &request);
    connection->message.resize(request.common.totalLength);
    Receive(connection, VMAutomationReceiveData);
}

void VMAutomationCloseConnection(VMAutomationConnectionPtr connection, VMAutomationEnd end) {
    if (std::ranges::count(connections, connection) == 0) {
        Jol_Debug("VMAutomation: Closing an already closed connection.\n");
        return;
    }
    VMAutomation_AbortHotPlugBatch(connection);
    VMAutomationDiscardActiveCommands(connection, end);
    // Whoever still owes the daemon's token would be served by the new process without it.
    const bool moves =
        end == VMAutomationEnd::HandedOver && !connection->isSSL && connection->token.empty();
    if (moves) {
        VMAutomationTransferConnection(connection);
    }
    for (const VMAutomationPostponed& postponed : VMAutomation_TakeQueuedCommands(connection)) {
        if (end != VMAutomationEnd::Closed && !moves) {
            JolRequestHeader request;
            (void)JolMsg_CheckRequest(postponed.message, &request);
            VMAutomation_Refuse(connection, request, JOL_E_OBJECT_IS_BUSY);
        }
    }
    if (connection->hasSentInput) {
        VMAutomation_ReleaseInput();
    }
    std::erase(connections, connection);
    AsyncSocket_Close(std::exchange(connection->socket, nullptr));
    connection->pendingTransfer.reset();
    Jol_Debug("VMAutomation: currConnections down to: %zu\n", connections.size());
}

void VMAutomation_Send(const VMAutomationConnectionPtr& to, std::vector<uint8_t> message) {
    // An error closes the connection within the call, and frees the command that `to` may be in.
    const VMAutomationConnectionPtr connection = to;
    if (!vmAutomation.initialized || connection->socket == nullptr || message.empty()) {
        return;
    }
    struct Sending {
        VMAutomationConnectionPtr connection;
        std::vector<uint8_t> message;
    };
    connection->queuedBytes += message.size();
    auto sending = std::make_unique<Sending>(connection, std::move(message));
    const AsyncSocketError error = AsyncSocket_Send(
        connection->socket, sending->message.data(), static_cast<int>(sending->message.size()),
        [](const void*, int, AsyncSocket*, void* data) {
            const std::unique_ptr<Sending> sent(static_cast<Sending*>(data));
            sent->connection->queuedBytes -= sent->message.size();
        },
        sending.get());
    if (error == ASOCKERR_SUCCESS) {
        sending.release();  // deleted when it is sent
    }
    if (connection->queuedBytes > kMaxQueuedBytes) {
        Warning("VMAutomation: connection %u doesn't read what it gets.\n", connection->id);
        VMAutomationCloseConnection(connection, VMAutomationEnd::Closed);
    }
}
