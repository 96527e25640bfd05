// User contexts, protection domains, memory regions, completion queues and shared receive queues of
// a paravirtual RDMA adapter.
#include "devices/zorud/zorudInt.h"
#include "lib/misc/page.h"

namespace {

// ZORUD_MRCreate tries this many places for them, kZORUDFastKeys handles apart.
constexpr uint32_t kFastRegions = 4;  // without shifted keys
constexpr uint32_t kMaxFastRegisterPages = 128;

bool IsValidMR(const ZORUDDeviceCaps& caps, const VRDMAMR& mr) {
    switch (mr.kind) {
        case ZORUD_MR_MEMORY:
            return mr.start != 0 && mr.length != 0 && mr.length <= caps.maxMRSize &&
                   mr.pages.numPages != 0 && mr.pages.numPages <= kZORUDMaxRingPages &&
                   (mr.access & ZORUD_ACCESS_WINDOW) == 0;
        case ZORUD_MR_DMA:
            // Such a region has no pages of its own, because ZORUD_MRAccess takes its addresses as
            // guest physical ones.
            return mr.access == ZORUD_ACCESS_LOCAL_WRITE && mr.start == 0 &&
                   mr.pages.numPages == 0 && mr.pages.directory == 0;
        case ZORUD_MR_FAST:
            return mr.pages.numPages != 0 && mr.pages.numPages <= kMaxFastRegisterPages;
        default:
            return false;
    }
}

}  // namespace

// Domains go first: destroying them destroys their queue pairs, and ZORUD_CQDestroy refuses a
// completion queue that a queue pair still uses. ForEach has to allow the removal of the object it
// is visiting.
void ZORUD_UCDestroy(ZORUDDevice* device, ZORUDUserCtx* userContext) {
    ZORUDBackend& backend = *device->backend;
    backend.pds.ForEach([&](VRDMAPD* pd) {
        if (pd->userContext == userContext) {
            ZORUD_PDDestroy(device, pd);
        }
    });
    backend.cqs.ForEach([&](VRDMACQ* cq) {
        if (cq->userContext == userContext) {
            // The queue pairs that used it were in domains of the same context.
            std::ignore = ZORUD_CQDestroy(device, cq);
        }
    });
    backend.userContexts.Remove(userContext);
}

// With kZORUDNoHandle the domain is new and the host has to create it too. With any other handle
// it is only entered in the table. The other create functions here make the same distinction.
VRDMAPD* ZORUD_PDCreate(ZORUDDevice* device, ZORUDUserCtx* userContext, uint32_t handle) {
    VRDMAPD* const pd = device->backend->pds.Add({.handle = handle, .userContext = userContext});
    if (pd != nullptr && handle == kZORUDNoHandle && !device->host->CreatePD(pd)) {
        device->backend->pds.Remove(pd);
        return nullptr;
    }
    return pd;
}

// Queue pairs must go before shared receive queues, which can't be destroyed while in use. The
// host hears of the domain's end only after that of everything in it.
void ZORUD_PDDestroy(ZORUDDevice* device, VRDMAPD* pd) {
    ZORUDBackend& backend = *device->backend;
    const auto destroyAll = [&](const auto& table, auto destroy) {
        table.ForEach([&](auto* object) {
            if (object->pd == pd) {
                destroy(device, object);
            }
        });
    };
    destroyAll(backend.mrs, ZORUD_MRDestroy);
    destroyAll(backend.qps, ZORUD_QPDestroy);
    destroyAll(backend.srqs, ZORUD_SRQDestroy);
    device->host->DestroyPD(pd);
    backend.pds.Remove(pd);
}

// Takes the region by value and adds its keys to the copy in the table. Returns null, with nothing
// left in the table, if the region is invalid, the table has no place or the host refuses.
VRDMAMR* ZORUD_MRCreate(ZORUDDevice* device, VRDMAMR mr) {
    ZORUDObjTable<VRDMAMR>& table = device->backend->mrs;
    const bool shiftsKeys = device->shared->shiftsKeys != 0;
    if (mr.pd == nullptr || !IsValidMR(device->caps, mr)) {
        return nullptr;
    }
    const bool isNew = mr.handle == kZORUDNoHandle;
    if (isNew && mr.start != 0 && !ZORUD_InitRing(*device, mr.pages, 0)) {
        return nullptr;
    }
    VRDMAMR* added = nullptr;
    // Without shifted keys the handle itself is the key, so a fast region needs a place at a
    // multiple of kZORUDFastKeys. One that comes with a handle goes back to exactly that place.
    if (mr.kind == ZORUD_MR_FAST && !shiftsKeys && !isNew) {
        added = table.AddAt(mr.handle, mr, kZORUDFastKeys);
    } else if (mr.kind == ZORUD_MR_FAST && !shiftsKeys) {
        for (uint32_t i = 0; i < kFastRegions && added == nullptr; i++) {
            added = table.AddAt(i * kZORUDFastKeys, mr, kZORUDFastKeys);
        }
    } else {
        added = table.Add(mr);
    }
    if (added == nullptr) {
        return nullptr;
    }
    // Shifted, handle 5 gives key 0x500. The low eight bits are free to change, and ZORUD_MRFind
    // drops them.
    added->lkey = shiftsKeys ? added->handle << 8 : added->handle;
    added->rkey = mr.kind == ZORUD_MR_DMA ? UINT32_MAX : added->lkey;
    if (isNew && !device->host->RegisterMR(added)) {
        table.Remove(added);
        return nullptr;
    }
    return added;
}

