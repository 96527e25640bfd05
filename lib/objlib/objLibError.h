// The results of the object library, and their texts. Any thread.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/aiomgr/aioMgr.h"
#include "lib/file/fileIO.h"

// What happened, in the low byte of a result. Stored and passed on as numbers.
enum ObjLibErrorType : uint8_t {
    OBJLIB_ERR_SUCCESS = 0,
    OBJLIB_ERR_AIOMGR = 1,   // sub-code: AIOMgrError
    OBJLIB_ERR_FILEIO = 2,   // sub-code: FileIOResult
    OBJLIB_ERR_ENCFILE = 3,  // sub-code: EncFileResult
    OBJLIB_ERR_SYSTEM = 4,   // sub-code: errno
    OBJLIB_ERR_READ_EOF = 5,
    OBJLIB_ERR_WRITE_EOF = 6,
    OBJLIB_ERR_READ_ONLY = 7,
    OBJLIB_ERR_INVALID_ID = 8,
    OBJLIB_ERR_INVALID = 9,
    OBJLIB_ERR_INVALID_BACKEND = 10,
    OBJLIB_ERR_UNSUPPORTED = 11,
    OBJLIB_ERR_UNSUPPORTED_VERSION = 12,
    OBJLIB_ERR_UNINITIALIZED = 13,
    OBJLIB_ERR_CANCELLED = 14,
    OBJLIB_ERR_ASYNC = 15,
    OBJLIB_ERR_KEMB = 17,
    OBJLIB_ERR_ZELK = 18,
    OBJLIB_ERR_VODA = 19,
    OBJLIB_ERR_ENCOBJ = 20,
    OBJLIB_ERR_TOO_MANY_SNAPSHOTS = 21,
    OBJLIB_ERR_INCOMPATIBLE = 22,
    OBJLIB_ERR_INVALID_POLICY = 23,
    OBJLIB_ERR_MANAGED = 24,
    OBJLIB_ERR_UNKNOWN = 25,
    OBJLIB_ERR_BACKEND = 26,  // what ObjLib_GetErrorType makes of the classes below
    OBJLIB_ERR_INVALID_DEVICE = 27,
    OBJLIB_ERR_NO_PERMISSION = 28,
    OBJLIB_ERR_FIRST_DYNAMIC = 30,  // from here on: handed to back-ends as they register
};

// A class with its sub-code from bit 16 on. These are the fixed results.
enum [[nodiscard]] ObjLibError : uint64_t{
    OBJLIB_SUCCESS = OBJLIB_ERR_SUCCESS,
    OBJLIB_PENDING = OBJLIB_ERR_AIOMGR | AIOMGR_PENDING << 16,  // the completion has run or will
    OBJLIB_CORRUPT = OBJLIB_ERR_AIOMGR | AIOMGR_CORRUPT << 16,
    OBJLIB_READ_EOF = OBJLIB_ERR_READ_EOF,
    OBJLIB_WRITE_EOF = OBJLIB_ERR_WRITE_EOF,
    OBJLIB_READ_ONLY = OBJLIB_ERR_READ_ONLY,
    OBJLIB_INVALID_ID = OBJLIB_ERR_INVALID_ID,
    OBJLIB_INVALID = OBJLIB_ERR_INVALID,
    OBJLIB_INVALID_BACKEND = OBJLIB_ERR_INVALID_BACKEND,
    OBJLIB_UNSUPPORTED = OBJLIB_ERR_UNSUPPORTED,
    OBJLIB_UNINITIALIZED = OBJLIB_ERR_UNINITIALIZED,
    OBJLIB_CANCELLED = OBJLIB_ERR_CANCELLED,
    OBJLIB_ASYNC = OBJLIB_ERR_ASYNC,  // as OBJLIB_PENDING, for requests that move no data
    OBJLIB_ENCOBJ_FAILED = OBJLIB_ERR_ENCOBJ,
    OBJLIB_UNKNOWN = OBJLIB_ERR_UNKNOWN,
};

constexpr ObjLibError ObjLib_MakeError(uint8_t errorClass, uint64_t subCode) {
    return static_cast<ObjLibError>(subCode << 16 | errorClass);
}
constexpr uint8_t ObjLib_ErrorClass(ObjLibError error) { return error & 0xFF; }
constexpr uint64_t ObjLib_SubCode(ObjLibError error) { return error >> 16; }
// True also for OBJLIB_PENDING and OBJLIB_ASYNC.
constexpr bool ObjLib_Failed(ObjLibError error) { return ObjLib_ErrorClass(error) != 0; }

// The class, with those that were handed to back-ends as OBJLIB_ERR_BACKEND.
ObjLibErrorType ObjLib_GetErrorType(ObjLibError error);

// Each turns its layer's success into OBJLIB_SUCCESS.
ObjLibError ObjLib_MakeErrnoError(int error);
// Call it right after the file call: FIO_ERROR stands for errno.
ObjLibError ObjLib_MakeFileIOError(FileIOResult result);
ObjLibError ObjLib_MakeAIOMgrError(AIOMgrError error);

// A back-end's own errors. The class is OBJLIB_ERR_UNKNOWN for a name that isn't registered.
uint8_t ObjLib_GetBEErrorType(std::string_view backendName);
ObjLibError ObjLib_MakeBEError(std::string_view backendName, uint64_t code);
bool ObjLib_IsBEError(ObjLibError error, std::string_view backendName);

// Texts that live as long as the process: a message string (lib/user/msg.h), and its English text.
const char* ObjLib_Err2MsgString(ObjLibError error);
const char* ObjLib_Err2String(ObjLibError error);
