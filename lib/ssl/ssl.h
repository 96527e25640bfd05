// TLS: the library, its contexts and its sockets.
//
// OpenSSL is loaded at run time, when a context is first asked for. Who calls the library's own
// functions (lib/ssl/openssl.h) before that calls SSL_Init first. Verification of peers'
// certificates is defined in lib/ssl/sslVerify.h.
//
//     SSLSock* sock = SSL_SockNew(fd, true);
//     SSLVerifyParam verify;
//     verify.hostName = "example.org";
//     if (SSL_ConnectAndVerify(sock, &verify)) {
//         SSL_SockWrite(sock, data, length);
//     }
//     SSL_SockClose(sock);
//
// A client that verifies nobody talks to anybody: every client of ours passes an SSLVerifyParam.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "lib/ssl/sslVerify.h"

typedef struct ssl_st SSL;
typedef struct ssl_ctx_st SSL_CTX;

// ---- The library -----------------------------------------------------------------------------
//
// Thread-safe, under "sslStateLock".

// Answers where the installation's libraries are, or nothing for the default directory.
using SSLPathResolver = std::optional<std::string> (*)(const char* defaultDirectory,
                                                       const char* key);

// Where SSL_Init looks for the library when its caller doesn't say. For the process's start-up,
// which leaves the loading itself to the first user: it takes longer than all the rest of the
// start.
void SSL_SetPathResolver(SSLPathResolver resolver, const char* defaultDirectory, const char* key);

// Loads and sets up the library; later calls return at once. Ends the process when that fails.
// Everybody passes three nulls, once the start-up has named a resolver. The resolver is called
// without a lock, and once.
void SSL_Init(SSLPathResolver resolver, const char* defaultDirectory, const char* key);
// At the end of the process; no other thread may use the library. SSL_Init may follow.
void SSL_Exit();
bool SSL_IsInitialized();

// Drains the calling thread's queue of library errors into the log, at a level of LogLevelNumber.
void SSLPrintErrors(int level);

// Only approved algorithms, from the library's FIPS provider. Once on, it stays on. Ends the
// process when the host has no such provider.
void SSL_EnableFIPSMode();
bool SSL_IsFIPSMode();

// ---- Contexts --------------------------------------------------------------------------------
//
// A context holds what connections share: protocols ("tls.protocols"), ciphers ("tls.ciphers"),
// trusted certificates and the own certificate.

// For everybody who needs no other. It trusts the certificate authorities of the host, which the
// first call reads.
SSL_CTX* SSL_DefaultContext();
// The same settings, without trusted certificates. Freed by SSL_FreeContext.
SSL_CTX* SSL_NewDefaultContext();
void SSL_FreeContext(SSL_CTX* context);  // accepts null

// Trusts the certificates of a PEM file, of a directory of hashed names, or both (each may be
// null). A null context is the default one. False when the library refuses.
bool SSL_LoadVerifyLocations(SSL_CTX* context, const char* file, const char* directory);

// The server's certificate and key files. Each output may be null.
void SSL_GetCertKeyFiles(std::string* certificatePath, std::string* keyPath);
// Loads them, as root. False, with warnings, when they can't be read or don't match.
[[nodiscard]] bool SSL_LoadCertAndKey(SSL_CTX* context);
[[nodiscard]] bool SSL_LoadDefaultCertAndKey();  // into the default context

// Diffie-Hellman groups for ciphers that need them: files with groups of up to 1,024, up to 2,048
// and more bits (null leaves a name as it is), each read once, when it is first needed. Built-in
// groups serve where a file is missing.
void SSL_SetDHParamFiles(const char* file1024, const char* file2048, const char* file4096);
void SSL_DisallowDH1024();  // groups of 2,048 bits serve instead
// The session uses the files only.
void SSL_SetDHCallback(SSL* session);

// ---- Sockets ---------------------------------------------------------------------------------
//
// A connected descriptor that may carry TLS. Until the session is in use data passes in plain. One
// thread at a time uses a socket. A failed set-up or handshake is final: reads and writes then
// return -1 with EPERM.

struct SSLSock;

// What the last read, write or handshake step ended with; the library has more.
enum SSLSockError : int {
    SSL_SOCK_OK = 0,
    SSL_SOCK_PROTOCOL = 1,
    SSL_SOCK_WANT_READ = 2,
    SSL_SOCK_WANT_WRITE = 3,
    SSL_SOCK_SYSCALL = 5,  // a failed system call, or an end of file that the peer didn't announce
    SSL_SOCK_CLOSED = 6,   // the peer closed the session in good order
};