void ZORUD_MRDestroy(ZORUDDevice* device, VRDMAMR* mr) {
    device->host->DeregisterMR(mr);
    device->backend->mrs.Remove(mr);
}

VRDMACQ* ZORUD_CQCreate(ZORUDDevice* device, VRDMACQ cq) {
    const bool isNew = cq.handle == kZORUDNoHandle;
    // Two pages are the least: one for the indices and one for completions. A new ring has both
    // pairs of indices cleared.
    if (cq.userContext == nullptr || cq.numCQEs == 0 || cq.numCQEs > device->caps.maxCQEs ||
        cq.ring.numPages < 2 || cq.ring.numPages > kZORUDMaxRingPages ||
        (isNew && !ZORUD_InitRing(*device, cq.ring, 2 * sizeof(ZORUDRingIndices)))) {
        return nullptr;
    }
    VRDMACQ* const added = device->backend->cqs.Add(cq);
    if (added != nullptr && isNew && !device->host->CreateCQ(added)) {
        device->backend->cqs.Remove(added);
        return nullptr;
    }
    return added;
}

bool ZORUD_CQDestroy(ZORUDDevice* device, VRDMACQ* cq) {
    // Queue pairs keep bare pointers to their completion queues, so one in use has to stay.
    if (cq->numQPs != 0) {
        return false;
    }
    device->host->DestroyCQ(cq);
    device->backend->cqs.Remove(cq);
    return true;
}

VRDMASRQ* ZORUD_SRQCreate(ZORUDDevice* device, VRDMASRQ srq) {
    const ZORUDDeviceCaps& caps = device->caps;
    const ZORUDSRQAttributes& attributes = srq.attributes;
    const bool isNew = srq.handle == kZORUDNoHandle;
    if (device->shared->hasSRQs == 0 || srq.pd == nullptr || attributes.maxWRs == 0 ||
        attributes.maxWRs > caps.maxSRQWRs || attributes.maxSGEs == 0 ||
        attributes.maxSGEs > caps.maxSRQSGEs) {
        return nullptr;
    }
    // A page of indices and two halves.
    if (srq.ring.numPages < 3 || srq.ring.numPages > kZORUDMaxRingPages ||
        srq.ring.numPages % 2 == 0 || (isNew && !ZORUD_InitRing(*device, srq.ring, kPageSize))) {
        return nullptr;
    }
    // Five pages leave two halves of two pages each. With 4096-byte pages and slots of 64 bytes, a
    // half holds 128 slots, so a request for 100, rounded up to 128, just fits.
    const uint64_t half = (srq.ring.numPages - 1) / 2 * kPageSize;
    srq.slotSize = std::bit_ceil(
        static_cast<uint32_t>(sizeof(ZORUDRecvWR) + srq.attributes.maxSGEs * sizeof(ZORUDSGE)));
    srq.numSlots = std::min<uint64_t>(std::bit_ceil(srq.attributes.maxWRs),
                                      std::bit_floor(half / srq.slotSize));
    VRDMASRQ* const added = device->backend->srqs.Add(srq);
    // The host is told once the slots are laid out, and a refusal takes the queue out of the table
    // again.
    if (added != nullptr && isNew && !device->host->CreateSRQ(added)) {
        device->backend->srqs.Remove(added);
        return nullptr;
    }
    return added;
}

bool ZORUD_SRQDestroy(ZORUDDevice* device, VRDMASRQ* srq) {
    if (srq->numQPs != 0) {
        return false;
    }
    device->host->DestroySRQ(srq);
    device->backend->srqs.Remove(srq);
    return true;
}

