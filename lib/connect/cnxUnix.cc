// Local sockets, and the descriptors that are passed over them.
#include "lib/connect/cnxUnix.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>

#include "lib/connect/cnxInt.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/fdUtil.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/id.h"
#include "lib/misc/host/localSocket.h"
#include "lib/misc/posix.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/unicode/unicode.h"

namespace {

// Hands open connections from one process of the host to another over Unix sockets. On the
// receiving side CnxSetUpListener binds a socket, and each client accepted there becomes a
// CnxHandshake in the listener's list. Poll callbacks drive it through two stages, the descriptor
// and then the strings, until End removes it and calls the receiver with a connection or null. On
// the sending side CnxUnix_ConnectToPath finds the listener and waits for its process id, after
// which CnxUnix_PassFD sends the descriptor and the strings, in the order in which they are read.
constexpr size_t kMaxPeerInfo = 1792;
// CnxUnix_PassFD spends this at most twice, on waiting and on writing, which makes the 40 seconds
// that callers are told.
constexpr int kSendTimeoutMs = 20'000;
// The daemon has all it sends ready when it connects.
constexpr int64_t kHandshakeUs = 5'000'000;

// Registering and removing GoOn must name the same flags, so both take them from here.
constexpr uint32_t kReadFlags = PollFlagPeriodic | PollFlagRead;

// Products whose sockets belong to root.
constexpr uint32_t kProductsOfRoot = 0x2;

// False when the path has no form that fits.
bool MakeAddress(const std::string& path, sockaddr_un* address) {
    *address = {.sun_family = AF_UNIX};
    return Unicode_CopyBytes(address->sun_path, path, sizeof address->sun_path, nullptr,
                             UnicodeEncoding::Local);
}

// ---- Receiving -------------------------------------------------------------------------------

enum class Progress { Waiting, Complete, Failed };

// What arrives with a message has an owner at once, whatever it is.
Progress ReceiveDescriptor(CnxHandshake* handshake) {
    const int socketFd = handshake->socket.Get();
    // Control data travel with at least one byte of ordinary data on a stream socket. Reading just
    // this byte leaves the strings behind it for ReceivePeerInfo.
    char byte;
    iovec data = {&byte, 1};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))];  // which may hold a second descriptor
    msghdr message = {};
    message.msg_iov = &data;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    ssize_t received;
    do {
        // The flag makes the descriptor close-on-exec as it arrives, so that no other thread can
        // fork and exec in between and leak it.
        received = recvmsg(socketFd, &message, MSG_CMSG_CLOEXEC);
    } while (received < 0 && errno == EINTR);
    // Nothing has come yet. The handshake stays as it is, and the poll callback tries again.
    if (received < 0 && errno == EAGAIN) {
        return Progress::Waiting;
    }
    if (received < 0) {
        Warning("CnxAcceptConnection: Could not receive fd on %d: recvmsg failed: %s\n", socketFd,
                Err_LastErrnoString());
        return Progress::Failed;
    }
    if (received == 0) {
        return Progress::Failed;  // somebody wanted to know whether we are there
    }
    // Null when the byte came without control data.
    const cmsghdr* header = CMSG_FIRSTHDR(&message);
    if (header == nullptr) {
        Warning("CnxAcceptConnection: Could not receive fd on %d: control message is NULL\n",
                socketFd);
        return Progress::Failed;
    }
    Descriptor passed[2];
    if (header->cmsg_level == SOL_SOCKET && header->cmsg_type == SCM_RIGHTS) {
        // On 64-bit Linux CMSG_LEN is 20 for one descriptor and 24 for two, and CMSG_SPACE for one
        // is 24 as well. The padding thus has room for a second descriptor, which the kernel would
        // install in this process. It is taken here so that it gets closed.
        for (size_t i = 0; i < 2 && header->cmsg_len >= CMSG_LEN((i + 1) * sizeof(int)); i++) {
            int fd;
            // Copied bytewise, since CMSG_DATA needn't be aligned for an int.
            memcpy(&fd, CMSG_DATA(header) + i * sizeof fd, sizeof fd);
            passed[i].Reset(fd);
        }
    }
    // Exactly one descriptor is accepted. With two, both are closed when the array goes out of
    // scope.
    if (!passed[0] || passed[1]) {
        Warning(
            "CnxAcceptConnection: Could not receive fd on %d: bad control message (len %zu, "
            "expected %zu, level %d, expected %d, type %d, expected %d)\n",
            socketFd, header->cmsg_len, CMSG_LEN(sizeof(int)), header->cmsg_level, SOL_SOCKET,
            header->cmsg_type, SCM_RIGHTS);
        return Progress::Failed;
    }
    // A peer that is set also marks the first stage as done, which is how Receive knows where to
    // resume.
    handshake->peer = std::move(passed[0]);
    return Progress::Complete;
}

