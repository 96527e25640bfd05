// A message of version 3, all numbers u32 and little-endian but the first:
//
//     u8 3, command, number of arguments, size of all that follows,
//     then each argument: its length and its bytes
//
// and a packet:
//
//     type: 1 a whole message, 2 asks for the next piece, 3 a piece of a large message
//     number of the message, size of the message, size of the packet's data, their offset, data
#include <algorithm>

#include "lib/dnd/dndRpcInt.h"
#include "lib/hgfsServer/hgfsPack.h"
#include "lib/misc/host/hostinfo.h"

namespace {

// Carries messages of one DnDCPKind in version 3 of the protocol, translating between the commands
// of DnDCPMessage and the numbers of this version. Send looks up the command, encodes the message
// and sends it whole or in pieces; Receive checks a packet, joins pieces where needed, and decodes
// the result for the receiver. Each direction holds at most one unfinished large message, whose
// next piece goes out only when the other side asks for it. Sessions don't travel, so what arrives
// gets the session of the last Send.
constexpr uint8_t kVersion = 3;
constexpr size_t kPacketHeaderSize = 20;
// With packets of up to 65,436 bytes, 65,416 are left for a piece.
constexpr size_t kMaxPiece = kDnDCPMaxPacket - kPacketHeaderSize;
constexpr size_t kMaxMessage = 4'194'291;
constexpr size_t kMaxArguments = kMaxMessage - 1;

// ---- What the commands are here ----------------------------------------------------------------

enum Arguments {
    NO_ARGUMENT,
    DATA,
    POSITION,  // params 1 and 2
    LAST_TWO,  // params 4 and 5
    SUCCESS,   // a byte: whether the status is 0
    SUCCESS_AND_DATA,
};
struct OutgoingRow {
    uint32_t command;
    uint32_t number;  // in version 3
    Arguments arguments;
};
// Two commands may share a number: cancel and drop at the destination both go out as 3. Numbers
// also repeat between drag-and-drop and copy-paste, as the packet doesn't tell the kind; the
// transport is told it separately.
constexpr OutgoingRow kOutgoing[] = {
    {DND_CMD_QUERY_EXITING, 2, LAST_TWO},
    {DND_CMD_DEST_CANCEL, 3, NO_ARGUMENT},
    {DND_CMD_DEST_DROP, 3, NO_ARGUMENT},  // the host has the data: the drag is over
    {DND_CMD_SRC_DRAG_BEGIN, 7, DATA},
    {DND_CMD_SRC_CANCEL, 9, NO_ARGUMENT},
    {DND_CMD_SRC_DROP, 10, NO_ARGUMENT},
    {DND_CMD_GET_FILES_DONE, 11, SUCCESS_AND_DATA},
    {DND_CMD_UPDATE_UNITY_DET_WND, 17, LAST_TWO},
    {DND_CMD_MOVE_MOUSE, 20, POSITION},
    {DND_CMD_PRIV_DROP, 21, POSITION},
    {DND_CMD_PRIV_DRAG_LEAVE, 23, NO_ARGUMENT},
    {CP_CMD_REQUEST_CLIPBOARD, 1, NO_ARGUMENT},
    {CP_CMD_RECV_CLIPBOARD, 3, DATA},
    {CP_CMD_GET_FILES_DONE, 4, SUCCESS},
};

// A number is unique only within its kind: 5 is a drag that enters for DnD, but a request for
// files for CopyPaste. Both fields must match.
struct IncomingRow {
    DnDCPKind kind;
    uint32_t number;
    uint32_t command;
    // If set, a message without arguments is dropped rather than passed on with empty data.
    bool hasData;  // the first argument
};
constexpr uint32_t kStatusQuery = 12;  // answered here
constexpr uint32_t kStatusReply = 8;
constexpr IncomingRow kIncoming[] = {
    {DnDCPKind::DnD, 5, DND_CMD_DEST_DRAG_ENTER, true},
    {DnDCPKind::DnD, 6, DND_CMD_DRAG_NOT_PENDING, false},
    {DnDCPKind::DnD, 13, DND_CMD_SRC_DRAG_BEGIN_DONE, false},
    {DnDCPKind::DnD, 14, DND_CMD_UPDATE_FEEDBACK, true},
    {DnDCPKind::DnD, 15, DND_CMD_SRC_DROP_DONE, true},
    {DnDCPKind::CopyPaste, 2, CP_CMD_SEND_CLIPBOARD, true},
    {DnDCPKind::CopyPaste, 5, CP_CMD_REQUEST_FILES, true},
};

// ---- Messages ----------------------------------------------------------------------------------

struct Message {
    uint32_t number = 0;
    std::vector<std::vector<uint8_t>> arguments;
};

// The arguments are put into a list of their own first, because its size stands ahead of them. For
// two numbers the list has 2 * (4 + 4) = 16 bytes and the message 13 + 16 = 29.
std::vector<uint8_t> Encode(const Message& message) {
    std::vector<uint8_t> list;
    for (const std::vector<uint8_t>& argument : message.arguments) {
        HgfsWriter(&list).Put(static_cast<uint32_t>(argument.size()));
        list.insert(list.end(), argument.begin(), argument.end());
    }
    std::vector<uint8_t> bytes;
    HgfsWriter(&bytes)
        .Put(kVersion)
        .Put(message.number)
        .Put(static_cast<uint32_t>(message.arguments.size()))
        .Put(static_cast<uint32_t>(list.size()));
    bytes.insert(bytes.end(), list.begin(), list.end());
    return bytes;
}

// Gives nothing if the header is out of range or the bytes end too early. Later versions than 3
// are accepted, and bytes after the counted arguments are ignored.
std::optional<Message> Decode(std::span<const uint8_t> bytes) {
    constexpr uint32_t kLastNumber = 26;
    constexpr uint32_t kArgumentLimit = 64;
    HgfsReader reader(bytes);
    const auto version = reader.Take<uint8_t>();
    Message message = {.number = reader.Take<uint32_t>(), .arguments = {}};
    const auto count = reader.Take<uint32_t>();
    const auto size = reader.Take<uint32_t>();
    // This must come before the loop: the count is the sender's word, and the limit keeps it to 63
    // rounds at most.
    if (version < kVersion || message.number == 0 || message.number > kLastNumber ||
        count >= kArgumentLimit || size > kMaxArguments) {
        return {};
    }
    HgfsReader list(reader.Bytes(size));
    for (uint32_t i = 0; i < count; ++i) {
        const std::span<const uint8_t> argument = list.Bytes(list.Take<uint32_t>());
        message.arguments.emplace_back(argument.begin(), argument.end());
    }
    // Both readers count: the outer one fails if the list is shorter than its stated size, the
    // inner one if an argument runs past the list's end.
    return reader.Ok() && list.Ok() ? std::optional(message) : std::nullopt;
}

std::vector<uint8_t> Number(uint32_t value) {
    std::vector<uint8_t> bytes;
    HgfsWriter(&bytes).Put(value);
    return bytes;
}

// Fills the arguments in the order in which they are sent. The session is left out, and a status
// becomes a byte with the opposite sense: 0 gives 1, everything else gives 0.
Message Translate(const OutgoingRow& row, const DnDCPMessage& from) {
    const std::vector<uint8_t> success = {static_cast<uint8_t>(from.status == 0 ? 1 : 0)};
    Message to = {.number = row.number, .arguments = {}};
    switch (row.arguments) {
        case NO_ARGUMENT:
            break;
        case DATA:
            to.arguments = {from.data};
            break;
        case POSITION:
            to.arguments = {Number(from.params[1]), Number(from.params[2])};
            break;
        case LAST_TWO:
            to.arguments = {Number(from.params[4]), Number(from.params[5])};
            break;
        case SUCCESS:
            to.arguments = {success};
            break;
        case SUCCESS_AND_DATA:
            to.arguments = {success, from.data};
            break;
    }
    return to;
}

class RpcV3 final : public DnDCPRpc {
  public:
    using DnDCPRpc::DnDCPRpc;

