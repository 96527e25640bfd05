// The software processor's speed: compiled code beside its native run, which it may exceed 25 times
// for integers; busy processors side by side, of which four have to do three times the work of one;
// and Debian's kernels from their entry to a shell. monitor/portAccess_bench.cc has the exits.
#include <benchmark/benchmark.h>

#include <chrono>
#include <ctime>
#include <thread>

#include "vmmon/testing/bareLinux.h"
#include "vmmon/testing/smallGuest.h"

// The workloads are copied into the guest, so they refer to nothing outside their section.
#define WORKLOAD                                                                               \
    __attribute__((section("workloads"), noipa, no_sanitize("address", "undefined", "thread"), \
                   optimize("O2", "no-tree-vectorize", "no-tree-loop-distribute-patterns")))
extern "C" const char __start_workloads[], __stop_workloads[];

namespace {

using namespace smallGuest;

constexpr size_t kWords = 1 << 15;
constexpr uint64_t kGuestWords = 0x100000;
using Workload = uint64_t(uint32_t* words);

WORKLOAD void Fill(uint32_t* words) {
    uint32_t state = 1;
    for (size_t i = 0; i < kWords; i++) {
        state ^= state << 13;
        state ^= state >> 17;
        words[i] = state ^= state << 5;
    }
}

WORKLOAD uint64_t Hash(uint32_t* words) {
    Fill(words);
    uint64_t hash = 0xCBF29CE484222325;
    for (size_t i = 0; i < 4 * kWords; i++) {
        hash = (hash ^ reinterpret_cast<const uint8_t*>(words)[i]) * 0x100000001B3;
    }
    return hash;
}

WORKLOAD void Sift(uint32_t* words, size_t root, size_t count) {
    const uint32_t value = words[root];
    for (size_t child; (child = 2 * root + 1) < count; root = child) {
        child += child + 1 < count && words[child + 1] > words[child];
        if (words[child] <= value) {
            break;
        }
        words[root] = words[child];
    }
    words[root] = value;
}

WORKLOAD uint64_t Sort(uint32_t* words) {
    Fill(words);
    for (size_t root = kWords / 2; root-- != 0;) {
        Sift(words, root, kWords);
    }
    for (size_t count = kWords; --count != 0;) {
        const uint32_t largest = words[0];
        words[0] = words[count];
        words[count] = largest;
        Sift(words, 0, count);
    }
    return words[kWords / 2];
}

WORKLOAD uint64_t Sieve(uint32_t* words) {
    auto* const struck = reinterpret_cast<uint8_t*>(words);
    uint64_t primes = 0;
    Fill(words);
    for (size_t i = 0; i < kWords; i++) {
        words[i] = 0;
    }
    for (size_t number = 2; number < 4 * kWords; number++) {
        if (struck[number] == 0) {
            primes++;
            for (size_t multiple = number * number; multiple < 4 * kWords; multiple += number) {
                struck[multiple] = 1;
            }
        }
    }
    return primes;
}

// Templates would lose the section.
#define FLOAT_WORKLOAD(Name, Float)                                                                \
    WORKLOAD uint64_t Name(uint32_t* words) {                                                      \
        Fill(words);                                                                               \
        Float sum = 0;                                                                             \
        for (size_t i = 1; i < kWords; i++) {                                                      \
            sum +=                                                                                 \
                static_cast<Float>(int64_t{words[i]}) / static_cast<Float>(int64_t{words[i - 1]}); \
        }                                                                                          \
        return static_cast<uint64_t>(static_cast<int64_t>(sum));                                   \
    }
FLOAT_WORKLOAD(SumOnSSE, double)
FLOAT_WORKLOAD(SumOnX87, long double)

template <typename Function>
double SecondsOf(const Function& function) {
    const auto start = std::chrono::steady_clock::now();
    function();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

class WorkingGuest : public SmallGuest {
  public:
    explicit WorkingGuest(int numVCPUs) : SmallGuest(BareEngine::Software, numVCPUs) {
        Prepare(GuestMode::Long, SmallGuest_Assemble(".code64; call *%rax; out %al, $0xE9"));
        Put(kWorkloads, {__start_workloads, __stop_workloads});
    }

    uint64_t Call(Workload* workload, int vcpu = 0) {
        Start(false, vcpu);
        kvm_regs regs = Registers(vcpu);
        regs.rax = kWorkloads + reinterpret_cast<uintptr_t>(workload) -
                   reinterpret_cast<uintptr_t>(__start_workloads);
        regs.rdi = kGuestWords + static_cast<size_t>(vcpu) * kWords * sizeof(uint32_t);
        Set(KVM_SET_REGS, regs, vcpu);
        VERIFY(Run(vcpu) && !IsInHandler(vcpu));
        return Registers(vcpu).rax;
    }

  private:
    static constexpr uint64_t kWorkloads = CODE + 0x100;
};

void Compiled(benchmark::State& state, Workload* workload) {
    WorkingGuest guest(1);
    std::vector<uint32_t> words(kWords);
    // The best of each, since the host may be busy.
    double native = 1e9;
    double interpreted = 1e9;
    for (auto _ : state) {
        uint64_t expected;
        native = std::min(native, SecondsOf([&] { expected = workload(words.data()); }));
        const double seconds = SecondsOf([&] { VERIFY(guest.Call(workload) == expected); });
        interpreted = std::min(interpreted, seconds);
        state.SetIterationTime(seconds);
    }
    state.counters["timesNative"] = interpreted / native;
}
BENCHMARK_CAPTURE(Compiled, hash, Hash)->UseManualTime();
BENCHMARK_CAPTURE(Compiled, sort, Sort)->UseManualTime();
BENCHMARK_CAPTURE(Compiled, sieve, Sieve)->UseManualTime();
BENCHMARK_CAPTURE(Compiled, sse, SumOnSSE)->UseManualTime();
BENCHMARK_CAPTURE(Compiled, x87, SumOnX87)->UseManualTime();

// Four machines that share nothing show what the host allows at the time.
void FourProcessors(benchmark::State& state) {
    constexpr int kThreads = 4;
    constexpr int kCalls = 10;
    WorkingGuest shared(kThreads);
    WorkingGuest separate[kThreads] = {WorkingGuest(1), WorkingGuest(1), WorkingGuest(1),
                                       WorkingGuest(1)};
    const auto improve = [&](double* best, int numThreads, const auto& call) {
        *best = std::min(*best, SecondsOf([&] {
            std::vector<std::jthread> threads;
            for (int number = 0; number < numThreads; number++) {
                threads.emplace_back([&, number] {
                    for (int i = 0; i < kCalls; i++) {
                        call(number);
                    }
                });
            }
        }));
    };
    double one = 1e9;
    double together = 1e9;
    double apart = 1e9;
    for (auto _ : state) {
        improve(&one, 1, [&](int vcpu) { shared.Call(Hash, vcpu); });
        improve(&together, kThreads, [&](int vcpu) { shared.Call(Hash, vcpu); });
        improve(&apart, kThreads, [&](int number) { separate[number].Call(Hash); });
    }
    state.counters["timesTheWorkOfOne"] = kThreads * one / together;
    state.counters["asFourMachines"] = kThreads * one / apart;
}
BENCHMARK(FourProcessors)->Iterations(40)->UseRealTime();

void Kernel(benchmark::State& state, const char* package, int numVCPUs, const char* commandLine) {
    std::string reason;
    const std::optional<BareLinuxFiles> files = BareLinux_Fetch(package, &reason);
    if (!files) {
        state.SkipWithError(reason.c_str());
        return;
    }
    for (auto _ : state) {
        BareLinux guest({.memoryBytes = BareLinux::kKernelMemoryBytes, .numVCPUs = numVCPUs},
                        *files, commandLine, "echo A shell.");
        state.SetIterationTime(
            SecondsOf([&] { VERIFY(guest.RunUntil("A shell.", std::chrono::minutes(10))); }));
    }
}
#define KERNEL(name, ...)                        \
    BENCHMARK_CAPTURE(Kernel, name, __VA_ARGS__) \
        ->UseManualTime()                        \
        ->Iterations(1)                          \
        ->Unit(benchmark::kSecond)
KERNEL(cloud, "linux-image-cloud-amd64", 1, "");
KERNEL(cloudOnFour, "linux-image-cloud-amd64", 4, "");
KERNEL(cloudWithoutSelfTests, "linux-image-cloud-amd64", 1, "cryptomgr.notests");
KERNEL(ordinary, "linux-image-amd64", 1, "");

// A breakpoint that is never reached may make the boot take one and a half times as long. Its place
// in the page is one where functions begin, which are interpreted then.
void DebuggedKernel(benchmark::State& state) {
    std::string reason;
    const std::optional<BareLinuxFiles> files = BareLinux_Fetch("linux-image-cloud-amd64", &reason);
    if (!files) {
        state.SkipWithError(reason.c_str());
        return;
    }
    kvm_guest_debug breakpoint = {.control = KVM_GUESTDBG_ENABLE | KVM_GUESTDBG_USE_HW_BP};
    breakpoint.arch.debugreg[0] = 0x7FFFFFFFE040;
    breakpoint.arch.debugreg[7] = 0x402;
    // Of the processor, since the host may be busy; the best of each.
    const auto boot = [&](const kvm_guest_debug& request) {
        BareLinux guest({.memoryBytes = BareLinux::kKernelMemoryBytes}, *files, "cryptomgr.notests",
                        "echo A shell.");
        guest.Debug(request);
        const std::clock_t before = std::clock();
        VERIFY(guest.RunUntil("A shell.", std::chrono::minutes(10)));
        return static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC;
    };
    double without = 1e9;
    double with = 1e9;
    for (auto _ : state) {
        without = std::min(without, boot({}));
        with = std::min(with, boot(breakpoint));
        state.SetIterationTime(with);
    }
    state.counters["timesWithout"] = with / without;
}
BENCHMARK(DebuggedKernel)->UseManualTime()->Iterations(5)->Unit(benchmark::kSecond);

// What a shell does: a loop of its own, and starts of programs.
void Shell(benchmark::State& state, const char* script) {
    std::string reason;
    const std::optional<BareLinuxFiles> files = BareLinux_Fetch("linux-image-cloud-amd64", &reason);
    if (!files) {
        state.SkipWithError(reason.c_str());
        return;
    }
    for (auto _ : state) {
        BareLinux guest({.memoryBytes = BareLinux::kKernelMemoryBytes}, *files, "cryptomgr.notests",
                        std::string("echo It begins.\n") + script + "\necho It ends.");
        VERIFY(guest.RunUntil("It begins.", std::chrono::minutes(10)));
        const std::clock_t before = std::clock();
        state.SetIterationTime(
            SecondsOf([&] { VERIFY(guest.RunUntil("It ends.", std::chrono::minutes(10))); }));
        // The host may be busy.
        state.counters["processorSeconds"] =
            static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC;
    }
}
#define SHELL(name, script) \
    BENCHMARK_CAPTURE(Shell, name, script)->UseManualTime()->Iterations(1)->Unit(benchmark::kSecond)
SHELL(loop, "i=0; while [ $i -lt 100000 ]; do i=$((i+1)); done");
SHELL(programs, "i=0; while [ $i -lt 100 ]; do i=$((i+1)); /bin/busybox true; done");

}  // namespace
