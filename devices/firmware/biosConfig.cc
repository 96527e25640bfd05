#include "devices/firmware/biosConfig.h"

#include <memory>
#include <string_view>
#include <vector>

#include "devices/firmware/backdoor.h"
#include "devices/firmware/flashRam.h"
#include "devices/pci/pci.h"
#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/calls/disk.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/hardwareSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/memory/physMem.h"
#include "zorad/modules/Bios.h"

namespace {

// ---- Settings ----------------------------------------------------------------------------------

constexpr char kFirmwareKey[] = "firmware";
constexpr char kProtocolKey[] = "networkBootProtocol";
constexpr char kBootDelayKey[] = "bios.bootDelay";
constexpr char kRetryDelayKey[] = "bios.bootRetry.delay";
constexpr char kRetryEnabledKey[] = "bios.bootRetry.enabled";
constexpr char kClassesKey[] = "bios.bootDeviceClasses";
constexpr char kBootOrderKey[] = "bios.bootOrder";
constexpr char kHddOrderKey[] = "bios.hddOrder";
constexpr char kForceSetupKey[] = "bios.forceSetupOnce";
constexpr char kLegacyBootKey[] = "efi.legacyBoot.enabled";
constexpr int32_t kDefaultRetryDelayMs = 10000;

constexpr CfgEnumEntry kFirmwareTypes[] = {
    {"bios", BiosFields::FIRMWARE_BIOS}, {"efi", BiosFields::FIRMWARE_EFI}, {nullptr, -1}};
constexpr CfgEnumEntry kProtocols[] = {
    {"ipv4", BiosFields::NETWORKBOOT_INET}, {"ipv6", BiosFields::NETWORKBOOT_INET6}, {nullptr, -1}};

void Commit() {
    Bios_Publish();
    ConfigDB_WriteConfig();
}

bool SetFlag(const char* key, bool value) {
    CfgView_SetBoolIfNotDefault(ConfigDB_GetCfgView(), nullptr, key, false, value);
    Commit();
    return true;
}

bool SetText(const char* key, const std::optional<std::string>& value) {
    CfgView_SetStringIfNotDefault(ConfigDB_GetCfgView(), nullptr, key, nullptr,
                                  value ? value->c_str() : nullptr);
    Commit();
    return true;
}

bool SetDelay(const char* key, int32_t defaultMs, int32_t delayMs) {
    if (delayMs < 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.bios.invalidDelay)The specified delay of %d is not in the range 0-%d.",
            delayMs, INT32_MAX);
        return false;
    }
    CfgView_SetIntIfNotDefault(ConfigDB_GetCfgView(), nullptr, key, defaultMs, delayMs);
    Commit();
    return true;
}

bool SetEnum(const char* key, const CfgEnumEntry* table, int32_t value) {
    CfgView_SetEnum(ConfigDB_GetCfgView(), nullptr, key, table, value);
    Commit();
    return true;
}

// ---- Lists -------------------------------------------------------------------------------------

constexpr size_t kMaxEntries = 8;

std::vector<std::string> SplitList(std::string_view list) {
    std::vector<std::string> tokens;
    size_t index = 0;
    while (std::optional<std::string> token = StrUtil_NextToken(&index, list, ",")) {
        tokens.push_back(std::move(*token));
    }
    return tokens;
}

struct Word {
    std::string_view name;
    uint32_t value;
};
std::optional<uint32_t> FindWord(std::span<const Word> words, std::string_view name) {
    for (const Word& word : words) {
        if (StrUtil_EqualsNoCase(word.name, name)) {
            return word.value;
        }
    }
    return {};
}

// Tokens that `parse` has no value for take no place.
std::vector<uint32_t> ParseList(std::string_view list,
                                std::optional<uint32_t> (*parse)(const std::string& token)) {
    std::vector<uint32_t> entries;
    for (const std::string& token : SplitList(list)) {
        if (entries.size() == kMaxEntries) {
            break;
        }
        if (const std::optional<uint32_t> entry = parse(token)) {
            entries.push_back(*entry);
        }
    }
    return entries;
}

uint32_t GetBootDeviceClasses() {
    static constexpr Word kClasses[] = {
        {"net", 0x01},       {"usb", 0x02},       {"pcmcia", 0x04},   {"cd", 0x08},
        {"hd", 0x10},        {"fd", 0x20},        {"reserved", 0x40}, {"efishell", 0x80},
        {"all", UINT32_MAX}, {"any", UINT32_MAX},
    };
    constexpr std::string_view kAllow = "allow:";
    constexpr std::string_view kDeny = "deny:";
    const std::string text = ConfigDB_GetString(nullptr, kClassesKey).value_or("");
    if (text.empty()) {
        return kBackdoorUnavailable;
    }
    const bool deny = StrUtil_StartsWithNoCase(text, kDeny);
    const size_t prefix = deny                                     ? kDeny.size()
                          : StrUtil_StartsWithNoCase(text, kAllow) ? kAllow.size()
                                                                   : 0;
    uint32_t classes = 0;
    for (const std::string& token : SplitList(text.substr(prefix))) {
        classes |= FindWord(kClasses, token).value_or(0);
    }
    return deny ? ~classes : classes;
}

