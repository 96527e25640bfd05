// The NVDIMM controller: registers in the extended configuration space through which the guest's
// firmware reads the labels of persistent memory and scrubs it, and the page of flush hints.
//
// This host has no persistent memory to give, so a machine with NVDIMMs doesn't power on. A
// controller without any is there when "nvdimm0.present" asks for it.
#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <span>
#include <string>

#include "devices/chipset/extCfg.h"
#include "devices/chipset/memoryHotplug.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/calls/mainMem.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "zorad/modules/NVDimm.h"

uint64_t pmemSize = 0;

namespace {

constexpr int kMaxNVDIMMs = 64;

// ---- Registers ---------------------------------------------------------------------------------

constexpr uint32_t kRegistersOffset = 0x3C00;  // in the extended configuration space
constexpr uint32_t kRegistersSize = 1024;

// One of the two blocks that describe the label area, as UEFI lays it out (version 1.1).
struct [[gnu::packed]] NamespaceIndex {
    char signature[16];
    uint8_t flags[3];
    uint8_t labelSize;  // 0: 128 bytes
    uint32_t sequence;  // the newer block is in force: 3 comes before 1
    uint64_t ownOffset;
    uint64_t ownSize;
    uint64_t otherOffset;
    uint64_t labelOffset;
    uint32_t numSlots;
    uint16_t major;
    uint16_t minor;
    uint64_t checksum;
    uint8_t freeSlots[184];
};
static_assert(sizeof(NamespaceIndex) == 256 && offsetof(NamespaceIndex, checksum) == 64);

struct [[gnu::packed]] NamespaceLabel {
    uint8_t uuid[16];
    char name[64];
    uint32_t flags;
    uint16_t numLabels;
    uint16_t position;
    uint64_t cookie;  // of the interleave set
    uint64_t blockSize;
    uint64_t address;
    uint64_t size;
    uint32_t slot;
    uint32_t reserved;
};
static_assert(sizeof(NamespaceLabel) == 128 && offsetof(NamespaceLabel, cookie) == 88);

// The window's first part, as the guest sees it.
struct [[gnu::packed]] Registers {
    uint32_t selected;  // NVDIMM
    NamespaceIndex index[2];
    NamespaceLabel label;
    uint64_t scrubAddress;
    uint64_t scrubLength;
    uint16_t scrubType;
    uint8_t scrubCommand;
    uint8_t reserved663[3];
    uint16_t outputSize;
    uint8_t output[72];
};
constexpr uint32_t kScrub = offsetof(Registers, scrubAddress);
constexpr uint32_t kScrubCommand = offsetof(Registers, scrubCommand);
constexpr uint32_t kScrubWritableEnd = 667;
static_assert(kScrub == 644 && kScrubCommand == 662 && offsetof(Registers, output) == 668 &&
              sizeof(Registers) == 740);
constexpr uint32_t kFlushHint = 768;        // 8 bytes
constexpr uint32_t kFormatInterface = 776;  // 2 bytes

enum ScrubCommand : uint8_t {
    SCRUB_START = 2,
    SCRUB_QUERY = 3,
    SCRUB_CLEAR_ERROR = 4,
};
constexpr uint16_t kScrubNotSupported = 3;
constexpr uint32_t kScrubSeconds = 10;

constexpr uint32_t kFlushHintPriority = 11;
constexpr uint64_t kFourGB = uint64_t{1} << 32;

struct NVDIMMController : Device {
    explicit NVDIMMController(const DeviceOps* deviceOps) : Device("NVDIMMController", deviceOps) {}

