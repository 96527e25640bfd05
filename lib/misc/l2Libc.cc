// The heap and string functions of the monitor's linker, which can be diverted to a private arena.
//
// Blocks lie back to back from the arena's start:
//
// | offset | size | meaning                                                   |
// |--------|------|-----------------------------------------------------------|
// | 0      | 4    | bit 0: in use; bits 1 to 31: size of the payload in bytes |
// | 4      |      | payload; a free block's begins with the next free block   |
//
// Blocks refer to each other by their offset in the arena; the arena's size ends the list of free
// blocks, which is in the order of addresses.
#include "lib/misc/l2Libc.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "lib/misc/allocate.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

namespace {

constexpr uint32_t kHeader = 4;
constexpr uint32_t kSmallestPayload = 4;
constexpr uint32_t kListHead = UINT32_MAX;  // in place of the free block before the first one

struct Arena {
    char* base;
    uint32_t size;
    uint32_t firstFree;
    bool enabled;
    bool inUse;
} arena;

bool IsDiverted() { return arena.enabled && arena.inUse; }

bool IsInArena(const void* block) {
    auto address = reinterpret_cast<uintptr_t>(block);
    auto base = reinterpret_cast<uintptr_t>(arena.base);
    return address >= base && address - base < arena.size;
}

uint32_t Read(uint32_t offset) {
    uint32_t value;
    memcpy(&value, arena.base + offset, sizeof value);
    return value;
}
void Write(uint32_t offset, uint32_t value) { memcpy(arena.base + offset, &value, sizeof value); }

bool IsUsed(uint32_t block) { return (Read(block) & 1) != 0; }
uint32_t Payload(uint32_t block) { return Read(block) >> 1; }
uint32_t End(uint32_t block) { return block + kHeader + Payload(block); }
void SetHeader(uint32_t block, uint32_t payload, bool used) { Write(block, payload << 1 | used); }

uint32_t Next(uint32_t freeBlock) {
    return freeBlock == kListHead ? arena.firstFree : Read(freeBlock + kHeader);
}
void SetNext(uint32_t freeBlock, uint32_t next) {
    if (freeBlock == kListHead) {
        arena.firstFree = next;
    } else {
        Write(freeBlock + kHeader, next);
    }
}

// The last free block before the given place.
uint32_t FreeBefore(uint32_t offset) {
    uint32_t previous = kListHead;
    while (Next(previous) < offset) {
        previous = Next(previous);
    }
    return previous;
}

// Puts a block of `size` bytes into room for `payload`, which lies between two free blocks. What is
// left becomes a free block, if it is large enough for one.
void* Place(uint32_t block, uint32_t payload, uint32_t size, uint32_t previousFree,
            uint32_t nextFree) {
    if (payload - size >= kHeader + kSmallestPayload) {
        uint32_t rest = block + kHeader + size;
        SetHeader(rest, payload - size - kHeader, false);
        SetNext(rest, nextFree);
        nextFree = rest;
        payload = size;
    }
    SetNext(previousFree, nextFree);
    SetHeader(block, payload, true);
    return arena.base + block + kHeader;
}

void* l2_Malloc(size_t size) {
    if (size == 0) {
        return nullptr;
    }
    size = std::max<size_t>(size, kSmallestPayload);
    uint32_t previous = kListHead;
    uint32_t block = Next(previous);
    while (block < arena.size && Payload(block) < size) {
        previous = block;
        block = Next(block);
    }
    if (block >= arena.size) {
        Panic("%s(%zu) failed: not enough free space.\n", __func__, size);
    }
    return Place(block, Payload(block), static_cast<uint32_t>(size), previous, Next(block));
}

uint32_t BlockOf(const void* memory) {
    auto block = static_cast<uint32_t>(static_cast<const char*>(memory) - arena.base) - kHeader;
    VERIFY(IsUsed(block));
    return block;
}

// Makes one free block of two that touch.
void Merge(uint32_t block, uint32_t next) {
    if (block != kListHead && next < arena.size && End(block) == next) {
        SetHeader(block, End(next) - block - kHeader, false);
        SetNext(block, Next(next));
    }
}

void l2_Free(void* memory) {
    uint32_t block = BlockOf(memory);
    uint32_t previous = FreeBefore(block);
    uint32_t next = Next(previous);
    SetHeader(block, Payload(block), false);
    SetNext(block, next);
    SetNext(previous, block);
    Merge(block, next);
    Merge(previous, block);
}

void* l2_Realloc(void* memory, size_t size) {
    if (size == 0) {
        l2_Free(memory);
        return nullptr;
    }
    uint32_t block = BlockOf(memory);
    if (Payload(block) >= size) {
        return memory;
    }
    uint32_t after = End(block);
    if (after < arena.size && !IsUsed(after) && End(after) - block - kHeader >= size) {
        return Place(block, End(after) - block - kHeader, static_cast<uint32_t>(size),
                     FreeBefore(after), Next(after));
    }
    void* moved = l2_Malloc(size);
    memcpy(moved, memory, Payload(block));
    l2_Free(memory);
    return moved;
}

char* l2_Strcpy(char* buffer, const char* string, size_t size) {
    size_t needed = strlen(string) + 1;
    if (needed > size) {
        Panic("%s: unsafe length %zd > %zd\n", __func__, needed, size);
    }
    return static_cast<char*>(memcpy(buffer, string, needed));
}

}  // namespace

