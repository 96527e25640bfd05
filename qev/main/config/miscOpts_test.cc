#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "lib/keyLocator/keySafe.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/user/msg.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/zorad/testing/moduleFields.h"
#include "zorad/modules/MiscOpts.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

const ZoradVTable_MiscOpts& kModule = _zoradvtable_MiscOpts;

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
    }
    ~MiscOptsTest() override { ConfigDB_Exit(); }

    static MiscOptsFields Fields() { return ModuleFields(kModule); }
    std::string Machine() const {
        std::ostringstream text;
        text << std::ifstream(machine_).rdbuf();
        return text.str();
    }

    const TestDirectory directory_;
    const std::string machine_ = directory_.Path("test.qev");
};

TEST_F(MiscOptsTest, Fields) {
    const MiscOptsFields fields = Fields();
    EXPECT_EQ(fields.configVersion, 8);
    EXPECT_EQ(fields.viewModeAtPowerOn, MiscOptsFields::VIEW_MODE_UNITY);
    EXPECT_EQ(fields.hostLocalSwap, MiscOptsFields::HOST_LOCAL_SWAP_INHERIT);
    EXPECT_TRUE(fields.buslogicNeeded);
    EXPECT_EQ(fields.grabbed, std::nullopt);
    EXPECT_EQ(fields.suspendDirectory, directory_.Path());
    EXPECT_EQ(fields.workingDir, directory_.Path("below"));
    ConfigDB_SetString("", "suspend.Directory");
    EXPECT_EQ(Fields().suspendDirectory, directory_.Path());
    EXPECT_THAT(fields.readMeInfo.files, ElementsAre("a", "c"));

    EXPECT_EQ(fields.nvramFileName, std::nullopt);
    std::ofstream(directory_.Path("nvram")) << "x";
    EXPECT_EQ(Fields().nvramFileName, directory_.Path("nvram"));
}

TEST_F(MiscOptsTest, NamesTheKeyServer) {
    EXPECT_EQ(Fields().keyServerId, std::nullopt);
    KeySafeUserRing ring;
    KeySafeUserRing_AddKey(&ring, NewKey());
    ASSERT_EQ(KeySafeUserRing_AddFQID(&ring, "server", "name", NewKey()), KeySafeError::Success);
    ASSERT_TRUE(Dictionary_Rekey(Dictionaries[static_cast<int>(ConfigLayer::Config)], &ring));
    EXPECT_EQ(Fields().keyServerId, "server");
    EXPECT_EQ(Fields().keyId, "name");
}

TEST_F(MiscOptsTest, ChangesAreWrittenUnlessTheyEqualTheDefault) {
    const std::string before = Machine();
    const auto setAtPowerOn = kModule.SetViewModeAtPowerOn.sync;
    EXPECT_TRUE(setAtPowerOn(nullptr, MiscOptsFields::VIEW_MODE_UNITY));  // as it is
    EXPECT_EQ(Machine(), before);
    EXPECT_TRUE(setAtPowerOn(nullptr, MiscOptsFields::VIEW_MODE_CONSOLE_WINDOWED));
    EXPECT_TRUE(
        kModule.SetLastPoweredViewMode.sync(nullptr, MiscOptsFields::VIEW_MODE_CONSOLE_FULLSCREEN));
    EXPECT_TRUE(kModule.SetMaxHotRemoveWait.sync(nullptr, 40));
    EXPECT_THAT(Machine(), Not(HasSubstr("gui.viewModeAtPowerOn")));
    EXPECT_THAT(Machine(), HasSubstr("gui.lastPoweredViewMode = \"fullscreen\""));
    EXPECT_THAT(Machine(), HasSubstr("qev.hotRemoveWait = \"40\""));
    EXPECT_TRUE(kModule.SetMaxHotRemoveWait.sync(nullptr, 30));
    EXPECT_THAT(Machine(), Not(HasSubstr("qev.hotRemoveWait")));
}

TEST_F(MiscOptsTest, Refusals) {
    const std::string before = Machine();
    EXPECT_FALSE(kModule.SetMaxHotRemoveWait.sync(nullptr, -1));
    EXPECT_THAT(Msg_TakeText(), HasSubstr("(-1) is invalid."));
    EXPECT_FALSE(kModule.SetQEVBuildType.sync(nullptr, MiscOptsFields::QEV_BUILD_TYPE_DEBUG));
    EXPECT_THAT(Msg_TakeText(), HasSubstr("is supported on ZUL only."));
    for (const auto& [operation, told] :
         {std::pair(MiscOptsFields::ENCRYPTION_OP_DECRYPT, "must be powered off"),
          std::pair(MiscOptsFields::ENCRYPTION_OP_REKEY, "not supported on this platform.")}) {
        EXPECT_FALSE(kModule.CryptographyControl.sync(nullptr, operation, {}, {}, false));
        EXPECT_THAT(Msg_TakeText(), HasSubstr(told));
    }
    EXPECT_EQ(Machine(), before);
}

}  // namespace
