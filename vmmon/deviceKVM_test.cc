// vmmon's requests, on a host without KVM, on one whose KVM is faked by this file, and on the
// real one where there is one.
#include "vmmon/device.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <thread>

#include "lib/config/configDB.h"
#include "lib/file/fileIO.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/sig/sig.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "vmmon/engine.h"
#include "vmmon/guest.h"
#include "vmmon/kvm.h"
#include "vmmon/requests.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

enum class KVMKind { None, Played, Real };
KVMKind kvmKind;
const char* virtualExec;

constexpr size_t kPage = 4096;

// ---- The fake KVM: its descriptors are files, told apart by their length ----

enum PlayedFile : off_t { SYSTEM = 1, MACHINE = 2, VCPU = 2 * kPage };
std::vector<unsigned long> calls;  // everything asked of a machine or virtual CPU, in order
unsigned long refusedCall;         // fails with ENOMEM
int lackedCapability;

// As the kernel answers: some values are numbers, others sets of bits.
int CheckExtension(int capability) {
    switch (capability) {
        case KVM_CAP_IRQ_ROUTING:
            return 4096;
        case KVM_CAP_SYNC_REGS:
            return capability == lackedCapability
                       ? KVM_SYNC_X86_SREGS
                       : KVM_SYNC_X86_REGS | KVM_SYNC_X86_SREGS | KVM_SYNC_X86_EVENTS;
        default:
            return capability != lackedCapability;
    }
}

int NewFile(PlayedFile kind) {
    const int fd = static_cast<int>(syscall(SYS_memfd_create, "kvm", MFD_CLOEXEC));
    EXPECT_EQ(ftruncate(fd, kind), 0);
    return fd;
}

std::atomic<bool> waiting;
std::atomic<int> kickSignals;

// Guest code that runs until the test lets it end. As in KVM, signals queue up
// meanwhile.
int RunAndCountSignals() {
    sigset_t kick;
    sigemptyset(&kick);
    sigaddset(&kick, SIGRTMIN);
    pthread_sigmask(SIG_BLOCK, &kick, nullptr);
    waiting = true;
    waiting.wait(true);
    const timespec atOnce = {};
    while (sigtimedwait(&kick, nullptr, &atOnce) == SIGRTMIN) {
        kickSignals++;
    }
    errno = EINTR;
    return -1;
}

int PlayKVM(off_t file, unsigned long request, void* argument) {
    if (request == KVM_RUN) {
        return RunAndCountSignals();
    }
    if (file == SYSTEM) {
        switch (request) {
            case KVM_GET_API_VERSION:
                return KVM_API_VERSION;
            case KVM_GET_VCPU_MMAP_SIZE:
                return VCPU;
            case KVM_CHECK_EXTENSION:
                return CheckExtension(static_cast<int>(reinterpret_cast<intptr_t>(argument)));
            case KVM_GET_SUPPORTED_CPUID: {
                auto* const list = static_cast<kvm_cpuid2*>(argument);
                list->nent = 1;
                list->entries[0] = {.function = 1, .ecx = 1, .edx = 1 << 4};
                return 0;
            }
            case KVM_GET_MSRS:
                static_cast<kvm_msrs*>(argument)->entries[0].data = 0x1234;
                return 1;
            default:
                break;
        }
    }
    calls.push_back(request);
    if (request == refusedCall) {
        errno = ENOMEM;
        return -1;
    }
    return request == KVM_CREATE_VM     ? NewFile(MACHINE)
           : request == KVM_CREATE_VCPU ? NewFile(VCPU)
           : request == KVM_GET_TSC_KHZ ? 2'500'000
                                        : 0;
}

bool hasHardwareVirtualization = true;

}  // namespace

std::optional<std::string> ConfigDB_GetString(const char* defaultValue, const char* key, ...) {
    const char* const value = strcmp(key, "monitor.virtual_exec") == 0 ? virtualExec : defaultValue;
    return value != nullptr ? std::optional<std::string>(value) : std::nullopt;
}

bool VMMonEngine_HasHardwareVirtualization() { return hasHardwareVirtualization; }

