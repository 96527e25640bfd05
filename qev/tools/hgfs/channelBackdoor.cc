#include "lib/log/guestLog.h"
#include "qev/calls/guestRpc.h"
#include "qev/tools/hgfs/hgfsChannel.h"

void HgfsChannel::Disconnect() {
    if (transport_ != nullptr) {
        transport_.reset();
        LogDisconnected();
    }
}

HgfsTransport* HgfsChannel::GetTransport() {
    if (transport_ == nullptr) {
        transport_ = server_->Connect(flags_, maxPacket_);
        LogConnected();
    }
    return transport_.get();
}

namespace {

constexpr uint32_t kMaxPacket = 63'488;

class Backdoor final : public HgfsChannel {
  public:
    explicit Backdoor(HgfsServer* server) : HgfsChannel(server, 0, kMaxPacket) {
        GuestRpc_RegisterCommand(GUESTRPC_HGFS, nullptr, "f", Run, this);
    }
    ~Backdoor() override {
        GuestRpc_UnregisterCommand(GUESTRPC_HGFS);
        Disconnect();
    }

  private:
    void LogConnected() const override {
        GUEST_LOG("%s: Backdoor HGFS server session init %s.\n", "HgfsChannelBdConnectInternal",
                  "complete and opened");
    }
    void LogDisconnected() const override {
        GUEST_LOG("%s: Backdoor HGFS server session terminated.\n", "HgfsChannelBdTeardown");
    }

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