void WarnOfPeerInfo(const char* reason) {
    Warning("Failed to read cnx handshake data: %s\n", reason);
}

// Up to the end of the stream.
Progress ReceivePeerInfo(CnxHandshake* handshake) {
    char bytes[kMaxPeerInfo + 1];
    for (;;) {
        const ssize_t received = read(handshake->socket.Get(), bytes, sizeof bytes);
        // The sender's closing of the socket is the only sign that the strings are complete; their
        // number isn't checked here.
        if (received == 0) {
            return Progress::Complete;
        }
        if (received < 0 && errno == EAGAIN) {
            return Progress::Waiting;
        }
        if (received < 0 && errno != EINTR) {
            WarnOfPeerInfo(Err_LastErrnoString());
            return Progress::Failed;
        }
        // After EINTR `received` is -1, which max turns into 0, so nothing is added and the loop
        // reads again.
        handshake->peerInfo.append(bytes, static_cast<size_t>(std::max<ssize_t>(received, 0)));
        // Checked after every read, so a client can't make the string grow without end: 1792 bytes
        // pass, 1793 fail, and no more than 1792 + 1793 are ever held.
        if (handshake->peerInfo.size() > kMaxPeerInfo) {
            WarnOfPeerInfo("too long");
            return Progress::Failed;
        }
    }
}

// May be called again after Waiting and goes on where it stopped. When the descriptor has just
// come, the strings are tried in the same call, as they may be there already.
Progress Receive(CnxHandshake* handshake) {
    const Progress progress = handshake->peer ? Progress::Complete : ReceiveDescriptor(handshake);
    return progress == Progress::Complete ? ReceivePeerInfo(handshake) : progress;
}

// Null when the client can't be served.
std::unique_ptr<CnxConnection> MakeConnection(CnxHandshake* handshake) {
    std::unique_ptr<CnxConnection> connection = Cnx_NewConnection();
    // Until the move at the end, the passed descriptor belongs to the handshake. Each early return
    // leaves it there, to be closed when End removes the handshake.
    if (!CnxParsePeerInfo(connection.get(), handshake->peerInfo)) {
        return nullptr;
    }
    const int peerFd = handshake->peer.Get();
    int type = 0;
    socklen_t size = sizeof type;
    // One call answers both questions: it fails on anything that is no socket, and yields another
    // type for a datagram socket.
    if (getsockopt(peerFd, SOL_SOCKET, SO_TYPE, &type, &size) != 0 || type != SOCK_STREAM) {
        // A device such as /dev/zero would never stop sending.
        Warning("CnxAcceptConnection: The descriptor %d is no stream socket\n", peerFd);
        return nullptr;
    }
    // The flag belongs to the open file description, which the sender's copy shares, so it changes
    // for that process too.
    if (!FdUtil_SetNonBlocking(peerFd)) {
        Warning("Could not make %d non-blocking: %s\n", peerFd, Err_LastErrnoString());
        return nullptr;
    }
    const int on = 1;
    // The connection works without keepalive, so a failure is only logged.
    if (setsockopt(peerFd, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on) != 0) {
        Log("CnxAcceptConnection: Cnx posix unable to set socket option to keepalive: %s\n",
            Err_LastErrnoString());
    }
    connection->peerFd = std::move(handshake->peer);
    return connection;
}

