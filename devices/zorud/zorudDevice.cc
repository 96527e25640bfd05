// The registers of a paravirtual RDMA adapter: activation, reset, interrupts and doorbells.
#include <atomic>
#include <cstring>

#include "devices/zorud/zorudInt.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/uuid/uuid.h"

namespace {

// What the device offers, whatever its creator asked for.
constexpr uint32_t kMaxWRs = 1024;
constexpr uint32_t kMaxSGEs = 16;
constexpr uint32_t kMaxFastRegisterPages = 128;
constexpr uint32_t kMaxSRQs = 512;

std::atomic_ref<uint32_t> Pending(const ZORUDDevice& device) {
    return std::atomic_ref(device.shared->pending);
}

// ---- Interrupts --------------------------------------------------------------------------------

void SetVector(ZORUDDevice* device, uint32_t vector, bool raise) {
    // Only MSI-X has an interrupt for each vector. Else the cause tells the driver which it is.
    const bool isShared = device->shared->intrMode != ZORUD_INTR_MSIX;
    device->cause |= raise && isShared ? 1u << vector : 0;
    if (device->shared->intrMode == ZORUD_INTR_INTX) {
        IntrSource_Set(&device->sources[0], raise);
    } else if (raise) {
        // A message is sent for each change.
        constexpr uint32_t kAsserted = 0x1, kToggle = 0x8;
        Pending(*device) &= ~(1u << vector);
        IntrSource& source = device->sources[isShared ? 0 : vector];
        IntrSource_Set(&source, (source.level ^ kToggle) | kAsserted);
    }
}

void WriteMask(ZORUDDevice* device, uint32_t mask) {
    device->mask = mask;
    if (mask != 0) {
        SetVector(device, 0, false);  // the line, which the vectors that aren't masked may need
    }
    for (uint32_t vector = 0; vector < kZORUDVectors; vector++) {
        if ((Pending(*device) & ~mask & 1u << vector) != 0) {
            SetVector(device, vector, true);
        }
    }
}

uint32_t TakeCause(ZORUDDevice* device) {
    const uint32_t cause = std::exchange(device->cause, 0);
    if (cause != 0 && device->shared->intrMode == ZORUD_INTR_INTX) {
        Pending(*device) &= ~1u;
        SetVector(device, 0, false);
    }
    return cause;
}

// ---- The shared region -------------------------------------------------------------------------

bool InitDeviceRing(const ZORUDDevice& device, const ZORUDRingDescriptor& ring) {
    return ring.numPages >= 2 && ring.numPages <= kZORUDMaxRingPages &&
           ZORUD_InitRing(device, {ring.numPages, ring.directory}, 2 * sizeof(ZORUDRingIndices));
}

bool ReadSharedRegion(ZORUDDevice* device) {
    ZORUDSharedRegion region;
    uint8_t zeros[kPageSize] = {};
    const auto clear = [&](uint64_t address) {
        return ZORUD_CopyGuest(*device, address, zeros, sizeof zeros, ZORUDCopy::ToGuest);
    };
    if (!ZORUD_CopyGuest(*device, device->sharedRegion, &region, sizeof region,
                         ZORUDCopy::FromGuest) ||
        !clear(region.commandSlot) || !clear(region.responseSlot) ||
        !InitDeviceRing(*device, region.events) || !InitDeviceRing(*device, region.completions)) {
        return false;
    }
    device->driverVersion = region.driverVersion;
    device->guestOS = region.guestOS;
    device->commandSlot = region.commandSlot;
    device->responseSlot = region.responseSlot;
    device->doorbellPage = region.doorbellPage;
    device->shared->events = region.events;
    device->shared->completions = region.completions;
    return ZORUD_CopyGuest(*device, device->sharedRegion + offsetof(ZORUDSharedRegion, caps),
                           &device->caps, sizeof device->caps, ZORUDCopy::ToGuest);
}

// ---- Activation and reset ----------------------------------------------------------------------

void AdjustCaps(ZORUDDevice* device) {
    ZORUDDeviceCaps& caps = device->caps;
    ZORUDSharedState& shared = *device->shared;
    // The host's own limits hold where it supplies them.
    const auto limit = [&](uint32_t* value, uint32_t most) {
        *value = shared.hostSuppliesCaps != 0 ? std::min(*value, most) : most;
    };
    limit(&caps.maxWRs, kMaxWRs);
    limit(&caps.maxSGEs, kMaxSGEs);
    limit(&caps.maxReadSGEs, kMaxSGEs);
    limit(&caps.maxFastRegisterPages, kMaxFastRegisterPages);
    if ((shared.hostFeatures & kZORUDHostHasSRQs) != 0 &&
        (shared.hostSuppliesCaps == 0 || caps.maxSRQs != 0)) {
        caps.maxSRQs = kMaxSRQs;
        limit(&caps.maxSRQWRs, kMaxWRs);
        limit(&caps.maxSRQSGEs, kMaxSGEs);
    } else {
        caps.maxSRQs = caps.maxSRQWRs = caps.maxSRQSGEs = 0;
        shared.hasSRQs = 0;
    }
}

bool JoinGroup(ZORUDDevice* device) {
    const std::optional<std::string> group = device->host->GetUUID();
    const std::optional<UUID> uuid = group ? UUID_ParseSpaced(*group) : std::nullopt;
    if (!uuid) {
        Warning("ZORUD: TCP: Failed to get a valid vrdma uuid\n");
        return false;
    }
    return device->host->StartEndpoint(device, *uuid);
}

void DestroyBackend(ZORUDDevice* device) {
    if (device->backend != nullptr) {
        device->backend->userContexts.ForEach(
            [device](ZORUDUserCtx* context) { ZORUD_UCDestroy(device, context); });
        ZORUD_StopRediscovery(device);
        device->host->StopEndpoint();
        device->backend.reset();
    }
}

bool Activate(ZORUDDevice* device) {
    if (device->state != ZORUDState::Inactive || !ZORUD_StartBackend(device)) {
        return false;
    }
    if (!ReadSharedRegion(device)) {
        ZORUD_Reset(device);
        return false;
    }
    device->state = ZORUDState::Active;
    return true;
}

void LinkUp(ZORUDDevice* device) {
    if (device->state != ZORUDState::LinkDown || device->backend == nullptr) {
        return;
    }
    const bool enabled = device->host->SetEnabled(true);
    const bool joined = enabled && JoinGroup(device);
    if (joined) {
        device->state = ZORUDState::Active;
    } else if (enabled) {
        device->host->SetEnabled(false);
    }
    if (!joined || !ZORUD_RegisterObjects(device)) {  // the host may have forgotten them
        Warning("ZORUD: Failed to activate device on link up\n");
        device->error = kZORUDError;
        return;
    }
    ZORUD_KickAll(device);
}

void Control(ZORUDDevice* device, uint32_t value) {
    if (value == ZORUD_CTL_RESET) {
        ZORUD_Reset(device);
    } else if (value == ZORUD_CTL_LINK_UP) {
        LinkUp(device);
    } else if (value == ZORUD_CTL_ACTIVATE && !Activate(device)) {
        Warning("ZORUD: Failed to activate device\n");
        device->error = kZORUDError;
    }
}

}  // namespace

