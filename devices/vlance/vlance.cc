// The registers of a vlance adapter: interrupts and mode, commands, the CSRs, the BCRs, the ports.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <numeric>
#include <utility>

#include "devices/vlance/vlanceInt.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr uint16_t kNoRegister = UINT16_MAX;
constexpr uint32_t kMaxRingLengthCode = 9;
constexpr uint16_t kLinuxStyle = 2;

uint32_t complaints = 0;  // a guest can repeat each of them without end

// ---- Interrupts and mode -----------------------------------------------------------------------

void VLanceUpdateIntr(VLanceAdapter* adapter) {
    uint16_t& status = adapter->csr[CSR_STATUS];
    const uint16_t features = adapter->csr[CSR_FEATURES];
    const bool interrupts = (status & CSR0_MASKABLE & ~adapter->csr[CSR_MASKS]) != 0 ||
                            (features & CSR4_CAUSES & ~(features << 1)) != 0;
    status = (status & ~(CSR0_INTR | CSR0_ERR)) | interrupts * CSR0_INTR |
             ((status & CSR0_ERRORS) != 0) * CSR0_ERR;
    Intr_SetLevel(adapter->line, &adapter->lineLevel, adapter->Has(CSR0_INTR | CSR0_IENA));
}

void UpdatePolling(VLanceAdapter* adapter) {
    const bool wanted = adapter->Has(CSR0_TXON) && (adapter->csr[CSR_FEATURES] & CSR4_TXDPOLL) == 0;
    if (wanted != adapter->polls) {
        adapter->polls = MAC_SetPeriodicPoll(adapter->mac.get(), wanted) && wanted;
    }
}

// Only a stop turns the receiver and the transmitter off.
void VLanceApplyMode(VLanceAdapter* adapter) {
    const auto mode = [adapter](uint16_t bit) { return (adapter->csr[CSR_MODE] & bit) != 0; };
    if (adapter->Has(CSR0_STRT)) {
        adapter->csr[CSR_STATUS] |= !mode(MODE_DRX) * CSR0_RXON | !mode(MODE_DTX) * CSR0_TXON;
    }
    const uint32_t flags = MAC_IF_UP | mode(MODE_PROM) * MAC_IF_PROMISCUOUS |
                           !mode(MODE_DRCVBC) * (MAC_IF_BROADCAST | MAC_IF_MULTICAST);
    MAC_SetIFFlags(adapter->mac.get(), adapter->Has(CSR0_RXON) ? flags : 0);
    UpdatePolling(adapter);
}

void PublishAddress(VLanceAdapter* adapter) {
    MAC_SetAddress(adapter->mac.get(), VLanceGetAddress(*adapter));
}

void PublishFilter(VLanceAdapter* adapter) {
    uint64_t hash;
    memcpy(&hash, &adapter->csr[CSR_LADRF], sizeof hash);
    MAC_SetMulticastFilter(adapter->mac.get(), {.hash = hash});
}

void RestartRings(VLanceAdapter* adapter) { adapter->rx.current = adapter->tx.current = 0; }

// ---- Commands ----------------------------------------------------------------------------------

template <typename Block>
bool LoadInitBlock(VLanceAdapter* adapter, const char* name, Block* block) {
    const uint32_t address = uint32_t{adapter->csr[CSR_IADR + 1]} << 16 | adapter->csr[CSR_IADR];
    if (!PhysMem_IsValidRange(address, sizeof *block)) {
        WarningThrottled(&complaints, "VLANCE: bad address adapter->IADR+sizeof %s = 0x%08x+%zx\n",
                         name, address, sizeof *block);
        return false;
    }
    PhysMem_Read(address, block, sizeof *block, 0, adapter->requester);
    adapter->csr[CSR_MODE] = block->mode;
    std::ranges::copy(block->address, &adapter->csr[CSR_PADR]);
    std::ranges::copy(block->filter, &adapter->csr[CSR_LADRF]);
    return true;
}

VLanceRing RingOf(uint32_t base, uint32_t lengthCode) {
    return {base, static_cast<uint16_t>(1 << std::min(lengthCode, kMaxRingLengthCode))};
}

