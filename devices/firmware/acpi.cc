// The device "ACPI": what the process contributes to the tables that the firmware builds. These are
// tables that the user adds, signatures that the user wants left out, and answers about the
// platform.
//
// Settings:
//     acpi.addtable.filename  a file of whole tables, one behind the other
//     acpi.skiptables         signatures, separated by commas
#include <algorithm>
#include <cctype>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "devices/chipset/chipset.h"
#include "devices/chipset/extCfg.h"
#include "devices/firmware/backdoor.h"
#include "devices/firmware/oprom.h"
#include "devices/hotplug/vmGenCtr.h"
#include "devices/legacy/sio.h"
#include "devices/pci/pci.h"
#include "lib/config/configDB.h"
#include "lib/file/fileIO.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/calls/tools.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

// Every table begins with a header:
//
//     offset  size  meaning
//          0     4  signature
//          4     4  length, with the header
//          9     1  makes the sum of the table's bytes 0
constexpr size_t kSignatureSize = 4;
constexpr size_t kLengthOffset = 4;
constexpr size_t kChecksumOffset = 9;
constexpr size_t kHeaderSize = 36;
constexpr uint32_t kLargestArchive = 1 << 20;
constexpr uint32_t kLargestGuestTable = 16 << 20;

using Table = std::vector<uint8_t>;

uint32_t LengthOf(const uint8_t* header) {
    return LoadLittleEndian<uint32_t>(header + kLengthOffset);
}

struct ACPIState : Device {
    ACPIState() : Device("ACPI", &Device_DefaultOps) {}

    std::vector<Table> addedTables;
    std::vector<uint32_t> skipList;  // signatures, as they are in a header
};

// ---- Settings ----------------------------------------------------------------------------------

std::optional<std::vector<uint8_t>> ReadArchive(const std::string& path) {
    FileIODescriptor file;
    if (FileIO_Open(&file, path, FIO_READ, FIO_ACT_OPEN) != FIO_SUCCESS) {
        Log("ACPI: Could not open table %s.\n", path.c_str());
        return {};
    }
    const int64_t size = FileIO_GetSize(file);
    if (size < 0) {
        Log("ACPI: Cannot retrieve size of file %s.\n", path.c_str());
        return {};
    }
    if (size < int64_t{kHeaderSize}) {
        Log("ACPI: Size of file %s is invalid.\n", path.c_str());
        return {};
    }
    if (size > kLargestArchive) {
        Log("ACPI: ACPI archive %s is bigger than %u.\n", path.c_str(), kLargestArchive);
        return {};
    }
    std::vector<uint8_t> archive(static_cast<size_t>(size));
    if (FileIO_Read(file, archive.data(), archive.size()) != FIO_SUCCESS) {
        Log("ACPI: Could not read table %s.\n", path.c_str());
        return {};
    }
    return archive;
}

bool SplitArchive(std::span<const uint8_t> rest, std::vector<Table>* tables) {
    while (!rest.empty()) {
        if (rest.size() < kHeaderSize) {
            Log("ACPI: Input file is malformed, %zu bytes of garbage at the end.\n", rest.size());
            return false;
        }
        const uint32_t length = LengthOf(rest.data());
        if (length < kHeaderSize) {
            Log("ACPI: %u byte table in the archive is too short.\n", length);
            return false;
        }
        if (length > rest.size()) {
            Log("ACPI: Input file is truncated, %zu bytes is missing.\n", length - rest.size());
            return false;
        }
        const Table& table = tables->emplace_back(rest.begin(), rest.begin() + length);
        if (const auto sum = static_cast<uint8_t>(-OPROM_Checksum(table)); sum != 0) {
            Log("ACPI: Table %.4s has invalid checksum (found %02X).\n",
                reinterpret_cast<const char*>(table.data()), sum);
        }
        rest = rest.subspan(length);
    }
    return true;
}

bool ParseSkipList(std::string_view text, std::vector<uint32_t>* signatures) {
    uint32_t signature = 0;
    size_t count = 0;  // of its characters
    for (const unsigned char c : text) {
        if (isspace(c) && count % kSignatureSize == 0) {
            continue;
        }
        if (count < kSignatureSize && isascii(c) && isalnum(c)) {
            signature |= uint32_t{c} << 8 * count++;
        } else if (count == kSignatureSize && c == ',') {
            signatures->push_back(std::exchange(signature, 0));
            count = 0;
        } else {
            return false;
        }
    }
    if (count == kSignatureSize) {
        signatures->push_back(signature);
    }
    return count % kSignatureSize == 0;
}

