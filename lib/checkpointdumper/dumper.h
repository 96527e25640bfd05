// Checkpoint files: suspended states (".vmss"), the states of snapshots (".vmsn") and the stream of
// a migration. A file is a sequence of named groups, and a group a sequence of named items: values
// of 1 to 8 bytes, and blocks of any length.
//
// Numbers are little-endian and offsets absolute. The header:
//
//     0   4  magic (DumperMagic)
//     4   4  version, 7 to 11
//     8   4  number of groups
//     12  4  version 11: whether blocks are compressed
//     16  4  version 11: how (DumperCompression)
//
// A descriptor for each group follows: its name in 64 bytes, its offset, and its size up to and
// including the tag 0 that ends it. Both numbers have 8 bytes, in version 7 only 4. An item:
//
//     2      tag: bits 8 to 15 the name's length (1 to 63), bits 6 and 7 the number of indices
//            (0 to 2), bits 0 to 5 the type (1 to 8: a value of that size, 62: compressed block,
//            63: block)
//     n      name
//     4 each indices
//            a value: its bytes
//            a block: stored length (8), size (8), length of the padding (2), padding, data
//            a block of version 7: size (4), offset of the data (4), padding, data
//
// The data of a compressed block is a sequence of records:
//
//     0x10            4,096 zeros
//     0x11, n (2), n  the n bytes as they are, at most 4,096
//     0x21, n (2), n  4,096 bytes, compressed (lib/checkpointdumper/fastLZ.h)
//
// Nothing in a file is trusted: a length that exceeds the file, its group or the destination is
// corruption. The first error of a handle sticks. Later transfers don't reach the storage, and the
// end of the save or restore fails.
//
// A handle belongs to one thread at a time. Calls block while the storage does.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct Dumper;

enum DumperMagic : uint32_t {
    DUMPER_MAGIC_VERSION7 = 0xbed0bed0,
    DUMPER_MAGIC = 0xbed2bed2,
    DUMPER_MAGIC_IN_PROGRESS = 0xbed3bed3,  // groups are still being written in the background
    DUMPER_MAGIC_RESUMED = 0xbad1bad1,      // a suspended state that has been used
    DUMPER_MAGIC_INCOMPLETE = 0xbad2bad2,   // finished, but not meant to be restored
};

enum class DumperCompression : uint32_t { None = 0, FastLZ = 1, ZeroPages = 2 };

enum DumperError : int {
    DUMPER_ERROR_SUCCESS,
    DUMPER_ERROR_NEED_KEY,
    DUMPER_ERROR_BAD_FORMAT,
    DUMPER_ERROR_IO_ERROR,
    DUMPER_ERROR_CRYPTO,
    DUMPER_ERROR_UNKNOWN,
    DUMPER_ERROR_CANT_OPEN,
    DUMPER_ERROR_BAD_MAGIC,
    DUMPER_ERROR_NEWER_VERSION,
    DUMPER_ERROR_NOMEM,
};
const char* Dumper_ErrorString(DumperError error);  // in English

// An item's name within its group, of 1 to 63 bytes. An index of -1 is none; the second one counts
// only together with the first.
struct DumperKey {
    std::string_view name;
    int32_t index1 = -1;
    int32_t index2 = -1;
};

// --- Storage ---

enum class DumperAccess : int {
    Read = 1,
    Create = 2,   // for a save; a file that exists is written over, but not shortened
    Rewrite = 3,  // read, and written in place
};

// Where the bytes are. A function that fails records why with Dumper_SetError.
struct DumperStorageOps {
    // Ends the use of the storage handle, also when it fails. Never null.
    bool (*close)(Dumper* dumper);
    // Move all bytes, at Dumper_GetPosition, or fail. Never null.
    bool (*read)(Dumper* dumper, void* buffer, size_t count);
    bool (*write)(Dumper* dumper, const void* buffer, size_t count);
    // The position has moved other than by a transfer. May be null.
    void (*seek)(Dumper* dumper, uint64_t position);
    // For the handle's owner: the library doesn't call it. May be null.
    bool (*truncate)(Dumper* dumper, uint64_t length);
    // Returns when what has been written survives a crash. Null for a stream.
    bool (*sync)(Dumper* dumper);
    // The length of a file that is restored. Null for a stream.
    std::optional<uint64_t> (*size)(Dumper* dumper);
    // The localizable message for a code of this storage. Never null.
    std::string (*errorText)(uint64_t code);
};

// Returns the storage's own handle, after Dumper_SetStorageOps; null on failure.
using DumperOpenFn = void* (*)(Dumper* dumper, const std::string& path, DumperAccess access,
                               void* userData);
void Dumper_SetStorageOps(Dumper* dumper, const DumperStorageOps* ops);
void* Dumper_GetStorageHandle(const Dumper* dumper);
uint64_t Dumper_GetPosition(const Dumper* dumper);

// --- Handles ---

// Closes a file that is still open, and leaves it unfinished.
void Dumper_Destroy(Dumper* dumper);
struct DumperDeleter {
    void operator()(Dumper* dumper) const { Dumper_Destroy(dumper); }
};
using DumperPtr = std::unique_ptr<Dumper, DumperDeleter>;
// A handle serves one save or restore after the other. Files are kept by Dumper_OpenDefault
// (lib/checkpointdumper/dumperStorage.h).
DumperPtr Dumper_Create(DumperOpenFn open, void* userData);

