// Saving and restoring an e1000 adapter.
//
// Items that are missing leave the state of power-on. Restored registers may hold any value, as the
// guest's do: whoever uses one checks it.
#include <bit>
#include <cstddef>

#include "devices/e1000/e1000Int.h"
#include "lib/log/log.h"
#include "qev/main/config/hwversionQEV.h"

namespace {

constexpr int kFunction = 0;  // the index of most items
constexpr uint32_t kDword = sizeof(uint32_t);
constexpr uint32_t kQueue1 = kE1000QueueStride;

struct SavedRegister {
    const char* name;
    uint32_t offset;
};

// clang-format off
constexpr SavedRegister kRegisters[] = {
    {"regCTRL", E1000_CTRL},     {"regSTATUS", E1000_STATUS}, {"regEECD", E1000_EECD},
    {"regEERD", E1000_EERD},     {"regMANC", E1000_MANC},     {"regIMS", E1000_IMS},
    {"regICR", E1000_ICR},       {"regITR", E1000_ITR},       {"regAIT", E1000_AIT},
    {"regTXDMAC", E1000_TXDMAC}, {"regPBA", E1000_PBA},       {"regVET", E1000_VET},
    {"regRCTL", E1000_RCTL},     {"regTCTL", E1000_TCTL},     {"regTIPG", E1000_TIPG},
    {"regTDBAL", E1000_TDBAL},   {"regTDBAH", E1000_TDBAH},   {"regTDLEN", E1000_TDLEN},
    {"regTDH", E1000_TDH},       {"regTDT", E1000_TDT},       {"regTIDV", E1000_TIDV},
    {"regTADV", E1000_TADV},     {"regTSPMT", E1000_TSPMT},   {"regRDBAL", E1000_RDBAL},
    {"regRDBAH", E1000_RDBAH},   {"regRDLEN", E1000_RDLEN},   {"regRDH", E1000_RDH},
    {"regRDT", E1000_RDT},       {"regRDTR", E1000_RDTR},     {"regRADV", E1000_RADV},
    {"regRSRPD", E1000_RSRPD},   {"regRXDCTL", E1000_RXDCTL}, {"regWUC", E1000_WUC},
    {"regWUFC", E1000_WUFC},     {"regWUS", E1000_WUS},       {"regLEDCTL", E1000_LEDCTL},
    {"regIPAV", E1000_IPAV},     {"regWUPL", E1000_WUPL},     {"regCTRLEXT", E1000_CTRL_EXT},
    {"regMDIC", E1000_MDIC},     {"regFCAL", E1000_FCAL},     {"regFCAH", E1000_FCAH},
    {"regFCT", E1000_FCT},       {"regFCTTV", E1000_FCTTV},   {"regTXCW", E1000_TXCW},
    {"regRXCW", E1000_RXCW},     {"regFCRTL", E1000_FCRTL},   {"regFCRTH", E1000_FCRTH},
    {"regTXDCTL", E1000_TXDCTL}, {"regRXCSUM", E1000_RXCSUM},

    {"regCRCERRS", 0x4000}, {"regALGNERRC", 0x4004}, {"regSYMERRS", 0x4008}, {"regRXERRC", 0x400C},
    {"regMPC", 0x4010},     {"regSCC", 0x4014},      {"regECOL", 0x4018},    {"regMCC", 0x401C},
    {"regLATECOL", 0x4020}, {"regCOLC", 0x4028},     {"regDC", 0x4030},      {"regTNCRS", 0x4034},
    {"regSEC", 0x4038},     {"regCEXTERR", 0x403C},  {"regRLEC", 0x4040},    {"regXONRXC", 0x4048},
    {"regXONTXC", 0x404C},  {"regXOFFRXC", 0x4050},  {"regXOFFTXC", 0x4054}, {"regFCRUC", 0x4058},
    {"regPRC64", 0x405C},   {"regPRC127", 0x4060},   {"regPRC255", 0x4064},  {"regPRC511", 0x4068},
    {"regPRC1023", 0x406C}, {"regPRC1522", 0x4070},  {"regGPRC", 0x4074},    {"regBPRC", 0x4078},
    {"regMPRC", 0x407C},    {"regGPTC", 0x4080},     {"regGORCL", 0x4088},   {"regGORCH", 0x408C},
    {"regGOTCL", 0x4090},   {"regGOTCH", 0x4094},    {"regRNBC", 0x40A0},    {"regRUC", 0x40A4},
    {"regRFC", 0x40A8},     {"regROC", 0x40AC},      {"regRJC", 0x40B0},     {"regMGTPRC", 0x40B4},
    {"regMGTPDC", 0x40B8},  {"regMGTPTC", 0x40BC},   {"regTORL", 0x40C0},    {"regTORH", 0x40C4},
    {"regTOTL", 0x40C8},    {"regTOTH", 0x40CC},     {"regTPR", 0x40D0},     {"regTPT", 0x40D4},
    {"regPTC64", 0x40D8},   {"regPTC127", 0x40DC},   {"regPTC255", 0x40E0},  {"regPTC511", 0x40E4},
    {"regPTC1023", 0x40E8}, {"regPTC1522", 0x40EC},  {"regMPTC", 0x40F0},    {"regBPTC", 0x40F4},
    {"regTSCTC", 0x40F8},   {"regTSCTFC", 0x40FC},
};

constexpr SavedRegister k82574Registers[] = {
    {"regFLA", E1000_FLA},       {"regEIAC", E1000_EIAC},       {"regIVAR", E1000_IVAR},
    {"regPBACLR", E1000_PBACLR}, {"regIAM", E1000_IAM},         {"regSWSM", E1000_SWSM},
    {"regRFCTL", E1000_RFCTL},   {"regPBS", E1000_PBS},         {"regPSRCTL", E1000_PSRCTL},
    {"regFLASHT", E1000_FLASHT}, {"regEEWR", E1000_EEWR},       {"regXCNFCTL", E1000_EXTCNF_CTRL},
    {"regMRQC", E1000_MRQC},     {"regTIMINCA", E1000_TIMINCA}, {"regTARC", E1000_TARC},
    {"regGCR", E1000_GCR},       {"regGCR2", E1000_GCR2},

    {"regTDBAL1", E1000_TDBAL + kQueue1}, {"regTDBAH1", E1000_TDBAH + kQueue1},
    {"regTDLEN1", E1000_TDLEN + kQueue1}, {"regTDH1", E1000_TDH + kQueue1},
    {"regTDT1", E1000_TDT + kQueue1},     {"regRDBAL1", E1000_RDBAL + kQueue1},
    {"regRDBAH1", E1000_RDBAH + kQueue1}, {"regRDLEN1", E1000_RDLEN + kQueue1},
    {"regRDH1", E1000_RDH + kQueue1},     {"regRDT1", E1000_RDT + kQueue1},
    {"regTARC1", E1000_TARC + kQueue1},   {"regTXDCTL1", E1000_TXDCTL + kQueue1},

    {"regIAC", 0x4100},      {"regICRXPTC", 0x4104},  {"regICRXATC", 0x4108},
    {"regICTXPTC", 0x410C},  {"regICTXATC", 0x4110},  {"regICTXQEC", 0x4118},
    {"regICTXQMTC", 0x411C}, {"regICRXDMTC", 0x4120}, {"regICRXOC", 0x4124},
};
// clang-format on

struct SavedTable {
    const char* name;
    uint32_t offset;
    uint32_t count;
    uint32_t stride;
};
constexpr SavedTable kTables[] = {
    {"regRAH", E1000_RAH, kE1000ReceiveAddresses, kE1000SlotSize},
    {"regRAL", E1000_RAL, kE1000ReceiveAddresses, kE1000SlotSize},
    {"regIPAT", E1000_IP4AT, 4, kE1000SlotSize},
    {"regIP6AT", E1000_IP6AT, 4, kDword},
    {"regWUPM", E1000_WUPM, 32, kE1000SlotSize},
    {"regFFLT", E1000_FFLT, 4, kE1000SlotSize},
    {"regFFMT", E1000_FFMT, kE1000TableEntries, kE1000SlotSize},
    {"prevFFMT", E1000_FFMT + kDword, kE1000TableEntries, kE1000SlotSize},
    {"regFFVT", E1000_FFVT, kE1000TableEntries, kE1000SlotSize},
    {"prevFFVT", E1000_FFVT + kDword, kE1000TableEntries, kE1000SlotSize},
    {"regMTA", E1000_MTA, kE1000TableEntries, kDword},
    {"regVFTA", E1000_VFTA, kE1000TableEntries, kDword},
};
constexpr SavedTable kThrottleTable = {"regEITR", E1000_EITR, kE1000Vectors, kDword};

// Page and number.
constexpr std::pair<int, int> kPagedPhyRegisters[] = {
    {2, 16}, {2, 18}, {2, 19}, {2, 21}, {3, 16}, {3, 17},
    {3, 18}, {3, 19}, {5, 20}, {5, 21}, {6, 17},
};

void CheckpointTable(CheckpointState* state, E1000Adapter* adapter, const SavedTable& table,
                     E1000TableFormat format) {
    const auto entry = [&](uint32_t i) { return &adapter->Reg(table.offset + i * table.stride); };
    if (format == E1000TableFormat::Items) {
        for (uint32_t i = 0; i < table.count; i++) {
            Checkpoint_Uint32(state, {table.name, kFunction, i}, entry(i));
        }
        return;
    }
    uint32_t block[kE1000TableEntries];
    for (uint32_t i = 0; i < table.count; i++) {
        block[i] = *entry(i);
    }
    Checkpoint_Block(state, {table.name, kFunction}, block, table.count * kDword);
    for (uint32_t i = 0; i < table.count; i++) {
        *entry(i) = block[i];
    }
}

void CheckpointFlash(CheckpointState* state, E1000Adapter* adapter) {
    E1000Flash& flash = adapter->flash;
    const auto configured = static_cast<uint32_t>(flash.data.size());
    uint32_t length = configured;
    Checkpoint_Uint32(state, "flash.length", &length);
    if (!adapter->IsExpress()) {
        Checkpoint_Uint32(state, "flash.state", &flash.state);
    }
    Checkpoint_Bool(state, "flash.writeable", &flash.writeable);
    if (length != configured) {
        Warning("E1000: flash size changed from %u to %u\n", length, configured);
    } else if (length != 0) {
        Checkpoint_Block(state, "flash.data", flash.data.data(), length);
    }
}

void CheckpointRegisters(CheckpointState* state, E1000Adapter* adapter, E1000TableFormat format) {
    const CheckpointItems item(state, kFunction);
    uint32_t functionNumber = kFunction;
    item("functionNumber", &functionNumber);
    item("regIOADDR", &adapter->pci.ioAddress);
    for (const SavedRegister& saved : kRegisters) {
        item(saved.name, &adapter->Reg(saved.offset));
    }
    for (const SavedTable& table : kTables) {
        CheckpointTable(state, adapter, table, format);
    }
    for (size_t i = 0; i < adapter->phy.registers.size(); i++) {
        Checkpoint_Uint16(state, {"regPHY", kFunction, i}, &adapter->phy.registers[i]);
    }
    if (!adapter->IsExpress()) {
        return;
    }
    for (const SavedRegister& saved : k82574Registers) {
        item(saved.name, &adapter->Reg(saved.offset));
    }
    for (const auto& [page, number] : kPagedPhyRegisters) {
        Checkpoint_Uint16(state, {"regPHYe", page, number}, &adapter->phy.paged[page % 2][number]);
    }
    CheckpointTable(state, adapter, kThrottleTable, E1000TableFormat::Items);
    auto* const bytes = reinterpret_cast<uint8_t*>(adapter->registers.data());
    for (uint32_t i = 0; i < kE1000RETASize; i++) {
        Checkpoint_Uint8(state, {"regRETA", kFunction, i}, &bytes[E1000_RETA + i]);
    }
    for (uint32_t i = 0; i < kE1000RSSKeySize; i++) {  // saved from its last byte on
        Checkpoint_Uint8(state, {"regRSSRK", kFunction, i},
                         &bytes[E1000_RSSRK + kE1000RSSKeySize - 1 - i]);
    }
}

void CheckpointHeader(const CheckpointItems& item, PCIConfigHeader* header) {
    item("vendorId", &header->vendorId);
    item("deviceId", &header->deviceId);
    item("commandRegister", &header->command);
    item("statusRegister", &header->status);
    struct ClassFields {
        uint8_t revision, programmingInterface;
        uint16_t classAndSubclass;
    };
    auto fields = std::bit_cast<ClassFields>(header->classRevision);
    item("revisionId", &fields.revision);
    item("classCode1", &fields.programmingInterface);
    item("classCode2", &fields.classAndSubclass);
    header->classRevision = std::bit_cast<uint32_t>(fields);
    item("cacheLineSize", &header->cacheLineSize);
    item("latencyTimer", &header->latencyTimer);
    item("headerType", &header->headerType);
    item("BIST", &header->bist);
    for (size_t i = 0; i < std::size(header->bars); i++) {
        item("BAR" + std::to_string(i), &header->bars[i]);
    }
    item("cardbusCisPointer", &header->cardBusCIS);
    item("subsystemVendorId", &header->subsystemVendorId);
    item("subsystemId", &header->subsystemId);
    item("expansionRomBaseAddress", &header->romBase);
    item("capPtr", &header->capabilities);
    uint8_t reserved1 = 0;
    uint16_t reserved2 = 0;
    uint32_t reserved3 = 0;
    item("reserved1", &reserved1);
    item("reserved2", &reserved2);
    item("reserved3", &reserved3);
    item("interruptLine", &header->interruptLine);
    item("interruptPin", &header->interruptPin);
    item("minGrant", &header->minGrant);
    item("maxLatency", &header->maxLatency);
}

bool CheckpointConfigSpace(CheckpointState* state, E1000Adapter* adapter) {
    constexpr uint32_t kMinIOSize = 8;  // that of the 82545EM before the size was saved
    constexpr uint32_t kMaxIOSize = 256;
    const CheckpointItems item(state, kFunction);
    E1000PCI& pci = adapter->pci;
    CheckpointHeader(item, &pci.header);
    uint32_t ioSize = pci.ioSize;
    if (!item("ioSpaceSize", &ioSize) && Checkpoint_IsRestoring() && !adapter->IsExpress()) {
        ioSize = kMinIOSize;
    }
    if (!std::has_single_bit(ioSize) || ioSize < kMinIOSize || ioSize > kMaxIOSize) {
        return false;
    }
    pci.ioSize = ioSize;
    item("pciPMCSR", &pci.power.controlStatus);
    item("pciPMData", &pci.power.data);
    if (!adapter->IsExpress()) {
        item("pcixCommand", &pci.pcix.command);
        item("pcixStatus", &pci.pcix.status);
    }
    return PCI_MSICapCheckpoint(state, &pci.msi, kFunction) &&
           (!adapter->IsExpress() || (PCI_MSIXCapCheckpoint(state, &pci.msix, kFunction) &&
                                      PCI_PCIeCapCheckpoint(state, &pci.express, kFunction) &&
                                      PCI_DevSerialCapCheckpoint(state, &pci.serial, kFunction)));
}

// After the sources have been programmed.
void CheckpointInterrupts(CheckpointState* state, E1000Adapter* adapter) {
    const CheckpointItems item(state, kFunction);
    for (uint32_t i = 0; i < (adapter->IsExpress() ? kE1000Vectors : 1); i++) {
        IntrSource* const source = &adapter->sources[i];
        uint32_t level = Checkpoint_IsRestoring() ? 0 : source->level;
        uint8_t pending = !Checkpoint_IsRestoring() && IntrSource_IsPending(source);
        Checkpoint_Uint32(state, {"intrLevel", i}, &level);
        Checkpoint_Uint8(state, {"intrPending", i}, &pending);
        if (Checkpoint_IsRestoring()) {
            IntrSource_Restore(source, level, pending != 0);
        }
    }
    if (adapter->IsExpress() && !Checkpoint_IsRestoring()) {  // both follow from other items
        auto mode = static_cast<uint8_t>(adapter->intrMode);
        bool everyWriteBack = adapter->Has(E1000_IVAR, E1000_IVAR_EVERY_WRITE_BACK);
        item("intrMode", &mode);
        item("alwaysIntOnTxWB", &everyWriteBack);
    }
    item("delayedInterruptScheduled", &adapter->delayedIntr.scheduled);
    item("nonDelayedInterruptCount", &adapter->delayedIntr.nonDelayedCount);
    item("delayedInterruptStartTime", &adapter->delayedIntr.startUs);
}

void CheckpointContext(const CheckpointItems& item, const std::string& prefix,
                       E1000TxContext* context) {
    item(prefix + ".ip.start", &context->ipStart);
    item(prefix + ".ip.end", &context->ipEnd);
    item(prefix + ".ip.offset", &context->ipOffset);
    item(prefix + ".tcp.start", &context->tcpStart);
    item(prefix + ".tcp.end", &context->tcpEnd);
    item(prefix + ".tcp.offset", &context->tcpOffset);
}

void CheckpointContexts(const CheckpointItems& item, E1000Adapter* adapter) {
    CheckpointContext(item, "xsum", &adapter->checksumContext);
    CheckpointContext(item, "tso.xsum", &adapter->segmentation.checksums);
    item("tso.mss", &adapter->segmentation.mss);
    item("tso.headerLength", &adapter->segmentation.headerLength);
    item("tso.payloadLength", &adapter->segmentation.payloadLength);
    item("tso.ipv4", &adapter->segmentation.ipv4);
    item("tso.tcp", &adapter->segmentation.tcp);
}

// A clone goes on with an address of its own.
void TakeConfiguredAddress(E1000Adapter* adapter) {
    const MACAddress& address = adapter->mac->configuredAddress;
    E1000EepromSetMac(&adapter->eeprom, address);
    for (uint32_t entry = 0; entry < kE1000ReceiveAddresses; entry++) {
        const uint32_t high = adapter->Reg(E1000_RAH + entry * kE1000SlotSize);
        if ((high & (E1000_RAH_AV | E1000_RAH_AS)) == E1000_RAH_AV &&
            !Eth_IsGroupAddress(E1000GetReceiveAddress(*adapter, entry))) {
            E1000SetReceiveAddress(adapter, entry, address);
            return;
        }
    }
}

}  // namespace

