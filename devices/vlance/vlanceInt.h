// The vlance network adapter, an AMD PCnet-PCI II: its record, and what its files ask of each
// other.
//
//     vlance.cc            ports, registers and commands
//     vlanceRings.cc       sending and receiving
//     vlancePci.cc         life cycle, and turning into a qevnet adapter and back
//     vlanceCheckpoint.cc  saving and restoring
//
// The adapter's lock ("vlanceLock", rank 301 plus its number) guards the whole record, and is held
// for every call here.
#pragma once

#include <array>
#include <cstdint>

#include "devices/net/portFunction.h"
#include "devices/qevnet/qevnetHosted.h"
#include "devices/vlance/vlanceRegs.h"

struct VLanceRing {
    uint32_t base = 0;
    uint16_t length = 1;   // in descriptors; never 0
    uint16_t current = 0;  // below the length
};

struct VLanceAdapter : PortFunction {
    using PortFunction::PortFunction;

    uint32_t IOSize() const override;
    void PlacePorts() override;
    void StopDMA() override;
    void ResetByCommand() override;

    bool Has(uint16_t statusBits) const { return (csr[CSR_STATUS] & statusBits) == statusBits; }
    bool IsStopped() const { return Has(CSR0_STOP); }
    // By the guest, to change its filter and go on where it was. The rings rest meanwhile.
    bool IsSuspended() const { return (csr[CSR_EXTINT] & CSR5_SPND) != 0; }
    bool IsQevnet() const { return chip == VLANCE_CHIP_QEVNET; }
    uint32_t DescriptorSize() const { return (csr[CSR_SWSTYLE] & SWSTYLE_SSIZE32) != 0 ? 16 : 8; }

    MACAdapterPtr mac;

    uint8_t ioWidth = 2;
    uint16_t rap = 0;  // below 256
    // By number. What the rings, the chip's id and the PCI header hold is not repeated here.
    std::array<uint16_t, CSR_TEST1 + 1> csr = {};
    std::array<uint16_t, BCR_PCILAT> bcr = {};
    std::array<uint8_t, kLanceAPROMSize> aprom = {};
    uint32_t chipId = 0x02621003;
    VLanceRing rx, tx;
    uint32_t lineLevel = 0;
    bool polls = false;  // the transmit ring, every 10 ms

    // How often in a row waiting frames have found no room, and how often each such count came.
    uint32_t skipCount = 0;
    uint32_t skipRuns = 0;
    std::array<uint32_t, 32> skipHistogram = {};

    bool morphCapable = false;
    uint16_t chip = VLANCE_CHIP_VLANCE;
    QevnetState qevnet;
};

// ---- vlance.cc ---------------------------------------------------------------------------------

void VLanceAccessPort(VLanceAdapter* adapter, uint32_t offset, bool isWrite, uint32_t size,
                      uint32_t* value);
void VLanceHardReset(VLanceAdapter* adapter);  // all registers, as at power-on
void VLanceStop(VLanceAdapter* adapter);
void VLanceRaise(VLanceAdapter* adapter, uint16_t causes);
void VLanceLinkStateChanged(void* adapter);
void VLanceFillAPROM(VLanceAdapter* adapter, const MACAddress& address);

MACAddress VLanceGetAddress(const VLanceAdapter& adapter);
void VLanceSetAddress(VLanceAdapter* adapter, const MACAddress& address);

// Tells the MAC layer all that the registers want of it: after a back-end has come or gone, or the
// registers have taken the MAC adapter over.
void VLanceBindBackend(void* adapter);
void VLanceStopPolling(VLanceAdapter* adapter);

// ---- vlanceRings.cc ----------------------------------------------------------------------------

void VLanceTransmit(void* adapter);
void VLanceRxReady(void* adapter);

// ---- vlancePci.cc and vlanceCheckpoint.cc ------------------------------------------------------

// Those of the adapter's current personality.
MACCallbacks VLanceGetCallbacks(VLanceAdapter* adapter);
int32_t VLanceCheckpoint(CheckpointState* state, void* device);