    Registers registers = {};
    ExtCfgRegionPtr region;
    uint32_t flushHintRegion = kPhysMemNoRegion;
    uint32_t flushHintMapping = 0;
    uint64_t flushHintAddress = 0;
};

bool IsSupported() { return HWVersionQEV_ConfigGetBool("nvdimm.available"); }
bool NVDIMM_Available() { return IsSupported() && ConfigDB_GetBool(false, "nvdimm0.present"); }

// Fletcher's checksum over 32-bit words, with the checksum itself taken as 0.
uint64_t Checksum(const NamespaceIndex& index) {
    NamespaceIndex copy = index;
    copy.checksum = 0;
    std::array<uint32_t, sizeof copy / sizeof(uint32_t)> words;
    memcpy(words.data(), &copy, sizeof copy);
    uint32_t low = 0;
    uint32_t high = 0;
    for (const uint32_t word : words) {
        low += word;
        high += low;
    }
    return uint64_t{high} << 32 | low;
}

void InitLabels(Registers* registers) {
    constexpr uint32_t kSequences[] = {1, 3};
    for (uint32_t i = 0; i < 2; i++) {
        NamespaceIndex& index = registers->index[i];
        index = {.signature = "NAMESPACE_INDEX",
                 .sequence = kSequences[i],
                 .ownOffset = i * sizeof index,
                 .ownSize = sizeof index,
                 .otherOffset = (1 - i) * sizeof index,
                 .labelOffset = 2 * sizeof index,
                 .numSlots = 1,
                 .major = 1,
                 .minor = 1};
        index.checksum = Checksum(index);
    }
    registers->label = {.flags = 1, .numLabels = 1};
}

uint32_t NVDIMMControllerRead(void* data, uint32_t offset, uint32_t length, void* buffer) {
    const auto* const controller = static_cast<const NVDIMMController*>(data);
    const auto formatInterface = static_cast<uint16_t>(GuestOS_ConfigGetInt32("nvdimm.fmtCode"));
    const auto* const window = reinterpret_cast<const uint8_t*>(&controller->registers);
    // Accesses that cross from one of these into the next read as zeros.
    const struct {
        uint32_t offset;
        std::span<const uint8_t> bytes;
    } kParts[] = {
        {0, {window, kScrub}},
        {kScrub, {window + kScrub, sizeof(Registers) - kScrub}},
        {kFlushHint,
         {reinterpret_cast<const uint8_t*>(&controller->flushHintAddress), sizeof(uint64_t)}},
        {kFormatInterface, {reinterpret_cast<const uint8_t*>(&formatInterface), sizeof(uint16_t)}},
    };
    for (const auto& part : kParts) {
        if (offset >= part.offset && offset + length <= part.offset + part.bytes.size()) {
            memcpy(buffer, &part.bytes[offset - part.offset], length);
            return length;
        }
    }
    memset(buffer, 0, length);
    return length;
}

template <typename Value>
void PutOutput(Registers* registers, size_t offset, Value value) {
    memcpy(registers->output + offset, &value, sizeof value);
}

void RunScrubCommand(Registers* registers) {
    const auto answer = [&](uint16_t status, uint32_t word, uint16_t size) {
        PutOutput<uint16_t>(registers, 0, status);
        PutOutput<uint16_t>(registers, 2, 0);  // extended status
        PutOutput<uint32_t>(registers, 4, word);
        registers->outputSize = size;
    };
    switch (registers->scrubCommand) {
        case SCRUB_START:
            answer(0, kScrubSeconds, 8);
            break;
        case SCRUB_QUERY:
            answer(0, sizeof registers->output - 4, sizeof registers->output);
            PutOutput<uint64_t>(registers, 8, registers->scrubAddress);
            PutOutput<uint64_t>(registers, 16, registers->scrubLength);
            PutOutput<uint64_t>(registers, 24, 0);  // where to go on from
            PutOutput<uint64_t>(registers, 32, 0);
            PutOutput<uint32_t>(registers, 48, 2);
            PutOutput<uint32_t>(registers, 52, 0);  // errors found
            break;
        case SCRUB_CLEAR_ERROR:
            answer(kScrubNotSupported, 0, 16);
            PutOutput<uint64_t>(registers, 8, registers->scrubLength);
            break;
        default:
            break;
    }
}

uint32_t NVDIMMControllerWrite(void* data, uint32_t offset, uint32_t length, void* buffer) {
    auto* const registers = &static_cast<NVDIMMController*>(data)->registers;
    const uint32_t end = offset + length;
    if (offset == 0) {
        const uint8_t number = *static_cast<const uint8_t*>(buffer);
        if (number < kMaxNVDIMMs) {
            registers->selected = number;
        }
        return length;
    }
    if (offset >= kScrub && end <= kScrubWritableEnd) {
        memcpy(reinterpret_cast<uint8_t*>(registers) + offset, buffer, length);
        if (offset == kScrubCommand) {
            RunScrubCommand(registers);
        }
        return length;
    }
    return 1;  // ignored; what follows may not be
}

// ---- The page of flush hints -------------------------------------------------------------------
//
// Guests write to it to have their writes reach persistent memory. Nothing has to happen then.

void MapFlushHint(NVDIMMController* controller, uint64_t address) {
    if (controller->flushHintMapping != 0) {
        PhysMem_UnmapRegion(controller->flushHintMapping);
    }
    controller->flushHintAddress = address;
    controller->flushHintMapping =
        PhysMem_MapRegion(controller->flushHintRegion, address >> kPageShift, kFlushHintPriority);
}

// ---- Checkpoint --------------------------------------------------------------------------------

int32_t NVDIMMControllerCheckpoint(CheckpointState* state, void* data) {
    auto* const controller = static_cast<NVDIMMController*>(data);
    Registers& registers = controller->registers;
    uint32_t selected = registers.selected;
    if (!Checkpoint_Uint32(state, "mappedNvdimmNum", &selected)) {
        return CHECKPOINT_FAILED;
    }
    if (selected >= kMaxNVDIMMs) {
        Log("%s: invalid mapped NVDIMM number: %d.  Cannot resume.\n", __func__, selected);
        return CHECKPOINT_FAILED;
    }
    registers.selected = selected;

    // Copies, since the fields are unaligned.
    uint64_t address = registers.scrubAddress;
    uint64_t length = registers.scrubLength;
    uint16_t type = registers.scrubType;
    uint16_t size = registers.outputSize;
    Checkpoint_Uint64(state, "arsAddr", &address);
    Checkpoint_Uint64(state, "arsLen", &length);
    Checkpoint_Uint16(state, "arsType", &type);
    Checkpoint_Uint8(state, "arsCmd", &registers.scrubCommand);
    Checkpoint_Uint16(state, "arsSize", &size);
    Checkpoint_Block(state, "arsOut", registers.output, sizeof registers.output);
    registers.scrubAddress = address;
    registers.scrubLength = length;
    registers.scrubType = type;
    registers.outputSize = size;

    uint64_t flushHint = controller->flushHintAddress;
    Checkpoint_Uint64(state, "fhPA", &flushHint);
    if (Checkpoint_IsRestoring()) {
        if (!PhysMem_IsValidRange(flushHint, kPageSize)) {
            return CHECKPOINT_FAILED;
        }
        MapFlushHint(controller, flushHint);
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = NVDIMMControllerCheckpoint};

// ---- Power-on ----------------------------------------------------------------------------------

void NVDIMMControllerPowerOff(Device* device) {
    auto* const controller = static_cast<NVDIMMController*>(device);
    if (controller->flushHintMapping != 0) {
        PhysMem_UnmapRegion(controller->flushHintMapping);
    }
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = NVDIMMControllerPowerOff};

bool NVDIMM_CreateController(const std::string&, int, Device** device) {
    if (!IsSupported()) {
        return true;
    }
    const uint64_t topPages = MemoryHotplug_GetMaxTopPages();
    if (topPages == UINT32_MAX) {
        Log("%s: error: MemoryHotPlug device not available\n", __func__);
        return false;
    }
    constexpr int kMBShift = 20;
    const uint64_t mainMemory = uint64_t{MemoryHotplug_GetMaxMB()} << kMBShift;
    const uint64_t limit = uint64_t{HWVersionQEV_GetMaxMemoryMB()} << kMBShift;
    if (limit < mainMemory + pmemSize) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.nvdimm.tooLarge)The virtual machine is configured for too much PMEM.\n"
            "%s main memory and %s PMEM exceeds the maximum allowed %s\n",
            StrUtil_FormatSize(mainMemory).c_str(), StrUtil_FormatSize(pmemSize).c_str(),
            StrUtil_FormatSize(limit).c_str());
        return false;
    }

    auto controller = std::make_unique<NVDIMMController>(&kDeviceOps);
    controller->region.reset(ExtCfgDevice_RegisterRegion("nvdimmController", kRegistersOffset,
                                                         kRegistersSize, NVDIMMControllerRead,
                                                         NVDIMMControllerWrite, controller.get()));
    controller->flushHintRegion = PhysMem_CreateBackedRegion(1, 0, "FHAT", OvhdUser_NVDC);
    if (controller->region == nullptr || controller->flushHintRegion == kPhysMemNoRegion) {
        return false;
    }
    controller->lock = Device_GetDefaultLock();
    controller->checkpointOps = &kCheckpointOps;
    InitLabels(&controller->registers);
    const std::array<uint8_t, 16 * kMaxNVDIMMs> noNVDIMMs = {};
    ExtCfgDevice_WriteROM(kExtCfgROM0, noNVDIMMs);
    // Persistent memory would begin at the next page.
    MapFlushHint(controller.get(), kFourGB + (topPages << kPageShift) - kPageSize);
    *device = controller.release();
    Device_Register(*device);
    return true;
}

