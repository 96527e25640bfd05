/*
 * Loads small policy files into a real database and checks what users may then read and write
 * through ordinary contexts. The fixture installs a policy with one sub-policy mounted over the
 * whole tree, and can start afresh within a test. Loading a file also fires the policy's
 * callbacks, since new rules count only from then on.
 */
#include "lib/vmdbsecure/stdSecPolicy.h"

#include <gmock/gmock.h>

#include "lib/log/capturedLog.h"
#include "lib/vmdbschema/vmSchema.h"

// Keeps the denials out of the host's log.
extern "C" void syslog(int, const char*, ...) {}

namespace {

using namespace VmdbRows;

void DeclareNodes(VmdbSchemaCursor* cursor) {
    VmdbSchema_DeclareNode(cursor, "access", Mount(VmSchema_DeclareAccess));
    VmdbSchema_DeclareNode(cursor, "vm/#/name", Str());
}

class StdSecPolicy : public testing::Test {
  protected:
    void SetUp() override { Start(); }

    void Start() {
        // The old policy is let go before its database is replaced, since it must not outlive it.
        policy_.reset();
        db_ = Vmdb_AllocDb();
        ASSERT_GE(VmdbSchema_Run(db_.get(), DeclareNodes), 0);
        policy_ = VmdbStdSecPolicy_Create(db_.get(), "U:qev");
        ASSERT_EQ(VmdbStdSecPolicy_AddSubPolicy(policy_.get(), "/access/"), 0);
        ASSERT_EQ(VmdbStdSecPolicy_AddMount(policy_.get(), "/access/", "/", "/"), 0);
        // Installed last: before the mount exists, each path would be refused.
        Vmdb_SetSecPolicy(db_.get(), policy_);
    }
    std::unique_ptr<VmdbCtx> As(VmdbValue user) {
        std::unique_ptr<VmdbCtx> context;
        EXPECT_EQ(Vmdb_AllocCtx(db_.get(), user, &context), 0);
        return context;
    }
    // Takes over the file and closes it, whatever the result.
    VmdbError Load(FILE* file) {
        const auto context = As("U:qev");
        const VmdbError result =
            VmdbStdSecPolicyFile_ParseSecPolicyFile(context.get(), file, "/access/");
        fclose(file);
        VmdbStdSecPolicy_FireCallbacks(policy_.get());
        return result;
    }

    // Declared before the policy, so that it is destroyed after it.
    std::unique_ptr<VmdbDb> db_;
    std::shared_ptr<VmdbStdSecPolicy> policy_;
};

// Each row is added to a base that puts "U:alice" in group a and "/vm/" in group b. With no more
// rules she may read but not write; a longer path pattern for a, such as "/vm/#1/name/", moves the
// node into her own group and lets her write.
TEST_F(StdSecPolicy, JudgesByGroups) {
    const struct {
        std::string rules;
        VmdbValue user;
        bool reads, writes;
    } cases[] = {
        {"", "U:alice", true, false},
        {"", std::nullopt, true, false},
        {"allow = \"a b W\"", "U:alice", true, true},
        {"allow = \"a,b,W\"", "U:alice2", true, false},
        {"allow = \"a b R\"", "U:alice", true, false},
        {"allow = \"a b N\"", "U:alice", false, false},
        {"allow = \"a b W\"\nallow = \"a b X\"", "U:alice", false, false},
        {"allow = \"a b\"", "U:alice", true, false},
        {"a = \"/vm/#1/name/\"", "U:alice", true, true},
        {"a = \"/vm/#/\"\nb = \"/vm/#2/\"", "U:alice", true, true},
        {"a = \"/vm/#/name/\"\nb = \"/vm/#1/\"", "U:alice", true, false},
        {"-c = \"/vm/#1/\"\nallow = \"a -c N\"", "U:alice", false, false},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.rules);
        // A new database for each row, or patterns and rules of earlier rows would still apply.
        Start();
        std::string text = "a = \"U:alice\"\nb = \"/vm/\"\n" + row.rules;
        ASSERT_EQ(Load(fmemopen(text.data(), text.size(), "r")), 0);
        const auto context = As(row.user);
        std::string name;
        // Nothing is stored yet, so a permitted read yields VMDB_FALSE rather than a value.
        EXPECT_EQ(Vmdb_Get(context.get(), "vm/#1/name", &name),
                  row.reads ? VMDB_FALSE : VMDB_NO_PERMISSION);
        EXPECT_EQ(Vmdb_Set(context.get(), "vm/#1/name", "x"),
                  row.writes ? VMDB_SUCCESS : VMDB_NO_PERMISSION);
        // The flag serves as the count: one tuple after a permitted write, none after a denied
        // one.
        EXPECT_EQ(VmdbDb_Count(db_.get(), "/vm/", VmdbTree::Tuples), row.writes);
    }
    EXPECT_THAT(capturedLog,
                testing::HasSubstr("VMDB: denied (write) user=U:alice path=/vm/#1/name/\n"));
}

// Opening a directory for reading works, but reading from it fails, which leads to the ferror
// branch.
TEST_F(StdSecPolicy, ReportsAFileThatCannotBeRead) { EXPECT_EQ(Load(fopen("/", "r")), VMDB_ERROR); }

TEST_F(StdSecPolicy, RefusesPathsUnderNoMountUnlessTrusted) {
    const auto context = As("U:alice");
    // No patterns are loaded, so user and path share the last group and the write passes.
    EXPECT_EQ(Vmdb_Set(context.get(), "vm/#1/name", "x"), 0);
    // This also removes the mount at "/", so the next call finds no mount at all.
    EXPECT_EQ(VmdbStdSecPolicy_RemoveSubPolicy(policy_.get(), "/access/"), 0);
    EXPECT_EQ(Vmdb_Unset(context.get(), "vm"), VMDB_NO_SCHEMA);
    Vmdb_SetCtxParam(context.get(), {.trusted = true});
    EXPECT_EQ(Vmdb_Unset(context.get(), "vm"), 0);
}

}  // namespace
