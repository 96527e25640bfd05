// The qevnet3 adapter, which a machine's file calls "vorivi3": its registers, commands, interrupts
// and life.
//
// Settings, besides those of the MAC layer:
//
//     ethernetN.vrrs, ethernetN.uvrs   3 and 1: the sets of revisions that are offered
//     ethernetN.intrMode               0: what the driver is told to prefer
//     vorivi3.noOprom                  FALSE
#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "devices/qevnet3/qevnet3Int.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "qev/main/config/hwversionQEV.h"

namespace {

// Carries a driver's register accesses to the adapter's state, and that state on to MAC filters,
// queue work and interrupts. The ACTIVATE command reads the driver's shared area from guest
// memory, checks it, stores the configuration in setup and applies the receive filters; later
// commands replace single parts. setup.active says that the driver has activated the adapter,
// setup.sharedValid that the shared area may be used now, and an activation that is suspended has
// the first without the second. Interrupts gather as bits in setup.posted, from which
// Qevnet3_DeliverIntrs makes a line level or messages.
constexpr uint32_t kFirstLockRank = 611;
constexpr SharedPerVM<AdapterLocks> kSharedLocks{"qevnet3Lock"};

// In a set, bit n - 1 stands for revision n, so 0x3 holds revisions 1 and 2. std::bit_width gives
// the highest revision of a set: 2 for 0x3.
constexpr uint32_t kRevisions = 0x3;
constexpr uint32_t kUPTRevisions = 0x1;
// One bit for each vector. The shift needs kQevnet3Vectors to stay below 32, since shifting a
// 32-bit value by 32 is undefined.
constexpr uint32_t kAllVectors = (1u << kQevnet3Vectors) - 1;
// What the driver reads back from the command register after an ACTIVATE that failed; 0 means
// success.
constexpr uint32_t kCommandFailed = 1;
constexpr uint32_t kRecordVersion = 1;

// The void* is taken to point at the Device base. The first cast restores that type and the second
// adjusts for where the base lies within the adapter; one direct cast from void* would skip the
// adjustment.
Qevnet3Adapter* AdapterOf(void* device) {
    return static_cast<Qevnet3Adapter*>(static_cast<Device*>(device));
}

// ---- Interrupts and events ---------------------------------------------------------------------

uint32_t Deliverable(const Qevnet3Setup& setup) {
    // With posted 0b11 and masks 0b01 the result is 0b10: vector 0 stays posted and waits for its
    // mask to be cleared.
    return setup.posted & ~setup.masks & kAllVectors;
}

// With auto-masking, a vector that was handed over is masked as well, so it isn't delivered again
// until the driver clears the mask through WriteIndexed, which then delivers what was posted
// meanwhile.
void MarkDelivered(Qevnet3Setup* setup, uint32_t vectors) {
    setup->posted &= ~vectors;
    if (setup->intr.autoMask != 0) {
        setup->masks |= vectors;
    }
}

// Reading the ICR register has a side effect. It takes what is deliverable as delivered and then
// lets Qevnet3_DeliverIntrs work out the line again, which drops because nothing deliverable is
// left. The result is 1 if this adapter had a cause and 0 if not, so a driver on a shared line can
// tell whose interrupt it was.
uint32_t AcknowledgeLine(Qevnet3Adapter* adapter) {
    const uint32_t vectors = Deliverable(adapter->setup);
    MarkDelivered(&adapter->setup, vectors);
    Qevnet3_DeliverIntrs(adapter);
    return vectors != 0;
}

// Tested again before each use of the area, not just at activation, because the driver can write
// the address registers at any time.
bool IsSharedInMemory(const Qevnet3Adapter& adapter) {
    return PhysMem_IsValidRange(adapter.shared, sizeof(Qevnet3DriverShared));
}

// Writes the events word alone, so the rest of the area, which the driver fills, stays untouched.
void UploadEvents(Qevnet3Adapter* adapter) {
    if (!IsSharedInMemory(*adapter)) {
        GUEST_LOG("QEVNET3 user: Could not upload new ECR: Invalid DriverShared address.\n");
        return;
    }
    adapter->WriteGuest(adapter->shared + offsetof(Qevnet3DriverShared, events),
                        adapter->setup.events);
}

// The driver acknowledges events by writing ones: with 0b101 pending, a write of 0b001 leaves
// 0b100. What is left is posted again, since the interrupt that told of it may already have been
// used up.
void ClearEvents(Qevnet3Adapter* adapter, uint32_t events) {
    Qevnet3Setup& setup = adapter->setup;
    // Without a usable shared area the ECR register reads as 0, so the driver can't name single
    // events, and a write of whatever value drops them all.
    if (!setup.sharedValid) {
        setup.events = 0;
        return;
    }
    setup.events &= ~events;
    UploadEvents(adapter);
    if (setup.events != 0) {
        Qevnet3_PostIntr(adapter, setup.intr.eventVector);
    }
}

void LinkChanged(void* data) {
    auto* const adapter = static_cast<Qevnet3Adapter*>(data);
    const uint32_t status = MAC_IsLinkUp(adapter->mac.get()) ? kQevnet3LinkUp : 0;
    adapter->changed = true;
    // The exchange stands on the left of the && so that the new status is stored even while the
    // adapter is inactive; GET_LINK answers from it. The event needs both a real change and an
    // active driver.
    if (std::exchange(adapter->linkStatus, status) != status && adapter->setup.active) {
        Qevnet3_PostEvent(adapter, QEVNET3_EVENT_LINK);
    }
}

// ---- Receive filters ---------------------------------------------------------------------------

void ReadMulticastTable(Qevnet3Adapter* adapter, const Qevnet3DriverShared& shared) {
    std::vector<MACAddress>& table = adapter->setup.multicast;
    // Emptied before the checks, so a bad length or address leaves an empty table and not the
    // former one.
    table.clear();
    if (shared.multicastLength % sizeof(MACAddress) != 0 || shared.multicastTable == 0 ||
        !PhysMem_IsValidRange(shared.multicastTable, shared.multicastLength)) {
        return;
    }
    table.resize(shared.multicastLength / sizeof(MACAddress));
    PhysMem_Read(shared.multicastTable, table.data(), shared.multicastLength, 0,
                 adapter->Requester());
    // Broadcast frames have a mode bit of their own, and an address that isn't a group address has
    // no place in a multicast filter.
    std::erase_if(table, [](const MACAddress& address) {
        return !Eth_IsGroupAddress(address) || address == kEthBroadcast;
    });
    // std::unique drops only equal neighbours, so the sort must come first. Duplicates would also
    // count towards the limit up to which ApplyRxFilters passes exact addresses.
    std::ranges::sort(table);
    table.erase(std::unique(table.begin(), table.end()), table.end());
}

// Hands flags, address and multicast filter to the MAC as a whole, built anew from the present
// state, so a caller changes setup or the address first and then calls this.
void ApplyRxFilters(Qevnet3Adapter* adapter) {
    const Qevnet3Setup& setup = adapter->setup;
    const auto flagFor = [&](Qevnet3RxMode mode, uint32_t flag) {
        return (setup.rxMode & mode) != 0 ? flag : 0;
    };
    // The multicast flag is multiplied by a bool: with an empty table it becomes 0, even if the
    // driver asked for multicast. MAC_IF_UP is set for each mode, even 0; taking the interface
    // down is left to Quiesce.
    MAC_SetIFFlags(adapter->mac.get(),
                   MAC_IF_UP | flagFor(QEVNET3_RX_BROADCAST, MAC_IF_BROADCAST) |
                       flagFor(QEVNET3_RX_MULTICAST, !setup.multicast.empty() * MAC_IF_MULTICAST) |
                       flagFor(QEVNET3_RX_ALL_MULTICAST, MAC_IF_ALL_MULTICAST) |
                       flagFor(QEVNET3_RX_PROMISCUOUS, MAC_IF_PROMISCUOUS));
    MAC_SetAddress(adapter->mac.get(), adapter->address);
    MACMulticastFilter filter;
    // A short table goes over as exact addresses. In a longer one each address sets one of 64 hash
    // bits, and addresses that share a bit can't be told apart, so the filter is then wider than
    // the table.
    if (setup.multicast.size() <= MACMulticastFilter::kMaxAddresses) {
        filter.addresses = setup.multicast;
    } else {
        for (const MACAddress& address : setup.multicast) {
            filter.hash |= uint64_t{1} << MAC_MulticastHashBit(address);
        }
    }
    MAC_SetMulticastFilter(adapter->mac.get(), filter);
}

// ---- Activation --------------------------------------------------------------------------------

void Quiesce(Qevnet3Adapter* adapter) {
    // setup.active is left alone. A caller that merely suspends the adapter can thus resume it
    // later with Activation::AsBefore, and one that ends the activation must clear the flag
    // itself.
    adapter->setup.sharedValid = false;
    MAC_SetIFFlags(adapter->mac.get(), 0);
}

// All zeros where the driver has none.
template <typename Record>
Record ReadRecord(const Qevnet3Adapter& adapter, const Qevnet3RecordPlace& place) {
    // A record that fails a test isn't an error: activation goes on with zeros. The length must
    // match exactly, so the range that was checked is the range that is read.
    const bool isThere = place.version == kRecordVersion && place.length == sizeof(Record) &&
                         place.address != 0 && PhysMem_IsValidRange(place.address, place.length);
    return isThere ? adapter.ReadGuest<Record>(place.address) : Record{};
}

// The table holds the entries of the transmit queues first and those of the receive queues after
// them. With one of each, i = 0 fills tx[0] and i = 1 fills rx[0].
bool ReadQueues(Qevnet3Adapter* adapter, const Qevnet3Misc& misc) {
    // This limit must come before the loop, as it keeps the indexes within the tx and rx arrays.
    if (misc.numTxQueues > kQevnet3TxQueues || misc.numRxQueues > kQevnet3RxQueues) {
        GUEST_LOG("QEVNET3 user: Too many queues for '%s'.\n", adapter->name.c_str());
        return false;
    }
    const uint32_t count = misc.numTxQueues + misc.numRxQueues;
    if (misc.queueTable % kQevnet3QueueTableAlignment != 0 ||
        misc.queueTableLength != count * sizeof(Qevnet3QueueEntry) ||
        !PhysMem_IsValidRange(misc.queueTable, misc.queueTableLength)) {
        return false;
    }
    // Ring positions, generations and statistics of an earlier activation must not carry over,
    // because the driver starts with fresh rings.
    std::ranges::fill(adapter->setup.tx, Qevnet3Queue{});
    std::ranges::fill(adapter->setup.rx, Qevnet3Queue{});
    for (uint32_t i = 0; i < count; i++) {
        const bool isTx = i < misc.numTxQueues;
        Qevnet3Queue& queue = isTx ? adapter->setup.tx[i] : adapter->setup.rx[i - misc.numTxQueues];
        queue.config = adapter->ReadGuest<Qevnet3QueueConfig>(
            misc.queueTable + i * sizeof(Qevnet3QueueEntry) + offsetof(Qevnet3QueueEntry, config));
        if (!Qevnet3_IsValidQueue(queue.config,
                                  isTx ? MACDirection::Transmit : MACDirection::Receive)) {
            return false;
        }
    }
    return true;
}

bool ReadConfiguration(Qevnet3Adapter* adapter, const Qevnet3DriverShared& shared) {
    Qevnet3Setup& setup = adapter->setup;
    // Cleared first and set only after both checks, so a failure leaves queue counts of 0.
    // CheckpointQueues goes by these counts, and a rejected queue that still counted would make
    // each later checkpoint fail.
    setup.misc = {};
    if (!ReadQueues(adapter, shared.misc) || !Qevnet3_IsValidIntrConfig(*adapter, shared.intr)) {
        return false;
    }
    setup.misc = shared.misc;
    setup.intr = shared.intr;
    setup.rxMode = shared.rxMode;
    ReadMulticastTable(adapter, shared);
    Qevnet3_SetVLANFilter(adapter, shared.vlanFilter);
    setup.rss = ReadRecord<Qevnet3RSSConfig>(*adapter, shared.rss);
    setup.power = ReadRecord<Qevnet3PowerConfig>(*adapter, shared.power);
    return true;
}

// Full reads the configuration from the shared area and starts the rings from their beginning.
// AsBefore checks the area's address and magic but keeps what setup holds, so rings go on where
// they stopped; it serves a resume after a checkpoint or after bus mastering returns.
enum class Activation { Full, AsBefore };

bool TakeDriverShared(Qevnet3Adapter* adapter, Activation activation) {
    if (!IsSharedInMemory(*adapter)) {
        GUEST_LOG("QEVNET3 user: failed to read driver shared area at %lx\n", adapter->shared);
        return false;
    }
    // One copy is taken and used throughout, so the values that were checked are the ones that get
    // stored, even if the driver writes to the area meanwhile.
    const auto shared = adapter->ReadGuest<Qevnet3DriverShared>(adapter->shared);
    if (shared.magic != kQevnet3Magic) {
        GUEST_LOG("QEVNET3 user: failed to activate '%s': invalid magic value\n",
                  adapter->name.c_str());
        return false;
    }
    return activation == Activation::AsBefore || ReadConfiguration(adapter, shared);
}

// Leaves setup.active to the callers. Execute sets it from the result, while those that resume
// ignore the result, so a failed resume leaves the adapter active without a valid shared area.
bool Activate(Qevnet3Adapter* adapter, Activation activation) {
    // A PCI device must not access memory while bus mastering is off, so the shared area isn't
    // even read.
    if ((adapter->pci.header.command & kPCICommandBusMaster) == 0) {
        GUEST_LOG("QEVNET3 user: failed full enable of '%s': PCI bus mastering disabled.\n",
                  adapter->name.c_str());
        ApplyRxFilters(adapter);  // for frames that wake the machine
        return false;
    }
    if (!TakeDriverShared(adapter, activation)) {
        Quiesce(adapter);
        return false;
    }
    adapter->setup.sharedValid = true;
    ApplyRxFilters(adapter);
    // Events posted while the area wasn't usable were only kept in setup.events, and this is where
    // the driver's copy catches up.
    UploadEvents(adapter);
    const Qevnet3Misc& misc = adapter->setup.misc;
    GUEST_LOG(
        "QEVNET3 user: %s Driver Info: version = %u gosBits = %u gosType = %u, gosVer = %u, "
        "gosMisc = %u\n",
        adapter->name.c_str(), misc.version, misc.guestOS.bits, misc.guestOS.type,
        misc.guestOS.version, misc.guestOS.misc);
    return true;
}

// ---- Commands ----------------------------------------------------------------------------------

// The driver has changed a part of its configuration.
void Update(Qevnet3Adapter* adapter, uint32_t command) {
    Qevnet3Setup& setup = adapter->setup;
    if (!IsSharedInMemory(*adapter)) {
        GUEST_LOG("QEVNET3 user: Could not read DSDevRead\n");
        return;
    }
    const auto shared = adapter->ReadGuest<Qevnet3DriverShared>(adapter->shared);
    switch (command) {
        case QEVNET3_CMD_UPDATE_RX_MODE:
            setup.rxMode = shared.rxMode;
            ApplyRxFilters(adapter);
            break;
        case QEVNET3_CMD_UPDATE_MULTICAST:
            ReadMulticastTable(adapter, shared);
            ApplyRxFilters(adapter);
            break;
        case QEVNET3_CMD_UPDATE_VLAN_FILTER:
            Qevnet3_SetVLANFilter(adapter, shared.vlanFilter);
            break;
        case QEVNET3_CMD_UPDATE_RSS_TABLE: {
            const auto rss = ReadRecord<Qevnet3RSSConfig>(*adapter, shared.rss);
            // Only the table is replaced; hash type, function, key and sizes stay as activation
            // read them. If the record isn't valid, rss is all zeros and so is the new table.
            std::ranges::copy(rss.table, setup.rss.table);
            break;
        }
        case QEVNET3_CMD_UPDATE_MODERATION:
            // The vector count and the event vector aren't taken over here, because only
            // ReadConfiguration checks them.
            std::ranges::copy(shared.intr.moderation, setup.intr.moderation);
            break;
        case QEVNET3_CMD_UPDATE_POWER:
            setup.power = ReadRecord<Qevnet3PowerConfig>(*adapter, shared.power);
            break;
        case QEVNET3_CMD_UPDATE_FEATURES:
            // The rest of misc must stay, above all the queue counts, which belong to the queues
            // read at activation.
            setup.misc.features = shared.misc.features;
            break;
    }
}

// A command runs during the write to the register. Its number and result are kept for the next
// read, where TakeAnswer turns them into a value. A GET command for a single value therefore does
// nothing here except leave its number.
void Execute(Qevnet3Adapter* adapter, uint32_t command) {
    Qevnet3Setup& setup = adapter->setup;
    setup.lastCommand = command;
    setup.lastResult = 0;
    switch (command) {
        case QEVNET3_CMD_ACTIVATE:
            if (setup.active) {
                GUEST_LOG("QEVNET3 user: Activate requested for an already-active device\n");
                setup.lastResult = kCommandFailed;
            } else {
                setup.active = Activate(adapter, Activation::Full);
                setup.lastResult = setup.active ? 0 : kCommandFailed;
            }
            break;
        case QEVNET3_CMD_QUIESCE:
            // The exchange makes a repeated QUIESCE harmless: the second one finds active already
            // false.
            if (std::exchange(setup.active, false)) {
                Quiesce(adapter);
            }
            break;
        case QEVNET3_CMD_RESET:
            // The driver has to send QUIESCE before RESET. The reset passes false so that the
            // revisions which the driver selected survive it.
            if (setup.active) {
                GUEST_LOG("QEVNET3 user: ignoring reset for active device\n");
            } else {
                Qevnet3_Reset(adapter, false);
            }
            break;
        // A case range, a GNU extension, which relies on the UPDATE commands having consecutive
        // numbers. Before activation they can be ignored, as ACTIVATE reads all the parts that
        // they would update.
        case QEVNET3_CMD_UPDATE_RX_MODE ... QEVNET3_CMD_UPDATE_FEATURES:
            if (setup.sharedValid) {
                Update(adapter, command);
            }
            break;
        case QEVNET3_CMD_GET_QUEUE_STATUS:
        case QEVNET3_CMD_GET_STATISTICS:
            Qevnet3_WriteQueueInfo(adapter, static_cast<Qevnet3Command>(command));
            break;
    }
}

// The bytes of an address that one of its two registers holds.
template <typename Address>
auto Half(Address& address, bool high) {
    // The low register has bytes 0 to 3 of the address and the high one bytes 4 and 5, so the high
    // span is two bytes long.
    return high ? std::span(address).subspan(sizeof(uint32_t))
                : std::span(address).first(sizeof(uint32_t));
}
uint32_t ReadHalf(const MACAddress& address, bool high) {
    // Must start at 0, since the high half fills just two of the four bytes.
    uint32_t value = 0;
    memcpy(&value, Half(address, high).data(), Half(address, high).size());
    return value;
}

// The answer can be read once: number and result are both cleared here, so another read without a
// new command finds a result of 0. Values such as the link status are fetched now and not when the
// command was written, so they are current.
uint32_t TakeAnswer(Qevnet3Adapter* adapter) {
    const uint32_t result = std::exchange(adapter->setup.lastResult, 0);
    switch (const uint32_t command = std::exchange(adapter->setup.lastCommand, 0)) {
        case QEVNET3_CMD_GET_LINK:
            return adapter->linkStatus;
        case QEVNET3_CMD_GET_PERMANENT_MAC_LOW:
        case QEVNET3_CMD_GET_PERMANENT_MAC_HIGH:
            return ReadHalf(adapter->mac->configuredAddress,
                            command == QEVNET3_CMD_GET_PERMANENT_MAC_HIGH);
        case QEVNET3_CMD_GET_DEVICE_ID:
            return kQevnet3DeviceId;
        case QEVNET3_CMD_GET_CONSTANT_6:
        case QEVNET3_CMD_GET_CONSTANT_9:
            return 1;
        case QEVNET3_CMD_GET_INTR_MODE:
            return adapter->intrMode;
        case QEVNET3_CMD_GET_UNSUPPORTED_A:
        case QEVNET3_CMD_GET_UNSUPPORTED_C:
            return UINT32_MAX;
        default:
            return result;
    }
}

// ---- Registers ---------------------------------------------------------------------------------

bool IsValidSelection(const char* name, uint32_t value, uint32_t known, uint32_t offered) {
    // A selection is a single bit: 0x2 passes this test and 0x3 doesn't. A value of 0 also passes
    // it, but fails the next one because it has no bit in common with the offered set.
    if (std::popcount(value) > 1) {
        GUEST_LOG("QEVNET3 user: Driver incorrectly requested multiple %s versions: 0x%08x\n", name,
                  value);
        return false;
    }
    if ((value & offered) == 0) {
        GUEST_LOG(
            "QEVNET3 user: Requested %s 0x%08x, supported set 0x%08x, configured set 0x%08x\n",
            name, value, known, offered);
        return false;
    }
    return true;
}

void SelectRevision(Qevnet3Adapter* adapter, uint32_t value) {
    if (!IsValidSelection("VRRS", value, kRevisions, adapter->revisions)) {
        return;
    }
    if (adapter->setup.active) {
        GUEST_LOG("QEVNET3 user: Driver tried to update VRRS to 0x%08x while device activated\n",
                  value);
    }
    // The reset puts the default into revision, so the driver's choice must be stored after it. A
    // value of 0x2 then selects revision 2.
    Qevnet3_Reset(adapter, true);
    adapter->revision = static_cast<uint8_t>(std::bit_width(value));
    GUEST_LOG("QEVNET3 user: Supported set 0x%08x, configured set 0x%08x\n", kRevisions,
              adapter->revision);
}

// An offset below first wraps around to a huge unsigned number, so a caller's single comparison
// with the count checks both ends. An offset of first + 8 gives 2, and first - 4 gives 0x3fffffff.
uint32_t IndexFrom(Qevnet3Register first, uint32_t offset) {
    return (offset - first) / sizeof(uint32_t);
}

// The registers of which each vector or queue has one.
void WriteIndexed(Qevnet3Adapter* adapter, uint32_t offset, uint32_t value) {
    Qevnet3Setup& setup = adapter->setup;
    // The variable i stays in scope through the whole chain, and each branch computes it anew for
    // its own block of registers. An offset that is in none of the blocks is ignored.
    if (uint32_t i = IndexFrom(QEVNET3_MASKS, offset); i < kQevnet3Vectors) {
        setup.masks = (setup.masks & ~(1u << i)) | (value & 1) << i;
        // Clearing a mask can release a vector that was posted while masked, and in INTx mode
        // setting one can lower the line.
        Qevnet3_DeliverIntrs(adapter);
    } else if (i = IndexFrom(QEVNET3_TX_PRODUCERS, offset); i < kQevnet3TxQueues) {
        setup.tx[i].producer = value;
        Qevnet3_Tx(adapter, i);
    } else if (i = IndexFrom(QEVNET3_RX_PRODUCERS, offset); i < kQevnet3RxQueues) {
        setup.rx[i].producer = value;
        // New buffers in the first ring are a reason to tell the MAC that the adapter can receive;
        // for the second ring the producer is just stored.
        if (MAC_IsConnected(adapter->mac.get())) {
            MAC_ReceiveReady(adapter->mac.get());
        }
    } else if (i = IndexFrom(QEVNET3_RX_PRODUCERS2, offset); i < kQevnet3RxQueues) {
        setup.rx[i].secondProducer = value;
    }
}

// ---- The adapter's life ------------------------------------------------------------------------

// Frames may have waited for the cable, and a driver with a full ring doesn't tell of them again.
void CableChanged(void* data) {
    if (auto* const adapter = static_cast<Qevnet3Adapter*>(data); adapter->setup.active) {
        ApplyRxFilters(adapter);
        for (uint32_t queue = 0; queue < adapter->setup.misc.numTxQueues; queue++) {
            Qevnet3_Tx(adapter, queue);
        }
    }
}

// Brackets a checkpoint. Stunning suspends an active adapter, and the sync after a restore or
// before going on resumes it. setup.active stays set in between and tells the second step whether
// there is something to resume.
int32_t Sync(CheckpointState*, void* device) {
    Qevnet3Adapter* const adapter = AdapterOf(device);
    const CheckpointMode mode = Checkpoint_GetMode();
    MAC_CheckpointNotify(adapter->mac.get(), mode);
    if (mode == CHECKPOINT_MODE_STUNNING) {
        // Makes saveNeeded report true, since register writes such as that of a producer don't set
        // the flag themselves.
        adapter->changed = true;
        if (adapter->setup.active) {
            Quiesce(adapter);
        }
    } else if (mode == CHECKPOINT_MODE_RESTORE_SYNC || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        adapter->changed = true;
        if (adapter->setup.active) {
            Activate(adapter, Activation::AsBefore);
        }
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = [](CheckpointState* state,
                     void* device) { return Qevnet3_Checkpoint(state, AdapterOf(device)); },
    .sync = Sync,
    .saveNeeded = [](void* device) { return AdapterOf(device)->changed; },
};

void PowerOff(Device* device) {
    Qevnet3Adapter* const adapter = AdapterOf(device);
    Device_Lock(adapter);
    Qevnet3_ExitPCI(adapter);
    // The MAC is gone from here on, so nothing that uses it, such as Qevnet3_Reset or the register
    // functions, may run afterwards.
    adapter->mac.reset();
    Device_Unlock(adapter);
    Device_DefaultPowerOff(adapter);
}

// The reset hook passes true, so a reset of the device also brings back the default revisions,
// unlike the driver's own RESET command.
constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .postPowerOn = [](Device* device) { Qevnet3_PostPowerOn(AdapterOf(device)); },
    .reset = [](Device* device) { Qevnet3_Reset(AdapterOf(device), true); },
    .connect =
        [](Device* device, bool on) {
            return Adapter_Connect(device, AdapterOf(device)->mac.get(), on, CableChanged);
        },
};

// Starts from the configured set and cuts it where a switch is off. The mask keeps the revisions
// up to highestWithout: 3 gives 0x7, 2 gives 0x3 and 1 gives 0x1. As kRevisions is 0x3, only the
// last row can remove anything. A configured set of 2 with that switch off leaves 0, and then no
// selection by the driver succeeds.
uint32_t OfferedRevisions(int number) {
    static constexpr struct {
        const char* key;
        uint32_t highestWithout;
        uint32_t hardwareVersion;
    } kSwitches[] = {
        {"vorivi3.rev.40", 3, 17}, {"vorivi3.rev.30", 2, 17}, {"vorivi3.rev.20", 1, 11}};
    uint32_t revisions = ConfigDB_GetInt32(kRevisions, "ethernet%d.vrrs", number) & kRevisions;
    for (const auto& [key, highest, hardwareVersion] : kSwitches) {
        if (!HWVersionQEV_ConfigGetBool(key)) {
            Log("QEVNET3 user: restricting qevnet3 revision to %u since the HW version is lower "
                "than %u.\n",
                highest, hardwareVersion);
            revisions &= (1u << highest) - 1;
        }
    }
    return revisions;
}

bool Qevnet3_Init(const std::string&, int number, Device** device) {
    auto adapter = std::make_unique<Qevnet3Adapter>(number, &kDeviceOps);
    adapter->lock = Adapter_CreateLock(kSharedLocks, kFirstLockRank, number);
    adapter->checkpointOps = &kCheckpointOps;
    // The MAC gets the lock, so the lock must exist by now. It also keeps a bare pointer to the
    // adapter, which stays good when release() below passes the ownership on.
    adapter->mac = MAC_Init(number, {.receiveReady = Qevnet3_Rx,
                                     .linkChanged = LinkChanged,
                                     .clientData = adapter.get(),
                                     .lock = adapter->lock,
                                     .kind = MACAdapterKind::Qevnet3});
    if (adapter->mac == nullptr) {
        Log("QEVNET3 user: failed to register with MAC backend.\n");
        return false;
    }
    adapter->revisions = OfferedRevisions(number);
    adapter->uptRevisions =
        ConfigDB_GetInt32(kUPTRevisions, "ethernet%d.uvrs", number) & kUPTRevisions;
    if (!Qevnet3_InitPCI(adapter.get())) {
        return false;
    }
    // Needs the MAC, from which it takes the address, and gives the state its first values before
    // the device is registered.
    Qevnet3_Reset(adapter.get(), true);
    *device = adapter.release();
    Device_Register(*device);
    return true;
}

}  // namespace

