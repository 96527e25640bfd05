// Uncontended lock and unlock, beside a bare pthread mutex, in a process with several threads (with
// a single one the C library skips the atomic instructions).
#include "vmcore/lock/mxLock.h"

#include <benchmark/benchmark.h>
#include <pthread.h>
#include <unistd.h>

#include <thread>

#include "lib/lock/userLock.h"
#include "vmcore/sharedArea.h"

namespace {

// The area that is shared with the monitor holds "mxState" alone.
constexpr size_t kAreaSize = 100'120;
alignas(64) unsigned char area[kAreaSize];

}  // namespace

void* SharedArea_GetPerVM(const char*, size_t) { return area; }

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
