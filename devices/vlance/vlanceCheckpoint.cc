// Saving and restoring a vlance adapter.
#include <algorithm>
#include <cstring>

#include "devices/vlance/vlanceInt.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"

namespace {

struct SavedRegister {
    const char* name;
    uint8_t number;
    bool wide = false;  // saved with 32 bits
};
constexpr SavedRegister kCSRs[] = {
    {"status", CSR_STATUS},     {"mask", CSR_MASKS},      {"misc", CSR_FEATURES},
    {"EXTINT", CSR_EXTINT},     {"mode", CSR_MODE},       {"SSTYLE", CSR_SWSTYLE, true},
    {"DMABAT", CSR_DMABAT},     {"DMATCFW", CSR_DMATCFW}, {"missedFrameCount", CSR_MISSED},
    {"TEST1", CSR_TEST1, true},
};
constexpr SavedRegister kBCRs[] = {
    {"MC", BCR_MC},
    {"BSBC", BCR_BSBC},
    {"IOBASEL", BCR_IOBASEL},
    {"IOBASEU", BCR_IOBASEU},
    {"INTCON", BCR_INTCON},
    {"LNKST", BCR_LNKST, true},
    {"LED1", BCR_LNKST + 1, true},
    {"LED2", BCR_LNKST + 2, true},
    {"LED3", BCR_LNKST + 3, true},
    {"FDC", BCR_FDC, true},
    {"EEPROMCtrl", BCR_EEPROM, true},
};

void CheckpointRegisters(CheckpointState* state, std::span<const SavedRegister> saved,
                         std::span<uint16_t> registers) {
    for (const SavedRegister& row : saved) {
        (row.wide ? Checkpoint_Uint16As32 : Checkpoint_Uint16)(state, row.name,
                                                               &registers[row.number]);
    }
}

// Values that take several registers.
void CheckpointLongValues(const CheckpointItems& item, VLanceAdapter* adapter) {
    uint32_t initBlock;
    uint32_t filter[2];
    MACAddress address = VLanceGetAddress(*adapter);
    memcpy(&initBlock, &adapter->csr[CSR_IADR], sizeof initBlock);
    memcpy(filter, &adapter->csr[CSR_LADRF], sizeof filter);
    item("IADR", &initBlock);
    item.Each("LADRF", filter);
    item.Each("PADR", address);
    item("chipID", &adapter->chipId);
    memcpy(&adapter->csr[CSR_IADR], &initBlock, sizeof initBlock);
    memcpy(&adapter->csr[CSR_LADRF], filter, sizeof filter);
    const bool hasAPROM = item.Each("APROM", adapter->aprom);
    if (!hasAPROM) {
        Log("VLANCE: Restoring from checkpoint with no APROM\n");
    }
    if (Adapter_IsRestoringClone()) {
        address = adapter->mac->configuredAddress;
        VLanceFillAPROM(adapter, address);
    }
    VLanceSetAddress(adapter, address);
}

struct RingItems {
    const char *base, *length, *current, *next;
};

// Places are saved as addresses. False when a restored one is no descriptor of the ring.
bool CheckpointRing(const CheckpointItems& item, const RingItems& names, uint32_t descriptorSize,
                    VLanceRing* ring) {
    uint32_t base = ring->base;
    uint16_t length = ring->length;
    uint32_t current = base + ring->current * descriptorSize;
    uint32_t next = base + (ring->current + 1) % length * descriptorSize;
    item(names.base, &base);
    item(names.length, &length);
    item(names.current, &current);
    item(names.next, &next);
    const uint32_t offset = current - base;
    if (offset % descriptorSize != 0 || offset / descriptorSize >= length) {
        return false;
    }
    *ring = {base, length, static_cast<uint16_t>(offset / descriptorSize)};
    return true;
}

void CheckpointSkips(const CheckpointItems& item, VLanceAdapter* adapter) {
    const std::span histogram(adapter->skipHistogram);
    uint32_t size = Checkpoint_IsRestoring() ? 0 : histogram.size();
    item("RCVSKIPCOUNT", &adapter->skipCount);
    item("RCVSKIPLOGCOUNT", &adapter->skipRuns);
    item("RCVSKIPHISTSIZE", &size);
    item.Each("RCVSKIPHIST", histogram.first(std::min<size_t>(size, histogram.size())));
}

bool VLancePCICheckpoint(CheckpointState* state, VLanceAdapter* adapter) {
    const CheckpointItems item(state);
    PCIConfigHeader& header = adapter->header;
    item("pciCmd", &header.command);
    item("pciLatencyTimer", &header.latencyTimer);
    item("pciBase10", &header.bars[0]);
    item("pciBase14", &header.bars[1]);
    item("pciIntrLine", &header.interruptLine);
    item("pciMinGrant", &header.minGrant);
    item("pciMaxLat", &header.maxLatency);
    adapter->PlacePorts();
    return PortFunction_CheckpointROM(state, adapter);
}

// False for a restored value that the adapter can't have.
bool CheckpointPorts(const CheckpointItems& item, VLanceAdapter* adapter) {
    uint16_t chip = adapter->chip;
    uint8_t width = adapter->ioWidth;
    if (adapter->morphCapable || Checkpoint_IsRestoring()) {
        adapter->morphCapable = item("CHIP", &chip);
        if (!adapter->morphCapable) {
            Log("VLANCE: No saved chip ID, disable NIC morphing capability.\n");
        }
    }
    if (!item("ioSize", &width)) {
        Log("VLANCE: Assuming restore from pre-32bit checkpoint\n");
    }
    item("RAP", &adapter->rap);
    adapter->rap &= UINT8_MAX;
    if ((chip != VLANCE_CHIP_VLANCE && chip != VLANCE_CHIP_QEVNET) ||
        (width != sizeof(uint16_t) && width != sizeof(uint32_t))) {
        return false;
    }
    adapter->chip = chip;
    adapter->ioWidth = width;
    MAC_SetCallbacks(adapter->mac.get(), VLanceGetCallbacks(adapter));
    return true;
}

bool CheckpointAdapter(CheckpointState* state, VLanceAdapter* adapter) {
    const CheckpointItems item(state);
    CheckpointRegisters(state, kCSRs, adapter->csr);
    CheckpointRegisters(state, kBCRs, adapter->bcr);
    CheckpointLongValues(item, adapter);
    CheckpointSkips(item, adapter);
    Intr_CheckpointLine(state, adapter->line, "levelState", &adapter->lineLevel);
    const uint32_t size = adapter->DescriptorSize();
    if (!CheckpointRing(item, {"BADR", "RCVRL", "CRDA", "NRDA"}, size, &adapter->rx) ||
        !CheckpointRing(item, {"BADX", "XMTRL", "CXDA", "NXDA"}, size, &adapter->tx) ||
        !CheckpointPorts(item, adapter) || !VLancePCICheckpoint(state, adapter)) {
        return false;
    }
    if (adapter->IsQevnet()) {
        return QevnetCheckpoint(state, &adapter->qevnet);
    }
    if (adapter->morphCapable) {
        QevnetCheckpointMorphable(state, &adapter->qevnet);
    }
    if (Checkpoint_IsRestoring()) {
        VLanceBindBackend(adapter);
    }
    return true;
}

}  // namespace

int32_t VLanceCheckpoint(CheckpointState* state, void* device) {
    auto* const adapter = static_cast<VLanceAdapter*>(static_cast<Device*>(device));
    if (!Checkpoint_IsGroupMissing(state) && !CheckpointAdapter(state, adapter)) {
        Msg_AppendFormatted("@&!*@*@(msg.vnet.failedVlanceRestore)Failed to restore Ethernet.\n");
        return CHECKPOINT_FAILED;
    }
    return CHECKPOINT_DONE;
}
