// The monitor on a KVM that the test plays: the process's own threads, ports and calls are the real
// ones. Where the host has KVM, a small guest runs, too.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <functional>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/log/capturedLog.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/thread/vthread.h"
#include "monitor/hostParameters.h"
#include "qev/main/device.h"
#include "qev/main/numVCPUs.h"
#include "qev/main/ptsc.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/main/vmmonUser.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/qev/main/fakeSharedArea.h"
#include "vmcore/qev/main/intrShared.h"
#include "vmcore/qev/main/ioSpace.h"
#include "vmcore/qev/main/monitorAction.h"
#include "vmcore/qev/main/monitorLoop.h"
#include "vmcore/qev/main/physMemShared.h"
#include "vmcore/qev/main/userCalls.h"
#include "vmcore/qev/main/vcpuRegisters.h"
#include "vmmon/guest.h"
#include "vmmon/kvm.h"

using testing::ElementsAre;

extern "C" {
extern const ModulePowerOnEntry powerOnRow23;  // "MonitorLoop"
extern const ModulePowerOnEntry powerOnRow37;  // "MonitorAction"
extern const ModulePowerOnEntry powerOnRow51;  // "MonitorLog"
extern const ModulePowerOnEntry powerOnRow60;  // "IOSpace"
extern const ModulePowerOnEntry powerOnRow61;  // "MonitorLoopLate"
}

