#include "lib/zorad/zoradResult.h"

#include <cstdarg>

#include "lib/panic/panic.h"
#include "lib/vmdb/vmdbError.h"

namespace {

const char* Text(const ZoradLabel& label) { return label ? label->c_str() : "<null>"; }

}  // namespace

void Zorad_ErrNotOnThisPlatform(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.notOnThisPlatform)This operation is not supported on this "
                   "platform.");
}

void Zorad_ErrInvalidDeviceLabel(MsgList* messages, const ZoradLabel& label) {
    MsgList_Append(messages, "@&!*@*@(msg.zorad.invalidDeviceLabel)Device label '%s' is invalid.",
                   Text(label));
}

void Zorad_ErrAlreadyExists(MsgList* messages, const ZoradLabel& label) {
    MsgList_Append(messages, "@&!*@*@(msg.zorad.alreadyExists)Device '%s' already exists.",
                   Text(label));
}

void Zorad_ErrInvalidBackingType(MsgList* messages, int32_t type, const ZoradLabel& label) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.invalidBackingType)Backing type of %d is invalid for '%s'.",
                   type, Text(label));
}

void Zorad_ErrInvalidBackingPath(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.invalidBackingPath)The backing path name is invalid.");
}

void Zorad_ErrDoesNotExist(MsgList* messages, const ZoradLabel& label) {
    MsgList_Append(messages, "@&!*@*@(msg.zorad.doesNotExist)Device '%s' does not exist.",
                   Text(label));
}

void Zorad_ErrInvalidPciSlot(MsgList* messages, int32_t slot, const ZoradLabel& label) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.invalidPciSlot)PCI slot number %d is invalid for device "
                   "'%s'.",
                   slot, Text(label));
}

void Zorad_ErrHotAddAlreadyExists(MsgList* messages, const ZoradLabel& label) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.hotAddAlreadyExists)Cannot hot add '%s' because it already "
                   "exists.",
                   Text(label));
}

void Zorad_ErrHotRemoveDoesNotExist(MsgList* messages, const ZoradLabel& label) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.hotRemoveDoesNotExist)Cannot hot remove '%s' because it does "
                   "not exist.",
                   Text(label));
}

void Zorad_ErrMustNotBeInBatch(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.mustNotBeInBatch)This operation must not be performed during "
                   "a hot plug batch operation.");
}

void Zorad_ErrHotAddOnly(MsgList* messages, const ZoradLabel& label) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.hotAddOnly)Parameters for device '%s' may not be modified "
                   "while the virtual machine is powered on.",
                   Text(label));
}

void Zorad_ErrInvalidMaxDevices(MsgList* messages, int32_t count, const ZoradLabel& label) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.invalidMaxDevices)The maximum number of devices %d is "
                   "invalid for `%s`.",
                   count, Text(label));
}

void Zorad_ErrOperationCancelled(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.operationCancelled)The operation was cancelled by the user.");
}

void Zorad_ErrInvalidArgument(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.invalidArgument)The operation failed due to invalid "
                   "arguments.");
}

void Zorad_ErrInvalidVMState(MsgList* messages) {
    MsgList_Append(messages, "@&!*@*@(msg.zorad.invalidVMState)Invalid virtual machine state.");
}

ZoradResult* ZoradResult_Init(ZoradResult* result) {
    *result = {};
    return result;
}

void ZoradResult_Clear(ZoradResult* result) {
    result->messages.messages.clear();
    if (result->status == ZORAD_RESULT_ERROR) {
        result->errorText.reset();
    } else if (result->status == ZORAD_RESULT_VALUES) {
        result->text.reset();
    }
    result->status = ZORAD_RESULT_NONE;
}

const std::string& Zorad_NormalizeError(ZoradResult* result) {
    if (result->status < ZORAD_RESULT_NONE || result->status > ZORAD_RESULT_ERROR) {
        Panic("%s: unknown m_status (%d) in result (%p)!\n", __func__, result->status,
              static_cast<const void*>(result));
    }
    result->text.reset();
    result->errorText = MsgList_ToString(result->messages);
    result->errorCode = VMDB_MESSAGE;
    result->status = ZORAD_RESULT_ERROR;
    return *result->errorText;
}

const std::string& Zorad_ResultSetError(ZoradResult* result, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    MsgList_VAppend(&result->messages, format, arguments);
    va_end(arguments);
    return Zorad_NormalizeError(result);
}

const std::string& Zorad_ResultSetErrorString(ZoradResult* result, std::string_view message) {
    MsgList_AppendStr(&result->messages, message);
    return Zorad_NormalizeError(result);
}

const std::string& Zorad_ResultNotImplemented(ZoradResult* result) {
    return Zorad_ResultSetError(result, "@&!*@*@(msg.zorad.method.send)Command not implemented.");
}

const std::string& Zorad_ResultDeviceNotAvailable(ZoradResult* result, const std::string& device) {
    return Zorad_ResultSetError(
        result, "@&!*@*@(msg.zorad.deviceNotAvailable)Device '%s' is not available.",
        device.c_str());
}

const std::string& Zorad_ResultNoClientHandle(ZoradResult* result) {
    return Zorad_ResultSetError(
        result,
        "@&!*@*@(msg.zorad.method.client.null)The operation requires but did not provide a Zorad "
        "handle.");
}

void Zorad_ResultMerge(ZoradResult* target, const ZoradResult& source) {
    if (source.status == ZORAD_RESULT_VALUES) {
        *target = source;
    } else if (source.status == ZORAD_RESULT_ERROR) {
        MsgList_AppendList(&target->messages, MsgList(source.messages));
        Zorad_NormalizeError(target);
    }
}
