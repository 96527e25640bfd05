// Processes and hosts as lock files name them.
#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <vector>

#include "lib/file/file.h"
#include "lib/file/fileLockInt.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/posix.h"
#include "lib/string/str.h"

namespace {

constexpr size_t kMaxTokens = 16;
constexpr size_t kMaxCommandLength = 64;
// Of /proc/PID/stat, counted from 1.
constexpr int kStateField = 3;
constexpr int kThreadsField = 20;
constexpr int kStartTimeField = 22;

template <typename Number>
bool ParseNumber(std::string_view text, Number* number) {
    const char* end = text.data() + text.size();
    const auto parsed = std::from_chars(text.data(), end, *number);
    return parsed.ec == std::errc() && parsed.ptr == end;
}

// "name=value", both not empty.
bool IsSetting(std::string_view token) {
    const size_t equals = token.find('=');
    return equals != std::string_view::npos && equals > 0 && equals + 1 < token.size();
}

struct Execution {
    int pid;
    uint64_t started;  // 0 when unknown
};

bool ParseExecution(const std::string& text, Execution* execution) {
    execution->started = 0;
    return sscanf(text.c_str(), "%d-%lu", &execution->pid, &execution->started) >= 1;
}

// Of a short file in /proc, without its newline. Empty on failure.
std::string ReadFirstLine(const std::string& path) {
    char text[1024];
    size_t length = 0;
    FileIODescriptor file;
    if (FileIO_Open(&file, path, FIO_READ, FIO_ACT_OPEN) == FIO_SUCCESS) {
        (void)FileIO_Read(file, text, sizeof text - 1, &length);
    }
    const std::string_view read(text, length);
    return std::string(read.substr(0, read.find('\n')));
}

// A new pid namespace may still see the /proc of the one around it, with other processes under the
// same ids.
bool ProcIsOfOwnNamespace() {
    const std::optional<std::string> self = Posix_ReadLink("/proc/self");
    return self == std::to_string(getpid());
}

// One line of /proc/PID/stat. The command, here with its parentheses, may itself hold blanks and
// parentheses.
struct Stat {
    std::string_view command;
    std::string_view state;
    std::string_view threads;
    std::string_view started;
};

std::optional<Stat> ParseStat(std::string_view line) {
    const size_t open = line.find(" (");
    const size_t close = line.rfind(") ");
    if (open == std::string_view::npos || close == std::string_view::npos || close <= open) {
        return std::nullopt;
    }
    Stat stat = {.command = line.substr(open + 1, close - open)};
    std::string_view rest = line.substr(close + 2);
    for (int field = kStateField; field <= kStartTimeField; field++) {
        const std::string_view value = rest.substr(0, rest.find(' '));
        if (value.empty()) {
            return std::nullopt;
        }
        rest.remove_prefix(std::min(value.size() + 1, rest.size()));
        if (field == kStateField) {
            stat.state = value;
        } else if (field == kThreadsField) {
            stat.threads = value;
        } else if (field == kStartTimeField) {
            stat.started = value;
        }
    }
    return stat;
}

// It has ended, and only its parent hasn't asked for its exit status yet. A process whose first
// thread alone has ended looks the same, but for the number of its threads.
bool IsZombie(const Stat& stat) { return stat.state == "Z" && stat.threads == "1"; }

bool IsOfThisBoot(const FileLockMember& member) {
    return !member.bootID.empty() && member.bootID == FileLockBootID();
}

// DEVICE:INODE, or empty.
std::string FileID(const FileIODescriptor& file) {
    struct stat status;
    return fstat(file.fd.Get(), &status) == 0
               ? std::to_string(status.st_dev) + ":" + std::to_string(status.st_ino)
               : "";
}

// Whether a member that is where it was written is this host's own, whatever its name was then.
// File systems that other hosts may share, and some others, have no device: hosts that were copied
// with their installation could take each other for themselves there. The hosts of a cluster, whose
// file systems have one, are installed each by itself.
bool IsFromBeforeBoot(const FileLockMember& member, const FileIODescriptor& file) {
    struct stat status;
    return !member.bootID.empty() && !FileLockBootID().empty() && !member.installationID.empty() &&
           member.installationID == FileLockInstallationID() &&
           fstat(file.fd.Get(), &status) == 0 && major(status.st_dev) != 0;
}

}  // namespace

