#include "devices/efi/nvVarStore.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <tuple>

#include "devices/efi/efiGuids.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

namespace {

// ---- Formats -----------------------------------------------------------------------------------

constexpr size_t kAttributes = 16;
constexpr size_t kSize = 20;
constexpr size_t kNameSize = 24;

constexpr char kMagic[] = {'Z', 'R', 'V', 'N', 'V', 'R', 'A', 'M'};
constexpr size_t kReserved = 8;
constexpr size_t kUsed = 12;
constexpr uint32_t kImageHeaderSize = 16;

// An authentication descriptor is a counter of 8 bytes or an EfiTime, and a certificate:
//
//     offset  length
//     0       4       length of the certificate, with this header
//     4       2       revision
//     6       2       type
//     8       16      what the data is, a GUID
//     24              data
constexpr size_t kCertificateType = 8;
constexpr uint32_t kCertificateHeaderSize = 24;
constexpr uint32_t kCertificateKind = 0x0EF10200;  // revision 2.0, with a GUID
// The data of an RSA certificate: the hash's GUID, public key, signature.
constexpr uint32_t kRsaCertificateSize = kCertificateHeaderSize + 16 + 2 * kRsa2048Size;

bool IsOfClass(const NvVariable& variable, NvVarClass which) {
    return which == NvVarClass::All ||
           ((variable.attributes & NVVAR_NON_VOLATILE) != 0) == (which == NvVarClass::NonVolatile);
}

template <typename Value>
void Append(std::vector<uint8_t>* buffer, const Value& value) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
    buffer->insert(buffer->end(), bytes, bytes + sizeof value);
}
void AppendBytes(std::vector<uint8_t>* buffer, std::span<const uint8_t> bytes) {
    buffer->insert(buffer->end(), bytes.begin(), bytes.end());
}

bool HasDuplicates(const NvVarStore& store) {
    const auto keyOf = [](const NvVariable& variable) {
        std::array<uint8_t, sizeof(EFIGuid)> vendor;
        memcpy(vendor.data(), &variable.vendor, sizeof vendor);
        return std::tuple(vendor, std::u16string_view(variable.name));
    };
    std::set<decltype(keyOf(store.variables.front()))> keys;
    return std::ranges::any_of(store.variables, [&](const NvVariable& variable) {
        return !keys.insert(keyOf(variable)).second;
    });
}

}  // namespace

// ---- Stores ------------------------------------------------------------------------------------

std::unique_ptr<NvVarStore> NvVarStore_Create(uint32_t capacity, uint32_t maxRecord) {
    auto store = std::make_unique<NvVarStore>();
    store->capacity = capacity;
    store->used = kImageHeaderSize;
    store->maxRecord = maxRecord;
    return store;
}

std::unique_ptr<NvVarStore> NvVarStore_Parse(std::span<const uint8_t> image, uint32_t maxRecord) {
    if (image.size() < kImageHeaderSize || image.size() > UINT32_MAX ||
        memcmp(image.data(), kMagic, sizeof kMagic) != 0 ||
        LoadLittleEndian<uint32_t>(&image[kReserved]) != 0) {
        return nullptr;
    }
    const auto used = LoadLittleEndian<uint32_t>(&image[kUsed]);
    if (used < kImageHeaderSize || used > image.size()) {
        return nullptr;
    }
    auto store = NvVarStore_Create(static_cast<uint32_t>(image.size()), maxRecord);
    std::span<const uint8_t> records = image.first(used).subspan(kImageHeaderSize);
    while (!records.empty()) {
        if (records.size() < kNvVarHeaderSize) {
            return nullptr;
        }
        const auto size = LoadLittleEndian<uint32_t>(&records[kSize]);
        if (size > records.size() - kNvVarHeaderSize) {
            return nullptr;
        }
        std::optional<NvVariable> variable =
            NvVar_ParseRecord(records.first(kNvVarHeaderSize + size));
        if (!variable || variable->content.empty() ||
            (variable->attributes & NVVAR_BOOT_ACCESS) == 0 ||
            !NvVarStore_Replace(store.get(), nullptr, std::move(variable))) {
            return nullptr;
        }
        records = records.subspan(kNvVarHeaderSize + size);
    }
    if (HasDuplicates(*store)) {
        return nullptr;
    }
    store->dirty = false;
    return store;
}

