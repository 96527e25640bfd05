#include "qev/vmdb/connections.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <set>

#include "lib/config/configDB.h"
#include "lib/connect/cnx.h"
#include "lib/connect/cnxUnix.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/err.h"
#include "lib/misc/host/id.h"
#include "lib/misc/host/localSocket.h"
#include "lib/misc/secret.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/ssl/ssl.h"
#include "lib/user/msg.h"
#include "lib/vmdb/cnx.h"
#include "lib/vmdb/vmdbPath.h"
#include "lib/vmdbcnx/pipeStreams.h"
#include "qev/main/qev.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

constexpr char kUITag[] = "ui";
constexpr char kConnections[] = "/db/connection/#";
constexpr uint32_t kListenFlags = PollFlagPeriodic | PollFlagRead;

// A claim of the configuration file holds while this socket answers. It listens before the claim
// is made and in every process, which the clients' socket doesn't.
constexpr char kLiveSocket[] = "qev-live";
constexpr char kClientSocket[] = "qev-vmdb";

// What the process was started with.
struct Instance {
    int duplexFd = -1;
    int transportFd = -1;
    int number = 0;  // 0: the primary instance
    std::optional<std::string> user;
    std::string tag = kUITag;
    std::string configPath;
    bool hasClaim = false;
};
Instance instance;

std::unique_ptr<CnxConnection> liveListener;
std::unique_ptr<CnxConnection> clientListener;
bool acceptsClients = false;

// ---- The arguments: "duplex=7;transport=9;msgs=ui" ---------------------------------------------

std::optional<std::string> GetArg(std::string_view arguments, std::string_view key) {
    while (!arguments.empty()) {
        const size_t end = arguments.find(';');
        std::string_view item = arguments.substr(0, end);
        item.remove_prefix(std::min(item.find_first_not_of(' '), item.size()));
        if (item.starts_with(key)) {
            return std::string(item.substr(key.size()));
        }
        arguments.remove_prefix(end == std::string_view::npos ? arguments.size() : end + 1);
    }
    return {};
}

int GetNumber(std::string_view arguments, std::string_view key, int fallback) {
    const std::optional<std::string> text = GetArg(arguments, key);
    int value = text ? 0 : fallback;
    if (text) {
        std::from_chars(text->data(), text->data() + text->size(), value);
    }
    return value;
}

// ---- Lost connections --------------------------------------------------------------------------

uint32_t numClients;  // that see the tree over a connection
std::set<void (*)(const std::string&)> lostHandlers;

// The process may end with the last of them.
void ConnectionLost(std::span<const VmdbUpdate> updates, VmdbCallbackFn callback) {
    if (!updates.empty()) {
        const std::string& path = updates.front().path;
        (void)Vmdb_UnregisterCallback(QEVVmdb_GetRequestCtx(), path, callback);
        // "/db/connection/#1a/lastError/"
        const std::string client(
            VmdbUtil_GetLastComponent(VmdbUtil_ParentPath(path)).substr(strlen("#")));
        for (const auto lost : lostHandlers) {
            lost(client);
        }
    }
    if (--numClients == 0) {
        QEVVmdb_EnableIdleExit();
    }
}

void QEVVmdbConnectionLostCb(void*, std::span<const VmdbUpdate> updates) {
    ConnectionLost(updates, QEVVmdbConnectionLostCb);
}

// The standard streams belong to whoever started the process, and go with him.
void QEVVmdbPrimaryConnectionLostCb(void*, std::span<const VmdbUpdate> updates) {
    if (!ConfigDB_GetBool(false, "qev.stdio.keep")) {
        QEVRedirectStdio(-1, -1, -1);
    }
    ConnectionLost(updates, QEVVmdbPrimaryConnectionLostCb);
}

// ---- Publishing --------------------------------------------------------------------------------

