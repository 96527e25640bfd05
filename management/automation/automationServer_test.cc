// The automation server over a pair of sockets, with a pretended machine.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include "lib/asyncsocket/testing/asyncSocketTest.h"
#include "lib/misc/host/process.h"
#include "management/automation/automationInt.h"
#include "management/automation/powerCommands.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/appState.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/powerCycleInt.h"
#include "qev/main/vm.h"

// Drives the automation server inside the test process through socket pairs and checks which
// requests are answered, with what error and in what order. The tests but the last write requests
// with Ask and read the answers with Hear; both turn the loop, since the server runs in the same
// thread. Between the two they change what the server looks at: the run state of theCurrentVM,
// restarts, the open dialogs or the application state. The fixture starts each test with a running
// machine that isn't encrypted, and closes the remaining connections before it deletes that
// machine.
static std::shared_ptr<const CryptoKey> machineKey;  // null for a machine that isn't encrypted
std::shared_ptr<const CryptoKey> ConfigDB_GetDataFileKey() { return machineKey; }
bool ConfigDB_IsEncrypted() { return machineKey != nullptr; }

CheckpointMode Checkpoint_GetMode() { return CHECKPOINT_MODE_IDLE; }
unsigned QEVVmdb_GetNumConnections(const char*) { return 0; }
void Checkpoint_SuspendEx(uint32_t, CheckpointProgressFn, void*, CheckpointSuspendDoneFn, void*) {}
// Says yes and does nothing more, as does the reset below. A power command therefore stays
// unanswered until the test itself reports or discards it.
bool QEVRequestPowerOff() { return true; }
bool QEVRequestReset() { return true; }
void QEV_StopVCPUs(bool, const char*) {}

// TearDown doesn't set this back, so a test that sets it must clear it again.
static bool restarts = false;
bool PowerCycle_IsRestarting() { return restarts; }

namespace {

constexpr uint32_t kHard = 0;

class AutomationServer : public AsyncSocketTest {
  protected:
    void SetUp() override {
        AsyncSocketTest::SetUp();
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        vmAutomation = {.initialized = true};
        theCurrentVM = new VM;
        theCurrentVM->runState = VM_RUNNING;
        theCurrentVM->checkpoint = reinterpret_cast<CheckpointState*>(this);  // never looked at
    }
    void TearDown() override {
        // Connections go first, while the machine and the configuration still exist. The loop
        // walks a copy of the list, as closing may change the list itself.
        for (const VMAutomationConnectionPtr& connection :
             std::vector(VMAutomation_GetConnections())) {
            VMAutomationCloseConnection(connection, VMAutomationEnd::Closed);
        }
        // The global is null before the destructor runs, so nothing called from there finds a
        // machine half destroyed.
        delete std::exchange(theCurrentVM, nullptr);
        machineKey.reset();
        vmAutomation = {};
        ConfigDB_Exit();
        AsyncSocketTest::TearDown();
    }

