// The monitor's start with the program's own image and the real layer, which needs no KVM for it.
#include <gmock/gmock.h>

#include <cstring>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/backdoor.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/config/numVCPUs.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/pollQEV.h"
#include "qev/main/qev.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "qev/zorad/testing/moduleFields.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorPageTables.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedState.h"
#include "vmcore/time/timeTracker.h"
#include "vmcore/time/vcpuTimes.h"
#include "vmcore/userCalls.h"
#include "zorad/modules/Monitor.h"

using testing::HasSubstr;
using testing::Not;

namespace {
// The functions below are defined here for the linked code to call; they leave what they are given
// in these variables, where the tests can call or compare it.
PollDeadlineWatcher watcher;
std::map<int, BackdoorHandler> backdoor;
CPUIDSet guest;
std::vector<uint64_t> guestReads;  // addresses
}  // namespace
const CPUIDSet* CPUID_GetGuest() { return &guest; }
void Backdoor_CheckLegacyFirmwareInit() {}
void Backdoor_RegisterCommand(int command, const char*, BackdoorHandler handler, void*,
                              MXUserRecLock*, uint32_t) {
    backdoor[command] = handler;
}
// Notes each address asked for and fills the destination with 0x5A, so a test can tell bytes that
// came from guest memory.
void PhysMem_Read(uint64_t address, void* destination, uint64_t length, uint32_t, uint32_t) {
    guestReads.push_back(address);
    memset(destination, 0x5A, length);
}
void PollQEV_SetVirtualTimeWatcher(PollDeadlineWatcher newWatcher) { watcher = newWatcher; }

