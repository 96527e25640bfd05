// Remote clients: none can connect.
#include "qev/main/remoteDevice.h"

#include "qev/main/remoteDeviceInt.h"
#include "qev/pending/pending.h"

// Drops data to be sent, answers a wait with false at once, and refuses a disconnect without
// looking at the connection.
PENDING void RemoteDevice_SendData(Device*, uint32_t, std::span<const uint8_t>) {}
PENDING bool RemoteDevice_Wait(Device*, int) { return false; }
PENDING DeviceConnectResult RemoteDevice_Disconnect(RemoteDeviceConnection*) {
    return DEVICE_CONNECT_NOT_CONNECTABLE;
}