void Initialize(VLanceAdapter* adapter) {
    if ((adapter->csr[CSR_SWSTYLE] & SWSTYLE_SSIZE32) != 0) {
        LanceInitBlock32 block;
        if (!LoadInitBlock(adapter, "ib32", &block)) {
            return;
        }
        adapter->rx = RingOf(block.rxRing, block.rxLength >> 4);
        adapter->tx = RingOf(block.txRing, block.txLength >> 4);
    } else {
        LanceInitBlock16 block;
        if (!LoadInitBlock(adapter, "ib16", &block)) {
            return;
        }
        adapter->rx = RingOf(block.rxRing & kLance24BitAddress, block.rxRing >> 29);
        adapter->tx = RingOf(block.txRing & kLance24BitAddress, block.txRing >> 29);
    }
    adapter->csr[CSR_STATUS] = (adapter->csr[CSR_STATUS] & ~CSR0_STOP) | CSR0_INIT | CSR0_IDON;
    VLanceBindBackend(adapter);
}

// INIT and STRT stay set until a stop, and do nothing when a driver writes them back.
void WriteStatus(VLanceAdapter* adapter, uint16_t value) {
    if ((value & CSR0_STOP) != 0) {
        VLanceStop(adapter);
        return;
    }
    uint16_t& status = adapter->csr[CSR_STATUS];
    status = (status & ~(value & CSR0_CAUSES) & ~CSR0_IENA) | (value & CSR0_IENA);
    if ((value & ~status & CSR0_INIT) != 0) {
        Initialize(adapter);
    }
    if ((value & ~status & CSR0_STRT) != 0) {
        status = (status & ~CSR0_STOP) | CSR0_STRT;
        VLanceApplyMode(adapter);
    }
    if ((value & CSR0_TDMD) != 0) {
        VLanceTransmit(adapter);
    }
    VLanceUpdateIntr(adapter);
}

void SoftReset(VLanceAdapter* adapter) {
    constexpr uint16_t kLights[kLanceLights] = {0x00C0, 0x0084, 0x0088, 0x0090};
    adapter->rap = 0;
    adapter->csr[CSR_STATUS] = CSR0_STOP;
    adapter->csr[CSR_MASKS] = adapter->csr[CSR_MODE] = adapter->csr[CSR_TEST1] = 0;
    adapter->csr[CSR_EXTINT] = 0;
    adapter->csr[CSR_FEATURES] = CSR4_CAUSES >> 1;
    adapter->csr[CSR_DMATCFW] = 0x1410;
    std::ranges::copy(kLights, &adapter->bcr[BCR_LNKST]);
    adapter->bcr[BCR_FDC] = FDC_FDEN;
    VLanceApplyMode(adapter);
    VLanceUpdateIntr(adapter);
}

// ---- Control and status registers --------------------------------------------------------------

// Style 1, of another chip, counts as reserved too.
void SetStyle(VLanceAdapter* adapter, uint16_t value) {
    uint16_t style = value & SWSTYLE_STYLE;
    if (style == 1 || style > 3) {
        WarningThrottled(&complaints, "VLANCE: Reserved value written to sstyle register %d\n",
                         style);
        style = 0;
    }
    const uint16_t bits = SWSTYLE_CSRPCNET | (style != 0) * SWSTYLE_SSIZE32 | style;
    if (std::exchange(adapter->csr[CSR_SWSTYLE], bits) != bits) {
        RestartRings(adapter);
    }
}

