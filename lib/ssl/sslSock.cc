// TLS sockets: data, and the handshakes of clients and servers.
#include <fcntl.h>
#include <poll.h>
#include <string.h>
#include <strings.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <memory>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/ssl/sslInt.h"

// Moves data over a connected descriptor, either directly or through a library session, and drives
// the handshakes of both sides. A set-up makes the session, step functions advance it, and the
// blocking calls repeat those steps in FinishHandshake. A client switches to the session for its
// data when the handshake is done, a server already at the set-up. The outcome of each step or
// encrypted transfer is kept in the socket and tells the waiting code what to poll for. A failed
// set-up or step also sets a flag that is never cleared and that reads and writes check first.
struct SSLSock {
    SSL* session = nullptr;
    int fd = -1;
    // True only while there is a session, so reads, writes, SSL_SockPending and SSL_SockClose use
    // the session without a null check.
    bool encrypted = false;
    bool closeFd = false;
    bool error = false;
    // Plain reads and writes leave this as it is.
    int lastError = SSL_SOCK_OK;
};

namespace {

bool IsWant(int code) { return code == SSL_SOCK_WANT_READ || code == SSL_SOCK_WANT_WRITE; }

// What the library says about the result of the session's last call. An end of the stream that the
// peer didn't announce counts as one of the system, as it always has.
int ErrorCode(const SSLSock* sock, int result, bool* endOfStream) {
    int code = SSL_get_errorFn(sock->session, result);
    *endOfStream = result == 0;
    // The error is only peeked at, so it stays in the queue for SSLPrintErrors to log.
    if (code == SSL_ERROR_SSL &&
        ERR_GET_REASON(ERR_peek_errorFn()) == SSL_R_UNEXPECTED_EOF_WHILE_READING) {
        *endOfStream = true;
        return SSL_SOCK_SYSCALL;
    }
    return code;
}

int SSLGetError(const SSLSock* sock, int result) {
    // Saved first, because the library and the logging below may change errno. The caller gets
    // this value back, or EAGAIN when the session waits for the descriptor.
    int error = errno;
    bool endOfStream;
    int code = ErrorCode(sock, result, &endOfStream);
    switch (code) {
        case SSL_SOCK_PROTOCOL:
            Warning("SSL: Unknown SSL Error\n");
            SSLPrintErrors(LOG_LEVEL_INFO);
            break;
        case SSL_SOCK_WANT_READ:
        case SSL_SOCK_WANT_WRITE:
            error = EAGAIN;
            break;
        case SSL_SOCK_SYSCALL:
            SSLPrintErrors(LOG_LEVEL_INFO);
            if (endOfStream) {
                Log("SSL: EOF in violation of protocol\n");
            } else {
                Log("SSL: syscall error %d: %s\n", error, Err_ErrnoToString(error));
            }
            break;
        default:
            break;
    }
    errno = error;
    return code;
}

// The library's verdict on a call counts what lies in the thread's queue before it. Looking is
// cheaper than clearing.
void ClearErrors() {
    if (ERR_peek_errorFn() != 0) {
        ERR_clear_errorFn();
    }
}

bool Failed(SSLSock* sock) {
    if (sock->error) {
        errno = EPERM;
    }
    return sock->error;
}

// The result of SSL_read or SSL_write as the callers know it.
ssize_t Moved(SSLSock* sock, int result) {
    if (result > 0) [[likely]] {
        sock->lastError = SSL_SOCK_OK;
        return result;
    }
    sock->lastError = SSLGetError(sock, result);
    // An orderly close by the peer gives the result 0 and SSL_SOCK_CLOSED, hence -1 here, unlike
    // read(2), where 0 marks the end.
    return sock->lastError == SSL_SOCK_OK ? result : -1;
}

// Makes the session of either side.
bool MakeSession(SSLSock* sock, SSL_CTX* context, void (*setRole)(SSL*), const char* failure) {
    // A socket gets one session in its life; a second set-up would overwrite the pointer and leak
    // the first.
    VERIFY(sock->session == nullptr);
    {
        // Every accept reads the default context's certificate anew, and a session copies it.
        RecLockScope lock(SSLStateLock());
        sock->session = SSL_newFn(context);
    }
    if (sock->session == nullptr) {
        SSLPrintErrors(LOG_LEVEL_WARNING);
        Warning("%s", failure);
        sock->error = true;
        return false;
    }
    setRole(sock->session);
    // The library doesn't take over the descriptor: freeing the session leaves it open, and
    // SSL_SockClose decides about it. When this call fails the session stays attached until then.
    if (SSL_set_fdFn(sock->session, sock->fd) != 1) {
        SSLPrintErrors(LOG_LEVEL_WARNING);
        Warning("Error setting fd for SSL connection\n");
        sock->error = true;
        return false;
    }
    return true;
}

int FailStep(SSLSock* sock) {
    ErrnoGuard keep;
    sock->error = true;
    SSLPrintErrors(LOG_LEVEL_INFO);
    return -1;
}

// Repeats a handshake step until it is over or the time is up; the last outcome. The descriptor
// doesn't block meanwhile, since a silent peer would hold a blocking one for ever.
int FinishHandshake(SSLSock* sock, int (*step)(SSLSock*), int timeoutMs) {
    // The cast comes before the multiplication because the product doesn't fit an int: 120,000 ms
    // are 120,000,000,000 ns.
    const uint64_t deadline =
        Hostinfo_MonotonicTimeNS() + static_cast<uint64_t>(timeoutMs) * 1'000'000;
    const int flags = fcntl(sock->fd, F_GETFL);
    // When the flags can't be read they are neither changed here nor restored below.
    const bool blocks = flags >= 0 && (flags & O_NONBLOCK) == 0;
    if (blocks) {
        fcntl(sock->fd, F_SETFL, flags | O_NONBLOCK);
    }
    int outcome;
    // The step runs before the clock is looked at, so even a limit of 0 allows one attempt.
    while ((outcome = step(sock)) == 0) {
        uint64_t now = Hostinfo_MonotonicTimeNS();
        if (now >= deadline) {
            break;
        }
        // A step returns 0 only for one of the two wants, so whatever isn't reading is writing.
        short events = sock->lastError == SSL_SOCK_WANT_READ ? POLLIN : POLLOUT;
        pollfd descriptor = {sock->fd, events, 0};
        // The division rounds down, so one is added: with 0.4 ms left poll waits 1 ms instead of
        // returning at once and making the loop spin. The result of poll isn't needed, since after
        // a time-out or a signal the next step and the deadline decide.
        poll(&descriptor, 1, static_cast<int>((deadline - now) / 1'000'000 + 1));
    }
    // The flag belongs to the open file description, which other descriptors may share, so it is
    // put back on success, failure and time-out alike. The guard keeps the errno of the last step.
    if (blocks) {
        ErrnoGuard keep;
        fcntl(sock->fd, F_SETFL, flags);
    }
    return outcome;
}

}  // namespace

