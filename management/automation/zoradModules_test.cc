// What clients can ask of the machine as a whole, with a pretended power cycle.
#include <gmock/gmock.h>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/user/msg.h"
#include "management/automation/powerCommands.h"
#include "qev/calls/vmdb.h"
#include "qev/main/appState.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"
#include "qev/main/testing/ownTree.h"
#include "qev/main/vm.h"
#include "qev/zorad/zorad.h"
#include "qev/zorad/zoradBootstrap.h"
#include "qev/zorad/zoradInt.h"
#include "qev/zorad/zoradTransport.h"
#include "zorad/modules/PowerState.h"
#include "zorad/modules/VMAutomation.h"
#include "zorad/modules/VMVariable.h"

using testing::ElementsAre;

namespace {

std::vector<std::string> events;
std::vector<std::string> TakeEvents() { return std::exchange(events, {}); }
bool toolsRun = false;
bool disksAreBusy = false;
QEVSoftDoneFn softDone;
void* softData;
int stops = 0;

bool StartSoft(const char* what, QEVSoftDoneFn done, void* data) {
    events.push_back(std::string("soft ") + what);
    softDone = done;
    softData = data;
    return toolsRun;
}

class Modules : public AsyncSocketTest {
  protected:
    void SetUp() override {
        AsyncSocketTest::SetUp();
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        theCurrentVM = new VM;
        toolsRun = disksAreBusy = false;
        TakeEvents();
    }
    void TearDown() override {
        DevicesPowerOffAll();
        delete std::exchange(theCurrentVM, nullptr);
        ConfigDB_Exit();
        Msg_Exit();
        AsyncSocketTest::TearDown();
    }

    static ZoradRequest MakeRequest() {
        static int client;
        auto state = std::make_unique<ZoradRequestState>();
        state->client = {std::make_shared<int>(), reinterpret_cast<ZoradTransportClient*>(&client)};
        return ZoradRequest_Open(std::move(state));
    }
};

}  // namespace

bool ZoradTransport_ServerSendResponse(const std::shared_ptr<ZoradTransportClient>&,
                                       const ZoradReply& reply) {
    events.emplace_back(reply.messages == nullptr ? "done" : MsgList_GetMsgID(*reply.messages));
    return true;
}
unsigned QEVVmdb_GetNumConnections(const char*) { return 0; }
void QEVVmdb_LoadRawConfig() {}
bool QEV_SoftHalt(QEVSoftDoneFn done, void* data) { return StartSoft("halt", done, data); }
bool QEV_SoftReboot(QEVSoftDoneFn done, void* data) { return StartSoft("reboot", done, data); }
bool QEVRequestPowerOff() {
    events.emplace_back("power off");
    return !disksAreBusy;
}
bool QEVRequestReset() {
    events.emplace_back("reset");
    return !disksAreBusy;
}
void QEV_StopVCPUs(bool stop, const char*) { stops += stop ? 1 : -1; }

TEST_F(Modules, PowerTheMachineOffAsAsked) {
    using Fields = PowerStateFields;
    const struct {
        Fields::OpType type;
        const char* configured;
        bool toolsRun;
        bool disksAreBusy;
        std::vector<std::string> events;
    } kCases[] = {
        {Fields::POWER_STATE_OPERATION_TRY_SOFT, "hard", true, false, {"soft halt"}},
        {Fields::POWER_STATE_OPERATION_TRY_SOFT,
         "hard",
         false,
         false,
         {"soft halt", "power off", "msg.zorad.waitForShutdown"}},
        {Fields::POWER_STATE_OPERATION_REQUIRE_SOFT,
         "hard",
         false,
         false,
         {"soft halt", "msg.zorad.poweroff.fail"}},
        {Fields::POWER_STATE_OPERATION_HARD,
         "soft",
         true,
         false,
         {"power off", "msg.zorad.waitForShutdown"}},
        {Fields::POWER_STATE_OPERATION_HARD,
         "soft",
         true,
         true,
         {"power off", "msg.zorad.poweroff.fail"}},
        {Fields::POWER_STATE_OPERATION_CONFIG_DEFAULT,
         "Hard",
         true,
         false,
         {"power off", "msg.zorad.waitForShutdown"}},
        {Fields::POWER_STATE_OPERATION_CONFIG_DEFAULT, "default", true, false, {"soft halt"}},
    };
    for (const auto& c : kCases) {
        ConfigDB_SetString(c.configured, "powerType.powerOff");
        ASSERT_TRUE(PowerOnModule("VMAutomationEarly"));
        Device* const device = Zorad_LookupDevice("PowerState");
        toolsRun = c.toolsRun;
        disksAreBusy = c.disksAreBusy;
        _zoradvtable_PowerState.InitiatePowerOff.async(device, MakeRequest(), c.type, false, -1);
        EXPECT_EQ(TakeEvents(), c.events) << c.type << " " << c.configured;
        if (c.events.size() == 1) {
            softDone(false, softData);
            EXPECT_THAT(TakeEvents(), ElementsAre("msg.zorad.poweroff.fail.unknown"));
        }
        DevicesPowerOffAll();
    }
}

