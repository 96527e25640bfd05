// Virtual channels across processes: nodes, such as the hosts of plug-ins, take part in the main
// session of another process as if it were theirs.
//
//     peer of the main session ══ main instance ── proxy server ══ forwarder ── the node's programs
//                                 └────── one process ─────┘  node session
//
// The server runs beside the main instance and mirrors each listener and channel of a node between
// the main session and the node's own session, without copying the data. The forwarder runs in the
// node and fills a KbzIntf that looks like the library's own. The two talk over a control channel
// (kbzProxyMsg.h). The program provides the transports of the node sessions.
//
// Group message channels (version 2.0 of the table) pass short messages among all nodes of a
// session.
#pragma once

#include <cstdint>
#include <string>

#include "lib/kbzlib/kbzLib.h"

using KbzSendCompleteFn = decltype(&KBZLIB_SessionTransportSendComplete);
using KbzRecvCompleteFn = decltype(&KBZLIB_SessionTransportRecvComplete);

// ---- The server ------------------------------------------------------------------------------

struct KbzProxyNode;

// `kbzMain` reaches the main instance (version 1.0 is replaced by the library's own 1.1). The
// outputs are what the transports of the node sessions complete their work with. KBZ_FAILURE when
// it runs.
int32_t KBZPRXY_InitServer(const KbzIntf* kbzMain, KbzSendCompleteFn* sendComplete,
                           KbzRecvCompleteFn* recvComplete);
int32_t KBZPRXY_UninitServer();  // disconnects all nodes
// `sessionId` is that of the main session which the node shares. Sets the agent's flag in the
// transport's flags. On failure `node` is null.
int32_t KBZPRXY_ConnectNode(uint32_t nodeId, int32_t sessionId, KbzTransport* transport,
                            KbzProxyNode** node);
int32_t KBZPRXY_DisconnectNode(KbzProxyNode* node);

// ---- The forwarder ---------------------------------------------------------------------------

struct KbzProxyHub;

int32_t KBZPRXY_InitClient(const KbzVersion* version, KbzIntf* intf,
                           KbzSendCompleteFn* sendComplete, KbzRecvCompleteFn* recvComplete);
int32_t KBZPRXY_UninitClient();  // disconnects all hubs
// A table whose channels and listeners go through the hubs.
int32_t KBZPRXY_GetIntf(const KbzVersion* version, KbzIntf* intf);
int32_t KBZPRXY_GetVersion(KbzVersion* version);

struct KbzHubParams {
    uint32_t nodeId = 0;         // as the server knows this node
    int32_t hubPlatformSid = 0;  // the platform's id of the session
    int32_t kbzSessionId = 0;
    KbzTransport transport;
    std::string
        serializedId;  // of the session, for CompareSerializedIdToKbzSessionId; may be empty
    void (*onConnected)(void* clientData, int32_t kbzSessionId) = nullptr;
    void* onConnectedData = nullptr;
};
int32_t KBZPRXY_ConnectHub(const KbzHubParams& params, KbzProxyHub** hub);
int32_t KBZPRXY_DisconnectHub(KbzProxyHub* hub);
// As KBZLIB_GetInfo, of the hub whose session the question names.
extern "C" int32_t KBZPRXY_GetInfo(uint32_t type, uint32_t id, void* buffer, uint32_t size,
                                   void* extra);