// With INTx the line follows what is deliverable, and posted isn't cleared: the line stays up
// until the driver reads ICR or masks the vectors. With messages, sending is the delivery, so the
// vectors are marked before the loop sends them. This has to be called after each change to posted
// or masks.
void Qevnet3_DeliverIntrs(Qevnet3Adapter* adapter) {
    // A source sends a message for each change to a level other than 0.
    constexpr uint32_t kToggle = 1u << 25;
    const uint32_t vectors = Deliverable(adapter->setup);
    adapter->changed = true;
    if (adapter->pci.intrType == PCIIntrType::INTx) {
        IntrSource_Set(&adapter->sources[0], vectors != 0);
        return;
    }
    MarkDelivered(&adapter->setup, vectors);
    // Each round handles the lowest set bit and then clears it: 0b1010 gives vectors 1 and 3.
    // Without MSI-X, all vectors share source 0.
    for (uint32_t rest = vectors; rest != 0; rest &= rest - 1) {
        const bool hasVectors = adapter->pci.intrType == PCIIntrType::MSIX;
        IntrSource* const source = &adapter->sources[hasVectors ? std::countr_zero(rest) : 0];
        // Flips bit 25 and keeps bit 0 set, so from 0 the levels run 0x2000001, 1, 0x2000001. Each
        // differs from the one before and isn't 0, whereas setting 1 twice would be no change and
        // send nothing.
        IntrSource_Set(source, (source->level ^ kToggle) | 1);
    }
}

