// Choosing, checking and publishing the address of a network adapter.
#include "devices/net/macAddress.h"

#include <cstdio>

#include "devices/net/zoradEthernet.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/hostConfig.h"
#include "qev/main/config/uuidQEV.h"

namespace {

// The address of an adapter starts as text in the machine's configuration, or is built from the
// machine's UUID, and becomes six bytes only after its type is known. The type decides which
// setting is read, which settings of the other types are removed, and which prefixes are
// acceptable. Parsing and checking follow, then the configuration is written, and last the address
// is published in the VMDB node of the adapter. A failure at any step gives an empty result.
// Settings changed by earlier steps are not rolled back.
enum class AddressType { Static, Generated, Jyp };

// Adapters 0 to 9 get offsets 0 to 90, so their generated addresses differ in the last byte.
constexpr int kOffsetPerAdapter = 10;
// A UUID has 16 bytes, so these are its last three, 13 to 15.
constexpr size_t kFirstUUIDByte = 13;  // of the three that a generated address ends in

void Unset(int index, const char* key) { ConfigDB_Unset("ethernet%d.%s", index, key); }

// ---- Where the text comes from -----------------------------------------------------------------

MACAddress AddressFromUUID(const UUID& uuid, int32_t offset) {
    // The offset is added to the last byte alone and wraps without a carry: 0xFA with offset 10
    // gives 0x04, and the fifth byte stays as it is.
    return {GeneratedOUI[0],
            GeneratedOUI[1],
            GeneratedOUI[2],
            uuid[kFirstUUIDByte],
            uuid[kFirstUUIDByte + 1],
            static_cast<uint8_t>(uuid[kFirstUUIDByte + 2] + static_cast<uint8_t>(offset))};
}

// Both settings are stored together, because the address can only be checked against the UUID
// later if its offset is known. Without a UUID neither is touched.
std::optional<std::string> Regenerate(int index) {
    const std::optional<UUID> uuid = UUIDQEV_GetBiosUUID();
    if (!uuid) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.uuid.failedGetBiosUUID2)Could not generate a MAC address since the "
            "UUID was not obtained.\n");
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.failedToGenerateAddress)Failed to generate an Ethernet address. "
            "Specify a static address.");
        return {};
    }
    // For example, "ethernet2" gets offset 20.
    const int32_t offset = kOffsetPerAdapter * index;
    const std::string text = MAC_FormatAddress(AddressFromUUID(*uuid, offset));
    ConfigDB_SetString(text.c_str(), "ethernet%d.generatedAddress", index);
    ConfigDB_SetInt32(offset, "ethernet%d.generatedAddressOffset", index);
    return text;
}

// The stored address for as long as it fits the machine's UUID.
std::optional<std::string> KeepOrRegenerate(int index) {
    const std::optional<std::string> stored = MACGetConfigString(index, "generatedAddress");
    if (!stored) {
        return Regenerate(index);
    }
    const int32_t offset = ConfigDB_GetInt32(-1, "ethernet%d.generatedAddressOffset", index);
    // -1 stands for a missing setting. An address without an offset can't be compared with the
    // UUID, so a new one replaces it.
    if (offset < 0) {
        Log("No generated address offset was found for 'ethernet%d'. A new MAC address be "
            "generated for 'ethernet%d'.\n",
            index, index);
        return Regenerate(index);
    }
    const std::optional<MACAddress> address = MAC_ParseAddress(*stored);
    // Malformed text is an error, not a reason to generate a new address; MAC_ParseAddress has
    // already added the message.
    if (!address) {
        return {};
    }
    const std::optional<UUID> uuid = UUIDQEV_GetBiosUUID();
    if (!uuid) {
        Msg_AppendFormatted("@&!*@*@(msg.mac.uuid.failedGetBiosUUID)Invalid host UUID.\n");
        return {};
    }
    // This uses the stored offset, not one computed from the index, so an address stays valid for
    // the offset it was made with.
    const MACAddress expected = AddressFromUUID(*uuid, offset);
    // Only the last three bytes are compared. A foreign prefix therefore gets through here and is
    // left to IsAllowed, except for MainOUI, which always leads to a new address.
    const bool fits = std::equal(expected.begin() + sizeof(MACPrefix), expected.end(),
                                 address->begin() + sizeof(MACPrefix));
    return fits && !MAC_HasPrefix(*address, MainOUI) ? stored : Regenerate(index);
}