std::vector<uint8_t> NvVarStore_Serialize(const NvVarStore& store, NvVarClass which) {
    std::vector<uint8_t> image(kImageHeaderSize);
    image.reserve(store.capacity);
    memcpy(image.data(), kMagic, sizeof kMagic);
    for (const NvVariable& variable : store.variables) {
        if (IsOfClass(variable, which)) {
            const auto nameSize = static_cast<uint32_t>(2 * variable.name.size() + 2);
            Append(&image, variable.vendor);
            Append(&image, variable.attributes);
            Append(&image, static_cast<uint32_t>(nameSize + variable.content.size()));
            Append(&image, nameSize);
            AppendBytes(&image, NvVar_GetNameBytes(variable.name));
            Append(&image, char16_t{0});
            AppendBytes(&image, variable.content);
        }
    }
    StoreLittleEndian(&image[kUsed], static_cast<uint32_t>(image.size()));
    VERIFY(image.size() <= store.capacity);
    image.resize(store.capacity, 0xFF);
    return image;
}

const NvVariable* NvVarStore_Find(const NvVarStore& store, const EFIGuid& vendor,
                                  std::u16string_view name) {
    const auto found = std::ranges::find_if(
        store.variables, [&](const NvVariable& variable) { return variable.Is(vendor, name); });
    return found == store.variables.end() ? nullptr : &*found;
}

bool NvVarStore_Replace(NvVarStore* store, const NvVariable* old, std::optional<NvVariable> added) {
    const uint64_t oldSize = old == nullptr ? 0 : NvVar_GetRecordSize(*old);
    const uint64_t newSize = added ? NvVar_GetRecordSize(*added) : 0;
    if (newSize > store->maxRecord || store->used - oldSize + newSize > store->capacity) {
        return false;
    }
    if (old != nullptr) {
        store->dirty |= (old->attributes & NVVAR_NON_VOLATILE) != 0;
        const auto place = std::ranges::find_if(
            store->variables, [&](const NvVariable& variable) { return &variable == old; });
        VERIFY(place != store->variables.end());
        store->variables.erase(place);
    }
    if (added) {
        added->attributes &= ~NVVAR_APPEND;
        store->dirty |= (added->attributes & NVVAR_NON_VOLATILE) != 0;
        store->variables.push_back(std::move(*added));
    }
    store->used = static_cast<uint32_t>(store->used - oldSize + newSize);
    return true;
}

void NvVarStore_RemoveClass(NvVarStore* store, NvVarClass which) {
    std::erase_if(store->variables, [&](const NvVariable& variable) {
        if (!IsOfClass(variable, which)) {
            return false;
        }
        store->dirty |= (variable.attributes & NVVAR_NON_VOLATILE) != 0;
        store->used -= static_cast<uint32_t>(NvVar_GetRecordSize(variable));
        return true;
    });
}

NvVarStoreInfo NvVarStore_QueryInfo(const NvVarStore& store) {
    const uint32_t remaining = store.capacity - store.used;
    return {store.capacity - kImageHeaderSize, remaining,
            remaining < kNvVarHeaderSize ? 0 : remaining - kNvVarHeaderSize};
}

// ---- Variables ---------------------------------------------------------------------------------

uint64_t NvVar_GetRecordSize(const NvVariable& variable) {
    return kNvVarHeaderSize + 2 * variable.name.size() + 2 + variable.content.size();
}

std::optional<std::u16string> NvVar_CheckName(std::span<const uint8_t> bytes) {
    if (bytes.size() < 2 * sizeof(char16_t) || bytes.size() % sizeof(char16_t) != 0) {
        return std::nullopt;
    }
    std::u16string name(bytes.size() / sizeof(char16_t), u'\0');
    memcpy(name.data(), bytes.data(), bytes.size());
    if (name.find(u'\0') != name.size() - 1) {
        return std::nullopt;
    }
    name.pop_back();
    return name;
}

std::span<const uint8_t> NvVar_GetNameBytes(std::u16string_view name) {
    return {reinterpret_cast<const uint8_t*>(name.data()), name.size() * sizeof(char16_t)};
}

std::optional<NvVariable> NvVar_ParseRecord(std::span<const uint8_t> record) {
    if (record.size() < kNvVarHeaderSize) {
        return std::nullopt;
    }
    const auto size = LoadLittleEndian<uint32_t>(&record[kSize]);
    const auto nameSize = LoadLittleEndian<uint32_t>(&record[kNameSize]);
    const std::span<const uint8_t> body = record.subspan(kNvVarHeaderSize);
    if (size != body.size() || nameSize > size) {
        return std::nullopt;
    }
    std::optional<std::u16string> name = NvVar_CheckName(body.first(nameSize));
    if (!name) {
        return std::nullopt;
    }
    return NvVariable{LoadLittleEndian<EFIGuid>(record.data()),
                      LoadLittleEndian<uint32_t>(&record[kAttributes]),
                      std::move(*name),
                      {body.begin() + nameSize, body.end()}};
}

