// Edits the SMBIOS table that the firmware has built, before the firmware publishes it: gives the
// machine its serial number and what the settings ask for, partly from the host's own table.
#include <algorithm>
#include <bitset>

#include "devices/firmware/backdoor.h"
#include "devices/firmware/hostFirmware.h"
#include "devices/firmware/smbiosTable.h"
#include "lib/config/configDB.h"
#include "lib/dict/dictionary.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/uuidQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

enum Type : uint8_t {
    TYPE_SYSTEM = 1,
    TYPE_BASE_BOARD = 2,
    TYPE_ENCLOSURE = 3,
    TYPE_OEM_STRINGS = 11,
    TYPE_END = 127,
    TYPE_REFLECTED = 221,
};
// Fields. The first three types have the manufacturer at the same place, the first two the product.
constexpr size_t kManufacturer = 4;
constexpr size_t kProduct = 5;
constexpr size_t kSerialNumber = 7;
constexpr size_t kAssetTag = 8;  // of the enclosure
constexpr size_t kStringCount = 4;

constexpr uint32_t kLastHandle = 0xFEFF;
constexpr int kMostSockets = 128;

using Text = std::optional<std::string>;

// Read when somebody first asks: most machines take nothing from it, and most users can't read it.
class HostTable {
  public:
    const SMBIOSTable& Get() {
        if (!table_) {
            table_ = {.bytes = Host_GetSMBIOSTable(), .capacity = 0};
        }
        return *table_;
    }
    Text GetField(Type type, size_t field) {
        const std::optional<size_t> structure = SMBIOSTable_FindType(Get(), type);
        return structure ? SMBIOSTable_GetStringField(Get(), *structure, field) : std::nullopt;
    }

  private:
    std::optional<SMBIOSTable> table_;
};

struct Patch {
    SMBIOSTable table;
    uint32_t numStructures;
    uint32_t largestStructure;  // bytes
    HostTable host;
    const bool reflect = ConfigDB_GetBool(false, "smbios.reflectHost");
    const bool isDarwin = GuestOS_IsDarwin(GuestOS_GetId());
};

// ---- Who the machine is ------------------------------------------------------------------------

std::string MakeSerialNumber() {
    constexpr std::string_view kDigits =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
    constexpr size_t kShortLength = 10;
    const std::string prefix = "ZRV";
    const UUID uuid = UUIDQEV_GetValidBiosUUID().value_or(UUID{});
    if (!GuestOS_ConfigGetBool("SMBIOS.useShortSerialNumber")) {
        return "Zorvan-" + UUID_FormatSpaced(uuid);
    }
    if (ConfigDB_GetBool(false, "SMBIOS.restrictSerialCharset")) {
        unsigned __int128 number = 0;
        for (const uint8_t byte : uuid) {
            number = number << 8 | byte;
        }
        std::string digits;
        for (; digits.size() < kShortLength; number /= kDigits.size()) {
            digits.insert(digits.begin(), kDigits[static_cast<size_t>(number % kDigits.size())]);
        }
        return prefix.substr(0, 2) + digits;
    }
    if (GuestOS_ConfigGetBool("SMBIOS.use12CharSerialNumber")) {  // the first two bytes hardly vary
        return prefix.substr(0, 2) +
               Base64_EasyEncode(&uuid[2], uuid.size() - 2).substr(0, kShortLength);
    }
    const std::string encoded = Base64_EasyEncode(uuid.data(), uuid.size());
    return prefix + encoded.substr(0, encoded.find('='));
}

// Macs check these, so that their users can set each, or take it from the host, by itself.
Text ChooseIdentity(Patch* patch, const char* key, Type type, size_t field) {
    if (Text configured = patch->isDarwin ? ConfigDB_GetString(nullptr, "%s", key) : std::nullopt) {
        return configured;
    }
    if (patch->reflect || (patch->isDarwin && ConfigDB_GetBool(false, "%s.reflectHost", key))) {
        return patch->host.GetField(type, field);
    }
    return {};
}

void SetField(Patch* patch, size_t structure, size_t field, const Text& text,
              const char* complaint) {
    if (text && !SMBIOSTable_SetStringField(&patch->table, structure, field, *text)) {
        Warning("%s", complaint);
    }
}

