#include "vmmon/guest.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <csignal>
#include <ctime>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/thread/vthread.h"
#include "vmmon/kvm.h"

namespace {

// Pages of guest memory that Intel's processors need for themselves, below the firmware: three for
// task state and one for an identity map.
constexpr unsigned long kTSSAddress = 0xfeffd000;
constexpr uint64_t kIdentityMapAddress = 0xfeffc000;

constexpr long kTickNs = 1'000'000;

const VMMonMonitor* monitor = nullptr;
std::unique_ptr<VMMonGuest> guest;
VThreadID clockThread = 0;  // 0: none
std::atomic<bool> clockStops;

int KickSignal() { return SIGRTMIN; }

// A signal interrupts KVM only when it has a handler. Other system calls, which the thread may be
// in by the time the signal arrives, go on.
void TakeKickSignal() {
    struct sigaction action = {};
    action.sa_handler = [](int) {};
    action.sa_flags = SA_RESTART;
    sigaction(KickSignal(), &action, nullptr);
}

// What the layer and its monitor use without asking.
bool HasAllCapabilities(int kvm) {
    constexpr struct {
        int capability;
        const char* name;
        int bits = 0;  // that its value must have; any other value is a number
    } kCapabilities[] = {
        {KVM_CAP_PIT2, "an interval timer"},
        {KVM_CAP_IRQ_ROUTING, "interrupt routes"},
        {KVM_CAP_SIGNAL_MSI, "message-signalled interrupts"},
        {KVM_CAP_READONLY_MEM, "read-only memory"},
        {KVM_CAP_XSAVE, "extended processor state"},
        {KVM_CAP_IMMEDIATE_EXIT, "immediate exits"},
        {KVM_CAP_SYNC_REGS, "shared registers", KVM_SYNC_X86_REGS},
    };
    for (const auto& [capability, name, bits] : kCapabilities) {
        const int value = ioctl(kvm, KVM_CHECK_EXTENSION, capability);
        if (value <= 0 || (value & bits) != bits) {
            Log("The host's KVM lacks %s.\n", name);
            errno = EOPNOTSUPP;
            return false;
        }
    }
    return true;
}

// The caller only gets the error number: what it was that KVM refused stands in the log.
template <typename Argument>
int Ask(int fd, unsigned long request, Argument argument, const char* name) {
    const int result = ioctl(fd, request, argument);
    if (result < 0) {
        Log("KVM refuses %s: %s\n", name, Err_LastErrnoString());
    }
    return result;
}
#define ASK(fd, request, argument) Ask(fd, request, argument, #request)

// Interrupts reach more than 255 processors only by the wide numbers of x2APIC.
bool SetWideNumbers(int vm) {
    kvm_enable_cap wide = {};
    wide.cap = KVM_CAP_X2APIC_API;
    wide.args[0] = KVM_X2APIC_API_USE_32BIT_IDS | KVM_X2APIC_API_DISABLE_BROADCAST_QUIRK;
    return ASK(vm, KVM_ENABLE_CAP, &wide) == 0;
}

bool AddVCPU(int kvm, VMMonGuest* machine) {
    auto vcpu = std::make_unique<VMMonVCPU>();
    vcpu->fd.Reset(ASK(machine->vm.Get(), KVM_CREATE_VCPU, machine->vcpus.size()));
    const int runBytes = vcpu->fd ? ASK(kvm, KVM_GET_VCPU_MMAP_SIZE, 0ul) : -1;
    if (runBytes < 0) {
        return false;
    }
    void* const run = mmap(nullptr, static_cast<size_t>(runBytes), PROT_READ | PROT_WRITE,
                           MAP_SHARED, vcpu->fd.Get(), 0);
    if (run == MAP_FAILED) {
        return false;
    }
    vcpu->run = static_cast<kvm_run*>(run);
    vcpu->runBytes = static_cast<size_t>(runBytes);
    machine->vcpus.push_back(std::move(vcpu));
    return true;
}

// The order is KVM's: what all virtual CPUs share comes before the first of them.
bool Build(int kvm, uint32_t numVCPUs, VMMonGuest* machine) {
    if (!HasAllCapabilities(kvm)) {
        return false;
    }
    machine->kvm.Reset(fcntl(kvm, F_DUPFD_CLOEXEC, 0));
    machine->vm.Reset(machine->kvm ? KVM_CreateVM(kvm) : -1);
    const int vm = machine->vm.Get();
    if (vm < 0) {
        Log("KVM makes no machine: %s\n", Err_LastErrnoString());
        return false;
    }
    uint64_t identityMap = kIdentityMapAddress;
    kvm_pit_config pit = {.flags = KVM_PIT_SPEAKER_DUMMY};  // with port 0x61
    if (ASK(vm, KVM_SET_TSS_ADDR, kTSSAddress) < 0 ||
        ASK(vm, KVM_SET_IDENTITY_MAP_ADDR, &identityMap) < 0 ||
        ASK(vm, KVM_CREATE_IRQCHIP, 0ul) < 0 || ASK(vm, KVM_CREATE_PIT2, &pit) < 0 ||
        (numVCPUs > 255 && !SetWideNumbers(vm))) {
        return false;
    }
    while (machine->vcpus.size() < numVCPUs) {
        if (!AddVCPU(kvm, machine)) {
            return false;
        }
    }
    return true;
}

void RunClock(void*) {
    timespec next;
    clock_gettime(CLOCK_MONOTONIC, &next);
    while (!clockStops) {
        monitor->tick(guest.get());
        next.tv_nsec += kTickNs;
        if (next.tv_nsec >= 1'000'000'000) {
            next.tv_nsec -= 1'000'000'000;
            next.tv_sec++;
            // A process that was stopped overnight has missed millions of ticks: they stay away.
            timespec now;
            clock_gettime(CLOCK_MONOTONIC, &now);
            next.tv_sec = std::max(next.tv_sec, now.tv_sec - 1);
        }
        clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &next, nullptr);
    }
}

}  // namespace