std::optional<uint32_t> FindAdapter(const std::string& name) {
    const int32_t address = PCI_GetBdfByDeviceName(name);
    return address < 0 ? std::nullopt : std::optional(static_cast<uint32_t>(address));
}

// A kind of device, or the PCI address of an adapter.
std::optional<uint32_t> ParseBootEntry(const std::string& token) {
    constexpr uint32_t kEFIShell = 0x80010000;
    static constexpr Word kKinds[] = {{"FLOPPY", 0x80000001},
                                      {"HDD", 0x80000002},
                                      {"CDROM", 0x80000003},
                                      {"EFISHELL", kEFIShell}};
    const std::optional<uint32_t> kind = FindWord(kKinds, token);
    if (kind == kEFIShell && Firmware_IsBIOS()) {
        Log("BIOSBBS: %s not supported in BIOS boot order. Ignoring.\n", token.c_str());
        return {};
    }
    if (kind) {
        return kind;
    }
    return FindAdapter(token);
}

// "ide1:0", or a unit of an adapter: "scsi0:3".
std::optional<uint32_t> ParseDiskEntry(const std::string& token) {
    constexpr uint32_t kIDEDisk = 0x40000000;      // + 2 * bus + unit
    constexpr uint32_t kAdapterDisk = 0x20000000;  // + (unit << 16) + PCI address
    constexpr uint32_t kUnits = 256;
    const size_t digits = token.find_first_of("0123456789");
    const size_t colon = token.find(':');
    uint32_t adapter;
    uint32_t unit;
    if (colon == std::string::npos || digits >= colon ||
        !StrUtil_ParseUint32(&adapter, token.substr(digits, colon - digits)) ||
        !StrUtil_ParseUint32(&unit, token.substr(colon + 1))) {
        return {};
    }
    const auto isOn = [&](std::string_view bus) {
        return StrUtil_EqualsNoCase(token.substr(0, digits), bus);
    };
    if (isOn("ide")) {
        return adapter < 2 && unit < 2 ? std::optional(kIDEDisk + 2 * adapter + unit)
                                       : std::nullopt;
    }
    if (unit >= kUnits || !(isOn("scsi") || isOn("sata") || isOn("nvme"))) {
        return {};
    }
    const auto address = FindAdapter(token.substr(0, colon));
    if (!address) {
        return {};
    }
    if (isOn("nvme")) {
        unit = NVMe_GetNamespaceId(adapter, unit).value_or(unit);
    }
    return kAdapterDisk + (unit << 16) + *address;
}

// Parsed at every call: PCI addresses change when the firmware numbers the buses.
uint32_t GetOrderEntry(const char* key, std::optional<uint32_t> (*parse)(const std::string&)) {
    const std::vector<uint32_t> entries =
        ParseList(ConfigDB_GetString(nullptr, "%s", key).value_or(""), parse);
    const uint32_t index = Backdoor_GetSubcommand();
    return index < entries.size() ? entries[index] : kBackdoorUnavailable;
}

// ---- The firmware's commands -------------------------------------------------------------------

constexpr uint32_t kEnabled = 0xFFFFFFFE;  // where all ones mean the default

// 0 has the firmware enter its setup.
uint32_t CheckForceSetup(void*) {
    if (ConfigDB_GetBool(false, kForceSetupKey)) {
        Bios_SetBiosForceSetupOnce(false);
        return 0;
    }
    const int32_t delayMs = ConfigDB_GetInt32(0, kBootDelayKey);
    return delayMs == 0 ? kBackdoorUnavailable : static_cast<uint32_t>(delayMs);
}

uint32_t GetRetryDelay() {
    if (!ConfigDB_GetBool(false, kRetryEnabledKey)) {
        return kBackdoorUnavailable;
    }
    const int32_t delayMs = ConfigDB_GetInt32(kDefaultRetryDelayMs, kRetryDelayKey);
    return delayMs == -1 ? kEnabled : static_cast<uint32_t>(delayMs);
}

uint32_t GetBootSpecification(void*) {
    enum List : uint32_t { CLASSES = 0, BOOT_ORDER = 1, DISK_ORDER = 2, RETRY = 3 };
    switch (VC_GetReg32(VCPU_RBX)) {
        case CLASSES:
            return GetBootDeviceClasses();
        case BOOT_ORDER:
            return GetOrderEntry(kBootOrderKey, ParseBootEntry);
        case DISK_ORDER:
            return GetOrderEntry(kHddOrderKey, ParseDiskEntry);
        case RETRY:
            return GetRetryDelay();
        default:
            return kBackdoorUnavailable;
    }
}

