// The host's KVM as an engine: its descriptors, and the signal that makes it leave guest code.
#include <cpuid.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <vector>

#include "vmmon/engine.h"

namespace {

int KickSignal() { return SIGRTMIN; }

// A signal interrupts KVM only when it has a handler. Other system calls, which the thread may be
// in by the time the signal arrives, go on.
void TakeKickSignal() {
    struct sigaction action = {};
    action.sa_handler = [](int) {};
    action.sa_flags = SA_RESTART;
    sigaction(KickSignal(), &action, nullptr);
}

struct VCPU {
    ~VCPU() {
        if (run != nullptr) {
            munmap(run, runBytes);
        }
    }

    Descriptor fd;
    kvm_run* run = nullptr;  // shared with KVM
    size_t runBytes = 0;
    std::atomic<pid_t> thread = 0;  // the kernel's id of the thread inside KVM_RUN, or 0
};

int Run(VCPU* vcpu, void* argument) {
    thread_local const pid_t self = gettid();
    vcpu->thread = self;  // a kick that misses this has set "immediate_exit" before KVM looks
    const int result = ioctl(vcpu->fd.Get(), KVM_RUN, argument);
    vcpu->thread.store(0, std::memory_order_release);
    return result;
}

class EngineKVM final : public VMMonEngine {
  public:
    explicit EngineKVM(Descriptor kvm) : kvm_(std::move(kvm)) {}

    int Request(int unit, unsigned long number, void* argument) override {
        if (unit == kVMMonHostUnit) {
            return number == KVM_CREATE_VM ? CreateVM() : ioctl(kvm_.Get(), number, argument);
        }
        if (unit == kVMMonMachineUnit) {
            return number == KVM_CREATE_VCPU ? CreateVCPU(argument)
                                             : ioctl(vm_.Get(), number, argument);
        }
        VCPU* const vcpu = vcpus_[static_cast<size_t>(unit)].get();
        return number == KVM_RUN ? Run(vcpu, argument) : ioctl(vcpu->fd.Get(), number, argument);
    }

    kvm_run* RunRecord(int vcpu) override { return vcpus_[static_cast<size_t>(vcpu)]->run; }

    // Real-time signals queue up, against a quota of the user's, so only the first kick sends one.
    void Kick(int vcpu) override {
        VCPU& target = *vcpus_[static_cast<size_t>(vcpu)];
        if (__atomic_exchange_n(&target.run->immediate_exit, 1, __ATOMIC_SEQ_CST) != 0) {
            return;
        }
        if (const pid_t thread = target.thread; thread != 0) {
            tgkill(getpid(), thread, KickSignal());
        }
    }

  private:
    int CreateVM() {
        if (vm_) {
            errno = EEXIST;
            return -1;
        }
        do {  // a signal can interrupt its making
            vm_.Reset(ioctl(kvm_.Get(), KVM_CREATE_VM, 0ul));
        } while (!vm_ && errno == EINTR);
        return vm_ ? 0 : -1;
    }

    int CreateVCPU(void* apicId) {
        auto vcpu = std::make_unique<VCPU>();
        vcpu->fd.Reset(ioctl(vm_.Get(), KVM_CREATE_VCPU, apicId));
        const int runBytes = vcpu->fd ? ioctl(kvm_.Get(), KVM_GET_VCPU_MMAP_SIZE, 0ul) : -1;
        if (runBytes < 0) {
            return -1;
        }
        void* const run = mmap(nullptr, static_cast<size_t>(runBytes), PROT_READ | PROT_WRITE,
                               MAP_SHARED, vcpu->fd.Get(), 0);
        if (run == MAP_FAILED) {
            return -1;
        }
        vcpu->run = static_cast<kvm_run*>(run);
        vcpu->runBytes = static_cast<size_t>(runBytes);
        vcpus_.push_back(std::move(vcpu));
        TakeKickSignal();
        return 0;
    }

