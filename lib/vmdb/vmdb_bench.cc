// Reads, writes and callbacks in a tree of the real one's size, beside a plain map and a plain
// event descriptor.
#include <benchmark/benchmark.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <chrono>
#include <map>
#include <mutex>

#include "lib/misc/descriptor.h"
#include "lib/panic/panic.h"
#include "lib/vmdb/cnx.h"
#include "lib/vmdb/vmdbSchema.h"
#include "lib/vmdbcnx/pipeStreams.h"
#include "lib/vmdbpoll/onPoll.h"

namespace {

constexpr int kGroups = 95;
constexpr int kFields = 100;

struct Tree {
    Tree() {
        for (const char* path : {"/vm/", "/vm/#/", "/vm/#/state/"}) {
            VERIFY(VmdbAddSchema(db.get(), path, {}) >= 0);
        }
        for (int number = 0; number < kGroups * kFields; number++) {
            const std::string group = "state/group" + std::to_string(number % kGroups) + "/";
            const std::string field = group + "field" + std::to_string(number) + "/";
            VERIFY(VmdbAddSchema(db.get(), "/vm/#/" + group, {}) >= 0);
            VERIFY(VmdbAddSchema(db.get(), "/vm/#/" + field,
                                 {VMDB_PEER_READ, VmdbType::Int, "0"}) >= 0);
            paths.push_back("/vm/#_QEV/" + field);
        }
        VERIFY(Vmdb_AllocCtx(db.get(), std::nullopt, &context) >= 0);
    }
    const std::string& NextPath() { return paths[turn++ % paths.size()]; }
    void SetNext() { VERIFY(Vmdb_Set(context.get(), NextPath(), "1") >= 0); }

    const std::unique_ptr<VmdbDb> db = Vmdb_AllocDb();
    std::unique_ptr<VmdbCtx> context;
    std::vector<std::string> paths;
    size_t turn = 0;
};

void MapFind(benchmark::State& state) {
    Tree tree;
    std::mutex lock;
    std::map<std::string, std::string> map;
    for (const std::string& path : tree.paths) {
        map[path] = "1";
    }
    for (auto _ : state) {
        const std::lock_guard locked(lock);
        benchmark::DoNotOptimize(map.find(tree.NextPath()));
    }
}
BENCHMARK(MapFind);

void GetInt(benchmark::State& state) {
    Tree tree;
    while (state.range(0) && tree.turn < tree.paths.size()) {
        tree.SetNext();
    }
    int32_t value;
    for (auto _ : state) {
        benchmark::DoNotOptimize(Vmdb_GetInt(tree.context.get(), tree.NextPath(), &value));
    }
}
BENCHMARK(GetInt)->ArgName("set")->Arg(1)->Arg(0);

void MapInsert(benchmark::State& state) {
    Tree tree;
    std::map<std::string, std::string> map;
    for (auto _ : state) {
        map[tree.NextPath()] = "1";
    }
}
BENCHMARK(MapInsert);

// The time is for one set.
void Set(benchmark::State& state) {
    Tree tree;
    while (state.KeepRunningBatch(state.range(0))) {
        VERIFY(Vmdb_BeginTransaction(tree.context.get()) >= 0);
        for (int done = 0; done < state.range(0); done++) {
            tree.SetNext();
        }
        VERIFY(Vmdb_EndTransaction(tree.context.get(), VmdbEnd::Commit) >= 0);
    }
}
BENCHMARK(Set)->ArgName("inTransaction")->Arg(1)->Arg(1000);

void EventAndPoll(benchmark::State& state) {
    const Descriptor event(eventfd(0, 0));
    for (auto _ : state) {
        pollfd watched{event.Get(), POLLIN};
        eventfd_t count;
        VERIFY(eventfd_write(event.Get(), 1) == 0 && poll(&watched, 1, -1) == 1 &&
               eventfd_read(event.Get(), &count) == 0);
    }
}
BENCHMARK(EventAndPoll);

void CommitToCallback(benchmark::State& state) {
    Tree tree;
    VERIFY(Vmdb_SetCtxPoll(tree.context.get(), VmdbOnPoll_CreateDefault()) >= 0);
    VERIFY(Vmdb_RegisterCallback(tree.context.get(), "/vm/", VMDB_CB_SUBTREE,
                                 [](void*, std::span<const VmdbUpdate>) {}) >= 0);
    for (auto _ : state) {
        tree.SetNext();
        Poll_Loop(false, nullptr, PollClassMain);
    }
}
BENCHMARK(CommitToCallback);

using Clock = std::chrono::steady_clock;

struct SocketPair {
    SocketPair() {
        int fds[2];
        VERIFY(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, fds) == 0);
        ends[0].Reset(fds[0]);
        ends[1].Reset(fds[1]);
    }
    // The bytes that wait at the first end. True when their last one ends a message.
    bool Receive(size_t* total) {
        ssize_t count;
        bool ended = false;
        while ((count = recv(ends[0].Get(), bytes.data(), bytes.size(), 0)) > 0) {
            *total += count;
            ended = bytes[count - 1] == '\0';
        }
        return ended;
    }

    Descriptor ends[2];
    std::vector<char> bytes = std::vector<char>(1 << 20);
};

// The time from the commit of 10,000 changes until a peer has them all. Then the time that their
// bytes take alone, in blocks as large as the socket takes.
void Publish(benchmark::State& state) {
    constexpr int kTuples = 10'000;
    Tree tree;
    SocketPair sockets;
    VERIFY(VmdbAddConnectionOnPipe(tree.db.get(), VmdbCnxType::Publisher,
                                   VmdbPipeStreams_Create(sockets.ends[1].Take()),
                                   VmdbOnPoll_CreateDefault(), std::nullopt, 0, nullptr) >= 0);
    constexpr char kSubscribe[] = "9 SUBSCRIBE1 \n4 /vm/1 \n1 \n";
    VERIFY(send(sockets.ends[0].Get(), kSubscribe, sizeof kSubscribe, 0) == sizeof kSubscribe);
    size_t total = 0;
    while (!sockets.Receive(&total)) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
    }
    SocketPair plain;
    for (auto _ : state) {
        VERIFY(Vmdb_BeginTransaction(tree.context.get()) >= 0);
        for (int done = 0; done < kTuples; done++) {
            tree.SetNext();
        }
        VERIFY(Vmdb_EndTransaction(tree.context.get(), VmdbEnd::Commit) >= 0);
        total = 0;
        const Clock::time_point start = Clock::now();
        while (!sockets.Receive(&total)) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        }
        const Clock::time_point published = Clock::now();
        size_t moved = 0;
        for (size_t sent = 0; moved < total; plain.Receive(&moved)) {
            const size_t block = std::min(total - sent, plain.bytes.size());
            sent += std::max<ssize_t>(send(plain.ends[1].Get(), plain.bytes.data(), block, 0), 0);
        }
        const std::chrono::duration<double> ours = published - start;
        const std::chrono::duration<double> alone = Clock::now() - published;
        state.SetIterationTime(ours.count());
        state.counters["timesPlain"] += ours.count() / alone.count();
    }
    state.counters["timesPlain"].flags = benchmark::Counter::kAvgIterations;
    state.SetLabel(std::to_string(total) + " bytes");
    VERIFY(VmdbDbRemoveCnx(tree.db.get()) >= 0);
}
BENCHMARK(Publish)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
