// The system management controller of a Mac, as far as a guest reads and writes its keys
// (appleSmcKeys.h): by commands through ports from 0x300 on, and in version 1 also through
// registers at 0xFEF00000.
//
// The firmware finds the controller through a window of the extended configuration space
// (devices/chipset/extCfg.h), at 0x200.
#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <utility>

#include "devices/chipset/extCfg.h"
#include "devices/smc/appleSmcKeys.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/hwversion/guestOS.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/user/msg.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/device.h"
#include "vmcore/intr/intr.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/ports/ioSpace.h"

namespace {

// ---- Ports -------------------------------------------------------------------------------------

constexpr uint16_t kFirstPort = 0x300;
constexpr uint16_t kPorts = 32;
constexpr uint16_t kDataPort = 0x300;
constexpr uint16_t kCommandPort = 0x304;
constexpr uint16_t kResultPort = 0x31E;
constexpr uint16_t kNotifyPort = 0x31F;

enum Status : uint8_t {
    STATUS_OUTPUT_READY = 0x01,
    STATUS_BUSY = 0x04,
    STATUS_INPUT_EXPECTED = 0x08,
    STATUS_NOTIFICATION = 0x40,
};

// Keys and indices are big-endian. A value follows the length at once.
enum Command : uint8_t {
    COMMAND_READ = 0x10,          // key, length
    COMMAND_WRITE = 0x11,         // key, length; value
    COMMAND_KEY_AT_INDEX = 0x12,  // index
    COMMAND_KEY_INFO = 0x13,      // key
    COMMAND_WRITE_OF = 0x15,      // the same with the number of a controller: key, length, number
    COMMAND_READ_OF = 0x16,
};
constexpr uint16_t kShortHeader = 4;
constexpr uint16_t kHeader = 5;
constexpr uint16_t kHeaderOf = 6;
constexpr size_t kLengthByte = 4;
constexpr size_t kNumberByte = 5;
constexpr size_t kBufferSize = 38;
constexpr int kAnyLength = -1;

enum Result : uint8_t {
    RESULT_SUCCESS = 0x00,
    RESULT_BAD_COMMAND = 0x80,
    RESULT_BAD_MMIO_COMMAND = 0x82,
    RESULT_BAD_LENGTH = 0x83,
    RESULT_NO_KEY = 0x84,
    RESULT_NOT_READABLE = 0x85,
    RESULT_NOT_WRITABLE = 0x86,
    RESULT_OTHER_LENGTH = 0x87,
    RESULT_BAD_INDEX = 0xB8,
    RESULT_BAD_NUMBER = 0xCC,
};

// ---- Registers in memory -----------------------------------------------------------------------

constexpr uint64_t kMMIOAddress = 0xFEF00000;
constexpr uint32_t kMMIOPages = 16;
enum MMIORegister : uint64_t {
    MMIO_DATA = 0x00,
    MMIO_KEY = 0x78,  // or an index
    MMIO_LENGTH = 0x7D,
    MMIO_NUMBER = 0x7E,   // of the controller
    MMIO_COMMAND = 0x7F,  // reads as the result
    MMIO_LOG = 0x80,
    MMIO_LOG_END = 0x100,
    MMIO_NOTIFY_STATUS = 0x4000,
    MMIO_STATUS = 0x4005,
};
enum MMIOStatus : uint8_t {
    MMIO_DONE = 0x20,
    MMIO_WRITTEN = 0x40,  // since the last command
};
constexpr uint8_t kNotifyPending = 0x20;
constexpr uint8_t kCommandDone = 0x4B;  // type of a notification
constexpr uint32_t kInterruptLine = 6;

constexpr uint32_t kWindowOffset = 0x200;
struct Window {
    uint8_t constants[8] = {0x0F, 0x0F, 0x06, 0, 0xFF, 0xFF};
    uint32_t port = kFirstPort;
    uint32_t version = 0;
    uint64_t address = kMMIOAddress;
    uint64_t reserved = 0;
};
static_assert(sizeof(Window) == 32);

// Guarded by the default device lock.
struct AppleSMCState : Device {
    using Device::Device;

    const AppleSMCKeyTable& Table() const { return AppleSMC_GetKeyTable(version); }

    uint8_t version = 0;
    std::vector<uint8_t> data;  // the keys' values

