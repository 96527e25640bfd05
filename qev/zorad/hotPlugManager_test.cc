// Hot-plug batches, with a pretended device registry and a client that notes its answers.
#include "qev/zorad/hotPlugManager.h"

#include <gmock/gmock.h>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/config/cfgView.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/snapshot/snapshotState.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "qev/calls/ethernet.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/hotPlug.h"
#include "qev/zorad/zoradInt.h"
#include "qev/zorad/zoradTransport.h"

using testing::ElementsAre;

namespace {

// The fakes below and the client's answers all write into this one list, so a test checks the
// order of calls across them and not just that each was made.
std::vector<std::string> events;
// Leaves the list empty, so that the next check sees just what has come since this one.
std::vector<std::string> TakeEvents() { return std::exchange(events, {}); }
constexpr uint64_t kStartNs = 42'000;  // which gives the batch the id 42
uint64_t nowNs = kStartNs;
// Devices_HotPlugCommitBatch parks its callback here instead of calling it. The test decides when
// the batch is over, and can look at the state in between.
HotPlugDoneFn commitDone;
void* commitData;

// The client is the address of a static int, owned in form by an unrelated shared pointer. It is
// there to be non-null, as a request without a client counts as one of the tree database. It must
// not be dereferenced; the fake transport below ignores it.
ZoradRequest MakeRequest() {
    static int client;
    auto state = std::make_unique<ZoradRequestState>();
    state->deviceName = "HotPlugManager";
    state->client = {std::make_shared<int>(), reinterpret_cast<ZoradTransportClient*>(&client)};
    return ZoradRequest_Open(std::move(state));
}

void Answer(const ZoradDeviceRequest& target, int status, const MsgList& messages) {
    ZoradHotPlugManager_Answer(target.request, status, messages);
}

class HotPlugManager : public AsyncSocketTest {
  protected:
    // The events are global, so what an earlier test left behind is dropped here.
    void SetUp() override {
        AsyncSocketTest::SetUp();
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        TakeEvents();
    }
    // The clock goes back to its start because a test may have moved it, and the tests count on
    // the batch id 42.
    void TearDown() override {
        nowNs = kStartNs;
        ConfigDB_Exit();
        Msg_Exit();
        AsyncSocketTest::TearDown();
    }
};

}  // namespace

// From here on, functions of other modules are replaced. They stand outside the unnamed namespace
// because the code under test has to link against them.
uint64_t Hostinfo_MonotonicTimeNS() { return nowNs; }
// Notes an answer as "done" or "error", followed by the ids of its messages, such as "error
// msg.hotPlug.fail".
bool ZoradTransport_ServerSendResponse(const std::shared_ptr<ZoradTransportClient>&,
                                       const ZoradReply& reply) {
    std::string text = reply.status == ZoradReplyStatus::Done ? "done" : "error";
    if (reply.messages != nullptr) {
        for (const MsgList_Message& message : reply.messages->messages) {
            text += " " + message.id;
        }
    }
    events.push_back(text);
    return true;
}
SnapshotError Snapshot_PlatformHintBegin(const std::string&, SnapshotHintKind) {
    events.push_back("hint begin");
    return {};
}
SnapshotError Snapshot_PlatformHintEnd(const std::string&, SnapshotHintKind) {
    events.push_back("hint end");
    return {};
}
void Zorad_EthernetClearBatchMarks() { events.push_back("marks"); }
int Devices_HotPlugBeginBatch(int) { return HOTPLUG_DONE; }
// Keeps one callback at a time: a second commit or rollback would overwrite the first, so a test
// calls commitDone before it ends another batch.
void Devices_HotPlugCommitBatch(bool commit, HotPlugDoneFn done, void* data) {
    events.push_back(commit ? "commit" : "roll back");
    commitDone = done;
    commitData = data;
}
// Notes the settings as " key=value" behind the name. Without settings the name stands alone,
// which is how a test sees that no staged configuration was taken. The callback runs before this
// returns, so the answer directly follows the event.
void Devices_HotAdd(const std::string& name, DictionaryPtr settings, bool, HotPlugDoneFn done,
                    void* data) {
    std::string text = "add " + name;
    if (settings != nullptr) {
        Dictionary_Iterate(
            settings.get(),
            [&](const std::string& key, const std::string& value, int) {
                text += " " + key + "=" + value;
                return true;
            },
            false);
    }
    events.push_back(text);
    done(data, HOTPLUG_DONE, {});
}
// Plays two kinds of guest: "ethernet0" is gone from the configuration at once, while a device of
// another name is reported as done but stays present.
void Devices_HotRemove(const std::string& name, HotPlugDoneFn done, void* data) {
    events.push_back("remove " + name);
    if (name == "ethernet0") {
        ConfigDB_SetBool(false, "ethernet0.present");
    }
    done(data, HOTPLUG_DONE, {});
}

