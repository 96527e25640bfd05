// Small integer ids in place of strings.
#include "lib/misc/containers/strIntern.h"

#include <algorithm>
#include <atomic>
#include <string>
#include <utility>
#include <vector>

#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"

namespace {

// A power of two, and doubling keeps it one, because buckets are picked by masking the hash with
// their number minus one.
constexpr uint32_t kFirstBuckets = 128;
// Ends a chain or the free list. Cast to int32_t it becomes the -1 that means not found.
constexpr uint32_t kNone = UINT32_MAX;

// How a table sees its strings.
class Folding {
  public:
    explicit Folding(bool caseInsensitive) : caseInsensitive_(caseInsensitive) {}

    char operator()(char c) const {
        return caseInsensitive_ && c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    }
    std::string Stored(std::string_view text) const {
        std::string stored{text};
        std::transform(stored.begin(), stored.end(), stored.begin(), *this);
        return stored;
    }
    // Only `text` is folded, since `stored` went through Stored already. Strings of different
    // lengths don't match, so "fo" isn't taken for "foo".
    bool Matches(const std::string& stored, std::string_view text) const {
        return std::equal(stored.begin(), stored.end(), text.begin(), text.end(),
                          [this](char a, char b) { return a == (*this)(b); });
    }
    // Hashes the folded characters, so spellings that Matches treats as equal land in the same
    // bucket. The cast to signed char makes bytes above 127 count the same whether or not char is
    // signed. "ab" gives 97 * 37 + 98 = 3687, which is bucket 103 of 128.
    uint32_t Hash(std::string_view text) const {
        uint32_t hash = 0;
        for (char c : text) {
            hash = hash * 37 + static_cast<uint32_t>(static_cast<signed char>((*this)(c)));
        }
        return hash;
    }

  private:
    bool caseInsensitive_;
};

}  // namespace

// ---- PStrIntern ------------------------------------------------------------------------------

namespace {

// The strings and buckets of a table until it grows. As many ids as buckets.
struct PStrInternSegment {
    explicit PStrInternSegment(uint32_t numBuckets)
        : strings(numBuckets), next(numBuckets), heads(numBuckets) {
        // Zero is a valid id, so each bucket has to be marked empty. Relaxed is enough because
        // AddSegment publishes the segment with a release store.
        for (std::atomic<uint32_t>& head : heads) {
            head.store(kNone, std::memory_order_relaxed);
        }
    }

    // The caller holds the table's lock, or has the segment to itself. Threads without the lock see
    // the string when they see the bucket's new head.
    void Add(uint32_t id, const std::string* string, uint32_t hash) {
        std::atomic<uint32_t>& head = heads[hash & (heads.size() - 1)];
        // Both arrays are written before the head is stored, as a searching thread may follow the
        // new id at once.
        strings[id] = string;
        next[id] = head.load(std::memory_order_relaxed);
        head.store(id, std::memory_order_release);
    }

    std::vector<const std::string*> strings;  // by id
    std::vector<uint32_t> next;               // id in the same bucket, by id
    std::vector<std::atomic<uint32_t>> heads;
};

}  // namespace

struct PStrIntern {
    Folding folding;
    std::unique_ptr<MXUserExclLock> lock{MXUser_CreateExclLock("PStrIntern", kLeafRank)};
    std::atomic<const PStrInternSegment*> current{};
    // Guarded by the lock. Old segments stay for threads that are still searching them.
    std::vector<std::unique_ptr<PStrInternSegment>> segments{};
    // Owns the strings. Each has its own allocation, so pointers from PStrIntern_GetString stay
    // good when the vector grows.
    std::vector<std::unique_ptr<const std::string>> strings{};
};

namespace {

// Searches without the lock. The acquire loads pair with the release stores in AddSegment and Add,
// so the ids it reaches have their string and `next` set. A string that is being added may be
// missed, which is why PStrIntern_Intern searches again under the lock.
int32_t Find(const PStrIntern* table, std::string_view string, uint32_t hash) {
    const PStrInternSegment* segment = table->current.load(std::memory_order_acquire);
    uint32_t id =
        segment->heads[hash & (segment->heads.size() - 1)].load(std::memory_order_acquire);
    while (id != kNone && !table->folding.Matches(*segment->strings[id], string)) {
        id = segment->next[id];
    }
    return static_cast<int32_t>(id);
}

// The caller holds the lock, or is the only one to know the table.
PStrInternSegment* AddSegment(PStrIntern* table, uint32_t numBuckets) {
    auto segment = std::make_unique<PStrInternSegment>(numBuckets);
    // Ids stay the same and only their buckets change. The stored strings are folded already, and
    // folding them again for the hash changes nothing.
    for (uint32_t id = 0; id < table->strings.size(); id++) {
        const std::string* string = table->strings[id].get();
        segment->Add(id, string, table->folding.Hash(*string));
    }
    // Published only once it is filled, so a searching thread sees either the old segment or a
    // complete new one.
    table->current.store(segment.get(), std::memory_order_release);
    return table->segments.emplace_back(std::move(segment)).get();
}

}  // namespace

