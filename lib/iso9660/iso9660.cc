// Volume descriptors, directories, files, and their extraction.
//
// A directory record:
//
//     offset  size  meaning
//     0       1     its length; 0: the rest of the block is empty
//     2       8     first block of the data, little-endian, then big-endian
//     10      8     bytes of data, likewise
//     18      7     date
//     25      1     flags; 2: a directory
//     32      1     length of the name
//     33            the name, padded to an even offset; behind it the System Use area
#include "lib/iso9660/iso9660.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <set>
#include <string_view>

#include "lib/file/file.h"
#include "lib/file/fileIO.h"
#include "lib/iso9660/rockRidge.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/posix.h"
#include "lib/unicode/codeSet.h"

using Iso9660Block = std::array<uint8_t, kIso9660BlockBytes>;

// One open image. After a successful open `primary` has a value, and so has `joliet` if
// `usesJoliet` is set; RootRecord relies on both.
struct Iso9660Reader {
    Iso9660ReadFn read;
    // Stays null until the open has succeeded, so dropping a half-opened reader leaves `context`
    // to the caller.
    Iso9660CloseFn close = nullptr;
    void* context;

    std::optional<Iso9660Block> primary;
    std::optional<Iso9660Block> joliet;  // when the image has it
    bool usesJoliet = false;
    bool usesRockRidge = false;
    bool enhanced = false;
    // Bytes to pass over before the System Use entries of a record; DetectRockRidge takes it from
    // the root.
    uint8_t systemUseSkip = 0;
    // Block of the El Torito boot catalog. 0 means that the image has none.
    uint32_t bootCatalog = 0;

    // The directory block that was read last: records are asked for one by one.
    std::optional<uint32_t> directoryBlock;
    // Meaningful only while `directoryBlock` has a value. Records from NextRecord point into it.
    Iso9660Block directoryData;
};

