/*
 * Gives what the protocol generations share: command names as text, the tie between an rpc object
 * and its transport, and the choice of generation. The constructor registers a listener that hands
 * each packet to the derived class's Receive, and the destructor takes it back.
 */
#include "lib/dnd/dndRpc.h"

#include "lib/dnd/dndRpcInt.h"

const char* DnDCP_GetCommandName(uint32_t command) {
    switch (command) {
// Makes the text from the enumerator itself, so the two can't differ.
#define NAME(name) \
    case name:     \
        return #name;
        NAME(DNDCP_CMD_PING)
        NAME(DNDCP_CMD_PING_REPLY)
        NAME(DNDCP_CMD_REQUEST_NEXT)
        NAME(DNDCP_CMP_REPLY)
        NAME(DNDCP_CMD_TEST_BIG_BINARY)
        NAME(DNDCP_CMD_TEST_BIG_BINARY_REPLY)
        NAME(DND_CMD_DEST_DRAG_ENTER)
        NAME(DND_CMD_DEST_DRAG_ENTER_REPLY)
        NAME(DND_CMD_DEST_SEND_CLIPBOARD)
        NAME(DND_CMD_DEST_DRAG_LEAVE)
        NAME(DND_CMD_DEST_DROP)
        NAME(DND_CMD_SRC_DRAG_BEGIN)
        NAME(DND_CMD_SRC_DRAG_BEGIN_DONE)
        NAME(DND_CMD_SRC_DROP)
        NAME(DND_CMD_SRC_DROP_DONE)
        NAME(DND_CMD_SRC_CANCEL)
        NAME(DND_CMD_PRIV_DRAG_ENTER)
        NAME(DND_CMD_PRIV_DRAG_LEAVE)
        NAME(DND_CMD_PRIV_DROP)
        NAME(DND_CMD_MOVE_MOUSE)
        NAME(DND_CMD_UPDATE_FEEDBACK)
        NAME(DND_CMD_REQUEST_FILES)
        NAME(DND_CMD_GET_FILES_DONE)
        NAME(DND_CMD_SEND_FILES_DONE)
        NAME(DND_CMD_QUERY_EXITING)
        NAME(DND_CMD_DRAG_NOT_PENDING)
        NAME(DND_CMD_UPDATE_UNITY_DET_WND)
        NAME(DND_CMD_DEST_CANCEL)
        NAME(CP_CMD_REQUEST_CLIPBOARD)
        NAME(CP_CMD_REQUEST_FILES)
        NAME(CP_CMD_RECV_CLIPBOARD)
        NAME(CP_CMD_SEND_CLIPBOARD)
        NAME(CP_CMD_GET_FILES_DONE)
        NAME(CP_CMD_SEND_FILES_DONE)
#undef NAME
        default:
            return "invalid command";
    }
}

DnDCPRpc::DnDCPRpc(DnDCPTransport* transport, DnDCPKind messageKind, Receiver receive)
    : kind(messageKind), receiver(std::move(receive)), transport_(transport) {
    // Receive is pure virtual here, so no packet may come in until the derived object is complete.
    transport_->SetListener(kind, [this](uint32_t source, std::span<const uint8_t> packet) {
        Receive(source, packet);
    });
}

// The listener holds this, so it has to end here, and the transport must still exist.
DnDCPRpc::~DnDCPRpc() { transport_->SetListener(kind, {}); }

std::unique_ptr<DnDCPRpc> DnDCPRpc_Create(int32_t version, DnDCPTransport* transport,
                                          DnDCPKind kind, DnDCPRpc::Receiver receiver) {
    // Any version but 2 and 3 gets the last generation, also one that isn't known.
    const auto create = version == 2   ? DnDCPRpcCreateV2
                        : version == 3 ? DnDCPRpcCreateV3
                                       : DnDCPRpcCreateV4;
    return create(transport, kind, std::move(receiver));
}
