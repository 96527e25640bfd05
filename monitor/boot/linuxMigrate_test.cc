// Machines that move to another process while they run, and migrations that fail: the guest then
// goes on at its source.
#include <gmock/gmock.h>
#include <signal.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "devices/net/testing/privateNetwork.h"
#include "lib/hostlog/hostlog.h"
#include "lib/misc/testing/testDirectory.h"
#include "monitor/boot/testing/linuxGuest.h"
#include "monitor/boot/testing/screenPort.h"

namespace {

using testing::HasSubstr;
using testing::Not;

constexpr char kPeer[] = "/usr/bin/python3 " QEV_SOURCE_DIR "/monitor/boot/testing/migratePeer.py ";
constexpr char kId[] = "7201554180421";

// Migrations use a fixed port: the test and its processes have a loopback address of their own.
const std::string& Obstacle() {
    static const std::string obstacle =
        geteuid() != 0 ? "only root's machines have a directory for clients"
        : system(
              "/usr/bin/python3 -c 'import google.protobuf' 2>/dev/null && which protoc "
              ">/dev/null") != 0
            ? "needs python3-protobuf and protobuf-compiler"
        : !PrivateNetwork_Enter() || !PrivateNetwork_SetAddress("lo", "127.0.0.1", 8)
            ? "needs a network namespace"
            : "";
    return obstacle;
}

std::string Spec() {
    return std::string("'spec=migrationId = \"") + kId + "\"\nsecret = \"" + kId +
           " of the test'\\''s migration\"\n"
           "sourceAddress = \"127.0.0.1\"\ndestinationAddress = \"127.0.0.1\"\n"
           "invalidateSourceConfig = \"TRUE\"\ndestinationName = \"the |22other|22 side\"\n'";
}

// Whoever types the old command again would ruin the disks of the machine that has moved.
void ExpectRefusal(RealMachine* machine, const std::string& reason) {
    EXPECT_TRUE(machine->StartProcess({"-x"}));
    EXPECT_EQ(1, machine->Wait());
    EXPECT_THAT(machine->Log(), HasSubstr(reason));
}

// What the client prints, and "done" behind an operation that has succeeded.
std::string Ask(const RealMachine& machine, const std::string& request) {
    return RunOnHost("/usr/bin/python3 " QEV_SOURCE_DIR "/examples/client.py " +
                     machine.Path("vm.qev") + " " + request + " && echo done || true")
        .value_or("");
}

std::string Move(const RealMachine& source) {
    EXPECT_THAT(Ask(source, "Migrate.PrepareSource " + Spec()), HasSubstr("done"));
    return Ask(source, std::string("Migrate.MigrateSource dstwid=9 mid=") + kId);
}

// A machine's file moves with it: the power-on has written there what the guest must find again.
void CopyConfiguration(const RealMachine& source, const RealMachine& destination) {
    const std::string disk = LinuxGuest::kDisk;
    EXPECT_TRUE(RunOnHost("sed 's,^serial0.fileName.*,serial0.fileName = \"" +
                          destination.Path("console") + "\",; s,\"*" + disk + "\"*,\"" +
                          source.Path(disk) + "\",' " + source.Path("vm.qev") + " >" +
                          destination.Path("vm.qev")));
}

// Runs until the machine that it is for has come, or won't.
std::future<std::string> AskToReceive(RealMachine* machine,
                                      const std::vector<std::string>& options = {}) {
    EXPECT_TRUE(machine->StartProcess(options));
    const auto receive = [machine] { return Ask(*machine, "Bootstrap.Migrate " + Spec()); };
    for (int i = 0; i < 600 && !std::filesystem::exists(machine->Path("zorvan.log")); i++) {
        usleep(100'000);
    }
    return std::async(std::launch::async, receive);
}

TEST(LinuxMigrate, TheGuestRunsOnInExactlyOneProcess) {
    SKIP_WITHOUT_LINUX();
    if (!Obstacle().empty()) {
        GTEST_SKIP() << Obstacle();
    }
    LinuxGuest source(LinuxGuest::kOnAHCI + "numvcpus = 2\nhpet0.present = TRUE\nmemsize = 256\n");
    ASSERT_TRUE(source.Boot());
    const std::string sum = source.StartWork();
    source.Run("cp /tmp/w/data /kept");

    // The connection ends at each of the protocol's steps, up to the last.
    for (const std::string message : {"PRECOPY_START", "WRITE_PAGE", "WRITE_DATA", "SAVE_END",
                                      "RESTORE_START", "RESTORE_END"}) {
        SCOPED_TRACE(message);
        FILE* const peer =
            popen((kPeer + std::string("destination ") + kId + " " + message).c_str(), "r");
        char line[16];
        ASSERT_NE(nullptr, fgets(line, sizeof line, peer));
        EXPECT_THAT(Move(source), Not(HasSubstr("done")));
        EXPECT_EQ(0, pclose(peer));
        source.AwaitWork();
    }
    // A real destination is killed.
    for (const std::string moment :
         {"from state 9 to 10", "from state 10 to 11", "restoring memory"}) {
        SCOPED_TRACE(moment);
        LinuxGuest destination("");
        CopyConfiguration(source, destination);
        std::future<std::string> received = AskToReceive(&destination);
        ASSERT_TRUE(destination.AwaitLog("waiting for data"));
        std::future<std::string> moved =
            std::async(std::launch::async, [&] { return Move(source); });
        ASSERT_TRUE(destination.AwaitLog(moment));
        kill(destination.Pid(), SIGKILL);
        EXPECT_THAT(moved.get(), Not(HasSubstr("done")));
        EXPECT_EQ(-SIGKILL, destination.Wait());
        source.AwaitWork();
        received.get();
    }

    LinuxGuest destination("");
    CopyConfiguration(source, destination);
    std::future<std::string> received = AskToReceive(&destination);
    ASSERT_TRUE(destination.AwaitLog("waiting for data"));
    // The guest has its disk while the destination hangs.
    kill(destination.Pid(), SIGSTOP);
    const size_t logged = source.Log().size();
    std::future<std::string> moved = std::async(std::launch::async, [&] { return Move(source); });
    ASSERT_TRUE(source.AwaitLog("from state 1 to 2", logged));
    source.Run("sleep 1; cp /kept /copy; sync");
    EXPECT_EQ(std::future_status::timeout, moved.wait_for(std::chrono::seconds(0)));
    kill(destination.Pid(), SIGCONT);
    EXPECT_THAT(moved.get(), HasSubstr("done"));
    EXPECT_EQ(0, source.Wait());
    EXPECT_THAT(received.get(), HasSubstr("done"));
    ASSERT_TRUE(destination.Reconnect());
    EXPECT_EQ(sum, destination.Run("sync; echo 1 >/proc/sys/vm/drop_caches; md5sum </kept"));
    EXPECT_EQ(sum, destination.EndWork());
    destination.ExpectCleanLog();
    destination.PowerOff();
}

// Programs in the guest keep their connections, and the tools their clients.
TEST(LinuxMigrate, TheToolsGoOn) {
    SKIP_WITHOUT_LINUX();
    if (!Obstacle().empty()) {
        GTEST_SKIP() << Obstacle();
    }
    LinuxGuest source(LinuxGuest::kOnAHCI + LinuxGuest::kWithTools +
                      "vmci0.present = TRUE\nmachine.id = here\nmemsize = 256\n");
    ASSERT_TRUE(source.Start({"-s", "monitor.virtual_exec=software"}) && source.AwaitShell());
    source.StartTools();
    source.Run(
        "(guestTools vsockRpc machine.id.get /tmp/moved; echo done) >/tmp/answers 2>&1 &\n"
        "until grep here /tmp/answers; do sleep 0.1; done");

    LinuxGuest destination("");
    CopyConfiguration(source, destination);
    std::future<std::string> received =
        AskToReceive(&destination, {"-s", "monitor.virtual_exec=software"});
    ASSERT_TRUE(destination.AwaitLog("waiting for data"));
    EXPECT_THAT(Move(source), HasSubstr("done"));
    EXPECT_EQ(0, source.Wait());
    EXPECT_THAT(received.get(), HasSubstr("done"));
    ASSERT_TRUE(destination.Reconnect());
    EXPECT_EQ(
        destination.Run("touch /tmp/moved\n"
                        "until grep -q done /tmp/answers; do sleep 0.1; done; cat /tmp/answers"),
        "1 here\n1 here\ndone\n");
    EXPECT_EQ(destination.Run("guestTools vsockRpc machine.id.get"), "1 here\n");
    EXPECT_THAT(Ask(destination, "Tools"), HasSubstr("stateChangeSupported: true\n"));
    EXPECT_THAT(Ask(destination, "PowerState.InitiatePowerOff opType=1"), HasSubstr("done"));
    EXPECT_EQ(destination.Wait(), 0);
}

TEST(Migrate, AMachineIsLostWithItsSourceUntilItHasMoved) {
    if (!Obstacle().empty()) {
        GTEST_SKIP() << Obstacle();
    }
    for (const std::string moment : {"from state 9 to 10", "from state 10 to 11"}) {
        SCOPED_TRACE(moment);
        RealMachine source("memsize = \"256\"");
        ASSERT_TRUE(source.Start() && source.Expect("No drive can boot."));
        RealMachine destination("");
        CopyConfiguration(source, destination);
        std::future<std::string> received = AskToReceive(&destination);
        ASSERT_TRUE(destination.AwaitLog("waiting for data"));
        std::future<std::string> moved =
            std::async(std::launch::async, [&] { return Move(source); });
        ASSERT_TRUE(destination.AwaitLog(moment));
        kill(source.Pid(), SIGKILL);
        moved.get();
        EXPECT_THAT(received.get(), Not(HasSubstr("done")));
        destination.Wait();
        EXPECT_THAT(destination.Log(), Not(HasSubstr("execState/val to poweredOn")));
    }
}

// A snapshot or revert at the source's power-off would replace the disks under the guest.
TEST(Migrate, TheSourceLeavesTheDisksOfAMovedMachineAlone) {
    if (!Obstacle().empty()) {
        GTEST_SKIP() << Obstacle();
    }
    RealMachine source("memsize = \"32\"\nsnapshot.action = \"autoCommit\"");
    ASSERT_TRUE(source.Start() && source.Expect("No drive can boot."));
    EXPECT_THAT(Ask(source, "Snapshot.Take displayName=one"), HasSubstr("done"));
    const std::string snapshots = source.Path("vm.vmsd");
    const auto written = std::filesystem::last_write_time(snapshots);
    const std::string go = source.Path("go");
    FILE* const peer =
        popen((kPeer + std::string("taker ") + kId + " RESTORE_END " + go).c_str(), "r");
    char line[16];
    ASSERT_NE(nullptr, fgets(line, sizeof line, peer));
    std::future<std::string> moved = std::async(std::launch::async, [&] { return Move(source); });
    ASSERT_NE(nullptr, fgets(line, sizeof line, peer));  // the guest may run there
    EXPECT_THAT(Ask(source, "PowerState.InitiatePowerOff opType=2 forRevert=true snapshotUid=1"),
                Not(HasSubstr("done")));
    std::ofstream(go) << "x";
    EXPECT_THAT(moved.get(), HasSubstr("done"));
    EXPECT_EQ(0, pclose(peer));
    EXPECT_EQ(0, source.Wait());
    EXPECT_EQ(written, std::filesystem::last_write_time(snapshots));
}

TEST(Migrate, AGuestThatIsSwitchedOffWhileItMovesRunsNowhere) {
    if (!Obstacle().empty()) {
        GTEST_SKIP() << Obstacle();
    }
    RealMachine source("memsize = \"32\"");
    ASSERT_TRUE(source.Start() && source.Expect("No drive can boot."));
    const std::string go = source.Path("go");
    FILE* const peer =
        popen((kPeer + std::string("taker ") + kId + " RESTORE_START " + go).c_str(), "r");
    char line[16];
    ASSERT_NE(nullptr, fgets(line, sizeof line, peer));
    std::future<std::string> moved = std::async(std::launch::async, [&] { return Move(source); });
    ASSERT_NE(nullptr, fgets(line, sizeof line, peer));  // it has the machine, and could run it
    std::future<std::string> off =
        std::async(std::launch::async, [&] { return Ask(source, "Bootstrap.PriorityPowerOff"); });
    EXPECT_TRUE(source.AwaitLog("Trying hard powerOff"));
    std::ofstream(go) << "x";
    EXPECT_THAT(moved.get(), Not(HasSubstr("done")));
    EXPECT_NE(0, pclose(peer));  // the machine was never handed over
    off.get();
    EXPECT_EQ(0, source.Wait());
}

TEST(Migrate, AMachineMovesAfterACancelledMoveAndBackAgain) {
    if (!Obstacle().empty()) {
        GTEST_SKIP() << Obstacle();
    }
    RealMachine storage("");  // both have its disk
    ASSERT_TRUE(storage.MakeDisk("shared.vuvu", 16));
    const ScreenPort screen;  // the machine's on either side
    RealMachine first(screen.Settings() +
                      "memsize = \"32\"\nsata0.present = \"TRUE\"\nsata0:0.present = \"TRUE\"\n"
                      "sata0:0.fileName = \"" +
                      storage.Path("shared.vuvu") + "\"");
    RealMachine second("");
    ASSERT_TRUE(first.Start() && first.Expect("No drive can boot."));

    EXPECT_THAT(Ask(first, "Migrate.PrepareSource " + Spec()), HasSubstr("done"));
    EXPECT_THAT(Ask(first, "Snapshot.Consolidate"), HasSubstr("while a migration is in progress"));
    EXPECT_THAT(Ask(first, "Migrate.Cancel"), HasSubstr("done"));
    CopyConfiguration(first, second);
    std::future<std::string> received = AskToReceive(&second);
    ASSERT_TRUE(second.AwaitLog("waiting for data"));
    EXPECT_THAT(Ask(second, "Migrate.Cancel"), HasSubstr("done"));
    EXPECT_THAT(received.get(), Not(HasSubstr("done")));
    EXPECT_EQ(1, second.Wait());

    std::unique_ptr<RfbClient> viewer = screen.Watch();
    viewer->RequestUpdate(false);
    ASSERT_TRUE(viewer->ReadUpdate()) << viewer->error();
    const std::vector<uint32_t> picture = viewer->pixels;
    RealMachine* source = &first;
    RealMachine* destination = &second;
    for (int move = 0; move < 2; move++) {
        SCOPED_TRACE(move);
        CopyConfiguration(*source, *destination);
        std::filesystem::remove(destination->Path("zorvan.log"));
        received = AskToReceive(destination);
        ASSERT_TRUE(destination->AwaitLog("waiting for data"));
        EXPECT_THAT(Move(*source), HasSubstr("done"));
        EXPECT_EQ(0, source->Wait());
        EXPECT_THAT(received.get(), HasSubstr("done"));
        ASSERT_TRUE(destination->Reconnect());
        EXPECT_FALSE(viewer->WaitFor([] { return false; }));  // told by the end of the connection
        viewer = screen.Watch();
        EXPECT_TRUE(viewer->WaitFor([&] { return viewer->pixels == picture; })) << viewer->error();
        Ask(*destination, "PowerState.InitiateReset opType=2");
        EXPECT_TRUE(destination->Expect("No drive can boot."));
        ExpectRefusal(source, "has moved to 'the \"other\" side'");
        std::swap(source, destination);
    }
}

// The destination has taken the machine, but its answer doesn't come. The source gives up, or its
// user does.
TEST(Migrate, AMachineThatMayHaveMovedStartsWhenItsUserHasLooked) {
    if (!Obstacle().empty()) {
        GTEST_SKIP() << Obstacle();
    }
    for (const bool isKilled : {false, true}) {
        SCOPED_TRACE(isKilled);
        RealMachine source(std::string("memsize = \"32\"\nmigration.resumeVMRetries = \"1\"\n") +
                           "migration.resumeVMRetryPeriod = \"" + (isKilled ? "60" : "1") + "\"");
        ASSERT_TRUE(source.Start() && source.Expect("No drive can boot."));
        const std::string go = source.Path("go");
        FILE* const peer =
            popen((kPeer + std::string("taker ") + kId + " RESTORE_END " + go).c_str(), "r");
        char line[16];
        ASSERT_NE(nullptr, fgets(line, sizeof line, peer));
        std::future<std::string> moved =
            std::async(std::launch::async, [&] { return Move(source); });
        ASSERT_NE(nullptr, fgets(line, sizeof line, peer));  // it has the machine
        if (isKilled) {
            kill(source.Pid(), SIGKILL);
        }
        EXPECT_EQ(isKilled ? -SIGKILL : 0, source.Wait());
        EXPECT_EQ(isKilled,
                  moved.get().find("may have moved to 'the \"other\" side'") == std::string::npos);
        std::ofstream(go) << "x";
        pclose(peer);
        ExpectRefusal(&source, "may have moved to 'the \"other\" side'");
        EXPECT_TRUE(RunOnHost("sed -i /migration.qevDisabled/d " + source.Path("vm.qev")));
        EXPECT_TRUE(source.Start() && source.Expect("No drive can boot."));
    }
}

// Loaded into a destination, which then stops when it has restored the machine and is about to say
// so.
constexpr char kStopBeforeAnswer[] = R"(
#define _GNU_SOURCE
#include <dlfcn.h>
#include <signal.h>
#include <unistd.h>
ssize_t write(int fd, const void *buffer, size_t size) {
    static ssize_t (*next)(int, const void *, size_t);
    const unsigned *header = buffer;
    if (next == NULL) next = (ssize_t(*)(int, const void *, size_t))dlsym(RTLD_NEXT, "write");
    if (size == 80 && header[0] == 7 && header[1] == 0x20000) kill(getpid(), SIGSTOP);
    return next(fd, buffer, size);
}
)";

// The destination has opened the disk, and then takes longer than the source may wait. The guest's
// writes are in a file that either side would delete at the machine's power-off.
TEST(Migrate, TheSourceGetsItsDisksBackFromASlowDestination) {
    const std::string obstacle = Obstacle() + RealMachine::GetPreloadObstacle();
    if (!obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    RealMachine storage("");
    ASSERT_TRUE(storage.MakeDisk("shared.vuvu", 16));
    RealMachine source(
        "memsize = \"32\"\nskelp.maxSwitchoverSeconds = \"10\"\n"
        "sata0.present = \"TRUE\"\nsata0:0.present = \"TRUE\"\n"
        "sata0:0.mode = \"independent-nonpersistent\"\nsata0:0.fileName = \"" +
        storage.Path("shared.vuvu") + "\"");
    RealMachine destination("");
    ASSERT_TRUE(source.Start() && source.Expect("No drive can boot."));
    CopyConfiguration(source, destination);
    ASSERT_TRUE(destination.Preload(kStopBeforeAnswer));
    std::future<std::string> received = AskToReceive(&destination);
    ASSERT_TRUE(destination.AwaitLog("waiting for data"));
    std::future<std::string> moved = std::async(std::launch::async, [&] { return Move(source); });
    EXPECT_TRUE(source.AwaitLog("The disks are locked"));
    EXPECT_THAT(Ask(source, "VMAutomation"), HasSubstr("guestMemory: 32\n"));
    kill(destination.Pid(), SIGCONT);
    EXPECT_THAT(moved.get(), HasSubstr("exceeded the maximum switchover time"));
    EXPECT_THAT(received.get(), Not(HasSubstr("done")));
    destination.Wait();
    EXPECT_THAT(destination.Log(), Not(HasSubstr("execState/val to poweredOn")));
    Ask(source, "PowerState.InitiateReset opType=2");
    EXPECT_TRUE(source.Expect("No drive can boot."));
}

// Whoever listens on the port learns nothing of the guest, which runs on.
TEST(Migrate, AMachineGoesToNobodyWhoDoesNotKnowTheSecret) {
    if (!Obstacle().empty()) {
        GTEST_SKIP() << Obstacle();
    }
    RealMachine source("memsize = \"32\"");
    ASSERT_TRUE(source.Start() && source.Expect("No drive can boot."));
    const struct {
        const char* peer;
        const char* reason;
    } cases[] = {{"ignorant", "isn't the destination"}, {"silent", "doesn't answer"}};
    for (const auto& row : cases) {
        FILE* const peer =
            popen((kPeer + std::string("destination ") + kId + " " + row.peer).c_str(), "r");
        char line[16];
        ASSERT_NE(nullptr, fgets(line, sizeof line, peer));
        EXPECT_THAT(Move(source), HasSubstr(row.reason));
        EXPECT_EQ(0, pclose(peer));
    }
    EXPECT_THAT(source.Log(), Not(HasSubstr("from state 2 to 4")));
    Ask(source, "PowerState.InitiateReset opType=2");
    EXPECT_TRUE(source.Expect("No drive can boot."));
}

// Loaded into a destination whose host has almost no memory left.
constexpr char kFullHost[] = R"(
#define _GNU_SOURCE
#include <dlfcn.h>
#include <stdio.h>
#include <string.h>
FILE *fopen64(const char *path, const char *mode) {
    FILE *(*next)(const char *, const char *) = dlsym(RTLD_NEXT, "fopen64");
    if (strcmp(path, "/proc/meminfo") != 0) return next(path, mode);
    FILE *file = tmpfile();
    fputs("MemTotal: 4000000 kB\nMemAvailable: 50000 kB\n", file);
    rewind(file);
    return file;
}
)";

// The other programs there would be ended for it.
TEST(Migrate, AMachineGoesOnWhereItIsWhenTheOtherHostIsFull) {
    const std::string obstacle = Obstacle() + RealMachine::GetPreloadObstacle();
    if (!obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    RealMachine source("memsize = \"32\"");
    ASSERT_TRUE(source.Start() && source.Expect("No drive can boot."));
    RealMachine destination("");
    CopyConfiguration(source, destination);
    ASSERT_TRUE(destination.Preload(kFullHost));
    std::future<std::string> received = AskToReceive(&destination);
    ASSERT_TRUE(destination.AwaitLog("waiting for data"));
    EXPECT_THAT(Move(source), Not(HasSubstr("done")));
    EXPECT_THAT(received.get(), HasSubstr("too little free memory"));
    EXPECT_EQ(1, destination.Wait());
    Ask(source, "PowerState.InitiateReset opType=2");
    EXPECT_TRUE(source.Expect("No drive can boot."));
}

TEST(Migrate, NoForgedMachineRuns) {
    if (!Obstacle().empty()) {
        GTEST_SKIP() << Obstacle();
    }
    RealMachine source("memsize = \"32\"");  // it only stands for the one that is awaited
    ASSERT_TRUE(source.Start() && source.Expect("No drive can boot."));
    for (const std::string fault :
         {"type", "largeType", "version", "pageBehindEnd", "pageWraps", "shortPageAtEnd",
          "dataWraps", "dataFarAway", "hugeBody", "noCheckpoint", "hangUp"}) {
        SCOPED_TRACE(fault);
        RealMachine destination("");
        CopyConfiguration(source, destination);
        std::future<std::string> received = AskToReceive(&destination);
        ASSERT_TRUE(destination.AwaitLog("waiting for data"));
        EXPECT_TRUE(RunOnHost(kPeer + std::string("source ") + kId + " 8192 " + fault));
        EXPECT_THAT(received.get(), Not(HasSubstr("done")));
        EXPECT_EQ(1, destination.Wait());
        EXPECT_THAT(destination.Log(), HasSubstr("Refused a message of another migration"));
        EXPECT_THAT(destination.Log(), HasSubstr("doesn't know the migration's secret"));
        EXPECT_THAT(destination.Log(), Not(HasSubstr("execState/val to poweredOn")));
    }
}

// The destination waits for room for its answers, and serves clients meanwhile.
TEST(Migrate, ADestinationCanBeCancelledWhoseSourceDoesNotListen) {
    if (!Obstacle().empty()) {
        GTEST_SKIP() << Obstacle();
    }
    RealMachine source("memsize = \"32\"");
    ASSERT_TRUE(source.Start() && source.Expect("No drive can boot."));
    RealMachine destination("");
    CopyConfiguration(source, destination);
    std::future<std::string> received = AskToReceive(&destination);
    ASSERT_TRUE(destination.AwaitLog("waiting for data"));
    FILE* const peer = popen((kPeer + std::string("source ") + kId + " 8192 deaf").c_str(), "r");
    char line[16];
    ASSERT_NE(nullptr, fgets(line, sizeof line, peer));
    Ask(destination, "Migrate.Cancel");
    EXPECT_THAT(received.get(), HasSubstr("cancelled"));
    EXPECT_EQ(1, destination.Wait());
    EXPECT_EQ(0, pclose(peer));
    EXPECT_THAT(destination.Log(), HasSubstr("Unable to send reply: Closed socket"));
}

// Both the file and the item that names it are the manager's.
TEST(Migrate, TheHostLogKeepsWhatAManagerHasWritten) {
    if (!Obstacle().empty()) {
        GTEST_SKIP() << Obstacle();
    }
    const TestDirectory directory;
    const std::string path = directory.Path("vm.hlog");
    const std::string file = directory.Path("copied");
    std::ofstream(file) << "x";
    const auto written =
        Hostlog_Create(path.c_str(), "manager", HostlogToFrom::From, HostlogOpType::Skelp);
    Hostlog_Set(written.get(), {.migrationId = std::stoull(kId)});
    ASSERT_TRUE(Hostlog_AddCleanupItem(written.get(), HostlogItemType::File, false, file) &&
                Hostlog_Flush(written.get()));

    RealMachine destination("memsize = \"32\"\nmigrate.hostlog = \"" + path + "\"");
    // It has never run, so its file lacks what a machine in motion needs.
    EXPECT_THAT(AskToReceive(&destination).get(), Not(HasSubstr("done")));
    EXPECT_EQ(1, destination.Wait());
    const auto kept = Hostlog_Load(path);
    ASSERT_NE(nullptr, kept);
    EXPECT_EQ(HostlogState::Failure, Hostlog_Get(kept.get(), true).state);
    EXPECT_TRUE(Hostlog_HasItem(kept.get(), file));

    // A file of another kind doesn't become one.
    RealMachine other("memsize = \"32\"\nmigrate.hostlog = \"" + file + "\"");
    EXPECT_THAT(AskToReceive(&other).get(), Not(HasSubstr("done")));
    EXPECT_EQ(1, other.Wait());
    EXPECT_EQ(1U, std::filesystem::file_size(file));
}

}  // namespace
