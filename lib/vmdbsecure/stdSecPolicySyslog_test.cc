// The policy's denials in a real system log.
#include <gmock/gmock.h>
#include <syslog.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <thread>

#include "lib/misc/testing/testDirectory.h"
#include "lib/vmdb/vmdbSchema.h"
#include "lib/vmdbsecure/stdSecPolicy.h"

namespace {

// Just enough for one pattern. The elements of rules have no fields here, because the test stores
// no rule.
constexpr VmdbSchemaRow kNodes[] = {
    {"access"},
    {"access/secgroups"},
    {"access/secgroups/#"},
    {"access/secgroups/#/rule", VmdbRows::Str()},
    {"access/secgroups/#/group", VmdbRows::Str()},
    {"access/rules"},
    {"access/rules/#"},
};

// A file that doesn't exist yet reads as empty, which the waiting below relies on.
std::string ReadAll(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

TEST(StdSecPolicySyslog, ReportsDenialsAsErrors) {
    // The test puts its own socket at "/dev/log", so it must not run where one exists or can't be
    // created.
    if (access("/dev/log", F_OK) == 0 || access("/dev", W_OK) != 0) {
        GTEST_SKIP() << "needs root, and a host without a system log";
    }
    const TestDirectory directory;
    std::ofstream(directory.Path("conf"))
        << "module(load=\"imuxsock\" SysSock.Use=\"off\")\n"
           "input(type=\"imuxsock\" Socket=\"/dev/log\")\n"
           "template(name=\"t\" type=\"string\" string=\"%syslogseverity-text% %msg%\\n\")\n"
           "action(type=\"omfile\" file=\""
        << directory.Path("log") << "\" template=\"t\")\n";
    const std::string pid = directory.Path("pid");
    // The exec and the death signal tie the daemon to the test, so it doesn't stay behind if the
    // test dies.
    FILE* const daemon = popen(
        ("exec setpriv --pdeathsig TERM rsyslogd -n -f " + directory.Path("conf") + " -i " + pid)
            .c_str(),
        "r");
    const auto waitFor = [](const auto& condition) {
        // At most 5000 turns of 20 ms, so 100 seconds, with one last look at the end.
        for (int turn = 0; turn < 5000 && !condition(); turn++) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
        return condition();
    };
    EXPECT_TRUE(waitFor([&] { return !ReadAll(pid).empty() && access("/dev/log", F_OK) == 0; }));

    const std::unique_ptr<VmdbDb> db = Vmdb_AllocDb();
    ASSERT_GE(
        VmdbSchema_Run(db.get(), [](VmdbSchemaCursor* at) { VmdbSchema_DeclareNodes(at, kNodes); }),
        0);
    const auto policy = VmdbStdSecPolicy_Create(db.get(), "U:qev");
    EXPECT_EQ(VmdbStdSecPolicy_AddSubPolicy(policy.get(), "/access/"), 0);
    EXPECT_EQ(VmdbStdSecPolicy_AddMount(policy.get(), "/access/", "/", "/"), 0);
    std::unique_ptr<VmdbCtx> context;
    ASSERT_EQ(Vmdb_AllocCtx(db.get(), "U:qev", &context), 0);
    EXPECT_EQ(Vmdb_Set(context.get(), "access/secgroups/#1/rule", "/none/"), 0);
    EXPECT_EQ(Vmdb_Set(context.get(), "access/secgroups/#1/group", "nobody"), 0);
    // Until the callbacks run, the policy still judges by the empty rules it read at first.
    VmdbStdSecPolicy_FireCallbacks(policy.get());
    // The user matches no pattern and the path is in "nobody", so the default grants reading only.
    EXPECT_EQ(policy->CheckAccess("U:eve", "/none/", VmdbAction::Set, VmdbDenial::Reported),
              VMDB_NO_PERMISSION);
    EXPECT_TRUE(waitFor([&] {
        return ReadAll(directory.Path("log"))
                   .find("err  VMDB: denied (write) user=U:eve path=/none/") != std::string::npos;
    })) << ReadAll(directory.Path("log"));
    // The daemon must be told to stop first, since pclose waits for it. A socket left behind would
    // make the next run skip.
    kill(atoi(ReadAll(pid).c_str()), SIGTERM);
    pclose(daemon);
    unlink("/dev/log");
}

}  // namespace
