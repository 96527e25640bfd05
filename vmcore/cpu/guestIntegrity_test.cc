#include "vmcore/cpu/guestIntegrity.h"

#include <deque>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/qev.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "vmcore/cpu/guestIntegrityShared.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/userCalls.h"

using testing::ElementsAre;
using testing::HasSubstr;

// A connection whose buffers are sent when the test says so.
struct AsyncSocket {
    struct Buffer {
        std::string text;
        const void* data;
        AsyncSocketSendFn done;
        void* clientData;
    };
    std::vector<Buffer> buffers;
    bool refuses = false;
    bool closed = false;
    AsyncSocketErrorFn failed = nullptr;

    void Complete(int missing = 0) {
        const Buffer buffer = buffers.front();
        buffers.erase(buffers.begin());
        buffer.done(buffer.data, static_cast<int>(buffer.text.size()) - missing, this,
                    buffer.clientData);
    }
};
AsyncSocketError AsyncSocket_Send(AsyncSocket* asock, const void* buffer, int length,
                                  AsyncSocketSendFn done, void* clientData) {
    if (asock->refuses || length == 0) {
        return ASOCKERR_NOTCONNECTED;
    }
    const std::string text(static_cast<const char*>(buffer), static_cast<size_t>(length));
    asock->buffers.push_back({text, buffer, done, clientData});
    return ASOCKERR_SUCCESS;
}
AsyncSocketError AsyncSocket_Close(AsyncSocket* asock) {
    asock->closed = true;
    while (!asock->buffers.empty()) {
        asock->Complete(static_cast<int>(asock->buffers.front().text.size()));
    }
    return ASOCKERR_SUCCESS;
}
AsyncSocketError AsyncSocket_SetCloseOptions(AsyncSocket*, int, AsyncSocketCloseFn) {
    return ASOCKERR_SUCCESS;
}
AsyncSocketError AsyncSocket_SetErrorFn(AsyncSocket* asock, AsyncSocketErrorFn failed, void*) {
    asock->failed = failed;
    return ASOCKERR_SUCCESS;
}
AsyncSocketError AsyncSocket_RecvPartial(AsyncSocket*, void*, int, AsyncSocketRecvFn, void*) {
    return ASOCKERR_SUCCESS;
}

namespace {
bool available;
std::vector<int> suspendErrors;  // of the next suspends
int powerOffRefusals;
int powerOffs;
}  // namespace

bool HWVersionQEV_ConfigGetBool(const std::string&) { return available; }
void QEV_StopVCPUs(bool, const char*) {}
void Checkpoint_Suspend(uint32_t flags, void (*done)(void*, int), void* data) {
    EXPECT_EQ(flags, CHECKPOINT_SUSPEND_QUIET);
    const int error = suspendErrors.front();
    suspendErrors.erase(suspendErrors.begin());
    done(data, error);
}
bool QEVRequestPowerOff() { return ++powerOffs > powerOffRefusals; }

namespace {

class GuestIntegrity : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        Configure("guestIntegrity.enable = TRUE\n");
        available = true;
        fakeSharedArea::PowerOn(1);
        EXPECT_TRUE(PowerOnModule("GI"));
    }
    void TearDown() override {
        PowerOffGI();
        Machine::TearDown();
    }
    static void PowerOffGI() { PowerOffModule("GI"); }

    static uint32_t Request(uint32_t kind, const std::string& text) {
        UserCallBlock block = {};
        auto* request = block.As<GIRequest>();
        request->kind = kind;
        request->status = 77;
        request->length = static_cast<uint16_t>(text.size());
        memcpy(request->payload, text.data(), text.size());
        UserCall_GetEntry(USERCALL_GUEST_INTEGRITY)->handler(&block);
        return request->status;
    }
    static std::vector<std::string> Texts(const AsyncSocket& asock) {
        std::vector<std::string> texts;
        for (const AsyncSocket::Buffer& buffer : asock.buffers) {
            texts.push_back(buffer.text);
        }
        return texts;
    }

    std::deque<AsyncSocket> sockets_;  // outlive the machine
};

