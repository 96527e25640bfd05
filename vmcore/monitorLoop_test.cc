// The virtual CPUs' threads, the calls of their monitor and its failures, with the test in place of
// the layer that runs it.
#include "vmcore/monitorLoop.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <functional>
#include <utility>
#include <vector>

#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testProcess.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "qev/main/config/numVCPUs.h"
#include "qev/main/device/device.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/dump/monitorPanic.h"
#include "vmcore/linker/symbolTable.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/monitorAction.h"
#include "vmcore/sharedState.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/userCalls.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

int createResult;
std::atomic<int> releases;
std::function<int(int vcpu)> runVCPU;
std::vector<uint32_t> raised;
std::atomic<bool> woken;

constexpr uint32_t kAssertInfo[][4] = {
    // address (two words), kind and bug, path and line
    {0x1000, 0, 6 | 123 << 4, 2 | 45 << 16},
    {0x2000, 0, 10, 0 | 7 << 16},
    {0x3000, 0, 15, 999 | 1 << 16},
};
constexpr char kPaths[] = "a\0b/c";
constexpr uint64_t kRodata = 0x7000;

}  // namespace

int VMMon_CreateVM(std::string_view, std::span<const uint32_t>) {
    errno = ENOMEM;
    return createResult;
}
void VMMon_ReleaseVM() { releases++; }
int VMMon_RunVCPU(int vcpu) { return runVCPU(vcpu); }
void VMMon_SendIPISet(const VCPUSet&) {}
void MonitorAction_Raise(uint32_t action, int) { raised.push_back(action); }
void QEV_WakeMainLoop() {
    woken = true;
    woken.notify_all();
}
std::optional<VMLoaderBytes> VMLoader_ReadLinkedSection(std::string_view name) {
    return name == ".rodata"
               ? VMLoaderBytes{"data" + std::string(kPaths, sizeof kPaths), kRodata}
               : VMLoaderBytes{{reinterpret_cast<const char*>(kAssertInfo), sizeof kAssertInfo}, 0};
}
const SymbolTable* VMLoader_GetSymbols() {
    static const SymbolTable table;
    return &table;
}
const SymbolRecord* SymbolTable_Find(const SymbolTable&, std::string_view name) {
    static const SymbolRecord record = {.value = kRodata + 4};
    return name == "__vmm_pathnames_start" ? &record : nullptr;
}
uint64_t SymbolTable_SymbolAddress(const SymbolRecord& symbol) { return symbol.value; }

namespace {

class MonitorLoop : public testing::Test {
  protected:
    void SetUp() override {
        VThread_Init("test");
        fakeSharedArea::PowerOn(3);
        theCurrentVM = &vm_;
        vm_.numVCPUs = 3;
        createResult = 5;
        releases = 0;
        raised.clear();
        capturedLog.clear();
        woken = false;
        ASSERT_TRUE(PowerOnModule("MonitorLoop"));
        ASSERT_TRUE(PowerOnModule("MonitorLog"));
    }
    void TearDown() override {
        if (theCurrentVM != nullptr) {
            DevicesPowerOffAll();
            EXPECT_EQ(releases, 1);
        }
        theCurrentVM = nullptr;
        fakeSharedArea::PowerOff();
        Msg_Reset(false);
    }
    static int32_t PauseCount() { return *SharedArea_GetPerVM<int32_t>("pauseCount"); }
    static uint8_t& Paused() { return *SharedArea_GetPerVM<uint8_t>("monPaused"); }

