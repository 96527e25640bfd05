// The monitor on a KVM that the test fakes: the process's own threads, ports and calls are the real
// ones. Where the host has KVM, a small guest runs, too.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstring>
#include <functional>
#include <map>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testProcess.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/thread/vthread.h"
#include "monitor/hostParameters.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/numVCPUs.h"
#include "qev/main/device/device.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cptVcpu.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/cpu/vmceShared.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/intr/vcpuLapic.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/memory/memServices.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorActionShared.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedState.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/time/timeTrackerShared.h"
#include "vmcore/userCalls.h"
#include "vmmon/guest.h"
#include "vmmon/kvm.h"
#include "vmmon/requests.h"

using testing::ElementsAre;

namespace {

// ---- The fake KVM ----------------------------------------------------------------------------

constexpr off_t kRunBytes = 8192;
// The run record is two pages long: the kvm_run structure lies in the first, and the bytes of a
// port access go into the second.
constexpr size_t kData = 4096;  // of a port access, in the run record
constexpr int kMaxSlots = 509;  // as kernels before 5.12 have

// Each entry holds a virtual CPU's descriptor and its mapped run record. The position is the
// number, so the order of creation counts, and TearDown must empty the list for the next test to
// begin at 0 again.
std::vector<std::pair<int, kvm_run*>> vcpus;  // by number
// Stands for KVM_RUN and follows its conventions: 0 with an exit reason in the run record, or -1
// with errno. It is called on the thread of the virtual CPU, for several of them at once, so what
// it shares must be atomic.
std::function<int(int vcpu, kvm_run* run)> runGuest;
// A log of the calls in their order, not the map that results from them: the removal of a slot is
// one more entry, with a memory_size of 0.
std::vector<kvm_userspace_memory_region> slots;
std::atomic<uint32_t> mpState;
std::vector<std::pair<uint32_t, uint32_t>> levels;  // of KVM's interrupt inputs, as they were set
std::vector<std::tuple<uint32_t, uint32_t, uint32_t>> msis;  // both halves of the address, and data

// An entry takes the place of the default answer in PlayKVM, and the request then succeeds. For a
// descriptor that isn't a virtual CPU's, the number passed is vcpus.size().
std::map<unsigned long, std::function<void(int vcpu, void* argument)>> answers;  // by request

// A memory file gives a real descriptor that can be mapped and closed like one of KVM's. Where
// only the descriptor matters, a length of 1 will do.
int NewFile(off_t length) {
    const int fd = static_cast<int>(syscall(SYS_memfd_create, "kvm", MFD_CLOEXEC));
    EXPECT_EQ(ftruncate(fd, length), 0);
    return fd;
}

// The mapping is shared, so that whoever maps the same descriptor sees the same run record as the
// tests do.
int AddVCPU() {
    const int fd = NewFile(kRunBytes);
    void* const run = mmap(nullptr, kRunBytes, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    vcpus.emplace_back(fd, static_cast<kvm_run*>(run));
    return fd;
}

// Zero at first, which matches nothing, since no KVM request has the number 0.
std::pair<unsigned long, int> refused;  // a request for a virtual CPU

// Answers in a fixed order: a refusal comes first, then what the test has put into answers, then
// the default. A request that nobody knows succeeds without doing anything.
int PlayKVM(int fd, unsigned long request, void* argument) {
    const auto found = std::ranges::find(vcpus, fd, &std::pair<int, kvm_run*>::first);
    // When the descriptor is that of the system or the machine, found is the end and the number is
    // one past the last virtual CPU. KVM_RUN uses found->second, so it may only come with a
    // virtual CPU's descriptor.
    const int vcpu = static_cast<int>(found - vcpus.begin());
    if (refused == std::pair(request, vcpu)) {
        errno = EINVAL;
        return -1;
    }
    if (const auto answer = answers.find(request); answer != answers.end()) {
        answer->second(vcpu, argument);
        return 0;
    }
    switch (request) {
        case KVM_GET_VCPU_MMAP_SIZE:
            return kRunBytes;
        case KVM_CHECK_EXTENSION:
            // The argument is the number of the capability, not a pointer. INT_MAX makes every
            // other capability present, whatever minimum the caller asks for.
            return reinterpret_cast<uintptr_t>(argument) == KVM_CAP_NR_MEMSLOTS ? kMaxSlots
                                                                                : INT_MAX;
        case KVM_CREATE_VM:
            return NewFile(1);
        case KVM_CREATE_VCPU:
            return AddVCPU();
        case KVM_GET_SUPPORTED_CPUID:
            // No leaf is supported by default, so a test that looks at CPUID has to install its
            // own answer.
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
            return runGuest(vcpu, found->second);
        default:
            return 0;
    }
}

// Guest code that does nothing, until the virtual CPU is kicked.
int Idle(kvm_run* run) {
    // Another thread sets this byte when it kicks the virtual CPU, hence the atomic load. Nothing
    // here clears it.
    while (__atomic_load_n(&run->immediate_exit, __ATOMIC_SEQ_CST) == 0) {
        std::this_thread::yield();
    }
    // This is how KVM_RUN returns when immediate_exit is set.
    errno = EINTR;
    return -1;
}

// Plays an exit for a port access. For a write, data is what the guest sends; for a read, it only
// sets the length and fills the place that the monitor's answer is to overwrite.
int AccessPort(kvm_run* run, bool out, uint16_t port, uint8_t size, const std::string& data) {
    run->exit_reason = KVM_EXIT_IO;
    run->io.direction = out ? KVM_EXIT_IO_OUT : KVM_EXIT_IO_IN;
    run->io.size = size;
    run->io.port = port;
    // Bytes that don't fill an element are left out of the count: "K, ok" in words is 5 / 2 = 2
    // elements, so the final k isn't written.
    run->io.count = static_cast<uint32_t>(data.size() / size);
    run->io.data_offset = kData;
    memcpy(reinterpret_cast<char*>(run) + kData, data.data(), data.size());
    return 0;
}

// ---- The process -------------------------------------------------------------------------------

std::atomic<uint64_t> hostCount = 0;
std::atomic<bool> woken;
std::atomic<int> powerOffs;
std::string written;
std::vector<uint32_t> codeSelectors;  // of the guest, at each element that it wrote or read
// What the process's map is at the moment. A test changes the map by changing these runs, or by
// pointing to others, and then sending MONITOR_MSG_MEMORY_MAP.
const std::vector<PhysMemRun>* memoryRuns;
PhysMemShared physMem;
std::vector<uint64_t> writtenPages;

// Stands for the process's map of guest memory.
void ServePhysMem(UserCallBlock* block) {
    auto* const request = block->As<PhysMemRequest>();
    request->result = -1;
    if (request->type == PHYSMEM_REQUEST_FETCH_TABLE) {
        static PhysMemGlobalTable table;
        // The table is built anew for each page that is fetched, so a change of memoryRuns shows
        // at the next fetch.
        table.count = static_cast<uint32_t>(memoryRuns->size());
        std::copy(memoryRuns->begin(), memoryRuns->end(), table.runs);
        // The table goes over in pieces of 4096 bytes, and the last piece may be shorter, so the
        // copy stops at the end of the table.
        const size_t start = request->tablePage * 4096;
        memcpy(request->table, reinterpret_cast<const char*>(&table) + start,
               std::min<size_t>(4096, sizeof table - start));
    } else if (request->type == PHYSMEM_REQUEST_USER_MMIO) {
        // The answer depends on both fields, so a read that arrives with the wrong address or the
        // wrong index gives a value that the test can tell from the right one.
        const uint64_t answer = request->mmio.busAddress + request->mmio.index;
        memcpy(request->mmio.data, &answer, request->mmio.size);
    } else if (request->type == PHYSMEM_REQUEST_FETCH_GART) {
        // Of main memory, the last page first: no two follow one another.
        const size_t start = request->tablePage * sizeof request->table;
        // Each byte is computed from its offset in the whole table, so an entry comes out right
        // even if it begins in one table page and ends in the next. Entry 0 is page 2^32 +
        // kPhysMemGartSlots, entry 1 the page before it.
        for (size_t i = 0; i < sizeof request->table; i++) {
            const size_t offset = start + i;
            const uint64_t bpn =
                (uint64_t{1} << 32) + kPhysMemGartSlots - offset / kPhysMemGartSlotSize;
            // Entries are little-endian: byte n of an entry is bits 8n to 8n + 7 of the page
            // number.
            request->table[i] = static_cast<uint8_t>(bpn >> 8 * (offset % kPhysMemGartSlotSize));
        }
    } else if (request->type == PHYSMEM_REQUEST_LOCK_PAGE) {
        // An invented place that can be computed back: the tests expect a slot's userspace_addr to
        // be this number shifted left by 12.
        request->mpn = 0x1000000 + request->bpn;
    } else if (request->type == PHYSMEM_REQUEST_NOTE_WRITTEN) {
        for (uint64_t page = 0; page < std::size(request->written) * 64; page++) {
            // Bit n of the bitmap stands for the page bpn + n. Bit 2 of word 1, for example, is
            // page 64 + 2 = 66 after the first.
            if ((request->written[page / 64] >> page % 64 & 1) != 0) {
                writtenPages.push_back(request->bpn + page);
            }
        }
    }
}

// These three are what the user calls below run. They have to be set before the virtual CPUs can
// get to such a call, since calling an empty std::function throws.
std::function<void(int mode)> reachedMode;
std::function<void(MemServicesWork* work)> getWork;
std::function<void(const MemServicesWork& work)> finishWork;

}  // namespace

// The program's own definition is found before the C library's, so the ioctl calls that the
// monitor makes end up in PlayKVM and not in the kernel.
extern "C" int ioctl(int fd, unsigned long request, ...) noexcept {
    va_list arguments;
    va_start(arguments, request);
    // An integer argument, as KVM_CHECK_EXTENSION has, arrives as a pointer, too, and PlayKVM
    // converts it back.
    void* const argument = va_arg(arguments, void*);
    va_end(arguments);
    return PlayKVM(fd, request, argument);
}

USER_CALL(USERCALL_PHYS_MEM, UserCallVMLock::Free, ServePhysMem);
// The handler is looked up at each call and not when the user call is registered, so each test can
// put in its own. The next two do the same.
void ServeMode(UserCallBlock* block) { reachedMode(*block->As<int32_t>()); }
USER_CALL(USERCALL_CHECKPOINT_MODE, UserCallVMLock::Held, ServeMode);
void ServeGetWork(UserCallBlock* block) { getWork(block->As<MemServicesWork>()); }
USER_CALL(USERCALL_GET_MEMORY_WORK, UserCallVMLock::Free, ServeGetWork);
void ServeWorkDone(UserCallBlock* block) { finishWork(*block->As<MemServicesWork>()); }
USER_CALL(USERCALL_MEMORY_WORK_DONE, UserCallVMLock::Free, ServeWorkDone);
PhysMemShared* thePhysMem = &physMem;

// Runs the real engine for KVM on a memory file in the place of the KVM device, which is enough
// because ioctl is answered here. Success gives 1 and an error -1.
int VMMon_CreateVM(std::string_view, std::span<const uint32_t> apicIds) {
    const int error = VMMonGuest_Create(VMMonEngine_CreateKVM(Descriptor(NewFile(1))),
                                        kMonitorHostParameters, apicIds);
    return error == 0 ? 1 : -1;
}
// From here to VMMon_SendIPISet, calls go straight to the guest code in this process.
void VMMon_ReleaseVM() { VMMonGuest_Release(); }
int VMMon_RunVCPU(int vcpu) { return VMMonGuest_RunVCPU(static_cast<uint32_t>(vcpu)); }
void VMMon_SendIPI(int vcpu) { VMMonGuest_Kick(static_cast<uint32_t>(vcpu)); }
void VMMon_SendIPISet(const VCPUSet& set) { VMMonGuest_KickSet(set); }
// The host's counter stands still unless a test moves it, so that differences in time come out
// exact.
uint64_t PTSC_Get() { return hostCount; }
void Devices_PostPowerOn() {}
void QEV_ReportPoweredOn(bool) {}
void QEV_WakeMainLoop() {
    // Stays true until the next SetUp, so a wake-up that comes before WaitForEnd waits isn't lost.
    woken = true;
    woken.notify_all();
}
// Counts the request and also carries it out, by stopping the virtual CPUs. That is how a test
// ends whose guest halts or keeps crashing, without calling MonitorLoop_StopVCPUs itself.
bool QEVRequestPowerOff() {
    powerOffs++;
    theCurrentVM->runState = VM_POWER_OFF_REQUESTED;
    MonitorLoop_StopVCPUs();
    return true;
}
bool ConfigDB_GetBool(bool defaultValue, const char* key, ...) {
    // Compares the key as it was passed, before any arguments are put into it. These two settings
    // are on; every other one keeps its default.
    return strcmp(key, "gui.exitOnCLIHLT") == 0 || strcmp(key, "gui.silentRebootOnOsCrash") == 0 ||
           defaultValue;
}

namespace {

// Runs once for each element of an access and keeps the code selector at that time. Writes are
// collected in written; a read gets a fixed value and changes a register besides.
uint32_t ServePort(void*, uint16_t, uint32_t count, uint32_t size, uint32_t direction,
                   void* buffer) {
    codeSelectors.push_back(VC_GetSegSelector(VCPU_CS));
    if (direction == IOSPACE_OUT) {
        written.append(static_cast<char*>(buffer), count * size);
    } else {
        // Little-endian, so a read of 4 bytes gives 0x12345678 and a shorter one its low part.
        memcpy(buffer, "\x78\x56\x34\x12", size);
        // A change that the guest must see after the read: a test sets RBX to 6 and expects 7 when
        // it goes on.
        VC_SetReg32(VCPU_RBX, VC_GetReg32(VCPU_RBX) + 1);
    }
    return count;
}

// Powers on the real monitor modules over a fake shared area. A test fills runs_ and its handlers,
// calls PowerOn and MonitorLoop_StartVCPU0, and at the end WaitForEnd, before which something must
// have stopped the virtual CPUs. TearDown undoes what PowerOn did, so a test has to call PowerOn
// in any case.
class Monitor : public testing::Test {
  protected:
    void PowerOn(int numVCPUs) {
        VThread_Init("test");
        fakeSharedArea::PowerOn(numVCPUs);
        vm_.numVCPUs = numVCPUs;
        vm_.runState = VM_POWERING_ON;
        theCurrentVM = &vm_;
        // One bit for each virtual CPU: with 3 of them, (1 << 3) - 1 = 7. The shift needs fewer
        // than 64.
        vcpuSetFull = {{(uint64_t{1} << numVCPUs) - 1}};
        // Undoes an earlier change of the pointer, so a test that serves other runs must switch to
        // them after PowerOn.
        memoryRuns = &runs_;
        mpState = KVM_MP_STATE_RUNNABLE;
        MX_Setup();
        // A failed ASSERT leaves only PowerOn, and the test itself goes on after the call.
        ASSERT_TRUE(PowerOnModule("MonitorLoop"));
        ASSERT_TRUE(PowerOnModule("MonitorAction"));
        ASSERT_TRUE(PowerOnModule("MonitorLog"));
        ASSERT_TRUE(PowerOnModule("MonitorEvent"));
        ASSERT_TRUE(PowerOnModule("IOSpace"));
        ASSERT_TRUE(PowerOnModule("MonitorLoopLate"));
        // Needs the IOSpace module, which is why it comes after the modules.
        IOSpace_RegisterPort({.port = 0xE9, .name = "test", .owner = kIOSpacePlatform}, ServePort,
                             nullptr);
        *static_cast<uint8_t*>(SharedArea_GetPerVM("a20Lines", 2)) = 1;
        *kSharedApparentHz.Get() = 1'000'000'000;
        // The machine counts as powering on until all of the modules are up.
        vm_.runState = VM_RUNNING;
    }
    static void WaitForEnd() {
        // After the first wake-up, woken stays true and the wait returns at once, so the loop then
        // polls until the last virtual CPU has stopped. The threads are destroyed only after that.
        while (MonitorLoop_VCPUsRunning()) {
            woken.wait(false);
        }
        MonitorLoop_DestroyVCPUThreads();
    }
    // A guest that does nothing, and counts how often it begins to.
    void PlayIdleGuest() {
        runGuest = [this](int, kvm_run* run) {
            // Counted before idling, so a nonzero count means that the monitor has finished its
            // work and let the guest go on.
            rounds_++;
            return Idle(run);
        };
    }
    // Tells only that the guest has been entered since rounds_ was last 0. To wait for the effect
    // of a request, set rounds_ to 0 before making it; afterwards, the round might already have
    // been counted, and the wait would never end.
    void WaitForGuest() const {
        while (rounds_ == 0) {
            std::this_thread::yield();
        }
    }
    // The records are globals and outlast a test, so they are emptied here. What isn't in this
    // list, such as physMem, a test has to put back itself.
    void SetUp() override {
        woken = false;
        powerOffs = 0;
        written.clear();
        codeSelectors.clear();
        slots.clear();
        levels.clear();
        msis.clear();
        writtenPages.clear();
        capturedLog.clear();
        answers.clear();
    }
    void TearDown() override {
        // The modules and devices go first, then the locks, and the shared area last, in about the
        // reverse of the order in which PowerOn set them up.
        PowerOffModule("MonitorAction");
        DevicesPowerOffAll();
        MX_Teardown();
        fakeSharedArea::PowerOff();
        theCurrentVM = nullptr;
        for (const auto& [fd, run] : vcpus) {
            munmap(run, kRunBytes);
        }
        vcpus.clear();
    }

