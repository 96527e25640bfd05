// Serial and parallel ports as management clients see and change them: the devices "Serial" and
// "Parallel".
//
// Ports are named by their labels, "serial0" or "parallel1"; only those that the configuration
// calls present count. An operation changes the port's settings and writes the machine's file, or
// else answers false with messages and changes nothing. Either way it publishes the fields. Main
// thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "devices/serial/serialBackend.h"
#include "qev/main/device/device.h"

struct MsgList;

// Clients know the numbers of all these.
enum SIOConnectionStatus : int32_t {
    SIO_NO_RESULT = 0,
    SIO_CONNECTED = 1,
    SIO_DISCONNECTED = 2,
    SIO_NOT_CONNECTABLE = 3,
    SIO_BLOCKED_BY_POLICY = 4,
};
enum ParallelBackingType : int32_t { PARALLEL_BACKING_DEVICE = 0, PARALLEL_BACKING_FILE = 1 };
inline constexpr int32_t kSIOConnect = 0;  // every other operation disconnects

enum class SIOPortKind { Serial, Parallel };

// Operations of both kinds.
bool SIOZorad_SetStartConnected(SIOPortKind kind, const std::string& label, bool on,
                                MsgList* messages);
bool SIOZorad_SetAllowGuestControl(SIOPortKind kind, const std::string& label, bool on,
                                   MsgList* messages);
bool SIOZorad_ConnectionControl(SIOPortKind kind, const std::string& label, int32_t operation,
                                MsgList* messages);

// Of serial ports. The first two take effect at once.
bool SIOZorad_SetYieldOnMsrRead(const std::string& label, bool on, MsgList* messages);
bool SIOZorad_SetTryNoRxLoss(const std::string& label, bool on, MsgList* messages);

// A backing changes only while the port isn't connected. A device without a path is autodetected.
struct SerialBackingInfo {
    int32_t type;
    std::optional<std::string> path;
    std::optional<std::string> netProxy;  // only for a network
    int32_t pipeEndPoint = SERIAL_PIPE_NULL;
    int32_t netEndPoint = SERIAL_NET_NULL;
};
bool SIOZorad_SetSerialBackingInfo(const std::string& label, const SerialBackingInfo& backing,
                                   MsgList* messages);
bool SIOZorad_SetParallelBackingInfo(const std::string& label, int32_t type,
                                     const std::optional<std::string>& path, bool bidirectional,
                                     MsgList* messages);

// A port tells how an attempt to connect or disconnect it has ended. Any thread.
void SIOZorad_ReportConnection(SIOPortKind kind, const Device* port, bool connecting,
                               DeviceConnectResult result);

// For the chip's power-on.
void SIOZorad_RegisterDevices();
