// Heap memory that is always there.
#include "lib/misc/allocate.h"

#include <cstring>

#include "lib/panic/panic.h"

namespace {

// Where a request was made; without a file the message doesn't name the place.
struct Site {
    int32_t bugNumber = -1;
    const char* file = nullptr;
    int line = 0;
};

[[noreturn, gnu::cold]] void Fail(const Site& site) {
    if (!site.file) {
        Panic("Unrecoverable memory allocation failure\n");
    }
    if (site.bugNumber == -1) {
        Panic("Unrecoverable memory allocation failure at %s:%d\n", site.file, site.line);
    }
    Panic("Unrecoverable memory allocation failure at %s:%d.  Bug number: %d\n", site.file,
          site.line, site.bugNumber);
}

void* Malloc(size_t size, const Site& site) {
    void* block = malloc(size);
    if (!block && size != 0) [[unlikely]] {
        Fail(site);
    }
    return block;
}

void* Realloc(void* block, size_t size, const Site& site) {
    void* moved = realloc(block, size);
    if (!moved && size != 0) [[unlikely]] {
        Fail(site);
    }
    return moved;
}

void* Calloc(size_t count, size_t size, const Site& site) {
    void* block = calloc(count, size);
    if (!block && count != 0 && size != 0) [[unlikely]] {
        Fail(site);
    }
    return block;
}

char* Copy(const char* string, size_t length, const Site& site) {
    if (length == SIZE_MAX) [[unlikely]] {
        Fail(site);
    }
    auto* copy = static_cast<char*>(Malloc(length + 1, site));
    memcpy(copy, string, length);
    copy[length] = '\0';
    return copy;
}

char* Strdup(const char* string, const Site& site) {
    return string ? Copy(string, strlen(string), site) : nullptr;
}

char* Strndup(const char* string, size_t maxLength, const Site& site) {
    return string ? Copy(string, strnlen(string, maxLength), site) : nullptr;
}

}  // namespace

void* Util_MallocOrPanic(size_t size) { return Malloc(size, {}); }
void* Util_ReallocOrPanic(void* block, size_t size) { return Realloc(block, size, {}); }
void* Util_CallocOrPanic(size_t count, size_t size) { return Calloc(count, size, {}); }
char* Util_StrdupOrPanic(const char* string) { return Strdup(string, {}); }
char* Util_StrndupOrPanic(const char* string, size_t maxLength) {
    return Strndup(string, maxLength, {});
}

void* Util_MallocOrPanicAt(size_t size, int32_t bugNumber, const char* file, int line) {
    return Malloc(size, {bugNumber, file, line});
}

void* Util_ReallocOrPanicAt(void* block, size_t size, int32_t bugNumber, const char* file,
                            int line) {
    return Realloc(block, size, {bugNumber, file, line});
}

void* Util_CallocOrPanicAt(size_t count, size_t size, int32_t bugNumber, const char* file,
                           int line) {
    return Calloc(count, size, {bugNumber, file, line});
}

char* Util_StrdupOrPanicAt(const char* string, int32_t bugNumber, const char* file, int line) {
    return Strdup(string, {bugNumber, file, line});
}

char* Util_StrndupOrPanicAt(const char* string, size_t maxLength, int32_t bugNumber,
                            const char* file, int line) {
    return Strndup(string, maxLength, {bugNumber, file, line});
}
