/*
 * Checks the dumps against a small database with a list, a ONEOF node and a secret, and checks how
 * the trace file is created. The first test compares printed and logged text; the second puts a
 * symbolic link where the trace file will go. The trace file is opened once in a process, so the
 * second test needs to make the first trace call.
 */
#include "lib/vmdb/vmdbDump.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

using namespace VmdbRows;
using testing::HasSubstr;

constexpr VmdbSchemaRow kNodes[] = {
    {"t/list/#", Group(), Flags(VMDB_PEER_ALL)},
    {"t/list/#/mode", Enum("a", "a|b")},
    {"t/op", OneOf()},
    {"t/op/a", Int("0")},
    {"t/op/b", Bool("0")},
    {"t/pin", Str(), Secret()},
};

TEST(VmdbDump, ShowsSchemaAndValuesButNoSecret) {
    const std::unique_ptr<VmdbDb> db = Vmdb_AllocDb();
    ASSERT_GE(
        VmdbSchema_Run(db.get(), [](VmdbSchemaCursor* at) { VmdbSchema_DeclareNodes(at, kNodes); }),
        0);
    std::unique_ptr<VmdbCtx> context;
    ASSERT_EQ(Vmdb_AllocCtx(db.get(), std::nullopt, &context), 0);
    // The paths below are relative to this. The second dump also relies on the first one having
    // put it back.
    ASSERT_EQ(Vmdb_SetCurrentPath(context.get(), "t"), 0);
    for (const auto& [path, value] :
         {std::pair("list/#1/mode", "b"), {"op", "a"}, {"pin", "sesame"}}) {
        ASSERT_EQ(Vmdb_Set(context.get(), path, value), 0);
    }
    testing::internal::CaptureStdout();
    Vmdb_DumpTree(context.get(), "list", VmdbTree::Schema);
    Vmdb_DumpTree(context.get(), "", VmdbTree::Tuples);
    VmdbDb_PrintTuples(db.get(), "/", stdout);
    const std::string printed = testing::internal::GetCapturedStdout();
    // "mode" is at depth 2 but indented once, because "list/#" takes one line for two elements.
    EXPECT_THAT(printed, HasSubstr("(00/00)[list/#] {\n"
                                   "(02/01)  [mode, ENUM:{a, b}, a];\n"
                                   "(00/00)}\n"));
    // "op/a" was never written, hence "@@"; "op/b" is missing because "op" holds "a".
    EXPECT_THAT(printed, HasSubstr("(03/03)      [mode, ENUM, b];\n"
                                   "(02/02)    }\n"
                                   "(01/01)  }\n"
                                   "(01/01)  (op, ONEOF, a) {\n"
                                   "(02/02)    (a, INT@@, 0);\n"
                                   "(01/01)  }\n"
                                   "(01/01)  (pin, STR, \"(hidden)\");\n"));
    EXPECT_EQ(Vmdb_LogTree(context.get(), ""), 0);
    EXPECT_THAT(capturedLog, HasSubstr("  SET(/t/op/, a)\n"));
    EXPECT_THAT(printed + capturedLog, testing::Not(HasSubstr("sesame")));
}

TEST(VmdbDump, TracesThroughNoPlantedLink) {
    namespace fs = std::filesystem;
    const TestDirectory directory;
    const std::string victim = directory.Path("victim");
    // OpenTrace builds the same name, as the trace call below comes from this thread.
    const std::string trace = directory.Path("vmdb-" + std::to_string(gettid()) + ".log");
    std::ofstream(victim) << "precious";
    fs::create_symlink(victim, trace);
    setenv("TMPDIR", fs::path(victim).parent_path().c_str(), 1);
    VmdbTrace_Printf("%d\n", 42);
    unsetenv("TMPDIR");
    EXPECT_EQ(fs::file_size(victim), 8);
    // "42" and a newline, readable already because each call flushes.
    EXPECT_EQ(fs::file_size(trace), 3);
    // symlink_status doesn't follow links, so a link left in place would show its own permissions
    // here.
    EXPECT_EQ(fs::symlink_status(trace).permissions(),
              fs::perms::owner_read | fs::perms::owner_write);
}

}  // namespace
