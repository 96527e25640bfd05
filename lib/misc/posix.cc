// Host calls with UTF-8 names: files, mounts, the environment, programs, output.
// Entries of accounts and mount tables are defined in posixEntries.cc.
#include "lib/misc/posix.h"

#include <dlfcn.h>
#include <sys/mount.h>

#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdlib>
#include <mutex>
#include <set>
#include <string_view>

#include "lib/misc/encoding/localText.h"
#include "lib/misc/errnoGuard.h"
#include "lib/string/str.h"

// Files and directories

int Posix_Open(const std::string& path, int flags, mode_t mode) {
    LocalName name(path);
    return name ? open(name.Get(), flags, mode) : -1;
}

int Posix_Creat(const std::string& path, mode_t mode) {
    return Posix_Open(path, O_WRONLY | O_CREAT | O_TRUNC, mode);
}

FILE* Posix_Fopen(const std::string& path, const char* mode) {
    LocalName name(path);
    return name ? fopen(name.Get(), mode) : nullptr;
}

FILE* Posix_Freopen(const char* path, const char* mode, FILE* stream) {
    LocalName name(path);
    return name ? freopen(name.Get(), mode, stream) : nullptr;
}

int Posix_Stat(const std::string& path, struct stat* status) {
    LocalName name(path);
    return name ? stat(name.Get(), status) : -1;
}

int Posix_Lstat(const std::string& path, struct stat* status) {
    LocalName name(path);
    return name ? lstat(name.Get(), status) : -1;
}

int Posix_Statfs(const std::string& path, struct statfs* status) {
    LocalName name(path);
    return name ? statfs(name.Get(), status) : -1;
}

int Posix_Access(const std::string& path, int mode) {
    LocalName name(path);
    return name ? access(name.Get(), mode) : -1;
}

int Posix_EuidAccess(const std::string& path, int mode) {
    LocalName name(path);
    return name ? euidaccess(name.Get(), mode) : -1;
}

int Posix_Chmod(const std::string& path, mode_t mode) {
    LocalName name(path);
    return name ? chmod(name.Get(), mode) : -1;
}

int Posix_Chown(const std::string& path, uid_t owner, gid_t group) {
    LocalName name(path);
    return name ? chown(name.Get(), owner, group) : -1;
}

int Posix_Lchown(const std::string& path, uid_t owner, gid_t group) {
    LocalName name(path);
    return name ? lchown(name.Get(), owner, group) : -1;
}

int Posix_Rename(const std::string& from, const std::string& to) {
    LocalName fromName(from);
    LocalName toName(to);
    return fromName && toName ? rename(fromName.Get(), toName.Get()) : -1;
}

int Posix_Link(const std::string& existing, const std::string& path) {
    LocalName existingName(existing);
    LocalName name(path);
    return existingName && name ? link(existingName.Get(), name.Get()) : -1;
}

int Posix_Symlink(const std::string& target, const std::string& path) {
    LocalName targetName(target);
    LocalName name(path);
    return targetName && name ? symlink(targetName.Get(), name.Get()) : -1;
}

int Posix_Unlink(const std::string& path) {
    LocalName name(path);
    return name ? unlink(name.Get()) : -1;
}

int Posix_Rmdir(const std::string& path) {
    LocalName name(path);
    return name ? rmdir(name.Get()) : -1;
}

int Posix_Mkdir(const std::string& path, mode_t mode) {
    LocalName name(path);
    return name ? mkdir(name.Get(), mode) : -1;
}

int Posix_Mkfifo(const std::string& path, mode_t mode) {
    LocalName name(path);
    return name ? mkfifo(name.Get(), mode) : -1;
}

int Posix_Mknod(const std::string& path, mode_t mode, dev_t device) {
    LocalName name(path);
    return name ? mknod(name.Get(), mode, device) : -1;
}

int Posix_Chdir(const std::string& path) {
    LocalName name(path);
    return name ? chdir(name.Get()) : -1;
}

int Posix_Truncate(const std::string& path, off_t length) {
    LocalName name(path);
    return name ? truncate(name.Get(), length) : -1;
}

int Posix_Utime(const std::string& path, const struct utimbuf* times) {
    LocalName name(path);
    return name ? utime(name.Get(), times) : -1;
}

int Posix_Utimes(const std::string& path, const struct timeval times[2]) {
    LocalName name(path);
    return name ? utimes(name.Get(), times) : -1;
}

long Posix_Pathconf(const std::string& path, int name) {
    LocalName local(path);
    return local ? pathconf(local.Get(), name) : -1;
}

DIR* Posix_OpenDir(const std::string& path) {
    LocalName name(path);
    return name ? opendir(name.Get()) : nullptr;
}

std::optional<std::string> Posix_RealPath(const std::string& path) {
    LocalName name(path);
    char canonical[PATH_MAX];
    if (!name || realpath(name.Get(), canonical) == nullptr) {
        return std::nullopt;
    }
    std::optional<std::string> utf8 = LocalText_ToUtf8(canonical);
    if (!utf8) {
        errno = EINVAL;
    }
    return utf8;
}

