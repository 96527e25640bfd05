#include "qev/main/config/miscOpts.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <fstream>
#include <sstream>

#include "lib/keyLocator/keySafe.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/user/msgList.h"
#include "qev/calls/zorad.h"
#include "qev/main/config/configDB.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

int published = 0;

std::shared_ptr<const CryptoKey> NewKey() {
    const CryptoCipher* cipher;
    std::unique_ptr<CryptoKey> key;
    EXPECT_EQ(CryptoCipher_FromString(CRYPTO_DEFAULT_CIPHER, &cipher), CryptoError::Success);
    EXPECT_EQ(CryptoKey_Generate(cipher, &key), CryptoError::Success);
    return key;
}

class MiscOptsTest : public testing::Test {
  protected:
    MiscOptsTest() {
        std::ofstream(machine_) << "config.version = \"8\"\nreadme.numFiles = \"3\"\n"
                                   "readme0.fileName = \"a\"\nreadme2.fileName = \"c\"\n"
                                   "suspend.Directory = \".\"\nworkingDir = \"below\"\n"
                                   "gui.viewModeAtPowerOn = \"unity\"\n";
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        EXPECT_TRUE(ConfigDB_Load(machine_));
        published = 0;
    }
    ~MiscOptsTest() override { ConfigDB_Exit(); }

    static MiscOptsValue Get(const std::string& key) {
        for (const auto& [name, value] : MiscOpts_GetFields().settings) {
            if (name == key) {
                return value;
            }
        }
        ADD_FAILURE() << key;
        return {};
    }
    std::string Machine() const {
        std::ostringstream text;
        text << std::ifstream(machine_).rdbuf();
        return text.str();
    }

    const TestDirectory directory_;
    const std::string machine_ = directory_.Path("test.qev");
};

TEST_F(MiscOptsTest, Fields) {
    EXPECT_EQ(Get("config.version"), MiscOptsValue(int64_t{8}));
    EXPECT_EQ(Get("gui.viewModeAtPowerOn"), MiscOptsValue(int64_t{2}));
    EXPECT_EQ(Get("sched.swap.hostLocal"), MiscOptsValue(int64_t{2}));
    EXPECT_EQ(Get("buslogic.noDriver"), MiscOptsValue(true));
    EXPECT_EQ(Get("priority.grabbed"), MiscOptsValue());
    EXPECT_EQ(Get("vm.createDate"), MiscOptsValue());
    EXPECT_EQ(Get("suspend.Directory"), MiscOptsValue(directory_.Path()));
    EXPECT_EQ(Get("workingDir"), MiscOptsValue(directory_.Path("below")));
    EXPECT_THAT(MiscOpts_GetFields().readmeFiles, ElementsAre("a", "c"));

    EXPECT_EQ(Get("nvram"), MiscOptsValue());
    std::ofstream(directory_.Path("nvram")) << "x";
    EXPECT_EQ(Get("nvram"), MiscOptsValue(directory_.Path("nvram")));
}

TEST_F(MiscOptsTest, KeepsTheDataKeys) {
    for (const auto& [name, value] : MiscOpts_GetFields().settings) {
        EXPECT_EQ(std::ranges::count(kConfigDBDataKeys, name), 0) << name;
    }
}

TEST_F(MiscOptsTest, NamesTheKeyServer) {
    EXPECT_EQ(MiscOpts_GetFields().keyServerId, std::nullopt);
    KeySafeUserRing ring;
    KeySafeUserRing_AddKey(&ring, NewKey());
    ASSERT_EQ(KeySafeUserRing_AddFQID(&ring, "server", "name", NewKey()), KeySafeError::Success);
    ASSERT_TRUE(Dictionary_Rekey(Dictionaries[static_cast<int>(ConfigLayer::Config)], &ring));
    EXPECT_EQ(MiscOpts_GetFields().keyServerId, "server");
    EXPECT_EQ(MiscOpts_GetFields().keyId, "name");
}

TEST_F(MiscOptsTest, ChangesAreWrittenUnlessTheyEqualTheDefault) {
    EXPECT_TRUE(MiscOpts_SetViewModeAtPowerOn(MiscOptsViewMode::Unity));  // as it is
    EXPECT_EQ(published, 0);
    EXPECT_TRUE(MiscOpts_SetViewModeAtPowerOn(MiscOptsViewMode::Windowed));
    EXPECT_TRUE(MiscOpts_SetLastPoweredViewMode(MiscOptsViewMode::FullScreen));
    EXPECT_TRUE(MiscOpts_SetMaxHotRemoveWait(40, nullptr));
    EXPECT_EQ(published, 3);
    EXPECT_THAT(Machine(), Not(HasSubstr("gui.viewModeAtPowerOn")));
    EXPECT_THAT(Machine(), HasSubstr("gui.lastPoweredViewMode = \"fullscreen\""));
    EXPECT_THAT(Machine(), HasSubstr("qev.hotRemoveWait = \"40\""));
    EXPECT_TRUE(MiscOpts_SetMaxHotRemoveWait(30, nullptr));
    EXPECT_THAT(Machine(), Not(HasSubstr("qev.hotRemoveWait")));
}

TEST_F(MiscOptsTest, Refusals) {
    const std::string before = Machine();
    MsgList wait;
    EXPECT_FALSE(MiscOpts_SetMaxHotRemoveWait(-1, &wait));
    EXPECT_THAT(MsgList_ToString(wait), HasSubstr("(-1) is invalid."));
    MsgList level;
    EXPECT_FALSE(MiscOpts_SetQEVBuildType(MiscOptsBuildType::Debug, &level));
    EXPECT_THAT(MsgList_ToString(level), HasSubstr("is supported on ZUL only."));
    for (const auto& [operation, told] :
         {std::pair(-1, "Invalid cryptographic operation."), std::pair(1, "must be powered off"),
          std::pair(3, "not supported on this platform.")}) {
        MsgList messages;
        EXPECT_FALSE(MiscOpts_CryptographyControl(operation, &messages));
        EXPECT_THAT(MsgList_ToString(messages), HasSubstr(told));
    }
    EXPECT_EQ(published, 0);
    EXPECT_EQ(Machine(), before);
}

}  // namespace

bool MiscOpts_Put(const MiscOptsFields&) {
    published++;
    return true;
}
