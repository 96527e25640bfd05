#include "lib/hostlog/hostlog.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <iterator>
#include <utility>
#include <vector>

#include "lib/file/file.h"
#include "lib/file/fileReplacement.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

const char* const Hostlog_StateToString[5] = {"none", "emigrating", "immigrating", "success",
                                              "failure"};
const char* const Hostlog_ToFromToString[3] = {"none", "to", "from"};
const char* const MigrateTypeToString[8] = {"invalid",   "skelp",     "fsr",   "ft",
                                            "disksonly", "memmirror", "ftcpt", "instant_clone"};
const char* const Hostlog_OpTypeToString[5] = {"none", "skelp", "nfc", "create", "reconfigure"};
const char* const Hostlog_CleanupItemTypeToString[4] = {"Disk", "File", "Dir", "Vm"};

namespace {

constexpr size_t kMaxUuidLength = 47;

struct CleanupItem {
    HostlogItemType type;
    bool onSuccess;
    std::string path;
    bool marked;  // added, or added again, by this process
};

std::string DirectoryOf(const std::string& path) {
    const size_t slash = path.rfind('/');
    return slash == std::string::npos ? "." : path.substr(0, std::max<size_t>(slash, 1));
}

bool HasLineBreak(const std::string& text) {
    return text.find_first_of("\r\n") != std::string::npos;
}

}  // namespace

struct Hostlog {
    std::optional<std::string> path;  // none: kept in memory
    HostlogFields fields;             // all of them set
    HostlogFields read;               // those that stood in the file
    std::vector<CleanupItem> items;   // in the order added or read

    const char* Name(const char* inMemory) const { return path ? path->c_str() : inMemory; }
};

void Hostlog_Free(Hostlog* hostlog) { delete hostlog; }

namespace {

// ---- The file --------------------------------------------------------------------------------

template <typename Enum, size_t N>
std::optional<Enum> FindName(const char* const (&names)[N], std::string_view name) {
    const auto found = std::find(std::begin(names), std::end(names), name);
    if (found == std::end(names)) {
        return std::nullopt;
    }
    return static_cast<Enum>(found - names);
}

template <typename Number>
std::optional<Number> ParseNumber(const std::string& text) {
    Number number;
    const auto parsed = std::from_chars(text.data(), text.data() + text.size(), number);
    return parsed.ec == std::errc() ? std::optional(number) : std::nullopt;
}

void ParseField(int line, const std::string& text, HostlogFields* fields) {
    switch (line) {
        case 1:
            if (text.size() <= kMaxUuidLength) {
                fields->uuid = text;
            }
            break;
        case 2:
            // Written as a signed number, whatever its highest bit means.
            fields->migrationId = ParseNumber<int64_t>(text);
            if (!fields->migrationId) {
                fields->migrationId = ParseNumber<uint64_t>(text);
            }
            break;
        case 3:
            fields->state = FindName<HostlogState>(Hostlog_StateToString, text);
            break;
        case 4:
            fields->toFrom = FindName<HostlogToFrom>(Hostlog_ToFromToString, text);
            break;
        case 5:
            fields->migrateType = FindName<MigrateType>(MigrateTypeToString, text);
            break;
        case 6:
            fields->opType = FindName<HostlogOpType>(Hostlog_OpTypeToString, text);
            break;
        default:
            fields->worldId = ParseNumber<int32_t>(text);
            if (fields->worldId <= 0) {
                fields->worldId.reset();
            }
            break;
    }
}

// TYPE S "PATH"; any number of blanks between the parts. The path may hold quotes itself.
std::optional<CleanupItem> ParseItem(std::string_view line) {
    const auto next = [&line](char separator) {
        const std::string_view word = line.substr(0, line.find(separator));
        line.remove_prefix(word.size());
        line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
        return word;
    };
    const auto type = FindName<HostlogItemType>(Hostlog_CleanupItemTypeToString, next(' '));
    const std::string_view when = next('"');
    const char outcome = when.empty() ? '\0' : when[0];
    const bool isPath = line.size() > 2 && line.front() == '"' && line.back() == '"';
    if (!type || when.find_first_not_of(' ', 1) != std::string_view::npos ||
        (outcome != 'S' && outcome != 'F') || !isPath) {
        return std::nullopt;
    }
    return CleanupItem{*type, outcome == 'S', std::string(line.substr(1, line.size() - 2)), false};
}

std::string Serialise(const Hostlog& hostlog) {
    const HostlogFields& fields = hostlog.fields;
    std::string text = Str_AsprintfOrPanic(
        "%s\n%ld\n%s\n%s\n%s\n%s\n%d\n", fields.uuid->c_str(), *fields.migrationId,
        Hostlog_StateToString[int(*fields.state)], Hostlog_ToFromToString[int(*fields.toFrom)],
        MigrateTypeToString[int(*fields.migrateType)], Hostlog_OpTypeToString[int(*fields.opType)],
        *fields.worldId);
    for (const CleanupItem& item : hostlog.items) {
        text +=
            Str_AsprintfOrPanic("%s %c \"%s\"\n", Hostlog_CleanupItemTypeToString[int(item.type)],
                                item.onSuccess ? 'S' : 'F', item.path.c_str());
    }
    return text;
}

HostlogFields EmptyFields() {
    return {.uuid = "",
            .migrationId = 0,
            .state = HostlogState::None,
            .toFrom = HostlogToFrom::None,
            .migrateType = MigrateType::Invalid,
            .opType = HostlogOpType::None,
            .worldId = 0};
}

// Sets in `to` what `from` holds.
void Merge(const HostlogFields& from, HostlogFields* to) {
    const auto set = [](const auto& value, auto* field) {
        if (value) {
            *field = value;
        }
    };
    set(from.uuid, &to->uuid);
    set(from.migrationId, &to->migrationId);
    set(from.state, &to->state);
    set(from.toFrom, &to->toFrom);
    set(from.migrateType, &to->migrateType);
    set(from.opType, &to->opType);
    set(from.worldId, &to->worldId);
}

void CheckUuid(const std::string& uuid) {
    VERIFY(uuid.size() <= kMaxUuidLength && !HasLineBreak(uuid));
}

// ---- Cleaning up -----------------------------------------------------------------------------

// A disk is a file of its own kind only when there is something in it. Empty when it can't be
// looked at.
std::optional<HostlogItemType> TypeToDelete(const CleanupItem& item) {
    struct stat status;
    if (item.type != HostlogItemType::Disk) {
        return item.type;
    }
    if (Posix_Stat(item.path, &status) != 0) {
        return std::nullopt;
    }
    return status.st_size == 0 ? HostlogItemType::File : HostlogItemType::Disk;
}

void Delete(const Hostlog& hostlog, const CleanupItem& item, HostlogDeleteFn remove, void* data) {
    const char* name = hostlog.Name("[in-memory]");
    const std::optional<HostlogItemType> type = TypeToDelete(item);
    if (!type) {
        Warning("%s: Failed to stat disk %s - not cleaning up.  Hlog: %s\n",
                "Hostlog_ExecuteCleanup", item.path.c_str(), name);
        return;
    }
    if (!remove(*type, item.path, data)) {
        Warning("%s: Callback failed to delete object %s!  Hlog: %s\n", "Hostlog_ExecuteCleanup",
                item.path.c_str(), name);
        return;
    }
    const std::string directory = DirectoryOf(item.path);
    if (*type != HostlogItemType::Dir && hostlog.fields.migrateType != MigrateType::FtCpt &&
        File_DirHoldsOnlySfFiles(directory)) {
        remove(HostlogItemType::Dir, directory, nullptr);
    }
}

}  // namespace

