// The checkpoint file as a whole: storage, header, group table, beginning and end.
#include "lib/checkpointdumper/dumper.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "lib/checkpointdumper/dumperInt.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"

namespace {

constexpr size_t kShortHeaderBytes = 12;
constexpr size_t kCompressionFieldBytes = 8;
constexpr size_t kGroupNameBytes = kDumperMaxName + 1;
constexpr uint16_t kEndTag = 0;

bool IsKnownVersion(uint32_t version) {
    return version >= kDumperNarrowVersion && version <= kDumperCompressingVersion;
}

uint32_t MaxGroups(uint32_t version) {
    constexpr uint32_t kLimits[] = {96, 192, 1200, UINT32_MAX, UINT32_MAX};
    return kLimits[version - kDumperNarrowVersion];
}

size_t OffsetBytes(uint32_t version) { return version == kDumperNarrowVersion ? 4 : 8; }
size_t DescriptorBytes(uint32_t version) { return kGroupNameBytes + 2 * OffsetBytes(version); }

uint64_t TableEnd(uint32_t version, uint32_t numGroups) {
    return kShortHeaderBytes + (version == kDumperCompressingVersion ? kCompressionFieldBytes : 0) +
           uint64_t{numGroups} * DescriptorBytes(version);
}

bool Open(Dumper* dumper, const std::string& path, DumperAccess access) {
    *dumper = {.open = dumper->open,
               .userData = dumper->userData,
               .compressionDisabled = dumper->compressionDisabled};
    dumper->storage = dumper->open(dumper, path, access, dumper->userData);
    if (dumper->storage == nullptr) {
        Log("DUMPER: Failed to open checkpoint file.\n");
    }
    return dumper->storage != nullptr;
}

bool Close(Dumper* dumper) {
    const bool closed = dumper->ops->close(dumper);
    dumper->storage = nullptr;
    dumper->currentGroup = nullptr;
    dumper->groups.clear();
    dumper->cache.clear();
    dumper->block.reset();
    return closed;
}

bool Sync(Dumper* dumper) {
    if (!dumper->ioError && dumper->ops->sync != nullptr && !dumper->ops->sync(dumper)) {
        dumper->ioError = true;
    }
    return !dumper->ioError;
}

// --- Header and table ---

void WriteHeader(Dumper* dumper) {
    DumperEncoder header;
    header.Put(dumper->magic, 4);
    header.Put(dumper->version, 4);
    header.Put(dumper->numGroups, 4);
    if (dumper->version == kDumperCompressingVersion) {
        header.Put(dumper->compression != DumperCompression::None, 4);
        header.Put(static_cast<uint32_t>(dumper->compression), 4);
    }
    DumperSeek(dumper, 0);
    DumperWrite(dumper, header);
}

void WriteTable(Dumper* dumper) {
    DumperEncoder table;
    for (const DumperGroup& group : dumper->groups) {
        table.Put(group.name.data(), group.name.size());
        table.Pad(kGroupNameBytes - group.name.size());
        table.Put(group.offset, OffsetBytes(dumper->version));
        table.Put(group.size, OffsetBytes(dumper->version));
    }
    DumperWrite(dumper, table);
}

DumperError ReadHeader(Dumper* dumper, const std::string& path, uint32_t flags) {
    uint8_t header[kShortHeaderBytes + kCompressionFieldBytes] = {};
    if (!DumperRead(dumper, header, kShortHeaderBytes)) {
        return DUMPER_ERROR_BAD_MAGIC;
    }
    const uint8_t* at = header;
    const uint32_t magic = dumper->magic = static_cast<uint32_t>(DumperTake(&at, 4));
    const uint32_t version = dumper->version = static_cast<uint32_t>(DumperTake(&at, 4));
    dumper->numGroups = static_cast<uint32_t>(DumperTake(&at, 4));
    if (version >= kDumperCompressingVersion &&
        !DumperRead(dumper, header + kShortHeaderBytes, kCompressionFieldBytes)) {
        return DUMPER_ERROR_BAD_MAGIC;
    }
    const uint64_t compressed = DumperTake(&at, 4);
    const auto compression = static_cast<DumperCompression>(DumperTake(&at, 4));
    dumper->compression = compressed == 1 ? compression : DumperCompression::None;

    if (magic != DUMPER_MAGIC_VERSION7 && magic != DUMPER_MAGIC &&
        (magic != DUMPER_MAGIC_IN_PROGRESS || (flags & DUMPER_RESTORE_IN_PROGRESS) == 0)) {
        Log("DUMPER: Bad magic %#x in header, '%s'.\n", magic, path.c_str());
        return DUMPER_ERROR_BAD_MAGIC;
    }
    Log("DUMPER: Restoring checkpoint version %d.\n", static_cast<int>(version));
    if (!IsKnownVersion(version)) {
        return DUMPER_ERROR_NEWER_VERSION;
    }
    const uint32_t otherMagic =
        version == kDumperNarrowVersion ? DUMPER_MAGIC : DUMPER_MAGIC_VERSION7;
    return dumper->numGroups > MaxGroups(version) || magic == otherMagic ? DUMPER_ERROR_BAD_FORMAT
                                                                         : DUMPER_ERROR_SUCCESS;
}

DumperError ReadTable(Dumper* dumper) {
    const uint32_t version = dumper->version;
    const uint64_t fileSize =
        dumper->ops->size == nullptr ? INT64_MAX : dumper->ops->size(dumper).value_or(INT64_MAX);
    if (TableEnd(version, dumper->numGroups) > fileSize) {
        Log("DUMPER: The table of %u groups exceeds the file.\n", dumper->numGroups);
        return DUMPER_ERROR_BAD_FORMAT;
    }
    // A stream's count can't be checked, so the table only grows by what has really arrived.
    constexpr uint32_t kBatch = 4096;
    std::vector<uint8_t> bytes;
    for (uint32_t left = dumper->numGroups; left != 0;) {
        const uint32_t count = std::min(left, kBatch);
        left -= count;
        bytes.resize(count * DescriptorBytes(version));
        if (!DumperRead(dumper, bytes.data(), bytes.size())) {
            Log("DUMPER: Failure reading checkpoint group descriptors.\n");
            return DUMPER_ERROR_IO_ERROR;
        }
        for (const uint8_t* at = bytes.data(); at != bytes.data() + bytes.size();) {
            DumperGroup& group = dumper->groups.emplace_back();
            group.name.assign(at, std::find(at, at + kDumperMaxName, 0));
            at += kGroupNameBytes;
            group.offset = DumperTake(&at, OffsetBytes(version));
            group.size = DumperTake(&at, OffsetBytes(version));
            if (group.offset > fileSize || group.size > fileSize - group.offset) {
                Log("DUMPER: Group '%s' exceeds the file.\n", group.name.c_str());
                return DUMPER_ERROR_BAD_FORMAT;
            }
        }
    }
    return DUMPER_ERROR_SUCCESS;
}

}  // namespace

