// The chipset's registers for a measured launch (Intel TXT): a public page and a private one over
// the same registers, which the monitor shares. The private page answers while the private space is
// open.
//
// They need an IOMMU and a TPM. What the instruction GETSEC does belongs to the monitor.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>

#include "devices/chipset/chipset.h"
#include "devices/chipset/smram.h"
#include "devices/vtpm/vtpm.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/sharedArea.h"
#include "vmcore/userCalls.h"

namespace {

// ---- Registers: all have 8 bytes ---------------------------------------------------------------

enum Register : uint32_t {
    REG_STATUS = 0x000,
    REG_ERROR_CODE = 0x030,
    REG_SYSTEM_RESET = 0x038,
    REG_CLOSE_PRIVATE = 0x048,
    REG_VERSION = 0x100,
    REG_IDS = 0x110,
    REG_UNLOCK_MEMORY_CONFIG = 0x218,
    REG_SINIT_BASE = 0x270,
    REG_SINIT_SIZE = 0x278,
    REG_MLE_JOIN = 0x290,
    REG_HEAP_BASE = 0x300,
    REG_HEAP_SIZE = 0x308,
    REG_DPR = 0x330,  // the range that is closed to devices
    REG_OPEN_LOCALITY1 = 0x380,
    REG_CLOSE_LOCALITY1 = 0x388,
    REG_OPEN_LOCALITY2 = 0x390,
    REG_CLOSE_LOCALITY2 = 0x398,
    REG_E2STS = 0x8F0,
};
constexpr uint32_t kRegisterSize = 8;

constexpr uint64_t kStatusMemoryConfigLocked = 1 << 6;
constexpr int kStatusLocalityShift = 14;  // locality 1 is bit 15

constexpr uint64_t kVersion = 0x80000000;
constexpr uint64_t kIds = uint64_t{1} << 32 | uint64_t{0xB002} << 16 | 0x8086;

constexpr uint64_t kDPRLocked = 0x1;
constexpr uint64_t kDPRSize = 0xFF0;  // in MB
constexpr uint64_t kDPRMask = 0xFFF00FF1;

struct TXTPage {
    uint64_t gppn;
    uint32_t region;
    uint32_t mapping;  // 0: none
};

// "txtConfig"
struct TXTConfig {
    uint8_t monitorFlags[2];
    TXTPage publicPage;
    TXTPage privatePage;
    uint32_t privateClosed;
    alignas(8) uint8_t registers[0x8F8];
    uint32_t dpr;  // a copy
};
static_assert(offsetof(TXTConfig, publicPage) == 8 && offsetof(TXTConfig, privateClosed) == 40 &&
              offsetof(TXTConfig, registers) == 48 && sizeof(TXTConfig) == 2352);

struct TXT : Device {
    explicit TXT(const DeviceOps* deviceOps) : Device("txt", deviceOps) {}