TEST_F(GuestIntegrity, KeepsMessagesForTheNextConsumer) {
    std::vector<std::string> sent;
    for (int i = 0; i < 128; i++) {
        sent.push_back("alert " + std::to_string(i));
        ASSERT_EQ(Request(0, sent.back()), GI_REQUEST_ACCEPTED);
    }
    EXPECT_EQ(Request(0, "too many"), GI_REQUEST_QUEUE_FULL);
    EXPECT_THAT(TakeLog(), HasSubstr("length 8 reason 'The GI message queue is full' first 8 bytes "
                                     "74 6F 6F 20 6D 61 6E 79 \n"));

    AsyncSocket& first = sockets_.emplace_back();
    first.refuses = true;  // loses nothing
    GI_AcceptConnection(&first);
    EXPECT_TRUE(first.closed);
    AsyncSocket& second = sockets_.emplace_back();
    GI_AcceptConnection(&second);
    EXPECT_EQ(Texts(second), sent);
    // What is on its way counts until it has left.
    EXPECT_EQ(Request(0, "too many"), GI_REQUEST_QUEUE_FULL);
    second.Complete();
    EXPECT_EQ(Request(0, "fits"), GI_REQUEST_ACCEPTED);
    RunTimers();
    EXPECT_EQ(second.buffers.back().text, "fits");
    while (!second.buffers.empty()) {
        second.Complete();
    }
}

TEST_F(GuestIntegrity, ServesOneConsumerAtATime) {
    AsyncSocket& first = sockets_.emplace_back();
    AsyncSocket& second = sockets_.emplace_back();
    AsyncSocket& third = sockets_.emplace_back();
    GI_AcceptConnection(&first);
    GI_AcceptConnection(&second);
    EXPECT_FALSE(first.closed);
    EXPECT_TRUE(second.closed);
    Request(0, "abc");
    RunTimers();
    TakeLog();
    first.failed(ASOCKERR_REMOTE_DISCONNECT, &first, nullptr);
    EXPECT_TRUE(first.closed);
    EXPECT_THAT(TakeLog(), HasSubstr("Incomplete GI message transmission"));
    GI_AcceptConnection(&third);
    EXPECT_FALSE(third.closed);
    EXPECT_TRUE(third.buffers.empty());
}

TEST_F(GuestIntegrity, SendsNothingForAnEmptyMessage) {
    AsyncSocket& consumer = sockets_.emplace_back();
    GI_AcceptConnection(&consumer);
    EXPECT_EQ(Request(0, ""), GI_REQUEST_ACCEPTED);
    EXPECT_EQ(Request(0, "next"), GI_REQUEST_ACCEPTED);
    RunTimers();
    EXPECT_FALSE(consumer.closed);
    EXPECT_THAT(Texts(consumer), ElementsAre("next"));
}

TEST_F(GuestIntegrity, TellsWhatPowerOffLoses) {
    Request(0, "\x01\x02\xff");
    TakeLog();
    PowerOffGI();
    EXPECT_THAT(TakeLog(),
                HasSubstr("GI: Error: dropping GI message: length 3 reason 'VM power off with "
                          "pending GI messages' first 3 bytes 01 02 FF \n"));
    AsyncSocket& late = sockets_.emplace_back();
    GI_AcceptConnection(&late);
    EXPECT_TRUE(late.closed);
}

TEST_F(GuestIntegrity, SuspendsOrPowersOff) {
    suspendErrors = {1, 3};
    powerOffRefusals = 1;
    powerOffs = 0;
    Request(1, "");
    Request(1, "");  // asks for nothing more
    EXPECT_THAT(RunTimers(), ElementsAre(0));
    EXPECT_THAT(RunTimers(), ElementsAre(1'000'000));
    EXPECT_EQ(powerOffs, 1);
    EXPECT_THAT(RunTimers(), ElementsAre(5'000'000));
    EXPECT_EQ(powerOffs, 2);
    EXPECT_THAT(RunTimers(), ElementsAre());
}

TEST_F(GuestIntegrity, SavesWhatTheMonitorKnows) {
    auto* gi = SharedArea_GetPerVM<GIShared>("GI");
    gi->store.basePPN = 0x123456789;
    gi->alertTexts[3071] = 9;
    gi->nonFaultingReadInitialized = 1;
    const GIShared saved = *gi;
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("GuestIntegrity"), CHECKPOINT_DONE);
    EXPECT_EQ(checkpoint.Get<uint64_t>("giStoreMobBasePPN"), 0x123456789);
    *gi = {};
    ASSERT_EQ(checkpoint.Restore("GuestIntegrity"), CHECKPOINT_DONE);
    EXPECT_EQ(memcmp(gi, &saved, sizeof saved), 0);

    checkpoint.Set("giNumAlerts", uint32_t{512});
    EXPECT_EQ(checkpoint.Restore("GuestIntegrity"), CHECKPOINT_FAILED);
}

}  // namespace
