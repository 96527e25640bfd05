// The record behind a DiskLibHandle. Inside the library only.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "lib/disklib/diskChain.h"
#include "lib/disklib/diskLib.h"
#include "lib/disklib/tracking/changeTracker.h"
#include "lib/disklib/tracking/digestFile.h"

struct DiskLibHandle {
    DiskLink* Top() const { return chain->Top(); }

    std::unique_ptr<DiskChain> chain;
    uint32_t flags = 0;                      // DiskLibOpenFlags, with those that they imply
    std::unique_ptr<ChangeTracker> tracker;  // under the chain's lock; may be null
    uint32_t numIOs = 0;                     // under the chain's lock
    std::unique_ptr<DigestLibFile> digest;   // may be null
};

bool DiskLibIsInitialized();

// What every call on a handle begins with.
[[nodiscard]] inline DiskLibError DiskLibCheckHandle(const DiskLibHandle* handle) {
    return !DiskLibIsInitialized() ? DISKLIB_NOINIT
           : handle == nullptr     ? DISKLIB_INVAL
                                   : DISKLIB_SUCCESS;
}

// The same with `count` links from `offset` on; a count of 0 reaches to the bottom.
[[nodiscard]] DiskLibError DiskLibGetRange(DiskLibHandle* handle, uint32_t offset, uint32_t count,
                                           DiskLinkRange* range);
// The sum of their extents' figures.
[[nodiscard]] DiskLibError DiskLibGetLinkSizes(DiskLinkRange links, DiskExtentSizeInfo* sizes);

// Passes a failure on to the caller.
#define DISKLIB_TRY(call)                     \
    do {                                      \
        const DiskLibError tryError = (call); \
        if (DiskLib_Failed(tryError)) {       \
            return tryError;                  \
        }                                     \
    } while (false)

// DiskLib_Open for the library's own jobs, which have to close on every road.
[[nodiscard]] DiskLibError DiskLibOpenInt(const std::string& path, uint32_t flags,
                                          const KeySafeUserRing* ring,
                                          std::unique_ptr<DiskLibHandle>* handle);
// Ends such a job: a failure to close counts unless the job has failed itself.
[[nodiscard]] DiskLibError DiskLibCloseAfter(std::unique_ptr<DiskLibHandle> handle,
                                             DiskLibError result);
