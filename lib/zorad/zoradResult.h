// What management operations tell their clients when they fail, and the record that carries the
// outcome of a command, or of work that one has started, to the code that waits for it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "lib/user/msg.h"
#include "lib/user/msgList.h"

// ---- Messages --------------------------------------------------------------------------------

// Each appends its message to the list, which may be null. A label is the name by which clients
// know a device, such as "serial0".
using ZoradLabel = std::optional<std::string>;

void Zorad_ErrNotOnThisPlatform(MsgList* messages);
void Zorad_ErrInvalidDeviceLabel(MsgList* messages, const ZoradLabel& label);
void Zorad_ErrAlreadyExists(MsgList* messages, const ZoradLabel& label);
void Zorad_ErrInvalidBackingType(MsgList* messages, int32_t type, const ZoradLabel& label);
void Zorad_ErrInvalidBackingPath(MsgList* messages);
void Zorad_ErrDoesNotExist(MsgList* messages, const ZoradLabel& label);
void Zorad_ErrInvalidPciSlot(MsgList* messages, int32_t slot, const ZoradLabel& label);
void Zorad_ErrHotAddAlreadyExists(MsgList* messages, const ZoradLabel& label);
void Zorad_ErrHotRemoveDoesNotExist(MsgList* messages, const ZoradLabel& label);
void Zorad_ErrMustNotBeInBatch(MsgList* messages);
// The device's parameters can't change while the machine runs.
void Zorad_ErrHotAddOnly(MsgList* messages, const ZoradLabel& label);
void Zorad_ErrInvalidMaxDevices(MsgList* messages, int32_t count, const ZoradLabel& label);
void Zorad_ErrOperationCancelled(MsgList* messages);
void Zorad_ErrInvalidArgument(MsgList* messages);
void Zorad_ErrInvalidVMState(MsgList* messages);

// For handlers that answer at once, which explain a failure in the thread's pending messages: runs
// `operation` with a list, and makes the list's messages pending.
template <typename Operation>
bool Zorad_RunWithMessages(Operation operation) {
    MsgList messages;
    const bool done = operation(&messages);
    Msg_AppendMsgList(messages);
    return done;
}

// ---- Results ---------------------------------------------------------------------------------

enum ZoradResultStatus : int32_t {
    ZORAD_RESULT_NONE = 0,    // success
    ZORAD_RESULT_VALUES = 1,  // success with values
    ZORAD_RESULT_ERROR = 2,
};

struct ZoradResult {
    int32_t status = ZORAD_RESULT_NONE;
    MsgList messages;
    int32_t errorCode = 0;                 // a VmdbError
    std::optional<std::string> errorText;  // of an error: the messages as text
    uint64_t values[2] = {};               // of ZORAD_RESULT_VALUES
    std::optional<std::string> text;       // of ZORAD_RESULT_VALUES
};

// Makes the record one of success, without anything in it. Returns it.
ZoradResult* ZoradResult_Init(ZoradResult* result);
// Drops the messages and the text that belongs to the status, and sets ZORAD_RESULT_NONE.
void ZoradResult_Clear(ZoradResult* result);

// Makes the result an error whose text is its messages. This and the next five return that text,
// which the result owns.
const std::string& Zorad_NormalizeError(ZoradResult* result);
// The same with another message; `format` as for MsgList_Append, `message` finished text.
const std::string& Zorad_ResultSetError(ZoradResult* result, const char* format, ...)
    __attribute__((format(printf, 2, 3)));
const std::string& Zorad_ResultSetErrorString(ZoradResult* result, std::string_view message);
const std::string& Zorad_ResultNotImplemented(ZoradResult* result);
const std::string& Zorad_ResultDeviceNotAvailable(ZoradResult* result, const std::string& device);
const std::string& Zorad_ResultNoClientHandle(ZoradResult* result);

// An error adds its messages in front of those of `target`, and makes that an error; values replace
// `target`; success changes nothing.
void Zorad_ResultMerge(ZoradResult* target, const ZoradResult& source);
