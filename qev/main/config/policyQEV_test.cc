#include "qev/main/config/policyQEV.h"

#include <map>

#include "lib/dict/dictionary.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/policy/oqe.h"
#include "lib/policy/policy.h"
#include "qev/calls/guestRpc.h"
#include "qev/calls/tools.h"
#include "qev/calls/vmdb.h"
#include "qev/main/qev.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "qev/main/testing/ownTree.h"
#include "qev/main/vui.h"
#include "qev/zorad/testing/moduleFields.h"
#include "zorad/modules/PolicyState.h"

using machineTest::Machine;
using machineTest::timers;

static bool userInterface;
static std::vector<uint32_t> suspends;
static void (*suspendDone)(void*, int);
static int powerOffs;
static std::map<std::string, std::string> guestVariables;
static GuestRpcHandler getCredentials;
static std::string sent;

bool VUINoConnection(bool) { return !userInterface; }
void Checkpoint_SuspendEx(uint32_t flags, CheckpointProgressFn, void*, void (*done)(void*, int),
                          void*) {
    suspends.push_back(flags);
    suspendDone = done;
}
bool QEVRequestPowerOff() { return ++powerOffs != 0; }
GuestVarsStatus GuestVars_Set(const std::string& key, const std::string& value, int) {
    guestVariables[key] = value;
    return GUESTVARS_OK;
}
void GuestRpc_RegisterCommand(GuestRpcRow, const char*, const char*, GuestRpcHandler handler,
                              void*) {
    getCredentials = handler;
}
GuestRpcMessageId GuestRpc_SendTCLOMsg(const std::string&, std::string_view message, uint64_t,
                                       GuestRpcDoneFn, void*) {
    sent = message;
    return 1;
}

namespace {

const std::string kPolicy =
    "header.support.version = 8\nheader.support.restrictedVM = TRUE\n"
    "header.support.mvmtid = source\n";
const std::string kManaged = "policy.vm.instanceid = instance\npolicy.vm.mvmtid = source\n";

class PolicyQEV : public Machine {
  protected:
    void TearDown() override {
        if (on_) {
            PowerOffModule("PolicyQEV");
        }
        OQE_Exit();
        Machine::TearDown();
    }
    bool PowerOn(const std::string& config, const std::string& policy) {
        if (on_) {
            PowerOffModule("PolicyQEV");
            DevicesPowerOffAll();
        }
        timers.clear();
        suspends.clear();
        guestVariables.clear();
        powerOffs = 0;
        Configure(config);
        const std::string path = *ConfigDB_GetConfigFilePath();
        policyPath_ = Policy_GetFilePath(path);
        std::filesystem::remove(policyPath_);
        if (!policy.empty()) {
            std::ofstream(policyPath_) << policy;
        }
        EXPECT_TRUE(OQE_UseVM(path));
        on_ = PowerOnModule("PolicyQEV");
        return on_;
    }

