// The management server with real sockets and the real tree database, and a pretended module.
#include "qev/zorad/zorad.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

#include <thread>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/connect/cnx.h"
#include "lib/misc/descriptor.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "qev/calls/vmdb.h"
#include "qev/main/appState.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/standingQuestion.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"
#include "qev/zorad/testing/zoradFrames.h"
#include "qev/zorad/userMessages.h"
#include "qev/zorad/zoradBootstrap.h"
#include "zorad/modules/Bootstrap.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

int arrivals[2];       // a byte for each client that is handed over
int handedOver = -1;   // its socket
uint64_t clockNs = 0;  // 0: the host's
std::vector<ZoradRequest> requests;
bool hasEnded = false;  // the machine
bool restarts = false;

// Keeps its requests, and answers "Ping".
constexpr ZoradClass kProbeClass = {
    .name = "ZoradSample",
    .attach = [](Device* device) { Zorad_FieldsAttach(device, device); },
    .detach = [](Device* device) { Zorad_FieldsDetach(device); },
    .vmdbDispatch = [](std::string_view,
                       const ZoradRequest& request) { requests.push_back(request); },
    .transportDispatch =
        [](std::string_view operation, const ZoradRequest& request) {
            // Ping is answered within the dispatch, which shows that a client is being served.
            // Other operations are kept, so that the test picks the moment and the kind of their
            // answer.
            if (operation == "Ping") {
                Zorad_ReplyDone(request);
            } else {
                requests.push_back(request);
            }
        },
    .refresh = [](Device*) {},
};

// A frame with these lengths in its header, whatever comes behind.
std::string Lengths(uint64_t device, uint64_t operation, uint64_t id, uint64_t data,
                    const std::string& payload) {
    return EncodeZoradFrame({ZORAD_CALL, 1, device, operation, id, data}, payload);
}

// Runs the server without the host's listener: the Cnx functions below hand it one end of a
// socketpair for each byte in the `arrivals` pipe. The tests act as client and poll loop on one
// thread, so the server reads nothing until RunPasses is called, which Connect, Tell and Hear do.
class Server : public AsyncSocketTest {
  protected:
    void SetUp() override {
        AsyncSocketTest::SetUp();
        // The pipe has to exist before the module starts, since Cnx_GetWaitFD hands out its
        // reading end as the descriptor to wait on.
        ASSERT_EQ(pipe(arrivals), 0);
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        ASSERT_TRUE(FindInitModule("Zorad").init());
        theCurrentVM = new VM;
        theCurrentVM->runState = VM_RUNNING;
        probe_ = AddProbe();
    }
    void TearDown() override {
        PowerOff();
        FindInitModule("Zorad").exit();
        requests.clear();
        clockNs = 0;
        qevState.powerOnRequested = false;
        ConfigDB_Exit();
        Msg_Exit();
        close(arrivals[0]);
        close(arrivals[1]);
        AsyncSocketTest::TearDown();
    }

    static void PowerOff() {
        if (theCurrentVM != nullptr) {
            DevicesPowerOffAll();
            delete std::exchange(theCurrentVM, nullptr);
        }
    }

    static Device* AddProbe() {
        auto* const device = new Device("probe", &Device_DefaultOps);
        device->zoradClass = &kProbeClass;
        Device_Register(device);
        return device;
    }

    static Descriptor Connect() {
        // The server's end travels through handedOver, which holds one descriptor, so the loop has
        // to run and accept it before the next Connect. The client's end belongs to the returned
        // Descriptor; letting that go out of scope closes the connection.
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends), 0);
        handedOver = ends[0];
        EXPECT_EQ(write(arrivals[1], "c", 1), 1);
        RunPasses();
        return Descriptor(ends[1]);
    }
    static void Tell(const Descriptor& client, const std::string& bytes) {
        ASSERT_EQ(write(client.Get(), bytes.data(), bytes.size()),
                  static_cast<ssize_t>(bytes.size()));
        RunPasses();
    }
    static std::vector<std::string> Hear(const Descriptor& client) {
        // Runs the loop first so that queued answers reach the socket. A frame comes back as a
        // text, such as "done 2 ZoradSample" for status, sequence and module, and an ended
        // connection as "closed".
        RunPasses();
        return ReceiveZoradFrames(client.Get());
    }

    Device* probe_ = nullptr;
};

}  // namespace

