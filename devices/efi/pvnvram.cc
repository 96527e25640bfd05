// The device "pvnvram": the variables of a machine's UEFI firmware.
//
// The firmware has no flash memory for its variables. It passes each call of its variable services
// on, through a mailbox in the extended configuration space (devices/chipset/extCfg.h):
//
//     offset  length
//     0x280   4       "PVNv"
//     0x284   4       command; then status
//     0x288   4       length of the argument, when written; of the result, when read
//     0x28C   4       0x8000: where the data window is
//     0x290   4       0x10000: its length
//     0x8000          data window: takes the argument, and shows the result
//
// The firmware writes the argument's length, the argument and the command, which is carried out at
// once. Arguments begin alike: vendor, a GUID; length of the caller's buffer (4 bytes); 4 unused
// bytes; length of the name (4); name. Those of SET_VARIABLE are whole variables (nvVarStore.h).
//
// Non-volatile variables are kept in the machine's NVRAM, which is written after every change.
#include "devices/efi/pvnvram.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <list>

#include "devices/chipset/extCfg.h"
#include "devices/efi/efiGuids.h"
#include "devices/efi/efiServices.h"
#include "devices/efi/signatureList.h"
#include "lib/authenticode/authVerify.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/encoding/escape.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/ssl/ssl.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/config/uuidQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/nvram/nvman.h"
#include "zorad/modules/EfiVars.h"

namespace {

// ---- Registers and commands --------------------------------------------------------------------

constexpr uint32_t kControlOffset = 0x280;
constexpr uint32_t kControlSize = 32;
constexpr uint32_t kDataOffset = 0x8000;
constexpr uint32_t kDataSize = 0x10000;
constexpr uint32_t kMagic = 0x764E5650;  // "PVNv"

constexpr uint32_t kCommandRegister = 4;
constexpr uint32_t kSizeRegister = 8;

enum Command : uint32_t {
    COMMAND_ABORT = 0xD0,
    COMMAND_GET_VARIABLE = 0xD1,
    COMMAND_GET_NEXT_VARIABLE_NAME = 0xD2,
    COMMAND_SET_VARIABLE = 0xD3,
    COMMAND_QUERY_VARIABLE_INFO = 0xD4,
    COMMAND_REINITIALIZE = 0xD5,
    COMMAND_END_AUTH_BYPASS = 0xD6,
    COMMAND_QUERY_AUTH_BYPASS = 0xD7,

    COMMAND_MASK = 0xFF,
    COMMAND_AT_RUNTIME = 0x100,
};

constexpr size_t kRequestBuffer = 16;
constexpr size_t kRequestNameSize = 24;
constexpr size_t kRequestName = 28;

constexpr char kEntry[] = "EFI_NV";
constexpr uint32_t kMaxRecord = 65536;
constexpr uint32_t kSmallestStore = 0x10000;
constexpr uint32_t kUsualStore = 0x40000;
constexpr uint32_t kLargestStore = 0x100000;

using Payload = std::vector<uint8_t>;

// Guarded by the default device lock.
struct PvNvram : Device {
    explicit PvNvram(const DeviceOps* deviceOps) : Device("pvnvram", deviceOps) {}

    uint32_t status = 0;
    uint32_t payloadSize = 0;
    Payload argument;
    Payload result;

    std::unique_ptr<NvVarStore> store;
    // Which one GET_NEXT_VARIABLE_NAME has answered last, so that a walk through all of them
    // doesn't look each up. None when that one may have gone.
    std::optional<std::list<NvVariable>::const_iterator> lastNamed;

    bool needsSave = true;
    bool secureBootSupported = false;
    bool skipsAuthentication = false;
    const bool is64BitFirmware = GuestOS_ConfigGetBool("efi.use64");

    ExtCfgRegionPtr control;
    ExtCfgRegionPtr window;
};
PvNvram* pvnvram = nullptr;

template <typename Value>
void Append(Payload* payload, const Value& value) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
    payload->insert(payload->end(), bytes, bytes + sizeof value);
}
void AppendBytes(Payload* payload, std::span<const uint8_t> bytes) {
    payload->insert(payload->end(), bytes.begin(), bytes.end());
}

// ---- The store ---------------------------------------------------------------------------------