namespace {

using Record = std::span<const uint8_t>;

// Extent and length are stored in both byte orders. These offsets are those of the little-endian
// halves.
enum RecordOffset : size_t {
    RECORD_EXTENT = 2,
    RECORD_LENGTH = 10,
    RECORD_DATE = 18,
    RECORD_FLAGS = 25,
    RECORD_NAME_LENGTH = 32,
    RECORD_NAME = 33,
};
constexpr uint8_t kDirectoryFlag = 0x02;

// The product needs 64 bits: with blocks of 2048 bytes, block 0x200000 already begins at 4 GiB.
bool Read(Iso9660Reader* reader, uint32_t block, std::span<uint8_t> data) {
    return reader->read(reader->context, data.data(), data.size(),
                        uint64_t{block} * kIso9660BlockBytes);
}

// ---- The volume --------------------------------------------------------------------------------

enum DescriptorType : uint8_t {
    DESCRIPTOR_BOOT = 0,
    DESCRIPTOR_PRIMARY = 1,
    DESCRIPTOR_SUPPLEMENTARY = 2,
    DESCRIPTOR_TERMINATOR = 255,
};
// Offset 7 has two names because its meaning depends on the descriptor's type: flags in a
// supplementary one, the boot system's name in a boot record.
enum DescriptorOffset : size_t {
    DESCRIPTOR_FLAGS = 7,
    DESCRIPTOR_BOOT_SYSTEM = 7,
    DESCRIPTOR_BOOT_CATALOG = 71,
    DESCRIPTOR_ESCAPES = 88,
    DESCRIPTOR_BLOCK_SIZE = 128,
    DESCRIPTOR_ROOT = 156,
    DESCRIPTOR_VERSION = 881,
};

// A view into the block, which must outlive it. The fields have a fixed length and no terminator,
// so padding is part of the result.
std::string_view TextAt(const Iso9660Block& block, size_t offset, size_t length) {
    return {reinterpret_cast<const char*>(&block[offset]), length};
}

// Keeps what later calls need from one descriptor. The first primary and the first Joliet
// descriptor win, while a later El Torito record replaces an earlier one. Unknown types are passed
// over.
void TakeDescriptor(Iso9660Reader* reader, const Iso9660Block& block) {
    constexpr uint8_t kUnregisteredEscapes = 1, kEnhancedVersion = 2;
    switch (block[0]) {
        case DESCRIPTOR_BOOT:
            // Compares the 23 characters of the name and leaves out the padding behind them.
            if (TextAt(block, DESCRIPTOR_BOOT_SYSTEM, 23) == "EL TORITO SPECIFICATION") {
                reader->bootCatalog = LoadLittleEndian<uint32_t>(&block[DESCRIPTOR_BOOT_CATALOG]);
            }
            break;
        case DESCRIPTOR_PRIMARY:
            if (!reader->primary) {
                reader->primary = block;
            }
            break;
        case DESCRIPTOR_SUPPLEMENTARY: {
            const std::string_view escapes = TextAt(block, DESCRIPTOR_ESCAPES, 3);
            // These escape sequences announce UCS-2 at levels 1, 2 and 3, which is how Joliet is
            // told from other supplementary descriptors. One that is flagged as having
            // unregistered escapes isn't taken.
            if (escapes == "%/@" || escapes == "%/C" || escapes == "%/E") {
                if (!reader->joliet && (block[DESCRIPTOR_FLAGS] & kUnregisteredEscapes) == 0) {
                    reader->joliet = block;
                }
            } else if (TextAt(block, DESCRIPTOR_ESCAPES, 6) ==
                       std::string_view("\0\0\0\0\0\0", 6)) {
                // A supplementary descriptor of version 2 is the enhanced one of ISO 9660:1999. It
                // only raises the level that Iso9660_GetVolumeInfo reports; directories are still
                // read from the primary or the Joliet root.
                reader->enhanced |= block[DESCRIPTOR_VERSION] == kEnhancedVersion;
            }
            break;
        }
        default:
            break;
    }
}

// Descriptors begin at block 16 and run to a terminator. The search ends after block 99 at the
// latest, and the image is then judged by what was found, so a missing terminator alone is no
// error. A block without the "CD001" mark is one.
Iso9660Result ReadDescriptors(Iso9660Reader* reader) {
    constexpr uint32_t kFirst = 16, kEnd = 100;
    Iso9660Block block;
    for (uint32_t number = kFirst; number < kEnd; number++) {
        if (!Read(reader, number, block)) {
            return ISO9660_IO_ERROR;
        }
        if (TextAt(block, 1, 5) != "CD001") {
            return ISO9660_CORRUPT;
        }
        if (block[0] == DESCRIPTOR_TERMINATOR) {
            break;
        }
        TakeDescriptor(reader, block);
    }
    // The block size must have exactly one bit set: 2048 passes, 0 and 2049 don't.
    if (!reader->primary || !std::has_single_bit(LoadLittleEndian<uint16_t>(
                                &(*reader->primary)[DESCRIPTOR_BLOCK_SIZE]))) {
        return ISO9660_CORRUPT;
    }
    return ISO9660_SUCCESS;
}

// The root's record is embedded in the descriptor. It has 34 bytes, the fixed 33 and a name of one
// byte. The view points into the reader, and `usesJoliet` decides which of the two trees all paths
// start from.
Record RootRecord(const Iso9660Reader& reader) {
    const Iso9660Block& descriptor = reader.usesJoliet ? *reader.joliet : *reader.primary;
    return Record(descriptor).subspan(DESCRIPTOR_ROOT, RECORD_NAME + 1);
}

uint32_t ExtentOf(Record record) { return LoadLittleEndian<uint32_t>(&record[RECORD_EXTENT]); }
// A handle starts at position 0. Making one reads nothing from the image.
Iso9660Handle HandleOf(Record record) {
    return {ExtentOf(record), LoadLittleEndian<uint32_t>(&record[RECORD_LENGTH]), 0};
}

Record SystemUseArea(Record record, size_t skip) {
    // The name is padded so that the area begins at an even offset: a name of 1 byte ends at 34
    // and needs no padding, one of 4 bytes ends at 37 and the area starts at 38. A start at or
    // behind the record's end gives an empty area.
    const size_t start = ((RECORD_NAME + record[RECORD_NAME_LENGTH] + 1) & ~size_t{1}) + skip;
    return start < record.size() ? record.subspan(start) : Record();
}

// ---- Directories -------------------------------------------------------------------------------

// The record is valid until the next one is read.
Iso9660Result NextRecord(Iso9660Reader* reader, Iso9660Handle* directory, Record* record) {
    // `position` counts bytes from the start of the directory. The loop goes round again only
    // after the zero length that closes a block; otherwise it returns a record or an error.
    while (directory->position < directory->length) {
        const uint32_t block = directory->position / kIso9660BlockBytes;
        const uint32_t offset = directory->position % kIso9660BlockBytes;
        // Keeps `extent + block` from wrapping round to the start of the image: extent 0xFFFFFFFF
        // is good for block 0 only.
        if (directory->extent > UINT32_MAX - block) {
            return ISO9660_CORRUPT;
        }
        if (reader->directoryBlock != directory->extent + block) {
            // Forgotten before the read, because a read that fails may have overwritten part of
            // the buffer, which must not pass for the old block later.
            reader->directoryBlock.reset();
            if (!Read(reader, directory->extent + block, reader->directoryData)) {
                return ISO9660_IO_ERROR;
            }
            reader->directoryBlock = directory->extent + block;
        }
        const Record rest = Record(reader->directoryData).subspan(offset);
        const uint32_t length = rest[0];
        if (length == 0) {
            // Records don't cross blocks, so the rest of this one is skipped: with blocks of 2048
            // bytes, position 1900 moves to 2048. In a directory of 2000 bytes it moves to 2000,
            // which ends the loop. 64 bits are needed because the next block may start at 4 GiB.
            const uint64_t next = uint64_t{block + 1} * kIso9660BlockBytes;
            directory->position =
                static_cast<uint32_t>(std::min<uint64_t>(next, directory->length));
            continue;
        }
        // Callers index the fixed fields and the name without further checks, so this has to cover
        // them. The record must have more than 33 bytes, end within the block and the directory,
        // and hold its whole name. The order matters: the name's length is read only once the
        // record is known to reach it.
        if (length <= RECORD_NAME || length > rest.size() ||
            length > directory->length - directory->position ||
            length < RECORD_NAME + rest[RECORD_NAME_LENGTH]) {
            return ISO9660_CORRUPT;
        }
        // Advanced before the caller looks at the name, so a record with an unusable name can be
        // passed over by asking for the next.
        directory->position += length;
        *record = rest.first(length);
        return ISO9660_SUCCESS;
    }
    return ISO9660_END;
}

Iso9660Result NameOf(Iso9660Reader* reader, Record record, std::string* name) {
    const auto* const text = reinterpret_cast<const char*>(&record[RECORD_NAME_LENGTH]) + 1;
    *name = std::string(text, record[RECORD_NAME_LENGTH]);
    // The names 0 and 1 stand for the directory itself and its parent. Where char is signed, a
    // byte such as 0xC3 is negative and would pass `<= 1`, hence the second comparison.
    if (name->size() == 1 && (*name)[0] <= 1 && (*name)[0] >= 0) {
        *name = (*name)[0] == 0 ? "." : "..";
        return ISO9660_SUCCESS;
    }
    // A Rock Ridge name goes first and is final: it keeps a ';' and a dot at its end. Without one
    // the record's own name is used.
    if (reader->usesRockRidge) {
        const auto info = std::make_unique<Iso9660RRInfo>();
        if (const Iso9660Result result =
                Iso9660RRWalk(reader, record, Iso9660RRNameTable, info.get());
            result != ISO9660_SUCCESS) {
            return result;
        }
        if ((info->valid & ISO9660_RR_NAME) != 0) {
            name->assign(info->name, info->nameLength);
            // A name that is empty or would fill the whole buffer is refused.
            return name->empty() || name->size() >= sizeof info->name ? ISO9660_BAD_ARGUMENT
                                                                      : ISO9660_SUCCESS;
        }
    }
    // Joliet names are big-endian UTF-16. One that can't be converted gives ISO9660_BAD_ARGUMENT,
    // which concerns this record alone, and FindDirectory goes on after it.
    if (reader->usesJoliet) {
        const std::optional<std::string> converted =
            CodeSet_Convert("UTF-16BE", *name, "UTF-8", CodeSetErrors::Stop);
        if (!converted) {
            return ISO9660_BAD_ARGUMENT;
        }
        *name = *converted;
    }
    // The version, which some writers add to Joliet names too.
    if (const size_t version = name->rfind(';'); version != std::string::npos) {
        // "FOO.TXT;1" becomes "FOO.TXT". A plain name without an extension still has its dot, so
        // "README.;1" becomes "README." and then "README". In Joliet the dot may belong to the
        // name and stays.
        name->resize(version);
        if (name->ends_with('.') && !reader->usesJoliet) {
            name->pop_back();
        }
    }
    return ISO9660_SUCCESS;
}

Iso9660Result FindDirectory(Iso9660Reader* reader, Iso9660Handle* directory,
                            std::string_view wanted) {
    // Looks through `*directory` from its position and, on success, replaces it by the directory
    // that was found. Files of that name don't count. The comparison is exact, including case.
    // NameOf gives "." and ".." for the special records, so these work as parts of a path.
    for (;;) {
        Record record;
        std::string name;
        Iso9660Result result = NextRecord(reader, directory, &record);
        if (result != ISO9660_SUCCESS) {
            return result == ISO9660_END ? ISO9660_NOT_FOUND : result;
        }
        if ((record[RECORD_FLAGS] & kDirectoryFlag) == 0) {
            continue;
        }
        result = NameOf(reader, record, &name);
        if (result != ISO9660_SUCCESS && result != ISO9660_BAD_ARGUMENT) {
            return result;
        }
        if (result == ISO9660_SUCCESS && name == wanted) {
            *directory = HandleOf(record);
            return ISO9660_SUCCESS;
        }
    }
}

// Looks for the SP entry that must open the System Use area of the root's first record. That it is
// missing is no error; the image is then read without Rock Ridge. RootRecord depends on
// `usesJoliet`, so that has to be set before.
void DetectRockRidge(Iso9660Reader* reader) {
    constexpr size_t kEntryBytes = 7;
    Iso9660Handle root = HandleOf(RootRecord(*reader));
    Record record;
    if (NextRecord(reader, &root, &record) != ISO9660_SUCCESS) {
        return;
    }
    const Record area = SystemUseArea(record, 0);
    // The entry has 7 bytes: "SP", its length 7, version 1, the check bytes BE EF, and the skip.
    // The first 6 are compared, and the last is read below.
    if (area.size() < kEntryBytes ||
        memcmp(area.data(), "SP\x07\x01\xBE\xEF", kEntryBytes - 1) != 0) {
        return;
    }
    const auto info = std::make_unique<Iso9660RRInfo>();
    const uint8_t skip = area[6];
    // The SP entry alone only says that the area is in use. The walk must also find signs of Rock
    // Ridge.
    reader->usesRockRidge =
        Iso9660RRWalk(reader, record, Iso9660RRProbeTable, info.get()) == ISO9660_SUCCESS &&
        (info->valid & ISO9660_RR_IS_ROCK_RIDGE) != 0;
    reader->systemUseSkip = skip;
}

// ---- Extraction --------------------------------------------------------------------------------

// A name from the image must not lead out of the directory.
bool IsSafeName(const std::string& name) {
    // A '/' would add levels to the path, and a zero byte would end it early in the host's calls.
    // The view's length is given because the literal would otherwise stop before its zero.
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\0", 2)) == std::string::npos;
}

// An empty file reaches ISO9660_END at the first read and still leaves an empty file on the host.
// The result of closing counts, as the host may report a failed write only then.
Iso9660Result CopyFile(Iso9660Reader* reader, Iso9660Handle* file, const std::string& hostPath) {
    // A whole number of blocks, so reads after the first start on a block's edge too, and full
    // blocks go straight into `piece`.
    constexpr size_t kPieceBytes = 64 * kIso9660BlockBytes;
    FileIODescriptor target;
    if (FileIO_Open(&target, hostPath, FIO_WRITE, FIO_ACT_CREATE_EMPTY) != FIO_SUCCESS) {
        return ISO9660_IO_ERROR;
    }
    std::vector<uint8_t> piece(kPieceBytes);
    for (;;) {
        size_t length;
        const Iso9660Result result = Iso9660_ReadFile(reader, file, piece, &length);
        if (result == ISO9660_END) {
            return FileIO_Close(&target) == FIO_SUCCESS ? ISO9660_SUCCESS : ISO9660_IO_ERROR;
        }
        if (result != ISO9660_SUCCESS) {
            return result;
        }
        if (FileIO_Write(target, piece.data(), length) != FIO_SUCCESS) {
            return ISO9660_IO_ERROR;
        }
    }
}

// Each directory of an image has one place: one that comes up again leads in circles.
using SeenDirectories = std::set<uint32_t>;

// `directory` is a copy, so each level keeps its own position. A subdirectory replaces the
// reader's cached block, and NextRecord reads the parent's again when the loop goes on. The first
// error ends the whole extraction.
Iso9660Result ExtractDirectory(Iso9660Reader* reader, Iso9660Handle directory,
                               const std::string& hostDirectory, SeenDirectories* seen) {
    // Without this, a directory that lists one of its parents under an ordinary name would recurse
    // without end. The set covers the whole extraction, not just the way down from the root.
    if (!seen->insert(directory.extent).second) {
        return ISO9660_CORRUPT;
    }
    // A directory that is already there is used as it is; a file of that name is an error.
    if (hostDirectory.size() >= PATH_MAX ||
        (Posix_Mkdir(hostDirectory, 0777) != 0 && !File_IsDirectory(hostDirectory))) {
        return ISO9660_IO_ERROR;
    }
    for (;;) {
        Iso9660DirEntry entry;
        Iso9660Result result = Iso9660_ReadDir(reader, &directory, &entry);
        if (result != ISO9660_SUCCESS) {
            return result == ISO9660_END ? ISO9660_SUCCESS : result;
        }
        // `hostDirectory` exists by now, so Iso9660_ExtractEntry puts the file into it under the
        // entry's name and checks that name itself.
        if (!entry.isDirectory) {
            result = Iso9660_ExtractEntry(reader, entry, hostDirectory);
        } else if (entry.name != "." && entry.name != "..") {
            result = !IsSafeName(entry.name)
                         ? ISO9660_BAD_ARGUMENT
                         : ExtractDirectory(reader, {entry.extent, entry.length},
                                            File_PathJoin(hostDirectory, entry.name), seen);
        }
        if (result != ISO9660_SUCCESS) {
            return result;
        }
    }
}

// Splits at the last '/': for "docs/a.txt" it opens "docs" and looks for "a.txt"; without a '/' it
// searches the root. The entry may be a file or a directory.
Iso9660Result FindEntry(Iso9660Reader* reader, const std::string& path, Iso9660DirEntry* entry) {
    const size_t slash = path.rfind('/');
    const std::string name = slash == std::string::npos ? path : path.substr(slash + 1);
    Iso9660Handle directory;
    Iso9660Result result = Iso9660_OpenDir(
        reader, slash == std::string::npos ? std::string() : path.substr(0, slash), &directory);
    while (result == ISO9660_SUCCESS) {
        result = Iso9660_ReadDir(reader, &directory, entry);
        if (result == ISO9660_SUCCESS && entry->name == name) {
            return ISO9660_SUCCESS;
        }
    }
    return result == ISO9660_END ? ISO9660_NOT_FOUND : result;
}

Iso9660Result ExtractDirectoryTo(Iso9660Reader* reader, const Iso9660Handle& directory,
                                 const std::string& hostDirectory) {
    // Made a full path once here, so that the recursion only has to append names.
    const std::optional<std::string> target = File_FullPath(hostDirectory);
    SeenDirectories seen;
    return target ? ExtractDirectory(reader, directory, *target, &seen) : ISO9660_IO_ERROR;
}

// ---- Volume information ------------------------------------------------------------------------

std::string Trim(std::string_view text) {
    // Fields are padded with spaces, or with zeros by some writers. "DISK  " gives "DISK", and a
    // field of nothing but padding gives an empty string. Spaces in front stay.
    const size_t last = text.find_last_not_of(std::string_view(" \0", 2));
    return std::string(text.substr(0, last == std::string_view::npos ? 0 : last + 1));
}

// Reads 14 digits, as in "20240315093000": four for the year, then two for each further field.
// Anything but a digit gives an empty date. The text must have at least these 14 characters, or
// remove_prefix would go past its end.
Iso9660Date ParseDate(std::string_view text) {
    Iso9660Date date;
    const std::pair<uint32_t*, size_t> fields[] = {{&date.year, 4},   {&date.month, 2},
                                                   {&date.day, 2},    {&date.hour, 2},
                                                   {&date.minute, 2}, {&date.second, 2}};
    for (const auto& [value, width] : fields) {
        for (const char digit : text.substr(0, width)) {
            if (digit < '0' || digit > '9') {
                return {};
            }
            *value = *value * 10 + (digit - '0');
        }
        text.remove_prefix(width);
    }
    return date;
}

}  // namespace

