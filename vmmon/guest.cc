#include "vmmon/guest.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/errnoGuard.h"
#include "lib/thread/vthread.h"

namespace {

// Pages of guest memory that Intel's processors need for themselves, below the firmware: three for
// task state and one for an identity map.
constexpr unsigned long kTSSAddress = 0xfeffd000;
constexpr uint64_t kIdentityMapAddress = 0xfeffc000;

const VMMonMonitor* monitor = nullptr;
std::unique_ptr<VMMonGuest> guest;
VThreadID clockThread = 0;  // 0: none
std::atomic<bool> clockStops;
// Never destroyed, since the clock may still wait when the process ends.
std::mutex& clockLock = *new std::mutex;
std::condition_variable& clockCalled = *new std::condition_variable;
bool clockWanted = false;  // guarded by the lock

// What vmmon and its monitor use without asking.
bool HasAllCapabilities(VMMonUnit host) {
    constexpr struct {
        unsigned capability;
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
        const int value = host.RequestValue(KVM_CHECK_EXTENSION, capability);
        if (value <= 0 || (value & bits) != bits) {
            Log("The host's KVM lacks %s.\n", name);
            errno = EOPNOTSUPP;
            return false;
        }
    }
    return true;
}

// The caller only gets the error number: what it was that KVM refused is in the log.
bool Succeeded(int result, const char* name) {
    if (result < 0) {
        const ErrnoGuard keep;
        Log("KVM refuses %s: %s\n", name, Err_LastErrnoString());
    }
    return result >= 0;
}
#define ASK(unit, request, record) Succeeded((unit).Request(request, record), #request)
#define ASK_VALUE(unit, request, value) Succeeded((unit).RequestValue(request, value), #request)

// Interrupts reach processors with ids from 255 on only by the wide numbers of x2APIC.
bool SetWideNumbers(VMMonUnit vm) {
    kvm_enable_cap wide = {};
    wide.cap = KVM_CAP_X2APIC_API;
    wide.args[0] = KVM_X2APIC_API_USE_32BIT_IDS | KVM_X2APIC_API_DISABLE_BROADCAST_QUIRK;
    return ASK(vm, KVM_ENABLE_CAP, &wide);
}

// The order is KVM's: what all virtual CPUs share comes before the first of them.
bool Build(std::span<const uint32_t> apicIds, VMMonGuest* machine) {
    constexpr uint32_t kFirstWideId = 255;
    const VMMonUnit vm = machine->vm;
    uint64_t identityMap = kIdentityMapAddress;
    kvm_pit_config pit = {.flags = KVM_PIT_SPEAKER_DUMMY};  // with port 0x61
    if (!HasAllCapabilities(machine->host) || !ASK_VALUE(machine->host, KVM_CREATE_VM, 0) ||
        !ASK_VALUE(vm, KVM_SET_TSS_ADDR, kTSSAddress) ||
        !ASK(vm, KVM_SET_IDENTITY_MAP_ADDR, &identityMap) ||
        !ASK_VALUE(vm, KVM_CREATE_IRQCHIP, 0) || !ASK(vm, KVM_CREATE_PIT2, &pit) ||
        (std::ranges::max(apicIds) >= kFirstWideId && !SetWideNumbers(vm))) {
        return false;
    }
    for (const uint32_t apicId : apicIds) {
        if (!ASK_VALUE(vm, KVM_CREATE_VCPU, apicId)) {
            return false;
        }
        const int number = static_cast<int>(machine->vcpus.size());
        machine->vcpus.push_back(
            {.unit = {vm.engine, number}, .apicId = apicId, .run = vm.engine->RunRecord(number)});
    }
    return true;
}

// It sleeps as long as it may: on a host that is itself virtual, waking a thousand times a second
// takes a tenth of a processor.
void RunClock(void*) {
    using std::chrono::milliseconds;
    using Clock = std::chrono::steady_clock;
    Clock::time_point last = Clock::now();  // moves by whole milliseconds
    while (!clockStops) {
        const auto elapsed = std::chrono::floor<milliseconds>(Clock::now() - last);
        last += elapsed;
        const milliseconds pause(
            monitor->tick(guest.get(), static_cast<uint32_t>(elapsed.count())));
        if (std::unique_lock guard(clockLock); pause > milliseconds(1)) {
            clockCalled.wait_until(guard, last + pause, [] { return clockWanted; });
            clockWanted = false;
        }
        std::this_thread::sleep_until(last + milliseconds(1));
    }
}

}  // namespace

void VMMonGuest_SetMonitor(const VMMonMonitor* newMonitor) { monitor = newMonitor; }

void VMMonGuest_WakeClock() {
    const std::lock_guard guard(clockLock);
    clockWanted = true;
    clockCalled.notify_one();
}

int VMMonGuest_Create(std::unique_ptr<VMMonEngine> engine, std::string_view hostParameters,
                      std::span<const uint32_t> apicIds) {
    if (guest != nullptr) {
        return EBUSY;
    }
    if (apicIds.empty() || apicIds.size() > kVMMonMaxVCPUs ||
        (monitor != nullptr && hostParameters != monitor->hostParameters)) {
        return EINVAL;
    }
    auto machine = std::make_unique<VMMonGuest>(std::move(engine));
    if (!Build(apicIds, machine.get())) {
        return errno;
    }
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
        VMMonGuest_WakeClock();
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
    return monitor->runVCPU(guest.get(), static_cast<int>(vcpu));
}

void VMMonGuest_Kick(uint32_t vcpu) {
    if (guest != nullptr && vcpu < guest->vcpus.size()) {
        guest->engine->Kick(static_cast<int>(vcpu));
    }
}

void VMMonGuest_KickSet(const VCPUSet& set) {
    for (uint32_t word = 0; word < std::size(set.words); word++) {
        for (uint64_t bits = set.words[word]; bits != 0; bits &= bits - 1) {
            VMMonGuest_Kick(word * 64 + static_cast<uint32_t>(std::countr_zero(bits)));
        }
    }
}
