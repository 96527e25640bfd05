// Choosing the paging file.
#include "devices/mainmem/backing.h"

#include <strings.h>
#include <sys/stat.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "devices/mainmem/mainMemInt.h"
#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/posix.h"
#include "lib/productState/productState.h"
#include "lib/snapshot/snapshotPaths.h"
#include "lib/string/str.h"
#include "lib/unicode/unicodeConvert.h"
#include "lib/user/msg.h"
#include "lib/uuid/uuid.h"
#include "qev/main/config/configFile.h"
#include "qev/main/host/vmmonUser.h"
#include "vmcore/memory/physMem.h"
#include "vmmon/device.h"

namespace {

// Decides what kind of file holds the guest's memory, creates it and publishes it to the rest of
// the process. The configuration or, without a usable setting, the host's swap space makes the
// choice; MainMem_AllocBacking acts on it and falls back to an unnamed file, while
// MainMem_TakeOverImage opens a checkpoint's image instead. Both end in Install, which hands the
// file to the globals here and its address to physMemRegionsQEV. MainMemHostedTeardown undoes
// that.
enum class Backing { Unnamed, Named, Swap };

// Owned here. They have no destructors: the process may exit while virtual CPUs still use them.
MainMemPageFile* pageFile = nullptr;
// Stays null unless VMMonDevice_IsSoftware() holds when the file is installed.
CodePages* codePages = nullptr;
bool imageTakenOver = false;

// --- The choice ---

// For the part of all machines' memory that needn't stay in the host's RAM.
uint64_t MainMemSwapNeeded(int32_t residentPct) {
    // Tells the call how many entries there is room for; afterwards the field holds what the call
    // has put there, which is why the loop below limits it again.
    VMMonMemInfo info = {.numVMs = kVMMonMaxVMs};
    if (!VMMon_GetMemInfo(&info)) {
        const int error = errno;
        Log("MainMem: Failed to get VM information, '%s' (%d).\n", Err_ErrnoToString(error), error);
        // No real amount of swap space reaches this, so ChooseDefault decides on a named file.
        return UINT64_MAX;
    }
    uint64_t bytes = 0;
    for (const VMMonMemInfoVM& vm : std::span(info.vms, std::min(info.numVMs, kVMMonMaxVMs))) {
        bytes += vm.inUse != 0 ? vm.memorySize * kPageSize : 0;
    }
    // Needs a percentage from 0 to 100, which ChooseDefault ensures. Multiplying first keeps the
    // fraction: with 50 percent resident and 8 GiB in use, 50 * 8 GiB / 100 = 4 GiB.
    return static_cast<uint64_t>(100 - residentPct) * bytes / 100;
}

Backing ChooseDefault() {
    const int32_t residentPct = std::max(Preference_GetInt32(50, "prefqev.minVmMemPct"), 0);
    // Nothing has to leave the host's RAM, so the amount of swap space doesn't matter.
    if (residentPct >= 100) {
        return Backing::Swap;
    }
    struct sysinfo host;
    if (sysinfo(&host) != 0) {
        const int error = errno;
        Log("MainMem: Failed to get system swap information, '%s' (%d).\n",
            Err_ErrnoToString(error), error);
        return Backing::Named;
    }
    // The host counts its swap space in units of mem_unit bytes.
    const uint64_t available = uint64_t{host.totalswap} * host.mem_unit;
    const uint64_t needed = MainMemSwapNeeded(residentPct);
    if (available >= needed) {
        return Backing::Swap;
    }
    Msg_Hint(MsgHintType::Ok,
             "@&!*@*@(msg.mainMem.backing.noSwap)%s recommends %s of system swap space for the set "
             "of currently running virtual machines. %s of system swap space is available. For "
             "optimum performance increase the amount of system swap space, or configure all "
             "virtual machine memory to use reserved host RAM under Preferences.\n",
             ProductState_GetName(), Msg_FormatByteSize(needed).c_str(),
             Msg_FormatByteSize(available).c_str());
    return Backing::Named;
}

Backing GetConfigured() {
    constexpr struct {
        const char* name;
        Backing backing;
    } kChoices[] = {
        {"unnamed", Backing::Unnamed},
        {"named", Backing::Named},
        {"swap", Backing::Swap},
    };
    // A missing setting becomes an empty name, which matches no choice and so gets the default, as
    // an unknown name does.
    const std::string name = ConfigDB_GetString("", "mainMem.backing").value_or("");
    for (const auto& choice : kChoices) {
        if (strcasecmp(name.c_str(), choice.name) == 0) {
            return choice.backing;
        }
    }
    static const Backing byDefault = ChooseDefault();  // the user gets its hint only once
    return byDefault;
}

// The memory of an encrypted machine is never in a file that others could open.
Backing MainMemChooseBacking() {
    const Backing backing = GetConfigured();
    // The condition covers both tests together: a named choice on an encrypted machine becomes
    // unnamed, and anything else passes through unchanged.
    return backing == Backing::Named && ConfigDB_IsEncrypted() ? Backing::Unnamed : backing;
}

// --- The file ---

bool Install(std::unique_ptr<MainMemPageFile> file) {
    // Lets callers pass on the result of a creation that failed. The messages about it stay
    // pending.
    if (file == nullptr) {
        return false;
    }
    Log("MainMem: Opened paging file, '%s'%s.\n", file->Path().c_str(),
        file->IsSwapBacked() ? " (swap)" : "");
    physMemRegionsQEV[kPhysMemMainMemory].readable = file->Base();
    if (VMMonDevice_IsSoftware()) {
        codePages = new CodePages(file->Base(), MainMemNumBytes());
    }
    // Ownership moves to the global last, after the uses of the file above. Call this with no file
    // installed, since the old pointers are overwritten, not destroyed.
    pageFile = file.release();
    return true;
}

// A process that has died leaves its guest's memory. Named files take its place; here nothing does.
void DeleteLeftover() {
    const std::string path = MainMemGetNamedPageFilePath().value_or("");
    struct stat status;
    // Lstat doesn't follow a symbolic link, so a link at this path isn't taken for a regular file
    // and stays.
    if (path.empty() || Posix_Lstat(path, &status) != 0 || !S_ISREG(status.st_mode)) {
        return;
    }
    int error;
    // Held until the function returns, so the file is unlinked under the lock. Failing to get it
    // may mean that another process is using the file.
    const std::unique_ptr<FileLockToken> lock =
        FileLock_Lock(path, FileLockMode::Exclusive, 0, &error, nullptr);
    if (lock == nullptr) {
        Log("MainMem: '%s' stays, since it may be in use, '%s' (%d).\n", path.c_str(),
            Err_ErrnoToString(error), error);
        return;
    }
    Log("MainMem: Deleting '%s', which a process that has died has left.\n", path.c_str());
    File_Unlink(path);
}

}  // namespace

