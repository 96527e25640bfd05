// Plug-ins that the test compiles, beside files that are none.
#include "lib/kbzlib/kbzPluginLoader.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>

#include "gtest/gtest.h"
#include "lib/config/preference.h"
#include "lib/kbzlib/testing/kbzPeer.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/thread/vthread.h"

namespace {
std::map<std::string, std::string> preferences;
}

bool Preference_GetBool(bool defaultValue, const char* key) {
    const auto it = preferences.find(key);
    return it != preferences.end() ? it->second == "TRUE" : defaultValue;
}
std::optional<std::string> Preference_GetString(const char* defaultValue, const char* key) {
    const auto it = preferences.find(key);
    return it != preferences.end() ? it->second : std::string(defaultValue);
}

namespace {

// Offers "plugin-NAME" to peers, and takes its own index from the thunks.
constexpr char kPluginSource[] = R"(
#include <cstring>
#include "lib/kbzlib/kbzLib.h"
static KbzIntf intf;
static KbzListener* listener;
static void Recv(KbzChannel* channel, uint32_t, void* buffer, uint32_t length, void*) {
    for (uint32_t i = 0; i < length; i++) static_cast<char*>(buffer)[i] ^= 1;
    intf.Send(channel, 0, 0, buffer, length, nullptr, nullptr);
}
static void Sent(KbzChannel* channel, int32_t, void* buffer, uint32_t, void*, void*, uint64_t) {
    intf.RecvComplete(channel, buffer);
}
static void PeerOpen(const char*, KbzListener*, KbzOpenChan* request, uint32_t, int32_t, const void*,
                     uint32_t, void*) {
    static KbzChannelEvents events;
    events.onRecv = Recv;
    events.onSendComplete = Sent;
    uint32_t id;
    intf.AcceptChannel(request, 0, &events, "plugged", 7, nullptr, &id);
}
extern "C" int32_t KBZ_Start(const KbzVersion* version,
                             int32_t (*getIntf)(const KbzVersion*, KbzIntf*), void*, void** data) {
    intf.length = sizeof intf;
    if (getIntf(version, &intf) != 0) return 1;
    KbzListenerEvents events = {};
    events.onPeerOpen = PeerOpen;
    *data = &listener;
    return intf.CreateListenerInstance(-1, "plugin-*", &events, nullptr, &listener) != 0 ||
           intf.ActivateListener(listener) != 0;
}
extern "C" int32_t KBZ_Stop(void*, void* data) {
    return intf.CloseListener(*static_cast<KbzListener**>(data));
}
)";

class KbzPluginLoader : public testing::Test {
  protected:
    void SetUp() override {
        VThread_Init("test");
        directory = std::filesystem::path(testing::TempDir()) / "kbzPlugins";
        std::filesystem::remove_all(directory);
        std::filesystem::create_directories(directory);
        preferences = {{"kbz.pluginLoadDir", directory}};
    }
    void TearDown() override { std::filesystem::remove_all(directory); }
    bool Compile(const std::string& name) const {
        std::ofstream(directory / "source.cc") << kPluginSource;
        const std::string command = "c++ -std=c++20 -shared -fPIC -I " QEV_SOURCE_DIR " -o " +
                                    (directory / name).string() + " " +
                                    (directory / "source.cc").string();
        return system(command.c_str()) == 0;
    }
    std::filesystem::path directory;
};

