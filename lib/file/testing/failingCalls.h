// For tests: the system's file calls, of which any one can be made to fail or to do its work in
// small pieces. Included by a single source of a test program.
//
//     for (FailingCalls calls(EIO); calls.Next();) {
//         ... set up ...
//         bool done = calls.Run([&] { return File_Move(a, b); });
//         ... check that nothing is lost ...
//     }
//
// runs the body with the first call of the operation failing, then the second, and so on, until the
// operation makes fewer calls. Only calls of the thread in Run count.
#pragma once

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "lib/file/testing/fileJournal.h"

struct FailingCallsState {
    int countdown = 0;                // the call that brings it to 0 fails
    int error = 0;                    // with this errno
    const char* only = nullptr;       // counts calls of this name alone
    const char* alsoFirst = nullptr;  // the first call of this name fails too
    size_t pieceSize = 0;             // most bytes that a transfer moves; 0 for any number
    bool interrupt = false;           // every other transfer fails with EINTR
    bool crash = false;               // the call ends the process (status 99) in place of failing
    std::string failed;               // the call that did
};
inline thread_local FailingCallsState failingCalls;

class FailingCalls {
  public:
    explicit FailingCalls(int error) : error_(error) {}

    bool Next() {
        if (call_ > 0 && failingCalls.failed.empty()) {
            return false;
        }
        call_++;
        return true;
    }
    template <typename Operation>
    auto Run(Operation operation) {
        failingCalls = {.countdown = call_, .error = error_};
        const auto result = operation();
        failingCalls.countdown = 0;
        return result;
    }
    // For SCOPED_TRACE; empty when nothing failed.
    std::string Failed() const {
        return failingCalls.failed.empty() ? "" : std::to_string(call_) + " " + failingCalls.failed;
    }

  private:
    const int error_;
    int call_ = 0;
};

inline bool FailingCalls_Fails(const char* name) {
    if (failingCalls.alsoFirst != nullptr && std::string_view(failingCalls.alsoFirst) == name) {
        failingCalls.alsoFirst = nullptr;
        errno = failingCalls.error;
        return true;
    }
    const bool counts = failingCalls.only == nullptr || std::string_view(failingCalls.only) == name;
    if (!counts || failingCalls.countdown == 0 || --failingCalls.countdown != 0) {
        return false;
    }
    if (failingCalls.crash) {
        _exit(99);
    }
    failingCalls.failed = name;
    errno = failingCalls.error;
    return true;
}

inline bool FailingCalls_Interrupts() {
    static thread_local bool odd;
    odd = failingCalls.interrupt && !odd;
    if (odd) {
        errno = EINTR;
    }
    return odd;
}

inline size_t FailingCalls_Piece(size_t length) {
    return failingCalls.pieceSize == 0 ? length : std::min(length, failingCalls.pieceSize);
}

// The list, cut to a piece.
inline std::vector<iovec> FailingCalls_Piece(const iovec* entries, int count) {
    std::vector<iovec> piece;
    size_t left = failingCalls.pieceSize == 0 ? SIZE_MAX : failingCalls.pieceSize;
    for (int i = 0; i < count && left > 0; i++) {
        piece.push_back({entries[i].iov_base, std::min(entries[i].iov_len, left)});
        left -= piece.back().iov_len;
    }
    return piece;
}

// Enters a success in the journal that is being kept, if any.
template <typename Result, typename Note>
Result FailingCalls_Noted(Result result, Note note) {
    if (fileJournal != nullptr && result >= 0) {
        const int error = errno;
        const int countdown = std::exchange(failingCalls.countdown, 0);  // its own calls succeed
        note();
        failingCalls.countdown = countdown;
        errno = error;
    }
    return result;
}