VMMonVCPU::~VMMonVCPU() {
    if (run != nullptr) {
        munmap(run, runBytes);
    }
}

void VMMonGuest_SetMonitor(const VMMonMonitor* newMonitor) { monitor = newMonitor; }

int VMMonGuest_Create(int kvm, std::string_view hostParameters, uint32_t numVCPUs) {
    if (guest != nullptr) {
        return EBUSY;
    }
    if (numVCPUs == 0 || numVCPUs > kVMMonMaxVCPUs ||
        (monitor != nullptr && hostParameters != monitor->hostParameters)) {
        return EINVAL;
    }
    auto machine = std::make_unique<VMMonGuest>();
    if (!Build(kvm, numVCPUs, machine.get())) {
        return errno;
    }
    TakeKickSignal();
    guest = std::move(machine);
    if (monitor != nullptr && monitor->tick != nullptr) {
        clockStops = false;
        if (!VThread_CreateThread(RunClock, nullptr, "vmmon-clock", &clockThread)) {
            guest.reset();
            return EAGAIN;
        }
    }
    return 0;
}

void VMMonGuest_Release() {
    if (clockThread != 0) {
        clockStops = true;
        VThread_DestroyThread(clockThread);
        clockThread = 0;
    }
    guest.reset();
}

int VMMonGuest_RunVCPU(uint32_t vcpu) {
    if (monitor == nullptr) {
        errno = ENOSYS;
        return -1;
    }
    if (guest == nullptr || vcpu >= guest->vcpus.size()) {
        errno = EINVAL;
        return -1;
    }
    thread_local const pid_t self = gettid();
    std::atomic<pid_t>& thread = guest->vcpus[vcpu]->thread;
    // A kick that misses this comes before the monitor looks at what it was for.
    thread.store(self, std::memory_order_release);
    const int call = monitor->runVCPU(guest.get(), static_cast<int>(vcpu));
    thread.store(0, std::memory_order_release);
    return call;
}

void VMMonGuest_Kick(uint32_t vcpu) {
    if (guest == nullptr || vcpu >= guest->vcpus.size()) {
        return;
    }
    VMMonVCPU& target = *guest->vcpus[vcpu];
    __atomic_store_n(&target.run->immediate_exit, 1, __ATOMIC_SEQ_CST);
    if (const pid_t thread = target.thread; thread != 0) {
        tgkill(getpid(), thread, KickSignal());
    }
}

void VMMonGuest_KickSet(const VCPUSet& set) {
    for (uint32_t word = 0; word < std::size(set.words); word++) {
        for (uint64_t bits = set.words[word]; bits != 0; bits &= bits - 1) {
            VMMonGuest_Kick(word * 64 + static_cast<uint32_t>(std::countr_zero(bits)));
        }
    }
}
