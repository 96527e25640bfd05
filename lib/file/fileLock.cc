// Lock directories.
//
// The protocol needs only what every shared file system does atomically: mkdir, rmdir, exclusive
// creation and rename. It is Lamport's bakery. Whoever wants the lock of disk.vdk draws a random
// name, say 01234, and uses these entries of disk.vdk.lck:
//
//     D01234.lck  a directory: its owner is choosing a number
//     E01234.lck  a file: the member file while it is being written
//     M01234.lck  the member file (format in fileLockInt.h): holds the lock or waits for it
//
// It creates D, chooses a number above all members', writes E, renames it to M, and removes D. Once
// nobody is choosing any more, it waits for every member with a smaller number and a conflicting
// lock to leave. Members of dead processes are removed by whoever meets them; a D whose owner died
// while choosing goes after eight seconds, together with its files, so that an owner who was only
// asleep finds out and starts again.
//
// Whoever may write to the file's own directory takes part, and nobody else: the lock directory has
// the owner and the rights of the one that it is in. Links among the entries are never followed.
//
// Functions that log carry the module's prefix: their names begin the lines.
#include "lib/file/fileLock.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <thread>
#include <utility>
#include <vector>

#include "lib/file/file.h"
#include "lib/file/fileInt.h"
#include "lib/file/fileLockInt.h"
#include "lib/file/otherHostLocks.h"
#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/misc/encoding/localText.h"
#include "lib/misc/err.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/string/str.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msgList.h"

struct FileLockToken {
    std::string memberFile;  // empty for a shared lock on media that can't be written
    FileIODescriptor held;   // the same file, as long as its own lock shows that we live
};