const std::string& FileLockMachineID() {
    static const std::string id = [] {
        const HostinfoMachineID machine = Hostinfo_MachineID();
        char bytes[12];
        memcpy(bytes, &machine.hostNameHash, 4);
        memcpy(bytes + 4, &machine.hardwareAddress, 8);
        std::string text = Base64_EasyEncode(bytes, sizeof bytes);
        std::ranges::replace(text, '/', '-');
        return text;
    }();
    return id;
}

const std::string& FileLockBootID() {
    static const std::string id = ReadFirstLine("/proc/sys/kernel/random/boot_id");
    return id;
}

const std::string& FileLockPidNamespace() {
    static const std::string inode = [] {
        struct stat status;
        return Posix_Stat("/proc/self/ns/pid", &status) == 0 ? std::to_string(status.st_ino) : "";
    }();
    return inode;
}

const std::string& FileLockInstallationID() {
    static const std::string id = [] {
        const std::string secret = Hostinfo_InstallationID();  // isn't for other hosts to read
        return secret.empty() ? "" : std::to_string(Util_Djb2Hash(secret));
    }();
    return id;
}

std::optional<std::string> FileLockProcessSignature(pid_t pid) {
    if (kill(pid, 0) != 0 && errno == ESRCH) {
        return std::nullopt;
    }
    const std::string line =
        ProcIsOfOwnNamespace() ? ReadFirstLine(Str_AsprintfOrPanic("/proc/%d/stat", pid)) : "";
    const std::optional<Stat> stat = ParseStat(line);
    if (!stat) {
        return Str_AsprintfOrPanic("%d-0", pid);
    }
    if (IsZombie(*stat)) {
        return std::nullopt;
    }
    std::string name(stat->command);
    std::ranges::replace(name, ' ', '_');
    if (name.size() > kMaxCommandLength) {
        name.resize(kMaxCommandLength - 1);
        name.push_back(')');
    }
    return std::to_string(pid).append("-").append(stat->started).append(name);
}

bool FileLockValidExecutionID(const std::string& executionID) {
    Execution recorded;
    if (!ParseExecution(executionID, &recorded)) {
        Warning("FILE: %s parse error on '%s'. Assuming valid.\n", __func__, executionID.c_str());
        return true;
    }
    const std::optional<std::string> signature = FileLockProcessSignature(recorded.pid);
    Execution current;
    if (!signature || !ParseExecution(*signature, &current)) {
        return false;
    }
    return recorded.started == 0 || current.started == 0 || recorded.started == current.started;
}

std::string FileLockFormatMember(const FileLockMember& member) {
    Execution execution;
    ParseExecution(member.executionID, &execution);
    std::string text = Str_AsprintfOrPanic(
        "%s %s %u %s %lu lc=%s", member.machineID.c_str(), member.executionID.c_str(),
        member.number, member.exclusive ? "X" : "S", static_cast<unsigned long>(execution.started),
        std::to_string(*member.locationChecksum).c_str());
    if (!member.bootID.empty() && !member.pidNamespace.empty()) {
        text.append(" boot=").append(member.bootID).append(" pidns=").append(member.pidNamespace);
    }
    if (!member.installationID.empty()) {
        text.append(" host=").append(member.installationID);
    }
    if (!member.fileID.empty()) {
        text.append(" file=").append(member.fileID);
    }
    text.resize(kFileLockMemberSize);
    return text;
}