namespace {

// ---- The played KVM ----------------------------------------------------------------------------

constexpr off_t kRunBytes = 8192;
constexpr size_t kData = 4096;  // of a port access, in the run record

std::vector<std::pair<int, kvm_run*>> vcpus;  // by number
std::function<int(int vcpu, kvm_run* run)> runGuest;
std::vector<kvm_userspace_memory_region> slots;
std::atomic<uint32_t> mpState;
std::vector<std::pair<uint32_t, uint32_t>> levels;  // of KVM's interrupt inputs, as they were set
std::vector<std::tuple<uint32_t, uint32_t, uint32_t>> msis;  // both halves of the address, and data

int NewFile(off_t length) {
    const int fd = static_cast<int>(syscall(SYS_memfd_create, "kvm", MFD_CLOEXEC));
    EXPECT_EQ(ftruncate(fd, length), 0);
    return fd;
}

int AddVCPU() {
    const int fd = NewFile(kRunBytes);
    void* const run = mmap(nullptr, kRunBytes, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    vcpus.emplace_back(fd, static_cast<kvm_run*>(run));
    return fd;
}

int PlayKVM(int fd, unsigned long request, void* argument) {
    switch (request) {
        case KVM_GET_VCPU_MMAP_SIZE:
            return kRunBytes;
        case KVM_CREATE_VM:
            return NewFile(1);
        case KVM_CREATE_VCPU:
            return AddVCPU();
        case KVM_GET_SUPPORTED_CPUID:
            static_cast<kvm_cpuid2*>(argument)->nent = 0;
            return 0;
        case KVM_GET_MP_STATE:
            static_cast<kvm_mp_state*>(argument)->mp_state = mpState;
            return 0;
        case KVM_IRQ_LINE: {
            const auto& level = *static_cast<kvm_irq_level*>(argument);
            levels.emplace_back(level.irq, level.level);
            return 0;
        }
        case KVM_SIGNAL_MSI: {
            const auto& msi = *static_cast<kvm_msi*>(argument);
            msis.emplace_back(msi.address_lo, msi.address_hi, msi.data);
            return 0;
        }
        case KVM_SET_USER_MEMORY_REGION:
            slots.push_back(*static_cast<kvm_userspace_memory_region*>(argument));
            return 0;
        case KVM_RUN:
            for (size_t i = 0; i < vcpus.size(); i++) {
                if (vcpus[i].first == fd) {
                    return runGuest(static_cast<int>(i), vcpus[i].second);
                }
            }
            ADD_FAILURE();
            return -1;
        default:
            return 0;
    }
}

// Guest code that does nothing, until the virtual CPU is kicked.
int Idle(kvm_run* run) {
    while (__atomic_load_n(&run->immediate_exit, __ATOMIC_SEQ_CST) == 0) {
        std::this_thread::yield();
    }
    errno = EINTR;
    return -1;
}

int AccessPort(kvm_run* run, bool out, uint16_t port, uint8_t size, const std::string& data) {
    run->exit_reason = KVM_EXIT_IO;
    run->io.direction = out ? KVM_EXIT_IO_OUT : KVM_EXIT_IO_IN;
    run->io.size = size;
    run->io.port = port;
    run->io.count = static_cast<uint32_t>(data.size() / size);
    run->io.data_offset = kData;
    memcpy(reinterpret_cast<char*>(run) + kData, data.data(), data.size());
    return 0;
}

// ---- The process -------------------------------------------------------------------------------

std::atomic<bool> woken;
std::atomic<int> powerOffs;
std::string written;
const std::vector<PhysMemRun>* memoryRuns;
PhysMemShared physMem;

// Stands for the process's map of guest memory.
void ServePhysMem(UserCallBlock* block) {
    auto* const request = block->As<PhysMemRequest>();
    request->result = -1;
    if (request->type == PHYSMEM_REQUEST_FETCH_TABLE) {
        static PhysMemGlobalTable table;
        table.count = static_cast<uint32_t>(memoryRuns->size());
        std::copy(memoryRuns->begin(), memoryRuns->end(), table.runs);
        const size_t start = request->tablePage * 4096;
        memcpy(request->table, reinterpret_cast<const char*>(&table) + start,
               std::min<size_t>(4096, sizeof table - start));
    } else if (request->type == PHYSMEM_REQUEST_LOCK_PAGE) {
        request->mpn = 0x1000000 + request->bpn;
    }
}

}  // namespace

extern "C" int ioctl(int fd, unsigned long request, ...) noexcept {
    va_list arguments;
    va_start(arguments, request);
    void* const argument = va_arg(arguments, void*);
    va_end(arguments);
    return PlayKVM(fd, request, argument);
}

USER_CALL(362, UserCallVMLock::Free, ServePhysMem);
PhysMemShared* thePhysMem = &physMem;

int VMMon_CreateVM(std::string_view, int numVCPUs) {
    const int kvm = NewFile(1);
    const int error =
        VMMonGuest_Create(kvm, kMonitorHostParameters, static_cast<uint32_t>(numVCPUs));
    close(kvm);
    return error == 0 ? 1 : -1;
}
void VMMon_ReleaseVM() { VMMonGuest_Release(); }
int VMMon_RunVCPU(int vcpu) { return VMMonGuest_RunVCPU(static_cast<uint32_t>(vcpu)); }
void VMMon_SendIPI(int vcpu) { VMMonGuest_Kick(static_cast<uint32_t>(vcpu)); }
void VMMon_SendIPISet(const VCPUSet& set) { VMMonGuest_KickSet(set); }
uint64_t PTSC_Get() { return 0; }
void Devices_PostPowerOn() {}
void QEV_ReportPoweredOn(bool) {}
void QEV_WakeMainLoop() {
    woken = true;
    woken.notify_all();
}
bool QEVRequestPowerOff() {
    powerOffs++;
    theCurrentVM->runState = VM_POWER_OFF_REQUESTED;
    MonitorLoop_StopVCPUs();
    return true;
}
bool ConfigDB_GetBool(bool defaultValue, const char* key, ...) {
    return strcmp(key, "gui.exitOnCLIHLT") == 0 || defaultValue;
}

namespace {

uint32_t ServePort(void*, uint16_t, uint32_t count, uint32_t size, uint32_t direction,
                   void* buffer) {
    if (direction == IOSPACE_OUT) {
        written.append(static_cast<char*>(buffer), count * size);
    } else {
        memcpy(buffer, "\x78\x56\x34\x12", size);
        VC_SetReg32(VCPU_RBX, VC_GetReg32(VCPU_RBX) + 1);
    }
    return count;
}

class Monitor : public testing::Test {
  protected:
    void PowerOn(int numVCPUs) {
        VThread_Init("test");
        fakeSharedArea::PowerOn(numVCPUs);
        vm_.numVCPUs = numVCPUs;
        vm_.runState = VM_POWERING_ON;
        theCurrentVM = &vm_;
        vcpuSetFull = {{(uint64_t{1} << numVCPUs) - 1}};
        memoryRuns = &runs_;
        mpState = KVM_MP_STATE_RUNNABLE;
        MX_Setup();
        ASSERT_TRUE(powerOnRow23.powerOn());
        ASSERT_TRUE(powerOnRow37.powerOn());
        ASSERT_TRUE(powerOnRow51.powerOn());
        ASSERT_TRUE(powerOnRow60.powerOn());
        ASSERT_TRUE(powerOnRow61.powerOn());
        IOSpace_RegisterPort({.port = 0xE9, .name = "test", .owner = kIOSpacePlatform}, ServePort,
                             nullptr);
        vm_.runState = VM_RUNNING;
    }
    static void WaitForEnd() {
        while (MonitorLoop_VCPUsRunning()) {
            woken.wait(false);
        }
        MonitorLoop_DestroyVCPUThreads();
    }
    void SetUp() override {
        woken = false;
        powerOffs = 0;
        written.clear();
        slots.clear();
        levels.clear();
        capturedLog.clear();
    }
    void TearDown() override {
        powerOnRow37.powerOff(nullptr);
        DevicesPowerOffAll();
        MX_Teardown();
        fakeSharedArea::PowerOff();
        theCurrentVM = nullptr;
        for (const auto& [fd, run] : vcpus) {
            munmap(run, kRunBytes);
        }
        vcpus.clear();
    }

