// Changes of identity.
#include "lib/misc/host/id.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <vector>

#include "lib/misc/errnoGuard.h"
#include "lib/panic/panic.h"

namespace {

// Consecutive users of a user namespace, and who they are outside.
struct IdRange {
    uid_t inside;
    uid_t outside;
    uint32_t count;
};

// Each line of the map holds three numbers, and the loop ends at the first read that fails. A file
// that can't be opened therefore gives an empty list, as a namespace without a map does.
std::vector<IdRange> ReadUserMap() {
    std::ifstream map("/proc/self/uid_map");
    std::vector<IdRange> ranges;
    for (IdRange range; map >> range.inside >> range.outside >> range.count;) {
        ranges.push_back(range);
    }
    return ranges;
}

}  // namespace

int Id_SetUid(uid_t uid) { return static_cast<int>(syscall(SYS_setuid, uid)); }

int Id_SetGid(gid_t gid) { return static_cast<int>(syscall(SYS_setgid, gid)); }

int Id_SetREUid(uid_t real, uid_t effective) {
    return static_cast<int>(syscall(SYS_setreuid, real, effective));
}

int Id_SetREGid(gid_t real, gid_t effective) {
    return static_cast<int>(syscall(SYS_setregid, real, effective));
}

int Id_SetRESUid(uid_t real, uid_t effective, uid_t saved) {
    return static_cast<int>(syscall(SYS_setresuid, real, effective, saved));
}

int Id_SetRESGid(gid_t real, gid_t effective, gid_t saved) {
    return static_cast<int>(syscall(SYS_setresgid, real, effective, saved));
}

uid_t Id_RaiseToRoot() {
    const uid_t previous = geteuid();
    VERIFY(previous != kIdNone);
    // The kIdNone returned here makes Id_RestoreEuid do nothing, so a raise nested in another one
    // leaves root in place for the outer one.
    if (previous == 0) {
        return kIdNone;
    }
    ErrnoGuard keep;
    // The saved user of a set-uid root process is still root, which permits this.
    Id_SetRESUid(kIdNone, 0, kIdNone);
    return previous;
}

void Id_RestoreEuid(uid_t previous) {
    // When the raise failed, the effective user is still `previous`, and the call is skipped as
    // well.
    if (previous == kIdNone || previous == geteuid()) {
        return;
    }
    ErrnoGuard keep;
    Id_SetRESUid(kIdNone, previous, kIdNone);
}

uid_t Id_GetHostUser(uid_t uid) {
    const std::vector<IdRange> ranges = ReadUserMap();
    // With the single line "0 1000 1", user 0 becomes 1000, while user 5 stays 5. A longer range,
    // or a second one, leaves every user as he is.
    return ranges.size() == 1 && ranges[0].count == 1 && ranges[0].inside == uid ? ranges[0].outside
                                                                                 : uid;
}

bool Id_IsUnknownOwner(uid_t uid) {
    constexpr uid_t kDefaultOverflow = 65534;
    uid_t overflow = kDefaultOverflow;
    // If the file can't be opened, the read leaves the default in place.
    std::ifstream("/proc/sys/kernel/overflowuid") >> overflow;
    return uid == overflow && std::ranges::none_of(ReadUserMap(), [uid](const IdRange& range) {
               // The first test keeps the unsigned subtraction from wrapping, and the difference
               // avoids a sum of `inside` and `count` that could overflow. With inside 0 and count
               // 1, user 65534 is outside: 65534 is not below 1.
               return uid >= range.inside && uid - range.inside < range.count;
           });
}

bool Id_IsSetUGid() {
    uid_t uid[3];
    gid_t gid[3];
    if (syscall(SYS_getresuid, &uid[0], &uid[1], &uid[2]) != 0 ||
        syscall(SYS_getresgid, &gid[0], &gid[1], &gid[2]) != 0) {
        return true;
    }
    // In secure mode the C library hides the environment from secure_getenv.
    static const char kProbe[] = "ZRV_SETUGID_TEST";
    if (setenv(kProbe, "1", 1) != 0 || secure_getenv(kProbe) == nullptr) {
        return true;
    }
    // Secure mode is settled at exec, so this comparison finds ids that were changed later.
    return uid[0] != uid[1] || uid[0] != uid[2] || gid[0] != gid[1] || gid[0] != gid[2];
}
