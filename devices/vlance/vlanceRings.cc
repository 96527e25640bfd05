// The descriptor rings of a vlance adapter.
//
// A pass takes at most one ring's worth of descriptors: memory that can't be written would seem to
// belong to the device for ever.
#include <algorithm>
#include <atomic>
#include <bit>
#include <string>
#include <utility>

#include "devices/vlance/vlanceInt.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

// Moves frames between guest memory and the adapter's MAC through a receive and a transmit ring. A
// RingWalk, made anew for one pass, hides the three descriptor formats: Peek looks ahead at
// descriptors that the device owns, and Complete hands the current one back and steps on.
// Receiving gathers buffers, has the MAC fill them and completes as many as the frame took;
// sending gathers a whole frame, transmits it and then completes it. The position is kept in the
// VLanceRing, so a later pass goes on where this one stopped.
constexpr uint32_t kCountBits = 0xFFF;
// The count is raised before it is compared, so the 31st attempt in a row that finds no room is
// the one that counts as a miss.
constexpr uint32_t kMaxSkips = 30;

uint32_t complaints = 0;  // a guest can repeat each of them without end

// Offsets in a descriptor, by software style. All have the buffer's negated length at 4.
struct Layout {
    uint32_t address;
    uint32_t addressBits;
    uint32_t status;
    uint32_t frameLength;
};
// The status is the top byte of the address word here, so the address has to be masked: a word of
// 0x83200000 gives the address 0x200000.
constexpr Layout kLayout16 = {0, kLance24BitAddress, 3, 6};
constexpr Layout kLayout32 = {0, UINT32_MAX, 7, 8};
constexpr Layout kLayoutBurst = {8, UINT32_MAX, 7, 0};
constexpr uint32_t kBufferLengthOffset = 4;
constexpr uint16_t kBurstStyle = 3;

struct Descriptor {
    uint32_t address;
    uint32_t length;
    uint8_t status;

    bool Has(uint8_t bit) const { return (status & bit) != 0; }
};

// A ring from its current descriptor on.
class RingWalk {
  public:
    RingWalk(const VLanceAdapter& adapter, VLanceRing* ring)
        : ring_(ring),
          size_(adapter.DescriptorSize()),
          layout_(size_ == 8                                                  ? kLayout16
                  : (adapter.csr[CSR_SWSTYLE] & SWSTYLE_STYLE) == kBurstStyle ? kLayoutBurst
                                                                              : kLayout32),
          requester_(adapter.requester),
          left_(ring->length) {}

    bool IsUsable(const char* name, int adapter) const {
        const size_t bytes = size_t{size_} * ring_->length;
        if (ring_->base == 0) {
            WarningThrottled(
                &complaints,
                "VLANCE: Not fully initialized, no mapping of %s ring\nADAPTER ID: %d\n", name,
                adapter);
            return false;
        }
        if (!PhysMem_IsValidRange(ring_->base, bytes)) {
            WarningThrottled(&complaints,
                             "VLANCE: bad address base+(size_t) ringSize = 0x%08x+%zx\n",
                             ring_->base, bytes);
            return false;
        }
        return true;
    }

    bool IsAtEnd() const { return left_ == 0; }

    // Empty unless the device owns it and the pass may take it.
    std::optional<Descriptor> Peek(uint32_t ahead) const {
        // The limit is the ring's length less what this pass has completed. It also covers a ring
        // of length 0, for which AddressOf would divide by zero.
        if (ahead >= left_) {
            return {};
        }
        // The driver gives a descriptor away last, so the status is read before the rest.
        uint8_t status;
        PhysMem_Read(AddressOf(ahead) + layout_.status, &status, sizeof status, 0, requester_);
        if ((status & LANCE_OWN) == 0) {
            return {};
        }
        // Keeps the reads below from moving ahead of the ownership check; they could otherwise see
        // an address or length from before the driver filled them in.
        std::atomic_thread_fence(std::memory_order_acquire);
        uint8_t bytes[16];
        PhysMem_Read(AddressOf(ahead), bytes, size_, 0, requester_);
        // The length is stored negated in 12 bits: 512 is written as 0xFE00, whose low bits are
        // 0xE00, and 4096 - 3584 gives 512 again. Low bits of 0 mean 4096, so a length is never 0.
        return Descriptor{
            LoadLittleEndian<uint32_t>(bytes + layout_.address) & layout_.addressBits,
            kCountBits + 1 - (LoadLittleEndian<uint16_t>(bytes + kBufferLengthOffset) & kCountBits),
            status};
    }