// Reads into the caller's block and leaves `directoryData` alone, so a record that is being looked
// at stays valid.
bool Iso9660ReadBlock(Iso9660Reader* reader, uint32_t block,
                      std::span<uint8_t, kIso9660BlockBytes> data) {
    return Read(reader, block, data);
}

// The root's own first record holds the entry that says how much to skip.
std::span<const uint8_t> Iso9660GetSystemUseArea(const Iso9660Reader* reader, Record record) {
    // The root's record is known by its name, a single 0, together with the root's extent. The "."
    // records of other directories have the same name but their own extent, and do get the skip.
    const bool isRoot = record[RECORD_NAME_LENGTH] == 1 && record[RECORD_NAME] == 0 &&
                        ExtentOf(record) == ExtentOf(RootRecord(*reader));
    return SystemUseArea(record, isRoot ? 0 : reader->systemUseSkip);
}

// ---- Opening -----------------------------------------------------------------------------------

Iso9660Result Iso9660_Open(Iso9660ReadFn read, Iso9660CloseFn close, void* context,
                           uint32_t extensions, std::unique_ptr<Iso9660Reader>* reader) {
    // `*reader` stays empty unless everything below succeeds.
    reader->reset();
    std::unique_ptr<Iso9660Reader> opened(new Iso9660Reader{.read = read, .context = context});
    if (const Iso9660Result result = ReadDescriptors(opened.get()); result != ISO9660_SUCCESS) {
        return result;
    }
    // Joliet that is asked for but absent is an error, whereas absent Rock Ridge only leaves
    // `usesRockRidge` false. This must be settled before DetectRockRidge, which starts from the
    // chosen root.
    opened->usesJoliet = (extensions & ISO9660_JOLIET) != 0;
    if (opened->usesJoliet && !opened->joliet) {
        return ISO9660_NO_EXTENSION;
    }
    if ((extensions & ISO9660_ROCK_RIDGE) != 0) {
        DetectRockRidge(opened.get());
    }
    // Set last: from here on the reader closes `context`, while after a failure it is still the
    // caller's.
    opened->close = close;
    *reader = std::move(opened);
    return ISO9660_SUCCESS;
}

