// From the guest's registers to the queues that are enabled, the size of receive buffers, and the
// frames that the MAC layer is asked for.
#include <algorithm>
#include <numeric>
#include <optional>

#include "devices/e1000/e1000Int.h"
#include "lib/log/log.h"

namespace {

using Format = E1000RxFilter::Format;
using BufferSizes = std::array<uint32_t, 4>;

constexpr uint32_t kKB = 1024;
constexpr uint32_t kPacketSplitType = 1;  // RCTL.DTYP

uint32_t complaints = 0;  // a guest can repeat each of them without end

// A change to any condition tested here takes effect only with another pass through
// E1000UpdateRxFilter. Neither direction runs unless the MAC is connected, the PHY passes frames
// and bus mastering is on or its absence ignored; each then needs its own enable bit and a usable
// ring.
void UpdateQueues(E1000Adapter* adapter) {
    const bool mayRun = MAC_IsConnected(adapter->mac.get()) && E1000PhyPassesFrames(*adapter) &&
                        ((adapter->pci.header.command & kPCICommandBusMaster) != 0 ||
                         adapter->ignoreBusMasterDisable);
    adapter->rxEnabled = mayRun && adapter->Has(E1000_RCTL, E1000_RCTL_EN) &&
                         E1000Ring(adapter, E1000_RDBAL, 0).IsUsable();
    uint32_t queues = 0;
    if (mayRun && adapter->Has(E1000_TCTL, E1000_TCTL_EN)) {
        for (uint32_t queue = 0; queue < adapter->NumQueues(); queue++) {
            queues |= uint32_t{E1000Ring(adapter, E1000_TDBAL, queue).IsUsable()} << queue;
        }
    }
    // Reports only queues that weren't enabled before, and the shift drops queue 0: going from
    // 0b01 to 0b11 leaves 0b10, then 1, and logs. Has to come before the old mask is overwritten.
    if ((queues & ~adapter->txQueues) >> 1 != 0) {
        LogThrottled(&complaints, "E1000: e1000e-- tx queue %d is enabled.\n", 1);
    }
    adapter->txQueues = queues;
}

// Byte i of PSRCTL gives the size of buffer i, the first in units of 128 bytes and the others in
// KB: 0x00000402 means 256 bytes, then 4096, then no third or fourth buffer.
BufferSizes PacketSplitSizes(uint32_t psrctl) {
    constexpr uint32_t kHeaderUnit = 128;
    BufferSizes sizes;
    for (uint32_t i = 0; i < sizes.size(); i++) {
        sizes[i] = (psrctl >> 8 * i & UINT8_MAX) * (i == 0 ? kHeaderUnit : kKB);
        // A size that is set to zero here counts as zero in the next round too, so one gap clears
        // all that follows: 256, 0, 4096, 1024 becomes 256, 0, 0, 0.
        if (i != 0 && sizes[i] != 0 && sizes[i - 1] == 0) {
            LogThrottled(
                &complaints,
                "E1000: Non-zero packet-split buffer size seen after zero size buffer: %u\n", i);
            sizes[i] = 0;
        }
    }
    return sizes;
}

// The 82545EM has none of the bits that choose other formats and sizes.
void ChooseBuffers(const E1000Adapter& adapter, E1000RxFilter* filter) {
    const uint32_t rctl = adapter.Reg(E1000_RCTL);
    const uint32_t type = E1000_Field(rctl, E1000_RCTL_DTYP);
    const uint32_t flexibleKB = E1000_Field(rctl, E1000_RCTL_FLXBUF);
    const bool extended = adapter.Has(E1000_RFCTL, E1000_RFCTL_EXSTEN);
    filter->format = type == 0 && extended ? Format::Extended : Format::Legacy;
    BufferSizes sizes = {};
    if (type == kPacketSplitType && extended) {
        filter->format = Format::PacketSplit;
        sizes = PacketSplitSizes(adapter.Reg(E1000_PSRCTL));
    } else if (type == 0 && flexibleKB == 0) {
        // BSIZE halves the size once per step: 0 to 3 give 2048, 1024, 512 and 256 bytes, and with
        // BSEX a BSIZE of 1 gives 16384.
        sizes[0] = ((rctl & E1000_RCTL_BSEX) != 0 ? 32 * kKB : 2 * kKB) >>
                   E1000_Field(rctl, E1000_RCTL_BSIZE);
    } else if (type == 0 && flexibleKB == 1) {
        sizes[0] = kKB;
    } else {
        WarningThrottled(&complaints,
                         "E1000: Invalid Rx Buffer configuration, RCTL: 0x%08x, PSRCTL: 0x%08x, "
                         "RFCTL: 0x%08x\n",
                         rctl, adapter.Reg(E1000_PSRCTL), adapter.Reg(E1000_RFCTL));
    }
    // What no frame can fill needn't be guest memory.
    uint32_t left = kE1000MaxFrameSize;
    // The limit is for the buffers together, in order: were it 5000 bytes, sizes of 256, 4096 and
    // 4096 would become 256, 4096 and 648.
    for (uint32_t& size : sizes) {
        size = std::min(size, left);
        left -= size;
    }
    filter->bufferSizes = sizes;
}

// Returns the station's address: the first that isn't a group's.
std::optional<MACAddress> CollectAddresses(const E1000Adapter& adapter,
                                           std::vector<MACAddress>* groups) {
    std::optional<MACAddress> station;
    groups->clear();
    for (uint32_t entry = 0; entry < kE1000ReceiveAddresses; entry++) {
        const uint32_t high = adapter.Reg(E1000_RAH + entry * kE1000SlotSize);
        const MACAddress address = E1000GetReceiveAddress(adapter, entry);
        // Broadcast is left out even when an entry holds it, as the BAM bit governs it through
        // MAC_IF_BROADCAST.
        if ((high & E1000_RAH_AV) == 0 || address == kEthBroadcast) {
            continue;
        }
        if ((high & E1000_RAH_AS) != 0) {
            WarningThrottled(&complaints, "E1000: RA %d is for non-dest addr (%d)\n",
                             static_cast<int>(entry),
                             static_cast<int>(E1000_Field(high, E1000_RAH_AS)));
        } else if (Eth_IsGroupAddress(address)) {
            groups->push_back(address);
        } else if (!station) {
            station = address;
        }
    }
    // std::unique removes only equal neighbours, hence the sort first.
    std::ranges::sort(*groups);
    groups->erase(std::unique(groups->begin(), groups->end()), groups->end());
    return station;
}

}  // namespace