TEST_F(Modules, ResetsOrTellsWhyNot) {
    ASSERT_TRUE(PowerOnModule("VMAutomationEarly"));
    Device* const device = Zorad_LookupDevice("PowerState");
    const ZoradRequest request = MakeRequest();
    const auto reset = _zoradvtable_PowerState.InitiateReset.async;
    reset(device, request, PowerStateFields::POWER_STATE_OPERATION_HARD);
    EXPECT_THAT(TakeEvents(), ElementsAre("reset"));
    EXPECT_TRUE(ZoradRequest_IsOpen(request));  // until the machine is on again
    EXPECT_EQ(PowerState_GetFields(device)->powerState, PowerStateFields::POWER_STATE_RESETTING);
    const ZoradRequest second = MakeRequest();
    reset(device, second, PowerStateFields::POWER_STATE_OPERATION_HARD);
    EXPECT_THAT(TakeEvents(), ElementsAre("reset"));
    Zorad_AppStateChanged(static_cast<int>(AppStateVariable::Power), APPSTATE_POWERED_ON,
                          APPSTATE_POWERED_ON);
    EXPECT_THAT(TakeEvents(), ElementsAre("done", "done"));
    EXPECT_FALSE(ZoradRequest_IsOpen(request) || ZoradRequest_IsOpen(second));
    disksAreBusy = true;
    reset(device, MakeRequest(), PowerStateFields::POWER_STATE_OPERATION_HARD);
    EXPECT_THAT(TakeEvents(), ElementsAre("reset", "msg.zorad.reset.fail"));
}

TEST_F(Modules, PauseAndContinue) {
    qevState.startPaused = true;
    ASSERT_TRUE(PowerOnModule("VMAutomationEarly"));
    qevState.startPaused = false;
    EXPECT_EQ(stops, 1);
    Device* const device = Zorad_LookupDevice("VMAutomation");
    EXPECT_TRUE(VMAutomation_GetFields(device)->pauseState);
    _zoradvtable_VMAutomation.PauseVM.sync(device);
    EXPECT_EQ(stops, 2);
    _zoradvtable_VMAutomation.UnpauseVM.sync(device);
    _zoradvtable_VMAutomation.UnpauseVM.sync(device);
    EXPECT_EQ(stops, 0);
    EXPECT_FALSE(VMAutomation_GetFields(device)->pauseState);
}

TEST_F(Modules, SetVariables) {
    const struct {
        std::optional<std::string> key;
        bool ok;
    } kCases[] = {{"displayName", true},   {"guestinfo.a", false}, {"GuestInfo.a", false},
                  {" guestinfo.a", false}, {"a=b", false},         {"", false},
                  {std::nullopt, false}};
    for (const auto& c : kCases) {
        EXPECT_EQ(_zoradvtable_VMVariable.SetConfig.sync(nullptr, c.key, "value"), c.ok)
            << c.key.value_or("none");
        EXPECT_EQ(Msg_HasPending(), !c.ok);
        Msg_Reset(false);
    }
    EXPECT_EQ(ConfigDB_GetString("", "displayName"), "value");
    EXPECT_TRUE(_zoradvtable_VMVariable.WriteGuestVariable.sync(nullptr, "a", "b"));
    EXPECT_EQ(ConfigDB_GetString("", "guestinfo.a"), "b");
}