SSLSock* SSL_SockNew(int fd, bool closeFd);  // never null; closeFd: SSL_SockClose closes `fd`
void SSL_SockSetCloseFd(SSLSock* sock);
int SSL_SockGetFd(const SSLSock* sock);
int SSL_SockGetLastError(const SSLSock* sock);  // SSLSockError
bool SSL_SockIsEncrypted(const SSLSock* sock);
SSL* SSL_SockGetSession(const SSLSock* sock);  // for calls of the library; null until a set-up

// Ends the session, closes the descriptor if it is the socket's, and frees the socket. The result
// of close(2), or 0.
int SSL_SockClose(SSLSock* sock);

// Bytes moved, or -1. In plain these are read(2) and write(2). Encrypted, -1 comes with errno
// EAGAIN when the descriptor must become ready first (SSL_SockWantsRead tells for what); the same
// call is then repeated with the same data. A session that the peer closed gives -1 and
// SSL_SOCK_CLOSED.
ssize_t SSL_SockRead(SSLSock* sock, void* buffer, int length);
ssize_t SSL_SockWrite(SSLSock* sock, const void* data, int length);
// SSL_SockRead that also takes a descriptor which the peer passed, in plain only; -1 when none
// came.
ssize_t SSL_SockRecvMsg(SSLSock* sock, void* buffer, size_t size, int* passedFd);
// Decrypted bytes that wait in the session, for which no poll will wake.
int SSL_SockPending(const SSLSock* sock);

long SSL_SockSetMode(SSLSock* sock, long modeBits);  // SSL_MODE_ bits of the library
int SSL_SockWant(const SSLSock* sock);               // 1 nothing, 2 writing, 3 reading
bool SSL_SockWantsWrite(const SSLSock* sock);
bool SSL_SockWantsRead(const SSLSock* sock);

// A null context is the default one for clients and servers alike.
//
// Clients. `verify` decides about the peer's certificate, gets the findings, and must live until
// the handshake is over; null verifies nothing.
//
// Step by step: set up, then TryComplete until it isn't 0, waiting for the descriptor in between. A
// step waits for a silent peer as long as the descriptor does: it should be non-blocking.
[[nodiscard]] bool SSL_SetupConnect(SSLSock* sock, SSLVerifyParam* verify, SSL_CTX* context);
int SSL_TryCompleteConnect(SSLSock* sock);  // 1 done, 0 waits for the descriptor, -1 failed
// At once: blocks until the handshake is over, for 120 seconds at most unless the caller gives
// another limit.
inline constexpr int SSL_HANDSHAKE_LIMIT_MS = 120'000;
[[nodiscard]] bool SSL_ConnectAndVerifyWithContext(SSLSock* sock, SSLVerifyParam* verify,
                                                   SSL_CTX* context,
                                                   int timeoutMs = SSL_HANDSHAKE_LIMIT_MS);
[[nodiscard]] bool SSL_ConnectAndVerify(SSLSock* sock, SSLVerifyParam* verify);
// Verifies nothing, and warns about it in the log.
[[nodiscard]] bool SSL_Connect(SSLSock* sock);

// Servers. The default context gets the server's certificate files by itself. After the set-up the
// socket counts as encrypted: a handshake that isn't complete goes on inside reads and writes.
[[nodiscard]] bool SSL_SetupAccept(SSLSock* sock, SSL_CTX* context);
int SSL_TryCompleteAccept(SSLSock* sock);  // 1 done, 0 waits for the descriptor, -1 failed
// The set-up and one step. True also when that step failed or must be repeated: see
// SSL_SockGetLastError.
[[nodiscard]] bool SSL_AcceptWithContext(SSLSock* sock, SSL_CTX* context);
[[nodiscard]] bool SSL_SockAccept(SSLSock* sock);  // on the default context
// Blocks until the handshake that a step began is over, for 120 seconds at most.
[[nodiscard]] bool SSL_CompleteAccept(SSLSock* sock);

// After a handshake: whether the peer's certificate verified and its common name is `hostName`. A
// null name matches nobody. Says in the log what is wrong.
[[nodiscard]] bool SSL_SockCheckPeerName(SSLSock* sock, const char* hostName,
                                         bool tolerateSelfSigned);