void PStrIntern_Destroy(PStrIntern* table) { delete table; }

std::unique_ptr<PStrIntern> PStrIntern_Init(bool caseInsensitive) {
    std::unique_ptr<PStrIntern> table{new PStrIntern{.folding = Folding{caseInsensitive}}};
    AddSegment(table.get(), kFirstBuckets);
    return table;
}

int32_t PStrIntern_Intern(PStrIntern* table, std::string_view string) {
    uint32_t hash = table->folding.Hash(string);
    int32_t found = Find(table, string, hash);
    if (found != -1) {
        return found;
    }
    ExclLockScope locked{table->lock.get()};
    // Another thread may have added the string before the lock was taken. Without this second
    // search the string could get two ids.
    found = Find(table, string, hash);
    if (found != -1) {
        return found;
    }
    PStrInternSegment* segment = table->segments.back().get();
    auto id = static_cast<uint32_t>(table->strings.size());
    // The next id is the number of strings so far. With 128 strings, id 128 no longer fits and a
    // segment of 256 takes over.
    if (id == segment->heads.size()) {
        Log("PStrIntern expansion: nBkts=%d\n", static_cast<int>(id * 2));
        segment = AddSegment(table, id * 2);
    }
    table->strings.push_back(std::make_unique<std::string>(table->folding.Stored(string)));
    segment->Add(id, table->strings.back().get(), hash);
    return static_cast<int32_t>(id);
}

int32_t PStrIntern_Lookup(const PStrIntern* table, std::string_view string) {
    return Find(table, string, table->folding.Hash(string));
}

const char* PStrIntern_GetString(const PStrIntern* table, int32_t id) {
    // A new segment takes over all earlier strings, so the current one is enough to resolve an
    // older id.
    return table->current.load(std::memory_order_acquire)->strings[id]->c_str();
}

// ---- StrIntern -------------------------------------------------------------------------------

namespace {

struct StrInternEntry {
    // At zero the string is unused, but it can still be found and revived until CollectUnused
    // removes it.
    std::atomic<int32_t> refCount;
    uint32_t next;  // id in the same bucket
    std::string string;
};

struct StrInternSlot {
    // On the heap, so that the string stays in place when growth moves the slots.
    std::unique_ptr<StrInternEntry> entry;
    uint32_t nextFree;  // in a slot without an entry
};

}  // namespace

// The lock is held for reading to search and to count references, else for writing.
struct StrIntern {
    Folding folding;
    std::unique_ptr<MXUserRWLock> lock{MXUser_CreateRWLock("StrIntern", kLeafRank)};
    std::vector<uint32_t> heads{};       // ids by bucket
    std::vector<StrInternSlot> slots{};  // by id, as many as buckets
    uint32_t firstFree = kNone;
    int32_t numStrings = 0;
    // Changed a step after the reference count, so it can briefly be off, even at -1 when a string
    // is revived between the two steps of StrIntern_Release. It is exact under the write lock.
    std::atomic<int32_t> numUnused{};  // strings without a reference
};