    const Descriptor kvm_;
    Descriptor vm_;
    std::vector<std::unique_ptr<VCPU>> vcpus_;
};

// Runs two instructions, with a breakpoint at the second. True as well when that can't be tried.
bool StopsAtBreakpoints() {
    constexpr uint8_t kCode[] = {0x90, 0xF4};  // nop, hlt
    constexpr size_t kMemoryBytes = 0x1000;
    constexpr uint64_t kStart = 0x100;
    constexpr uint64_t kTSSAddress = 0xFEFFD000;  // Intel's processors need three pages
    constexpr uint64_t kFirstForAll = 0x402;      // DR7
    constexpr uint64_t kAlwaysSet = 0x2;          // in RFLAGS
    EngineKVM engine(Descriptor(open("/dev/kvm", O_RDWR | O_CLOEXEC)));
    const VMMonUnit machine = {&engine, kVMMonMachineUnit}, vcpu = {&engine, 0};
    void* const memory =
        mmap(nullptr, kMemoryBytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) {
        return true;
    }
    memcpy(static_cast<uint8_t*>(memory) + kStart, kCode, sizeof kCode);
    kvm_userspace_memory_region region = {};
    region.memory_size = kMemoryBytes;
    region.userspace_addr = reinterpret_cast<uintptr_t>(memory);
    kvm_regs registers = {};
    registers.rip = kStart;
    registers.rflags = kAlwaysSet;
    kvm_sregs system = {};
    kvm_guest_debug debug = {};
    debug.control = KVM_GUESTDBG_ENABLE | KVM_GUESTDBG_USE_HW_BP;
    debug.arch.debugreg[0] = kStart + 1;
    debug.arch.debugreg[7] = kFirstForAll;
    const auto setSystem = [&] {
        system.cs.base = system.cs.selector = 0;
        return vcpu.Request(KVM_SET_SREGS, &system) == 0;
    };
    const bool isRun = VMMonUnit{&engine, kVMMonHostUnit}.Request(KVM_CREATE_VM) == 0 &&
                       machine.RequestValue(KVM_SET_TSS_ADDR, kTSSAddress) == 0 &&
                       machine.Request(KVM_SET_USER_MEMORY_REGION, &region) == 0 &&
                       machine.Request(KVM_CREATE_VCPU) == 0 &&
                       vcpu.Request(KVM_GET_SREGS, &system) == 0 && setSystem() &&
                       vcpu.Request(KVM_SET_REGS, &registers) == 0 &&
                       vcpu.Request(KVM_SET_GUEST_DEBUG, &debug) == 0 && vcpu.Request(KVM_RUN) == 0;
    const bool hasRunPast = isRun && engine.RunRecord(0)->exit_reason == KVM_EXIT_HLT;
    munmap(memory, kMemoryBytes);
    return !hasRunPast;
}

}  // namespace

bool VMMonEngine_HasKVMBreakpoints() {
    static const bool has = StopsAtBreakpoints();
    return has;
}

bool VMMonEngine_HasHardwareVirtualization() {
    constexpr uint32_t kFeatures = 1, kVMX = 1u << 5;                   // in ECX
    constexpr uint32_t kExtendedFeatures = 0x80000001, kSVM = 1u << 2;  // likewise
    uint32_t eax = 0, ebx = 0, ecx = 0, edx = 0;
    return (__get_cpuid(kFeatures, &eax, &ebx, &ecx, &edx) != 0 && (ecx & kVMX) != 0) ||
           (__get_cpuid(kExtendedFeatures, &eax, &ebx, &ecx, &edx) != 0 && (ecx & kSVM) != 0);
}

bool VMMonEngine_IsKVMAvailable() {
    return access("/dev/kvm", R_OK | W_OK) == 0 && VMMonEngine_HasHardwareVirtualization();
}

std::unique_ptr<VMMonEngine> VMMonEngine_CreateKVM(Descriptor kvm) {
    return std::make_unique<EngineKVM>(std::move(kvm));
}
