#include <gmock/gmock.h>

#include "management/tools/guestIsolation.h"
#include "management/tools/guestOS.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"

namespace {

class GuestOS : public machineTest::Machine {};

TEST_F(GuestOS, DefaultsFollowTheGuestUnlessConfigured) {
    const struct {
        const char* config;
        const char* key;
        int32_t value;
    } kCases[] = {
        {"guestOS = winXPPro", "monitor.idleLoopSpinUS", 8000},
        {"hint.guestOS = solaris9", "MONITOR.idleLoopSpinUS", 1000},
        {"guestOS = otherlinux", "monitor.idleLoopSpinUS", -1},
        {"guestOS = winXPPro\nmonitor.idleLoopSpinUS = 0", "monitor.idleLoopSpinUS", 0},
        {"guestOS = solaris7", "acpi.present", 0},
        {"", "acpi.present", 1},
        {"guestOS = darwin-64", "ahci.iss", 2},
        {"guestOS = darwin10", "ahci.iss", 3},
        {"guestOS = winNT", "sound.smallBlockSize", 2048},
        {"guestOS = dos", "no.such.key", 0},
    };
    for (const auto& c : kCases) {
        Configure(std::string(c.config) + "\n");
        EXPECT_EQ(GuestOS_ConfigGetInt32(c.key), c.value) << c.config << ": " << c.key;
    }
}

TEST_F(GuestOS, PowersOnOnlyWithAKnownSystem) {
    const struct {
        const char* config;
        const char* refusal;
        const char* saved = "";
    } kCases[] = {
        {"guestOS = debian10-64", nullptr},
        {"", "msg.guestos.noname"},
        {"guestOS = plan9", "msg.guestos.badname"},
        {"hint.guestOS = winXPPro", nullptr, "\nguestOS = \"winXPPro\""},
        {"guestOS = darwin14-64", nullptr, "firmware = \"efi\""},
    };
    for (const auto& c : kCases) {
        Configure("msg.autoAnswer = TRUE\n" + std::string(c.config) + "\n");
        EXPECT_EQ(PowerOnModule("GuestOS"), c.refusal == nullptr) << c.config;
        EXPECT_EQ(TakePosted(),
                  c.refusal ? std::vector<std::string>{c.refusal} : std::vector<std::string>{});
        EXPECT_THAT(SavedConfig(), testing::HasSubstr(c.saved));
        DevicesPowerOffAll();
    }
}

TEST_F(GuestOS, StoresOnlyADisplayNameThatIsNotTheFiles) {
    GuestOS_SetDisplayName("Mail");
    EXPECT_THAT(SavedConfig(), testing::HasSubstr("displayName = \"Mail\""));
    GuestOS_SetDisplayName("vm");
    EXPECT_THAT(SavedConfig(), testing::Not(testing::HasSubstr("displayName")));
}

TEST_F(GuestOS, MinimumMemoryGoesInSteps) {
    const struct {
        const char* name;
        uint32_t memoryMB;
        std::optional<uint32_t> minimumMB;
    } kCases[] = {
        {"windows9-64", 4096, 1024}, {"ubuntu", 191, 64},       {"ubuntu", 192, 128},
        {"ubuntu", 3191, 512},       {"UBUNTU-64", 3192, 1024}, {"mandrake", 4, 16},
        {"solaris10", 2048, 800},    {"ubunt", 512, {}},
    };
    for (const auto& c : kCases) {
        EXPECT_EQ(GuestOS_LookupMinMemory(c.name, c.memoryMB), c.minimumMB) << c.name;
    }
}

TEST_F(GuestOS, IsolationLabelsFindTheirSettings) {
    Configure(
        "isolation.tools.log.disable = TRUE\nisolation.monitor.control.disable = FALSE\n"
        "isolation.tools.ghi.launchmenu.change = TRUE\n");
    const std::pair<const char*, bool> kCases[] = {
        {"", false},
        {"LOG", true},
        {"logDisable", true},
        {"hgfs", true},
        {"copyDisable", false},
        {"monitorControlDisable", false},
        {"launchMenuChange", true},
        {"misspelt", true},
    };
    for (const auto& [label, disabled] : kCases) {
        EXPECT_EQ(GuestIsolation_IsDisabled(label), disabled) << label;
    }
    EXPECT_THAT(TakeLog(), testing::HasSubstr("isolation label misspelt, setting disabled"));
}

}  // namespace