// Shows the tree to the peer, who acts as `user`. False when that failed; the pipe is closed then.
bool QEVVmdb_Publish(std::unique_ptr<VmdbPipe> pipe, const std::optional<std::string>& user,
                     const std::string& tag, VmdbCallbackFn onLost) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr) {
        return false;
    }
    std::optional<std::string> identity;
    if (user) {
        identity = "U:" + *user;
    }
    std::string node;
    VmdbError error =
        VmdbAddConnectionOnPipe(QEVVmdb_GetDb(), VmdbCnxType::Publisher, std::move(pipe),
                                QEVVmdb_GetPumpedPoll(), identity, 0, &node);
    if (error >= 0) {
        error = Vmdb_Set(context.get(), node + "tag", tag);
    }
    if (error >= 0) {
        error = Vmdb_RegisterCallback(QEVVmdb_GetRequestCtx(), node + "lastError/", VMDB_CB_UPDATES,
                                      onLost);
    }
    if (error < 0) {
        Log("%s failed. ret = %s\n", __func__, Vmdb_GetErrorText(error));
        if (!node.empty()) {
            (void)VmdbDbRemoveCnx(QEVVmdb_GetDb(), node);
        }
    }
    numClients += error >= 0;
    return error >= 0;
}

bool SetNonBlocking(int fd) {
    const int flags = fcntl(fd, F_GETFL);
    if (flags == -1) {
        Warning("fcntl(F_GETFL) failed: %s\n", Err_LastErrnoString());
        return false;
    }
    if (fcntl(fd, F_SETFL, flags | O_NONBLOCK) == -1) {
        Warning("fcntl(F_SETFL) failed: %s\n", Err_LastErrnoString());
        return false;
    }
    return true;
}

// A silent client must not hold up the machine: its TLS handshake goes on in the pipe.
std::unique_ptr<VmdbPipe> MakePipe(int fd, bool isSSL) {
    if (!SetNonBlocking(fd)) {
        close(fd);
        return nullptr;
    }
    if (!isSSL) {
        return VmdbPipeStreams_Create(fd);
    }
    SSLSock* const socket = SSL_SockNew(fd, true);
    if (!SSL_SockAccept(socket)) {
        SSL_SockClose(socket);
        return nullptr;
    }
    return VmdbPipeStreams_Create(socket);
}

void QEVVmdbTakeClient(void*, std::unique_ptr<CnxConnection> client) {
    const char* const name = "QEVVmdbAcceptVmdbConnection";
    if (client == nullptr) {
        Warning("%s: Failed to get connection on vmdb port\n", name);
        return;
    }
    std::optional<std::string> user;
    if (const std::string peer = Cnx_GetPeerUser(client.get()); !peer.empty()) {
        user = peer;
    }
    std::unique_ptr<VmdbPipe> pipe =
        MakePipe(Cnx_GetPeerFD(client.get(), true), Cnx_IsSSL(client.get()));
    if (pipe != nullptr &&
        !QEVVmdb_Publish(std::move(pipe), user, kUITag, QEVVmdbConnectionLostCb)) {
        Log("%s: call to QEVVmdb_Publish(userName '%s') failed.\n", name,
            user ? user->c_str() : "NULL");
    }
}

void QEVVmdbAcceptVmdbConnection(void*) {
    Cnx_Accept(clientListener.get(), {.receive = QEVVmdbTakeClient});
}

// ---- Sockets -----------------------------------------------------------------------------------

// Null on failure.
std::unique_ptr<CnxConnection> Listen(const char* name, uint32_t flags, PollCallbackFn accept) {
    const std::unique_ptr<CnxConnectParams> params = Cnx_NewConnectParams();
    Cnx_SetUnixSocketParams(params.get(), name, nullptr, nullptr, 0);
    std::unique_ptr<CnxConnection> listener = Cnx_NewConnection();
    if (!Cnx_PrepareToListen(params.get(), listener.get()) ||
        Poll_Callback(PollMaskMainThread, flags, accept, nullptr, PollDevice,
                      Cnx_GetWaitFD(listener.get(), false), nullptr) != PollSuccess) {
        return nullptr;
    }
    return listener;
}

void StopListening(std::unique_ptr<CnxConnection>* listener, uint32_t flags,
                   PollCallbackFn accept) {
    if (*listener != nullptr) {
        Poll_CallbackRemove(PollMaskMainThread, flags, accept, nullptr, PollDevice);
        listener->reset();
    }
}

// Whoever connects learns that the process lives, and no more.
constexpr uint32_t kLiveFlags = kListenFlags | PollFlagNoVMLock;
void QEVVmdbLiveAccept(void*) { Cnx_Refuse(liveListener.get()); }