// The vector must be below kQevnet3Vectors, which the checks of queue and interrupt configurations
// ensure for the vectors they accept. Posting a vector again before it is delivered makes one
// interrupt of both.
void Qevnet3_PostIntr(Qevnet3Adapter* adapter, uint32_t vector) {
    adapter->setup.posted |= 1u << vector;
    Qevnet3_DeliverIntrs(adapter);
}

void Qevnet3_PostEvent(Qevnet3Adapter* adapter, Qevnet3Event event) {
    adapter->setup.events |= event;
    // The event is uploaded before the interrupt is posted, so that the driver finds it when the
    // interrupt arrives. If the area isn't valid, the event waits in setup.events for Activate.
    if (adapter->setup.sharedValid) {
        UploadEvents(adapter);
    }
    Qevnet3_PostIntr(adapter, adapter->setup.intr.eventVector);
}

// Checks both what a driver supplies and what a checkpoint restores. The second ring, which for
// transmit is the data ring, may have size 0, but the first ring and the completion ring may not.
// A receive completion ring may be twice as large as a transmit one, since it serves two rings.
bool Qevnet3_IsValidQueue(const Qevnet3QueueConfig& config, MACDirection direction) {
    const auto fits = [](uint32_t size, uint32_t limit) {
        return size % kQevnet3RingSizeUnit == 0 && size <= limit;
    };
    const bool isTx = direction == MACDirection::Transmit;
    const bool ringFits = config.ringSize != 0 && fits(config.ringSize, kQevnet3MaxRingSize);
    const bool secondFits = fits(config.secondRingSize, kQevnet3MaxRingSize);
    if (!isTx && !(ringFits && secondFits)) {
        GUEST_LOG("QEVNET3 user: Invalid rx ring sizes: %u %u.\n", config.ringSize,
                  config.secondRingSize);
    } else if (!ringFits) {
        GUEST_LOG("QEVNET3 user: Invalid tx ring size: %u.\n", config.ringSize);
    } else if (!secondFits) {
        GUEST_LOG("QEVNET3 user: Invalid tx data ring size: %u.\n", config.secondRingSize);
    } else if (config.completionRingSize == 0 ||
               !fits(config.completionRingSize, (isTx ? 1 : 2) * kQevnet3MaxRingSize)) {
        GUEST_LOG("QEVNET3 user: Invalid %s completion ring size: %u.\n", isTx ? "tx" : "rx",
                  config.completionRingSize);
    } else if (config.vector >= kQevnet3Vectors) {
        GUEST_LOG("QEVNET3 user: Invalid interrupt index: %u.\n", config.vector);
    } else {
        return true;
    }
    return false;
}

