// What a disk request's record costs on its way, beside the bare heap and library calls.
#include "lib/misc/containers/ioVector.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>
#include <vector>

namespace {

constexpr uint32_t kSectorSize = 512;
constexpr size_t kPage = 4096;

// A request for `pages` guest pages.
struct Request {
    // The record points into the two vectors, which are sized once here and never grow, so the
    // addresses stay valid. A copy of a Request would still point at the entries of the first one.
    // The memory starts out as zeros.
    explicit Request(uint32_t pages) : memory(pages * kPage), entries(pages) {
        for (uint32_t i = 0; i < pages; i++) {
            entries[i] = {&memory[i * kPage], kPage};
        }
        // 32 pages make 131072 bytes and 256 sectors.
        vector = {0, pages * kPage / kSectorSize, pages * kPage, pages, true, entries.data(), {}};
    }

    std::vector<char> memory;
    std::vector<iovec> entries;
    IOVector vector;
};

void Duplicate(benchmark::State& state) {
    Request request(state.range(0));
    for (auto _ : state) {
        // The returned pointer dies at the end of the statement, so the time includes IOV_Free.
        benchmark::DoNotOptimize(IOV_Duplicate(&request.vector));
    }
}
BENCHMARK(Duplicate)->Arg(1)->Arg(32);

void DuplicateInto(benchmark::State& state) {
    Request request(state.range(0));
    // Room for more entries than the largest argument, 32, so the copy never takes the heap and
    // leaves nothing to free.
    iovec entries[256];
    for (auto _ : state) {
        IOVector copy;
        IOV_DuplicateInto(&request.vector, entries, &copy);
        benchmark::DoNotOptimize(copy);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(DuplicateInto)->Arg(1)->Arg(32);

// The bare cost of a block with as many bytes.
void HeapAndCopy(benchmark::State& state) {
    Request request(state.range(0));
    for (auto _ : state) {
        size_t size = request.entries.size() * sizeof(iovec);
        // As large as a record with its entries behind it, though only the entries are copied.
        void* block = malloc(sizeof(IOVector) + size);
        memcpy(block, request.entries.data(), size);
        benchmark::DoNotOptimize(block);
        free(block);
    }
}
BENCHMARK(HeapAndCopy)->Arg(1)->Arg(32);

// A request of 32 pages, cut into pieces of as many sectors.
void Split(benchmark::State& state) {
    Request request(32);
    iovec entries[32];
    for (auto _ : state) {
        IOVector rest;
        // Splitting uses up the record and cuts its entries, so each round starts from a fresh
        // copy.
        IOV_DuplicateInto(&request.vector, entries, &rest);
        // This ends at 0 only when the argument divides 256 sectors: 8 gives 32 pieces, while 100
        // would leave 56, too few for the next cut.
        while (rest.numSectors != 0) {
            benchmark::DoNotOptimize(IOV_Split(&rest, state.range(0), kSectorSize));
        }
    }
}
BENCHMARK(Split)->Arg(256)->Arg(128)->Arg(8);

// The memory holds only zeros, so the scan finds no reason to stop early.
void IsZero(benchmark::State& state) {
    Request request(32);
    for (auto _ : state) {
        benchmark::DoNotOptimize(IOV_IsZero(&request.vector));
    }
    state.SetBytesProcessed(state.iterations() * request.memory.size());
}
BENCHMARK(IsZero);

void CompareWithZeros(benchmark::State& state) {
    Request request(32);
    std::vector<char> zeros(request.memory.size());
    for (auto _ : state) {
        // Both blocks are equal, so memcmp has to go through the same 131072 bytes.
        benchmark::DoNotOptimize(memcmp(request.memory.data(), zeros.data(), zeros.size()));
    }
    state.SetBytesProcessed(state.iterations() * request.memory.size());
}
BENCHMARK(CompareWithZeros);

}  // namespace
