/*
 * Keeps tables in a list ordered by use, with an index from key to list position. Moving a table
 * within the list leaves its address and iterator valid, so pins and index survive it. Acquire
 * finds or makes a table and pins it; Load and Store then carry its contents from and to the file
 * while the pin keeps Evict away. Tasks that want the same table wait in the shared ExtentWaiters
 * and test its flags again when woken.
 */
#include "lib/disklib/common/grainTableCache.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t kMinTables = 4;

size_t Capacity(size_t tableBytes) {
    // A negative setting counts as 0. With 1024 KB and tables of 2048 bytes there is room for 512
    // tables, with 0 KB for 4.
    const size_t kilobytes = std::max(diskLibMiscOptions.gtCacheSizeKB, 0);
    return std::max(kMinTables, kilobytes * 1024 / tableBytes);
}

}  // namespace

GTCache::GTCache(FileExtent* extent, ExtentWaiters* waiters, size_t tableBytes)
    : extent_(extent),
      waiters_(waiters),
      tableBytes_(tableBytes),
      capacity_(Capacity(tableBytes)) {}

GTCache::Table* GTCache::Find(uint32_t key) {
    // A request asks for its table twice in a row: to map the range, and to transfer it.
    if (tables_.empty() || tables_.back().key != key) {
        const auto found = index_.find(key);
        if (found == index_.end()) {
            return nullptr;
        }
        tables_.splice(tables_.end(), tables_, found->second);
    }
    return tables_.back().loaded ? &tables_.back() : nullptr;
}

GTCache::Pin GTCache::Acquire(uint32_t key) {
    const auto [position, isNew] = index_.try_emplace(key);
    if (isNew) {
        position->second = tables_.emplace(tables_.end(), key, tableBytes_);
    } else {
        tables_.splice(tables_.end(), tables_, position->second);
    }
    // The pin comes before Evict: if all other tables were pinned, the new one would be the one to
    // go.
    const Pin pin(this, &tables_.back());
    Evict();
    return pin;
}

void GTCache::Clear() {
    VERIFY(std::ranges::all_of(tables_, [](const Table& table) { return table.pins == 0; }));
    index_.clear();
    tables_.clear();
}

void GTCache::Evict() {
    // Pinned tables are passed over: one that stays dirty for long must not let the cache grow.
    for (auto table = tables_.begin(); table != tables_.end() && tables_.size() > capacity_;) {
        if (table->pins != 0) {
            ++table;
        } else {
            index_.erase(table->key);
            table = tables_.erase(table);
        }
    }
}

ExtentStep GTCache::Load(Table* table, uint64_t fileSector) {
    // If the other task's read has failed, the table is still not loaded, and this task tries for
    // itself.
    while (table->loading) {
        co_await waiters_->Wait();
    }
    if (table->loaded) {
        co_return DISKLIB_SUCCESS;
    }
    table->loading = true;
    const DiskLibError error = co_await ExtentTask_Read(
        extent_, extent_->object.Get(), table->Data(), tableBytes_, SectorsToBytes(fileSector));
    table->loading = false;
    table->loaded = !DiskLib_Failed(error);
    waiters_->WakeAll();
    co_return error;
}

ExtentStep GTCache::Store(Table* table, size_t copy, uint64_t fileSector) {
    const uint64_t wanted = table->changes;
    // Say `changes` is 5 and the running write began at 4. A task that wants 5 waits, finds 4
    // stored and writes; the others that want 5 wait for that write and find 5.
    while (table->storing[copy] && table->stored[copy] < wanted) {
        co_await waiters_->Wait();
    }
    if (table->stored[copy] >= wanted) {
        co_return DISKLIB_SUCCESS;
    }
    // The table may change again while the host reads the buffer.
    const DiskLibSectorBuffer snapshot(tableBytes_);
    memcpy(snapshot.Data(), table->Data(), tableBytes_);
    // Taken together with the snapshot. A change during the write raises `changes` above it, so
    // the copy still counts as behind.
    const uint64_t changes = table->changes;
    table->storing[copy] = true;
    const DiskLibError error = co_await ExtentTask_Write(
        extent_, extent_->object.Get(), snapshot.Data(), tableBytes_, SectorsToBytes(fileSector));
    table->storing[copy] = false;
    if (!DiskLib_Failed(error)) {
        table->stored[copy] = changes;
    }
    waiters_->WakeAll();
    co_return error;
}