    // Writes to the current descriptor, so it must come before Complete, which gives that one away
    // and moves on.
    void SetFrameLength(uint16_t length) const {
        PhysMem_Write(AddressOf(0) + layout_.frameLength, &length, sizeof length, 0, requester_);
    }

    // Hands the current descriptor back with the status bits of `mask` replaced.
    void Complete(uint8_t mask = 0, uint8_t bits = 0) {
        const uint64_t address = AddressOf(0) + layout_.status;
        uint8_t status;
        PhysMem_Read(address, &status, sizeof status, 0, requester_);
        // Bits outside the mask stay as they are in memory; LANCE_OWN is cleared whatever the mask
        // is.
        status = (status & ~(LANCE_OWN | mask)) | bits;
        // The frame length must be visible before the driver sees that the descriptor is its own
        // again.
        std::atomic_thread_fence(std::memory_order_release);
        PhysMem_Write(address, &status, sizeof status, 0, requester_);
        ring_->current = (ring_->current + 1) % ring_->length;
        left_--;
    }

  private:
    uint64_t AddressOf(uint32_t ahead) const {
        return ring_->base + uint64_t{size_} * ((ring_->current + ahead) % ring_->length);
    }

    VLanceRing* const ring_;
    const uint32_t size_;
    const Layout& layout_;
    const uint32_t requester_;
    uint32_t left_;
};

// ---- Receiving ---------------------------------------------------------------------------------

void VLanceMissedFrame(VLanceAdapter* adapter) {
    adapter->csr[CSR_MISSED]++;
    VLanceRaise(adapter, CSR0_MISS | CSR0_RINT);
    MAC_DrainReceive(adapter->mac.get());
}

// Logs ever more rarely: when the number of runs has only one hexadecimal digit that isn't 0.
void VLanceLogRcvSkip(VLanceAdapter* adapter) {
    auto& histogram = adapter->skipHistogram;
    histogram[std::min<size_t>(adapter->skipCount, histogram.size() - 1)]++;
    adapter->skipCount = 0;
    const auto runs = static_cast<uint16_t>(++adapter->skipRuns);
    // Drops the trailing zero digits and asks whether more than one digit is left: 0x20 becomes 2
    // and is logged, 0x21 stays as it is and isn't. So runs 1 to 16 are logged, then 32, 48 and so
    // on.
    if (runs >> std::countr_zero(runs) / 4 * 4 > 0xF) {
        return;
    }
    Log("VLANCE: %s skipped %d time(s)\n", adapter->mac->displayName.c_str(), adapter->skipRuns);
    std::string line;
    for (size_t i = 0; i < histogram.size(); i++) {
        line += " " + std::to_string(histogram[i]);
        if ((i + 1) % (histogram.size() / 2) == 0) {
            Log("VLANCE:%s\n", std::exchange(line, {}).c_str());
        }
    }
}

// The list's count is also the index of the next descriptor to look at. Nothing is completed here,
// so buffers that the frame turns out not to need stay with the device. An empty list means that
// no buffer is ready.
MACSGList GatherBuffers(const RingWalk& ring) {
    MACSGList buffers(MACSGList::GuestPhysical);
    for (size_t room = 0; room < kMACBufferSize;) {
        const std::optional<Descriptor> descriptor = ring.Peek(buffers.count);
        if (!descriptor || !buffers.Append(descriptor->address, descriptor->length)) {
            break;
        }
        room += descriptor->length;
    }
    return buffers;
}

// For 1000 bytes in two buffers of 512, stored is 512 after the first, which gets LANCE_STP, and
// 1024 after the second, which gets the length and LANCE_ENP. If the first buffer is enough, it
// gets both flags.
void CompleteFrame(RingWalk* ring, const MACSGList& buffers, uint32_t length) {
    uint8_t bits = LANCE_STP;
    size_t stored = 0;
    for (const MACSGList::Entry& buffer : buffers.Entries()) {
        stored += buffer.length;
        if (stored >= length) {
            ring->SetFrameLength(static_cast<uint16_t>(length));
            ring->Complete(LANCE_STP | LANCE_ENP, bits | LANCE_ENP);
            return;
        }
        ring->Complete(LANCE_STP | LANCE_ENP, std::exchange(bits, 0));
    }
}