bool PowerCycle_HasEnded() { return hasEnded; }
bool PowerCycle_IsRestarting() { return restarts; }

bool Cnx_PrepareToListen(CnxConnectParams*, CnxConnection*) { return true; }
int Cnx_GetWaitFD(CnxConnection*, bool) { return arrivals[0]; }
void Cnx_Accept(CnxConnection*, const CnxReceiver& receiver) {
    char byte;
    EXPECT_EQ(read(arrivals[0], &byte, 1), 1);
    receiver.receive(receiver.data, Cnx_NewConnection());
}
int Cnx_GetPeerFD(CnxConnection*, bool) { return handedOver; }
uint64_t Hostinfo_MonotonicTimeNS() {
    return clockNs != 0
               ? clockNs
               : static_cast<uint64_t>(std::chrono::steady_clock::now().time_since_epoch().count());
}

// ---- The socket ------------------------------------------------------------------------------

TEST_F(Server, OutlivesMalformedFrames) {
    // Two outcomes are told apart. Lengths that break the rules end the connection, as the start
    // of the next frame is then unknown. Two of them test the arithmetic: 2^32 becomes 0 in 32
    // bits, and 2^64 - 1 + 2 becomes 1 in 64, which would look like a short frame. Frames with
    // sound lengths but unusable content are skipped or answered with an error, and the connection
    // goes on.
    const struct {
        const char* what;
        std::string bytes;
        std::vector<std::string> answers;
    } kCases[] = {
        {"a name without its NUL", Lengths(4, 0, 0, 0, "Nope"), {"closed"}},
        {"an id without its NUL", Lengths(2, 2, 2, 0, std::string("A\0B\0CC", 6)), {"closed"}},
        {"a length that wraps 32 bits", Lengths(uint64_t{1} << 32, 0, 0, 0, ""), {"closed"}},
        {"a sum that wraps 64 bits", Lengths(~uint64_t{0}, 2, 0, 0, "xx"), {"closed"}},
        {"a frame of more than 64 MiB", Lengths(2, 2, 0, 64 << 20, ""), {"closed"}},
        {"no module", Lengths(0, 2, 0, 0, std::string("A\0", 2)), {}},
        {"an empty module", EncodeZoradFrame(ZORAD_CALL, 1, std::string("\0", 1), "Ping"), {}},
        {"no operation", EncodeZoradFrame(ZORAD_CALL, 1, "ZoradSample"), {}},
        {"an answer's opcode", EncodeZoradFrame(ZORAD_STATUS, 1, "ZoradSample", "Ping"), {}},
        {"an opcode that there isn't",
         EncodeZoradFrame(~uint64_t{0}, 1, "ZoradSample", "Ping"),
         {}},
        {"nothing but a header", EncodeZoradFrame(ZORAD_CALL, 1), {}},
        {"an unknown module",
         EncodeZoradFrame(ZORAD_CALL, 9, "Nope", "Ping"),
         {"error 9 Nope msg.zorad.deviceNotAvailable"}},
        {"a notification of an unknown module",
         EncodeZoradFrame(ZORAD_NOTIFY, 9, "Nope"),
         {"error 9 Nope msg.zorad.deviceNotAvailable"}},
    };
    const Descriptor other = Connect();
    for (const auto& c : kCases) {
        const Descriptor client = Connect();
        Tell(client, c.bytes);
        EXPECT_EQ(Hear(client), c.answers) << c.what;
        // The Ping that follows can be understood only if the server has consumed the frame before
        // it to its last byte.
        if (c.answers != std::vector<std::string>{"closed"}) {
            Tell(client, EncodeZoradFrame(ZORAD_CALL, 2, "ZoradSample", "Ping"));
            EXPECT_THAT(Hear(client), ElementsAre("done 2 ZoradSample")) << c.what;
        }
        Tell(other, EncodeZoradFrame(ZORAD_CALL, 3, "ZoradSample", "Ping"));
        EXPECT_THAT(Hear(other), ElementsAre("done 3 ZoradSample")) << c.what;
    }
    RunPasses();
    EXPECT_EQ(ZoradTransport_ServerNumClients(), 1U);
}