// Removes the settings of the other types.
std::optional<std::string> ChooseText(int index, AddressType type) {
    // Stays empty when the chosen type has no address. The other types' settings are then kept,
    // since each case removes them only after it has its text.
    std::optional<std::string> text;
    switch (type) {
        case AddressType::Static:
            text = MACGetConfigString(index, "address");
            if (!text) {
                Msg_AppendFormatted(
                    "@&!*@*@(msg.mac.noStaticAddress)Specify a static Ethernet address for "
                    "'ethernet%d'.\n",
                    index);
                break;
            }
            Unset(index, "generatedAddress");
            Unset(index, "generatedAddressOffset");
            break;
        case AddressType::Jyp:
            // This type shares its setting with generated addresses. Removing the offset below
            // marks the difference: if the type is later changed to "generated", KeepOrRegenerate
            // finds no offset and makes a new address instead of keeping the assigned one.
            text = MACGetConfigString(index, "generatedAddress");
            if (!text) {
                Msg_AppendFormatted(
                    "@&!*@*@(msg.mac.noJypAddress)Specify a JYP Ethernet address for "
                    "'ethernet%d'.\n",
                    index);
                break;
            }
            Unset(index, "address");
            Unset(index, "generatedAddressOffset");
            break;
        case AddressType::Generated:
            text = KeepOrRegenerate(index);
            if (text) {
                Unset(index, "address");
            }
            break;
    }
    return text;
}

// ---- Ranges ------------------------------------------------------------------------------------

bool IsInMainRange(const MACAddress& address, uint8_t range) {
    return MAC_HasPrefix(address, MainOUI) && (address[3] & kMACRangeMask) == range;
}

// Any prefix will do unless the host's configuration prohibits others. Then the address must start
// with MainOUI and have a fourth byte of 0x00 to 0x3F, the values whose top two bits are zero.
bool IsAllowedStatic(const MACAddress& address, const char* text) {
    if (!HostConfig_GetBool(false, "vnet.prohibitOtherOUI")) {
        return true;
    }
    Log("Other OUIs in MAC address prohibited\n");
    if (!IsInMainRange(address, kMACRangeStatic)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.notAllowedAddress)Impermissible static Ethernet address: '%s'.\nSee "
            "the product documentation for information on removing this restriction.\n",
            text);
        return false;
    }
    return true;
}

// Prefixes that aren't the product's own pass. Within MainOUI the fourth byte must be 0x80 to
// 0xBF: 0x9A masked with 0xC0 gives 0x80 and passes, 0xC5 gives 0xC0 and is refused.
bool IsAllowedJyp(const MACAddress& address, const char* text) {
    if (MAC_HasPrefix(address, MainOUI) && !IsInMainRange(address, kMACRangeJyp)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.badJypAddress)Invalid JYP-assigned Ethernet address: '%s'.\n", text);
        return false;
    }
    if (MAC_HasPrefix(address, GeneratedOUI) || MAC_HasPrefix(address, ReservedOUI)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.badJypAddressOUI)Impermissible JYP-assigned Ethernet address: "
            "'%s'.\nIt conflicts with Zorvan reserved MACs for other usage.\n",
            text);
        return false;
    }
    return true;
}

// Turning off "checkMACAddress" for an adapter, or using AcceptedOUI, skips the rules of every
// type.
bool IsAllowed(int index, AddressType type, const MACAddress& address, const char* text) {
    if (!ConfigDB_GetBool(true, "ethernet%d.checkMACAddress", index) ||
        MAC_HasPrefix(address, AcceptedOUI)) {
        return true;
    }
    if (type != AddressType::Generated) {
        return type == AddressType::Static ? IsAllowedStatic(address, text)
                                           : IsAllowedJyp(address, text);
    }
    // Reached when a kept address matches the UUID in its last three bytes but has another prefix;
    // a newly generated one always passes.
    if (!MAC_HasPrefix(address, GeneratedOUI)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.badAddressOUI)Invalid generated Ethernet address: '%s'.\n", text);
        return false;
    }
    return true;
}

// ---- Publishing --------------------------------------------------------------------------------

VmdbError PublishInNode(VmdbCtx* context, const std::string& node, int index,
                        const std::string& address, const std::string& type, bool* found) {
    std::optional<std::string> value;
    // The node's path is extended without a separator, so it has to end in one already.
    VmdbError error = Vmdb_AllocGet(context, node + "class", &value);
    // For another kind of device `found` stays false and the error isn't negative, so the caller
    // goes on to the next node.
    if (error < 0 || value != "nic") {
        return error;
    }
    // The adapter's index is stored as text, so it is compared as text.
    error = Vmdb_AllocGet(context, node + "class/nic/ix", &value);
    *found = error >= 0 && value == std::to_string(index);
    if (!*found) {
        return error;
    }
    error = Vmdb_Set(context, node + "class/nic/addressType", type);
    return error < 0 ? error : Vmdb_Set(context, node + "class/nic/address", address);
}