// The first value is a count and may equal kQevnet3Vectors; the second is an index and must be
// below it. CheckpointInterrupts relies on the count to stay within the moderation array.
bool Qevnet3_IsValidIntrConfig(const Qevnet3Adapter& adapter, const Qevnet3IntrConfig& config) {
    if (config.numVectors > kQevnet3Vectors) {
        GUEST_LOG("QEVNET3 user: Too many interrupts for '%s'.\n", adapter.name.c_str());
        return false;
    }
    if (config.eventVector >= kQevnet3Vectors) {
        GUEST_LOG("QEVNET3 user: Invalid interrupt index: %u.\n", config.eventVector);
        return false;
    }
    return true;
}

// Sets the table and the flag derived from it together, so a new table should come in through
// here. A table of zeros turns the flag off.
void Qevnet3_SetVLANFilter(Qevnet3Adapter* adapter, const Qevnet3VLANFilter& filter) {
    adapter->setup.vlanFilter = filter;
    adapter->setup.filtersVLANs =
        std::ranges::any_of(filter.words, [](uint32_t word) { return word != 0; });
}

// Replacing setup ends an activation and drops queues, masks and pending interrupts at once. The
// shared address and the link status lie outside setup and survive.
void Qevnet3_Reset(Qevnet3Adapter* adapter, bool selectRevisions) {
    Quiesce(adapter);
    adapter->setup = {};
    // With posted gone, nothing would lower a line that is still up, so the sources are set to 0
    // here.
    for (IntrSource& source : adapter->sources) {
        IntrSource_Set(&source, 0);
    }
    // Undoes an address that the driver wrote through the MAC registers.
    adapter->address = adapter->mac->configuredAddress;
    adapter->intrMode = ConfigDB_GetInt32(0, "ethernet%d.intrMode", adapter->number);
    adapter->changed = true;
    if (selectRevisions) {
        adapter->revision = std::bit_width(kRevisions);
        adapter->uptRevision = std::bit_width(kUPTRevisions);
    }
}

