// Random requests while links and directories change beneath the server.
#include "lib/hgfsServer/hgfsServer.h"
#include "lib/hgfsServer/testing/restlessShare.h"
#include "monitor/boot/testing/guestHgfs.h"

namespace {

// Its shares never change after construction, so both guests' threads can ask it without a lock.
class Shares : public HgfsShareSource {
  public:
    explicit Shares(std::vector<HgfsShare> shares) : shares_(std::move(shares)) {}
    std::optional<HgfsShare> Find(std::string_view name) const override {
        const auto share = std::ranges::find(shares_, name, &HgfsShare::name);
        return share == shares_.end() ? std::nullopt : std::optional(*share);
    }
    std::vector<std::string> Names() const override {
        std::vector<std::string> names;
        for (const HgfsShare& share : shares_) {
            names.push_back(share.name);
        }
        return names;
    }

  private:
    const std::vector<HgfsShare> shares_;
};

// Two processors of a guest, each with a channel of its own.
void MakeNoise(const Shares& shares, const std::vector<std::string>& names) {
    // The server keeps only a pointer to the shares, which live in the caller. All threads are
    // joined before this function returns, so no request can outlast them.
    HgfsServer server(&shares);
    std::vector<std::thread> guests;
    // Fixed seeds, so each guest sends the same random choices in every run; only the timing
    // between the threads differs.
    for (uint32_t seed = 1; seed <= 2; ++seed) {
        guests.emplace_back([&, seed] {
            const std::unique_ptr<HgfsTransport> channel = server.Connect(0, 65'536);
            std::vector<uint8_t> reply(65'536);
            const auto send = [&](const guestHgfs::Bytes& request) -> guestHgfs::Bytes {
                HgfsPacket packet = {.request = request, .reply = reply, .data = {}};
                const size_t size = channel->Receive(&packet);
                return {reply.begin(), reply.begin() + static_cast<ptrdiff_t>(size)};
            };
            const guestHgfs::Noise noise =
                guestHgfs::MakeNoise(send, names, 100'000, seed, RestlessShare::kSecret);
            // The second check gives the first its meaning: a server that refused everything would
            // never show the secret either.
            EXPECT_EQ(noise.found, 0);
            EXPECT_GT(noise.succeeded, 1000);
        });
    }
    for (std::thread& guest : guests) {
        guest.join();
    }
}

TEST(HgfsServerRaces, RandomRequestsStayInside) {
    const RestlessShare directory;
    MakeNoise(Shares({{"Data", directory.Path(), true, true, 0}}), RestlessShare::kNames);
}

// The guest makes links and moves them, their directories and the shares themselves about, where
// shares lie in one another, and some follow the links that the host has made.
TEST(HgfsServerRaces, TheGuestsOwnLinksLeadNowhere) {
    namespace fs = std::filesystem;
    const TestDirectory directory;
    // Only "outside" belongs to no share. The others become shares or lie in one, some of them in
    // two: plain/inner can be reached as "Plain/inner" and as "Inner".
    for (const char* name : {"plain/inner", "plain/sub/sub", "plain/d", "far", "outside/d"}) {
        fs::create_directories(directory.Path(name));
    }
    for (const char* name : {"outside/file", "outside/d/file"}) {
        std::ofstream(directory.Path(name)) << RestlessShare::kSecret;
    }
    // The target counts from "far", so "Far/host" and "Plain/d" are the same directory. A link
    // that the guest puts into it through "Plain" then appears in a share that follows links.
    fs::create_directory_symlink("../plain/d", directory.Path("far/host"));
    // Plain and Sub don't follow links, Inner and Far do, so a link made in the first two must not
    // become one that the others follow.
    const Shares shares({
        {"Plain", directory.Path("plain"), true, true, 0},
        {"Sub", directory.Path("plain/sub/sub"), true, true, 0},
        {"Inner", directory.Path("plain/inner"), true, true, HGFS_SHARE_FOLLOW_SYMLINKS},
        {"Far", directory.Path("far"), true, true, HGFS_SHARE_FOLLOW_SYMLINKS},
    });
    MakeNoise(shares, {"Plain/inner",
                       "Plain/sub",
                       "Plain/sub/sub",
                       "Plain/d",
                       "Plain/d/d",
                       "Plain/d/file",
                       "Plain/inner/d",
                       "Plain/sub/d",
                       "Sub/d",
                       "Sub/file",
                       "Inner/d",
                       "Inner/file",
                       "Inner/d/file",
                       "Far/d",
                       "Far/host/d",
                       "Far/d/file",
                       "Far/host/d/file",
                       "Far/host/file",
                       directory.Path("outside"),
                       directory.Path("outside/file"),
                       directory.Path("outside")});
    // The guests may write to every share, so a link that was followed could also have overwritten
    // or emptied these files.
    for (const char* name : {"outside/file", "outside/d/file"}) {
        std::ifstream file(directory.Path(name));
        EXPECT_EQ((std::stringstream() << file.rdbuf()).str(), RestlessShare::kSecret);
    }
    // The three are "file", "d" and "d/file". Anything more was created outside by a guest,
    // anything less was deleted or moved away.
    EXPECT_EQ(std::distance(fs::recursive_directory_iterator(directory.Path("outside")), {}), 3);
}

}  // namespace
