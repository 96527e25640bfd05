// Directories, and paths as the host sees them.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/localText.h"
#include "lib/misc/posix.h"
#include "lib/unicode/unicode.h"

bool File_IsDirectory(const std::string& path) {
    struct stat status;
    return Posix_Stat(path, &status) == 0 && S_ISDIR(status.st_mode);
}

std::optional<std::vector<std::string>> File_ListDirectory(const std::string& directory) {
    DIR* stream = Posix_OpenDir(directory);
    if (stream == nullptr) {
        return std::nullopt;
    }
    std::vector<std::string> names;
    const dirent* entry;
    while (errno = 0, (entry = readdir(stream)) != nullptr) {
        const std::string_view name = entry->d_name;
        if (name == "." || name == "..") {
            continue;
        }
        if (std::optional<std::string> text = LocalText_ToUtf8(entry->d_name)) {
            names.push_back(*std::move(text));
        } else {
            Warning("%s: file '%s' in directory '%s' cannot be converted to UTF8\n", __func__,
                    Unicode_EscapeBuffer(entry->d_name, -1, UnicodeEncoding::Utf8).c_str(),
                    directory.c_str());
        }
    }
    const int error = errno;
    closedir(stream);
    errno = error;
    return error == 0 ? std::optional(names) : std::nullopt;
}

std::optional<std::string> File_FullPath(const std::string& path) {
    std::string full = path;
    if (!path.starts_with('/')) {
        const std::optional<std::string> current = Posix_RealPath(".");
        if (!current) {
            return std::nullopt;
        }
        full = path.empty() ? *current : *current + "/" + path;
    }
    // The longest part that exists is resolved, the rest stands as it is.
    for (size_t end = full.size(); end > 0; end = full.rfind('/', end - 1)) {
        if (std::optional<std::string> real = Posix_RealPath(full.substr(0, end))) {
            return *real == "/" && end < full.size() ? full.substr(end) : *real + full.substr(end);
        }
    }
    return full;
}

bool File_CreateDirectoryHierarchy(const std::string& path, mode_t mode, std::string* topmost) {
    if (topmost != nullptr) {
        topmost->clear();
    }
    for (size_t end = 0; end < path.size();) {
        end = std::min(path.find('/', end + 1), path.size());
        const std::string directory = path.substr(0, end);
        if (Posix_Mkdir(directory, mode) == 0) {
            if (topmost != nullptr && topmost->empty()) {
                *topmost = directory;
            }
        } else {
            int error = errno;
            if (error == EEXIST) {
                if (File_IsDirectory(directory)) {
                    continue;
                }
                error = ENOTDIR;
            }
            Log("FILE: %s: Failure on '%s'. Error = %d\n", __func__, directory.c_str(), error);
            errno = error;
            return false;
        }
    }
    return true;
}
