// The PIIX4's ISA bridge, PCI function 00:07.0: it routes the PCI interrupt lines to the 8259s, and
// has the south bridge's legacy ports. It brings the power management (piix4PM.h) along.
//
// A part of the host bridge's device, whose lock guards it. A reset leaves it as it is.
#pragma once

#include <array>
#include <cstdint>

#include "devices/pci/pci.h"

struct PIIX4PostPort;

class PIIX4Bridge {
  public:
    // The ports and functions stay registered: the object lasts as long as the virtual CPUs do.
    PIIX4Bridge(Device* chipset, PCIBus* rootBus);
    ~PIIX4Bridge();
    PIIX4Bridge(const PIIX4Bridge&) = delete;
    PIIX4Bridge& operator=(const PIIX4Bridge&) = delete;

    PCISlot* Slot() const { return slot_; }  // which the chipset's other functions share

    // Both include the power management.
    void Checkpoint(CheckpointState* state);
    bool SaveNeeded() const;

  private:
    struct PostPort {
        PIIX4PostPort* shared;
        uint32_t savedValue;  // at the last checkpoint
    };

    static void AccessConfig(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* bridge);
    static uint32_t AccessPort(void* bridge, uint16_t port, uint32_t count, uint32_t size,
                               uint32_t direction, void* buffer);
    void WriteRoutes(uint32_t value);
    void WritePort(uint16_t port, uint32_t size, uint32_t value);
    uint32_t ReadPort(uint16_t port) const;
    void RegisterPorts(MXUserRecLock* lock);

    PCISlot* const slot_;
    PCIConfigHeader header_;
    uint32_t routes_;  // PIRQRC
    uint8_t apmControl_ = 0;
    uint8_t apmStatus_ = 0;
    uint8_t resetControl_ = 0;
    std::array<PostPort, 3> postPorts_ = {};
    bool changed_ = false;  // since the last checkpoint
};