// Checks the domain, the key, the state of a fast region and the range, in this order, before it
// touches guest memory. The statuses differ by cause, though ZORUD_SGECopy reports all failures as
// ZORUD_STATUS_PROTECTION.
ZORUDStatus ZORUD_MRAccess(ZORUDDevice* device, VRDMAMR* mr, const VRDMAPD* pd, uint64_t address,
                           std::span<uint8_t> buffer, ZORUDCopy direction) {
    if (mr->pd != pd) {
        return ZORUD_STATUS_BIND_ERROR;
    }
    if (!device->host->KeyValid(*mr)) {
        return ZORUD_STATUS_INVALID_REQUEST;
    }
    if (mr->kind == ZORUD_MR_DMA) {
        return ZORUD_CopyGuest(*device, address, buffer.data(), buffer.size(), direction)
                   ? ZORUD_STATUS_OK
                   : ZORUD_STATUS_BAD_RESPONSE;
    }
    if (mr->kind == ZORUD_MR_FAST && !device->host->FastRegState(mr)) {
        return ZORUD_STATUS_BAD_RESPONSE;
    }
    // A peer chooses the address and the length: no sum of them may wrap around.
    const uint64_t offset = address - mr->start;
    // Below the start the subtraction has wrapped, which the first comparison catches. With length
    // 100 and offset 90, 10 bytes pass and 20 don't. The second comparison keeps the last
    // subtraction from wrapping.
    if (address < mr->start || offset > mr->length || buffer.size() > mr->length - offset) {
        return ZORUD_STATUS_BAD_RESPONSE;
    }
    // The pages begin at the page boundary below the start. With start 0x1234, address 0x1300 has
    // offset 0xCC and lies 0x234 + 0xCC = 0x300 bytes into them.
    return ZORUD_CopyPages(*device, mr->pages, mr->start % kPageSize + offset, buffer.data(),
                           buffer.size(), direction)
               ? ZORUD_STATUS_OK
               : ZORUD_STATUS_BAD_RESPONSE;
}

// With shifted keys, 0x507 finds the region with handle 5, whatever its low bits are at present.
// Finding a region therefore doesn't show that the whole key is valid: that is asked of the host.
VRDMAMR* ZORUD_MRFind(const ZORUDDevice& device, uint32_t key) {
    return device.backend->mrs.Find(device.shared->shiftsKeys != 0 ? key >> 8 : key);
}

ZORUDStatus ZORUD_MRInvalidate(ZORUDDevice* device, const VRDMAPD* pd, uint32_t key) {
    VRDMAMR* const mr = ZORUD_MRFind(*device, key);
    if (mr == nullptr) {
        return ZORUD_STATUS_BIND_ERROR;
    }
    if (mr->pd != pd) {
        return ZORUD_STATUS_PROTECTION;
    }
    return device->host->InvalidateKey(mr, key) ? ZORUD_STATUS_OK : ZORUD_STATUS_BIND_ERROR;
}

// Points an existing fast region at new pages under a new key. The range must fit the pages named:
// with 4096-byte pages, a start at 0xF00 in its page and a length of 0x200 need two.
ZORUDStatus ZORUD_MRFastRegister(ZORUDDevice* device, const VRDMAPD* pd,
                                 const ZORUDFastRegisterWR& wr) {
    VRDMAMR* const mr = ZORUD_MRFind(*device, wr.key);
    // Only the guest's kernel creates regions of this kind. Any other would let a program that has
    // a queue pair map whatever pages it names.
    if (mr == nullptr || mr->pd != pd || mr->kind != ZORUD_MR_FAST || wr.numPages == 0 ||
        wr.numPages > mr->pages.numPages ||
        wr.start % kPageSize + wr.length > wr.numPages * kPageSize) {
        return ZORUD_STATUS_PROTECTION;
    }
    if (!device->host->ReplaceKey(mr, wr.key)) {
        return ZORUD_STATUS_BIND_ERROR;
    }
    mr->length = 0;  // no access before all is checked
    // Keeps the page count the region was created with, not that of the request, since later
    // requests are checked against it.
    const ZORUDRing pages = {mr->pages.numPages, wr.directory};
    if (wr.start != 0 && !ZORUD_InitRing(*device, pages, 0)) {
        return ZORUD_STATUS_GENERAL;
    }
    // Set only once the directory could be read. After a failure above, the length stays zero and
    // ZORUD_MRAccess refuses every access of at least one byte.
    mr->pages = pages;
    mr->start = wr.start;
    mr->length = wr.length;
    mr->access = wr.access;
    mr->rkey = wr.key;
    return device->host->RegisterMR(mr) ? ZORUD_STATUS_OK : ZORUD_STATUS_BIND_ERROR;
}