// ---- The firmware's services -------------------------------------------------------------------

enum Service : uint32_t {  // in EBX
    SERVICE_TABLE_LENGTH = 0,
    SERVICE_COPY_TABLE = 1,
    SERVICE_OSC_CONTROL = 3,
    SERVICE_FORCE_PHYSICAL_APIC = 4,
    SERVICE_IS_SKIPPED = 5,
    SERVICE_SLEEP_STATES = 6,
    SERVICE_HARD_RESET = 7,
    SERVICE_MOUSE_ID = 8,
    SERVICE_SMBIOS_VERSION = 9,
    SERVICE_MMIO64_SIZE = 10,
    SERVICE_IS_LOCKED_DOWN = 12,
    SERVICE_LOCK_DOWN = 13,
};

const Table* RequestedTable(const ACPIState& acpi) {
    const uint32_t index = Backdoor_GetSubcommand();
    return index < acpi.addedTables.size() ? &acpi.addedTables[index] : nullptr;
}

// To RDI; ESI must be its length.
uint32_t CopyTable(const Table* table) {
    const uint32_t length = VC_GetReg32(VCPU_RSI);
    if (table == nullptr || table->size() != length) {
        return kBackdoorUnavailable;
    }
    PhysMem_Write(VC_GetReg64(VCPU_RDI), table->data(), length, 0, PHYSMEM_REQUESTER_CPU);
    return length;
}

// The table at RDI, of which ESI bytes are there.
bool IsSkipped(const ACPIState& acpi) {
    if (acpi.skipList.empty() || VC_GetReg32(VCPU_RSI) < kSignatureSize) {
        return false;
    }
    uint32_t signature;
    PhysMem_Read(VC_GetReg64(VCPU_RDI), &signature, sizeof signature, 0, PHYSMEM_REQUESTER_CPU);
    return std::ranges::count(acpi.skipList, signature) != 0;
}

uint32_t GetOSCControl() {
    constexpr int32_t kWithErrorReporting = 0x1D;  // besides hot plug, PME and the capability
    return static_cast<uint32_t>(ConfigDB_GetInt32(
        ConfigDB_GetBool(false, "pcie.aer") ? kWithErrorReporting : -1, "acpi.osc.pcie"));
}

// Some guests choose logical destinations by the processors that they find at first, and can't
// reach those that are added later.
bool ForcesPhysicalAPIC() {
    constexpr char kKey[] = "acpi.apic.forcePhysical";
    constexpr int kMostLogicalVCPUs = 8;
    return ConfigDB_GetBool(false, kKey) ||
           (GuestOS_ConfigGetBool(kKey) && (Chipset_GetVersion() & CHIPSET_VCPU_HOTADD) != 0 &&
            theCurrentVM->numVCPUs <= kMostLogicalVCPUs);
}

// Bit n is clear for a state Sn that the guest must not be offered.
uint32_t GetSleepStates() {
    uint32_t states = UINT32_MAX;
    for (int state = 1; state <= 4; state++) {
        if (GuestOS_ConfigGetBool(Str_AsprintfOrPanic("acpi.s%d.disable", state))) {
            states &= ~(1u << state);
        }
    }
    return states;
}

uint32_t GetMouseId() {
    constexpr char kKey[] = "acpi.mouseZRV0003";
    constexpr uint32_t kVendor = ('Z' - '@') << 10 | ('R' - '@') << 5 | ('V' - '@');  // as in EISA
    constexpr uint32_t kProduct = 0x0003;
    return HWVersionQEV_ConfigGetBool(kKey) && GuestOS_ConfigGetBool(kKey)
               ? kVendor << 16 | kProduct
               : kBackdoorUnavailable;
}

uint32_t GetMMIO64SizeGB() {
    return ConfigDB_GetBool(false, "pciPassthru.use64bitMMIO")
               ? static_cast<uint32_t>(ConfigDB_GetInt32(32, "pciPassthru.64bitMMIOSizeGB"))
               : kBackdoorUnavailable;
}

void LockPlatform() {
    ExtCfgDevice_Lock();
    PCI_LockPCIeBase();
    PIIX4PM_Lock();
    SIO_LockIoBase();
    Backdoor_LockPCIHole();
    VMGenCtr_LockAddr();
}

