// A datagram for resource 13 begins with a header, which has two versions:
//
//     offset  size  V1                V2
//          0     4  version 1         version 2
//          4     4  type              type
//          8     4  number of entries header size, 81
//         12     8  entries           packet id
//         20     8                    flags: bit 0 is set
//         28     4                    size of the request
//         32    16                    0
//         48     4                    number of entries
//         52                          entries
//
// Type 1 is a request. Its entries, each u64 address and u32 length, describe a buffer in the
// guest's memory that begins with a status (0) and the size of what it holds, both u32 and included
// in that size. The rest has the request and then takes the reply; in V2 the request can be the
// shorter one. The status turns 1 when the reply is there. Entries behind the buffer are the
// packet's data buffer.
//
// Type 0 lends buffers for notifications, which this host has none of: they are never filled. Type
// 2 tells that the guest's driver ends.
#include <optional>
#include <utility>

#include "devices/crosstalk/vmci.h"
#include "lib/hgfsServer/hgfsPack.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/page.h"
#include "management/tools/hgfs/hgfsChannel.h"
#include "management/tools/rpc/guestWork.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr uint32_t kResource = 13;
constexpr uint32_t kMaxPacket = 16'777'216;
constexpr size_t kMinPayload = 8;
constexpr size_t kMaxPayload = 69'608;
constexpr size_t kStatusSize = 8;  // of a buffer's own status and size
enum Result : int32_t { TAKEN = 0, MALFORMED = -501, BAD_VERSION = -502, BAD_TYPE = -503 };
enum Type : uint32_t { LEND = 0, REQUEST = 1, END = 2 };

struct Header {
    uint32_t version = 0;
    uint32_t type = 0;
    uint32_t count = 0;
    uint32_t requestSize = 0;  // 0: all of the buffer
    std::span<const uint8_t> entries;
};

template <typename T>
T At(std::span<const uint8_t> bytes, size_t offset) {
    return LoadLittleEndian<T>(&bytes[offset]);
}

int32_t ReadHeader(std::span<const uint8_t> payload, Header* header) {
    constexpr size_t kV1Entries = 12, kV1Min = 41, kV2Entries = 52, kV2Min = 81;
    constexpr size_t kEntrySizes[] = {29, 12, 0};
    if (payload.size() < kMinPayload || payload.size() > kMaxPayload) {
        return MALFORMED;
    }
    header->version = At<uint32_t>(payload, 0);
    header->type = At<uint32_t>(payload, 4);
    if (header->version != 1 && header->version != 2) {
        return BAD_VERSION;
    }
    if (header->type > END) {
        return BAD_TYPE;
    }
    if (header->version == 1) {
        if (payload.size() < kV1Min) {
            return MALFORMED;
        }
        header->count = At<uint32_t>(payload, 8);
        header->entries = payload.subspan(kV1Entries);
    } else {
        if (payload.size() < kV2Min || (At<uint64_t>(payload, 20) & 1) == 0) {
            return MALFORMED;
        }
        header->count = At<uint32_t>(payload, 48);
        header->requestSize = At<uint64_t>(payload, 12) != 0 ? At<uint32_t>(payload, 28) : 0;
        header->entries = payload.subspan(kV2Entries);
    }
    const bool fits = uint64_t{header->count} * kEntrySizes[header->type] <= header->entries.size();
    return fits ? TAKEN : MALFORMED;
}

// Pieces of guest memory as one range of bytes.
class GuestBuffer {
  public:
    // Nothing when a piece isn't within a page.
    static std::optional<GuestBuffer> FromEntries(const Header& header) {
        constexpr size_t kEntrySize = 12;
        GuestBuffer buffer;
        for (size_t i = 0; i < header.count; ++i) {
            const auto address = At<uint64_t>(header.entries, i * kEntrySize);
            const auto length = At<uint32_t>(header.entries, i * kEntrySize + 8);
            if (length > kPageSize - address % kPageSize) {
                return {};
            }
            buffer.pieces_.push_back({address, length});
            buffer.size_ += length;
        }
        return buffer;
    }

