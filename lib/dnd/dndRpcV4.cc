// A packet of version 4, all numbers u32 and little-endian:
//
//     offset
//          0  command
//          4  sender: 2 from this process
//          8  DnDCPKind
//         12  session
//         16  status
//         20  params 1 to 6
//         44  size of all the message's data, up to 4 MiB
//         48  offset of this packet's data among them
//         52  size of this packet's data, up to 65,380, which follow
//
// Each piece of larger data but the last is answered by DNDCP_CMD_REQUEST_NEXT, which asks for the
// next one: params 1 to 3 are the command, the size of all data, and how much has come.
#include <algorithm>
#include <iterator>

#include "lib/dnd/dndRpcInt.h"
#include "lib/hgfsServer/hgfsPack.h"

namespace {

constexpr size_t kHeaderSize = 56;
constexpr size_t kMaxPiece = kDnDCPMaxPacket - kHeaderSize;
constexpr size_t kMaxData = 4 << 20;
constexpr uint32_t kVersion = 4;

struct Packet {
    DnDCPMessage message;  // without data
    size_t total = 0;
    size_t offset = 0;
    std::span<const uint8_t> data;
};

std::optional<Packet> Parse(std::span<const uint8_t> bytes) {
    Packet packet;
    HgfsReader reader(bytes);
    packet.message.command = reader.Take<uint32_t>();
    reader.Skip(2 * sizeof(uint32_t));  // sender and kind, which the way here tells
    packet.message.session = reader.Take<uint32_t>();
    packet.message.status = reader.Take<uint32_t>();
    for (size_t i = 1; i < packet.message.params.size(); ++i) {
        packet.message.params[i] = reader.Take<uint32_t>();
    }
    packet.total = reader.Take<uint32_t>();
    packet.offset = reader.Take<uint32_t>();
    const size_t size = reader.Take<uint32_t>();
    packet.data = reader.Bytes(size);
    const bool isValid = reader.Ok() && reader.Left() == 0 && size <= kMaxPiece &&
                         packet.total <= kMaxData && packet.offset <= packet.total &&
                         size <= packet.total - packet.offset;
    return isValid ? std::optional(packet) : std::nullopt;
}

// These tell in params 1 and 2 what the sender speaks.
bool CarriesVersion(uint32_t command) {
    constexpr uint32_t kCommands[] = {DNDCP_CMD_PING_REPLY,         DND_CMD_DEST_DRAG_ENTER_REPLY,
                                      DND_CMD_SRC_DRAG_BEGIN,       DND_CMD_QUERY_EXITING,
                                      DND_CMD_UPDATE_UNITY_DET_WND, CP_CMD_REQUEST_CLIPBOARD,
                                      CP_CMD_RECV_CLIPBOARD};
    return std::ranges::find(kCommands, command) != std::end(kCommands);
}

class RpcV4 final : public DnDCPRpc {
  public:
    using DnDCPRpc::DnDCPRpc;

    bool Send(const DnDCPMessage& message) override {
        Large large = {message, 0};
        if (CarriesVersion(message.command)) {
            large.message.params[1] = kVersion;
            large.message.params[2] = 0;
        }
        if (message.data.size() > kMaxData || !SendPiece(&large)) {
            return false;
        }
        if (large.done < large.message.data.size()) {
            outgoing_ = std::move(large);  // in place of one that the peer has given up
        }
        return true;
    }

  private:
    struct Large {
        DnDCPMessage message;
        size_t done;  // bytes of its data that were sent
    };

    bool SendPiece(Large* large) {
        constexpr uint32_t kProcess = 2;
        const DnDCPMessage& message = large->message;
        const size_t size = std::min(kMaxPiece, message.data.size() - large->done);
        std::vector<uint8_t> packet;
        HgfsWriter writer(&packet);
        writer.Put(message.command).Put(kProcess).Put(static_cast<uint32_t>(kind));
        writer.Put(message.session).Put(message.status);
        for (size_t i = 1; i < message.params.size(); ++i) {
            writer.Put(message.params[i]);
        }
        writer.Put(static_cast<uint32_t>(message.data.size()));
        writer.Put(static_cast<uint32_t>(large->done)).Put(static_cast<uint32_t>(size));
        const auto begin = message.data.begin() + static_cast<ptrdiff_t>(large->done);
        packet.insert(packet.end(), begin, begin + static_cast<ptrdiff_t>(size));
        large->done += size;
        return Transmit(packet);
    }

    void SendNext() {
        if (outgoing_ &&
            (!SendPiece(&*outgoing_) || outgoing_->done == outgoing_->message.data.size())) {
            outgoing_.reset();
        }
    }

    void Refuse() { (void)Send({.command = DNDCP_CMP_REPLY, .status = DNDCP_STATUS_MALFORMED}); }

    void Receive(uint32_t /*source*/, std::span<const uint8_t> bytes) override {
        std::optional<Packet> packet = Parse(bytes);
        if (!packet) {
            return Refuse();
        }
        if (packet->total <= kMaxPiece) {
            if (packet->offset != 0) {
                return Refuse();
            }
            packet->message.data.assign(packet->data.begin(), packet->data.end());
            return Dispatch(packet->message);
        }
        if (incoming_ && incoming_->message.session != packet->message.session) {
            incoming_.reset();
        }
        if (!incoming_) {
            incoming_ = {packet->message, packet->total};
        }
        std::vector<uint8_t>& data = incoming_->message.data;
        if (packet->total != incoming_->total || packet->offset != data.size()) {
            incoming_.reset();
            return Refuse();
        }
        data.insert(data.end(), packet->data.begin(), packet->data.end());
        if (data.size() == packet->total) {
            const DnDCPMessage message = std::move(incoming_->message);
            incoming_.reset();
            return Dispatch(message);
        }
        (void)Send({.command = DNDCP_CMD_REQUEST_NEXT,
                    .session = packet->message.session,
                    .params = {0, packet->message.command, static_cast<uint32_t>(packet->total),
                               static_cast<uint32_t>(data.size())}});
    }

    void Dispatch(const DnDCPMessage& message) {
        if (message.command == DNDCP_CMD_REQUEST_NEXT) {
            SendNext();
        } else {
            receiver(message);
        }
    }

    struct Incoming {
        DnDCPMessage message;  // with the data that have come
        size_t total;
    };
    std::optional<Large> outgoing_;
    std::optional<Incoming> incoming_;
};

}  // namespace

std::unique_ptr<DnDCPRpc> DnDCPRpcCreateV4(DnDCPTransport* transport, DnDCPKind kind,
                                           DnDCPRpc::Receiver receiver) {
    return std::make_unique<RpcV4>(transport, kind, std::move(receiver));
}
