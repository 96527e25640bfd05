// A node process that takes part in the main session of this process, whose other end is here too:
//
//     viewer ══ main instance ── proxy server ══(socket)══ forwarder ── the node's program
//
// The node's program sends back whatever comes on its channels.
#include "lib/kbzlib/kbzProxy.h"

#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <set>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/kbzlib/kbzProxyMsg.h"
#include "lib/kbzlib/testing/kbzPeer.h"
#include "lib/kbzlib/testing/socketTransport.h"
#include "lib/thread/vthread.h"

namespace {

// Two processes are tested as one here: the test forks a child that joins as a node over a socket
// pair, while the parent holds both the viewer and the main peer, joined by a second pair.
// Channels are then opened from either side, and what the viewer sends must come back unchanged
// and in order. Callbacks store what they see in counters and records, and the test's main code
// polls until these show what it expects. The child's verdict travels as its exit status, and the
// parent tells it to finish by closing `done`. A separate test covers the length limit of names in
// proxy messages.
constexpr int32_t kSessionId = 7;
constexpr uint32_t kNodeId = 3;

// Generous, since each message passes many threads, which wait for a processor on a busy host.
bool RunUntil(auto condition, int seconds = 300) {
    // The condition is tested before the clock, so one that already holds needs no polling.
    // Nothing else in the test turns the poll loop, so whatever depends on it moves on during such
    // waits.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) {
            return false;
        }
        Poll_LoopTimeout(false, nullptr, PollClassMain, 5000);
    }
    return true;
}

// ---- The node --------------------------------------------------------------------------------

KbzIntf intf = {.length = sizeof intf};
// Written by the callbacks below and read by RunNode. Being set after the fork, they count for the
// node's process alone. `opens` leaves out failed opens, so that it can be compared with `closes`
// at the end.
std::atomic<int> opens, closes, sends, sendsDone, groupMessages;
std::atomic<KbzMsgChannel*> groupChannels[2];
std::atomic<void*> mainConnection;

// The buffer that was received is itself sent back, without a copy. It must therefore stay with
// this side until onSendComplete, which returns it with RecvComplete. When Send fails, onRecv
// returns it at once, since no completion is expected then.
constexpr KbzChannelEvents kEcho = {
    .onOpen = [](KbzChannel*, int32_t status, const void*, uint32_t,
                 void*) { opens += status == KBZ_SUCCESS; },
    .onClose = [](KbzChannel*, uint32_t, void*) { closes++; },
    .onSendComplete =
        [](KbzChannel* channel, int32_t, void* buffer, uint32_t, void*, void*, uint64_t) {
            sendsDone++;
            intf.RecvComplete(channel, buffer);
        },
    .onDelivered = nullptr,
    .onRecv =
        [](KbzChannel* channel, uint32_t, void* buffer, uint32_t length, void*) {
            // `sends` rises after Send has returned, so a quick completion can raise `sendsDone`
            // first. That is why the two are compared for equality at the end and not step by
            // step.
            if (intf.Send(channel, 0, 0, buffer, length, nullptr, nullptr) == KBZ_SUCCESS) {
                sends++;
            } else {
                intf.RecvComplete(channel, buffer);
            }
        },
};

// onConnect keeps the connection because RunNode can't open a channel of its own without it.
// Whatever name is offered, other than "node-refused", becomes an echo channel.
constexpr KbzListenerEvents kNodeListener = {
    .onConnect = [](const char*, KbzListener*, void* connection, uint32_t, int32_t,
                    void*) { mainConnection = connection; },
    .onPeerOpen =
        [](const char* name, KbzListener*, KbzOpenChan* request, uint32_t, int32_t, const void*,
           uint32_t, void*) {
            uint32_t id;
            if (std::string_view(name) == "node-refused") {
                intf.RejectChannel(request, 0, nullptr, 0);
            } else {
                // 13 is the length of the text without its final zero, and the viewer compares the
                // same 13 characters.
                intf.AcceptChannel(request, 0, &kEcho, "from the node", 13, nullptr, &id);
            }
        },
};

// A handle arrives through onOpen, in the place that was passed to OpenMsgChannel. A refusal
// leaves null there, so the wait for both handles would run into its time limit and fail the node.
constexpr KbzMsgChannelEvents kGroup = {
    .onRecv =
        [](KbzMsgChannel*, uint64_t, uint64_t, const void* data, uint32_t length, void*) {
            groupMessages += std::string_view(static_cast<const char*>(data), length) == "to all";
        },
    .onOpen =
        [](KbzMsgChannel* channel, uint32_t refused, uint64_t, void* place) {
            *static_cast<std::atomic<KbzMsgChannel*>*>(place) = refused == 0 ? channel : nullptr;
        },
};

