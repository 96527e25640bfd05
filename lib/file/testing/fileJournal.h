// For tests: what a power cut may leave of the files that an operation changes.
//
//     FileJournal journal(directory);  // all that is there now is on stable storage
//     ... the operation, in a test that includes failingCalls.h ...
//     for (size_t cut : journal.Stop()) {
//         journal.CutPower(cut, seed);  // replaces all files of the directory
//
// The host may have stored any pages of what was written to a file since its last sync. Changes of
// names are stored in their order; how far, is known only after a sync of a directory or of the
// file that was named.
#pragma once

#include <sys/stat.h>
#include <sys/uio.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <sstream>
#include <string>
#include <vector>

class FileJournal;
inline thread_local FileJournal* fileJournal;  // the one that is recording, if any

class FileJournal {
  public:
    explicit FileJournal(const std::string& directory) : directory_(directory) {
        for (const auto& entry : std::filesystem::recursive_directory_iterator(directory)) {
            if (entry.is_regular_file()) {
                struct stat status;
                stat(entry.path().c_str(), &status);
                const int file = NewFile(status.st_ino);
                std::ostringstream bytes;
                bytes << std::ifstream(entry.path()).rdbuf();
                initial_[file] = bytes.str();
                names_[entry.path()] = file;
            }
        }
        namesBefore_ = names_;
        fileJournal = this;
    }
    ~FileJournal() { fileJournal = nullptr; }
    FileJournal(const FileJournal&) = delete;
    FileJournal& operator=(const FileJournal&) = delete;

    size_t Now() const { return changes_.size(); }

    // Returns the moments before each sync, and the last. A cut at any other moment leaves nothing
    // that one of these couldn't.
    std::vector<size_t> Stop() {
        fileJournal = nullptr;
        std::vector<size_t> cuts;
        for (size_t i = 1; i < changes_.size(); i++) {
            if (changes_[i].kind == Kind::Sync && changes_[i - 1].kind != Kind::Sync) {
                cuts.push_back(i);
            }
        }
        cuts.push_back(changes_.size());
        return cuts;
    }

    void CutPower(size_t cut, uint32_t seed) const {
        std::mt19937 random(seed);
        size_t stored = 0;  // the names that are
        std::map<int, size_t> lastSync;
        std::map<int, size_t> lastName;
        for (size_t i = 0; i < cut; i++) {
            const Change& change = changes_[i];
            if (change.kind == Kind::Names) {
                lastName[change.file] = i + 1;
            } else if (change.kind == Kind::Sync) {
                lastSync[change.file] = i;
                stored = std::max(stored, change.file == kDirectory ? i : lastName[change.file]);
            }
        }
        stored += random() % (cut - stored + 1);
        std::map<std::string, int> names = namesBefore_;
        std::vector<std::string> contents = initial_;
        const uint32_t chance = random() % 3;  // that a page is stored, in halves
        for (size_t i = 0; i < cut; i++) {
            const Change& change = changes_[i];
            if (change.kind == Kind::Names && i < stored) {
                names.erase(change.oldName);
                if (!change.newName.empty()) {
                    names[change.newName] = change.file;
                }
            } else if (change.kind == Kind::Length || change.kind == Kind::Write) {
                if (i < lastSync[change.file] || random() % 2 < chance) {
                    Apply(change, &contents[change.file]);
                }
            }
        }
        std::filesystem::remove_all(directory_);
        std::filesystem::create_directory(directory_);
        std::map<int, std::string> written;
        for (const auto& [name, file] : names) {
            const std::filesystem::path parent = std::filesystem::path(name).parent_path();
            // Nobody would hold the locks any more, but this process lives on.
            if (!name.starts_with(directory_ + "/") || parent.extension() == ".lck") {
                continue;
            }
            std::filesystem::create_directories(parent);
            const auto [first, isFirst] = written.emplace(file, name);
            if (isFirst) {
                std::ofstream(name) << contents[file];
            } else {
                std::filesystem::create_hard_link(first->second, name);
            }
        }
    }

    // ---- For the calls that change files, after their success ----

    void Opened(int fd, const std::string& path, bool isNew, bool truncated) {
        struct stat status;
        fstat(fd, &status);
        if (isNew) {
            Rename("", path, NewFile(status.st_ino));
        } else if (truncated) {
            Truncated(fd, 0);
        }
    }
    void Wrote(int fd, const iovec* entries, size_t bytes, off_t offset) {
        constexpr size_t kPage = 4096;
        const int file = FileOf(fd);
        std::string data;
        for (; data.size() < bytes; entries++) {
            data.append(static_cast<const char*>(entries->iov_base),
                        std::min(entries->iov_len, bytes - data.size()));
        }
        for (size_t done = 0, piece; done < bytes; done += piece) {
            piece = std::min(bytes - done, kPage - (offset + done) % kPage);
            changes_.push_back(
                {Kind::Write, file, offset + done, data.substr(done, piece), "", ""});
        }
    }
    void Truncated(int fd, off_t length) {
        changes_.push_back({Kind::Length, FileOf(fd), static_cast<size_t>(length), "", "", ""});
    }
    void Synced(int fd) { changes_.push_back({Kind::Sync, FileOf(fd), 0, "", "", ""}); }
    void SyncedAll() {
        for (int file = kDirectory; file < static_cast<int>(initial_.size()); file++) {
            changes_.push_back({Kind::Sync, file, 0, "", "", ""});
        }
    }
    void Linked(const std::string& from, const std::string& to) {
        Rename("", to, names_[Normal(from)]);
    }
    void Renamed(const std::string& from, const std::string& to) {
        Rename(from, to, names_[Normal(from)]);
    }
    void Unlinked(const std::string& path) { Rename(path, "", names_[Normal(path)]); }

  private:
    static constexpr int kDirectory = -1;
    enum class Kind { Write, Length, Sync, Names };
    struct Change {
        Kind kind;
        int file;
        size_t offset;  // or the new length
        std::string data;
        std::string oldName;
        std::string newName;
    };

    static std::string Normal(const std::string& path) {
        return path.empty() ? path : std::filesystem::absolute(path).lexically_normal().string();
    }
    static void Apply(const Change& change, std::string* contents) {
        if (change.kind == Kind::Length) {
            contents->resize(change.offset);
            return;
        }
        contents->resize(std::max(contents->size(), change.offset + change.data.size()));
        contents->replace(change.offset, change.data.size(), change.data);
    }

    int NewFile(ino_t inode) {
        initial_.emplace_back();
        return files_[inode] = static_cast<int>(initial_.size()) - 1;
    }
    int FileOf(int fd) {
        struct stat status;
        fstat(fd, &status);
        if (S_ISDIR(status.st_mode)) {
            return kDirectory;
        }
        const auto found = files_.find(status.st_ino);
        return found != files_.end() ? found->second : NewFile(status.st_ino);
    }
    void Rename(const std::string& from, const std::string& to, int file) {
        changes_.push_back({Kind::Names, file, 0, "", Normal(from), Normal(to)});
        names_.erase(Normal(from));
        if (!to.empty()) {
            names_[Normal(to)] = file;
        }
    }

    const std::string directory_;
    std::map<std::string, int> namesBefore_;
    std::map<std::string, int> names_;
    std::map<ino_t, int> files_;
    std::vector<std::string> initial_;  // contents, by file
    std::vector<Change> changes_;
};
