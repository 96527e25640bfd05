/*
 * Exercises a typed database of values under slash-separated paths, mostly through one fixture
 * that gives each test a fresh database with a small schema under /t/. Two contexts on that
 * database play the two sides of a conflict: one has a poll and client data, the other is a clone
 * taken before it got them. Callbacks append what they're told to a list in the fixture, and
 * nothing reaches that list until a test runs a pass of the main poll loop. Reads go through a
 * helper that turns value, default and failure into one string, so that a single comparison tells
 * them apart.
 */
#include "lib/vmdb/vmdb.h"

#include <gmock/gmock.h>

#include <thread>

#include "lib/log/capturedLog.h"
#include "lib/vmdb/vmdbInt.h"
#include "lib/vmdbpoll/onPoll.h"

namespace {

using namespace VmdbRows;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Texts = std::vector<std::string>;
using Updates = std::span<const VmdbUpdate>;

// Covers each kind of node that the tests need. A relative reference counts from the referring
// node itself: ../str in /t/alias/ means /t/str/, and ../loop in /t/loop/ means the node again, so
// following it can't end. The plain node t/list/size sits beside the elements and therefore shows
// up when siblings are listed.
constexpr VmdbSchemaRow kNodes[] = {
    {"t/str", Str("x")},
    {"t/int", Int("5")},
    {"t/bool", Bool("0")},
    {"t/enum", Enum("a", "a|b")},
    {"t/bin", Bin()},
    {"t/pin", Int("0"), Secret()},
    {"t/op", OneOf()},
    {"t/op/a/v", Str()},
    {"t/op/b", Str()},
    {"t/list/#/v", Str()},
    {"t/list/#/w", Str()},
    {"t/list/size", Str()},
    {"t/cmd/##/v", Str()},
    {"t/link", Xref("/t/list/#/")},
    {"t/alias", Xref("../str")},
    {"t/loop", Xref("../loop")},
};

class Vmdb : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_GE(VmdbSchema_Run(db_.get(),
                                 [](VmdbSchemaCursor* cursor) {
                                     VmdbSchema_DeclareNodes(cursor, kNodes);
                                     // Under t/copy a reader sees what t/list holds until the copy
                                     // gets a value of its own.
                                     VmdbSchema_DeriveTree(cursor, "t/copy", "../list",
                                                           VMDB_PEER_READ);
                                 }),
                  0);
        ASSERT_EQ(Vmdb_AllocCtx(db_.get(), std::nullopt, &owner_), 0);
        ctx_ = owner_.get();
        // Must come before the clone, which takes the path along: both contexts then resolve "str"
        // to /t/str/.
        ASSERT_EQ(Vmdb_SetCurrentPath(ctx_, "t"), 0);
        ASSERT_EQ(Vmdb_CloneCtx(ctx_, VMDB_CLONE_ALL, &other_), 0);
        // The client data is what Note gets as its first argument. It's set after the clone was
        // made, as is the poll.
        Vmdb_SetCtxParam(ctx_, {.clientData = this, .wait = VmdbOnPoll_LoopFor});
        ASSERT_EQ(Vmdb_SetCtxPoll(ctx_, VmdbOnPoll_CreateDefault()), 0);
        // Drops what the setup logged, so that a test that searches the log finds its own
        // messages.
        capturedLog.clear();
    }

    void Set(const std::string& path, VmdbValue value = "1") {
        EXPECT_EQ(Vmdb_Set(ctx_, path, value), 0) << path;
    }
    // The value, in brackets when it is a default; or the number of the failure.
    std::string Get(const std::string& path) {
        std::string value;
        const VmdbError result = Vmdb_Get(ctx_, path, &value);
        // A positive result means that nothing is set and the default was read. With the schema
        // above, str gives "(x)" when unset and "x" when set to the same text, and a string
        // without a default gives "()".
        return result < 0 ? std::to_string(result) : result == 0 ? value : "(" + value + ")";
    }
    Texts Siblings(std::string path) {
        Texts found;
        // Each path found is the start for the next search, and the starting path itself isn't in
        // the result. The limit of 20 makes an enumeration that runs in circles fail the
        // comparison instead of hanging the test.
        while (found.size() < 20 && Vmdb_GetNextSibling(ctx_, path, &path) == 0) {
            found.push_back(path);
        }
        return found;
    }
    // Adds one string per call, however many updates the call brings, so the list shows both how
    // often a callback ran and how its updates were grouped. An update without a value reads like
    // one with an empty value: "path=;".
    static void Note(void* test, Updates updates) {
        std::string call;
        for (const VmdbUpdate& update : updates) {
            call += update.path + "=" + update.value.value_or("") + ";";
        }
        static_cast<Vmdb*>(test)->calls_.push_back(call);
    }
    Texts Delivered() {
        // One pass that doesn't wait: it runs what is due by now. Taking the list also empties it,
        // so the next call reports new deliveries alone.
        Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        return std::exchange(calls_, {});
    }

  public:
    // Public because callbacks reach the members through a plain Vmdb pointer, which protected
    // access wouldn't allow from a test's derived class. The database is declared before the
    // contexts and so is destroyed after them.
    const std::unique_ptr<VmdbDb> db_ = Vmdb_AllocDb();
    std::unique_ptr<VmdbCtx> owner_;
    std::unique_ptr<VmdbCtx> other_;
    // Borrowed from owner_, and dangling once a test has reset that.
    VmdbCtx* ctx_;
    Texts calls_;
};