void SaveStore() {
    if (pvnvram->store->dirty) {
        if (Nvman_WriteEntry(kEntry,
                             NvVarStore_Serialize(*pvnvram->store, NvVarClass::NonVolatile))) {
            pvnvram->store->dirty = false;
        } else {
            Log("pvnvram: NVMAN failed putmemory. Leaving list marked as dirty.\n");
        }
    }
}

void LoadStore() {
    const bool isLarge = HWVersionQEV_ConfigGetBool("efivarstore.default256K");
    uint32_t size;
    if (!Nvman_GetEntrySize(kEntry, &size) || size < kSmallestStore || size > kLargestStore) {
        Log("pvnvram: Failed to retrieve the size of NVRAM. Switching to the default size.\n");
        size = isLarge ? kUsualStore : kSmallestStore;
    }
    if (isLarge) {
        size = std::max(size, kUsualStore);
    }
    // What the entry doesn't fill is read as zeros, which don't count behind its last variable.
    std::vector<uint8_t> image(size, 0xFF);
    if (!Nvman_ReadEntry(kEntry, image, NvmanOnFailure::Fail)) {
        std::ranges::fill(image, 0xFF);
        if (!Nvman_WriteEntry(kEntry, image)) {
            Log("pvnvram: Cannot create non-volatile store, EFI settings will not persist.\n");
        }
    }
    pvnvram->store = NvVarStore_Parse(image, kMaxRecord);
    if (pvnvram->store == nullptr) {
        pvnvram->store = NvVarStore_Create(size, kMaxRecord);
    }
    NvVarStore_RemoveClass(pvnvram->store.get(), NvVarClass::Volatile);
}

EfiServiceStatus SetVariable(std::span<const uint8_t> record, bool atRuntime) {
    pvnvram->lastNamed.reset();
    pvnvram->needsSave = true;
    const EfiServiceStatus status = EfiServices_SetVariable(
        pvnvram->store.get(), record,
        {atRuntime, pvnvram->skipsAuthentication, pvnvram->is64BitFirmware});
    SaveStore();
    return status;
}

// ---- Variables that the platform gives a Mac ---------------------------------------------------

constexpr uint32_t kPlatformAttributes = NVVAR_BOOT_ACCESS | NVVAR_RUNTIME_ACCESS;

// `derive` makes the value from the machine's UUID when the configuration has none.
bool SetPlatformValue(const char* function, std::u16string_view name, const char* key, size_t size,
                      std::string (*derive)(const UUID& uuid)) {
    if (NvVarStore_Find(*pvnvram->store, kApplePlatformVariable, name) != nullptr) {
        Log("%s: The variable already exists.\n", function);
        return true;
    }
    std::string value;
    if (const auto text = ConfigDB_GetString(nullptr, "%s", key)) {
        value = Escape_Decode('%', *text);
        if (value.size() != size) {
            Log("%s: Unable to unescape value.\n", function);
            value.clear();
        }
    }
    if (value.empty()) {
        if (GuestOS_ConfigGetBool(std::string(key) + ".reflectHost")) {
            Log("%s: Unable to retrieve host value.\n", function);
        }
        value = derive(UUIDQEV_GetValidBiosUUID().value_or(UUID{}));
    }
    return PvNvram_SetPlatformVariable(pvnvram->store.get(), kApplePlatformVariable, name,
                                       kPlatformAttributes, {value.begin(), value.end()});
}

bool PVNVRAMSetMacOSROM() {
    constexpr size_t kSize = 6;
    return SetPlatformValue(__func__, u"ROM", "efi.nvram.var.ROM", kSize, [](const UUID& uuid) {
        return std::string(uuid.begin(), uuid.begin() + kSize);
    });
}

bool PVNVRAMSetMacOSMLB() {
    constexpr size_t kSize = 17;
    return SetPlatformValue(__func__, u"MLB", "efi.nvram.var.MLB", kSize, [](const UUID& uuid) {
        constexpr size_t kFirst = 6;
        std::string text = Base64_EasyEncode(&uuid[kFirst], uuid.size() - kFirst);
        text.erase(text.find_last_not_of('=') + 1);
        text.resize(kSize, '.');
        return text;
    });
}

void Reinitialize() {
    pvnvram->lastNamed.reset();
    NvVarStore_RemoveClass(pvnvram->store.get(), NvVarClass::Volatile);
    if (pvnvram->secureBootSupported) {
        SecureBoot_SetupVariables(pvnvram->store.get());
    }
    if (GuestOS_IsDarwin(GuestOS_GetId())) {
        const bool hasROM = PVNVRAMSetMacOSROM();
        if (!PVNVRAMSetMacOSMLB() || !hasROM) {
            Log("pvnvram: Unable to set Mac OS platform variables.\n");
        }
    }
}