    // Starts at 0 in each test, because the test framework makes a new fixture object for each.
    std::atomic<int> rounds_ = 0;
    std::vector<PhysMemRun> runs_;
    VM vm_;
};

// Each entry into the guest is one step of a script, and the monitor's answer to an exit can be
// seen at the following entry. Nothing here stops the machine: it must end because the guest halts
// with interrupts off, or WaitForEnd doesn't return.
TEST_F(Monitor, ServesPortsUntilTheGuestHalts) {
    PowerOn(1);
    std::vector<uint32_t> seen;
    int step = 0;
    // The selector tells at which step it was asked for. The step has already been counted when
    // the exit is served, so the write of "O" sees 1, both words of the string see 2, and the read
    // sees 3.
    answers[KVM_GET_SREGS] = [&](int, void* argument) {
        static_cast<kvm_sregs*>(argument)->cs.selector = static_cast<uint16_t>(step);
    };
    runGuest = [&](int, kvm_run* run) {
        uint32_t value;
        // Taken before the switch, since the next access overwrites the place: it is the answer to
        // the access of the step before.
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
                // With immediate_exit set, KVM finishes the pending read and returns before any
                // guest code runs. The changed registers come with the entry after that.
                EXPECT_EQ(run->immediate_exit, 1);
                seen.push_back(value);
                errno = EINTR;
                return -1;
            case 4:
                EXPECT_EQ(run->s.regs.regs.rbx, 7u);
                EXPECT_EQ(run->kvm_dirty_regs, uint64_t{KVM_SYNC_X86_REGS});
                // Taken over, as KVM does, so that the same registers don't count as changed
                // again.
                run->kvm_dirty_regs = 0;
                // Two words of all ones are expected, which together fill the four bytes:
                // UINT32_MAX.
                return AccessPort(run, false, 0x1234, 2, "xyz!");  // nobody's, twice
            case 5:
                seen.push_back(value);
                [[fallthrough]];
            default:
                // Halted with interrupts disabled, the guest can't go on by itself. With
                // gui.exitOnCLIHLT on, this leads to the one power-off that the test counts.
                mpState = KVM_MP_STATE_HALTED;
                run->if_flag = 0;
                return Idle(run);
        }
    };
    MonitorLoop_StartVCPU0();
    WaitForEnd();
    EXPECT_EQ(written, "OK, o");
    EXPECT_THAT(codeSelectors, ElementsAre(1, 2, 2, 3));
    EXPECT_THAT(seen, ElementsAre(0x12345678, UINT32_MAX));
    EXPECT_EQ(powerOffs, 1);
}

// A guest that shuts down at each entry is started again some times, and then the machine is
// powered off. The bounds leave the exact number of attempts open.
TEST_F(Monitor, EndsAMachineThatOnlyCrashes) {
    PowerOn(1);
    std::atomic<int> crashes = 0;
    runGuest = [&](int, kvm_run* run) {
        // An entry that only serves to return at once runs no guest code, so it isn't a crash.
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

TEST_F(Monitor, StartsTheGuestWhenAllVirtualCPUsAreReady) {
    PowerOn(3);
    std::atomic<int> ready = 0;
    answers[KVM_GET_MP_STATE] = [&](int vcpu, void* argument) {
        // Virtual CPU 1 takes 20 ms longer than the others. If virtual CPU 0 didn't wait for it,
        // ready would still be below 3 at its first entry.
        usleep(vcpu == 1 ? 20'000 : 0);
        static_cast<kvm_mp_state*>(argument)->mp_state = KVM_MP_STATE_RUNNABLE;
        ready++;
    };
    std::atomic<int> readyAtStart = 0;
    runGuest = [&](int vcpu, kvm_run* run) {
        int none = 0;
        if (vcpu == 0) {
            // Replaces only the initial 0, so later entries don't change what the first one saw.
            readyAtStart.compare_exchange_strong(none, ready);
        }
        return Idle(run);
    };
    MonitorLoop_StartVCPU0();
    while (readyAtStart == 0) {
        std::this_thread::yield();
    }
    MonitorLoop_StopVCPUs();
    WaitForEnd();
    EXPECT_EQ(readyAtStart, 3);
}

// Virtual CPU 0 waits for the others before it starts the guest, so the failure of one thread must
// end the whole process; otherwise the wait would go on for good. The status 255 is what -1
// becomes as an exit status.
TEST_F(Monitor, EndsTheProcessWhenKVMRefusesAProcessor) {
    const int status = TestProcess_Run("/dev/null", [&] {
        refused = {KVM_SET_CPUID2, 1};  // the first one waits for it
        PowerOn(2);
        runGuest = [](int, kvm_run* run) { return Idle(run); };
        MonitorLoop_StartVCPU0();
        WaitForEnd();
    });
    EXPECT_EQ(status, 255);
    PowerOn(1);  // for the end of the test
}

TEST_F(Monitor, GoesOnWhenTheWholeMachineIsReset) {
    PowerOn(3);
    std::atomic<int> processors = 0;
    std::atomic<int> chips = 0;
    // Late for virtual CPU 1, and counted after the delay, so virtual CPU 0 would see too small a
    // sum if it went on before the others were reset.
    answers[KVM_SET_MP_STATE] = [&](int vcpu, void*) {
        usleep(vcpu == 1 ? 20'000 : 0);
        processors++;
    };
    answers[KVM_SET_IRQCHIP] = [&](int, void*) { chips++; };
    std::atomic<int> rounds = 0;
    std::atomic<int> resets = 0;  // when the first virtual CPU goes on
    runGuest = [&](int vcpu, kvm_run* run) {
        if (vcpu == 0) {
            rounds++;
            // A reset sets the state of 3 processors and of KVM's 3 interrupt chips, which makes 6
            // calls. Starting the machine makes none of them, so the sums are 6, 12 and 18.
            resets = processors + chips;
        }
        return Idle(run);
    };
    MonitorLoop_StartVCPU0();
    while (rounds == 0) {
        std::this_thread::yield();
    }
    for (int i = 1; i <= 3; i++) {
        MonitorAction_RequestReset(true);
        // Waits until virtual CPU 0 has gone on with a new sum. Had it gone on in the middle of
        // the reset, the sum would be between two multiples of 6.
        while (resets == 6 * (i - 1)) {
            std::this_thread::yield();
        }
        EXPECT_EQ(resets, 6 * i);
    }
    MonitorLoop_StopVCPUs();
    WaitForEnd();
}

TEST_F(Monitor, CompletesReadsBeforeAReset) {
    PowerOn(1);
    bool reads = false;  // KVM has still to take the answer
    std::atomic<int> resets = 0;
    std::atomic<int> late = 0;
    answers[KVM_SET_REGS] = [&](int, void*) {
        // A read that is still pending would be completed after the registers were reset, and put
        // its value into the new ones. The count must stay 0.
        late += reads;
        resets++;
    };
    runGuest = [&](int, kvm_run* run) {
        // An entry with immediate_exit completes the read of the exit before it. Any other entry
        // leaves with a new read, which is then pending.
        reads = run->immediate_exit == 0;
        if (!reads) {
            errno = EINTR;
            return -1;
        }
        return AccessPort(run, false, 0x1234, 1, "x");
    };
    MonitorLoop_StartVCPU0();
    while (resets < 2000) {
        // The number of kicks varies where the reset meets the virtual CPU; 2000 resets give the
        // narrow moment between an exit and the next entry many chances.
        for (int i = 0; i < 100; i++) {  // mostly when the virtual CPU is about to go on
            MonitorAction_Raise(MONITOR_ACTION_NOP, 0);
        }
        MonitorAction_RequestReset(false);
    }
    MonitorLoop_StopVCPUs();
    WaitForEnd();
    EXPECT_EQ(late, 0);
}

TEST_F(Monitor, GivesTheGuestWhatItsProcessorIsToHave) {
    constexpr uint32_t kAll = UINT32_MAX;
    CPUIDSet guestCPUID = {};
    // What the guest is to have. Fields with all bits set show which bits the monitor takes away,
    // as only those that KVM also offers may be left.
    guestCPUID.leaves = {{0x1, 0, {0x806E9, 0x100800, kAll, kAll}},
                         {0x7, 0, {9, 0x6, 0, 0}},
                         {0xB, 1, {4, 8, 0x201, 0}},
                         {0x12, 0, {kAll, kAll, kAll, kAll}},       // enclaves
                         {0x40000000, 0, {0x40000010, 'Z', 0, 0}},  // this hypervisor
                         {0x40000001, 0, {0x31237648, 0, 0, 0}},    // another one's interface
                         {0x80000001, 0, {0xF48, 0, kAll, kAll}},
                         {0x80000002, 0, {'n', 'a', 'm', 'e'}},
                         {0x80000008, 0, {0x302E, 0x3, 0x1001, 0}}};
    answers[KVM_GET_SUPPORTED_CPUID] = [](int, void* argument) {
        // What KVM offers. Leaves 0xB and 0x80000002 are missing from it, and yet the guest is to
        // get them.
        constexpr kvm_cpuid_entry2 kPossible[] = {
            {.function = 0x1, .eax = 5, .ebx = 0x7000000, .ecx = 0x21, .edx = 0x10},
            {.function = 0x7, .flags = 1, .eax = 1, .ebx = 0x2000004 | 0x3, .ecx = 1},
            {.function = 0x12, .flags = 1, .eax = 1},
            {.function = 0x40000000, .ebx = 'K'},
            {.function = 0x80000001, .eax = 5, .edx = 1},
            {.function = 0x80000008, .eax = 0x2E3034, .ebx = 0x6},
        };
        auto* const list = static_cast<kvm_cpuid2*>(argument);
        list->nent = std::size(kPossible);
        std::ranges::copy(kPossible, list->entries);
    };
    std::vector<std::array<uint32_t, 6>> leaves;  // of the second virtual CPU
    answers[KVM_SET_CPUID2] = [&](int vcpu, void* argument) {
        const auto* const list = static_cast<kvm_cpuid2*>(argument);
        // Only the second virtual CPU is looked at, since its number, 1, can be told from a field
        // that was left at 0.
        for (uint32_t i = 0; vcpu == 1 && i < list->nent; i++) {
            const kvm_cpuid_entry2& entry = list->entries[i];
            leaves.push_back(
                {entry.function, entry.flags, entry.eax, entry.ebx, entry.ecx, entry.edx});
        }
    };
    runGuest = [&](int, kvm_run* run) { return Idle(run); };
    PowerOn(2);
    *kSharedPhysAddressBits.Get() = 43;
    CPUID_ArrayFill(kSharedGuestCPUID.Get(1), &guestCPUID);
    MonitorLoop_StartVCPU0();
    // The stop comes without waiting for the guest, so the leaves have to be set on the way there
    // and not at some later time.
    MonitorLoop_StopVCPUs();
    WaitForEnd();
    using Leaf = std::array<uint32_t, 6>;
    // Leaf 1 gets the processor's number in the top byte of ebx, 0x100800 + 0x1000000; its ecx
    // loses 0x20 and gains 0x81000000. Leaf 7 goes down to KVM's last subleaf, 1, and its ebx to 6
    // & 0x2000007 = 6, less 4 for enclaves. Leaf 0xB has the number in edx. Leaves 0x12 and
    // 0x40000001 are gone. In leaf 0x80000008, the low byte becomes 43 = 0x2B, from the shared
    // address width, and ebx 3 & 6 = 2.
    EXPECT_THAT(leaves, ElementsAre(Leaf{0x1, 0, 0x806E9, 0x1100800, 0x81000001, 0x10000010},
                                    Leaf{0x7, 1, 1, 0x2, 0, 0}, Leaf{0xB, 1, 4, 8, 0x201, 1},
                                    Leaf{0x40000000, 0, 0x40000010, 'Z', 0, 0},
                                    Leaf{0x80000001, 0, 0xF48, 0, 0, 1},
                                    Leaf{0x80000002, 0, 'n', 'a', 'm', 'e'},
                                    Leaf{0x80000008, 0, 0x302B, 0x2, 0x1001, 0}));
}

TEST_F(Monitor, StopsAllVirtualCPUsForAPause) {
    PowerOn(3);
    std::atomic<int> rounds[3] = {};
    std::atomic<int> timerSets = 0;
    answers[KVM_SET_PIT2] = [&](int, void*) { timerSets++; };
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
        // Set to 0 only once the pause is confirmed, so that a count above 0 later means an entry
        // after the pause ended.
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
    EXPECT_EQ(timerSets, 20);  // what it would catch up on is dropped
}

TEST_F(Monitor, LetsTimeGoOnAfterAPauseThatNoVirtualCPUNoticed) {
    PowerOn(1);
    theCurrentVM->runState = VM_POWERING_ON;
    MonitorLoop_Pause(true);
    // No thread of a virtual CPU exists yet, so the pause has to take effect without one of them
    // confirming it.
    ASSERT_TRUE(MonitorLoop_IsPaused());
    theCurrentVM->runState = VM_RUNNING;
    MonitorLoop_Pause(false);
    std::atomic<bool> runs = false;
    runGuest = [&](int, kvm_run* run) {
        runs = true;
        return Idle(run);
    };
    MonitorLoop_StartVCPU0();
    while (!runs) {
        std::this_thread::yield();
    }
    EXPECT_EQ(*kSharedPaused.Get(), 0) << "the clock would count the machine as paused";
    MonitorLoop_StopVCPUs();
    WaitForEnd();
}

TEST_F(Monitor, PassesInterruptLinesOn) {
    PowerOn(1);
    auto* const counts = static_cast<uint32_t*>(SharedArea_GetPerVM("irqRefCounts", 128));
    auto* const routes = static_cast<uint8_t*>(SharedArea_GetPerVM("IRQToPICLine", 32));
    auto* const actions = kSharedActions.Get(0);
    MX_InitLock(kSharedIntrLock.Get(), 1996);
    memset(routes, 255, 32);
    routes[5] = 5;
    routes[17] = 5;  // a PCI line that shares the input
    PlayIdleGuest();
    // Sets a line's count and marks it as changed before raising the action, then waits for the
    // guest to go on, by which time the monitor has passed the change to KVM.
    const auto change = [&](uint32_t line, uint32_t count) {
        counts[line] = count;
        // Marked even if the count stays the same, which tells the monitor that the line was off
        // for a while.
        actions->lineChanges |= 1u << line;
        rounds_ = 0;
        MonitorAction_Raise(MONITOR_ACTION_INTR, 0);
        WaitForGuest();
    };
    MonitorLoop_StartVCPU0();
    const struct {
        uint32_t line;
        uint32_t count;
        std::vector<std::pair<uint32_t, uint32_t>> levels;
    } kSteps[] = {
        {17, 1, {{17, 1}, {37, 1}}},
        {17, 1, {{17, 0}, {37, 0}, {17, 1}, {37, 1}}},  // it was off in between
        {5, 2, {{5, 1}, {37, 1}}},
        {5, 2, {{5, 0}, {5, 1}, {37, 1}}},  // but the input wasn't
        {17, 0, {{17, 0}, {37, 1}}},
        {5, 0, {{5, 0}, {37, 0}}},
        {2, 1, {{0, 1}}},  // the HPET in the place of the timer
        {2, 0, {{0, 0}}},
    };
    for (const auto& step : kSteps) {
        levels.clear();
        change(step.line, step.count);
        EXPECT_EQ(levels, step.levels) << &step - kSteps;
    }
    MonitorLoop_StopVCPUs();
    WaitForEnd();
}

TEST_F(Monitor, SendsMessagesToTheirProcessors) {
    PowerOn(1);
    constexpr IntrMSIMsg kSMI = {0x05000000, 0x200, 1};  // the guest has no memory for it
    // Four messages go in and three must come out, since the last is dropped. They are queued
    // before the start, so they have been served when the guest first runs.
    for (const IntrMSIMsg& msg : {IntrMSIMsg{0x05000000, 0x41, 1}, IntrMSIMsg{0x03000000, 0x941, 1},
                                  IntrMSIMsg{0x105, 0x41, 0}, kSMI}) {
        MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_MSI, msg), 0);
    }
    PlayIdleGuest();
    MonitorLoop_StartVCPU0();
    WaitForGuest();
    using testing::FieldsAre;
    // With the third field 1, the destination is the top byte of the first: 0x05 goes to address
    // bits 12 to 19. With 0, it is the whole field: of 0x105, the low byte goes there as well, and
    // 0x100 into the upper half. Bit 0x800 of the data becomes address bit 2, so 0x941 turns into
    // 0x141 and an address that ends in 4.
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
    // A run's delta is added to the guest's page: 0xA0 + (2 << 32) - 0xA0 = 2 << 32, the start of
    // region 2. As registers, it must get no slot, so four runs make only two slots.
    physMem.regions[2].flags = PHYSMEM_REGION_MMIO;
    PowerOn(1);
    PlayIdleGuest();
    MonitorLoop_StartVCPU0();
    WaitForGuest();
    ASSERT_EQ(slots.size(), 2u);
    // 0xA0 pages of 4 KiB are 0xA0000 bytes; the ROM's 0x40 pages, from 0xC0 to 0xFF, are 0x40000.
    EXPECT_EQ(slots[0].memory_size, 0xA0000u);
    EXPECT_EQ(slots[0].userspace_addr, (0x1000000 + (uint64_t{1} << 32)) << 12);
    EXPECT_EQ(slots[1].guest_phys_addr, 0xC0000u);
    EXPECT_EQ(slots[1].memory_size, 0x40000u);
    EXPECT_EQ(slots[1].flags, uint32_t{KVM_MEM_READONLY});

    // The ROM goes; what stays isn't touched.
    slots.clear();
    runs_[2] = {.last = 0xFF, .flags = PHYSMEM_RUN_HOLE, .delta = 0};
    rounds_ = 0;
    MonitorAction_PostMsgToAll(MonitorAction_BuildMsg(MONITOR_MSG_MEMORY_MAP, uint64_t{1}));
    WaitForGuest();
    // One call in all: slot 1 with size 0, which is how KVM is told to delete a slot. A second
    // call would mean that main memory was mapped again.
    ASSERT_EQ(slots.size(), 1u);
    EXPECT_EQ(slots[0].slot, 1u);
    EXPECT_EQ(slots[0].memory_size, 0u);
    MonitorLoop_StopVCPUs();
    WaitForEnd();
}

// Whatever the guest puts there, KVM has slots for it, and for what follows.
TEST_F(Monitor, AScatteredApertureLeavesSlotsForTheRest) {
    // The aperture has 0x800 = 2048 pages, and ServePhysMem lets no two of them follow one
    // another, so each would need a slot of its own, far more than the 509 there are.
    runs_ = {{.last = 0xFF, .flags = 1, .delta = uint64_t{1} << 32},
             {.last = 0x8FF, .flags = PHYSMEM_RUN_GART, .delta = 0x100},
             {.last = 0x9FF, .flags = 1, .delta = uint64_t{1} << 32},
             {.last = 0xFFFFFFFF, .flags = PHYSMEM_RUN_HOLE, .delta = 0}};
    PowerOn(1);
    PlayIdleGuest();
    MonitorLoop_StartVCPU0();
    WaitForGuest();
    // Nearly all slots are to be used, but not more than KVM has, and the memory behind the
    // aperture, from page 0x900, must still get one.
    EXPECT_GT(slots.size(), size_t{kMaxSlots} - 30);
    EXPECT_LE(slots.size(), size_t{kMaxSlots});
    EXPECT_THAT(slots, testing::Contains(testing::Field(
                           &kvm_userspace_memory_region::guest_phys_addr, 0x900000)));
    MonitorLoop_StopVCPUs();
    WaitForEnd();
}

TEST_F(Monitor, ServesRegistersWhileTheMapChanges) {
    // The same registers, behind fewer or more runs.
    constexpr uint64_t kRegisters = 0x200;  // page
    std::vector<PhysMemRun> maps[2];
    // The second map has 500 more runs in front, so the registers' run has another position in
    // each map, and a lookup that mixes the two would go wrong.
    for (uint64_t i = 0; i < 500; i++) {
        maps[1].push_back({.last = i, .flags = PHYSMEM_RUN_HOLE, .delta = 0});
    }
    for (std::vector<PhysMemRun>& map : maps) {
        map.push_back({.last = kRegisters - 1, .flags = PHYSMEM_RUN_HOLE, .delta = 0});
        map.push_back(
            {.last = kRegisters + 7, .flags = 2, .delta = (uint64_t{2} << 32) - kRegisters});
    }
    physMem.regions[2] = {.flags = PHYSMEM_REGION_MMIO,
                          .callback = SCB_GetCallback(SCB_GetHandle("PhysMemIOUserCallback")),
                          .callbackValue = 4096 + 5};
    runs_ = maps[0];
    PowerOn(2);
    std::atomic<int> rounds = 0;
    std::atomic<int> reads = 0;
    std::atomic<int> wrong = 0;
    runGuest = [&](int vcpu, kvm_run* run) {
        // Virtual CPU 0 takes the messages about the new map, while virtual CPU 1 reads a register
        // over and over.
        if (vcpu == 0) {
            rounds++;
            return Idle(run);
        }
        if (__atomic_load_n(&run->immediate_exit, __ATOMIC_SEQ_CST) != 0) {
            errno = EINTR;
            return -1;
        }
        uint32_t value;
        memcpy(&value, run->mmio.data, sizeof value);
        // The data is the answer to the read before, so the first entry has none to check. The
        // right one is the sum of bus address and index that ServePhysMem gives, 0x1015, whichever
        // map is in force.
        wrong += reads++ > 0 && value != 0x1010 + 5;
        run->exit_reason = KVM_EXIT_MMIO;
        run->mmio = {.phys_addr = (kRegisters << 12) + 0x1010, .data = {}, .len = 4, .is_write = 0};
        return 0;
    };
    MonitorLoop_StartVCPU0();
    for (uint64_t generation = 1; generation <= 50; generation++) {
        // Goes on only when virtual CPU 0 has been entered since the last message and virtual CPU
        // 1 has made some more reads, so that reads take place between the changes.
        while (rounds == 0 || reads < static_cast<int>(generation) * 3) {
            std::this_thread::yield();
        }
        rounds = 0;
        // The new map must be there before the message, since the monitor fetches the table
        // because of it.
        memoryRuns = &maps[generation % 2];
        MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_MEMORY_MAP, generation), 0);
    }
    MonitorLoop_StopVCPUs();
    WaitForEnd();
    EXPECT_EQ(wrong, 0);
    // SetUp doesn't clear physMem, so the region would still be there in the next test.
    physMem.regions[2] = {};
}

TEST_F(Monitor, WrapsAddressesWhileLine20IsOff) {
    runs_ = {{.last = 0x1FF, .flags = 1, .delta = uint64_t{1} << 32},
             {.last = 0xFFFFFFFF, .flags = PHYSMEM_RUN_HOLE, .delta = 0}};
    PowerOn(1);
    PlayIdleGuest();
    MonitorLoop_StartVCPU0();
    WaitForGuest();
    ASSERT_EQ(slots.size(), 3u);
    const uint64_t memory = slots[0].userspace_addr;
    EXPECT_EQ(slots[1].userspace_addr, memory + 0x100000);
    for (const bool on : {false, true}) {
        slots.clear();
        rounds_ = 0;
        *static_cast<uint8_t*>(SharedArea_GetPerVM("a20Lines", 2)) = on;
        MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_A20), 0);
        WaitForGuest();
        ASSERT_EQ(slots.size(), 2u);  // one goes, one comes
        EXPECT_EQ(slots[1].guest_phys_addr, 0x100000u);
        EXPECT_EQ(slots[1].memory_size, 0x10000u);
        // With the line off, address 0x100000 loses bit 20 and shows the memory at 0. With it on,
        // it shows its own again.
        EXPECT_EQ(slots[1].userspace_addr, memory + (on ? 0x100000 : 0));
        EXPECT_EQ(*SharedArea_GetPerVM<uint8_t>("A20_enabled"), on);
    }
    MonitorLoop_StopVCPUs();
    WaitForEnd();
}