// An adapter that isn't published is no failure.
bool MACUpdateVMDB(int index, const std::string& address, const std::string& type) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    VmdbError error =
        context == nullptr ? VMDB_ERROR : Vmdb_SetCurrentPath(context.get(), "qev/cfgState/val");
    std::string node = "dev/#";
    // Each round moves on from the node just examined, and the walk ends at the first node with
    // this index or at an error.
    for (bool found = false; error >= 0 && !found;) {
        std::string next;
        error = Vmdb_GetNextSibling(context.get(), node, &next);
        // Any result but success ends the walk, yet only a negative one makes the function return
        // false.
        if (error != VMDB_SUCCESS) {
            break;
        }
        node = next;
        error = PublishInNode(context.get(), node, index, address, type, &found);
    }
    if (error < 0) {
        Log("%s failed: %s\n", __func__, Vmdb_GetErrorText(error));
    }
    return error >= 0;
}

// The name is compared without regard to case, and is published as it was written. The steps are
// ordered so that the file is written only for an address that has passed all checks.
std::optional<MACAddress> SetUpAddressOfType(int index, const std::string& typeName) {
    AddressType type = AddressType::Generated;
    if (StrUtil_EqualsNoCase(typeName, "static")) {
        type = AddressType::Static;
    } else if (StrUtil_EqualsNoCase(typeName, "jyp")) {
        type = AddressType::Jyp;
    } else if (!StrUtil_EqualsNoCase(typeName, "generated")) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.invalidAddressType)Incorrect MAC address type '%s'. Valid types are "
            "'%s' and '%s'.\n",
            typeName.c_str(), "static", "generated");
        return {};
    }
    // This may already change settings in memory, even if the address is refused below.
    const std::optional<std::string> text = ChooseText(index, type);
    if (!text) {
        return {};
    }
    const std::optional<MACAddress> address = MAC_ParseAddress(*text);
    if (!address || !IsAllowed(index, type, *address, text->c_str())) {
        Msg_AppendFormatted("@&!*@*@(msg.mac.invalidAddress)Invalid MAC address specified.\n");
        return {};
    }
    Log("Ethernet%d MAC Address: %s\n", index, MAC_FormatAddress(*address).c_str());
    ConfigDB_WriteConfig();
    // The text is published as configured, not in the form that MAC_FormatAddress gives it. If
    // this fails, the file has already been written, but the caller still gets no address.
    if (!MACUpdateVMDB(index, *text, typeName)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.vmdbUpdateError)Internal VMDB error: failed to update MAC.\n");
        return {};
    }
    return address;
}

}  // namespace

std::optional<MACAddress> MACSetupAddress(int index) {
    std::optional<std::string> type = MACGetConfigString(index, "addressType");
    if (!type) {
        // Without a type, an address written by the user counts as static. The choice is stored,
        // so that later starts find it instead of deriving it again.
        type = MACGetConfigString(index, "address") ? "static" : "generated";
        ConfigDB_SetString(type->c_str(), "ethernet%d.addressType", index);
    }
    const std::optional<MACAddress> address = SetUpAddressOfType(index, *type);
    // Runs after failures too, and only once "addressType" has its final value.
    QEVZoradClassEthernet_UpdateAddressType(index);
    return address;
}

// The numbers are read into a wider type so that one above 255 is noticed: "100" becomes 256 and
// is refused, where a byte would have kept 0. The count has to be tested first, because after
// fewer than six conversions some values are uninitialized.
std::optional<MACAddress> MAC_ParseAddress(const std::string& text) {
    unsigned long values[sizeof(MACAddress)];
    if (sscanf(text.c_str(), "%lx:%lx:%lx:%lx:%lx:%lx", &values[0], &values[1], &values[2],
               &values[3], &values[4], &values[5]) != sizeof(MACAddress) ||
        std::ranges::max(values) > UINT8_MAX) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.failedConvertingAddress)Invalid Ethernet address: '%s'.\n",
            text.c_str());
        return {};
    }
    MACAddress address;
    // Narrows each value to a byte, which loses nothing after the range check.
    std::ranges::copy(values, address.begin());
    return address;
}

// Each byte becomes two lowercase digits, so 0x0A is written as "0a" and the text is always 17
// characters long.
std::string MAC_FormatAddress(const MACAddress& address) {
    return Str_AsprintfOrPanic("%02x:%02x:%02x:%02x:%02x:%02x", address[0], address[1], address[2],
                               address[3], address[4], address[5]);
}

// Callers can thus test for a missing setting and an empty one in a single step.
std::optional<std::string> MACGetConfigString(int index, const char* key) {
    std::optional<std::string> value = ConfigDB_GetString(nullptr, "ethernet%d.%s", index, key);
    return value == "" ? std::nullopt : value;
}