    VM vm_;
};

TEST_F(MonitorLoop, TellsWhyThereIsNoMachine) {
    const struct {
        int result;
        const char* text;
    } cases[] = {{0, "Too many virtual machines."}, {-1, "structure: Cannot allocate memory."}};
    static std::string shown;
    MsgCallbacks callbacks = {};
    callbacks.post = [](MsgSeverity, const char*, const std::string& text) { shown = text; };
    Msg_SetCallbacks(callbacks);
    for (const auto& [result, text] : cases) {
        createResult = result;
        EXPECT_FALSE(PowerOnModule("MonitorLoop"));
        EXPECT_THAT(shown, HasSubstr(text));
        EXPECT_EQ(vm_.id, 0);
    }
    Msg_Exit();
}

TEST_F(MonitorLoop, RunsAThreadForEachVirtualCPU) {
    std::atomic<int> calls = 0;
    std::atomic<uint32_t> seen = 0;
    runVCPU = [&](int vcpu) {
        seen |= 1u << QEV_GetCurrentVCPU();
        EXPECT_EQ(*SharedArea_GetPerVCPU<uint64_t>(vcpu, "vthreadCurID"), VThread_CurID());
        return vcpu == 0 && calls++ == 0 ? 324 : 305;
    };
    EXPECT_FALSE(MonitorLoop_VCPUsRunning());
    MonitorLoop_StartVCPU0();
    while (MonitorLoop_VCPUsRunning()) {
        woken.wait(false);
    }
    EXPECT_EQ(seen, 7u);
    MonitorLoop_DestroyVCPUThreads();
}

TEST_F(MonitorLoop, CountsPauses) {
    MonitorLoop_Pause(true);  // before the monitor can be told
    EXPECT_TRUE(MonitorLoop_IsPauseRequested());
    EXPECT_FALSE(MonitorLoop_IsPaused());
    EXPECT_THAT(raised, ElementsAre());
    ASSERT_TRUE(PowerOnModule("MonitorLoopLate"));
    EXPECT_THAT(raised, ElementsAre(MONITOR_ACTION_PAUSE));
    EXPECT_EQ(PauseCount(), 1);
    EXPECT_TRUE(MonitorLoop_IsPaused());

    vm_.runState = VM_RUNNING;  // from now on the monitor says when it has paused
    MonitorLoop_Pause(true);
    MonitorLoop_Pause(false);
    EXPECT_EQ(raised.size(), 1u);
    MonitorLoop_Pause(false);
    EXPECT_EQ(raised.size(), 2u);
    EXPECT_EQ(Paused(), 1);
    EXPECT_FALSE(MonitorLoop_IsPaused());
}

TEST_F(MonitorLoop, ServesCalls) {
    UserCallBlock block = {};
    MonitorLoop_DispatchUserCall(&block, USERCALL_NOTHING);
    EXPECT_EQ(capturedLog, "");
    MonitorLoop_DispatchUserCall(&block, 389);
    MonitorLoop_DispatchUserCall(&block, 389);
    EXPECT_EQ(capturedLog,
              "MonitorLoop_DispatchUserCall: call 389 of the monitor is not served.\n");
    capturedLog.clear();
    strcpy(reinterpret_cast<char*>(block.arguments), "\x7d%s of the monitor\n");
    MonitorLoop_DispatchUserCall(&block, USERCALL_LOG_LINE);
    EXPECT_EQ(capturedLog, "%s of the monitor\n");
}

TEST_F(MonitorLoop, NamesFailedChecks) {
    QEV_SetCurrentVCPU(2);
    EXPECT_EQ(Monitor_FormatAssert(0x1000), "vcpu-2:ASSERT b/c:45 bugNr=123");
    EXPECT_EQ(Monitor_FormatAssert(0x2000), "vcpu-2:NOT_TESTED a:7");
    EXPECT_EQ(Monitor_FormatAssert(0x3000), "vcpu-2:PANIC :1");
    EXPECT_EQ(Monitor_FormatAssert(0x1001), "vcpu-2:PANIC a:0");
    QEV_SetCurrentVCPU(-1);
}

TEST_F(MonitorLoop, AFailureOfTheMonitorEndsTheProcess) {
    const auto fail = [&](bool quick) {
        return TestProcess_Run("/dev/null", [&] {
            QEV_SetCurrentVCPU(1);
            *SharedArea_GetPerVM<uint8_t>("monPanicNoCore") = quick;
            UserCallBlock* const block = kSharedUserCallBlock.Get(1);
            *block->As<uint64_t>() = 0x1000;
            MonitorLoop_DispatchUserCall(block, USERCALL_RECORD_FAILURE);
            *block->As<uint64_t>() = 0x2000;  // only the first failure counts
            MonitorLoop_DispatchUserCall(block, USERCALL_RECORD_FAILURE);
            const std::string message = static_cast<char*>(SharedArea_GetPerVM("panicMsg", 256));
            if (message != "vcpu-1:ASSERT b/c:45 bugNr=123" || *kSharedPanicVCPU.Get() != 1) {
                _exit(78);
            }
            MonitorLoop_DispatchUserCall(block, USERCALL_PANIC_EXIT);
        });
    };
    EXPECT_EQ(fail(true), 0);
    EXPECT_EQ(fail(false), 255);
}

}  // namespace