// Only a frame that is known to wait can be missed.
enum class Occasion { FrameWaits, AfterSend };

void VLanceReceive(VLanceAdapter* adapter, Occasion occasion) {
    if (adapter->IsSuspended()) {
        return;
    }
    MACAdapter* const mac = adapter->mac.get();
    RingWalk ring(*adapter, &adapter->rx);
    if (!adapter->IsBusMaster() || !adapter->Has(CSR0_RXON | CSR0_STRT) ||
        !ring.IsUsable("rx", adapter->number)) {
        if (occasion == Occasion::FrameWaits) {
            VLanceMissedFrame(adapter);
        }
        return;
    }
    bool received = false;
    MACStatus status = 0;
    while (!ring.IsAtEnd() && MAC_HasFramesToReceive(mac)) {
        const MACSGList buffers = GatherBuffers(ring);
        status = buffers.count == 0 ? kMACBufferTooSmall : MAC_Receive(mac, buffers);
        if (status <= 0) {
            break;
        }
        CompleteFrame(&ring, buffers, status);
        received = true;
    }
    if (received) {
        VLanceRaise(adapter, CSR0_RINT);
        if (adapter->skipCount != 0) {
            VLanceLogRcvSkip(adapter);
        }
    }
    if (occasion == Occasion::AfterSend) {
        return;
    }
    // The status is still positive if the loop ended by its own condition, and then neither case
    // applies. Running out of buffers after some frames isn't a skip, hence the test of received.
    if (status == kMACBadAddress) {
        VLanceRaise(adapter, CSR0_MERR);
        VLanceMissedFrame(adapter);
    } else if (status == kMACBufferTooSmall && !received && ++adapter->skipCount > kMaxSkips) {
        VLanceLogRcvSkip(adapter);
        VLanceMissedFrame(adapter);
    }
}

// ---- Sending -----------------------------------------------------------------------------------

// Returns the number of the next frame's descriptors, or 0 while it isn't complete. That may be
// more than the list holds.
uint32_t GatherFrame(RingWalk* ring, MACSGList* frame) {
    uint32_t count = 0;
    while (const std::optional<Descriptor> descriptor = ring->Peek(count)) {
        // What comes before a frame's start goes back unsent. The count stays 0, so the next Peek
        // looks at the descriptor that has just become current.
        if (count == 0 && !descriptor->Has(LANCE_STP)) {
            ring->Complete();
            continue;
        }
        frame->Append(descriptor->address, descriptor->length);
        count++;
        if (descriptor->Has(LANCE_ENP)) {
            return count;
        }
    }
    // The end isn't there yet. The descriptors stay with the device, and a later pass gathers them
    // again from the first.
    return 0;
}

}  // namespace

void VLanceRxReady(void* adapter) {
    VLanceReceive(static_cast<VLanceAdapter*>(adapter), Occasion::FrameWaits);
}

void VLanceTransmit(void* data) {
    auto* const adapter = static_cast<VLanceAdapter*>(data);
    RingWalk ring(*adapter, &adapter->tx);
    if (!adapter->IsBusMaster() || !adapter->Has(CSR0_TXON | CSR0_STRT) || adapter->IsSuspended() ||
        !ring.IsUsable("tx", adapter->number)) {
        return;
    }
    uint16_t causes = 0;
    for (;;) {
        MACSGList frame(MACSGList::GuestPhysical);
        const uint32_t count = GatherFrame(&ring, &frame);
        if (count == 0) {
            break;
        }
        // A frame with more pieces than the list takes isn't transmitted, but its descriptors
        // still go back below, so the ring moves on. After a bad address they stay with the device
        // and the pass ends.
        if (count == frame.count && MAC_Transmit(adapter->mac.get(), frame) == kMACBadAddress) {
            causes |= CSR0_MERR;
            break;
        }
        for (uint32_t i = 0; i < count; i++) {
            ring.Complete();
        }
        causes |= CSR0_TINT;
    }
    if (causes != 0) {
        VLanceRaise(adapter, causes);
    }
    if (adapter->mac->receiveAfterSend) {
        VLanceReceive(adapter, Occasion::AfterSend);
    }
}
