// The live options, the buffer of zeros, and what the open flags mean to the layers below.
#include "lib/disklib/diskLibOptions.h"

#include <sys/mman.h>

#include <cerrno>

#include "lib/disklib/openFlags.h"
#include "lib/misc/err.h"
#include "lib/objlib/objLibParams.h"
#include "lib/panic/panic.h"

DiskLibMiscOptions diskLibMiscOptions;

void DiskLibAccountMemory(int64_t bytes) {
    if (diskLibMiscOptions.memoryHook != nullptr) {
        diskLibMiscOptions.memoryHook(bytes);
    }
}

// It stays for the life of the process: pages that are only read take no memory.
void* DiskLibZeroBuffer() {
    static void* const zeros = [] {
        void* mapping =
            mmap(nullptr, DISKLIB_ZERO_BUFFER_SIZE, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (mapping == MAP_FAILED) {
            Panic("DISKLIB-LIB   : Failed to allocate zero buffer: %s\n", Err_ErrnoToString(errno));
        }
        return mapping;
    }();
    return zeros;
}

uint32_t DiskLib_ObjOpenFlags(uint32_t openFlags) {
    const auto flagIf = [](bool condition, uint32_t flag) { return condition ? flag : 0; };
    return flagIf(!(openFlags & OPEN_RDONLY), FIO_WRITE) |
           flagIf(openFlags & OPEN_OBJLIB_FLAG4, FIO_SYNC) |
           flagIf(openFlags & OPEN_DIRECT, FIO_DIRECT) |
           flagIf((openFlags & OPEN_LOCK) && diskLibMiscOptions.locking, FIO_LOCKFILE) |
           flagIf(openFlags & OPEN_NOIO, ObjLibOpenNoIO) |
           flagIf(openFlags & OPEN_SESSION_LOCK, OBJ_OPEN_SESSION_LOCK);
}

uint32_t DiskLib_OpenRetries(uint32_t openFlags) {
    return openFlags & (OPEN_NO_RETRY | OPEN_CHECK_DESCRIPTOR) ? 0 : diskLibMiscOptions.openRetries;
}