// ---- The socket ------------------------------------------------------------------------------

SSLSock* SSL_SockNew(int fd, bool closeFd) {
    auto sock = new SSLSock;
    sock->fd = fd;
    sock->closeFd = closeFd;
    return sock;
}

void SSL_SockSetCloseFd(SSLSock* sock) { sock->closeFd = true; }
int SSL_SockGetFd(const SSLSock* sock) { return sock->fd; }
int SSL_SockGetLastError(const SSLSock* sock) { return sock->lastError; }
bool SSL_SockIsEncrypted(const SSLSock* sock) { return sock->encrypted; }
SSL* SSL_SockGetSession(const SSLSock* sock) { return sock->session; }

int SSL_SockClose(SSLSock* sock) {
    if (sock->encrypted) {
        // Must come before the descriptor is closed, since it sends the peer the closing notice.
        // It is called once and doesn't wait for the peer's own notice.
        SSL_shutdownFn(sock->session);
        ERR_clear_errorFn();  // a session that failed can't be shut down
    }
    if (sock->session != nullptr) {
        SSL_freeFn(sock->session);
    }
    int result = sock->closeFd ? close(sock->fd) : 0;
    delete sock;
    return result;
}

ssize_t SSL_SockRead(SSLSock* sock, void* buffer, int length) {
    VERIFY(length >= 0);
    if (Failed(sock)) {
        return -1;
    }
    if (!sock->encrypted) {
        return read(sock->fd, buffer, length);
    }
    // Answered here, because Moved would take a result of 0 from the library for a failure.
    if (length == 0) {
        return 0;
    }
    ClearErrors();
    return Moved(sock, SSL_readFn(sock->session, buffer, length));
}

ssize_t SSL_SockWrite(SSLSock* sock, const void* data, int length) {
    VERIFY(length >= 0);
    if (Failed(sock)) {
        return -1;
    }
    if (!sock->encrypted) {
        return write(sock->fd, data, length);
    }
    if (length == 0) {
        return 0;
    }
    ClearErrors();
    return Moved(sock, SSL_writeFn(sock->session, data, length));
}

