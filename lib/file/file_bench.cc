// Transfers beside the host's own calls, and the price of a lock.
#include <benchmark/benchmark.h>
#include <sys/uio.h>
#include <unistd.h>

#include <vector>

#include "lib/file/fileIO.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

// Times FileIO's reads beside the host's calls with the same arguments, and taking and releasing a
// file lock. Run builds a Fixture from the two arguments, the number of entries and their size,
// outside the timed loop, and then reports the bytes moved. The file must be at least as large as
// the largest list, 16 * 8192 = 131072 bytes, or reads would come up short.
constexpr size_t kFileSize = 1 << 20;

// A file in the host's cache and a list of entries to read it into.
struct Fixture {
    Fixture(size_t numEntries, size_t entrySize)
        : memory(numEntries * entrySize), size(memory.size()) {
        for (size_t i = 0; i < numEntries; i++) {
            entries.push_back({memory.data() + i * entrySize, entrySize});
        }
        if (FileIO_Open(&file, directory.Path("disk"), FIO_READ | FIO_WRITE, FIO_ACT_CREATE_NEW) !=
                FIO_SUCCESS ||
            FileIO_Pwrite(file, std::vector<char>(kFileSize).data(), kFileSize, 0) != FIO_SUCCESS) {
            abort();
        }
    }

    const TestDirectory directory;
    FileIODescriptor file;
    std::vector<char> memory;
    // Declared after `memory`, from which it is initialized.
    const size_t size;
    std::vector<iovec> entries;
};

template <typename Read>
void Run(benchmark::State& state, Read read) {
    Fixture fixture(static_cast<size_t>(state.range(0)), static_cast<size_t>(state.range(1)));
    for (auto _ : state) {
        benchmark::DoNotOptimize(read(fixture));
    }
    state.SetBytesProcessed(static_cast<int64_t>(fixture.size) * state.iterations());
}

void Preadv(benchmark::State& state) {
    Run(state, [](Fixture& fixture) {
        return FileIO_Preadv(fixture.file, fixture.entries, 0, fixture.size);
    });
}
void PreadvOfHost(benchmark::State& state) {
    Run(state, [](Fixture& fixture) {
        return preadv(fixture.file.fd.Get(), fixture.entries.data(),
                      static_cast<int>(fixture.entries.size()), 0);
    });
}
BENCHMARK(Preadv)->Args({1, 4096})->Args({16, 4096});
BENCHMARK(PreadvOfHost)->Args({1, 4096})->Args({16, 4096});

// Lists of more than five small entries go through one buffer here.
void Readv(benchmark::State& state) {
    Run(state, [](Fixture& fixture) {
        // Without this, each read would go on where the last one ended and soon find no data. The
        // host's variant seeks as well, so both carry that cost.
        FileIO_Seek(fixture.file, 0, FIO_SEEK_BEGIN);
        return FileIO_Readv(fixture.file, fixture.entries, fixture.size);
    });
}
void ReadvOfHost(benchmark::State& state) {
    Run(state, [](Fixture& fixture) {
        lseek(fixture.file.fd.Get(), 0, SEEK_SET);
        return readv(fixture.file.fd.Get(), fixture.entries.data(),
                     static_cast<int>(fixture.entries.size()));
    });
}
// By default five entries stay a list; the other rows take the buffer, as 8192 is below the limit
// of 16384 too.
BENCHMARK(Readv)->Args({5, 512})->Args({16, 512})->Args({64, 512})->Args({16, 8192});
BENCHMARK(ReadvOfHost)->Args({5, 512})->Args({16, 512})->Args({64, 512})->Args({16, 8192});

void LockAndUnlock(benchmark::State& state) {
    const TestDirectory directory;
    for (auto _ : state) {
        // The result is a temporary that is destroyed at the end of this statement, within the
        // timed iteration.
        benchmark::DoNotOptimize(
            FileLock_Lock(directory.Path("disk"), FileLockMode::Exclusive, 0, nullptr, nullptr));
    }
}
BENCHMARK(LockAndUnlock);

}  // namespace
