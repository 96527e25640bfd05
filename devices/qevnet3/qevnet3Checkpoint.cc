// Saving and restoring a qevnet3 adapter. A restored configuration passes the driver's checks.
#include <algorithm>
#include <utility>

#include "devices/qevnet3/qevnet3Int.h"
#include "lib/config/configDB.h"
#include "qev/main/config/hwversionQEV.h"

namespace {

// Passes the adapter's state through named checkpoint items, with the same code for saving and
// restoring: an item takes the variable's value in one case and fills it in the other. Derived
// values go through locals that are set beforehand and, where needed, stored back afterwards.
// Queue counts come first because they decide how many queues follow, and counts and lengths are
// checked before they size anything. If a restore fails midway, the adapter is reset. The item
// names are the saved format, so they must stay as they are, even where they differ from the
// fields.
constexpr int kFirstVersionWithPrefixes = 8;

// An array is one block, or an item for each element on older hardware.
class Arrays {
  public:
    // The form is chosen once for the whole pass. An operation on changed groups uses blocks
    // whatever the hardware version is.
    explicit Arrays(CheckpointState* state)
        : state_(state),
          asBlocks_(Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_CHANGED_GROUPS ||
                    HWVersionQEV_ConfigGetBool("virtualHW.atLeast11")) {}

    bool AsBlocks() const { return asBlocks_; }
    template <typename Elements>
    void operator()(const std::string& name, Elements&& elements, int index = -1) const {
        const std::span all(elements);
        if (asBlocks_) {
            Checkpoint_Block(state_, {name, index}, all.data(), all.size_bytes());
        } else {
            CheckpointItems(state_, index).Each(name, all);
        }
    }

