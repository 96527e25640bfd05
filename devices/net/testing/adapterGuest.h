// For tests of network adapters: the machine of fakeGuest.h with a PCI bus, whose "ethernet0" has
// the address kTestGuestMAC and is connected to a wire that the test holds. Included by one source
// of a test program.
#pragma once

#include <algorithm>
#include <deque>
#include <random>
#include <string>
#include <vector>

#include "devices/net/mac.h"
#include "devices/net/testing/testFrames.h"
#include "devices/pci/pci.h"
#include "lib/adapterTable/adapterTable.h"
#include "lib/lock/lockRanks.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/testing/ownTree.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/testing/fakeGuest.h"

namespace adapterGuest {

// What the adapter has told its back-end, and the frames on their way. The wire filters nothing.
struct Wire {
    std::vector<Frame> sent;
    std::deque<Frame> waiting;
    uint32_t flags = 0;
    MACAddress address = {};
    std::vector<MACAddress> multicastAddresses;
    uint64_t multicastHash = 0;
    bool polls = false;
    bool linkUp = true;
};
inline Wire wire;

inline constexpr MACBackendOps kWireOps = {
    .attach = [](MACAdapter*, std::optional<std::string>*) { return true; },
    .detach = [](MACAdapter*) { wire = {}; },
    .setIFFlags = [](MACAdapter*, uint32_t flags) { wire.flags = flags; },
    .setAddress = [](MACAdapter*,
                     const MACAddress& address) { return wire.address = address, true; },
    .setMulticastFilter =
        [](MACAdapter*, const MACMulticastFilter& filter) {
            wire.multicastAddresses.assign(filter.addresses.begin(), filter.addresses.end());
            wire.multicastHash = filter.hash;
        },
    .transmit =
        [](MACAdapter* adapter, const MACSGList& list) {
            if (list.Length() > kMACBufferSize) {
                return kMACSendFailed;
            }
            MAC_Gather(adapter, list, wire.sent.emplace_back(list.Length()));
            return static_cast<MACStatus>(list.Length());
        },
    .transmitAll =
        [](MACAdapter*, std::span<MACTxFrame> frames) {
            for (MACTxFrame& frame : frames) {
                wire.sent.emplace_back(frame.bytes.begin(), frame.bytes.end());
                frame.status = static_cast<MACStatus>(frame.bytes.size());
            }
        },
    .receive =
        [](MACAdapter* adapter, const MACSGList& list) {
            if (wire.waiting.empty()) {
                return 0;
            }
            const Frame frame = TestFrame_AsReceived(wire.waiting.front());
            if (frame.size() > list.Length()) {
                return kMACBufferTooSmall;
            }
            wire.waiting.pop_front();
            MAC_Scatter(adapter, list, frame);
            return static_cast<MACStatus>(frame.size());
        },
    .receivePending = [](const MACAdapter*) { return true; },
    .checkpointNotify = [](MACAdapter*, CheckpointMode) {},
    .drainReceive = [](MACAdapter*) { wire.waiting.clear(); },
    .wantsCallbackChip = [](const MACAdapter*) { return true; },
    .setPeriodicPoll = [](MACAdapter*, bool on) { return wire.polls = on, true; },
    .isLinkUp = [](const MACAdapter*) { return wire.linkUp; },
};

inline constexpr char kGroup[] = "Ethernet0";

class Guest : public fakeGuest::Guest {
  protected:
    void SetUp() override {
        fakeGuest::Guest::SetUp();
        wire = {};
        MAC_RegisterBackend(&kWireOps);
        ConfigDB_SetString("02:00:00:01:02:03", "ethernet0.address");
        ConfigDB_SetInt32(0, "ethernet.perfMonInterval");
        ConfigDB_SetInt32(17, "virtualHW.version");
        ASSERT_TRUE(PowerOnModule("PCI"));
        PCIBus* const bus = PCI_CreateBus(nullptr, 0, PCIBusKind::Root);
        PCI_SetBusNumber(bus, 0);
        PCI_SetSlotMask(bus, 1u << 16, PCISlotKind::Conventional);
        PCI_SetSlotMask(bus, 1u << 17, PCISlotKind::Express);
    }

