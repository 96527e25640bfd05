// Reads ISO 9660 images, with the names of Joliet and Rock Ridge and the boot entries of El Torito.
//
//     std::unique_ptr<Iso9660Reader> reader;
//     Iso9660Handle directory;
//     if (Iso9660_OpenPath(path, ISO9660_ROCK_RIDGE, &reader) == ISO9660_SUCCESS &&
//         Iso9660_OpenDir(reader.get(), "/boot", &directory) == ISO9660_SUCCESS) {
//         Iso9660DirEntry entry;
//         while (Iso9660_ReadDir(reader.get(), &directory, &entry) == ISO9660_SUCCESS) { ... }
//     }
//
// Images come from outside: whatever is wrong with one is a result, and no name in it leads out of
// the directory that files are extracted to. Everything blocks. A reader is used by one thread at a
// time.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

inline constexpr uint32_t kIso9660BlockBytes = 2048;

enum [[nodiscard]] Iso9660Result : int{
    ISO9660_SUCCESS = 0,
    ISO9660_IO_ERROR = 2,       // of the image, or of a file on the host
    ISO9660_END = 5,            // of a directory or a file
    ISO9660_NOT_FOUND = 7,      // also a position that no file can have
    ISO9660_BAD_ARGUMENT = 8,   // also a name that has no form in UTF-8, or must not be a file's
    ISO9660_CORRUPT = 9,        // the image
    ISO9660_NO_EXTENSION = 11,  // it has no Joliet names
};

enum Iso9660Extensions : uint32_t {
    ISO9660_PLAIN = 1,
    ISO9660_JOLIET = 2,
    ISO9660_ROCK_RIDGE = 4,  // where the image has it; else its names are the plain ones
};

struct Iso9660Reader;

// Reads `length` bytes, a multiple of the block, at `offset` of the image. False on failure.
using Iso9660ReadFn = bool (*)(void* context, void* buffer, size_t length, uint64_t offset);
using Iso9660CloseFn = bool (*)(void* context);

// `close` may be null. After a failure it hasn't been called, and there is no reader.
Iso9660Result Iso9660_Open(Iso9660ReadFn read, Iso9660CloseFn close, void* context,
                           uint32_t extensions, std::unique_ptr<Iso9660Reader>* reader);
Iso9660Result Iso9660_OpenPath(const std::string& path, uint32_t extensions,
                               std::unique_ptr<Iso9660Reader>* reader);
// Which of the extensions the file can be opened with; 0 for one that is no image.
uint32_t Iso9660_Probe(const std::string& path);
// Null is allowed. The reader is gone afterwards, also on failure. A unique_ptr does it by itself.
Iso9660Result Iso9660_Close(Iso9660Reader* reader);

template <>
struct std::default_delete<Iso9660Reader> {
    void operator()(Iso9660Reader* reader) const { static_cast<void>(Iso9660_Close(reader)); }
};

// For Iso9660_Open: the context is a FileIODescriptor from `new`, which closing deletes.
bool Iso9660_FileIOReadCB(void* file, void* buffer, size_t length, uint64_t offset);
bool Iso9660_FileIOCloseCB(void* file);

// ---- Directories and files ---------------------------------------------------------------------

// An open directory or file.
struct Iso9660Handle {
    uint32_t extent = 0;  // its first block
    uint32_t length = 0;  // bytes
    uint32_t position = 0;
};

struct Iso9660DirEntry {
    std::string name;  // UTF-8, except that a Rock Ridge name is as it was written
    bool isDirectory = false;
    uint32_t uid = 0;  // these three are 0 without Rock Ridge
    uint32_t gid = 0;
    uint32_t mode = 0;
    uint32_t extent = 0;
    uint32_t length = 0;
    // Years since 1900, month, day, hour, minute, second, and the quarters of an hour east of
    // Greenwich as a signed byte.
    std::array<uint8_t, 7> date = {};
};

// "/" or "\" is between the names of a path; case counts. "." and ".." are entries too.
Iso9660Result Iso9660_OpenDir(Iso9660Reader* reader, const std::string& path,
                              Iso9660Handle* directory);
Iso9660Result Iso9660_ReadDir(Iso9660Reader* reader, Iso9660Handle* directory,
                              Iso9660DirEntry* entry);
inline void Iso9660_RewindDir(Iso9660Handle* directory) { directory->position = 0; }

Iso9660Result Iso9660_OpenFile(const Iso9660DirEntry& entry, Iso9660Handle* file);
// `bytesRead` is less than was asked for at the file's end only.
Iso9660Result Iso9660_ReadFile(Iso9660Reader* reader, Iso9660Handle* file,
                               std::span<uint8_t> buffer, size_t* bytesRead);
enum class Iso9660Origin { Start = 0, Current = 1, End = 2 };
Iso9660Result Iso9660_SeekFile(Iso9660Handle* file, int64_t offset, Iso9660Origin origin);

// ---- Extraction --------------------------------------------------------------------------------
//
// Files on the host are created or overwritten, directories created where they are missing. A file
// whose name holds a "/" or is "." or ".." is refused.

// To the host's path, or below it if that is a directory.
Iso9660Result Iso9660_ExtractEntry(Iso9660Reader* reader, const Iso9660DirEntry& entry,
                                   const std::string& hostPath);
Iso9660Result Iso9660_ExtractFile(Iso9660Reader* reader, const std::string& path,
                                  const std::string& hostPath);
Iso9660Result Iso9660_ExtractTree(Iso9660Reader* reader, const std::string& path,
                                  const std::string& hostDirectory);
// The file or the tree of that name; all of the directory for a path that ends in "/" or is empty.
Iso9660Result Iso9660_Extract(Iso9660Reader* reader, const std::string& path,
                              const std::string& hostPath);

// ---- The volume --------------------------------------------------------------------------------

struct Iso9660Date {
    uint32_t year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
    bool operator==(const Iso9660Date&) const = default;
};

struct Iso9660VolumeInfo {
    // Empty where the image leaves them blank.
    std::string systemId, volumeId, volumeSetId, publisherId, preparerId, applicationId;
    std::string legalNoticeFile, abstractFile, bibliographicFile;
    Iso9660Date created, modified, expires, effective;  // all 0 when they aren't set
    bool hasJoliet = false;
    int level = 3;  // 4: the image has the volume descriptor of ISO 9660:1999
};
Iso9660VolumeInfo Iso9660_GetVolumeInfo(const Iso9660Reader* reader);
std::string Iso9660_GetVolumeId(const Iso9660Reader* reader);

struct Iso9660BootEntry {
    uint8_t media = 0;  // 0: no emulation of a disk
    uint16_t loadSegment = 0;
    uint8_t systemType = 0;
    uint16_t sectorCount = 0;  // of 512 bytes
    uint32_t loadBlock = 0;
};
// The first that can be booted on the platform (0: a PC's BIOS, 0xEF: EFI).
Iso9660Result Iso9660_GetBootEntry(Iso9660Reader* reader, uint8_t platform,
                                   Iso9660BootEntry* entry);