    std::string policyPath_;
    bool on_ = false;
};

TEST_F(PolicyQEV, AllowsEverythingWithoutAPolicy) {
    ASSERT_TRUE(PowerOn("", ""));
    EXPECT_TRUE(PolicyQEV_IsDeviceAllowed("floppy0"));
    EXPECT_TRUE(PolicyQEV_GetUSBDevAccess(1, 1, 1));
    EXPECT_TRUE(PolicyQEV_IsCopyPasteAllowed());
    EXPECT_TRUE(PolicyQEV_IsDragDropAllowed());
    EXPECT_TRUE(timers.empty());
    EXPECT_EQ(Device_Lookup("PolicyState"), nullptr);
}

TEST_F(PolicyQEV, AsksThePolicy) {
    ASSERT_TRUE(PowerOn(kManaged, kPolicy + "policySet.devices._floppy0.allow = FALSE\n"
                                            "policySet.ghi.allowDragDrop = TRUE\n"
                                            "policySet.usbDevices.0.family = -1\n"
                                            "policySet.version = 3\n"));
    EXPECT_FALSE(PolicyQEV_IsDeviceAllowed("floppy0"));
    EXPECT_TRUE(PolicyQEV_IsDeviceAllowed("ethernet0"));
    EXPECT_FALSE(PolicyQEV_GetUSBDevAccess(1, 1, 1));
    EXPECT_FALSE(PolicyQEV_IsCopyPasteAllowed());
    EXPECT_TRUE(PolicyQEV_IsDragDropAllowed());
    EXPECT_NE(Device_Lookup("PolicyState"), nullptr);

    const PolicyStateFields fields = ModuleFields(_zoradvtable_PolicyState);
    EXPECT_EQ(fields.VMID, "source");
    EXPECT_TRUE(fields.restrictedVM);
    EXPECT_EQ(fields.policySetMajorVersion, 3);
}

TEST_F(PolicyQEV, RefusesAMachineWithoutItsPolicy) {
    const struct {
        std::string policy;
        const char* message;
    } cases[] = {
        {"", "msg.qev.noPolicies"},
        {"damaged\n", "msg.qev.noPolicies"},
        {"header.support.version = 99\n", "too new to be run"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.policy);
        EXPECT_FALSE(PowerOn(kManaged, row.policy));
        const MsgList messages = Msg_TakeList();
        EXPECT_THAT(MsgList_GetMsgID(messages) + MsgList_ToString(messages),
                    testing::HasSubstr(row.message));
        EXPECT_TRUE(timers.empty());
        std::stringstream stored;
        stored << std::ifstream(policyPath_).rdbuf();
        EXPECT_EQ(stored.str(), row.policy);
    }
}

TEST_F(PolicyQEV, SuspendsAMachineThatNobodyWatches) {
    ASSERT_TRUE(PowerOn(kManaged, kPolicy));
    ASSERT_EQ(timers.size(), 1);
    EXPECT_EQ(timers[0].delayUs, 60'000'000);
    const PollCallbackFn heartbeat = timers[0].callback;
    userInterface = true;
    heartbeat(nullptr);
    EXPECT_TRUE(suspends.empty());
    userInterface = false;
    heartbeat(nullptr);
    heartbeat(nullptr);  // a large machine takes its time
    EXPECT_EQ(suspends, std::vector<uint32_t>{CHECKPOINT_SUSPEND_NOT_CANCELLABLE});
    suspendDone(nullptr, 1);
    EXPECT_THAT(TakePosted(), testing::Contains("msg.policy.violationSuspend.err"));
    EXPECT_EQ(powerOffs, 1);
}

TEST_F(PolicyQEV, TellsTheGuestWhoItIs) {
    const std::string server = kPolicy +
                               "policySet.policyServer.useServer = TRUE\n"
                               "policySet.policyServer.isPolicyServer = TRUE\n";
    ASSERT_TRUE(PowerOn("policy.vm.mvmtid = source\n", server));
    EXPECT_TRUE(timers.empty());
    const auto published = QEVVmdb_AllocCtx();
    ASSERT_EQ(Vmdb_SetBool(published.get(), "qev/cfgState/val/policy/vm/setupComplete", false), 0);
    ASSERT_TRUE(PowerOn(kManaged + "policy.vm.entitlementName = office\n",
                        server + "policySet.guestSetup.joinDomain = TRUE\n"
                                 "policySet.guestSetup.djoinBlobSize = 4\n"
                                 "policySet.guestSetup.djoinBlob = blob\n"));
    EXPECT_EQ(guestVariables,
              (std::map<std::string, std::string>{{"guestinfo.sourceVMID", "source"},
                                                  {"guestinfo.instanceVMID", "instance"},
                                                  {"guestinfo.entitlementName", "office"}}));
    ASSERT_EQ(timers.size(), 2);
    const PollCallbackFn setUpGuest = timers[1].callback;
    for (int i = 0; i < 10; i++) {
        guestVariables.clear();
        setUpGuest(nullptr);
        EXPECT_EQ(guestVariables["guestinfo.djoinBlob"], "blob");
    }
    guestVariables.clear();
    setUpGuest(nullptr);
    EXPECT_TRUE(guestVariables.empty());
    EXPECT_EQ(timers.size(), 1);
}

TEST_F(PolicyQEV, GivesCredentialsOnce) {
    ASSERT_TRUE(PowerOn("oqe.tools.creds.user = alice\noqe.tools.creds.password = s3cret\n", ""));
    std::string reply;
    EXPECT_TRUE(getCredentials(nullptr, {}, "", &reply));
    EXPECT_EQ(sent, std::string("oqe.tools.creds.get.reply alice\0s3cret\0.\0", 41));
    EXPECT_FALSE(getCredentials(nullptr, {}, "", &reply));
    EXPECT_EQ(reply, "");
    EXPECT_TRUE(Dictionary_IsSecretName("oqe.tools.creds.password"));
}

}  // namespace
