// Transfers of memory lists and at given offsets.
//
// The list goes to the host as it is. Two kinds of requests are moved through one buffer instead,
// in steps of at most 1 MiB: many small entries at the file's position, for which a copy is cheaper
// than the host's work on the list, and lists that the host refuses, as it does for direct I/O with
// unaligned memory.
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <memory>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/file/fileIO.h"
#include "lib/file/fileInt.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/allocate.h"
#include "lib/misc/containers/ioVector.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"

namespace {

// Moves lists of memory to and from files, at the file's position or at a given offset. The
// transfer functions end in MoveVector, which cuts the list to the requested size and picks a way:
// MoveThroughBuffer for many small entries at the position, otherwise MoveEntries, which itself
// falls back to MoveThroughBuffer when the host refuses a list. Aligned buffers come from a pool
// that the process shares under one lock. GetOptions creates that lock on first use; without it
// the pool lends nothing, and BounceBuffer allocates memory of its own.
constexpr size_t kBufferSize = 1 << 20;
constexpr size_t kMaxBuffers = 30;
// Buffers that idle longer than this second are freed only when another one is returned; no timer
// looks after them.
constexpr uint64_t kIdleNs = 1'000'000'000;
// HostOffset yields no negative number, so a caller's offset can't be mistaken for this.
constexpr int64_t kAtPosition = -1;  // in place of an offset

// ---- The pool of aligned buffers ----------------------------------------------------------------

struct PoolBuffer {
    void* memory;
    uint64_t freeTimeNs;  // when the buffer in this place was returned last
};

// The places form three ranges: [0, busy) is lent out, [busy, allocated) is ready to lend, and the
// rest has no memory. Pointers from `allocated` on may be stale and are not read. busy <=
// allocated <= kMaxBuffers holds whenever the lock is free.
struct AlignedPool {
    MXUserExclLock* lock;  // guards the rest; null before set-up and after exit
    std::array<PoolBuffer, kMaxBuffers> buffers;
    size_t busy;       // buffers lent out, which come first
    size_t allocated;  // buffers that exist
};
AlignedPool pool;

// Null tells the caller to do without the pool. Each caller passes a flag of its own, and the
// exchange lets only the first failure through, so each pool function logs this at most once.
MXUserExclLock* PoolLock(const char* function, std::atomic<bool>* logged) {
    MXUserExclLock* lock = __atomic_load_n(&pool.lock, __ATOMIC_ACQUIRE);
    if (lock == nullptr && !logged->exchange(true)) {
        Log("%s called without FileIOAligned_Pool lock\n", function);
    }
    return lock;
}

// ---- Settings -----------------------------------------------------------------------------------

struct Options {
    bool coalesce;
    bool aligned;
    uint32_t minEntries;    // coalesces lists that are longer
    uint32_t maxEntrySize;  // with entries that are smaller on average
    size_t maxCallEntries;  // that one system call takes

    static Options Read() {
        // A negative answer means that the host names no limit. INT_MAX then keeps the number of
        // entries within the int to which MoveOnce casts it.
        const long limit = sysconf(_SC_IOV_MAX);
        return {
            ConfigDB_GetBool(true, "filePosix.coalesce.enable"),
            ConfigDB_GetBool(false, "filePosix.coalesce.aligned"),
            static_cast<uint32_t>(ConfigDB_GetInt32(5, "filePosix.coalesce.count")),
            static_cast<uint32_t>(ConfigDB_GetInt32(16384, "filePosix.coalesce.size")),
            limit < 0 ? INT_MAX : static_cast<size_t>(limit),
        };
    }
};

const Options& GetOptions() {
    // The initializer runs once, even with several threads, so later changes of the settings have
    // no effect. It also creates the pool's lock, so the first transfer sets up the pool without
    // FileIO_OptionsInit.
    static const Options options = [] {
        MXUser_GetOrCreateExclLock(&pool.lock, "alignedPoolLock", 0xFF000000);
        return Options::Read();
    }();
    return options;
}

// ---- Transfers ----------------------------------------------------------------------------------

enum class Direction { Read, Write };

// A call that moved nothing and reported no error: for a read the file has ended, for a write
// there is no more room.
FileIOResult ResultAtZero(Direction direction) {
    return direction == Direction::Read ? FIO_EOF : FIO_DEVICE_FULL;
}

// One system call.
ssize_t MoveOnce(Direction direction, int fd, const iovec* entries, size_t count, int64_t offset) {
    const int number = static_cast<int>(count);
    // These calls advance the file's position by what they moved. Those below take the offset and
    // leave the position alone.
    if (offset == kAtPosition) {
        return direction == Direction::Read ? readv(fd, entries, number)
                                            : writev(fd, entries, number);
    }
    if (count == 1) {
        return direction == Direction::Read
                   ? pread(fd, entries->iov_base, entries->iov_len, offset)
                   : pwrite(fd, entries->iov_base, entries->iov_len, offset);
    }
    return direction == Direction::Read ? preadv(fd, entries, number, offset)
                                        : pwritev(fd, entries, number, offset);
}

// The buffer through which data takes its way. Null memory when there is none to be had.
class BounceBuffer {
  public:
    BounceBuffer(size_t size, bool aligned)
        : size_(std::min(size, kBufferSize)),
          pooled_(aligned ? FileIOAligned_PoolMalloc(size_) : nullptr) {
        if (pooled_ == nullptr) {
            // aligned_alloc takes whole multiples of the alignment. With pages of 4096 bytes, 5000
            // becomes 9095 / 4096 * 4096 = 8192.
            const size_t wholePages = (size_ + kPageSize - 1) / kPageSize * kPageSize;
            own_.reset(aligned ? aligned_alloc(kPageSize, wholePages) : malloc(size_));
        }
    }
    ~BounceBuffer() {
        // The pool doesn't know the buffer any more if FileIOAligned_PoolExit ran in the meantime.
        // It left lent buffers to their users, so the memory is freed here.
        if (pooled_ != nullptr && !FileIOAligned_PoolFree(pooled_)) {
            free(pooled_);
        }
    }
    BounceBuffer(const BounceBuffer&) = delete;
    BounceBuffer& operator=(const BounceBuffer&) = delete;

