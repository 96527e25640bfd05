// Saving and restoring a paravirtual RDMA adapter. Each kind of object is a list: its length, then
// the items of each object under the object's place in the list. Restored objects pass the checks
// of new ones.
//
// No request is under way when the adapter is saved, neither to other machines nor from them. A
// machine that moves to another host keeps its connections, as the others wait for it. From any
// other checkpoint only those within the machine come back.
#include <chrono>
#include <cstring>

#include "devices/zorud/zorudInt.h"
#include "lib/log/log.h"
#include "lib/poll/poll.h"
#include "qev/checkpoint/migrate.h"

namespace {

constexpr const char* kTypes[] = {"SMI",  "GSI", "RC",  "UC",     "UD",
                                  "IPV6", "ETH", "PKT", "XRCINI", "XRCTGT"};
constexpr const char* kStates[] = {"RESET", "INIT", "RTR", "RTS", "SQD", "SQE", "ERR"};

// `move` gets the object that it saves, or null to restore one; it returns false when it can't.
template <typename Object, typename Function>
bool CheckpointList(CheckpointState* state, const std::string& countName,
                    const ZORUDObjTable<Object>& table, Function move) {
    uint32_t count = Checkpoint_IsRestoring() ? 0 : table.Count();
    CheckpointItems{state}(countName, &count);
    int index = 0;
    bool moved = true;
    if (!Checkpoint_IsRestoring()) {
        table.ForEach([&](const Object* object) {
            moved = moved && move(CheckpointItems(state, index), object, index);
            index++;
        });
        return moved;
    }
    for (uint32_t i = 0; i < count && moved; i++) {
        moved = move(CheckpointItems(state, index), nullptr, index);
        index++;
    }
    return moved;
}

// One of a few names; false for any other.
template <size_t kCount>
bool CheckpointName(CheckpointState* state, CheckpointItem item, const char* const (&names)[kCount],
                    uint32_t* value) {
    std::optional<std::string> name;
    if (!Checkpoint_IsRestoring()) {
        name = names[*value];
    }
    if (!Checkpoint_String(state, item, &name) || !name) {
        return false;
    }
    *value = std::find(names, names + kCount, *name) - names;
    return *value < kCount;
}

template <typename Object>
uint32_t HandleOf(const Object* object) {
    return object == nullptr ? kZORUDNoHandle : object->handle;
}

bool CheckpointUC(CheckpointState* state, ZORUDDevice* device) {
    auto& contexts = device->backend->userContexts;
    return CheckpointList(
        state, "UC.Number", contexts,
        [&](const CheckpointItems& item, const ZORUDUserCtx* saved, int index) {
            ZORUDUserCtx context = saved != nullptr ? *saved : ZORUDUserCtx{};
            item("UC.handle", &context.handle);
            Checkpoint_PPN(state, {"UC.uarPPN", index}, &context.doorbellPage);
            return saved != nullptr || context.handle == 0 ||  // the kernel's is there
                   (context.handle != kZORUDNoHandle && contexts.Add(context) != nullptr);
        });
}

bool CheckpointPD(CheckpointState* state, ZORUDDevice* device) {
    ZORUDBackend& backend = *device->backend;
    return CheckpointList(state, "PD.number", backend.pds,
                          [&](const CheckpointItems& item, const VRDMAPD* saved, int) {
                              uint32_t handle = HandleOf(saved);
                              uint32_t context = saved ? saved->userContext->handle : 0;
                              item("PD.handle", &handle);
                              item("PD.ucHandle", &context);
                              ZORUDUserCtx* const owner = backend.userContexts.Find(context);
                              return saved != nullptr ||
                                     (owner != nullptr && handle != kZORUDNoHandle &&
                                      ZORUD_PDCreate(device, owner, handle) != nullptr);
                          });
}

bool CheckpointCQ(CheckpointState* state, ZORUDDevice* device) {
    ZORUDBackend& backend = *device->backend;
    return CheckpointList(state, "CQ.number", backend.cqs,
                          [&](const CheckpointItems& item, const VRDMACQ* saved, int) {
                              VRDMACQ cq = saved != nullptr ? *saved : VRDMACQ{};
                              uint32_t context = HandleOf(cq.userContext);
                              item("CQ.handle", &cq.handle);
                              item("CQ.ucHandle", &context);
                              item("CQ.numCQEs", &cq.numCQEs);
                              item("CQ.numPages", &cq.ring.numPages);
                              item("CQ.flags", &cq.armed);
                              item("CQ.pageDirPA", &cq.ring.directory);
                              cq.userContext = backend.userContexts.Find(context);
                              return saved != nullptr || (cq.handle != kZORUDNoHandle &&
                                                          ZORUD_CQCreate(device, cq) != nullptr);
                          });
}

bool CheckpointMR(CheckpointState* state, ZORUDDevice* device) {
    ZORUDBackend& backend = *device->backend;
    return CheckpointList(state, "MR.number", backend.mrs,
                          [&](const CheckpointItems& item, const VRDMAMR* saved, int) {
                              VRDMAMR mr = saved != nullptr ? *saved : VRDMAMR{};
                              uint32_t pd = HandleOf(mr.pd);
                              uint32_t kind = mr.kind;
                              item("MR.handle", &mr.handle);
                              item("MR.pdHandle", &pd);
                              item("MR.lkey", &mr.lkey);
                              item("MR.rkey", &mr.rkey);
                              item("MR.accessFlags", &mr.access);
                              item("MR.flags", &kind);
                              item("MR.startVa", &mr.start);
                              item("MR.len", &mr.length);
                              item("MR.numPages", &mr.pages.numPages);
                              item("MR.pageDirPA", &mr.pages.directory);
                              if (saved != nullptr) {
                                  return true;
                              }
                              mr.pd = backend.pds.Find(pd);
                              mr.kind = static_cast<ZORUDMRKind>(kind);
                              VRDMAMR* const restored = mr.handle == kZORUDNoHandle
                                                            ? nullptr
                                                            : ZORUD_MRCreate(device, mr);
                              if (restored != nullptr) {  // the driver may have changed the keys
                                  restored->lkey = mr.lkey;
                                  restored->rkey = mr.rkey;
                              }
                              return restored != nullptr;
                          });
}

bool CheckpointSRQ(CheckpointState* state, ZORUDDevice* device) {
    ZORUDBackend& backend = *device->backend;
    return CheckpointList(state, "SRQ.number", backend.srqs,
                          [&](const CheckpointItems& item, const VRDMASRQ* saved, int) {
                              VRDMASRQ srq = saved != nullptr ? *saved : VRDMASRQ{};
                              uint32_t pd = HandleOf(srq.pd);
                              item("SRQ.handle", &srq.handle);
                              item("SRQ.attr.maxWr", &srq.attributes.maxWRs);
                              item("SRQ.attr.maxSge", &srq.attributes.maxSGEs);
                              item("SRQ.attr.srqLimit", &srq.attributes.limit);
                              item("SRQ.pdHandle", &pd);
                              item("SRQ.numPages", &srq.ring.numPages);
                              item("SRQ.elemSize", &srq.slotSize);
                              item("SRQ.maxElems", &srq.numSlots);
                              item("SRQ.pageDirPA", &srq.ring.directory);
                              item("SRQ.type", &srq.type);
                              item("SRQ.stgCnt", &srq.stagingCount);
                              item("SRQ.stgIndex", &srq.stagingIndex);
                              srq.pd = backend.pds.Find(pd);
                              return saved != nullptr || (srq.handle != kZORUDNoHandle &&
                                                          ZORUD_SRQCreate(device, srq) != nullptr);
                          });
}

// ---- Queue pairs -------------------------------------------------------------------------------

constexpr int32_t kSmallestMTU = 256;

bool Moves() {
    const int type = Migrate_GetMigrationType();
    return type == MIGRATION_SKELP || type == MIGRATION_FSR;
}

void CheckpointAttributes(CheckpointState* state, int index, ZORUDQPAttributes* attributes) {
    const CheckpointItems item(state, index);
    item("QP.qkey", &attributes->qkey);
    item("QP.rqPsn", &attributes->rqPSN);
    item("QP.sqPsn", &attributes->sqPSN);
    item("QP.destHandle", &attributes->destination);
    item("QP.accessFlags", &attributes->access);
    item("QP.pkeyIndex", &attributes->pkeyIndex);
    item("QP.maxReadAtomic", &attributes->maxReads);
    item("QP.maxDestReadAtomic", &attributes->maxResponderReads);
    item("QP.minRnrTimer", &attributes->minRNRTimer);
    item("QP.portNum", &attributes->port);
    item("QP.timeout", &attributes->timeout);
    item("QP.retryCount", &attributes->retryCount);
    item("QP.rnrRetry", &attributes->rnrRetry);

    ZORUDAddress& address = attributes->address;
    Checkpoint_Block(state, {"QP.route.dgid", index}, address.gid, sizeof address.gid);
    item("QP.route.flow_label", &address.flowLabel);
    item("QP.route.sgid_index", &address.sourceGIDIndex);
    item("QP.route.hop_limit", &address.hopLimit);
    item("QP.route.traffic_class", &address.trafficClass);
    item("QP.ahAttr.sl", &address.serviceLevel);
    item("QP.ahAttr.src_path_bits", &address.sourcePathBits);
    item("QP.ahAttr.static_rate", &address.staticRate);
    item("QP.ahAttr.ah_flags", &address.flags);
    item("QP.ahAttr.port_num", &address.port);
    Checkpoint_Block(state, {"QP.ahAttr.dmac", index}, address.mac, sizeof address.mac);
}

// Whether both ends of a connection belong to this machine.
bool IsWithinMachine(const ZORUDDevice& device, const VRDMAQP& qp) {
    const uint32_t state = qp.attributes.state;
    const ZORUDGID gid = std::to_array(qp.attributes.address.gid);
    const auto& gids = device.shared->gids;
    return qp.type == ZORUD_QP_RC && state >= ZORUD_QPS_RTR && state != ZORUD_QPS_ERR &&
           gid != ZORUDGID{} && std::find(std::begin(gids), std::end(gids), gid) != std::end(gids);
}

bool CheckpointOneQP(CheckpointState* state, ZORUDDevice* device, const VRDMAQP* saved, int index) {
    const CheckpointItems item(state, index);
    const VRDMAQP qp = saved != nullptr ? *saved : VRDMAQP{};
    ZORUDQPAttributes attributes = qp.attributes;
    ZORUDCreateQP request = {.directory = qp.ring.directory,
                             .pd = HandleOf(qp.pd),
                             .sendCQ = HandleOf(qp.sendCQ),
                             .recvCQ = HandleOf(qp.recvCQ),
                             .srq = HandleOf(qp.srq),
                             .caps = attributes.caps,
                             .maxAtomicArgument = qp.maxAtomicArgument};
    uint32_t handle = qp.handle;
    uint32_t type = qp.type;
    uint32_t signalAll = qp.signalAll;
    uint32_t numPages = qp.ring.numPages;
    uint32_t numSendPages = qp.numSendPages;
    int32_t mtu = kSmallestMTU / 2 << attributes.pathMTU;
    item("QP.handle", &handle);
    if (!CheckpointName(state, {"QP.type", index}, kTypes, &type) ||
        !CheckpointName(state, {"QP.state", index}, kStates, &attributes.state)) {
        return false;
    }
    Checkpoint_Int32(state, {"QP.pathMtu", index}, &mtu);
    item("QP.signalAll", &signalAll);
    item("QP.caps.maxSendWr", &request.caps.maxSendWRs);
    item("QP.caps.maxRecvWr", &request.caps.maxRecvWRs);
    item("QP.caps.maxSendSge", &request.caps.maxSendSGEs);
    item("QP.caps.maxRecvSge", &request.caps.maxRecvSGEs);
    item("QP.caps.maxInlineData", &request.caps.maxInlineData);
    item("QP.pdHandle", &request.pd);
    item("QP.scqHandle", &request.sendCQ);
    item("QP.rcqHandle", &request.recvCQ);
    item("QP.totalPages", &numPages);
    item("QP.sq.numPages", &numSendPages);
    item("QP.pageDirPA", &request.directory);
    item("QP.maxAtomicArg", &request.maxAtomicArgument);
    item("QP.srqHandle", &request.srq);
    uint8_t isEstablished = qp.connection.isEstablished;
    uint16_t sgeOffset = qp.send.sgeOffset - sizeof(ZORUDSendWR);  // follows from the argument
    item("QP.connEstablished", &isEstablished);
    item("QP.sqSgeOffset", &sgeOffset);
    CheckpointAttributes(state, index, &attributes);
    if (saved != nullptr) {
        return true;
    }
    if (handle == kZORUDNoHandle || std::max(numPages, numSendPages) > UINT16_MAX) {
        return false;
    }
    request.numPages = numPages;
    request.numSendPages = numSendPages;
    request.signalAll = signalAll != 0;
    request.type = type;
    request.usesSRQ = request.srq != kZORUDNoHandle;
    VRDMAQP* const restored = ZORUD_QPCreate(device, request, handle);
    if (restored == nullptr) {
        return false;
    }
    attributes.caps = restored->attributes.caps;
    attributes.pathMTU = 1;
    while (attributes.pathMTU < 5 && kSmallestMTU / 2 << attributes.pathMTU != mtu) {
        attributes.pathMTU++;
    }
    restored->attributes = attributes;
    restored->connection.isEstablished = isEstablished != 0;
    if (restored->type == ZORUD_QP_RC && !Moves() && !IsWithinMachine(*device, *restored)) {
        restored->attributes.state = ZORUD_QPS_ERR;
        restored->flushes = true;
    }
    return true;
}

bool CheckpointQP(CheckpointState* state, ZORUDDevice* device) {
    return CheckpointList(state, "QP.number", device->backend->qps,
                          [&](const CheckpointItems&, const VRDMAQP* saved, int index) {
                              return CheckpointOneQP(state, device, saved, index);
                          });
}

// ---- Peers -------------------------------------------------------------------------------------

constexpr uint32_t kMaxPeers = 4096;
constexpr uint32_t kRediscoveries = 7;
constexpr int64_t kRediscoveryUs = 2'000'000;

void NotePeers(ZORUDDevice* device) {
    device->savedPeers.clear();
    for (const ZORUDPeer& peer : device->host->GetPeers()) {
        device->savedPeers.push_back(peer.key);
    }
}

bool CheckpointPeers(CheckpointState* state, ZORUDDevice* device) {
    const bool isRestoring = Checkpoint_IsRestoring();
    std::vector<ZORUDPeerKey>& keys = device->savedPeers;
    if (!isRestoring) {
        NotePeers(device);
    }
    auto count = static_cast<uint32_t>(keys.size());
    CheckpointItems{state}("TCP.peer.peerCount", &count);
    if (count > kMaxPeers) {
        return false;
    }
    keys.resize(count);
    for (int index = 0; ZORUDPeerKey & key : keys) {
        const auto block = [&](const char* name, auto* bytes) {
            Checkpoint_Block(state, {name, index}, bytes->data(), bytes->size());
        };
        block("TCP.peer.dgid", &key.remoteGID);
        block("TCP.peer.sgid", &key.localGID);
        block("TCP.peer.dmac", &key.remoteMAC);
        block("TCP.peer.smac", &key.localMAC);
        CheckpointItems(state, index)("TCP.peer.vlan", &key.vlan);
        if (!isRestoring || Checkpoint_HasItem(state, {"TCP.peer.initiatorDmac", index})) {
            block("TCP.peer.initiatorDmac", &key.initiatorMAC);
        }
        index++;
    }
    return true;
}

// Looks for the saved peers until there are links to all.
void Rediscover(void* data) {
    auto* const device = static_cast<ZORUDDevice*>(data);
    bool isPending = false;
    for (const ZORUDPeerKey& key : device->savedPeers) {
        isPending = device->host->Connect(key, true) == ZORUDPath::Pending || isPending;
    }
    device->rediscoveries = isPending ? device->rediscoveries - 1 : 0;
    if (device->rediscoveries != 0) {
        Poll_CallbackRTime(Rediscover, device, kRediscoveryUs, false, device->lock);
    }
}

void StartRediscovery(ZORUDDevice* device) {
    ZORUD_StopRediscovery(device);
    if (!device->savedPeers.empty()) {
        device->rediscoveries = kRediscoveries;
        Rediscover(device);
    }
}

// ---- Modes -------------------------------------------------------------------------------------

// For all requests together: a machine must not be stopped for long because others have vanished.
constexpr std::chrono::seconds kDrainTime{15};

bool Stun(ZORUDDevice* device) {
    ZORUDHost* const host = device->host;
    const ZORUDBackend& backend = *device->backend;
    const bool moves = Moves();
    device->isHeld = true;
    if (device->state != ZORUDState::LinkDown) {
        const auto end = std::chrono::steady_clock::now() + kDrainTime;
        std::vector<ZORUDGID> silent;  // one such machine must not use up the time of all
        backend.qps.ForEach([&](VRDMAQP* qp) {
            const ZORUDGID gid = std::to_array(qp->attributes.address.gid);
            while (qp->connection.IsBusy() && std::chrono::steady_clock::now() < end &&
                   std::find(silent.begin(), silent.end(), gid) == silent.end()) {
                if (!host->Wait(gid)) {
                    silent.push_back(gid);
                }
            }
            if (qp->connection.IsBusy()) {
                ZORUD_QPFail(device, qp);
            }
        });
        host->Drain(moves);
        device->hasLeft = moves;
    }
    backend.qps.ForEach([&](VRDMAQP* qp) {
        if (qp->connection.receive) {
            ZORUD_QPFail(device, qp);  // the rest of the message hasn't come in time
        }
    });
    // The host may know the regions' keys and the queue pairs' state better than the adapter.
    backend.mrs.ForEach(
        [host](VRDMAMR* mr) { std::ignore = mr->kind != ZORUD_MR_FAST || host->FastRegState(mr); });
    return backend.qps.All([&](VRDMAQP* qp) {
        return host->QueryQP(qp) && (moves || ZORUD_QPReplay(device, qp));
    }) && backend.srqs.All([host](VRDMASRQ* srq) { return host->SaveSRQ(srq); }) &&
           backend.mrs.All([host](VRDMAMR* mr) { return host->RegisterMR(mr); });
}

// Completes the work of connections that the checkpoint or the end of their other queue pair has
// cut, and lets requests go.
void GoOn(ZORUDDevice* device) {
    const ZORUDBackend& backend = *device->backend;
    device->isHeld = false;
    backend.qps.ForEach([&](VRDMAQP* qp) {
        if (std::exchange(qp->flushes, false) ||
            (IsWithinMachine(*device, *qp) &&
             backend.qps.Find(qp->attributes.destination) == nullptr)) {
            ZORUD_QPFail(device, qp);
        }
    });
    ZORUD_KickAll(device);
}

// ---- Registers ---------------------------------------------------------------------------------

void CheckpointRegisters(CheckpointState* state, ZORUDDevice* device, bool* isActive) {
    const CheckpointItems item(state);
    ZORUDSharedState& shared = *device->shared;
    item("active", isActive);
    item("err", &device->error);
    item("icr", &device->cause);
    item("imr", &device->mask);
    item("pending", &shared.pending);
    item("dsrPA", &device->sharedRegion);
    item("driverVersion", &device->driverVersion);
    item("guestOS", &device->guestOS);
    item("cmdSlotPA", &device->commandSlot);
    item("respSlotPA", &device->responseSlot);
    item("uarPPN", &device->doorbellPage);
    item("async.numPages", &shared.events.numPages);
    item("async.pageDirPA", &shared.events.directory);
    item("cqNotify.numPages", &shared.completions.numPages);
    item("cqNotify.pageDirPA", &shared.completions.directory);
    for (int i = 0; auto& bind : device->binds) {
        const CheckpointItems slot(state, i);
        Checkpoint_Block(state, {"gid", i}, shared.gids[i].data(), shared.gids[i].size());
        slot("gid.mtu", &bind.mtu);
        slot("gid.vlan", &bind.vlan);
        slot("gid.type", &bind.type);
        i++;
    }
}

bool CheckpointDevice(CheckpointState* state, ZORUDDevice* device) {
    bool isActive = device->state != ZORUDState::Inactive;
    CheckpointRegisters(state, device, &isActive);
    if (isActive && Checkpoint_IsRestoring()) {
        if (!ZORUD_StartBackend(device)) {
            Warning("ZORUD: TCP: Failed to initialize TCP endpoint on restore\n");
            return false;
        }
        device->state = ZORUDState::Active;
    }
    return (!isActive || (CheckpointUC(state, device) && CheckpointPD(state, device) &&
                          CheckpointCQ(state, device) && CheckpointMR(state, device) &&
                          CheckpointSRQ(state, device) && CheckpointQP(state, device) &&
                          CheckpointPeers(state, device))) &&
           ZORUD_PCICheckpoint(state, device);
}

}  // namespace

