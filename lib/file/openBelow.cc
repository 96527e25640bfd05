/*
 * Opens a directory by a path relative to another one without letting the path lead out of it. A
 * single openat2 call does this where the host permits it; otherwise the path is walked a name at
 * a time, with a callback that refuses links and "..". The walk keeps the names still to visit on
 * a stack and the current directory as a descriptor, and hands back the last directory with the
 * final name.
 */
#include "lib/file/openBelow.h"

#include <fcntl.h>
#include <limits.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

namespace {

constexpr int kDirectoryFlags = O_PATH | O_DIRECTORY | O_CLOEXEC;
constexpr int kMaxLinks = 40;  // as the kernel has it

// Adds the components of the path, the first one last.
void PushComponents(std::string_view path, std::vector<std::string>* names) {
    if (path.ends_with('/')) {
        names->emplace_back(".");
    }
    // Works from the end, so that the first component lands on top of the stack. "a//b/" adds ".",
    // "b", "a": empty names between slashes are dropped, and the "." makes the walk enter b as a
    // directory.
    while (!path.empty()) {
        const size_t slash = path.rfind('/');
        const std::string_view name = path.substr(slash == std::string_view::npos ? 0 : slash + 1);
        if (!name.empty()) {
            names->emplace_back(name);
        }
        path = path.substr(0, slash == std::string_view::npos ? 0 : slash);
    }
}

// 0 when the directory's entry is a link, whose target is then known.
int ReadLink(int directory, const std::string& name, std::string* target) {
    char text[PATH_MAX];
    const ssize_t length = readlinkat(directory, name.c_str(), text, sizeof text);
    if (length < 0) {
        return errno;
    }
    target->assign(text, static_cast<size_t>(length));
    // A full buffer may hold a cut target, since readlinkat reports no error for that.
    return length == sizeof text ? ENAMETOOLONG : 0;
}

// For kernels without openat2, and containers whose filters refuse it.
Descriptor OpenStepwise(int root, const std::string& path) {
    const auto step = [](int /*directory*/, const std::string& name, FileWalkKind kind) {
        return kind == FileWalkKind::Link ? ELOOP : name == ".." ? EXDEV : 0;
    };
    FileWalkEnd end;
    // The walk would start at the root for such a path without asking the step, so it is refused
    // beforehand.
    const int error = path.starts_with('/') ? EXDEV : File_WalkPath(root, path, step, &end);
    if (error != 0) {
        errno = error;
        return {};
    }
    // The walk succeeds on a missing leaf too, so its ENOENT comes from here. O_NOFOLLOW is needed
    // because the leaf may have become a link since the step saw it.
    return Descriptor(openat(end.directory.Get(), end.leaf.c_str(), kDirectoryFlags | O_NOFOLLOW));
}

}  // namespace

Descriptor File_OpenDirectoryBelow(int root, const std::string& path) {
    open_how how = {};
    how.flags = kDirectoryFlags;
    how.resolve = RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS;
    const char* name = path.empty() ? "." : path.c_str();
    Descriptor opened(static_cast<int>(syscall(SYS_openat2, root, name, &how, sizeof how)));
    return opened || (errno != ENOSYS && errno != EPERM) ? std::move(opened)
                                                         : OpenStepwise(root, path);
}

int File_WalkPath(int start, std::string_view path, const FileWalkStep& step, FileWalkEnd* end) {
    std::vector<std::string> names;
    PushComponents(path, &names);
    Descriptor directory(openat(start, path.starts_with('/') ? "/" : ".", kDirectoryFlags));
    for (int links = 0; directory;) {
        const std::string name = names.empty() ? "." : std::move(names.back());
        const bool isLast = names.size() <= 1;
        if (!names.empty()) {
            names.pop_back();
        }
        if (name == ".") {
            if (isLast) {
                *end = {std::move(directory), name};
                return 0;
            }
            continue;
        }
        // With these flags a link gives ENOTDIR, but so does a plain file; ReadLink then tells
        // them apart.
        Descriptor next(openat(directory.Get(), name.c_str(), kDirectoryFlags | O_NOFOLLOW));
        const int error = next ? 0 : errno;
        std::string target;
        const bool isLink = error == ENOTDIR && ReadLink(directory.Get(), name, &target) == 0;
        const FileWalkKind kind = isLink            ? FileWalkKind::Link
                                  : error == ENOENT ? FileWalkKind::Missing
                                                    : FileWalkKind::Other;
        if (const int refused = step(directory.Get(), name, kind); refused != 0) {
            return refused;
        }
        if (isLink) {
            if (++links > kMaxLinks || target.empty()) {
                return ELOOP;
            }
            // The target's names go on top of those left. A relative target continues from the
            // directory that holds the link.
            PushComponents(target, &names);
            if (target.starts_with('/')) {
                directory.Reset(open("/", kDirectoryFlags));
            }
        } else if (isLast && name != "..") {
            *end = {std::move(directory), name};
            // Reached even when opening the last name failed, so a missing or plain file can be
            // the leaf.
            return 0;
        } else if (!next) {
            return error;
        } else {
            directory = std::move(next);
        }
    }
    return errno;
}
