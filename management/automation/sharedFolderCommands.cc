// Clients list, add, change and remove the machine's shared folders, and switch them on and off.
#include <algorithm>

#include "lib/config/configDB.h"
#include "management/automation/guestCommands.h"
#include "management/tools/hgfs/hgfsServerManager.h"
#include "management/tools/hgfs/shareSettings.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configFile.h"
#include "qev/vmdb/guestCaps.h"

namespace {

constexpr uint32_t kMayWrite = 0x4;

// A text that ends with its NUL, somewhere before the message does.
std::string ReadText(JolCursor* body) {
    const auto nul = std::ranges::find(body->rest, 0);
    const auto length = static_cast<size_t>(nul - body->rest.begin());
    return JolMsg_ReadFixedString(body, length + 1);
}

JolError VMAutomation_GetNumSharedFolders(VMAutomationCommand* command, JolCursor*) {
    JolMsg_Append<int32_t>(&command->reply, static_cast<int32_t>(SharedFolder_List().size()));
    return JOL_OK;
}

JolError VMAutomation_GetSharedFolderState(VMAutomationCommand* command, JolCursor* body) {
    JolMsg_Read<uint32_t>(body);
    const auto index = JolMsg_Read<int32_t>(body);
    const std::vector<SharedFolder> folders = SharedFolder_List();
    if (index < 0) {
        return JOL_E_INVALID_ARG;
    }
    if (static_cast<size_t>(index) >= folders.size()) {
        return JOL_E_NOT_FOUND;
    }
    const SharedFolder& folder = folders[static_cast<size_t>(index)];
    JolMsg_Append<int32_t>(&command->reply, static_cast<int32_t>(folder.guestName.size()));
    JolMsg_Append<int32_t>(&command->reply, static_cast<int32_t>(folder.hostPath.size()));
    JolMsg_Append<uint32_t>(&command->reply, folder.mayWrite ? kMayWrite : 0);
    for (const std::string& text : {folder.guestName, folder.hostPath}) {
        command->reply.insert(command->reply.end(), text.c_str(), text.c_str() + text.size() + 1);
    }
    return JOL_OK;
}

// Adds a folder or changes one. The guest's tools mount a new one.
JolError VMAutomation_SetSharedFolderState(VMAutomationCommand* command, JolCursor* body) {
    JolMsg_Append<int32_t>(&command->reply, 0);
    const auto flags = JolMsg_Read<uint32_t>(body);
    const auto nameLength = JolMsg_Read<uint32_t>(body);
    JolMsg_Read<uint32_t>(body);
    const std::string name = JolMsg_ReadString(body, nameLength);
    const std::string path = ReadText(body);
    if (body->error != JOL_OK) {
        return body->error;
    }
    if (name.empty()) {  // with which the guest would get no folder at all
        return JOL_E_INVALID_ARG;
    }
    const bool adds = command->request.command == JOL_COMMAND_ADD_SHARED_FOLDER;
    const std::optional<SharedFolder> existing = SharedFolder_Find(name);
    if (adds == existing.has_value()) {
        return adds ? JOL_E_ALREADY_EXISTS : JOL_E_NOT_FOUND;
    }
    const SharedFolder folder = {existing ? existing->number : 0, name, path,
                                 (flags & kMayWrite) != 0};
    if (!(adds ? SharedFolder_Add(folder) : SharedFolder_Set(folder))) {
        return JOL_E_FAIL;
    }
    return adds && QEVVmdb_GetHgfsServerEnabled().value_or(false)
               ? VMAutomation_MountHGFSInGuest(command)
               : JOL_OK;
}

JolError VMAutomation_RemoveSharedFolder(VMAutomationCommand*, JolCursor* body) {
    constexpr size_t kUnused = 16;
    JolMsg_ReadBytes(body, kUnused);
    const std::string name = ReadText(body);
    if (body->error != JOL_OK) {
        return body->error;
    }
    const std::optional<SharedFolder> folder = SharedFolder_Find(name);
    if (!folder) {
        return JOL_E_FILE_NOT_FOUND;
    }
    SharedFolder_Remove(folder->number);
    return JOL_OK;
}

JolError VMAutomation_EnableSharedFolders(VMAutomationCommand* command, JolCursor* body) {
    constexpr uint32_t kForThisRun = 0x8;
    JolMsg_Append<int32_t>(&command->reply, 0);
    const bool enable = JolMsg_Read<uint8_t>(body) != 0;
    const auto options = JolMsg_Read<uint32_t>(body);
    if ((options & kForThisRun) == 0) {
        ConfigDB_SetBool(!enable, "isolation.tools.hgfs.disable");
        ConfigDB_WriteConfig();
    }
    if (!HgfsServerManager_ChangeState(enable)) {
        return JOL_E_FAIL;
    }
    return enable ? VMAutomation_MountHGFSInGuest(command) : JOL_OK;
}

constexpr auto kByDispatcher = VMAutomationAnswer::ByDispatcher;
constexpr VMAutomationHandler kHandlers[] = {
    {JOL_COMMAND_GET_NUM_SHARED_FOLDERS, kJolHeaderSize, VMAutomation_GetNumSharedFolders,
     kByDispatcher},
    {JOL_COMMAND_GET_SHARED_FOLDER_STATE, kJolHeaderSize + 8, VMAutomation_GetSharedFolderState,
     kByDispatcher},
    {JOL_COMMAND_EDIT_SHARED_FOLDER_STATE, kJolHeaderSize + 12, VMAutomation_SetSharedFolderState,
     kByDispatcher},
    {JOL_COMMAND_ADD_SHARED_FOLDER, kJolHeaderSize + 12, VMAutomation_SetSharedFolderState,
     kByDispatcher},
    {JOL_COMMAND_REMOVE_SHARED_FOLDER, kJolHeaderSize + 16, VMAutomation_RemoveSharedFolder,
     kByDispatcher},
    {JOL_COMMAND_ENABLE_SHARED_FOLDERS, kJolHeaderSize + 5, VMAutomation_EnableSharedFolders,
     kByDispatcher},
};

}  // namespace

const VMAutomationHandlers vmAutomationSharedFolderHandlers = kHandlers;
