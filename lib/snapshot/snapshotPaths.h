// Where the files of a machine's saved states are. Any thread.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// The file with the guest's memory that belongs to a suspended state or to that of a snapshot.
std::string Snapshot_MemFileName(const std::string& stateFile);

// The full path of a file in the machine's working directory. An empty `workingDir` stands for the
// directory of the configuration, from which a relative one starts.
std::optional<std::string> Snapshot_MakeFullPath(const std::string& name,
                                                 const std::string& workingDir,
                                                 const std::string& configDir);

// A redo log takes what the guest writes to a disk that isn't to keep it. It is called like the
// disk, with the mark and six characters that make the name unique.
inline constexpr char kSnapshotRedoMark[] = ".REDO_";
inline constexpr char kSnapshotRedoUniquePart[] = "XXXXXX";
bool Snapshot_IsRedoLogName(std::string_view path);