ssize_t SSL_SockRecvMsg(SSLSock* sock, void* buffer, size_t size, int* passedFd) {
    *passedFd = -1;
    // A failed socket takes this way too and gets its EPERM from SSL_SockRead. The size is capped
    // because a larger one could turn negative as an int and trip the check there.
    if (sock->error || sock->encrypted) {
        return SSL_SockRead(sock, buffer, static_cast<int>(std::min<size_t>(size, INT_MAX)));
    }
    iovec data = {buffer, size};
    // Without the padding, which would have room for a second descriptor that nobody closes.
    alignas(cmsghdr) char control[CMSG_LEN(sizeof(int))];
    msghdr message = {};
    message.msg_iov = &data;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    // The kernel marks the passed descriptor close-on-exec as it arrives, so a program started by
    // another thread can't inherit it in between.
    ssize_t received = recvmsg(sock->fd, &message, MSG_CMSG_CLOEXEC);
    if (received < 0) {
        return received;
    }
    for (cmsghdr* header = CMSG_FIRSTHDR(&message); header;
         header = CMSG_NXTHDR(&message, header)) {
        if (header->cmsg_level == SOL_SOCKET && header->cmsg_type == SCM_RIGHTS &&
            header->cmsg_len >= CMSG_LEN(sizeof(int))) {
            // From here on the descriptor is the caller's to close.
            memcpy(passedFd, CMSG_DATA(header), sizeof(int));
        }
    }
    return received;
}

int SSL_SockPending(const SSLSock* sock) {
    return sock->encrypted ? SSL_pendingFn(sock->session) : 0;
}

long SSL_SockSetMode(SSLSock* sock, long modeBits) {
    // Adds the bits to those already set and returns the resulting mask. It needs a session, so
    // the set-up comes first.
    return SSL_ctrlFn(sock->session, SSL_CTRL_MODE, modeBits, nullptr);
}

int SSL_SockWant(const SSLSock* sock) {
    return sock->session != nullptr ? SSL_wantFn(sock->session) : SSL_NOTHING;
}
bool SSL_SockWantsWrite(const SSLSock* sock) { return SSL_SockWant(sock) == SSL_WRITING; }
bool SSL_SockWantsRead(const SSLSock* sock) { return SSL_SockWant(sock) == SSL_READING; }

// ---- Clients ---------------------------------------------------------------------------------

namespace {

// Ciphers without certificates, where the preferences allow them, never ask the verification.
bool LacksCertificate(SSL* session) {
    // A session that doesn't verify its peer may go without a certificate.
    if ((SSL_get_verify_modeFn(session) & SSL_VERIFY_PEER) == 0) {
        return false;
    }
    X509* certificate = SSL_get_peer_certificateFn(session);
    // The library returned a counted reference, which is dropped at once; afterwards the pointer
    // is only compared with null.
    X509_freeFn(certificate);
    return certificate == nullptr;
}

}  // namespace

bool SSL_SetupConnect(SSLSock* sock, SSLVerifyParam* verify, SSL_CTX* context) {
    if (context == nullptr) {
        context = SSL_DefaultContext();  // first: it may load the library with its functions
    }
    if (!MakeSession(sock, context, SSL_set_connect_stateFn.function,
                     "Error creating sslCnx from ctx\n")) {
        return false;
    }
    // Attached before the first step, because the peer's certificate is judged during the
    // handshake.
    if (verify != nullptr) {
        SSLAttachVerify(sock->session, verify);
    }
    return true;
}

int SSL_TryCompleteConnect(SSLSock* sock) {
    ERR_clear_errorFn();
    int result = SSL_connectFn(sock->session);
    sock->lastError = SSLGetError(sock, result);
    // The library calls such a handshake a success. Turning it into a protocol error makes the
    // step fail for good, before the socket counts as encrypted.
    if (sock->lastError == SSL_SOCK_OK && LacksCertificate(sock->session)) {
        Warning("SSL: Could not get the peer certificate\n");
        sock->lastError = SSL_SOCK_PROTOCOL;
    }
    if (sock->lastError == SSL_SOCK_OK) {
        sock->encrypted = true;
        // The caller's record need not outlive the handshake, so the session must let go of it
        // here.
        SSLDetachVerify(sock->session);
        return 1;
    }
    return IsWant(sock->lastError) ? 0 : FailStep(sock);
}

bool SSL_ConnectAndVerifyWithContext(SSLSock* sock, SSLVerifyParam* verify, SSL_CTX* context,
                                     int timeoutMs) {
    if (!SSL_SetupConnect(sock, verify, context)) {
        return false;
    }
    // Both 0, when the time is up, and -1 count as failure. After a time-out the log below shows
    // the pending want, 2 or 3.
    bool connected = FinishHandshake(sock, SSL_TryCompleteConnect, timeoutMs) == 1;
    if (!connected) {
        SSLPrintErrors(LOG_LEVEL_WARNING);
        Warning("SSL: connect failed (%d)\n", sock->lastError);
        // Needed for the time-out, where no step has failed and set the flag.
        sock->error = true;
    }
    // After a failure or a time-out the record is still attached, and the caller may destroy it
    // once this returns.
    SSLDetachVerify(sock->session);
    return connected;
}