TEST_F(Monitor, ReleasesPagesBatchByBatch) {
    PowerOn(3);
    std::atomic_ref pending(kSharedMemSchedInfo.Get()->servicesPending);
    // Pages that are still to be released. Batches have at most 5, so 12 pages take three if
    // nothing is added meanwhile: 5, 5 and 2.
    std::atomic<int> requested = 0;  // pages
    std::atomic<int> released = 0;
    std::atomic<bool> listInUse = false;
    getWork = [&](MemServicesWork* work) {
        // One batch must be reported as done before another is fetched, whichever virtual CPU does
        // it. The yield below gives the others an opportunity to come in between.
        EXPECT_FALSE(listInUse);
        work->count = static_cast<uint32_t>(std::min(requested.load(), 5));
        work->pendingKinds = work->count == 0 ? 0 : 2;
        requested -= static_cast<int>(work->count);
        listInUse = work->count != 0;
        std::this_thread::yield();
    };
    finishWork = [&](const MemServicesWork& work) {
        EXPECT_TRUE(listInUse.exchange(false));
        released += static_cast<int>(work.count);
    };
    runGuest = [](int, kvm_run* run) { return Idle(run); };
    MonitorLoop_StartVCPU0();
    for (int i = 1; i <= 200; i++) {
        // Added before the flag is set: in the other order, a virtual CPU could take the flag,
        // find no pages, and leave these without a request.
        requested += 12;
        // Only whoever turns the flag from 0 to 1 raises the action; if it was 1 already, a
        // request is still under way.
        if (pending.exchange(1) == 0) {
            MonitorAction_RaiseOnAll(MONITOR_ACTION_RELEASE_REQUESTS);
        }
        // Now and then everything must be released without a further request. One that got lost
        // would be noticed here, as the loop wouldn't end, and not be covered by the next.
        while (i % 10 == 0 && released != 12 * i) {
            std::this_thread::yield();
        }
    }
    MonitorLoop_StopVCPUs();
    WaitForEnd();
    EXPECT_EQ(released, 2400);
}

