// Opens the host's end of a serial port, as the machine's settings have it.
//
// "serialN.fileType" tells what "serialN.fileName" names:
//     "file"    a file to which the guest's output is appended
//     "pipe"    a Unix stream socket. The port listens there for one peer at a time, or connects
//               when "serialN.pipe.endPoint" is "client".
//     "network" a TCP port, "HOST:PORT" or "tcp://HOST:PORT", at which a peer is served as at a
//               socket. The port connects there when "serialN.network.endPoint" is "client".
//               Proxies ("serialN.vspc") are refused.
//     "device"  a terminal (the default). With "/dev/tty" the person who started the machine types
//               into the guest, control characters included.
//
//     serialStream.h    bytes to and from whoever is there, for the device; and files
//     serialTerminal.h  terminals and serial lines of the host
//     serialServer.h    listens for peers
//     serialClient.h    connects to a program, and again when that has come back
//     serialSocket.h    what these two share: one peer follows another
#pragma once

#include <cstdint>
#include <memory>

#include "devices/serial/serialStream.h"
#include "lib/config/cfgView.h"

// Management clients know the numbers.
enum SerialBackingType : int32_t {
    SERIAL_BACKING_DEVICE = 0,
    SERIAL_BACKING_FILE = 1,
    SERIAL_BACKING_THINPRINT = 2,  // refused
    SERIAL_BACKING_PIPE = 3,
    SERIAL_BACKING_NETWORK = 4,
};
inline constexpr CfgEnumEntry kSerialBackingTypes[] = {
    {"device", SERIAL_BACKING_DEVICE},       {"file", SERIAL_BACKING_FILE},
    {"thinprint", SERIAL_BACKING_THINPRINT}, {"pipe", SERIAL_BACKING_PIPE},
    {"network", SERIAL_BACKING_NETWORK},     {nullptr, -1}};

enum SerialPipeEndPoint : int32_t {
    SERIAL_PIPE_SERVER = 0,
    SERIAL_PIPE_CLIENT = 1,
    SERIAL_PIPE_NAMED = 2,  // as a server
    SERIAL_PIPE_NULL = 3,
};
inline constexpr CfgEnumEntry kSerialPipeEndPoints[] = {{"server", SERIAL_PIPE_SERVER},
                                                        {"client", SERIAL_PIPE_CLIENT},
                                                        {"named", SERIAL_PIPE_NAMED},
                                                        {"null", SERIAL_PIPE_NULL},
                                                        {nullptr, -1}};

enum SerialNetEndPoint : int32_t {
    SERIAL_NET_CLIENT = 0,
    SERIAL_NET_SERVER = 1,
    SERIAL_NET_NULL = 2,  // as a server
};
inline constexpr CfgEnumEntry kSerialNetEndPoints[] = {{"server", SERIAL_NET_SERVER},
                                                       {"client", SERIAL_NET_CLIENT},
                                                       {"null", SERIAL_NET_NULL},
                                                       {nullptr, -1}};

// Null, with a pending message, when the settings lead nowhere. A connection to an address of the
// network may take 3 seconds, and the host as long as it likes to look its name up.
//
// After a restart the port gets the stream, with its peer, that was kept for the same settings.
std::unique_ptr<SerialStream> SerialBackend_Open(SerialStream::Port port);
// The port goes, and the machine restarts.
void SerialBackend_Keep(std::unique_ptr<SerialStream> stream);
