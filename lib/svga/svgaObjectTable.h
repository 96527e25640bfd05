// The guest's objects by the 32-bit ids that its commands name them with.
//
// An SVGAObjectTable has a fixed number of slots, which are searched from a slot of the caller's
// choice: a hash that suits how guests number that kind of object. A removed object leaves a mark,
// so that others behind it are still found; SVGAObjectTable_Rehash and SVGAObjectTable_Clear take
// the marks away. The table owns its objects, which stay where they are while others come and go.
// It counts the memory that it holds and reports every change in pages. There is no locking.
//
//     SVGAObjectTable<Surface> surfaces;
//     SVGAObjectTable_Init(&surfaces, 4096, ReportPages, kOverheadSurfaces);
//     Surface* surface = SVGAObjectTable_Create(&surfaces, id, id * 3);
//     surface = SVGAObjectTable_Lookup(surfaces, id, id * 3);
//
//     SVGAObjectTableIter iter = SVGAObjectTable_IterFirst(surfaces);
//     while (Surface* surface = SVGAObjectTable_IterNext(surfaces, &iter)) { ... }
#pragma once

#include <bit>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "lib/misc/page.h"
#include "lib/panic/panic.h"

// Called with the table's tag and the pages that it holds, after each change of its memory.
using SVGAObjectTableAccountFn = void (*)(uint32_t tag, uint32_t pages);

inline constexpr uint32_t kSVGAObjectTableEmpty = 0xFFFFFFFF;  // ids that no object can have
inline constexpr uint32_t kSVGAObjectTableRemoved = 0xFFFFFFFE;

template <typename T>
struct SVGAObjectTable {
    uint32_t capacity = 0;
    uint32_t used = 0;  // slots that aren't empty: objects, and marks of removed ones
    uint32_t tag = 0;
    SVGAObjectTableAccountFn account = nullptr;
    uint64_t objectBytes = 0;
    std::vector<uint32_t> ids;  // by slot, apart from the objects, for a quick search
    std::vector<std::unique_ptr<T>> objects;
};

struct SVGAObjectTableIter {
    uint32_t slot;
};

namespace svgaObjectTable {

template <typename T>
void Report(const SVGAObjectTable<T>& table) {
    const uint64_t slotBytes = sizeof(uint32_t) + sizeof(std::unique_ptr<T>);
    const uint64_t bytes = table.capacity * slotBytes + table.objectBytes;
    if (table.account)
        table.account(table.tag, static_cast<uint32_t>((bytes + kPageSize - 1) >> kPageShift));
}

inline constexpr uint32_t kNoSlot = 0xFFFFFFFF;

template <typename T>
uint32_t Find(const SVGAObjectTable<T>& table, uint32_t id, uint32_t start) {
    if (id >= kSVGAObjectTableRemoved)
        return kNoSlot;
    const uint32_t mask = table.capacity - 1;
    for (uint32_t i = 0; i < table.capacity; i++) {
        const uint32_t slot = (start + i) & mask;
        if (table.ids[slot] == id)
            return slot;
        if (table.ids[slot] == kSVGAObjectTableEmpty)
            return kNoSlot;
    }
    return kNoSlot;
}

}  // namespace svgaObjectTable

// An empty table. `capacity` is a power of two; `account` may be null.
template <typename T>
void SVGAObjectTable_Init(SVGAObjectTable<T>* table, uint32_t capacity,
                          SVGAObjectTableAccountFn account = nullptr, uint32_t tag = 0) {
    VERIFY(std::has_single_bit(capacity));
    *table = {};
    table->capacity = capacity;
    table->tag = tag;
    table->account = account;
    table->ids.assign(capacity, kSVGAObjectTableEmpty);
    table->objects.resize(capacity);
    svgaObjectTable::Report(*table);
}

// Frees the objects and the slots. The table can be initialised again.
template <typename T>
void SVGAObjectTable_Destroy(SVGAObjectTable<T>* table) {
    const SVGAObjectTableAccountFn account = table->account;
    const uint32_t tag = table->tag;
    *table = {};
    if (account)
        account(tag, 0);
}

// Frees the objects and empties every slot.
template <typename T>
void SVGAObjectTable_Clear(SVGAObjectTable<T>* table) {
    SVGAObjectTable_Init(table, table->capacity, table->account, table->tag);
}