void E1000UpdateRxFilter(E1000Adapter* adapter) {
    MACAdapter* const mac = adapter->mac.get();
    UpdateQueues(adapter);
    // With neither direction running, the interface goes down and the filter keeps its old
    // contents until a pass that finds a queue enabled.
    if (!adapter->rxEnabled && adapter->txQueues == 0) {
        MAC_SetIFFlags(mac, 0);
        return;
    }
    const auto control = [adapter](uint32_t bits) { return adapter->Has(E1000_RCTL, bits); };
    if (control(E1000_RCTL_RDMTS)) {
        LogThrottled(&complaints, "E1000: low threshold: %u\n",
                     E1000_Field(adapter->Reg(E1000_RCTL), E1000_RCTL_RDMTS));
    }
    E1000RxFilter& filter = adapter->filter;
    ChooseBuffers(*adapter, &filter);
    const std::optional<MACAddress> station =
        CollectAddresses(*adapter, &filter.multicastAddresses);
    const bool usesMTA =
        std::ranges::any_of(std::span(&adapter->Reg(E1000_MTA), kE1000TableEntries),
                            [](uint32_t bits) { return bits != 0; });
    // The MAC layer isn't given the hash table but asked for all multicast frames, so the table
    // has to be checked afterwards. Under UPE or MPE the guest wants those frames anyway.
    filter.checkMulticast = usesMTA && !control(E1000_RCTL_UPE | E1000_RCTL_MPE);

    if (station) {
        MAC_SetAddress(mac, *station);
    }
    MAC_SetMulticastFilter(mac, {.addresses = filter.multicastAddresses});
    // The flags come last, so that the interface doesn't come up with an old address or multicast
    // list.
    MAC_SetIFFlags(mac, MAC_IF_UP | control(E1000_RCTL_BAM) * MAC_IF_BROADCAST |
                            control(E1000_RCTL_UPE) * MAC_IF_PROMISCUOUS |
                            (usesMTA || control(E1000_RCTL_MPE)) * MAC_IF_ALL_MULTICAST |
                            !filter.multicastAddresses.empty() * MAC_IF_MULTICAST);
}
