// Locks on files, respected by every process on every host that shares the file system.
//
// The lock on disk.vdk is the directory disk.vdk.lck beside it, with one member file for each
// holder and waiter. Holders that share a file coexist; an exclusive one is alone. Members of
// processes of this host that have died are recognised and removed by whoever locks next; those of
// other hosts never are. On media that can't be written a shared lock is granted without a trace.
//
// Whoever may write to the file's directory can take part, and nobody else. Who may only read it
// shares a file without a trace, too, unless somebody has it for himself.
//
// Locks are advisory, and belong to the token, not to a descriptor or thread: two tokens of one
// process exclude each other too. Any thread may call. Calls that fail store a system error number
// in `*error` (0 after success; may be null) and explain themselves in `messages` (may be null).
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

struct MsgList;

// A held lock. Letting go of the token releases it.
struct FileLockToken;
template <>
struct std::default_delete<FileLockToken> {
    void operator()(FileLockToken* token) const;  // unlocks; keeps errno
};

enum class FileLockMode { Shared, Exclusive };

inline constexpr uint32_t FILELOCK_WAIT_INFINITE = UINT32_MAX;

// Waits for the lock by polling, up to `maxWaitMs`; 0 tries once. Null on failure, EAGAIN when the
// time ran out.
[[nodiscard]] std::unique_ptr<FileLockToken> FileLock_Lock(const std::string& path,
                                                           FileLockMode mode, uint32_t maxWaitMs,
                                                           int* error, MsgList* messages);

// Releases the lock. False when its member file couldn't be deleted (ENOENT: somebody else has done
// it, and the lock may have been taken since); the token is gone all the same.
bool FileLock_Unlock(std::unique_ptr<FileLockToken> token, int* error, MsgList* messages);

// True while anybody holds the lock or waits for it, dead processes included.
bool FileLock_IsLocked(const std::string& path, int* error, MsgList* messages);

// A live process of this host that keeps others from taking such a lock. It may be this one. 0 for
// one in another container, where processes have other ids.
std::optional<pid_t> FileLock_GetLocalHolder(const std::string& path, FileLockMode mode);

// When another host or container keeps others from taking such a lock, tells the user, also what to
// delete if that can be dead, and returns true. `FileLock_Lock` does so itself when it has
// `messages`.
bool FileLock_ExplainOtherHost(const std::string& path, FileLockMode mode, MsgList* messages);

// Deletes the file's lock directory with everything in it: for a file that is itself deleted.
[[nodiscard]] bool FileLock_RemoveLockDirectory(const std::string& path, int* error,
                                                MsgList* messages);

// For files that are known to be out of use: removes what dead processes of this host and all
// processes of other hosts have left in the file's lock directory, and what those other hosts have
// left in the neighbouring ones. EBUSY when a process of this host holds the lock.
[[nodiscard]] bool FileLock_PurgeStale(const std::string& path, int* error, MsgList* messages);

// Serial ports and their like are locked by files in /var/lock that terminal programs know too.
// `name` is the last component of the device's path; one thread at a time for each.

enum class FileDeviceLock : int {
    Error = -1,  // errno
    InUse = 0,   // by a live process, perhaps this one, or by another host
    Acquired = 1,
};
[[nodiscard]] FileDeviceLock FileLock_AcquireDeviceLock(const std::string& name);
std::string FileLock_GetDeviceLockPath(const std::string& name);  // of the file
bool FileLock_ReleaseDeviceLock(const std::string& name);
