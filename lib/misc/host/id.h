// Who the process acts for.
//
// The program is installed set-uid root. Start-up lowers the effective user to the one who started
// it; the few steps that need root raise it for their duration:
//
//     uid_t previous = Id_RaiseToRoot();
//     int fd = open(...);
//     Id_RestoreEuid(previous);
//
// or, for a whole scope:
//
//     RootScope root;
//
// Both steps keep errno.
//
// The calls are raw system calls: they change the calling thread only, where the C library's own
// would change every thread of the process.
#pragma once

#include <sys/types.h>

// Returned by Id_RaiseToRoot when there is nothing to restore; "keep" for the setters below.
inline constexpr uid_t kIdNone = static_cast<uid_t>(-1);

// Makes the calling thread's effective user root and returns the one before, or kIdNone when it was
// root already. Failure shows in the privileged step that follows.
uid_t Id_RaiseToRoot();
void Id_RestoreEuid(uid_t previous);

// Root as long as it lives, on the thread that made it.
class RootScope {
  public:
    RootScope() : previous_(Id_RaiseToRoot()) {}
    ~RootScope() { Id_RestoreEuid(previous_); }
    RootScope(const RootScope&) = delete;
    RootScope& operator=(const RootScope&) = delete;

  private:
    const uid_t previous_;
};

// True when the process runs with the rights of another user or group than the one who started it,
// so that its environment can't be trusted. Leaves "ZRV_SETUGID_TEST" set in the environment.
bool Id_IsSetUGid();

// The user as the whole host knows him: `uid` itself, except for the root of a user namespace that
// has no other users. That is the user who made it, as ./run does for an ordinary one.
uid_t Id_GetHostUser(uid_t uid);

// Whether the process's user namespace doesn't know the owner of a file whose status names `uid`:
// it can be anybody outside the namespace, the host's root too.
bool Id_IsUnknownOwner(uid_t uid);

// 0, or -1 with errno.
int Id_SetUid(uid_t uid);
int Id_SetGid(gid_t gid);
int Id_SetREUid(uid_t real, uid_t effective);
int Id_SetREGid(gid_t real, gid_t effective);
int Id_SetRESUid(uid_t real, uid_t effective, uid_t saved);
int Id_SetRESGid(gid_t real, gid_t effective, gid_t saved);
