// Work on another thread and back: through the library, and with bare condition variables.
#include "lib/workerLib/workerLib.h"

#include <benchmark/benchmark.h>

#include <condition_variable>
#include <mutex>
#include <thread>

#include "lib/pollDefault/pollDefault.h"

namespace {

// Baseline: one mutex and a phase that both threads check in their wait predicates, so a
// notification sent before the other side waits isn't lost.
void BM_ConditionVariablePair(benchmark::State& state) {
    std::mutex mutex;
    std::condition_variable asked, answered;
    enum { Idle, Asked, Answered, End } phase = Idle;
    std::thread worker([&] {
        std::unique_lock lock(mutex);
        while (true) {
            asked.wait(lock, [&] { return phase == Asked || phase == End; });
            if (phase == End) {
                return;
            }
            phase = Answered;
            answered.notify_one();
        }
    });
    for (auto _ : state) {
        std::unique_lock lock(mutex);
        phase = Asked;
        asked.notify_one();
        answered.wait(lock, [&] { return phase == Answered; });
    }
    {
        std::unique_lock lock(mutex);
        phase = End;
    }
    asked.notify_one();
    worker.join();
}

// The poll loop has to exist before Worker_Init, which registers its callback there. A quota of 1
// is served by the thread that Worker_Init creates, so no thread creation falls into the timed
// loop.
void BM_WorkerRoundTrip(benchmark::State& state) {
    VThread_Init("bench");
    PollDefault_Init();
    if (!Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr)) {
        state.SkipWithError("no worker threads");
        return;
    }
    WorkerGroup* const group = Worker_CreateGroup(1, 0, __func__);
    PollExitFlag done;
    for (auto _ : state) {
        // Needs no lock: the completion sets the flag inside Poll_Loop, on this same thread.
        done = false;
        Worker_Dispatch(
            group, 0, [](void*) {}, nullptr,
            [](void* flag) { *static_cast<PollExitFlag*>(flag) = true; }, &done);
        Poll_Loop(true, &done, PollClassMain);
    }
    // Freed first, because Worker_Exit panics over a group that remains.
    Worker_FreeGroup(group);
    Worker_Exit();
    Poll_Exit();
}

// Wall time, since the measuring thread sleeps while the other one works and CPU time would leave
// that out.
BENCHMARK(BM_ConditionVariablePair)->UseRealTime();
BENCHMARK(BM_WorkerRoundTrip)->UseRealTime();

}  // namespace
