#include "qev/main/config/hwversionQEV.h"

#include "lib/hwversion/hwversion.h"
#include "qev/main/config/hostConfig.h"
#include "qev/main/testing/machineTest.h"

using testing::HasSubstr;

using HWVersionQEV = machineTest::Machine;

TEST_F(HWVersionQEV, LetsTheConfigurationOverrideTheVersion) {
    const struct {
        const char* config;
        bool atLeast11;
        uint32_t memoryMB;
    } kCases[] = {
        {"", false, 3600},
        {"virtualHW.version=10", false, 1035264},
        {"virtualHW.version=11", true, 4177920},
        {"virtualHW.version=10\nvirtualHW.atLeast11=TRUE", true, 1035264},
        {"virtualHW.version=11\nvirtualHW.atLeast11=FALSE", false, 4177920},
    };
    for (const auto& row : kCases) {
        Configure(row.config);
        EXPECT_EQ(HWVersionQEV_ConfigGetBool("virtualHW.atLeast11"), row.atLeast11) << row.config;
        EXPECT_EQ(HWVersionQEV_GetMaxMemoryMB(), row.memoryMB) << row.config;
    }
}

TEST_F(HWVersionQEV, ChangesTheMachinesFile) {
    Configure("svga.autodetect=TRUE\nethernet3.present=TRUE\npciBridge0.virtualDev=x");
    HWVersionQEV_DisableUnsupportedDevices(
        {{"ethernet3.present", HWVersionDeviceStatus::AdapterNotSupported},
         {"svga.autodetect", HWVersionDeviceStatus::BackendNotSupported},
         {"vmi.present", HWVersionDeviceStatus::AdapterNotSupported}});
    HWVersionQEV_ApplyUpgradeChanges(
        {{"bridge", {{"pciBridge0.present", "TRUE"}, {"pciBridge0.virtualDev", {}}}}});
    EXPECT_FALSE(ConfigDB_GetBool(true, "ethernet3.present"));
    EXPECT_TRUE(ConfigDB_NotSet("svga.autodetect"));
    EXPECT_TRUE(ConfigDB_GetBool(false, "pciBridge0.present"));
    EXPECT_TRUE(ConfigDB_NotSet("pciBridge0.virtualDev"));
    EXPECT_THAT(TakeLog(), HasSubstr("HWVersionQEV_DisableUnsupportedDevices: Option 'vmi.present' "
                                     "is not present in the dictionary."));
}

// The installation's settings come before the host's, and those before the site's. Nobody else's
// count.
TEST_F(HWVersionQEV, ReadsTheHostsSettings) {
    Configure("test.number=1\ntest.text=machine");
    ConfigDB_Set(DictionaryValue::Text("2"), ConfigLayer::User, "test.number");
    EXPECT_EQ(HostConfig_GetInt32(7, "test.number"), 7);
    EXPECT_TRUE(HostConfig_NotSet("test.number"));
    for (const auto& [layer, value] :
         {std::pair(ConfigLayer::Site, "3"), std::pair(ConfigLayer::Host, "4"),
          std::pair(ConfigLayer::Global, "5")}) {
        ConfigDB_Set(DictionaryValue::Text(value), layer, "test.number");
        EXPECT_EQ(HostConfig_GetInt32(7, "test.number"), std::stoi(value));
    }
    EXPECT_FALSE(HostConfig_NotSet("test.number"));
    EXPECT_TRUE(HostConfig_GetBool(true, "test.flag"));
    EXPECT_EQ(HostConfig_GetString(nullptr, "test.text"), std::nullopt);
    EXPECT_EQ(HostConfig_GetPathName(nullptr, "test.text"), std::nullopt);
    setenv("HOSTCONFIG_TEST", "x", 1);
    EXPECT_EQ(HostConfig_GetPathName("/$HOSTCONFIG_TEST", "test.text"), "/x");
}
