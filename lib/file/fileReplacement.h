// A file that takes another's place whole, or disappears: readers see the old contents or the new,
// also after a crash.
//
//     FileReplacement file;
//     if (file.Create(path, 0640) < 0 || !file.Write(text) || fsync(file.Fd()) != 0 ||
//         file.Close() != 0 || file.Rename(path) != 0) {
//         // errno tells why; the old file is untouched
//     }
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <string>
#include <string_view>

#include "lib/misc/descriptor.h"

// Deletes a symbolic link, if there is one of that name. For whoever is about to write a file there
// by other means: a machine's directory may come from a stranger, with links to any of its new
// user's files.
void File_UnlinkIfSymbolicLink(const std::string& path);

class FileReplacement {
  public:
    FileReplacement() = default;
    ~FileReplacement();  // deletes the file unless it was renamed; keeps errno
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;

    // Opens a new file beside `target`. Returns its descriptor or -1.
    int Create(const std::string& target, mode_t mode);
    int Fd() const { return file_.Get(); }
    [[nodiscard]] bool Write(std::string_view text);
    // Gives the file the mode, group and owner of another, as far as the user may.
    [[nodiscard]] bool Inherit(const struct stat& other);
    // The result of the system call; the last chance of the host to report a failed write.
    int Close();
    // Gives the file its place, and sees the new name through to the disk.
    int Rename(const std::string& target);

    // Deletes what killed processes have left beside `target`. The caller holds the lock under
    // which everybody replaces it.
    static void Sweep(const std::string& target);

  private:
    std::string path_;
    Descriptor file_;
};

// Sees new, renamed and deleted names in the directory of `path` through to the disk. File systems
// that can't do that keep the order themselves. Keeps errno.
void File_SyncDirectoryOf(const std::string& path);
