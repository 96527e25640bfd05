// The commands of a paravirtual RDMA adapter. The driver puts one at a time into the command slot.
#include <cstring>

#include "devices/zorud/zorudInt.h"
#include "qev/main/config/hwversionQEV.h"

namespace {

// What a handler reports to Dispatch. Answered and AnsweredFailure have a response written, with
// error 0 and 255; Done and Failed write none. Both failures end in device->error.
enum class Result { Failed, Done, Answered, AnsweredFailure };

Result DoneIf(bool condition) { return condition ? Result::Done : Result::Failed; }

// A null object is how the creating functions report failure. It becomes Failed, so no response is
// written and the driver learns of it from device->error alone.
template <typename Object>
Result AnswerHandle(const Object* object, ZORUDResponse* response) {
    if (object == nullptr) {
        return Result::Failed;
    }
    response->words[0] = object->handle;
    return Result::Answered;
}

// ---- The port ----------------------------------------------------------------------------------

constexpr uint32_t kPortActive = 4, kPortDown = 1;
constexpr uint32_t kPortCaps = 0x10000, kPortCapRoCEv2 = 0x4000000;
constexpr uint32_t kMaxMTU = 5;

// The number n stands for 128 << n bytes: 1024 gives 3. 4096, and any size not listed, gives 5.
// HasValidAttributes undoes this coding for the path MTU of a queue pair.
uint32_t MTUNumber(uint32_t bytes) {
    switch (bytes) {
        case 256:
            return 1;
        case 512:
            return 2;
        case 1024:
            return 3;
        case 2048:
            return 4;
        default:
            return kMaxMTU;
    }
}

Result QueryPort(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse* response) {
    if (request.port > device->caps.numPorts) {
        return Result::Failed;
    }
    // Every device state but Active is reported as a port that is down. The active MTU is read
    // from the shared area each time, so the answer follows a change there.
    const ZORUDPortAttributes port = {
        .state = device->state == ZORUDState::Active ? kPortActive : kPortDown,
        .maxMTU = kMaxMTU,
        .activeMTU = MTUNumber(device->shared->activeMTU),
        .gidTableLength = kZORUDGIDs,
        .capabilities =
            kPortCaps | (HWVersionQEV_ConfigGetBool("zorud.rocev2") ? kPortCapRoCEv2 : 0),
        .maxMessageSize = INT32_MAX,
        .pkeyTableLength = 1,
        .maxVLs = 1,
        .activeWidth = 1,
        .activeSpeed = 1,
        .physicalState = 5};
    memcpy(response->words, &port, sizeof port);
    return Result::Answered;
}

Result QueryPKey(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse* response) {
    if (request.port > device->caps.numPorts || request.index >= device->caps.pkeyTableLength) {
        return Result::Failed;
    }
    // The default partition key with full membership, whatever index has passed the check.
    // QueryPort reports a table of one entry to match.
    response->words[0] = UINT16_MAX;
    return Result::Answered;
}

Result CreateBind(ZORUDDevice* device, const ZORUDCreateBind& request, ZORUDResponse*) {
    ZORUDGID gid;
    memcpy(gid.data(), request.gid, sizeof gid);
    // The index is tested first because it selects the slots written below. has_single_bit turns
    // down 0 and combinations such as 3, and the mask then turns down a type that the adapter
    // doesn't offer. The host is asked last, so a request refused here for another reason leaves
    // nothing behind in it.
    if (request.index >= std::size(device->binds) || !std::has_single_bit(request.gidType) ||
        (request.gidType & device->caps.gidTypes) == 0 ||
        !device->host->AddGID(gid, request.index, request.mtu, request.vlan)) {
        return Result::Failed;
    }
    device->shared->gids[request.index] = gid;
    device->binds[request.index] = {request.mtu, request.vlan, request.gidType};
    // Posted after both tables are filled, so that the event never precedes the entry it is about.
    device->host->PostEvent(ZORUD_EVENT_PORT_ACTIVE, 0);
    return Result::Done;
}

Result DestroyBind(ZORUDDevice* device, const ZORUDDestroyBind& request, ZORUDResponse*) {
    if (request.index >= std::size(device->binds)) {
        return Result::Failed;
    }
    ZORUDGID& gid = device->shared->gids[request.index];
    // The driver has to name the slot and also the GID in it. A stale request therefore doesn't
    // remove a GID that has taken the place of the one it meant.
    if (memcmp(gid.data(), request.gid, sizeof gid) != 0 ||
        !device->host->RemoveGID(gid, request.index)) {
        return Result::Failed;
    }
    // `gid` refers to the slot itself, so the old value is saved before the slot is emptied. That
    // has to happen before ZORUD_LinkLost, which also deals with queue pairs whose own GID has
    // become all zero.
    const ZORUDGID removed = std::exchange(gid, {});
    device->binds[request.index] = {};
    device->host->PostEvent(ZORUD_EVENT_PORT_ERROR, 0);
    ZORUD_LinkLost(device, removed);
    return Result::Done;
}

// ---- Contexts, domains, regions and completion queues ------------------------------------------

Result CreateUC(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse* response) {
    // For this command the handle field of the request carries the doorbell page. The handle of
    // the new context is the one that goes back in the response.
    return AnswerHandle(device->backend->userContexts.Add({.doorbellPage = request.handle}),
                        response);
}

Result DestroyUC(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse*) {
    ZORUDUserCtx* const context = device->backend->userContexts.Find(request.handle);
    if (context == nullptr || context->handle == 0) {  // the kernel's
        return Result::Failed;
    }
    ZORUD_UCDestroy(device, context);
    return Result::Done;
}

Result CreatePD(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse* response) {
    // Here the handle of the request names the user context that the domain is created in, not a
    // domain.
    ZORUDUserCtx* const context = device->backend->userContexts.Find(request.handle);
    return context == nullptr ? Result::Failed
                              : AnswerHandle(ZORUD_PDCreate(device, context), response);
}

Result DestroyPD(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse*) {
    VRDMAPD* const pd = device->backend->pds.Find(request.handle);
    if (pd != nullptr) {
        ZORUD_PDDestroy(device, pd);
    }
    // After the destruction `pd` is only compared with null and not followed.
    return DoneIf(pd != nullptr);
}

Result CreateMR(ZORUDDevice* device, const ZORUDCreateMR& request, ZORUDResponse* response) {
    VRDMAPD* const pd = device->backend->pds.Find(request.pd);
    const VRDMAMR* const mr =
        ZORUD_MRCreate(device, {.pd = pd,
                                .access = request.access,
                                .kind = static_cast<ZORUDMRKind>(request.kind),
                                .start = request.start,
                                .length = request.length,
                                .pages = {request.numPages, request.directory}});
    if (mr == nullptr) {
        return Result::Failed;
    }
    // With shiftsKeys set, the driver gets the handle above a zero low byte: handle 5 is returned
    // as 0x500. DestroyMR takes the shift back, so both must go by the same flag.
    response->words[0] = device->shared->shiftsKeys != 0 ? mr->handle << 8 : mr->handle;
    response->words[1] = mr->lkey;
    response->words[2] = mr->rkey;
    return Result::Answered;
}

Result DestroyMR(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse*) {
    const bool shiftsKeys = device->shared->shiftsKeys != 0;
    // Undoes the shift of CreateMR: 0x500 gives 5. So would 0x503, which is why the low byte is
    // tested as well below.
    const uint32_t handle = shiftsKeys ? request.handle >> 8 : request.handle;
    VRDMAMR* const mr = device->backend->mrs.Find(handle);
    // One of the other keys of a region doesn't name it here.
    if (mr == nullptr || mr->handle != handle || (shiftsKeys && request.handle % 256 != 0)) {
        return Result::Failed;
    }
    ZORUD_MRDestroy(device, mr);
    return Result::Done;
}

Result CreateCQ(ZORUDDevice* device, const ZORUDCreateCQ& request, ZORUDResponse* response) {
    // Set before the outcome is known. When the creation fails, the response isn't written and the
    // driver doesn't see this word. AnswerHandle fills word 0.
    response->words[1] = request.numCQEs;
    return AnswerHandle(
        ZORUD_CQCreate(device,
                       {.userContext = device->backend->userContexts.Find(request.userContext),
                        .numCQEs = request.numCQEs,
                        .ring = {request.numPages, request.directory}}),
        response);
}

// Refuses every resize. The function is still needed, since kHandlers is indexed by the command
// number and can't have a gap.
Result ResizeCQ(ZORUDDevice*, const ZORUDHandleRequest&, ZORUDResponse*) { return Result::Failed; }

Result DestroyCQ(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse*) {
    VRDMACQ* const cq = device->backend->cqs.Find(request.handle);
    // ZORUD_CQDestroy may refuse in its turn, and the driver can't tell that from an unknown
    // handle.
    return DoneIf(cq != nullptr && ZORUD_CQDestroy(device, cq));
}

// ---- Shared receive queues ---------------------------------------------------------------------

VRDMASRQ* FindSRQ(const ZORUDDevice& device, uint32_t handle) {
    // Without hasSRQs no handle is found, so that modify, query and destroy fail just as they do
    // for an unknown queue.
    return device.shared->hasSRQs != 0 ? device.backend->srqs.Find(handle) : nullptr;
}

Result CreateSRQ(ZORUDDevice* device, const ZORUDCreateSRQ& request, ZORUDResponse* response) {
    const ZORUDSRQAttributes& attributes = request.attributes;
    if (request.type != 0) {
        return Result::Failed;
    }
    return AnswerHandle(
        ZORUD_SRQCreate(device,
                        {.pd = device->backend->pds.Find(request.pd),
                         .attributes = {attributes.maxWRs, attributes.maxSGEs, attributes.limit},
                         .ring = {request.numPages, request.directory}}),
        response);
}

Result ModifySRQ(ZORUDDevice* device, const ZORUDModifySRQ& request, ZORUDResponse*) {
    VRDMASRQ* const srq = FindSRQ(*device, request.srq);
    const bool setsLimit = (request.mask & ZORUD_SRQ_LIMIT) != 0;
    // A request with the resize bit fails as a whole, even when it sets a limit too. The limit may
    // equal maxWRs but not exceed it. The host comes last, and the stored limit changes only once
    // it has agreed.
    if (srq == nullptr || (request.mask & ZORUD_SRQ_RESIZE) != 0 ||
        (setsLimit && request.attributes.limit > srq->attributes.maxWRs) ||
        !device->host->ModifySRQ(srq, request.attributes)) {
        return Result::Failed;
    }
    if (setsLimit) {
        srq->attributes.limit = request.attributes.limit;
    }
    return Result::Done;
}

Result QuerySRQ(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse* response) {
    VRDMASRQ* const srq = FindSRQ(*device, request.handle);
    // The host gets a pointer to the stored limit, so what it writes there is part of the copy
    // below.
    if (srq == nullptr || !device->host->QuerySRQ(srq, &srq->attributes.limit)) {
        return Result::Failed;
    }
    memcpy(response->words, &srq->attributes, sizeof srq->attributes);
    return Result::Answered;
}

Result DestroySRQ(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse*) {
    VRDMASRQ* const srq = FindSRQ(*device, request.handle);
    return DoneIf(srq != nullptr && ZORUD_SRQDestroy(device, srq));
}

// ---- Queue pairs -------------------------------------------------------------------------------

Result CreateQP(ZORUDDevice* device, const ZORUDCreateQP& request, ZORUDResponse* response) {
    return AnswerHandle(ZORUD_QPCreate(device, request), response);
}

bool HasValidAttributes(const ZORUDDevice& device, uint32_t mask,
                        const ZORUDQPAttributes& attributes) {
    const ZORUDDeviceCaps& caps = device.caps;
    const uint32_t mtu = attributes.pathMTU;
    const auto isSet = [mask](ZORUDQPMask bit) { return (mask & bit) != 0; };
    // An attribute counts only when its mask bit is set. The path MTU is the number n for 128 << n
    // bytes: with an active MTU of 1024, 3 passes and 4, which is 2048 bytes, doesn't. The range
    // test comes first and so bounds the shift.
    return (!isSet(ZORUD_QPM_PATH_MTU) ||
            (mtu >= 1 && mtu <= kMaxMTU && 128u << mtu <= device.shared->activeMTU)) &&
           (!isSet(ZORUD_QPM_PKEY_INDEX) || attributes.pkeyIndex < caps.pkeyTableLength) &&
           (!isSet(ZORUD_QPM_PORT) || attributes.port <= caps.numPorts) &&
           (!isSet(ZORUD_QPM_MAX_READS) || attributes.maxReads <= caps.maxReads) &&
           (!isSet(ZORUD_QPM_MAX_RESPONDER_READS) || attributes.maxResponderReads <= caps.maxReads);
}

Result ModifyQP(ZORUDDevice* device, const ZORUDModifyQP& request, ZORUDResponse*) {
    VRDMAQP* const qp = device->backend->qps.Find(request.qp);
    if (qp == nullptr) {
        return Result::Failed;
    }
    // Bits outside ZORUD_QPM_ALL are dropped without an error, and nothing below sees them.
    const uint32_t mask = request.mask & ZORUD_QPM_ALL;
    const ZORUDQPAttributes& attributes = request.attributes;
    // The driver may name the state it takes the queue pair to be in, and the transition is then
    // checked from there. Without a new state, `to` equals `from`.
    const uint32_t from =
        (mask & ZORUD_QPM_CURRENT_STATE) != 0 ? attributes.currentState : qp->attributes.state;
    const uint32_t to = (mask & ZORUD_QPM_STATE) != 0 ? attributes.state : from;
    if (!ZORUD_QPCheckTransition(*qp, from, to, mask) ||
        !HasValidAttributes(*device, mask, attributes)) {
        // Unlike an unknown handle, a bad transition or attribute is answered: the driver gets a
        // response with error 255 besides device->error.
        return Result::AnsweredFailure;
    }
    // There is nothing to apply, so ZORUD_QPModify isn't called and no response is written.
    if (from == ZORUD_QPS_RESET && to == ZORUD_QPS_RESET) {
        return Result::Done;
    }
    return ZORUD_QPModify(device, qp, static_cast<ZORUDQPState>(to), mask, attributes)
               ? Result::Answered
               : Result::AnsweredFailure;
}

Result QueryQP(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse* response) {
    VRDMAQP* const qp = device->backend->qps.Find(request.handle);
    // A value above ZORUD_QPM_ALL fails here, whereas ModifyQP drops extra bits. The host is asked
    // before the attributes are copied, so that whatever it updates in the queue pair is in the
    // answer.
    if (qp == nullptr || request.reserved > ZORUD_QPM_ALL || !device->host->QueryQP(qp)) {
        return Result::Failed;
    }
    // Works on a copy, so that the values set for the driver don't get into the queue pair's own
    // attributes.
    ZORUDQPAttributes attributes = qp->attributes;
    attributes.currentState = attributes.state;
    attributes.port = 1;
    attributes.pkeyIndex = 0;
    memcpy(response->words, &attributes, sizeof attributes);
    return Result::Answered;
}

Result DestroyQP(ZORUDDevice* device, const ZORUDHandleRequest& request, ZORUDResponse*) {
    VRDMAQP* const qp = device->backend->qps.Find(request.handle);
    if (qp != nullptr) {
        ZORUD_QPDestroy(device, qp);
    }
    return DoneIf(qp != nullptr);
}

// ---- Dispatch ----------------------------------------------------------------------------------

using RequestBytes = std::array<uint8_t, kZORUDRequestSize>;
using Handler = Result (*)(ZORUDDevice*, const RequestBytes&, ZORUDResponse*);

// Serves only inside decltype, so it needs no body. The compiler deduces Request from the
// signature of a handler, which gives ZORUDCreateMR for CreateMR.
template <typename Request>
Request RequestOf(Result (*)(ZORUDDevice*, const Request&, ZORUDResponse*));

// Gives handlers with different request types one signature, so that they fit into a table. The
// bytes are copied into a typed object instead of being cast, which avoids trouble with alignment
// and aliasing, and the assertion keeps that copy within the array.
template <auto kHandler>
Result Run(ZORUDDevice* device, const RequestBytes& bytes, ZORUDResponse* response) {
    decltype(RequestOf(kHandler)) request;
    static_assert(sizeof request <= kZORUDRequestSize);
    memcpy(&request, bytes.data(), sizeof request);
    return kHandler(device, request, response);
}

constexpr Handler kHandlers[] = {
    // by ZORUDCommand
    Run<QueryPort>,  Run<QueryPKey>,   Run<CreatePD>,  Run<DestroyPD>, Run<CreateMR>,
    Run<DestroyMR>,  Run<CreateCQ>,    Run<ResizeCQ>,  Run<DestroyCQ>, Run<CreateQP>,
    Run<ModifyQP>,   Run<QueryQP>,     Run<DestroyQP>, Run<CreateUC>,  Run<DestroyUC>,
    Run<CreateBind>, Run<DestroyBind>, Run<CreateSRQ>, Run<ModifySRQ>, Run<QuerySRQ>,
    Run<DestroySRQ>,
};
// Catches a missing or surplus handler at compile time, but not two that have changed places.
static_assert(std::size(kHandlers) == ZORUD_CMD_DESTROY_SRQ + 1);

Result Dispatch(ZORUDDevice* device) {
    // Holds the only copy taken of the command. The header and the typed request both come from
    // it, so they agree even if the guest rewrites the slot meanwhile.
    RequestBytes bytes;
    ZORUDRequestHeader header;
    ZORUDResponse response;
    // Nothing is created whose handle couldn't be delivered.
    if (device->backend == nullptr ||
        !ZORUD_CopyGuest(*device, device->commandSlot, bytes.data(), bytes.size(),
                         ZORUDCopy::FromGuest) ||
        !ZORUD_CopyGuest(*device, device->responseSlot, &response, sizeof response,
                         ZORUDCopy::FromGuest)) {
        return Result::Failed;
    }
    memcpy(&header, bytes.data(), sizeof header);
    if (header.command >= std::size(kHandlers)) {
        return Result::Failed;
    }
    // Replaces what the trial read of the response slot brought in, so that words which a handler
    // doesn't set hold no old contents.
    response = {.cookie = header.cookie, .acknowledgement = header.command | kZORUDAcknowledged};
    const Result result = kHandlers[header.command](device, bytes, &response);
    if (result == Result::Answered || result == Result::AnsweredFailure) {
        response.error = result == Result::Answered ? 0 : UINT8_MAX;
        if (!ZORUD_CopyGuest(*device, device->responseSlot, &response, sizeof response,
                             ZORUDCopy::ToGuest)) {
            // What the handler has done isn't undone here, which is why the slot was tried
            // beforehand.
            return Result::Failed;
        }
        // Raised only once the response is in place. Done and Failed raise nothing.
        ZORUD_RaiseVector(device, ZORUD_VECTOR_COMMAND);
    }
    return result;
}

}  // namespace

// Runs the command in the slot and records either kind of failure. Success doesn't write
// device->error, so an earlier error isn't cleared here.
void ZORUD_DispatchCmd(ZORUDDevice* device) {
    const Result result = Dispatch(device);
    if (result == Result::Failed || result == Result::AnsweredFailure) {
        device->error = kZORUDError;
    }
}
