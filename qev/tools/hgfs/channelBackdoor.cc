#include "lib/log/log.h"
#include "qev/calls/guestRpc.h"
#include "qev/tools/hgfs/hgfsChannel.h"

void HgfsChannel::Disconnect() {
    if (transport_ != nullptr) {
        transport_.reset();
        Log("%s: %s HGFS server session terminated.\n", "HgfsChannelTeardown", name_);
    }
}

HgfsTransport* HgfsChannel::GetTransport() {
    if (transport_ == nullptr) {
        transport_ = server_->Connect(flags_, maxPacket_);
        Log("%s: %s HGFS server session init %s.\n", "HgfsChannelConnect", name_,
            "complete and opened");
    }
    return transport_.get();
}

namespace {

constexpr uint32_t kMaxPacket = 63'488;

class Backdoor final : public HgfsChannel {
  public:
    explicit Backdoor(HgfsServer* server) : HgfsChannel(server, "Backdoor", 0, kMaxPacket) {
        GuestRpc_RegisterCommand(GUESTRPC_HGFS, nullptr, "f", Run, this);
    }
    ~Backdoor() override { GuestRpc_UnregisterCommand(GUESTRPC_HGFS); }

  private:
    static bool Run(void* data, const GuestRpcChannelInfo&, std::string_view request,
                    std::string* reply) {
        auto* const self = static_cast<Backdoor*>(data);
        HgfsTransport* const transport = self->GetTransport();
        if (!request.empty()) {
            HgfsPacket packet = {
                .request = {reinterpret_cast<const uint8_t*>(request.data()), request.size()},
                .reply = self->reply_,
                .data = {},
            };
            const size_t size = transport->Receive(&packet);
            reply->assign(reinterpret_cast<const char*>(self->reply_.data()), size);
        }
        return true;
    }

    std::vector<uint8_t> reply_ = std::vector<uint8_t>(kMaxPacket);
};

}  // namespace

std::unique_ptr<HgfsChannel> HgfsBackdoor_Create(HgfsServer* server) {
    return std::make_unique<Backdoor>(server);
}