ZORUDDevice::ZORUDDevice(std::string deviceName, uint32_t deviceVersion,
                         const ZORUDDeviceCaps& deviceCaps, ZORUDSharedState* sharedState,
                         ZORUDHost* rdmaHost)
    : Device(std::move(deviceName), &Device_DefaultOps),
      version(deviceVersion),
      caps(deviceCaps),
      shared(sharedState),
      host(rdmaHost) {}

ZORUDDevice::~ZORUDDevice() { DestroyBackend(this); }

bool ZORUD_StartBackend(ZORUDDevice* device) {
    if (device->version != kZORUDFirstVersion) {
        AdjustCaps(device);
    }
    device->backend = std::make_unique<ZORUDBackend>(device->caps, device->shared->hasSRQs != 0);
    const bool enabled = device->host->SetEnabled(true);
    if (enabled && JoinGroup(device) &&
        device->backend->userContexts.Add({.doorbellPage = device->doorbellPage}) != nullptr) {
        return true;
    }
    if (enabled) {
        device->host->SetEnabled(false);
    }
    DestroyBackend(device);
    return false;
}

bool ZORUD_RegisterObjects(ZORUDDevice* device) {
    ZORUDHost* const host = device->host;
    const ZORUDBackend& backend = *device->backend;
    for (uint32_t i = 0; i < kZORUDGIDs; i++) {
        ZORUDGID& gid = device->shared->gids[i];
        if (gid != ZORUDGID{} &&
            !host->AddGID(gid, i, device->binds[i].mtu, device->binds[i].vlan)) {
            gid = {};
        }
    }
    return backend.cqs.All([host](VRDMACQ* cq) { return host->CreateCQ(cq); }) &&
           backend.pds.All([host](VRDMAPD* pd) { return host->CreatePD(pd); }) &&
           backend.mrs.All([host](VRDMAMR* mr) { return host->RegisterMR(mr); }) &&
           backend.srqs.All([host](VRDMASRQ* srq) { return host->CreateSRQ(srq); }) &&
           backend.qps.All([device](VRDMAQP* qp) {
               return device->host->CreateQP(qp) && ZORUD_QPReplay(device, qp);
           });
}

