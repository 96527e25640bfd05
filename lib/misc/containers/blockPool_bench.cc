// A BlockPool beside the heap: blocks freed by the thread that took them, and by another one.
#include "lib/misc/containers/blockPool.h"

#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdlib>
#include <thread>

namespace {

// Both allocators get requests of this size, so that the two runs of a benchmark compare like with
// like.
constexpr size_t kBlockSize = 2176;  // a disk request's record

BlockPool pool;

void* PoolAlloc() { return BlockPool_Alloc(&pool); }
void* HeapAlloc() { return malloc(kBlockSize); }

// With the pool, the first pass takes a block from the heap. From the second on, the list holds
// just the block that was released last, so there is no rest to put back.
void SameThread(benchmark::State& state, void* (*allocate)(), void (*release)(void*)) {
    BlockPool_Init(&pool, kBlockSize);
    for (auto _ : state) {
        void* block = allocate();
        // Keeps the compiler from dropping a malloc and free pair whose block nobody uses.
        benchmark::DoNotOptimize(block);
        release(block);
    }
    BlockPool_Destroy(&pool);
}
BENCHMARK_CAPTURE(SameThread, BlockPool, PoolAlloc, BlockPool_Free);
BENCHMARK_CAPTURE(SameThread, malloc, HeapAlloc, free);

// Requests start on one thread and complete on another.
void OtherThread(benchmark::State& state, void* (*allocate)(), void (*release)(void*)) {
    constexpr size_t kQueue = 64;
    BlockPool_Init(&pool, kBlockSize);
    // A null slot is empty. Both threads walk the ring in the same order, so at most 64 blocks
    // wait in it.
    std::atomic<void*> queue[kQueue] = {};
    std::atomic<bool> done = false;
    std::thread completer{[&] {
        for (size_t i = 0; !done; i = (i + 1) % kQueue) {
            void* block;
            while (!(block = queue[i].exchange(nullptr)) && !done) {
                std::this_thread::yield();
            }
            // The block is null when `done` ended the wait. Both release functions accept that.
            release(block);
        }
    }};
    size_t i = 0;
    for (auto _ : state) {
        void* block = allocate();
        while (queue[i].load()) {
            std::this_thread::yield();
        }
        queue[i].store(block);
        i = (i + 1) % kQueue;
    }
    done = true;
    // Only after the join does this thread have the slots and the pool to itself, which the loop
    // below and BlockPool_Destroy need.
    completer.join();
    for (std::atomic<void*>& block : queue) {
        release(block);
    }
    BlockPool_Destroy(&pool);
}
// The work is spread over two threads, so wall time counts and not the main thread's CPU time.
BENCHMARK_CAPTURE(OtherThread, BlockPool, PoolAlloc, BlockPool_Free)->UseRealTime();
BENCHMARK_CAPTURE(OtherThread, malloc, HeapAlloc, free)->UseRealTime();

}  // namespace