void L2Libc_InitArena(void* block, size_t size) {
    VERIFY(size >= kHeader + kSmallestPayload && size <= INT32_MAX);
    arena.base = static_cast<char*>(block);
    arena.size = static_cast<uint32_t>(size);
    arena.firstFree = 0;
    SetHeader(0, arena.size - kHeader, false);
    SetNext(0, arena.size);
}

void L2Libc_ExitArena() {
    arena.base = nullptr;
    arena.size = arena.firstFree = 0;
}

void L2Libc_SetEnabled(bool enabled) { arena.enabled = enabled; }
void L2Libc_BeginUse() { arena.inUse = true; }
void L2Libc_EndUse() { arena.inUse = false; }

void* L2Libc_Malloc(size_t size) {
    return IsDiverted() ? l2_Malloc(size) : Util_MallocOrPanic(size);
}

void* L2Libc_Calloc(size_t count, size_t size) {
    if (!IsDiverted()) {
        return Util_CallocOrPanic(count, size);
    }
    size_t bytes;
    if (__builtin_mul_overflow(count, size, &bytes)) {
        bytes = SIZE_MAX;  // which no arena has
    }
    void* memory = l2_Malloc(bytes);
    return memory ? memset(memory, 0, bytes) : nullptr;
}

void* L2Libc_Realloc(void* block, size_t size) {
    if (!block) {
        return L2Libc_Malloc(size);
    }
    return IsInArena(block) ? l2_Realloc(block, size) : Util_ReallocOrPanic(block, size);
}

void L2Libc_Free(void* block) {
    if (IsInArena(block)) {
        l2_Free(block);
    } else {
        free(block);
    }
}

char* L2Libc_Strdup(const char* string) {
    if (!string) {
        return nullptr;
    }
    size_t size = strlen(string) + 1;
    return static_cast<char*>(memcpy(L2Libc_Malloc(size), string, size));
}

int L2Libc_Strcmp(const char* a, const char* b) { return strcmp(a, b); }

int L2Libc_Strncmp(const char* a, const char* b, size_t length) { return strncmp(a, b, length); }

char* L2Libc_Strcpy(char* buffer, const char* string, size_t size) {
    return IsDiverted() ? l2_Strcpy(buffer, string, size) : Str_Strcpy(buffer, string, size);
}

void* L2Libc_Bsearch(const void* key, const void* array, size_t count, size_t elementSize,
                     int (*compare)(const void* key, const void* element)) {
    return bsearch(key, array, count, elementSize, compare);
}
