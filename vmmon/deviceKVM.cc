// The device's requests: those about pages, memory and clocks are served here and in
// lockedPages.cc, those about processors in hostCPUs.cc and those about the machine in guest.cc.
#include <fcntl.h>
#include <strings.h>
#include <sys/mman.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fstream>
#include <memory>
#include <mutex>
#include <numeric>
#include <string>
#include <utility>
#include <vector>

#include <x86intrin.h>

#include "lib/config/configDB.h"
#include "lib/file/fileIO.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/page.h"
#include "lib/misc/rateConv.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "vmmon/device.h"
#include "vmmon/engine.h"
#include "vmmon/guest.h"
#include "vmmon/hostCPUs.h"
#include "vmmon/lockedPages.h"

namespace {

template <typename Record>
Record* At(uint64_t address) {
    return reinterpret_cast<Record*>(static_cast<uintptr_t>(address));
}

// Requests are functions that return their result, or a negative error number.
long Fail(int error) { return -error; }

// ---- The engine ----

enum class EngineKind { None, KVM, Software };

// Made when the device is opened, and kept until its last descriptor is closed.
struct Choice {
    EngineKind kind;
    // Why /dev/kvm isn't used: it can't be opened, or EOPNOTSUPP without hardware virtualization. 0
    // when it is used, or isn't wanted.
    int kvmError;
};
std::mutex choiceLock;
Choice choice;  // guarded by the lock, like the count
int numOpen = 0;

Choice GetChoice() {
    const std::lock_guard guard(choiceLock);
    return choice;
}

int OpenKVM() { return File_OpenPrivileged("/dev/kvm", O_RDWR | O_CLOEXEC); }

// Returns KVM's descriptor if that is the engine.
Descriptor Choose() {
    const std::string wanted = ConfigDB_GetString("automatic", "monitor.virtual_exec").value_or("");
    if (strcasecmp(wanted.c_str(), "software") == 0) {
        choice = {EngineKind::Software, 0};
        return {};
    }
    const bool onlyKVM = strcasecmp(wanted.c_str(), "hardware") == 0;
    Descriptor kvm(OpenKVM());
    const int error = errno;
    if (kvm && !onlyKVM && !VMMonEngine_HasHardwareVirtualization()) {
        choice = {EngineKind::Software, EOPNOTSUPP};
        return {};
    }
    choice = kvm ? Choice{EngineKind::KVM, 0}
                 : Choice{onlyKVM ? EngineKind::None : EngineKind::Software, error};
    return kvm;
}

int Open(const char*) {
    const std::lock_guard guard(choiceLock);
    Descriptor fd = numOpen == 0 ? Choose() : Descriptor();
    if (!fd) {
        fd.Reset(choice.kind == EngineKind::KVM ? OpenKVM()
                                                : open("/dev/null", O_RDWR | O_CLOEXEC));
    }
    numOpen += fd ? 1 : 0;
    return fd.Take();
}

int Close(int fd) {
    const std::lock_guard guard(choiceLock);
    numOpen--;
    return close(fd);
}

SoftCompiling ChooseCompiling() {
    const std::string wanted =
        ConfigDB_GetString("automatic", "monitor.virtual_compile").value_or("");
    return strcasecmp(wanted.c_str(), "off") == 0      ? SoftCompiling::Off
           : strcasecmp(wanted.c_str(), "always") == 0 ? SoftCompiling::Always
                                                       : SoftCompiling::Often;
}

// Null when there is none.
std::unique_ptr<VMMonEngine> CreateEngine(int fd) {
    switch (GetChoice().kind) {
        case EngineKind::KVM:
            return VMMonEngine_CreateKVM(Descriptor(fcntl(fd, F_DUPFD_CLOEXEC, 0)));
        case EngineKind::Software:
            return VMMonEngine_CreateSoftware(ChooseCompiling());
        default:
            return nullptr;
    }
}

// A user who hasn't asked for the software processor is told of it, once.
void AnnounceEngine(const Choice& chosen) {
    static bool told = false;
    if (chosen.kind == EngineKind::KVM) {
        Log("The guest runs on the host's KVM.\n");
    } else if (chosen.kvmError == 0) {
        Log("The guest runs on the software processor, as monitor.virtual_exec asks.\n");
    } else {
        const std::string reason = chosen.kvmError == EOPNOTSUPP
                                       ? "the processor doesn't offer it to KVM"
                                       : Str_AsprintfOrPanic("cannot open /dev/kvm (%s)",
                                                             Err_ErrnoToString(chosen.kvmError));
        Log("The guest runs on the software processor: %s.\n", reason.c_str());
        if (!std::exchange(told, true)) {
            Msg_AppendAndPost(MsgSeverity::Info,
                              "@&!*@*@(msg.vmmon.softwareProcessor)This virtual machine runs "
                              "slowly, on a software processor, because hardware virtualization is "
                              "not available: %s.\n",
                              reason.c_str());
        }
    }
    if (chosen.kind == EngineKind::Software && ChooseCompiling() == SoftCompiling::Off) {
        Log("It compiles nothing, as monitor.virtual_compile asks.\n");
    }
}

long CreateVM(int fd, VMMonCreateVM* record) {
    const Choice chosen = GetChoice();
    std::unique_ptr<VMMonEngine> engine = CreateEngine(fd);
    if (engine == nullptr) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vmmon.noKVM)Hardware virtualization is not available: cannot open "
            "/dev/kvm (%s).",
            Err_ErrnoToString(chosen.kvmError));
        return Fail(chosen.kvmError);
    }
    if (record->numVCPUs > kVMMonMaxVCPUs) {
        return Fail(EINVAL);
    }
    std::vector<uint32_t> apicIds(record->numVCPUs);
    if (record->apicIds != 0) {
        std::copy_n(At<const uint32_t>(record->apicIds), apicIds.size(), apicIds.begin());
    } else {
        std::iota(apicIds.begin(), apicIds.end(), 0);
    }
    const int error = VMMonGuest_Create(
        std::move(engine), {At<const char>(record->parameters), record->length}, apicIds);
    if (error != 0) {
        return Fail(error);
    }
    AnnounceEngine(chosen);
    // Different for the machines that run side by side, as far as 16 bits go.
    record->id = static_cast<uint16_t>(getpid() % SHRT_MAX + 1);
    return 0;
}