void Qevnet3_BusMasterChanged(Qevnet3Adapter* adapter) {
    if (!adapter->setup.active) {
        return;
    }
    // Suspends in both cases, so sharedValid comes back only if Activate finds the area usable
    // again. The driver needn't send ACTIVATE a second time.
    Quiesce(adapter);
    if ((adapter->pci.header.command & kPCICommandBusMaster) != 0) {
        Activate(adapter, Activation::AsBefore);
    } else {
        ApplyRxFilters(adapter);  // for frames that wake the machine
    }
}

// Reading COMMAND or ICR changes state, as the one takes the answer and the other acknowledges
// interrupts. A register that isn't known reads as 0.
uint32_t Qevnet3_ReadRegister(Qevnet3Adapter* adapter, uint32_t offset) {
    const Qevnet3Setup& setup = adapter->setup;
    switch (offset) {
        case QEVNET3_REVISIONS:
            return adapter->revisions;
        case QEVNET3_UPT_REVISIONS:
            return adapter->uptRevisions;
        case QEVNET3_SHARED_LOW:
            return static_cast<uint32_t>(adapter->shared);
        case QEVNET3_SHARED_HIGH:
            return static_cast<uint32_t>(adapter->shared >> 32);
        case QEVNET3_COMMAND:
            return TakeAnswer(adapter);
        case QEVNET3_MAC_LOW:
        case QEVNET3_MAC_HIGH:
            return ReadHalf(adapter->address, offset == QEVNET3_MAC_HIGH);
        case QEVNET3_ICR:
            return AcknowledgeLine(adapter);
        case QEVNET3_ECR:
            return setup.sharedValid ? setup.events : 0;
        default:
            const uint32_t vector = IndexFrom(QEVNET3_MASKS, offset);
            return vector < kQevnet3Vectors ? setup.masks >> vector & 1 : 0;
    }
}