    void* Memory() const { return pooled_ != nullptr ? pooled_ : own_.get(); }
    size_t Size() const { return size_; }

  private:
    // Stays before pooled_, whose initializer reads it: members are initialized in the order of
    // their declaration.
    const size_t size_;
    void* const pooled_;
    HeapPtr<void> own_;
};

// Each step fills the buffer at most once, so 2.5 MiB take steps of 1, 1 and 0.5 MiB, and the
// first step that doesn't succeed ends the loop. The count is added to *moved, not stored, because
// MoveEntries may have moved bytes before it came here.
FileIOResult MoveThroughBuffer(Direction direction, int fd, std::span<const iovec> entries,
                               size_t size, int64_t offset, const BounceBuffer& buffer,
                               size_t* moved) {
    FileIOResult result = FIO_SUCCESS;
    size_t done = 0;
    while (done < size && result == FIO_SUCCESS) {
        const size_t length = std::min(size - done, buffer.Size());
        if (direction == Direction::Write) {
            IOV_CopyOutAt(entries, buffer.Memory(), length, done);
        }
        // `part` bytes of this step are done, so both the memory and the file offset skip them.
        // With offset 1000, done 1048576 and part 4096, the call goes to 1053672. At the file's
        // position the host has already moved on by itself.
        const auto move = [&](size_t part) {
            const iovec rest = {static_cast<char*>(buffer.Memory()) + part, length - part};
            const int64_t at = offset == kAtPosition ? kAtPosition : offset + int64_t(done + part);
            return MoveOnce(direction, fd, &rest, 1, at);
        };
        size_t step;
        result = FileTransferAll(move, length, ResultAtZero(direction), &step);
        // Also after a failure or at the end of the file: the bytes that did arrive are counted in
        // *moved and so must reach the caller's entries.
        if (direction == Direction::Read) {
            IOV_CopyInAt(buffer.Memory(), step, entries, done);
        }
        done += step;
    }
    *moved += done;
    return result;
}

// With the caller's memory. A short transfer may end inside an entry, whose rest then goes alone.
FileIOResult MoveEntries(Direction direction, const FileIODescriptor& file,
                         std::span<const iovec> entries, size_t size, int64_t offset,
                         size_t* moved) {
    const size_t maxCallEntries = GetOptions().maxCallEntries;
    size_t within = 0;  // bytes of the first entry that are done
    while (!entries.empty()) {
        // True for empty entries. They are dropped here because a call with nothing but empty
        // entries would return 0, which reads as the end of the file or a full device.
        if (within == entries[0].iov_len) {
            entries = entries.subspan(1);
            within = 0;
            continue;
        }
        const iovec rest = {static_cast<char*>(entries[0].iov_base) + within,
                            entries[0].iov_len - within};
        const size_t numEntries = within == 0 ? std::min(entries.size(), maxCallEntries) : 1;
        // *moved was set to 0 by MoveVector, so it is also the distance from the first offset.
        const int64_t at = offset == kAtPosition ? kAtPosition : offset + int64_t(*moved);
        const ssize_t count =
            MoveOnce(direction, file.fd.Get(), within == 0 ? &entries[0] : &rest, numEntries, at);
        if (count == 0) {
            return ResultAtZero(direction);
        }
        if (count < 0) {
            if (errno == EINTR) {
                continue;
            }
            // A direct read of 8192 bytes from a file of 5000 first yields 5000. The next call
            // would start at 5000, which is no block boundary, and the host answers EINVAL instead
            // of 0.
            if (errno == EINVAL && within > 0 && direction == Direction::Read) {
                return FIO_EOF;  // direct I/O: the file ended within a block
            }
            const bool refused = errno == EINVAL || errno == ENOMEM || errno == ENOSYS;
            if (!refused || entries.size() == 1) {
                return FileIO_ResultFromErrno(errno);
            }
            // The caller's list is const and its first entry may be partly done, so the copy
            // starts with what is left of it.
            std::vector<iovec> left(entries.begin(), entries.end());
            left[0] = rest;
            const bool aligned = GetOptions().aligned || (file.flags & FIO_DIRECT);
            const BounceBuffer buffer(size - *moved, aligned);
            if (buffer.Memory() == nullptr) {
                return FileIO_ResultFromErrno(errno);
            }
            return MoveThroughBuffer(direction, file.fd.Get(), left, size - *moved, at, buffer,
                                     moved);
        }
        *moved += static_cast<size_t>(count);
        // Finds the entry in which the transfer stopped. After 1200 bytes of entries with 1000,
        // 1500 and 500, the first is dropped and `within` is 200; the next call moves the other
        // 1300 bytes of the second alone.
        for (within += static_cast<size_t>(count); !entries.empty() && within >= entries[0].iov_len;
             entries = entries.subspan(1)) {
            within -= entries[0].iov_len;
        }
    }
    return FIO_SUCCESS;
}

// Larger sizes than INT32_MAX stop at the VERIFY. `moved` may be null; otherwise it holds the
// bytes that arrived, also when the transfer fails later on.
FileIOResult MoveVector(Direction direction, const FileIODescriptor& file,
                        std::span<const iovec> entries, size_t size, int64_t offset,
                        size_t* moved) {
    VERIFY(size <= INT32_MAX);
    size_t ignored;
    if (moved == nullptr) {
        moved = &ignored;
    }
    *moved = 0;
    // Entries that hold more than `size` are cut, in a copy.
    std::vector<iovec> cut;
    size_t left = size;
    size_t numEntries = 0;
    // Counts the entries that fit whole. For 7 bytes of {4, 4, 2} it stops with numEntries 1 and
    // left 3, and the list becomes {4, 3}.
    while (left > 0 && numEntries < entries.size() && entries[numEntries].iov_len <= left) {
        left -= entries[numEntries++].iov_len;
    }
    // An empty list fails even for 0 bytes, and so does a list with less room than `size`, before
    // anything has moved.
    if (entries.empty() || (left > 0 && numEntries == entries.size())) {
        errno = EINVAL;
        return FIO_ERROR;
    }
    if (left > 0) {
        cut.assign(entries.begin(), entries.begin() + static_cast<ptrdiff_t>(numEntries) + 1);
        cut.back().iov_len = left;
        // Only a view of `cut`, which therefore has to live until the transfer is done.
        entries = cut;
    } else {
        entries = entries.first(numEntries);
    }

    const Options& options = GetOptions();
    // By default six entries of 512 bytes take the buffer and five don't. Transfers at an offset
    // go to the host first whatever their entries are. Without memory for a buffer the list goes
    // there too.
    if (offset == kAtPosition && options.coalesce && entries.size() > 1 &&
        entries.size() > options.minEntries && size / entries.size() < options.maxEntrySize) {
        const BounceBuffer buffer(size, options.aligned || (file.flags & FIO_DIRECT));
        if (buffer.Memory() != nullptr) {
            return MoveThroughBuffer(direction, file.fd.Get(), entries, size, offset, buffer,
                                     moved);
        }
    }
    return MoveEntries(direction, file, entries, size, offset, moved);
}

// Offsets that the host can't express become its last one, where every transfer fails.
int64_t HostOffset(uint64_t offset) {
    // A plain cast would turn UINT64_MAX into -1, which is kAtPosition, and the data would land at
    // the file's position.
    return static_cast<int64_t>(std::min<uint64_t>(offset, INT64_MAX));
}

}  // namespace