enum RunningRule : uint8_t {
    LOG_READ = 0x1,
    LOG_WRITE = 0x2,
    IGNORE_WRITE = 0x4,
};
// The registers that the manual allows only while the chip is stopped or suspended.
constexpr struct GuardedCSR {
    uint8_t number;
    const char* name;
    uint8_t rules;
} kGuardedCSRs[] = {
    {CSR_IADR, "LOWER_IADR", LOG_WRITE},
    {CSR_IADR + 1, "UPPER_IADR", LOG_READ | LOG_WRITE},
    {CSR_LADRF, "LADRF0", LOG_READ | LOG_WRITE},
    {CSR_LADRF + 1, "LADRF1", LOG_READ | LOG_WRITE},
    {CSR_LADRF + 2, "LADRF2", LOG_READ | LOG_WRITE},
    {CSR_LADRF + 3, "LADRF3", LOG_READ | LOG_WRITE},
    {CSR_PADR, "PADR0", LOG_READ | IGNORE_WRITE},
    {CSR_PADR + 1, "PADR1", LOG_READ | IGNORE_WRITE},
    {CSR_PADR + 2, "PADR2", LOG_READ | IGNORE_WRITE},
    {CSR_MODE, "MODE", LOG_READ | LOG_WRITE},
    {CSR_BADR, "BADR0", LOG_READ | IGNORE_WRITE},
    {CSR_BADR + 1, "BADR1", LOG_READ | IGNORE_WRITE},
    {CSR_BADX, "BADX0", LOG_READ | IGNORE_WRITE},
    {CSR_BADX + 1, "BADX1", LOG_READ | IGNORE_WRITE},
    {CSR_SWSTYLE, "SSTYLE", LOG_READ | IGNORE_WRITE},
    {CSR_DMABAT, "DMABAT", LOG_READ | IGNORE_WRITE},
    {CSR_TEST1, "TEST1", IGNORE_WRITE},
};

// Logs the first such access to each register. False when it is to be ignored.
bool PassesWhileRunning(const VLanceAdapter& adapter, uint32_t number, bool isWrite,
                        uint16_t value) {
    static std::atomic<bool> logged[std::size(kGuardedCSRs)][2];
    const auto* const row = std::ranges::find(kGuardedCSRs, number, &GuardedCSR::number);
    if (adapter.IsStopped() || adapter.IsSuspended() || row == std::end(kGuardedCSRs)) {
        return true;
    }
    const bool ignored = isWrite && (row->rules & IGNORE_WRITE) != 0;
    if (!logged[row - kGuardedCSRs][isWrite].exchange(true)) {
        if (isWrite) {
            Log("VLANCE: OUT on LANCE_%s while not stopped: 0x%x, word: 0x%x%s\n", row->name,
                adapter.csr[CSR_STATUS], value, ignored ? ". Write ignored." : "");
        } else if ((row->rules & LOG_READ) != 0) {
            Log("VLANCE: IN on LANCE_%s while not stopped: 0x%x\n", row->name,
                adapter.csr[CSR_STATUS]);
        }
    }
    return !ignored;
}

uint32_t ReadCSR(const VLanceAdapter& adapter, uint32_t number) {
    PassesWhileRunning(adapter, number, false, 0);
    switch (number) {
        case CSR_EXTINT:
            ADAPTER_ONCE(Log("VLANCE: Returning 0x%x for LANCE_EXTINT IN\n", adapter.csr[number]));
            [[fallthrough]];
        case CSR_STATUS ... CSR_FEATURES:
        case CSR_LADRF ... CSR_MODE:
        case CSR_SWSTYLE:
        case CSR_DMATCFW:
        case CSR_DMABAT:
        case CSR_MISSED:
        case CSR_TEST1:
            return adapter.csr[number];
        case CSR_BADR ... CSR_BADR + 1:
            return static_cast<uint16_t>(adapter.rx.base >> 16 * (number - CSR_BADR));
        case CSR_BADX ... CSR_BADX + 1:
            return static_cast<uint16_t>(adapter.tx.base >> 16 * (number - CSR_BADX));
        case CSR_RCVRL: {
            const uint16_t value = adapter.IsStopped() ? -adapter.rx.length : kNoRegister;
            ADAPTER_ONCE(Log("VLANCE: IN on RCVRL Register: 0x%hx\n", value));
            return value;
        }
        case CSR_XMTRL:
            return adapter.IsStopped() ? adapter.tx.length : kNoRegister;
        case CSR_CHIPID:
            return adapter.chipId;
        case CSR_CHIPID + 1:
            return adapter.chipId >> 16;
        case CSR_PROBE:
            ADAPTER_ONCE(Log("VLANCE: RDP IN to unknown Register: %d\n", number));
            return kNoRegister;
        default:
            WarningThrottled(&complaints, "VLANCE: RDP IN to unknown Register: %d\n", number);
            return kNoRegister;
    }
}

void SetRingBase(VLanceRing* ring, uint32_t half, uint16_t value, uint32_t addressBits) {
    const uint32_t shift = 16 * half;
    ring->base = ((ring->base & ~(0xFFFFu << shift)) | uint32_t{value} << shift) & addressBits;
    ring->current = 0;
}