// Null if there is none. `start` may be any number: the capacity is taken off.
template <typename T>
T* SVGAObjectTable_Lookup(const SVGAObjectTable<T>& table, uint32_t id, uint32_t start) {
    const uint32_t slot = svgaObjectTable::Find(table, id, start);
    return slot == svgaObjectTable::kNoSlot ? nullptr : table.objects[slot].get();
}

// Gives the table an object, in place of the id's old one, and returns it. Null, and the object is
// gone, if the id is one of the two that no object can have or if every slot has an object: guests
// may define more than there is room for.
template <typename T>
T* SVGAObjectTable_Put(SVGAObjectTable<T>* table, uint32_t id, uint32_t start,
                       std::unique_ptr<T> object) {
    if (id >= kSVGAObjectTableRemoved)
        return nullptr;
    uint32_t slot = svgaObjectTable::Find(*table, id, start);
    if (slot != svgaObjectTable::kNoSlot) {
        table->objects[slot] = std::move(object);
        return table->objects[slot].get();
    }
    const uint32_t mask = table->capacity - 1;
    for (uint32_t i = 0; i < table->capacity; i++) {
        slot = (start + i) & mask;
        if (table->ids[slot] < kSVGAObjectTableRemoved)
            continue;
        if (table->ids[slot] == kSVGAObjectTableEmpty)
            table->used++;
        table->ids[slot] = id;
        table->objects[slot] = std::move(object);
        table->objectBytes += sizeof(T);
        svgaObjectTable::Report(*table);
        return table->objects[slot].get();
    }
    return nullptr;
}

// The same with a new object, whose fields have their initial values.
template <typename T>
T* SVGAObjectTable_Create(SVGAObjectTable<T>* table, uint32_t id, uint32_t start) {
    return SVGAObjectTable_Put(table, id, start, std::make_unique<T>());
}

// Takes the object out. Null if there is none.
template <typename T>
std::unique_ptr<T> SVGAObjectTable_Remove(SVGAObjectTable<T>* table, uint32_t id, uint32_t start) {
    const uint32_t slot = svgaObjectTable::Find(*table, id, start);
    if (slot == svgaObjectTable::kNoSlot)
        return nullptr;
    std::unique_ptr<T> object = std::move(table->objects[slot]);
    table->ids[slot] = kSVGAObjectTableRemoved;
    table->objectBytes -= sizeof(T);
    svgaObjectTable::Report(*table);
    return object;
}

// The same, and frees it.
template <typename T>
void SVGAObjectTable_Delete(SVGAObjectTable<T>* table, uint32_t id, uint32_t start) {
    SVGAObjectTable_Remove(table, id, start);
}

// Puts all objects where a search from start(id) finds them soonest. No marks are left.
template <typename T, typename StartFn>
void SVGAObjectTable_Rehash(SVGAObjectTable<T>* table, StartFn start) {
    std::vector<uint32_t> ids(table->capacity, kSVGAObjectTableEmpty);
    std::vector<std::unique_ptr<T>> objects(table->capacity);
    const uint32_t mask = table->capacity - 1;
    table->used = 0;
    for (uint32_t from = 0; from < table->capacity; from++) {
        if (table->ids[from] >= kSVGAObjectTableRemoved)
            continue;
        uint32_t to = start(table->ids[from]) & mask;
        while (ids[to] != kSVGAObjectTableEmpty)
            to = (to + 1) & mask;
        ids[to] = table->ids[from];
        objects[to] = std::move(table->objects[from]);
        table->used++;
    }
    table->ids = std::move(ids);
    table->objects = std::move(objects);
}

// A walk over all objects, in the order of their slots. The object just returned may be removed
// during the walk, and so may others; whether an object that is put meanwhile is visited is
// open. A rehash ends the walk's validity.
template <typename T>
SVGAObjectTableIter SVGAObjectTable_IterFirst(const SVGAObjectTable<T>&) {
    return {0};
}

// The next object; null at the end.
template <typename T>
T* SVGAObjectTable_IterNext(const SVGAObjectTable<T>& table, SVGAObjectTableIter* iter) {
    while (iter->slot < table.capacity) {
        const uint32_t slot = iter->slot++;
        if (table.ids[slot] < kSVGAObjectTableRemoved)
            return table.objects[slot].get();
    }
    return nullptr;
}