TEST_F(Server, DropsAClientThatDoesNotReadItsAnswers) {
    const Descriptor silent = Connect();
    const Descriptor reader = Connect();
    const std::string module(1 << 20, 'm');
    std::string buffer(2 << 20, '\0');
    int published = 0;
    for (; ZoradTransport_ServerNumClients() == 2 && published < 100; published++) {
        ZoradTransport_ServerSendPublish(module);
        // The reader takes the whole frame, header, name and NUL, before the next is published, so
        // a backlog grows at the silent client alone. A read that finds nothing returns -1 and
        // counts as 0.
        for (size_t left = 48 + module.size() + 1; left > 0;) {
            RunPasses();
            left -= static_cast<size_t>(
                std::max<ssize_t>(0, read(reader.Get(), buffer.data(), buffer.size())));
        }
    }
    // A frame has 48 + 1048576 + 1 = 1048625 bytes. Sixteen make 16778000, which is 784 more than
    // 16 MiB, while fifteen stay below, so the seventeenth is the first to meet a backlog over the
    // limit.
    EXPECT_EQ(published, 17);  // the last one found more than 16 MiB waiting
    Tell(reader, EncodeZoradFrame(ZORAD_CALL, 1, "ZoradSample", "Ping"));
    EXPECT_THAT(Hear(reader), ElementsAre("done 1 ZoradSample"));
}

TEST_F(Server, GoesOnInsideAFrameAfterAPause) {
    const std::string frame = EncodeZoradFrame(ZORAD_CALL, 7, "ZoradSample", "Keep", "data");
    // The frame is cut inside its header, right behind it, and behind the module's name, which
    // with its NUL takes bytes 48 to 59.
    for (const size_t cut : {size_t{20}, size_t{48}, size_t{60}}) {
        const Descriptor client = Connect();
        Tell(client, EncodeZoradFrame(ZORAD_IS_UI, 0));
        EXPECT_EQ(ZoradTransport_ServerNumUIClients(), 1U);
        Tell(client, frame.substr(0, cut));
        EXPECT_TRUE(ZoradTransport_ServerStopListen(true));
        EXPECT_EQ(ZoradTransport_ServerNumUIClients(), 0U);
        // The loop runs here as well, but the rest of the frame stays in the socket of the paused
        // client, so no request arrives before the resume.
        Tell(client, frame.substr(cut));
        EXPECT_THAT(requests, IsEmpty());
        EXPECT_TRUE(ZoradTransport_ServerResumeListen());
        RunPasses();
        ASSERT_EQ(requests.size(), 1U) << cut;
        const auto payload = ZoradRequest_GetPayload(requests[0]);
        EXPECT_EQ(std::string(payload.begin(), payload.end()), "data");
        requests.clear();
    }
}

TEST_F(Server, TellsOfTheNextChangeOnly) {
    const Descriptor gone = Connect();
    const Descriptor client = Connect();
    Tell(client, EncodeZoradFrame(ZORAD_NOTIFY, 1, "ZoradSample"));
    // The loop doesn't run between this and the first change, so the server hasn't noticed the
    // loss yet; failing to reach this client must not keep the notice from the other.
    shutdown(gone.Get(), SHUT_RDWR);
    Zorad_NotifyChange(probe_);
    Zorad_NotifyChange(probe_);
    EXPECT_THAT(Hear(client), ElementsAre("6 ZoradSample"));
    // A new device of the same class replaces the old one, and the client hears of it once without
    // asking again.
    Device_Remove(probe_);
    Zorad_NotifyChange(AddProbe());  // asked for once, also at every later start
    EXPECT_THAT(Hear(client), ElementsAre("6 ZoradSample"));
}

TEST_F(Server, TellsOfAModuleThatIsAwayWhenAClientAsks) {
    const Descriptor client = Connect();
    Device_Remove(probe_);
    // Without this, a notification of an absent module is refused, as in OutlivesMalformedFrames.
    // During a restart it is remembered until the module is back. TearDown doesn't reset the
    // variable, so the test does.
    restarts = true;
    Tell(client, EncodeZoradFrame(ZORAD_NOTIFY, 1, "ZoradSample"));
    Zorad_NotifyChange(AddProbe());
    restarts = false;
    EXPECT_THAT(Hear(client), ElementsAre("6 ZoradSample"));
}