TEST(VmdbPath, JoinsAndRelates) {
    // The two slashes around the name bring the joined path to exactly kVmdbMaxPathLength. One
    // more letter is too much, as the second of the two cases shows.
    const std::string longest(kVmdbMaxPathLength - 2, 'a');
    const struct {
        std::string base, relative;
        // Empty where the join must fail: above the root, over the length limit, or with a NUL
        // inside the name.
        std::optional<std::string> joined;
    } cases[] = {
        {"/x/", "a", "/x/a/"},     {"/x/y/", "../b", "/x/b/"},
        {"/x/", "..", "/"},        {"/", "..", {}},
        {"/x", "", "/x/"},         {"/x/", "/y", "/y/"},
        {"/x/", "..a", "/x/..a/"}, {"/", longest, "/" + longest + "/"},
        {"/", longest + "a", {}},  {"/", std::string("a\0b", 3), {}},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(VmdbUtil_JoinPath(row.base, row.relative), row.joined) << row.relative;
    }
    // The result leads from the second path to the first: ../b/c/ from /a/d/ is /a/b/c/ again.
    EXPECT_EQ(VmdbUtil_RelPath("/a/b/c/", "/a/d/"), "../b/c/");
    // Whole names are compared, not characters, so /ab/ and /a/ share nothing but the root.
    EXPECT_EQ(VmdbUtil_RelPath("/ab/", "/a/"), "../ab/");
    EXPECT_EQ(VmdbUtil_RelPath("/a/", "/a/b/"), "../");
    // Goes up one level more in order to end with the target's own name, where the plain form is
    // just "../".
    EXPECT_EQ(VmdbUtil_RelPathKeepLast("/a/", "/a/b/"), "../../a/");
    EXPECT_EQ(VmdbUtil_SchemaPath("/a/#5/b/##2/"), "/a/#/b/##/");
    // The pattern decides how much of the path is returned, while the index in it stays the real
    // one.
    EXPECT_EQ(VmdbUtil_MatchPathPrefix("/vm/#1/a/b/", "/vm/#/a/"), "/vm/#1/a/");
    // A # in a pattern stands for an array element, and 7 without its # isn't one.
    EXPECT_FALSE(VmdbUtil_PathMatches("/vm/7/x/", "/vm/#/", nullptr));
}