bool ZORUD_Checkpoint(CheckpointState* state, ZORUDDevice* device) {
    if (Checkpoint_IsRestoring()) {
        ZORUD_Reset(device);
    }
    const bool done = CheckpointDevice(state, device);
    if (!done && Checkpoint_IsRestoring()) {
        ZORUD_Reset(device);
    }
    return done;
}

void ZORUD_StopRediscovery(ZORUDDevice* device) {
    if (std::exchange(device->rediscoveries, 0) != 0) {
        Poll_CallbackRemoveRTime(Rediscover, device, false);
    }
}

bool ZORUD_CheckpointMode(ZORUDDevice* device, CheckpointMode mode) {
    if (device->backend == nullptr) {
        return true;
    }
    const ZORUDBackend& backend = *device->backend;
    ZORUDHost* const host = device->host;
    switch (mode) {
        case CHECKPOINT_MODE_STUNNING:
            return Stun(device);
        case CHECKPOINT_MODE_RESTORE_SYNC:  // no other mode follows
            if (!ZORUD_RegisterObjects(device)) {
                return false;
            }
            GoOn(device);
            if (Moves()) {
                StartRediscovery(device);
            }
            return true;
        case CHECKPOINT_MODE_CONTINUE_SYNC: {
            const bool done = backend.mrs.All([host](VRDMAMR* mr) {
                return host->RegisterMR(mr);
            }) && backend.srqs.All([host](VRDMASRQ* srq) { return host->RestoreSRQ(srq); });
            host->Resume();  // in any case: other machines wait for it
            GoOn(device);
            if (std::exchange(device->hasLeft, false)) {
                NotePeers(device);
                StartRediscovery(device);  // it stays, after all
            }
            return done;
        }
        default:
            return true;
    }
}