// Only called where the machine's version has no NVDIMMs; NVDIMMEarlyPowerOn has refused the rest.
bool CreateNVDIMM(const std::string& name, int, Device*, Device**) {
    Log("NVDIMM: %s is left out.\n", name.c_str());
    return true;
}

bool NVDIMMEarlyPowerOn() {
    pmemSize = 0;
    if (!NVDIMM_Available()) {
        return true;
    }
    for (int i = 0; i < kMaxNVDIMMs; i++) {
        if (ConfigDB_GetBool(false, "nvdimm0:%d.present", i)) {
            Msg_AppendFormatted("@&!*@*@(msg.nvdimm.noHostSupport)NVDIMMs are not supported on %s.",
                                ProductState_GetName());
            return false;
        }
    }
    return true;
}

void NVDIMMEarlyPowerOff(Device*) { pmemSize = 0; }

// ---- The module for clients --------------------------------------------------------------------

void NVDIMMPublishBacking(Device*, NVDimmFields* fields) {
    fields->nvdimms.clear();
    fields->controller.present = NVDIMM_Available();
}

// It would go to every NVDIMM.
bool NVDIMMSetGlobalCtkEnabled(Device*, bool) { return true; }

bool NVDimmZoradDeviceRegister() {
    auto* const device = new Device("NVDimm", &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = NVDimm_GetZoradClass();
    Device_Register(device);
    NVDimm_Publish();
    return true;
}

}  // namespace

const ZoradVTable_NVDimm _zoradvtable_NVDimm = {
    .fieldsGet = NVDIMMPublishBacking,
    .SetGlobalCtkEnabled = {.sync = NVDIMMSetGlobalCtkEnabled},
};

ADAPTER_CLASS_FUNCTIONS(nvdimm0, nullptr, NVDIMM_CreateController, CreateNVDIMM);
POWERON_ROW(28, "NVDIMMEarly", NVDIMMEarlyPowerOn, NVDIMMEarlyPowerOff);
POWERON_ROW(170, "NVDimmZoradDeviceRegister", NVDimmZoradDeviceRegister, nullptr);
