#include "lib/dnd/uriList.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "lib/http/httpUtil.h"
#include "lib/log/log.h"

namespace {

constexpr std::string_view kLineEnds = "\r\n";
constexpr std::string_view kFilePrefixes[] = {"file://", "file:"};
constexpr std::string_view kOtherSchemes[] = {"ssh", "sftp", "smb", "dav", "davs", "ftp"};

}  // namespace

std::optional<std::string> DnD_UriListGetNextFile(std::string_view list, size_t* index) {
    std::string_view line = list.substr(std::min(*index, list.size()));
    if (line.empty()) {
        return {};
    }
    line = line.substr(0, line.find_first_of(kLineEnds));
    const size_t next = list.find_first_not_of(kLineEnds, *index + line.size());
    const auto prefix = std::ranges::find_if(
        kFilePrefixes, [&](std::string_view each) { return line.starts_with(each); });
    if (prefix != std::end(kFilePrefixes)) {
        line.remove_prefix(prefix->size());
    } else if (std::ranges::none_of(
                   kOtherSchemes, [&](std::string_view each) { return line.starts_with(each); })) {
        Log("%s: the URI list did not begin with %s or %s\n", "DnDUriListGetFile",
            kFilePrefixes[0].data(), kFilePrefixes[1].data());
        return {};
    }
    *index = std::min(next, list.size());
    std::string file(line);
    if (HttpUtil_PercentDecode(&file) != HttpDecodeResult::Decoded) {
        Log("%s: error unescaping filename\n", __func__);
        return {};
    }
    return file;
}

bool DnD_ClearStagingDir(const std::string& directory) {
    std::error_code error;
    std::filesystem::directory_iterator entries(directory, error);
    if (error) {
        return error == std::errc::no_such_file_or_directory;
    }
    bool ok = true;
    for (; entries != std::filesystem::directory_iterator(); entries.increment(error)) {
        std::error_code failure;
        std::filesystem::remove_all(entries->path(), failure);
        ok = ok && !failure;
    }
    return ok && !error;
}

bool DnD_IsSharedStagingDir(const std::string& directory) {
    constexpr mode_t kMask = S_ISVTX | ACCESSPERMS;
    struct stat status;
    return stat(directory.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
           (status.st_mode & kMask) == kMask;
}

bool DnD_MakeStagingDirShared(const std::string& directory) {
    return chmod(directory.c_str(), S_ISVTX | ACCESSPERMS) == 0;
}

bool DnD_IsStagingDirOwned(const std::string& directory) {
    struct stat status;
    return stat(directory.c_str(), &status) == 0 && status.st_uid == geteuid();
}

bool DnD_MakeStagingDirPrivate(const std::string& directory) {
    return chmod(directory.c_str(), 0755) == 0;
}
