// Results of the HTTP client.
#pragma once

// Passed on as numbers, within those of asynchronous disk I/O.
enum [[nodiscard]] HttpError : int{
    HTTP_SUCCESS = 0,
    HTTP_NOT_INITIALIZED = 1,
    HTTP_CONNECT = 2,
    HTTP_FILE_NOT_FOUND = 3,
    HTTP_INVALID = 4,
    HTTP_IO = 5,  // after all attempts
    HTTP_SOCKET = 6,
    HTTP_CORRUPT_DATA = 7,
    HTTP_ERROR_RESPONSE = 8,
    HTTP_TIMED_OUT = 9,
    HTTP_DISCONNECTED = 10,
    HTTP_GENERIC = 11,
};

// Texts that live as long as the process: a message string (lib/user/msg.h), and its English text.
const char* Http_Err2MsgString(HttpError error);
const char* Http_Err2String(HttpError error);
