// A whole picture of the guest's frame buffer on its way to the screen, beside copying as many
// bytes: it must reach 0.7 of that speed.
//
// 100,000 fences through the FIFO, beside copying the same words and calling a function for each:
// at most 5 times as long. As command buffers they take less than through the FIFO.
#include <benchmark/benchmark.h>

#include <chrono>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaFifo.h"
#include "devices/svga/testing/svgaGuest.h"

namespace {

constexpr uint32_t kWidth = 1920;
constexpr uint32_t kHeight = 1080;

// Lets the test fixture be used as a plain object: set up when built, torn down when destroyed.
class Rig : public svgaGuest::Guest {
  public:
    Rig() { SetUp(); }
    ~Rig() override { TearDown(); }
    using Guest::Set;
    using Guest::SetMode;

  private:
    // Only there so that the class can be instantiated; no benchmark calls it.
    void TestBody() override {}
};

void BM_FlushUpdates(benchmark::State& state) {
    Rig rig;
    rig.SetMode(kWidth, kHeight, 32);
    // Both locks are held throughout the loop, so the adapter's thread can't flush the same
    // updates in between.
    const MKSGLLockScope glLock;
    const SVGAUserLockScope lock;
    for (auto _ : state) {
        SVGAUpdate_AddUpdate({0, 0, kWidth, kHeight});
        SVGAUpdate_FlushUpdates();
    }
    // One picture is 1920 * 1080 * 4 = 8,294,400 bytes. The cast comes first, so the product is
    // formed in 64 bits.
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * kWidth * kHeight * 4);
}
BENCHMARK(BM_FlushUpdates);

// The first time after a power-on, the frame buffer's pages come in, too.
void BM_FlushFirstUpdate(benchmark::State& state) {
    for (auto _ : state) {
        // A new rig for each iteration, as only the first flush after its set-up is of interest.
        Rig rig;
        rig.SetMode(kWidth, kHeight, 32);
        const MKSGLLockScope glLock;
        const SVGAUserLockScope lock;
        const auto start = std::chrono::steady_clock::now();
        SVGAUpdate_AddUpdate({0, 0, kWidth, kHeight});
        SVGAUpdate_FlushUpdates();
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        // Only the update and its flush are timed, not the set-up or tear-down.
        state.SetIterationTime(time.count());
    }
}
// The count is fixed because the library judges by the reported times alone and could otherwise
// repeat the costly, untimed set-up many times.
BENCHMARK(BM_FlushFirstUpdate)->UseManualTime()->Iterations(10);