TEST_F(Vmdb, DeclaresNodesOnce) {
    // The setup declares nothing under these two roots, so the counts cover what a new database
    // brings along. They have to change together with that schema.
    EXPECT_EQ(VmdbDb_Count(db_.get(), "/db/", VmdbTree::Schema), 73);
    EXPECT_EQ(VmdbDb_Count(db_.get(), "/rmtDb/", VmdbTree::Schema), 27);
    // In order: a parent that doesn't exist, a missing final slash, an integer without a default,
    // a reference without a target, and a type out of range. The last two rows repeat a node from
    // the setup: the same declaration is harmless, a different one is refused.
    const struct {
        const char* path;
        VmdbSchemaInfo info;
        VmdbError result;
    } cases[] = {
        {"/a/b/", {}, VMDB_NO_SCHEMA},
        {"/a", {}, VMDB_BAD_ARGUMENT},
        {"/a/", {.type = VmdbType::Int}, VMDB_TYPE_MISMATCH},
        {"/a/", {.type = VmdbType::Xref}, VMDB_BAD_ARGUMENT},
        {"/a/", {.type = VmdbType{8}}, VMDB_BAD_TYPE},
        {"/t/str/", {VMDB_PEER_ALL, VmdbType::Str, "x"}, VMDB_FALSE},
        {"/t/str/", {VMDB_PEER_READ, VmdbType::Str, "y"}, VMDB_SCHEMA_MISMATCH},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(VmdbAddSchema(db_.get(), row.path, row.info), row.result) << &row - cases;
    }
    // Returning while still inside an entered node fails the whole run.
    EXPECT_EQ(VmdbSchema_Run(db_.get(), [](VmdbSchemaCursor* at) { VmdbSchema_Enter(at, "t"); }),
              VMDB_ERROR);
}

// The second row contradicts the first by its default. The third is there to show that nothing
// after the failure gets declared.
constexpr VmdbSchemaRow kContradiction[] = {
    {"a", Int("0")},
    {"a", Int("1")},
    {"b"},
};

TEST_F(Vmdb, StopsDeclaringAtTheFirstFailure) {
    EXPECT_EQ(VmdbSchema_Run(db_.get(),
                             [](VmdbSchemaCursor* cursor) {
                                 const auto declare = [](VmdbSchemaCursor* at) {
                                     VmdbSchema_DeclareNodes(at, kContradiction);
                                 };
                                 // The failure happens in a nested declaration, so it has to stop
                                 // the inner rows as well as the outer function, whose next node
                                 // is /w/.
                                 VmdbSchema_DeclareNode(cursor, "u/v", Mount(declare));
                                 VmdbSchema_DeclareNode(cursor, "w", Group());
                             }),
              VMDB_SCHEMA_MISMATCH);
    EXPECT_THAT(capturedLog, HasSubstr("VmdbAddSchema failed: path: /u/v/a/\n"));
    // The first and the last occurrence are the same, so the error isn't reported again on its way
    // out of the nesting.
    EXPECT_EQ(capturedLog.find("Schema declaration error"),
              capturedLog.rfind("Schema declaration error"));
    // These are /u/, /u/v/ and the first /u/v/a/; /u/v/b/ is missing.
    EXPECT_EQ(VmdbDb_Count(db_.get(), "/u/", VmdbTree::Schema), 3);
    EXPECT_FALSE(VmdbDb_IsSchemaPath(db_.get(), "/w/"));
}

TEST_F(Vmdb, TakesOnlyValuesOfTheType) {
    // Integers need just a leading number, booleans an exact digit. The untyped list takes no
    // value at all, not even an empty one. A one-of takes the bare name of a branch, and a
    // reference must resolve to a place that fits its target pattern: ../cmd/##2 is /t/cmd/##2/,
    // which isn't an element of the list.
    const struct {
        const char* path;
        VmdbValue value;
        bool fits;
    } cases[] = {
        {"int", "-5", true},
        {"int", "12abc", true},
        {"int", "abc", false},
        {"int", {}, false},
        {"bool", "1", true},
        {"bool", "01", false},
        {"enum", "b", true},
        {"enum", "c", false},
        {"bin", "QQ==", true},
        {"bin", "Q Q", false},
        {"list", {}, true},
        {"list", "", false},
        {"op", "a", true},
        {"op", "a/v", false},
        {"op", "..", false},
        {"link", "/t/list/#2", true},
        {"link", "../cmd/##2", false},
        {"link", "../list/#", false},
        {"str", std::string_view("a\0b", 3), false},
        {"pin", "open sesame", false},
    };
    for (const auto& row : cases) {
        const std::string before = Get(row.path);
        EXPECT_EQ(Vmdb_Set(ctx_, row.path, row.value), row.fits ? 0 : VMDB_TYPE_MISMATCH)
            << &row - cases;
        // A refused value must leave the earlier one alone: after "12abc" was accepted, "abc"
        // fails and int still reads "12abc".
        EXPECT_TRUE(row.fits || Get(row.path) == before) << &row - cases;
    }
    // The refusal names the path of a secret node but must not print the value.
    EXPECT_THAT(capturedLog, HasSubstr("path=/t/pin/ and value=(hidden)"));
    EXPECT_THAT(capturedLog, testing::Not(HasSubstr("sesame")));
}