FileIOResult FileIO_Readv(const FileIODescriptor& file, std::span<const iovec> entries, size_t size,
                          size_t* moved) {
    return MoveVector(Direction::Read, file, entries, size, kAtPosition, moved);
}

FileIOResult FileIO_Writev(const FileIODescriptor& file, std::span<const iovec> entries,
                           size_t size, size_t* moved) {
    return MoveVector(Direction::Write, file, entries, size, kAtPosition, moved);
}

FileIOResult FileIO_Preadv(const FileIODescriptor& file, std::span<const iovec> entries,
                           uint64_t offset, size_t size, size_t* moved) {
    return MoveVector(Direction::Read, file, entries, size, HostOffset(offset), moved);
}

FileIOResult FileIO_Pwritev(const FileIODescriptor& file, std::span<const iovec> entries,
                            uint64_t offset, size_t size, size_t* moved) {
    return MoveVector(Direction::Write, file, entries, size, HostOffset(offset), moved);
}

FileIOResult FileIO_Pread(const FileIODescriptor& file, void* buffer, size_t length,
                          uint64_t offset) {
    const iovec entry = {buffer, length};
    return FileIO_Preadv(file, {&entry, 1}, offset, length);
}

FileIOResult FileIO_Pwrite(const FileIODescriptor& file, const void* buffer, size_t length,
                           uint64_t offset) {
    // iovec has no const form. The memory is only read, as the direction is Write.
    const iovec entry = {const_cast<void*>(buffer), length};
    return FileIO_Pwritev(file, {&entry, 1}, offset, length);
}