namespace {

constexpr char kLockSuffix[] = ".lck";
constexpr uint32_t kMaxChoosingMs = 8000;
constexpr uint32_t kScanIntervalMs = 200;
constexpr mode_t kMemberMode = 0644;
// A process with many locks, as on a long chain of disks, needs the other descriptors for the
// disks.
constexpr int kHighestHeldDescriptor = 255;

uint64_t NowMs() { return Hostinfo_MonotonicTimeNS() / 1'000'000; }

void SleepBetween(uint32_t minMs, uint32_t maxMs) {
    const uint64_t extra = uint64_t{maxMs - minMs} * FileRandom32() >> 32;
    std::this_thread::sleep_for(std::chrono::milliseconds(minMs + extra));
}

// The directory's real path, so that a lock has one path however a process names the file.
std::optional<std::string> LockDirectoryOf(const std::string& path) {
    std::string directory;
    std::string name;
    File_SplitName(path, &directory, &name);
    const std::optional<std::string> full = File_FullPath(directory);
    return full ? std::optional(File_PathJoin(*full, name + kLockSuffix)) : std::nullopt;
}

std::string EntryPath(const std::string& directory, char kind, std::string_view name) {
    return directory + "/" + kind + std::string(name.substr(1));
}

// M, D or E, five digits and the suffix.
bool IsEntryName(std::string_view name) {
    return name.size() == 10 && std::string_view("MDE").find(name[0]) != std::string_view::npos &&
           name.substr(1, 5).find_first_not_of("0123456789") == std::string_view::npos &&
           name.ends_with(kLockSuffix);
}

// Tells which call has failed on which path, and returns why.
int WarnOfErrno(const char* format, const char* function, const std::string& path) {
    const int error = errno;
    Warning(format, function, path.c_str(), Err_ErrnoToString(error));
    return error;
}

// 0 or an error number; a file that is gone already is fine.
int FileLockRemoveLockingFile(const std::string& path) {
    if (Posix_Unlink(path) == 0 || errno == ENOENT) {
        return 0;
    }
    return WarnOfErrno("FILE: %s of '%s' failed: %s\n", __func__, path);
}

// The same for an entry that counts for nothing. In a directory like /tmp only its owner may delete
// it, and it may be a directory, such as file servers make for their indexes.
int RemoveVoidEntry(const std::string& path) {
    const int error = FileLockRemoveLockingFile(path);
    return error == EPERM || error == EACCES || error == EISDIR ? 0 : error;
}

// Deletes a member file that can't be read as one, and counts it as gone.
int RemoveProblematic(const char* function, const std::string& path, std::string_view contents) {
    Warning("FILE: %s removing problematic lock file '%s'\n", function, path.c_str());
    const std::vector<std::string_view> tokens = FileLockSplitMember(contents);
    if (!tokens.empty()) {
        Log("FILE: %s '%s' contents are:\n", function, path.c_str());
    }
    for (size_t i = 0; i < tokens.size(); i++) {
        const std::string token = Unicode_EscapeBuffer(
            tokens[i].data(), static_cast<ptrdiff_t>(tokens[i].size()), UnicodeEncoding::Utf8);
        Log("FILE: %s %s argv[%u]: '%s'\n", function, path.c_str(), static_cast<unsigned>(i),
            token.c_str());
    }
    const int error = RemoveVoidEntry(path);
    return error == 0 ? ENOENT : error;
}

// 0, ENOENT when the member has left, or another error number.
int FileLockMemberValues(const std::string& path, FileLockMember* member) {
    FileIODescriptor file;
    if (FileIO_Open(&file, path, FIO_READ | FIO_NOFOLLOW, FIO_ACT_OPEN) != FIO_SUCCESS) {
        const int error = errno;
        if (error == ELOOP || error == ESPIPE) {  // a link or a pipe
            return RemoveProblematic(__func__, path, {});
        }
        if (error != ENOENT) {
            Warning("FILE: %s open failure on '%s': %s\n", __func__, path.c_str(),
                    Err_ErrnoToString(error));
        }
        return error;
    }
    // Another host may delete the file while it is open here, for which NFS has its own error.
    const int64_t size = FileIO_GetSize(file);
    if (size < 0) {
        return errno == ESTALE
                   ? ENOENT
                   : WarnOfErrno("FILE: %s file size failure on '%s': %s\n", __func__, path);
    }
    if (size != kFileLockMemberSize) {
        Warning("FILE: %s file '%s': size %lu, required size %zd\n", __func__, path.c_str(),
                static_cast<unsigned long>(size), ssize_t{kFileLockMemberSize});
        return RemoveProblematic(__func__, path, {});
    }
    char text[kFileLockMemberSize];
    size_t length;
    switch (FileIO_Read(file, text, sizeof text, &length)) {
        case FIO_SUCCESS:
            break;
        case FIO_EOF:
            Warning("FILE: %s read length issue on '%s': %zd and %zd\n", __func__, path.c_str(),
                    static_cast<ssize_t>(length), static_cast<ssize_t>(sizeof text));
            return EIO;
        default:
            return errno == ESTALE
                       ? ENOENT
                       : WarnOfErrno("FILE: %s read failure on '%s': %s\n", __func__, path);
    }
    const std::optional<FileLockMember> parsed = FileLockParseMember({text, sizeof text});
    if (!parsed) {
        return RemoveProblematic(__func__, path, {text, sizeof text});
    }
    *member = *parsed;
    member->hold = FileLockGetHold(*member, file);
    return 0;
}

// ---- The members of this process ----------------------------------------------------------------

// Others respect them as long as the process lives, so it has to know itself which of them count.
enum class OwnMember {
    Counts,    // holds a lock or waits for it
    Released,  // couldn't be deleted; whoever of the process's threads meets it does so
};
struct OwnMembers {
    std::mutex mutex;
    std::map<std::string, OwnMember> files;  // by path
};
OwnMembers& ownMembers = *new OwnMembers;

void AddOwnMember(const std::string& path) {
    const std::lock_guard lock(ownMembers.mutex);
    ownMembers.files[path] = OwnMember::Counts;
}

// 0 or an error number, ENOENT when somebody else has deleted the file.
int DeleteOwnMember(const std::string& path) {
    {
        const std::lock_guard lock(ownMembers.mutex);
        ownMembers.files.erase(path);
    }
    const int error = Posix_Unlink(path) == 0 ? 0 : errno;
    if (error != 0 && error != ENOENT) {
        const std::lock_guard lock(ownMembers.mutex);
        ownMembers.files[path] = OwnMember::Released;
    }
    return error;
}

bool IsOfThisProcess(const FileLockMember& member, const FileLockMember& own) {
    return FileLockIsOfThisHost(member) && member.executionID == own.executionID;
}

bool WasReleased(const std::string& path, const FileLockMember& member, const FileLockMember& own) {
    const std::lock_guard lock(ownMembers.mutex);
    const auto found = ownMembers.files.find(path);
    return IsOfThisProcess(member, own) && found != ownMembers.files.end() &&
           found->second == OwnMember::Released;
}

// Whether a member of this process that was written for another path has come here with a copied or
// renamed directory. Else the directory has two paths, by a bind mount, and the member counts.
bool WasMoved(const std::string& path, const FileLockMember& member, const FileLockMember& own) {
    if (!IsOfThisProcess(member, own) ||
        member.locationChecksum.value_or(*own.locationChecksum) == *own.locationChecksum) {
        return false;
    }
    const std::string_view name = std::string_view(path).substr(path.rfind('/'));
    std::vector<std::string> sameNames;
    {
        const std::lock_guard lock(ownMembers.mutex);
        for (const auto& [file, state] : ownMembers.files) {
            if (state == OwnMember::Counts && file.ends_with(name)) {
                sameNames.push_back(file);
            }
        }
    }
    return std::ranges::none_of(
        sameNames, [&](const std::string& file) { return File_IsSameFile(file, path); });
}

// ---- Looking through a lock directory -----------------------------------------------------------

// Who is choosing a number: the names of the entry directories, and for how many milliseconds they
// have been there.
using Choosing = std::map<std::string, uint32_t>;

// Called with the name of a member file and what it says. 0 goes on; anything else ends the scan
// and becomes its result.
using MemberFn = std::function<int(const std::string& name, const FileLockMember& member)>;

struct Scan {
    const std::string& directory;
    const FileLockMember& own;
    const std::string& ownName;  // of a member file that is passed over
    MemberFn visit;
};

// Visits the members, unless somebody is choosing a number: `choosing` (null to pay no attention)
// tells. Removes dead members and foreign files. 0, an error number, or the visitor's result.
int FileLockScanDirectory(const Scan& scan, Choosing* choosing) {
    std::optional<std::vector<std::string>> names = File_ListDirectory(scan.directory);
    if (!names) {
        Log("FILE: %s: Could not read the directory '%s': %d\n", __func__, scan.directory.c_str(),
            errno);
        return EDOM;
    }
    Choosing present;
    for (const std::string& name : *names) {
        if (name.starts_with(".nfs")) {
            continue;  // a deleted member that somebody on this host is still reading
        }
        if (!IsEntryName(name)) {
            Log("FILE: %s discarding %s from %s'; invalid file name.\n", __func__, name.c_str(),
                scan.directory.c_str());
            if (const int error = RemoveVoidEntry(scan.directory + "/" + name)) {
                return error;
            }
        } else if (name[0] == 'D' && choosing != nullptr) {
            present[name] = (*choosing)[name];
        }
    }
    if (choosing != nullptr) {
        choosing->swap(present);
        if (!choosing->empty()) {
            return 0;
        }
    }
    for (const std::string& name : *names) {
        if (!IsEntryName(name) || name[0] != 'M' || name == scan.ownName) {
            continue;
        }
        const std::string path = scan.directory + "/" + name;
        FileLockMember member;
        int result = FileLockMemberValues(path, &member);
        if (result == ENOENT) {
            continue;
        }
        if (result != 0) {
            return result;
        }
        const bool dead = !FileLockMayBeAlive(member);
        const bool moved = WasMoved(path, member, scan.own);
        const bool released = WasReleased(path, member, scan.own);
        if (dead || moved || released) {
            Log("FILE: %s discarding %s from %s': %s\n", __func__, name.c_str(),
                scan.directory.c_str(),
                dead ? Str_AsprintfOrPanic("invalid executionID %s.", member.executionID.c_str())
                           .c_str()
                : moved ? "lock file has been moved."
                        : "its lock was released.");
            result = RemoveVoidEntry(path);
        } else {
            result = scan.visit(name, member);
        }
        if (result != 0) {
            return result;
        }
    }
    return 0;
}

// Removes what somebody has left who died while choosing. Whoever removes the entry directory, its
// owner or somebody else, decides whether the member file counts.
int FileLockDiscardChoosing(const std::string& directory, const std::string& name) {
    Log("FILE: %s discarding %s data from '%s'.\n", "FileLockScanner", name.c_str(),
        directory.c_str());
    if (Posix_Rmdir(EntryPath(directory, 'D', name)) != 0) {
        return errno == ENOENT ? 0 : errno;
    }
    const int error = FileLockRemoveLockingFile(EntryPath(directory, 'M', name));
    return error != 0 ? error : FileLockRemoveLockingFile(EntryPath(directory, 'E', name));
}

// The same, once nobody is choosing any more.
int FileLockScanner(const Scan& scan) {
    Choosing choosing;
    for (;;) {
        const int result = FileLockScanDirectory(scan, &choosing);
        if (result != 0 || choosing.empty()) {
            return result;
        }
        for (auto& [name, ageMs] : choosing) {
            if (ageMs > kMaxChoosingMs) {
                if (const int error = FileLockDiscardChoosing(scan.directory, name)) {
                    return error;
                }
            }
            ageMs += kScanIntervalMs;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(kScanIntervalMs));
    }
}

std::vector<std::string> ListEntries(const std::string& directory) {
    return File_ListDirectory(directory).value_or(std::vector<std::string>());
}

// False for an entry that isn't a member, or has gone.
bool ReadMember(const std::string& directory, const std::string& name, FileLockMember* member) {
    return IsEntryName(name) && name[0] == 'M' &&
           FileLockMemberValues(directory + "/" + name, member) == 0;
}

// The name of a member that the function wants and that may be alive. Doesn't wait for those who
// are choosing a number.
std::optional<std::string> FindLiveMember(
    const std::string& directory, const std::function<bool(const FileLockMember&)>& isWanted) {
    const std::vector<std::string> names = ListEntries(directory);
    const auto found = std::ranges::find_if(names, [&](const std::string& name) {
        FileLockMember member;
        return ReadMember(directory, name, &member) && isWanted(member) &&
               FileLockMayBeAlive(member);
    });
    return found != names.end() ? std::optional(*found) : std::nullopt;
}

// ---- Who may take part --------------------------------------------------------------------------

// Whoever may write to the surrounding directory; and nobody deletes another's entries where the
// surrounding directory, such as /tmp, forbids it. Where only a group gets in, the lock directory
// is open to all who do: it can't always be given to that group.
mode_t LockDirectoryMode(mode_t surrounding) {
    mode_t mode = (surrounding & (S_ISVTX | S_IRWXU | S_IRWXG | S_IRWXO)) | S_IRWXU;
    mode |= mode & S_IWGRP ? S_IRWXG : 0;
    const bool isClosedGroup = (mode & S_IWGRP) != 0 && (mode & S_IXOTH) == 0;
    mode |= (mode & S_IWOTH) != 0 || isClosedGroup ? S_IRWXO : 0;
    return mode;
}

// Like mkdir. Root makes the directory as the surrounding one's owner, who could neither lock nor
// tidy up otherwise. That and a umask which takes nothing away need a thread of their own: they are
// in force from the start, so that nobody can put something else in the directory's place
// meanwhile.
int CreateLockDirectory(const std::string& directory) {
    const size_t nameAt = directory.rfind('/') + 1;
    const std::string lastName = directory.substr(nameAt);
    const LocalName name(lastName);
    // The owner may have no way to his directory, such as one that was copied into root's.
    const Descriptor parent(
        Posix_Open(directory.substr(0, nameAt), O_PATH | O_DIRECTORY | O_CLOEXEC));
    struct stat around;
    if (!name || !parent || fstat(parent.Get(), &around) != 0) {
        return -1;
    }
    const mode_t mode = LockDirectoryMode(around.st_mode);
    const bool forOwner = geteuid() == 0 && around.st_uid != 0;
    const bool isShared = (mode & (S_IWGRP | S_IWOTH)) != 0;
    if (!forOwner && !isShared) {
        const int result = Posix_Mkdir(directory, mode);
        if (result == 0) {
            // Whatever the umask is. Nobody else can put something in its place meanwhile.
            (void)fchmodat(parent.Get(), name.Get(), mode, 0);
        }
        return result;
    }
    int error = 0;
    std::thread([&] {
        if (unshare(CLONE_FS) == 0) {
            umask(0);
        }
        if (forOwner) {
            setfsgid(around.st_gid);
            setfsuid(around.st_uid);
        }
        error = mkdirat(parent.Get(), name.Get(), mode) == 0 ? 0 : errno;
        if (error == 0 && isShared) {  // if it is one of our groups
            (void)fchownat(parent.Get(), name.Get(), kIdNone, around.st_gid, AT_SYMLINK_NOFOLLOW);
        }
    }).join();
    if (forOwner && error == EACCES) {  // he may not write there himself
        return Posix_Mkdir(directory, mode);
    }
    errno = error;
    return error == 0 ? 0 : -1;
}

// Of a lock directory that exists: takes back what it allows to more people than it should, unless
// that would lock out those who should.
void NarrowRights(const std::string& directory) {
    struct stat around;
    struct stat status;
    const Descriptor opened(Posix_Open(directory, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!opened || Posix_Stat(directory.substr(0, directory.rfind('/') + 1), &around) != 0 ||
        fstat(opened.Get(), &status) != 0) {
        return;
    }
    const mode_t wanted = LockDirectoryMode(around.st_mode);
    const mode_t mode = (status.st_mode & (wanted | S_ISGID)) | (wanted & S_ISVTX);
    if (mode == (status.st_mode & 07777)) {
        return;
    }
    if (status.st_uid != around.st_uid || status.st_gid != around.st_gid) {
        (void)fchown(opened.Get(), geteuid() == 0 ? around.st_uid : kIdNone, around.st_gid);
        if (fstat(opened.Get(), &status) != 0) {
            return;
        }
    }
    const bool admitsAll =
        (wanted & S_IWOTH) != 0 ||
        ((wanted & S_IWGRP) != 0 ? status.st_gid == around.st_gid : status.st_uid == around.st_uid);
    if (admitsAll) {
        (void)fchmod(opened.Get(), mode);
    }
}

// ---- One attempt to take a lock -----------------------------------------------------------------

class Attempt {
  public:
    Attempt(const std::string& directory, FileLockMode mode, uint32_t maxWaitMs, uint64_t startMs)
        : directory_(directory), maxWaitMs_(maxWaitMs), startMs_(startMs) {
        own_.machineID = FileLockMachineID();
        own_.bootID = FileLockBootID();
        own_.pidNamespace = FileLockPidNamespace();
        own_.installationID = FileLockInstallationID();
        own_.executionID = FileLockProcessSignature(getpid()).value_or("");
        own_.exclusive = mode == FileLockMode::Exclusive;
        own_.locationChecksum = Util_Djb2Hash(directory);
    }
    // Leaves nothing behind but a lock that was taken.
    ~Attempt() {
        ErrnoGuard keep;
        if (!entryFile_.empty()) {
            Posix_Unlink(entryFile_);
        }
        if (!memberFile_.empty()) {
            DeleteOwnMember(memberFile_);
        }
        held_.fd.Reset();  // see Release
        if (!entryDirectory_.empty()) {
            Posix_Rmdir(entryDirectory_);
        }
        if (entered_) {
            Posix_Rmdir(directory_);  // unless others use it
        }
    }
    Attempt(const Attempt&) = delete;
    Attempt& operator=(const Attempt&) = delete;

    // The steps, in order. 0 or an error number.
    int FileLockCreateEntryDirectory();
    int FileLockCreateMemberFile();
    int FileLockWaitForMembers();
    // Without a member file, for who may only look. False when the time is up.
    bool AwaitExclusiveMembers();

    // After a failed step: whether others have removed the entries of this attempt, as they do when
    // its process stalls for long while it is choosing a number.
    bool WasTakenForDead() const {
        struct stat status;
        return !entryDirectory_.empty() && Posix_Lstat(entryDirectory_, &status) != 0 &&
               errno == ENOENT;
    }

    std::unique_ptr<FileLockToken> TakeMemberFile() {
        entered_ = false;
        return std::make_unique<FileLockToken>(std::exchange(memberFile_, {}), std::move(held_));
    }

  private:
    int EnsureLockDirectory();
    bool IsAhead(const std::string& name, const FileLockMember& member) const;
    int FileLockWaitForPossession(const std::string& name, FileLockMember member);
    bool BackOff();

    const std::string directory_;
    const uint32_t maxWaitMs_;
    const uint64_t startMs_;  // of the first attempt
    FileLockMember own_;
    std::string ownName_;  // of the member file
    // What exists on the disk, or may.
    bool entered_ = false;
    std::string entryDirectory_;
    std::string entryFile_;
    std::string memberFile_;
    FileIODescriptor held_;  // for the token
};

int Attempt::EnsureLockDirectory() {
    struct stat status;
    while (Posix_Lstat(directory_, &status) == 0) {
        if (S_ISDIR(status.st_mode)) {
            if ((status.st_mode & S_IWOTH) != 0) {
                NarrowRights(directory_);
            }
            return 0;
        }
        if (S_ISREG(status.st_mode)) {
            Log("FILE: %s: '%s' exists; an old style lock file?\n", "FileLockCreateEntryDirectory",
                directory_.c_str());
            return EBUSY;
        }
        if (Posix_Unlink(directory_) != 0) {
            Warning("FILE: %s: '%s' exists and is not a directory.\n",
                    "FileLockCreateEntryDirectory", directory_.c_str());
            return ENOTDIR;
        }
    }
    if (errno != ENOENT) {
        return WarnOfErrno("FILE: %s stat failure on '%s': %s\n", "FileLockCreateEntryDirectory",
                           directory_);
    }
    if (CreateLockDirectory(directory_) == 0) {
        entered_ = true;
    } else if (errno != EEXIST) {
        return WarnOfErrno("FILE: %s creation failure on '%s': %s\n",
                           "FileLockCreateEntryDirectory", directory_);
    }
    return 0;
}

int Attempt::FileLockCreateEntryDirectory() {
    const uint64_t firstTryMs = NowMs();
    do {
        if (const int error = EnsureLockDirectory()) {
            return error;
        }
        ownName_ = Str_AsprintfOrPanic("M%05u%s", FileRandom32() >> 8 & 0xFFFF, kLockSuffix);
        const std::string entryDirectory = EntryPath(directory_, 'D', ownName_);
        if (Posix_Mkdir(entryDirectory, 0777) == 0) {
            entered_ = true;
            struct stat status;
            if (Posix_Stat(directory_ + "/" + ownName_, &status) != 0 && errno == ENOENT) {
                entryDirectory_ = entryDirectory;
                return 0;
            }
            // The name is a member's.
            if (Posix_Rmdir(entryDirectory) != 0) {
                return WarnOfErrno("FILE: %s unable to remove '%s': %s\n", __func__,
                                   entryDirectory);
            }
        } else if (errno != EEXIST && errno != ENOENT) {  // another's name; no lock directory now
            return WarnOfErrno("FILE: %s creation failure on '%s': %s\n", __func__, entryDirectory);
        }
    } while (NowMs() - firstTryMs <= kMaxChoosingMs);
    Warning("FILE: %s lack of progress on '%s'\n", __func__, directory_.c_str());
    return EBUSY;
}

int Attempt::FileLockCreateMemberFile() {
    const std::string entryFile = EntryPath(directory_, 'E', ownName_);
    FileIODescriptor file;
    if (FileIO_Create(&file, entryFile, FIO_WRITE | FIO_NOFOLLOW, FIO_ACT_CREATE_NEW,
                      kMemberMode) != FIO_SUCCESS) {
        return errno;
    }
    entryFile_ = entryFile;
    // Whatever the umask is: others have to see who holds the lock, and whether he is dead.
    (void)fchmod(file.fd.Get(), kMemberMode);
    uint32_t largest = 0;
    const Scan scan = {directory_, own_, ownName_,
                       [&](const std::string&, const FileLockMember& member) {
                           largest = std::max(largest, member.number);
                           return 0;
                       }};
    if (const int error = FileLockScanDirectory(scan, nullptr)) {
        return error;
    }
    if (largest == UINT32_MAX) {
        return EOVERFLOW;  // by a damaged member: there is no place behind it
    }
    own_.number = largest + 1;
    if (file.fd.Get() <= kHighestHeldDescriptor) {
        own_.fileID = FileLockHoldMember(file);
    }

    const std::string text = FileLockFormatMember(own_);
    if (FileIO_Write(file, text.data(), text.size()) != FIO_SUCCESS) {
        return WarnOfErrno("FILE: %s write of '%s' failed: %s\n", __func__, entryFile);
    }
    if (!own_.fileID.empty()) {
        held_ = std::move(file);
    } else if (FileIO_Close(&file) != FIO_SUCCESS) {
        return WarnOfErrno("FILE: %s close of '%s' failed: %s\n", __func__, entryFile);
    }
    memberFile_ = directory_ + "/" + ownName_;
    AddOwnMember(memberFile_);
    if (Posix_Rename(entryFile, memberFile_) != 0) {
        const int error = errno;
        Warning("FILE: %s FileRename of '%s' to '%s' failed: %s\n", __func__, entryFile.c_str(),
                memberFile_.c_str(), Err_ErrnoToString(error));
        return error;
    }
    entryFile_.clear();
    return 0;
}

int Attempt::FileLockWaitForMembers() {
    if (Posix_Rmdir(entryDirectory_) != 0) {
        return errno;
    }
    entryDirectory_.clear();
    return FileLockScanner(
        {directory_, own_, ownName_, [this](const std::string& name, const FileLockMember& member) {
             return FileLockWaitForPossession(name, member);
         }});
}

// Sleeps a while, longer the longer it has been. False when the time is up.
bool Attempt::BackOff() {
    const uint64_t elapsedMs = NowMs() - startMs_;
    if (maxWaitMs_ != FILELOCK_WAIT_INFINITE && elapsedMs >= maxWaitMs_) {
        return false;
    }
    const uint32_t maxMs = elapsedMs <= 2000   ? 100
                           : elapsedMs < 20000 ? static_cast<uint32_t>(elapsedMs / 10)
                                               : 2000;
    SleepBetween(maxMs / 2, maxMs);
    return true;
}

bool Attempt::IsAhead(const std::string& name, const FileLockMember& member) const {
    return (member.exclusive || own_.exclusive) &&
           (member.number < own_.number || (member.number == own_.number && name < ownName_));
}

int Attempt::FileLockWaitForPossession(const std::string& name, FileLockMember member) {
    const std::string path = directory_ + "/" + name;
    while (IsAhead(name, member)) {
        if (maxWaitMs_ == 0) {
            return EAGAIN;
        }
        const bool local = FileLockIsOfThisHost(member);
        if (!BackOff()) {
            if (local) {
                Log("FILE: %s timeout on '%s' due to a local process '%s'\n", __func__,
                    path.c_str(), member.executionID.c_str());
            } else {
                Log("FILE: %s timeout on '%s' due to another machine '%s'\n", __func__,
                    path.c_str(), member.machineID.c_str());
            }
            return EAGAIN;
        }
        // The name may be somebody else's by now, who waits for us.
        const int error = FileLockMemberValues(path, &member);
        if (error != 0) {
            return error == ENOENT ? 0 : error;
        }
        if (WasReleased(path, member, own_)) {
            return RemoveVoidEntry(path);
        }
        if (!FileLockMayBeAlive(member)) {
            Warning("FILE: %s discarding file '%s'; invalid executionID.\n", __func__,
                    path.c_str());
            return RemoveVoidEntry(path);
        }
    }
    return 0;
}

bool Attempt::AwaitExclusiveMembers() {
    while (
        FindLiveMember(directory_, [](const FileLockMember& member) { return member.exclusive; })) {
        if (!BackOff()) {
            return false;
        }
    }
    return true;
}

std::unique_ptr<FileLockToken> FileLockIntrinsicPortable(const std::string& path,
                                                         const std::string& directory,
                                                         FileLockMode mode, uint32_t maxWaitMs,
                                                         int* error) {
    const uint64_t startMs = NowMs();
    for (;;) {
        Attempt attempt(directory, mode, maxWaitMs, startMs);
        *error = attempt.FileLockCreateEntryDirectory();
        if (mode == FileLockMode::Shared && *error == EACCES && !attempt.AwaitExclusiveMembers()) {
            *error = EAGAIN;
            return nullptr;
        }
        if (mode == FileLockMode::Shared && (*error == EACCES || *error == EROFS)) {
            Warning("FILE: %s implicit %s lock succeeded on '%s'.\n", __func__, "S", path.c_str());
            *error = 0;
            return std::make_unique<FileLockToken>();
        }
        if (*error == 0) {
            *error = attempt.FileLockCreateMemberFile();
        }
        if (*error == 0) {
            *error = attempt.FileLockWaitForMembers();
        }
        if (*error == 0) {
            return attempt.TakeMemberFile();
        }
        if (!attempt.WasTakenForDead()) {
            return nullptr;
        }
    }
}

int Release(FileLockToken& token) {
    if (token.memberFile.empty()) {
        return 0;
    }
    const int error = DeleteOwnMember(token.memberFile);
    // File systems in user space keep a deleted file in its directory as long as it is open.
    token.held.fd.Reset();
    std::string directory;
    File_GetPathName(token.memberFile, &directory, nullptr);
    Posix_Rmdir(directory);  // unless others use it
    return error;
}

// Reports the outcome of a call.
bool Finish(int error, int* errorOut, MsgList* messages) {
    if (errorOut != nullptr) {
        *errorOut = error;
    }
    if (error != 0) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.fileLock.posix)A file locking error (%d) has occurred: %s.",
                       error, Err_ErrnoToString(error));
    }
    return error == 0;
}