TEST_F(Vmdb, ReadsDefaultsAndTypedValues) {
    EXPECT_EQ(Get("str"), "(x)");
    EXPECT_EQ(Get("nothing"), "-2");
    // The first round counts as a change although "x" is also the default, because nothing was
    // stored yet. The second finds it stored.
    for (const bool expected : {true, false}) {
        bool changed;
        EXPECT_EQ(Vmdb_SetIfModified(ctx_, "str", "x", &changed), 0);
        EXPECT_EQ(changed, expected);
    }
    // An empty value is a value and hides the default; unsetting brings the default back.
    Set("str", "");
    EXPECT_EQ(Get("str"), "");
    EXPECT_EQ(Vmdb_Unset(ctx_, "/"), 0);
    EXPECT_EQ(Get("str"), "(x)");

    int32_t number;
    // Anything that fits in 32 bits is taken, also unsigned: 4294967295 is 2^32 - 1 and reads as
    // -1. The next number can be stored but not read as an integer.
    Set("int", "4294967295");
    EXPECT_EQ(Vmdb_GetInt(ctx_, "int", &number), 0);
    EXPECT_EQ(number, -1);
    Set("int", "4294967296");
    EXPECT_EQ(Vmdb_GetInt(ctx_, "int", &number), VMDB_TYPE_MISMATCH);
    // The empty sequence has to survive the round trip too, as a value and not as an absent one.
    for (const std::vector<uint8_t>& bytes : {std::vector<uint8_t>{0, 255}, {}}) {
        std::vector<uint8_t> read;
        EXPECT_EQ(Vmdb_SetBinary(ctx_, "bin", bytes), 0);
        EXPECT_EQ(Vmdb_GetBinary(ctx_, "bin", &read), 0);
        EXPECT_EQ(read, bytes);
    }
}

TEST_F(Vmdb, KeepsOneBranchOfAOneOf) {
    // No branch is chosen yet, so there is nothing to write below.
    EXPECT_EQ(Vmdb_Set(ctx_, "op/a/v", "1"), VMDB_ONEOF_VIOLATED);
    Set("op", "a");
    Set("op/a/v");
    // Choosing the same branch again keeps its values, and so must the refused choice of "c"
    // below, even though its transaction is committed.
    Set("op", "a");
    ASSERT_EQ(Vmdb_BeginTransaction(ctx_), 0);
    EXPECT_EQ(Vmdb_Set(ctx_, "op", "c"), VMDB_TYPE_MISMATCH);
    EXPECT_EQ(Vmdb_EndTransaction(ctx_, VmdbEnd::Commit), 0);
    EXPECT_EQ(Get("op/a/v"), "1");
    Set("op", "b");
    // Choosing b discards what was under a. Coming back to a therefore finds the default and not
    // the old "1".
    EXPECT_EQ(Get("op/a/v"), "-19");
    Set("op", "a");
    EXPECT_EQ(Get("op/a/v"), "()");
}