// ---- Requests --------------------------------------------------------------------------------

TEST_F(Server, AnswersARequestOnce) {
    const Descriptor client = Connect();
    for (uint64_t sequence = 1; sequence <= 4; ++sequence) {
        Tell(client, EncodeZoradFrame(ZORAD_CALL, sequence, "ZoradSample", "Keep"));
    }
    ASSERT_EQ(requests.size(), 4U);
    // Both messages are pending on this thread and go out with the first error, which uses them
    // up. The second error finds none and sends the generic message instead.
    Msg_AppendFormatted("@&!*@*@(msg.first)First.");
    Msg_AppendFormatted("@&!*@*@(msg.second)Second.");
    Zorad_ReplyError(requests[0]);
    Zorad_ReplyDone(requests[0]);
    Zorad_ReplyError(requests[1]);
    EXPECT_THAT(Hear(client), ElementsAre("error 1 ZoradSample msg.first msg.second",
                                          "error 2 ZoradSample msg.rpc.error.generic"));
    const uint8_t fields[] = {'f'};
    EXPECT_TRUE(Zorad_SendFields(requests[2], fields));
    EXPECT_THAT(Hear(client), ElementsAre("done 3 ZoradSample f"));
    Tell(client, EncodeZoradFrame(ZORAD_CALL, 5, "ZoradSample", "Keep"));
    // Sequences 4 and 5 are still open. Removing the device answers both, the newer first.
    Device_Remove(probe_);
    EXPECT_THAT(Hear(client), ElementsAre("error 5 ZoradSample msg.zorad.deviceNotAvailable",
                                          "error 4 ZoradSample msg.zorad.deviceNotAvailable"));
    // Work that has gone on for the device.
    std::thread([] { Zorad_ReplyDone(requests[3]); }).join();
    // The removal has already answered request 4, so a late reply, here from another thread, has
    // no effect.
    EXPECT_FALSE(ZoradRequest_IsOpen(requests[3]));
    EXPECT_THAT(Hear(client), IsEmpty());
}

TEST_F(Server, GivesNoClientTheAnswerOfAnother) {
    {
        // The client leaves with its request open. Its successor may be given the same descriptor
        // numbers, so the late answer has to be tied to the connection and not to a number.
        const Descriptor client = Connect();
        Tell(client, EncodeZoradFrame(ZORAD_CALL, 1, "ZoradSample", "Keep"));
    }
    RunPasses();
    const Descriptor next = Connect();
    Zorad_ReplyDone(requests.at(0));
    EXPECT_THAT(Hear(next), IsEmpty());
}

TEST_F(Server, RunsQueuedWorkUnlessTheDeviceHasGone) {
    const Descriptor client = Connect();
    Tell(client, EncodeZoradFrame(ZORAD_CALL, 1, "ZoradSample", "Keep"));
    Tell(client, EncodeZoradFrame(ZORAD_CALL, 2, "ZoradSample", "Keep"));
    const auto work = [](const ZoradRequest& request, const void*) { Zorad_ReplyDone(request); };
    ZoradRequest_QueueWork(requests.at(0), work, nullptr);
    EXPECT_THAT(Hear(client), ElementsAre("done 1 ZoradSample"));
    // Queued, but the loop doesn't run before the device is removed, so the removal gives the
    // answer and the work adds none. With `requests` cleared, the test no longer holds the request
    // that the queue needs.
    ZoradRequest_QueueWork(requests.at(1), work, nullptr);
    requests.clear();
    Device_Remove(probe_);
    EXPECT_THAT(Hear(client), ElementsAre("error 2 ZoradSample msg.zorad.deviceNotAvailable"));
}