TEST_F(Monitor, StandsForACheckpoint) {
    runs_ = {{.last = 0x9F, .flags = 1, .delta = uint64_t{1} << 32},
             {.last = 0xFFFFFFFF, .flags = PHYSMEM_RUN_HOLE, .delta = 0}};
    PowerOn(2);
    MX_InitLock(kSharedIntrLock.Get(), 1996);
    std::atomic<int> rounds[2] = {};
    runGuest = [&](int vcpu, kvm_run* run) {
        rounds[vcpu]++;
        return Idle(run);
    };
    answers[KVM_GET_REGS] = [](int vcpu, void* argument) {
        static_cast<kvm_regs*>(argument)->rdi = static_cast<uint64_t>(0x100 + vcpu);
    };
    // An interrupt is on its way to virtual CPU 1.
    constexpr uint32_t kVector = 0x51;
    // The APIC keeps 32 vectors in each register, and registers are 16 bytes apart. Vector 0x51 =
    // 81 is in register 2, at byte 2 * 16 + 10 % 4 = 34, as bit 81 % 8 = 1, which is the value 2
    // below.
    constexpr uint32_t kPlace = kVector / 32 * 16 + kVector / 8 % 4;
    answers[KVM_GET_VCPU_EVENTS] = [](int vcpu, void* argument) {
        auto* const events = static_cast<kvm_vcpu_events*>(argument);
        events->interrupt.injected = vcpu == 1;
        events->interrupt.nr = kVector;
    };
    answers[KVM_GET_LAPIC] = [](int vcpu, void* argument) {
        static_cast<kvm_lapic_state*>(argument)->regs[0x100 + kPlace] = vcpu == 1 ? 2 : 0;
    };
    answers[KVM_GET_DIRTY_LOG] = [](int, void* argument) {
        // Bit 2 of the second word: page 64 + 2 = 66 has been written, and with the run's delta it
        // is 2^32 + 66 to the process.
        static_cast<uint64_t*>(static_cast<kvm_dirty_log*>(argument)->dirty_bitmap)[1] = 4;
    };
    // The host's counters go on while the guest's time is paused, and the guest's go back by that.
    constexpr uint64_t kPause = 1000;
    // One tick of the guest for each of the host, so that the offsets can be compared with kPause
    // directly.
    ASSERT_TRUE(RateConv_ComputeParams(1'000'000, hostCount, 1'000'000, hostCount,
                                       &kSharedTimeTracker.Get()->hostToGuest));
    uint64_t tscOffsets[2] = {};
    answers[KVM_GET_DEVICE_ATTR] = [&](int vcpu, void* argument) {
        *reinterpret_cast<uint64_t*>(static_cast<kvm_device_attr*>(argument)->addr) =
            tscOffsets[vcpu];
    };
    answers[KVM_SET_DEVICE_ATTR] = [&](int vcpu, void* argument) {
        tscOffsets[vcpu] =
            *reinterpret_cast<uint64_t*>(static_cast<kvm_device_attr*>(argument)->addr);
    };
    std::vector<int> modes;
    std::atomic<int> ends = 0;
    // Drives the checkpoint from inside: each mode that is reached asks for the following one.
    // Modes 1 and 2 go on to the next number, saving goes on to 6, and that ends in idle, so a
    // checkpoint reports four modes.
    reachedMode = [&](int mode) {
        modes.push_back(mode);
        switch (mode) {
            case CHECKPOINT_MODE_SAVING:
                hostCount += kPause;
                // Nobody may enter the guest between saving and going on, which the sum of the
                // rounds shows in the mode after this.
                for (std::atomic<int>& round : rounds) {
                    round = 0;
                }
                CptVCPU_RequestState(CHECKPOINT_MODE_CONTINUE_SYNC);
                break;
            case CHECKPOINT_MODE_CONTINUE_SYNC:
                EXPECT_EQ(rounds[0] + rounds[1], 0);
                CptVCPU_RequestState(CHECKPOINT_MODE_IDLE);
                // Counted after the last request, so that the main thread doesn't ask for the next
                // checkpoint before this one has been sent to idle.
                ends++;
                break;
            default:
                CptVCPU_RequestState(mode + 1);
        }
    };
    const auto waitForGuest = [&] {
        while (rounds[0] == 0 || rounds[1] == 0) {
            std::this_thread::yield();
        }
    };
    MonitorLoop_StartVCPU0();
    for (int i = 1; i <= 20; i++) {
        // Both virtual CPUs must have run since the last time the state was saved, so each
        // checkpoint stops a running guest.
        waitForGuest();
        CptVCPU_RequestState(CHECKPOINT_MODE_STUNNING);
        while (ends != i) {
            std::this_thread::yield();
        }
    }
    waitForGuest();
    MonitorLoop_StopVCPUs();
    WaitForEnd();
    // The offsets are unsigned, and so is the product: 20 pauses of 1000 give 2^64 - 20000 on both
    // sides.
    EXPECT_THAT(tscOffsets, testing::Each(-20 * kPause));
    ASSERT_EQ(modes.size(), 80u);
    modes.resize(4);
    EXPECT_THAT(modes, ElementsAre(1, 2, 3, 6));
    EXPECT_EQ(vcpuContextPtrs[1]->generalRegisters[VCPU_RDI], 0x101u);
    const auto& registers = *SharedArea_GetInterVCPU<uint8_t[kApicPageSize]>(1, "apicRegisters");
    // KVM already had the interrupt in service, but the guest hadn't taken it. In the saved state
    // it is therefore back among the requested ones, from 0x100 to 0x200, and counts as the
    // highest of them.
    EXPECT_EQ(registers[0x100 + kPlace], 0);
    EXPECT_EQ(registers[0x200 + kPlace], 2);
    EXPECT_EQ(lapicPtrs[1]->highestIRRV, kVector);
    EXPECT_THAT(writtenPages, testing::Contains((uint64_t{1} << 32) + 66));
}