    // The server end goes to the connection; the client end is returned and closes with its
    // Descriptor. This pair can block, which is why Hear asks for MSG_DONTWAIT.
    static Descriptor Connect(bool privileged = true) {
        int ends[2] = {-1, -1};
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        const VMAutomationConnectionPtr connection =
            VMAutomationNewConnection(ends[0], privileged, false);
        VMAutomationAddConnection(connection);
        VMAutomationListenForNextMessage(connection);
        return Descriptor(ends[1]);
    }
    // Sends the same four-byte body with every command, also with those that have no use for it.
    // The passes at the end let the server take the request in before the test changes anything
    // else.
    static void Ask(const Descriptor& client, JolCommand command, uint64_t cookie) {
        std::vector<uint8_t> body;
        JolMsg_Append<uint32_t>(&body, kHard);
        const std::vector<uint8_t> request = JolMsg_NewRequest(command, cookie, 0, body);
        EXPECT_EQ(write(client.Get(), request.data(), request.size()),
                  static_cast<ssize_t>(request.size()));
        RunPasses();
    }
    // The answers that have come, as "COOKIE:ERROR ", without events.
    static std::string Hear(const Descriptor& client) {
        RunPasses();
        std::string answers;
        std::vector<uint8_t> bytes(kJolHeaderSize);
        // Stops at the first read that finds no whole header. Once a header has come, its body is
        // waited for.
        while (recv(client.Get(), bytes.data(), bytes.size(), MSG_DONTWAIT) ==
               static_cast<ssize_t>(bytes.size())) {
            JolResponseHeader response;
            EXPECT_EQ(JolMsg_CheckResponse(bytes, &response), JOL_OK);
            std::vector<uint8_t> body(response.common.bodyLength);
            if (!body.empty()) {
                EXPECT_EQ(recv(client.Get(), body.data(), body.size(), MSG_WAITALL),
                          static_cast<ssize_t>(body.size()));
            }
            // The body of an event has been read by now, though it is left out of the result;
            // otherwise the next header would be read from the middle of it. An answer to cookie 4
            // without error adds "4:0 ".
            if ((response.common.flags & JOL_MSG_EVENT) == 0) {
                answers +=
                    std::to_string(response.cookie) + ":" + std::to_string(response.error) + " ";
            }
        }
        return answers;
    }
};

TEST_F(AutomationServer, WaitsForDialogs) {
    const Descriptor first = Connect();
    const Descriptor second = Connect();
    // Holds back the pauses and the unpause of both clients, but not the nonce, which is why only
    // 4 is answered at first.
    VMAutomation_OpenUIDialog(false);
    Ask(first, JOL_COMMAND_VM_PAUSE, 1);
    Ask(second, JOL_COMMAND_VM_PAUSE, 2);
    Ask(first, JOL_COMMAND_VM_UNPAUSE, 3);
    Ask(first, JOL_COMMAND_GENERATE_NONCE, 4);
    EXPECT_EQ(Hear(first), "4:0 ");
    VMAutomation_OpenUIDialog(true);  // and there is nobody to answer it
    Ask(second, JOL_COMMAND_VM_PAUSE, 5);
    EXPECT_EQ(Hear(second), "5:3028 ");
    Ask(second, JOL_COMMAND_VM_RESET, 6);  // ends it, and waits for whoever has asked
    EXPECT_EQ(Hear(second), "");
    // One of the two dialogs is still open, so processing the queue here must answer nobody.
    VMAutomation_CloseUIDialog(true);
    VMAutomationProcessQueuedCommands();
    EXPECT_EQ(Hear(first), "");
    VMAutomation_CloseUIDialog(false);
    VMAutomation_CloseUIDialog(false);  // never below 0
    VMAutomationProcessQueuedCommands();
    EXPECT_EQ(Hear(first), "1:0 3:0 ");
    EXPECT_EQ(Hear(second), "2:0 ");
    // Shows that the queue keeps one order for both clients: pause 1, pause 2, unpause 3. Had 2
    // been carried out after 3, the machine would be paused now.
    EXPECT_FALSE(VMAutomation_IsPaused());
}

TEST_F(AutomationServer, WaitsForTheMachine) {
    const Descriptor client = Connect();
    theCurrentVM->runState = VM_POWERING_ON;
    Ask(client, JOL_COMMAND_VM_PAUSE, 1);
    EXPECT_EQ(Hear(client), "");
    // A requested reset counts as a wait only while the machine is restarting. Without that, a
    // machine that is going down refuses at once, as request 5 shows with 3006, which is
    // JOL_E_VM_NOT_RUNNING.
    restarts = true;
    theCurrentVM->runState = VM_RESET_REQUESTED;
    Ask(client, JOL_COMMAND_VM_UNPAUSE, 2);
    EXPECT_EQ(Hear(client), "");
    restarts = false;
    theCurrentVM->runState = VM_RUNNING;
    Ask(client, JOL_COMMAND_VM_PAUSE, 3);
    EXPECT_EQ(Hear(client), "1:0 2:0 3:0 ");
    Ask(client, JOL_COMMAND_VM_UNPAUSE, 4);
    theCurrentVM->runState = VM_POWER_OFF_REQUESTED;
    Ask(client, JOL_COMMAND_VM_PAUSE, 5);
    EXPECT_EQ(Hear(client), "4:0 5:3006 ");
}

TEST_F(AutomationServer, EndsTheQuestionsOfAMachineThatStarts) {
    const Descriptor client = Connect();
    theCurrentVM->runState = VM_POWERING_ON;
    Ask(client, JOL_COMMAND_VM_RESET, 1);
    // A waiting reset leaves the questions open; only the power-off ends them. When the queue is
    // refused, the reset fails with 3006 while the power-off succeeds, since the machine is not
    // running.
    EXPECT_FALSE(VUI_IsEndingForPowerOff());
    Ask(client, JOL_COMMAND_VM_POWEROFF, 2);
    EXPECT_TRUE(VUI_IsEndingForPowerOff());
    EXPECT_EQ(Hear(client), "");
    VMAutomation_RefuseQueuedCommands();  // the answer has kept it from starting
    EXPECT_EQ(Hear(client), "1:3006 2:0 ");
    EXPECT_FALSE(VUI_IsEndingForPowerOff());
}

TEST_F(AutomationServer, EndsTheQuestionsThatComeBeforeTheMachine) {
    const Descriptor client = Connect();
    // Taken aside so that the server finds no machine, and put back at the end for TearDown to
    // delete.
    VM* const machine = std::exchange(theCurrentVM, nullptr);
    vmAutomation.qevIsInitializing = true;
    PowerCycleMove(PowerEvent::PowerOn);
    Ask(client, JOL_COMMAND_VM_POWEROFF, 1);
    EXPECT_EQ(Hear(client), "");
    EXPECT_TRUE(VUI_IsEndingForPowerOff());
    VMAutomation_RefuseQueuedCommands();
    EXPECT_EQ(Hear(client), "1:0 ");
    // The power cycle outlives the test and TearDown doesn't touch it, so the test itself moves it
    // on from PowerOn.
    PowerCycleMove(PowerEvent::Fail);
    PowerCycleMove(PowerEvent::Stop);
    theCurrentVM = machine;
}

TEST_F(AutomationServer, AnswersWhatAPowerOffEnds) {
    const Descriptor client = Connect();
    const Descriptor gone = Connect();
    Ask(client, JOL_COMMAND_VM_POWEROFF, 1);
    Ask(client, JOL_COMMAND_VM_RESET, 2);
    Ask(client, JOL_COMMAND_VM_SUSPEND, 3);
    Ask(gone, JOL_COMMAND_VM_RESET, 4);
    // The front connection is the one made last, that is the one of gone. Its reset is dropped
    // without an answer, and the three requests of the other client stay.
    VMAutomationCloseConnection(VMAutomation_GetConnections().front(), VMAutomationEnd::Closed);
    EXPECT_EQ(Hear(gone), "");
    EXPECT_EQ(Hear(client), "");
    // Null means every connection. The answers come newest first, hence 3, 2, 1: suspend and reset
    // fail, the power-off has what it wanted.
    VMAutomationDiscardActiveCommands(nullptr, VMAutomationEnd::PowerOff);
    EXPECT_EQ(Hear(client), "3:3006 2:3006 1:0 ");
    Ask(client, JOL_COMMAND_VM_SUSPEND, 3);
    EXPECT_EQ(Hear(client), "");
    // The same end now finds the machine suspended, so the suspend succeeds. The state is set back
    // afterwards because the fixture leaves it alone.
    AppState_Set(AppStateVariable::Checkpoint, APPSTATE_SUSPENDED);
    VMAutomationDiscardActiveCommands(nullptr, VMAutomationEnd::PowerOff);
    EXPECT_EQ(Hear(client), "3:0 ");
    AppState_Set(AppStateVariable::Checkpoint, APPSTATE_NO_CHECKPOINT);

    Ask(client, JOL_COMMAND_VM_RESET, 5);
    VMAutomation_ReportPowerOpFinished(static_cast<int>(AppStateVariable::Power),
                                       APPSTATE_POWERED_ON, true, 0);
    EXPECT_EQ(Hear(client), "5:0 ");
}

TEST_F(AutomationServer, LetsOnlyKeyHoldersCommandAnEncryptedMachine) {
    const CryptoCipher* cipher = nullptr;
    std::unique_ptr<CryptoKey> key;
    ASSERT_EQ(CryptoCipher_FromString("AES-128", &cipher), CryptoError::Success);
    ASSERT_EQ(CryptoKey_Create(cipher, Secret_AsBytes("KKKKKKKKKKKKKKKK"), &key),
              CryptoError::Success);
    // From here on ConfigDB_IsEncrypted is true, until TearDown drops the key.
    machineKey = std::move(key);
    Descriptor client = Connect();
    // The place in this list is the number in the new process, so the client socket becomes
    // descriptor 3, which the arguments name.
    const int streams[] = {0, 1, 2, client.Get()};
    const std::vector<std::string> arguments = {
        "/usr/bin/python3", QEV_SOURCE_DIR "/management/automation/testing/automationClient.py",
        "--socket", "3", "proves_its_key"};
    pid_t pid = -1;
    ASSERT_EQ(Process_Spawn(arguments, {.descriptors = streams}, &pid), 0);
    // Leaves the new process as the only holder of the client end.
    client.Reset();
    int status = -1;
    // Sends an event on every turn, so that events are due both before and after the key has been
    // proved. WNOHANG keeps the loop turning; a wait that blocked would stop the server the
    // process is talking to.
    RunUntil([&] {
        VMAutomationSendPausedEvent(true);
        return waitpid(pid, &status, WNOHANG) == pid;
    });
    EXPECT_EQ(status, 0);
}

}  // namespace
