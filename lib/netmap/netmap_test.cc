#include "lib/netmap/netmap.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "lib/misc/testing/testDirectory.h"

namespace {

using testing::ElementsAre;

class NetworkMapping : public testing::Test {
  protected:
    std::optional<Netmap> Load(const std::string& text) {
        std::ofstream(path_) << text;
        return Netmap_Open(path_);
    }

    const TestDirectory directory_;
    const std::string path_ = directory_.Path("netmap.conf");
};

constexpr char kFile[] =
    "network0.name = \"A\"\nnetwork0.device = \"vmnet8\"\n"
    "network1.device = \"vmnet2\"\nnetwork1.name = \"A\"\n"
    "network2.name = \"B\"\nnetwork2.device = \"A.5\"\n"
    "network3.name = \"Empty\"\nnetwork3.device = \"vmnet8\"\n"
    "network4.name = \"Dangling\"\nnetwork4.device = \"Empty.1\"\n";

TEST_F(NetworkMapping, MergesNumbersAndResolvesReferences) {
    const Netmap mapping = Load(kFile).value();
    EXPECT_THAT(Netmap_GetNetworkNames(mapping), ElementsAre("Dangling", "Empty", "B", "A"));
    EXPECT_THAT(Netmap_GetDevices(mapping, "A"), ElementsAre("vmnet8", "vmnet2"));
    EXPECT_EQ(Netmap_GetDeviceForNetwork(mapping, "B"), "vmnet8.5");
    for (const char* name : {"a", "Empty", "Dangling"}) {
        EXPECT_EQ(Netmap_GetDeviceForNetwork(mapping, name), std::nullopt) << name;
    }
    EXPECT_EQ(Netmap_GetNetworkForDevice(mapping, "vmnet*"), "A");
    EXPECT_FALSE(Netmap_FindDevice(mapping, "vmnet"));
}

TEST_F(NetworkMapping, RefusesWhatIsNoMapping) {
    EXPECT_FALSE(Netmap_Open(path_));
    EXPECT_FALSE(Load("network0.colour = \"red\"\n"));
    EXPECT_FALSE(Load("name = \"A\"\n"));
}

TEST_F(NetworkMapping, EditsFollowReferences) {
    Netmap mapping = Load(kFile).value();
    EXPECT_FALSE(Netmap_AddDevice(&mapping, "B", "vmnet2"));
    EXPECT_FALSE(Netmap_RenameNetwork(&mapping, "A", "B"));
    EXPECT_FALSE(Netmap_RenameDevice(&mapping, "vmnet2", "vmnet8"));
    EXPECT_TRUE(Netmap_RenameDevice(&mapping, "vmnet8", "vmnet9"));
    EXPECT_TRUE(Netmap_RenameNetwork(&mapping, "A", "Lab"));
    EXPECT_EQ(Netmap_GetDeviceForNetwork(mapping, "B"), "vmnet9.5");
    EXPECT_TRUE(Netmap_RemoveDevice(&mapping, "Dangling", "Empty.1"));
    EXPECT_TRUE(Netmap_RemoveNetwork(&mapping, "Lab"));
    EXPECT_THAT(Netmap_GetNetworkNames(mapping), ElementsAre("Empty"));
}

TEST_F(NetworkMapping, SavesUnlessSomebodyElseHas) {
    Netmap mapping = Netmap_OpenAlways(path_).value();
    EXPECT_TRUE(Netmap_AddDevice(&mapping, "A", "vmnet1"));
    EXPECT_TRUE(Netmap_AddDevice(&mapping, "A", "vmnet2"));
    EXPECT_EQ(Netmap_Save(mapping, NetmapSaveMode::IfUnchanged), NetmapSaveResult::Saved);
    ASSERT_TRUE(Netmap_Reload(&mapping));
    EXPECT_THAT(Netmap_GetDevices(mapping, "A"), ElementsAre("vmnet1", "vmnet2"));

    namespace fs = std::filesystem;
    fs::last_write_time(path_, fs::last_write_time(path_) - std::chrono::hours(1));
    EXPECT_TRUE(Netmap_RemoveDevice(&mapping, "A", "vmnet1"));
    EXPECT_EQ(Netmap_Save(mapping, NetmapSaveMode::IfUnchanged), NetmapSaveResult::FileChanged);
    EXPECT_EQ(Netmap_Save(mapping, NetmapSaveMode::Force), NetmapSaveResult::Saved);
    EXPECT_THAT(Netmap_GetDevices(Netmap_Open(path_).value(), "A"), ElementsAre("vmnet2"));
}

}  // namespace
