// Sector requests on an open disk: issuing, completing, counting and tracing them.
#include <vector>

#include "lib/disklib/diskHandle.h"
#include "lib/log/guestLog.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/string/str.h"

namespace {

// Carries sector requests from callers to the disk chain and their outcome back. The public calls
// meet in Submit, which checks and numbers the request, and Start, which sets up a byte counter
// and routes the vector into the chain. When the counter is finished, BlockingDone or
// DiskLibRWvDone takes the chain's lock and lets Account do the bookkeeping, then wakes the waiter
// or defers the caller's completion. With a completion the calls return DISKLIB_ASYNC; without one
// they wait and return the result itself.
constexpr uint32_t kRequestsPerLogLine = 50000;

// Each level adds to those before it.
enum TraceLevel : int32_t {
    kTraceRequests = 1,
    kTraceEntries = 2,
    kTraceChecksum = 3,
    kTraceSectorChecksums = 4,
    kTraceBytes = 5,
};

std::atomic<uint32_t> lastRequestId;

// Lives on the heap when there is a completion, else on the waiting thread's stack. Range and
// direction are copied because the caller's vector may be gone by the time of the completion: the
// one in SubmitBuffer ends with that call.
struct Request {
    DiskLibHandle* handle;
    uint32_t id;
    bool read;
    uint64_t startSector;
    uint64_t numSectors;
    // Null for a blocking request, whose clientData is then the slot that its thread waits on.
    DiskLibDoneFn done;
    void* clientData;
    std::unique_ptr<IOVector> traced;  // a copy of the vector, only while tracing is on
    DiskLibIOCounter counter;
};

void DumpSector(const uint8_t* sector) {
    constexpr size_t kBytesPerLine = 16;
    // The sector size has to be a multiple of the line's length, or the last line would read past
    // the sector.
    for (const uint8_t* line = sector; line < sector + DISKLIB_SECTOR_SIZE; line += kBytesPerLine) {
        std::string digits;
        std::string text;
        for (const uint8_t byte : std::span(line, kBytesPerLine)) {
            digits += Str_AsprintfOrPanic("%02x ", byte);
            text += byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.';
        }
        Log("DISKLIB-LIB   : %s%s\n", digits.c_str(), text.c_str());
    }
}

// Runs at completion, because a read's buffers have no data to sum before that. The level is read
// afresh here, so a change since the start of the request alters how much is logged.
void DiskLibRWvTrace(const IOVector& vector) {
    const int32_t level = diskLibMiscOptions.traceLevel;
    const char* direction = vector.read ? "read " : "write";
    const std::span<const iovec> entries(vector.entries, vector.numEntries);
    Log("DISKLIB-LIB   : TRACE: %s s: %lu    n: %lu : %d\n", direction, vector.startSector,
        vector.numSectors, vector.numEntries);
    for (uint32_t i = 0; level >= kTraceEntries && i < vector.numEntries; i++) {
        Log("DISKLIB-LIB   : TRACE: [%d]: %p:%zu\n", i, entries[i].iov_base, entries[i].iov_len);
    }
    if (level < kTraceChecksum) {
        return;
    }
    // Gathers the entries into one buffer, since a sector may be spread over several of them. This
    // copies the whole request and is reached only from kTraceChecksum upwards.
    std::vector<uint8_t> data(vector.numBytes);
    IOV_GatherToBuffer(entries, data.data(), data.size());
    Log("DISKLIB-LIB   : CHECKSUM: %s s: %lu    n: %lu : %#08x\n", direction, vector.startSector,
        vector.numSectors, Util_XorChecksum(data.data(), data.size()));
    for (uint64_t i = 0; level >= kTraceSectorChecksums && i < vector.numSectors; i++) {
        const uint8_t* sector = &data[i * DISKLIB_SECTOR_SIZE];
        Log("DISKLIB-LIB   : CHECKSUM:  sector: %lu     :     %#08x\n", vector.startSector + i,
            Util_XorChecksum(sector, DISKLIB_SECTOR_SIZE));
        if (level >= kTraceBytes) {
            DumpSector(sector);
        }
    }
}

// With the chain's lock held.
void Account(const Request& request, DiskLibError result) {
    DiskLibHandle* handle = request.handle;
    // A write that has failed may have changed its sectors all the same.
    if (!request.read && handle->tracker != nullptr && result != DISKLIB_RDONLY &&
        result != DISKLIB_OUTOFRANGE) {
        // RDONLY and OUTOFRANGE are the two failures taken to mean that nothing was written. After
        // any other result the whole range is marked, even if only a part of it was reached.
        ChangeTracker_RecordWrite(handle->tracker.get(), request.startSector, request.numSectors);
    }
    if (request.traced != nullptr) {
        DiskLibRWvTrace(*request.traced);
    }
    if (DiskLib_Failed(result)) {
        GUEST_LOG("DISKLIB-LIB   : RWv failed ioId: #%d (%d) (%d) %s.\n", request.id, result,
                  DiskLib_ErrorCode(result), "");
    }
    // Counts completions, failed ones too, so a line appears at 50000, 100000 and so on. The
    // chain's lock guards the counter.
    if (++handle->numIOs % kRequestsPerLogLine == 0) {
        Log("DISKLIB-LIB   : numIOs = %d numMergedIOs = %d numSplitIOs = %d\n", handle->numIOs, 0,
            0);
    }
}

// The request lives on the stack of the thread that waits for it.
void BlockingDone(void* clientData, DiskLibError result) {
    const auto* request = static_cast<const Request*>(clientData);
    const DiskChainLockScope scope(&request->handle->chain->lock);
    Account(*request, result);
    // This must stay the last use of the request. Once the slot is filled, Submit may return on
    // the other thread, and the request goes with its stack frame.
    DiskLibAsyncDone(request->clientData, result);
}

void DiskLibRWvDone(void* clientData, DiskLibError result) {
    // Takes back the ownership that Submit gave up with its `new`. Being declared before the
    // lock's scope, the request is freed after the lock is released.
    const std::unique_ptr<Request> request(static_cast<Request*>(clientData));
    DiskChainLock* lock = &request->handle->chain->lock;
    const DiskChainLockScope scope(lock);
    Account(*request, result);
    // The lock is held here, so the caller's completion is handed to it instead of being called
    // directly. It gets plain copies, as the request doesn't outlive this function.
    lock->Defer(request->done, request->clientData, result);
}

// A counter would wait for ever for bytes that the entries don't have.
bool DiskLibIOVIsValid(const IOVector& vector) {
    uint64_t bytes = 0;
    // Dividing the bytes, rather than multiplying the sectors, can't overflow for a huge sector
    // count.
    bool valid = vector.numBytes % DISKLIB_SECTOR_SIZE == 0 &&
                 vector.numBytes / DISKLIB_SECTOR_SIZE == vector.numSectors;
    for (const iovec& entry : std::span(vector.entries, vector.numEntries)) {
        valid &= entry.iov_base != nullptr;
        bytes += entry.iov_len;
    }
    // Entries with more bytes than the request are accepted; fewer are not.
    if (!valid || bytes < vector.numBytes) {
        Log("DISKLIB-LIB   : iov not valid:\n");
        IOV_Log(&vector);
        return false;
    }
    return true;
}

// For requests that end before they reach the chain. The completion then runs on the caller's own
// thread before the submitting call returns, so callers must be ready for it by then.
DiskLibError Answer(DiskLibError result, DiskLibDoneFn done, void* clientData) {
    if (done == nullptr) {
        return result;
    }
    done(clientData, result);
    return DISKLIB_ASYNC;
}

void Start(Request* request, const IOVector& vector, uint32_t routeFlags, DiskLibDoneFn finish) {
    const int32_t level = diskLibMiscOptions.traceLevel;
    // Levels outside this range trace nothing. The vector is duplicated because its owner may drop
    // it before Account logs it.
    if (level >= kTraceRequests && level <= kTraceBytes) {
        request->traced = IOV_Duplicate(&vector);
    }
    // A write that fills a grain from a parent which isn't there would hide the parent's data.
    if (!vector.read && !(request->handle->flags & OPEN_NO_CID_UPDATE)) {
        // OPEN_NO_CID_UPDATE lifts both rules together: the link keeps its content ids, and a
        // missing parent is no longer a reason to refuse.
        routeFlags |= ROUTE_RENEW_CID | ROUTE_NEEDS_PARENT;
    }
    DiskLibIOCounter_Init(&request->counter, vector.numBytes, finish, request);
    // The counter has to be ready before this call, as pieces may finish during it. Nothing may
    // touch the request afterwards, for it may be gone already.
    DiskChainRWv(request->handle->Top(), vector, &request->counter, routeFlags);
}

DiskLibError Submit(DiskLibHandle* handle, const IOVector* vector, uint32_t routeFlags,
                    DiskLibDoneFn done, void* clientData) {
    if (!DiskLibIsInitialized()) {
        return Answer(DISKLIB_NOINIT, done, clientData);
    }
    // Comes before the handle is looked at, so an empty request succeeds even with a null handle.
    if (vector->numSectors == 0) {
        return Answer(DISKLIB_SUCCESS, done, clientData);
    }
    if (handle == nullptr || !DiskLibIOVIsValid(*vector)) {
        return Answer(DISKLIB_INVAL, done, clientData);
    }
    // The numbers are shared by all handles and start from 1. They need only differ from each
    // other, so relaxed order is enough.
    const uint32_t id = lastRequestId.fetch_add(1, std::memory_order_relaxed) + 1;
    if (done != nullptr) {
        Start(new Request{handle, id, vector->read, vector->startSector, vector->numSectors, done,
                          clientData},
              *vector, routeFlags, DiskLibRWvDone);
        return DISKLIB_ASYNC;
    }
    // The slot and the request must both stay in this frame until DiskChainWait returns, because
    // the completion on another thread writes to one and reads the other.
    DiskLibResultSlot slot;
    Request request = {handle,  id,   vector->read, vector->startSector, vector->numSectors,
                       nullptr, &slot};
    Start(&request, *vector, routeFlags, BlockingDone);
    return DiskChainWait(handle->chain.get(), slot);
}

DiskLibError SubmitBuffer(DiskLibHandle* handle, uint64_t startSector, uint64_t numSectors,
                          void* buffer, bool read, DiskLibDoneFn done, void* clientData) {
    // Unlike the test for an empty request in Submit, this comes first: a null buffer is INVAL
    // even for zero sectors.
    if (buffer == nullptr) {
        return Answer(DISKLIB_INVAL, done, clientData);
    }
    IOVector vector;
    iovec entry;
    IOV_InitSingleEntry(&vector, &entry, startSector, numSectors, DISKLIB_SECTOR_SIZE, buffer,
                        read);
    return Submit(handle, &vector, 0, done, clientData);
}

}  // namespace

