// The host cleanup log: what a migration must remove when it has ended.
//
// A migration creates disks, files and directories on the hosts it involves; some of them must go
// when it succeeds, others when it fails. The host log records them beside the identity of the
// migration in a small text file, so that a later run can clean up after a crash:
//
//     line  holds
//     1     UUID, at most 47 characters
//     2     migration id, decimal
//     3     state
//     4     direction
//     5     migration type
//     6     operation type
//     7     world id, decimal
//     8...  one item each: TYPE S "PATH" or TYPE F "PATH" (remove on success, on failure)
//
// A host log without a path is kept in memory only. It has no lock: one thread uses it at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

// The numbers index the names that are in the file.
enum class HostlogState : int { None, Emigrating, Immigrating, Success, Failure };
enum class HostlogToFrom : int { None, To, From };
enum class MigrateType : int {
    Invalid,
    Skelp,
    Fsr,
    Ft,
    DisksOnly,
    MemMirror,
    FtCpt,
    InstantClone,
};
enum class HostlogOpType : int { None, Skelp, Nfc, Create, Reconfigure };
enum class HostlogItemType : int { Disk, File, Dir, Vm };

// The names, one for each value above.
extern const char* const Hostlog_StateToString[5];
extern const char* const Hostlog_ToFromToString[3];
extern const char* const MigrateTypeToString[8];
extern const char* const Hostlog_OpTypeToString[5];
extern const char* const Hostlog_CleanupItemTypeToString[4];

struct Hostlog;
void Hostlog_Free(Hostlog* hostlog);  // as std::unique_ptr of one does; the file stays
template <>
struct std::default_delete<Hostlog> {
    void operator()(Hostlog* hostlog) const { Hostlog_Free(hostlog); }
};

// The identity of a migration, or a part of it.
struct HostlogFields {
    std::optional<std::string> uuid;
    std::optional<uint64_t> migrationId;
    std::optional<HostlogState> state;
    std::optional<HostlogToFrom> toFrom;
    std::optional<MigrateType> migrateType;
    std::optional<HostlogOpType> opType;
    std::optional<int32_t> worldId;
};

// A new host log without items; nothing is written yet. A null path keeps it in memory. A UUID that
// is too long or holds a line break ends the process.
std::unique_ptr<Hostlog> Hostlog_Create(const char* path, const std::string& uuid,
                                        HostlogToFrom toFrom, HostlogOpType opType);

// Null when the file can't be read or doesn't begin with a UUID. Fields that don't make sense are
// left out; the first malformed item ends the reading.
std::unique_ptr<Hostlog> Hostlog_Load(const std::string& path);

// Sets those fields that hold a value.
void Hostlog_Set(Hostlog* hostlog, const HostlogFields& fields);
// All fields, or only those that were read from the file.
HostlogFields Hostlog_Get(const Hostlog* hostlog, bool all);

// Records an item, or marks the one that has this path already. The path is stored absolute, links
// resolved. False, with a warning, for a path that the file can't hold (one with a line break).
// The file is written by Hostlog_Flush.
[[nodiscard]] bool Hostlog_AddCleanupItem(Hostlog* hostlog, HostlogItemType type, bool onSuccess,
                                          const std::string& path);
bool Hostlog_HasItem(const Hostlog* hostlog, const std::string& path);

// `marked`: this process has added the item or added it again.
using HostlogItemFn = void (*)(bool onSuccess, HostlogItemType type, bool marked, void* data);
void Hostlog_ForEachItem(const Hostlog* hostlog, HostlogItemFn fn, void* data);

// Replaces the file. False, with a warning and the old file in place, when that fails.
[[nodiscard]] bool Hostlog_Flush(Hostlog* hostlog);

// Removes an object; true when it is gone.
using HostlogDeleteFn = bool (*)(HostlogItemType type, const std::string& path, void* data);

// Removes what the outcome of the migration calls for, with `onlyMarked` only marked items. Items
// leave the file before they are deleted, so that nothing is ever deleted twice; those whose
// directory isn't reachable from this host stay. Directories that are left with nothing but ".sf"
// files are removed too (`data` is null in these calls). Deletions that fail are logged. False,
// with nothing deleted, when the file can't be written.
[[nodiscard]] bool Hostlog_ExecuteCleanup(Hostlog* hostlog, bool success, bool onlyMarked,
                                          HostlogDeleteFn remove, void* data);

void Hostlog_Dump(const Hostlog* hostlog, const char* prefix);  // to the log
