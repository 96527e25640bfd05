// Calls of the host that take or return names, in UTF-8.
//
// Inside the process every text is UTF-8; the host's library expects names in the local encoding.
// Each call below converts its names, makes the host call of the same name and returns its result
// and errno. Only these calls may be used for paths, commands, the environment, accounts and mount
// tables.
//
// A name that isn't valid UTF-8, has no form in the local encoding or holds a NUL fails with EINVAL
// before the host is asked. A call that succeeds leaves errno alone. A null `const char*` name is
// passed on as null. All calls are thread-safe unless they say otherwise, and block as the host
// call does.
#pragma once

#include <dirent.h>
#include <fcntl.h>
#include <grp.h>
#include <mntent.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/time.h>
#include <sys/types.h>
#include <unistd.h>
#include <utime.h>

#include <cstdio>
#include <optional>
#include <string>
#include <vector>

// Files and directories: -1 or null on failure.
int Posix_Open(const std::string& path, int flags, mode_t mode = 0);
int Posix_Creat(const std::string& path, mode_t mode);
FILE* Posix_Fopen(const std::string& path, const char* mode);
FILE* Posix_Freopen(const char* path, const char* mode, FILE* stream);
int Posix_Stat(const std::string& path, struct stat* status);
int Posix_Lstat(const std::string& path, struct stat* status);
int Posix_Statfs(const std::string& path, struct statfs* status);
int Posix_Access(const std::string& path, int mode);      // as the real user
int Posix_EuidAccess(const std::string& path, int mode);  // as the effective user
int Posix_Chmod(const std::string& path, mode_t mode);
int Posix_Chown(const std::string& path, uid_t owner, gid_t group);
int Posix_Lchown(const std::string& path, uid_t owner, gid_t group);
int Posix_Rename(const std::string& from, const std::string& to);
int Posix_Link(const std::string& existing, const std::string& path);
int Posix_Symlink(const std::string& target, const std::string& path);
int Posix_Unlink(const std::string& path);
int Posix_Rmdir(const std::string& path);
int Posix_Mkdir(const std::string& path, mode_t mode);
int Posix_Mkfifo(const std::string& path, mode_t mode);
int Posix_Mknod(const std::string& path, mode_t mode, dev_t device);
int Posix_Chdir(const std::string& path);
int Posix_Truncate(const std::string& path, off_t length);
int Posix_Utime(const std::string& path, const struct utimbuf* times);
int Posix_Utimes(const std::string& path, const struct timeval times[2]);
long Posix_Pathconf(const std::string& path, int name);
DIR* Posix_OpenDir(const std::string& path);  // closed with closedir

// The canonical absolute path, every symbolic link resolved. EINVAL also if that isn't text.
std::optional<std::string> Posix_RealPath(const std::string& path);
// The text of a symbolic link.
std::optional<std::string> Posix_ReadLink(const std::string& path);
// A name that no file has at the moment, from a template that ends in "XXXXXX". Nothing is left
// behind: whoever uses the name must create it exclusively.
std::optional<std::string> Posix_MkTemp(const std::string& pathTemplate);

// Mounts. `type` and `data` reach the host unconverted.
int Posix_Mount(const char* source, const std::string& target, const char* type,
                unsigned long flags, const void* data);
int Posix_Umount(const std::string& target);
FILE* Posix_Setmntent(const std::string& table, const char* mode);  // closed with endmntent
// The next entry of the table, null at its end. The entry belongs to the calling thread and lives
// until its next call. A text that doesn't convert gives null with ENOMEM.
struct mntent* Posix_Getmntent(FILE* table);
// The same with the caller's buffer; null with ERANGE when the texts don't fit.
struct mntent* Posix_Getmntent_r(FILE* table, struct mntent* entry, char* buffer, int size);

// The environment. A value that Posix_Getenv returned is never freed, also when the variable
// changes; while it doesn't change, every call returns the same pointer. Null when not set.
const char* Posix_Getenv(const std::string& name);
int Posix_Setenv(const std::string& name, const std::string& value, bool overwrite);
int Posix_Unsetenv(const std::string& name);
// The environment keeps the caller's "NAME=value" itself, in the local encoding.
int Posix_Putenv(char* assignment);

// Programs. The exec calls return only on failure, with -1. Between fork and exec in a process with
// threads use Process_Spawn (lib/misc/host/process.h): these calls allocate.
int Posix_System(const char* command);
FILE* Posix_Popen(const std::string& command, const char* mode);  // closed with pclose
int Posix_Execl(const std::string& path, const char* argument, ...) __attribute__((sentinel));
int Posix_Execlp(const std::string& file, const char* argument, ...) __attribute__((sentinel));
int Posix_Execv(const std::string& path, const std::vector<std::string>& arguments);
int Posix_Execvp(const std::string& file, const std::vector<std::string>& arguments);
int Posix_Execve(const std::string& path, const std::vector<std::string>& arguments,
                 const std::vector<std::string>& environment);
void* Posix_Dlopen(const char* path, int flags);

// Accounts. The entries belong to the calling thread and live until its next call of the same
// family (users, groups). Null when there is no such entry; errno tells a failure (ENOMEM: a text
// doesn't convert).
struct passwd* Posix_Getpwnam(const std::string& name);
struct passwd* Posix_Getpwuid(uid_t uid);
struct passwd* Posix_Getpwent();  // one iteration for the whole process
void Posix_Endpwent();
struct group* Posix_Getgrnam(const std::string& name);

// The same with the caller's buffer. Return 0 or an error number, ERANGE when the texts don't fit;
// `*found` is `entry`, or null when there is no such entry.
int Posix_Getpwnam_r(const std::string& name, struct passwd* entry, char* buffer, size_t size,
                     struct passwd** found);
int Posix_Getpwuid_r(uid_t uid, struct passwd* entry, char* buffer, size_t size,
                     struct passwd** found);
int Posix_Getgrnam_r(const std::string& name, struct group* entry, char* buffer, size_t size,
                     struct group** found);

// The groups of a user. `*count` holds the capacity of `groups` and becomes the number of groups;
// returns that number, or -1 when they don't fit.
int Posix_GetGroupList(const std::string& user, gid_t baseGroup, gid_t* groups, int* count);

// Text for people, in the local encoding. Return the number of bytes written or -1.
int Posix_Printf(const char* format, ...) __attribute__((format(printf, 1, 2)));
int Posix_Fprintf(FILE* stream, const char* format, ...) __attribute__((format(printf, 2, 3)));
void Posix_Perror(const char* message);
