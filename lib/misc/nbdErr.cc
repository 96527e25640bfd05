#include "lib/misc/nbdErr.h"

#include "lib/user/msgFmt.h"

#include <iterator>

namespace {

constexpr const char* messages[] = {
    "@&!*@*@(msg.nbd.NBD_ERR_SUCCESS)NBD_ERR_SUCCESS",
    "@&!*@*@(msg.nbd.NBD_ERR_GENERIC)NBD_ERR_GENERIC",
    "@&!*@*@(msg.nbd.NBD_ERR_INVALID_INPUT)NBD_ERR_INVALID_INPUT",
    "@&!*@*@(msg.nbd.NBD_ERR_INSUFFICIENT_RESOURCES)NBD_ERR_INSUFFICIENT_RESOURCES",
    "@&!*@*@(msg.nbd.NBD_ERR_SYSTEM_CALL)NBD_ERR_SYSTEM_CALL",
    "@&!*@*@(msg.nbd.NBD_ERR_MALFORMED_NAME)NBD_ERR_MALFORMED_NAME",
    "@&!*@*@(msg.nbd.NBD_ERR_HANDSHAKE)NBD_ERR_HANDSHAKE",
    "@&!*@*@(msg.nbd.NBD_ERR_SOCKET_CREATION)NBD_ERR_SOCKET_CREATION",
    "@&!*@*@(msg.nbd.NBD_ERR_HOSTNAME_LOOKUP)NBD_ERR_HOSTNAME_LOOKUP",
    "@&!*@*@(msg.nbd.NBD_ERR_NETWORK_CONNECT)NBD_ERR_NETWORK_CONNECT",
    "@&!*@*@(msg.nbd.NBD_ERR_SOCKET_IO)NBD_ERR_SOCKET_IO",
    "@&!*@*@(msg.nbd.NBD_ERR_DEVICE_SERVER)NBD_ERR_DEVICE_SERVER",
    "@&!*@*@(msg.nbd.NBD_ERR_LOST_CONNECTION)NBD_ERR_LOST_CONNECTION",
    "@&!*@*@(msg.nbd.NBD_ERR_HASHFILE_VOLUME)NBD_ERR_HASHFILE_VOLUME",
    "@&!*@*@(msg.nbd.NBD_ERR_HASHFILE_CREATION)NBD_ERR_HASHFILE_CREATION",
    "@&!*@*@(msg.nbd.NBD_ERR_HASHFILE_INIT)NBD_ERR_HASHFILE_INIT",
    "@&!*@*@(msg.nbd.NBD_ERR_HASHFILE_IO)NBD_ERR_HASHFILE_IO",
    "@&!*@*@(msg.nbd.NBD_ERR_WRITE_FAILED)NBD_ERR_WRITE_FAILED",
    "@&!*@*@(msg.nbd.NBD_ERR_NOT_IMPLEMENTED)NBD_ERR_NOT_IMPLEMENTED",
    "@&!*@*@(msg.nbd.NBD_ERR_DISKLIB)NBD_ERR_DISKLIB",
    "@&!*@*@(msg.nbd.NBD_ERR_ASYNC)NBD_ERR_ASYNC",
};
static_assert(std::size(messages) == NBD_ERR_ASYNC + 1);

}  // namespace

const char* NBD_Err2MsgString(unsigned code) {
    return code < std::size(messages) ? messages[code]
                                      : "@&!*@*@(msg.nbd.invalid)invalid NBD error code";
}

const char* NBD_Err2String(unsigned code) { return MsgFmt_English(NBD_Err2MsgString(code)); }

NBDError NBD_DDBGet() { return NBD_ERR_NOT_IMPLEMENTED; }

NBDError NBD_DDBSet() { return NBD_ERR_NOT_IMPLEMENTED; }

NBDError NBD_DDBListNames(void*, std::vector<std::string>*) { return NBD_ERR_NOT_IMPLEMENTED; }