void BM_Copy(benchmark::State& state) {
    const std::vector<uint8_t> source(size_t{kWidth} * kHeight * 4, 1);
    std::vector<uint8_t> destination(source.size());
    for (auto _ : state) {
        memcpy(destination.data(), source.data(), source.size());
        // Keeps the compiler from dropping a copy that nobody reads.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * source.size()));
}
BENCHMARK(BM_Copy);

// ---- Commands ----------------------------------------------------------------------------------

constexpr uint32_t kFences = 100'000;

// Each fence is two words, the command and its number. Numbers run from 0 to count - 1, so the
// last one passed shows whether the end was reached.
std::vector<uint32_t> MakeFences(uint32_t count) {
    std::vector<uint32_t> words;
    for (uint32_t i = 0; i < count; i++) {
        words.insert(words.end(), {SVGA_CMD_FENCE, i});
    }
    return words;
}

// The adapter with its FIFO on. Its thread runs nothing while `lock` is held.
class CommandRig : public Rig {
  public:
    CommandRig() {
        // In bytes: commands start right behind the FIFO's register words. NEXT_CMD equal to STOP
        // means that the FIFO is empty.
        constexpr uint32_t kMin = SVGA_FIFO_REGISTERS * 4;
        SetMode(640, 480, 32);
        for (const auto& [word, value] : {std::pair(SVGA_FIFO_MIN, kMin),
                                          {SVGA_FIFO_MAX, svgaUser.shared->Get(SVGA_REG_MEM_SIZE)},
                                          {SVGA_FIFO_NEXT_CMD, kMin},
                                          {SVGA_FIFO_STOP, kMin}}) {
            svgaUser.fifo[word] = value;
        }
        Set(SVGA_REG_CONFIG_DONE, 1);
        RunFrame();
        // The locks come last, since the adapter's thread needs them to serve the set-up above,
        // such as the call for CONFIG_DONE.
        glLock.emplace();
        lock.emplace();
        // Drops what the set-up has left posted.
        svgaUser.shared->requests = 0;
    }

  private:
    // Members are destroyed in reverse order and before the base class, so the user lock goes
    // first, then the GL lock, and both are free when Rig tears the adapter down.
    std::optional<MKSGLLockScope> glLock;
    std::optional<SVGAUserLockScope> lock;
};

void BM_FencesThroughFifo(benchmark::State& state) {
    constexpr uint32_t kInFifo = 25'000;
    const CommandRig rig;
    const std::vector<uint32_t> words = MakeFences(kInFifo);
    // The commands are written once; each iteration only puts STOP back to the start and NEXT_CMD
    // behind the last word, 25,000 * 8 = 200,000 bytes further on.
    std::copy(words.begin(), words.end(), svgaUser.fifo + SVGA_FIFO_REGISTERS);
    for (auto _ : state) {
        svgaUser.fifo[SVGA_FIFO_STOP] = SVGA_FIFO_REGISTERS * 4;
        svgaUser.fifo[SVGA_FIFO_NEXT_CMD] =
            static_cast<uint32_t>((SVGA_FIFO_REGISTERS + words.size()) * 4);
        // One call may run only part of the commands, so this repeats until nothing is left,
        // passing fences each time.
        while (SVGAFifo_Process() != 0) {
            SVGAFence_Process();
        }
    }
    if (svgaUser.fifo[SVGA_FIFO_FENCE] != kInFifo - 1) {
        state.SkipWithError("not all were passed");
    }
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations()) * kInFifo);
}
BENCHMARK(BM_FencesThroughFifo);

void BM_FencesInBuffers(benchmark::State& state) {
    constexpr uint32_t kInBuffer = 1000;
    constexpr uint64_t kHeader = 0x10000;
    constexpr uint64_t kCommands = 0x20000;
    const CommandRig rig;
    const std::vector<uint32_t> words = MakeFences(kInBuffer);
    PhysMem_Write(kCommands, words.data(), words.size() * 4, 0, PHYSMEM_REQUESTER_CPU);
    const SVGACBHeader header = {.length = kInBuffer * 8, .commands = kCommands};
    PhysMem_Write(kHeader, &header, sizeof header, 0, PHYSMEM_REQUESTER_CPU);
    SVGAShared* const svga = svgaUser.shared;
    svga->contexts[0].enabled = svga->contexts[1].enabled = 1;
    for (auto _ : state) {
        // 100,000 / 1000 = 100 buffers per iteration, all with the same header and commands.
        for (uint32_t i = 0; i < kFences / kInBuffer; i++) {
            SVGACommandContext& context = svga->contexts[0];
            // The header goes where the context reads next, so SVGACB_Process finds it whatever
            // the index has become.
            context.ring[context.readIndex] = kHeader;
            context.queued = 1;
            SVGA_UpdateCmdBufPending(svga);
            SVGACB_Process();
            SVGAFence_Process();
        }
    }
    // The last fence in every buffer has number 999.
    if (svgaUser.fifo[SVGA_FIFO_FENCE] != kInBuffer - 1) {
        state.SkipWithError("not all were passed");
    }
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations()) * kFences);
}
BENCHMARK(BM_FencesInBuffers);

void BM_CopyAndCall(benchmark::State& state) {
    const std::vector<uint32_t> words = MakeFences(kFences);
    void (*call)(const uint32_t*) = [](const uint32_t* command) {
        benchmark::DoNotOptimize(command[1]);
    };
    // Hides the pointer's value from the compiler, which could otherwise inline the call and leave
    // nothing to measure.
    benchmark::DoNotOptimize(call);
    std::vector<uint32_t> copy(words.size());
    for (auto _ : state) {
        // Two words, 8 bytes, for each fence.
        for (size_t i = 0; i < words.size(); i += 2) {
            memcpy(&copy[i], &words[i], 8);
            call(&copy[i]);
        }
    }
    state.SetItemsProcessed(static_cast<int64_t>(state.iterations()) * kFences);
}
BENCHMARK(BM_CopyAndCall);

}  // namespace