// Frees the handshake.
void End(CnxHandshake* handshake, Progress progress) {
    // The order matters here. The connection takes its data out of the handshake and the receiver
    // is copied, then the handshake is destroyed, and only then is the receiver called. Waiting
    // counts as failure at this point and gives null.
    std::unique_ptr<CnxConnection> connection =
        progress == Progress::Complete ? MakeConnection(handshake) : nullptr;
    const CnxReceiver receiver = handshake->receiver;
    // Found by address, which is also what the poll callbacks hold. An element therefore mustn't
    // move while it is in the list.
    handshake->listener->handshakes.remove_if(
        [=](const CnxHandshake& other) { return &other == handshake; });
    receiver.receive(receiver.data, std::move(connection));
}

// Runs when the socket is readable. While the client isn't done it just returns and stays
// registered; after End the handshake no longer exists.
void GoOn(void* data) {
    auto* const handshake = static_cast<CnxHandshake*>(data);
    if (const Progress progress = Receive(handshake); progress != Progress::Waiting) {
        End(handshake, progress);
    }
}

// The loop may have been away all the time, and the client not.
void GiveUp(void* data) {
    auto* const handshake = static_cast<CnxHandshake*>(data);
    // A last try, so that what has arrived in the meantime still counts. Only a handshake that is
    // incomplete even now is reported as timed out, and the warning names the stage it was in.
    const Progress progress = Receive(handshake);
    if (progress == Progress::Waiting) {
        const char* const reason = Err_ErrnoToString(ETIMEDOUT);
        if (handshake->peer) {
            WarnOfPeerInfo(reason);
        } else {
            Warning("CnxAcceptConnection: Could not receive fd on %d: recvmsg failed: %s\n",
                    handshake->socket.Get(), reason);
        }
    }
    End(handshake, progress);
}

// The directory keeps others away from the socket; what the daemon says about a client is believed,
// so it's checked here as well.
bool IsTrusted(int socketFd) {
    const uid_t user = LocalSocket_GetPeer(socketFd).uid;
    // Real and effective user can differ in a set-uid program, so either is accepted, and root.
    if (user == 0 || user == getuid() || user == geteuid()) {
        return true;
    }
    Warning("CnxAcceptConnection: Refused a connection of another user on %d\n", socketFd);
    return false;
}