    // The session is kept even if nothing is sent, since later answers are reported under it. A
    // command without a row counts as done, except DND_CMD_REQUEST_FILES, which fails so that the
    // caller knows that no files will come.
    bool Send(const DnDCPMessage& message) override {
        session_ = message.session;
        const auto row = std::ranges::find(kOutgoing, message.command, &OutgoingRow::command);
        return row == std::end(kOutgoing) ? message.command != DND_CMD_REQUEST_FILES
                                          : SendMessage(Encode(Translate(*row, message)));
    }

  private:
    enum Type : uint32_t { WHOLE = 1, NEXT = 2, PIECE = 3 };
    struct Header {
        uint32_t type;
        uint32_t number;
        size_t total;
        // Used only for packets that arrive. SendPacket writes the size of its data instead, so
        // its callers leave 0 here.
        size_t size;
        size_t offset;
    };
    struct Large {
        uint32_t number;
        std::vector<uint8_t> bytes;
        size_t done;      // sent
        uint64_t timeNs;  // of the last piece
    };
    struct Incoming {
        uint32_t number;
        size_t total;
        std::vector<uint8_t> bytes;
    };

    bool SendPacket(const Header& header, std::span<const uint8_t> data) {
        std::vector<uint8_t> packet;
        HgfsWriter(&packet)
            .Put(header.type)
            .Put(header.number)
            .Put(static_cast<uint32_t>(header.total))
            .Put(static_cast<uint32_t>(data.size()))
            .Put(static_cast<uint32_t>(header.offset));
        packet.insert(packet.end(), data.begin(), data.end());
        return Transmit(packet);
    }

    // Small messages go out at once, even while a large one is under way. Of a large one only the
    // first piece is sent here; Receive sends the others.
    bool SendMessage(std::vector<uint8_t> bytes) {
        constexpr uint64_t kPatienceNs = 3'000'000'000;
        if (bytes.size() > kMaxMessage) {
            return false;
        }
        if (bytes.size() <= kMaxPiece) {
            return SendPacket({WHOLE, number_++, bytes.size(), 0, 0}, bytes);
        }
        // The time counts from the last piece, so a peer that keeps asking keeps its message.
        // After three seconds without a request the old message is given up for the new one.
        if (outgoing_ && Hostinfo_MonotonicTimeNS() - outgoing_->timeNs < kPatienceNs) {
            return false;  // the guest is still taking the last one
        }
        outgoing_ = {number_++, std::move(bytes), 0, 0};
        return SendPiece();
    }

