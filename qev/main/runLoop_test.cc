// Whole power cycles, each in a process of its own, with a monitor whose virtual CPU only waits.
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/prctl.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "lib/aiomgr/aioMgr.h"
#include "lib/disklib/diskLib.h"
#include "lib/log/log.h"
#include "lib/log/testing/logTest.h"
#include "lib/misc/testing/testProcess.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/snapshotQEV.h"
#include "qev/main/appState.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/moduleTable.h"
#include "qev/main/pollQEV.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/operations/operations.h"
#include "qev/zorad/zoradBootstrap.h"
#include "vmcore/monitorLoop.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// What happens in a case; every function runs on the main thread and may be null.
struct Script {
    bool (*powerOn)() = nullptr;  // a module's, late in the table
    void (*started)() = nullptr;  // from the main loop, when the virtual CPU runs
    void (*stopped)() = nullptr;  // when it has ended
    void (*ended)() = nullptr;    // while the machine powers off
    bool (*cancel)(uint64_t row) = nullptr;
} script;

int cycles = 0;
SnapshotError revertResult;
bool signalsDuringRevert = false;
bool deviceResetResult = false;
std::atomic<bool> vcpuRuns = false;
std::atomic<bool> vcpuStops = false;
int passesToStop = 0;  // of the main loop, which others wake while the virtual CPU still runs
std::thread vcpu;

void Event(const char* what) { Log("EVENT %s\n", what); }

// For the script, whose process the test's own checks don't see.
void Require(bool ok) {
    if (!ok) {
        Event("unexpected answer");
    }
}

bool LatePowerOn() {
    Event("on");
    return script.powerOn == nullptr || script.powerOn();
}
bool LastPowerOn() {
    Event("last on");
    return true;
}
void LastPowerOff(Device*) { Event("last off"); }
void OnlyPowerOff(Device*) {
    Event("off");
    if (script.ended != nullptr) {
        script.ended();
    }
}
bool NoMachine() { return true; }

void AfterStart(void*) { script.started(); }

}  // namespace

// Rows that show the order. The real modules' rows take the second place in a test.
POWERON_ROW(23, "MonitorLoop", NoMachine, nullptr);  // also on hosts that could run one
POWERON_ROW(42, "MACFilter", nullptr, OnlyPowerOff);
POWERON_ROW(164, "ZoradSample", LatePowerOn, nullptr);
POWERON_ROW(166, "DnD", LastPowerOn, LastPowerOff);

// An ordinary user can't have the one of the host.
static std::string socketRoot;
std::string CnxRootDir() { return socketRoot; }

