// The sockets of the operating system: TCP, local and vsock streams. Private to this directory.
//
// A socket says in its record what it waits for; AsyncTCPSocketRearm compares that with what is
// registered in the poll loop and makes up the difference. Every step that may change it ends with
// that call, so that no step registers or removes anything itself.
//
//     asyncTCPSocket.cc    making sockets, connections, addresses, options
//     asyncTCPData.cc      receiving, sending, closing, TLS
//     asyncTCPBlocking.cc  the calls that wait
//     asyncTCPPoll.cc      the poll loop
#pragma once

#include <pthread.h>
#include <sys/socket.h>

#include <cerrno>
#include <deque>

#include "lib/asyncsocket/asyncSocketKind.h"
#include "lib/ssl/ssl.h"

// What a socket can have registered.
enum AsyncTCPWatch : int {
    AsyncTCPReadable = 0,
    AsyncTCPWritable = 1,
    AsyncTCPSoon = 2,  // a timer: there is something to do already
    AsyncTCPWatches = 3,
};

struct AsyncTCPSocket : AsyncSocket {
    struct QueuedSend {
        const void* buffer;
        int length;
        AsyncSocketSendFn sendFn;
        void* clientData;
    };

    int fd = -1;                 // sslSock's
    SSLSock* sslSock = nullptr;  // owns fd. Reads and writes go through it, also plain ones
    int genericErrno = 0;
    sockaddr_storage remoteAddr = {};
    socklen_t remoteAddrLen = 0;  // 0 when unknown
    AsyncSocketConnectFn connectFn = nullptr;
    void* clientData = nullptr;
    int flushOnCloseMs = 0;

    // A listener for both families has no descriptor but these two, each of which may be null.
    AsyncTCPSocket* listenAsock4 = nullptr;
    AsyncTCPSocket* listenAsock6 = nullptr;

    // Registrations: a bit for each AsyncTCPWatch, and the ticket of those with an adaptor.
    unsigned watches = 0;
    uint64_t tickets[AsyncTCPWatches] = {};

    // Connecting and listening.
    bool connectedAtOnce = false;  // nothing will become writable: see AsyncTCPSoon
    bool connectFailed = false;    // and the kernel has told why, which it does once
    int waitingForConnection = 0;  // callers that wait themselves
    unsigned accepted = 0;         // connections that a listener handed out
    bool acceptFailed = false;     // the connection still waits, and is tried again a little later

    // The step of a TLS handshake while one is going on: no data moves meanwhile.
    int (*handshakeStep)(SSLSock*) = nullptr;
    AsyncSocketSslConnectFn handshakeFn = nullptr;
    void* handshakeClientData = nullptr;

    // Receiving. `recvFn` tells whether a receive is posted.
    int recvLoops = 0;  // read steps that are running, one inside the other, on recvThread
    pthread_t recvThread = {};
    int blockingRecvs = 0;    // callers that read or serve the posted receive themselves
    bool recvEnded = false;   // the end of the stream, or an error, was reported for this receive
    bool recvPosted = false;  // by the owner, since the last read
    // Data came while the callback of an earlier receive runs a loop of its own: it must wait.
    bool recvHeldUp = false;
    bool readWantsWrite = false;  // TLS must send before it can go on
    bool passFdExpected = false;
    int passFd = -1;

    // Sending.
    std::deque<QueuedSend> sendQueue;
    int sendPos = 0;  // bytes of the first buffer that are written
    int sendLoops = 0;
    int blockingSends = 0;
    bool sendBufFull = false;
    bool sendFailed = false;  // and that was reported
    bool sendLowLatency = false;
    bool writeWantsRead = false;  // TLS must receive before it can go on

    // Threads inside poll(2) on fd, which must not be closed under them.
    int fdWaiters = 0;

    bool ReceivesHere() const { return recvLoops > 0 && pthread_equal(recvThread, pthread_self()); }
    bool ReceivesElsewhere() const { return recvLoops > 0 && !ReceivesHere(); }
};

inline AsyncTCPSocket* TCP(AsyncSocket* asock) { return static_cast<AsyncTCPSocket*>(asock); }

// ---- asyncTCPPoll.cc -------------------------------------------------------------------------

// Registers what the socket waits for and removes what it doesn't. False when the poll loop has no
// room.
[[nodiscard]] bool AsyncTCPSocketRearm(AsyncTCPSocket* sock);
// The same inside a callback: the owner hears of a failure. Also for sockets that were closed.
void AsyncTCPSocketRearmOrReport(AsyncTCPSocket* sock);

