// Hot-plug batches of management clients: the state behind the module "HotPlugManager".
//
// A client opens a batch, has modules add and remove devices, and commits or rolls back. While a
// batch is open, a device that isn't there yet has a staged configuration: clients set its
// parameters one by one, and the hot add takes them all. Device modules ask for the place where a
// parameter belongs, and queue what they are asked for:
//
//     CfgView* config = Zorad_GetDeviceParamDict(label, exists, messages);
//     ...
//     ZoradHotPlugManager_QueueAction(ZoradHotPlugAction::Add, {request, label}, AnswerHotPlug);
//
// Main thread, except that staged configurations may be looked up on any.
#pragma once

#include <cstdint>
#include <string>

#include "lib/dict/dictionary.h"
#include "lib/user/msgList.h"
#include "qev/zorad/zoradRequest.h"

class CfgView;

// ---- Batches ---------------------------------------------------------------------------------

// False with a message when no batch is open.
bool ZoradHotPlugManager_IsBatchActive(MsgList* messages);
// Opens a batch and publishes its id. False with pending messages when it can't. A batch that
// hasn't been ended after `maxSeconds` is rolled back: its client may have gone, and others wait
// for it. 0 or less: it has no limit.
bool ZoradHotPlugManager_Begin(int32_t maxSeconds);
// Carries the batch out or rolls it back, and answers the request when that is over. Another id
// than that of the open batch is refused, and changes nothing.
void ZoradHotPlugManager_End(const ZoradRequest& request, int64_t batchId, bool commit);
// The machine powers off: a batch that its client hasn't ended is over.
void ZoradHotPlugManager_PowerOff();
// The power-on that completes a hot plug has failed.
void Zorad_FailHotPlugRequest();

// Answers a request by a status of qev/main/device/hotPlug.h; a failure is also shown to the user.
void ZoradHotPlugManager_Answer(const ZoradRequest& request, int status, const MsgList& messages);

// ---- Staged configurations -------------------------------------------------------------------

// Where a parameter of the device belongs: into the machine's configuration when the device
// `exists`, else into its staged one. Null with a message without a batch. The second refuses
// devices that exist: for parameters which only a hot add can set.
CfgView* Zorad_GetDeviceParamDict(const std::string& name, bool exists, MsgList* messages);
CfgView* Zorad_GetHotAddParamDict(const std::string& name, bool exists, MsgList* messages);

// Made when it is first asked for. Valid until it is dropped or taken, or the batch ends.
CfgView* ZoradHotPlugManager_GetStagedConfig(const std::string& name);
void ZoradHotPlugManager_DropStagedConfig(const std::string& name);
DictionaryPtr ZoradHotPlugManager_TakeStagedConfig(const std::string& name);  // null: none

// ---- Actions ---------------------------------------------------------------------------------

struct ZoradDeviceRequest {
    ZoradRequest request;
    std::string name;  // the device's
};
enum class ZoradHotPlugAction {
    Add,            // with the staged configuration
    Remove,         // done when the guest has been asked
    RemoveAndWait,  // done when the device has gone, or "qev.hotRemoveWait" seconds have
};
using ZoradHotPlugDoneFn = void (*)(const ZoradDeviceRequest& target, int status,
                                    const MsgList& messages);
void ZoradHotPlugManager_QueueAction(ZoradHotPlugAction action, const ZoradDeviceRequest& target,
                                     ZoradHotPlugDoneFn done);
