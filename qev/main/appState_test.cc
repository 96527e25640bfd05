#include "qev/main/appState.h"

#include <gmock/gmock.h>

#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/zorad/zoradBootstrap.h"

extern "C" const ModuleInitEntry initRow10;  // "AppState"

namespace {

std::vector<std::string> told;

}  // namespace

void Zorad_AppStateChanged(int variable, int oldCode, int newCode) {
    told.push_back("control " + std::to_string(variable) + " " + std::to_string(oldCode) + " " +
                   std::to_string(newCode));
}
void VMAutomation_ReportPowerOpFinished(int variable, int code, bool, int) {
    told.push_back("automation " + std::to_string(variable) + " " + std::to_string(code));
}
void QEVVmdb_ChangeStateCallback(int variable, int code) {
    told.push_back("vmdb " + std::to_string(variable) + " " + std::to_string(code));
}

TEST(AppState, AnnouncesEveryCode) {
    ASSERT_TRUE(initRow10.init());
    EXPECT_EQ(told.size(), 12u);
    EXPECT_EQ(AppState_Get(AppStateVariable::Power), 1870);
    EXPECT_EQ(AppState_Get(AppStateVariable::Consolidation), 1881);
    told.clear();
    AppState_Set(AppStateVariable::Power, APPSTATE_POWERING_ON);
    AppState_Set(AppStateVariable::Power, APPSTATE_POWERED_OFF);
    EXPECT_THAT(told,
                testing::ElementsAre("control 0 1870 1871", "automation 0 1871", "vmdb 0 1871",
                                     "control 0 1871 1870", "automation 0 1870", "vmdb 0 1870"));
}