// A test assertion in the child would not reach the parent's results. Returning 1 does, as the
// exit status that the parent expects to be 0.
#define CHECK_NODE(condition)                                         \
    if (!(condition)) {                                               \
        fprintf(stderr, "node: line %d: %s\n", __LINE__, #condition); \
        return 1;                                                     \
    }

// Ends when the test has closed its end of `done`.
int RunNode(int fd, int done) {
    VThread_Init("test");  // or the end of the library's thread would be that of the process
    SSL_Init(nullptr, nullptr, nullptr);
    PollDefault_Init();
    static constexpr KbzVersion kVersion = {2, 0};
    KbzSendCompleteFn sendComplete;
    KbzRecvCompleteFn recvComplete;
    CHECK_NODE(KBZPRXY_InitClient(&kVersion, &intf, &sendComplete, &recvComplete) == KBZ_SUCCESS);
    KbzListener* listener;
    // The listener is active before the hub is connected, so that it is there to hear of the
    // connection. "node*" covers the names that the viewer opens later, "node-echo" and
    // "node-refused".
    CHECK_NODE(intf.CreateListenerInstance(KBZ_ANY_SESSION, "node*", &kNodeListener, nullptr,
                                           &listener) == KBZ_SUCCESS);
    CHECK_NODE(intf.ActivateListener(listener) == KBZ_SUCCESS);
    SocketTransport transport(fd);
    KbzProxyHub* hub;
    // The node id and session id must be those that the parent gives to KBZPRXY_ConnectNode.
    // "seven" is a free text that stands for session 7, which the comparison further down relies
    // on.
    CHECK_NODE(KBZPRXY_ConnectHub({.nodeId = kNodeId,
                                   .hubPlatformSid = kSessionId,
                                   .kbzSessionId = kSessionId,
                                   .transport = transport.Get(),
                                   .serializedId = "seven"},
                                  &hub) == KBZ_SUCCESS);
    CHECK_NODE(RunUntil([] { return mainConnection != nullptr; }));
    uint32_t id;
    CHECK_NODE(intf.OpenChannel(listener, "node-own", mainConnection, &kEcho, 5, 0, 0, nullptr, 0,
                                nullptr, &id) == KBZ_SUCCESS);

    CHECK_NODE(intf.CompareSerializedIdToKbzSessionId(&kSessionId, "seven"));
    const KbzMsgChannelDesc desc = {.word = 9, .name = "news", .featureName = "feature"};
    // Two members of one group in the same process: the first sends, and the second shows that the
    // message arrives.
    for (auto& place : groupChannels) {
        CHECK_NODE(intf.OpenMsgChannel(&kSessionId, &kGroup, &place, desc) == KBZ_SUCCESS);
    }
    CHECK_NODE(RunUntil([] { return groupChannels[0] != nullptr && groupChannels[1] != nullptr; }));
    CHECK_NODE(intf.SendMsgChannel(groupChannels[0], kKbzMsgChannelEveryone, "to all", 6) ==
               KBZ_SUCCESS);
    CHECK_NODE(RunUntil([] { return groupMessages > 0; }));
    KbzMsgChannelInfo info;
    CHECK_NODE(intf.GetMsgChannelInfo(&kSessionId, 2, &info) == KBZ_SUCCESS);
    CHECK_NODE(std::string_view(info.desc.name) == "news" && info.nodeId == kNodeId);
    // The second close has to fail, as the handle is no longer valid after the first. The other
    // group channel is left open for KBZPRXY_UninitClient.
    CHECK_NODE(intf.CloseMsgChannel(groupChannels[0]) == KBZ_SUCCESS);
    CHECK_NODE(intf.CloseMsgChannel(groupChannels[0]) == KBZ_FAILURE);

    // recv gives 0 at the end of the stream, and -1 while the parent still holds its end open. Not
    // blocking matters, because the poll loop has to keep turning for the echoes meanwhile.
    CHECK_NODE(RunUntil([&] {
        char byte;
        return recv(done, &byte, 1, MSG_DONTWAIT) == 0;
    }));
    // Waits for the close of the echo channel and for the return of the borrowed buffers before
    // the library is shut down.
    CHECK_NODE(RunUntil([] { return closes != 0 && sends == sendsDone; }));
    CHECK_NODE(closes == 1);         // only once both ends of the channel were closed
    CHECK_NODE(groupMessages == 1);  // not to the sender
    // "node-own" is still open at this point. Shutting down must close it, and its onClose must
    // have run by the time the call returns, or the counts below would differ.
    CHECK_NODE(KBZPRXY_UninitClient() == KBZ_SUCCESS);
    CHECK_NODE(closes == opens);
    return 0;
}

// ---- This side -------------------------------------------------------------------------------

struct Echoed {
    // Its address goes along as the client pointer of a channel, so it has to outlive that
    // channel's callbacks. -1 means that nothing was heard yet, which lets a wait for `>= 0` end
    // on success and on refusal alike.
    KbzChannel* handle = nullptr;
    int status = -1;
    std::string openData;
    std::vector<std::string> back;
    int closeReason = -1;
};
constexpr KbzChannelEvents kViewerEvents = {
    .onOpen =
        [](KbzChannel* channel, int32_t status, const void* data, uint32_t length, void* me) {
            auto* const echoed = static_cast<Echoed*>(me);
            echoed->handle = channel;
            echoed->status = status;
            echoed->openData.assign(static_cast<const char*>(data), length);
        },
    .onClose = [](KbzChannel*, uint32_t reason,
                  void* me) { static_cast<Echoed*>(me)->closeReason = static_cast<int>(reason); },
    .onSendComplete = nullptr,
    .onDelivered = nullptr,
    .onRecv =
        [](KbzChannel* channel, uint32_t, void* buffer, uint32_t length, void* me) {
            // The bytes are copied first, since RecvComplete gives the buffer back.
            static_cast<Echoed*>(me)->back.emplace_back(static_cast<char*>(buffer), length);
            KBZLIB_RecvComplete(channel, buffer);
        },
};

TEST(KbzProxy, NodeTakesPartInTheMainSession) {
    int node[2];
    int done[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, node));
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, done));
    // The fork comes before the libraries start in either process. A child gets just the thread
    // that forked, so threads started earlier would be missing in it, and locks they held would
    // stay locked.
    const pid_t child = fork();
    if (child == 0) {
        // Without this the child's own copy of done[0] would keep that stream open, and it would
        // never see the parent close it.
        close(node[0]);
        close(done[0]);
        // _exit skips the exit handlers and the unflushed output that the child inherited from the
        // test program.
        _exit(RunNode(node[1], done[1]));
    }
    close(node[1]);
    close(done[1]);

    VThread_Init("test");  // or the end of the library's thread would be that of the process
    SSL_Init(nullptr, nullptr, nullptr);
    PollDefault_Init();
    {
        // The inner block makes sure that the peers are destroyed before Poll_Exit.
        KbzPeer viewer("viewer", 0);
        KbzPeer mainPeer("main", KBZ_TRANSPORT_BE_AGENT_SIDE, KBZ_INIT_MAIN);
        int fds[2];
        ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, fds));
        viewer.AddFd(fds[0]);
        mainPeer.AddFd(fds[1]);
        viewer.Start();
        mainPeer.Start();

        static constexpr KbzVersion kVersion = {1, 1};
        KbzIntf mainIntf = {.length = sizeof mainIntf};
        ASSERT_EQ(KBZ_SUCCESS, KBZLIB_GetIntf(0, &kVersion, &mainIntf));
        KbzSendCompleteFn sendComplete;
        KbzRecvCompleteFn recvComplete;
        ASSERT_EQ(KBZ_SUCCESS, KBZPRXY_InitServer(&mainIntf, &sendComplete, &recvComplete));
        // One server at a time: a second start has to fail while the first is running.
        EXPECT_EQ(KBZ_FAILURE, KBZPRXY_InitServer(&mainIntf, &sendComplete, &recvComplete));
        SocketTransport socket(node[0]);
        KbzTransport transport = socket.Get();
        KbzProxyNode* handle;
        ASSERT_EQ(KBZ_SUCCESS, KBZPRXY_ConnectNode(kNodeId, kSessionId, &transport, &handle));

        // The node's own channel comes to the viewer, whose listener takes what begins with "test".
        KbzListener* listener;
        // Static, because a lambda without captures is needed for the function pointer, and `me`
        // is already taken by the record.
        static int nodeOwn = 0;
        const KbzListenerEvents events = {.onPeerOpen = [](const char* name, KbzListener*,
                                                           KbzOpenChan* request, uint32_t, int32_t,
                                                           const void*, uint32_t, void* me) {
            uint32_t id;
            nodeOwn += std::string_view(name) == "node-own";
            KBZLIB_AcceptChannel(request, 0, &kViewerEvents, nullptr, 0, me, &id);
        }};
        Echoed own;
        ASSERT_EQ(KBZ_SUCCESS, KBZLIB_CreateListenerInstance(viewer.instance, 0, KBZ_ANY_SESSION,
                                                             "node*", &events, &own, &listener));
        ASSERT_EQ(KBZ_SUCCESS, KBZLIB_ActivateListener(listener));
        ASSERT_TRUE(RunUntil([&] { return own.status == KBZ_SUCCESS; }));
        EXPECT_EQ(1, nodeOwn);

        // And the viewer's channels to the node.
        Echoed echoed;
        Echoed refused;
        uint32_t id;
        ASSERT_EQ(KBZ_SUCCESS,
                  KBZLIB_OpenChannel(listener, "node-echo", viewer.connection, &kViewerEvents, 20,
                                     0, 0, "hello", 5, &echoed, &id));
        ASSERT_EQ(KBZ_SUCCESS,
                  KBZLIB_OpenChannel(listener, "node-refused", viewer.connection, &kViewerEvents,
                                     20, 0, 0, nullptr, 0, &refused, &id));
        ASSERT_TRUE(RunUntil([&] { return echoed.status >= 0 && refused.status >= 0; }));
        EXPECT_EQ(KBZ_SUCCESS, echoed.status);
        EXPECT_EQ("from the node", echoed.openData);
        EXPECT_NE(KBZ_SUCCESS, refused.status);
        std::vector<std::string> sent;
        // Lengths run from 1 to 1 + 199 * 97 = 19304 bytes, and each message is filled with its
        // own number, so a lost, swapped or mixed message shows up. The list is complete before
        // the first send, so no buffer moves while it is in use.
        for (int i = 0; i < 200; i++) {
            sent.push_back(std::string(static_cast<size_t>(1 + i * 97), static_cast<char>(i)));
        }
        for (std::string& message : sent) {
            ASSERT_EQ(KBZ_SUCCESS,
                      KBZLIB_Send(echoed.handle, 0, 0, message.data(),
                                  static_cast<uint32_t>(message.size()), nullptr, nullptr));
        }
        EXPECT_TRUE(RunUntil([&] { return echoed.back.size() == sent.size(); }));
        EXPECT_TRUE(echoed.back == sent);
        EXPECT_EQ(KBZ_SUCCESS, KBZLIB_CloseChannel(echoed.handle, KBZ_CHANNEL_CLOSE_NORMAL));
        EXPECT_TRUE(RunUntil([&] { return echoed.closeReason >= 0; }));
        // A condition that never holds makes a pause of a second during which the poll loop still
        // runs.
        RunUntil([] { return false; }, 1);  // the node hears of it

        close(done[0]);
        int status;
        // WNOHANG lets the poll loop run on while the node shuts down, which may still need this
        // side.
        EXPECT_TRUE(RunUntil([&] { return waitpid(child, &status, WNOHANG) == child; }));
        EXPECT_EQ(0, status);
        EXPECT_EQ(KBZ_SUCCESS, KBZPRXY_UninitServer());
        // `own` is destroyed before `viewer`, so its channel must be closed before the block ends.
        EXPECT_TRUE(RunUntil([&] { return own.closeReason >= 0; }));
    }
    Poll_Exit();
}

TEST(KbzProxyMsg, TakesNamesOfChannelsOnly) {
    // An empty name has to pass as well. The checks below put the tested name first and then
    // second in a pair, beside a valid one, so that neither place can go unchecked.
    for (const size_t length : {0u, 255u, 256u}) {
        SCOPED_TRACE(length);
        const std::string name(length, 'n');
        const bool ok = length <= KBZ_MAX_CHANNEL_NAME;
        EXPECT_EQ(ok, KbzProxyParseName(KbzProxyBuildName(name)).has_value());
        EXPECT_EQ(ok, KbzProxyParseNames(KbzProxyBuildNames(name, "b")).has_value());
        EXPECT_EQ(ok, KbzProxyParseNames(KbzProxyBuildNames("a", name)).has_value());
        EXPECT_EQ(ok, KbzProxyParseChannelRef(
                          KbzProxyBuildChannelRef({.listenerName = name, .channelName = "b"}))
                          .has_value());
    }
}

}  // namespace