// --- Storage ---

bool DumperRead(Dumper* dumper, void* buffer, size_t count) {
    if (!dumper->ioError && count != 0 && !dumper->ops->read(dumper, buffer, count)) {
        dumper->ioError = true;
    }
    dumper->position += count;
    return !dumper->ioError;
}

bool DumperWrite(Dumper* dumper, const void* buffer, size_t count) {
    if (!dumper->ioError && count != 0 && !dumper->ops->write(dumper, buffer, count)) {
        dumper->ioError = true;
    }
    dumper->position += count;
    return !dumper->ioError;
}

void DumperSeek(Dumper* dumper, uint64_t position) {
    if (std::exchange(dumper->position, position) != position && dumper->ops->seek != nullptr) {
        dumper->ops->seek(dumper, position);
    }
}

void Dumper_SetStorageOps(Dumper* dumper, const DumperStorageOps* ops) { dumper->ops = ops; }
void* Dumper_GetStorageHandle(const Dumper* dumper) { return dumper->storage; }
uint64_t Dumper_GetPosition(const Dumper* dumper) { return dumper->position; }

// --- Handles ---

DumperPtr Dumper_Create(DumperOpenFn open, void* userData) {
    return DumperPtr(new Dumper{.open = open, .userData = userData});
}

void Dumper_Destroy(Dumper* dumper) {
    if (dumper != nullptr && dumper->storage != nullptr) {
        Close(dumper);
    }
    delete dumper;
}