long InitVM(const VMMonInitBlock* block) {
    constexpr uint64_t kLoaderMagic = 0x8675309e98675309;
    uint64_t magic;
    if (block->length < sizeof magic || block->headerOffset > block->length - sizeof magic) {
        return Fail(EINVAL);
    }
    memcpy(&magic, At<const char>(block->image + block->headerOffset), sizeof magic);
    return magic == kLoaderMagic ? 0 : Fail(EINVAL);
}

long InitCrossGDT(VMMonCrossGDT* record) {
    constexpr uint32_t kVersion = 6039;
    if (record->version != kVersion) {
        return Fail(EINVAL);
    }
    if (!LockedPages_Allocate(1, &record->mpn)) {
        return Fail(errno);
    }
    record->numPages = 1;
    return 0;
}

// ---- Pages ----

long LockPage(VMMonPageLock* record) {
    constexpr int32_t kRefused = -10001;
    if (!LockedPages_Lock(record->page)) {
        record->status = kRefused;
        return 0;
    }
    record->page >>= kPageShift;
    record->status = 0;
    return 0;
}

using CopyFn = decltype(process_vm_readv);

// The kernel copies: a page that was unmapped without being unlocked is an error, not a fault.
long CopyPage(CopyFn* copy, const VMMonCopyPage* record) {
    if (!LockedPages_Contains(record->mpn)) {
        return Fail(EINVAL);
    }
    const iovec buffer = {At<void>(record->buffer), kPageSize};
    const iovec page = {At<void>(record->mpn << kPageShift), kPageSize};
    const ssize_t copied = copy(getpid(), &buffer, 1, &page, 1, 0);
    return copied == static_cast<ssize_t>(kPageSize) ? 0 : Fail(copied < 0 ? errno : EFAULT);
}