void ZORUD_Reset(ZORUDDevice* device) {
    ZORUDSharedState& shared = *device->shared;
    DestroyBackend(device);
    if (!device->host->SetEnabled(false)) {
        Warning("ZORUD: Failed to disable backend device on reset for %s\n", device->name.c_str());
    }
    Pending(*device) = 0;
    shared.hostSuppliesCaps = 0;
    shared.events = shared.completions = {};
    memset(shared.gids, 0, sizeof shared.gids);
    memset(device->binds, 0, sizeof device->binds);
    device->cause = 0;
    device->mask = UINT32_MAX;
    for (IntrSource& source : device->sources) {
        IntrSource_Set(&source, 0);
    }
    shared.hasSRQs = device->version != kZORUDFirstVersion;
    if (shared.hasSRQs != 0) {
        device->caps.maxSRQs = kMaxSRQs;
    }
    device->savedPeers.clear();
    device->isHeld = device->hasLeft = false;
    device->error = 0;
    device->state = ZORUDState::Inactive;
    device->sharedRegion = device->commandSlot = device->responseSlot = device->doorbellPage = 0;
    device->driverVersion = 0;
    device->guestOS = 0;
}

void ZORUD_RaiseVector(ZORUDDevice* device, ZORUDVector vector) {
    Pending(*device) |= 1u << vector;
    if ((device->mask >> vector & 1) == 0) {
        SetVector(device, vector, true);
    }
}

uint32_t ZORUD_ReadRegister(ZORUDDevice* device, uint32_t offset) {
    const auto& mac = device->mac;
    switch (offset) {
        case ZORUD_REG_VERSION:
            ZORUD_Reset(device);
            return device->version;
        case ZORUD_REG_DSR_LOW:
            return static_cast<uint32_t>(device->sharedRegion);
        case ZORUD_REG_DSR_HIGH:
            return device->sharedRegion >> 32;
        case ZORUD_REG_ERR:
            return std::exchange(device->error, 0);
        case ZORUD_REG_ICR:
            return TakeCause(device);
        case ZORUD_REG_IMR:
            return device->mask;
        case ZORUD_REG_MAC_LOW:
            return mac[0] | mac[1] << 8 | mac[2] << 16 | static_cast<uint32_t>(mac[3]) << 24;
        case ZORUD_REG_MAC_HIGH:
            return mac[4] | mac[5] << 8;
        default:
            return 0;
    }
}

void ZORUD_WriteRegister(ZORUDDevice* device, uint32_t offset, uint32_t value) {
    switch (offset) {
        case ZORUD_REG_DSR_LOW:
            device->sharedRegion = value;
            break;
        case ZORUD_REG_DSR_HIGH:
            device->sharedRegion |= static_cast<uint64_t>(value) << 32;
            if (!ReadSharedRegion(device)) {
                ZORUD_Reset(device);
                device->error = kZORUDError;
            }
            break;
        case ZORUD_REG_CTL:
            Control(device, value);
            break;
        case ZORUD_REG_REQUEST:
            if (device->state != ZORUDState::Inactive) {
                ZORUD_DispatchCmd(device);
            }
            break;
        case ZORUD_REG_IMR:
            WriteMask(device, value);
            break;
        default:
            break;
    }
}

void ZORUD_WriteDoorbell(ZORUDDevice* device, uint32_t offset, uint32_t value) {
    if (device->backend == nullptr) {
        return;
    }
    const uint32_t handle = value & ZORUD_DOORBELL_HANDLE;
    if (offset == ZORUD_DOORBELL_CQ) {
        if (VRDMACQ* const cq = device->backend->cqs.Find(handle); cq != nullptr) {
            std::atomic_ref(cq->armed) |=
                (value & ZORUD_DOORBELL_SOLICITED) != 0 ? ZORUD_ARM_SOLICITED : ZORUD_ARM_ANY;
        }
    } else if (offset == ZORUD_DOORBELL_QP) {
        VRDMAQP* const qp = device->backend->qps.Find(handle);
        if (qp != nullptr && (value & ZORUD_DOORBELL_SEND) != 0) {
            ZORUD_QPSendDoorbell(device, qp);
        } else if (qp != nullptr && (value & ZORUD_DOORBELL_RECEIVE) != 0) {
            ZORUD_QPRecvDoorbell(device, qp);
        }
    }
}