TEST_F(Monitor, GoesOnFromACheckpoint) {
    PowerOn(3);  // one more than the checkpoint has
    *kSharedCptVCPUs.Get() = {{0x3}};
    MX_InitLock(kSharedIntrLock.Get(), 1996);
    static_cast<uint32_t*>(SharedArea_GetPerVM("irqRefCounts", 128))[9] = 1;
    static_cast<uint8_t*>(SharedArea_GetPerVM("IRQToPICLine", 32))[9] = 9;
    kSharedIOAPIC.Get()->intinLines = 1 << 9;
    *SharedArea_GetPerVM<uint32_t>("curCptState") = CHECKPOINT_MODE_RESTORING;
    *SharedArea_GetPerVM<uint32_t>("requestedCptState") = CHECKPOINT_MODE_RESTORING;
    vcpuContextPtrs[1]->instructionPointer = 0x7C00;
    vcpuContextPtrs[1]->segments[VCPU_CS] = {.base = 0x70000, .limit = 0xFFFF, .rights = 0x9B};
    // Bits 5 and 6 of the rights are the privilege level: 0xF3 >> 5 & 3 = 3.
    vcpuContextPtrs[1]->segments[VCPU_SS].rights = 0xF3;  // of an application
    vcpuContextPtrs[1]->haltState = 1;
    std::atomic<uint32_t> loaded = 0;
    std::atomic<uint64_t> place = 0;
    std::atomic<uint64_t> codeBase = 0;
    std::atomic<uint8_t> privilegeLevel = 0;
    std::atomic<uint32_t> state = 0;
    std::atomic<uint8_t> edges = 0;
    answers[KVM_SET_REGS] = [&](int vcpu, void* argument) {
        // One bit for each virtual CPU whose registers are set. 3 is expected at the end: numbers
        // 0 and 1, and not number 2, which the checkpoint doesn't have.
        loaded |= 1u << vcpu;
        if (vcpu == 1) {
            place = static_cast<kvm_regs*>(argument)->rip;
        }
    };
    answers[KVM_SET_SREGS] = [&](int vcpu, void* argument) {
        if (vcpu == 1) {
            codeBase = static_cast<kvm_sregs*>(argument)->cs.base;
            privilegeLevel = static_cast<kvm_sregs*>(argument)->ss.dpl;
        }
    };
    answers[KVM_SET_MP_STATE] = [&](int vcpu, void* argument) {
        if (vcpu == 1) {
            state = static_cast<kvm_mp_state*>(argument)->mp_state;
        }
    };
    answers[KVM_SET_IRQCHIP] = [&](int, void* argument) {
        const auto* const chip = static_cast<kvm_irqchip*>(argument);
        edges = chip->chip_id == KVM_IRQCHIP_PIC_SLAVE ? chip->chip.pic.last_irr : edges.load();
    };
    std::vector<int> modes;
    reachedMode = [&](int mode) { modes.push_back(mode); };
    PlayIdleGuest();
    MonitorLoop_StartVCPU0();
    // All three virtual CPUs have to get into the guest, also the one without a saved state.
    while (rounds_ < 3) {
        std::this_thread::yield();
    }
    MonitorLoop_StopVCPUs();
    WaitForEnd();
    EXPECT_THAT(modes, ElementsAre(4, 5));
    EXPECT_EQ(loaded, 3u);
    EXPECT_EQ(place, 0x7C00u);
    EXPECT_EQ(codeBase, 0x70000u);
    EXPECT_EQ(privilegeLevel, 3);
    EXPECT_EQ(state, uint32_t{KVM_MP_STATE_HALTED});
    EXPECT_EQ(edges, 2);  // the line was on before
    // The line is also raised in KVM again, at input 9 of the I/O APIC and at 32 + 9 = 41 for the
    // PIC.
    EXPECT_THAT(levels, testing::IsSupersetOf({testing::Pair(9u, 1u), testing::Pair(41u, 1u)}));
}

