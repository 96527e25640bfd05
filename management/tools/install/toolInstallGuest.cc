// Upgrading the tools through the guest.
//
//     machine                                    guest
//     the upgrader's files, from the image  ──►  a temporary directory
//     Run_Program "ID" "…"                  ──►  the tools' service starts it
//                                           ◄──  upgrader.setGuestFileRoot DIRECTORY
//     the image                             ──►  there
//     upgrader.run ARGUMENTS                ──►  the upgrader installs it
//                                           ◄──  toolinstall.end CODE
//
// A file of an earlier upgrader that still runs is renamed, and its directory made if it is
// missing. Every block of the image is checked as it is read (lib/toolsversion/toolsImage.h).
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <ctime>
#include <memory>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/hgfsServer/cpName.h"
#include "lib/hgfsServer/hgfsProto.h"
#include "lib/iso9660/iso9660.h"
#include "lib/log/guestLog.h"
#include "lib/mirraneMsg/jolMsg.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/timeUtil.h"
#include "lib/toolsversion/toolsImage.h"
#include "lib/user/msg.h"
#include "management/tools/install/toolInstallInt.h"
#include "management/tools/install/toolsUpgrade.h"
#include "management/tools/toolsInt.h"
#include "qev/main/config/guestOSSettings.h"
#include "zorad/modules/Tools.h"

const char kToolsUpgrader[] = "tools-upgrader";