void PatchSystem(Patch* patch) {
    const std::optional<size_t> system = SMBIOSTable_FindType(patch->table, TYPE_SYSTEM);
    if (!system) {
        Warning("SMBIOS: Cannot find guest System Information structure.\n");
        return;
    }
    SetField(patch, *system, kSerialNumber,
             ChooseIdentity(patch, "serialNumber", TYPE_SYSTEM, kSerialNumber)
                 .value_or(MakeSerialNumber()),
             "SMBIOS: Cannot replace serial number.\n");
    SetField(patch, *system, kManufacturer,
             patch->reflect ? patch->host.GetField(TYPE_SYSTEM, kManufacturer) : std::nullopt,
             "SMBIOS: Cannot replace manufacturer.\n");
    SetField(patch, *system, kProduct, ChooseIdentity(patch, "hw.model", TYPE_SYSTEM, kProduct),
             "SMBIOS: Cannot replace product name.\n");
}

void PatchEnclosure(Patch* patch) {
    if (const auto enclosure = SMBIOSTable_FindType(patch->table, TYPE_ENCLOSURE)) {
        SetField(patch, *enclosure, kAssetTag, ConfigDB_GetString(nullptr, "SMBIOS.assetTag"),
                 "SMBIOS: can't replace asset tag number.\n");
    } else {
        Warning("SMBIOS: can't find guest System Enclosure structure.\n");
    }
}

void PatchBaseBoard(Patch* patch) {
    if (const auto board = SMBIOSTable_FindType(patch->table, TYPE_BASE_BOARD)) {
        SetField(patch, *board, kProduct,
                 ChooseIdentity(patch, "board-id", TYPE_BASE_BOARD, kProduct),
                 "SMBIOS: can't replace Base Board product name.\n");
    } else {
        Warning("SMBIOS: can't find guest Base Board Information structure.\n");
    }
}

// ---- OEM strings -------------------------------------------------------------------------------

// As the installers of systems that came with the host look for it.
std::string GetHostVendor(HostTable* host) {
    constexpr char kHP[] = "Hewlett-Packard";
    const Text maker = host->GetField(TYPE_SYSTEM, kManufacturer);
    std::string vendor = maker.value_or("Zorvan, Inc.");
    if (maker == "HP" || maker == "Compaq" ||
        (maker && host->GetField(TYPE_ENCLOSURE, kManufacturer) == kHP)) {
        vendor = kHP;
    }
    const auto length = static_cast<uint32_t>(ConfigDB_GetInt32(32, "smbios.virtualOEMLength"));
    if (length != 0) {
        vendor.resize(std::min<size_t>(length, kSMBIOSLongestString), ' ');
    }
    return vendor;
}

void PatchOEMStrings(Patch* patch) {
    constexpr unsigned kVendorString = 2;
    SMBIOSTable* const table = &patch->table;
    const std::optional<size_t> strings = SMBIOSTable_FindType(*table, TYPE_OEM_STRINGS);
    if (!strings || table->bytes[*strings + kSMBIOSLength] <= kStringCount) {
        Warning("SMBIOS: can't find OEM Strings structure.\n");
    } else if (ConfigDB_GetBool(false, "SMBIOS.noOEMStrings")) {
        for (unsigned i = 0; i < table->bytes[*strings + kStringCount]; i++) {
            if (!SMBIOSTable_SetString(table, *strings, i + 1, "To be filled by O.E.M.")) {
                Warning("SMBIOS: Could not delete OEM string #%u\n", i);
            }
        }
    } else if (ConfigDB_GetBool(false, "SMBIOS.addHostVendor")) {
        if (SMBIOSTable_InsertString(table, *strings, kVendorString, GetHostVendor(&patch->host))) {
            table->bytes[*strings + kStringCount]++;
        } else {
            Warning("SMBIOS: can't add manufacturer name.\n");
        }
    }
}

// ---- The host's structures ---------------------------------------------------------------------

using TypeSet = std::bitset<UINT8_MAX + 1>;

TypeSet GetReflectedTypes() {
    const std::string choice =
        ConfigDB_GetString(nullptr, "smbios.reflectHost.subtypes").value_or("FALSE");
    TypeSet types;
    if (StrUtil_EqualsNoCase(choice, "detailed")) {
        for (unsigned type = 0; type < types.size(); type++) {
            types[type] = ConfigDB_GetBool(false, "smbios.reflectHost.subtype%u", type);
        }
    } else if (Dictionary_StringToBool(choice).value_or(false)) {
        types.set();
    }
    return types;
}

// A header, "Zrvn", as much of the structure's formatted area as fits, and its strings.
std::vector<uint8_t> Wrap(const SMBIOSTable& host, size_t structure, uint16_t handle) {
    std::vector<uint8_t> wrapped = {TYPE_REFLECTED, 0, 0, 0, 'Z', 'r', 'v', 'n'};
    const uint8_t* const start = &host.bytes[structure];
    const size_t formatted = start[kSMBIOSLength];
    wrapped.insert(wrapped.end(), start, start + std::min(formatted, UINT8_MAX - wrapped.size()));
    wrapped[kSMBIOSLength] = static_cast<uint8_t>(wrapped.size());
    StoreLittleEndian(&wrapped[kSMBIOSHandle], handle);
    wrapped.insert(wrapped.end(), start + formatted,
                   host.bytes.data() + *SMBIOSTable_NextStruct(host, structure));
    return wrapped;
}

