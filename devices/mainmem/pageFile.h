// The host file that holds every page of main memory, and its one shared mapping.
//
// Main thread; pages are mapped on any.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "devices/mainmem/spaceMonitor.h"
#include "lib/file/fileLock.h"
#include "lib/misc/descriptor.h"

struct PhysMemExtent;

// Whether the host sets the room for all pages aside at once, if it can spare that.
enum class MainMemStorage { Reserved, OnDemand };
// A disk that hasn't the room is watched while the machine runs, or refused.
enum class MainMemHoles { Watched, Refused };

class MainMemPageFile {
  public:
    // The first three make a file of zeros. All answer null on failure, with a pending message or a
    // line in the log.

    // Ordinary memory of the host, which it may swap.
    static std::unique_ptr<MainMemPageFile> CreateInMemory(uint64_t bytes, MainMemStorage storage);
    // A temporary file that is deleted at once.
    static std::unique_ptr<MainMemPageFile> CreateUnnamed(uint64_t bytes, MainMemHoles holes);
    // Named files are locked while they are in use.
    static std::unique_ptr<MainMemPageFile> CreateNamed(const std::string& path, uint64_t bytes);
    // Takes the memory image of a checkpoint over, which holds at least `imageBytes`. It is kept
    // until SetKeep says otherwise.
    static std::unique_ptr<MainMemPageFile> OpenImage(const std::string& path, uint64_t bytes,
                                                      uint64_t imageBytes);
    // Deletes a named file, unless it is to be kept.
    ~MainMemPageFile();

    uint8_t* Base() const { return base_; }
    const std::string& Path() const { return path_; }  // also the one that a deleted file had
    bool IsNamed() const { return kind_ == Kind::Named; }
    bool IsSwapBacked() const { return kind_ == Kind::Memory; }
    bool IsFullyAllocated() const { return fullyAllocated_; }  // it had no holes when it was made

    // Copy pages without touching them in the mapping, where the first touch of each may take the
    // host longer than the copy. False on failure, with errno. Write takes no memory that the host
    // can't spare: it then fails with ENOMEM, and a pending message.
    [[nodiscard]] bool Read(uint64_t offset, std::span<uint8_t> buffer) const;
    [[nodiscard]] bool Write(uint64_t offset, std::span<const uint8_t> data);

    // Whether somebody has made it shorter than the memory, which can't be used any more then.
    bool IsCut() const;

    void SetKeep(bool keep) { keep_ = keep; }
    // Gives a named file another name, which it replaces.
    [[nodiscard]] bool MoveTo(const std::string& path);
    // Lets another process take the file over.
    void Unlock();
    // Returns when every page is on the disk: 0 or an error number.
    [[nodiscard]] int Sync();

    // Maps pages that are apart a second time, one behind the other. Null on failure.
    uint8_t* MapRanges(std::span<const PhysMemExtent> ranges) const;
    static void UnmapRanges(uint8_t* address, std::span<const PhysMemExtent> ranges);

  private:
    enum class Kind { Memory, Unnamed, Named };

    MainMemPageFile(Kind kind, uint64_t bytes) : kind_(kind), bytes_(bytes) {}
    static std::unique_ptr<MainMemPageFile> OpenNamed(const std::string& path, uint64_t bytes,
                                                      uint32_t openFlags);
    bool Fail(int error) const;
    int Reserve(MainMemStorage storage, MainMemHoles holes);
    bool Grow(MainMemStorage storage, MainMemHoles holes);
    bool Map();
    bool TakeFromHost(uint64_t bytes);

    const Kind kind_;
    const uint64_t bytes_;
    std::string path_;
    std::unique_ptr<FileLockToken> lock_;
    Descriptor file_;
    uint8_t* base_ = nullptr;
    bool keep_ = false;
    bool fullyAllocated_ = false;
    bool inMemory_ = false;     // of the host, whatever the kind
    uint64_t sparedBytes_ = 0;  // that Write may still take before it looks at the host again
    std::unique_ptr<MainMemSpaceMonitor> fileMonitor_;
    std::unique_ptr<MainMemSpaceMonitor> machineMonitor_;
};

// Locks a file with the guest's memory, waiting a few seconds for it. Null on failure, with the
// reason in `*error` and its text in `*errorText`.
std::unique_ptr<FileLockToken> MainMemLockFile(const std::string& path, FileLockMode mode,
                                               int* error, const char** errorText);