std::optional<NvVarContent> NvVar_ParseContent(const NvVariable& variable) {
    const std::span<const uint8_t> bytes = variable.content;
    NvVarContent content = {.data = bytes};
    if (!variable.IsAuthenticated() || variable.IsReadOnly()) {
        return content;
    }
    const bool isTimed = (variable.attributes & NVVAR_TIME_AUTH_WRITE) != 0;
    const size_t start = isTimed ? sizeof content.time : sizeof content.monotonicCount;
    if (bytes.size() < start + kCertificateHeaderSize) {
        return std::nullopt;
    }
    if (isTimed) {
        content.time = LoadLittleEndian<EfiTime>(bytes.data());
    } else {
        content.monotonicCount = LoadLittleEndian<uint64_t>(bytes.data());
    }
    const auto length = LoadLittleEndian<uint32_t>(&bytes[start]);
    if (length < kCertificateHeaderSize || length > bytes.size() - start) {
        return std::nullopt;
    }
    const std::span<const uint8_t> certificate = bytes.subspan(start, length);
    const auto type = LoadLittleEndian<EFIGuid>(&certificate[kCertificateType]);
    if (LoadLittleEndian<uint32_t>(&certificate[sizeof length]) == kCertificateKind) {
        const std::span<const uint8_t> data = certificate.subspan(kCertificateHeaderSize);
        if (type == EFI_CERT_TYPE_PKCS7_GUID) {
            content.pkcs7 = data;
        } else if (type == EFI_CERT_TYPE_RSA2048_SHA256_GUID) {
            if (length != kRsaCertificateSize ||
                LoadLittleEndian<EFIGuid>(data.data()) != EFI_HASH_ALGORITHM_SHA256_GUID) {
                return std::nullopt;
            }
            content.rsaKeyAndSignature = data.subspan(sizeof(EFIGuid));
        }
    }
    content.descriptorSize = start + length;
    content.data = bytes.subspan(content.descriptorSize);
    return content;
}

std::optional<std::string> NvVar_NameToText(const NvVariable& variable) {
    if (std::ranges::any_of(variable.name, [](char16_t unit) { return unit >= 128; })) {
        return std::nullopt;
    }
    const EFIGuid& id = variable.vendor;
    return Str_AsprintfOrPanic("%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x:", id.data1,
                               id.data2, id.data3, id.data4[0], id.data4[1], id.data4[2],
                               id.data4[3], id.data4[4], id.data4[5], id.data4[6], id.data4[7]) +
           std::string(variable.name.begin(), variable.name.end());
}

std::string NvVar_AttrToText(uint32_t attributes) {
    constexpr struct {
        uint32_t bits;
        const char* name;
    } kNames[] = {{NVVAR_NON_VOLATILE, "NV"},
                  {NVVAR_BOOT_ACCESS, "BS"},
                  {NVVAR_RUNTIME_ACCESS, "RT"},
                  {NVVAR_HARDWARE_ERROR, "HR"},
                  {NVVAR_READ_ONLY, "ReadOnly"},
                  {NVVAR_AUTH_WRITE, "AuthWrite"},
                  {NVVAR_TIME_AUTH_WRITE, "TimeAuthWrite"},
                  {NVVAR_APPEND, "Append"}};
    std::string text;
    const auto add = [&](const std::string& name) { text += (text.empty() ? "" : "+") + name; };
    for (const auto& [bits, name] : kNames) {
        if ((attributes & bits) == bits) {
            add(name);
            attributes &= ~bits;
        }
    }
    if (attributes != 0) {
        add(Str_AsprintfOrPanic("Unknown(0x%04x)", attributes));
    }
    return text.empty() ? "(none)" : text;
}

void NvVar_Dump(const char* prefix, const NvVariable& variable) {
    const std::optional<std::string> name = NvVar_NameToText(variable);
    Log("%s: name=\"%s\", attr=%s.\n", prefix, name.value_or("???").c_str(),
        NvVar_AttrToText(variable.attributes).c_str());
    if (!name) {
        Log("%s: Variable name cannot be converted to text.\n", prefix);
        const std::span<const uint8_t> bytes = NvVar_GetNameBytes(variable.name);
        Log_HexDump(prefix, bytes.data(), bytes.size());
    }
    if (!NvVar_ParseContent(variable)) {
        Log("%s: Variable contents cannot be parsed.\n", prefix);
    }
}