#define REAL_CALL(name) \
    static const auto real = reinterpret_cast<decltype(&name)>(dlsym(RTLD_NEXT, #name))

// A call that returns 0 or -1.
#define FAILING_CALL(name, exception, parameters, arguments)    \
    int name parameters exception {                             \
        REAL_CALL(name);                                        \
        return FailingCalls_Fails(#name) ? -1 : real arguments; \
    }

// The same for one that changes a file. `note` is the call that enters it in a journal.
#define FAILING_CHANGE(name, exception, parameters, arguments, note)        \
    int name parameters exception {                                         \
        REAL_CALL(name);                                                    \
        const int result = FailingCalls_Fails(#name) ? -1 : real arguments; \
        return FailingCalls_Noted(result, [&] { fileJournal->note; });      \
    }

// A call that moves bytes.
#define FAILING_TRANSFER(name, parameters, arguments)                                        \
    ssize_t name parameters {                                                                \
        REAL_CALL(name);                                                                     \
        return FailingCalls_Interrupts() || FailingCalls_Fails(#name) ? -1 : real arguments; \
    }

// The same to a file, where `offset` tells after the call.
#define FAILING_WRITE(name, parameters, arguments, entries, offset)                          \
    ssize_t name parameters {                                                                \
        REAL_CALL(name);                                                                     \
        const ssize_t result =                                                               \
            FailingCalls_Interrupts() || FailingCalls_Fails(#name) ? -1 : real arguments;    \
        return FailingCalls_Noted(result,                                                    \
                                  [&] { fileJournal->Wrote(fd, entries, result, offset); }); \
    }

extern "C" {
int open(const char* path, int flags, ...) {
    REAL_CALL(open);
    va_list arguments;
    va_start(arguments, flags);
    const mode_t mode = flags & O_CREAT ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);
    const bool isNew = fileJournal != nullptr && (flags & O_CREAT) && access(path, F_OK) != 0;
    const int fd = FailingCalls_Fails("open") ? -1 : real(path, flags, mode);
    return FailingCalls_Noted(
        fd, [&] { fileJournal->Opened(fd, path, isNew, (flags & O_TRUNC) != 0); });
}
int close(int fd) {  // the descriptor is gone also when it fails
    REAL_CALL(close);
    const bool fails = FailingCalls_Fails("close");
    const int error = errno;
    const int result = real(fd);
    errno = fails ? error : errno;
    return fails ? -1 : result;
}
// Tests don't crash the host, and needn't wait for its disks.
int fsync(int fd) {
    return FailingCalls_Noted(FailingCalls_Fails("fsync") ? -1 : 0,
                              [&] { fileJournal->Synced(fd); });
}
int syncfs(int) noexcept {
    return FailingCalls_Noted(FailingCalls_Fails("syncfs") ? -1 : 0,
                              [&] { fileJournal->SyncedAll(); });
}
FAILING_CHANGE(ftruncate, noexcept, (int fd, off_t length), (fd, length), Truncated(fd, length))
FAILING_CALL(fstat, noexcept, (int fd, struct stat* status), (fd, status))
FAILING_CALL(stat, noexcept, (const char* path, struct stat* status), (path, status))
FAILING_CALL(lstat, noexcept, (const char* path, struct stat* status), (path, status))
FAILING_CALL(fchmod, noexcept, (int fd, mode_t mode), (fd, mode))
FAILING_CALL(fchown, noexcept, (int fd, uid_t owner, gid_t group), (fd, owner, group))
FAILING_CALL(chmod, noexcept, (const char* path, mode_t mode), (path, mode))
FAILING_CHANGE(rename, noexcept, (const char* from, const char* to), (from, to), Renamed(from, to))
FAILING_CHANGE(renameat2, noexcept,
               (int fromDirectory, const char* from, int toDirectory, const char* to,
                unsigned flags),
               (fromDirectory, from, toDirectory, to, flags), Renamed(from, to))
FAILING_CHANGE(link, noexcept, (const char* from, const char* to), (from, to), Linked(from, to))
FAILING_CHANGE(unlink, noexcept, (const char* path), (path), Unlinked(path))
FAILING_CALL(mkdir, noexcept, (const char* path, mode_t mode), (path, mode))
FAILING_CALL(rmdir, noexcept, (const char* path), (path))

FAILING_TRANSFER(read, (int fd, void* buffer, size_t length),
                 (fd, buffer, FailingCalls_Piece(length)))
FAILING_TRANSFER(pread, (int fd, void* buffer, size_t length, off_t offset),
                 (fd, buffer, FailingCalls_Piece(length), offset))
#define WHOLE std::array{iovec{const_cast<void*>(buffer), length}}.data()
#define POSITION lseek(fd, 0, SEEK_CUR) - result
FAILING_WRITE(write, (int fd, const void* buffer, size_t length),
              (fd, buffer, FailingCalls_Piece(length)), WHOLE, POSITION)
FAILING_WRITE(pwrite, (int fd, const void* buffer, size_t length, off_t offset),
              (fd, buffer, FailingCalls_Piece(length), offset), WHOLE, offset)
#define PIECE FailingCalls_Piece(entries, count)
FAILING_TRANSFER(readv, (int fd, const iovec* entries, int count),
                 (fd, PIECE.data(), static_cast<int>(PIECE.size())))
FAILING_WRITE(writev, (int fd, const iovec* entries, int count),
              (fd, PIECE.data(), static_cast<int>(PIECE.size())), entries, POSITION)
FAILING_TRANSFER(preadv, (int fd, const iovec* entries, int count, off_t offset),
                 (fd, PIECE.data(), static_cast<int>(PIECE.size()), offset))
FAILING_WRITE(pwritev, (int fd, const iovec* entries, int count, off_t offset),
              (fd, PIECE.data(), static_cast<int>(PIECE.size()), offset), entries, offset)
ssize_t copy_file_range(int from, off_t* fromOffset, int to, off_t* toOffset, size_t length,
                        unsigned flags) {
    REAL_CALL(copy_file_range);
    if (fileJournal != nullptr) {  // which would have to read the bytes
        errno = EXDEV;
        return -1;
    }
    return FailingCalls_Interrupts() || FailingCalls_Fails("copy_file_range")
               ? -1
               : real(from, fromOffset, to, toOffset, FailingCalls_Piece(length), flags);
}
#undef PIECE
#undef WHOLE
#undef POSITION
}
