// Clients read and write single variables: of the configuration, and those that are kept for the
// guest.
#include "management/automation/variableCommands.h"

#include "lib/log/log.h"
#include "management/automation/automationInt.h"
#include "management/automation/guestCommands.h"

namespace {

JolError Read(int32_t type, const std::string& name, std::string* value) {
    switch (type) {
        case JOL_VARIABLE_GUEST:
            return VMAutomation_ReadGuestVariable(name, value);
        case JOL_VARIABLE_CONFIG:
            return VMAutomation_GetConfig(name, value);
        default:
            return JOL_E_OP_NOT_SUPPORTED_ON_GUEST;
    }
}

JolError VMAutomation_ReadVariable(VMAutomationCommand* command, JolCursor* body) {
    constexpr int32_t kText = 2;
    const auto type = JolMsg_Read<int32_t>(body);
    JolMsg_Read<uint32_t>(body);
    const auto length = JolMsg_Read<uint32_t>(body);
    const std::string name = JolMsg_ReadString(body, length);
    if (type < JOL_VARIABLE_GUEST || type > JOL_VARIABLE_GUEST_REGISTRY) {
        return JOL_E_OP_NOT_SUPPORTED_ON_GUEST;
    }
    if (body->error != JOL_OK) {
        return body->error;
    }
    if (type >= JOL_VARIABLE_GUEST_ENVIRONMENT) {
        return VMAutomation_ForwardWithLogin(command);
    }
    std::string value;
    const JolError error = Read(type, name, &value);
    if (error == JOL_OK) {
        JolMsg_Append<int32_t>(&command->reply, kText);
        JolMsg_Append<int32_t>(&command->reply, 0);
        JolMsg_Append<uint32_t>(&command->reply, static_cast<uint32_t>(value.size() + 1));
        command->reply.insert(command->reply.end(), value.c_str(),
                              value.c_str() + value.size() + 1);
    }
    return error;
}

JolError VMAutomation_WriteVariable(VMAutomationCommand* command, JolCursor* body) {
    const auto type = JolMsg_Read<int32_t>(body);
    JolMsg_Read<uint32_t>(body);
    const auto nameLength = JolMsg_Read<uint32_t>(body);
    const auto valueLength = JolMsg_Read<uint32_t>(body);
    const std::string name = JolMsg_ReadString(body, nameLength);
    const std::string value = JolMsg_ReadString(body, valueLength);
    if (type < JOL_VARIABLE_GUEST || type > JOL_VARIABLE_GUEST_REGISTRY) {
        return JOL_E_OP_NOT_SUPPORTED_ON_GUEST;
    }
    if (body->error != JOL_OK) {
        Log("VMAutomation: Received invalid message in %s.\n", __func__);
        return body->error;
    }
    switch (type) {
        case JOL_VARIABLE_GUEST:
            return VMAutomation_WriteGuestVariable(name, value);
        case JOL_VARIABLE_CONFIG:
            return VMAutomation_SetConfig(name, value);
        default:
            return VMAutomation_ForwardWithLogin(command);
    }
}

constexpr VMAutomationHandler kHandlers[] = {
    {JOL_COMMAND_READ_VARIABLE, kReadVariableSize, VMAutomation_ReadVariable,
     VMAutomationAnswer::ByDispatcher},
    {JOL_COMMAND_WRITE_VARIABLE, kWriteVariableSize, VMAutomation_WriteVariable,
     VMAutomationAnswer::ByDispatcher},
};

}  // namespace

const VMAutomationHandlers vmAutomationVariableHandlers = kHandlers;
