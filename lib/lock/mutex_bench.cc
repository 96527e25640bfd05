// Uncontended acquire and release, beside a bare pthread mutex, in a process with several threads
// (with a single one the C library skips the atomic instructions).
#include <benchmark/benchmark.h>
#include <pthread.h>
#include <unistd.h>

#include <thread>

#include "lib/lock/userLock.h"

namespace {

const bool secondThread = [] {
    std::thread([] { pause(); }).detach();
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

void RecLock(benchmark::State& state) {
    std::unique_ptr<MXUserRecLock> lock(MXUser_CreateRecLock("bench", 0));
    for (auto _ : state) {
        MXUser_AcquireRecLock(lock.get());
        MXUser_ReleaseRecLock(lock.get());
    }
}
BENCHMARK(RecLock);

void ExclLock(benchmark::State& state) {
    std::unique_ptr<MXUserExclLock> lock(MXUser_CreateExclLock("bench", 0));
    for (auto _ : state) {
        MXUser_AcquireExclLock(lock.get());
        MXUser_ReleaseExclLock(lock.get());
    }
}
BENCHMARK(ExclLock);

void RecLockByItsOwner(benchmark::State& state) {
    std::unique_ptr<MXUserRecLock> lock(MXUser_CreateRecLock("bench", 0));
    RecLockScope held(lock.get());
    for (auto _ : state) {
        MXUser_AcquireRecLock(lock.get());
        MXUser_ReleaseRecLock(lock.get());
    }
}
BENCHMARK(RecLockByItsOwner);

}  // namespace
