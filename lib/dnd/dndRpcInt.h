// The three generations, for DnDCPRpc_Create.
#pragma once

#include "lib/dnd/dndRpc.h"

// Declares one factory for each protocol generation, all with the same signature, so that
// DnDCPRpc_Create can pick one by version and call it through a single function pointer.
std::unique_ptr<DnDCPRpc> DnDCPRpcCreateV2(DnDCPTransport* transport, DnDCPKind kind,
                                           DnDCPRpc::Receiver receiver);
std::unique_ptr<DnDCPRpc> DnDCPRpcCreateV3(DnDCPTransport* transport, DnDCPKind kind,
                                           DnDCPRpc::Receiver receiver);
std::unique_ptr<DnDCPRpc> DnDCPRpcCreateV4(DnDCPTransport* transport, DnDCPKind kind,
                                           DnDCPRpc::Receiver receiver);

inline constexpr size_t kDnDCPMaxPacket = 65'436;  // of versions 3 and 4, with its header