// Tells who has the machine, unless it is a process of another container, which has no id here.
void AppendOwner() {
    const RootScope root;  // it may be another user's
    const Descriptor live(CnxUnix_ConnectSocket(instance.configPath,
                                                std::string(kLiveSocket) + "-fd", instance.number));
    if (const pid_t owner = LocalSocket_GetPeer(live.Get()).pid; owner > 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.ipc.alreadyRuns)This virtual machine already runs, as process %u. Power "
            "it off before you start it again.\n",
            static_cast<unsigned>(owner));
    }
}

bool ClaimConfigFile() {
    if (!instance.hasClaim && !instance.configPath.empty()) {
        instance.hasClaim = CnxUnix_UseConfigFile(instance.configPath, CnxConfigFile::Claim,
                                                  kLiveSocket, instance.number);
        if (!instance.hasClaim) {
            AppendOwner();
            Msg_AppendAndPost(
                MsgSeverity::Error,
                "@&!*@*@(msg.ipc.useConfigFileFailed)Failed to get exclusive lock on the "
                "configuration file. Another Zorvan process might be running using this "
                "configuration file.");
            return false;
        }
    }
    return true;
}

bool PublishDuplex() {
    if (instance.duplexFd == -1) {
        return true;
    }
    Log("Connecting '%s' to fd '%d' with user '%s'\n", instance.tag.c_str(), instance.duplexFd,
        instance.user ? instance.user->c_str() : "NULL");
    std::unique_ptr<VmdbPipe> pipe = MakePipe(instance.duplexFd, false);
    if (pipe == nullptr) {
        Warning("%s: failed to accept\n", "QEVVmdb_IPCInit");
        return false;
    }
    QEVVmdb_Publish(std::move(pipe), instance.user, instance.tag, QEVVmdbPrimaryConnectionLostCb);
    return true;
}

bool QEVVmdb_IPCInit() {
    liveListener = Listen(kLiveSocket, kLiveFlags, QEVVmdbLiveAccept);
    if (liveListener == nullptr) {
        Log("%s: Failed to set up liveness socket\n", "QEVVmdbLiveInit");
        return false;
    }
    if (!PublishDuplex() || !ClaimConfigFile()) {
        StopListening(&liveListener, kLiveFlags, QEVVmdbLiveAccept);
        return false;
    }
    return true;
}

void QEVVmdb_IPCExit() {
    QEVVmdb_StopListen();
    clientListener.reset();
    StopListening(&liveListener, kLiveFlags, QEVVmdbLiveAccept);
    if (instance.hasClaim && !CnxUnix_UseConfigFile(instance.configPath, CnxConfigFile::Release,
                                                    kLiveSocket, instance.number)) {
        Warning("%s: Cannot unregister VMDB socket\n", __func__);
    }
    QEVVmdb_EndIntake();
    QEVVmdbRefuseRequests();
    Log("Flushing QEV VMDB connections\n");
    QEVVmdb_FlushConnections();
    (void)VmdbDbRemoveCnx(QEVVmdb_GetDb());
}

}  // namespace

bool QEVVmdb_ParseInstanceArgs(const std::string& arguments, const std::string& configPath) {
    instance = {.duplexFd = GetNumber(arguments, "duplex=", -1),
                .transportFd = GetNumber(arguments, "transport=", -1),
                .number = GetNumber(arguments, "instance=", 0),
                .user = GetArg(arguments, "user="),
                .tag = GetArg(arguments, "msgs=").value_or(kUITag),
                .configPath = configPath};
    if (instance.duplexFd != -1) {
        Log("Duplex socket: %d\n", instance.duplexFd);
    }
    if (instance.transportFd != -1) {
        Log("Transport socket: %d\n", instance.transportFd);
    }
    return true;
}

const std::string& QEVVmdb_GetConfigPath() { return instance.configPath; }

int QEVVmdb_GetTransportSocket(bool* forUI) {
    *forUI = instance.tag == kUITag;
    return instance.transportFd;
}

bool QEVVmdb_ListenForClients() {
    clientListener = Listen(kClientSocket, kListenFlags, QEVVmdbAcceptVmdbConnection);
    if (clientListener == nullptr) {
        Warning("Error in register listener. QEVVmdbAccept_RegisterListener() FAIL\n");
    }
    acceptsClients = clientListener != nullptr;
    return acceptsClients;
}

