// Temporary files, and the user's private directory for them.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "lib/config/preference.h"
#include "lib/file/file.h"
#include "lib/file/fileInt.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/misc/random.h"
#include "lib/misc/util.h"
#include "lib/string/str.h"

namespace {

constexpr char kProductPrefix[] = "zorvan";
constexpr uint32_t kMaxAttempts = 0x3FFFFFFF;
constexpr int kMaxSafeDirAttempts = 251;

// ---- New entries --------------------------------------------------------------------------------

// Calls `create(path)`, which returns -1 when it fails, for names made of the prefix and a number:
// odd ones for files, even ones for directories.
template <typename Create>
int MakeTempEntry(const char* kind, bool odd, const std::string& directory,
                  const std::string& prefix, Create create, std::string* path) {
    uint32_t number = 0;
    std::string candidate;
    for (uint32_t attempt = 0; attempt < kMaxAttempts; attempt++) {
        number += FileRandom32() >> 8 & 0xFF;
        number = odd ? number | 1 : number & ~1u;
        candidate = directory + "/" + prefix + std::to_string(number);
        const int result = create(candidate);
        if (result >= 0) {
            *path = candidate;
            return result;
        }
        if (errno != EEXIST) {
            Log("FILE: Failed to create temporary %s \"%s\", errno: %d.\n", kind, candidate.c_str(),
                errno);
            return -1;
        }
    }
    Warning("FILE: Failed to create temporary %s \"%s\": The name space is full.\n", kind,
            candidate.c_str());
    errno = EAGAIN;
    return -1;
}

// ---- The safe directory -------------------------------------------------------------------------

// Creates the directory, or accepts one that nobody else can use or has slipped in.
bool AcceptSafeDir(const std::string& path, uid_t user) {
    if (Posix_Mkdir(path, 0700) == 0) {
        return true;
    }
    struct stat status;
    return errno == EEXIST && Posix_Lstat(path, &status) == 0 && S_ISDIR(status.st_mode) &&
           status.st_uid == user && (status.st_mode & 07777 & ~S_ISGID) == 0700;
}

std::optional<std::string> FileGetTmpDir(bool useConfiguration) {
    const char* variable = Posix_Getenv("TMPDIR");
    const std::optional<std::string> candidates[] = {
        useConfiguration ? Preference_GetString(nullptr, "tmpDirectory") : std::nullopt,
        variable != nullptr ? std::optional<std::string>(variable) : std::nullopt,
        "/tmp",
        "~",
        ".",
        "/",
    };
    for (const std::optional<std::string>& candidate : candidates) {
        if (!candidate || candidate->empty()) {
            continue;
        }
        const std::optional<std::string> path = Util_ExpandString(*candidate);
        if (path && File_IsWritableDirectory(*path)) {
            return File_FullPath(*path);
        }
    }
    Warning("%s: Couldn't get a temporary directory\n", __func__);
    return std::nullopt;
}

std::string FileGetUserIdentifier(uid_t uid) {
    const uid_t user = Id_GetHostUser(uid);
    if (const struct passwd* entry = Posix_Getpwuid(user)) {
        return entry->pw_name;
    }
    Warning("%s: Unable to retrieve the user name associated with UID %u.\n", __func__, user);
    return Str_AsprintfOrPanic("uid_%u", user);
}

enum class Sharing { AllProcesses, ThisProcess };

// Finds or creates a directory whose name begins with `name` and "-".
std::optional<std::string> MakeReplacement(const std::string& base, std::string name, uid_t user) {
    name += "-";
    for (const std::string& entry : File_ListDirectory(base).value_or(std::vector<std::string>())) {
        std::string path = File_PathJoin(base, entry);
        if (entry.starts_with(name) && AcceptSafeDir(path, user)) {
            return path;
        }
    }
    std::string path;
    for (int attempt = 0; attempt < kMaxSafeDirAttempts; attempt++) {
        path = File_PathJoin(base, name + std::to_string(FileRandom32()));
        if (AcceptSafeDir(path, user)) {
            return path;
        }
    }
    Warning(
        "%s: Failed to create a safe temporary directory, path \"%s\". The maximum number of "
        "attempts was exceeded.\n",
        __func__, path.c_str());
    return std::nullopt;
}

std::optional<std::string> FileCreateSafeTmpDir(bool useConfiguration, Sharing sharing,
                                                uid_t user) {
    const std::optional<std::string> base = FileGetTmpDir(useConfiguration);
    if (!base) {
        return std::nullopt;
    }
    const std::string name = std::string(kProductPrefix) + "-" + FileGetUserIdentifier(user);
    return sharing == Sharing::ThisProcess
               ? MakeReplacement(*base, name + "_" + std::to_string(getpid()), user)
               : File_GetSafeDirectory(*base, name);
}

std::optional<std::string> GetSafeTmpDir(bool useConfiguration, Sharing sharing) {
    static MXUserExclLock* lock;
    static uid_t cachedUser;  // the rest is his
    static std::string cached[2];

    ExclLockScope scope(MXUser_GetOrCreateExclLock(&lock, "getSafeTmpDirLock", 0xF0007086));
    const uid_t user = geteuid();
    if (user != cachedUser) {
        cachedUser = user;
        cached[0].clear();
        cached[1].clear();
    }
    std::string& path = cached[sharing == Sharing::ThisProcess];
    if (path.empty() || !AcceptSafeDir(path, user)) {
        path = FileCreateSafeTmpDir(useConfiguration, sharing, user).value_or("");
    }
    return path.empty() ? std::nullopt : std::optional(path);
}

}  // namespace

