// Reads, writes and callbacks in a tree of the real one's size, beside a plain map and a plain
// event descriptor.
#include <benchmark/benchmark.h>
#include <poll.h>
#include <sys/eventfd.h>

#include <map>
#include <mutex>

#include "lib/misc/descriptor.h"
#include "lib/panic/panic.h"
#include "lib/vmdb/vmdbSchema.h"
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

}  // namespace