// ---- Commands ----------------------------------------------------------------------------------

struct NameRequest {
    EFIGuid vendor;
    uint32_t bufferSize;
    std::u16string name;  // empty: none was given
};

std::optional<NameRequest> ParseNameRequest(std::span<const uint8_t> argument) {
    if (argument.size() < kRequestName ||
        argument.size() - kRequestName != LoadLittleEndian<uint32_t>(&argument[kRequestNameSize])) {
        return std::nullopt;
    }
    NameRequest request = {LoadLittleEndian<EFIGuid>(argument.data()),
                           LoadLittleEndian<uint32_t>(&argument[kRequestBuffer]),
                           {}};
    const std::span<const uint8_t> name = argument.subspan(kRequestName);
    constexpr uint8_t kEmptyName[sizeof(char16_t)] = {};
    if (!std::ranges::equal(name, kEmptyName)) {
        std::optional<std::u16string> checked = NvVar_CheckName(name);
        if (!checked) {
            return std::nullopt;
        }
        request.name = std::move(*checked);
    }
    return request;
}

// Leaves the length that the caller's buffer needs.
EfiServiceStatus RefuseBuffer(size_t needed) {
    pvnvram->payloadSize = static_cast<uint32_t>(needed);
    return EFI_SERVICE_BUFFER_TOO_SMALL;
}

bool IsVisible(const NvVariable& variable, bool atRuntime) {
    return !atRuntime || (variable.attributes & NVVAR_RUNTIME_ACCESS) != 0;
}

EfiServiceStatus GetVariable(bool atRuntime) {
    constexpr uint32_t kShown = 0x7F;
    const std::optional<NameRequest> request = ParseNameRequest(pvnvram->argument);
    if (!request || request->name.empty()) {
        return EFI_SERVICE_INVALID_PARAMETER;
    }
    const NvVariable* const variable =
        NvVarStore_Find(*pvnvram->store, request->vendor, request->name);
    if (variable == nullptr || !IsVisible(*variable, atRuntime)) {
        return EFI_SERVICE_NOT_FOUND;
    }
    const std::optional<NvVarContent> content = NvVar_ParseContent(*variable);
    if (!content) {
        return EFI_SERVICE_INVALID_PARAMETER;
    }
    if (content->data.size() > request->bufferSize) {
        return RefuseBuffer(content->data.size());
    }
    const uint32_t hidden = variable->IsReadOnly() ? uint32_t{NVVAR_READ_ONLY} : 0;
    Append(&pvnvram->result, variable->attributes & kShown & ~hidden);
    Append(&pvnvram->result, static_cast<uint32_t>(content->data.size()));
    AppendBytes(&pvnvram->result, content->data);
    return EFI_SERVICE_SUCCESS;
}

EfiServiceStatus GetNextVariableName(bool atRuntime) {
    const std::optional<NameRequest> request = ParseNameRequest(pvnvram->argument);
    if (!request) {
        return EFI_SERVICE_INVALID_PARAMETER;
    }
    const std::list<NvVariable>& variables = pvnvram->store->variables;
    auto next = variables.begin();
    if (!request->name.empty()) {
        const auto isCurrent = [&](const NvVariable& variable) {
            return variable.Is(request->vendor, request->name);
        };
        next = pvnvram->lastNamed && isCurrent(**pvnvram->lastNamed)
                   ? *pvnvram->lastNamed
                   : std::ranges::find_if(variables, isCurrent);
        if (next == variables.end()) {
            return EFI_SERVICE_NOT_FOUND;
        }
        ++next;
    }
    next = std::find_if(next, variables.end(),
                        [&](const NvVariable& variable) { return IsVisible(variable, atRuntime); });
    if (next == variables.end()) {
        return EFI_SERVICE_NOT_FOUND;
    }
    const size_t nameSize = (next->name.size() + 1) * sizeof(char16_t);
    if (nameSize > request->bufferSize) {
        return RefuseBuffer(nameSize);
    }
    Append(&pvnvram->result, next->vendor);
    Append(&pvnvram->result, static_cast<uint32_t>(nameSize));
    AppendBytes(&pvnvram->result, NvVar_GetNameBytes(next->name));
    Append(&pvnvram->result, char16_t{0});
    pvnvram->lastNamed = next;
    return EFI_SERVICE_SUCCESS;
}