Descriptor AcceptSocket(const CnxConnection* listener) {
    // On Linux an accepted socket doesn't inherit the listener's flags. It mustn't block, since
    // the receiving functions run in poll callbacks and rely on EAGAIN.
    return Descriptor(
        accept4(listener->waitFd.Get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
}

// However this goes, the receiver is called once: here with null for a refused client, or by End,
// at once if polling can't start and later otherwise.
void StartHandshake(CnxConnection* listener, const CnxReceiver& receiver, Descriptor socket) {
    if (IsTrusted(socket.Get())) {
        // Goes out first because CnxUnix_ConnectToPath waits for these 4 bytes before its caller
        // passes a descriptor. Both ends are on one host, so the byte order is the same.
        const int32_t pid = getpid();
        send(socket.Get(), &pid, sizeof pid, MSG_NOSIGNAL);  // a failure shows in what follows
        // Built in place in the list, as the constructor registers its own address for the timer.
        CnxHandshake& handshake =
            listener->handshakes.emplace_back(listener, receiver, std::move(socket));
        if (Poll_Callback(receiver.classes, kReadFlags, GoOn, &handshake, PollDevice,
                          handshake.socket.Get(), receiver.lock) != PollSuccess) {
            End(&handshake, Progress::Failed);
        }
        return;
    }
    receiver.receive(receiver.data, nullptr);
}

// The acceptFn of local listeners. It takes one client and returns without waiting for the
// descriptor.
void CnxAcceptConnection(CnxConnection* listener, const CnxReceiver& receiver) {
    Descriptor socket = AcceptSocket(listener);
    if (socket) {
        return StartHandshake(listener, receiver, std::move(socket));
    }
    Warning("CnxAcceptConnection: Could not accept connection on %d: %s\n", listener->waitFd.Get(),
            Err_LastErrnoString());
    receiver.receive(receiver.data, nullptr);
}

std::atomic<int> clientsArriving = 0;  // at all listeners

// ---- Sending ---------------------------------------------------------------------------------

bool SendDescriptor(int socketFd, int fd) {
    // The value doesn't matter, but without a byte of data the descriptor wouldn't be sent, and
    // the receiver reads exactly one.
    char byte = 0;
    iovec data = {&byte, 1};
    // Zeroed, so that the padding holds no leftovers of the stack, and aligned because it is
    // accessed as a cmsghdr.
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof fd)] = {};
    msghdr message = {};
    message.msg_iov = &data;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    cmsghdr* header = CMSG_FIRSTHDR(&message);
    header->cmsg_level = SOL_SOCKET;
    header->cmsg_type = SCM_RIGHTS;
    // The length without padding, from which the receiver tells that there is one descriptor and
    // not two.
    header->cmsg_len = CMSG_LEN(sizeof fd);
    memcpy(CMSG_DATA(header), &fd, sizeof fd);
    ssize_t sent;
    do {
        // Without the flag, a receiver that has gone away would raise SIGPIPE in this process
        // instead of the error EPIPE.
        sent = sendmsg(socketFd, &message, MSG_NOSIGNAL);
    } while (sent < 0 && errno == EINTR);
    return sent == 1;
}

}  // namespace

CnxHandshake::CnxHandshake(CnxConnection* owner, const CnxReceiver& to, Descriptor daemon)
    : listener(owner), receiver(to), socket(std::move(daemon)) {
    clientsArriving++;
    // One period of 5 seconds for the whole handshake. It isn't renewed when data arrive, so a
    // client that sends slowly can't stretch it.
    static_cast<void>(
        Poll_Callback(receiver.classes, 0, GiveUp, this, PollRTime, kHandshakeUs, receiver.lock));
}

// Takes back both callbacks, since each holds a pointer to this object. GoOn may not be
// registered, if Poll_Callback failed in StartHandshake.
CnxHandshake::~CnxHandshake() {
    Poll_CallbackRemove(receiver.classes, 0, GiveUp, this, PollRTime);
    Poll_CallbackRemove(receiver.classes, kReadFlags, GoOn, this, PollDevice);
    clientsArriving--;
}

// True from the start of a handshake until End removes it. Clients that still wait in a listen
// queue don't count.
bool Cnx_IsAccepting() { return clientsArriving != 0; }

// Serves the clients that have already connected before a listener goes away. After the shutdown
// no new ones can join, so the loop ends when the queue is empty. It uses AcceptSocket directly,
// so the receiver isn't told of that last, empty accept as a failure.
void Cnx_AcceptLast(CnxConnection* listener, const CnxReceiver& receiver) {
    shutdown(listener->waitFd.Get(), SHUT_RD);  // which keeps the queue
    while (Descriptor socket = AcceptSocket(listener)) {
        StartHandshake(listener, receiver, std::move(socket));
    }
}

// ---- Listeners -------------------------------------------------------------------------------