uint32_t FileRandom32() {
    static MXUserExclLock* lock;
    ExclLockScope scope(MXUser_GetOrCreateExclLock(&lock, "fileSimpleRandomLock", 0xFF000000));
    // Containers give the same process ids again and again.
    static RandomTT800 state = Random_TT800New(static_cast<uint32_t>(getpid()) ^
                                               static_cast<uint32_t>(Hostinfo_MonotonicTimeNS()));
    return Random_TT800Next(&state);
}

int File_MakeTempFileIn(const std::string& directory, const std::string& prefix,
                        std::string* path) {
    const auto create = [](const std::string& candidate) {
        return Posix_Open(candidate, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    };
    return MakeTempEntry("file", true, directory, prefix, create, path);
}

int File_MakeSafeTemp(const char* name, std::string* path) {
    std::string directory;
    std::string prefix;
    File_GetPathName(name != nullptr ? name : kProductPrefix, &directory, &prefix);
    if (name == nullptr || !File_IsFullPath(name)) {
        const std::optional<std::string> safe = File_GetSafeTmpDir(true);
        if (!safe) {
            return -1;
        }
        directory = *safe;
        prefix = name != nullptr ? name : kProductPrefix;
    }
    return File_MakeTempFileIn(directory, prefix, path);
}

std::optional<std::string> File_MakeSafeTempSubdir(const char* prefix) {
    const std::optional<std::string> safe = File_GetSafeTmpDir(true);
    std::string path;
    const auto create = [](const std::string& candidate) { return Posix_Mkdir(candidate, 0700); };
    if (!safe || MakeTempEntry("directory", false, *safe, prefix != nullptr ? prefix : "safeDir",
                               create, &path) < 0) {
        return std::nullopt;
    }
    return path;
}

std::optional<std::string> File_GetSafeDirectory(const std::string& base, const std::string& name) {
    const uid_t user = geteuid();
    std::string path = File_PathJoin(base, name);
    return AcceptSafeDir(path, user) ? std::optional(path) : MakeReplacement(base, name, user);
}

std::optional<std::string> File_GetSafeTmpDir(bool useConfiguration) {
    return GetSafeTmpDir(useConfiguration, Sharing::AllProcesses);
}

std::optional<std::string> File_GetSafeTmpDirPerProcess(bool useConfiguration) {
    return GetSafeTmpDir(useConfiguration, Sharing::ThisProcess);
}