void SetRingLength(const VLanceAdapter& adapter, VLanceRing* ring, uint16_t length) {
    if (adapter.IsStopped() && length != 0) {
        *ring = {ring->base, length};
    }
}

void WriteCSR(VLanceAdapter* adapter, uint32_t number, uint16_t value) {
    if (!PassesWhileRunning(*adapter, number, true, value)) {
        return;
    }
    auto& csr = adapter->csr;
    switch (number) {
        case CSR_STATUS:
            WriteStatus(adapter, value);
            break;
        case CSR_IADR:
            csr[number] = value & ~(alignof(LanceInitBlock32) - 1);
            break;
        case CSR_IADR + 1:
        case CSR_DMATCFW:
        case CSR_DMABAT:
        case CSR_TEST1:
            csr[number] = value;
            break;
        case CSR_MASKS:
            if ((value & ~CSR3_BITS) != 0) {
                ADAPTER_ONCE(
                    Log("VLANCE: OUT on LANCE_MASK trying to set unsupported bits: 0x%x\n", value));
            }
            csr[number] = value & CSR3_BITS;
            VLanceUpdateIntr(adapter);
            break;
        case CSR_FEATURES:
            csr[number] =
                (csr[number] & ~CSR4_CONTROLS & ~(value & CSR4_CAUSES)) | (value & CSR4_CONTROLS);
            VLanceUpdateIntr(adapter);
            UpdatePolling(adapter);
            break;
        case CSR_EXTINT:
            if ((value & ~CSR5_SPND) != 0) {
                ADAPTER_ONCE(Log("VLANCE: Ignoring LANCE_EXTINT OUT of 0x%x\n", value));
            }
            csr[number] = adapter->IsStopped() ? 0 : value & CSR5_SPND;
            break;
        case CSR_LADRF ... CSR_PADR - 1:
            csr[number] = value;
            PublishFilter(adapter);
            break;
        case CSR_PADR ... CSR_MODE - 1:
            csr[number] = value;
            PublishAddress(adapter);
            break;
        case CSR_MODE:
            csr[number] = value;
            if (!adapter->IsSuspended()) {
                RestartRings(adapter);
            }
            VLanceApplyMode(adapter);
            break;
        case CSR_CXBAL:  // an old driver means the BCR of this number
            WarningThrottled(&complaints,
                             "VLANCE: Wild write to CSR20. Assuming broken linux pcnet32 driver\n");
            if (value == kLinuxStyle) {
                WriteCSR(adapter, CSR_SWSTYLE, value);
            } else {
                ADAPTER_ONCE(
                    Log("VLANCE: OUT on LANCE_CXBAL while not stopped: 0x%x, word: 0x%x. "
                        "Write ignored.\n",
                        csr[CSR_STATUS], value));
            }
            break;
        case CSR_BADR ... CSR_BADR + 1:
            SetRingBase(&adapter->rx, number - CSR_BADR, value,
                        adapter->DescriptorSize() == 16 ? UINT32_MAX : kLance24BitAddress);
            break;
        case CSR_BADX ... CSR_BADX + 1:
            SetRingBase(&adapter->tx, number - CSR_BADX, value, UINT32_MAX);
            break;
        case CSR_SWSTYLE:
            SetStyle(adapter, value);
            break;
        case CSR_RCVRL:
            ADAPTER_ONCE(Log("VLANCE: OUT on RCVRL Register: 0x%hx\n", value));
            SetRingLength(*adapter, &adapter->rx, -value);
            break;
        case CSR_XMTRL:
            SetRingLength(*adapter, &adapter->tx, value);
            break;
        case CSR_CHIPID:
            ADAPTER_ONCE(Log("VLANCE: OUT on LANCE_CHIPID0: word: 0x%x\n", value));
            break;
        case CSR_CHIPID + 1:
        case CSR_MISSED:
            break;
        case CSR_PROBE:
            ADAPTER_ONCE(Log("VLANCE: RDP OUT to unknown Register 255\n"));
            break;
        default:
            WarningThrottled(&complaints, "VLANCE: RDP OUT to unknown Register %d\n", number);
    }
}