EfiServiceStatus QueryVariableInfo() {
    if (pvnvram->argument.size() < sizeof(uint32_t)) {
        return EFI_SERVICE_INVALID_PARAMETER;
    }
    const NvVarStoreInfo info = NvVarStore_QueryInfo(*pvnvram->store);
    Append(&pvnvram->result, uint64_t{info.maxStorage});
    Append(&pvnvram->result, uint64_t{info.remaining});
    Append(&pvnvram->result, std::min(info.maxVariable, kMaxRecord - kNvVarHeaderSize));
    return EFI_SERVICE_SUCCESS;
}

EfiServiceStatus RunCommand(uint32_t value) {
    const bool atRuntime = (value & COMMAND_AT_RUNTIME) != 0;
    const uint32_t command = value & COMMAND_MASK;
    switch (command) {
        case COMMAND_ABORT:
            return EFI_SERVICE_SUCCESS;
        case COMMAND_REINITIALIZE:
            if (!pvnvram->argument.empty()) {
                return EFI_SERVICE_INVALID_PARAMETER;
            }
            Reinitialize();
            return EFI_SERVICE_SUCCESS;
        case COMMAND_END_AUTH_BYPASS:
            pvnvram->skipsAuthentication = false;
            return EFI_SERVICE_SUCCESS;
        case COMMAND_QUERY_AUTH_BYPASS:
            pvnvram->result = {pvnvram->skipsAuthentication && pvnvram->secureBootSupported};
            return EFI_SERVICE_SUCCESS;
        default:
            break;
    }
    if (pvnvram->argument.empty()) {
        return EFI_SERVICE_INVALID_PARAMETER;
    }
    switch (command) {
        case COMMAND_GET_VARIABLE:
            return GetVariable(atRuntime);
        case COMMAND_GET_NEXT_VARIABLE_NAME:
            return GetNextVariableName(atRuntime);
        case COMMAND_SET_VARIABLE:
            return SetVariable(pvnvram->argument, atRuntime);
        case COMMAND_QUERY_VARIABLE_INFO:
            return QueryVariableInfo();
        default:
            return EFI_SERVICE_UNSUPPORTED;
    }
}

// ---- Accesses ----------------------------------------------------------------------------------

void WriteCommand(uint32_t value) {
    pvnvram->result.clear();
    pvnvram->payloadSize = 0;
    pvnvram->status = RunCommand(value);
    pvnvram->argument.clear();
    if (!pvnvram->result.empty()) {
        pvnvram->payloadSize = static_cast<uint32_t>(pvnvram->result.size());
    }
}

void WriteSize(uint32_t size) {
    const bool fits = size <= kDataSize;
    pvnvram->result.clear();
    pvnvram->payloadSize = 0;
    pvnvram->argument.assign(fits ? size : 0, 0);
    pvnvram->status = fits ? EFI_SERVICE_SUCCESS : EFI_SERVICE_PAYLOAD_TOO_LARGE;
}

uint32_t ReadControl(void*, uint32_t offset, uint32_t length, void* buffer) {
    const std::array<uint32_t, kControlSize / sizeof(uint32_t)> registers = {
        kMagic, pvnvram->status, pvnvram->payloadSize, kDataOffset, kDataSize};
    return ExtCfgDevice_ReadRecord(registers, offset, length, buffer);
}

uint32_t WriteControl(void*, uint32_t offset, uint32_t length, void* buffer) {
    pvnvram->needsSave = true;
    uint32_t value;
    if (length == sizeof value) {
        memcpy(&value, buffer, sizeof value);
        if (offset == kCommandRegister) {
            WriteCommand(value);
        } else if (offset == kSizeRegister) {
            WriteSize(value);
        }
    }
    return length;
}

uint32_t ReadWindow(void*, uint32_t offset, uint32_t length, void* buffer) {
    memset(buffer, 0xFF, length);
    if (offset < pvnvram->result.size()) {
        memcpy(buffer, &pvnvram->result[offset],
               std::min<size_t>(length, pvnvram->result.size() - offset));
    }
    return length;
}