void QEVVmdb_StopListen() {
    if (std::exchange(acceptsClients, false)) {
        Poll_CallbackRemove(PollMaskMainThread, kListenFlags, QEVVmdbAcceptVmdbConnection, nullptr,
                            PollDevice);
        Cnx_AcceptLast(clientListener.get(), {.receive = QEVVmdbTakeClient});
    }
}

void QEVVmdb_EndIntake() {
    if (QEVVmdb_GetDb() != nullptr) {
        VmdbDbEndReading(QEVVmdb_GetDb());
    }
}

// The element of a command that came through the connection "#1a" is "##1a_5".
std::string QEVVmdb_GetClient(std::string_view path) {
    const std::string_view element = VmdbUtil_GetLastComponent(VmdbUtil_FindCmdArray(path));
    const size_t end = element.find('_');
    return end == element.npos ? "" : std::string(element.substr(strlen("##"), end - strlen("##")));
}

void QEVVmdb_OnClientLost(void (*lost)(const std::string& client)) { lostHandlers.insert(lost); }

unsigned QEVVmdb_GetNumConnections(const char* tag) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    QEVVmdb_Require(__func__, context == nullptr ? VMDB_ERROR : VMDB_SUCCESS);
    unsigned count = 0;
    std::string node = kConnections;
    for (;;) {
        const VmdbError next = Vmdb_GetNextSibling(context.get(), node, &node);
        QEVVmdb_Require(__func__, next);
        if (next == VMDB_FALSE) {
            return count;
        }
        int32_t lastError;
        QEVVmdb_Require(__func__, Vmdb_GetInt(context.get(), node + "lastError", &lastError));
        if (lastError < 0) {
            continue;
        }
        VmdbError matches = VMDB_SUCCESS;
        if (tag != nullptr) {
            matches = Vmdb_TestEqual(context.get(), node + "tag", tag);
            QEVVmdb_Require(__func__, matches);
        }
        count += matches == VMDB_SUCCESS ? 1 : 0;
    }
}

// ---- Keys --------------------------------------------------------------------------------------

namespace {

VmdbError TakeKeyLocatorCache(VmdbCtx* context, SecretText* cache) {
    constexpr int32_t kDefaultTimeoutMs = 60'000;
    VMDB_TRY(Vmdb_SetCurrentPath(context, "qev/security/keyLocatorCacheRequest"));
    VMDB_TRY(Vmdb_WaitForValue(context, "data", "", VmdbWait::UntilDifferent,
                               ConfigDB_GetInt32(kDefaultTimeoutMs, "qev.keylocator.timeout.ms")));
    std::string data;
    VMDB_TRY(Vmdb_Get(context, "data", &data));
    if (data.empty()) {
        return VMDB_FALSE;
    }
    SecretBytes bytes(data.size());
    size_t length = 0;
    const bool ok = Base64_Decode(data, bytes.data(), bytes.size(), &length);
    explicit_bzero(data.data(), data.size());
    VMDB_TRY(Vmdb_Unset(context, "data"));
    cache->append({reinterpret_cast<const char*>(bytes.data()), length});
    return ok ? VMDB_SUCCESS : VMDB_ERROR;
}

}  // namespace

std::optional<SecretText> QEVVmdb_RequestKeyLocatorCache() {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    SecretText cache;
    const VmdbError error =
        context == nullptr ? VMDB_ERROR : TakeKeyLocatorCache(context.get(), &cache);
    if (error < 0) {
        QEVVmdb_LogFailure(__func__, error);
    }
    return error == VMDB_SUCCESS ? std::optional(std::move(cache)) : std::nullopt;
}

void QEVVmdb_FlushConnections() { (void)VmdbDbFlushCnx(QEVVmdb_GetDb()); }

bool QEVVmdb_IsPrimaryInstance() { return instance.number == 0; }

bool QEVVmdb_SetPrimaryInstance(bool primary) {
    if (primary == QEVVmdb_IsPrimaryInstance()) {
        return true;
    }
    const int wanted = primary ? 0 : 1;
    if (!Cnx_SwitchLink(instance.configPath, instance.number, wanted)) {
        return false;
    }
    instance.number = wanted;
    return true;
}

INIT_ROW(5, "QEVVmdbIPC", QEVVmdb_IPCInit, QEVVmdb_IPCExit);