// Four bits an entry, the last one lowest; those that are left over are all ones.
uint32_t GetEFIBootOrder() {
    const auto parse = [](const std::string& token) {
        static constexpr Word kMethods[] = {{"EFI", 0}, {"LEGACY", 1}};
        const std::optional<uint32_t> method = FindWord(kMethods, token);
        if (!method) {
            Log("Unrecognized efi.bootOrder: \"%s\".\n", token.c_str());
        }
        return method;
    };
    uint32_t order = UINT32_MAX;
    for (const uint32_t method :
         ParseList(ConfigDB_GetString(nullptr, "efi.bootOrder").value_or(""), parse)) {
        order = order << 4 | method;
    }
    return order;
}

uint32_t GetNetworkBootProtocol() {
    static constexpr Word kCodes[] = {{"ipv4", 1}, {"ipv6", 2}};
    const std::string protocol = ConfigDB_GetString("ipv4", kProtocolKey).value_or("");
    const std::optional<uint32_t> code = FindWord(kCodes, protocol);
    if (!code) {
        Log("Unrecognized networkBootProtocol: \"%s\".\n", protocol.c_str());
    }
    return code.value_or(0);
}

uint32_t GetEFIBootConfig(void*) {
    enum Item : uint32_t {
        LEGACY_BOOT = 0,
        BOOT_ORDER = 1,
        SHELL = 2,
        NETWORK_PROTOCOL = 3,
        QUICK_BOOT = 4,
        PXE_ARCHITECTURE = 5,
    };
    switch (Backdoor_GetSubcommand()) {
        case LEGACY_BOOT:
            return ConfigDB_GetBool(false, kLegacyBootKey) ? kEnabled : kBackdoorUnavailable;
        case BOOT_ORDER:
            return GetEFIBootOrder();
        case SHELL:
            return ConfigDB_GetBool(false, "efi.shell.activeByDefault");
        case NETWORK_PROTOCOL:
            return GetNetworkBootProtocol();
        case QUICK_BOOT:
            return HWVersionQEV_ConfigGetBool("efi.quickBoot.enabled")
                       ? ConfigDB_GetBool(false, "efi.quickBoot.logging")
                       : kBackdoorUnavailable;
        case PXE_ARCHITECTURE:
            return static_cast<uint32_t>(ConfigDB_GetInt32(-1, "efi.pxe.architectureID"));
        default:
            return kBackdoorUnavailable;
    }
}

uint32_t ReportFirmwareError(void*) {
    enum Error : uint32_t { TOO_LITTLE_MEMORY = 0, EXCEPTION = 1, SGX = 2, PCI_MMIO = 3 };
    constexpr uint32_t kKBPerPage = kPageSize / 1024;
    const uint32_t value = VC_GetReg32(VCPU_RBX);
    switch (Backdoor_GetSubcommand()) {
        case TOO_LITTLE_MEMORY:
            Msg_AppendFormatted(
                "@&!*@*@(msg.efi.insufficientMemory)This virtual machine has insufficient memory "
                "to boot with EFI firmware, which requires a minimum of %u MB. Please increase the "
                "virtual machine's memory and try again.\n",
                value);
            break;
        case EXCEPTION:
            Msg_AppendFormatted(
                "@&!*@*@(msg.efi.exception)The firmware encountered an unexpected exception. The "
                "virtual machine cannot boot.\n");
            break;
        case SGX:
            Msg_AppendFormatted(
                "@&!*@*@(msg.efi.sgxError)The firmware could not configure SGX with %u KB of EPC "
                "memory. Reconfigure the size of the EPC and try again.\n",
                value * kKBPerPage);
            break;
        case PCI_MMIO:
            Msg_AppendFormatted(
                "@&!*@*@(msg.efi.pciMmioError)The firmware could not allocate %u KB of PCI MMIO. "
                "Increase the size of PCI MMIO and try again.\n",
                value);
            break;
        default:
            return kBackdoorUnavailable;
    }
    Msg_Post(MsgSeverity::Error);
    QEVRequestPowerOff();
    return 0;
}

uint32_t HasEFISerialConsole(void*) { return ConfigDB_GetBool(false, "efi.serialconsole.enabled"); }

uint32_t ShouldGenerateSystemId(void*) {
    return ConfigDB_GetBool(false, "system-id.enable") ? 0 : kBackdoorUnavailable;
}

