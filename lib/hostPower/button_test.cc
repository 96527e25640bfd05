#include "lib/hostPower/button.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "lib/config/configDB.h"
#include "lib/hostPower/testing/acpidTest.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"

using testing::HasSubstr;

namespace {

bool hotButtons = true;
std::map<std::string, std::string> settings;

}  // namespace

bool ConfigDB_GetBool(bool, const char*, ...) { return hotButtons; }
std::optional<std::string> ConfigDB_GetString(const char*, const char* key, ...) {
    return settings[key];
}

namespace {

class ButtonTest : public testing::Test {
  protected:
    void SetUp() override {
        hotButtons = true;
        settings = {{"button.procDir", directory_.Path()},
                    {"button.acpidSocketName", directory_.Path("acpid")}};
        WriteLid("C1C2", "state:      open\n");
        capturedLog.clear();
    }
    void TearDown() override { Button_Exit(); }
    void WriteLid(const std::string& name, const std::string& state) const {
        const std::string lid = directory_.Path("acpi/button/lid/" + name);
        std::filesystem::create_directories(lid);
        std::ofstream(lid + "/state") << state;
    }

    const TestDirectory directory_;
};

TEST_F(ButtonTest, EventsComeOneByOne) {
    AcpidDaemon daemon(directory_.Path("acpid"));
    EXPECT_EQ(Button_GetEvent(), ButtonEvent::None);
    daemon.Say(
        "button/lid LID 00000081 00000000\n"
        "battery BAT0 00000080 00000001\n"
        "nonsense\nmore nonsense\n"
        "button/power PBTN 00000080 00000001\n"
        "button/sleep SBTN 00000080 00000001\nvideo VID 00000086 0\nvideo VID 87 0\n"
        "button/lid LID 80 0\nbutton/lid LID close\nbutton/lid LID open\nvideo VI");
    for (ButtonEvent event : {ButtonEvent::Power, ButtonEvent::Sleep, ButtonEvent::BrightnessUp,
                              ButtonEvent::BrightnessDown, ButtonEvent::Lid, ButtonEvent::Lid,
                              ButtonEvent::Lid, ButtonEvent::None}) {
        EXPECT_EQ(Button_GetEvent(), event);
    }
    EXPECT_EQ(capturedLog, "ButtonAcpidParseMessage: acpid message had bad format\n");
    daemon.Say("D 80 0\n");
    daemon.End();
    EXPECT_EQ(Button_GetEvent(), ButtonEvent::SwitchDisplay);
    EXPECT_EQ(Button_GetEvent(), ButtonEvent::None);
}

TEST_F(ButtonTest, Lid) {
    AcpidDaemon daemon(directory_.Path("acpid"));
    WriteLid("LID", "state:      open\n");
    WriteLid("ZZZ", "state:      open\n");
    EXPECT_TRUE(Button_QueryLid());
    WriteLid("LID", "state:      closed\n");
    EXPECT_FALSE(Button_QueryLid());
    EXPECT_EQ(capturedLog, "");
    WriteLid("LID", "state: closed\n");
    EXPECT_TRUE(Button_QueryLid());
    EXPECT_THAT(capturedLog, HasSubstr("Can't determine lid state, assuming lid is open\n"));
}

TEST_F(ButtonTest, NobodyListensWithoutDaemonOrSetting) {
    WriteLid("LID", "state:      closed\n");
    EXPECT_TRUE(Button_QueryLid());
    EXPECT_THAT(capturedLog, HasSubstr("ButtonAcpidConnect: couldn't connect to acpid at "));
    Button_Exit();

    AcpidDaemon daemon(directory_.Path("acpid"));
    hotButtons = false;
    EXPECT_TRUE(Button_QueryLid());
    EXPECT_EQ(Button_GetEvent(), ButtonEvent::None);
    Button_Exit();

    hotButtons = true;
    settings["button.acpidSocketName"] = std::string(109, 'x');
    EXPECT_TRUE(Button_QueryLid());
    EXPECT_THAT(capturedLog, HasSubstr("ButtonAcpidConnect: socket name issue\n"));
}

}  // namespace