namespace {

class MonitorStart : public machineTest::Machine {
  protected:
    // Settings, the number of virtual CPUs and the clock have to be in place first, because the
    // rows run against them, one after the other in the listed order.
    void PowerOn(int numVCPUs, const std::string& settings = "") {
        Configure(settings);
        theCurrentVM->numVCPUs = numVCPUs;
        // One bit for each virtual CPU: 2 of them give (1 << 2) - 1 = 3.
        vcpuSetFull = {{(uint64_t{1} << numVCPUs) - 1}};
        // Factor 2001 and shift 1 make 1000.5 ticks per microsecond, so an odd number of
        // microseconds shows how a conversion rounds.
        ptscInfo = {.hz = 1'000'000'000, .khz = 1'000'000, .mhz = 1000, .usToTicks = {2001, 1}};
        for (const ModulePowerOnEntry* row :
             {&FindModule("Mem"), &FindModule("VMLoader"), &FindModule("SharedArea"),
              &FindModule("SharedAreaLate"), &FindModule("SCBUser"), &FindModule("SCBUser"),
              &FindModule("Mutex"), &FindModule("MonitorAction"), &FindModule("Monitor"),
              &FindModule("MonitorLate")}) {
            ASSERT_TRUE(row->powerOn()) << row->name << ": " << Msg_TakeText();
        }
    }
    // MonitorAction goes off first, then Mutex with the VM lock held, then the loaded image; the
    // base class comes last.
    void TearDown() override {
        PowerOffModule("MonitorAction");
        MXUser_AcquireRecLock(theCurrentVM->vmLock);
        PowerOffModule("Mutex");
        VMLoader_Release();
        Machine::TearDown();
    }

    // Monitor_ReadPages works in whole pages counted from kMonitorFirstPage, so the range is
    // widened to page borders and the wanted bytes are cut out. 16 bytes at offset 4090 of page 0
    // give first 0 and end (4090 + 16 + 4095) / 4096 = 2.
    static std::string Read(int vcpu, uint64_t address, size_t length) {
        const auto first = static_cast<uint32_t>(address / 4096 - kMonitorFirstPage);
        const auto end =
            static_cast<uint32_t>((address + length + 4095) / 4096 - kMonitorFirstPage);
        std::vector<std::byte> pages((end - first) * 4096);
        Monitor_ReadPages(vcpu, first, end, pages.data());
        return {reinterpret_cast<char*>(pages.data()) + address % 4096, length};
    }
};

TEST_F(MonitorStart, MapsTheImageForEveryVirtualCPU) {
    PowerOn(2);
    for (const char* name : {".text", ".rodata"}) {
        const std::optional<VMLoaderBytes> section = VMLoader_ReadLinkedSection(name);
        ASSERT_TRUE(section && !section->bytes.empty()) << name;
        for (int vcpu = 0; vcpu < 2; vcpu++) {
            EXPECT_EQ(Read(vcpu, section->address, section->bytes.size()), section->bytes) << name;
        }
    }
    // The tables that the monitor sees of itself: that of the first slot, and the first pages.
    EXPECT_EQ(MonitorPT_LookupMPN(1, kMonitorTablesPage - kMonitorFirstPage),
              theMonitor->vcpus[1].tables[0] == nullptr
                  ? kMonitorNoMPN
                  : VMMon_LookUpMPN(theMonitor->vcpus[1].tables[0]));
    EXPECT_EQ(theMonitor->vcpus[1].tablesTaken, kMonitorTablesPerVCPU);
    const VMCrossPage& cross = *theMonitor->vcpus[1].crossPage;
    // The first stack frame has to begin with the address at which the monitor's code is entered,
    // followed by the little-endian quadword 0xFC8.
    const uint64_t entry = *SharedArea_GetPerVM<uint64_t>("vmmCodeEntry");
    const std::string frame = Read(1, cross.monitorStackPointer, 16);
    EXPECT_EQ(memcmp(frame.data(), &entry, 8), 0);
    // The length is given because the string would otherwise end at its first zero byte.
    EXPECT_EQ(frame.substr(8), std::string("\xC8\x0F\0\0\0\0\0\0", 8));

    // What isn't to be dumped reads as ones.
    UserCallBlock block = {};
    *block.As<uint32_t>() = static_cast<uint32_t>(entry / 4096 - kMonitorFirstPage);
    // The call acts for the current virtual CPU, hence VCPU 1 here; the reads below show that VCPU
    // 0 still sees the page's real bytes.
    QEV_SetCurrentVCPU(1);
    UserCall_GetEntry(USERCALL_KEEP_OUT_OF_DUMPS)->handler(&block);
    QEV_SetCurrentVCPU(-1);
    EXPECT_EQ(Read(1, entry, 4), "\xFF\xFF\xFF\xFF");
    EXPECT_NE(Read(0, entry, 4), "\xFF\xFF\xFF\xFF");
    // Freeing twice must be harmless: the second call finds the tables already gone.
    UserCall_GetEntry(USERCALL_FREE_SHARED_TABLES)->handler(&block);
    UserCall_GetEntry(USERCALL_FREE_SHARED_TABLES)->handler(&block);
    EXPECT_EQ(theMonitor->sharedTables, nullptr);
}

TEST_F(MonitorStart, PublishesOptions) {
    PowerOn(2,
            "monitor.useMwait = \"5\"\nmonitor.crossCallSpinUS = \"0\"\n"
            "monitor.usecHostedVSMPMaxSkew = \"3\"\nmonitor.idleLoopSpinUS = \"7\"\n");
    // The setting 5 isn't accepted; 3 is published in its place, and the log says so.
    EXPECT_EQ(*SharedArea_GetPerVM<uint32_t>("monActionVmmC1State"), 3u);
    // Zero microseconds stands for no limit, not for no spinning.
    EXPECT_EQ(*SharedArea_GetPerVM<int64_t>("crossCallSpinMax"), INT64_MAX);
    EXPECT_EQ(*SharedArea_GetPerVM<int64_t>("hostedVSMPMaxSkew"), 3002);  // 3001.5, rounded
    EXPECT_THAT(TakeLog(), HasSubstr("MonitorPickVmmC1State: invalid monitor.useMwait value"));
    const auto* const idleLoop = static_cast<uint32_t*>(SharedArea_GetPerVM("idleLoopShared", 36));
    // 7 * 1000.5 = 7003.5, rounded up like the skew above.
    EXPECT_EQ(idleLoop[0], 7004u);
    EXPECT_EQ(idleLoop[8] & 0xFF, 0u) << "set explicitly: not dynamic";
}

// Covers a setting given as text, one left at its default, and a flag of each kind, as clients
// read them through the module's table.
TEST_F(MonitorStart, ShowsClientsItsSettings) {
    PowerOn(1, "monitor.virtual_mmu = \"software\"\nvvtd.enable = \"TRUE\"\n");
    const MonitorFields fields = ModuleFields(_zoradvtable_Monitor);
    EXPECT_EQ(fields.useVirtualMmu, MonitorFields::MONITOR_VMMU_SOFTWARE);
    EXPECT_EQ(fields.useVirtualExec, MonitorFields::MONITOR_VEXEC_AUTOMATIC);
    EXPECT_TRUE(fields.enableVvtd);
    EXPECT_FALSE(fields.enableVbs);
}

// With one virtual CPU and no setting the allowed skew is 0. The watcher takes microseconds: 5 at
// 1000 MHz become 5000, and 0 means that there is no deadline.
TEST_F(MonitorStart, PassesThePollLoopsDeadlineOn) {
    PowerOn(1);
    EXPECT_EQ(*SharedArea_GetPerVM<int64_t>("hostedVSMPMaxSkew"), 0);
    ttApparentMHz = 1000;
    ASSERT_NE(watcher, nullptr);
    watcher(5);
    EXPECT_EQ(vcpuTimesPtrs[0]->pollDeadline, 5000u);
    watcher(0);
    EXPECT_EQ(vcpuTimesPtrs[0]->pollDeadline, uint64_t{INT64_MAX});
}

TEST_F(MonitorStart, ReadsWhatAnInstructionCanCover) {
    PowerOn(1);
    for (int i = 0; i < 2 * 4096; i++) {
        // The first page holds 0 to 99 over and over, the second 100 to 199, so a byte's value
        // tells which page it came from.
        theMonitor->vcpus[0].stack[i] = static_cast<std::byte>(i / 4096 * 100 + i % 100);
    }
    // The border between the two stack pages.
    const uint64_t end = (kMonitorStackPage + 1) * 4096;
    uint8_t bytes[15];
    ASSERT_TRUE(MonitorMem_Prepare(end - 20));
    // These 15 bytes end 5 short of the border, so one page is enough; -1 means success.
    EXPECT_EQ(MonitorMem_Copy(end - 20, sizeof bytes, bytes), -1);
    EXPECT_EQ(bytes[0], 4076 % 100);
    // Five of these bytes lie in the next page, which hasn't been prepared, so the copy has to
    // fail.
    EXPECT_EQ(MonitorMem_Copy(end - 10, sizeof bytes, bytes), 14) << "not read";
    ASSERT_TRUE(MonitorMem_Prepare(end - 10));
    // Now both pages are there: byte 9 is the last of the first page, 95, and byte 10 the first of
    // the second, 100 + 96 = 196.
    EXPECT_EQ(MonitorMem_Copy(end - 10, sizeof bytes, bytes), -1);
    EXPECT_EQ(bytes[9], 4095 % 100);
    EXPECT_EQ(bytes[10], 100 + 4096 % 100);
    // The byte just below the first stack page: preparing an address doesn't cover the page before
    // it.
    EXPECT_EQ(MonitorMem_Copy(end - 4097, 1, bytes), 14);

    EXPECT_TRUE(MonitorMem_Prepare(UINT64_MAX)) << "nothing follows the last page";
    EXPECT_EQ(MonitorMem_Copy(UINT64_MAX, 1, bytes), -1);
    // One byte below the monitor's own range, which is refused.
    EXPECT_FALSE(MonitorMem_Prepare(kMonitorFirstPage * 4096 - 1));
}

TEST_F(MonitorStart, TellsTheGuestOfItsProcessors) {
    PowerOn(1);
    EXPECT_EQ(backdoor.at(1)(nullptr), 1000u);
    EXPECT_EQ(backdoor.at(68)(nullptr), 2u);
    *kSharedHVCapabilities.Get() = 1 << 3;
    // 18 is 2 + 16. The result changes after power-on, so the handler looks at the capabilities at
    // each call.
    EXPECT_EQ(backdoor.at(68)(nullptr), 18u);
}

// Only a virtual CPU with a nested guest has its page read back. A refused state must fail before
// guest memory is touched, and a repeated restore must not read the page again.
TEST_F(MonitorStart, RestoresWhatTheGuestsOwnHypervisorWorksOn) {
    PowerOn(2);
    const auto restore = [] { return TestCheckpoint().Restore("monitorLate"); };
    vcpuContextPtrs[0]->currentVMCS = 0x7000;  // not in VMX operation
    vcpuContextPtrs[1]->currentVMCS = 0x8000;
    vcpuContextPtrs[1]->nestedGuest = 2;
    // Bit 11 of EFER enables no-execute pages; the restore refuses it here and names it in its
    // message.
    vcpuContextPtrs[1]->efer = 1 << 11;
    EXPECT_EQ(restore(), CHECKPOINT_FAILED);
    EXPECT_THAT(Msg_TakeText(), HasSubstr("NX/ED"));
    EXPECT_THAT(guestReads, testing::IsEmpty());

    vcpuContextPtrs[1]->efer = 0;
    EXPECT_EQ(restore(), CHECKPOINT_DONE);
    EXPECT_EQ(*static_cast<uint8_t*>(Monitor_GetVCPUExtraPage(1)), 0x5A);
    EXPECT_EQ(restore(), CHECKPOINT_DONE);  // it is there now
    EXPECT_THAT(guestReads, testing::ElementsAre(0x8000));
}

// A limit that fits in 20 bits counts bytes, a larger one 4 KB pages: 0xFFFFF stays as it is with
// the granularity bit clear, while 0x100000 becomes 0x100 with it set. Types 10 and 2 give code
// and data descriptors, 0x9A and 0x92; type 9 gives a system descriptor, 0x89.
TEST(SegmentDescriptor, CountsBytesOrPages) {
    EXPECT_EQ(Monitor_MakeSegmentDescriptor(0x12345678, UINT32_MAX, 10), 0x12CF9A345678FFFFu);
    EXPECT_EQ(Monitor_MakeSegmentDescriptor(0, 0xFFFFF, 2), 0x004F92000000FFFFu);
    EXPECT_EQ(Monitor_MakeSegmentDescriptor(0, 0x100000, 9), 0x00C0890000000100u);
}

}  // namespace