    // Needs outgoing_ to be set. A message of 100,017 bytes goes as 65,416 and then 34,601.
    bool SendPiece() {
        Large& large = *outgoing_;
        const size_t size = std::min(kMaxPiece, large.bytes.size() - large.done);
        const bool isSent = SendPacket({PIECE, large.number, large.bytes.size(), 0, large.done},
                                       std::span(large.bytes).subspan(large.done, size));
        large.done += size;
        large.timeNs = Hostinfo_MonotonicTimeNS();
        // A failed piece ends the whole message, as done has already moved past it. After the
        // reset, large refers to nothing and must not be used.
        if (!isSent || large.done == large.bytes.size()) {
            outgoing_.reset();
        }
        return isSent;
    }

    void Receive(uint32_t /*source*/, std::span<const uint8_t> packet) override {
        HgfsReader reader(packet);
        Header header = {};
        header.type = reader.Take<uint32_t>();
        header.number = reader.Take<uint32_t>();
        header.total = reader.Take<uint32_t>();
        header.size = reader.Take<uint32_t>();
        header.offset = reader.Take<uint32_t>();
        const std::span<const uint8_t> data = reader.Bytes(header.size);
        // The packet must end exactly where its data do; otherwise it is dropped without an
        // answer.
        if (!reader.Ok() || reader.Left() != 0 || header.size > kMaxPiece) {
            return;
        }
        // A request must name the current message and the very offset reached. A repeated request
        // therefore sends nothing, because done has moved on since the first.
        if (header.type == WHOLE && header.size == header.total) {
            Handle(data);
        } else if (header.type == NEXT && header.size == 0 && outgoing_ &&
                   header.number == outgoing_->number && header.offset == outgoing_->done) {
            SendPiece();
        } else if (header.type == PIECE) {
            ReceivePiece(header, data);
        }
    }

    // Pieces must come in order and without gaps. A piece with another number drops the unfinished
    // message and may begin a new one.
    void ReceivePiece(const Header& header, std::span<const uint8_t> data) {
        if (incoming_ && incoming_->number != header.number) {
            incoming_.reset();
        }
        if (!incoming_) {
            incoming_ = {header.number, header.total, {}};
        }
        std::vector<uint8_t>& bytes = incoming_->bytes;
        // As bytes never outgrows the total, the subtraction can't wrap. A new message has no
        // bytes yet, so its first piece must have offset 0.
        if (header.total != incoming_->total || header.total > kMaxMessage ||
            header.offset != bytes.size() || data.size() > header.total - bytes.size()) {
            incoming_.reset();
            return;
        }
        bytes.insert(bytes.end(), data.begin(), data.end());
        if (bytes.size() == header.total) {
            // The bytes are moved out before the reset, which destroys what the reference names.
            // Handle then runs with incoming_ already free for the next message.
            const std::vector<uint8_t> whole = std::move(bytes);
            incoming_.reset();
            Handle(whole);
        } else if (!SendPacket({NEXT, header.number, header.total, 0, bytes.size()}, {})) {
            incoming_.reset();
        }
    }

    void Handle(std::span<const uint8_t> bytes) {
        const std::optional<Message> message = Decode(bytes);
        if (!message) {
            return;
        }
        // The query is answered here and never reaches the receiver. In CopyPaste the same number
        // has no row and is dropped below.
        if (kind == DnDCPKind::DnD && message->number == kStatusQuery) {
            (void)SendMessage(Encode({.number = kStatusReply, .arguments = {}}));
            return;
        }
        const auto row = std::ranges::find_if(kIncoming, [&](const IncomingRow& each) {
            return each.kind == kind && each.number == message->number;
        });
        if (row == std::end(kIncoming) || (row->hasData && message->arguments.empty())) {
            return;
        }
        DnDCPMessage result = {.command = row->command, .session = session_};
        if (row->hasData) {
            result.data = message->arguments[0];
        }
        if (row->command == DND_CMD_UPDATE_FEEDBACK) {
            // Feedback that isn't exactly four bytes long is still reported, but as unknown.
            result.params[1] = result.data.size() == sizeof(uint32_t)
                                   ? HgfsReader(result.data).Take<uint32_t>()
                                   : kDnDCPUnknownFeedback;
        }
        receiver(result);
    }

    uint32_t session_ = 0;  // of the last operation: the guest doesn't know sessions
    uint32_t number_ = 1;   // of the next message
    std::optional<Large> outgoing_;
    std::optional<Incoming> incoming_;
};

}  // namespace

std::unique_ptr<DnDCPRpc> DnDCPRpcCreateV3(DnDCPTransport* transport, DnDCPKind kind,
                                           DnDCPRpc::Receiver receiver) {
    return std::make_unique<RpcV3>(transport, kind, std::move(receiver));
}
