#include "management/automation/connectionTransfer.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "lib/connect/cnxUnix.h"
#include "lib/log/log.h"
#include "lib/misc/random.h"
#include "qev/main/config/configFile.h"

namespace {

constexpr char kSocketName[] = "testAutomation-fd";
constexpr int kTimeoutSeconds = 20;
constexpr int kFlushMs = 10'000;

// The channel to the new process. Once a request has failed, all others do.
class JolCmd {
  public:
    [[nodiscard]] bool Connect(const std::string& configPath) {
        Descriptor door(CnxUnix_ConnectToPath(configPath, kSocketName, 0, kTimeoutSeconds));
        int ends[2] = {-1, -1};
        if (!door || socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
            return false;
        }
        socket_.Reset(ends[0]);
        const Descriptor theirs(ends[1]);
        const timeval timeout = {.tv_sec = kTimeoutSeconds, .tv_usec = 0};
        setsockopt(socket_.Get(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
        setsockopt(socket_.Get(), SOL_SOCKET, SO_SNDTIMEO, &timeout, sizeof timeout);
        return Random_Crypto(sizeof cookie_, &cookie_) &&
               CnxUnix_PassFD(door.Get(), theirs.Get(), {});
    }

    // The answer's error, or JOL_E_FAIL when none came. `fd` may be -1.
    [[nodiscard]] JolError Request(JolCommand command, std::span<const uint8_t> body, int fd) {
        const uint64_t cookie = cookie_++;
        const std::vector<uint8_t> request =
            JolMsg_NewRequest(command, cookie, JOL_REQUEST_ANY_STATE, body);
        JolResponseHeader response = {};
        if (request.empty() || !socket_) {
            return JOL_E_FAIL;
        }
        // The descriptor comes with the header.
        if (!Send(std::span(request).first(kJolHeaderSize), fd) ||
            !Send(std::span(request).subspan(kJolHeaderSize), -1) || !Receive(&response) ||
            response.cookie != cookie) {
            Log("%s failed\n", "JolCmdRequestReplyWithFD");
            socket_.Reset();
            return JOL_E_FAIL;
        }
        return static_cast<JolError>(response.error);
    }

  private:
    bool Send(std::span<const uint8_t> bytes, int fd) const {
        while (!bytes.empty()) {
            iovec part = {const_cast<uint8_t*>(bytes.data()), bytes.size()};
            msghdr message = {};
            message.msg_iov = &part;
            message.msg_iovlen = 1;
            alignas(cmsghdr) char control[CMSG_SPACE(sizeof fd)] = {};
            if (fd >= 0) {
                message.msg_control = control;
                message.msg_controllen = sizeof control;
                cmsghdr* const header = CMSG_FIRSTHDR(&message);
                header->cmsg_level = SOL_SOCKET;
                header->cmsg_type = SCM_RIGHTS;
                header->cmsg_len = CMSG_LEN(sizeof fd);
                memcpy(CMSG_DATA(header), &fd, sizeof fd);
            }
            const ssize_t sent = sendmsg(socket_.Get(), &message, MSG_NOSIGNAL);
            if (sent < 0 && errno != EINTR) {
                return false;
            }
            if (sent > 0) {
                bytes = bytes.subspan(static_cast<size_t>(sent));
                fd = -1;
            }
        }
        return true;
    }

    bool ReceiveBytes(std::span<uint8_t> bytes) const {
        while (!bytes.empty()) {
            const ssize_t received = recv(socket_.Get(), bytes.data(), bytes.size(), 0);
            if (received == 0 || (received < 0 && errno != EINTR)) {
                return false;
            }
            bytes = bytes.subspan(static_cast<size_t>(std::max<ssize_t>(received, 0)));
        }
        return true;
    }

    // The next response. Events may come before it.
    bool Receive(JolResponseHeader* response) const {
        do {
            std::vector<uint8_t> message(kJolHeaderSize);
            if (!ReceiveBytes(message) || JolMsg_CheckResponse(message, response) != JOL_OK) {
                return false;
            }
            message.resize(response->common.totalLength);
            if (!ReceiveBytes(std::span(message).subspan(kJolHeaderSize))) {
                return false;
            }
        } while ((response->common.flags & JOL_MSG_EVENT) != 0);
        return true;
    }

    Descriptor socket_;
    uint64_t cookie_ = 0;
};

// The body of the two requests that carry bytes: their length, that of an unused second block, and
// the bytes.
std::vector<uint8_t> Embed(std::span<const uint8_t> bytes) {
    std::vector<uint8_t> body;
    JolMsg_Append<uint32_t>(&body, static_cast<uint32_t>(bytes.size()));
    JolMsg_Append<uint32_t>(&body, 0);
    body.insert(body.end(), bytes.begin(), bytes.end());
    return body;
}

// What has come of the next request.
std::span<const uint8_t> TakeReceived(VMAutomationConnection* connection) {
    int received = 0;
    if (AsyncSocket_CancelRecvEx(connection->socket, &received, nullptr, nullptr, true) !=
        ASOCKERR_SUCCESS) {
        return {};
    }
    return std::span(connection->message)
        .first(connection->received + static_cast<size_t>(received));
}

JolError TransferConnection(JolCmd* channel, const VMAutomationConnection& connection) {
    SecretText key;
    if (connection.sessionKey != nullptr &&
        CryptoKey_Export(connection.sessionKey.get(), nullptr, &key) != CryptoError::Success) {
        return JOL_E_CRYPTO_ERROR;
    }
    std::vector<uint8_t> body = {connection.privileged};
    JolMsg_Append<uint32_t>(&body, static_cast<uint32_t>(key.size()));
    JolMsg_Append<uint32_t>(&body, 0);
    const std::span<const uint8_t> bytes = Secret_AsBytes(key);
    body.insert(body.end(), bytes.begin(), bytes.end());
    const JolError error = channel->Request(JOL_COMMAND_TRANSFER_CONNECTION, body,
                                            AsyncSocket_GetFd(connection.socket));
    explicit_bzero(body.data(), body.size());
    return error;
}

bool Transfer(const VMAutomationConnectionPtr& connection) {
    JolCmd channel;
    if (!channel.Connect(ConfigDB_GetConfigFilePath().value_or(""))) {
        Log("%s: Error: Could not connect to the new QEV.\n", __func__);
        return false;
    }
    if (TransferConnection(&channel, *connection) != JOL_OK) {
        Log("%s: Error: Could not transfer the connection.\n", __func__);
        return false;
    }
    for (const VMAutomationPostponed& postponed : VMAutomation_TakeQueuedCommands(connection)) {
        if (channel.Request(JOL_COMMAND_TRANSFER_REQUEST, Embed(postponed.message),
                            postponed.passedFd.Get()) != JOL_OK) {
            Log("%s: Error: Could not transfer pending commands.\n", __func__);
            return false;
        }
    }
    if (channel.Request(JOL_COMMAND_TRANSFER_FINAL_DATA, Embed(TakeReceived(connection.get())),
                        connection->passedFd.Get()) != JOL_OK) {
        Log("%s: Error: Could not transfer final data.\n", __func__);
        return false;
    }
    return true;
}

}  // namespace

void VMAutomationTransferConnection(const VMAutomationConnectionPtr& connection) {
    Log("Passing connection %u...\n", connection->id);
    // A descriptor that moves takes none of the answers along that wait here.
    if (AsyncSocket_Flush(connection->socket, kFlushMs) != ASOCKERR_SUCCESS) {
        Log("%s: Failed to flush socket\n", __func__);
        return;
    }
    if (Transfer(connection)) {
        Log("Connection %u was successfully transferred to new QEV.\n", connection->id);
    }
}

void VMAutomation_StartTransferredConnection(const VMAutomationConnectionPtr& connection,
                                             std::span<const uint8_t> received,
                                             Descriptor passedFd) {
    VMAutomationAddConnection(connection);
    for (VMAutomationPostponed& postponed : std::exchange(connection->transferredRequests, {})) {
        postponed.connection = connection;
        VMAutomationQueueCommand(std::move(postponed));
    }
    connection->message.assign(received.begin(), received.end());
    if (received.size() < kJolHeaderSize) {
        return VMAutomation_ReceiveRest(connection);
    }
    JolRequestHeader request;
    if (JolMsg_CheckRequest(received, &request) != JOL_OK ||
        request.common.totalLength < received.size()) {
        Log("%s: Invalid message forwarded.\n", __func__);
        return VMAutomationCloseConnection(connection, VMAutomationEnd::Closed);
    }
    connection->passedFd = std::move(passedFd);
    if (request.common.totalLength > received.size()) {
        return VMAutomation_ReceiveRest(connection);
    }
    VMAutomationQueueCommand(
        {connection, std::exchange(connection->message, {}), std::move(connection->passedFd)});
    VMAutomationListenForNextMessage(connection);
}