int File_OpenPrivileged(const std::string& path, int flags) {
    EXPECT_EQ(path, "/dev/kvm");
    if (kvmKind == KVMKind::None) {
        errno = ENOENT;
        return -1;
    }
    return kvmKind == KVMKind::Played ? NewFile(SYSTEM) : open(path.c_str(), flags);
}

extern "C" int ioctl(int fd, unsigned long request, ...) noexcept {
    va_list arguments;
    va_start(arguments, request);
    void* const argument = va_arg(arguments, void*);
    va_end(arguments);
    struct stat status;
    if (kvmKind == KVMKind::Played && fstat(fd, &status) == 0 && S_ISREG(status.st_mode)) {
        return PlayKVM(status.st_size, request, argument);
    }
    return static_cast<int>(syscall(SYS_ioctl, fd, request, argument));
}

namespace {

class DeviceKVM : public testing::Test {
  protected:
    void Open(KVMKind kind, const char* wanted = "hardware") {
        virtualExec = wanted;
        kvmKind = kind;
        calls.clear();
        refusedCall = 0;
        lackedCapability = 0;
        fd_ = vmmonDeviceKVM.open("/dev/vmmon");
        ASSERT_GE(fd_, 0);
    }
    void SetUp() override {
        VThread_Init("test");
        PollDefault_Init();
        Sig_Init();
        VMMonGuest_SetMonitor(nullptr);
        Open(KVMKind::None);
    }
    void TearDown() override {
        Ask(IOCTL_QEV86_RELEASE_VM);
        vmmonDeviceKVM.close(fd_);
        VMMonGuest_SetMonitor(nullptr);
        Msg_Reset(false);
        Sig_Exit();
        Poll_Exit();
    }

    long Ask(VMMonRequest number, uintptr_t argument = 0) {
        return vmmonDeviceKVM.request(fd_, number, argument);
    }
    template <typename Record>
    long Ask(VMMonRequest number, Record* record) {
        return Ask(number, reinterpret_cast<uintptr_t>(record));
    }
    long Create(uint32_t numVCPUs, std::string_view parameters = "") {
        VMMonCreateVM record = {.parameters = reinterpret_cast<uintptr_t>(parameters.data()),
                                .length = static_cast<uint32_t>(parameters.size()),
                                .numVCPUs = numVCPUs};
        const long result = Ask(IOCTL_QEV86_CREATE_VM, &record);
        EXPECT_TRUE(result < 0 || (record.id > 0 && record.id <= 32767));
        return result;
    }