uint32_t ACPI_FirmwareServices(void* data) {
    constexpr uint32_t kForcePhysical = 0xFFFFFF01;
    constexpr uint32_t kSkip = 0xFFFFFFFE;
    constexpr uint32_t kSMBIOS27 = 0x207;
    const auto& acpi = *static_cast<const ACPIState*>(data);
    const Table* const table = RequestedTable(acpi);
    switch (VC_GetReg32(VCPU_RBX)) {
        case SERVICE_TABLE_LENGTH:
            return table == nullptr ? kBackdoorUnavailable : static_cast<uint32_t>(table->size());
        case SERVICE_COPY_TABLE:
            return CopyTable(table);
        case SERVICE_OSC_CONTROL:
            return GetOSCControl();
        case SERVICE_FORCE_PHYSICAL_APIC:
            return ForcesPhysicalAPIC() ? kForcePhysical : kBackdoorUnavailable;
        case SERVICE_IS_SKIPPED:
            return IsSkipped(acpi) ? kSkip : kBackdoorUnavailable;
        case SERVICE_SLEEP_STATES:
            return GetSleepStates();
        case SERVICE_HARD_RESET:
            return HWVersionQEV_ConfigGetBool("acpi.exposeHardReset");
        case SERVICE_MOUSE_ID:
            return GetMouseId();
        case SERVICE_SMBIOS_VERSION:
            return HWVersionQEV_ConfigGetBool("acpi.smbiosVersion2.7") ? kSMBIOS27
                                                                       : kBackdoorUnavailable;
        case SERVICE_MMIO64_SIZE:
            return GetMMIO64SizeGB();
        case SERVICE_IS_LOCKED_DOWN:
            return ACPI_SRPModeEnabled();
        case SERVICE_LOCK_DOWN:
            if (ACPI_SRPModeEnabled()) {
                LockPlatform();
            }
            return kBackdoorUnavailable;
        default:
            return kBackdoorUnavailable;
    }
}

// ---- Hiding S1 from old tools ------------------------------------------------------------------

// A copy of the table; empty unless it has the signature, `leastLength` bytes and a right checksum.
Table ACPI_MapGuestTable(uint32_t address, const char* signature, size_t leastLength) {
    uint32_t length;
    PhysMem_Read(uint64_t{address} + kLengthOffset, &length, sizeof length, 0,
                 PHYSMEM_REQUESTER_CPU);
    if (length == 0 || length > kLargestGuestTable) {
        Warning("ACPI: %s @ 0x%08x is too %s: 0x%08x bytes.\n", signature, address,
                length == 0 ? "short" : "long", length);
        return {};
    }
    if (length < leastLength) {
        Warning("ACPI: strange %s max table length %u, expected >= %zu\n", signature, length,
                leastLength);
        return {};
    }
    Table table(length);
    PhysMem_Read(address, table.data(), length, 0, PHYSMEM_REQUESTER_CPU);
    if (memcmp(table.data(), signature, kSignatureSize) != 0 || OPROM_Checksum(table) != 0) {
        return {};
    }
    return table;
}

// The address that a table holds at `offset`; 0 when there is no such table.
uint32_t FollowTable(uint32_t address, const char* signature, size_t offset) {
    if (address == 0) {
        return 0;
    }
    const Table table = ACPI_MapGuestTable(address, signature, offset + sizeof address);
    return table.empty() ? 0 : LoadLittleEndian<uint32_t>(&table[offset]);
}

uint32_t FindRSDT() {
    constexpr uint64_t kFirst = 0xE0000;
    constexpr uint64_t kEnd = 0x100000;
    constexpr uint64_t kAlignment = 16;
    constexpr std::string_view kAnchor = "RSD PTR ";
    constexpr size_t kRSDTOffset = 16;
    for (uint64_t address = kFirst; address < kEnd; address += kAlignment) {
        uint8_t rsdp[36];
        PhysMem_Read(address, rsdp, sizeof rsdp, 0, PHYSMEM_REQUESTER_CPU);
        if (memcmp(rsdp, kAnchor.data(), kAnchor.size()) == 0 && OPROM_Checksum(rsdp) == 0) {
            return LoadLittleEndian<uint32_t>(rsdp + kRSDTOffset);
        }
    }
    return 0;
}

void RenameS1() {
    constexpr size_t kFirstRSDTEntry = kHeaderSize;
    constexpr size_t kDSDTOffset = 40;  // of the FACP
    constexpr std::string_view kOldName = "_S1";
    constexpr std::string_view kNewName = "FOO";
    const uint32_t facp = FollowTable(FindRSDT(), "RSDT", kFirstRSDTEntry);
    const uint32_t address = FollowTable(facp, "FACP", kDSDTOffset);
    Table dsdt = address == 0 ? Table() : ACPI_MapGuestTable(address, "DSDT", kHeaderSize);
    if (dsdt.empty()) {
        return;
    }
    // Names have four characters: the last byte begins none.
    const size_t place = std::string_view(reinterpret_cast<char*>(dsdt.data()), dsdt.size() - 1)
                             .find(kOldName, kHeaderSize);
    if (place == std::string_view::npos) {
        return;
    }
    std::ranges::copy(kNewName, &dsdt[place]);
    dsdt[kChecksumOffset] += OPROM_Checksum(dsdt);
    PhysMem_Write(address + place, &dsdt[place], kNewName.size(), 0, PHYSMEM_REQUESTER_CPU);
    PhysMem_Write(address + kChecksumOffset, &dsdt[kChecksumOffset], 1, 0, PHYSMEM_REQUESTER_CPU);
}