    size_t Size() const { return size_; }
    // Whether a piece ends at this offset.
    bool IsBorder(size_t offset) const {
        for (const Piece& piece : pieces_) {
            if (offset <= piece.length) {
                return offset == piece.length;
            }
            offset -= piece.length;
        }
        return false;
    }
    void Read(size_t offset, std::span<uint8_t> bytes) const {
        ForEach(offset, bytes, [](uint64_t address, std::span<uint8_t> part) {
            PhysMem_Read(address, part.data(), part.size(), 0, PHYSMEM_REQUESTER_CHIPSET);
        });
    }
    void Write(size_t offset, std::span<const uint8_t> bytes) const {
        ForEach(offset, bytes, [](uint64_t address, std::span<const uint8_t> part) {
            PhysMem_Write(address, part.data(), part.size(), 0, PHYSMEM_REQUESTER_CHIPSET);
        });
    }

  private:
    struct Piece {
        uint64_t address;
        uint32_t length;
    };

    // The range lies within the buffer.
    template <typename Bytes, typename Access>
    void ForEach(size_t offset, Bytes bytes, const Access& access) const {
        for (const Piece& piece : pieces_) {
            if (bytes.empty()) {
                return;
            }
            if (offset >= piece.length) {
                offset -= piece.length;
                continue;
            }
            const size_t length = std::min(bytes.size(), piece.length - offset);
            access(piece.address + offset, bytes.first(length));
            bytes = bytes.subspan(length);
            offset = 0;
        }
    }

    std::vector<Piece> pieces_;
    size_t size_ = 0;
};

class Vmci final : public HgfsChannel {
  public:
    explicit Vmci(HgfsServer* server) : HgfsChannel(server, HGFS_CHANNEL_HAS_DATA, kMaxPacket) {}
    ~Vmci() override {
        if (handle_ != kVMCINoHandle) {
            VMCIDevice_DestroyDatagramHandle(handle_);
            VMCIDevice_UnsubscribeEvent(subscription_);
        }
        Disconnect();
    }

    bool Open() {
        // The guest's memory may not be used any more: its driver has gone.
        const auto onMemoryOff = [](void* data, VMCIEvent, VMCIHandle) {
            static_cast<Vmci*>(data)->Disconnect();
        };
        VMCIHandle handle;
        if (VMCIDevice_CreateDatagramHandle(kResource, Receive, this, &handle) < 0) {
            return false;
        }
        if (VMCIDevice_SubscribeEvent(VMCI_EVENT_MEMORY_OFF, onMemoryOff, this, &subscription_) <
            0) {
            VMCIDevice_DestroyDatagramHandle(handle);
            return false;
        }
        handle_ = handle;
        return true;
    }

  private:
    void LogConnected() const override {
        GUEST_LOG("%s: VMCI HGFS server session init %s.\n", "HgfsChannelVmciConnect",
                  "complete and opened");
    }
    void LogDisconnected() const override {
        GUEST_LOG("%s: VMCI HGFS server session closed.\n", "HgfsChannelVmciClose");
    }

    static int32_t Receive(void* data, const VMCIMessage& message) {
        Header header;
        int32_t result = ReadHeader(message.payload, &header);
        if (result == TAKEN) {
            switch (header.type) {
                case LEND:
                    result = CheckLent(header);
                    break;
                case REQUEST:
                    result = static_cast<Vmci*>(data)->Answer(header);
                    break;
                default:
                    GUEST_LOG("%s: VMCI HGFS server session terminated: header version: %d.\n",
                              "HgfsChannelVmciTerminate", static_cast<int>(header.version));
            }
        }
        if (result != TAKEN) {
            GUEST_LOG("%s: Invalid VMCI transport request type\n",
                      header.version == 1 ? "HgfsChannelVmciGetHeaderV1Info"
                                          : "HgfsChannelVmciGetHeaderV2Info");
        }
        return result;
    }