TEST_F(Server, SaysThatTheMachineHasGone) {
    const Descriptor client = Connect();
    const auto ask = [&](uint64_t sequence) {
        Tell(client, EncodeZoradFrame(ZORAD_CALL, sequence, "ZoradSample", "Keep"));
    };
    ask(1);
    ask(2);
    // Request 1 gets no answer here. It stays open past the removal of the device and is answered
    // once the machine is off, after 3 and before 4.
    Zorad_Reset(requests.at(0));
    // hasEnded and the stopped state change the reason: the removal answers request 2 with
    // poweringoff instead of deviceNotAvailable, and request 3, which finds no module, gets the
    // same.
    hasEnded = true;
    theCurrentVM->runState = VM_STOPPED;
    Device_Remove(probe_);
    ask(3);
    PowerOff();
    Zorad_AppStateChanged(0, APPSTATE_POWERED_ON, APPSTATE_POWERED_OFF);
    ask(4);
    hasEnded = false;
    EXPECT_THAT(Hear(client), ElementsAre("error 2 ZoradSample msg.rpc.error.poweringoff",
                                          "error 3 ZoradSample msg.rpc.error.poweringoff",
                                          "error 1 ZoradSample msg.rpc.error.poweringoff",
                                          "error 4 ZoradSample msg.rpc.error.poweringoff"));
}

