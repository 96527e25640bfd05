// The state of the guest's tools, as a list of properties.
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolProperties.h"
#include "lib/misc/encoding/base64.h"
#include "management/automation/guestCommands.h"
#include "qev/calls/tools.h"

namespace {

enum ToolsState : int32_t {
    TOOLS_STATE_UNKNOWN = 1,
    TOOLS_STATE_RUNNING = 2,
    TOOLS_STATE_ABSENT = 4
};
int32_t toolsState = TOOLS_STATE_UNKNOWN;

}  // namespace

int32_t VMAutomation_GetToolsState() { return toolsState; }

JolError VMAutomationBuildToolsPropertyReply(std::string_view payload, std::vector<uint8_t>* body) {
    JolPropertyList list;
    if (payload.empty()) {
        toolsState = Tools_GetRunningStatus() != 0 ? TOOLS_STATE_RUNNING : TOOLS_STATE_ABSENT;
    } else {
        toolsState = TOOLS_STATE_RUNNING;
        const std::optional<std::vector<uint8_t>> bytes = Base64_EasyDecode(payload);
        if (!bytes) {
            Log("%s: Invalid base64 received from Tools.\n", __func__);
        } else if (JolPropertyList_Deserialize(&list, *bytes, JolDuplicates::Replace,
                                               JolInvalidText::Escape) != JOL_OK) {
            Log("%s: Invalid properties received from Tools.\n", __func__);
        }
    }
    VMAutomationPublishState();
    JolPropertyList_SetInteger(&list, JOL_PROPERTY_TOOLS_STATE, toolsState);
    VMAutomation_AddMemoryProperties(&list);
    std::vector<uint8_t> bytes;
    const JolError error = JolPropertyList_Serialize(list, JolProperties::All, &bytes);
    if (error == JOL_OK) {
        JolMsg_Append<int32_t>(body, static_cast<int32_t>(bytes.size()));
        body->insert(body->end(), bytes.begin(), bytes.end());
    }
    return error;
}
