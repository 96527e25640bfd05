// The transmit rings of the e1000 adapters.
//
// A frame's descriptors are taken only when all of them are there, and written back only when it
// has been copied or sent: the guest may reuse a buffer as soon as its descriptor is done.
#include <bit>

#include "devices/e1000/e1000Int.h"
#include "devices/net/netPkt.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

uint32_t complaints = 0;  // a guest can repeat each of them without end

// ---- Descriptors -------------------------------------------------------------------------------

bool Asks(const E1000TxDescriptor& descriptor, uint8_t command) {
    return (descriptor.command & command) != 0;
}
bool IsLegacy(const E1000TxDescriptor& descriptor) { return !Asks(descriptor, E1000_TXD_CMD_DEXT); }
bool IsContext(const E1000TxDescriptor& descriptor) {
    return !IsLegacy(descriptor) && (descriptor.type & E1000_TXD_DTYP) != E1000_TXD_DTYP_DATA;
}

// Of a context, the payload's.
uint32_t LengthOf(const E1000TxDescriptor& descriptor) {
    return descriptor.length |
           (IsLegacy(descriptor) ? 0 : (descriptor.type & ~E1000_TXD_DTYP) << 16);
}

void LoadContext(E1000Adapter* adapter, const E1000TxDescriptor& descriptor) {
    const auto context = std::bit_cast<E1000TxContextDescriptor>(descriptor);
    const E1000TxContext checksums = {context.ipStart,  context.ipEnd,  context.ipOffset,
                                      context.tcpStart, context.tcpEnd, context.tcpOffset};
    if (!Asks(descriptor, E1000_TXD_CMD_TSE)) {
        adapter->checksumContext = checksums;
        return;
    }
    adapter->segmentation = {.checksums = checksums,
                             .mss = context.mss,
                             .headerLength = context.headerLength,
                             .payloadLength = LengthOf(descriptor),
                             .ipv4 = Asks(descriptor, E1000_TXD_CMD_IP),
                             .tcp = Asks(descriptor, E1000_TXD_CMD_TCP)};
}

bool WantsWriteBack(const E1000TxDescriptor& descriptor) {
    const auto context = std::bit_cast<E1000TxContextDescriptor>(descriptor);
    const bool malformed =
        IsContext(descriptor) && !Asks(descriptor, E1000_TXD_CMD_TSE) &&
        (context.headerLength != 0 || context.mss != 0 || LengthOf(descriptor) != 0);
    return Asks(descriptor, E1000_TXD_CMD_RS) && !malformed;
}

// ---- Sending -----------------------------------------------------------------------------------

void CountSent(void* pass, const MACSGList& frame, MACStatus status, uint32_t tag);

struct TxPass {
    explicit TxPass(E1000Adapter* sender) : adapter(sender) {}

    E1000Adapter* const adapter;
    AdapterTxPass time;
    bool failed = false;  // for a frame since this was last cleared
    MACTxBatch batch{adapter->mac.get(), CountSent, this};
};

void CountSent(void* data, const MACSGList& frame, MACStatus status, uint32_t) {
    auto* const pass = static_cast<TxPass*>(data);
    E1000Adapter* const adapter = pass->adapter;
    if (status < 0) {
        LogThrottled(&complaints, "E1000: Tx: send failed: %d\n", status);
        pass->failed = true;
        return;
    }
    const auto length = static_cast<uint32_t>(frame.Length());
    adapter->Reg(E1000_TPT)++;
    E1000CountOctets(adapter, E1000_TOTL, length + kEthFCSSize);
    if (length <= kE1000MaxFrameSize) {
        adapter->Reg(E1000_PTC64 + E1000SizeClass(length) * sizeof(uint32_t))++;
    }
    if (status > 0) {
        adapter->Reg(E1000_GPTC)++;
        E1000CountOctets(adapter, E1000_GOTCL, length);
    }
}

void SendWithOffload(TxPass* pass, const MACSGList& frame, const NetPktOffload& offload) {
    if (!offload.ipcEnable && !offload.tucEnable && offload.mss == 0 && offload.vlanTag == 0) {
        pass->batch.Add(frame);
        return;
    }
    const NetPktSegments segments = NetPkt_TxOffload(pass->adapter->mac.get(), frame, offload);
    pass->failed |= segments == nullptr;
    const bool isCut = offload.mss != 0;  // the peer can't use what comes behind a lost segment
    for (const NetPktSegment* segment = segments.get(); segment && !(isCut && pass->failed);
         segment = segment->next) {
        pass->batch.Add(MACSGList(segment->Frame()));
    }
}

uint32_t TagOf(const E1000Adapter& adapter, const E1000TxDescriptor& descriptor) {
    return adapter.Has(E1000_CTRL, E1000_CTRL_VME) && Asks(descriptor, E1000_TXD_CMD_VLE)
               ? adapter.Reg(E1000_VET) << 16 | descriptor.vlanTag
               : 0;
}

