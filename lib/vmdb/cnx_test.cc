/*
 * Exercises the connection protocol of the vmdb database over local socket pairs. The lowest tests
 * feed VmdbPipeBuf raw bytes. The Publisher tests play the peer by hand: they frame tokens, send
 * them through a socket, turn the poll loop and compare the tokens that come back, while a context
 * on the same database makes changes and checks the results. The Subscriber tests put a real
 * subscriber at the other end, with a second database on the main thread and the publisher served
 * by a thread of its own. Both fixtures share one schema, whose mix of rights and value types
 * decides what a peer can see and commit.
 */
#include "lib/vmdb/cnx.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

#include <random>
#include <thread>

#include "lib/log/capturedLog.h"
#include "lib/misc/descriptor.h"
#include "lib/vmdb/cmdAuth.h"
#include "lib/vmdb/cnxInt.h"
#include "lib/vmdb/pipeBuf.h"
#include "lib/vmdbcnx/pipeStreams.h"

namespace {

using enum VmdbType;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Texts = std::vector<std::string>;

constexpr char kNL[] = "\n";

// Builds the bytes by hand, so that the tests don't depend on VmdbPipeBuf for what they send. Each
// token is its length, a space and its bytes, and a zero byte ends the message: {"A", "BC"}
// becomes "1 A2 BC" and a zero. Token contents aren't checked, so broken sections can be framed
// too.
std::string Message(const Texts& tokens) {
    std::string bytes;
    for (const std::string& token : tokens) {
        bytes += VmdbUtil_FormatIndex(token.size()) + " " + token;
    }
    return bytes + '\0';
}

// The publisher answers a greeting with the same tokens and a status, so this serves both as
// request and as expected answer.
const Texts kHello = {"VERSION", kNL, "1", "2", kNL, kNL};

// Takes the left side by value and appends to that copy, so shared constants such as kHello stay
// as they are.
Texts operator+(Texts a, const Texts& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

Texts Status(int status) { return {"STATUS", std::to_string(status), kNL, kNL}; }

// Paths are appended to the root as they are, so it must end with a slash. The ASSERT leaves only
// this function; the caller goes on after a failure.
void DeclareNodes(VmdbDb* db, const std::string& root) {
    // Parents come before their children, and the empty path declares the root itself. The third
    // field is a default value, which a reader gets while nothing has been set.
    const std::pair<const char*, VmdbSchemaInfo> nodes[] = {
        {"", {}},
        {"str/", {VMDB_PEER_ALL, Str, "x"}},
        {"int/", {VMDB_PEER_ALL, Int, "0"}},
        {"state/", {VMDB_PEER_READ, Str}},
        {"hidden/", {0, Str}},
        {"list/", {}},
        {"list/#/", {VMDB_PEER_ALL}},
        {"list/#/v/", {VMDB_PEER_ALL, Str}},
        {"list/#/state/", {VMDB_PEER_READ, Str}},
        {"cmd/", {}},
        {"cmd/##/", {VMDB_PEER_ALL}},
        {"cmd/##/op/", {VMDB_PEER_ALL, Str}},
        {"cmd/##/status/", {VMDB_PEER_READ, Str}},
    };
    for (const auto& [path, info] : nodes) {
        ASSERT_EQ(VmdbAddSchema(db, root + path, info), 0) << path;
    }
}

// A publisher on the main class.
class Publisher : public testing::Test {
  protected:
    // The buffer lives as long as the client, so a message that has come only in part waits there
    // for the next Read. Being behind a pointer, it can also be filled through a const Client.
    struct Client {
        Descriptor socket;
        std::string path;  // of the connection
        std::unique_ptr<VmdbPipeBuf> received = std::make_unique<VmdbPipeBuf>();
    };

    void SetUp() override {
        DeclareNodes(db_.get(), "/t/");
        ASSERT_EQ(Vmdb_AllocCtx(db_.get(), std::nullopt, &ctx_), 0);
    }
    void TearDown() override { EXPECT_EQ(VmdbDbRemoveCnx(db_.get()), 0); }

    // Keeps one end for the test and hands the other to the publisher. Both ends are non-blocking,
    // because test and publisher share this thread and neither could wait for the other. The user
    // "U:me" is the one that the policy test looks for.
    Client Connect() {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
        Client client{Descriptor(ends[0]), ""};
        EXPECT_EQ(VmdbAddConnectionOnPipe(db_.get(), VmdbCnxType::Publisher,
                                          VmdbPipeStreams_Create(ends[1]), poll_, "U:me", 0,
                                          &client.path),
                  0);
        return client;
    }
    // Makes several passes because handling one event can leave work for the next pass. The zero
    // timeout means that an idle loop returns at once.
    static void Run() {
        for (int pass = 0; pass < 5; pass++) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        }
    }
    // Expects the socket to take everything in one call, so it suits only input that fits in the
    // socket's buffer. MSG_NOSIGNAL turns a write to a closed peer into an error instead of a
    // signal that would end the process.
    static void Send(const Client& client, const std::string& bytes) {
        EXPECT_EQ(send(client.socket.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL),
                  std::ssize(bytes));
    }
    static Texts Received(const Client& client) {
        Run();
        return Read(client);
    }
    // All tokens that have come, and "CLOSED" at the end of the stream.
    static Texts Read(const Client& client) {
        VmdbPipeBuf& buffer = *client.received;
        Texts tokens;
        char bytes[65536];
        ssize_t count;
        // The loop ends with 0 when the peer has closed and with -1 when nothing is waiting on the
        // non-blocking socket. Only the first of these counts as "CLOSED" below.
        while ((count = recv(client.socket.Get(), bytes, sizeof bytes, 0)) > 0) {
            EXPECT_EQ(buffer.AddReceived({bytes, static_cast<size_t>(count)}), 0);
        }
        while (buffer.IsReadable()) {
            // Accepts positive results as well, since ReadStr returns VMDB_FALSE with the last
            // token that can be read for now.
            EXPECT_GE(buffer.ReadStr(&tokens.emplace_back(), SIZE_MAX), 0);
        }
        if (count == 0) {
            tokens.push_back("CLOSED");
        }
        return tokens;
    }
    Texts Ask(const Client& client, const Texts& tokens) {
        Send(client, Message(tokens));
        return Received(client);
    }
    // Lets positive results pass, so a declared node without a value reads as an empty string.
    std::string Get(const std::string& path) {
        std::string value;
        EXPECT_GE(Vmdb_Get(ctx_.get(), path, &value), 0) << path;
        return value;
    }

    // Members are destroyed in reverse order, so the context goes before the database that it was
    // allocated from.
    const std::unique_ptr<VmdbDb> db_ = Vmdb_AllocDb();
    const std::shared_ptr<VmdbOnPoll> poll_ = VmdbOnPoll_CreateDefault();
    std::unique_ptr<VmdbCtx> ctx_;
};

TEST(VmdbPipeBuf, FramesTokens) {
    VmdbPipeBuf out;
    EXPECT_EQ(out.WriteStr("A"), 0);
    EXPECT_EQ(out.WriteStr("BC"), 0);
    EXPECT_EQ(out.WriteStr(""), 0);
    out.EndMessage();
    // The length is given because the text holds a zero byte: 3 bytes for "1 A", 4 for "2 BC", 2
    // for the empty token and 1 for the end make 10.
    EXPECT_EQ(out.Pending(), std::string_view("1 A2 BC0 \0", 10));

    std::string text;
    VmdbPipeBuf in;
    EXPECT_EQ(in.ReadStr(&text, 9), VMDB_PIPE_WOULD_BLOCK);
    // Hands over all but the final zero byte. Every token is there, yet nothing is readable until
    // the message is complete.
    EXPECT_EQ(in.AddReceived(out.Pending().substr(0, 9)), 0);
    EXPECT_FALSE(in.IsReadable());
    // The escape takes three octal digits, so these are five bytes: the zero that ends the first
    // message, then "1 X" and its own zero.
    EXPECT_EQ(in.AddReceived(std::string_view("\0001 X\0", 5)), 0);
    EXPECT_EQ(in.ReadStr(&text, 1), 0);
    // A token longer than the limit is refused but not consumed; the next call gets the same "BC"
    // with a limit of 2.
    EXPECT_EQ(in.ReadStr(&text, 1), VMDB_BUFFER_TOO_SMALL);
    EXPECT_EQ(in.ReadStr(&text, 2), 0);
    EXPECT_EQ(text, "BC");
    EXPECT_EQ(in.ReadStr(&text, 0), 0);  // the next message is complete
    EXPECT_EQ(in.ReadStr(&text, 1), VMDB_FALSE);
    EXPECT_EQ(text, "X");

    // In turn: no token at all, no length, an empty length, no space, a length beyond the message,
    // a sign, sixteen and seventeen digits of f, and a base prefix. Sixteen f's read as
    // hexadecimal are the largest 64-bit number, where adding an offset would wrap, and one more
    // digit no longer fits. AddReceived takes them all; the error comes with the read.
    for (const char* bad : {"", "A", " A", "1A", "2 A", "-1 A", "ffffffffffffffff A",
                            "fffffffffffffffff A", "0x1 A"}) {
        VmdbPipeBuf broken;
        EXPECT_EQ(broken.AddReceived(std::string(bad) + '\0'), 0);
        EXPECT_EQ(broken.ReadStr(&text, SIZE_MAX), VMDB_PIPE_READ_FAILED) << bad;
    }
}

TEST(VmdbPipeBuf, TakesNoEndlessMessage) {
    VmdbPipeBuf buffer;
    // The limit itself is still allowed. One more byte without an end of message is refused, so a
    // peer can't make the buffer grow for ever.
    EXPECT_EQ(buffer.AddReceived(std::string(kVmdbMaxMessageBytes, 'a')), VMDB_SUCCESS);
    EXPECT_EQ(buffer.AddReceived("a"), VMDB_NO_MEMORY);
}

TEST_F(Publisher, AnswersEachSection) {
    // Brings the node to version 1. The "stale" row sends version 1 again and is refused, while
    // the rows that are to fail for another reason send version 2.
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/str", "1"), 0);
    const std::string longName(200, 'n');
    // A tuple is an action, the number of characters kept from the previous path, the rest of the
    // path, a version and a value. Rows share the database and so depend on their order: "set"
    // brings int/ to version 1, which is why "wrong type" sends 2. Keeping 5 characters of "str/"
    // is one too many, and keeping 4 with an empty rest names the same path again. The path with
    // longName has 249 characters even before the connection's number is put into its ## key.
    const struct {
        const char* name;
        Texts sent, answer;
    } cases[] = {
        {"greeting", kHello, kHello + Status(0)},
        {"other version",
         {"VERSION", kNL, "1", "3", kNL, kNL},
         kHello + Status(-28) + Texts{"CLOSED"}},
        {"unknown section", {"HELLO", kNL, kNL}, {"CLOSED"}},
        {"section of publishers", {"PUBLISH", kNL, kNL}, {"CLOSED"}},
        {"schema for a publisher", {"SCHEMA", "/t/", kNL, kNL}, {"CLOSED"}},
        {"cut short", {"TUPLES", "/t/", kNL, "1"}, {"CLOSED"}},
        {"wildcard mount", {"SUBSCRIBE", kNL, "/t/list/#/", kNL, kNL}, Status(-16)},
        {"undeclared mount", {"SUBSCRIBE", kNL, "/t/str/", kNL, "/no/", kNL, kNL}, Status(-2)},
        {"set", {"TUPLES", "/t", kNL, "1", "0", "int/", "1", "5", kNL, kNL}, Status(0)},
        {"stale", {"TUPLES", "/t", kNL, "1", "0", "str/", "1", "5", kNL, kNL}, Status(-20)},
        {"read-only", {"TUPLES", "/t", kNL, "1", "0", "state/", "1", "5", kNL, kNL}, Status(-37)},
        {"wrong type", {"TUPLES", "/t", kNL, "1", "0", "int/", "2", "x", kNL, kNL}, Status(-11)},
        {"unknown action",
         {"TUPLES", "/t", kNL, "3", "0", "str/", "2", "5", kNL, kNL},
         Status(-29)},
        {"prefix beyond the last path",
         {"TUPLES", "/t", kNL, "1", "0", "str/", "2", "5", kNL, "1", "5", "/", "1", "5", kNL, kNL},
         Status(-29)},
        {"the same path twice",
         {"TUPLES", "/t", kNL, "1", "0", "str/", "2", "5", kNL, "2", "4", "", "2", "", kNL, kNL},
         Status(-29)},
        {"above the root",
         {"TUPLES", "/t", kNL, "1", "0", "../../x", "1", "5", kNL, kNL},
         Status(-16)},
        {"a wildcard's value",
         {"TUPLES", "/t", kNL, "1", "0", "cmd/##/op/", "1", "5", kNL, kNL},
         Status(-16)},
        {"no room for the prefix",
         {"TUPLES", "/t", kNL, "1", "0", "cmd/##" + longName + "/" + std::string(42, 'm'), "1", "5",
          kNL, kNL},
         Status(-16)},
        {"unmount what isn't mounted", {"END", kNL, "/t/", kNL, kNL}, {}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const Client client = Connect();
        EXPECT_EQ(Ask(client, row.sent), row.answer);
        Run();
        // A section refused with a status leaves the connection in place; only "CLOSED" takes its
        // node away. The test for an empty answer must come first, as back() needs an element.
        EXPECT_EQ(Vmdb_IsSet(ctx_.get(), client.path),
                  !row.answer.empty() && row.answer.back() == "CLOSED" ? VMDB_FALSE : VMDB_SUCCESS);
    }
    // Two of the refused sections began with a valid tuple that set this node to "5". The old
    // value shows that a section is applied whole or not at all.
    EXPECT_EQ(Get("/t/str"), "1");
}

TEST_F(Publisher, PublishesWhatThePeerMaySee) {
    // Only the first two may reach the peer: hidden grants peers no rights, and the command
    // element doesn't belong to this connection.
    for (const char* path : {"str", "state", "hidden", "cmd/##9/op"}) {
        EXPECT_EQ(Vmdb_Set(ctx_.get(), std::string("/t/") + path, "1"), 0);
    }
    const Client client = Connect();
    const Texts answer = Ask(client, {"SUBSCRIBE", kNL, "/t/", kNL, kNL});
    const auto tuples = std::ranges::find(answer, "TUPLES");
    // The first 14 tokens cover the section's name, the mount and the entry of the root node; the
    // entries of the other nodes aren't compared.
    EXPECT_THAT(
        Texts(answer.begin(), answer.begin() + 14),
        ElementsAre("SCHEMA", "/t/", kNL, "0", "0", "", "1", "0", "", "", "", "", "0", kNL));
    // The second path is sent as 2 and "r/": the first two characters of "state/" followed by "r/"
    // give "str/".
    EXPECT_THAT(Texts(tuples, answer.end()),
                ElementsAre("TUPLES", "/t/", kNL, "1", "0", "state/", "1", "1", kNL, "1", "2", "r/",
                            "1", "1", kNL, kNL, "PUBLISH", kNL, kNL));
    EXPECT_EQ(Get(client.path + "type/pub/mountState/val/path/#1/local"), "/t/");

    // Unsetting counts as a change of its own, so the removal goes out with version 2 and an empty
    // value. The change to hidden made next to it must leave no trace.
    EXPECT_EQ(Vmdb_Unset(ctx_.get(), "/t/str"), 0);
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/hidden", "2"), 0);
    EXPECT_THAT(Received(client),
                ElementsAre("TUPLES", "/t/", kNL, "2", "0", "str/", "2", "", kNL, kNL));

    // A node declared after the subscription has to be described before its first value, so SCHEMA
    // must precede TUPLES in the answer.
    EXPECT_EQ(VmdbAddSchema(db_.get(), "/t/new/", {VMDB_PEER_ALL, Str}), 0);
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/new", "1"), 0);
    EXPECT_THAT(Received(client),
                ElementsAre("SCHEMA", "/t/", kNL, "0", "0", "new/", "7", "1", "", "", "", "", "0",
                            kNL, kNL, "TUPLES", "/t/", kNL, "1", "0", "new/", "1", "1", kNL, kNL));

    // The mount was requested as "/t/", and the path without its last slash ends it too. No status
    // follows, so the silence after the next change is the proof.
    EXPECT_THAT(Ask(client, {"END", kNL, "/t", kNL, kNL}), ElementsAre());
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/str", "2"), 0);
    EXPECT_THAT(Received(client), ElementsAre());
}

TEST_F(Publisher, AsksThePolicyAboutThePeersUser) {
    // Refuses "U:me" everything but one node and counts the refusals that are marked to be
    // reported.
    struct OnlyState : VmdbSecPolicy {
        VmdbError CheckAccess(const std::optional<std::string>& user, std::string_view path,
                              VmdbAction, VmdbDenial denial) override {
            // An empty optional differs from any string, so the test's own context, which has no
            // user, is let through.
            const bool allowed = user != "U:me" || path == "/t/state/";
            reports += !allowed && denial == VmdbDenial::Reported;
            return allowed ? VMDB_SUCCESS : VMDB_NO_PERMISSION;
        }
        int reports = 0;
    };
    const auto policy = std::make_shared<OnlyState>();
    Vmdb_SetSecPolicy(db_.get(), policy);
    for (const char* path : {"/t/str", "/t/state", "/t/int"}) {
        EXPECT_EQ(Vmdb_Set(ctx_.get(), path, "1"), 0);
    }
    const Client client = Connect();
    const Texts answer = Ask(client, {"SUBSCRIBE", kNL, "/t/", kNL, kNL});
    EXPECT_THAT(Texts(std::ranges::find(answer, "TUPLES"), answer.end()),
                ElementsAre("TUPLES", "/t/", kNL, "1", "0", "state/", "1", "1", kNL, kNL, "PUBLISH",
                            kNL, kNL));
    EXPECT_EQ(policy->reports, 1) << "for all that is withheld";
    // The node is at version 1, so version 2 is the right one to send and only the policy can be
    // the reason for the refusal. It adds the second report.
    EXPECT_EQ(Ask(client, {"TUPLES", "/t/", kNL, "1", "0", "int/", "2", "1", kNL, kNL}),
              Status(-37));
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/str", "2"), 0);
    EXPECT_THAT(Received(client), ElementsAre());
    // One report for the subscription and one for the refused commit. The change to str that was
    // withheld just now added none, or every change would be reported again.
    EXPECT_EQ(policy->reports, 2);
}

TEST_F(Publisher, KeepsTheCommandsOfItsPeersApart) {
    const Client one = Connect();
    const Client two = Connect();
    // Goes through pointers, because a Client holds a unique_ptr and can't be copied into the
    // list.
    for (const Client* client : {&one, &two}) {
        Ask(*client, {"SUBSCRIBE", kNL, "/t/cmd/", kNL, kNL});
    }
    const Texts command = {"TUPLES", "/t/cmd/", kNL, "1", "0", "##7/op/", "1", "go", kNL, kNL};
    EXPECT_EQ(Ask(one, command), Status(0));
    EXPECT_THAT(Received(two), ElementsAre());

    std::string element = "/t/cmd/##";
    ASSERT_EQ(Vmdb_GetNextSibling(ctx_.get(), element, &element), 0);
    // The publisher stores the peer's ##7 under a key that begins with the connection's number,
    // such as ##1_7 for connection #1, so equal keys of two peers don't collide. Taking one
    // character assumes a number below 10.
    EXPECT_EQ("/" + element, "/t/cmd/##" + one.path.substr(one.path.find('#') + 1, 1) + "_7/");
    EXPECT_EQ(Vmdb_Set(ctx_.get(), element + "status", "done"), 0);
    // On the way back the connection's number is taken off again, and the peer sees the key that
    // it chose.
    EXPECT_THAT(Received(one), ElementsAre("TUPLES", "/t/cmd/", kNL, "1", "0", "##7/status/", "1",
                                           "done", kNL, kNL));
    EXPECT_THAT(Received(two), ElementsAre());

    VmdbCmdAuthInfo info;
    EXPECT_EQ(Vmdb_SetCmdTag(ctx_.get(), element, "ui"), 0);
    EXPECT_EQ(Get(one.path + "tag"), "ui");
    EXPECT_EQ(Vmdb_SetCmdAuthInfo(ctx_.get(), element, "U:other"), 0);
    // The path comes without a leading slash, so "t/cmd/##" is 8 characters and the rest is the
    // bare key, such as "1_7/".
    EXPECT_EQ(Vmdb_GetCmdAuthInfo(ctx_.get(), "/db/info/cmd/##" + element.substr(8), &info), 0);
    EXPECT_EQ(info.identity, "U:other");
}

TEST_F(Publisher, RemovesAnElementOnlyWithAllItsRights) {
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/list/#1/v", "1"), 0);
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/list/#2/state", "1"), 0);
    const Client client = Connect();
    // Removing an element takes write access to what is in it. #1 holds only v, which peers may
    // write; #2 holds state, which they may only read, so its removal is refused and its one tuple
    // is what the count below finds.
    for (const auto& [element, status] : {std::pair("#1/", 0), {"#2/", -37}}) {
        EXPECT_EQ(Ask(client, {"TUPLES", "/t/list/", kNL, "2", "0", element, "1", "", kNL, kNL}),
                  Status(status));
    }
    EXPECT_EQ(VmdbDb_Count(db_.get(), "/t/list/", VmdbTree::Tuples), 1);
}

// A peer needn't know all the values in the element that it removes.
TEST_F(Publisher, TellsTheOthersWhatWentWithAnElement) {
    const Client one = Connect();
    const Client two = Connect();
    Ask(two, {"SUBSCRIBE", kNL, "/t/list/#5/", kNL, kNL});
    // Both sections go out in one write, so they are handled before the other peer is told
    // anything. It therefore hears only of the removals and never of the value "a". The second
    // section names just the element; the publisher adds v/ by itself, with version 2.
    Send(one, Message({"TUPLES", "/t/", kNL, "1", "0", "list/#5/v", "1", "a", kNL, kNL}) +
                  Message({"TUPLES", "/t/", kNL, "2", "0", "list/#5/", "1", "", kNL, kNL}));
    EXPECT_THAT(Received(two), ElementsAre("TUPLES", "/t/list/#5/", kNL, "2", "0", "", "1", "", kNL,
                                           "2", "0", "v/", "2", "", kNL, kNL));
}

TEST_F(Publisher, ClosesWithThePeerAndOnRequest) {
    std::string lost;
    Vmdb_SetCtxParam(ctx_.get(), {.clientData = &lost});
    ASSERT_EQ(Vmdb_SetCtxPoll(ctx_.get(), poll_), 0);
    Client client = Connect();
    // The error is caught by a callback because the connection's node is gone by the time Run
    // returns, and lastError could no longer be read.
    ASSERT_EQ(Vmdb_RegisterCallback(ctx_.get(), client.path + "lastError", VMDB_CB_UPDATES,
                                    [](void* text, std::span<const VmdbUpdate> updates) {
                                        *static_cast<std::string*>(text) = *updates[0].value;
                                    }),
              0);
    client.socket.Reset();
    Run();
    EXPECT_EQ(lost, "-32");
    EXPECT_EQ(Vmdb_IsSet(ctx_.get(), client.path), VMDB_FALSE);

    const Client second = Connect();
    EXPECT_EQ(VmdbDbFlushCnx(db_.get(), second.path), 0);
    EXPECT_EQ(VmdbDbFlushCnx(db_.get(), client.path), VMDB_FALSE);
    // Unsetting the connection's node is the request to close it; the peer then sees the end of
    // the stream.
    EXPECT_EQ(Vmdb_Unset(ctx_.get(), second.path), 0);
    EXPECT_THAT(Received(second), ElementsAre("CLOSED"));
}

TEST_F(Publisher, TakesAllThatHasBeenSentAndNoMore) {
    const Client client = Connect();
    Ask(client, kHello);
    const Texts commit = {"TUPLES", "/t", kNL, "1", "0", "str/", "1", "sent", kNL, kNL};
    Texts answers;
    for (int i = 0; i < 200; i++) {  // more than one run takes
        Send(client, Message(i == 0 ? commit : kHello));
        answers = answers + (i == 0 ? Status(0) : kHello + Status(0));
    }
    // Takes what is still in the socket without a turn of the poll loop, then ends reading. The
    // commit is in effect at once and further sends fail with EPIPE, while the answers can still
    // be written.
    VmdbDbEndReading(db_.get());
    EXPECT_EQ(Get("/t/str"), "sent");
    EXPECT_EQ(send(client.socket.Get(), "x", 1, MSG_NOSIGNAL), -1);
    EXPECT_EQ(errno, EPIPE);
    EXPECT_EQ(Received(client), answers) << "and the connection is open";
}

TEST_F(Publisher, ClosesWhereOneMessageWouldHoldUpTheOthers) {
    constexpr size_t kLines = 50'001;
    Texts tokens = {"END", kNL};
    for (size_t line = 0; line < kLines; line++) {
        // Each round adds 8 bytes, "3 /t/" and a line feed with its length, so the message comes
        // to about 400,000 bytes.
        tokens.insert(tokens.end(), {"/t/", kNL});
    }
    tokens.push_back(kNL);
    const Client flooding = Connect();
    const std::string message = Message(tokens);
    for (size_t sent = 0; sent < message.size();) {
        const ssize_t count =
            send(flooding.socket.Get(), message.data() + sent, message.size() - sent, MSG_NOSIGNAL);
        // A full socket is no failure: nothing is added to sent, and Run makes room for the next
        // try. Any other error ends the test, so the connection has to stay open until the last
        // byte has been taken.
        ASSERT_TRUE(count > 0 || errno == EAGAIN);
        sent += std::max<ssize_t>(0, count);
        Run();
    }
    EXPECT_THAT(Received(flooding), ElementsAre("CLOSED"));
    EXPECT_THAT(Ask(Connect(), kHello), testing::Not(testing::IsEmpty()));
}

// A peer that floods, or that doesn't read what it asked for, costs the others nothing but time.
TEST_F(Publisher, GoesOnBesideAPeerThatDoesNotRead) {
    const Client stuck = Connect();
    const Client other = Connect();
    Ask(other, {"SUBSCRIBE", kNL, "/t/str/", kNL, kNL});
    Ask(stuck, {"SUBSCRIBE", kNL, "/t/", kNL, kNL});
    std::string flood;
    for (int count = 0; count < 1000; count++) {
        flood += Message(kHello);
    }
    // A greeting is 25 bytes, so the flood is 25,000 bytes and goes out in one call. Its answers
    // aren't read until the rounds below are over.
    Send(stuck, flood);
    for (int round = 1; round <= 50; round++) {
        EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/str", std::string(100'000, 'a')), 0);
        // Ten tokens are exactly one update: the name, the mount and a line feed, five for the
        // tuple and two line feeds. More or fewer would mean that the other peer's updates were
        // delayed or run together.
        EXPECT_EQ(Received(other).size(), 10) << round;
    }
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/str", "last"), 0);
    int greetings = 0;
    bool hasLast = false;
    // The slow peer must get every answer to its greetings, but of the changes only the last value
    // is asked for. The bound on the rounds turns a stall into a failure instead of a hang.
    for (int round = 0; round < 1000 && (greetings < 1000 || !hasLast); round++) {
        const Texts tokens = Received(stuck);
        greetings += std::ranges::count(tokens, "VERSION");
        hasLast |= std::ranges::count(tokens, "last") != 0;
    }
    EXPECT_EQ(greetings, 1000);
    EXPECT_TRUE(hasLast);
}

// The end of a long answer can be noticed in several places. What has changed meanwhile follows.
TEST_F(Publisher, TellsOfChangesThatComeWhileItWrites) {
    constexpr int kSectionsPerRun = 64;
    const std::string moreThanASocketTakes(300'000, 'a');
    // Puts the SUBSCRIBE first, 64th and 65th among the sections sent, with greetings before it,
    // so that the long answer starts at different points of a run.
    for (const int sections : {1, kSectionsPerRun, kSectionsPerRun + 1}) {
        EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/str", moreThanASocketTakes), 0);
        const Client client = Connect();
        std::string requests;
        for (int i = 1; i < sections; i++) {
            requests += Message(kHello);
        }
        Send(client, requests + Message({"SUBSCRIBE", kNL, "/t/", kNL, kNL}));
        // A single pass, unlike Run, so that the 300,000 bytes are still partly unsent when the
        // value changes on the next line.
        Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/str", "last"), 0);
        Read(client);
        // Reads twice, since the rest of the long value may take the first round. The order in
        // which the two calls are made doesn't matter to Contains.
        EXPECT_THAT(Received(client) + Received(client), testing::Contains("last")) << sections;
        EXPECT_EQ(VmdbDbRemoveCnx(db_.get(), client.path), 0);
    }
}

TEST_F(Publisher, SurvivesWhateverIsSent) {
    const Client witness = Connect();
    Ask(witness, {"SUBSCRIBE", kNL, "/t/str/", kNL, kNL});
    // The fixed seed gives the same sequence on every run, so a failure can be repeated.
    std::mt19937 random(1);
    // The limit must not be 0. For the bytes below this holds, as each of the four messages ends
    // with at least its zero byte.
    const auto below = [&](size_t limit) { return random() % limit; };
    const Texts words = {"VERSION",
                         "SUBSCRIBE",
                         "TUPLES",
                         "END",
                         "SCHEMA",
                         "/t/",
                         "/t/cmd/##1/",
                         "/",
                         kNL,
                         kNL,
                         kNL,
                         kNL,
                         "0",
                         "1",
                         "2",
                         "3",
                         "255",
                         "4294967296",
                         "",
                         "list/#1/v/",
                         "list/#1/",
                         "cmd/##2/op/",
                         "int/",
                         "../../",
                         "#",
                         "##",
                         "/db/connection/",
                         std::string(300, 'a'),
                         std::string(3, '\0')};
    // Random words alone would rarely get past the section's name. Valid beginnings carry many
    // messages into the code behind it, and the repeated line feeds among the words help them to
    // go on.
    const Texts starts[] = {{"TUPLES", "/t/", kNL}, {"SUBSCRIBE", kNL}, {"END", kNL}, kHello, {}};
    for (int round = 0; round < 3000; round++) {
        const Client client = Connect();
        std::string bytes;
        for (int count = 0; count < 4; count++) {
            Texts tokens = starts[below(std::size(starts))];
            for (size_t rest = below(16); rest > 0; rest--) {
                tokens.push_back(words[below(words.size())]);
            }
            tokens = below(2) ? tokens + Texts{kNL, kNL} : tokens;
            bytes += Message(tokens);
        }
        if (below(2)) {
            // Overwrites one byte after framing, which can damage a length or the end of a message
            // and not just a token.
            bytes[below(bytes.size())] = static_cast<char>(random());
        }
        Send(client, bytes);
        Run();
    }
    // Drains what the random commits may have caused, so that the count below covers only the one
    // change made after it.
    Received(witness);
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/str", "here"), 0);
    EXPECT_EQ(Received(witness).size(), 10);
}

// Both ends of the protocol, each on a poll loop and a database of its own.
class Subscriber : public Publisher {
  protected:
    // The thread must be running before Subscribe, since the publisher's side is served only there
    // and the subscriber needs its answers.
    void SetUp() override {
        Publisher::SetUp();
        EXPECT_EQ(VmdbAddSchema(local_.get(), "/far/", {}), 0);
        ASSERT_EQ(Vmdb_AllocCtx(local_.get(), std::nullopt, &here_), 0);
        Vmdb_SetCtxParam(here_.get(), {.clientData = &updates_, .wait = VmdbOnPoll_LoopFor});
        ASSERT_EQ(Vmdb_SetCtxPoll(here_.get(), poll_), 0);
        thread_ = std::jthread([this] { Poll_Loop(true, &stop_, PollClassMks); });
        Subscribe(0);
    }
    // Adds the publisher's end first, so that somebody is there to answer when the subscriber is
    // added. Calling it again replaces the paths that Request and the tests use.
    void Subscribe(uint32_t options) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
        ASSERT_EQ(VmdbAddConnectionOnPipe(db_.get(), VmdbCnxType::Publisher,
                                          VmdbPipeStreams_Create(ends[1]), farPoll_, std::nullopt,
                                          0, &publisher_),
                  0);
        ASSERT_EQ(VmdbAddConnectionOnPipe(local_.get(), VmdbCnxType::Subscriber,
                                          VmdbPipeStreams_Create(ends[0]), poll_, std::nullopt,
                                          options, &subscriber_),
                  0);
    }
    void TearDown() override {
        stop_ = true;
        // Wakes the thread, which may be asleep in its poll and wouldn't look at the flag. It is
        // joined before the publisher's connections are removed, so nothing serves them any more.
        Poll_NotifyChange(PollMaskMks);
        thread_.join();
        EXPECT_EQ(VmdbDbRemoveCnx(local_.get()), 0);
        Publisher::TearDown();
    }

    // "done", or the number of the error.
    std::string Request(const std::string& local, const std::string& remote, bool present) {
        const std::string state = subscriber_ + "type/sub/mountState/";
        std::string request;
        EXPECT_GE(Vmdb_NewArrayIndex(here_.get(), state + "req/#", &request), 0);
        // One transaction makes the three values and the reference to them appear together, so a
        // half-filled request is never picked up.
        EXPECT_EQ(Vmdb_BeginTransaction(here_.get()), 0);
        for (const auto& [name, value] :
             {std::pair("local", local), {"remote", remote}, {"present", present ? "1" : "0"}}) {
            EXPECT_EQ(Vmdb_Set(here_.get(), request + "val/path/#1/" + name, value), 0);
        }
        EXPECT_EQ(Vmdb_Set(here_.get(), state + "new", "/" + request), 0);
        EXPECT_EQ(Vmdb_EndTransaction(here_.get(), VmdbEnd::Commit), 0);
        EXPECT_EQ(Vmdb_WaitForValue(here_.get(), state + "new", "", VmdbWait::UntilEqual, 10000),
                  0);
        std::string status;
        EXPECT_EQ(Vmdb_Get(here_.get(), request + "status", &status), 0);
        if (status == "error") {
            EXPECT_EQ(Vmdb_Get(here_.get(), request + "status/error", &status), 0);
        }
        return status;
    }
    std::string There(const std::string& path) { return Get("/t/" + path); }
    // Gives the error number as text instead of failing, so tests can tell an undeclared node
    // ("-2") from one without a value ("").
    std::string Here(const std::string& path) {
        std::string value;
        const VmdbError result = Vmdb_Get(here_.get(), "/far/" + path, &value);
        return result < 0 ? std::to_string(result) : value;
    }
    // Changes made at the publisher arrive through the poll loop some time later, so they have to
    // be waited for and can't be read at once.
    bool WaitHere(const std::string& path, const std::string& value) {
        return Vmdb_WaitForValue(here_.get(), "/far/" + path, value, VmdbWait::UntilEqual, 10000) ==
               0;
    }

    const std::shared_ptr<VmdbOnPoll> farPoll_ = VmdbOnPoll_CreateForClass(PollMaskMks);
    const std::unique_ptr<VmdbDb> local_ = Vmdb_AllocDb();
    std::unique_ptr<VmdbCtx> here_;
    std::vector<VmdbUpdate> updates_;
    std::string publisher_;
    std::string subscriber_;
    PollExitFlag stop_ = false;
    std::jthread thread_;
};

TEST_F(Subscriber, MirrorsAndForwards) {
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/state", "on"), 0);
    EXPECT_EQ(Request("/far/t/", "/t/", true), "done");
    EXPECT_EQ(Here("t/state"), "on");
    // Nobody has set this node; "x" is the default from DeclareNodes and came over with the
    // schema.
    EXPECT_EQ(Here("t/str"), "x");
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/str", "theirs"), 0);
    EXPECT_TRUE(WaitHere("t/str", "theirs"));

    EXPECT_EQ(Vmdb_Set(here_.get(), "/far/t/str", "ours"), 0);
    // Needs no waiting: setting a mounted path returns only after the publisher has committed the
    // value.
    EXPECT_EQ(There("str"), "ours");
    EXPECT_EQ(Vmdb_Set(here_.get(), "/far/t/str", "again"), 0);
    EXPECT_EQ(There("str"), "again");
    EXPECT_EQ(Vmdb_Set(here_.get(), "/far/t/state", "off"), VMDB_NO_PERMISSION);
    EXPECT_EQ(Here("t/state"), "on");
    EXPECT_EQ(Vmdb_Set(here_.get(), "/far/t/cmd/##1/op", "go"), 0);
    EXPECT_EQ(Here("t/cmd/##1/op"), "go");

    // One commit can't cover both a node of the publisher and one of the local database, so this
    // mix is refused as a whole. Forwarding under a lock is refused as well.
    EXPECT_EQ(Vmdb_BeginTransaction(here_.get()), 0);
    EXPECT_EQ(Vmdb_Set(here_.get(), "/far/t/str", "1"), 0);
    EXPECT_EQ(Vmdb_Set(here_.get(), subscriber_ + "tag", "1"), 0);
    EXPECT_EQ(Vmdb_EndTransaction(here_.get(), VmdbEnd::Commit), VMDB_DISTRIBUTED_COMMIT);
    EXPECT_EQ(Vmdb_Lock(here_.get()), 0);
    EXPECT_EQ(Vmdb_Set(here_.get(), "/far/t/str", "1"), VMDB_ALREADY_LOCKED);
    EXPECT_EQ(Vmdb_Unlock(here_.get()), 0);

    // A mount inside an existing mount is refused, and so is a remote path that the publisher
    // hasn't declared.
    EXPECT_EQ(Request("/far/t/list/", "/t/list/", true), "-8");
    EXPECT_EQ(Request("/far/other/", "/none/", true), "-2");
    EXPECT_EQ(Request("/far/t/", "/t/", false), "done");
    // Unmounting drops the mirrored values but keeps the nodes declared; otherwise this would be
    // an error number.
    EXPECT_EQ(Here("t/state"), "");
    EXPECT_EQ(Vmdb_Set(here_.get(), "/far/t/str", "alone"), 0);
    // The value dates from the last forwarded write. Neither the two refused writes of "1" nor the
    // one after the unmount got through.
    EXPECT_EQ(There("str"), "again");
}

TEST_F(Subscriber, KeepsItsOwnSchemaOnRequest) {
    EXPECT_EQ(VmdbDbRemoveCnx(local_.get()), 0);
    Subscribe(VMDB_CNX_KEEP_SCHEMA);
    EXPECT_EQ(VmdbAddSchema(local_.get(), "/far/t/", {}), 0);
    EXPECT_EQ(VmdbAddSchema(local_.get(), "/far/t/str/", {VMDB_PEER_ALL, Str, "x"}), 0);
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/str", "1"), 0);
    EXPECT_EQ(Vmdb_Set(ctx_.get(), "/t/int", "1"), 0);
    EXPECT_EQ(Request("/far/t/", "/t/", true), "done");
    EXPECT_EQ(Here("t/str"), "1");
    // With its own schema kept, the subscriber has no node for int. The value is left out and the
    // mount still succeeds.
    EXPECT_EQ(Here("t/int"), "-2");
}

TEST_F(Subscriber, GreetsWithoutBlocking) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
    ASSERT_EQ(
        VmdbAddConnectionOnPipe(db_.get(), VmdbCnxType::Publisher, VmdbPipeStreams_Create(ends[1]),
                                farPoll_, std::nullopt, 0, nullptr),
        0);
    std::vector<VmdbError> results;
    // Holds a reference to the results, so these must outlive every connection that can still
    // report.
    const auto note = [&](VmdbError result) { results.push_back(result); };
    EXPECT_EQ(Vmdb_AddConnectionAsync_Secure(local_.get(), VmdbPipeStreams_Create(ends[0]), poll_,
                                             std::nullopt, note, &subscriber_),
              0);
    for (int pass = 0; pass < 1000 && results.empty(); pass++) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 10'000);
    }
    EXPECT_EQ(Request("/far/t/", "/t/", true), "done");

    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
    // Keeps the far end open but never answers, so the greeting stays unfinished instead of
    // failing at once.
    const Descriptor silent(ends[1]);
    EXPECT_EQ(Vmdb_AddConnectionAsync_Secure(local_.get(), VmdbPipeStreams_Create(ends[0]), poll_,
                                             std::nullopt, note, &subscriber_),
              0);
    EXPECT_EQ(results.size(), 1);
    // Removing the connection ends the pending greeting. Its callback is still called, once, with
    // VMDB_PIPE_BROKEN.
    EXPECT_EQ(VmdbDbRemoveCnx(local_.get(), subscriber_), 0);
    EXPECT_THAT(results, ElementsAre(VMDB_SUCCESS, VMDB_PIPE_BROKEN));
}