TEST_F(Vmdb, FollowsCrossReferencesAndOriginals) {
    // The reference has no value, so there's nothing to follow. The next line checks that a circle
    // ends in an error.
    EXPECT_EQ(Get("link/v"), "-18");
    EXPECT_EQ(Get("loop"), "-22");
    EXPECT_EQ(Get("alias"), "(x)");
    Set("link", "../list/#2");
    Set("link/v", "a");
    // The path was given relative to the link but reads back as an absolute one.
    EXPECT_EQ(Get("link"), "/t/list/#2/");
    // In brackets because the value comes from the list, where the link's write went, and isn't
    // set in the copy.
    EXPECT_EQ(Get("copy/#2/v"), "(a)");
    Set("copy/#1/v");
    Set("copy/#2/v", "b");
    Set("list/#3/v");
    EXPECT_EQ(Get("list/#2/v"), "a");
    // The elements of both trees are merged: #1 exists in the copy alone, #3 in the list alone,
    // and #2, which is in both, appears once.
    EXPECT_THAT(Siblings("copy/#"), ElementsAre("copy/#1/", "copy/#2/", "copy/#3/", "copy/size/"));
    EXPECT_EQ(Vmdb_CopyTuples(ctx_, ctx_, "list", "copy"), VMDB_STALE);
    EXPECT_EQ(Vmdb_CopyTree(ctx_, "list", "copy"), 0);
    // The copy's own "b" has been replaced, and without brackets the "a" is now stored there.
    EXPECT_EQ(Get("copy/#2/v"), "a");
}

TEST_F(Vmdb, CommitsAllOrNothing) {
    // The order matters, as the second needs the value that the first has stored. The first two
    // change what the transaction has read, the third what it has only written; all of them must
    // make the commit fail.
    const std::function<VmdbError()> interferences[] = {
        [&] { return Vmdb_Set(other_.get(), "str", "theirs"); },
        [&] { return Vmdb_Unset(other_.get(), "str"); },
        [&] { return Vmdb_Set(other_.get(), "int", "7"); },
    };
    for (const auto& interfere : interferences) {
        ASSERT_EQ(Vmdb_BeginTransaction(ctx_), 0);
        EXPECT_EQ(Vmdb_BeginTransaction(ctx_), VMDB_IN_TRANSACTION);
        const std::string read = Get("str");
        Set("bool");
        Set("int");
        // The other context sees nothing of a transaction before its commit.
        EXPECT_EQ(Vmdb_IsSet(other_.get(), "bool"), VMDB_FALSE);
        ASSERT_EQ(interfere(), 0);
        // Reading again gives the first answer, although the database has moved on by now.
        EXPECT_EQ(Get("str"), read);
        EXPECT_EQ(Vmdb_EndTransaction(ctx_, VmdbEnd::Commit), VMDB_STALE);
        EXPECT_EQ(Get("bool"), "(0)");
    }
    // A failed commit also ends its transaction, so none is open after the loop.
    EXPECT_EQ(Vmdb_EndTransaction(ctx_, VmdbEnd::Commit), VMDB_NOT_IN_TRANSACTION);
}

TEST_F(Vmdb, LosesNoIncrementBetweenThreads) {
    const auto count = [](VmdbCtx* context) {
        // A commit that comes too late adds nothing to the count, and the round starts over with a
        // fresh read. Each thread thus makes exactly 300 successful increments: 5 by default + 2 *
        // 300 = 605.
        for (int done = 0; done < 300;) {
            int32_t number = 0;
            ASSERT_EQ(Vmdb_BeginTransaction(context), 0);
            ASSERT_EQ(Vmdb_GetInt(context, "int", &number), 0);
            ASSERT_EQ(Vmdb_SetInt(context, "int", number + 1), 0);
            done += Vmdb_EndTransaction(context, VmdbEnd::Commit) == 0;
        }
    };
    std::thread second(count, other_.get());
    count(ctx_);
    second.join();
    EXPECT_EQ(Get("int"), "605");
}

TEST_F(Vmdb, BindsPeersToTheSchemaFlags) {
    // The final row differs from the one with "other" in its value alone, which shows that the
    // path is open to peers and that the value was what got refused.
    const std::pair<VmdbUpdate, VmdbError> cases[] = {
        {{VmdbAction::Set, "/db/info/cmd/##1/user/", "me", 1}, VMDB_NO_PERMISSION},
        {{VmdbAction{3}, "/db/info/cmd/##1/op/", "query", 1}, VMDB_PIPE_BAD_TOKEN},
        {{VmdbAction::Set, "/db/info/cmd/##1/op/", "other", 1}, VMDB_TYPE_MISMATCH},
        {{VmdbAction::Set, "/db/none/", "query", 1}, VMDB_NO_SCHEMA},
        {{VmdbAction::Set, "/db/info/cmd/##1/op/", "query", 1}, VMDB_SUCCESS},
    };
    for (const auto& [update, result] : cases) {
        // Each update is committed by itself, so that one refusal can't hide the next. The origin
        // is what makes the peer's limits apply; the context is the same as everywhere.
        EXPECT_EQ(VmdbDbCommitUpdates(ctx_, {&update, 1}, VmdbOrigin::Peer), result);
    }
}

