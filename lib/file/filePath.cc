// Paths as texts, and the paths of the host.
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "lib/file/file.h"
#include "lib/file/fileInt.h"
#include "lib/log/log.h"
#include "lib/misc/allocate.h"
#include "lib/misc/encoding/localText.h"
#include "lib/misc/err.h"
#include "lib/misc/errnoGuard.h"
#include "lib/misc/posix.h"
#include "lib/user/msg.h"

namespace {

std::string_view WithoutTrailingSlashes(std::string_view path) {
    return path.substr(0, path.find_last_not_of('/') + 1);
}

// Where the extension of the file's name begins; the path's length without one.
size_t ExtensionStart(std::string_view path) {
    const size_t dot = path.rfind('.');
    const size_t slash = path.rfind('/');
    const bool inName = slash == std::string_view::npos || dot > slash;
    return dot != std::string_view::npos && inName ? dot : path.size();
}

void Store(std::string* output, std::string_view text) {
    if (output != nullptr) {
        *output = text;
    }
}

// Calls `use` with each element of a search path until it returns true.
template <typename Use>
void ForEachElement(std::string_view searchPath, Use use) {
    while (!searchPath.empty()) {
        const size_t end = std::min(searchPath.find(';'), searchPath.size());
        if (use(searchPath.substr(0, end))) {
            return;
        }
        searchPath.remove_prefix(std::min(end + 1, searchPath.size()));
    }
}

}  // namespace

// ---- Texts --------------------------------------------------------------------------------------

void File_SplitName(std::string_view path, std::string* directory, std::string* baseName) {
    const size_t name = path.rfind('/') + 1;  // 0 without a directory
    const std::string_view base = path.substr(name);
    path = path.substr(0, name);
    Store(baseName, base);
    Store(directory, path);
}

void File_GetPathName(std::string_view path, std::string* directory, std::string* baseName) {
    File_SplitName(path, directory, baseName);
    if (directory != nullptr) {
        directory->resize(WithoutTrailingSlashes(*directory).size());
    }
}

std::string File_TrimTrailingSlashes(std::string_view path) {
    return std::string(WithoutTrailingSlashes(path));
}

std::string File_PathJoin(std::string_view directory, std::string_view name) {
    name.remove_prefix(std::min(name.find_first_not_of('/'), name.size()));
    return std::string(WithoutTrailingSlashes(directory)).append("/").append(name);
}

bool File_ToParentDirectory(std::string* path) {
    if (*path == "/") {
        return true;
    }
    File_GetPathName(File_TrimTrailingSlashes(*path), path, nullptr);
    if (path->empty()) {
        *path = "/";
    }
    return false;
}

std::string File_DropExtension(std::string_view path) {
    return std::string(path.substr(0, ExtensionStart(path)));
}

std::string File_ReplaceExtension(std::string_view path, std::string_view extension,
                                  std::initializer_list<std::string_view> replaced) {
    const size_t start = ExtensionStart(path);
    const bool replace =
        replaced.size() == 0 || std::ranges::find(replaced, path.substr(start)) != replaced.end();
    return std::string(replace ? path.substr(0, start) : path).append(extension);
}

std::optional<std::string> File_ReplacePathPrefix(std::string_view path,
                                                  std::span<const FilePathPrefix> prefixes) {
    for (const FilePathPrefix& prefix : prefixes) {
        const std::string_view from = WithoutTrailingSlashes(prefix.from);
        if (path.starts_with(from) && (path.size() == from.size() || path[from.size()] == '/')) {
            return File_TrimTrailingSlashes(prefix.to).append(path.substr(from.size()));
        }
    }
    return std::nullopt;
}

std::string File_PrependToPath(std::string_view searchPath, std::string_view element) {
    std::string path(element);
    bool removed = false;
    ForEachElement(searchPath, [&](std::string_view old) {
        if (!removed && old == element) {
            removed = true;
        } else {
            path.append(";").append(old);
        }
        return false;
    });
    return path;
}

std::optional<std::string> File_FindFileInSearchPath(const std::string& name,
                                                     std::string_view searchPath,
                                                     const std::string& currentDirectory) {
    const auto exists = [](const std::string& path) { return Posix_EuidAccess(path, F_OK) == 0; };
    const bool absolute = File_IsFullPath(name);
    std::string candidate = absolute ? name : currentDirectory + "/" + name;
    if (exists(candidate)) {
        return File_FullPath(candidate);
    }
    std::optional<std::string> found;
    if (name.find('/') == std::string::npos) {
        ForEachElement(searchPath, [&](std::string_view element) {
            if (element.empty()) {
                return false;
            }
            candidate = File_IsFullPath(element) ? std::string(element)
                                                 : currentDirectory + "/" + std::string(element);
            candidate.append("/").append(name);
            if (!exists(candidate)) {
                return false;
            }
            found = File_FullPath(candidate);
            return true;
        });
    }
    return found;
}

// ---- The host's paths ---------------------------------------------------------------------------

std::optional<std::string> File_Cwd() {
    const HeapPtr<char> local(getcwd(nullptr, 0));
    if (local != nullptr) {
        return LocalText_ToUtf8(local.get());
    }
    ErrnoGuard keep;
    Warning("FILE: %s: getcwd() failed: %s\n", __func__, Err_LastErrnoString());
    Msg_AppendFormatted(
        "@&!*@*@(msg.filePosix.getcwd)Unable to retrieve the current working directory: %s. Check "
        "if the directory has been deleted or unmounted.\n",
        Err_LastErrnoString());
    return std::nullopt;
}

std::string FileNearestExistingAncestor(const std::string& path) {
    std::string ancestor = path;
    struct stat status;
    while (!ancestor.empty() && Posix_Stat(ancestor, &status) != 0) {
        const size_t slash = ancestor.rfind('/');
        ancestor.resize(slash == std::string::npos ? 0 : slash);
    }
    return !ancestor.empty() ? ancestor : File_IsFullPath(path) ? "/" : ".";
}

std::optional<std::string> File_FullPath(const std::string& path) {
    std::string full = path;
    if (!File_IsFullPath(path)) {
        const std::optional<std::string> current = File_Cwd();
        if (!current || path.empty()) {
            return current;
        }
        full = File_PathJoin(*current, path);
    }
    if (std::optional<std::string> real = Posix_RealPath(full)) {
        return real;
    }
    const std::string ancestor = FileNearestExistingAncestor(full);
    if (const std::optional<std::string> real = Posix_RealPath(ancestor)) {
        full = File_PathJoin(*real, std::string_view(full).substr(ancestor.size()));
    }
    const auto bothSlashes = [](char a, char b) { return a == '/' && b == '/'; };
    full.erase(std::unique(full.begin(), full.end(), bothSlashes), full.end());
    return full;
}