NetPktOffload OffloadFor(const E1000TxContext& context) {
    const auto length = [](uint32_t start, uint32_t last) {
        return static_cast<uint16_t>(last == 0 ? 0 : last + 1 - start);
    };
    return {.ipcStart = static_cast<uint16_t>(context.ipStart),
            .ipcLen = length(context.ipStart, context.ipEnd),
            .ipcOffset = static_cast<uint16_t>(context.ipOffset),
            .tucStart = static_cast<uint16_t>(context.tcpStart),
            .tucLen = length(context.tcpStart, context.tcpEnd),
            .tucOffset = static_cast<uint16_t>(context.tcpOffset)};
}

void ReportIPv6Segmentation() {
    Log("E1000: DROP!  Guest attempted to use IPv6 GSO.\n");
    Msg_AppendAndPost(
        MsgSeverity::Error,
        "@&!*@*@(msg.e1000.invalidIPv6GSO)Guest is misbehaving and sending IPv6 Large "
        "Segmentation Offload packets.  This feature is not available in this model "
        "of e1000 adapter.  Please manually disable IPv6 Large Segmentation Offload "
        "inside the guest or use a different type of network adapter.\n");
}

void ReportUDPSegmentation() {
    Log("E1000: DROP!  Guest attempted to use UFO.\n");
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.e1000.invalidUFO)Guest is misbehaving and sending UDP "
                      "Fragmentation Offload packets.  This feature is not available in this model "
                      "of e1000 adapter.  Please manually disable UDP Fragmentation Offload inside "
                      "the guest or use a different type of network adapter.\n");
}

void SendSegmented(TxPass* pass, const MACSGList& frame, uint32_t vlanTag) {
    E1000Adapter* const adapter = pass->adapter;
    const auto& context = adapter->segmentation;
    if (!context.ipv4 && !adapter->IsExpress()) {
        ADAPTER_ONCE(ReportIPv6Segmentation());
    } else if (!context.tcp) {
        ADAPTER_ONCE(ReportUDPSegmentation());
    } else if (context.mss == 0) {
        ADAPTER_ONCE(Log("E1000: DROP!  TSO with MSS equal to zero.\n"));
    } else if (context.payloadLength == 0) {
        ADAPTER_ONCE(Log("E1000: DROP!  TSO with no payload.\n"));
    } else {
        NetPktOffload offload = OffloadFor(context.checksums);
        offload.mss = static_cast<uint16_t>(context.mss);
        offload.hdrLen = static_cast<uint16_t>(context.headerLength);
        offload.payLen = context.payloadLength;
        offload.tsoIPv4 = context.ipv4;
        offload.tsoTCP = true;
        offload.vlanTag = vlanTag;
        pass->batch.Send();
        pass->failed = false;
        SendWithOffload(pass, frame, offload);
        pass->batch.Send();
        adapter->Reg(pass->failed ? E1000_TSCTFC : E1000_TSCTC)++;
    }
}

// ---- Frames ------------------------------------------------------------------------------------

struct Assembly {
    MACSGList buffers{MACSGList::GuestPhysical};
    uint32_t count = 0;  // may exceed what the list holds
    bool damaged = false;
    const E1000TxDescriptor* first = nullptr;
};

// A descriptor without a buffer is passed over, unless it was to end the frame.
void AddBuffer(const E1000TxDescriptor& descriptor, Assembly* frame) {
    const uint32_t length = LengthOf(descriptor);
    if ((descriptor.status & E1000_TXD_STAT_RESERVED) != 0) {
        if (!IsLegacy(descriptor)) {
            LogThrottled(&complaints, "E1000: TxRing: Invalid td reserved.\n");
        }
        frame->damaged = true;
    } else if (descriptor.address == 0 || length == 0) {
        frame->damaged |= Asks(descriptor, E1000_TXD_CMD_EOP);
    } else if (!PhysMem_IsValidRange(descriptor.address, length)) {
        WarningThrottled(&complaints,
                         IsLegacy(descriptor) ? "E1000: LegacyDesc: invalid PA/length: %lx:%d\n"
                                              : "E1000: DataDesc: invalid PA/length: 0x%lx:%d\n",
                         descriptor.address, static_cast<int>(length));
        frame->damaged = true;
    } else {
        frame->buffers.Append(descriptor.address, length);
        if (frame->count++ == 0) {
            frame->first = &descriptor;
        }
    }
}