// Takes the reader over and deletes it even if the callback reports an error. Null counts as
// closed.
Iso9660Result Iso9660_Close(Iso9660Reader* reader) {
    if (reader == nullptr) {
        return ISO9660_SUCCESS;
    }
    const bool closed = reader->close == nullptr || reader->close(reader->context);
    delete reader;
    return closed ? ISO9660_SUCCESS : ISO9660_IO_ERROR;
}

bool Iso9660_FileIOReadCB(void* file, void* buffer, size_t length, uint64_t offset) {
    return FileIO_Pread(*static_cast<FileIODescriptor*>(file), buffer, length, offset) ==
           FIO_SUCCESS;
}

// Takes ownership: the descriptor is deleted whether closing it succeeds or not.
bool Iso9660_FileIOCloseCB(void* file) {
    const std::unique_ptr<FileIODescriptor> owned(static_cast<FileIODescriptor*>(file));
    return FileIO_Close(owned.get()) == FIO_SUCCESS;
}

Iso9660Result Iso9660_OpenPath(const std::string& path, uint32_t extensions,
                               std::unique_ptr<Iso9660Reader>* reader) {
    reader->reset();
    auto file = std::make_unique<FileIODescriptor>();
    if (FileIO_Open(file.get(), path, FIO_READ, FIO_ACT_OPEN) != FIO_SUCCESS) {
        return ISO9660_IO_ERROR;
    }
    const Iso9660Result result =
        Iso9660_Open(Iso9660_FileIOReadCB, Iso9660_FileIOCloseCB, file.get(), extensions, reader);
    // The reader's close callback deletes the descriptor from now on. After a failure `file` still
    // owns it and frees it on return.
    if (result == ISO9660_SUCCESS) {
        static_cast<void>(file.release());
    }
    return result;
}

