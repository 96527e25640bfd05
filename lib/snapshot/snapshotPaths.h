// Where the files of a machine's saved states are. Any thread.
#pragma once

#include <optional>
#include <string>

// The file with the guest's memory that belongs to a suspended state or to that of a snapshot.
std::string Snapshot_MemFileName(const std::string& stateFile);

// The full path of a file in the machine's working directory. An empty `workingDir` stands for the
// directory of the configuration, from which a relative one starts.
std::optional<std::string> Snapshot_MakeFullPath(const std::string& name,
                                                 const std::string& workingDir,
                                                 const std::string& configDir);