TEST_F(Vmdb, EnumeratesEveryElementOnce) {
    for (const char* name : {"#2", "#10", "#", "#-", "#\xC3\xA9", "#1"}) {
        Set(std::string("list/") + name + "/v");
    }
    // The order is that of the bytes, which puts #10 before #2 and the two bytes of the accented
    // letter after the digits. The bare # is missing because the search starts from it.
    const Texts all = {"list/#-/", "list/#1/",        "list/#10/",
                       "list/#2/", "list/#\xC3\xA9/", "list/size/"};
    EXPECT_EQ(Siblings("list/#"), all);
    std::string fresh;
    // 1 and 2 are taken, so 3 is the first free number; the 10 further on doesn't matter.
    EXPECT_EQ(Vmdb_NewArrayIndex(ctx_, "list/#", &fresh), VMDB_FALSE);
    EXPECT_EQ(fresh, "list/#3/");

    ASSERT_EQ(Vmdb_BeginTransaction(ctx_), 0);
    EXPECT_EQ(Vmdb_ReadTree(ctx_, "list"), 0);
    EXPECT_EQ(Siblings("list/#"), all);
    // From here on the pending changes hide the committed elements. The enumeration has to merge
    // both, and the second round checks that the commit doesn't alter the answer.
    EXPECT_EQ(Vmdb_Unset(ctx_, "list"), 0);
    Set("list/#2/w");
    Set("list/#7/w");
    for (int round = 0; round < 2; round++) {
        EXPECT_THAT(Siblings("list/#"), ElementsAre("list/#2/", "list/#7/", "list/size/"));
        // Element #2 is back through its w, but its old v must not come back with it.
        EXPECT_EQ(Get("list/#2/v"), "()");
        EXPECT_TRUE(round == 1 || Vmdb_EndTransaction(ctx_, VmdbEnd::Commit) == 0);
    }
    // An element goes with its array, also when none of its values is set any more.
    EXPECT_EQ(Vmdb_Unset(ctx_, "list/#2/w"), 0);
    EXPECT_EQ(Vmdb_Unset(ctx_, "list"), 0);
    EXPECT_EQ(VmdbDb_Count(db_.get(), "/t/list/", VmdbTree::Tuples), 0);
}

TEST_F(Vmdb, WalksWhatExists) {
    Set("op", "a");
    Set("cmd/##1_2/v");
    Set("cmd/##3/v");
    // Both commands get the same call, but the walk below still finds ##3 and no longer ##1_2.
    EXPECT_EQ(Vmdb_LocalArrayUnset(ctx_, "cmd/##1_2", VmdbCommands::OfConnections), 0);
    EXPECT_EQ(Vmdb_LocalArrayUnset(ctx_, "cmd/##3", VmdbCommands::OfConnections), 0);
    const auto note = [&](const std::string& path) {
        calls_.push_back(path);
        return VMDB_SUCCESS;
    };
    // Only the chosen branch is visited, with its v although that was never set. The branch b
    // doesn't appear.
    EXPECT_EQ(Vmdb_Walk(ctx_, "op", note, VmdbOrder::ParentsFirst), 0);
    EXPECT_EQ(Vmdb_Walk(ctx_, "cmd", note, VmdbOrder::ChildrenFirst), 0);
    EXPECT_THAT(calls_, ElementsAre("/t/op/", "/t/op/a/", "/t/op/a/v/", "/t/cmd/##3/v/",
                                    "/t/cmd/##3/", "/t/cmd/"));
}

