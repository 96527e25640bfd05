// 4 KiB transfers of a file on the disk of the temporary directory (TMPDIR), past the host's cache:
// through the managers, and with the bare calls of the system.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <linux/aio_abi.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "lib/aioManagers/aioGeneric.h"
#include "lib/aioManagers/aioLinux.h"
#include "lib/aiomgr/aioMgr.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/workerLib/workerLib.h"

namespace {

// Alignment, length and offset step of each measured transfer, which is how every one of them
// meets the terms of direct I/O.
constexpr uint64_t kBlock = 4096;
// 16384 blocks of 4 KiB make a file of 64 MiB.
constexpr uint64_t kBlocks = 1 << 14;

// The size equals the alignment, so the blocks of a vector lie back to back and several can be
// written with one call.
struct alignas(kBlock) Block {
    char bytes[kBlock] = {1};
};

// The file is made on the first call and shared by all benchmarks. `directory` is declared before
// `path`, because the initializer of `path` needs it.
const std::string& DiskPath() {
    static const TestDirectory directory;
    static const std::string path = [] {
        const std::string name = directory.Path("disk");
        const Descriptor fd(open(name.c_str(), O_CREAT | O_WRONLY, 0600));
        // 256 blocks are 1 MiB, so 64 writes fill the file.
        const std::vector<Block> chunk(256);
        for (uint64_t i = 0; i < kBlocks; i += chunk.size()) {
            if (write(fd.Get(), chunk.data(), chunk.size() * kBlock) < 0) {
                abort();
            }
        }
        // Without this the fill could still be on its way to the disk while the first benchmark
        // measures.
        fsync(fd.Get());
        return name;
    }();
    return path;
}

// A remainder below kBlocks keeps the whole block inside the file: 16385 gives block 1 and offset
// 4096, and the highest offset is 16383 * 4096. The fixed seed repeats the same sequence in each
// run of the program.
uint64_t RandomOffset() {
    static std::minstd_rand random(1);
    return random() % kBlocks * kBlock;
}

void StartManagers() {
    // Runs once per process, however many benchmarks call it. The registry comes before the
    // managers, since AIOMgr_AddMgr demands the lock that AIOMgr_Init creates.
    static const bool started = [] {
        VThread_Init("bench");
        PollDefault_Init();
        AIOMgr_Init();
        return Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr) &&
               AIOGeneric_InitEx(32) && AIOLinux_Init();
    }();
    if (!started) {
        abort();
    }
}

// Keeps `depth` reads under way; each completion queues the next.
struct Reader {
    AIOHandle* file;
    // Must not grow once reads are queued, as their requests point into it.
    std::vector<Block> blocks;
    uint64_t done = 0;
    // Set before closing, so that the completions which the close still runs queue nothing new.
    bool stop = false;

    // The index of the block is also the id of the request, which tells Done whose memory is free
    // again.
    void Queue(uint32_t i) {
        const iovec entry = {&blocks[i], kBlock};
        (void)AIOMgr_Queue(file, {{&entry, 1}, false, RandomOffset(), kBlock, i, Done, this});
    }
    static void Done(void* data, uint32_t id, uint64_t bytes, AIOMgrError) {
        auto* const reader = static_cast<Reader*>(data);
        // Each offset leaves a whole block before the end of the file, so a shorter count can only
        // be a failure.
        if (bytes != kBlock) {
            abort();
        }
        reader->done++;
        if (!reader->stop) {
            reader->Queue(id);
        }
    }
};

void RandomReads(benchmark::State& state, const char* manager) {
    StartManagers();
    AIOHandle* file;
    if (AIOMgr_Open(&file, DiskPath(), FIO_READ | FIO_DIRECT, FIO_ACT_OPEN, manager) !=
        AIOMGR_SUCCESS) {
        state.SkipWithError("no direct I/O");
        return;
    }
    Reader reader = {file, std::vector<Block>(static_cast<size_t>(state.range(0)))};
    for (uint32_t i = 0; i < reader.blocks.size(); i++) {
        reader.Queue(i);
    }
    uint64_t wanted = 0;
    for (auto _ : state) {
        // Each iteration stands for one completion. If the first poll brings five, `done` is 5 and
        // the next four iterations pass without polling.
        for (wanted++; reader.done < wanted;) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
        }
    }
    state.SetItemsProcessed(state.iterations());
    reader.stop = true;
    (void)AIOMgr_Close(file);
}

