#include "devices/efi/secureBootVariables.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "devices/efi/efiGuids.h"
#include "devices/efi/signatureList.h"
#include "lib/config/configDB.h"
#include "lib/file/fileIO.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/main/qev.h"

// secureBootKeys.S
extern "C" const uint8_t microsoftKEK2011[];
extern "C" const uint8_t microsoftUEFI2011[];
extern "C" const uint8_t microsoftWindows2011[];
extern "C" const uint8_t zorvanSigning[];
extern "C" const uint8_t secureBootKeysEnd[];

const SecureBootVariable secureBootVariables[kSecureBootKeys + 1] = {
    {u"PK", kEfiGlobalVariable, u"PKDefault"},
    {u"KEK", kEfiGlobalVariable, u"KEKDefault"},
    {u"db", kEfiImageSecurityDatabase, u"dbDefault"},
    {u"dbx", kEfiImageSecurityDatabase, u"dbxDefault"},
    {u"dbt", kEfiImageSecurityDatabase, u"dbtDefault"},
    {u"dbr", kEfiImageSecurityDatabase, u"dbrDefault"},
    {u"SecureBoot", kEfiGlobalVariable, u""},
};

namespace {

using Bytes = std::span<const uint8_t>;

constexpr const char* kSettingNames[kSecureBootKeys] = {"PK", "KEK", "db", "dbx", "dbt", "dbr"};
constexpr char16_t kConfigState[] = u"SbConfigState";

constexpr EFIGuid kMicrosoft = {
    0x77fa9abd, 0x0359, 0x4d32, {0xbd, 0x60, 0x28, 0xf4, 0xe7, 0x8f, 0x78, 0x4b}};

constexpr uint32_t kReadOnlyAttributes = NVVAR_BOOT_ACCESS | NVVAR_RUNTIME_ACCESS | NVVAR_READ_ONLY;

// What the databases can hold.
constexpr EFIGuid kSignatureSupport[] = {EFI_HASH_ALGORITHM_SHA256_GUID,
                                         EFI_CERT_TYPE_RSA2048_SHA256_GUID,
                                         EFI_CERT_TYPE_PKCS7_GUID, ZRV_CERT_TYPE_PRIVATE_AUTH_GUID};

// ---- Defaults ----------------------------------------------------------------------------------

void AppendBuiltIn(int index, std::vector<uint8_t>* lists) {
    constexpr uint8_t kNothing[32] = {};
    const auto certificate = [&](const EFIGuid& owner, const uint8_t* begin, const uint8_t* end) {
        SigList_Append(lists, EFI_CERT_X509_GUID, owner, {begin, end});
    };
    switch (index) {
        case SECURE_BOOT_PK:  // nobody can sign for it: only the process replaces it
            SigList_Append(lists, ZRV_CERT_TYPE_PRIVATE_AUTH_GUID, kZorvanSignatureOwner,
                           Bytes(kNothing).first(1));
            break;
        case SECURE_BOOT_KEK:
            certificate(kMicrosoft, microsoftKEK2011, microsoftUEFI2011);
            break;
        case SECURE_BOOT_DB:
            certificate(kZorvanSignatureOwner, zorvanSigning, secureBootKeysEnd);
            certificate(kMicrosoft, microsoftUEFI2011, microsoftWindows2011);
            certificate(kMicrosoft, microsoftWindows2011, zorvanSigning);
            break;
        case SECURE_BOOT_DBX:  // no image has this hash, but firmware expects a database
            SigList_Append(lists, EFI_CERT_SHA256_GUID, kZorvanSignatureOwner, kNothing);
            break;
        default:
            break;
    }
}

// A certificate or a hash becomes a list with one signature.
bool AppendItem(Bytes item, std::vector<uint8_t>* lists) {
    constexpr size_t kDERHeader = 4;
    constexpr size_t kHashSize = 32;
    if (item.size() >= kDERHeader && item[0] == 0x30 && item[1] == 0x82 &&
        LoadBigEndian<uint16_t>(&item[2]) == item.size() - kDERHeader) {
        SigList_Append(lists, EFI_CERT_X509_GUID, kZorvanSignatureOwner, item);
    } else if (item.size() == kHashSize) {
        SigList_Append(lists, EFI_CERT_SHA256_GUID, kZorvanSignatureOwner, item);
    } else {
        return false;
    }
    return true;
}

bool SecureBootAppendFromFile(const std::string& path, std::vector<uint8_t>* lists) {
    constexpr int64_t kLargestFile = 65536;  // as the variable that it goes into
    FileIODescriptor file;
    FileIOResult result = FileIO_Open(&file, path, FIO_READ, FIO_ACT_OPEN);
    if (result != FIO_SUCCESS) {
        Log("%s: open of %s failed: %s.\n", __func__, path.c_str(), FileIO_ErrorEnglish(result));
        return false;
    }
    const int64_t size = FileIO_GetSize(file);
    std::vector<uint8_t> item(std::clamp<int64_t>(size, 0, kLargestFile));
    if (size < 0) {
        Log("%s: stat of %s failed\n", __func__, path.c_str());
    }
    result = FileIO_Read(file, item.data(), item.size());
    if (result != FIO_SUCCESS) {
        Log("%s: read of %s failed: %s.\n", __func__, path.c_str(), FileIO_ErrorEnglish(result));
    }
    if (FileIO_Close(&file) != FIO_SUCCESS) {
        Log("%s: close of %s failed\n", __func__, path.c_str());
    }
    return size >= 0 && size <= kLargestFile && result == FIO_SUCCESS && AppendItem(item, lists);
}

std::optional<std::vector<uint8_t>> DecodeHex(std::string_view text) {
    std::vector<uint8_t> bytes;
    const auto digit = [](char c) {
        return c >= '0' && c <= '9'   ? c - '0'
               : c >= 'a' && c <= 'f' ? c - 'a' + 10
               : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                      : -1;
    };
    if (text.size() % 2 != 0) {
        return std::nullopt;
    }
    for (size_t i = 0; i < text.size(); i += 2) {
        const int value = digit(text[i]) * 16 + digit(text[i + 1]);
        if (digit(text[i]) < 0 || digit(text[i + 1]) < 0) {
            return std::nullopt;
        }
        bytes.push_back(static_cast<uint8_t>(value));
    }
    return bytes;
}

constexpr char kDefaultLog[] = "SecureBootConfigValueForVariable";

// ---- Making the variables ----------------------------------------------------------------------

// The contents of a variable that the process writes in the guest's place: a time before all others
// and a certificate of a type that no guest can write.
std::vector<uint8_t> WithPrivateDescriptor(Bytes data) {
    constexpr size_t kCertificate = sizeof(EfiTime);
    constexpr uint32_t kCertificateSize = 24;
    constexpr uint32_t kRevisionAndType = 0x0EF10200;
    std::vector<uint8_t> content(kCertificate + kCertificateSize);
    StoreLittleEndian(&content[kCertificate], kCertificateSize);
    StoreLittleEndian(&content[kCertificate + 4], kRevisionAndType);
    StoreLittleEndian(&content[kCertificate + 8], ZRV_CERT_TYPE_PRIVATE_AUTH_GUID);
    content.insert(content.end(), data.begin(), data.end());
    return content;
}

bool SetReadOnly(NvVarStore* store, std::u16string_view name, std::vector<uint8_t> data) {
    return PvNvram_SetPlatformVariable(store, kEfiGlobalVariable, name, kReadOnlyAttributes,
                                       std::move(data));
}

bool HasPlatformKey(const NvVarStore& store) {
    return NvVarStore_Find(store, kEfiGlobalVariable, u"PK") != nullptr;
}

bool SetUpKey(NvVarStore* store, int index, bool first) {
    const SecureBootVariable& key = secureBootVariables[index];
    if (const NvVariable* const old =
            NvVarStore_Find(*store, kEfiGlobalVariable, key.defaultName)) {
        (void)NvVarStore_Replace(store, old, std::nullopt);
    }
    const std::vector<uint8_t> value = SecureBoot_GetDefaultValue(index);
    const NvVariable* const variable = NvVarStore_Find(*store, key.vendor, key.name);
    if (variable != nullptr && variable->attributes != kSecureBootKeyAttributes) {
        Log("pvnvram: A secure boot variable has incorrect attributes.\n");
        NvVar_Dump("pvnvram", *variable);
        return false;
    }
    if (value.empty()) {
        return true;
    }
    if (!SetReadOnly(store, key.defaultName, value) ||
        (variable == nullptr && first &&
         !PvNvram_SetPlatformVariable(store, key.vendor, key.name, kSecureBootKeyAttributes,
                                      WithPrivateDescriptor(value)))) {
        Log("A default secure boot variable is too large.\n");
        return false;
    }
    return true;
}

bool SetUp(NvVarStore* store) {
    std::vector<uint8_t> support(sizeof kSignatureSupport);
    memcpy(support.data(), kSignatureSupport, sizeof kSignatureSupport);
    if (!SetReadOnly(store, u"SignatureSupport", support)) {
        return false;
    }
    const bool first = NvVarStore_Find(*store, kZorvanVariable, kConfigState) == nullptr;
    for (int index = 0; index < kSecureBootKeys; index++) {
        if (!SetUpKey(store, index, first)) {
            return false;
        }
    }
    constexpr uint8_t kDone[] = {1};
    if (first &&
        !PvNvram_SetPlatformVariable(store, kZorvanVariable, kConfigState, kSecureBootKeyAttributes,
                                     WithPrivateDescriptor(kDone))) {
        return false;
    }
    const bool isOn = ConfigDB_GetBool(false, "uefi.secureBoot.enabled") && HasPlatformKey(*store);
    return PvNvram_UpdateSetupMode(store) &&
           SetReadOnly(store, secureBootVariables[SECURE_BOOT_STATE].name, {isOn});
}

}  // namespace