uint32_t WriteWindow(void*, uint32_t offset, uint32_t length, void* buffer) {
    pvnvram->needsSave = true;
    if (offset < pvnvram->argument.size()) {
        memcpy(&pvnvram->argument[offset], buffer,
               std::min<size_t>(length, pvnvram->argument.size() - offset));
    }
    return length;
}

// ---- Reset, checkpoint, power ------------------------------------------------------------------

void Reset(Device*) {
    pvnvram->needsSave = true;
    pvnvram->skipsAuthentication = ConfigDB_GetBool(false, "uefi.allowAuthBypass");
    pvnvram->argument.clear();
    pvnvram->result.clear();
    pvnvram->status = pvnvram->payloadSize = 0;
    Reinitialize();
}

int32_t Checkpoint(CheckpointState* state, void*) {
    const bool saving = Checkpoint_IsSaving();
    if (!saving && Checkpoint_IsGroupMissing(state)) {
        LoadStore();
        Reset(pvnvram);
        return CHECKPOINT_DONE;
    }
    auto argumentSize = static_cast<uint32_t>(pvnvram->argument.size());
    auto resultSize = static_cast<uint32_t>(pvnvram->result.size());
    Checkpoint_Bool(state, "bypassSignatureChecking", &pvnvram->skipsAuthentication);
    Checkpoint_Uint32(state, "argPayloadSize", &argumentSize);
    Checkpoint_Uint32(state, "resPayloadSize", &resultSize);
    Checkpoint_Uint32(state, "cmdAndStatusReg", &pvnvram->status);
    Checkpoint_Uint32(state, "payloadSizeReg", &pvnvram->payloadSize);
    if (argumentSize > kDataSize || resultSize > kDataSize || pvnvram->payloadSize > kDataSize) {
        return CHECKPOINT_FAILED;
    }
    const auto movePayload = [&](const char* item, uint32_t size, Payload* payload) {
        payload->resize(size);
        return size == 0 || Checkpoint_Block(state, item, payload->data(), size);
    };
    if (!movePayload("argumentPayload", argumentSize, &pvnvram->argument) ||
        !movePayload("resultPayload", resultSize, &pvnvram->result)) {
        return CHECKPOINT_FAILED;
    }

    std::vector<uint8_t> image;
    if (saving) {
        image = NvVarStore_Serialize(*pvnvram->store, NvVarClass::All);
    }
    auto size = static_cast<uint32_t>(image.size());
    Checkpoint_Uint32(state, "nvramSize", &size);
    if (size < kSmallestStore || size > kLargestStore) {
        return CHECKPOINT_FAILED;
    }
    image.resize(size);
    if (!Checkpoint_Block(state, "nvData", image.data(), image.size())) {
        return CHECKPOINT_FAILED;
    }
    if (!saving) {
        std::unique_ptr<NvVarStore> store = NvVarStore_Parse(image, kMaxRecord);
        if (store == nullptr || !Nvman_FlushAfterFTFailover(state, kEntry, image)) {
            return CHECKPOINT_FAILED;
        }
        pvnvram->lastNamed.reset();
        pvnvram->store = std::move(store);
    }
    pvnvram->needsSave = false;
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    pvnvram = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff, .reset = Reset};
constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .saveNeeded = [](void*) { return pvnvram->needsSave; },
};

bool PowerOn() {
    if (Firmware_IsBIOS() || !HWVersionQEV_ConfigGetBool("efi.pvnvram.present")) {
        return true;
    }
    auto device = std::make_unique<PvNvram>(&kDeviceOps);
    device->control = ExtCfgRegionPtr(ExtCfgDevice_RegisterRegion(
        "EFI PVNVRAM Control", kControlOffset, kControlSize, ReadControl, WriteControl, nullptr));
    device->window = ExtCfgRegionPtr(ExtCfgDevice_RegisterRegion(
        "EFI PVNVRAM", kDataOffset, kDataSize, ReadWindow, WriteWindow, nullptr));
    if (device->control == nullptr || device->window == nullptr) {
        return false;
    }
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &kCheckpointOps;
    device->zoradClass = EfiVars_GetZoradClass();
    device->skipsAuthentication = ConfigDB_GetBool(false, "uefi.allowAuthBypass");
    pvnvram = device.get();
    if (Checkpoint_IsRestoring()) {  // which brings the variables
        pvnvram->store = NvVarStore_Create(kSmallestStore, kMaxRecord);
    } else {
        LoadStore();
        if (!EfiServices_PrepareRecoveryMode(pvnvram->store.get())) {
            Log("pvnvram: Unable to prepare Recovery Mode installation.\n");
        }
        pvnvram->secureBootSupported = HWVersionQEV_ConfigGetBool("uefi.secureBoot.available");
        Reinitialize();
    }
    Device_Register(device.release());
    return true;
}