// ---- Bus configuration registers ---------------------------------------------------------------

uint16_t ReadBCR(const VLanceAdapter& adapter, uint32_t number) {
    switch (number) {
        case BCR_BSBC:
            return adapter.bcr[number] | (adapter.ioWidth == sizeof(uint32_t)) * BSBC_DWIO;
        case BCR_SWSTYLE:
            return adapter.csr[CSR_SWSTYLE];
        case BCR_PCILAT:
            return adapter.header.maxLatency << 8 | adapter.header.minGrant;
        default:
            return number < adapter.bcr.size() ? adapter.bcr[number] : 0;
    }
}

// Those that take writes only while the chip is stopped.
void WriteGuardedBCR(VLanceAdapter* adapter, uint32_t number, uint16_t value) {
    constexpr uint16_t kReadEEPROM = 0x40;
    if (!adapter->IsStopped()) {
        const char* const name = number == BCR_BSBC      ? "BCR_BSBC"
                                 : number == BCR_EEPROM  ? "LANCE_BCR_EEPROM"
                                 : number == BCR_SWSTYLE ? "LANCE_BCR_SSTYLE"
                                                         : "BCR_PCILAT";
        LogThrottled(&complaints, "VLANCE: OUT on %s while not stopped: 0x%x, word: 0x%x\n", name,
                     adapter->csr[CSR_STATUS], value);
    } else if (number == BCR_BSBC) {
        adapter->bcr[number] = value & 0xF367;
    } else if (number == BCR_EEPROM) {
        adapter->bcr[number] = (value & kReadEEPROM) != 0 ? 0 : value & 0x001F;
    } else if (number == BCR_SWSTYLE) {
        SetStyle(adapter, value);
    } else {
        adapter->header.minGrant = static_cast<uint8_t>(value);
        adapter->header.maxLatency = static_cast<uint8_t>(value >> 8);
    }
}

void WriteBCR(VLanceAdapter* adapter, uint32_t number, uint16_t value) {
    switch (number) {
        case BCR_MC:
            adapter->bcr[number] = value & 0x41BF;
            break;
        case BCR_FDC:
            value &= 0x0007;
            [[fallthrough]];
        case BCR_LNKST ... BCR_LNKST + kLanceLights - 1:
            adapter->bcr[number] = value;
            VLanceLinkStateChanged(adapter);
            break;
        case BCR_IOBASEL:
            value &= 0xFFE0;
            [[fallthrough]];
        case BCR_IOBASEU:
        case BCR_INTCON:
            adapter->bcr[number] = value;
            break;
        case BCR_BSBC ... BCR_SWSTYLE:
        case BCR_PCILAT:
            WriteGuardedBCR(adapter, number, value);
            break;
    }
}

// ---- Ports -------------------------------------------------------------------------------------

void VLanceAPROMAccess(VLanceAdapter* adapter, uint32_t offset, bool isWrite, uint32_t size,
                       uint32_t* value) {
    if (offset + size > kLanceAPROMSize) {
        ADAPTER_ONCE(Log("VLANCE: %s to APROM with invalid size: 0x%x, offset: 0x%x.\n",
                         isWrite ? "OUT" : "IN", size, offset));
    } else if (!isWrite) {
        memcpy(value, &adapter->aprom[offset], size);
    } else if ((adapter->bcr[BCR_MC] & MC_APROMWE) != 0) {
        memcpy(&adapter->aprom[offset], value, size);
    }
}

void AccessRDP(VLanceAdapter* adapter, bool isWrite, uint32_t size, uint32_t* value) {
    if (isWrite && size == sizeof(uint32_t) && adapter->ioWidth != size) {
        Log("VLANCE: Switching to 32bit I/O\n");
        adapter->ioWidth = sizeof(uint32_t);
        adapter->PlacePorts();
    }
    if (size != adapter->ioWidth) {
        return;
    }
    if (isWrite) {
        WriteCSR(adapter, adapter->rap, static_cast<uint16_t>(*value));
    } else {
        *value = ReadCSR(*adapter, adapter->rap);
    }
}

}  // namespace