bool Dumper_IOError(const Dumper* dumper) { return dumper->ioError; }
uint64_t Dumper_GetErrorCode(const Dumper* dumper) { return dumper->errorCode; }
uint32_t Dumper_GetVersion(const Dumper* dumper) { return dumper->version; }

void Dumper_SetError(Dumper* dumper, uint64_t code) {
    if (dumper->errorCode == 0) {
        dumper->errorCode = code;
    }
    dumper->ioError = true;
}

std::optional<std::string> Dumper_GetErrorString(const Dumper* dumper) {
    if (dumper->errorCode == kDumperCompressionError) {
        return "@&!*@*@(msg.dumper.error.compress)Compression error";
    }
    if (dumper->errorCode == kDumperCorruption) {
        return "@&!*@*@(msg.dumper.error.corrupt)Corruption detected";
    }
    if (!dumper->ioError || dumper->ops == nullptr) {
        return std::nullopt;
    }
    return dumper->ops->errorText(dumper->errorCode);
}

const char* Dumper_ErrorString(DumperError error) {
    switch (error) {
        case DUMPER_ERROR_SUCCESS:
            return "The operation completed successfully.";
        case DUMPER_ERROR_NEED_KEY:
            return "Required key was not supplied.";
        case DUMPER_ERROR_BAD_FORMAT:
            return "Unrecognized data format.";
        case DUMPER_ERROR_IO_ERROR:
            return "I/O error.";
        case DUMPER_ERROR_CRYPTO:
            return "Cryptography failed.";
        case DUMPER_ERROR_UNKNOWN:
            return "Unknown error.";
        case DUMPER_ERROR_CANT_OPEN:
            return "Can't open the file";
        case DUMPER_ERROR_BAD_MAGIC:
            return "Bad magic in the header";
        case DUMPER_ERROR_NEWER_VERSION:
            return "Checkpoint is from a newer version";
        case DUMPER_ERROR_NOMEM:
            return "Out of memory";
    }
    return "Unknown dumper error.";
}

const DumperGroup* Dumper_FindGroup(const Dumper* dumper, std::string_view name) {
    const auto found =
        std::ranges::find(dumper->groups, name.substr(0, kDumperMaxName), &DumperGroup::name);
    return found == dumper->groups.end() ? nullptr : &*found;
}

// --- Saving ---

std::optional<uint32_t> Dumper_ChooseVersion(bool allowVersion8, bool compress,
                                             uint32_t numGroups) {
    const uint32_t oldest =
        compress ? kDumperCompressingVersion : kDumperNarrowVersion + (allowVersion8 ? 1 : 0);
    for (uint32_t version = oldest; IsKnownVersion(version); version++) {
        if (numGroups <= MaxGroups(version)) {
            return version;
        }
    }
    return std::nullopt;
}

bool Dumper_BeginSave(Dumper* dumper, uint32_t numGroups, const std::string& path, uint32_t version,
                      DumperCompression compression) {
    if (!IsKnownVersion(version)) {
        Log("DUMPER: Unsupported version number, version %d.\n", static_cast<int>(version));
        return false;
    }
    if (numGroups > MaxGroups(version)) {
        Log("DUMPER: Unsupported group count %u, version %d.\n", numGroups,
            static_cast<int>(version));
        return false;
    }
    if (compression != DumperCompression::None && version < kDumperCompressingVersion) {
        Log("DUMPER: Compression not supported, version %d.\n", static_cast<int>(version));
        return false;
    }
    if (!Open(dumper, path, DumperAccess::Create)) {
        return false;
    }
    dumper->groups.resize(numGroups);
    dumper->complete = true;
    dumper->magic = DUMPER_MAGIC_IN_PROGRESS;
    dumper->version = version;
    if (compression == DumperCompression::FastLZ || compression == DumperCompression::ZeroPages) {
        dumper->compression = compression;
    }
    DumperSeek(dumper, TableEnd(version, numGroups));
    return true;
}

