// The messages of drag-and-drop and copy-and-paste, between this process and each of its peers: the
// user interface and the guest's tools.
//
//     dndRpc.cc     the names of the commands
//     dndRpcV2.cc   how the three generations of guests put them: as texts,
//     dndRpcV3.cc   as lists of arguments,
//     dndRpcV4.cc   and as the records below. The user interface always speaks the last one
//
// Everybody who uses them works with the messages of the last generation. What an older guest
// doesn't know isn't sent, and counts as sent. Main thread.
//
// A message is from a peer that isn't trusted: its data can be anything.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

// Names begin with who does something: the host drags into the guest as the source's data arrive
// ("SRC"), the guest drags out of its own window ("DEST").
enum DnDCPCommand : uint32_t {
    DNDCP_CMD_PING = 1,  // param 3: what the sender can do
    DNDCP_CMD_PING_REPLY = 2,
    DNDCP_CMD_REQUEST_NEXT = 3,
    DNDCP_CMP_REPLY = 4,  // param 1: the command that the status is for
    DNDCP_CMD_TEST_BIG_BINARY = 5,
    DNDCP_CMD_TEST_BIG_BINARY_REPLY = 6,
    DND_CMD_DEST_DRAG_ENTER = 1000,
    DND_CMD_DEST_DRAG_ENTER_REPLY = 1001,
    DND_CMD_DEST_SEND_CLIPBOARD = 1002,
    DND_CMD_DEST_DRAG_LEAVE = 1003,
    DND_CMD_DEST_DROP = 1004,
    DND_CMD_SRC_DRAG_BEGIN = 1005,
    DND_CMD_SRC_DRAG_BEGIN_DONE = 1006,
    DND_CMD_SRC_DROP = 1007,
    DND_CMD_SRC_DROP_DONE = 1008,
    DND_CMD_SRC_CANCEL = 1009,
    DND_CMD_PRIV_DRAG_ENTER = 1010,
    DND_CMD_PRIV_DRAG_LEAVE = 1011,
    DND_CMD_PRIV_DROP = 1012,
    DND_CMD_MOVE_MOUSE = 1013,       // params 1 and 2: where, as for a drop
    DND_CMD_UPDATE_FEEDBACK = 1014,  // param 1
    DND_CMD_REQUEST_FILES = 1015,
    DND_CMD_GET_FILES_DONE = 1016,
    DND_CMD_SEND_FILES_DONE = 1017,
    DND_CMD_QUERY_EXITING = 1018,  // params 4 and 5: where
    DND_CMD_DRAG_NOT_PENDING = 1019,
    DND_CMD_UPDATE_UNITY_DET_WND = 1020,  // params 4 and 5: show, window
    DND_CMD_DEST_CANCEL = 1021,
    CP_CMD_REQUEST_CLIPBOARD = 2000,  // params 3 and 4, also of the next two
    CP_CMD_REQUEST_FILES = 2001,
    CP_CMD_RECV_CLIPBOARD = 2002,
    CP_CMD_SEND_CLIPBOARD = 2003,
    CP_CMD_GET_FILES_DONE = 2004,
    CP_CMD_SEND_FILES_DONE = 2005,
};

enum DnDCPStatus : uint32_t {
    DNDCP_STATUS_REFUSED = 1,  // by the machine's settings
    DNDCP_STATUS_BUSY = 3,
    DNDCP_STATUS_ACCEPTED = 4,
    DNDCP_STATUS_MALFORMED = 5,
    DNDCP_STATUS_WRONG_SESSION = 6,
    DNDCP_STATUS_NOTHING = 7,  // there are no files
};
inline constexpr uint32_t kDnDCPUnknownFeedback = 0x80000000;

struct DnDCPMessage {
    uint32_t command = 0;
    uint32_t session = 0;
    uint32_t status = 0;
    std::array<uint32_t, 7> params = {};  // by their numbers, from 1
    std::vector<uint8_t> data;            // of clipboards: serialised (dndClipboard.h)
};
const char* DnDCP_GetCommandName(uint32_t command);

// What messages are about. The numbers are on the wire.
enum class DnDCPKind : uint32_t { DnD = 1, CopyPaste = 2 };

// Carries packets to one peer and back.
class DnDCPTransport {
  public:
    // `source`: of guests of version 2 the kind of packet, see DnDCPV2Packet.
    using Listener = std::function<void(uint32_t source, std::span<const uint8_t> packet)>;

    virtual ~DnDCPTransport() = default;
    // One for each kind; an empty function ends it.
    virtual void SetListener(DnDCPKind kind, Listener listener) = 0;
    [[nodiscard]] virtual bool Transmit(DnDCPKind kind, std::span<const uint8_t> packet) = 0;
};
inline constexpr uint32_t kDnDCPPeer = 10001;  // a source that says nothing more

enum DnDCPV2Packet : uint32_t {
    DNDCP_V2_CLIPBOARD = 2,  // answers "copypaste.gh.data.get"
    DNDCP_V2_ENTER = 5,
    DNDCP_V2_FEEDBACK = 14,
    DNDCP_V2_SET_DATA = 24,
    DNDCP_V2_NEXT_FILE = 25,  // answers "dnd.data.get.file"
    DNDCP_V2_FILE_ROOT = 26,
};

class DnDCPRpc {
  public:
    // May be called within Send.
    using Receiver = std::function<void(const DnDCPMessage& message)>;

    DnDCPRpc(DnDCPTransport* transport, DnDCPKind kind, Receiver receiver);
    virtual ~DnDCPRpc();
    DnDCPRpc(const DnDCPRpc&) = delete;
    DnDCPRpc& operator=(const DnDCPRpc&) = delete;

    [[nodiscard]] virtual bool Send(const DnDCPMessage& message) = 0;

  protected:
    virtual void Receive(uint32_t source, std::span<const uint8_t> packet) = 0;
    bool Transmit(std::span<const uint8_t> packet) { return transport_->Transmit(kind, packet); }

    const DnDCPKind kind;
    const Receiver receiver;

  private:
    DnDCPTransport* const transport_;
};

// For versions 2, 3 and 4 of the protocol. The transport outlives the result.
std::unique_ptr<DnDCPRpc> DnDCPRpc_Create(int32_t version, DnDCPTransport* transport,
                                          DnDCPKind kind, DnDCPRpc::Receiver receiver);
