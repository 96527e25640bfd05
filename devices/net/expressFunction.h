// The PCI Express function that the paravirtual adapters have: behind its header lie the
// capabilities for power management, PCI Express, MSI and MSI-X. Guarded by the adapter's lock.
#pragma once

#include <cstdint>
#include <span>

#include "devices/net/adapterParts.h"
#include "devices/pci/pci.h"
#include "devices/pci/pciMsix.h"
#include "vmcore/intr/intrSource.h"
#include "vmcore/memory/physMem.h"

inline constexpr uint8_t kExpressFunctionFirstCap = 0x40;  // for the header

enum class ExpressIntrType : uint8_t { INTx = 1, MSI, MSIX };

struct ExpressFunction {
    explicit ExpressFunction(std::span<IntrSource> intrSources) : sources(intrSources) {}

    const std::span<IntrSource> sources;  // by vector; borrowed
    PCIFunction* function = nullptr;
    PCIConfigHeader header = {};
    PCIPMCapability power = {};
    PCIeCapability express = {};
    PCIMSICapability msi = {};
    PCIMSIXCapability msix;
    ExpressIntrType intrType = ExpressIntrType::INTx;
    uint32_t region = kPhysMemNoRegion;
    AdapterWindow windows[3];  // of the region, by BAR
};

// `msixTable` and `msixPending` hold an offset and the number of its BAR.
void ExpressFunction_InitCaps(ExpressFunction* pci, uint16_t powerCapabilities, uint32_t msixTable,
                              uint32_t msixPending);
// Once the function is registered.
void ExpressFunction_InitSources(ExpressFunction* pci, uint32_t requester);
void ExpressFunction_Unregister(ExpressFunction* pci);

// Accesses the configuration space behind the header. False when no capability is there.
[[nodiscard]] bool ExpressFunction_AccessCap(ExpressFunction* pci, Device* owner, uint32_t offset,
                                             PCIConfigFlags flags, uint32_t* value);
// After a change of the command register, or a restore.
void ExpressFunction_ProgramSources(ExpressFunction* pci);

// The header and the capabilities; then, when a restored function is placed, the interrupts.
[[nodiscard]] bool ExpressFunction_CheckpointConfig(CheckpointState* state, ExpressFunction* pci);
void ExpressFunction_CheckpointSources(CheckpointState* state, ExpressFunction* pci);