DiskLibError DiskLib_RWv(DiskLibHandle* handle, const IOVector* vector, DiskLibDoneFn done,
                         void* clientData) {
    return Submit(handle, vector, 0, done, clientData);
}

DiskLibError DiskLib_RWvUnchecked(DiskLibHandle* handle, const IOVector* vector, DiskLibDoneFn done,
                                  void* clientData) {
    return Submit(handle, vector, ROUTE_UNCHECKED, done, clientData);
}

DiskLibError DiskLib_Read(DiskLibHandle* handle, uint64_t startSector, uint64_t numSectors,
                          void* buffer, DiskLibDoneFn done, void* clientData) {
    return SubmitBuffer(handle, startSector, numSectors, buffer, true, done, clientData);
}

DiskLibError DiskLib_Write(DiskLibHandle* handle, uint64_t startSector, uint64_t numSectors,
                           const void* buffer, DiskLibDoneFn done, void* clientData) {
    // The vector has one pointer type for both directions; with `read` false the buffer is only a
    // source.
    return SubmitBuffer(handle, startSector, numSectors, const_cast<void*>(buffer), false, done,
                        clientData);
}

DiskLibError DiskLib_PollIO(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    // Comes before the lock is taken: the completions that this waits for need that lock
    // themselves.
    DiskChainPoll(handle->chain.get());
    const DiskChainLockScope scope(&handle->chain->lock);
    if (handle->tracker != nullptr) {
        // The outcome is dropped on purpose, so a failed periodic flush doesn't make the poll
        // fail.
        static_cast<void>(
            ChangeTracker_Flush(handle->tracker.get(), ChangeTrackerFlushing::Periodic));
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_Sync(DiskLibHandle* handle) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    const DiskLibError error = DiskChainSync(handle->chain.get());
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-LIB   : Failed to flush disk: %s(%d).\n", DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLib_SetIOMode(DiskLibHandle* handle, DiskLibIOMode mode) {
    DISKLIB_TRY(DiskLibCheckHandle(handle));
    // DISKLIB_IO_SYNC is the highest mode that is accepted.
    return mode > DISKLIB_IO_SYNC ? DISKLIB_INVAL : DiskChainSetIOMode(handle->chain.get(), mode);
}