uint32_t Iso9660_Probe(const std::string& path) {
    uint32_t extensions = 0;
    // Opens the image anew for each extension. A Joliet open fails when there is none, but a Rock
    // Ridge open succeeds regardless, so `usesRockRidge` has to be asked as well. A file that
    // can't be opened gives 0.
    for (const uint32_t extension : {ISO9660_PLAIN, ISO9660_JOLIET, ISO9660_ROCK_RIDGE}) {
        std::unique_ptr<Iso9660Reader> reader;
        if (Iso9660_OpenPath(path, extension, &reader) == ISO9660_SUCCESS &&
            (extension != ISO9660_ROCK_RIDGE || reader->usesRockRidge)) {
            extensions |= extension;
        }
    }
    return extensions;
}

// ---- Directories and files ---------------------------------------------------------------------

Iso9660Result Iso9660_OpenDir(Iso9660Reader* reader, const std::string& path,
                              Iso9660Handle* directory) {
    constexpr std::string_view kSeparators = "/\\";
    *directory = HandleOf(RootRecord(*reader));
    // Goes down one name at a time. Separators in front, at the end or in a row are skipped, so
    // "/a//b/" leads through "a" and "b", and an empty path is the root. After a failure the
    // handle is empty, not left halfway.
    for (std::string_view rest = path;;) {
        // With nothing but separators left, the search gives npos, and the minimum turns that into
        // the whole rest.
        rest.remove_prefix(std::min(rest.find_first_not_of(kSeparators), rest.size()));
        if (rest.empty()) {
            return ISO9660_SUCCESS;
        }
        const std::string_view name = rest.substr(0, rest.find_first_of(kSeparators));
        if (const Iso9660Result result = FindDirectory(reader, directory, name);
            result != ISO9660_SUCCESS) {
            *directory = {};
            return result;
        }
        rest.remove_prefix(name.size());
    }
}