std::unique_ptr<Hostlog> Hostlog_Create(const char* path, const std::string& uuid,
                                        HostlogToFrom toFrom, HostlogOpType opType) {
    CheckUuid(uuid);
    std::unique_ptr<Hostlog> hostlog(new Hostlog);
    if (path != nullptr) {
        hostlog->path = path;
    }
    hostlog->fields = EmptyFields();
    Merge({.uuid = uuid, .toFrom = toFrom, .opType = opType}, &hostlog->fields);
    return hostlog;
}

std::unique_ptr<Hostlog> Hostlog_Load(const std::string& path) {
    FILE* file = Posix_Fopen(path, "re");
    if (file == nullptr) {
        return nullptr;
    }
    std::unique_ptr<Hostlog> hostlog(new Hostlog);
    hostlog->path = path;
    hostlog->fields = EmptyFields();
    std::string line;
    for (int number = 1; Util_ReadLine(file, &line) == UtilReadLine::Line && !line.empty();
         number++) {
        if (number <= 7) {
            ParseField(number, line, &hostlog->read);
        } else if (std::optional<CleanupItem> item = ParseItem(line)) {
            hostlog->items.push_back(*std::move(item));
        } else {
            break;
        }
    }
    fclose(file);
    if (!hostlog->read.uuid) {
        return nullptr;
    }
    Merge(hostlog->read, &hostlog->fields);
    return hostlog;
}

void Hostlog_Set(Hostlog* hostlog, const HostlogFields& fields) {
    CheckUuid(fields.uuid.value_or(""));
    Merge(fields, &hostlog->fields);
}

HostlogFields Hostlog_Get(const Hostlog* hostlog, bool all) {
    return all ? hostlog->fields : hostlog->read;
}