// ---- Clients -----------------------------------------------------------------------------------

bool HasStore() {
    if (pvnvram == nullptr) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.efivars.noStore)An operation was attempted with no variable store "
            "present.\n");
    }
    return pvnvram != nullptr;
}

bool GetVariablesForClient(Device* device) {
    if (!HasStore()) {
        return false;
    }
    std::vector<EfiVarsFields::EfiVariable>& list = EfiVars_GetFields(device)->store;
    list.clear();
    for (const NvVariable& variable : pvnvram->store->variables) {
        const std::optional<NvVarContent> content = NvVar_ParseContent(variable);
        const bool isReadOnly = variable.IsReadOnly();
        const uint32_t shown = variable.attributes & ~(isReadOnly ? uint32_t{NVVAR_READ_ONLY} : 0);
        const std::span<const uint8_t> data = content ? content->data : std::span<const uint8_t>();
        list.push_back({.name = NvVar_NameToText(variable),
                        .attributes = static_cast<int32_t>(shown),
                        .data = {data.begin(), data.end()},
                        .readOnly = isReadOnly});
    }
    return EfiVars_Put(device);
}

bool QueryInfoForClient(Device* device, int32_t) {
    if (!HasStore()) {
        return false;
    }
    const NvVarStoreInfo info = NvVarStore_QueryInfo(*pvnvram->store);
    EfiVarsFields* const fields = EfiVars_GetFields(device);
    fields->variableStoreSize = static_cast<int32_t>(info.maxStorage);
    fields->variableStoreFree = static_cast<int32_t>(info.remaining);
    return EfiVars_Put(device);
}

// As NvVar_NameToText writes it, and a variable's name behind the colon.
std::optional<Payload> MakeRecord(const std::string& text, uint32_t attributes,
                                  std::span<const uint8_t> value) {
    unsigned id[11];
    int nameAt = 0;
    if (sscanf(text.c_str(), "%8x-%4x-%4x-%2x%2x-%2x%2x%2x%2x%2x%2x:%n", &id[0], &id[1], &id[2],
               &id[3], &id[4], &id[5], &id[6], &id[7], &id[8], &id[9], &id[10], &nameAt) != 11 ||
        nameAt == 0 || value.size() > kMaxRecord || text.size() > kMaxRecord) {
        return std::nullopt;
    }
    EFIGuid vendor = {id[0], static_cast<uint16_t>(id[1]), static_cast<uint16_t>(id[2]), {}};
    std::copy(id + 3, id + 11, vendor.data4);
    const std::string name = text.substr(nameAt);
    const auto nameSize = static_cast<uint32_t>((name.size() + 1) * sizeof(char16_t));
    Payload record;
    Append(&record, vendor);
    Append(&record, attributes);
    Append(&record, static_cast<uint32_t>(nameSize + value.size()));
    Append(&record, nameSize);
    for (const char character : name) {
        Append(&record, static_cast<char16_t>(static_cast<uint8_t>(character)));
    }
    Append(&record, char16_t{0});
    AppendBytes(&record, value);
    return record;
}

bool SetVariableForClient(Device*, const std::optional<std::string>& name, int32_t attributes,
                          const std::vector<uint8_t>& value) {
    if (!HasStore()) {
        return false;
    }
    const std::optional<Payload> record =
        MakeRecord(name.value_or(""), static_cast<uint32_t>(attributes), value);
    if (!record) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.efivars.badWrite)A write was attempted with an invalid name or size.\n");
        return false;
    }
    switch (SetVariable(*record, false)) {
        case EFI_SERVICE_SUCCESS:
            return true;
        case EFI_SERVICE_WRITE_PROTECTED:
            Msg_AppendFormatted("@&!*@*@(msg.efivars.writeProtected)The variable is read-only.\n");
            break;
        case EFI_SERVICE_OUT_OF_RESOURCES:
            Msg_AppendFormatted(
                "@&!*@*@(msg.efivars.outOfResources)There was insufficient storage available to "
                "complete the request.\n");
            break;
        case EFI_SERVICE_NOT_FOUND:
            Msg_AppendFormatted("@&!*@*@(msg.efivars.notFound)The variable was not found.\n");
            break;
        case EFI_SERVICE_SECURITY_VIOLATION:
            Msg_AppendFormatted(
                "@&!*@*@(msg.efivars.securityViolation)Authentication for the operation was "
                "incorrect or absent.\n");
            break;
        default:
            Msg_AppendFormatted("@&!*@*@(msg.efivars.invalidParameter)The request was invalid.\n");
            break;
    }
    return false;
}

}  // namespace

