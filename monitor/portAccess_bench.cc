// What a guest's OUT costs when a handler of the process takes it, against a bare loop over KVM
// with the same guest. The whole machine may take 1.5 times as long.
//
// On hosts without /dev/kvm, both run on the played one, which repeats the guest's first exit and
// takes no time for it: what is left is our own share.
#include <benchmark/benchmark.h>
#include <sys/mman.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <string>
#include <string_view>

#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/testing/testProcess.h"
#include "lib/moduleTable/moduleRows.h"
#include "monitor/playedKVM.h"
#include "monitor/testing/wholeMachine.h"
#include "vmcore/qev/main/ports/ioSpace.h"
#include "vmmon/kvm.h"

namespace {

constexpr uint16_t kPort = 0xEA;
constexpr int kAccesses = 200'000;
constexpr size_t kROMBytes = 0x10000;

// Firmware that writes the port for ever: MOV DX, 0xEA; OUT DX, AL; JMP back to it.
std::string MakeROM() {
    constexpr std::string_view kCode("\xBA\xEA\x00\xEE\xEB\xFD", 6);
    std::string image(kROMBytes, '\0');
    return image.replace(0xFFF0, kCode.size(), kCode);
}

class Stopwatch {
  public:
    double Seconds() const {
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count();
    }

  private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

void Report(benchmark::State& state, double seconds) {
    state.SetIterationTime(seconds / kAccesses);
    state.SetLabel(playedKVM::useHostKVM ? "" : "no /dev/kvm: without its time");
}

void ChooseKVM() {
    playedKVM::useHostKVM = access("/dev/kvm", R_OK | W_OK) == 0;
    playedKVM::repeatsExits = false;
}
void NoteFirstExit() { playedKVM::repeatsExits = !playedKVM::useHostKVM; }

// ---- The bare loop -----------------------------------------------------------------------------

void BareKVM(benchmark::State& state) {
    ChooseKVM();
    const int kvm = File_OpenPrivileged("/dev/kvm", O_RDWR | O_CLOEXEC);
    const int vm = ioctl(kvm, KVM_CREATE_VM, 0);
    ioctl(vm, KVM_SET_TSS_ADDR, 0xFEFFD000);
    void* const memory =
        mmap(nullptr, kROMBytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    MakeROM().copy(static_cast<char*>(memory), kROMBytes);
    kvm_userspace_memory_region slot = {.guest_phys_addr = 0xFFFF0000,
                                        .memory_size = kROMBytes,
                                        .userspace_addr = reinterpret_cast<uintptr_t>(memory)};
    ioctl(vm, KVM_SET_USER_MEMORY_REGION, &slot);
    const int vcpu = ioctl(vm, KVM_CREATE_VCPU, 0);
    const auto runBytes = static_cast<size_t>(ioctl(kvm, KVM_GET_VCPU_MMAP_SIZE, 0));
    auto* const run =
        static_cast<kvm_run*>(mmap(nullptr, runBytes, PROT_READ | PROT_WRITE, MAP_SHARED, vcpu, 0));
    ioctl(vcpu, KVM_RUN, 0);
    NoteFirstExit();
    for (auto _ : state) {
        const Stopwatch watch;
        for (int i = 0; i < kAccesses; i++) {
            if (ioctl(vcpu, KVM_RUN, 0) != 0 || run->exit_reason != KVM_EXIT_IO) {
                state.SkipWithError("the guest doesn't run");
                return;
            }
            benchmark::DoNotOptimize(reinterpret_cast<char*>(run)[run->io.data_offset]);
        }
        Report(state, watch.Seconds());
    }
    munmap(run, runBytes);
    munmap(memory, kROMBytes);
    for (const int fd : {vcpu, vm, kvm}) {
        close(fd);
    }
}
BENCHMARK(BareKVM)->UseManualTime()->Iterations(5);

// ---- The machine -------------------------------------------------------------------------------

double* result;  // shared with the machine's process

uint32_t CountAccess(void*, uint16_t, uint32_t count, uint32_t, uint32_t, void*) {
    static int accesses;
    static Stopwatch watch;
    if (++accesses == 1) {
        NoteFirstExit();
    } else if (accesses == kAccesses) {
        *result = watch.Seconds();
        QEVRequestPowerOff();
    }
    return count;
}

bool AddPort() {
    IOSpace_RegisterPort({.port = kPort, .name = "test", .owner = kIOSpacePlatform}, CountAccess,
                         nullptr);
    return true;
}

}  // namespace

POWERON_ROW(105, "OEMDevice", AddPort, nullptr);

namespace {

void WholeMachine(benchmark::State& state) {
    ChooseKVM();
    const TestDirectory directory;
    result = static_cast<double*>(
        mmap(nullptr, sizeof *result, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    std::ofstream(directory.Path("test.rom"), std::ios::binary) << MakeROM();
    WholeMachine_WriteConfig(directory.Path("test.qev"), "test.rom", 1);
    for (auto _ : state) {
        *result = 0;
        const int status = TestProcess_Run(directory.Path("stderr"), [&] {
            Log_StartCustomOutput([](int, const char*) {}, LOG_LEVEL_NONE);
            WholeMachine_Run(directory.Path("test.qev"));
        });
        if (status != 0 || *result == 0) {
            state.SkipWithError("the machine doesn't run");
            return;
        }
        Report(state, *result);
    }
    munmap(result, sizeof *result);
}
BENCHMARK(WholeMachine)->UseManualTime()->Iterations(5);

}  // namespace