  private:
    CheckpointState* const state_;
    const bool asBlocks_;
};

// Must run before CheckpointQueues, which needs the queue counts that are restored here.
void CheckpointMisc(const CheckpointItems& item, Qevnet3Misc* misc) {
    item("misc.version", &misc->version);
    item("misc.gos", &misc->guestOS.word);
    item("misc.vorivi3RevSpt", &misc->revisions);
    item("misc.uptVerSpt", &misc->uptRevisions);
    item("misc.uptFeatures", &misc->features);
    item("misc.ddPA", &misc->driverData);
    item("misc.queueDescPA", &misc->queueTable);
    item("misc.ddLen", &misc->driverDataLength);
    item("misc.queueDescLen", &misc->queueTableLength);
    item("misc.mtu", &misc->mtu);
    item("misc.maxNumRxSG", &misc->maxRxPieces);
    item("misc.numTxQueues", &misc->numTxQueues);
    item("misc.numRxQueues", &misc->numRxQueues);
    item.Each("misc.reserved", misc->reserved);
}

// One structure serves both directions, but the names differ: secondRing is dataRingBase for
// transmit and rxRing2Base for receive. The result tells whether the queue can be used.
bool CheckpointQueue(const CheckpointItems& items, MACDirection direction, Qevnet3Queue* queue) {
    const bool isTx = direction == MACDirection::Transmit;
    // From version 8 on, compRingBase is saved as TQ.compRingBase or RQ.compRingBase; below that
    // both directions use the bare name. A machine without a version counts as version 1.
    const bool hasPrefix = ConfigDB_GetInt32(1, "virtualHW.version") >= kFirstVersionWithPrefixes;
    const std::string prefix = !hasPrefix ? "" : isTx ? "TQ." : "RQ.";
    const auto item = [&](const std::string& name, auto* value) {
        return items(prefix + name, value);
    };
    Qevnet3QueueConfig& config = queue->config;
    item(isTx ? "txRingBase" : "rxRingBase", &config.ring);
    item(isTx ? "dataRingBase" : "rxRing2Base", &config.secondRing);
    item("compRingBase", &config.completionRing);
    item("ddPA", &config.driverData);
    item(isTx ? "reserved" : "rxDataRingBase", &config.rxDataRing);
    item(isTx ? "txRingSize" : "rxRingSize", &config.ringSize);
    item(isTx ? "dataRingSize" : "rxRing2Size", &config.secondRingSize);
    item("compRingSize", &config.completionRingSize);
    item("ddLen", &config.driverDataLength);
    item("intrIdx", &config.vector);
    if (isTx) {
        item("txProd", &queue->producer);
        item("txCons", &queue->next.index);
        // Where the item is absent, completion goes on from the next descriptor to be sent, which
        // leaves none between the two. This needs txCons to have been read already.
        if (!item("txNext2Comp", &queue->nextToComplete)) {
            queue->nextToComplete = queue->next.index;
        }
        item("txGen", &queue->next.generation);
        item("tcProd", &queue->nextCompletion.index);
        item("tcGen", &queue->nextCompletion.generation);
        item("txGenValid", &queue->generationValid);
    } else {
        item("rxDataRingDescSize", &config.rxDataDescriptorSize);
        item("rxProd", &queue->producer);
        item("rxProd2", &queue->secondProducer);
        item("rxCons", &queue->next.index);
        item("rxCons2", &queue->secondNext.index);
        item("rxGen", &queue->next.generation);
        item("rxGen2", &queue->secondNext.generation);
        item("rcProd", &queue->nextCompletion.index);
        item("rcGen", &queue->nextCompletion.generation);
        item("rxGenValid", &queue->generationValid);
        item("rxGen2Valid", &queue->secondGenerationValid);
    }
    Qevnet3Statistics& statistics = queue->statistics;
    // Builds two names from each kind: ucast gives ucastPktsTxOK and ucastBytesTxOK for transmit,
    // and the same with Rx for receive.
    const auto traffic = [&](const std::string& kind, Qevnet3Statistics::Traffic* counters) {
        item(kind + (isTx ? "PktsTxOK" : "PktsRxOK"), &counters->packets);
        item(kind + (isTx ? "BytesTxOK" : "BytesRxOK"), &counters->bytes);
    };
    traffic(isTx ? "TSO" : "LRO", &statistics.segmented);
    traffic("ucast", &statistics.unicast);
    traffic("mcast", &statistics.multicast);
    traffic("bcast", &statistics.broadcast);
    // On a receive queue these two fields hold other counts than their names say: frames for which
    // no buffer was left, and receive errors.
    item(isTx ? "pktsTxError" : "pktsRxOutOfBuf", &statistics.txErrors);
    item(isTx ? "pktsTxDiscard" : "pktsRxError", &statistics.txDiscards);
    item("stopped", &queue->savedStatus.stopped);
    item("error", &queue->savedStatus.error);
    // Keeps restored positions inside their rings. A position must be below the size, so 511 is
    // the last in a ring of 512. The OR tests both generations at once, as it exceeds 1 if either
    // of them does.
    return Qevnet3_IsValidQueue(config, direction) && queue->next.index < config.ringSize &&
           queue->nextCompletion.index < config.completionRingSize &&
           (queue->next.generation | queue->nextCompletion.generation) <= 1;
}

bool CheckpointQueues(CheckpointState* state, MACDirection direction,
                      std::span<Qevnet3Queue> queues, size_t count) {
    // A restored count may be larger than the array, and first() with such a count is undefined.
    if (count > queues.size()) {
        return false;
    }
    for (int index = 0; Qevnet3Queue & queue : queues.first(count)) {
        if (!CheckpointQueue(CheckpointItems(state, index++), direction, &queue)) {
            return false;
        }
    }
    return true;
}

bool CheckpointInterrupts(const CheckpointItems& item, Qevnet3Adapter* adapter) {
    Qevnet3Setup& setup = adapter->setup;
    Qevnet3IntrConfig& intr = setup.intr;
    // Saved as a bool, so after this the field is 0 or 1, whatever other value the driver had put
    // there.
    bool autoMask = intr.autoMask != 0;
    item("autoMask", &autoMask);
    intr.autoMask = autoMask;
    item("numIntrs", &intr.numVectors);
    item("eventIntrIdx", &intr.eventVector);
    // Has to come before the moderation levels, because numVectors sets the length of the span
    // over that array.
    if (!Qevnet3_IsValidIntrConfig(*adapter, intr)) {
        return false;
    }
    item.Each("intr.modLevel", std::span(intr.moderation, intr.numVectors));
    item("intrCtrl", &intr.control);
    item.Each("intr.reserved", intr.reserved);

    // These three follow from other items.
    auto type = static_cast<uint8_t>(adapter->pci.intrType);
    uint8_t driverMasks = !autoMask;
    uint32_t lineIsUp = IntrSource_GetINTxLevel(&adapter->sources[0]);
    // These are passed from locals that aren't stored back, so on a restore the values read are
    // dropped.
    item("intrType", &type);
    item("intrMaskMode", &driverMasks);
    item("icr", &lineIsUp);

    item("imrBits", &setup.masks);
    item("ecr", &setup.events);
    item("actionPosted", &setup.posted);
    return true;
}

bool CheckpointFilters(const CheckpointItems& item, const Arrays& array, Qevnet3Adapter* adapter) {
    Qevnet3Setup& setup = adapter->setup;
    // A length in bytes, so three addresses give 18. A restore overwrites it, and the table is
    // then resized to match; when saving, the resize changes nothing.
    auto length = static_cast<uint16_t>(setup.multicast.size() * sizeof(MACAddress));
    item("rxMode", &setup.rxMode);
    item("mcastTableSize", &length);
    if (length % sizeof(MACAddress) != 0) {
        return false;
    }
    setup.multicast.resize(length / sizeof(MACAddress));
    if (length != 0) {
        // Passed as bytes and not as addresses, so on older hardware each byte is an item of its
        // own.
        array("mcastTable", std::span(reinterpret_cast<uint8_t*>(setup.multicast.data()), length));
    }
    Qevnet3VLANFilter vlanFilter = setup.vlanFilter;
    array("vfTable", vlanFilter.words);
    // The table goes through a copy and this call because filtersVLANs isn't saved and has to be
    // worked out again.
    Qevnet3_SetVLANFilter(adapter, vlanFilter);
    array("mac", adapter->address);
    // A clone takes its own configured address in place of the saved one, so that it doesn't share
    // an address with the machine it came from.
    if (Adapter_IsRestoringClone()) {
        adapter->address = adapter->mac->configuredAddress;
    }
    return true;
}

void CheckpointRecords(CheckpointState* state, const Arrays& array, Qevnet3Setup* setup) {
    const CheckpointItems item(state);
    item("hashType", &setup->rss.hashType);
    item("hashFunc", &setup->rss.hashFunction);
    item("hashKeySize", &setup->rss.keySize);
    item("indTableSize", &setup->rss.tableSize);
    // The two forms spell the name differently, and both spellings are part of the saved format.
    array(array.AsBlocks() ? "hashkey" : "hashKey", setup->rss.key);
    array("indTable", setup->rss.table);

    item("wakeUpEvents", &setup->power.wakeUpEvents);
    item("numFilters", &setup->power.numFilters);
    // The index advances only at the last item of a filter, so the four items of one filter share
    // a number.
    for (int index = 0; Qevnet3PowerConfig::Filter & filter : setup->power.filters) {
        const CheckpointItems filterItem(state, index);
        filterItem("filter.maskSize", &filter.maskSize);
        array("filter.mask", filter.mask, index);
        filterItem("filter.patternSize", &filter.patternSize);
        array("filter.pattern", filter.pattern, index++);
    }
}

void CheckpointRegisters(const CheckpointItems& item, Qevnet3Adapter* adapter) {
    uint8_t status = adapter->setup.active;
    // The offered sets are saved too, so a restored driver still sees the revisions it was
    // offered, even if the configuration would now give others.
    item("vrrsReg", &adapter->revisions);
    item("uvrsReg", &adapter->uptRevisions);
    item("intrMode", &adapter->intrMode);
    item("lastCmd", &adapter->setup.lastCommand);
    item("lastCmdRes", &adapter->setup.lastResult);
    item("linkStatus", &adapter->linkStatus);
    item("status", &status);
    item("vrrsSelected", &adapter->revision);
    item("uvrsSelected", &adapter->uptRevision);
    // Bit 0 of the status is the active flag. A restore sets it without making the shared area
    // valid; Sync does that afterwards when it activates the adapter as before.
    adapter->setup.active = (status & 1) != 0;
}

bool CheckpointDevice(CheckpointState* state, Qevnet3Adapter* adapter) {
    Qevnet3Setup& setup = adapter->setup;
    const CheckpointItems item(state);
    const Arrays array(state);
    CheckpointMisc(item, &setup.misc);
    item("driverSharedPA", &adapter->shared);
    // The || stops at the first part that fails, which can leave setup partly restored.
    if (!CheckpointQueues(state, MACDirection::Transmit, setup.tx, setup.misc.numTxQueues) ||
        !CheckpointQueues(state, MACDirection::Receive, setup.rx, setup.misc.numRxQueues) ||
        !CheckpointInterrupts(item, adapter) || !CheckpointFilters(item, array, adapter)) {
        return false;
    }
    CheckpointRecords(state, array, &setup);
    CheckpointRegisters(item, adapter);
    return Qevnet3_CheckpointPCI(state, adapter);
}

}  // namespace

int32_t Qevnet3_Checkpoint(CheckpointState* state, Qevnet3Adapter* adapter) {
    if (Checkpoint_IsRestoring() && Checkpoint_IsGroupMissing(state)) {
        return CHECKPOINT_DONE;  // the adapter is new to this machine
    }
    if (CheckpointDevice(state, adapter)) {
        // Cleared only after success, so a save that failed leaves the adapter marked as it was.
        adapter->changed = false;
        return CHECKPOINT_DONE;
    }
    // A failed restore may have filled part of the state, so the adapter starts afresh. A failed
    // save must not disturb a running adapter and skips this.
    if (Checkpoint_IsRestoring()) {
        Qevnet3_Reset(adapter, true);
    }
    return CHECKPOINT_FAILED;
}