TEST_F(Monitor, InjectsMachineChecks) {
    PowerOn(1);
    auto* const state = kSharedVMCE.Get(0);
    MX_InitLock(&kSharedVMCEMachine.Get()->lock, 2000);
    state->mcgCap = 0x108;
    // In a bank's status, bit 63 says that it is valid and bit 61 that the error is uncorrected,
    // so 0xA in the top four bits has both and 8 only the first.
    const uint64_t uncorrected = uint64_t{0xA} << 60;
    const uint64_t corrected = uint64_t{8} << 60;
    std::vector<std::pair<uint8_t, uint64_t>> checks;  // bank and status
    answers[KVM_X86_SET_MCE] = [&](int, void* argument) {
        const auto* const check = static_cast<kvm_x86_mce*>(argument);
        checks.emplace_back(check->bank, check->status);
    };
    std::atomic<bool> takesChecks = false;
    answers[KVM_GET_SREGS] = [&](int, void* argument) {
        // 0x40 is CR4.MCE, with which the guest says that it takes machine checks.
        static_cast<kvm_sregs*>(argument)->cr4 = takesChecks ? 0x40 : 0;
    };
    PlayIdleGuest();
    const auto serveChecks = [&] {
        rounds_ = 0;
        MonitorAction_Raise(MONITOR_ACTION_MACHINE_CHECK, 0);
        WaitForGuest();
    };
    MonitorLoop_StartVCPU0();
    // The queue is empty here, so this must inject nothing.
    serveChecks();
    for (const bool takes : {false, true}) {
        takesChecks = takes;
        serveChecks();
        // The guest idles after the call before, so the queue is filled before the monitor is told
        // to look at it.
        state->queue[0] = {.status = uncorrected, .bank = 3};
        state->queue[1] = {.status = corrected, .bank = 4};
        state->queueCount = 2;
        serveChecks();
    }
    // While the guest takes no checks, only the corrected error of bank 4 gets to it. Once it
    // does, both arrive in the order of the queue. The queue is empty afterwards either way.
    EXPECT_THAT(checks, ElementsAre(testing::Pair(4, corrected), testing::Pair(3, uncorrected),
                                    testing::Pair(4, corrected)));
    EXPECT_EQ(state->queueCount, 0u);
    MonitorLoop_StopVCPUs();
    WaitForEnd();
}

}  // namespace