bool Hostlog_AddCleanupItem(Hostlog* hostlog, HostlogItemType type, bool onSuccess,
                            const std::string& path) {
    if (path.empty() || HasLineBreak(path)) {
        // A line break would begin another item: a path of somebody's choice to delete.
        Warning("%s: Refusing an item whose path is empty or has a line break.\n", __func__);
        return false;
    }
    const std::string fullPath = File_FullPath(path).value_or(path);
    const auto known = std::ranges::find_if(hostlog->items, [&](const CleanupItem& item) {
        return item.path == path || item.path == fullPath;
    });
    if (known != hostlog->items.end()) {
        Log("%s: Ignoring attempt to re-add %s.\n", __func__, path.c_str());
        known->marked = true;
    } else {
        hostlog->items.push_back({type, onSuccess, fullPath, true});
    }
    return true;
}

bool Hostlog_HasItem(const Hostlog* hostlog, const std::string& path) {
    return std::ranges::find(hostlog->items, path, &CleanupItem::path) != hostlog->items.end();
}

void Hostlog_ForEachItem(const Hostlog* hostlog, HostlogItemFn fn, void* data) {
    for (const CleanupItem& item : hostlog->items) {
        fn(item.onSuccess, item.type, item.marked, data);
    }
}

bool Hostlog_Flush(Hostlog* hostlog) {
    if (!hostlog->path) {
        return true;
    }
    const std::string& path = *hostlog->path;
    struct stat old;
    const mode_t mode = Posix_Stat(path, &old) == 0 ? old.st_mode & 0777 : 0666;
    FileReplacement file;
    if (file.Create(path, mode) < 0) {
        Warning("%s: Failed to open hostlog %s for writing: %s\n", __func__, path.c_str(),
                Err_LastErrnoString());
        return false;
    }
    if (!file.Write(Serialise(*hostlog)) || fsync(file.Fd()) != 0 || file.Close() != 0 ||
        file.Rename(path) != 0) {
        Warning("%s: Failed to write hostlog %s: %s\n", __func__, path.c_str(),
                Err_LastErrnoString());
        return false;
    }
    return true;
}

bool Hostlog_ExecuteCleanup(Hostlog* hostlog, bool success, bool onlyMarked, HostlogDeleteFn remove,
                            void* data) {
    const std::string ownPath = hostlog->path.value_or("");
    const std::string ownFullPath = File_FullPath(ownPath).value_or(ownPath);

    std::vector<CleanupItem> kept;
    std::vector<CleanupItem> own;  // the host log's own file, which goes first
    std::vector<CleanupItem> disks;
    std::vector<CleanupItem> others;
    bool hasRemoteItems = false;
    for (const CleanupItem& item : hostlog->items) {
        if (item.onSuccess != success || (onlyMarked && !item.marked)) {
            kept.push_back(item);
        } else if (!File_IsDirectory(DirectoryOf(item.path))) {
            Log("%s: Item %s is not accessible. Assuming remote file.\n", __func__,
                item.path.c_str());
            kept.push_back(item);
            hasRemoteItems = true;
        } else if (hostlog->path && (item.path == ownPath || item.path == ownFullPath)) {
            own.push_back(item);
        } else {
            (item.type == HostlogItemType::Disk ? disks : others).push_back(item);
        }
    }
    if (hasRemoteItems && !own.empty()) {
        Log("%s: Not deleting hostlog due to the presence of remote files.\n", __func__);
        std::ranges::move(std::exchange(own, {}), std::back_inserter(kept));
    }

    std::swap(hostlog->items, kept);
    if (!Hostlog_Flush(hostlog)) {
        std::swap(hostlog->items, kept);
        Warning(
            "%s: Failed to flush hostlog.  Aborting delete operation to avoid potential secondary "
            "delete attempt, hlog: %s\n",
            __func__, hostlog->Name("[in-memory]"));
        return false;
    }

    std::ranges::reverse(disks);
    for (const auto* group : {&own, &disks, &others}) {
        for (const CleanupItem& item : *group) {
            Delete(*hostlog, item, remove, data);
        }
    }
    return true;
}

void Hostlog_Dump(const Hostlog* hostlog, const char* prefix) {
    const HostlogFields& fields = hostlog->fields;
    Log("%s: %s: Hostlog %s\n", prefix, __func__, hostlog->Name("[in memory]"));
    Log("   UUID: %s\n", fields.uuid->c_str());
    Log("   MigID: %ld\n", *fields.migrationId);
    Log("   HLState: %s\n", Hostlog_StateToString[int(*fields.state)]);
    Log("   ToFrom: %s\n", Hostlog_ToFromToString[int(*fields.toFrom)]);
    Log("   MigType: %s\n", MigrateTypeToString[int(*fields.migrateType)]);
    Log("   OpType: %s\n", Hostlog_OpTypeToString[int(*fields.opType)]);
    Log("   WorldID: %d\n", *fields.worldId);
    for (const CleanupItem& item : hostlog->items) {
        Log("   Item %s %c \"%s\"\n", Hostlog_CleanupItemTypeToString[int(item.type)],
            item.onSuccess ? 'S' : 'F', item.path.c_str());
    }
}