Iso9660Result Iso9660_ReadDir(Iso9660Reader* reader, Iso9660Handle* directory,
                              Iso9660DirEntry* entry) {
    *entry = {};
    Record record;
    Iso9660Result result = NextRecord(reader, directory, &record);
    if (result != ISO9660_SUCCESS) {
        return result;
    }
    // These fields are filled before the name, so an entry whose name is refused still has its
    // place and size, and the next call goes on behind it.
    entry->isDirectory = (record[RECORD_FLAGS] & kDirectoryFlag) != 0;
    entry->extent = ExtentOf(record);
    entry->length = HandleOf(record).length;
    std::copy_n(&record[RECORD_DATE], entry->date.size(), entry->date.begin());
    result = NameOf(reader, record, &entry->name);
    if (result != ISO9660_SUCCESS || !reader->usesRockRidge) {
        return result;
    }
    const auto info = std::make_unique<Iso9660RRInfo>();
    result = Iso9660RRWalk(reader, record, Iso9660RRAttrTable, info.get());
    if ((info->valid & ISO9660_RR_ATTRIBUTES) != 0) {
        entry->mode = info->mode;
        entry->uid = info->uid;
        entry->gid = info->gid;
    }
    // Bit 0 says that a creation time was recorded, which then replaces the date of the directory
    // record.
    if ((info->valid & ISO9660_RR_TIMES) != 0 && (info->timeFlags & 1) != 0) {
        entry->date = info->created;
    }
    return result;
}

// Only fills the handle, without reading. A directory is refused, though its handle is set as
// well.
Iso9660Result Iso9660_OpenFile(const Iso9660DirEntry& entry, Iso9660Handle* file) {
    *file = {entry.extent, entry.length};
    return entry.isDirectory ? ISO9660_BAD_ARGUMENT : ISO9660_SUCCESS;
}

