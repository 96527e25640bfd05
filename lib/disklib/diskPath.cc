// Names and paths of disks.
#include "lib/disklib/diskPath.h"

#include <algorithm>
#include <cerrno>

#include "lib/disklib/descriptor/descriptor.h"
#include "lib/disklib/plugin/diskPlugin.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/string/str.h"

namespace {

// Turns disk paths and addresses into other names: the directory a descriptor's files lie in, the
// names of extents and legacy members, the form that goes to the log, and the hint by which a
// child finds its parent. Most of it is plain string work without any state; a few functions ask
// the file system to resolve symbolic links or compare directories. DiskLib_ParentHintForChild
// makes the hint that DiskLib_ResolveParentPath later turns back into a path, so the two have to
// agree on what a bare name means.
constexpr std::string_view kSchemesWithSecrets[] = {"authd://", "jypa-nfc://", "jypa-nfcssl://",
                                                    "ha-nfc://", "ha-nfcssl://"};

// Where the extension of the file's name begins; the path's end when it has none.
size_t ExtensionOf(std::string_view path) {
    // Looking for both characters at once stops at the last slash, so the dot in "a.b/disk" isn't
    // taken for an extension.
    const size_t dot = path.find_last_of("./");
    return dot == path.npos || path[dot] == '/' ? path.size() : dot;
}

std::string Inserted(std::string_view path, size_t at, const std::string& text) {
    return std::string(path).insert(at, text);
}

}  // namespace

// The colon must come after an '@': "u@h:p" is an address, "h:p" and "h:p@x" are not. Without an
// '@' the inner search gives npos, and a search that starts there finds nothing.
bool DiskLibIsNbdAddress(std::string_view path) {
    // A full path is a file of this host, whatever its directories are called.
    return !File_IsFullPath(path) && path.find(':', path.find('@')) != path.npos;
}

bool DiskLibIsURI(std::string_view path) {
    return path.find("://") != path.npos || DiskLibIsNbdAddress(path);
}

std::string DiskLibPathForLog(const std::string& path) {
    if (const std::optional<DiskLibPluginRef> reference = DiskLibPlugin_FindForPath(path)) {
        return DiskLibPlugin_PathForLog(*reference);
    }
    if (!DiskLibIsNbdAddress(path) ||
        std::ranges::none_of(kSchemesWithSecrets,
                             [&](std::string_view scheme) { return path.starts_with(scheme); })) {
        return path;
    }
    return path.substr(0, path.find_first_of("?!", path.find(':', path.find('@'))));
}

std::string DiskLibPathDirectory(std::string_view path) {
    std::string directory;
    File_GetPathName(path, &directory, nullptr);
    // An empty directory has two meanings: "/disk" lies in the root and "disk" in the current
    // directory.
    return !directory.empty() ? directory : File_IsFullPath(path) ? "/" : ".";
}

std::string DiskLibBaseName(std::string_view path) {
    std::string name;
    File_GetPathName(path, nullptr, &name);
    return name;
}

std::string DiskLibPathBeside(std::string_view descriptorPath, const std::string& name) {
    return File_IsFullPath(name) ? name : File_PathJoin(DiskLibPathDirectory(descriptorPath), name);
}

bool DiskLibLiesBeside(const std::string& descriptorPath, const std::string& file) {
    // An address isn't looked up at all, and a path that can't be resolved counts as lying
    // elsewhere.
    const std::optional<std::string> real = DiskLibIsURI(file) ? std::nullopt : File_FullPath(file);
    return real &&
           File_IsSameFile(DiskLibPathDirectory(*real), DiskLibPathDirectory(descriptorPath));
}

std::string DiskLibExtentName(std::string_view path, std::string_view tag) {
    return Inserted(path, ExtensionOf(path), std::string("-").append(tag));
}

// The number starts from 1 and has at least three digits; index 999 gives "s1000".
std::string DiskLibExtentName(std::string_view path, std::string_view tag, uint32_t index) {
    return DiskLibExtentName(path, std::string(tag) + Str_AsprintfOrPanic("%03d", index + 1));
}

std::string DiskLibLegacyMemberName(std::string_view path, uint32_t index) {
    if (index == 0) {
        return std::string(path);
    }
    // A trailing ".REDO" is skipped to reach the extension before it: index 1 of "disk.vuvu.REDO"
    // is "disk-02.vuvu.REDO".
    size_t extension = ExtensionOf(path);
    if (path.substr(extension) == ".REDO") {
        extension = ExtensionOf(path.substr(0, extension));
    }
    return Inserted(path, extension, Str_AsprintfOrPanic("-%02d", index + 1));
}

DiskLibError DiskLib_ParentHintForChild(const std::string& childPath, const std::string& parentPath,
                                        std::string* hint) {
    // Cleared before the paths are read, so it must not be the same string as either of them.
    hint->clear();
    const std::optional<std::string> child = File_FullPath(childPath);
    const std::optional<std::string> parent = File_FullPath(parentPath);
    if (!child || !parent) {
        return DISKLIB_INVAL;
    }
    *hint = File_IsSameFile(DiskLibPathDirectory(*child), DiskLibPathDirectory(*parent))
                ? DiskLibBaseName(*parent)
                : *parent;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_ResolveParentPathNoFull(const std::string& childPath, const std::string& hint,
                                             std::string* path) {
    path->clear();
    // Only "://" marks an address here. A hint such as "a@b:c" is taken for a file name beside the
    // child.
    if (File_IsFullPath(hint) || hint.find("://") != hint.npos) {
        *path = hint;
    } else if (File_IsFullPath(childPath)) {
        *path = File_PathJoin(DiskLibPathDirectory(childPath), hint);
    }
    // Still empty when both the hint and the child's path are relative, as there is no directory
    // to start from.
    return path->empty() ? DISKLIB_INVAL : DISKLIB_SUCCESS;
}

DiskLibError DiskLib_ResolveParentPath(const std::string& childPath, const std::string& hint,
                                       std::string* path) {
    const DiskLibError error = DiskLib_ResolveParentPathNoFull(childPath, hint, path);
    // An address goes back as it is, since this host has no file to resolve for it.
    if (DiskLib_Failed(error) || DiskLibIsURI(*path)) {
        return error;
    }
    *path = File_FullPath(*path).value_or("");
    return path->empty() ? DISKLIB_INVAL : DISKLIB_SUCCESS;
}

DiskLibError DiskLib_CheckFilesAbsent(std::span<const std::string> paths) {
    for (const std::string& path : paths) {
        if (File_Exists(path)) {
            Log("DISKLIB-LIB_MISC   : File %s already exists.\n", path.c_str());
            return DISKLIB_FILEEXISTS;
        }
    }
    return DISKLIB_SUCCESS;
}

bool DiskLib_CanOpenAsDisk(const std::string& path) {
    // Set by DescriptorIdentify, and read only once that has succeeded. The order of the tests
    // also keeps character devices from being identified.
    DescriptorKind kind;
    return !File_IsCharacterDevice(path) && !DiskLib_Failed(DescriptorIdentify(path, &kind)) &&
           kind != DescriptorKind::LegacySparse && kind != DescriptorKind::SparseMember;
}
