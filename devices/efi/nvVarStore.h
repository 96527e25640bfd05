// The variables of a machine's UEFI firmware, and the form in which they are stored.
//
// A variable as the firmware writes it and as it is stored, little-endian and without padding:
//
//     offset  length
//     0       16      vendor, a GUID
//     16      4       attributes, NvVarAttributes
//     20      4       length of name and content
//     24      4       length of the name, with its NUL
//     28              name, UTF-16
//                     content, at least one byte: authentication descriptor, if any, and data
//
// An image of variables:
//
//     0       8       "ZRVNVRAM"
//     8       4       0
//     12      4       length up to the end of the last variable
//     16              variables, back to back; then bytes of 0xFF
//
// A store has no lock: its owner serialises all calls. Images and contents may come from the guest
// or from a damaged file. Whatever is refused leaves the store as it was.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/uuid/uuid.h"

enum NvVarAttributes : uint32_t {
    NVVAR_NON_VOLATILE = 0x1,
    NVVAR_BOOT_ACCESS = 0x2,
    NVVAR_RUNTIME_ACCESS = 0x4,
    NVVAR_HARDWARE_ERROR = 0x8,
    NVVAR_AUTH_WRITE = 0x10,  // with a counter
    NVVAR_TIME_AUTH_WRITE = 0x20,
    NVVAR_APPEND = 0x40,     // of a write; never stored
    NVVAR_READ_ONLY = 0x30,  // both: the system's own mark for what only the process changes
};

struct NvVariable {
    EFIGuid vendor;
    uint32_t attributes;
    std::u16string name;  // without its NUL
    std::vector<uint8_t> content;

    bool Is(const EFIGuid& otherVendor, std::u16string_view otherName) const {
        return name == otherName && vendor == otherVendor;
    }
    bool IsReadOnly() const { return (attributes & NVVAR_READ_ONLY) == NVVAR_READ_ONLY; }
    bool IsAuthenticated() const { return (attributes & NVVAR_READ_ONLY) != 0; }
};

inline constexpr uint32_t kNvVarHeaderSize = 28;
uint64_t NvVar_GetRecordSize(const NvVariable& variable);

// ---- Stores ------------------------------------------------------------------------------------

struct NvVarStore {
    std::list<NvVariable> variables;  // the one written last is at the end
    uint32_t capacity;                // of the image
    uint32_t used;                    // by the image of all variables
    uint32_t maxRecord;               // the largest variable, as it is stored
    bool dirty = false;  // a non-volatile variable has changed; the owner clears it after a save
};

enum class NvVarClass : int { Volatile = 0, NonVolatile = 1, All = 2 };

std::unique_ptr<NvVarStore> NvVarStore_Create(uint32_t capacity, uint32_t maxRecord);
// Null unless the whole image is sound. Its length is the store's capacity.
std::unique_ptr<NvVarStore> NvVarStore_Parse(std::span<const uint8_t> image, uint32_t maxRecord);
std::vector<uint8_t> NvVarStore_Serialize(const NvVarStore& store, NvVarClass which);

// Null when there is none.
const NvVariable* NvVarStore_Find(const NvVarStore& store, const EFIGuid& vendor,
                                  std::u16string_view name);
// Removes `old`, which is one of the store's or null, and adds `added` at the end. False when that
// is too large for the store. With nothing to add it always succeeds.
bool NvVarStore_Replace(NvVarStore* store, const NvVariable* old, std::optional<NvVariable> added);
void NvVarStore_RemoveClass(NvVarStore* store, NvVarClass which);

struct NvVarStoreInfo {
    uint32_t maxStorage;
    uint32_t remaining;
    uint32_t maxVariable;  // the longest name and content that still fit
};
NvVarStoreInfo NvVarStore_QueryInfo(const NvVarStore& store);

// ---- Variables ---------------------------------------------------------------------------------

// A name as it is in records and requests: UTF-16, not empty, with one NUL, at its end.
std::optional<std::u16string> NvVar_CheckName(std::span<const uint8_t> bytes);
// The bytes of a name, without the NUL.
std::span<const uint8_t> NvVar_GetNameBytes(std::u16string_view name);

// One that fills `record`. None when the lengths don't fit or the name isn't one. The content may
// be empty, which isn't so in a store.
std::optional<NvVariable> NvVar_ParseRecord(std::span<const uint8_t> record);

struct EfiTime {
    uint16_t year;
    uint8_t month, day, hour, minute, second, pad1;
    uint32_t nanosecond;
    int16_t timeZone;
    uint8_t daylight, pad2;
};
static_assert(sizeof(EfiTime) == 16);

inline constexpr size_t kRsa2048Size = 256;

// What a variable's content says. The spans lie in the variable.
struct NvVarContent {
    std::span<const uint8_t> data;
    size_t descriptorSize = 0;    // 0 for a variable without authentication
    uint64_t monotonicCount = 0;  // of AUTH_WRITE
    EfiTime time = {};            // of TIME_AUTH_WRITE
    // Either is none when the certificate is of another type.
    std::optional<std::span<const uint8_t>> rsaKeyAndSignature;  // 256 bytes each
    std::optional<std::span<const uint8_t>> pkcs7;  // empty when keys are enrolled without a signer
};
// None when the descriptor is malformed.
std::optional<NvVarContent> NvVar_ParseContent(const NvVariable& variable);

// For logs and clients: "8be4df61-93ca-11d2-aa0d-00e098032b8c:BootOrder". None when the name has
// other characters than those of ASCII.
std::optional<std::string> NvVar_NameToText(const NvVariable& variable);
std::string NvVar_AttrToText(uint32_t attributes);
void NvVar_Dump(const char* prefix, const NvVariable& variable);  // into the log