bool CnxSetUpListener(const std::string& socketFile, CnxConnection* connection) {
    const std::string path = CnxProcessDir() + "/" + socketFile;
    const bool asRoot = ProductState_IsProduct(kProductsOfRoot);
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket) {
        Warning("Cannot create UNIX socket: %s\n", Err_LastErrnoString());
        return false;
    }
    // Must stay open until bind is done, because the address for root's products leads through
    // this descriptor.
    const Descriptor directory = asRoot ? CnxOpenProcessDir(CnxProcessDir()) : Descriptor();
    sockaddr_un address;
    if (!MakeAddress(asRoot ? CnxPathIn(directory, socketFile) : path, &address)) {
        Warning("%s: socket name - too long or encoding problem\n", __func__);
        return false;
    }
    // Root is held for the bind alone, which makes the socket file root's. Other products bind as
    // they are, by the plain path.
    const uid_t previous = asRoot ? Id_RaiseToRoot() : kIdNone;
    // Only kept for now and judged after Id_RestoreEuid, so that a bind that fails gives root back
    // as well.
    const int bound =
        bind(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
    Id_RestoreEuid(previous);
    if (bound != 0) {
        Warning("Cannot bind UNIX socket to %s: %s\n", path.c_str(), Err_LastErrnoString());
        return false;
    }
    if (listen(socket.Get(), 32) != 0) {
        Warning("Cannot listen on socket %s: %s.\n", path.c_str(), Err_LastErrnoString());
        return false;
    }
    // Set only when the socket listens; on each failure above it is closed and the connection
    // stays without it.
    connection->waitFd = std::move(socket);
    connection->acceptFn = CnxAcceptConnection;
    return true;
}

bool CnxUnixRemoveListener(const std::string& socketFile) {
    // Needed because a product of root leaves a socket that belongs to root. It lasts until the
    // function returns.
    const RootScope root;
    if (const Descriptor directory = CnxOpenProcessDir(CnxProcessDir())) {
        Posix_Unlink(CnxPathIn(directory, socketFile));
    }
    // True even if there was no directory or no file, so the result doesn't tell whether something
    // was removed.
    return true;
}

bool CnxParsePeerInfo(CnxConnection* connection, std::string_view info) {
    std::string strings[6];
    for (std::string& string : strings) {
        // Without a NUL, find gives npos, and min makes that the rest of the text. "ann", "local"
        // and "SSL", each with its NUL, give these three and then three empty strings. Anything
        // after the sixth is ignored.
        const size_t end = std::min(info.find('\0'), info.size());
        string = info.substr(0, end);
        info.remove_prefix(std::min(end + 1, info.size()));
    }
    // User and address are required, while the other four may be empty or absent.
    if (strings[0].empty() || strings[1].empty()) {
        Log("Cnx: No username or IP address received from peer.\n");
        return false;
    }
    connection->peerUser = std::move(strings[0]);
    connection->peerAddress = std::move(strings[1]);
    // Only the exact word counts; any other text means no.
    connection->isSSL = strings[2] == "SSL";
    connection->isProxy = strings[3] == "PROXY";
    connection->peerAux = std::move(strings[4]);
    connection->peerExtra = std::move(strings[5]);
    return true;
}

bool CnxUnix_PassFD(int socketFd, int fd, const CnxPeerInfo& info) {
    const std::optional<std::string> user = Hostinfo_GetUser();
    if (!user) {
        Log("%s: Failed to get username\n", __func__);
        return false;
    }
    std::string block;
    // The order has to match the indexes in CnxParsePeerInfo, and an empty text still gets its NUL
    // to keep its place. User "ann" with the default information makes 14 bytes: 3 + 5 letters and
    // 6 NULs.
    for (const std::string& text :
         {*user, info.address, std::string(info.isSSL ? "SSL" : ""),
          std::string(info.isProxy ? "PROXY" : ""), info.aux, info.extra}) {
        // Going through c_str cuts a text at its first NUL, which would otherwise end the field
        // early and shift all that follow.
        block.append(text.c_str()).push_back('\0');
    }
    // The receiver has the same limit, NULs included. Checking before the first send means that a
    // block that is too long costs no descriptor.
    if (block.size() > kMaxPeerInfo) {
        Log("%s: The connection data are too long\n", __func__);
        return false;
    }
    if (!FdUtil_WaitWritable(socketFd, kSendTimeoutMs)) {
        Log("Error waiting to sendmsg() on virtual machine socket.\n");
        return false;
    }
    // Has to precede the strings, as the receiver expects the descriptor with the very first byte.
    if (!SendDescriptor(socketFd, fd)) {
        Log("sendmsg() on virtual machine socket: %s\n", Err_LastErrnoString());
        return false;
    }
    // Success means that the bytes were written, not that the receiver took the connection; it
    // sends no answer.
    if (!FdUtil_WriteFully(socketFd, block.data(), block.size(), nullptr, kSendTimeoutMs)) {
        const int error = errno;
        Log("Failed to send connection data over virtual machine socket.  Error %d: %s\n", error,
            Err_ErrnoToString(error));
        return false;
    }
    return true;
}

