// The configuration between the two machines of a fault-tolerant pair. The checkpoint and the
// device registry are this file's.
#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "lib/misc/testing/testDirectory.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configDB.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"

using testing::HasSubstr;
using testing::Not;

namespace {

Device* device;
CheckpointMode mode;
bool isFaultTolerance = true;
uint64_t savedLength;
std::string savedText;

int32_t Checkpoint(CheckpointMode newMode) {
    mode = newMode;
    return device->checkpointOps->checkpoint(nullptr, nullptr);
}

bool IsSaveNeeded() { return device->checkpointOps->saveNeeded(nullptr); }

}  // namespace

void Device_Register(Device* newDevice) { device = newDevice; }
CheckpointMode Checkpoint_GetMode() { return mode; }
bool Checkpoint_IsFaultTolerance(const CheckpointState*) { return isFaultTolerance; }

bool Checkpoint_Uint64(CheckpointState*, const char* name, int, int, uint64_t* value) {
    EXPECT_STREQ(name, "qevconfiglen");
    (mode == CHECKPOINT_MODE_SAVING ? savedLength : *value) =
        mode == CHECKPOINT_MODE_SAVING ? *value : savedLength;
    return true;
}

bool Checkpoint_Block(CheckpointState*, const char* name, int, int, void* buffer, int64_t length,
                      int32_t) {
    EXPECT_STREQ(name, "qevconfig");
    if (mode == CHECKPOINT_MODE_SAVING) {
        savedText.assign(static_cast<char*>(buffer), static_cast<size_t>(length));
    } else {
        memcpy(buffer, savedText.data(), static_cast<size_t>(length));
    }
    return true;
}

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

    isFaultTolerance = false;
    EXPECT_EQ(Checkpoint(CHECKPOINT_MODE_SAVING), CHECKPOINT_DONE);
    EXPECT_EQ(savedText, "");
    isFaultTolerance = true;
    EXPECT_EQ(Checkpoint(CHECKPOINT_MODE_SAVING), CHECKPOINT_DONE);
    EXPECT_FALSE(IsSaveNeeded());
    ConfigDB_SetInt32(1, "a");
    EXPECT_TRUE(IsSaveNeeded());
    EXPECT_EQ(savedLength, savedText.size());
    EXPECT_EQ(savedText.back(), '\0');
    EXPECT_THAT(savedText, HasSubstr("memsize = \"512\"\n"));
    EXPECT_THAT(savedText, Not(HasSubstr(kPrimary)));

    ASSERT_TRUE(load("config.version = 8\nmemsize=512 # mine\n" + keyLine(kSecondary)));
    EXPECT_EQ(Checkpoint(CHECKPOINT_MODE_RESTORING), CHECKPOINT_DONE);
    EXPECT_EQ(ConfigDB_GetInt32(0, "memsize"), 512);
    EXPECT_THAT(ConfigDB_GetString(nullptr, "dataFileKey").value_or(""), HasSubstr(kSecondary));

    savedLength = uint64_t{1} << 40;
    EXPECT_EQ(Checkpoint(CHECKPOINT_MODE_RESTORING), CHECKPOINT_FAILED);
    delete device;
    ConfigDB_Exit();
}