// ---- Removing what others have left -------------------------------------------------------------

// Deletes the members of a lock directory that `isStale` names, and the directory when it is empty
// then.
int RemoveMembers(const std::string& directory,
                  const std::function<int(const FileLockMember&, bool* isStale)>& judge) {
    const std::optional<std::vector<std::string>> names = File_ListDirectory(directory);
    if (!names) {
        return errno == ENOENT ? 0 : errno;
    }
    for (const std::string& name : *names) {
        if (!IsEntryName(name) || name[0] != 'M') {
            continue;
        }
        const std::string path = directory + "/" + name;
        FileLockMember member;
        int error = FileLockMemberValues(path, &member);
        bool isStale = false;
        if (error == 0) {
            error = judge(member, &isStale);
        }
        if (error == 0 && isStale) {
            error = FileLockRemoveLockingFile(path);
        }
        if (error != 0 && error != ENOENT) {
            return error;
        }
    }
    Posix_Rmdir(directory);
    return 0;
}

// The entries with the lock suffix beside `path`.
std::vector<std::string> NeighbouringLocks(const std::string& path) {
    std::string directory;
    File_SplitName(path, &directory, nullptr);
    std::vector<std::string> locks;
    for (const std::string& name : File_ListDirectory(directory.empty() ? "." : directory)
                                       .value_or(std::vector<std::string>())) {
        if (name.ends_with(kLockSuffix)) {
            locks.push_back(directory + name);
        }
    }
    return locks;
}