std::optional<std::string> Posix_ReadLink(const std::string& path) {
    LocalName name(path);
    if (!name) {
        return std::nullopt;
    }
    for (size_t size = 2048;; size += 1024) {
        std::string target(size, '\0');
        ssize_t length = readlink(name.Get(), target.data(), size);
        if (length < 0) {
            return std::nullopt;
        }
        // A link that fills the buffer may have been cut.
        if (static_cast<size_t>(length) < size) {
            return LocalText_ToUtf8(target.c_str());
        }
    }
}

std::optional<std::string> Posix_MkTemp(const std::string& pathTemplate) {
    LocalName name(pathTemplate);
    if (!name) {
        return std::nullopt;
    }
    std::string path = name.Get();
    int fd = mkstemp(path.data());
    if (fd < 0) {
        return std::nullopt;
    }
    close(fd);
    unlink(path.c_str());
    return LocalText_ToUtf8(path.c_str());
}

// Mounts

int Posix_Mount(const char* source, const std::string& target, const char* type,
                unsigned long flags, const void* data) {
    LocalName sourceName(source);
    LocalName targetName(target);
    return sourceName && targetName ? mount(sourceName.Get(), targetName.Get(), type, flags, data)
                                    : -1;
}

int Posix_Umount(const std::string& target) {
    LocalName name(target);
    return name ? umount(name.Get()) : -1;
}

FILE* Posix_Setmntent(const std::string& table, const char* mode) {
    LocalName name(table);
    return name ? setmntent(name.Get(), mode) : nullptr;
}

// The environment

const char* Posix_Getenv(const std::string& name) {
    LocalName local(name);
    const char* hostValue = local ? getenv(local.Get()) : nullptr;
    if (hostValue == nullptr) {
        return nullptr;
    }
    ErrnoGuard keep;
    std::optional<std::string> value = LocalText_ToUtf8(hostValue);
    if (!value) {
        return nullptr;
    }
    // Every value that was ever asked for stays, one copy of each, since callers keep them.
    static std::mutex lock;
    static auto& values = *new std::set<std::string>;
    std::lock_guard guard(lock);
    return values.insert(std::move(*value)).first->c_str();
}

int Posix_Setenv(const std::string& name, const std::string& value, bool overwrite) {
    LocalName localName(name);
    LocalName localValue(value);
    return localName && localValue ? setenv(localName.Get(), localValue.Get(), overwrite) : -1;
}

int Posix_Unsetenv(const std::string& name) {
    LocalName local(name);
    return local ? unsetenv(local.Get()) : -1;
}

int Posix_Putenv(char* assignment) { return putenv(assignment); }

// Programs

int Posix_System(const char* command) {
    LocalName name(command);
    return name ? system(name.Get()) : -1;
}

FILE* Posix_Popen(const std::string& command, const char* mode) {
    LocalName name(command);
    return name ? popen(name.Get(), mode) : nullptr;
}

namespace {

std::vector<std::string> CollectArguments(const char* first, va_list rest) {
    std::vector<std::string> arguments;
    for (const char* next = first; next != nullptr; next = va_arg(rest, const char*)) {
        arguments.emplace_back(next);
    }
    return arguments;
}

}  // namespace

int Posix_Execl(const std::string& path, const char* argument, ...) {
    va_list rest;
    va_start(rest, argument);
    std::vector<std::string> arguments = CollectArguments(argument, rest);
    va_end(rest);
    return Posix_Execv(path, arguments);
}

int Posix_Execlp(const std::string& file, const char* argument, ...) {
    va_list rest;
    va_start(rest, argument);
    std::vector<std::string> arguments = CollectArguments(argument, rest);
    va_end(rest);
    return Posix_Execvp(file, arguments);
}

int Posix_Execv(const std::string& path, const std::vector<std::string>& arguments) {
    LocalName name(path);
    LocalList list(arguments);
    return name && list ? execv(name.Get(), list.Get()) : -1;
}

int Posix_Execvp(const std::string& file, const std::vector<std::string>& arguments) {
    LocalName name(file);
    LocalList list(arguments);
    return name && list ? execvp(name.Get(), list.Get()) : -1;
}

int Posix_Execve(const std::string& path, const std::vector<std::string>& arguments,
                 const std::vector<std::string>& environment) {
    LocalName name(path);
    LocalList list(arguments);
    LocalList variables(environment);
    return name && list && variables ? execve(name.Get(), list.Get(), variables.Get()) : -1;
}

void* Posix_Dlopen(const char* path, int flags) {
    LocalName name(path);
    return name ? dlopen(name.Get(), flags) : nullptr;
}

// Output

namespace {

int PrintV(FILE* stream, const char* format, va_list args) {
    const std::optional<std::string> text = Str_Vasprintf(format, args);
    if (!text) {
        return -1;
    }
    LocalName local(*text);
    return local ? fprintf(stream, "%s", local.Get()) : -1;
}

}  // namespace

int Posix_Printf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    int written = PrintV(stdout, format, args);
    va_end(args);
    return written;
}

int Posix_Fprintf(FILE* stream, const char* format, ...) {
    va_list args;
    va_start(args, format);
    int written = PrintV(stream, format, args);
    va_end(args);
    return written;
}

void Posix_Perror(const char* message) {
    ErrnoGuard keep;
    const int error = errno;
    LocalName local(message);
    errno = error;
    perror(local ? local.Get() : nullptr);
}
