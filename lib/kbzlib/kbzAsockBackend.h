// The library's own transport: one or two sockets of a multi-protocol session.
//
// A session lives on when its sockets break: they are all removed, the program hears of it and adds
// new ones. What was sent and not acknowledged is then sent again, with channel resync.
//
// A socket's callbacks run with its lock held and take the session lock inside it. They never call
// the program or touch another socket; what leads there is left to the poll service.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "lib/kbzlib/kbzSession.h"

struct KbzAsockBackend : KbzObject {
    KbzAsockBackend() : KbzObject(KBZ_TAG_ASOCK_BACKEND) {}

    KbzRef<KbzSession> session;
    KbzSocket socket;  // its `asock` is null once the socket is closed; under its lock
    int asockId = 0;
    int error = 0;  // for the error handler
    bool isDataAsock = false;
    bool recvStarted = false;
    bool keepaliveInstalled = false;
    bool removed = false;
    uint64_t lastRecvTs = 0;  // microseconds, for the heartbeats
    uint64_t lastSendTs = 0;
    std::unique_ptr<KbzRecvState> recvState;  // the posted receive writes into its buffer
};

int32_t KbzAddAsockBackend(KbzSession* session, const KbzSocket& socket);  // without locks
// Receives on the sockets that came before the session was started. Without locks.
void KbzStartSocketRecvs(KbzSession* session);

// ---- With the session lock held --------------------------------------------------------------

KbzAsockBackend* KbzGetTCPAsockBackend(KbzSession* session);
KbzAsockBackend* KbzGetBEATAsockBackend(KbzSession* session);  // the other kind
KbzAsockBackend* KbzGetActiveAsockBackend(KbzSession* session);
KbzAsockBackend* KbzGetAsockBackend(KbzSession* session);  // the active one, else the newest
KbzAsockBackend* KbzGetAsockBackendFromAsockID(KbzSession* session, int socketId);
bool KbzIsActiveAsockBackendTCP(KbzSession* session);

// The id of the socket that carries a message of this kind; 0 for a program's own transport.
int KbzChooseSocket(KbzSession* session, KbzTransportKind kind);
KbzTransportKind KbzSocketTransportKind(KbzSession* session, int socketId);  // Active: unknown
// The socket doesn't measure its line, so the library does.
bool KbzSocketNeedsEstimation(KbzSession* session, int socketId);

void KbzIncrementSessionRecvBytes(KbzSession* session, int socketId, uint64_t bytes);
void KbzIncrementSessionSentProtocolBytes(KbzSession* session, int socketId, uint32_t bytes);

// Sending may begin or go on: repeats what the peer may have missed.
void KbzOnAsockBackendConnected(KbzSession* session);
void KbzOnAsockBackendDisconnected(KbzSession* session);
// Heartbeats and the control keep-alive, as far as the session needs them: kbzHeartbeat.cc.
void KbzStartSocketTimers(KbzSession* session);
void KbzStopSocketTimers(KbzSession* session);

// ---- Without locks ---------------------------------------------------------------------------

int32_t KbzMultiAsockBackendSend(const void* buffer, uint32_t length, KbzSendContext* context,
                                 KbzSession* session);
// KBZ_NOT_FOUND without a socket, KBZ_FAILURE when it has no statistics.
int32_t KbzMultiAsockBackendGetNwStats(KbzSession* session, KbzNetworkStats* stats);
void KbzMultiAsockBackendClose(KbzSession* session);
void KbzMultiAsockBackendErrorHandler(int error, KbzAsockBackend* backend);
void KbzRemoveAllAsockBackends(KbzSession* session, bool isSocketError, int* removed);

// What a transport says of itself, for the scheduler; nothing when the library measures.
std::optional<KbzNetworkStats> KbzGetSendStats(KbzSession* session);

// How a second flow of the same kind can be set up beside the session: handed through from the
// socket's owner.
struct KbzAuxFlowProviderInfo {
    uint32_t word;
    char destination[258];
    uint16_t halfWord;
    uint32_t hmacKeyLength;
    uint8_t hmacKey[32];
    char hmacAlgorithm[36];
};
static_assert(sizeof(KbzAuxFlowProviderInfo) == 336);
struct KbzAuxFlowInfo {
    uint32_t word;
    char destination[258];
    uint16_t halfWord;
    uint32_t hmacKeyLength;
    uint8_t hmacKey[64];
    char hmacAlgorithm[36];
};
static_assert(sizeof(KbzAuxFlowInfo) == 368);
int32_t KbzMultiAsockBackendGetAuxiliaryFlowInfo(KbzSession* session, KbzAuxFlowInfo* info);