uint32_t ACPI_PatchTables(void*) {
    constexpr uint32_t kFirstToolsWithS1 = 0x1800;
    const uint32_t version = Tools_GetVersion();
    if (version != 0 && version < kFirstToolsWithS1 && Backdoor_IsCallerPrivileged()) {
        RenameS1();
    }
    return VC_GetReg32(VCPU_RAX);
}

// ---- Checkpoints, power ------------------------------------------------------------------------

bool MoveTable(CheckpointState* state, int index, Table* table) {
    auto length = static_cast<uint32_t>(table->size());
    if (!Checkpoint_Uint32(state, {"tableLength", index}, &length) || length < kHeaderSize ||
        length > kLargestArchive) {
        return false;
    }
    table->resize(length);
    return Checkpoint_Block(state, {"tableBody", index}, table->data(), length) &&
           LengthOf(table->data()) == length;
}

// A resumed guest sees the tables that it had, whatever the settings say now.
int32_t ACPI_Checkpoint(CheckpointState* state, void* data) {
    std::vector<Table>& tables = static_cast<ACPIState*>(static_cast<Device*>(data))->addedTables;
    const bool saving = Checkpoint_IsSaving();
    if (!saving) {
        tables.clear();
    }
    auto count = static_cast<uint32_t>(tables.size());
    if (!saving) {
        Checkpoint_Uint32(state, "tablesCount", &count);
    }
    for (uint32_t i = 0; i < count; i++) {
        if (!MoveTable(state, static_cast<int>(i), saving ? &tables[i] : &tables.emplace_back())) {
            return CHECKPOINT_FAILED;
        }
    }
    return !saving || Checkpoint_Uint32(state, "tablesCount", &count) ? CHECKPOINT_DONE
                                                                      : CHECKPOINT_FAILED;
}

constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = ACPI_Checkpoint};

bool ACPI_PowerOn() {
    auto acpi = std::make_unique<ACPIState>();
    if (const auto path = ConfigDB_GetPathName(nullptr, "acpi.addtable.filename")) {
        const auto archive = ReadArchive(*path);
        if (!archive || !SplitArchive(*archive, &acpi->addedTables)) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.acpi.addtables.invalid)File \"%s\" does not contain valid ACPI "
                "archive.\n",
                path->c_str());
            return false;
        }
    }
    const std::string skipped = ConfigDB_GetString(nullptr, "acpi.skiptables").value_or("");
    if (!ParseSkipList(skipped, &acpi->skipList)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.acpi.setskiptables.invalid)\"%s\" is not comma separated list of ACPI "
            "signatures.\n",
            skipped.c_str());
        return false;
    }
    acpi->lock = Device_GetDefaultLock();
    acpi->checkpointOps = &kCheckpointOps;
    Backdoor_RegisterCommand(BACKDOOR_CMD_PATCH_ACPI_TABLES, "PatchACPITables", ACPI_PatchTables,
                             nullptr, acpi->lock, BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE);
    Backdoor_RegisterCommand(BACKDOOR_CMD_ACPI_SERVICES, "firmwareACPIServicesDisable",
                             ACPI_FirmwareServices, acpi.get(), acpi->lock, BACKDOOR_VM_LOCK);
    Device_Register(acpi.release());
    return true;
}

}  // namespace

// A BIOS needs its legacy SMRAM, and moves what this mode would lock.
bool ACPI_SRPModeEnabled() {
    return !Firmware_IsBIOS() && !ConfigDB_GetBool(false, "efi.legacyBoot.enabled") &&
           HWVersionQEV_ConfigGetBool("chipset.srp.available") &&
           ConfigDB_GetBool(true, "chipset.srp.enabled") &&
           HWVersionQEV_ConfigGetBool("cpu.canDisableSMM") &&
           HWVersionQEV_ConfigGetBool("chipset.smramLock");
}

POWERON_ROW(116, "ACPI", ACPI_PowerOn, nullptr);