Iso9660Result Iso9660_ReadFile(Iso9660Reader* reader, Iso9660Handle* file,
                               std::span<uint8_t> buffer, size_t* bytesRead) {
    *bytesRead = 0;
    // Iso9660_SeekFile allows positions behind the end. They stop here, so the subtraction below
    // can't wrap.
    if (file->position >= file->length) {
        return ISO9660_END;
    }
    // Cut to what the file has left. An empty buffer before the end succeeds with 0 bytes.
    buffer = buffer.first(std::min<size_t>(buffer.size(), file->length - file->position));
    while (!buffer.empty()) {
        const uint32_t block = file->position / kIso9660BlockBytes;
        const uint32_t offset = file->position % kIso9660BlockBytes;
        if (file->extent > UINT32_MAX - block) {
            return ISO9660_CORRUPT;
        }
        // Whole blocks are read straight into the caller's buffer, and partial ones go through
        // `data`. With blocks of 2048 bytes, 5000 bytes from position 100 come as 1948 by way of
        // `data`, 2048 directly and 1004 by way of `data`.
        size_t moved = buffer.size() / kIso9660BlockBytes * kIso9660BlockBytes;
        if (offset == 0 && moved != 0) {
            if (!Read(reader, file->extent + block, buffer.first(moved))) {
                return ISO9660_IO_ERROR;
            }
        } else {
            Iso9660Block data;
            if (!Read(reader, file->extent + block, data)) {
                return ISO9660_IO_ERROR;
            }
            moved = std::min<size_t>(buffer.size(), data.size() - offset);
            std::copy_n(data.begin() + offset, moved, buffer.begin());
        }
        buffer = buffer.subspan(moved);
        // Kept in step with `bytesRead` after each part, so after an error both tell how far the
        // reading came.
        file->position += static_cast<uint32_t>(moved);
        *bytesRead += moved;
    }
    return ISO9660_SUCCESS;
}

// The offset is added for every origin, so -10 from the end means the last ten bytes. A position
// behind the end is accepted, and the next read reports the end. A negative one, or one beyond 32
// bits, fails and leaves the handle as it was.
Iso9660Result Iso9660_SeekFile(Iso9660Handle* file, int64_t offset, Iso9660Origin origin) {
    const int64_t base = origin == Iso9660Origin::Current ? file->position
                         : origin == Iso9660Origin::End   ? file->length
                                                          : 0;
    int64_t position;
    if (__builtin_add_overflow(base, offset, &position) || position < 0 || position > UINT32_MAX) {
        return ISO9660_NOT_FOUND;
    }
    file->position = static_cast<uint32_t>(position);
    return ISO9660_SUCCESS;
}

// ---- Extraction --------------------------------------------------------------------------------

Iso9660Result Iso9660_ExtractEntry(Iso9660Reader* reader, const Iso9660DirEntry& entry,
                                   const std::string& hostPath) {
    Iso9660Handle file;
    if (const Iso9660Result result = Iso9660_OpenFile(entry, &file); result != ISO9660_SUCCESS) {
        return result;
    }
    std::optional<std::string> target = File_FullPath(hostPath);
    if (!target) {
        return ISO9660_IO_ERROR;
    }
    // Into an existing directory the file goes under the image's name for it, which therefore has
    // to be checked. Otherwise `hostPath` itself names the new file, and the image's name isn't
    // used.
    if (File_IsDirectory(*target)) {
        if (!IsSafeName(entry.name)) {
            return ISO9660_BAD_ARGUMENT;
        }
        target = File_PathJoin(*target, entry.name);
    }
    return CopyFile(reader, &file, *target);
}

// A path that leads to a directory is refused by Iso9660_OpenFile on the way.
Iso9660Result Iso9660_ExtractFile(Iso9660Reader* reader, const std::string& path,
                                  const std::string& hostPath) {
    Iso9660DirEntry entry;
    const Iso9660Result result = FindEntry(reader, path, &entry);
    return result == ISO9660_SUCCESS ? Iso9660_ExtractEntry(reader, entry, hostPath) : result;
}

// The contents go directly into `hostDirectory`, without a level for the last name of `path`.
Iso9660Result Iso9660_ExtractTree(Iso9660Reader* reader, const std::string& path,
                                  const std::string& hostDirectory) {
    Iso9660Handle directory;
    const Iso9660Result result = Iso9660_OpenDir(reader, path, &directory);
    return result == ISO9660_SUCCESS ? ExtractDirectoryTo(reader, directory, hostDirectory)
                                     : result;
}

Iso9660Result Iso9660_Extract(Iso9660Reader* reader, const std::string& path,
                              const std::string& hostPath) {
    // A path that ends in '/' has no last name for FindEntry to look up, so it can only mean a
    // directory. For others the entry's kind decides.
    if (path.empty() || path.ends_with('/')) {
        return Iso9660_ExtractTree(reader, path, hostPath);
    }
    Iso9660DirEntry entry;
    const Iso9660Result result = FindEntry(reader, path, &entry);
    if (result != ISO9660_SUCCESS) {
        return result;
    }
    return entry.isDirectory ? ExtractDirectoryTo(reader, {entry.extent, entry.length}, hostPath)
                             : Iso9660_ExtractEntry(reader, entry, hostPath);
}