int PurgeLockDirectory(const std::string& lockPath) {
    std::set<std::string> otherHosts;
    int error = RemoveMembers(lockPath, [&](const FileLockMember& member, bool* isStale) {
        if (member.hold == FileLockHold::Held) {
            return EBUSY;
        }
        if (!FileLockIsOfThisHost(member)) {
            otherHosts.insert(member.machineID);
            return 0;
        }
        *isStale = !FileLockMayBeAlive(member);
        return *isStale ? 0 : EBUSY;
    });
    if (error != 0 || otherHosts.empty()) {
        return error;
    }
    for (const std::string& lock : NeighbouringLocks(lockPath)) {
        if (error == 0 && File_IsDirectory(lock) && !File_IsSymbolicLink(lock)) {
            error = RemoveMembers(lock, [&](const FileLockMember& member, bool* isStale) {
                *isStale = member.hold != FileLockHold::Held && !FileLockIsOfThisHost(member) &&
                           otherHosts.contains(member.machineID);
                return 0;
            });
        }
    }
    return error;
}

int PurgeOldStyleLocks(const std::string& lockPath) {
    for (const std::string& lock : NeighbouringLocks(lockPath)) {
        if (File_IsFile(lock)) {
            if (const int error = FileLockRemoveLockingFile(lock)) {
                return error;
            }
        }
    }
    return 0;
}

}  // namespace