bool PowerOn() {
    auto* const device = new Device("Bios", &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = Bios_GetZoradClass();
    Device_Register(device);
    Bios_Publish();
    return true;
}

void FieldsGet(Device*, BiosFields* fields) {
    const std::unique_ptr<CfgView> config = HardwareSettings_NewView();
    *fields = {
        .firmware = static_cast<BiosFields::FirmwareType>(
            CfgView_GetEnum(config.get(), kFirmwareKey, kFirmwareTypes)),
        .networkBootProtocol = static_cast<BiosFields::NetworkBootProtocol>(
            CfgView_GetEnum(config.get(), kProtocolKey, kProtocols)),
        .biosBootDelay = config->GetInt32(0, kBootDelayKey),
        .biosBootRetryDelay = config->GetInt32(kDefaultRetryDelayMs, kRetryDelayKey),
        .biosBootDeviceClasses = config->GetString(nullptr, kClassesKey),
        .biosBootOrder = config->GetString(nullptr, kBootOrderKey),
        .biosHddOrder = config->GetString(nullptr, kHddOrderKey),
        .biosBootRetryEnabled = config->GetBool(false, kRetryEnabledKey),
        .biosForceSetupOnce = config->GetBool(false, kForceSetupKey),
        .efiLegacyBootEnabled = config->GetBool(false, kLegacyBootKey),
        .efiSecureBootEnabled = config->GetBool(false, "uefi.secureBoot.enabled"),
    };
}

bool SetFirmware(Device*, BiosFields::FirmwareType type) {
    const bool isEFI = type == BiosFields::FIRMWARE_EFI;
    if (isEFI && !FlashRam_HasEFIImage()) {
        return false;
    }
    if (HardwareSettings_Postpone(kFirmwareKey, isEFI ? "efi" : "bios")) {
        Commit();
        return true;
    }
    return SetEnum(kFirmwareKey, kFirmwareTypes, type);
}

template <const char* key>
constexpr auto kFlagSetter = [](Device*, bool value) { return SetFlag(key, value); };
template <const char* key>
constexpr auto kTextSetter =
    [](Device*, const std::optional<std::string>& value) { return SetText(key, value); };
template <const char* key, int32_t defaultMs>
constexpr auto kDelaySetter =
    [](Device*, int32_t delayMs) { return SetDelay(key, defaultMs, delayMs); };

}  // namespace

const ZoradVTable_Bios _zoradvtable_Bios = {
    .fieldsGet = FieldsGet,
    .SetBiosBootDelay = {.sync = kDelaySetter<kBootDelayKey, 0>},
    .SetBiosBootRetryDelay = {.sync = kDelaySetter<kRetryDelayKey, kDefaultRetryDelayMs>},
    .SetBiosBootRetryEnabled = {.sync = kFlagSetter<kRetryEnabledKey>},
    .SetBiosForceSetupOnce = {.sync = kFlagSetter<kForceSetupKey>},
    .SetBiosBootOrder = {.sync = kTextSetter<kBootOrderKey>},
    .SetBiosHddOrder = {.sync = kTextSetter<kHddOrderKey>},
    .SetEFILegacyBootEnabled = {.sync = kFlagSetter<kLegacyBootKey>},
    .SetFirmware = {.sync = SetFirmware},
    .SetNetworkBootProtocol = {.sync =
                                   [](Device*, BiosFields::NetworkBootProtocol protocol) {
                                       return SetEnum(kProtocolKey, kProtocols, protocol);
                                   }},
};

void Bios_SetBiosForceSetupOnce(bool force) {
    const RecLockScope lock(Device_GetDefaultLock());  // against the firmware, which clears it
    SetFlag(kForceSetupKey, force);
}

void Bios_RegisterCommands() {
    const auto add = [](int command, const char* isolation, BackdoorHandler handler) {
        Backdoor_RegisterCommand(command, isolation, handler, nullptr, Device_GetDefaultLock(),
                                 BACKDOOR_VM_LOCK);
    };
    add(BACKDOOR_CMD_CHECK_FORCE_SETUP, "checkForceBIOSSetupDisable", CheckForceSetup);
    add(BACKDOOR_CMD_BIOS_BBS, "biosBBSDisable", GetBootSpecification);
    add(BACKDOOR_CMD_EFI_SERIAL_CONSOLE, "efiSerialConsoleDisable", HasEFISerialConsole);
    add(BACKDOOR_CMD_FIRMWARE_ERROR, "firmwareErrorDisable", ReportFirmwareError);
    add(BACKDOOR_CMD_EFI_BOOT_CONFIG, "efiBootConfigDisable", GetEFIBootConfig);
    add(BACKDOOR_CMD_GENERATE_SYSTEM_ID, "shouldGenerateSystemIdDisable", ShouldGenerateSystemId);
}

POWERON_ROW(8, "Bios", PowerOn, nullptr);