    bool changed = true;  // since it was last saved
    bool resetRequested = false;
};
TXT* txt = nullptr;
TXTConfig* txtConfig = nullptr;

// The register DPR, for every thread that reaches guest memory.
std::atomic<uint32_t> protectedRange = 0;

uint64_t Get(uint32_t reg) {
    uint64_t value;
    memcpy(&value, txtConfig->registers + reg, sizeof value);
    return value;
}
void Set(uint32_t reg, uint64_t value) { memcpy(txtConfig->registers + reg, &value, sizeof value); }

void ApplyDPR() {
    const uint64_t value = Get(REG_DPR);
    txtConfig->dpr = static_cast<uint32_t>(value);
    protectedRange = static_cast<uint32_t>(value);
    PhysMem_SetDmaExt((value & kDPRSize) != 0, PHYSMEM_DMA_PROTECTED);
}

void SetLocality(int locality, bool open) {
    const uint64_t bit = uint64_t{1} << (kStatusLocalityShift + locality);
    Set(REG_STATUS, open ? Get(REG_STATUS) | bit : Get(REG_STATUS) & ~bit);
    VTPM_SetLocalityAccess(open, locality);
}

void RequestReset() {
    if (!std::exchange(txt->resetRequested, true)) {
        Chipset_GuestInitiatedHardReset();
    }
}

void TXT_ResetRegisters() {
    memset(txtConfig->registers, 0, sizeof txtConfig->registers);
    Set(REG_VERSION, kVersion);
    Set(REG_IDS, kIds);
    txtConfig->privateClosed = 1;
    ApplyDPR();
}

// ---- Accesses ----------------------------------------------------------------------------------

bool IsWritable(uint32_t reg, bool isPrivate) {
    switch (reg) {
        case REG_SINIT_BASE:
        case REG_SINIT_SIZE:
        case REG_MLE_JOIN:
        case REG_HEAP_BASE:
        case REG_HEAP_SIZE:
            return true;
        case REG_DPR:
            return (Get(REG_DPR) & kDPRLocked) == 0;
        case REG_ERROR_CODE:
        case REG_E2STS:
            return isPrivate;
        default:
            return false;
    }
}

void RunCommand(uint32_t reg) {
    switch (reg) {
        case REG_SYSTEM_RESET:
            RequestReset();
            break;
        case REG_CLOSE_PRIVATE:
            txtConfig->privateClosed = 1;
            SetLocality(2, false);
            break;
        case REG_UNLOCK_MEMORY_CONFIG:
            Set(REG_STATUS, Get(REG_STATUS) & ~kStatusMemoryConfigLocked);
            break;
        case REG_OPEN_LOCALITY1:
        case REG_CLOSE_LOCALITY1:
            SetLocality(1, reg == REG_OPEN_LOCALITY1);
            break;
        case REG_OPEN_LOCALITY2:
        case REG_CLOSE_LOCALITY2:
            SetLocality(2, reg == REG_OPEN_LOCALITY2);
            break;
        default:
            break;
    }
}

// `bytes` lie within one register.
void WriteRegister(bool isPrivate, uint32_t offset, uint32_t length, const uint8_t* bytes) {
    const uint32_t reg = offset / kRegisterSize * kRegisterSize;
    txt->changed = true;
    if (IsWritable(reg, isPrivate)) {
        memcpy(txtConfig->registers + offset, bytes, length);
        if (reg == REG_DPR) {
            Set(REG_DPR, Get(REG_DPR) & kDPRMask);
            ApplyDPR();
        }
    } else if (isPrivate) {
        RunCommand(reg);
    }
}

void TXT_RegAccess(bool isPrivate, uint32_t offset, uint32_t length, bool isRead, uint8_t* buffer) {
    if (isRead) {
        memset(buffer, 0, length);
    }
    if (offset >= sizeof txtConfig->registers) {
        return;
    }
    uint32_t left = std::min<uint32_t>(length, sizeof txtConfig->registers - offset);
    if (isRead) {
        if (!isPrivate || txtConfig->privateClosed == 0) {
            memcpy(buffer, txtConfig->registers + offset, left);
        }
        return;
    }
    while (left != 0 && (!isPrivate || txtConfig->privateClosed == 0)) {
        const uint32_t piece = std::min(left, kRegisterSize - offset % kRegisterSize);
        WriteRegister(isPrivate, offset, piece, buffer);
        offset += piece;
        buffer += piece;
        left -= piece;
    }
}

template <bool isPrivate>
void AccessPage(void*, uint64_t busAddress, uint32_t size, uint32_t direction, void* buffer) {
    TXT_RegAccess(isPrivate, busAddress % kPageSize, size,
                  (direction & PHYSMEM_DIRECTION_READ) != 0, static_cast<uint8_t*>(buffer));
}

// What the monitor asks for while it carries out GETSEC.
struct TXTRequest {
    uint32_t kind;
    uint32_t errorCode;
    uint32_t close;
    uint32_t locality;  // 1 or 2
};
enum TXTRequestKind : uint32_t { TXT_REQUEST_RESET = 0, TXT_REQUEST_LOCALITY = 1 };

void TXT_MonitorRequest(UserCallBlock* block) {
    const RecLockScope lock(Device_GetDefaultLock());
    const auto& request = *block->As<TXTRequest>();
    if (txt == nullptr) {
        return;
    }
    if (request.kind == TXT_REQUEST_LOCALITY) {
        SetLocality(request.locality == 1 ? 1 : 2, request.close == 0);
    } else if (!txt->resetRequested) {
        Set(REG_ERROR_CODE, request.errorCode);
        RequestReset();
    }
}

// ---- The device --------------------------------------------------------------------------------

void TXT_Reset(Device*) {
    txt->resetRequested = false;
    txt->changed = true;
    TXT_ResetRegisters();
    memset(txtConfig->monitorFlags, 0, sizeof txtConfig->monitorFlags);
}

int32_t TXT_Checkpoint(CheckpointState* state, void*) {
    auto closed = static_cast<uint8_t>(txtConfig->privateClosed);
    Checkpoint_Uint8(state, "txtCRPrivateState", &closed);
    txtConfig->privateClosed = closed;
    Checkpoint_Block(state, "txtCR", txtConfig->registers, sizeof txtConfig->registers);
    ApplyDPR();
    txt->changed = false;
    return CHECKPOINT_DONE;
}

bool TXT_NeedsSave(void*) { return txt->changed; }

void UnmapPage(TXTPage* page) {
    if (page->mapping != 0) {
        PhysMem_UnmapRegion(std::exchange(page->mapping, 0));
    }
}

void TXT_PowerOff(Device* device) {
    UnmapPage(&txtConfig->publicPage);
    UnmapPage(&txtConfig->privatePage);
    protectedRange = 0;
    PhysMem_SetDmaExt(false, PHYSMEM_DMA_PROTECTED);
    txt = nullptr;
    txtConfig = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = TXT_PowerOff, .reset = TXT_Reset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = TXT_Checkpoint,
                                               .saveNeeded = TXT_NeedsSave};

// ---- Power-on ----------------------------------------------------------------------------------

constexpr uint64_t kPublicPage = 0xFED30;
constexpr uint64_t kPrivatePage = 0xFED20;

bool TXT_MapPage(TXTPage* page, uint64_t gppn, const char* name, PhysMemUserMMIOFn access) {
    *page = {.gppn = gppn};
    page->region =
        PhysMem_CreateUserMMIORegion(1, 0, name, access, Device_GetDefaultLock(), nullptr);
    if (page->region == kPhysMemNoRegion) {
        Log("TXT: Fail to AllocIOUser for PA: %#lx\n", gppn << kPageShift);
        return false;
    }
    page->mapping = PhysMem_MapRegion(page->region, gppn, PHYSMEM_PRIORITY_DEVICE);
    return true;
}

const char* FindObstacle() {
    if (!vvtdLoaded) {
        return "@&!*@*@(msg.txt.requiresVVTD)TXT is enabled for this virtual machine but "
               "virtualized VT-D is not enabled. Enable virtualized VT-D to use TXT. The virtual "
               "machine will now power off.";
    }
    if (!VTPM_IsPresent()) {
        return "@&!*@*@(msg.txt.requiresVTPM)TXT is enabled for this virtual machine but VTPM is "
               "not enabled. Enable VTPM to use TXT. The virtual machine will now power off.";
    }
    if (SMRAM_IsEmulated()) {
        return "@&!*@*@(msg.txt.noSMRAM)SMRAM is enabled but TXT is not supported with SMRAM.";
    }
    if (ConfigDB_GetBool(false, "vpmc.enable")) {
        return "@&!*@*@(msg.txt.noPMC)Performance counter is enabled but TXT is not supported "
               "with performance counters.";
    }
    return nullptr;
}

bool TXT_PowerOn() {
    if (!HWVersionQEV_ConfigGetBool("smx.available") || !ConfigDB_GetBool(false, "smx.enable")) {
        return true;
    }
    if (const char* const obstacle = FindObstacle()) {
        Msg_AppendString(obstacle);
        Msg_Post(MsgSeverity::Error);
        return false;
    }
    txtConfig = SharedArea_GetPerVM<TXTConfig>("txtConfig");
    TXT_ResetRegisters();
    if (!TXT_MapPage(&txtConfig->publicPage, kPublicPage, "TXT-PUB-CR", AccessPage<false>) ||
        !TXT_MapPage(&txtConfig->privatePage, kPrivatePage, "TXT-PRI-CR", AccessPage<true>)) {
        UnmapPage(&txtConfig->publicPage);
        txtConfig = nullptr;
        return false;
    }
    txt = new TXT(&kDeviceOps);
    txt->lock = Device_GetDefaultLock();
    txt->checkpointOps = &kCheckpointOps;
    Device_Register(txt);
    return true;
}

}  // namespace

POWERON_ROW(148, "TXT", TXT_PowerOn, nullptr);
USER_CALL(USERCALL_TXT, UserCallVMLock::Held, TXT_MonitorRequest);

uint32_t TXT_GetProtectedRange() { return protectedRange.load(std::memory_order_relaxed); }