namespace {

using State = ToolInstallState;

constexpr char kService[] = "toolbox";
constexpr uint64_t kAnswerTimeoutUs = 10'000'000;

constexpr uint32_t kGone =
    GUESTRPC_CHANNEL_CLOSED | GUESTRPC_RECLAIMED | GUESTRPC_POWER_OFF;  // nobody is there any more

// A snapshot cuts the guest's programs off. They register again, and then want what they haven't
// fetched.
bool MustSendAgain(const GuestRpcAnswer& answer) {
    constexpr uint32_t kLost = GUESTRPC_CHECKPOINT | GUESTRPC_NOT_SENT;
    return (answer.flags & kLost) == kLost;
}

// An upgrade that the machine has begun tells its client of a failure. One that the guest has begun
// isn't tried again until the guest starts anew.
void Fail() {
    if (toolInstall.hostInitiated) {
        toolInstall.error = TOOL_INSTALL_FAILED;
    }
    ToolInstallReset();
}
void NoteChecked() {
    if (!toolInstall.hostInitiated) {
        Tools_SetAutoupgradeChecked(true);
    }
}

ToolsISOHashes HashesNeeded() {
    return ConfigDB_GetBool(false, "tools.signature.validate") ? ToolsISOHashes::Required
                                                               : ToolsISOHashes::Optional;
}

// ---- The upgrader's files ----------------------------------------------------------------------

struct UpgraderFile {
    std::string onImage;
    std::string inGuest;
};
struct Upgrade {
    std::unique_ptr<Iso9660Reader> image;
    std::vector<UpgraderFile> files;
    size_t next = 0;
    std::string directory;  // with its separator
    std::string command;    // that starts the upgrader
};
using UpgradePtr = std::shared_ptr<Upgrade>;
std::weak_ptr<Upgrade> currentUpgrade;

// False once it has been cancelled, also when the next one has begun.
bool IsBeginning(const UpgradePtr& upgrade) {
    return toolInstall.state == State::Beginning && currentUpgrade.lock() == upgrade;
}

// False for a guest system without an upgrader.
bool ChooseFiles(Upgrade* upgrade, const std::string& directory) {
    const GuestOSId guest = GuestOS_GetId();
    if (GuestOS_IsWindows(guest)) {
        const char* const onImage = GuestOS_IsWin9x(guest)    ? "ZorvanToolsUpgrader9x.exe"
                                    : GuestOS_IsWinNT4(guest) ? "ZorvanToolsUpgraderNT.exe"
                                                              : "ZorvanToolsUpgrader.exe";
        const char* const inGuest = GuestOS_IsWin9x(guest) ? onImage : "ZorvanToolsUpgrader.exe";
        upgrade->files = {{onImage, inGuest}};
        upgrade->directory = directory.empty() ? "c:" : directory;
        upgrade->directory += upgrade->directory.ends_with('\\') ? "" : "\\";
        upgrade->command = upgrade->directory + inGuest + " -d";
        return true;
    }
    if (GuestOS_IsLinux(guest)) {
        for (const char* name :
             {"zorvan-tools-upgrader-32", "zorvan-tools-upgrader-64", "run_upgrader.sh"}) {
            upgrade->files.push_back({name, name});
        }
        upgrade->directory = (directory.empty() ? "/tmp" : directory) + "/";
        upgrade->command = "/usr/bin/env bash " + upgrade->directory + "run_upgrader.sh";
        return true;
    }
    return false;
}

uint64_t GetTime(const Iso9660DirEntry& entry) {
    constexpr int kQuarterS = 15 * 60;
    const auto& date = entry.date;
    tm time = {.tm_sec = date[5],
               .tm_min = date[4],
               .tm_hour = date[3],
               .tm_mday = date[2],
               .tm_mon = date[1] - 1,
               .tm_year = date[0]};
    return TimeUtil_UnixTimeToNtTime(timegm(&time) - static_cast<int8_t>(date[6]) * kQuarterS, 0);
}

constexpr uint32_t kArchive = 0x20;
constexpr uint32_t kPermissions = HGFILECOPY_SET_FILE_FLAGS | HGFILECOPY_SET_OWNER_PERMS |
                                  HGFILECOPY_SET_GROUP_PERMS | HGFILECOPY_SET_OTHER_PERMS |
                                  HGFILECOPY_SET_SPECIAL_PERMS | HGFILECOPY_SET_USER_ID |
                                  HGFILECOPY_SET_GROUP_ID;
constexpr uint8_t kReadWrite = 6;
constexpr HGFileCopyAttrOverride kImageAttributes = {.flags = kPermissions,
                                                     .fileFlags = kArchive,
                                                     .ownerPerms = kReadWrite,
                                                     .groupPerms = kReadWrite,
                                                     .otherPerms = kReadWrite};

HGFileCopyAttrOverride MakeAttributes(const Iso9660DirEntry& entry) {
    HGFileCopyAttrOverride attributes = kImageAttributes;
    const uint64_t time = GetTime(entry);
    attributes.flags |= HGFILECOPY_SET_CREATION_TIME | HGFILECOPY_SET_WRITE_TIME |
                        HGFILECOPY_SET_ACCESS_TIME | HGFILECOPY_SET_CHANGE_TIME;
    attributes.creationTime = attributes.writeTime = time;
    attributes.accessTime = attributes.changeTime = time;
    if (entry.mode != 0) {
        constexpr uint32_t kReadExecute = 5;
        constexpr uint32_t kWrite = 2;
        attributes.ownerPerms = static_cast<uint8_t>((entry.mode >> 6 & kReadExecute) | kWrite);
        attributes.groupPerms = entry.mode >> 3 & kReadExecute;
        attributes.otherPerms = entry.mode & kReadExecute;
        attributes.specialPerms = entry.mode >> 9 & 7;
    }
    return attributes;
}

bool FindEntry(Iso9660Reader* image, const std::string& name, Iso9660DirEntry* entry) {
    Iso9660Handle root;
    if (Iso9660_OpenDir(image, "/", &root) != ISO9660_SUCCESS) {
        return false;
    }
    while (Iso9660_ReadDir(image, &root, entry) == ISO9660_SUCCESS) {
        if (entry->name == name) {
            return true;
        }
    }
    return false;
}

struct OpenFile {
    UpgradePtr upgrade;
    Iso9660Handle handle;
};
int ReadFile(OpenFile* file, std::span<uint8_t> data, uint64_t offset, uint32_t* count) {
    *count = 0;
    if (offset >= file->handle.length) {
        return 0;
    }
    file->handle.position = static_cast<uint32_t>(offset);
    size_t length = 0;
    const Iso9660Result result =
        Iso9660_ReadFile(file->upgrade->image.get(), &file->handle, data, &length);
    *count = static_cast<uint32_t>(length);
    return result == ISO9660_SUCCESS || result == ISO9660_END ? 0 : EIO;
}

void CopyNext(const UpgradePtr& upgrade);

// ---- What can be in the way --------------------------------------------------------------------

struct Rename {
    UpgradePtr upgrade;
    std::string name;
};
void RenameOld(std::unique_ptr<Rename> rename);

void HaveRenamed(void* data, const GuestRpcAnswer& answer) {
    constexpr int kMostRetries = 5;
    constexpr char kNameTaken[] = "13";
    std::unique_ptr<Rename> rename(static_cast<Rename*>(data));
    if (!IsBeginning(rename->upgrade)) {
        return;
    }
    if ((answer.flags & GUESTRPC_CHECKPOINT) != 0) {
        return RenameOld(std::move(rename));
    }
    if (!answer.Succeeded()) {
        Log("TOOLS INSTALL Unable to rename upgrader: flags %u, tcl error %d\n", answer.flags,
            answer.status);
    } else if (toolInstall.retries < kMostRetries) {
        ++toolInstall.retries;
        if (answer.text.substr(0, answer.text.find(' ')) == kNameTaken) {
            return RenameOld(std::move(rename));
        }
        Log("TOOLS INSTALL Trying autoupgrade again\n");
        return CopyNext(rename->upgrade);
    } else {
        Log("TOOLS INSTALL Having tried autoupgrade 5 times. Giving up\n");
    }
    if ((answer.flags & GUESTRPC_POWER_OFF) == 0) {
        Fail();
    }
}

// By the command that clients have for it, as if one had sent it.
void RenameOld(std::unique_ptr<Rename> rename) {
    static std::minstd_rand random{std::random_device()()};
    const std::string newName = rename->name + "." + std::to_string(random() % 100'000) + ".old";
    Log("TOOLS INSTALL renaming old  %s before retrying autoupgrade\n", rename->name.c_str());
    std::vector<uint8_t> body;
    JolMsg_Append<int32_t>(&body, 0);  // options
    JolMsg_Append<uint32_t>(&body, static_cast<uint32_t>(rename->name.size()));
    JolMsg_Append<uint32_t>(&body, static_cast<uint32_t>(newName.size()));
    JolMsg_Append<uint32_t>(&body, 0);
    for (const std::string& name : {rename->name, newName}) {
        body.insert(body.end(), name.c_str(), name.c_str() + name.size() + 1);
    }
    std::vector<uint8_t> request = JolMsg_NewRequest(JOL_COMMAND_MOVE_GUEST_FILE, 0, 0, body);
    std::string message("Jol_1_Relayed_Command \"Rename_Upgrader\"");
    message.push_back('\0');
    if (request.size() >= sizeof(JolRequestHeader)) {
        constexpr uint32_t kNoLogin = 3;  // the tools' own user
        request[offsetof(JolHeader, flags)] = JOL_MSG_REQUEST | JOL_MSG_GUEST_COMMAND;
        StoreLittleEndian<uint32_t>(&request[offsetof(JolRequestHeader, credentialType)], kNoLogin);
    }
    message.append(request.begin(), request.end());
    if (GuestRpc_SendTCLOMsg(kService, message, kAnswerTimeoutUs, HaveRenamed, rename.get()) != 0) {
        static_cast<void>(rename.release());  // HaveRenamed takes it
    } else {
        Fail();
    }
}

void CreateDirectory(const UpgradePtr& upgrade) {
    constexpr uint32_t kRequestId = 0x80000001;
    constexpr uint64_t kMask = HGFS_CREATE_DIR_HAS_OWNER_PERMS | HGFS_CREATE_DIR_HAS_GROUP_PERMS |
                               HGFS_CREATE_DIR_HAS_OTHER_PERMS | HGFS_CREATE_DIR_HAS_NAME;
    constexpr uint8_t kAllForOwner = 7;
    const std::string name = CPName_FromPosixRootPath(upgrade->directory);
    std::vector<uint8_t> request(24);
    StoreLittleEndian<uint32_t>(&request[0], kRequestId);
    StoreLittleEndian<uint32_t>(&request[4], HGFS_OP_CREATE_DIR_V2);
    StoreLittleEndian<uint64_t>(&request[8], kMask);
    request[17] = kAllForOwner;
    StoreLittleEndian<uint32_t>(&request[20], static_cast<uint32_t>(name.size()));
    request.insert(request.end(), name.c_str(), name.c_str() + name.size() + 1);
    Log("TOOLS INSTALL creating temp directory in guest\n");
    ToolsGetFileTransport(kService)(
        request, [upgrade](uint32_t status, std::span<const uint8_t> reply) {
            if (!IsBeginning(upgrade)) {
                return;
            }
            toolInstall.directoryCreated = true;
            const bool answered = status == HGFS_STATUS_SUCCESS && reply.size() >= 8 &&
                                  LoadLittleEndian<uint32_t>(reply.data()) == kRequestId;
            if (answered && LoadLittleEndian<uint32_t>(&reply[4]) == HGFS_STATUS_SUCCESS) {
                Log("TOOLS INSTALL Trying autoupgrade again\n");
                ToolInstall_StartAutoUpgrade();
            } else {
                Log("TOOLS INSTALL Error creating directory\n");
                Fail();
            }
        });
}

// ---- Copying and starting the upgrader ---------------------------------------------------------

void SendLaunch(const std::string& message);

void HaveLaunched(void* data, const GuestRpcAnswer& answer) {
    const std::unique_ptr<std::string> message(static_cast<std::string*>(data));
    if (MustSendAgain(answer) && toolInstall.state == State::Inserted) {
        return SendLaunch(*message);
    }
    if ((answer.flags & (GUESTRPC_CHECKPOINT | GUESTRPC_POWER_OFF)) != 0) {
        Log("TOOLS INSTALL powering off or checkpointing the VM.\n");
    } else if (!answer.Succeeded()) {
        GUEST_LOG("TOOLS INSTALL Failed running upgrader binary in guest: %s\n",
                  answer.text.c_str());
        NoteChecked();
        if (toolInstall.state == State::Inserted) {
            Fail();
        }
    } else {
        Log("TOOLS INSTALL completed Mirrane upgrade.\n");
        NoteChecked();
    }
}

void SendLaunch(const std::string& message) {
    Log("TOOLS INSTALL Sending \"%s\"\n", message.c_str());
    auto data = std::make_unique<std::string>(message);
    if (GuestRpc_SendTCLOMsg(kService, message, 0, HaveLaunched, data.get()) != 0) {
        static_cast<void>(data.release());  // HaveLaunched takes it
    } else {
        Log("TOOLS INSTALL Error sending upgrader launch RPC.\n");
        Fail();
    }
}

void Launch(const Upgrade& upgrade) {
    enum Protocol { RUN_PROGRAM = 1, CREATE_UPGRADER = 2 };
    Log("TOOLS INSTALL finished copying upgrader binary into guest. Starting Upgrader in guest.\n");
    const int32_t version = Tools_GetAutoUpgradeVersion();
    if (version < 0 || version > CREATE_UPGRADER) {
        Log("TOOLS INSTALL unsupported autoupgrade protocol version\n");
        return Fail();
    }
    const std::string message = version <= RUN_PROGRAM
                                    ? "Run_Program \"0x1\" \"" + upgrade.command + "\""
                                    : "upgrader.create 1";
    ToolInstallSetState(State::Inserted);
    ToolInstallListenForEnd(true);
    SendLaunch(message);
}

void HaveCopied(const UpgradePtr& upgrade, bool ok, uint32_t status) {
    if (!IsBeginning(upgrade)) {
        return;
    }
    const UpgraderFile& file = upgrade->files[upgrade->next];
    const std::string name = upgrade->directory + file.inGuest;
    if (ok) {
        ++upgrade->next;
        return CopyNext(upgrade);
    }
    Log("TOOLS INSTALL Error copying upgrader binary %s (=> %s) into guest, HgfsStatus = %u.\n",
        file.onImage.c_str(), name.c_str(), status);
    if (status != HGFS_STATUS_SUCCESS) {
        NoteChecked();
    }
    if (status == HGFS_STATUS_ACCESS_DENIED) {
        return RenameOld(std::make_unique<Rename>(Rename{upgrade, name}));
    }
    if (status == HGFS_STATUS_NO_SUCH_FILE_OR_DIR && GuestOS_IsLinux(GuestOS_GetId()) &&
        !toolInstall.directoryCreated) {
        return CreateDirectory(upgrade);
    }
    Fail();
}

void CopyNext(const UpgradePtr& upgrade) {
    if (upgrade->next == upgrade->files.size()) {
        return Launch(*upgrade);
    }
    const UpgraderFile& file = upgrade->files[upgrade->next];
    Iso9660DirEntry entry;
    const auto open = std::make_shared<OpenFile>(OpenFile{.upgrade = upgrade, .handle = {}});
    if (!FindEntry(upgrade->image.get(), file.onImage, &entry) ||
        Iso9660_OpenFile(entry, &open->handle) != ISO9660_SUCCESS) {
        return HaveCopied(upgrade, false, HGFS_STATUS_GENERIC_ERROR);
    }
    HGFileCopy_TransferFileUsingReader(
        {.transfer = [open](std::span<uint8_t> data, uint64_t offset,
                            uint32_t* count) { return ReadFile(open.get(), data, offset, count); }},
        upgrade->directory + file.inGuest,
        {.transport = ToolsGetFileTransport(kService),
         .completion =
             [upgrade](bool ok, uint32_t status) {
                 HaveCopied(upgrade, ok, status);
                 return true;
             },
         .isCancelled = [upgrade] { return !IsBeginning(upgrade); }},
        ToolsGetCopyFlags(HGFILECOPY_SILENT), MakeAttributes(entry), HGFileCopyDirection::ToGuest);
}

bool FailToStart(const char* reason, ToolInstallError error) {
    Log("TOOLS INSTALL %s\n", reason);
    toolInstall.error = error;
    ToolInstallReset();
    return false;
}

bool StartUpgrader(const std::string& directory) {
    if (toolInstall.state != State::Idle && toolInstall.state != State::Beginning) {
        return FailToStart("another tools install is in progress.", TOOL_INSTALL_FAILED);
    }
    const std::optional<std::string> path = ToolInstallGetImagePath();
    const auto upgrade = std::make_shared<Upgrade>();
    ToolsISOReader::Result result = ToolsISOReader::Result::Inaccessible;
    for (const uint32_t extensions : {ISO9660_ROCK_RIDGE, ISO9660_JOLIET, ISO9660_PLAIN}) {
        if (path && result == ToolsISOReader::Result::Inaccessible) {
            result = ToolsISO_OpenFiles(*path, HashesNeeded(), extensions, &upgrade->image);
        }
    }
    if (result != ToolsISOReader::Result::Success) {
        return FailToStart("Cannot open ISO image with upgrader binaries.",
                           result == ToolsISOReader::Result::BadSignature
                               ? TOOL_INSTALL_BAD_SIGNATURE
                               : TOOL_INSTALL_FAILED);
    }
    if (!ChooseFiles(upgrade.get(), directory)) {
        return FailToStart("Unsupported guest OS.", TOOL_INSTALL_FAILED);
    }
    Log("TOOLS INSTALL Copying upgrader files from %s into guest at %s\n", path->c_str(),
        upgrade->directory.c_str());
    if (!toolInstall.hostInitiated) {
        toolInstall.arguments = std::exchange(toolInstall.quietOnce, false) ? "-q" : "-s";
    }
    if (toolInstall.state == State::Idle) {
        ToolInstallSetState(State::Beginning);
    }
    currentUpgrade = upgrade;
    CopyNext(upgrade);
    return true;
}

// The tools can't be changed under a program that customises the guest.
bool IsCustomizing() {
    enum { NONE = 0, ASKS = 4, DONE = 5 };
    bool isCustomizing = false;
    Tools_ChangeFields([&](ToolsFields* fields) {
        const int32_t state = fields->deployPkgState.state;
        const bool isIdle = state == NONE || state == DONE ||
                            (state == ASKS && !GuestOS_IsWindows(GuestOS_GetId()));
        isCustomizing = !isIdle || !fields->pendingPkgPathname.value_or("").empty();
        return false;
    });
    return isCustomizing;
}

// ---- The image ---------------------------------------------------------------------------------

std::string MakeRunCommand() {
    std::string* const arguments = &toolInstall.arguments;
    if (toolInstall.hostInitiated) {
        const bool takesParameters = Tools_GetUpgraderParametersSupported();
        if (!arguments->empty()) {
            arguments->insert(0, takesParameters ? "-p " : "");
        } else if (takesParameters) {
            *arguments = toolInstall.atShutdown ? "-x" : "-q";
        } else {
            *arguments = GuestOS_IsWindows(GuestOS_GetId())
                             ? "/s /v\"/qn\" /L \"" + toolInstall.guestDirectory + "vmmsi.log\""
                             : "--default";
        }
        Log("TOOLS INSTALL upgraderParamsSupported = %d\n", takesParameters);
        Log("TOOLS INSTALL upgrader command line %s\n", arguments->c_str());
    }
    return arguments->empty() ? "upgrader.run" : "upgrader.run " + *arguments;
}

void SendRun(const std::string& command);

void HaveRun(void* data, const GuestRpcAnswer& answer) {
    const std::unique_ptr<std::string> command(static_cast<std::string*>(data));
    if (toolInstall.state != State::Copying) {
        return;
    }
    if (MustSendAgain(answer)) {
        return SendRun(*command);
    }
    const bool isCutOff = (answer.flags & GUESTRPC_CHECKPOINT) != 0;  // but the guest has begun
    if (!isCutOff && ((answer.flags & kGone) != 0 || answer.status == GUESTRPC_ERROR)) {
        toolInstall.error = TOOL_INSTALL_FAILED;
        return ToolInstallReset();
    }
    ToolInstallSetState(State::Installing);
}

void SendRun(const std::string& command) {
    Log("TOOLS INSTALL Sending %s to guest.\n", command.c_str());
    auto data = std::make_unique<std::string>(command);
    if (GuestRpc_SendTCLOMsg(kToolsUpgrader, command, 0, HaveRun, data.get()) != 0) {
        static_cast<void>(data.release());  // HaveRun takes it
    } else {
        Fail();
    }
}

void HaveImage(bool ok, uint32_t status) {
    if (toolInstall.state != State::Copying) {
        return;
    }
    if (!ok) {
        Log("TOOLS INSTALL CopyImageDone::Backdoor copy operation failed(HGFS status %u).\n",
            status);
        NoteChecked();
        return ToolInstallCancel(ToolInstallDisc::Disconnect, TOOL_INSTALL_COPY_FAILED);
    }
    Log("TOOLS INSTALL finished backdoor copy image operation.\n");
    const std::string command = MakeRunCommand();
    ToolInstallListenForEnd(true);
    SendRun(command);
}

}  // namespace

void ToolInstallCopyImage() {
    const char* const name = ToolsISO_GetGuestImageName(GuestOS_GetId());
    const std::optional<std::string> path = ToolInstallGetImagePath();
    if (name == nullptr || !path) {
        Log("TOOLS INSTALL CopyImage::Failed to get ISO image name.\n");
        return ToolInstallCancel(ToolInstallDisc::Disconnect, TOOL_INSTALL_CANCELLED);
    }
    std::unique_ptr<ToolsISOReader> opened;
    const ToolsISOReader::Result result = ToolsISOReader::Open(*path, HashesNeeded(), {}, &opened);
    if (result != ToolsISOReader::Result::Success) {
        return ToolInstallCancel(ToolInstallDisc::Disconnect,
                                 result == ToolsISOReader::Result::BadSignature
                                     ? TOOL_INSTALL_BAD_SIGNATURE
                                     : TOOL_INSTALL_CANCELLED);
    }
    const std::shared_ptr<ToolsISOReader> image = std::move(opened);
    const auto read = [image](std::span<uint8_t> data, uint64_t offset, uint32_t* count) {
        *count = static_cast<uint32_t>(
            std::min<uint64_t>(data.size(), image->Size() - std::min(offset, image->Size())));
        return *count == 0 || image->Read(data.first(*count), offset) ? 0 : EIO;
    };
    HGFileCopy_TransferFileUsingReader(
        {.transfer = read}, toolInstall.guestDirectory + name,
        {.transport = ToolsGetFileTransport(Tools_GetHgfsChannel(kToolsUpgrader).value_or("")),
         .completion =
             [](bool ok, uint32_t status) {
                 HaveImage(ok, status);
                 return true;
             }},
        ToolsGetCopyFlags(HGFILECOPY_SILENT), kImageAttributes, HGFileCopyDirection::ToGuest);
}

bool ToolInstall_StartAutoUpgrade() {
    toolInstall.autoUpgrade = true;
    if (IsCustomizing()) {
        Log("TOOLS INSTALL attempted to autoupgrade tools while guest customization was ongoing. "
            "Ignoring...\n");
        toolInstall.error = TOOL_INSTALL_GUEST_NOT_READY;
        return false;
    }
    if (Tools_GetGuestTempDirectoryVersion() > 0) {
        const std::string directory = Tools_GetGuestTempDirectory();
        if (directory.empty()) {
            Log("TOOLS INSTALL autoupgrade failed. Guest temp directory invalid name.\n");
            return false;
        }
        return StartUpgrader(directory);
    }
    if (!Tools_IsRunProgramUpgradeSupported()) {
        Log("TOOLS INSTALL cannot autoupgrade. Tools unsupported or not running.\n");
        toolInstall.error = TOOL_INSTALL_AUTO_NOT_SUPPORTED;
        return false;
    }
    return StartUpgrader("");
}

bool ToolInstallTakeGuestDirectory(std::string directory) {
    // The user hears of a missing image, but not each time that a guest asks for it.
    constexpr uint64_t kRestNS = 60'000'000'000;
    static std::atomic<uint64_t> notBeforeNS = 0;
    const auto isExpected = [] {
        return Hostinfo_MonotonicTimeNS() >= notBeforeNS &&
               (toolInstall.state == State::Idle ||
                (toolInstall.state == State::Inserted && toolInstall.autoUpgrade));
    };
    if (!isExpected()) {
        GUEST_LOG(
            "TOOLS INSTALL Received guest file root from upgrader during unexpected "
            "state...ignoring.\n");
        return false;
    }
    if (!ToolInstallGetImagePath()) {
        return false;
    }
    Tools_RunOnMainThread([isExpected, directory = std::move(directory)] {
        if (!isExpected()) {
            return;  // the guest has told it twice
        }
        if (!ToolInstallCheckImage()) {
            notBeforeNS = Hostinfo_MonotonicTimeNS() + kRestNS;
            Msg_Post(MsgSeverity::Warning);
            Log("TOOLS INSTALL Initialization failed.\n");
            return ToolInstallReset();
        }
        ToolInstallEjectExpressMedia();
        toolInstall.autoUpgrade = true;
        ToolInstallSetState(State::Copying);
        toolInstall.guestDirectory = directory;
        ToolInstallCopyImage();
    });
    return true;
}

const char* ToolInstallStartAtShutdown() {
    if (Tools_FindUpgradeObstacle() != TOOL_INSTALL_SUCCESS) {
        return "Autoupgrade is not supported";
    }
    if (ToolInstall_IsActive()) {
        return "Upgrade in progress";
    }
    if (!Tools_IsAutoUpgradeAllowedByPolicy()) {
        return "Autoupgrade is not allowed by policy";
    }
    if (!Tools_IsUpgradeAtShutdownEnabled()) {
        return "Autoupgrade at shutdown is disabled";
    }
    if (IsCustomizing()) {
        return "Autoupgrade failed";
    }
    Tools_RunOnMainThread([] {
        if (ToolInstall_IsActive()) {
            return;
        }
        toolInstall.hostInitiated = true;
        toolInstall.atShutdown = true;
        if (!ToolInstall_StartAutoUpgrade()) {
            ToolInstallReset();
        }
    });
    return "Success";
}