// ---- The volume --------------------------------------------------------------------------------

Iso9660VolumeInfo Iso9660_GetVolumeInfo(const Iso9660Reader* reader) {
    // The texts come from the primary descriptor even when Joliet is in use. The dates lie 17
    // bytes apart, but 16 are taken: the last byte is a time zone in binary, not a digit.
    constexpr size_t kIdBytes = 32, kLongIdBytes = 128, kFileBytes = 37, kDateBytes = 16;
    const auto text = [&](size_t offset, size_t length) {
        return Trim(TextAt(*reader->primary, offset, length));
    };
    const auto date = [&](size_t offset) {
        return ParseDate(TextAt(*reader->primary, offset, kDateBytes));
    };
    return {.systemId = text(8, kIdBytes),
            .volumeId = text(40, kIdBytes),
            .volumeSetId = text(190, kLongIdBytes),
            .publisherId = text(318, kLongIdBytes),
            .preparerId = text(446, kLongIdBytes),
            .applicationId = text(574, kLongIdBytes),
            .legalNoticeFile = text(702, kFileBytes),
            .abstractFile = text(739, kFileBytes),
            .bibliographicFile = text(776, kFileBytes),
            .created = date(813),
            .modified = date(830),
            .expires = date(847),
            .effective = date(864),
            .hasJoliet = reader->joliet.has_value(),
            .level = reader->enhanced ? 4 : 3};
}

// All 32 characters with their padding, unlike `volumeId` above.
std::string Iso9660_GetVolumeId(const Iso9660Reader* reader) {
    return std::string(TextAt(*reader->primary, 40, 32));
}

// The catalog is a list of 32-byte entries: the validation entry, the default entry, then sections,
// each a header and its entries.
Iso9660Result Iso9660_GetBootEntry(Iso9660Reader* reader, uint8_t platform,
                                   Iso9660BootEntry* entry) {
    // The first byte of an entry tells its kind.
    enum Indicator : uint8_t {
        kNotBootable = 0x00,
        kValidation = 0x01,
        kExtension = 0x44,
        kBootable = 0x88,
        kSection = 0x90,
        kLastSection = 0x91,
    };
    constexpr size_t kEntryBytes = 32;
    // Bounds the search in a catalog whose sections go on and on.
    constexpr uint32_t kMostBlocks = 64;
    *entry = {};
    uint8_t current = 0;
    uint32_t left = 1;  // entries of this section; the default entry is one by itself
    bool isLast = false;
    for (uint32_t number = 0; number < kMostBlocks && reader->bootCatalog != 0; number++) {
        Iso9660Block block;
        if (reader->bootCatalog > UINT32_MAX - number ||
            !Read(reader, reader->bootCatalog + number, block)) {
            return ISO9660_IO_ERROR;
        }
        for (size_t at = 0; at < block.size(); at += kEntryBytes) {
            const uint8_t* const row = &block[at];
            const auto word = [&](size_t offset) {
                return LoadLittleEndian<uint16_t>(row + offset);
            };
            // The validation entry comes first. Its sixteen words must add up to 0 modulo 65536,
            // and its last two bytes, 55 AA, read as 0xAA55. Its platform applies to the default
            // entry that follows.
            if (number == 0 && at == 0) {
                uint16_t sum = 0;
                for (size_t offset = 0; offset < kEntryBytes; offset += 2) {
                    sum = static_cast<uint16_t>(sum + word(offset));
                }
                if (row[0] != kValidation || sum != 0 || word(30) != 0xAA55) {
                    return ISO9660_CORRUPT;
                }
                current = row[1];
            } else if (left == 0 && !isLast && (row[0] == kSection || row[0] == kLastSection)) {
                // A header is accepted only once the entries of the section before are used up,
                // and none is after the last section. Its word at 2 says how many entries follow.
                isLast = row[0] == kLastSection;
                current = row[1];
                left = word(2);
            } else if (row[0] == kExtension) {
                // Extensions continue the entry before them and don't count as entries of the
                // section.
                continue;
            } else if (left != 0 && (row[0] == kBootable || row[0] == kNotBootable) &&
                       std::any_of(row, row + kEntryBytes,
                                   [](uint8_t byte) { return byte != 0; })) {
                // Entries that aren't bootable count too, or the next header would be expected too
                // late. One of zeros alone isn't an entry but unused space, and ends the search.
                // The first bootable entry for the platform wins.
                left--;
                if (row[0] == kBootable && current == platform) {
                    *entry = {row[1], word(2), row[4], word(6),
                              LoadLittleEndian<uint32_t>(row + 8)};
                    return ISO9660_SUCCESS;
                }
            } else {
                return ISO9660_NOT_FOUND;
            }
        }
    }
    return ISO9660_NOT_FOUND;
}