TEST_F(KbzPluginLoader, PluginServesAChannel) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root's libraries are loaded";
    }
    if (!Compile("echo.so")) {
        GTEST_SKIP() << "no compiler on this host";
    }
    PollDefault_Init();
    {
        KbzPeer client("client", 0);
        KbzPeer agent("main", KBZ_TRANSPORT_BE_AGENT_SIDE, KBZ_INIT_MAIN | KBZ_INIT_LOAD_PLUGINS);
        EXPECT_EQ(1, KBZLDR_GetPluginCount());
        int fds[2];
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, fds));
        agent.AddFd(fds[0]);
        client.AddFd(fds[1]);
        agent.Start();
        client.Start();
        std::string answer;
        const KbzChannelEvents events = {
            .onOpen =
                [](KbzChannel* channel, int32_t status, const void*, uint32_t length, void*) {
                    static char text[] = "ab";
                    EXPECT_EQ(KBZ_SUCCESS, status);
                    EXPECT_EQ(7u, length);
                    EXPECT_EQ(KBZ_SUCCESS, KBZLIB_Send(channel, 0, 0, text, 2, nullptr, nullptr));
                },
            .onClose = nullptr,
            .onSendComplete = nullptr,
            .onDelivered = nullptr,
            .onRecv =
                [](KbzChannel* channel, uint32_t, void* buffer, uint32_t length, void* to) {
                    static_cast<std::string*>(to)->assign(static_cast<char*>(buffer), length);
                    KBZLIB_RecvComplete(channel, buffer);
                },
        };
        KbzListener* listener;
        const KbzListenerEvents nothing = {};
        ASSERT_EQ(KBZ_SUCCESS,
                  KBZLIB_CreateListenerInstance(client.instance, 0, KBZ_ANY_SESSION, "plugin-*",
                                                &nothing, nullptr, &listener));
        bool opened = false;
        for (int i = 0; i < 4000 && answer.empty(); i++) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 5000);
            if (client.connection != nullptr && !std::exchange(opened, true)) {
                uint32_t id;
                ASSERT_EQ(KBZ_SUCCESS,
                          KBZLIB_OpenChannel(listener, "plugin-a", client.connection, &events, 1, 0,
                                             0, nullptr, 0, &answer, &id));
            }
        }
        EXPECT_EQ("`c", answer);
    }
    EXPECT_EQ(0, KBZLDR_GetPluginCount());
    Poll_Exit();
}

TEST_F(KbzPluginLoader, TakesOnlyPlugins) {
    std::ofstream(directory / "so") << "";
    std::ofstream(directory / "notes.txt") << "";
    std::ofstream(directory / "broken.so") << "no library";
    const std::filesystem::path libz = "/usr/lib/x86_64-linux-gnu/libz.so.1";
    const bool haveLibz = std::filesystem::exists(libz);
    if (haveLibz) {
        std::filesystem::copy_file(libz, directory / "libzcopy.so");
    }
    KbzLdrResetPluginIndex();
    EXPECT_TRUE(KBZLDR_EnumeratePlugins());
    EXPECT_EQ(1 + haveLibz, KBZLDR_GetPluginCount());
    EXPECT_FALSE(LoadKbzPlugin(0));
    std::ifstream maps("/proc/self/maps");
    const std::string loaded((std::istreambuf_iterator<char>(maps)), {});
    EXPECT_EQ(std::string::npos, loaded.find("libzcopy.so"));
    ShutdownPlugins();
    EXPECT_TRUE(UnloadKbzPlugin());

    preferences = {{"kbz.loadAllPluginsInDir", "FALSE"},
                   {"kbz.plugins", ";p1;;p2;p3"},
                   {"kbz.plugins.p1.filename", "/a.so"},
                   {"kbz.plugins.p2.filename", "/b.so"}};
    EXPECT_TRUE(KBZLDR_EnumeratePlugins());
    EXPECT_EQ(2, KBZLDR_GetPluginCount());
    EXPECT_TRUE(UnloadKbzPlugin());
    EXPECT_EQ(nullptr, KbzLdrGetPluginGetIntf(32));
}

TEST_F(KbzPluginLoader, TablesGrowWithTheirVersion) {
    const struct {
        KbzVersion version;
        uint64_t length;
        int32_t status;
        size_t filled;
    } cases[] = {
        {{1, 0}, 168, KBZ_SUCCESS, 168},        {{1, 0}, 167, KBZ_INVALID_ARGUMENT, 0},
        {{1, 1}, 272, KBZ_SUCCESS, 176},        {{1, 1}, 168, KBZ_INVALID_ARGUMENT, 0},
        {{1, 5}, 272, KBZ_SUCCESS, 232},        {{1, 6}, 272, KBZ_INVALID_ARGUMENT, 0},
        {{2, 0}, 272, KBZ_SUCCESS, 272},        {{2, 0}, 264, KBZ_INVALID_ARGUMENT, 0},
        {{2, 1}, 272, KBZ_INVALID_ARGUMENT, 0}, {{0, 0}, 272, KBZ_INVALID_ARGUMENT, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.version.major) + "." + std::to_string(c.version.minor));
        KbzIntf intf = {.length = c.length};
        EXPECT_EQ(c.status, KBZLIB_GetIntf(1, &c.version, &intf));
        const auto* const bytes = reinterpret_cast<const uint8_t*>(&intf);
        size_t filled = sizeof intf;
        while (filled > 8 && bytes[filled - 1] == 0 && bytes[filled - 3] == 0 &&
               bytes[filled - 8] == 0) {
            filled -= 8;
        }
        EXPECT_EQ(c.filled, c.status == KBZ_SUCCESS ? filled : 0);
    }
}

}  // namespace