bool SecureBoot_IsKey(const NvVariable& variable) {
    return std::ranges::any_of(
        std::span(secureBootVariables).first(kSecureBootKeys),
        [&](const SecureBootVariable& key) { return variable.Is(key.vendor, key.name); });
}

VariableClass PvNvram_ClassifyVariable(const NvVarStore& store, const NvVariable& variable) {
    if (variable.vendor != kEfiImageSecurityDatabase && !variable.Is(kEfiGlobalVariable, u"PK") &&
        !variable.Is(kEfiGlobalVariable, u"KEK")) {
        return VariableClass::Other;
    }
    if (!HasPlatformKey(store)) {
        return VariableClass::SetupMode;
    }
    return variable.vendor == kEfiImageSecurityDatabase ? VariableClass::SignatureDatabase
                                                        : VariableClass::PlatformKey;
}

std::vector<uint8_t> SecureBoot_GetDefaultValue(int index) {
    const char* const name = kSettingNames[index];
    const auto setting = [&](const char* what, unsigned number) {
        return ConfigDB_GetString(nullptr, "uefi.secureBoot.%sDefault.%s%u", name, what, number);
    };
    if (!ConfigDB_GetBool(true, "uefi.secureBoot.%sDefault.present", name)) {
        return {};
    }
    std::vector<uint8_t> lists;
    std::optional<std::string> text;
    for (unsigned n = 0; (text = setting("file", n)); n++) {
        if (!SecureBootAppendFromFile(*text, &lists)) {
            Log("%s: Unable to load \"%s\" into \"%sDefault\".\n", kDefaultLog, text->c_str(),
                name);
            return {};
        }
    }
    for (unsigned n = 0; (text = setting("value", n)); n++) {
        const std::optional<std::vector<uint8_t>> item = DecodeHex(*text);
        if (!item) {
            Log("%s: Unable to convert \"%s\" to binary.\n", kDefaultLog, text->c_str());
        }
        if (!item || !AppendItem(*item, &lists)) {
            return {};
        }
    }
    if (ConfigDB_GetBool(true, "uefi.secureBoot.%sDefault.append", name)) {
        AppendBuiltIn(index, &lists);
    }
    return lists;
}

void SecureBoot_SetupVariables(NvVarStore* store) {
    if (!SetUp(store)) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.uefi.secureboot.configInvalid)This virtual machine's Secure "
                          "Boot configuration is not valid.\nThe virtual machine will now power "
                          "off.");
        QEVRequestPowerOff();
    }
}

bool PvNvram_UpdateSetupMode(NvVarStore* store) {
    return SetReadOnly(store, u"SetupMode", {!HasPlatformKey(*store)});
}

bool PvNvram_SetPlatformVariable(NvVarStore* store, const EFIGuid& vendor, std::u16string_view name,
                                 uint32_t attributes, std::vector<uint8_t> content) {
    return NvVarStore_Replace(
        store, NvVarStore_Find(*store, vendor, name),
        NvVariable{vendor, attributes, std::u16string(name), std::move(content)});
}
