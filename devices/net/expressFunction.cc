/*
 * Gives a PCI Express function its chain of capabilities and keeps its interrupt sources in step
 * with them. Configuration accesses are routed by offset to the capability they fall into, and a
 * write to MSI or MSI-X programs the sources anew. The interrupt type in use is derived from the
 * enable bits of those two, never set by itself. On a restore the configuration has to come before
 * the sources, whose programming depends on it.
 */
#include "devices/net/expressFunction.h"

#include <utility>

namespace {

// The offsets must ascend, because ExpressFunction_AccessCap takes each capability to reach up to
// the start of the next.
constexpr uint8_t kPowerOffset = kExpressFunctionFirstCap;
constexpr uint8_t kExpressOffset = 0x48;
constexpr uint8_t kMSIOffset = 0x84;
constexpr uint8_t kMSIXOffset = 0x9C;
constexpr uint8_t kOlderMSIXOffset = 0xA0;  // which a checkpoint may bring
constexpr uint32_t kMSIXSize = 12;

}  // namespace

// Links the capabilities in the order power, Express, MSI, MSI-X. The size of the MSI-X table is
// the number of sources, so these must exist before.
void ExpressFunction_InitCaps(ExpressFunction* pci, uint16_t powerCapabilities, uint32_t msixTable,
                              uint32_t msixPending) {
    PCI_PMCapInit(&pci->power, powerCapabilities);
    pci->power.next = kExpressOffset;
    PCI_PCIeCapInit(&pci->express, PCIePortType::Endpoint);
    pci->express.next = kMSIOffset;
    PCI_MSICapInit(&pci->msi, kPCIMSI64Bit);
    pci->msi.next = kMSIXOffset;
    PCI_MSIXCapInit(&pci->msix, pci->sources.size(), msixTable, msixPending);
}

void ExpressFunction_InitSources(ExpressFunction* pci, uint32_t requester) {
    for (IntrSource& source : pci->sources) {
        // Only the first source gets the function's INTx line; the others can signal by message
        // alone.
        const bool isFirst = &source == &pci->sources[0];
        IntrSource_Init(&source, isFirst ? PCI_GetIntxRoute(pci->function) : kIntrNoLine,
                        requester);
    }
}

void ExpressFunction_Unregister(ExpressFunction* pci) {
    for (AdapterWindow& window : pci->windows) {
        window.Hide();
    }
    for (IntrSource& source : pci->sources) {
        IntrSource_Detach(&source);
    }
    // Leaves the pointer null, after the windows and sources have let go.
    PCI_UnregisterFunctionAndSlot(std::exchange(pci->function, nullptr));
}

bool ExpressFunction_AccessCap(ExpressFunction* pci, Device* owner, uint32_t offset,
                               PCIConfigFlags flags, uint32_t* value) {
    const auto index = [offset](uint32_t first) { return (offset - first) / sizeof(uint32_t); };
    // A restored chain may have MSI-X at the older place, and the MSI capability's link tells
    // which holds. Offset 0x9C is then still MSI's, at index (0x9C - 0x84) / 4 = 6, instead of
    // index 0 of MSI-X.
    const uint32_t msixOffset = pci->msi.next == kOlderMSIXOffset ? kOlderMSIXOffset : kMSIXOffset;
    IntrSource* const sources = pci->sources.data();
    // False tells the caller that the offset belongs to none of the four. With MSI-X at 0x9C they
    // end before 0xA8.
    if (offset < kPowerOffset || offset >= msixOffset + kMSIXSize) {
        return false;
    }
    if (offset < kExpressOffset) {
        PCI_PMCapConfigAccess(&pci->power, index(kPowerOffset), flags, value);
    } else if (offset < kMSIOffset) {
        PCI_PCIeCapConfigAccess(&pci->express, owner, index(kExpressOffset), flags, value,
                                PCIePortType::Endpoint, nullptr);
    } else if (offset < msixOffset) {
        PCI_MSICapConfigAccess(&pci->msi, sources, pci->header.command, index(kMSIOffset), flags,
                               value);
    } else {
        PCI_MSIXCapConfigAccess(&pci->msix, sources, pci->header.command, index(msixOffset), flags,
                                value);
    }
    // Such a write may have switched the type or changed where messages go.
    if (offset >= kMSIOffset && PCI_IsWrite(flags)) {
        ExpressFunction_ProgramSources(pci);
    }
    return true;
}

void ExpressFunction_ProgramSources(ExpressFunction* pci) {
    // MSI-X wins when both are enabled, and INTx is what remains when neither is.
    const ExpressIntrType type = pci->msix.IsEnabled()  ? ExpressIntrType::MSIX
                                 : pci->msi.IsEnabled() ? ExpressIntrType::MSI
                                                        : ExpressIntrType::INTx;
    // Levels raised under the old type are dropped before the new one is applied, so that no line
    // stays asserted after a switch to messages.
    if (std::exchange(pci->intrType, type) != type) {
        for (IntrSource& source : pci->sources) {
            IntrSource_Set(&source, 0);
        }
    }
    if (type == ExpressIntrType::MSIX) {
        PCI_MSIXApply(&pci->msix, pci->sources.data(), pci->header.command);
    } else {
        // Also runs for INTx, with MSI disabled.
        PCI_MSICapApply(&pci->msi, pci->sources.data(), pci->header.command);
    }
}

// Stops at the first part that fails. An MSI-X capability left without pending bits counts as a
// failure too.
bool ExpressFunction_CheckpointConfig(CheckpointState* state, ExpressFunction* pci) {
    return PCI_CheckpointConfigHeader(state, &pci->header) &&
           PCI_PMCapCheckpoint(state, &pci->power) && PCI_PCIeCapCheckpoint(state, &pci->express) &&
           PCI_MSICapCheckpoint(state, &pci->msi) && PCI_MSIXCapCheckpoint(state, &pci->msix) &&
           !pci->msix.pending.empty();
}

void ExpressFunction_CheckpointSources(CheckpointState* state, ExpressFunction* pci) {
    const bool restoring = Adapter_IsRestoring();
    if (restoring) {
        // Must precede the loop: a change of type in there sets all levels to 0, which would undo
        // restored ones.
        ExpressFunction_ProgramSources(pci);
    }
    for (int vector = 0; IntrSource & source : pci->sources) {
        // The position of a source identifies its items, so the order of the sources has to stay
        // the same between saving and restoring.
        const AdapterItems item(state, vector++);
        uint32_t level = restoring ? 0 : source.level;
        uint8_t pending = !restoring && IntrSource_IsPending(&source);
        item("intrLevel", &level);
        item("intrPending", &pending);
        if (restoring) {
            IntrSource_Restore(&source, level, pending != 0);
        }
    }
}