    std::vector<PhysMemRun> runs_;
    VM vm_;
};

TEST_F(Monitor, ServesPortsUntilTheGuestHalts) {
    PowerOn(1);
    std::vector<uint32_t> seen;
    int step = 0;
    runGuest = [&](int, kvm_run* run) {
        uint32_t value;
        memcpy(&value, reinterpret_cast<char*>(run) + kData, sizeof value);
        switch (step++) {
            case 0:
                return AccessPort(run, true, 0xE9, 1, "O");
            case 1:
                return AccessPort(run, true, 0xE9, 2, "K, ok");  // two words of a string
            case 2:
                run->s.regs.regs.rbx = 6;
                return AccessPort(run, false, 0xE9, 4, "abcd");
            case 3:  // only completes the read, since the handler has changed a register
                EXPECT_EQ(run->immediate_exit, 1);
                seen.push_back(value);
                errno = EINTR;
                return -1;
            case 4:
                EXPECT_EQ(run->s.regs.regs.rbx, 7u);
                EXPECT_EQ(run->kvm_dirty_regs, uint64_t{KVM_SYNC_X86_REGS});
                run->kvm_dirty_regs = 0;
                return AccessPort(run, false, 0x1234, 2, "xyz!");  // nobody's, twice
            case 5:
                seen.push_back(value);
                [[fallthrough]];
            default:
                mpState = KVM_MP_STATE_HALTED;
                run->if_flag = 0;
                return Idle(run);
        }
    };
    MonitorLoop_StartVCPU0();
    WaitForEnd();
    EXPECT_EQ(written, "OK, o");
    EXPECT_THAT(seen, ElementsAre(0x12345678, UINT32_MAX));
    EXPECT_EQ(powerOffs, 1);
}

TEST_F(Monitor, EndsAMachineThatOnlyCrashes) {
    PowerOn(1);
    std::atomic<int> crashes = 0;
    runGuest = [&](int, kvm_run* run) {
        if (run->immediate_exit != 0) {
            errno = EINTR;
            return -1;
        }
        crashes++;
        run->exit_reason = KVM_EXIT_SHUTDOWN;
        return 0;
    };
    MonitorLoop_StartVCPU0();
    WaitForEnd();
    EXPECT_GE(powerOffs, 1);
    EXPECT_GE(crashes, 3);  // it gets some chances
    EXPECT_LT(crashes, 100);
}

TEST_F(Monitor, StopsAllVirtualCPUsForAPause) {
    PowerOn(3);
    std::atomic<int> rounds[3] = {};
    runGuest = [&](int vcpu, kvm_run* run) {
        rounds[vcpu]++;
        return Idle(run);
    };
    MonitorLoop_StartVCPU0();
    const auto allRun = [&] { return rounds[0] > 0 && rounds[1] > 0 && rounds[2] > 0; };
    while (!allRun()) {
        std::this_thread::yield();
    }
    for (int i = 0; i < 20; i++) {
        MonitorLoop_Pause(true);
        while (!MonitorLoop_IsPaused()) {
            std::this_thread::yield();
        }
        for (std::atomic<int>& round : rounds) {
            round = 0;
        }
        EXPECT_FALSE(allRun());
        MonitorLoop_Pause(false);
        while (!allRun()) {
            std::this_thread::yield();
        }
    }
    MonitorLoop_StopVCPUs();
    WaitForEnd();
}

TEST_F(Monitor, PassesInterruptLinesOn) {
    PowerOn(1);
    auto* const counts = static_cast<uint32_t*>(SharedArea_GetPerVM("irqRefCounts", 128));
    auto* const routes = static_cast<uint8_t*>(SharedArea_GetPerVM("IRQToPICLine", 32));
    auto* const actions = SharedArea_GetInterVCPU<MonitorActionShared>(0, "monitorActionShared");
    MX_InitLock(SharedArea_GetPerVM<MXLock>("intrLock"), 1996);
    memset(routes, 255, 32);
    routes[5] = 5;
    routes[17] = 5;  // a PCI line that shares the input
    std::atomic<int> rounds = 0;
    runGuest = [&](int, kvm_run* run) {
        rounds++;
        return Idle(run);
    };
    const auto change = [&](uint32_t line, uint32_t count) {
        counts[line] = count;
        actions->lineChanges |= 1u << line;
        rounds = 0;
        MonitorAction_Raise(MONITOR_ACTION_INTR, 0);
        while (rounds == 0) {
            std::this_thread::yield();
        }
    };
    MonitorLoop_StartVCPU0();
    change(17, 1);
    change(5, 2);
    change(17, 0);
    change(5, 0);
    using testing::Pair;
    EXPECT_THAT(levels, ElementsAre(Pair(17, 1), Pair(37, 1), Pair(5, 1), Pair(37, 1), Pair(17, 0),
                                    Pair(37, 1), Pair(5, 0), Pair(37, 0)));
    MonitorLoop_StopVCPUs();
    WaitForEnd();
}

TEST_F(Monitor, SendsMessagesToTheirProcessors) {
    PowerOn(1);
    for (const IntrMSIMsg& msg : {IntrMSIMsg{0x05000000, 0x41, 1}, IntrMSIMsg{0x03000000, 0x941, 1},
                                  IntrMSIMsg{0x105, 0x41, 0}}) {
        MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_MSI, msg), 0);
    }
    std::atomic<int> rounds = 0;
    runGuest = [&](int, kvm_run* run) {
        rounds++;
        return Idle(run);
    };
    MonitorLoop_StartVCPU0();
    while (rounds == 0) {
        std::this_thread::yield();
    }
    using testing::FieldsAre;
    EXPECT_THAT(msis, ElementsAre(FieldsAre(0xFEE05000, 0, 0x41), FieldsAre(0xFEE03004, 0, 0x141),
                                  FieldsAre(0xFEE05000, 0x100, 0x41)));
    MonitorLoop_StopVCPUs();
    WaitForEnd();
}

