// Random requests while links and directories change beneath the server.
#include "lib/hgfsServer/hgfsServer.h"
#include "lib/hgfsServer/testing/restlessShare.h"
#include "monitor/boot/testing/guestHgfs.h"

namespace {

class OneShare : public HgfsShareSource {
  public:
    explicit OneShare(const std::string& path) : share_{"Data", path, true, true, 0} {}
    std::optional<HgfsShare> Find(std::string_view name) const override {
        return name == share_.name ? std::optional(share_) : std::nullopt;
    }
    std::vector<std::string> Names() const override { return {share_.name}; }

  private:
    const HgfsShare share_;
};

TEST(HgfsServerRaces, RandomRequestsStayInside) {
    const RestlessShare directory;
    const OneShare share(directory.Path());
    HgfsServer server(&share);
    std::vector<std::thread> guests;
    for (uint32_t seed = 1; seed <= 2; ++seed) {
        guests.emplace_back([&, seed] {
            const std::unique_ptr<HgfsTransport> channel = server.Connect(0, 65'536);
            std::vector<uint8_t> reply(65'536);
            const auto send = [&](const guestHgfs::Bytes& request) -> guestHgfs::Bytes {
                HgfsPacket packet = {.request = request, .reply = reply, .data = {}};
                const size_t size = channel->Receive(&packet);
                return {reply.begin(), reply.begin() + static_cast<ptrdiff_t>(size)};
            };
            const guestHgfs::Noise noise = guestHgfs::MakeNoise(
                send, RestlessShare::kNames, 100'000, seed, RestlessShare::kSecret);
            EXPECT_EQ(noise.found, 0);
            EXPECT_GT(noise.succeeded, 1000);
        });
    }
    for (std::thread& guest : guests) {
        guest.join();
    }
}

}  // namespace
