// The virtual IOMMU, as guest memory and interrupts ask it. The IOMMU's module fills the table when
// the machine powers on; without one it stays as it begins.
#pragma once

#include <cstdint>

struct IntrSource;

// `requester` is the id of a PCI function. Called on any thread that a device works on.
struct VIOMMUOps {
    // Where a device's address lies in guest-physical memory. Returns how many bytes from there on
    // follow one another, at most `length`; 0: refused. Null without an IOMMU.
    uint64_t (*translateDMA)(uint64_t address, uint64_t* translated, uint64_t length,
                             uint32_t access, uint32_t requester);
    // Whether part of the range is closed to devices. Null without an IOMMU.
    bool (*isProtected)(uint64_t address, uint64_t length);
    // Whether an MSI with this address goes through interrupt remapping. Never null.
    bool (*isRemappableMSI)(uint64_t address);
    // Remaps it; false when it is blocked. Null without an IOMMU.
    bool (*remapMSI)(IntrSource* source, uint64_t* address, uint32_t* data, bool reportFaults);
    // Whether the function may send an MSI that isn't remapped. Never null.
    bool (*allowsCompatibilityMSI)(uint32_t requester);
    // Around each access of a device to guest memory, so that the IOMMU can wait for it. The value
    // that `beginDMA` leaves in `context` comes back to `endDMA`, perhaps at another address and on
    // another thread. Both may be null.
    void (*beginDMA)(uint64_t* context, uint64_t length, uint32_t access, uint32_t requester);
    void (*endDMA)(uint64_t* context);
    // The function's requester id changes. May be null.
    void (*invalidateContext)(uint32_t requester);
    // When the machine's devices exist, and when it powers off. May be null.
    bool (*powerOnLate)();
    void (*powerOff)();
};
extern VIOMMUOps viommuOps;