void FileIO_OptionsInit() {
    GetOptions();
    // The initializer in GetOptions doesn't run a second time. After FileIOAligned_PoolExit has
    // cleared the lock, this line makes the pool usable again.
    MXUser_GetOrCreateExclLock(&pool.lock, "alignedPoolLock", 0xFF000000);
}

// Lends a whole buffer of 1 MiB however little is asked for. Null means no pool, too large a
// request, all 30 buffers lent, or no memory; callers need another way.
void* FileIOAligned_PoolMalloc(size_t size) {
    static std::atomic<bool> logged;
    MXUserExclLock* lock = PoolLock(__func__, &logged);
    if (lock == nullptr || size > kBufferSize) {
        return nullptr;
    }
    ExclLockScope scope(lock);
    if (pool.busy == pool.allocated) {
        void* memory =
            pool.allocated < kMaxBuffers ? aligned_alloc(kPageSize, kBufferSize) : nullptr;
        if (memory == nullptr) {
            return nullptr;
        }
        pool.buffers[pool.allocated++] = {memory, 0};
    }
    // The first free place holds the buffer that was returned last, whose memory is most likely
    // still in the processor's cache.
    return pool.buffers[pool.busy++].memory;
}

// False means that the pool hasn't lent this buffer, or no longer exists; the memory then stays
// with the caller.
bool FileIOAligned_PoolFree(void* buffer) {
    static std::atomic<bool> logged;
    MXUserExclLock* lock = PoolLock(__func__, &logged);
    if (lock == nullptr) {
        return false;
    }
    ExclLockScope scope(lock);
    const auto lent = pool.buffers.begin();
    const auto found = std::find_if(lent, lent + pool.busy,
                                    [&](const PoolBuffer& lent) { return lent.memory == buffer; });
    if (found == lent + pool.busy) {
        return false;
    }
    const uint64_t now = Hostinfo_MonotonicTimeNS();
    PoolBuffer& last = pool.buffers[--pool.busy];
    // Only the memory changes places. When A of the lent A, B, C comes back, the order becomes C,
    // B, A, and place 2 gets the time. Free places fill from the back, so the last one has been
    // idle longest and the loop below can stop at the first that is recent.
    std::swap(found->memory, last.memory);
    last.freeTimeNs = now;
    while (pool.busy < pool.allocated &&
           now - pool.buffers[pool.allocated - 1].freeTimeNs > kIdleNs) {
        free(pool.buffers[--pool.allocated].memory);
    }
    return true;
}

// Frees the buffers at rest and leaves lent ones to their users, who learn from
// FileIOAligned_PoolFree that they must free them. No other pool call may run at the same time,
// because the lock is destroyed.
void FileIOAligned_PoolExit() {
    static std::atomic<bool> logged;
    MXUserExclLock* lock = PoolLock(__func__, &logged);
    if (lock == nullptr) {
        return;
    }
    {
        ExclLockScope scope(lock);
        if (pool.busy > 0) {
            Log("%s: %d busy buffers!  Proceeding with trepidation.\n", __func__,
                static_cast<int>(pool.busy));
        }
        for (size_t i = pool.busy; i < pool.allocated; i++) {
            free(pool.buffers[i].memory);
        }
        // This clears pool.lock too. The local copy is still needed to leave the scope and then to
        // destroy the lock.
        pool = {};
    }
    MXUser_DestroyExclLock(lock);
}
