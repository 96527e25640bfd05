// Error codes of network block devices, as the disk library carries them.
//
// There is no network block device client in this process: the requests for a disk's database are
// answered with NBD_ERR_NOT_IMPLEMENTED.
#pragma once

#include <string>
#include <vector>

// The numbers are stored inside the disk library's error codes.
enum NBDError : unsigned {
    NBD_ERR_SUCCESS = 0,
    NBD_ERR_GENERIC = 1,
    NBD_ERR_INVALID_INPUT = 2,
    NBD_ERR_INSUFFICIENT_RESOURCES = 3,
    NBD_ERR_SYSTEM_CALL = 4,
    NBD_ERR_MALFORMED_NAME = 5,
    NBD_ERR_HANDSHAKE = 6,
    NBD_ERR_SOCKET_CREATION = 7,
    NBD_ERR_HOSTNAME_LOOKUP = 8,
    NBD_ERR_NETWORK_CONNECT = 9,
    NBD_ERR_SOCKET_IO = 10,
    NBD_ERR_DEVICE_SERVER = 11,
    NBD_ERR_LOST_CONNECTION = 12,
    NBD_ERR_HASHFILE_VOLUME = 13,
    NBD_ERR_HASHFILE_CREATION = 14,
    NBD_ERR_HASHFILE_INIT = 15,
    NBD_ERR_HASHFILE_IO = 16,
    NBD_ERR_WRITE_FAILED = 17,
    NBD_ERR_NOT_IMPLEMENTED = 18,
    NBD_ERR_DISKLIB = 19,
    NBD_ERR_ASYNC = 20,
};

// The message string of a code, for user messages, and its English text. Never null.
const char* NBD_Err2MsgString(unsigned code);
const char* NBD_Err2String(unsigned code);

// The disk database of a remote disk.
NBDError NBD_DDBGet();
NBDError NBD_DDBSet();
NBDError NBD_DDBListNames(void* connection, std::vector<std::string>* names);  // leaves `names`