TEST_F(Monitor, MapsMemoryAsTheProcessDoes) {
    // Main memory below 640 KiB, registers, a protected ROM, and a hole.
    runs_ = {
        {.last = 0x9F, .flags = 1, .delta = uint64_t{1} << 32},
        {.last = 0xBF, .flags = 2, .delta = (uint64_t{2} << 32) - 0xA0},
        {.last = 0xFF, .flags = 3 | PHYSMEM_RUN_PROTECTED, .delta = (uint64_t{3} << 32) - 0xC0},
        {.last = 0xFFFFFFFF, .flags = PHYSMEM_RUN_HOLE, .delta = 0}};
    physMem.regions[2].flags = PHYSMEM_REGION_MMIO;
    PowerOn(1);
    std::atomic<int> rounds = 0;
    runGuest = [&](int, kvm_run* run) {
        rounds++;
        return Idle(run);
    };
    MonitorLoop_StartVCPU0();
    while (rounds == 0) {
        std::this_thread::yield();
    }
    ASSERT_EQ(slots.size(), 2u);
    EXPECT_EQ(slots[0].memory_size, 0xA0000u);
    EXPECT_EQ(slots[0].userspace_addr, (0x1000000 + (uint64_t{1} << 32)) << 12);
    EXPECT_EQ(slots[1].guest_phys_addr, 0xC0000u);
    EXPECT_EQ(slots[1].memory_size, 0x40000u);
    EXPECT_EQ(slots[1].flags, uint32_t{KVM_MEM_READONLY});

    // The ROM goes; what stays isn't touched.
    slots.clear();
    runs_[2] = {.last = 0xFF, .flags = PHYSMEM_RUN_HOLE, .delta = 0};
    rounds = 0;
    MonitorAction_PostMsgToAll(MonitorAction_BuildMsg(MONITOR_MSG_MEMORY_MAP, uint64_t{1}));
    while (rounds == 0) {
        std::this_thread::yield();
    }
    ASSERT_EQ(slots.size(), 1u);
    EXPECT_EQ(slots[0].slot, 1u);
    EXPECT_EQ(slots[0].memory_size, 0u);
    MonitorLoop_StopVCPUs();
    WaitForEnd();
}

}  // namespace