void Qevnet3_WriteRegister(Qevnet3Adapter* adapter, uint32_t offset, uint32_t value) {
    switch (offset) {
        case QEVNET3_REVISIONS:
            SelectRevision(adapter, value);
            break;
        case QEVNET3_UPT_REVISIONS:
            if (IsValidSelection("UVRS", value, kUPTRevisions, adapter->uptRevisions)) {
                adapter->uptRevision = static_cast<uint8_t>(std::bit_width(value));
            }
            break;
        case QEVNET3_SHARED_LOW:
            // Writing the low half also clears the high one, and the high half is then added by
            // OR, so the driver must write low before high: 0x1000 and then 0x1 give 0x100001000.
            adapter->shared = value;
            break;
        case QEVNET3_SHARED_HIGH:
            adapter->shared |= uint64_t{value} << 32;
            break;
        case QEVNET3_COMMAND:
            Execute(adapter, value);
            break;
        case QEVNET3_MAC_LOW:
        case QEVNET3_MAC_HIGH: {
            const auto bytes = Half(adapter->address, offset == QEVNET3_MAC_HIGH);
            memcpy(bytes.data(), &value, bytes.size());
            // The filters wait for the high half, so the MAC isn't handed an address of which only
            // the first four bytes are new. This too needs low before high.
            if (offset == QEVNET3_MAC_HIGH) {
                ApplyRxFilters(adapter);
            }
            break;
        }
        case QEVNET3_ECR:
            ClearEvents(adapter, value);
            break;
        default:
            WriteIndexed(adapter, offset, value);
    }
}

ADAPTER_TYPE_FUNCTIONS(ethernet, vorivi3, Qevnet3_Init, nullptr);