// Error codes are the storage's, but for these two.
inline constexpr uint64_t kDumperCompressionError = static_cast<uint64_t>(-1);
inline constexpr uint64_t kDumperCorruption = static_cast<uint64_t>(-2);
bool Dumper_IOError(const Dumper* dumper);
uint64_t Dumper_GetErrorCode(const Dumper* dumper);
void Dumper_SetError(Dumper* dumper, uint64_t code);
// The localizable message of the error; absent without one.
std::optional<std::string> Dumper_GetErrorString(const Dumper* dumper);

uint32_t Dumper_GetVersion(const Dumper* dumper);

struct DumperGroup {
    std::string name;
    uint64_t offset = 0;
    uint64_t size = 0;
};
// The first group of that name that the file holds, or that has been written so far; or null.
const DumperGroup* Dumper_FindGroup(const Dumper* dumper, std::string_view name);
inline uint64_t Dumper_GroupSize(const DumperGroup* group) { return group->size; }

// --- Saving ---

// The oldest version that holds the groups.
std::optional<uint32_t> Dumper_ChooseVersion(bool allowVersion8, bool compress, uint32_t numGroups);

// Opens the file, for at most `numGroups` groups. False, with a line in the log, leaves it closed.
[[nodiscard]] bool Dumper_BeginSave(Dumper* dumper, uint32_t numGroups, const std::string& path,
                                    uint32_t version,
                                    DumperCompression compression = DumperCompression::None);
[[nodiscard]] bool Dumper_BeginSaveDefault(Dumper* dumper, uint32_t numGroups,
                                           const std::string& path);
// Keeps the blocks that follow uncompressed.
void Dumper_DisableCompression(Dumper* dumper, bool disable);
// A save that isn't complete may hold fewer groups than announced, and can't be restored.
void Dumper_SetComplete(Dumper* dumper, bool complete);

[[nodiscard]] bool Dumper_BeginWriteGroup(Dumper* dumper, std::string_view name);
void Dumper_EndWriteGroup(Dumper* dumper);

// A value of 1 to 8 bytes. Failures show in Dumper_IOError, here and for the data of blocks.
void Dumper_WriteItem(Dumper* dumper, DumperKey key, const void* data, size_t size);

// The data starts at a multiple of `alignmentMask` + 1, which is at most 64 KiB. Blocks of more
// than 10,000 bytes are compressed where the file is; their data must then be given in multiples
// of 4,096 bytes, but for the rest.
[[nodiscard]] bool Dumper_BeginWriteBlock(Dumper* dumper, DumperKey key, uint64_t size,
                                          uint32_t alignmentMask);
void Dumper_WriteBlockData(Dumper* dumper, const void* data, size_t count);
// True when exactly the announced size was given.
[[nodiscard]] bool Dumper_EndWriteBlock(Dumper* dumper);
// Passes over data of the open block, which is read or written. False for a compressed one.
[[nodiscard]] bool Dumper_SkipBlockData(Dumper* dumper, uint64_t count);
// An uncompressed block whose data is left unwritten. False while a compressed block is open.
[[nodiscard]] bool Dumper_ReserveBlock(Dumper* dumper, DumperKey key, uint64_t size,
                                       uint32_t alignmentMask);
// Writes at the position: over the data of an uncompressed block that Dumper_BeginReadBlock has
// found in a file opened for rewriting.
void Dumper_WriteRawBlockData(Dumper* dumper, const void* data, size_t count);

// For a save whose groups go on in the background: the file is marked as in progress until its end.
[[nodiscard]] bool Dumper_WriteHeaderAndTable(Dumper* dumper, uint32_t numGroups);
// Closes the file in any case. True when it is whole and will survive a crash; the final magic
// never reaches the disk before the rest.
[[nodiscard]] bool Dumper_EndSave(Dumper* dumper, uint32_t numGroups);

// --- Restoring ---

enum DumperRestoreFlags : uint32_t {
    DUMPER_RESTORE_REWRITE = 0x1,      // the file will be written to
    DUMPER_RESTORE_IN_PROGRESS = 0x2,  // accepts a save that hasn't ended
};
// A failure leaves the file closed.
[[nodiscard]] DumperError Dumper_BeginRestore(Dumper* dumper, const std::string& path,
                                              uint32_t flags = 0);

[[nodiscard]] bool Dumper_BeginReadGroup(Dumper* dumper, std::string_view name);
void Dumper_EndReadGroup(Dumper* dumper);

// The items of a group are read in any order, each once. False leaves the destination as it was. A
// value of another size is converted if it is not negative and fits with its top bit clear;
// otherwise the file counts as corrupt.
[[nodiscard]] bool Dumper_ReadItem(Dumper* dumper, DumperKey key, void* destination, size_t size);
// The item can still be read afterwards.
bool Dumper_HasItem(Dumper* dumper, DumperKey key);

// `*size` is what the caller expects, or kDumperAnySize; it is lowered to what the block holds.
inline constexpr uint64_t kDumperAnySize = UINT64_MAX;
[[nodiscard]] bool Dumper_BeginReadBlock(Dumper* dumper, DumperKey key, uint64_t* size);
// Fills the destination with the next bytes of the block.
[[nodiscard]] bool Dumper_ReadBlockData(Dumper* dumper, void* destination, size_t count);
void Dumper_EndBlock(Dumper* dumper);

enum class DumperEnd { Keep, MarkResumed };  // the latter needs DUMPER_RESTORE_REWRITE
// Closes the file in any case. True when the handle has met no error.
[[nodiscard]] bool Dumper_EndRestore(Dumper* dumper, DumperEnd end = DumperEnd::Keep);