TEST_F(Server, LimitsReportsOfProgress) {
    constexpr uint64_t kMs = 1'000'000;
    const Descriptor client = Connect();
    Tell(client, EncodeZoradFrame(ZORAD_CALL, 1, "ZoradSample", "Keep"));
    // 11/100 is held back 100 and 250 ms after the first report, and 12/100 passes after 300 ms.
    // Unchanged numbers wait longer: 58.7 s after the report at 1300 they are held back, and
    // 60.001 s after it they are repeated. The last two rows have numbers from which no sensible
    // percentage follows, and pass as given.
    const struct {
        uint64_t ms;
        uint64_t done;
        uint64_t total;
        std::vector<std::string> reports;
    } kSteps[] = {
        {1000, 10, 100, {"progress 1 ZoradSample 10/100"}},  // the first always
        {1100, 11, 100, {}},
        {1250, 11, 100, {}},
        {1300, 12, 100, {"progress 1 ZoradSample 12/100"}},
        {60'000, 12, 100, {}},
        {61'301, 12, 100, {"progress 1 ZoradSample 12/100"}},
        {62'000, ~uint64_t{0}, 2, {"progress 1 ZoradSample 18446744073709551615/2"}},
        {63'000, 5, 0, {"progress 1 ZoradSample 5/0"}},
    };
    for (const auto& step : kSteps) {
        clockNs = step.ms * kMs;
        Zorad_ReportProgress(requests.at(0), step.done, step.total);
        EXPECT_EQ(Hear(client), step.reports) << step.ms;
    }
}

// ---- The tree database -----------------------------------------------------------------------

TEST_F(Server, AnswersEachCommandOfTheDatabase) {
    if (!FindInitModule("QEVVmdb").init()) {
        GTEST_SKIP() << "there is no directory for the process's sockets";
    }
    static std::vector<std::string> statuses;
    std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    const auto note = [](void*, std::span<const VmdbUpdate> updates) {
        for (const VmdbUpdate& update : updates) {
            if (update.action == VmdbAction::Set) {
                statuses.push_back(update.value.value_or(""));
            }
        }
    };
    ASSERT_GE(
        Vmdb_RegisterCallback(context.get(), "qev/zorad/cmd/##/status", VMDB_CB_UPDATES, note), 0);
    std::string path;
    // No device here has the class Serial, so the first command ends in "error" and the second
    // alone reaches the probe. The loop leaves `path` at the second command's operation, which the
    // checks below use.
    for (const char* operation : {"Serial_SetStartConnected", "ZoradSample_IncCounter"}) {
        ASSERT_GE(Vmdb_NewArrayIndex(context.get(), "qev/zorad/cmd/##", &path), 0);
        path += "op/";
        ASSERT_GE(Vmdb_Set(context.get(), path, operation), 0) << path;
    }
    RunPasses();
    ASSERT_EQ(requests.size(), 1U);
    Zorad_ReportProgress(requests[0], 1, 4);
    VmdbCtxFireCallbacks(context.get());
    EXPECT_THAT(statuses, ElementsAre("error", "inProgress"));
    std::string percent;
    EXPECT_GE(Vmdb_Get(ZoradRequest_GetVmdbCtx(requests[0]), "../status/inProgress/percentDone",
                       &percent),
              0);
    EXPECT_EQ(percent, "25");

    // One that can't be read doesn't stop those behind it.
    const std::vector<VmdbUpdate> updates = {
        {VmdbAction::Set, "/no/such/node/"},
        {VmdbAction::Set, Vmdb_GetCurrentPath(context.get()) + path},
    };
    // The second path is the command from above again, given in full, so it is dispatched once
    // more and makes the second request.
    Zorad_CmdCb(nullptr, updates);
    EXPECT_EQ(requests.size(), 2U);

    statuses.clear();
    Zorad_ReplyDone(requests[0]);
    VmdbCtxFireCallbacks(context.get());
    EXPECT_THAT(statuses, ElementsAre("done"));
    EXPECT_NE(Vmdb_IsSet(context.get(), path), VMDB_SUCCESS);  // it is over
    // The kept requests have contexts of the database, so they go before it is shut down, as do
    // the device and the test's own context.
    requests.clear();
    PowerOff();
    context.reset();
    FindInitModule("QEVVmdb").exit();
}

// ---- Bootstrap -------------------------------------------------------------------------------

TEST_F(Server, TellsWhyAPowerOnFails) {
    const Descriptor client = Connect();
    // Bootstrap answers while there is no machine, and nothing here starts one: the test plays the
    // progress and the changes of state by calling the hooks directly.
    PowerOff();
    const std::string powerOn = EncodeZoradFrame(ZORAD_CALL, 1, "Bootstrap", "PowerOn");

    // While it goes on.
    Tell(client, powerOn);
    EXPECT_TRUE(qevState.powerOnRequested);
    Tell(client, EncodeZoradFrame(ZORAD_CALL, 2, "Bootstrap", "PowerOn"));
    EXPECT_THAT(Hear(client), ElementsAre("error 2 Bootstrap msg.bootstrap.alreadyon"));
    // False lets the power-on continue; true, further down, tells it that a client has cancelled.
    EXPECT_FALSE(Zorad_SetPowerOnProgress(1, 182));
    Msg_AppendFormatted("@&!*@*@(msg.disk.gone)The disk has gone.");
    Zorad_MsgPostHook(MsgSeverity::Error, Msg_TakeList());
    Zorad_AppStateChanged(0, APPSTATE_POWERING_ON, APPSTATE_POWERED_OFF);
    EXPECT_THAT(Hear(client), ElementsAre("progress 1 Bootstrap 1/182",
                                          "error 1 Bootstrap msg.disk.gone msg.qev.poweron.failed "
                                          "msg.zorad.waitForShutdown.fail"));

    // A cancelled one says so, and doesn't cancel the next.
    qevState.powerOnRequested = false;
    Tell(client, powerOn);
    Tell(client, EncodeZoradFrame(ZORAD_CALL, 2, "Bootstrap", "PowerOnCancel"));
    EXPECT_TRUE(Zorad_SetPowerOnProgress(1, 182));
    Zorad_AppStateChanged(0, APPSTATE_POWERING_ON, APPSTATE_POWERED_OFF);
    EXPECT_THAT(Hear(client), ElementsAre("done 2 Bootstrap", "progress 1 Bootstrap 1/182",
                                          "error 1 Bootstrap msg.zorad.operationCancelled "
                                          "msg.zorad.waitForShutdown.fail"));
    qevState.powerOnRequested = false;
    Tell(client, powerOn);
    EXPECT_FALSE(Zorad_SetPowerOnProgress(1, 182));
    Zorad_AppStateChanged(0, APPSTATE_POWERING_ON, APPSTATE_POWERED_ON);
    EXPECT_THAT(Hear(client), ElementsAre("progress 1 Bootstrap 1/182", "done 1 Bootstrap"));

    // One that failed before a client asked.
    qevState.powerOnRequested = false;
    // Posted while no request is open, this error is kept for the client that asks next. The exit
    // code makes the message behind it failedErrorCode instead of failed.
    Msg_AppendFormatted("@&!*@*@(msg.config.bad)The file is damaged.");
    Zorad_MsgPostHook(MsgSeverity::Error, Msg_TakeList());
    Tell(client, EncodeZoradFrame(ZORAD_IS_UI, 0));
    Tell(client, powerOn);
    Zorad_ReportExitError(-7);
    EXPECT_THAT(Hear(client), ElementsAre("error 1 Bootstrap msg.config.bad "
                                          "msg.qev.poweron.failedErrorCode "
                                          "msg.zorad.waitForShutdown.fail"));
}

TEST_F(Server, ShowsTheUsersMessages) {
    const auto queue = [](int id) {
        Msg_AppendFormatted("@&!*@*@(msg.cause)There are two.");
        Msg_AppendFormatted("@&!*@*@(msg.question)Which?");
        Zorad_MessageQueue(VUIDialogType::Question, 1, Msg_TakeList(), Msg_YesNoButtons, id);
    };
    // Queued from another thread, the message is looked for after the loop has run; those queued
    // below on the main thread are there at once.
    std::thread(queue, 1).join();
    RunPasses();
    const std::vector<BootstrapFields::MessageEvent>& events = ZoradBootstrap_GetFields()->messages;
    ASSERT_EQ(events.size(), 1U);
    EXPECT_EQ(events[0].id, "msg.cause");
    EXPECT_EQ(events[0].text, "There are two.\nWhich?\n");
    EXPECT_EQ(events[0].msgList.messages.front().id, "msg.question");  // goes out as the last
    EXPECT_EQ(events[0].choices.cancelChoice, 1);
    EXPECT_EQ(events[0].choices.defaultChoice, 1);
    for (int id = 2; id <= 21; ++id) {
        queue(id);
    }
    Zorad_MessageRevoke(2);
    // Old events are dropped from the front, and an open one there stops that. Event 1 is
    // unanswered, so the revoked event 2 behind it stays as well.
    queue(22);
    EXPECT_EQ(events.size(), 22U);  // the oldest is still open

    // Two buttons allow the choices 0 and 1. Event 2 is revoked and still takes an answer, while a
    // second answer to 1 is refused.
    const struct {
        int id;
        int choice;
        const char* refusal;
    } kAnswers[] = {
        {1, 2, "msg.zorad.message.invalidChoice"},
        {1, -1, "msg.zorad.message.invalidChoice"},
        {1, 0, nullptr},
        {1, 0, "msg.zorad.message.alreadyAnswered"},
        {2, 0, nullptr},
        {99, 0, "msg.zorad.message.seqNotFound"},
    };
    for (const auto& answer : kAnswers) {
        EXPECT_EQ(ZoradBootstrapMessageReply(nullptr, answer.id, answer.choice),
                  answer.refusal == nullptr);
        // Takes the pending messages so that each answer is judged by its own. An accepted one
        // leaves an empty list, whose id is null like `refusal`.
        const MsgList messages = Msg_TakeList();
        EXPECT_STREQ(MsgList_GetMsgID(messages), answer.refusal) << answer.id;
    }
    queue(23);
    // Event 1 is answered and 2 revoked by now, so both go when 23 arrives: 22 - 2 + 1 = 21, with
    // 3 in front.
    EXPECT_EQ(events.front().seq, 3);
    EXPECT_EQ(events.size(), 21U);
    Zorad_MessageDismiss(3, static_cast<int>(MsgHintAnswer::NotShown));
    EXPECT_TRUE(events.front().revoked);
}

TEST_F(Server, TakesAnAnswerForWhichNobodyWaits) {
    std::unique_ptr<StandingQuestion> question;
    std::vector<unsigned> answers;
    const auto ask = [&] {
        Msg_AppendFormatted("@&!*@*@(msg.question)Which?");
        question = std::make_unique<StandingQuestion>(Msg_YesNoButtons, 0, Msg_TakeList(),
                                                      [&](unsigned answer) {
                                                          question.reset();
                                                          answers.push_back(answer);
                                                      });
    };
    const std::vector<BootstrapFields::MessageEvent>& events = ZoradBootstrap_GetFields()->messages;
    ask();
    // The answer is delivered within the call, without a pass of the loop, and the event isn't
    // marked as revoked although its question is destroyed.
    EXPECT_TRUE(ZoradBootstrapMessageReply(nullptr, events.back().seq, 1));
    EXPECT_THAT(answers, ElementsAre(1));
    EXPECT_FALSE(events.back().revoked);
    ask();
    // Giving up an unanswered question revokes its event and delivers no answer, so the list still
    // has the single 1.
    question.reset();
    EXPECT_TRUE(events.back().revoked);
    EXPECT_THAT(answers, ElementsAre(1));
}