TEST_F(HotPlugManager, KeepsTheBatchWhenItsIdIsWrong) {
    EXPECT_FALSE(ZoradHotPlugManager_IsBatchActive(nullptr));
    EXPECT_TRUE(ZoradHotPlugManager_Begin(0));
    // The second batch is refused with a pending message and leaves no event: the single "hint
    // begin" below is that of the first.
    EXPECT_FALSE(ZoradHotPlugManager_Begin(0));
    EXPECT_STREQ(MsgList_GetMsgID(Msg_TakeList()), "msg.hotPlug.batchInProgress");
    EXPECT_THAT(TakeEvents(), ElementsAre("hint begin"));
    // Neither 0 nor 43 is the open batch's id 42. They get different messages, and no commit
    // reaches the devices.
    ZoradHotPlugManager_End(MakeRequest(), 0, true);
    ZoradHotPlugManager_End(MakeRequest(), 43, true);
    EXPECT_THAT(TakeEvents(), ElementsAre("error msg.hotPlug.invalidBatchID",
                                          "error msg.hotPlug.mismatchBatchID"));
    EXPECT_TRUE(ZoradHotPlugManager_IsBatchActive(nullptr));

    const ZoradRequest request = MakeRequest();
    ZoradHotPlugManager_End(request, 42, true);
    ZoradHotPlugManager_End(MakeRequest(), 42, true);  // it is being carried out
    // The first request has no answer yet, since commitDone hasn't been called; the error belongs
    // to the second.
    EXPECT_THAT(TakeEvents(),
                ElementsAre("commit", "hint end", "marks", "error msg.hotPlug.mismatchBatchID"));
    // The devices get the request's state as their data. Zorad asks Devices_IsBatchSuspend with
    // the same pointer when a device goes.
    EXPECT_EQ(commitData, request.state.get());
    ZoradHotPlugManager_PowerOff();  // a part of it
    EXPECT_TRUE(ZoradHotPlugManager_IsBatchActive(nullptr));
    commitDone(commitData, HOTPLUG_DONE, {});
    EXPECT_THAT(TakeEvents(), ElementsAre("done"));
    EXPECT_FALSE(ZoradHotPlugManager_IsBatchActive(nullptr));

    EXPECT_TRUE(ZoradHotPlugManager_Begin(0));
    ZoradHotPlugManager_PowerOff();  // its client doesn't come back
    EXPECT_FALSE(ZoradHotPlugManager_IsBatchActive(nullptr));
}

TEST_F(HotPlugManager, RollsBackABatchThatTakesTooLong) {
    ASSERT_TRUE(ZoradHotPlugManager_Begin(1));
    TakeEvents();
    // One second in nanoseconds brings the clock exactly to the limit given above. RunUntil then
    // turns the poll loop until the rollback shows.
    nowNs += 1'000'000'000;
    RunUntil([] { return !events.empty(); });
    EXPECT_THAT(TakeEvents(), ElementsAre("roll back", "hint end", "marks"));
    commitDone(commitData, HOTPLUG_DONE, {});
    EXPECT_FALSE(ZoradHotPlugManager_IsBatchActive(nullptr));
}

TEST_F(HotPlugManager, AddsADeviceWithItsStagedParameters) {
    MsgList messages;
    EXPECT_EQ(Zorad_GetDeviceParamDict("scsi0:1", false, &messages), nullptr);
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.zorad.noActiveBatch");
    // An existing device needs no batch: its parameters go straight into the machine's
    // configuration.
    EXPECT_EQ(Zorad_GetDeviceParamDict("scsi0:1", true, &messages), ConfigDB_GetCfgView());
    ASSERT_TRUE(ZoradHotPlugManager_Begin(0));
    // Refused although a batch is open, because the device exists. Null for the messages is
    // allowed.
    EXPECT_EQ(Zorad_GetHotAddParamDict("scsi0:1", true, nullptr), nullptr);
    Zorad_GetHotAddParamDict("scsi0:1", false, nullptr)->SetString("a.vuvu", "scsi0:1.fileName");
    Zorad_GetDeviceParamDict("scsi0:2", false, nullptr)->SetBool(true, "scsi0:2.present");
    // The add of "scsi0:2" below then goes without parameters, so its event is the bare name.
    ZoradHotPlugManager_DropStagedConfig("scsi0:2");
    TakeEvents();
    for (const char* name : {"scsi0:1", "scsi0:2"}) {
        ZoradHotPlugManager_QueueAction(ZoradHotPlugAction::Add, {MakeRequest(), name}, Answer);
    }
    EXPECT_THAT(TakeEvents(),
                ElementsAre("add scsi0:1 scsi0:1.fileName=a.vuvu", "done", "add scsi0:2", "done"));
    ZoradHotPlugManager_End(MakeRequest(), 42, false);
    // The failure is told twice, here and by commitDone, but the request gets a single answer.
    Zorad_FailHotPlugRequest();
    commitDone(commitData, HOTPLUG_FAILED, {});
    EXPECT_THAT(TakeEvents(),
                ElementsAre("roll back", "hint end", "marks", "error msg.hotPlug.fail"));
}

TEST_F(HotPlugManager, WaitsForARemovedDevice) {
    // Makes the device present first, as the removal of an absent one is answered without asking
    // the guest.
    const auto remove = [](const char* name) {
        ConfigDB_SetBool(true, "%s.present", name);
        ZoradHotPlugManager_QueueAction(ZoradHotPlugAction::RemoveAndWait, {MakeRequest(), name},
                                        Answer);
    };
    remove("ethernet0");  // answered at once: a machine that powers off polls no more
    EXPECT_THAT(TakeEvents(), ElementsAre("remove ethernet0", "done"));
    ZoradHotPlugManager_QueueAction(ZoradHotPlugAction::RemoveAndWait, {MakeRequest(), "ethernet0"},
                                    Answer);
    EXPECT_THAT(TakeEvents(), ElementsAre("done"));  // it isn't there
    // With no time to wait, a device that is still present after the removal is an error at once.
    ConfigDB_SetInt32(0, "qev.hotRemoveWait");
    remove("ethernet1");
    EXPECT_THAT(TakeEvents(),
                ElementsAre("remove ethernet1", "error msg.zorad.hotRemoveStillExists"));
}