    int fd_;
};

char* MapPages(size_t count) {
    void* const pages =
        mmap(nullptr, count * kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return static_cast<char*>(pages);
}

TEST_F(DeviceKVM, SaysWhyThereIsNoMachine) {
    EXPECT_EQ(Ask(IOCTL_QEV86_VERSION), 361 << 16);
    EXPECT_EQ(Create(1), -1);
    EXPECT_EQ(errno, ENOENT);
    EXPECT_THAT(Msg_TakeText(),
                HasSubstr("Hardware virtualization is not available: cannot open /dev/kvm (No such "
                          "file or directory)."));
    EXPECT_EQ(Ask(IOCTL_QEV86_RUN_VCPU, uintptr_t{0}), -1);
    EXPECT_EQ(Ask(IOCTL_QEV86_MONITOR_CONTEXT, uintptr_t{0}), -1);
    EXPECT_EQ(errno, ENOSYS);
}

TEST_F(DeviceKVM, ChoosesTheEngineWhenItIsOpened) {
    constexpr struct {
        KVMKind host;
        const char* wanted;
        bool hasHardware;
        bool usesKVM;
    } kCases[] = {
        {KVMKind::Played, "automatic", true, true},   {KVMKind::Played, "hardware", true, true},
        {KVMKind::Played, "Software", true, false},   {KVMKind::None, "automatic", true, false},
        {KVMKind::Played, "automatic", false, false}, {KVMKind::Played, "hardware", false, true}};
    for (const auto& row : kCases) {
        SCOPED_TRACE(&row - kCases);
        vmmonDeviceKVM.close(fd_);
        hasHardwareVirtualization = row.hasHardware;
        Open(row.host, row.wanted);
        virtualExec = row.usesKVM ? "software" : "hardware";  // too late
        vmmonDeviceKVM.close(vmmonDeviceKVM.open("/dev/vmmon"));
        EXPECT_EQ(Create(2), 0);
        EXPECT_EQ(!calls.empty(), row.usesKVM);
        EXPECT_EQ(Ask(IOCTL_QEV86_RELEASE_VM), 0);
    }
    hasHardwareVirtualization = true;
}

TEST_F(DeviceKVM, RecordsLockedPages) {
    constexpr size_t kPages = 1200;  // across the blocks of the record
    char* const pages = MapPages(kPages);
    const auto lock = [&](size_t page) {
        VMMonPageLock record = {.page = reinterpret_cast<uintptr_t>(pages + page * kPage)};
        EXPECT_EQ(Ask(IOCTL_QEV86_LOCK_PAGE, &record), 0);
        return record;
    };
    const uint64_t first = reinterpret_cast<uintptr_t>(pages) / kPage;
    for (size_t page : {1199, 0, 700, 1, 63, 64}) {
        const VMMonPageLock locked = lock(page);
        EXPECT_EQ(locked.status, 0);
        EXPECT_EQ(locked.page, first + page);
    }
    uint64_t gone = reinterpret_cast<uintptr_t>(pages + 63 * kPage);
    EXPECT_EQ(Ask(IOCTL_QEV86_UNLOCK_PAGE, &gone), 0);

    std::vector<uint64_t> walked;
    VMMonNextMPN next = {.mpn = kVMMonNoMPN};
    while (Ask(IOCTL_QEV86_GET_NEXT_LOCKED_MPN, &next) == 0 && next.next != kVMMonNoMPN) {
        walked.push_back(next.next - first);
        next.mpn = next.next;
    }
    EXPECT_THAT(walked, ElementsAre(0, 1, 64, 700, 1199));

    char buffer[kPage] = "new";
    VMMonCopyPage copy = {first + 700, reinterpret_cast<uintptr_t>(buffer)};
    EXPECT_EQ(Ask(IOCTL_QEV86_WRITE_PAGE, &copy), 0);
    EXPECT_STREQ(pages + 700 * kPage, "new");
    strcpy(pages + 700 * kPage, "newer");
    EXPECT_EQ(Ask(IOCTL_QEV86_READ_PAGE, &copy), 0);
    EXPECT_STREQ(buffer, "newer");
    copy.mpn = first + 63;
    EXPECT_EQ(Ask(IOCTL_QEV86_READ_PAGE, &copy), -1);
    EXPECT_EQ(errno, EINVAL);

    munmap(pages, kPages * kPage);
    copy.mpn = first + 700;
    EXPECT_EQ(Ask(IOCTL_QEV86_READ_PAGE, &copy), -1) << "locked, but no longer mapped";
    EXPECT_LT(lock(2).status, 0);
    for (size_t page : {1199, 0, 700, 1, 64}) {
        VMMonPageUnlock record = {.mpn = first + page};
        EXPECT_EQ(Ask(IOCTL_QEV86_UNLOCK_PAGE_BY_MPN, &record), 0);
    }
}

// On file systems with blocks a page has one after its first write.
TEST_F(DeviceKVM, MakesRoomForLockedPages) {
    constexpr size_t kPages = 1000;
    FILE* const file = tmpfile();
    ASSERT_EQ(ftruncate(fileno(file), kPages * kPage), 0);
    char* const pages = static_cast<char*>(
        mmap(nullptr, kPages * kPage, PROT_READ | PROT_WRITE, MAP_SHARED, fileno(file), 0));
    const auto countFaults = [] {
        rusage usage;
        getrusage(RUSAGE_THREAD, &usage);
        return static_cast<size_t>(usage.ru_minflt);
    };
    for (size_t page = 0; page < kPages; page++) {
        VMMonPageLock record = {.page = reinterpret_cast<uintptr_t>(pages + page * kPage)};
        EXPECT_EQ(Ask(IOCTL_QEV86_LOCK_PAGE, &record), 0);
    }
    const size_t before = countFaults();
    for (size_t page = 0; page < kPages; page++) {
        // Sanitizers don't see it: their notes about it would make faults of their own.
        asm volatile("movb $1, %0" : "=m"(pages[page * kPage]));
        uint64_t address = reinterpret_cast<uintptr_t>(pages + page * kPage);
        EXPECT_EQ(Ask(IOCTL_QEV86_UNLOCK_PAGE, &address), 0);
    }
    EXPECT_LT(countFaults() - before, kPages / 2);
    munmap(pages, kPages * kPage);
    fclose(file);
}

TEST_F(DeviceKVM, GivesOutPagesUntilTheRelease) {
    uint64_t mpns[3] = {};
    VMMonAllocPages record = {.count = 3, .mpns = reinterpret_cast<uintptr_t>(mpns)};
    EXPECT_EQ(Ask(IOCTL_QEV86_ALLOC_LOCKED_PAGES, &record), 3);
    VMMonCrossGDT cross = {.version = 6039};
    EXPECT_EQ(Ask(IOCTL_QEV86_INIT_CROSS_GDT, &cross), 0);
    EXPECT_EQ(cross.numPages, 1);
    cross.version = 6038;
    EXPECT_EQ(Ask(IOCTL_QEV86_INIT_CROSS_GDT, &cross), -1);

    char buffer[kPage];
    memset(buffer, 1, sizeof buffer);
    VMMonCopyPage copy = {mpns[2], reinterpret_cast<uintptr_t>(buffer)};
    EXPECT_EQ(Ask(IOCTL_QEV86_READ_PAGE, &copy), 0);
    EXPECT_EQ(buffer[0] | buffer[kPage - 1], 0);
    EXPECT_EQ(Ask(IOCTL_QEV86_RELEASE_VM), 0);
    EXPECT_EQ(Ask(IOCTL_QEV86_READ_PAGE, &copy), -1);
}

TEST_F(DeviceKVM, AdmitsWhatFits) {
    const auto admit = [&](VMMonMemInfoVM vm, uint32_t minMemPct) {
        VMMonMemInfo info = {.minMemPct = minMemPct};
        info.vms[0] = vm;
        EXPECT_EQ(Ask(IOCTL_QEV86_ADMIT, &info), 0);
        return info;
    };
    uint32_t limit = 1000;
    EXPECT_EQ(Ask(IOCTL_QEV86_SET_LOCKED_PAGE_LIMIT, &limit), 0);
    const VMMonMemInfoVM vm = {.nonpaged = 100, .paged = 5000, .anonymous = 50, .memorySize = 1700};
    EXPECT_FALSE(admit(vm, 51).vms[0].inUse);
    const VMMonMemInfo info = admit(vm, 50);
    EXPECT_TRUE(info.vms[0].inUse);
    EXPECT_EQ(info.vms[0].min, 1000u);
    EXPECT_EQ(info.vms[0].max, 1850u);
    EXPECT_EQ(info.maxLockedPages, 1000u);

    VMMonReadmit more = {.paged = 100, .anonymous = 1};
    EXPECT_EQ(Ask(IOCTL_QEV86_READMIT, &more), -1);
    EXPECT_EQ(errno, ENOMEM);
    VMMonReadmit less = {.nonpaged = -200};
    EXPECT_EQ(Ask(IOCTL_QEV86_READMIT, &less), 0);
    EXPECT_EQ(Ask(IOCTL_QEV86_READMIT, &more), 0);

    VMMonMemInfo now = {.numVMs = kVMMonMaxVMs};
    EXPECT_EQ(Ask(IOCTL_QEV86_GET_MEM_INFO, &now), 0);
    EXPECT_EQ(now.numVMs, 1u);
    EXPECT_EQ(now.vms[0].min, 901u);
    EXPECT_EQ(now.vms[0].paged, 5100u);
    EXPECT_LT(now.hostLockedLimit, sysconf(_SC_PHYS_PAGES));
}

TEST_F(DeviceKVM, CountsTimeFromWhereItIsTold) {
    const long khz = Ask(IOCTL_QEV86_GET_KHZ_ESTIMATE);
    EXPECT_GT(khz, 100'000);
    EXPECT_LT(khz, 20'000'000);
    // Half the reference clock's rate.
    PTSCParams params = {.multiplier = 1u << 31, .shift = 32, .initialCount = 1'000'000'000'000};
    params.useKernelPTSC = 1;
    EXPECT_EQ(Ask(IOCTL_QEV86_INIT_PSEUDO_TSC, &params), 0);
    const uint64_t begin = Hostinfo_MonotonicTimeNS();
    uint64_t first;
    uint64_t second;
    EXPECT_EQ(Ask(IOCTL_QEV86_GET_PSEUDO_TSC, &first), 0);
    usleep(2000);
    EXPECT_EQ(Ask(IOCTL_QEV86_GET_PSEUDO_TSC, &second), 0);
    EXPECT_GE(first, params.initialCount);
    EXPECT_GE(second - first, 1'000'000u);
    EXPECT_LE(second - first, (Hostinfo_MonotonicTimeNS() - begin) / 2 + 1);
    VMMonPTSCCheck check = {};
    EXPECT_EQ(Ask(IOCTL_QEV86_CHECK_PSEUDO_TSC_REFCLOCK, &check), 0);
    EXPECT_TRUE(check.useRefClock);
}

TEST_F(DeviceKVM, GivesUpCountersThatBeginAgain) {
    PTSCParams params = {.multiplier = 1u << 31, .shift = 32};
    EXPECT_EQ(Ask(IOCTL_QEV86_INIT_PSEUDO_TSC, &params), 0);
    VMMonPTSCCheck check = {};
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(Ask(IOCTL_QEV86_CHECK_PSEUDO_TSC_REFCLOCK, &check), 0);
        EXPECT_FALSE(check.useRefClock);
    }
    constexpr uint64_t kBeforeSleep = uint64_t{1} << 62;
    const uint64_t begin = check.refClock;
    check.tsc = kBeforeSleep;
    EXPECT_EQ(Ask(IOCTL_QEV86_CHECK_PSEUDO_TSC_REFCLOCK, &check), 0);
    EXPECT_TRUE(check.useRefClock);
    uint64_t count;
    EXPECT_EQ(Ask(IOCTL_QEV86_GET_PSEUDO_TSC, &count), 0);
    EXPECT_GE(count, kBeforeSleep);
    EXPECT_LE(count, kBeforeSleep + (Hostinfo_MonotonicTimeNS() - begin) / 2 + 1);
    EXPECT_EQ(Ask(IOCTL_QEV86_CHECK_PSEUDO_TSC_REFCLOCK, &check), 0);
    EXPECT_TRUE(check.useRefClock);
}

// A request with room for three processors.
template <typename Record>
struct ForThree {
    explicit ForThree(const Record& header) { new (bytes) Record(header); }
    Record* operator->() { return reinterpret_cast<Record*>(bytes); }

    alignas(8) char bytes[128] = {};
    VMMonCell cell = {reinterpret_cast<uintptr_t>(bytes)};
};

TEST_F(DeviceKVM, AsksEveryProcessor) {
    const auto ask = [&](uint32_t leaf) {
        ForThree<CPUIDGetRequest> query({.leaf = leaf, .subleaf = 0, .numCPUs = 3});
        EXPECT_EQ(Ask(IOCTL_QEV86_GET_ALL_CPUID, &query.cell), 0);
        EXPECT_EQ(query->numCPUs, 3u);
        EXPECT_NE(query->cpus[2].identity, query->cpus[0].identity);
        EXPECT_EQ(query->cpus[2].ecx, query->cpus[0].ecx);
        return query->cpus[2];
    };
    const CPUIDGetRequest::CPU vendor = ask(0);
    EXPECT_GT(vendor.eax, 1u);
    EXPECT_NE(ask(1).edx & 1 << 26, 0u) << "SSE2";

    vmmonDeviceKVM.close(fd_);
    Open(KVMKind::Played);
    EXPECT_EQ(ask(1).edx, 1u << 4) << "only what KVM supports";
    const bool intel = vendor.ecx == 0x6c65746e;
    EXPECT_NE(intel ? ask(1).ecx & 1 << 5 : ask(0x80000001).ecx & 1 << 2, 0u)
        << "hardware virtualization";
    ForThree<MSRQuery> msr({.msr = 0x8b, .numCPUs = 3});
    EXPECT_EQ(Ask(IOCTL_QEV86_GET_ALL_MSRS, &msr.cell), 0);
    EXPECT_EQ(msr->cpus[2].value, 0x1234u);
}

TEST_F(DeviceKVM, MakesTheMachineOrLeavesNothing) {
    vmmonDeviceKVM.close(fd_);
    Open(KVMKind::Played);
    EXPECT_EQ(Ask(IOCTL_QEV86_GET_KHZ_ESTIMATE), 2'500'000);
    calls.clear();
    const std::vector<unsigned long> steps = {
        KVM_CREATE_VM,      KVM_SET_TSS_ADDR, KVM_SET_IDENTITY_MAP_ADDR,
        KVM_CREATE_IRQCHIP, KVM_CREATE_PIT2,  KVM_CREATE_VCPU,
        KVM_CREATE_VCPU};
    const int unused = dup(fd_);
    close(unused);
    for (unsigned long step : steps) {
        refusedCall = step;
        EXPECT_EQ(Create(2), -1);
        EXPECT_EQ(errno, ENOMEM);
        const int next = dup(fd_);
        EXPECT_EQ(next, unused) << "a descriptor is left open after step " << step;
        close(next);
    }
    refusedCall = 0;
    calls.clear();
    EXPECT_EQ(Create(2), 0);
    EXPECT_EQ(calls, steps);
    EXPECT_EQ(Create(2), -1);
    EXPECT_EQ(errno, EBUSY);
    EXPECT_EQ(Ask(IOCTL_QEV86_RELEASE_VM), 0);
    EXPECT_EQ(Create(0), -1);
    EXPECT_EQ(Create(2049), -1);
    for (const int capability : {KVM_CAP_SYNC_REGS, KVM_CAP_PIT2}) {
        lackedCapability = capability;
        EXPECT_EQ(Create(1), -1);
        EXPECT_EQ(errno, EOPNOTSUPP);
    }
}

std::atomic<int> ticks;

TEST_F(DeviceKVM, LetsTheMonitorRunAndKicksIt) {
    vmmonDeviceKVM.close(fd_);
    Open(KVMKind::Played);
    static const VMMonMonitor monitor = {
        .hostParameters = "list",
        .runVCPU =
            [](VMMonGuest* guest, int vcpu) {
                const VMMonVCPU& self = guest->vcpus[static_cast<size_t>(vcpu)];
                EXPECT_EQ(self.unit.Request(KVM_RUN), -1);
                EXPECT_EQ(self.run->immediate_exit, 1);
                return 300 + vcpu;
            },
        .tick =
            [](VMMonGuest*, uint32_t) {
                ticks++;
                return UINT32_MAX;
            },
    };
    VMMonGuest_SetMonitor(&monitor);
    EXPECT_EQ(Create(2, "other list"), -1);
    EXPECT_EQ(errno, EINVAL);
    ASSERT_EQ(Create(2, "list"), 0);
    long call = 0;
    std::thread thread([&] { call = Ask(IOCTL_QEV86_RUN_VCPU, uintptr_t{1}); });
    while (!waiting || ticks == 0) {
        std::this_thread::yield();
    }
    VMMonGuest_WakeClock();
    while (ticks < 2) {
        std::this_thread::yield();
    }
    VCPUSet set = {{1 << 1}};
    for (int i = 0; i < 100; i++) {
        EXPECT_EQ(Ask(IOCTL_QEV86_SEND_IPI_SET, &set), 0);
    }
    waiting = false;
    waiting.notify_all();
    thread.join();
    EXPECT_EQ(kickSignals, 1) << "each signal takes from the user's quota";
    EXPECT_EQ(call, 301);
    EXPECT_EQ(Ask(IOCTL_QEV86_RUN_VCPU, uintptr_t{2}), -1);
}

TEST_F(DeviceKVM, MakesAMachineOnTheHostsKVM) {
    if (!VMMonEngine_IsKVMAvailable()) {
        GTEST_SKIP() << "no KVM";
    }
    vmmonDeviceKVM.close(fd_);
    Open(KVMKind::Real);
    EXPECT_GT(Ask(IOCTL_QEV86_GET_KHZ_ESTIMATE), 100'000);
    for (int cycle = 0; cycle < 2; cycle++) {
        ASSERT_EQ(Create(2), 0) << strerror(errno);
        EXPECT_EQ(Ask(IOCTL_QEV86_RELEASE_VM), 0);
    }
}

}  // namespace
