// What stuns, saves and resumes cost in a whole machine.
//
// A stun with 100 empty groups may take 1.2 times as long as one without any, which is the bare
// handshake with the monitor. Saving and loading 1 GiB of written memory must reach 0.9 of the
// speed of plain calls, and untouched memory cost next to nothing. With 1 GiB of written memory a
// resume may take 1.5 times as long to reach the guest as with 64 MiB, and a snapshot may keep the
// guest for twice as long.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/mman.h>

#include <chrono>

#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/testing/testProcess.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "monitor/testing/wholeMachine.h"
#include "qev/calls/mainMem.h"
#include "qev/checkpoint/checkpointInt.h"
#include "qev/checkpoint/save.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/ports/ioSpace.h"

namespace {

constexpr uint64_t kMiB = 1 << 20;
constexpr uint64_t kGiB = 1 << 30;
constexpr uint64_t kPieceBytes = 128 << 10;
constexpr uint16_t kPort = 0xEA;

double Now() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

// ---- The machine -------------------------------------------------------------------------------

// Its guest writes a port for ever; the first time, `whenRunning` is called on the main thread.
void (*whenRunning)();
double processStart;
double firstInstruction;
double* const result = static_cast<double*>(  // seconds; shared with the machine's process
    mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));

uint32_t NoteGuest(void*, uint16_t, uint32_t count, uint32_t, uint32_t, void*) {
    if (firstInstruction == 0) {
        firstInstruction = Now();
        Poll_CallbackRTime([](void*) { whenRunning(); }, nullptr, 0, false, nullptr);
    }
    return count;
}

bool AddPort() {
    IOSpace_RegisterPort({.port = kPort, .name = "test", .owner = kIOSpacePlatform}, NoteGuest,
                         nullptr);
    return true;
}

}  // namespace

POWERON_ROW(122, "GuestAppMonitor", AddPort, nullptr);

namespace {

// MOV DX, 0xEA; OUT DX, AL; JMP back to it.
constexpr std::string_view kWritePort("\xBA\xEA\x00\xEE\xEB\xFD", 6);

std::string PlainGuest() {
    return std::string(0x10000, '\0').replace(0xFFF0, kWritePort.size(), kWritePort);
}

// Begins by writing a word into each page from 1 MiB on.
std::string FillingGuest(int64_t memoryMB) {
    constexpr size_t kStart = 0xFFA0;
    constexpr std::string_view kDescriptors(
        "\0\0\0\0\0\0\0\0"
        "\xFF\xFF\0\0\0\x93\xCF\0"     // 4 GiB of data
        "\x0F\0\xA0\xFF\xFF\xFF\0\0",  // the size and address of this table
        24);
    constexpr std::string_view kCode(
        "\x2E\x66\x0F\x01\x16\xB0\xFF"  // LGDT CS:[0xFFB0]
        "\x0F\x20\xC0\x40\x0F\x22\xC0"  // MOV EAX, CR0; INC AX; MOV CR0, EAX
        "\xB9\x08\x00\x8E\xC1"          // MOV CX, 8; MOV ES, CX
        "\x48\x0F\x22\xC0"              // DEC AX; MOV CR0, EAX
        "\x66\xBF\x00\x00\x10\x00"      // MOV EDI, 1 MiB
        "\x26\x67\x66\x89\x3F"          // MOV ES:[EDI], EDI
        "\x66\x81\xC7\x00\x10\x00\x00"  // ADD EDI, 4096
        "\x66\x81\xFF",                 // CMP EDI, the end of memory
        44);
    const auto end = static_cast<uint32_t>(memoryMB * static_cast<int64_t>(kMiB));
    std::string code(kDescriptors);
    code += kCode;
    code.append(reinterpret_cast<const char*>(&end), sizeof end);
    code += "\x72\xEB";  // JB back to the first write
    code += kWritePort;
    code += "\xEB\xC6";  // the processor begins here: JMP to the LGDT
    return std::string(0x10000, '\0').replace(kStart, code.size(), code);
}

class Machine {
  public:
    Machine(int64_t memoryMB, const std::string& settings,
            const std::string& guest = PlainGuest()) {
        WholeMachine_WriteROM(directory_.Path("test.rom"), guest);
        WholeMachine_WriteConfig(directory_.Path("test.qev"), "test.rom", 1,
                                 static_cast<int>(memoryMB));
        std::ofstream(directory_.Path("test.qev"), std::ios::app) << settings;
    }

