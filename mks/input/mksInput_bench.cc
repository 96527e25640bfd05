// What a key costs on its way to the guest, and what the tagged allocator adds to the heap's.
#include <benchmark/benchmark.h>

#include <deque>
#include <mutex>

#include "mks/input/mksInputSource.h"
#include "mks/main/mks.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksMemMgr.h"
#include "mks/main/mksThread.h"
#include "qev/calls/keyboard.h"

namespace {

PollCallbackFn drain = nullptr;
int delivered = 0;

// Commit, all filters, and delivery.
void OneKey(benchmark::State& state) {
    if (mksLocks.mksLock == nullptr) {
        MKSLocks_Init();
        mks.poweredOn = true;
        mks.config.pollTimeout = -1;  // no hang is looked for
    }
    MKSInputSource* const source = MKSInputSource_Create(MKSInputSlot::AnyKeyboard);
    bool down = false;
    for (auto _ : state) {
        down = !down;
        MKSInputSource_SendKey(source, HIDUsage(HID_PAGE_KEYBOARD, 4), down, MKSAddRightAlt::No, 0);
        drain(nullptr);
    }
    MKSInputSource_Destroy(source);
    if (delivered < state.iterations()) {
        state.SkipWithError("keys were lost");
    }
}
BENCHMARK(OneKey);

void LockedDeque(benchmark::State& state) {
    std::mutex lock;
    std::deque<MKSInputEvent> queue;
    for (auto _ : state) {
        {
            const std::lock_guard guard(lock);
            queue.emplace_back();
        }
        const std::lock_guard guard(lock);
        benchmark::DoNotOptimize(queue.front());
        queue.pop_front();
    }
}
BENCHMARK(LockedDeque);

void MemMgr256(benchmark::State& state) {
    for (auto _ : state) {
        void* const block = MKSMemMgrAlloc(MKSMemTag::Screenshot, 256);
        benchmark::DoNotOptimize(block);
        MKSMemMgrFree(MKSMemTag::Screenshot, block);
    }
}
BENCHMARK(MemMgr256);

void Malloc256(benchmark::State& state) {
    for (auto _ : state) {
        void* const block = malloc(256);
        benchmark::DoNotOptimize(block);
        free(block);
    }
}
BENCHMARK(Malloc256);

}  // namespace

// The timer's work is done by the benchmark itself.
bool MKSThread_RunLater(PollCallbackFn callback, void*, int64_t) {
    drain = callback;
    return true;
}
// Nobody types so fast that keys have to wait.
int64_t MKS_NowUs() {
    static int64_t nowUs = 0;
    return nowUs += 10'000;
}
void Keyboard_InsertKey(const MKSInputEvent&) { delivered++; }
uint32_t Keyboard_OutputRoom() { return 4096; }
uint32_t Keyboard_CountUnread() { return 0; }
