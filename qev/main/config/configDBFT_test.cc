// The configuration between the two machines of a fault-tolerant pair. The device registry
// is this file's.
#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "lib/misc/testing/testDirectory.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"

using testing::HasSubstr;
using testing::Not;

namespace {

Device* device;

int32_t Move(CheckpointState* state) { return device->checkpointOps->checkpoint(state, nullptr); }
bool IsSaveNeeded() { return device->checkpointOps->saveNeeded(nullptr); }

}  // namespace

void Device_Register(Device* newDevice) { device = newDevice; }

TEST(ConfigDBFT, CarriesTheConfigurationWithoutItsKeys) {
    const TestDirectory directory;
    const std::string path = directory.Path("vm.qev");
    const auto load = [&path](const std::string& text) {
        std::ofstream(path) << text;
        return ConfigDB_Load(path);
    };
    constexpr char kPrimary[] = "cHJpbWFyeWtleTEyMzQ1Ng";
    constexpr char kSecondary[] = "c2Vjb25kYXJ5a2V5MTIzNA";
    const auto keyLine = [](const char* key) {
        return std::string("dataFileKey = \"type=key:cipher=AES-128:key=") + key + "%3d%3d\"\n";
    };
    ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
    ASSERT_TRUE(PowerOnModule("ConfigDBFT"));
    ASSERT_TRUE(load("config.version = 8\nmemsize = 512\n" + keyLine(kPrimary)));
    EXPECT_TRUE(IsSaveNeeded());

    TestCheckpoint checkpoint;
    EXPECT_EQ(checkpoint.Save(Move), CHECKPOINT_DONE);
    EXPECT_EQ(checkpoint.Count(), 0u);
    checkpoint.operation = CHECKPOINT_OPERATION_CHANGED_GROUPS;
    EXPECT_EQ(checkpoint.Save(Move), CHECKPOINT_DONE);
    EXPECT_FALSE(IsSaveNeeded());
    ConfigDB_SetInt32(1, "a");
    EXPECT_TRUE(IsSaveNeeded());
    const std::vector<uint8_t>& bytes = checkpoint.Bytes("qevconfig");
    const std::string savedText(bytes.begin(), bytes.end());
    EXPECT_EQ(checkpoint.Get<uint64_t>("qevconfiglen"), savedText.size());
    EXPECT_EQ(savedText.back(), '\0');
    EXPECT_THAT(savedText, HasSubstr("memsize = \"512\"\n"));
    EXPECT_THAT(savedText, Not(HasSubstr(kPrimary)));

    ASSERT_TRUE(load("config.version = 8\nmemsize=512 # mine\n" + keyLine(kSecondary)));
    EXPECT_EQ(checkpoint.Restore(Move), CHECKPOINT_DONE);
    EXPECT_EQ(ConfigDB_GetInt32(0, "memsize"), 512);
    EXPECT_THAT(ConfigDB_GetString(nullptr, "dataFileKey").value_or(""), HasSubstr(kSecondary));

    checkpoint.Set("qevconfiglen", uint64_t{1} << 40);
    EXPECT_EQ(checkpoint.Restore(Move), CHECKPOINT_FAILED);
    delete device;
    ConfigDB_Exit();
}
