// Who holds a lock: processes as lock files name them.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// This host: 16 characters, the same in every process.
const std::string& FileLockMachineID();
// Since when and where this process's ids mean what they do: the id of the host's boot, and the
// inode of the process's pid namespace. Empty when the host doesn't tell.
const std::string& FileLockBootID();
const std::string& FileLockPidNamespace();

// A process of this host: "4711-98765(qev)", its id, start time and name; "4711-0" when the host
// tells no more. Empty when there is no such process, or it
// has ended and its parent doesn't know yet.
std::optional<std::string> FileLockProcessSignature(pid_t pid);
// Whether the process of such a text still runs: its id may have been given to another one since.
bool FileLockValidExecutionID(const std::string& executionID);

// What a member file says:
//
//     MACHINE EXECUTION NUMBER TYPE STARTED lc=CHECKSUM boot=BOOT pidns=NAMESPACE
//
// separated by blanks, with zero bytes up to 512. TYPE is "X" for an exclusive lock, "S" for a
// shared one; STARTED the start time in EXECUTION, or 0. CHECKSUM is the Djb2 hash of
// the lock directory's path when the file was written. BOOT and NAMESPACE are missing where the
// host doesn't tell both, and in the members of older versions. Readers ignore settings that they
// don't know.
struct FileLockMember {
    std::string machineID;
    std::string executionID;
    uint32_t number;  // its place in the queue; equal ones are ordered by their file's name
    bool exclusive;
    std::optional<uint32_t> locationChecksum;
    std::string bootID;
    std::string pidNamespace;
};
inline constexpr size_t kFileLockMemberSize = 512;

std::string FileLockFormatMember(const FileLockMember& member);
// Also reads the older form, whose second field is the process id alone.
std::optional<FileLockMember> FileLockParseMember(std::string_view text);
std::vector<std::string_view> FileLockSplitMember(std::string_view text);  // at its blanks

// Whether the member's process id is to be looked up here. A host that has changed its name or
// network card since is known by its boot. A container that was started again, under the same name,
// has other process ids, and still has to find its former self dead; where two that run share a
// name, the locks of the disks' contents keep them apart.
bool FileLockIsOfThisHost(const FileLockMember& member);
// False only for a process of this host that has ended.
bool FileLockMayBeAlive(const FileLockMember& member);