std::unique_ptr<FileLockToken> FileLock_Lock(const std::string& path, FileLockMode mode,
                                             uint32_t maxWaitMs, int* error, MsgList* messages) {
    const std::optional<std::string> directory = LockDirectoryOf(path);
    int result = EINVAL;
    std::unique_ptr<FileLockToken> token;
    if (directory) {
        token = FileLockIntrinsicPortable(path, *directory, mode, maxWaitMs, &result);
    }
    if (result == EAGAIN && messages != nullptr) {
        FileLock_ExplainOtherHost(path, mode, messages);
    }
    Finish(result, error, messages);
    return token;
}

bool FileLock_Unlock(std::unique_ptr<FileLockToken> token, int* error, MsgList* messages) {
    const int result = Release(*token);
    token->memberFile.clear();
    return Finish(result, error, messages);
}

void std::default_delete<FileLockToken>::operator()(FileLockToken* token) const {
    ErrnoGuard keep;
    Release(*token);
    delete token;
}

bool FileLock_IsLocked(const std::string& path, int* error, MsgList* messages) {
    const std::optional<std::string> directory = LockDirectoryOf(path);
    if (!directory) {
        return Finish(EINVAL, error, messages);
    }
    const std::optional<std::vector<std::string>> names = File_ListDirectory(*directory);
    Finish(names || errno == ENOENT ? 0 : errno, error, messages);
    return names && std::ranges::any_of(
                        *names, [](const std::string& name) { return name.starts_with('M'); });
}