const ZoradVTable_EfiVars _zoradvtable_EfiVars = {
    .GetVariables = {.sync = GetVariablesForClient},
    .SetVariable = {.sync = SetVariableForClient},
    .QueryVariableInfo = {.sync = QueryInfoForClient},
};

POWERON_ROW(126, "PvNvram", PowerOn, nullptr);

// ---- Secure boot -------------------------------------------------------------------------------

namespace {

PvNvramMatch FindInDb(SecureBootVariableIndex database, const EFIGuid& type,
                      const std::function<bool(std::span<const uint8_t> data)>& matches) {
    const SecureBootVariable& key = secureBootVariables[database];
    const NvVariable* const variable =
        pvnvram == nullptr ? nullptr : NvVarStore_Find(*pvnvram->store, key.vendor, key.name);
    const auto content = variable == nullptr ? std::nullopt : NvVar_ParseContent(*variable);
    PvNvramMatch found;
    if (content) {
        // What comes before the damage in a damaged database counts: it may revoke.
        (void)SigList_Walk(content->data, &type,
                           [&](const SigList&, std::span<const uint8_t> signature) {
                               if (!matches(signature.subspan(kSigOwnerSize))) {
                                   return SigWalk::Continue;
                               }
                               found = signature;
                               return SigWalk::Stop;
                           });
    }
    return found;
}

}  // namespace

void PvNvram_MarkSecureBootSupported() { pvnvram->secureBootSupported = true; }

bool PvNvram_SecureBootIsOn() {
    const SecureBootVariable& key = secureBootVariables[SECURE_BOOT_STATE];
    const NvVariable* const variable =
        pvnvram == nullptr ? nullptr : NvVarStore_Find(*pvnvram->store, key.vendor, key.name);
    return variable != nullptr && IsVisible(*variable, true) && variable->content.front() == 1;
}

PvNvramMatch PvNvram_FindHashInDb(const EFIGuid& type, std::span<const uint8_t> hash,
                                  SecureBootVariableIndex database) {
    return FindInDb(database, type,
                    [&](std::span<const uint8_t> data) { return std::ranges::equal(data, hash); });
}

PvNvramMatch PvNvram_FindCertInDb(std::span<const uint8_t> signature,
                                  std::span<const uint8_t> digest,
                                  SecureBootVariableIndex database) {
    SSL_Init(nullptr, nullptr, nullptr);
    return FindInDb(database, EFI_CERT_X509_GUID, [&](std::span<const uint8_t> certificate) {
        return Authenticode_VerifySignature(signature, certificate, digest);
    });
}

bool PvNvram_RecordAuthority(SecureBootVariableIndex database, std::span<const uint8_t> signature) {
    constexpr char16_t kAuthority[] = u"EvEfiVariableAuthority";
    NvVarStore* const store = pvnvram->store.get();
    pvnvram->lastNamed.reset();
    pvnvram->needsSave = true;
    if (const NvVariable* const old = NvVarStore_Find(*store, kZorvanVariable, kAuthority)) {
        (void)NvVarStore_Replace(store, old, std::nullopt);
    }
    if (database == SECURE_BOOT_STATE) {
        return true;
    }
    // The variable holds the record that enters the event log of a TPM.
    const SecureBootVariable& key = secureBootVariables[database];
    Payload event;
    Append(&event, key.vendor);
    Append(&event, uint64_t{key.name.size()});
    Append(&event, uint64_t{signature.size()});
    AppendBytes(&event, NvVar_GetNameBytes(key.name));
    AppendBytes(&event, signature);
    return PvNvram_SetPlatformVariable(store, kZorvanVariable, kAuthority,
                                       NVVAR_BOOT_ACCESS | NVVAR_READ_ONLY, std::move(event));
}