void VLanceAccessPort(VLanceAdapter* adapter, uint32_t offset, bool isWrite, uint32_t size,
                      uint32_t* value) {
    if (offset < kLanceAPROMSize) {
        VLanceAPROMAccess(adapter, offset, isWrite, size, value);
        return;
    }
    switch ((offset - kLanceRDPPort) / adapter->ioWidth) {
        case LANCE_RDP:
            AccessRDP(adapter, isWrite, size, value);
            break;
        case LANCE_RAP:
            if (isWrite) {
                adapter->rap = static_cast<uint8_t>(*value);
            }
            *value = adapter->rap;
            break;
        case LANCE_RESET:
            if (!isWrite) {
                SoftReset(adapter);
                *value = 0;
            }
            break;
        case LANCE_BDP:
            if (isWrite) {
                WriteBCR(adapter, adapter->rap, static_cast<uint16_t>(*value));
            } else {
                *value = ReadBCR(*adapter, adapter->rap);
            }
            break;
    }
}

void VLanceHardReset(VLanceAdapter* adapter) {
    adapter->ioWidth = sizeof(uint16_t);
    adapter->rx = adapter->tx = {};
    adapter->csr = {};
    adapter->csr[CSR_SWSTYLE] = SWSTYLE_CSRPCNET;
    adapter->bcr = {};
    adapter->bcr[BCR_MSRDA] = adapter->bcr[BCR_MSWRA] = 5;
    adapter->bcr[BCR_MC] = 0x0002;
    adapter->bcr[BCR_BSBC] = 0x9001;
    VLanceSetAddress(adapter, adapter->mac->configuredAddress);
    VLanceFillAPROM(adapter, adapter->mac->configuredAddress);
    SoftReset(adapter);
    VLanceBindBackend(adapter);
}

void VLanceStop(VLanceAdapter* adapter) {
    adapter->csr[CSR_STATUS] = CSR0_STOP;
    adapter->csr[CSR_FEATURES] &= ~CSR4_CAUSES;
    adapter->csr[CSR_EXTINT] = 0;
    adapter->csr[CSR_MISSED] = 0;
    VLanceApplyMode(adapter);
    VLanceUpdateIntr(adapter);
}

void VLanceRaise(VLanceAdapter* adapter, uint16_t causes) {
    adapter->csr[CSR_STATUS] |= causes;
    VLanceUpdateIntr(adapter);
}

void VLanceLinkStateChanged(void* data) {
    auto* const adapter = static_cast<VLanceAdapter*>(data);
    const uint16_t showsLink = (adapter->bcr[BCR_FDC] & FDC_FDEN) != 0 ? LED_FDLSE : LED_LNKSTE;
    for (uint16_t& light : std::span(&adapter->bcr[BCR_LNKST], kLanceLights)) {
        const bool on = (light & showsLink) != 0 && MAC_IsLinkUp(adapter->mac.get());
        light = (light & ~LED_LEDOUT) | on * LED_LEDOUT;
    }
}

void VLanceFillAPROM(VLanceAdapter* adapter, const MACAddress& address) {
    constexpr size_t kChecksumOffset = 12;
    auto& aprom = adapter->aprom;
    aprom = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0x11, 0, 0, 0, 0, 'W', 'W'};
    std::ranges::copy(address, aprom.begin());
    StoreLittleEndian<uint16_t>(&aprom[kChecksumOffset],
                                std::accumulate(aprom.begin(), aprom.end(), 0));
}

MACAddress VLanceGetAddress(const VLanceAdapter& adapter) {
    return Eth_LoadAddress(reinterpret_cast<const uint8_t*>(&adapter.csr[CSR_PADR]));
}

void VLanceSetAddress(VLanceAdapter* adapter, const MACAddress& address) {
    memcpy(&adapter->csr[CSR_PADR], address.data(), address.size());
}

void VLanceBindBackend(void* data) {
    auto* const adapter = static_cast<VLanceAdapter*>(data);
    PublishAddress(adapter);
    PublishFilter(adapter);
    VLanceStopPolling(adapter);
    VLanceApplyMode(adapter);
}

void VLanceStopPolling(VLanceAdapter* adapter) {
    if (std::exchange(adapter->polls, false)) {
        MAC_SetPeriodicPoll(adapter->mac.get(), false);
    }
}