TEST_F(Subscriber, CommitsLater) {
    EXPECT_EQ(Request("/far/t/", "/t/", true), "done");
    ASSERT_EQ(Vmdb_RegisterCallback(here_.get(), "/far/t/", VMDB_CB_SUBTREE | VMDB_CB_UPDATES,
                                    [](void* list, std::span<const VmdbUpdate> updates) {
                                        auto* all = static_cast<std::vector<VmdbUpdate>*>(list);
                                        all->insert(all->end(), updates.begin(), updates.end());
                                    }),
              0);
    const auto commit = [&](const char* path, const char* value, uintptr_t cookie) {
        EXPECT_EQ(Vmdb_BeginTransaction(here_.get()), 0);
        EXPECT_EQ(Vmdb_Set(here_.get(), path, value), 0);
        // Success here only means that the commit is under way. The outcome comes later, as an
        // update that carries the cookie.
        EXPECT_EQ(VmdbCtxEndAsync(here_.get(), VmdbEnd::Commit, cookie), 0);
    };
    commit("/far/t/str", "1", 1);
    commit("/far/t/str", "2", 2);
    // Commits that end later may queue up behind each other, but a plain set is refused while any
    // of them is pending.
    EXPECT_EQ(Vmdb_Set(here_.get(), "/far/t/int", "1"), VMDB_COMMIT_PENDING);
    commit("/far/t/state", "no", 3);
    EXPECT_TRUE(WaitHere("t/str", "2"));
    // Searches anew on each call, because the callback appends to the vector and that can
    // invalidate earlier iterators.
    const auto refused = [&] { return std::ranges::find(updates_, 3, &VmdbUpdate::cookie); };
    for (int pass = 0; pass < 1000 && refused() == updates_.end(); pass++) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 10'000);
    }
    ASSERT_NE(refused(), updates_.end());
    EXPECT_EQ(refused()->status, VMDB_NO_PERMISSION);
    EXPECT_EQ(There("str"), "2");
    EXPECT_EQ(There("state"), "");
}

TEST_F(Subscriber, NoticesThatThePublisherIsLost) {
    EXPECT_EQ(Request("/far/t/", "/t/", true), "done");
    // Closes the connection from another thread while the main one waits below. The wait must end
    // with the error and not run out. The jthread joins at the end of the test, before TearDown.
    std::jthread closer([&] { EXPECT_EQ(VmdbDbRemoveCnx(db_.get(), publisher_), 0); });
    EXPECT_EQ(Vmdb_WaitForValue(here_.get(), "/far/t/str", "never", VmdbWait::UntilEqual, 10000),
              VMDB_PIPE_BROKEN);
    // A lost publisher differs from an unmounted path: the write fails and isn't kept as a local
    // value.
    EXPECT_EQ(Vmdb_Set(here_.get(), "/far/t/str", "1"), VMDB_PIPE_BROKEN);
}

}  // namespace