    uint8_t result = 0;
    uint8_t command = 0;
    uint8_t status = 0;
    std::array<uint8_t, kBufferSize> buffer = {};
    uint16_t position = 0;
    uint16_t expected = 0;  // bytes to be written or read

    std::array<uint8_t, MMIO_KEY> mmioData = {};
    std::array<uint8_t, 4> mmioKey = {};
    uint8_t mmioLength = 0;
    uint8_t mmioNumber = 0;
    uint8_t mmioResult = 0;
    std::array<uint8_t, MMIO_LOG_END - MMIO_LOG> mmioLog = {};
    uint8_t notifyStatus = 0;
    uint8_t mmioStatus = 0;
    uint8_t interruptsEnabled = 0;
    uint8_t notifyType = 0;

    Window window;
    ExtCfgRegionPtr windowRegion;
    uint32_t region = kPhysMemNoRegion;
    uint32_t mapping = 0;  // 0: none
};

// ---- Keys --------------------------------------------------------------------------------------

Result AppleSMCReadKey(const AppleSMCState& smc, uint32_t code, int length, uint8_t* value,
                       uint8_t* valueLength) {
    const AppleSMCKey* const key = smc.Table().Find(code);
    if (key == nullptr) {
        return RESULT_NO_KEY;
    }
    if ((key->attributes & SMC_KEY_READABLE) == 0) {
        return RESULT_NOT_READABLE;
    }
    if (length != kAnyLength && length != key->length) {
        return RESULT_OTHER_LENGTH;
    }
    memcpy(value, &smc.data[key->offset], key->length);
    *valueLength = key->length;
    return RESULT_SUCCESS;
}

Result AppleSMCWriteKey(AppleSMCState* smc, uint32_t code, int length, const uint8_t* value) {
    const AppleSMCKey* const key = smc->Table().Find(code);
    if (key == nullptr) {
        return RESULT_NO_KEY;
    }
    if ((key->attributes & SMC_KEY_WRITABLE) == 0) {
        return RESULT_NOT_WRITABLE;
    }
    if (length != key->length) {
        return RESULT_OTHER_LENGTH;
    }
    if (smc->version == 1 && code == AppleSMCCode("NTOK")) {
        smc->interruptsEnabled = 1;
    } else {
        memcpy(&smc->data[key->offset], value, key->length);
    }
    return RESULT_SUCCESS;
}

// ---- Commands through ports --------------------------------------------------------------------

void AppleSMCEndCommand(AppleSMCState* smc) {
    smc->status &= ~STATUS_BUSY;
    smc->buffer.fill(0);
}

void Answer(AppleSMCState* smc, Result result, uint8_t length) {
    smc->result = result;
    if (result == RESULT_SUCCESS) {
        smc->position = 0;
        smc->expected = length;
        smc->status |= STATUS_OUTPUT_READY;
    } else {
        AppleSMCEndCommand(smc);
    }
}

uint16_t HeaderOf(uint8_t command) {  // 0: there is no such command
    switch (command) {
        case COMMAND_KEY_AT_INDEX:
        case COMMAND_KEY_INFO:
            return kShortHeader;
        case COMMAND_READ:
        case COMMAND_WRITE:
            return kHeader;
        case COMMAND_WRITE_OF:
        case COMMAND_READ_OF:
            return kHeaderOf;
        default:
            return 0;
    }
}

void ReadForPort(AppleSMCState* smc, uint32_t key) {
    const bool hasOldKeys = smc->version == 0;
    uint8_t length = 0;
    const Result result =
        hasOldKeys && (key == AppleSMCCode("ALV0") || key == AppleSMCCode("ALV1"))
            ? RESULT_NO_KEY
            : AppleSMCReadKey(*smc, key, hasOldKeys ? smc->buffer[kLengthByte] : kAnyLength,
                              smc->buffer.data(), &length);
    Answer(smc, result, length);
}

// All bytes that were expected are there.
void RunPortCommand(AppleSMCState* smc) {
    const auto key = LoadBigEndian<uint32_t>(smc->buffer.data());
    const AppleSMCKeyTable& table = smc->Table();
    if ((smc->command == COMMAND_READ_OF || smc->command == COMMAND_WRITE_OF) &&
        smc->buffer[kNumberByte] != 0) {
        return Answer(smc, RESULT_BAD_NUMBER, 0);
    }
    switch (smc->command) {
        case COMMAND_READ:
        case COMMAND_READ_OF:
            return ReadForPort(smc, key);
        case COMMAND_WRITE:
        case COMMAND_WRITE_OF: {
            const uint8_t length = smc->buffer[kLengthByte];
            if (length == 0 || length > kAppleSMCLargestValue) {
                return Answer(smc, RESULT_BAD_LENGTH, 0);
            }
            if (smc->position != kHeader + length || smc->command == COMMAND_WRITE_OF) {
                smc->command = COMMAND_WRITE;  // the value takes the place of the number
                smc->position = kHeader;
                smc->expected = kHeader + length;
                return;
            }
            smc->result = AppleSMCWriteKey(smc, key, length, &smc->buffer[kHeader]);
            return AppleSMCEndCommand(smc);
        }
        case COMMAND_KEY_AT_INDEX:
            if (key >= table.keys.size()) {
                return Answer(smc, RESULT_BAD_INDEX, 0);
            }
            StoreBigEndian(smc->buffer.data(), table.keys[key].key);
            return Answer(smc, RESULT_SUCCESS, sizeof key);
        case COMMAND_KEY_INFO: {
            const AppleSMCKey* const found = table.Find(key);
            if (found == nullptr) {
                return Answer(smc, RESULT_NO_KEY, 0);
            }
            smc->buffer[0] = found->length;
            StoreBigEndian(&smc->buffer[1], found->type);
            smc->buffer[5] = found->attributes;
            return Answer(smc, RESULT_SUCCESS, 6);
        }
        default:
            return Answer(smc, RESULT_BAD_COMMAND, 0);
    }
}

// False: the access isn't expected now.
bool AppleSMCDataPort(AppleSMCState* smc, bool isWrite, uint8_t* value) {
    if ((smc->status & STATUS_BUSY) == 0) {
        GUEST_WARNING("%s: Data access while no command is pending.\n", smc->name.c_str());
        return false;
    }
    if (isWrite == ((smc->status & STATUS_OUTPUT_READY) != 0)) {
        GUEST_WARNING("%s: Unexpected data direction.\n", smc->name.c_str());
        return false;
    }
    if (smc->position >= kBufferSize) {  // only what a checkpoint has brought
        AppleSMCEndCommand(smc);
        return false;
    }
    if (isWrite) {
        smc->status &= ~STATUS_INPUT_EXPECTED;
        smc->buffer[smc->position++] = *value;
        if (smc->position >= smc->expected) {
            RunPortCommand(smc);
        }
        return true;
    }
    *value = smc->buffer[smc->position++];
    if (smc->position >= smc->expected) {
        smc->status &= ~STATUS_OUTPUT_READY;
        AppleSMCEndCommand(smc);
    }
    return true;
}

bool AppleSMCCommandPort(AppleSMCState* smc, bool isWrite, uint8_t* value) {
    if (!isWrite) {
        *value = smc->status;
        return true;
    }
    smc->status |= STATUS_INPUT_EXPECTED;
    const uint16_t header = HeaderOf(*value);
    if ((smc->status & STATUS_BUSY) != 0 || header == 0) {
        const bool isKnown = header != 0 || (smc->status & STATUS_BUSY) != 0;
        smc->result = RESULT_BAD_COMMAND;
        smc->status &= ~STATUS_OUTPUT_READY;
        AppleSMCEndCommand(smc);
        return isKnown;
    }
    smc->command = *value;
    smc->position = 0;
    smc->expected = header;
    smc->status |= STATUS_BUSY;
    return true;
}

bool AccessPort(AppleSMCState* smc, uint16_t port, bool isWrite, uint8_t* value) {
    switch (port) {
        case kDataPort:
            return AppleSMCDataPort(smc, isWrite, value);
        case kCommandPort:
            return AppleSMCCommandPort(smc, isWrite, value);
        case kResultPort:
            *value = smc->result;
            return !isWrite;
        case kNotifyPort:
            if (isWrite || smc->version == 0) {
                return false;
            }
            *value = smc->notifyType;
            smc->notifyStatus &= ~kNotifyPending;
            smc->status &= ~STATUS_NOTIFICATION;
            return true;
        default:
            return false;
    }
}

uint32_t ServePort(void* data, uint16_t port, uint32_t, uint32_t size, uint32_t direction,
                   void* buffer) {
    auto* const smc = static_cast<AppleSMCState*>(data);
    const bool isWrite = direction == IOSPACE_OUT;
    const int digits = static_cast<int>(2 * size);
    uint32_t value = 0;
    memcpy(&value, buffer, size);
    if (uint8_t byte = static_cast<uint8_t>(value);
        size == sizeof byte && AccessPort(smc, port, isWrite, &byte)) {
        if (!isWrite) {
            memcpy(buffer, &byte, sizeof byte);
        }
        return 1;
    }
    GUEST_WARNING("%s: Unexpected access. Details logged.\n", smc->name.c_str());
    if (isWrite) {
        GUEST_LOG("%s: 0x%0*X -> Port 0x%x\n", smc->name.c_str(), digits, value, port);
        return 1;
    }
    memset(buffer, port == kDataPort ? 0 : 0xFF, size);
    memcpy(&value, buffer, size);
    GUEST_LOG("%s: Port 0x%x -> 0x%0*X\n", smc->name.c_str(), port, digits, value);
    return 1;
}

// ---- Registers in memory -----------------------------------------------------------------------

Result RunMMIOCommand(AppleSMCState* smc, uint8_t command) {
    const auto key = LoadBigEndian<uint32_t>(smc->mmioKey.data());
    const AppleSMCKeyTable& table = smc->Table();
    switch (command) {
        case COMMAND_READ:
        case COMMAND_READ_OF:
            return smc->mmioNumber != 0 ? RESULT_BAD_NUMBER
                                        : AppleSMCReadKey(*smc, key, kAnyLength,
                                                          smc->mmioData.data(), &smc->mmioLength);
        case COMMAND_WRITE:
        case COMMAND_WRITE_OF:
            return smc->mmioNumber != 0
                       ? RESULT_BAD_NUMBER
                       : AppleSMCWriteKey(smc, key, smc->mmioLength, smc->mmioData.data());
        case COMMAND_KEY_AT_INDEX:
            if (key >= table.keys.size()) {
                return RESULT_BAD_INDEX;
            }
            StoreBigEndian(smc->mmioData.data(), table.keys[key].key);
            return RESULT_SUCCESS;
        case COMMAND_KEY_INFO: {
            const AppleSMCKey* const found = table.Find(key);
            if (found == nullptr) {
                return RESULT_NO_KEY;
            }
            StoreBigEndian(smc->mmioData.data(), found->type);
            smc->mmioData[5] = found->length;
            smc->mmioData[6] = found->attributes;
            return RESULT_SUCCESS;
        }
        default:
            return RESULT_BAD_MMIO_COMMAND;
    }
}

void WriteMMIOCommand(AppleSMCState* smc, uint8_t command) {
    smc->mmioResult = RunMMIOCommand(smc, command);
    smc->mmioStatus = MMIO_DONE;
    if (smc->interruptsEnabled != 0) {
        smc->status |= STATUS_NOTIFICATION;
        smc->notifyStatus |= kNotifyPending;
        smc->notifyType = kCommandDone;
        Intr_PostEdge(kInterruptLine);
    }
}

// The byte that the guest can write at that offset; null for others.
uint8_t* FindMMIOByte(AppleSMCState* smc, uint64_t offset) {
    return offset < MMIO_KEY       ? &smc->mmioData[offset]
           : offset < MMIO_KEY + 4 ? &smc->mmioKey[offset - MMIO_KEY]
           : offset == MMIO_LENGTH ? &smc->mmioLength
           : offset == MMIO_NUMBER ? &smc->mmioNumber
                                   : nullptr;
}

bool WriteMMIO(AppleSMCState* smc, uint64_t offset, uint8_t value) {
    if (uint8_t* const byte = FindMMIOByte(smc, offset)) {
        *byte = value;
        smc->mmioStatus |= MMIO_WRITTEN;
    } else if (offset == MMIO_COMMAND) {
        WriteMMIOCommand(smc, value);
    } else if (offset == MMIO_STATUS && value == 0) {
        smc->mmioStatus = 0;
    } else {
        return false;
    }
    return true;
}

bool ReadMMIO(AppleSMCState* smc, uint64_t offset, uint8_t* value) {
    if (const uint8_t* const byte = FindMMIOByte(smc, offset)) {
        *value = *byte;
    } else if (offset == MMIO_COMMAND) {
        *value = smc->mmioResult;
        smc->mmioStatus &= ~MMIO_DONE;
    } else if (offset >= MMIO_LOG && offset < MMIO_LOG_END) {
        *value = smc->mmioLog[offset - MMIO_LOG];
    } else if (offset == MMIO_NOTIFY_STATUS) {
        *value = smc->notifyStatus;
    } else if (offset == MMIO_STATUS) {
        *value = smc->mmioStatus;
    } else {
        *value = 0xFF;
        return false;
    }
    return true;
}

void AppleSMCMMIOAccess(void* data, uint64_t busAddress, uint32_t size, uint32_t direction,
                        void* buffer) {
    auto* const smc = static_cast<AppleSMCState*>(data);
    auto* const bytes = static_cast<uint8_t*>(buffer);
    const bool isWrite = (direction & PHYSMEM_DIRECTION_READ) == 0;
    for (uint32_t i = 0; i < size; i++) {
        const uint64_t offset = (busAddress & kPhysMemBusOffsetMask) + i;
        if (isWrite ? WriteMMIO(smc, offset, bytes[i]) : ReadMMIO(smc, offset, &bytes[i])) {
            continue;
        }
        GUEST_WARNING("%s: Unexpected access. Details logged.\n", smc->name.c_str());
        if (isWrite) {
            GUEST_LOG("%s: 0x%02X -> MMIO[0x%lX]\n", smc->name.c_str(), bytes[i], offset);
        } else {
            GUEST_LOG("%s: MMIO[0x%lX] -> %02X\n", smc->name.c_str(), offset, bytes[i]);
        }
    }
}

uint32_t AppleSMCWindowRead(void* data, uint32_t offset, uint32_t length, void* buffer) {
    return ExtCfgDevice_ReadRecord(static_cast<const AppleSMCState*>(data)->window, offset, length,
                                   buffer);
}

// ---- Version, reset, checkpoint, power ---------------------------------------------------------

void AppleSMCSetVersion(AppleSMCState* smc, uint8_t version) {
    if (version == 1 && smc->mapping == 0) {
        smc->mapping =
            PhysMem_MapRegion(smc->region, kMMIOAddress / kPageSize, PHYSMEM_PRIORITY_DEVICE);
    } else if (version == 0 && smc->mapping != 0) {
        PhysMem_UnmapRegion(std::exchange(smc->mapping, 0));
    }
    smc->window.version = smc->version = version;
    smc->data.assign(smc->Table().dataSize, 0);
}

int32_t ChooseVersion() {
    constexpr int32_t kAutomatic = -1;
    const int32_t configured = ConfigDB_GetInt32(kAutomatic, "smc.version");
    if (configured != kAutomatic) {
        return configured;
    }
    if (GuestOS_IsOneOf(GuestOS_GetId(),
                        {GUEST_OS_DARWIN9, GUEST_OS_DARWIN9_64, GUEST_OS_DARWIN10,
                         GUEST_OS_DARWIN10_64, GUEST_OS_DARWIN11, GUEST_OS_DARWIN11_64})) {
        return 0;
    }
    return ConfigDB_GetInt32(1, "virtualHW.version") > 10;
}

void AppleSMCReset(Device* device) {
    auto* const smc = static_cast<AppleSMCState*>(device);
    AppleSMCEndCommand(smc);
    smc->result = smc->mmioResult = smc->status = smc->mmioStatus = 0;
    smc->notifyStatus = smc->interruptsEnabled = 0;
    for (const AppleSMCKey& key : smc->Table().keys) {
        if ((key.attributes & SMC_KEY_READABLE) != 0) {
            uint8_t* const value = &smc->data[key.offset];
            std::fill_n(value, key.length, 0);
            std::copy_n(key.initial, std::min<size_t>(key.length, sizeof key.initial), value);
        }
    }
}

int32_t AppleSMCCheckpoint(CheckpointState* state, void* data) {
    auto* const smc = static_cast<AppleSMCState*>(static_cast<Device*>(data));
    const bool saving = Checkpoint_IsSaving();
    uint8_t version = saving ? smc->version : 0;
    Checkpoint_Uint8(state, "version", &version);
    if (version > 1) {
        return CHECKPOINT_FAILED;
    }
    if (!saving) {
        AppleSMCSetVersion(smc, version);
    }
    if (version == 1) {
        auto key = LoadBigEndian<uint32_t>(smc->mmioKey.data());
        Checkpoint_Block(state, "mmioData", smc->mmioData.data(), smc->mmioData.size());
        Checkpoint_Uint32(state, "mmioKeyOrIndex", &key);
        StoreBigEndian(smc->mmioKey.data(), key);
        Checkpoint_Uint8(state, "mmioLength", &smc->mmioLength);
        Checkpoint_Uint8(state, "mmioSMCIndex", &smc->mmioNumber);
        Checkpoint_Uint8(state, "mmioResult", &smc->mmioResult);
        Checkpoint_Block(state, "mmioLogData", smc->mmioLog.data(), smc->mmioLog.size());
        Checkpoint_Uint8(state, "mmioNotifStatus", &smc->notifyStatus);
        Checkpoint_Uint8(state, "mmioStatus", &smc->mmioStatus);
        Checkpoint_Uint8(state, "interruptsEnabled", &smc->interruptsEnabled);
        Checkpoint_Uint8(state, "notifType", &smc->notifyType);
    }
    Checkpoint_Uint8(state, "result", &smc->result);
    Checkpoint_Uint8(state, "command", &smc->command);
    Checkpoint_Uint8(state, "status", &smc->status);
    uint16_t position = smc->position;
    uint16_t expected = smc->expected;
    Checkpoint_Uint16(state, "bufPos", &position);
    Checkpoint_Uint16(state, "bufSize", &expected);
    if (position > kBufferSize || expected > kBufferSize) {
        return CHECKPOINT_FAILED;
    }
    smc->position = position;
    smc->expected = expected;
    Checkpoint_Block(state, "data", smc->data.data(), smc->data.size());
    Checkpoint_Block(state, "buf", smc->buffer.data(), smc->buffer.size());
    return CHECKPOINT_DONE;
}

void AppleSMCPowerOff(Device* device) {
    auto* const smc = static_cast<AppleSMCState*>(device);
    if (smc->mapping != 0) {
        PhysMem_UnmapRegion(smc->mapping);
    }
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = AppleSMCPowerOff, .reset = AppleSMCReset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = AppleSMCCheckpoint};

const char* PortName(uint16_t port) {
    switch (port) {
        case kDataPort:
            return "SMC Data";
        case kCommandPort:
            return "SMC Command Status";
        case kResultPort:
            return "SMC Command Result";
        case kNotifyPort:
            return "SMC Notification Type";
        default:
            return "SMC Unknown";
    }
}

bool AppleSMC_PowerOn(const std::string& name, int, Device** device) {
    auto smc = std::make_unique<AppleSMCState>(name, &kDeviceOps);
    smc->lock = Device_GetDefaultLock();
    smc->checkpointOps = &kCheckpointOps;
    const int32_t version = ChooseVersion();
    if (version < 0 || version > 1) {
        Warning("%s: There is no version %d.\n", name.c_str(), version);
        Msg_AppendFormatted(
            "@&!*@*@(msg.smc.badVersion)\"smc.version\" must be 0 or 1, or -1 for the one that "
            "suits "
            "the guest.\n");
        return false;
    }
    smc->windowRegion = ExtCfgRegionPtr(ExtCfgDevice_RegisterRegion(
        "AppleSMC", kWindowOffset, sizeof(Window), AppleSMCWindowRead, nullptr, smc.get()));
    if (smc->windowRegion == nullptr) {
        return false;
    }
    // Also for version 0: a checkpoint may bring the other one, and regions can't be made then.
    smc->region = PhysMem_CreateUserMMIORegion(kMMIOPages, 0, "AppleSMCMMIO", AppleSMCMMIOAccess,
                                               smc->lock, smc.get());
    if (smc->region == kPhysMemNoRegion) {
        return false;
    }
    AppleSMCSetVersion(smc.get(), static_cast<uint8_t>(version));
    AppleSMCReset(smc.get());
    for (uint16_t port = kFirstPort; port < kFirstPort + kPorts; port++) {
        IOSpace_RegisterPort({.port = port,
                              .name = PortName(port),
                              .owner = kIOSpacePlatform,
                              .flags = IOSPACE_VM_LOCK,
                              .lock = smc->lock},
                             ServePort, smc.get());
    }
    *device = smc.release();
    Device_Register(*device);
    return true;
}

}  // namespace

ADAPTER_CLASS_FUNCTIONS(smc, nullptr, AppleSMC_PowerOn, nullptr);