bool Dumper_BeginSaveDefault(Dumper* dumper, uint32_t numGroups, const std::string& path) {
    const std::optional<uint32_t> version = Dumper_ChooseVersion(true, false, numGroups);
    if (!version) {
        Log("DUMPER: Error getting dumper version.\n");
        return false;
    }
    return Dumper_BeginSave(dumper, numGroups, path, *version);
}

void Dumper_DisableCompression(Dumper* dumper, bool disable) {
    dumper->compressionDisabled = disable;
}

void Dumper_SetComplete(Dumper* dumper, bool complete) { dumper->complete = complete; }

bool Dumper_BeginWriteGroup(Dumper* dumper, std::string_view name) {
    if (dumper->numGroups == dumper->groups.size()) {
        Log("DUMPER: Reached maximum group count, %u.\n", dumper->numGroups);
        return false;
    }
    dumper->groups[dumper->numGroups] = {std::string(name.substr(0, kDumperMaxName)),
                                         dumper->position};
    return true;
}

void Dumper_EndWriteGroup(Dumper* dumper) {
    DumperWrite(dumper, &kEndTag, sizeof kEndTag);
    DumperGroup& group = dumper->groups[dumper->numGroups++];
    group.size = dumper->position - group.offset;
    if (dumper->version == kDumperNarrowVersion && dumper->position > UINT32_MAX) {
        Dumper_SetError(dumper, kDumperCorruption);  // its offsets would be cut off
    }
}

bool Dumper_WriteHeaderAndTable(Dumper* dumper, uint32_t numGroups) {
    if (dumper->storage == nullptr) {
        return false;
    }
    if (!dumper->tableWritten) {
        if (dumper->complete && dumper->numGroups != numGroups) {
            Log("DUMPER: Ending save. Expected %u groups, but got %u.\n", numGroups,
                dumper->numGroups);
            return false;
        }
        DumperWrite(dumper, &kEndTag, sizeof kEndTag);
    }
    WriteHeader(dumper);
    if (!dumper->tableWritten) {
        WriteTable(dumper);
    }
    if (dumper->ioError) {
        Log("DUMPER: Partial save write failure.\n");
        return false;
    }
    dumper->tableWritten = true;
    return true;
}

bool Dumper_EndSave(Dumper* dumper, uint32_t numGroups) {
    if (dumper->storage == nullptr) {
        return false;
    }
    // A file must not claim to be whole before it is. A stream gets its header only once.
    bool written =
        dumper->ops->sync == nullptr ||
        ((dumper->tableWritten || Dumper_WriteHeaderAndTable(dumper, numGroups)) && Sync(dumper));
    if (!dumper->complete) {
        dumper->magic = DUMPER_MAGIC_INCOMPLETE;
    } else {
        dumper->magic =
            dumper->version == kDumperNarrowVersion ? DUMPER_MAGIC_VERSION7 : DUMPER_MAGIC;
    }
    written = written && Dumper_WriteHeaderAndTable(dumper, numGroups) && Sync(dumper);
    return Close(dumper) && written && !dumper->ioError;
}

// --- Restoring ---

DumperError Dumper_BeginRestore(Dumper* dumper, const std::string& path, uint32_t flags) {
    if (!Open(dumper, path,
              (flags & DUMPER_RESTORE_REWRITE) != 0 ? DumperAccess::Rewrite : DumperAccess::Read)) {
        return DUMPER_ERROR_CANT_OPEN;
    }
    DumperError error = ReadHeader(dumper, path, flags);
    if (error == DUMPER_ERROR_SUCCESS) {
        error = ReadTable(dumper);
    }
    if (error != DUMPER_ERROR_SUCCESS && !Close(dumper)) {
        const int closeError = errno;
        Log("DUMPER: Close failure on begin restore, '%s' (%d).\n", Err_ErrnoToString(closeError),
            closeError);
    }
    return error;
}

bool Dumper_EndRestore(Dumper* dumper, DumperEnd end) {
    if (dumper->storage == nullptr) {
        return false;
    }
    if (end == DumperEnd::MarkResumed) {
        dumper->magic = DUMPER_MAGIC_RESUMED;
        Log("DUMPER: Updating header magic on restore.\n");
        WriteHeader(dumper);
    }
    return Close(dumper) && !dumper->ioError;
}