std::vector<std::string_view> FileLockSplitMember(std::string_view text) {
    text = text.substr(0, text.find('\0'));
    std::vector<std::string_view> tokens;
    while (tokens.size() < kMaxTokens) {
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
        if (text.empty()) {
            break;
        }
        const size_t end = std::min(text.find(' '), text.size());
        tokens.push_back(text.substr(0, end));
        text.remove_prefix(end);
    }
    return tokens;
}

std::optional<FileLockMember> FileLockParseMember(std::string_view text) {
    std::vector<std::string_view> tokens = FileLockSplitMember(text);
    if (tokens.size() < 5) {
        return std::nullopt;
    }
    FileLockMember member;
    member.machineID = tokens[0];
    member.executionID = tokens[1];
    if (tokens.size() == 6 && tokens[1].find_first_of("-()") == std::string_view::npos) {
        member.executionID.append("-").append(tokens[4]);
    }
    member.exclusive = tokens[3] == "X";
    if (!ParseNumber(tokens[2], &member.number) || (!member.exclusive && tokens[3] != "S")) {
        return std::nullopt;
    }
    for (size_t i = 5; i < tokens.size(); i++) {
        uint32_t checksum;
        if (!IsSetting(tokens[i])) {
            return std::nullopt;
        }
        if (tokens[i].starts_with("lc=") && ParseNumber(tokens[i].substr(3), &checksum)) {
            member.locationChecksum = checksum;
        } else if (tokens[i].starts_with("boot=")) {
            member.bootID = tokens[i].substr(5);
        } else if (tokens[i].starts_with("pidns=")) {
            member.pidNamespace = tokens[i].substr(6);
        } else if (tokens[i].starts_with("host=")) {
            member.installationID = tokens[i].substr(5);
        } else if (tokens[i].starts_with("file=")) {
            member.fileID = tokens[i].substr(5);
        }
    }
    return member;
}

std::string FileLockHoldMember(const FileIODescriptor& file) {
    struct flock whole = {};
    whole.l_type = F_WRLCK;
    return !File_IsRemote(file.fileName) && fcntl(file.fd.Get(), F_OFD_SETLK, &whole) == 0
               ? FileID(file)
               : "";
}

FileLockHold FileLockGetHold(const FileLockMember& member, const FileIODescriptor& file) {
    struct flock whole = {};
    whole.l_type = F_RDLCK;  // meets write locks alone: whoever may read the file can lock it, too
    if (member.fileID.empty() || member.fileID != FileID(file) ||
        fcntl(file.fd.Get(), F_OFD_GETLK, &whole) != 0) {
        return FileLockHold::Unknown;
    }
    if (whole.l_type != F_UNLCK) {
        return FileLockHold::Held;
    }
    return IsOfThisBoot(member) || IsFromBeforeBoot(member, file) ? FileLockHold::Abandoned
                                                                  : FileLockHold::Unknown;
}

bool FileLockIsOfThisHost(const FileLockMember& member) {
    if (IsOfThisBoot(member) && !member.pidNamespace.empty()) {
        return member.pidNamespace == FileLockPidNamespace();
    }
    const std::string& installation = FileLockInstallationID();
    return member.hold != FileLockHold::Held && member.machineID == FileLockMachineID() &&
           (member.installationID.empty() || installation.empty() ||
            member.installationID == installation);
}

bool FileLockMayBeAlive(const FileLockMember& member) {
    // Whatever its process id says: in another time namespace, a process has another start time.
    if (member.hold == FileLockHold::Held) {
        return true;
    }
    const bool isOfThisHost = FileLockIsOfThisHost(member);
    // A sandbox may hide when its processes started. The next one often has the same namespace
    // inode and the same process ids.
    Execution execution;
    const bool isIdentified =
        isOfThisHost && ParseExecution(member.executionID, &execution) && execution.started != 0;
    return (isIdentified || member.hold != FileLockHold::Abandoned) &&
           (!isOfThisHost || FileLockValidExecutionID(member.executionID));
}