// ---- asyncTCPSocket.cc -----------------------------------------------------------------------

// Each step may run callbacks of the owner. Failures are returned, not reported.
AsyncSocketError AsyncTCPSocketFinishConnect(AsyncTCPSocket* sock);
AsyncSocketError AsyncTCPSocketAccept(AsyncTCPSocket* listener);  // success also without connection

// ---- asyncTCPData.cc -------------------------------------------------------------------------

// One read for the posted receive, and what of it TLS has decrypted already; more reads as long as
// they fill the buffer and the owner posts new receives.
AsyncSocketError AsyncTCPSocketFillRecvBuffer(AsyncTCPSocket* sock, int reads);
// Writes as much of the queue as the kernel takes.
AsyncSocketError AsyncTCPSocketWriteBuffers(AsyncTCPSocket* sock);
// The same two for the poll loop: unless a caller that waits does that itself, and with failures
// reported to the owner.
void AsyncTCPSocketReceive(AsyncTCPSocket* sock);
void AsyncTCPSocketWriteQueue(AsyncTCPSocket* sock);
void AsyncTCPSocketHandshake(AsyncTCPSocket* sock);

// A read or write without a difference between plain and encrypted: the bytes moved, or 0 with
// `error` set; EAGAIN when the descriptor must become ready first, 0 at the end of the stream.
int AsyncTCPSocketRead(AsyncTCPSocket* sock, void* buffer, int length, int* error);
int AsyncTCPSocketWrite(AsyncTCPSocket* sock, const void* data, int length, int* error);

AsyncSocketError AsyncTCPSocketSetCloseOptions(AsyncSocket* asock, int flushTimeoutMs,
                                               AsyncSocketCloseFn closeFn);
bool AsyncTCPSocketConnectSSL(AsyncSocket* asock, SSLVerifyParam* verify, SSL_CTX* context,
                              int timeoutMs);
AsyncSocketError AsyncTCPSocketStartSslConnect(AsyncSocket* asock, SSLVerifyParam* verify,
                                               SSL_CTX* context, AsyncSocketSslConnectFn connectFn,
                                               void* clientData);
bool AsyncTCPSocketAcceptSSL(AsyncSocket* asock, SSL_CTX* context);
AsyncSocketError AsyncTCPSocketStartSslAccept(AsyncSocket* asock, SSL_CTX* context,
                                              AsyncSocketSslAcceptFn acceptFn, void* clientData);
AsyncSocketError AsyncTCPSocketRecv(AsyncSocket* asock, void* buffer, int length,
                                    bool fireOnPartial, AsyncSocketRecvFn recvFn, void* clientData);
AsyncSocketError AsyncTCPSocketRecvPassedFd(AsyncSocket* asock, void* buffer, int length,
                                            AsyncSocketRecvFn recvFn, void* clientData);
int AsyncTCPSocketGetReceivedFd(AsyncSocket* asock);
AsyncSocketError AsyncTCPSocketSend(AsyncSocket* asock, const void* buffer, int length,
                                    AsyncSocketSendFn sendFn, void* clientData);
AsyncSocketError AsyncTCPSocketClose(AsyncSocket* asock);
AsyncSocketError AsyncTCPSocketCancelRecv(AsyncSocket* asock, int* received, void** buffer,
                                          AsyncSocketRecvFn* recvFn, bool force);
AsyncSocketError AsyncTCPSocketCancelCbForClose(AsyncSocket* asock);

// ---- asyncTCPBlocking.cc ---------------------------------------------------------------------

AsyncSocketError AsyncTCPSocketFlush(AsyncSocket* asock, int timeoutMs);
AsyncSocketError AsyncTCPSocketRecvBlocking(AsyncSocket* asock, void* buffer, int length,
                                            int* received, int timeoutMs);
AsyncSocketError AsyncTCPSocketRecvPartialBlocking(AsyncSocket* asock, void* buffer, int length,
                                                   int* received, int timeoutMs);
AsyncSocketError AsyncTCPSocketSendBlocking(AsyncSocket* asock, const void* buffer, int length,
                                            int* sent, int timeoutMs);
AsyncSocketError AsyncTCPSocketDoOneMsg(AsyncSocket* asock, AsyncSocketSide side, int timeoutMs);
AsyncSocketError AsyncTCPSocketWaitForConnection(AsyncSocket* asock, int timeoutMs);
AsyncSocketError AsyncTCPSocketWaitForReadMultiple(AsyncSocket* const* asocks, int count,
                                                   int timeoutMs, int* readyIndex);