void ReflectHostStructures(Patch* patch) {
    const TypeSet types = GetReflectedTypes();
    if (types.none()) {
        return;
    }
    std::vector<uint8_t>& bytes = patch->table.bytes;
    uint32_t handle = 1;
    std::optional<size_t> place;
    for (const size_t structure : SMBIOSTable_ListStructs(patch->table)) {
        handle =
            std::max(handle, LoadLittleEndian<uint16_t>(&bytes[structure + kSMBIOSHandle]) + 1u);
        if (bytes[structure] == TYPE_END) {
            place = structure;
        }
    }
    if (!place) {
        Log("SMBIOS: No end tag found in SMBIOS data.\n");
        return;
    }
    const SMBIOSTable& host = patch->host.Get();
    for (const size_t structure : SMBIOSTable_ListStructs(host)) {
        const uint8_t type = host.bytes[structure];
        if (!types[type]) {
            continue;
        }
        const std::vector<uint8_t> wrapped = Wrap(host, structure, static_cast<uint16_t>(handle));
        if (bytes.size() + wrapped.size() > patch->table.capacity) {
            Warning("SMBIOS: Cannot insert host structure %u: data too long\n", type);
        } else if (handle > kLastHandle) {
            Warning("SMBIOS: Cannot insert host structure %u: out of handles\n", type);
        } else {
            bytes.insert(bytes.begin() + static_cast<ptrdiff_t>(*place), wrapped.begin(),
                         wrapped.end());
            *place += wrapped.size();
            handle++;
            patch->numStructures++;
        }
    }
}

// ---- The command -------------------------------------------------------------------------------

// EDI is the table's address. BX has the bytes in use, SI the number of structures, and the upper
// half of ECX the size of the largest one, before and after; the upper half of EBX tells the room.
uint32_t SMBIOS_PatchTable(void*) {
    const uint32_t address = VC_GetReg32(VCPU_RDI);
    const size_t used = VC_GetReg32(VCPU_RBX) & UINT16_MAX;
    const size_t room = VC_GetReg32(VCPU_RBX) >> 16;
    if (used > room) {
        Warning("SMBIOS: bad table sizes, used %zu > max %zu\n", used, room);
        return VC_GetReg32(VCPU_RAX);
    }
    Patch patch = {.table = {std::vector<uint8_t>(used), room},
                   .numStructures = VC_GetReg32(VCPU_RSI) & UINT16_MAX,
                   .largestStructure = VC_GetReg32(VCPU_RCX) >> 16};
    std::vector<uint8_t>& bytes = patch.table.bytes;
    PhysMem_Read(address, bytes.data(), used, 0, PHYSMEM_REQUESTER_CPU);
    PatchSystem(&patch);
    PatchEnclosure(&patch);
    if (patch.isDarwin) {
        PatchBaseBoard(&patch);
    }
    PatchOEMStrings(&patch);
    ReflectHostStructures(&patch);
    for (const size_t structure : SMBIOSTable_ListStructs(patch.table)) {
        const size_t size = *SMBIOSTable_NextStruct(patch.table, structure) - structure;
        patch.largestStructure = std::max(patch.largestStructure, static_cast<uint32_t>(size));
    }
    PhysMem_Write(address, bytes.data(), bytes.size(), 0, PHYSMEM_REQUESTER_CPU);
    VC_SetReg32(VCPU_RBX, static_cast<uint32_t>(bytes.size()));
    VC_SetReg32(VCPU_RSI, patch.numStructures);
    VC_SetReg32(VCPU_RCX, patch.largestStructure << 16);
    return VC_GetReg32(VCPU_RAX);
}

bool SMBIOS_PowerOn() {
    if (theCurrentVM->numVCPUs / CPUID_GetCoresPerSocket(true) > kMostSockets) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.cpuid.tooManySocketsForFirmware)The virtual machine "
                          "configuration contains too many virtual CPU sockets.  Increase the "
                          "virtual cores per socket value.");
        return false;
    }
    Backdoor_RegisterCommand(BACKDOOR_CMD_PATCH_SMBIOS, "PatchSMBIOS", SMBIOS_PatchTable, nullptr,
                             Device_GetDefaultLock(), BACKDOOR_VM_LOCK);
    return true;
}

}  // namespace

POWERON_ROW(115, "SMBIOS", SMBIOS_PowerOn, nullptr);