int32_t E1000Checkpoint(CheckpointState* state, void* device) {
    auto* const adapter = static_cast<E1000Adapter*>(static_cast<Device*>(device));
    if (Checkpoint_IsRestoring() && Checkpoint_IsGroupMissing(state)) {
        return CHECKPOINT_DONE;  // the adapter is new to this machine
    }
    const bool blocks =
        Checkpoint_IsRestoring()
            ? Checkpoint_HasItem(state, {"regMTA", kFunction})
            : Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_CHANGED_GROUPS ||
                  HWVersionQEV_ConfigGetBool("e1000.useCheckpointBlock");
    const E1000TableFormat format = blocks ? E1000TableFormat::Blocks : E1000TableFormat::Items;
    uint32_t numFunctions = 1;  // a second one is never restored
    Checkpoint_Uint32(state, "numFunctions", &numFunctions);
    Checkpoint_Bool(state, "wakeOnPcktRcv", &adapter->wakeOnPacket);
    Checkpoint_Bool(state, "AUX_POWER", &adapter->auxPower);
    E1000EepromCheckpoint(state, &adapter->eeprom, format);
    CheckpointFlash(state, adapter);
    CheckpointRegisters(state, adapter, format);
    CheckpointContexts(CheckpointItems(state, kFunction), adapter);
    if (!CheckpointConfigSpace(state, adapter)) {
        return CHECKPOINT_FAILED;
    }
    if (Checkpoint_IsRestoring()) {
        if (Adapter_IsRestoringClone()) {
            TakeConfiguredAddress(adapter);
        }
        E1000ApplyConfigSpace(adapter);
        E1000UpdateRxFilter(adapter);
    }
    CheckpointInterrupts(state, adapter);
    adapter->changed = Checkpoint_IsRestoring();
    return CHECKPOINT_DONE;
}
