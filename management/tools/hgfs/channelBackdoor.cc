/*
 * Takes file requests from the guest RPC command "f" to the file server, and has the connecting
 * and closing that the channels share. GetTransport connects at the first request and Disconnect
 * undoes it, after which the next request connects anew.
 */
#include <malloc.h>

#include "lib/log/guestLog.h"
#include "lib/thread/vthread.h"
#include "management/tools/hgfs/hgfsChannel.h"
#include "qev/calls/guestRpc.h"

// The files move to the heap, and the new thread owns them. Without a thread they are deleted
// here, and the caller waits for that.
void HgfsChannel_Close(HgfsEndedFiles files) {
    const auto close = [](void* data) {
        delete static_cast<HgfsEndedFiles*>(data);
        malloc_trim(0);  // searches can have held hundreds of megabytes, which malloc would keep
        VThread_DestroyThread(VThread_CurID());
    };
    auto* const data = new HgfsEndedFiles(std::move(files));
    if (!VThread_CreateThread(close, data, "hgfsClose", nullptr)) {
        delete data;
    }
}

void HgfsChannel::Disconnect() {
    if (transport_ != nullptr) {
        HgfsChannel_Close(transport_->Disconnect());  // a request can still be using it
        // Drops only the channel's share: work that has begun holds its own.
        transport_.reset();
        LogDisconnected();
    }
}

std::shared_ptr<HgfsTransport> HgfsChannel::GetTransport() {
    if (transport_ == nullptr) {
        transport_ = server_->Connect(flags_, maxPacket_);
        LogConnected();
    }
    return transport_;
}

namespace {

constexpr uint32_t kMaxPacket = 63'488;

class Backdoor final : public HgfsChannel {
  public:
    explicit Backdoor(HgfsServer* server) : HgfsChannel(server, 0, kMaxPacket) {
        GuestRpc_RegisterWork(GUESTRPC_HGFS, "f", Begin, this);
    }
    ~Backdoor() override {
        // No new request may begin while the channel ends, so the command goes first. Disconnect
        // has to be called here, as LogDisconnected is pure virtual once the base's destructor
        // runs.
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

    static GuestRpcWork Begin(void* data, std::string_view arguments) {
        // The work holds the transport and a copy of the request, but not the channel, which can
        // be gone when it runs.
        return [transport = static_cast<Backdoor*>(data)->GetTransport(),
                request = std::string(arguments)](std::string* reply) {
            if (!request.empty()) {
                // Room for the largest reply, cut below to the size that the server returns.
                reply->resize(kMaxPacket);
                HgfsPacket packet = {
                    .request = {reinterpret_cast<const uint8_t*>(request.data()), request.size()},
                    .reply = {reinterpret_cast<uint8_t*>(reply->data()), reply->size()},
                    .data = {},
                };
                reply->resize(transport->Receive(&packet));
            }
            return true;
        };
    }
};

}  // namespace

std::unique_ptr<HgfsChannel> HgfsBackdoor_Create(HgfsServer* server) {
    return std::make_unique<Backdoor>(server);
}
