#include "lib/objlib/objLibError.h"

#include <cerrno>
#include <cstring>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/objlib/objLibInt.h"

namespace {

struct FixedMessage {
    ObjLibErrorType type;
    const char* text;
};

constexpr FixedMessage kMessages[] = {
    {OBJLIB_ERR_SUCCESS, "@&!*@*@(msg.objlib.success)Success"},
    {OBJLIB_ERR_READ_EOF, "@&!*@*@(msg.objlib.readeof)Read beyond end of object"},
    {OBJLIB_ERR_WRITE_EOF, "@&!*@*@(msg.objlib.writeeof)Write beyond end of object"},
    {OBJLIB_ERR_READ_ONLY, "@&!*@*@(msg.objlib.readonly)Read only object"},
    {OBJLIB_ERR_INVALID_ID, "@&!*@*@(msg.objlib.invalObjID)Invalid object ID"},
    {OBJLIB_ERR_INVALID, "@&!*@*@(msg.objlib.invalid)One of the parameters supplied is invalid"},
    {OBJLIB_ERR_INVALID_BACKEND, "@&!*@*@(msg.objlib.invalidBE)Invalid object backend"},
    {OBJLIB_ERR_UNSUPPORTED, "@&!*@*@(msg.objlib.unsupp)Operation not supported"},
    {OBJLIB_ERR_UNSUPPORTED_VERSION,
     "@&!*@*@(msg.objlib.unsupportedversion)The version of the object is different than the "
     "version supported by this program"},
    {OBJLIB_ERR_UNINITIALIZED, "@&!*@*@(msg.objlib.uninit)Object library has not been initialized"},
    {OBJLIB_ERR_CANCELLED, "@&!*@*@(msg.objlib.cancelled)Cancelled"},
    {OBJLIB_ERR_TOO_MANY_SNAPSHOTS,
     "@&!*@*@(msg.objlib.toomanySnapshots)The number of snapshots for this object has exceeded "
     "supported limits"},
    {OBJLIB_ERR_INCOMPATIBLE,
     "@&!*@*@(msg.objlib.incompatibleObject)The operation is not supported on this type of object"},
    {OBJLIB_ERR_INVALID_POLICY,
     "@&!*@*@(msg.objlib.invalidPolicy)Invalid policy specified for the given object"},
    {OBJLIB_ERR_MANAGED,
     "@&!*@*@(msg.objlib.managed)Trying to delete an unmanaged object when the object is managed"},
    {OBJLIB_ERR_UNKNOWN, "@&!*@*@(msg.objlib.unknownerr)Unknown object error"},
    {OBJLIB_ERR_INVALID_DEVICE, "@&!*@*@(msg.objlib.invalidDevice)Invalid disk device"},
    {OBJLIB_ERR_NO_PERMISSION, "@&!*@*@(msg.objlib.noPermission)Insufficient permission"},
};

}  // namespace

ObjLibErrorType ObjLib_GetErrorType(ObjLibError error) {
    const uint8_t errorClass = ObjLib_ErrorClass(error);
    if (errorClass >= OBJLIB_ERR_FIRST_DYNAMIC &&
        ObjLibTypeOfErrorClass(errorClass) != OBJTYPE_INVALID) {
        return OBJLIB_ERR_BACKEND;
    }
    return static_cast<ObjLibErrorType>(errorClass);
}

ObjLibError ObjLib_MakeErrnoError(int error) {
    return error == 0 ? OBJLIB_SUCCESS : ObjLib_MakeError(OBJLIB_ERR_SYSTEM, error);
}

ObjLibError ObjLib_MakeFileIOError(FileIOResult result) {
    switch (result) {
        case FIO_SUCCESS:
            return OBJLIB_SUCCESS;
        case FIO_ERROR:
            return ObjLib_MakeErrnoError(errno != 0 ? errno : EIO);
        case FIO_EOF:
            return OBJLIB_READ_EOF;
        default:
            return ObjLib_MakeError(OBJLIB_ERR_FILEIO, result);
    }
}

ObjLibError ObjLib_MakeAIOMgrError(AIOMgrError error) {
    switch (AIOMgr_ErrorKind(error)) {
        case AIOMGR_KIND_SUCCESS:
            return OBJLIB_SUCCESS;
        case AIOMGR_KIND_SYSTEM:
            return ObjLib_MakeErrnoError(static_cast<int>(AIOMgr_SubError(error)));
        case AIOMGR_KIND_FILE:
            return ObjLib_MakeFileIOError(static_cast<FileIOResult>(AIOMgr_SubError(error)));
        case AIOMGR_KIND_END_OF_FILE:
            return OBJLIB_READ_EOF;
        case AIOMGR_KIND_UNSUPPORTED:
            return OBJLIB_UNSUPPORTED;
        default:
            return ObjLib_MakeError(OBJLIB_ERR_AIOMGR, error);
    }
}

uint8_t ObjLib_GetBEErrorType(std::string_view backendName) {
    const ObjLibType type = ObjLib_GetObjTypeFromName(backendName);
    if (type == OBJTYPE_INVALID) {
        Log("OBJLIB-LIB: %s: Invalid backend name '%s'.\n", __func__,
            std::string(backendName).c_str());
        return OBJLIB_ERR_UNKNOWN;
    }
    return ObjLibErrorClassOfType(type);
}

ObjLibError ObjLib_MakeBEError(std::string_view backendName, uint64_t code) {
    return ObjLib_MakeError(ObjLib_GetBEErrorType(backendName), code);
}

bool ObjLib_IsBEError(ObjLibError error, std::string_view backendName) {
    const ObjLibType type = ObjLib_GetObjTypeFromName(backendName);
    return type != OBJTYPE_INVALID && ObjLibErrorClassOfType(type) == ObjLib_ErrorClass(error);
}

const char* ObjLib_Err2MsgString(ObjLibError error) {
    const uint8_t errorClass = ObjLib_ErrorClass(error);
    const uint64_t subCode = ObjLib_SubCode(error);
    switch (errorClass) {
        case OBJLIB_ERR_AIOMGR:
            return AIOMgr_Err2MsgString(static_cast<AIOMgrError>(subCode));
        case OBJLIB_ERR_FILEIO:
            return FileIO_MsgError(static_cast<FileIOResult>(subCode));
        case OBJLIB_ERR_SYSTEM:
            return Err_ErrnoToString(static_cast<int>(subCode));
    }
    for (const FixedMessage& message : kMessages) {
        if (message.type == errorClass) {
            return message.text;
        }
    }
    const auto describe = ObjLib_GetOps(ObjLibTypeOfErrorClass(errorClass)).err2MsgString;
    return describe != nullptr ? describe(subCode)
                               : "@&!*@*@(msg.objlib.unknown)Invalid object library error";
}

const char* ObjLib_Err2String(ObjLibError error) {
    const char* const message = ObjLib_Err2MsgString(error);
    const char* const idEnd = strchr(message, ')');
    return std::string_view(message).starts_with("@&!*@*@(") && idEnd != nullptr ? idEnd + 1
                                                                                 : message;
}
