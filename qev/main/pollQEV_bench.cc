// What the poll loop adds to the bare system calls, and how late its timers fire.
#include "qev/main/pollQEV.h"

#include <benchmark/benchmark.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <vector>

#include "lib/lock/userLock.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/pollDefault/pollDefault.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"

namespace {

// Event descriptors of which one is ready in each round, another one each time.
class Descriptors {
  public:
    explicit Descriptors(int64_t count) : fds_(static_cast<size_t>(count)) {
        for (int& fd : fds_) {
            fd = eventfd(0, EFD_NONBLOCK);
        }
    }
    ~Descriptors() {
        for (int fd : fds_) {
            close(fd);
        }
    }
    // Goes round the descriptors: with 60 of them, round 60 comes back to the first. The count
    // must not be 0.
    void MakeOneReady() { eventfd_write(fds_[next_++ % fds_.size()], 1); }
    std::vector<int>& Fds() { return fds_; }

  private:
    std::vector<int> fds_;
    size_t next_ = 0;
};

// Reading sets the event's counter back to 0. Without it the descriptor would stay ready, and
// later rounds would find more than one.
void Read(void* fd) {
    eventfd_t value;
    benchmark::DoNotOptimize(eventfd_read(*static_cast<int*>(fd), &value));
}

void BM_BarePpollAndRead(benchmark::State& state) {
    Descriptors descriptors(state.range(0));
    std::vector<pollfd> polled;
    for (int fd : descriptors.Fds()) {
        polled.push_back({.fd = fd, .events = POLLIN});
    }
    // One second, the same limit as in Dispatch. A descriptor is made ready before the wait, so
    // the limit shouldn't be reached.
    const timespec timeout = {1, 0};
    for (auto _ : state) {
        descriptors.MakeOneReady();
        int ready = ppoll(polled.data(), polled.size(), &timeout, nullptr);
        // Stops as soon as the ready descriptors are used up, and doesn't start if ppoll timed out
        // or failed.
        for (size_t i = 0; ready > 0; i++) {
            if (polled[i].revents != 0) {
                ready--;
                Read(&polled[i].fd);
            }
        }
    }
}

void Dispatch(benchmark::State& state, void (*install)()) {
    install();
    Descriptors descriptors(state.range(0));
    // The callbacks get pointers into the vector, which therefore must keep its size until
    // Poll_Exit.
    for (int& fd : descriptors.Fds()) {
        // Registered as periodic, so the registrations last for all rounds and their cost stays
        // outside the measured loop.
        if (Poll_CallbackDevice(Read, &fd, fd, true) != PollSuccess) {
            state.SkipWithError("not registered");
        }
    }
    for (auto _ : state) {
        descriptors.MakeOneReady();
        Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
    }
    Poll_Exit();
}

void BM_DispatchQEV(benchmark::State& state) { Dispatch(state, PollQEV_Install); }
// As while a machine is powered on: each callback takes the VM lock.
void BM_DispatchQEVLocking(benchmark::State& state) {
    // Static because theCurrentVM still points to it after the return, and because the library may
    // call the function several times, which then share one VM and its lock.
    static VM vm;
    vm.vmLock = MXUser_GetOrCreateRecLock(&vm.vmLock, "userlevelLock", 1000);
    theCurrentVM = &vm;
    Dispatch(state, [] {
        PollQEV_Install();
        PowerOnModule("PollLocking");
    });
}
void BM_DispatchDefault(benchmark::State& state) { Dispatch(state, PollDefault_Init); }

// The time of a round is the delay asked for and how late the timer fired.
void BM_TimerAfter(benchmark::State& state) {
    PollQEV_Install();
    PollExitFlag done;
    uint64_t lateNs = 0;
    for (auto _ : state) {
        // The callback of the previous round has set the flag; left true, it would end the loop
        // before the timer fires.
        done = false;
        const uint64_t dueNs =
            Hostinfo_MonotonicTimeNS() + static_cast<uint64_t>(state.range(0)) * 1000;
        Poll_CallbackRTime([](void* flag) { *static_cast<PollExitFlag*>(flag) = true; }, &done,
                           state.range(0), false, nullptr);
        Poll_Loop(true, &done, PollClassMain);
        // For a delay of 100 microseconds the timer is due 100,000 ns after the start. If the loop
        // returns after 130,000 ns, 30,000 are added, and the counter shows the average per round
        // in microseconds.
        lateNs += Hostinfo_MonotonicTimeNS() - dueNs;
    }
    state.counters["late_us"] =
        benchmark::Counter(static_cast<double>(lateNs) / 1000, benchmark::Counter::kAvgIterations);
    Poll_Exit();
}

void BM_AddAndRemoveTimer(benchmark::State& state) {
    PollQEV_Install();
    std::vector<char> others(static_cast<size_t>(state.range(0)));
    const auto nothing = [](void*) {};
    // The other timers are due one second apart, from 0 on. The measured one, at 30 seconds, lands
    // behind all of 10 but in the midst of 1000. No loop runs here, so none of them fires.
    for (size_t i = 0; i < others.size(); i++) {
        Poll_CallbackRTime(nothing, &others[i], static_cast<int64_t>(i) * 1'000'000, false,
                           nullptr);
    }
    for (auto _ : state) {
        Poll_CallbackRTime(nothing, &state, 30'000'000, false, nullptr);
        Poll_CallbackRemoveRTime(nothing, &state, false);
    }
    Poll_Exit();
}

BENCHMARK(BM_BarePpollAndRead)->Arg(60);
BENCHMARK(BM_DispatchQEV)->Arg(60);
BENCHMARK(BM_DispatchQEVLocking)->Arg(60);
BENCHMARK(BM_DispatchDefault)->Arg(60);
// Real time, because the thread sleeps for most of a long delay and its processor time would leave
// that out.
BENCHMARK(BM_TimerAfter)->Arg(0)->Arg(100)->Arg(1000)->UseRealTime();
BENCHMARK(BM_AddAndRemoveTimer)->Arg(10)->Arg(1000);

}  // namespace
