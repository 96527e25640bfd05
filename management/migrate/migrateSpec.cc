/*
 * Turns a client's text into a MigrateSpec, or refuses it with a message that gives the reason.
 * The text is loaded into a dictionary, from which CheckKind first rules out other kinds of
 * migration and GetAddress then reads the two ends. Only after that are the remaining fields
 * copied, and the id and the secret checked. The first check that fails ends the parse, so the
 * order decides which message a client sees. The dictionary serves one call, and the result has
 * its own strings.
 */
#include "management/migrate/migrateSpec.h"

#include <arpa/inet.h>
#include <strings.h>

#include <algorithm>
#include <iterator>

#include "lib/dict/dictionary.h"
#include "lib/hostlog/hostlog.h"
#include "lib/log/log.h"
#include "lib/user/msgList.h"

namespace {

// This is 1048576 bytes, and a text of just that size is still read.
constexpr size_t kMaxTextBytes = 1 << 20;
constexpr std::string_view kMachine = "machine.";
constexpr size_t kMinSecretBytes = 16;

// What would take more than one connection between two processes with the same disks.
constexpr const char* kUnsupportedFlags[] = {"sharedConfig", "syncConfig"};

// Takes dotted IPv4 only: a host name is refused like any other text. An IPv6 address is
// recognized just for the log, and gets the same message.
std::optional<in_addr> GetAddress(Dictionary* dict, const char* key, MsgList* messages) {
    const std::string text = Dictionary_GetString(dict, "", "%s", key).value_or("");
    in_addr address;
    if (inet_pton(AF_INET, text.c_str(), &address) == 1) {
        return address;
    }
    in6_addr address6;
    if (inet_pton(AF_INET6, text.c_str(), &address6) == 1) {
        Log("MIGRATE: Unsupported migration on ipv6 address\n");
    }
    MsgList_Append(messages,
                   "@&!*@*@(msg.migrate.spec.address)The migration's %s \"%s\" is not an IPv4 "
                   "address.\n",
                   key, text.c_str());
    return std::nullopt;
}

// Only "skelp", the live migration to another process, has its means here.
bool CheckKind(Dictionary* dict, bool isSource, MsgList* messages) {
    // A text without "migrateType" counts as this kind, so clients need not name it.
    const char* const skelp = MigrateTypeToString[static_cast<int>(MigrateType::Skelp)];
    const std::string type = Dictionary_GetString(dict, skelp, "migrateType").value_or("");
    // This only adds a line to the log. The refusal comes from the comparison below, which this
    // type fails too.
    if (strcasecmp(type.c_str(), MigrateTypeToString[static_cast<int>(MigrateType::FtCpt)]) == 0) {
        Log(isSource ? "Attempt to start FT but not the primary\n"
                     : "Attempt to start FT but not a secondary\n");
    }
    const char* const* flag = std::find_if(
        std::begin(kUnsupportedFlags), std::end(kUnsupportedFlags),
        [dict](const char* key) { return Dictionary_GetBool(dict, false, "%s", key); });
    // A flag takes precedence in the message: "disksonly" together with "sharedConfig" is refused
    // by the name "sharedConfig", because the type alone would hide the flag.
    if (strcasecmp(type.c_str(), skelp) != 0 || flag != std::end(kUnsupportedFlags)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.migrate.spec.kind)This host does not support migrations with "
                       "\"%s\".\n",
                       flag != std::end(kUnsupportedFlags) ? *flag : type.c_str());
        return false;
    }
    return true;
}

}  // namespace

std::optional<MigrateSpec> MigrateSpec_Parse(std::span<const uint8_t> text, bool isSource,
                                             MsgList* messages) {
    const DictionaryPtr dict = Dictionary_Create();
    const std::string_view characters(reinterpret_cast<const char*>(text.data()), text.size());
    // The size is tested first, so that a text that is too long is never parsed.
    if (text.size() > kMaxTextBytes ||
        !Dictionary_LoadFromBufferMsgs(dict.get(), characters, DictionaryKeep::Nothing, messages)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.migrate.spec.invalid)The migration's description can't be "
                       "read.\n");
        return std::nullopt;
    }
    if (!CheckKind(dict.get(), isSource, messages)) {
        return std::nullopt;
    }
    // Both addresses are read before either is judged, so a client with two bad ones gets two
    // messages at once.
    const std::optional<in_addr> source = GetAddress(dict.get(), "sourceAddress", messages);
    const std::optional<in_addr> destination =
        GetAddress(dict.get(), "destinationAddress", messages);
    if (!source || !destination) {
        return std::nullopt;
    }
    // A negative switchover time becomes 0, which means "as configured"; cast as it is, -5 would
    // be 4294967291 seconds. Any priority but exactly "low" counts as high.
    MigrateSpec spec = {
        .migrationId = static_cast<uint64_t>(Dictionary_GetInt64(dict.get(), 0, "migrationId")),
        .source = *source,
        .destination = *destination,
        .secret = Dictionary_GetString(dict.get(), "", "secret").value_or(""),
        .maxSwitchoverSeconds = static_cast<uint32_t>(
            std::max(Dictionary_GetInt32(dict.get(), 0, "maxSwitchoverSeconds"), 0)),
        .highPriority = Dictionary_GetString(dict.get(), "high", "priority") != "low",
        .invalidateSourceConfig = Dictionary_GetBool(dict.get(), false, "invalidateSourceConfig"),
        .destinationName = Dictionary_GetString(dict.get(), "", "destinationName").value_or(""),
    };
    // The settings lose their prefix: "machine.memsize" is kept as "memsize", with its value
    // unchanged.
    Dictionary_Iterate(
        dict.get(),
        [&spec](const std::string& key, const std::string& text, int) {
            if (key.starts_with(kMachine)) {
                spec.machine.push_back({key.substr(kMachine.size()), text});
            }
            return true;
        },
        false);
    if (spec.migrationId == 0) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.migrate.spec.id)The migration has no \"migrationId\".\n");
        return std::nullopt;
    }
    // The length is counted in bytes, and the message doesn't show the secret.
    if (spec.secret.size() < kMinSecretBytes) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.migrate.spec.secret)The migration has no \"secret\" of at least "
            "%d characters, by which its two sides know each other.\n",
            static_cast<int>(kMinSecretBytes));
        return std::nullopt;
    }
    if (spec.destinationName.empty()) {
        spec.destinationName = MigrateSpec_AddressText(spec.destination);
    }
    return spec;
}

std::string MigrateSpec_AddressText(in_addr address) {
    char text[INET_ADDRSTRLEN];
    // The result is a string of its own, so it outlives the local array, which has room for the
    // longest address, 15 characters and the final null.
    return inet_ntop(AF_INET, &address, text, sizeof text) != nullptr ? text : "<unknown>";
}