TEST_F(Vmdb, TellsTheCallbacksThatAChangeConcerns) {
    // Without the subtree flag a change below the registered node doesn't count. A # in the
    // registration stands for each element, while #2 means that one alone. Unsetting a command's
    // value is reported just to those who ask for it by flag.
    const struct {
        const char* registered;
        uint32_t flags;
        const char* changed;
        size_t onSet, onUnset;
    } cases[] = {
        {"str", 0, "str", 1, 1},
        {"list", 0, "list/size", 0, 0},
        {"list", VMDB_CB_SUBTREE, "list/size", 1, 1},
        {"list/#/v", 0, "list/#1/v", 1, 1},
        {"list/#2/v", 0, "list/#1/v", 0, 0},
        {"cmd/##/v", 0, "cmd/##1/v", 1, 0},
        {"cmd/##/v", VMDB_CB_CMD_UNSETS, "cmd/##1/v", 1, 1},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        ASSERT_EQ(Vmdb_RegisterCallback(ctx_, row.registered, row.flags, Note), 0);
        Set(row.changed);
        EXPECT_EQ(Delivered().size(), row.onSet);
        EXPECT_EQ(Vmdb_Unset(ctx_, row.changed), 0);
        EXPECT_EQ(Delivered().size(), row.onUnset);
        // Otherwise the callback would also be counted in later rows that change the same path.
        EXPECT_EQ(Vmdb_UnregisterCallback(ctx_, row.registered, Note), 0);
    }
}

TEST_F(Vmdb, DeliversTheLatestUpdatesByElementOnceReleased) {
    ASSERT_EQ(Vmdb_RegisterCallback(ctx_, "list/#",
                                    VMDB_CB_SUBTREE | VMDB_CB_UPDATES | VMDB_CB_HOLDABLE, Note),
              0);
    Vmdb_HoldCallbacks(ctx_, VmdbHold::Hold);
    // Set out of order on purpose: the delivery below comes with one call per element, and both
    // the elements and the values within a call are sorted by path.
    for (const char* path : {"list/#2/v", "list/#1/w", "list/#1/v"}) {
        Set(path);
    }
    // Replaces the "1" that is still held back, which is then never delivered.
    Set("list/#1/v", "2");
    EXPECT_THAT(Delivered(), IsEmpty());
    Vmdb_HoldCallbacks(ctx_, VmdbHold::Release);
    EXPECT_THAT(Delivered(), ElementsAre("/t/list/#1/v/=2;/t/list/#1/w/=1;", "/t/list/#2/v/=1;"));

    Vmdb_SetCtxParam(ctx_, {.clientData = this, .ignoreOwnCommits = true});
    Set("list/#3/v");
    EXPECT_EQ(Vmdb_Set(other_.get(), "list/#4/v", "a"), 0);
    EXPECT_THAT(Delivered(), ElementsAre("/t/list/#4/v/=a;"));
    // The clone's change is waiting when the context unsets the element itself. Its own later
    // change supersedes that one, and own changes are ignored, so nothing is left to deliver.
    EXPECT_EQ(Vmdb_Set(other_.get(), "list/#4/v", "b"), 0);
    EXPECT_EQ(Vmdb_Unset(ctx_, "list/#4"), 0);
    EXPECT_THAT(Delivered(), IsEmpty());

    std::vector<VmdbUpdate> undelivered;
    EXPECT_EQ(Vmdb_Set(other_.get(), "list/#5/v", "b"), 0);
    // Hands over what was still waiting, so that the caller can deal with it instead of losing it.
    EXPECT_EQ(Vmdb_UnregisterCallback(ctx_, "list/#", Note, &undelivered), 0);
    ASSERT_EQ(undelivered.size(), 1U);
    EXPECT_EQ(undelivered[0].path, "/t/list/#5/v/");
}

TEST_F(Vmdb, DeliversEachValueWhereAsked) {
    ASSERT_EQ(Vmdb_RegisterCallback(ctx_, "str",
                                    VMDB_CB_UPDATES | VMDB_CB_HOLDABLE | VMDB_CB_EACH_VALUE, Note),
              0);
    Vmdb_HoldCallbacks(ctx_, VmdbHold::Hold);
    // The repeated "b" changes nothing and makes no call. The others come one by one, where
    // without the flag for each value just "c" would be left.
    for (const char* value : {"a", "b", "b", "c"}) {
        Set("str", value);
    }
    Vmdb_HoldCallbacks(ctx_, VmdbHold::Release);
    EXPECT_THAT(Delivered(), ElementsAre("/t/str/=a;", "/t/str/=b;", "/t/str/=c;"));
    EXPECT_THAT(Delivered(), IsEmpty());
}