// ---- Connecting ------------------------------------------------------------------------------

Descriptor CnxConnectIn(const std::string& processDir, const std::string& socketFile) {
    const Descriptor directory = CnxOpenProcessDir(processDir);
    if (!directory) {
        return {};
    }
    // Its own descriptor, since connect would follow a link.
    const Descriptor file(
        Posix_Open(CnxPathIn(directory, socketFile), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (!file) {
        return {};
    }
    sockaddr_un address = {.sun_family = AF_UNIX};
    // Leads connect to the very file that was opened, even if its name stands for another one by
    // now. The text is also short enough for sun_path, however long the directory's path is.
    // `file` must stay open until connect returns.
    Str_Sprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d", file.Get());
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket ||
        connect(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        return {};
    }
    return socket;
}

int CnxUnix_ConnectSocket(const std::string& configPath, const std::string& socketName,
                          int variant) {
    // A slash would lead out of the process directory.
    if (socketName.find('/') != socketName.npos) {
        Log("%s: invalid socket name: %s\n", __func__, socketName.c_str());
        return -2;
    }
    const std::string link = CnxUnix_HashCfg(configPath, variant);
    if (configPath.empty() || link.empty()) {
        return -2;
    }
    // A missing link is the ordinary case of a configuration that no process serves, hence -1 and
    // only a verbose message.
    const std::optional<std::string> target = Posix_ReadLink(link);
    if (!target) {
        Log_Level(LOG_LEVEL_VERBOSE, "%s: readlink %s: %s\n", __func__, link.c_str(),
                  Err_LastErrnoString());
        return -1;
    }
    Descriptor socket = CnxConnectIn(*target, socketName);
    if (!socket) {
        // Saved before the path is built and logged, which could change errno.
        const int error = errno;
        const std::string path = *target + "/" + socketName;
        if (error == ENOENT) {
            Log_Level(LOG_LEVEL_VERBOSE, "%s: connect to %s: File not found\n", __func__,
                      path.c_str());
        } else {
            Log_Level(Hostinfo_OSIsZULkernel() ? LOG_LEVEL_VERBOSE : LOG_LEVEL_INFO,
                      "%s: error connecting: %s, %s\n", __func__, path.c_str(),
                      Err_ErrnoToString(error));
        }
        return -1;
    }
    return socket.Take();
}

int CnxUnix_ConnectToPath(const std::string& configPath, const std::string& socketName, int variant,
                          int timeoutSeconds) {
    Descriptor socket(CnxUnix_ConnectSocket(configPath, socketName, variant));
    int32_t pid;
    // A connect succeeds as soon as the client is in the listen queue, so it is the process id
    // that shows that the other side has accepted and is waiting. Every failure becomes -2 here,
    // also the -1 for nobody there.
    if (!socket ||
        !FdUtil_ReadFully(socket.Get(), &pid, sizeof pid, nullptr, timeoutSeconds * 1000)) {
        Log("%s: Failed to connect to path %s.\n", __func__, configPath.c_str());
        return -2;
    }
    Log("%s: Connected to %s, remote end sent pid: %d\n", __func__, configPath.c_str(), pid);
    return socket.Take();
}

bool CnxUnix_SocketPair(int* first, int* second) {
    int ends[2];
    // The flags given with the type apply to both ends.
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, ends) != 0) {
        *first = *second = -1;
        return false;
    }
    *first = ends[0];
    *second = ends[1];
    return true;
}