long AllocPages(const VMMonAllocPages* record) {
    return LockedPages_Allocate(record->count, At<uint64_t>(record->mpns)) ? record->count
                                                                           : Fail(errno);
}

// ---- Memory ----

// The machine's place in the host's memory, in pages.
struct Memory {
    std::unique_ptr<MXUserExclLock> lock{MXUser_CreateExclLock("vmmonMemory", 0xff000003)};
    // Guarded by `lock`:
    uint32_t configLimit = UINT32_MAX;
    uint32_t minMemPct = 0;
    VMMonMemInfoVM vm = {};
};

Memory& GetMemory() {
    static Memory& memory = *new Memory;  // threads may use it until the process ends
    return memory;
}

uint32_t HostLimit() {
    const uint64_t bytes =
        static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(getpagesize());
    return static_cast<uint32_t>(std::min<uint64_t>(bytes / kPageSize / 8 * 7, UINT32_MAX));
}

uint64_t NowSeconds() { return Hostinfo_MonotonicTimeNS() / 1'000'000'000; }

// What stays locked whatever happens, and the most that the machine can lock.
uint64_t LeastLocked(const VMMonMemInfoVM& vm, uint32_t minMemPct) {
    return uint64_t{vm.nonpaged} + vm.anonymous + uint64_t{vm.memorySize} * minMemPct / 100;
}
uint64_t MostLocked(const VMMonMemInfoVM& vm) {
    return uint64_t{vm.memorySize} + vm.nonpaged + vm.anonymous;
}
uint32_t Clamp(uint64_t pages) {
    return static_cast<uint32_t>(std::min<uint64_t>(pages, UINT32_MAX));
}

// The host's limits and the one machine that this process knows of, its own.
void Describe(const Memory& memory, VMMonMemInfo* info) {
    const uint32_t hostLimit = HostLimit();
    const uint32_t locked = LockedPages_Count();
    info->timestamp = NowSeconds();
    info->minMemPct = memory.minMemPct;
    info->minAlloc = 0;
    info->lockedPages = locked;
    info->hostLockedLimit = hostLimit;
    info->configLockedLimit = memory.configLimit;
    info->dynamicLockedLimit = hostLimit;
    info->maxLockedPages = std::min(hostLimit, memory.configLimit);
    info->callerIndex = 0;
    info->numVMs = 1;
    info->vms[0] = memory.vm;
    info->vms[0].locked = locked;
}

long SetLockedPageLimit(uint32_t pages) {
    Memory& memory = GetMemory();
    ExclLockScope hold(memory.lock.get());
    memory.configLimit = pages;
    return 0;
}

long GetMemInfo(VMMonMemInfo* info) {
    if (info->numVMs == 0) {
        return Fail(EINVAL);
    }
    Memory& memory = GetMemory();
    ExclLockScope hold(memory.lock.get());
    Describe(memory, info);
    return 0;
}

long Admit(VMMonMemInfo* info) {
    Memory& memory = GetMemory();
    ExclLockScope hold(memory.lock.get());
    VMMonMemInfoVM vm = info->vms[0];
    const uint64_t least = LeastLocked(vm, info->minMemPct);
    vm.min = Clamp(least);
    vm.max = Clamp(MostLocked(vm));
    vm.inUse = least <= std::min(HostLimit(), memory.configLimit);
    vm.timestamp = NowSeconds();
    memory.vm = vm;
    memory.minMemPct = info->minMemPct;
    Describe(memory, info);
    return 0;
}

long UpdateMemSchedInfo(const VMMonMemSchedInfo& record) {
    Memory& memory = GetMemory();
    ExclLockScope hold(memory.lock.get());
    memory.vm.touchedPct = record.minActivePct;
    memory.vm.dirtiedPct = record.minDirtiedPct;
    memory.vm.timestamp = NowSeconds();
    return 0;
}

uint32_t Changed(uint32_t pages, int32_t delta) {
    return static_cast<uint32_t>(std::clamp<int64_t>(int64_t{pages} + delta, 0, UINT32_MAX));
}

// Giving memory back always succeeds.
long Readmit(const VMMonReadmit& delta) {
    Memory& memory = GetMemory();
    ExclLockScope hold(memory.lock.get());
    VMMonMemInfoVM vm = memory.vm;
    vm.paged = Changed(vm.paged, delta.paged);
    vm.nonpaged = Changed(vm.nonpaged, delta.nonpaged);
    vm.anonymous = Changed(vm.anonymous, delta.anonymous);
    const uint64_t least = LeastLocked(vm, memory.minMemPct);
    if (least > LeastLocked(memory.vm, memory.minMemPct) &&
        least > std::min(HostLimit(), memory.configLimit)) {
        return Fail(ENOMEM);
    }
    vm.min = Clamp(least);
    vm.max = Clamp(MostLocked(vm));
    memory.vm = vm;
    return 0;
}

void ReleaseVM() {
    VMMonGuest_Release();
    LockedPages_FreeAllocated();
    Memory& memory = GetMemory();
    ExclLockScope hold(memory.lock.get());
    memory.vm = {};
}

// ---- Clocks ----

constexpr uint64_t kRefClockHz = 1'000'000'000;  // the host's monotonic clock

// Changes on the main thread, before others read the count of the host's clock.
PTSCParams ptsc = {};

uint64_t ToPTSC(uint64_t ns) {
    return RateConv_Convert(RateConv_Params{ptsc.multiplier, ptsc.shift, ptsc.addend}, ns);
}

// Both clocks at one moment: the closest of many tries, since the thread may lose its processor
// between the readings. They take a few microseconds.
struct ClockSample {
    uint64_t tsc;
    uint64_t ns;
};
ClockSample SampleClocks() {
    constexpr int kTries = 128;
    ClockSample best = {};
    uint64_t narrowest = UINT64_MAX;
    for (int i = 0; i < kTries; i++) {
        const uint64_t before = __rdtsc();
        const uint64_t ns = Hostinfo_MonotonicTimeNS();
        const uint64_t after = __rdtsc();
        if (after - before < narrowest) {
            narrowest = after - before;
            best = {before + narrowest / 2, ns};
        }
    }
    return best;
}

// The measurement begins with the process, whose start takes longer than it needs. After a long
// time the host may have slept, which sets many TSCs back.
const ClockSample firstSample = SampleClocks();

long MeasureTSCkHz() {
    constexpr uint64_t kIntervalNs = 5'000'000;  // for an error below half a millionth
    constexpr uint64_t kLongestNs = 1'000'000'000;
    constexpr uint64_t kNsPerUs = 1000;
    const uint64_t now = Hostinfo_MonotonicTimeNS();
    const ClockSample begin = now - firstSample.ns < kLongestNs ? firstSample : SampleClocks();
    if (const uint64_t due = begin.ns + kIntervalNs; due > now) {
        usleep(static_cast<useconds_t>((due - now) / kNsPerUs + 1));
    }
    const ClockSample end = SampleClocks();
    return static_cast<long>((end.tsc - begin.tsc) * 1'000'000 / (end.ns - begin.ns));
}

// KVM knows what the host's kernel has calibrated, and tells it of a virtual CPU.
long GetkHzEstimate(VMMonEngine* engine) {
    if (engine != nullptr && !engine->IsSoftware() &&
        engine->Request(kVMMonHostUnit, KVM_CREATE_VM, nullptr) == 0 &&
        engine->Request(kVMMonMachineUnit, KVM_CREATE_VCPU, nullptr) == 0) {
        const int khz = engine->Request(0, KVM_GET_TSC_KHZ, nullptr);
        if (khz > 0) {
            return khz;
        }
    }
    return MeasureTSCkHz();
}

long InitPseudoTSC(PTSCParams* params) {
    params->addend = 0;
    params->tscOffset = 0;
    if (params->initialCount != 0) {
        const ClockSample now = SampleClocks();
        const uint64_t converted =
            RateConv_Convert(RateConv_Ratio{params->multiplier, params->shift}, now.ns);
        params->addend = static_cast<int64_t>(params->initialCount - converted);
        params->tscOffset = static_cast<int64_t>(params->initialCount - now.tsc);
    }
    ptsc = *params;
    return 0;
}

// The TSCs of many hosts begin again when the host has slept. The pseudo-TSC then goes on from the
// last samples with the host's clock.
long CheckPseudoTSCRefClock(VMMonPTSCCheck* record) {
    const ClockSample now = SampleClocks();
    if (now.tsc < record->tsc && ptsc.useKernelPTSC == 0) {
        const uint64_t last = record->tsc + static_cast<uint64_t>(ptsc.tscOffset);
        ptsc.addend += static_cast<int64_t>(last - ToPTSC(record->refClock));
        ptsc.useKernelPTSC = 1;
    }
    *record = {.tsc = now.tsc,
               .refClock = now.ns,
               .useRefClock = ptsc.useKernelPTSC != 0 && ptsc.useTSC == 0};
    return 0;
}

// The kernel runs its clock on the TSCs only where it has found them to agree.
long SyncGetTSCs(uint64_t* difference) {
    std::ifstream file("/sys/devices/system/clocksource/clocksource0/current_clocksource");
    std::string source;
    file >> source;
    if (source != "tsc") {
        return Fail(EIO);
    }
    *difference = 0;
    return 0;
}

// ---- The table ----

long Serve(int fd, unsigned number, uintptr_t argument) {
    switch (number) {
        case IOCTL_QEV86_VERSION:
            return kVMMonVersion;
        case IOCTL_QEV86_CREATE_VM:
            return CreateVM(fd, At<VMMonCreateVM>(argument));
        case IOCTL_QEV86_INIT_VM:
            return InitVM(At<VMMonInitBlock>(At<VMMonCell>(argument)->address));
        case IOCTL_QEV86_RELEASE_VM:
            ReleaseVM();
            return 0;
        case IOCTL_QEV86_INIT_CROSS_GDT:
            return InitCrossGDT(At<VMMonCrossGDT>(argument));
        case IOCTL_QEV86_RUN_VCPU: {
            const int call = VMMonGuest_RunVCPU(static_cast<uint32_t>(argument));
            return call < 0 ? Fail(errno) : call;
        }
        case IOCTL_QEV86_LOOK_UP_MPN: {
            auto* const record = At<VMMonPageLock>(argument);
            *record = {.page = record->page >> kPageShift, .status = 0};
            return 0;
        }
        case IOCTL_QEV86_LOCK_PAGE:
        case IOCTL_QEV86_LOCK_PAGE_NEW:
            return LockPage(At<VMMonPageLock>(argument));
        case IOCTL_QEV86_UNLOCK_PAGE:
            LockedPages_Unlock(*At<uint64_t>(argument) >> kPageShift);
            return 0;
        case IOCTL_QEV86_UNLOCK_PAGE_BY_MPN:
            LockedPages_Unlock(At<VMMonPageUnlock>(argument)->mpn);
            return 0;
        case IOCTL_QEV86_SET_LOCKED_PAGE_LIMIT:
            return SetLockedPageLimit(*At<uint32_t>(argument));
        case IOCTL_QEV86_GET_MEM_INFO:
            return GetMemInfo(At<VMMonMemInfo>(argument));
        case IOCTL_QEV86_ADMIT:
            return Admit(At<VMMonMemInfo>(argument));
        case IOCTL_QEV86_UPDATE_MEM_SCHED_INFO:
            return UpdateMemSchedInfo(*At<VMMonMemSchedInfo>(argument));
        case IOCTL_QEV86_READMIT:
            return Readmit(*At<VMMonReadmit>(argument));
        case IOCTL_QEV86_GET_KHZ_ESTIMATE:
            return GetkHzEstimate(CreateEngine(fd).get());
        case IOCTL_QEV86_READ_PAGE:
            return CopyPage(process_vm_readv, At<VMMonCopyPage>(argument));
        case IOCTL_QEV86_WRITE_PAGE:
            return CopyPage(process_vm_writev, At<VMMonCopyPage>(argument));
        case IOCTL_QEV86_ALLOC_LOCKED_PAGES:
            return AllocPages(At<VMMonAllocPages>(argument));
        case IOCTL_QEV86_GET_NEXT_LOCKED_MPN: {
            auto* const record = At<VMMonNextMPN>(argument);
            record->next = LockedPages_Next(record->mpn);
            return 0;
        }
        case IOCTL_QEV86_GET_ALL_MSRS:
            HostCPUs_GetMSRs(CreateEngine(fd).get(),
                             At<MSRQuery>(At<VMMonCell>(argument)->address));
            return 0;
        case IOCTL_QEV86_GET_REFERENCE_CLOCK_HZ:
            *At<uint64_t>(argument) = kRefClockHz;
            return 0;
        case IOCTL_QEV86_INIT_PSEUDO_TSC:
            return InitPseudoTSC(At<PTSCParams>(argument));
        case IOCTL_QEV86_CHECK_PSEUDO_TSC_REFCLOCK:
            return CheckPseudoTSCRefClock(At<VMMonPTSCCheck>(argument));
        case IOCTL_QEV86_GET_PSEUDO_TSC:
            *At<uint64_t>(argument) = ToPTSC(Hostinfo_MonotonicTimeNS());
            return 0;
        case IOCTL_QEV86_SYNC_GET_TSCS:
            return SyncGetTSCs(At<uint64_t>(argument));
        case IOCTL_QEV86_GET_HV_STATUS:
            std::fill_n(At<uint8_t>(argument), 2, 0);
            return 0;
        case IOCTL_QEV86_SEND_IPI_SET:
            VMMonGuest_KickSet(*At<VCPUSet>(argument));
            return 0;
        case IOCTL_QEV86_SEND_IPI:
            VMMonGuest_Kick(static_cast<uint32_t>(argument));
            return 0;
        case IOCTL_QEV86_GET_ALL_CPUID:
            HostCPUs_GetCPUID(CreateEngine(fd).get(),
                              At<CPUIDGetRequest>(At<VMMonCell>(argument)->address));
            return 0;
        case IOCTL_QEV86_GET_UNAVAILABLE_PERF_CTRS:
            At<VMMonPerfCtrs>(argument)->generalUnavailable = ~0u;
            At<VMMonPerfCtrs>(argument)->fixedUnavailable = ~0u;
            return 0;
        case IOCTL_QEV86_PROBE_APIC:
        case IOCTL_QEV86_SET_HOST_CLOCK_RATE:
        case IOCTL_QEV86_SET_UID:
        case IOCTL_QEV86_SET_HOST_SWAP_SIZE:
            return 0;  // the host's kernel sees to these itself
        case IOCTL_QEV86_MONITOR_CONTEXT:
            return Fail(ENOSYS);
        default:
            return Fail(ENOTTY);
    }
}

long Request(int fd, unsigned number, uintptr_t argument) {
    const long result = Serve(fd, number, argument);
    if (result < 0) {
        errno = static_cast<int>(-result);
        return -1;
    }
    return result;
}

// The offset asks for a kind of memory, such as low or contiguous. KVM takes any, so it is ignored.
void* Map(int, size_t bytes, off_t) {
    return mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
}

}  // namespace

bool VMMonDevice_IsSoftware() { return GetChoice().kind == EngineKind::Software; }

bool VMMonDevice_HasBreakpoints() {
    return VMMonDevice_IsSoftware() || VMMonEngine_HasKVMBreakpoints();
}

const VMMonDeviceOps vmmonDeviceKVM = {
    .open = Open,
    .request = Request,
    .map = Map,
    .close = Close,
};