// Legacy descriptors can't have a checksum inserted.
void SendLegacy(TxPass* pass, const Assembly& frame, const E1000TxDescriptor& last) {
    if (Asks(last, E1000_TXD_CMD_IC) || !Asks(last, E1000_TXD_CMD_IFCS) ||
        Asks(last, E1000_TXD_CMD_VLE) != (last.vlanTag != 0)) {
        return;
    }
    const size_t length = frame.buffers.Length();
    if (length > kMACMaxFrameSize || frame.count > MACSGList::kMaxEntries) {
        LogThrottled(&complaints, "E1000: Unsupported Tx length1: %u %u %u\n",
                     static_cast<unsigned>(length), last.length, frame.count);
        return;
    }
    SendWithOffload(pass, frame.buffers, {.vlanTag = TagOf(*pass->adapter, last)});
}

void SendExtended(TxPass* pass, const Assembly& frame, const E1000TxDescriptor& last) {
    const E1000Adapter& adapter = *pass->adapter;
    if (frame.count > MACSGList::kMaxEntries) {
        WarningThrottled(&complaints, "E1000: Skipping tx because sg chain too long: %u\n",
                         frame.count);
    } else if (Asks(last, E1000_TXD_CMD_TSE)) {
        SendSegmented(pass, frame.buffers, TagOf(adapter, *frame.first));
    } else if (Asks(last, E1000_TXD_CMD_IFCS)) {
        NetPktOffload offload = OffloadFor(adapter.checksumContext);
        offload.ipcEnable = (frame.first->options & E1000_TXD_POPTS_IXSM) != 0;
        offload.tucEnable = (frame.first->options & E1000_TXD_POPTS_TXSM) != 0;
        offload.vlanTag = TagOf(adapter, last);
        SendWithOffload(pass, frame.buffers, offload);
    }
}

void Process(TxPass* pass, std::span<const E1000TxDescriptor> descriptors) {
    Assembly frame;
    for (const E1000TxDescriptor& descriptor : descriptors) {
        if (IsContext(descriptor)) {
            LoadContext(pass->adapter, descriptor);
        } else {
            AddBuffer(descriptor, &frame);
        }
    }
    const E1000TxDescriptor& last = descriptors.back();
    if (frame.count != 0 && !frame.damaged &&
        (Asks(last, E1000_TXD_CMD_TSE) ? pass->time.HasTime() : pass->time.HasTimeForOne())) {
        (IsLegacy(last) ? SendLegacy : SendExtended)(pass, frame, last);
    }
}

// ---- The rings ---------------------------------------------------------------------------------

// Reads from the head on: a context by itself, or all descriptors up to the end of a frame. False
// when the guest hasn't handed that end over yet.
bool Fetch(const E1000Adapter& adapter, const E1000Ring& ring,
           std::vector<E1000TxDescriptor>* descriptors) {
    descriptors->clear();
    for (uint32_t slot = ring.head; slot != ring.tail; slot = ring.Next(slot)) {
        E1000TxDescriptor& descriptor = descriptors->emplace_back();
        PhysMem_Read(ring.AddressOf(slot), &descriptor, sizeof descriptor, 0, adapter.Requester());
        if (IsContext(descriptor) ? descriptors->size() == 1
                                  : Asks(descriptor, E1000_TXD_CMD_EOP)) {
            return true;
        }
    }
    return false;
}

void RunQueue(TxPass* pass, uint32_t queue) {
    E1000Adapter* const adapter = pass->adapter;
    const E1000Ring ring(adapter, E1000_TDBAL, queue);
    if (ring.head >= ring.size || ring.tail >= ring.size) {
        return;
    }
    bool interrupts = false;
    while (Fetch(*adapter, ring, &adapter->txDescriptors)) {
        Process(pass, adapter->txDescriptors);
        for (const E1000TxDescriptor& descriptor : adapter->txDescriptors) {
            if (WantsWriteBack(descriptor)) {
                const uint8_t status =
                    (descriptor.status & E1000_TXD_STAT_RESERVED) | E1000_TXD_STAT_DD;
                PhysMem_Write(ring.AddressOf(ring.head) + offsetof(E1000TxDescriptor, status),
                              &status, sizeof status, 0, adapter->Requester());
                interrupts = true;
            }
            ring.head = ring.Next(ring.head);
        }
        interrupts |= adapter->Has(E1000_IVAR, E1000_IVAR_EVERY_WRITE_BACK);
    }
    pass->batch.Send();
    if (interrupts) {
        E1000RaiseIntr(adapter, E1000_ICR_TXDW | adapter->IsExpress() * (E1000_ICR_TXQ0 << queue));
    }
}

}  // namespace

void E1000TxRing(E1000Adapter* adapter) {
    if (adapter->txQueues == 0) {
        return;
    }
    adapter->changed = true;
    TxPass pass(adapter);
    for (uint32_t queue = 0; queue < adapter->NumQueues(); queue++) {
        if ((adapter->txQueues >> queue & 1) != 0) {
            RunQueue(&pass, queue);
        }
    }
    MAC_ReceiveAfterSend(adapter->mac.get());
}
