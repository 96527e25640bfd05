// What a guest's OUT costs when a handler of the process takes it, against a bare loop over the
// engine with the same guest, and against calling the handler directly. On KVM the whole machine
// may take 1.5 times as long as the bare loop; on the software processor, 1 microsecond more than
// the call.
#include <benchmark/benchmark.h>
#include <fcntl.h>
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
#include "monitor/testing/wholeMachine.h"
#include "vmcore/ports/ioSpace.h"
#include "vmmon/engine.h"

namespace {

// MakeROM's MOV has this number as its operand, so the two must change together.
constexpr uint16_t kPort = 0xEA;
constexpr int kAccesses = 200'000;
// 64 KiB placed at 0xFFFF0000 end exactly at 4 GiB, so offset 0xFFF0 of the image is address
// 0xFFFFFFF0, where an x86 processor fetches its first instruction after a reset.
constexpr size_t kROMBytes = 0x10000;

// Firmware that writes the port for ever: MOV DX, 0xEA; OUT DX, AL; JMP back to it.
std::string MakeROM() {
    // The length is explicit because the third byte is zero and would end a C string. The jump's
    // 0xFD is -3: counted from the end of the code at 0xFFF6, it leads to 0xFFF3, the OUT, so DX
    // is loaded just once.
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
    // One iteration stands for 200,000 accesses, so 0.2 seconds are reported as 1 microsecond. The
    // time counts only for benchmarks registered with UseManualTime.
    state.SetIterationTime(seconds / kAccesses);
}

enum Engine { kSoftware, kKVM };

// False when the host lacks the benchmark's engine.
bool HasEngine(benchmark::State& state) {
    if (state.range(0) == kKVM && !VMMonEngine_IsKVMAvailable()) {
        state.SkipWithError("no /dev/kvm");
        return false;
    }
    return true;
}

// ---- The bare loop -----------------------------------------------------------------------------

void BareEngine(benchmark::State& state) {
    if (!HasEngine(state)) {
        return;
    }
    const std::unique_ptr<VMMonEngine> engine =
        state.range(0) == kKVM
            ? VMMonEngine_CreateKVM(Descriptor(open("/dev/kvm", O_RDWR | O_CLOEXEC)))
            : VMMonEngine_CreateSoftware(SoftCompiling::Often);
    const VMMonUnit vm = {engine.get(), kVMMonMachineUnit};
    engine->Request(kVMMonHostUnit, KVM_CREATE_VM, nullptr);
    // On Intel's processors KVM needs three pages of guest addresses for itself. These end at
    // 0xFEFFFFFF, below the ROM's slot, which must not overlap them.
    vm.RequestValue(KVM_SET_TSS_ADDR, 0xFEFFD000);
    void* const memory =
        mmap(nullptr, kROMBytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    MakeROM().copy(static_cast<char*>(memory), kROMBytes);
    kvm_userspace_memory_region slot = {.guest_phys_addr = 0xFFFF0000,
                                        .memory_size = kROMBytes,
                                        .userspace_addr = reinterpret_cast<uintptr_t>(memory)};
    vm.Request(KVM_SET_USER_MEMORY_REGION, &slot);
    vm.RequestValue(KVM_CREATE_VCPU, 0);
    kvm_run* const run = engine->RunRecord(0);
    // MonitorRegisters_Init asks for the same copy of the general registers at each exit, so the
    // bare loop bears that cost, too.
    run->kvm_valid_regs = KVM_SYNC_X86_REGS;
    for (auto _ : state) {
        const Stopwatch watch;
        for (int i = 0; i < kAccesses; i++) {
            // Entering again completes the previous OUT and runs the guest up to the next one, so
            // each pass is one access.
            if (engine->Request(0, KVM_RUN, nullptr) != 0 || run->exit_reason != KVM_EXIT_IO) {
                state.SkipWithError("the guest doesn't run");
                return;
            }
            benchmark::DoNotOptimize(reinterpret_cast<char*>(run)[run->io.data_offset]);
        }
        Report(state, watch.Seconds());
    }
    munmap(memory, kROMBytes);
}
BENCHMARK(BareEngine)->ArgName("kvm")->DenseRange(kSoftware, kKVM)->UseManualTime()->Iterations(5);

// ---- The machine -------------------------------------------------------------------------------

double* result;  // shared with the machine's process

uint32_t CountAccess(void*, uint16_t, uint32_t count, uint32_t, uint32_t, void*) {
    static int accesses;
    // Starts at the first access rather than at power-on, so the time covers the 199,999 gaps
    // between accesses and no start-up.
    static Stopwatch watch;
    // Tested for equality, so that accesses still arriving after the request to power off don't
    // overwrite the result.
    if (++accesses == kAccesses) {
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

POWERON_ROW(122, "GuestAppMonitor", AddPort, nullptr);

namespace {

void DirectCall(benchmark::State& state) {
    int accesses = 0;
    auto* handler = +[](void* count) { ++*static_cast<int*>(count); };
    // Hides the pointer's value from the compiler, which could otherwise inline the handler and
    // leave no call to measure.
    benchmark::DoNotOptimize(handler);
    for (auto _ : state) {
        handler(&accesses);
    }
}
BENCHMARK(DirectCall);

void WholeMachine(benchmark::State& state) {
    if (!HasEngine(state)) {
        return;
    }
    wholeMachineEngine = state.range(0) == kKVM ? "hardware" : "software";
    const TestDirectory directory;
    // Mapped as shared before the machine's process starts; in a private mapping, what CountAccess
    // stores there would never show up here.
    result = static_cast<double*>(
        mmap(nullptr, sizeof *result, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    WholeMachine_WriteROM(directory.Path("test.rom"), MakeROM());
    WholeMachine_WriteConfig(directory.Path("test.qev"), "test.rom", 1);
    // Otherwise a host with little swap space asks about it.
    std::ofstream(directory.Path("test.qev"), std::ios::app) << "mainMem.backing = \"swap\"\n";
    for (auto _ : state) {
        *result = 0;
        // A process for each iteration lets the static counter and stopwatch of CountAccess start
        // afresh.
        const int status = TestProcess_Run(directory.Path("stderr"), [&] {
            Log_StartCustomOutput([](int, const char*) {}, LOG_LEVEL_NONE);
            WholeMachine_Run(directory.Path("test.qev"));
        });
        // A machine may end with status 0 before its 200,000th access. The zero stored before the
        // run is then still there.
        if (status != 0 || *result == 0) {
            state.SkipWithError("the machine doesn't run");
            return;
        }
        Report(state, *result);
    }
    munmap(result, sizeof *result);
}
BENCHMARK(WholeMachine)
    ->ArgName("kvm")
    ->DenseRange(kSoftware, kKVM)
    ->UseManualTime()
    ->Iterations(5);

}  // namespace