namespace {

StrInternEntry* Entry(const StrIntern* table, int32_t id) {
    // As an unsigned number, -1 fails the range check like an id that is too large. An id whose
    // string was collected fails for its missing entry.
    VERIFY(static_cast<uint32_t>(id) < table->slots.size() && table->slots[id].entry);
    return table->slots[id].entry.get();
}

uint32_t& Head(StrIntern* table, uint32_t hash) {
    return table->heads[hash & (table->heads.size() - 1)];
}

int32_t Find(StrIntern* table, std::string_view string, uint32_t hash) {
    uint32_t id = Head(table, hash);
    while (id != kNone && !table->folding.Matches(table->slots[id].entry->string, string)) {
        id = table->slots[id].entry->next;
    }
    return static_cast<int32_t>(id);
}

void AddRef(StrIntern* table, int32_t id) {
    if (Entry(table, id)->refCount.fetch_add(1) == 0) {
        table->numUnused--;
    }
}

// Finds the string and adds a reference.
int32_t FindAndAddRef(StrIntern* table, std::string_view string, uint32_t hash) {
    int32_t id = Find(table, string, hash);
    if (id != -1) {
        AddRef(table, id);
    }
    return id;
}

void LinkIntoBucket(StrIntern* table, uint32_t id, uint32_t hash) {
    uint32_t& head = Head(table, hash);
    table->slots[id].entry->next = head;
    head = id;
}

void SetNumBuckets(StrIntern* table, uint32_t numBuckets) {
    auto oldSlots = static_cast<uint32_t>(table->slots.size());
    // The chains are rebuilt from nothing, as a larger mask spreads the ids differently.
    table->heads.assign(numBuckets, kNone);
    table->slots.resize(numBuckets);
    for (uint32_t id = 0; id < oldSlots; id++) {
        if (const auto& entry = table->slots[id].entry) {
            LinkIntoBucket(table, id, table->folding.Hash(entry->string));
        }
    }
    // Goes from the highest new id down, so that the lowest is handed out first. When 128 slots
    // become 256, firstFree ends up as 128 and the ids up to 255 follow.
    for (uint32_t id = numBuckets; id-- > oldSlots;) {
        table->slots[id].nextFree = std::exchange(table->firstFree, id);
    }
}

void CollectUnused(StrIntern* table) {
    WriteLockScope locked{table->lock.get()};
    int32_t before = table->numStrings;
    int32_t numRefs = 0;
    for (uint32_t& head : table->heads) {
        // `link` points to where the current id is stored, either the head or the `next` of the
        // entry before, so unlinking is a single write. In a chain 5, 3, 7 with 3 unused, the
        // `next` of 5 becomes 7.
        for (uint32_t* link = &head; *link != kNone;) {
            StrInternSlot& slot = table->slots[*link];
            // The count is read under the write lock, since a reference may have been added after
            // the caller decided to collect.
            if (int32_t refCount = slot.entry->refCount) {
                numRefs += refCount;
                link = &slot.entry->next;
                continue;
            }
            slot.nextFree = std::exchange(table->firstFree, *link);
            *link = slot.entry->next;
            slot.entry.reset();
            table->numStrings--;
        }
    }
    table->numUnused = 0;
    Log("StrIntern GC: numStrings: %d->%d, numRefs=%d\n", before, table->numStrings, numRefs);
}

}  // namespace

void StrIntern_Destroy(StrIntern* table) { delete table; }

std::unique_ptr<StrIntern> StrIntern_Init(bool caseInsensitive) {
    std::unique_ptr<StrIntern> table{new StrIntern{.folding = Folding{caseInsensitive}}};
    SetNumBuckets(table.get(), kFirstBuckets);
    return table;
}

int32_t StrIntern_Intern(StrIntern* table, std::string_view string) {
    uint32_t hash = table->folding.Hash(string);
    {
        ReadLockScope locked{table->lock.get()};
        int32_t found = FindAndAddRef(table, string, hash);
        if (found != -1) {
            return found;
        }
    }
    WriteLockScope locked{table->lock.get()};
    // The read lock had to be given up first, so another thread may have added the string in
    // between.
    int32_t found = FindAndAddRef(table, string, hash);
    if (found != -1) {
        return found;
    }
    if (table->firstFree == kNone) {
        auto numBuckets = static_cast<uint32_t>(table->heads.size() * 2);
        Log("StrIntern expansion: nBkts=%d\n", static_cast<int>(numBuckets));
        SetNumBuckets(table, numBuckets);
    }
    uint32_t id = table->firstFree;
    table->firstFree = table->slots[id].nextFree;
    table->slots[id].entry.reset(
        new StrInternEntry{.refCount = 1, .next = kNone, .string = table->folding.Stored(string)});
    LinkIntoBucket(table, id, hash);
    table->numStrings++;
    return static_cast<int32_t>(id);
}

// Since no reference is added, the string can be collected and its id given to another one, unless
// somebody holds a reference.
int32_t StrIntern_Lookup(StrIntern* table, std::string_view string) {
    ReadLockScope locked{table->lock.get()};
    return Find(table, string, table->folding.Hash(string));
}

void StrIntern_AddRef(StrIntern* table, int32_t id) {
    ReadLockScope locked{table->lock.get()};
    AddRef(table, id);
}

void StrIntern_Release(StrIntern* table, int32_t id) {
    ReadLockScope locked{table->lock.get()};
    int32_t before = Entry(table, id)->refCount.fetch_sub(1);
    VERIFY(before > 0);
    // Collecting is worth its walk when more than half of the strings are unused.
    if (before == 1 && ++table->numUnused > table->numStrings / 2) {
        // CollectUnused takes the lock for writing, which can't be had while this thread still
        // holds it for reading.
        locked.Release();
        CollectUnused(table);
    }
}

const char* StrIntern_GetString(StrIntern* table, int32_t id) {
    ReadLockScope locked{table->lock.get()};
    return Entry(table, id)->string.c_str();
}
