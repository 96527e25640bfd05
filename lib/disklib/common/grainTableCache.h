// The tables of an extent that are in memory: equal blocks of its file, known by a number. Grain
// tables of sparse extents are such, and so are the sector bitmaps of VHD images.
//
// The least recently used table goes when there are too many, unless it is pinned. The cache is
// guarded by the chain's lock.
#pragma once

#include <cstdint>
#include <list>
#include <unordered_map>

#include "lib/disklib/common/extentFile.h"
#include "lib/disklib/common/extentTask.h"
#include "lib/disklib/sectorBuffer.h"

class GTCache {
  public:
    // A table may be kept in this many places of the file.
    static constexpr size_t kMaxCopies = 2;

    struct Table {
        Table(uint32_t number, size_t bytes) : key(number), buffer(bytes) {}

        uint8_t* Data() const { return buffer.Data(); }

        const uint32_t key;
        const DiskLibSectorBuffer buffer;
        bool loaded = false;
        bool loading = false;
        uint32_t pins = 0;
        // Whoever changes the table counts up; each copy knows the count that it was written at.
        uint64_t changes = 0;
        uint64_t stored[kMaxCopies] = {};
        bool storing[kMaxCopies] = {};
    };

    // Keeps a table in the cache. It must not outlive the cache.
    class Pin {
      public:
        Pin() = default;
        Pin(GTCache* cache, Table* table) : cache_(cache), table_(table) {
            if (table_ != nullptr) {
                table_->pins++;
            }
        }
        Pin(const Pin& other) : Pin(other.cache_, other.table_) {}
        Pin& operator=(Pin other) {
            std::swap(cache_, other.cache_);
            std::swap(table_, other.table_);
            return *this;
        }
        ~Pin() {
            if (table_ != nullptr && --table_->pins == 0) {
                cache_->Evict();
            }
        }

        Table* Get() const { return table_; }
        Table* operator->() const { return table_; }

      private:
        GTCache* cache_ = nullptr;
        Table* table_ = nullptr;
    };

    // `tableBytes` is a number of whole sectors. Tasks that wait for a table do so in `waiters`.
    GTCache(FileExtent* extent, ExtentWaiters* waiters, size_t tableBytes);

    // The table if it is loaded, else null. It becomes the most recently used, and is valid until
    // the next call that makes or drops a pin.
    Table* Find(uint32_t key);
    // The table in any state; a new one isn't loaded.
    Pin Acquire(uint32_t key);
    // None may be pinned.
    void Clear();
    size_t Count() const { return tables_.size(); }

    // Reads the pinned table from that sector, unless it is loaded or another task is reading it.
    // After a failure it is still not loaded.
    ExtentStep Load(Table* table, uint64_t fileSector);
    // Ends when that copy in the file has all changes that were made before the call. Writes of one
    // copy never overlap, and one write serves all who wait.
    ExtentStep Store(Table* table, size_t copy, uint64_t fileSector);

  private:
    void Evict();

    FileExtent* const extent_;
    ExtentWaiters* const waiters_;
    const size_t tableBytes_;
    const size_t capacity_;
    std::list<Table> tables_;  // the least recently used first
    std::unordered_map<uint32_t, std::list<Table>::iterator> index_;
};