bool SSL_ConnectAndVerify(SSLSock* sock, SSLVerifyParam* verify) {
    return SSL_ConnectAndVerifyWithContext(sock, verify, nullptr);
}

bool SSL_Connect(SSLSock* sock) {
    Warning("SSL_Connect: SECURITY WARNING: Should use SSL_ConnectAndVerify instead\n");
    return SSL_ConnectAndVerify(sock, nullptr);
}

// ---- Servers ---------------------------------------------------------------------------------

bool SSL_SetupAccept(SSLSock* sock, SSL_CTX* context) {
    if (context == nullptr) {
        context = SSLServerContext();
    }
    // Compares instead of testing for null, so a caller who passes this context explicitly gets
    // the certificate loaded too. The files are loaded at every such set-up.
    if (context == SSLServerContext() && !SSL_LoadDefaultCertAndKey()) {
        sock->error = true;
        return false;
    }
    if (!MakeSession(sock, context, SSL_set_accept_stateFn.function,
                     "Error Creating SSL connection structure\n")) {
        return false;
    }
    sock->encrypted = true;
    return true;
}

int SSL_TryCompleteAccept(SSLSock* sock) {
    ERR_clear_errorFn();
    int result = SSL_acceptFn(sock->session);
    bool endOfStream;
    // Takes the bare code without SSLGetError, so an end of file during an accept isn't logged as
    // a violation and errno isn't turned into EAGAIN. FailStep still prints the queued errors.
    sock->lastError = ErrorCode(sock, result, &endOfStream);
    if (sock->lastError == SSL_SOCK_OK) {
        return 1;
    }
    return IsWant(sock->lastError) ? 0 : FailStep(sock);
}

bool SSL_AcceptWithContext(SSLSock* sock, SSL_CTX* context) {
    if (!SSL_SetupAccept(sock, context)) {
        return false;
    }
    // The outcome can be dropped because the socket remembers it: a failure in the error flag, a
    // want in lastError, where SSL_CompleteAccept picks it up.
    SSL_TryCompleteAccept(sock);
    return true;
}

bool SSL_SockAccept(SSLSock* sock) { return SSL_AcceptWithContext(sock, nullptr); }

bool SSL_CompleteAccept(SSLSock* sock) {
    if (Failed(sock)) {
        return false;
    }
    // Means a finished handshake only after a first step, since a new socket starts with this
    // value as well.
    if (sock->lastError == SSL_SOCK_OK) {
        return true;
    }
    // Only a pending want can be continued; another code is final. A time-out gives 0 and ends the
    // socket like a failure.
    if (!IsWant(sock->lastError) ||
        FinishHandshake(sock, SSL_TryCompleteAccept, SSL_HANDSHAKE_LIMIT_MS) != 1) {
        sock->error = true;
        return false;
    }
    return true;
}

// ---- The peer's name -------------------------------------------------------------------------

bool SSL_SockCheckPeerName(SSLSock* sock, const char* hostName, bool tolerateSelfSigned) {
    VERIFY(sock->session != nullptr);
    // The library also reports X509_V_OK when the peer sent no certificate, which is why its
    // presence is checked separately below.
    int verdict = static_cast<int>(SSL_get_verify_resultFn(sock->session));
    if (verdict != X509_V_OK) {
        bool selfSigned = verdict == X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT ||
                          verdict == X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN;
        // Tolerance covers the two self-signed verdicts only; an expired certificate, for
        // instance, is refused either way.
        if (!tolerateSelfSigned || !selfSigned) {
            Warning("SSL: Peer certificate does not verify (%d)\n", verdict);
            return false;
        }
        Warning("SSL: Self signed certificate in chain\n");
    }
    std::unique_ptr<X509, void (*)(X509*)> certificate(SSL_get_peer_certificateFn(sock->session),
                                                       X509_freeFn.function);
    if (certificate == nullptr) {
        Warning("SSL: Could not get the peer certificate\n");
        return false;
    }
    std::optional<std::string> name = SSLCommonName(certificate.get());
    if (!name) {
        Warning("SSL: common name not found in peer certificate\n");
        return false;
    }
    // A C string ends at the first NUL, so a name of "host.test", NUL and ".other.test" would pass
    // the comparison below as "host.test".
    if (name->find('\0') != std::string::npos) {
        Warning(
            "SSL: Peer certificate with embedded NUL in the CN rejected: CN is \"%s\", but length "
            "is %u\n",
            name->c_str(), static_cast<unsigned>(name->size()));
        return false;
    }
    if (hostName == nullptr || strcasecmp(hostName, name->c_str()) != 0) {
        Warning("SSL: Peer common name does not match host (%s != %s)!\n", name->c_str(),
                hostName ? hostName : "<NULL>");
        return false;
    }
    return true;
}
