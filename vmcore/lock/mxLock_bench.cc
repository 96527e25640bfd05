// Uncontended lock and unlock, beside a bare pthread mutex, in a process with several threads (with
// a single one the C library skips the atomic instructions).
#include "vmcore/lock/mxLock.h"

#include <benchmark/benchmark.h>
#include <pthread.h>
#include <unistd.h>

#include <thread>

#include "lib/lock/userLock.h"

namespace {

const bool secondThread = [] {
    std::thread([] { pause(); }).detach();
    MX_Setup();
    return true;
}();

void PthreadMutex(benchmark::State& state) {
    pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    for (auto _ : state) {
        pthread_mutex_lock(&mutex);
        pthread_mutex_unlock(&mutex);
    }
}
BENCHMARK(PthreadMutex);

void Lock(benchmark::State& state) {
    MXLock lock;
    MX_InitLock(&lock, 0);
    for (auto _ : state) {
        MX_Lock(&lock);
        MX_Unlock(&lock);
    }
    MX_DestroyLock(&lock);
}
BENCHMARK(Lock);

void BoundRecLock(benchmark::State& state) {
    MXRecLock record;
    std::unique_ptr<MXUserRecLock> lock(MX_CreateBoundRecLock(&record, 0));
    for (auto _ : state) {
        MXUser_AcquireRecLock(lock.get());
        MXUser_ReleaseRecLock(lock.get());
    }
    MX_DestroyLock(&record.lock);
}
BENCHMARK(BoundRecLock);

}  // namespace