TEST_F(Vmdb, StopsWhenACallbackFreesItsContext) {
    // Destroys the context in the middle of its own delivery. Two registrations match two
    // elements, yet a single call may be recorded: the other registration and the second element
    // belong to a context that is gone.
    const VmdbCallbackFn free = [](void* test, Updates updates) {
        Note(test, updates);
        static_cast<Vmdb*>(test)->owner_.reset();
    };
    ASSERT_EQ(Vmdb_RegisterCallback(ctx_, "list/#/v", 0, Note), 0);
    ASSERT_EQ(Vmdb_RegisterCallback(ctx_, "list/#/v", VMDB_CB_UPDATES, free), 0);
    Set("list/#1/v");
    Set("list/#2/v");
    EXPECT_THAT(Delivered(), ElementsAre("/t/list/#1/v/=1;"));
}

TEST_F(Vmdb, StopsWhenAnotherThreadFreesTheContext) {
    const VmdbCallbackFn free = [](void* test, Updates updates) {
        // The callback waits for the thread that destroys the context, so destroying must not wait
        // for a running callback, or both would hang. The updates are read afterwards and hence
        // have to outlive the context.
        std::thread([test] { static_cast<Vmdb*>(test)->owner_.reset(); }).join();
        Note(test, updates);
    };
    ASSERT_EQ(Vmdb_RegisterCallback(ctx_, "list/#/v", VMDB_CB_UPDATES, free), 0);
    Set("list/#1/v");
    Set("list/#2/v");
    EXPECT_EQ(Delivered().size(), 1);
}

// Has no count to check: it passes when 300 contexts can be destroyed at various moments of their
// delivery without a crash or a hang.
TEST_F(Vmdb, FreesContextsWhileAnotherThreadDelivers) {
    PollExitFlag stop = false;
    std::jthread thread([&] { Poll_Loop(true, &stop, PollClassMks); });
    const std::shared_ptr<VmdbOnPoll> poll = VmdbOnPoll_CreateForClass(PollMaskMks);
    std::atomic<int> calls = 0;
    for (int round = 0; round < 300; round++) {
        std::unique_ptr<VmdbCtx> context;
        ASSERT_EQ(Vmdb_CloneCtx(ctx_, VMDB_CLONE_PATH, &context), 0);
        Vmdb_SetCtxParam(context.get(), {.clientData = &calls});
        ASSERT_EQ(Vmdb_SetCtxPoll(context.get(), poll), 0);
        const VmdbCallbackFn count = [](void* calls, Updates) {
            ++*static_cast<std::atomic<int>*>(calls);
        };
        ASSERT_EQ(Vmdb_RegisterCallback(context.get(), "str", VMDB_CB_UPDATES, count), 0);
        Set("str", std::to_string(round));
        // Shifts the moment of destruction: rounds 0, 3, 6 give no time at all, the others yield
        // once or twice, and less if enough calls have come. In round 5 that is twice at most,
        // while there are no more than 1.
        for (int turn = round % 3; turn > 0 && calls <= round / 3; turn--) {
            std::this_thread::yield();
        }
    }
    Set("str");
    // The flag comes first, then the wake-up, so that a sleeping loop finds it set. The thread is
    // joined when it goes out of scope.
    stop = true;
    Poll_NotifyChange(PollMaskMks);
}

TEST_F(Vmdb, WaitsForAnotherThreadsValue) {
    // Nobody writes yet, so the wait runs out, which isn't an error.
    EXPECT_EQ(Vmdb_WaitForValue(ctx_, "str", "done", VmdbWait::UntilEqual, 5), VMDB_FALSE);
    std::jthread writer([&] { EXPECT_EQ(Vmdb_Set(other_.get(), "str", "done"), 0); });
    // Works whether the writer is done before the wait begins or not. The long limit matters only
    // when the test fails.
    EXPECT_EQ(Vmdb_WaitForValue(ctx_, "str", "done", VmdbWait::UntilEqual, 60000), 0);
}

}  // namespace