    double Run(void (*action)()) {
        whenRunning = action;
        VERIFY(TestProcess_Run(directory_.Path("stderr"), [&] {
                   dup2(STDERR_FILENO, STDOUT_FILENO);
                   Log_StartCustomOutput([](int, const char*) {}, LOG_LEVEL_NONE);
                   processStart = Now();
                   WholeMachine_Run(directory_.Path("test.qev"));
               }) == 0);
        return *result;
    }

  private:
    const TestDirectory directory_;
};

double start;

void Suspend() {
    start = Now();
    Checkpoint_Suspend(
        0,
        [](void*, int error) {
            VERIFY(error == SUSPEND_E_SUCCESS);
            *result = Now() - start;
        },
        nullptr);
}

void Fill() {
    const std::vector<uint8_t> ones(kMiB, 1);
    for (uint64_t i = 1; i < MainMem_GetSizeMB(); i++) {
        PhysMem_Write(i * kMiB, ones.data(), kMiB, 0, 0);
    }
}

void FillAndSuspend() {
    Fill();
    Suspend();
}

// The memory is saved while the guest runs on.
void TakeSnapshot() {
    const auto save = [](void*, int) {
        uint64_t ioError;
        VERIFY(Checkpoint_Save({.path = "test.vmsn", .flags = CHECKPOINT_SAVE_LAZY}, &ioError) ==
               CHECKPOINT_LAZY);
        const auto runsAgain = [](void*, int) {
            *result = Now() - start;
            Checkpoint_FinishLazy(true, false);
            QEVRequestPowerOff();
        };
        Checkpoint_Unstun(runsAgain, nullptr);
    };
    start = Now();
    CheckpointStun(CHECKPOINT_OPERATION_SNAPSHOT, 0, save, nullptr);
}

// Like the module that takes snapshots, which lets the guest run on meanwhile.
void PrepareSnapshot(void* = nullptr) {
    const bool goesOn = MainMem_ProtectAhead();
    VERIFY(Poll_Callback(
               PollMaskMain, goesOn ? uint32_t{PollFlagNoVMLock} : 0,
               goesOn ? PrepareSnapshot : [](void*) { TakeSnapshot(); }, nullptr, PollRTime, 0,
               nullptr) == PollSuccess);
}

void NoteFirstInstruction() {
    *result = firstInstruction - processStart;
    QEVRequestPowerOff();
}

// ---- Stuns -------------------------------------------------------------------------------------

constexpr int kStuns = 2000;
int64_t numGroups;

void StunAgain(void* = nullptr, int = 0) {
    static int stuns = 0;
    if (stuns++ == kStuns) {
        *result = (Now() - start) / kStuns;
        QEVRequestPowerOff();
        return;
    }
    CheckpointStun(
        CHECKPOINT_OPERATION_QUIESCE, 0, [](void*, int) { Checkpoint_Unstun(StunAgain, nullptr); },
        nullptr);
}

void Stun(benchmark::State& state) {
    numGroups = state.range(0);
    Machine machine(16, "mainMem.backing = swap\n");
    for (auto _ : state) {
        state.SetIterationTime(machine.Run([] {
            CheckpointClearGroups();
            for (int i = 0; i < numGroups; i++) {
                Checkpoint_RegisterGroup(std::to_string(i),
                                         {.sync = [](CheckpointState*, void*) { return 1; }},
                                         nullptr, nullptr);
            }
            start = Now();
            StunAgain();
        }));
    }
}
BENCHMARK(Stun)->ArgName("groups")->Arg(0)->Arg(100)->UseManualTime()->Iterations(5)->Unit(
    benchmark::kMicrosecond);

// ---- Memory ------------------------------------------------------------------------------------

constexpr char kAllAtOnce[] = "mainMem.backing = swap\nmainMem.partialLazyRestore = FALSE\n";

// The same kind of memory as the guest's. Each iteration takes it anew, as each machine does: on a
// virtual host, writing to pages that have been free for a while costs ten times as much as writing
// to those that were in use just before.
class PlainMemory {
  public:
    ~PlainMemory() { munmap(bytes_, kGiB); }
    void Fill() { memset(bytes_, 1, kGiB); }
    void Write(const std::string& path) {
        const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT, 0600));
        for (uint64_t done = 0; done < kGiB; done += kPieceBytes) {
            VERIFY(write(file.Get(), bytes_ + done, kPieceBytes) == kPieceBytes);
        }
        VERIFY(fsync(file.Get()) == 0);
    }
    void Read(const std::string& path) {
        const Descriptor file(open(path.c_str(), O_RDONLY));
        for (uint64_t done = 0; done < kGiB; done += kPieceBytes) {
            VERIFY(read(file.Get(), bytes_ + done, kPieceBytes) == kPieceBytes);
        }
    }

  private:
    char* const bytes_ = static_cast<char*>(
        mmap(nullptr, kGiB, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
};

void PlainWrite(benchmark::State& state) {
    for (auto _ : state) {
        const TestDirectory directory;
        PlainMemory memory;
        memory.Fill();
        start = Now();
        memory.Write(directory.Path("file"));
        state.SetIterationTime(Now() - start);
    }
}

void SuspendWritten(benchmark::State& state, const char* settings) {
    for (auto _ : state) {
        state.SetIterationTime(Machine(1024, settings).Run(FillAndSuspend));
    }
}

void SuspendUntouched(benchmark::State& state) {
    for (auto _ : state) {
        state.SetIterationTime(Machine(1024, kAllAtOnce).Run(Suspend));
    }
}

void PlainRead(benchmark::State& state) {
    const TestDirectory directory;
    PlainMemory().Write(directory.Path("file"));
    for (auto _ : state) {
        PlainMemory memory;
        start = Now();
        memory.Read(directory.Path("file"));
        state.SetIterationTime(Now() - start);
    }
}

void Snapshot(benchmark::State& state) {
    for (auto _ : state) {
        state.SetIterationTime(
            Machine(state.range(0), "mainMem.backing = swap\n", FillingGuest(state.range(0)))
                .Run([] { PrepareSnapshot(); }));
    }
}

// From the start of the process to the guest's first instruction.
void Resume(benchmark::State& state, const char* settings) {
    for (auto _ : state) {
        Machine machine(state.range(0), settings);
        machine.Run(FillAndSuspend);
        state.SetIterationTime(machine.Run(NoteFirstInstruction));
    }
}

void Slow(benchmark::internal::Benchmark* benchmark) {
    benchmark->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
}
BENCHMARK(PlainWrite)->Apply(Slow);
BENCHMARK_CAPTURE(SuspendWritten, swap, kAllAtOnce)->Apply(Slow);
BENCHMARK_CAPTURE(SuspendWritten, named, "mainMem.backing = named\n")->Apply(Slow);
BENCHMARK(SuspendUntouched)->Apply(Slow);
BENCHMARK(Snapshot)->Arg(64)->Arg(1024)->Apply(Slow);
BENCHMARK(PlainRead)->Apply(Slow);
BENCHMARK_CAPTURE(Resume, allAtOnce, kAllAtOnce)->Arg(1024)->Apply(Slow);
BENCHMARK_CAPTURE(Resume, swap, "mainMem.backing = swap\n")->Arg(64)->Arg(1024)->Apply(Slow);
BENCHMARK_CAPTURE(Resume, named, "mainMem.backing = named\n")->Arg(64)->Arg(1024)->Apply(Slow);

}  // namespace