    static int32_t CheckLent(const Header& header) {
        constexpr size_t kEntrySize = 29;
        for (size_t i = 0; i < header.count; ++i) {
            if (At<uint64_t>(header.entries, i * kEntrySize) % kPageSize != 0) {
                return MALFORMED;
            }
        }
        return TAKEN;
    }

    int32_t Answer(const Header& header) {
        const std::optional<GuestBuffer> buffer = GuestBuffer::FromEntries(header);
        uint8_t status[kStatusSize];
        if (!buffer || buffer->Size() < kStatusSize) {
            return MALFORMED;
        }
        buffer->Read(0, status);
        const size_t end = At<uint32_t>(status, 4);
        if (At<uint32_t>(status, 0) != 0 || end < kStatusSize || end > buffer->Size()) {
            return MALFORMED;
        }
        if (end == kStatusSize) {
            Finish(*buffer, 0);
            return TAKEN;
        }
        const size_t room = end - kStatusSize;
        const size_t requestSize =
            header.requestSize == 0 ? room : std::min<size_t>(header.requestSize, room);
        GuestWork_Post([buffer = *buffer, room, requestSize, transport = GetTransport()] {
            Run(buffer, room, requestSize, transport);
        });
        return TAKEN;
    }

    // Tells the guest that its reply is there.
    static void Finish(const GuestBuffer& buffer, size_t replySize) {
        uint8_t status[kStatusSize];
        StoreLittleEndian<uint32_t>(status, 1);
        StoreLittleEndian(status + 4, static_cast<uint32_t>(replySize));
        buffer.Write(0, status);
    }

    // What a request uses while it is away from the virtual CPU.
    struct Exchange {
        std::shared_ptr<HgfsTransport> transport;
        std::vector<uint8_t> request;
        std::vector<uint8_t> reply;
        std::vector<uint8_t> data;
        HgfsPacket packet;
        size_t replySize = 0;
    };

    static void Run(const GuestBuffer& buffer, size_t room, size_t requestSize,
                    const std::shared_ptr<HgfsTransport>& transport) {
        // It is kept, since clearing fresh buffers would take longer than a small read.
        thread_local std::shared_ptr<Exchange> kept;
        const std::shared_ptr<Exchange> exchange =
            kept != nullptr ? std::exchange(kept, nullptr) : std::make_shared<Exchange>();
        auto& [connection, request, reply, data, packet, replySize] = *exchange;
        const size_t end = kStatusSize + room;
        connection = transport;
        request.resize(requestSize);
        reply.resize(room);
        data.resize(buffer.IsBorder(end) ? buffer.Size() - end : 0);
        buffer.Read(kStatusSize, request);
        HgfsHeader header;
        if (HgfsUnpackHeaderV4(request, &header) == 0 &&
            header.operation == HGFS_OP_WRITE_FAST_V4) {
            buffer.Read(end, data);
        }
        packet = {.request = request, .reply = reply, .data = data};
        if (!GuestWork_WithoutLocks([exchange] {
                exchange->replySize = exchange->transport->Receive(&exchange->packet);
            })) {
            return transport->IsConnected() ? Finish(buffer, 0) : void();
        }
        // Some packets get no reply, and the memory may be another's after the end of a connection.
        if (replySize != 0 && transport->IsConnected()) {
            buffer.Write(end, std::span(data).first(packet.dataSize));
            buffer.Write(kStatusSize, std::span(reply).first(replySize));
            Finish(buffer, replySize);
        }
        connection = nullptr;
        kept = exchange;
    }

    VMCIHandle handle_ = kVMCINoHandle;
    uint32_t subscription_ = 0;
};

}  // namespace

std::unique_ptr<HgfsChannel> HgfsVmci_Create(HgfsServer* server) {
    auto channel = std::make_unique<Vmci>(server);
    return channel->Open() ? std::move(channel) : nullptr;
}
