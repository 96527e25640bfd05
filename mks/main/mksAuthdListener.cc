/*
 * Listens on a Unix socket named "mks" and turns the clients that pass its check into remote
 * consoles. TakeClient reads what the connection tells of a client, attaches its descriptor to an
 * AsyncSocket and, if the client is encrypted, starts the SSL accept. ReceiveToken then waits for
 * as many bytes as the token has, and CheckToken compares them and passes the socket to
 * MKSRemoteMgr_AddConsole. One HandOff travels this path as a raw pointer in the handlers' data,
 * and the function that ends the path frees it. Init must have made the listener before PowerOn
 * can poll it.
 */
#include "mks/main/mksAuthdListener.h"

#include <unistd.h>

#include <memory>
#include <string>
#include <vector>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/config/configDB.h"
#include "lib/connect/cnx.h"
#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksMsg.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/main/mksSocketListener.h"

namespace {

// A client on its way in, which its socket's handlers hold.
struct HandOff {
    std::string user;
    std::string address;
    std::string token;       // that the client must send; may be empty
    std::vector<char> sent;  // by the client
};

std::unique_ptr<CnxConnection> listener;
bool isPolling;
constexpr uint32_t kPollFlags =
    PollFlagPeriodic | PollFlagRemoveAtPowerOff | PollFlagRead | PollFlagNoVMLock;

// Ends a hand-off that has gone wrong: it frees the HandOff and closes the socket, so the caller
// must touch neither afterwards. The socket calls it as its error handler, and the functions below
// call it themselves when a step fails.
void MKSAuthdListenerHandleAuthdError(AsyncSocketError error, AsyncSocket* asock, void* data) {
    const std::unique_ptr<HandOff> handOff(static_cast<HandOff*>(data));
    Warning("SOCKET %d (%d) Error during authd-VNC negotiation: (%d) %s.\n",
            AsyncSocket_GetID(asock), AsyncSocket_GetFd(asock), error,
            AsyncSocket_Err2String(error));
    AsyncSocket_Close(asock);
}

void CheckToken(void*, int, AsyncSocket* asock, void* data) {
    std::unique_ptr<HandOff> handOff(static_cast<HandOff*>(data));
    // XOR gives 0 for equal bytes and OR keeps each bit once set, so one wrong byte is enough. For
    // the token "ab" and the answer "ac" the last step gives 0x62 ^ 0x63 = 1, and the client is
    // refused. An empty token leaves it at 0.
    unsigned difference = 0;  // found in the same time wherever they differ
    for (size_t i = 0; i < handOff->token.size(); i++) {
        difference |= static_cast<unsigned>(handOff->token[i] ^ handOff->sent[i]);
    }
    if (difference != 0) {
        Log("MKSAuthdListener: Failed client auth check\n");
        // Released, since the handler takes ownership of the same object, which would otherwise be
        // freed twice.
        MKSAuthdListenerHandleAuthdError(ASOCKERR_INVALID, asock, handOff.release());
        return;
    }
    MKSRemoteMgr_AddConsole(asock, {.userName = handOff->user,
                                    .address = handOff->address,
                                    .source = MKSConsoleSource::Daemon,
                                    .isLocal = handOff->address == "127.0.0.1"});
}

void ReceiveToken(AsyncSocket* asock, HandOff* handOff) {
    if (handOff->token.empty()) {
        CheckToken(nullptr, 0, asock, handOff);
        return;
    }
    // Exactly the token's length is asked for, so CheckToken can index both with the same i.
    handOff->sent.resize(handOff->token.size());
    const AsyncSocketError error = AsyncSocket_Recv(
        asock, handOff->sent.data(), static_cast<int>(handOff->sent.size()), CheckToken, handOff);
    if (error != ASOCKERR_SUCCESS) {
        MKSAuthdListenerHandleAuthdError(error, asock, handOff);
    }
}

void Encrypted(bool ok, AsyncSocket* asock, void* data) {
    if (ok) {
        ReceiveToken(asock, static_cast<HandOff*>(data));
    } else {
        Warning("MKSAuthdListener: SSL accept failed on SSL socket\n");
        MKSAuthdListenerHandleAuthdError(ASOCKERR_CONNECTSSL, asock, data);
    }
}

void TakeClient(void*, std::unique_ptr<CnxConnection> client) {
    if (client == nullptr) {
        Warning("MKSAuthdListener: Failed to complete async op for authd connection!\n");
        return;
    }
    const bool isEncrypted = Cnx_IsSSL(client.get());
    // Kept in strings of its own, since client is destroyed when this function returns, while the
    // handlers still need them.
    auto handOff = std::make_unique<HandOff>(HandOff{.user = Cnx_GetPeerUser(client.get()),
                                                     .address = Cnx_GetPeerIP(client.get()),
                                                     .token = Cnx_GetPeerExtraInfo(client.get())});
    if (isEncrypted && handOff->token.empty() &&
        ConfigDB_GetBool(true, "RemoteDisplay.secureHandoff")) {
        Log("MKSAuthdListener: Cannot authenticate 2nd SSL session\n");
        return;
    }
    const int fd = Cnx_GetPeerFD(client.get(), true);
    const AsyncSocketPollParams poll = MKSRemoteMgr_GetPollParams();
    AsyncSocketError error = ASOCKERR_SUCCESS;
    AsyncSocket* const asock = AsyncSocket_AttachToFd(fd, &poll, &error);
    if (asock == nullptr) {
        Log("MKSAuthdListener: AsyncSocket attach failed, error %d: %s\n", error,
            AsyncSocket_Err2String(error));
        // No AsyncSocket has taken over the descriptor, so it is closed here.
        close(fd);
        return;
    }
    if (!MKSSocketListener_SetNoDelay(asock)) {
        Log("MKSAuthdListener: Failed to %s TCP nodelay for authd connection.\n",
            mks.config.remoteDisplayNodelay ? "enable" : "disable");
    }
    HandOff* const data = handOff.release();
    AsyncSocket_SetErrorFn(asock, MKSAuthdListenerHandleAuthdError, data);
    if (!isEncrypted) {
        ReceiveToken(asock, data);
        return;
    }
    error = AsyncSocket_StartSslAccept(asock, nullptr, Encrypted, data);
    if (error != ASOCKERR_SUCCESS) {
        MKSAuthdListenerHandleAuthdError(error, asock, data);
    }
}

void MKSAuthdListener(void*) {
    Cnx_Accept(listener.get(),
               {.receive = TakeClient, .classes = PollMaskMks, .lock = mksLocks.mksLock});
}

}  // namespace

bool MKSAuthdListener_Init() {
    const std::unique_ptr<CnxConnectParams> params = Cnx_NewConnectParams();
    std::unique_ptr<CnxConnection> connection = Cnx_NewConnection();
    Cnx_SetUnixSocketParams(params.get(), "mks", nullptr, nullptr, 0);
    if (!Cnx_PrepareToListen(params.get(), connection.get())) {
        return false;
    }
    listener = std::move(connection);
    return true;
}

void MKSAuthdListener_Exit() { listener.reset(); }

bool MKSAuthdListener_PowerOn() {
    // Without a listener the machine still powers on, and isPolling stays false, so that PowerOff
    // has nothing to remove.
    if (listener == nullptr) {  // the user has been told
        return true;
    }
    isPolling =
        Poll_Callback(PollMaskMks, kPollFlags, MKSAuthdListener, nullptr, PollDevice,
                      Cnx_GetWaitFD(listener.get(), false), mksLocks.mksLock) == PollSuccess;
    return isPolling;
}

void MKSAuthdListener_PowerOff() {
    if (isPolling) {
        Poll_CallbackRemove(PollMaskMks, kPollFlags, MKSAuthdListener, nullptr, PollDevice);
        isPolling = false;
    }
}