// These two tell what was chosen, not what came of it: after a fallback to an unnamed file they
// still answer as before.
bool MainMem_UseSwapBacking() { return MainMemChooseBacking() == Backing::Swap; }
bool MainMem_UseNamedBacking() { return MainMemChooseBacking() == Backing::Named; }

// The name is derived from the configuration file's path, so a later process of the same machine
// arrives at the same file. DeleteLeftover depends on this to find what a dead one has left.
std::optional<std::string> MainMemGetNamedPageFilePath() {
    const std::optional<std::string> configPath = ConfigDB_GetConfigFilePath();
    const std::optional<std::string> configDir = ConfigDB_GetConfigDir();
    const std::optional<std::string> uuid =
        configPath ? UUID_SpacedToRFC4122(UUID_CreateLocation(*configPath)) : std::nullopt;
    if (!uuid || !configDir) {
        return std::nullopt;
    }
    return Snapshot_MakeFullPath(*uuid + ".vmem", ConfigDB_GetString("", "workingDir").value_or(""),
                                 *configDir);
}

// Tries the chosen kind first and then, if that fails, an unnamed file. Where the choice is
// unnamed from the start, or a named file has no path, there is a single attempt.
bool MainMem_AllocBacking(MainMemStorage storage) {
    const uint64_t bytes = MainMemNumBytes();
    std::unique_ptr<MainMemPageFile> file;
    if (!MainMem_UseNamedBacking()) {
        DeleteLeftover();
    }
    if (MainMem_UseSwapBacking()) {
        file = MainMemPageFile::CreateInMemory(bytes, storage);
    } else if (const auto path =
                   MainMem_UseNamedBacking() ? MainMemGetNamedPageFilePath() : std::nullopt) {
        file = MainMemPageFile::CreateNamed(*path, bytes);
    } else {
        return Install(MainMemPageFile::CreateUnnamed(bytes, MainMemHoles::Watched));
    }
    if (file == nullptr) {
        // Takes the messages of the failed attempt off the pending list and logs them, so the user
        // doesn't see them if the fallback succeeds.
        MsgList reasons = Msg_TakeList();
        MsgList_Log(reasons);
        // Has to be worked out before the fallback, whose own messages would say nothing about
        // memory. If the fallback fails too, the messages kept from the first attempt replace
        // them.
        const bool lacksMemory = MainMem_UseSwapBacking() && MsgList_HasMsg(reasons);
        file = MainMemPageFile::CreateUnnamed(
            bytes, lacksMemory ? MainMemHoles::Refused : MainMemHoles::Watched);
        if (file == nullptr && lacksMemory) {
            Msg_Reset(true);             // the user would wonder what a disk has to do with it
            reasons.messages.reverse();  // as if they were appended again
            Msg_AppendMsgList(reasons);
        }
    }
    return Install(std::move(file));
}

