#include "qev/main/restart.h"

#include <map>
#include <mutex>
#include <utility>

namespace {

using Things = std::map<std::string, std::unique_ptr<RestartKept>>;

struct Keeper {
    std::mutex lock;
    Things things;  // under it
};

Keeper& GetKeeper() {
    static Keeper& keeper = *new Keeper;
    return keeper;
}

}  // namespace

void Restart_Keep(const std::string& name, std::unique_ptr<RestartKept> thing) {
    Keeper& keeper = GetKeeper();
    const std::lock_guard lock(keeper.lock);
    std::swap(keeper.things[name], thing);
}

std::unique_ptr<RestartKept> Restart_TakeAny(const std::string& name) {
    Keeper& keeper = GetKeeper();
    const std::lock_guard lock(keeper.lock);
    auto taken = keeper.things.extract(name);
    return taken ? std::move(taken.mapped()) : nullptr;
}

void Restart_DropKept() {
    Keeper& keeper = GetKeeper();
    Things dropped;  // destroyed without the lock
    const std::lock_guard lock(keeper.lock);
    dropped.swap(keeper.things);
}
