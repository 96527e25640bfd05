// The ports and rings of a qevnet adapter (qevnetRegs.h): of one by itself, and of a vlance
// adapter that its driver has turned into one.
//
// The owner's lock guards the state, and is held for every call.
#pragma once

#include <array>
#include <cstdint>

#include "devices/net/adapterParts.h"
#include "devices/net/mac.h"
#include "devices/pci/pciWindow.h"
#include "devices/qevnet/qevnetRegs.h"

struct PortFunction;

struct QevnetState {
    PortFunction* function = nullptr;  // both are the owner's
    MACAdapter* mac = nullptr;

    MACAddress address = {};
    MACAddress aprom = {};
    std::array<uint32_t, 2> multicastHash = {};
    uint32_t interfaceFlags = 0;  // MACInterfaceFlags
    uint32_t status = 0;
    uint32_t lastCommand = 0;
    uint32_t numReceiveBuffers = 0;
    uint32_t numTransmitBuffers = 0;
    uint32_t features = 0;

    uint32_t driverData = 0;
    uint32_t driverDataLength = 0;
    struct Ring {
        uint64_t address;
        uint32_t length;
        uint32_t next;  // below the length, or 0
    } rings[QEVNET_RINGS] = {};

    bool interruptsDisabled = true;
    bool interruptPending = false;
    uint32_t lineLevel = 0;

    struct {
        bool timerRuns = false;
        bool on = false;
        uint32_t descriptors = 0;  // since the timer last ran
        uint32_t rate = 0;
    } cluster;
};

// The ports of an adapter, for offsets from `first` on.
constexpr std::array<PCIPorts::Range, 9> Qevnet_Ports(uint16_t first) {
    std::array<PCIPorts::Range, 9> ports = {{
        {QEVNET_INIT_ADDRESS, "Qevnet init"},
        {QEVNET_INIT_LENGTH, "Qevnet init2"},
        {QEVNET_TRANSMIT, "Qevnet tx"},
        {QEVNET_COMMAND, "Qevnet command"},
        {QEVNET_MAC_ADDRESS, "Qevnet MAC address", sizeof(MACAddress)},
        {QEVNET_LOW_VERSION, "Qevnet low version"},
        {QEVNET_HIGH_VERSION, "Qevnet high version"},
        {QEVNET_STATUS, "Qevnet status"},
        {QEVNET_APROM, "Qevnet APROM", sizeof(MACAddress)},
    }};
    for (PCIPorts::Range& range : ports) {
        range.offset += first;
    }
    return ports;
}

void QevnetInitState(QevnetState* state, PortFunction* function, MACAdapter* mac);
MACCallbacks QevnetGetCallbacks(QevnetState* state, const PortFunction& function);

void QevnetAccessPort(QevnetState* state, uint32_t offset, bool isWrite, uint32_t size,
                      uint32_t* value);
void QevnetDisable(QevnetState* state);  // if it is enabled

// Tells the MAC layer what the state wants of it, and runs the timer while there is a back-end:
// after that has come or gone, or the state has taken the MAC adapter over.
void QevnetBindBackend(void* state);
void QevnetPowerOffState(QevnetState* state);

void QevnetCheckpointSync(QevnetState* state);
[[nodiscard]] bool QevnetCheckpoint(CheckpointState* checkpoint, QevnetState* state);
// What a vlance adapter keeps of it while it is itself.
void QevnetCheckpointMorphable(CheckpointState* checkpoint, QevnetState* state);