bool MainMem_TakeOverImage(const std::string& path) {
    // A failed opening installs nothing and leaves the flag false, so MainMem_GetImageBytes then
    // gives 0.
    imageTakenOver = Install(MainMemPageFile::OpenImage(path, MainMemNumBytes(),
                                                        MainMemNumCheckpointPages() * kPageSize));
    return imageTakenOver;
}

bool MainMem_IsImageTakenOver() { return imageTakenOver; }

MainMemPageFile* MainMem_GetPageFile() { return pageFile; }
CodePages* MainMem_GetCodePages() { return codePages; }

bool MainMem_IsPageFile(const std::string& path) {
    return pageFile != nullptr && pageFile->IsNamed() && File_IsSameFile(pageFile->Path(), path);
}

uint64_t MainMem_GetImageBytes() { return imageTakenOver ? MainMemNumBytes() : 0; }

// Needs an installed file. The image gets the name that a named paging file of this machine would
// have; if the move fails, that is logged and the keep flag is still cleared.
void MainMem_ReleaseImage() {
    const std::string path = MainMemGetNamedPageFilePath().value_or("");
    if (!pageFile->MoveTo(path)) {
        Log("MainMem: Failed to restore paging file name, '%s'.\n", path.c_str());
    }
    pageFile->SetKeep(false);
}

void MainMem_PanicHook() {
    if (pageFile != nullptr && pageFile->IsCut()) {
        static char text[4352];  // a path is too much for the stack of a fault
        Str_Snprintf(text, sizeof text,
                     "The file \"%s\", which holds the guest's memory, has been cut by another "
                     "program.\n",
                     pageFile->Path().c_str());
        // A path may contain control characters, and the text is about to be written straight to
        // the terminal.
        Unicode_HideControls({text, strlen(text)});
        (void)!write(STDERR_FILENO, text, strlen(text));
        Warning("%s", text);
    }
}

// The published address goes first, while the memory behind it still exists. The code pages were
// built on the file's memory, so they go before the file. Each global is null by the time its
// object is destroyed, and a call with nothing installed does no harm.
void MainMemHostedTeardown() {
    physMemRegionsQEV[kPhysMemMainMemory].readable = nullptr;
    delete std::exchange(codePages, nullptr);
    delete std::exchange(pageFile, nullptr);
    imageTakenOver = false;
}