std::optional<pid_t> FileLock_GetLocalHolder(const std::string& path, FileLockMode mode) {
    const std::optional<std::string> directory = LockDirectoryOf(path);
    pid_t holder = 0;
    const auto isOfThisHost = [&](const FileLockMember& member) {
        const bool isSeen = FileLockIsOfThisHost(member);
        holder = isSeen ? atoi(member.executionID.c_str()) : 0;
        return (isSeen ? holder > 0 : member.hold == FileLockHold::Held) &&
               (member.exclusive || mode == FileLockMode::Exclusive);
    };
    return directory && FindLiveMember(*directory, isOfThisHost) ? std::optional(holder)
                                                                 : std::nullopt;
}

bool FileLock_ExplainOtherHost(const std::string& path, FileLockMode mode, MsgList* messages) {
    const FileLockWish wish = {path, mode};
    return FileLock_ExplainOtherHosts({&wish, 1}, messages);
}

bool FileLock_ExplainOtherHosts(std::span<const FileLockWish> wishes, MsgList* messages) {
    struct Entry {
        std::string path, directory, name;
    };
    std::vector<Entry> entries;
    for (const auto& [path, mode] : wishes) {
        const std::string directory = LockDirectoryOf(path).value_or("");
        for (const std::string& name : ListEntries(directory)) {
            FileLockMember member;
            if (!ReadMember(directory, name, &member) || FileLockIsOfThisHost(member) ||
                !(member.exclusive || mode == FileLockMode::Exclusive) ||
                !FileLockMayBeAlive(member)) {
                continue;
            }
            if (member.hold == FileLockHold::Held) {
                MsgList_Append(messages,
                               "@&!*@*@(msg.fileLock.otherContainer)The file '%s' is in use in "
                               "another container of this host. End the program there first.\n",
                               path.c_str());
                return true;
            }
            entries.push_back({path, directory, name});
        }
    }
    if (entries.size() == 1) {
        const Entry& entry = entries.front();
        MsgList_Append(messages,
                       "@&!*@*@(msg.fileLock.otherHost)The file '%s' is locked by another host or "
                       "container. If nobody uses the file there any more, delete the entry '%s' "
                       "of the lock directory '%s' and try again.\n",
                       entry.path.c_str(), entry.name.c_str(), entry.directory.c_str());
    } else if (!entries.empty()) {
        std::string list;
        for (const Entry& entry : entries) {
            list += entry.directory + "/" + entry.name + "\n";
        }
        MsgList_Append(messages,
                       "@&!*@*@(msg.fileLock.otherHosts)The file '%s' and others are locked by "
                       "another host or container. If nobody uses them there any more, delete "
                       "these entries of their lock directories and try again:\n%s",
                       entries.front().path.c_str(), list.c_str());
    }
    return !entries.empty();
}

bool FileLock_RemoveLockDirectory(const std::string& path, int* error, MsgList* messages) {
    const std::string lockPath = path + kLockSuffix;
    struct stat status;
    int result = 0;
    if (Posix_Lstat(lockPath, &status) != 0) {
        result = errno;
    } else if (S_ISDIR(status.st_mode)) {
        result = File_DeleteDirectoryTree(lockPath) ? 0 : errno;
    } else if (S_ISREG(status.st_mode)) {
        result = FileLockRemoveLockingFile(lockPath);
    } else {
        result = EINVAL;
    }
    return Finish(result == ENOENT ? 0 : result, error, messages);
}

bool FileLock_PurgeStale(const std::string& path, int* error, MsgList* messages) {
    const std::string lockPath = path + kLockSuffix;
    struct stat status;
    int result;
    if (Posix_Lstat(lockPath, &status) != 0) {
        result = errno == ENOENT ? 0 : errno;
    } else if (S_ISDIR(status.st_mode)) {
        result = PurgeLockDirectory(lockPath);
    } else {
        result = S_ISREG(status.st_mode) ? PurgeOldStyleLocks(lockPath) : EINVAL;
    }
    return Finish(result, error, messages);
}