// Whoever waits for seconds here watches a process that hangs.
unsigned sleep(unsigned seconds) { return static_cast<unsigned>(usleep(seconds * 20'000)); }

void MonitorLoop_StartVCPU0() {
    cycles++;
    Event("run");
    vcpuRuns = true;
    vcpuStops = false;
    vcpu = std::thread([] {
        vcpuStops.wait(false);
        vcpuRuns = false;
        QEV_WakeMainLoop();
    });
    EXPECT_EQ(Poll_Callback(PollMaskMain, 0, AfterStart, nullptr, PollRTime, 0, nullptr),
              PollSuccess);
}
bool MonitorLoop_VCPUsRunning() {
    if (passesToStop > 0) {
        QEV_WakeMainLoop();
        if (--passesToStop == 0) {
            vcpuStops = true;
            vcpuStops.notify_all();
        }
    }
    return vcpuRuns;
}
void MonitorLoop_StopVCPUs() {
    Event("stop");
    passesToStop = 2;
    QEV_WakeMainLoop();
}
void MonitorLoop_DestroyVCPUThreads() {
    vcpu.join();
    if (script.stopped != nullptr) {
        script.stopped();
    }
}

bool Zorad_SetPowerOnProgress(uint64_t done, uint64_t) {
    return script.cancel != nullptr && script.cancel(done);
}

void Devices_Reset(Device*, DeviceDoneFn done) {
    Event("reset");
    done(deviceResetResult);
}

SnapshotError SnapshotQEV_Revert(uint32_t uid) {
    Event(uid == 7 ? "revert to 7" : "revert");
    if (signalsDuringRevert) {
        raise(SIGHUP);
        raise(SIGTERM);
    }
    return revertResult;
}

namespace {

class RunLoopTest : public LogTest {
  protected:
    // Runs a process with the machine's file and returns its exit status.
    int Run(const Script& newScript, const std::string& settings) {
        std::ofstream(machine_) << "config.version = \"8\"\nvirtualHW.version = \"16\"\n"
                                   "guestOS = \"other\"\n"
                                   "qev.allowNested = \"TRUE\"\n"
                                << settings;
        socketRoot = directory_.Path("sockets");
        return TestProcess_Run(directory_.Path("stderr"), [&] {
            StartFile();
            script = newScript;
            VThread_Init("qev");
            ConfigDB_InitDictionaries(ConfigManagedVM::No);
            ConfigDB_SetFromString(ConfigLayer::NonPersistent, "gui.shellMsg=TRUE",
                                   ConfigReplace::No);
            PollQEV_Install();
            AIOMgr_Init();
            Require(DiskLib_Init());
            Require(ModuleTable_Init() && ConfigDB_Load(machine_));
            QEVRequestPowerOn();
            QEV_Run();
        });
    }
    std::vector<std::string> Events() const {
        std::vector<std::string> events;
        for (const std::string& line : Lines()) {
            if (const size_t found = line.find("EVENT "); found != std::string::npos) {
                events.push_back(line.substr(found + 6));
            }
        }
        return events;
    }
    static std::string ReadAll(const std::string& path) {
        std::string text;
        for (const std::string& line : LogTest_ReadLines(path)) {
            text += line + "\n";
        }
        return text;
    }
    std::string Stderr() const { return ReadAll(directory_.Path("stderr")); }
    std::string Machine() const { return ReadAll(machine_); }

    const std::string machine_ = directory_.Path("test.qev");
};

void RequestPowerOff() { Require(QEVRequestPowerOff()); }

TEST_F(RunLoopTest, PowersOffInReverseOrderAndEnds) {
    EXPECT_EQ(Run({.started = RequestPowerOff}, ""), 0);
    EXPECT_THAT(Events(), ElementsAre("on", "last on", "run", "stop", "last off", "off"));
    EXPECT_THAT(Machine(), HasSubstr("cleanShutdown = \"TRUE\""));
    EXPECT_THAT(Lines(), Contains("I125: QEV idle exit"));
    EXPECT_THAT(Lines(), Contains("I125: QEV exit (0)."));
}

// The outcome takes the command out of the database.
TEST_F(RunLoopTest, APowerOffAnswersCommandsThatNobodyHasRead) {
    static constexpr char kCommand[] = "/vm/#_QEV/qev/snapshot/cmd/##1/op";
    const Script overtaken = {
        .started = RequestPowerOff,
        .stopped =
            [] { Require(Vmdb_Set(QEVVmdb_AllocCtx().get(), kCommand, "stun") == VMDB_SUCCESS); },
        .ended = [] { Require(Vmdb_IsSet(QEVVmdb_AllocCtx().get(), kCommand) == VMDB_FALSE); }};
    EXPECT_EQ(Run(overtaken, ""), 0);
    EXPECT_THAT(Events(), ElementsAre("on", "last on", "run", "stop", "last off", "off"));
}

// The virtual CPU reports its start only afterwards, which must not fail the request.
TEST_F(RunLoopTest, AClientPowersAStartingMachineOff) {
    static constexpr char kState[] = "/vm/#_QEV/qev/execState/";
    const Script early = {
        .started =
            [] {
                const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
                const std::string request = std::string(kState) + "req/#1/";
                Require(Vmdb_Set(context.get(), request + "val", "poweredOff") >= 0);
                Require(Vmdb_Set(context.get(), request + "param/softOption", "hard") >= 0);
                Require(Vmdb_Set(context.get(), std::string(kState) + "new", request) >= 0);
            },
        .stopped = [] { QEV_ReportPoweredOn(true); },
        .ended =
            [] {
                Require(Vmdb_IsSet(QEVVmdb_AllocCtx().get(),
                                   std::string(kState) + "req/#1/status") == VMDB_FALSE);
            }};
    EXPECT_EQ(Run(early, ""), 0);
    EXPECT_THAT(Events(), ElementsAre("on", "last on", "run", "stop", "last off", "off"));
}

TEST_F(RunLoopTest, AFailedPowerOnUndoesWhatWasDone) {
    struct {
        const char* what;
        Script script;
        const char* told;
    } const cases[] = {
        {"with a reason",
         {.powerOn =
              [] {
                  Msg_AppendFormatted("@&!*@*@(msg.test)The reason.\n");
                  return false;
              }},
         "The reason.\nModule 'ZoradSample' power on failed.\n"},
        {"without one",
         {.powerOn = [] { return false; }},
         "Module 'ZoradSample' power on failed.\n"},
        {"cancelled by the user", {.cancel = [](uint64_t row) { return row == 164; }}, ""},
    };
    for (const auto& [what, failing, told] : cases) {
        SCOPED_TRACE(what);
        EXPECT_EQ(Run(failing, ""), 1);
        EXPECT_THAT(Events(), ElementsAre("on", "off"));
        EXPECT_THAT(Stderr(), HasSubstr(told));
        EXPECT_THAT(Machine(), Not(HasSubstr("cleanShutdown")));
    }
}

TEST_F(RunLoopTest, AResetWalksTheTableAgain) {
    const Script twice = {
        .started =
            [] {
                QEV_ReportPoweredOn(true);
                if (cycles == 2) {
                    RequestPowerOff();
                } else {
                    Require(QEVRequestReset());
                    Require(QEVRequestReset());  // the same one
                }
            },
        // Others wait until the next machine runs.
        .ended = [] { Require(cycles == 2 || Operations_IsUnderWay(Operation::Restart)); }};
    EXPECT_EQ(Run(twice, "qev.reset.powerOff = \"TRUE\"\n"), 0);
    EXPECT_THAT(Events(), ElementsAre("on", "last on", "run", "stop", "last off", "off",  //
                                      "on", "last on", "run", "stop", "last off", "off"));
}

TEST_F(RunLoopTest, APowerOffRightBehindAResetIsNotLost) {
    const Script both = {.started = [] {
        QEV_ReportPoweredOn(true);
        if (cycles == 1) {
            Require(QEVRequestReset());
            RequestPowerOff();
        }
    }};
    EXPECT_EQ(Run(both, "qev.reset.powerOff = \"TRUE\"\n"), 0);
    EXPECT_THAT(Events(), ElementsAre("on", "last on", "run", "stop", "last off", "off",  //
                                      "on", "last on", "run", "stop", "last off", "off"));
}

TEST_F(RunLoopTest, AResetOfTheDevicesKeepsTheMachineOn) {
    const Script resetAndPowerOff = {.started = [] {
        QEV_ReportPoweredOn(true);
        Require(AppState_Get(AppStateVariable::Power) == APPSTATE_POWERED_ON);
        Require(QEVRequestReset());
        Require(theCurrentVM->runState == VM_RUNNING);
        RequestPowerOff();
    }};
    deviceResetResult = true;
    EXPECT_EQ(Run(resetAndPowerOff, ""), 0);
    EXPECT_THAT(Events(), ElementsAre("on", "last on", "run", "reset", "stop", "last off", "off"));

    deviceResetResult = false;
    EXPECT_EQ(Run({.started = [] { Require(QEVRequestReset()); }}, ""), 0);
    EXPECT_THAT(Events(), ElementsAre("on", "last on", "run", "reset", "stop", "last off", "off"));
    EXPECT_THAT(Stderr(), HasSubstr("The virtual machine failed to reset and must power off."));
}

TEST_F(RunLoopTest, ARevertFollowsThePowerOff) {
    const Script revert = {.started = [] { QEVRequestRevert(7); }};
    EXPECT_EQ(Run(revert, ""), 0);
    EXPECT_EQ(Events().back(), "revert to 7");
    EXPECT_THAT(Machine(), HasSubstr("cleanShutdown = \"FALSE\""));

    revertResult = {SNAPSHOT_E_DISKLIB, DISKLIB_NOSPACE};
    EXPECT_EQ(Run(revert, "coreDumpOnPanic = \"FALSE\"\n"), 255);
    EXPECT_THAT(Stderr(), HasSubstr("Revert to snapshot 7 failed.\n"
                                    "There is not enough space"));
}

TEST_F(RunLoopTest, AModuleCanKeepTheGuestFromStarting) {
    const Script noStart = {.powerOn = [] {
        theCurrentVM->runState = VM_NO_START;
        return true;
    }};
    EXPECT_EQ(Run(noStart, ""), 0);
    EXPECT_THAT(Events(), ElementsAre("on", "last on", "last off", "off"));
}

TEST_F(RunLoopTest, RequestsBeforeTheMachineRuns) {
    const Script early = {.powerOn =
                              [] {
                                  QEVRequestPowerOn();
                                  Require(!QEVRequestReset());
                                  Require(!QEV_SoftHalt(nullptr, nullptr));
                                  QEVRequestPowerOff();
                                  return true;
                              },
                          .started = [] { QEV_ReportPoweredOn(true); }};
    EXPECT_EQ(Run(early, ""), 0);
    EXPECT_THAT(Events(), ElementsAre("on", "last on", "run", "stop", "last off", "off"));
    EXPECT_THAT(Lines(), Contains("W115: Ignoring power on request (already powered on)."));
    EXPECT_THAT(Lines(), Contains("W115: VM reset: The virtual machine is not initialized yet."));
    EXPECT_THAT(Lines(), Contains("W115: QEV: attempted to do a soft halt while not in the correct "
                                  "state. Ignored..."));
}

TEST_F(RunLoopTest, Signals) {
    const Script signals = {.started = [] {
        raise(SIGINT);
        raise(SIGTERM);
    }};
    EXPECT_EQ(Run(signals, "signal.powerOffOnTERM = \"TRUE\"\n"), 0);
    EXPECT_THAT(Lines(), Contains("W115: Interrupt ignored."));
    EXPECT_THAT(Lines(), Contains("W115: SIG: Powering off on a SIGTERM"));
    EXPECT_EQ(Events().back(), "off");

    // Nobody asked for it. Where a hang-up would suspend the machine, the process waits for one.
    for (const char* const settings : {"", "signal.suspendOnHUP = \"TRUE\"\n"}) {
        EXPECT_EQ(Run(signals, settings), -SIGTERM);
    }
}

TEST_F(RunLoopTest, ASignalDuringARestartIsNotLost) {
    static constexpr auto kSignal = [] {
        if (cycles == 1) {
            raise(SIGTERM);
        }
        return true;
    };
    Script restart = {.started = [] {
        QEV_ReportPoweredOn(true);
        if (cycles == 1) {
            Require(QEVRequestReset());
        }
    }};
    for (const bool early : {true, false}) {
        restart.powerOn = early ? nullptr : +kSignal;
        restart.ended = early ? +[] { kSignal(); } : nullptr;
        EXPECT_EQ(Run(restart, "qev.reset.powerOff = TRUE\nsignal.powerOffOnTERM = TRUE\n"), 0);
        EXPECT_THAT(Events(), ElementsAre("on", "last on", "run", "stop", "last off", "off",  //
                                          "on", "last on", "run", "stop", "last off", "off"));
    }
}

// Its disk is on a file server that is gone. Two signals at once are those of a host that shuts
// down.
TEST_F(RunLoopTest, AHungPowerOffEndsWhenItIsToldToAgain) {
    static constexpr auto kTellAgainAndAgain = [] {
        const pid_t machine = getpid();
        if (fork() == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            for (;; usleep(50'000)) {
                kill(machine, SIGTERM);
            }
        }
    };
    const struct {
        const char* name;
        void (*hang)();
        int status;
    } rows[] = {
        {"in the kernel",
         [] {
             kTellAgainAndAgain();
             if (vfork() == 0) {  // which the parent waits for as for a disk
                 prctl(PR_SET_PDEATHSIG, SIGKILL);
                 for (;;) {
                     pause();
                 }
             }
         },
         -SIGTERM},
        {"for another thread",
         [] {
             kTellAgainAndAgain();
             for (;;) {
                 pause();
             }
         },
         -SIGTERM},
        {"for a while",
         [] {
             raise(SIGTERM);
             raise(SIGTERM);
             usleep(600'000);
         },
         0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const Script script = {.started = [] { QEVRequestPowerOff(); }, .ended = row.hang};
        EXPECT_EQ(Run(script, "signal.powerOffOnTERM = TRUE\n"), row.status);
    }
}

// As when the host shuts down.
TEST_F(RunLoopTest, ASignalDoesntCutOffARevert) {
    signalsDuringRevert = true;
    revertResult = {};
    const Script revert = {.started = [] { QEVRequestRevert(7); }};
    EXPECT_EQ(Run(revert, "signal.suspendOnHUP = TRUE\n"), 0);
    EXPECT_THAT(Lines(), Contains(HasSubstr("Revert to snapshot 7 succeeded.")));
    signalsDuringRevert = false;
}

TEST_F(RunLoopTest, ReportsEachModulesTime) {
    EXPECT_EQ(Run({.started = RequestPowerOff}, "poweron.timing = \"TRUE\"\n"), 0);
    const std::vector<std::string> lines = Lines();
    const auto isTime = [](const std::string& line) {
        return line.starts_with("W115: PowerOn: ") && line.ends_with(" us");
    };
    EXPECT_EQ(std::ranges::count_if(lines, isTime),
              static_cast<ptrdiff_t>(std::size(moduleRows::kPowerOn)));
}

}  // namespace