    // Creates "ethernet0" and connects it, in place of the one before.
    void Plug(const std::string& type) {
        RecLockScope vmLock(theCurrentVM->vmLock);
        if (device_ != nullptr) {
            Device_Remove(std::exchange(device_, nullptr));
        }
        const AdapterType* row = AdapterTable_FindType(*AdapterTable_FindClass("ethernet"), type);
        ASSERT_TRUE(row->functions->create("ethernet0", 0, &device_)) << Msg_TakeText();
        vmLock.Release();
        Connect(true);
    }
    void Connect(bool on) {
        const RecLockScope lock(device_->lock);
        EXPECT_EQ(device_->ops->connect(device_, on), DEVICE_CONNECT_DONE);
    }
    // The same adapter after a suspend and a resume.
    void Resume(const std::string& type, TestCheckpoint* checkpoint) {
        Plug(type);
        Connect(false);
        ASSERT_EQ(checkpoint->Restore(kGroup), CHECKPOINT_DONE);
        Connect(true);
    }

    uint32_t ReadConfig(uint32_t offset) { return Config(offset, PCIConfigFlags::ReadDword, 0); }
    void WriteConfig(uint32_t offset, uint32_t value) {
        Config(offset, PCIConfigFlags::WriteDword, value);
    }
    bool LineIsUp() { return LineCount(PCI_GetIntxRoute(PCI_FindFunctionByDevice(device_))) != 0; }
    // The vectors of the interrupt messages since the last call.
    static std::vector<uint32_t> TakeVectors() {
        std::vector<uint32_t> vectors;
        for (const MonitorActionMsg& msg : std::exchange(guestMemoryTest::messages, {})) {
            if (msg.Kind() == MONITOR_MSG_MSI) {
                vectors.push_back(msg.As<IntrMSIMsg>().data & UINT8_MAX);
            }
        }
        return vectors;
    }

    void Deliver(const std::vector<Frame>& frames) {
        wire.waiting.insert(wire.waiting.end(), frames.begin(), frames.end());
        const RecLockScope lock(device_->lock);
        MAC_ReceiveReady(MAC_GetAdapter(0));
    }
    void SetLink(bool up) {
        wire.linkUp = up;
        const RecLockScope lock(device_->lock);
        MAC_LinkStateChanged(MAC_GetAdapter(0));
    }
    static std::vector<Frame> TakeSent() { return std::exchange(wire.sent, {}); }

    static void PokeBytes(uint64_t address, std::span<const uint8_t> bytes) {
        PhysMem_Write(address, bytes.data(), bytes.size(), 0, PHYSMEM_REQUESTER_CPU);
    }

    // For tests of a hostile guest: a value of the kinds that find faults, often an address of the
    // guest's memory or a small count.
    uint32_t RandomValue() {
        const uint32_t value = random_();
        const uint32_t masks[] = {0, 0xF, 0xFF, 0x7FF, 0xFFFF, 0x1FFFF0, UINT32_MAX};
        return random_() % 16 == 0 ? UINT32_MAX : value & masks[random_() % std::size(masks)];
    }

    Device* device_ = nullptr;
    std::mt19937 random_{1};

  private:
    uint32_t Config(uint32_t offset, PCIConfigFlags flags, uint32_t value) {
        const PCIFunction* const function = PCI_FindFunctionByDevice(device_);
        // A lock of the adapter's own comes before the VM lock, the default one after it.
        const bool isFirst = MXUser_GetRecLockRank(function->lock) < kVMLockRank;
        const RecLockScope first(isFirst ? function->lock : theCurrentVM->vmLock);
        const RecLockScope second(isFirst ? theCurrentVM->vmLock : function->lock);
        function->handler(offset, flags, &value, function->context);
        return value;
    }
};

}  // namespace adapterGuest
