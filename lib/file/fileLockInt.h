// Who holds a lock: processes as lock files name them.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/file/fileIO.h"

// This host: 16 characters, the same in every process.
const std::string& FileLockMachineID();
// Since when and where this process's ids mean what they do: the id of the host's boot, and the
// inode of the process's pid namespace. Empty when the host doesn't tell.
const std::string& FileLockBootID();
const std::string& FileLockPidNamespace();
// Tells hosts of equal name apart. Empty when the host has no such id.
const std::string& FileLockInstallationID();

// A process of this host: "4711-98765(qev)", its id, start time and name; "4711-0" when the host
// tells no more. Empty when there is no such process, or it
// has ended and its parent doesn't know yet.
std::optional<std::string> FileLockProcessSignature(pid_t pid);
// Whether the process of such a text still runs: its id may have been given to another one since.
bool FileLockValidExecutionID(const std::string& executionID);

// Whether a member's holder still locks the file, as it does all its life.
enum class FileLockHold { Unknown, Held, Abandoned };

// What a member file says:
//
//     MACHINE EXECUTION NUMBER TYPE STARTED lc=CHECKSUM boot=BOOT pidns=NAMESPACE host=HOST
//         file=DEVICE:INODE
//
// separated by blanks, with zero bytes up to 512. TYPE is "X" for an exclusive lock, "S" for a
// shared one; STARTED the start time in EXECUTION, or 0. CHECKSUM is the Djb2 hash of
// the lock directory's path when the file was written. The rest is missing where the host doesn't
// tell it, and in the members of older versions; readers ignore settings that they don't know. HOST
// is the installation's id. DEVICE and INODE are the member file's own, when its holder has locked
// it: a copy of it isn't locked.
struct FileLockMember {
    std::string machineID;
    std::string executionID;
    uint32_t number;  // its place in the queue; equal ones are ordered by their file's name
    bool exclusive;
    std::optional<uint32_t> locationChecksum;
    std::string bootID;
    std::string pidNamespace;
    std::string installationID;
    std::string fileID;
    FileLockHold hold = FileLockHold::Unknown;  // not part of the text
};
inline constexpr size_t kFileLockMemberSize = 512;

std::string FileLockFormatMember(const FileLockMember& member);
// Also reads the older form, whose second field is the process id alone.
std::optional<FileLockMember> FileLockParseMember(std::string_view text);
std::vector<std::string_view> FileLockSplitMember(std::string_view text);  // at its blanks

// Locks an open member file for the life of the descriptor, and tells its DEVICE:INODE. Empty where
// that can't be relied on.
std::string FileLockHoldMember(const FileIODescriptor& file);
// Unknown of a copy, and of other hosts.
FileLockHold FileLockGetHold(const FileLockMember& member, const FileIODescriptor& file);

// Whether the member's process id is to be looked up here: it counts in one pid namespace of one
// boot. A host that has booted since is known by its name.
bool FileLockIsOfThisHost(const FileLockMember& member);
// False only for a process that has ended: one of this host, or of another container on it.
bool FileLockMayBeAlive(const FileLockMember& member);