void KernelRandomReads(benchmark::State& state) {
    const Descriptor fd(open(DiskPath().c_str(), O_RDONLY | O_DIRECT));
    std::vector<Block> blocks(static_cast<size_t>(state.range(0)));
    std::vector<iocb> controls(blocks.size());
    // The kernel refuses to set up a context whose variable isn't zero beforehand.
    aio_context_t context = 0;
    if (syscall(SYS_io_setup, 200, &context) != 0) {
        abort();
    }
    const auto submit = [&](size_t i) {
        // The index travels in aio_data and comes back in the event, where it names the block to
        // read into next.
        controls[i] = {.aio_data = i,
                       .aio_lio_opcode = IOCB_CMD_PREAD,
                       .aio_fildes = static_cast<uint32_t>(fd.Get()),
                       .aio_buf = reinterpret_cast<uintptr_t>(&blocks[i]),
                       .aio_nbytes = kBlock,
                       .aio_offset = static_cast<int64_t>(RandomOffset())};
        iocb* control = &controls[i];
        if (syscall(SYS_io_submit, context, 1, &control) != 1) {
            abort();
        }
    };
    for (size_t i = 0; i < blocks.size(); i++) {
        submit(i);
    }
    io_event events[10];
    long ready = 0;
    for (auto _ : state) {
        // One call fetches up to ten events and each iteration uses up one, so the kernel is asked
        // again only when the batch is empty.
        if (ready == 0) {
            ready = syscall(SYS_io_getevents, context, 1, 10, events, nullptr);
        }
        submit(events[--ready].data);
    }
    state.SetItemsProcessed(state.iterations());
    // Reads may still be under way. This returns once they are cancelled or finished, before the
    // blocks they fill are freed.
    syscall(SYS_io_destroy, context);
}

void SequentialWrites(benchmark::State& state, const char* manager) {
    StartManagers();
    AIOHandle* file;
    if (AIOMgr_Open(&file, DiskPath(), FIO_WRITE | FIO_DIRECT, FIO_ACT_OPEN, manager) !=
        AIOMGR_SUCCESS) {
        state.SkipWithError("no direct I/O");
        return;
    }
    const auto block = std::make_unique<Block>();
    const iovec entry = {block.get(), kBlock};
    uint64_t i = 0;
    // The requests carry no completion function, so each write is over when the call returns and
    // one block serves them all. The offset goes back to 0 after 16384 writes, which keeps the
    // file at its size.
    for (auto _ : state) {
        (void)AIOMgr_Queue(file, {{&entry, 1}, true, i++ % kBlocks * kBlock, kBlock});
    }
    state.SetItemsProcessed(state.iterations());
    (void)AIOMgr_Close(file);
}

void PlainSequentialWrites(benchmark::State& state) {
    const Descriptor fd(open(DiskPath().c_str(), O_WRONLY | O_DIRECT));
    const auto block = std::make_unique<Block>();
    uint64_t i = 0;
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            pwrite(fd.Get(), block.get(), kBlock, static_cast<off_t>(i++ % kBlocks * kBlock)));
    }
    state.SetItemsProcessed(state.iterations());
}

// The arguments are the numbers of reads under way. Real time counts because the thread sleeps
// while the disk works, which its CPU time would leave out.
BENCHMARK(KernelRandomReads)->Arg(1)->Arg(32)->UseRealTime();
BENCHMARK_CAPTURE(RandomReads, Linux, "Linux")->Arg(1)->Arg(32)->UseRealTime();
BENCHMARK_CAPTURE(RandomReads, Generic, "Generic")->Arg(1)->Arg(32)->UseRealTime();
BENCHMARK(PlainSequentialWrites)->UseRealTime();
BENCHMARK_CAPTURE(SequentialWrites, Linux, "Linux")->UseRealTime();
BENCHMARK_CAPTURE(SequentialWrites, Generic, "Generic")->UseRealTime();

}  // namespace
