// What the guest tells about itself ("SetGuestInfo"): its names, networks and disks, how long it
// has run, and statistics. Clients find it in the modules GuestInfo, GuestPeriodic and GuestStats,
// and in the tree database below "guest/guestInfo".
//
// The command's first byte separates its arguments: the kind of information, and its data, which is
// text or one of the layouts below. Numbers are little-endian.
//
//     NIC table     4 bytes count; for each of 16: 4 bytes count of addresses, 19 bytes MAC
//                   address, 8 addresses of 16 bytes, 1 byte unused. Texts end with a NUL.
//     disks         1 byte count; for each: 8 bytes free, 8 bytes in all, 100 bytes name
//     statistics    112 bytes, which begin with the version, 5; then records
//                   (lib/misc/guestStats.h)
#include "management/tools/guestInfo.h"

#include <strings.h>

#include <algorithm>
#include <ctime>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/guestStats.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "management/tools/backup/throttledJob.h"
#include "management/tools/install/toolsUpgrade.h"
#include "management/tools/rpc/xdrBuf.h"
#include "management/tools/toolsInt.h"
#include "qev/main/device/device.h"
#include "qev/vmdb/qevVmdb.h"
#include "qev/zorad/zoradStub.h"
#include "zorad/modules/GuestInfo.h"
#include "zorad/modules/GuestPeriodic.h"
#include "zorad/modules/GuestStats.h"

namespace {

// ---- State -------------------------------------------------------------------------------------

constexpr char kConfigPath[] = "guest/guestInfo/config/";
// What changes all the time, such as uptime and free space, is kept apart from the configuration.
constexpr char kStatsPath[] = "guest/guestInfo/stats/";
// The value of this node names the form in use, "array" or "xdr", and the networks are in the
// child of that name.
constexpr char kNicPath[] = "guest/guestInfo/config/nicInfo";

// Guarded by the default device lock, which is that of the devices.
struct GuestInfoState {
    Device* info = nullptr;  // null: nothing is published
    Device* stats = nullptr;
    Device* periodic = nullptr;
    // The values are indexes into guestStats. That list only grows while the device lives, so an
    // index stays right; removing a statistic would mean renumbering the map.
    std::map<int64_t, size_t> statPlaces;  // by id, among the published statistics
    // Starts at 0, so the first news normally goes out without waiting for the interval.
    int64_t lastNotification = 0;          // seconds
    bool hasNews = false;                  // which no client has been told yet
};
GuestInfoState guestInfo;

std::span<const uint8_t> Bytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// The text in a field of fixed size.
std::string_view FieldText(std::string_view field) {
    // The last byte is never part of the text, even if the guest left out the NUL: an address
    // field of 16 bytes yields at most 15 characters.
    return field.substr(0, std::min(field.find('\0'), field.size() - 1));
}

// Writes nodes until one fails.
class Writer {
  public:
    // Doesn't own the context, so a Writer mustn't outlive the publishing callback that it was
    // made in.
    explicit Writer(VmdbCtx* context) : context_(context) {}

    template <typename Function, typename... Arguments>
    Writer& Do(Function function, Arguments... arguments) {
        // Once an error is negative the later calls are skipped, so a chain can be written without
        // checks and Result gives the first failure. Values from 0 up don't stop the chain.
        if (error_ >= 0) {
            error_ = function(context_, arguments...);
        }
        return *this;
    }
    Writer& Text(const std::string& path, std::string_view text) {
        return Do(Vmdb_Set, std::string_view(path), VmdbValue(text));
    }
    VmdbError Result() const { return error_; }

  private:
    VmdbCtx* const context_;
    VmdbError error_ = VMDB_SUCCESS;
};

// ---- Texts -------------------------------------------------------------------------------------

bool IsText(std::string_view data, std::string* reply) {
    if (Unicode_IsValidUTF8String(data)) {
        return true;
    }
    GUEST_LOG("GuestInfo: Supplied data is not a valid UTF-8 string, discarded\n");
    return ToolsRefuse(reply, "Not a valid UTF-8 string");
}

bool PublishText(const std::string& path, std::string_view data, std::string* reply) {
    return QEVVmdb_Publish(
               "GuestInfo",
               [&](VmdbCtx* context) { return Writer(context).Text(path, data).Result(); }) ||
           ToolsRefuse(reply, "Unexpected vmdb error");
}

// The field is a template argument, so each instance is a plain function that fits into kKinds.
// Name is the last part of the path in the tree database.
template <std::optional<std::string> GuestInfoFields::*field>
bool TakeText(const char* name, std::string_view data, std::string* reply) {
    if (!IsText(data, reply)) {
        return false;
    }
    GuestInfo_GetFields(guestInfo.info)->*field = std::string(data);
    GuestInfo_Put(guestInfo.info);
    return PublishText(std::string(kConfigPath) + name, data, reply);
}

bool TakeUptime(const char* name, std::string_view data, std::string* reply) {
    if (!IsText(data, reply)) {
        return false;
    }
    int64_t seconds;
    // A malformed number leaves the module's uptime as it was. The main thread and the tree
    // database get the text itself in either case.
    if (StrUtil_ParseInt64(&seconds, std::string(data))) {
        GuestPeriodic_GetFields(guestInfo.periodic)->uptime = seconds;
        GuestPeriodic_Put(guestInfo.periodic);
    } else {
        GUEST_LOG("GuestInfo: Ignored malformed uptime from guest\n");
    }
    // The lambda owns a copy, because data is only a view of the request and the main thread may
    // run this after the request is gone.
    Tools_RunOnMainThread([text = std::string(data)] { Tools_GuestUptimeChanged(text); });
    return PublishText(std::string(kStatsPath) + name, data, reply);
}

// ---- Networks ----------------------------------------------------------------------------------

struct NicAddress {
    std::string address;
    // Empty for addresses from the fixed table, which carries neither family nor mask; PublishNics
    // then writes the address alone.
    std::optional<int32_t> family;
    std::string subnetMask;
};
struct Nic {
    std::string macAddress;
    std::vector<NicAddress> addresses;
};

bool PublishNics(const std::vector<Nic>& nics) {
    return QEVVmdb_Publish("GuestInfo", [&](VmdbCtx* context) {
        Writer writer(context);
        const std::string array = std::string(kNicPath) + "/array";
        // Removes the old array before writing, so that networks or addresses which have gone
        // don't linger behind a shorter list.
        writer.Do(Vmdb_SetIfModified, std::string_view(kNicPath), VmdbValue("array"), nullptr)
            .Do(Vmdb_Unset, std::string_view(array));
        for (size_t i = 0; i < nics.size(); ++i) {
            const std::string nic = array + "/#" + std::to_string(i);
            writer.Text(nic + "/macAddress", nics[i].macAddress);
            for (size_t j = 0; j < nics[i].addresses.size(); ++j) {
                const NicAddress& address = nics[i].addresses[j];
                // The second address of the first network ends up at
                // "guest/guestInfo/config/nicInfo/array/#0/ipList/#1/ipAddress".
                const std::string path = nic + "/ipList/#" + std::to_string(j);
                writer.Text(path + "/ipAddress", address.address);
                if (address.family) {
                    const std::string family = path + "/ipAddressFamily";
                    writer.Do(Vmdb_SetInt, std::string_view(family), *address.family)
                        .Text(path + "/ipSubnetMask", address.subnetMask);
                }
            }
        }
        return writer.Result();
    });
}

bool TakeNicTable(const char*, std::string_view data, std::string* reply) {
    constexpr size_t kMaxNics = 16;
    constexpr size_t kMaxAddresses = 8;
    constexpr size_t kMacSize = 19;
    constexpr size_t kAddressSize = 16;
    // 4 bytes count, 19 bytes MAC address, 8 * 16 bytes of addresses and 1 unused byte make 152.
    constexpr size_t kNicSize = 152;
    constexpr char kInvalid[] = "Invalid second argument";
    // All 16 places must be present however many are used: 4 + 16 * 152 = 2436 bytes. This one
    // check covers every substr and load below.
    if (data.size() < sizeof(uint32_t) + kMaxNics * kNicSize) {
        return ToolsRefuse(reply, kInvalid);
    }
    const auto count = LoadLittleEndian<uint32_t>(Bytes(data).data());
    // Comes before the vector is sized and the records are read, as the count is the guest's.
    if (count > kMaxNics) {
        return ToolsRefuse(reply, kInvalid);
    }
    std::vector<Nic> nics(count);
    for (size_t i = 0; i < count; ++i) {
        // Record 1 starts at 4 + 152 = 156.
        const std::string_view record = data.substr(sizeof count + i * kNicSize, kNicSize);
        const auto addresses = LoadLittleEndian<uint32_t>(Bytes(record).data());
        if (addresses > kMaxAddresses) {
            return ToolsRefuse(reply, kInvalid);
        }
        nics[i].macAddress = FieldText(record.substr(sizeof addresses, kMacSize));
        for (size_t j = 0; j < addresses; ++j) {
            // Within a record, address 0 starts at 23 and address 1 at 39.
            const size_t start = sizeof addresses + kMacSize + j * kAddressSize;
            nics[i].addresses.push_back(
                {.address = std::string(FieldText(record.substr(start, kAddressSize)))});
        }
    }
    // Reached only when every record was valid, so a bad count in the last one leaves the
    // published networks untouched.
    return PublishNics(nics) || ToolsRefuse(reply, "Unable to commit packed struct to VMDB.");
}

bool TakeNicList(std::string_view data, std::string* reply) {
    XdrMessage<GuestNicProto> message;
    if (!message.Read(data, xdr_GuestNicProto)) {
        return ToolsRefuse(reply, "Invalid backdoor request");
    }
    const GuestNicList* const list = message->GuestNicProto_u.v2;
    if (list == nullptr) {
        return ToolsRefuse(reply, "Unable to map XDR to VMDB.");
    }
    // The reference matters: an array passed by value would turn into a pointer, and sizeof would
    // give the size of that.
    const auto text = [](const auto& field) {
        return std::string(FieldText({field, sizeof field}));
    };
    std::vector<Nic> nics;
    // The lists belong to the decoded message, which ends with this function, so the texts are
    // copied into nics.
    for (const GuestNic& nic : std::span(list->nics.nics_val, list->nics.nics_len)) {
        nics.push_back({.macAddress = text(nic.macAddress)});
        for (const VmIpAddress& address :
             std::span(nic.addresses.addresses_val, nic.addresses.addresses_len)) {
            nics.back().addresses.push_back({.address = text(address.address),
                                             .family = static_cast<int32_t>(address.family),
                                             .subnetMask = text(address.subnetMask)});
        }
    }
    return PublishNics(nics) || ToolsRefuse(reply, "Unable to map XDR to VMDB.");
}

// Clients read all versions but the oldest themselves.
bool TakeNicXdr(const char*, std::string_view data, std::string* reply) {
    XdrMessage<int> version;
    if (!version.Read(data, xdr_int)) {
        return ToolsRefuse(reply, "Invalid backdoor request.");
    }
    // Only the leading number has been decoded so far. Version 2 is unpacked into the tree
    // database as an array; the others are kept as raw bytes, in the module too.
    if (*version.operator->() == GUEST_MESSAGE_V2) {
        return TakeNicList(data, reply);
    }
    const std::span<const uint8_t> bytes = Bytes(data);
    std::vector<uint8_t>& known = GuestInfo_GetFields(guestInfo.info)->nicInfo;
    // The module is put only when the bytes differ, while the tree database is written each time.
    if (!std::ranges::equal(known, bytes)) {
        known.assign(bytes.begin(), bytes.end());
        GuestInfo_Put(guestInfo.info);
    }
    return QEVVmdb_Publish("GuestInfo",
                           [&](VmdbCtx* context) {
                               const std::string path = std::string(kNicPath) + "/xdr";
                               return Writer(context)
                                   .Do(Vmdb_SetIfModified, std::string_view(kNicPath),
                                       VmdbValue("xdr"), nullptr)
                                   .Do(Vmdb_SetBinary, std::string_view(path), bytes)
                                   .Result();
                           }) ||
           ToolsRefuse(reply, "Unable to commit raw XDR to VMDB.");
}

// ---- Disks -------------------------------------------------------------------------------------

// Elements of a list that has become shorter or longer are written anew.
void ResizeArray(Writer* writer, const std::string& array, size_t count) {
    int32_t current = 0;
    // The temporary path lives until the end of this statement, which is long enough because Do
    // calls the function at once.
    writer->Do(Vmdb_CountArrayElements, std::string_view(array + "/#"), &current);
    if (current != static_cast<int32_t>(count)) {
        writer->Do(Vmdb_Unset, std::string_view(array));
    }
}

bool TakeDisks(const char* name, std::string_view data, std::string* reply) {
    constexpr size_t kRecordSize = 116;
    constexpr size_t kNameOffset = 16;
    // SetGuestInfo refuses empty data, so there is a first byte. Without the cast a count above
    // 127 could come out negative where char is signed, and turn into a huge size.
    const size_t count = static_cast<uint8_t>(data[0]);
    // Two disks need 1 + 2 * 116 = 233 bytes. No reply is set here; SetGuestInfo then supplies a
    // general one.
    if (data.size() - 1 < count * kRecordSize) {
        return false;
    }
    std::vector<GuestPeriodicFields::GuestDiskInfo> disks;
    for (size_t i = 0; i < count; ++i) {
        // Record 1 starts at 1 + 116 = 117. In each, the free bytes are at 0, the total at 8 and
        // the name at 16, of which at most 99 bytes are text.
        const std::string_view record = data.substr(1 + i * kRecordSize, kRecordSize);
        const std::string_view mount = FieldText(record.substr(kNameOffset));
        if (!Unicode_IsValidUTF8String(mount)) {
            GUEST_LOG("Supplied disk path is not a valid UTF-8 string, discarded\n");
            return ToolsRefuse(reply, "Not a valid UTF-8 string");
        }
        disks.push_back(
            {.mount = std::string(mount),
             .totalBytes = LoadLittleEndian<int64_t>(Bytes(record).data() + sizeof(int64_t)),
             .freeBytes = LoadLittleEndian<int64_t>(Bytes(record).data())});
    }
    // Only now, with all names checked, does the module change; one bad name discards the whole
    // list.
    GuestPeriodic_GetFields(guestInfo.periodic)->diskInfo = disks;
    GuestPeriodic_Put(guestInfo.periodic);
    return QEVVmdb_Publish("GuestInfo", [&](VmdbCtx* context) {
        Writer writer(context);
        const std::string config = std::string(kConfigPath) + name;
        const std::string stats = std::string(kStatsPath) + name;
        ResizeArray(&writer, config, count);
        ResizeArray(&writer, stats, count);
        // Mount point and size go below config and are written only when modified. The free space
        // goes below stats at the same index and is written each time.
        for (size_t i = 0; i < count; ++i) {
            const std::string element = "/#" + std::to_string(i);
            const std::string mount = config + element + "/mountPoint";
            const std::string total = config + element + "/totalBytes";
            const std::string free = stats + element + "/freeBytes";
            writer
                .Do(Vmdb_SetIfModified, std::string_view(mount),
                    VmdbValue(std::string_view(*disks[i].mount)), nullptr)
                .Do(Vmdb_SetLongIfModified, std::string_view(total), disks[i].totalBytes, nullptr)
                .Do(Vmdb_SetLong, std::string_view(free), disks[i].freeBytes);
        }
        return writer.Result();
    });
}

// ---- Statistics --------------------------------------------------------------------------------

using Stat = GuestStatsFields::GuestStat;
constexpr char kToolsNamespace[] = "_tools/v1";
// More than these, or larger ones, are left out.
constexpr size_t kMaxStats = 1'024;
constexpr size_t kMaxStatSize = 4'096;

// Numbers of bits in a record's mask, and so indexes into StatRecord::datums.
enum StatDatum {
    STAT_NAMESPACE = 1,
    STAT_ID = 2,
    STAT_VALUE_TYPE = 3,
    STAT_UNIT = 5,
    STAT_VALUE = 7
};

// The datums of one record, by bit. The bytes have been checked.
struct StatRecord {
    std::optional<std::span<const uint8_t>> datums[32];
};
// Cuts one record off the front of rest: a 32-bit mask, then for each set bit, lowest first, a
// 16-bit size and that many bytes. A mask of 0x2E has bits 1, 2, 3 and 5: namespace, id, value
// type and unit, but no value.
StatRecord TakeStatRecord(std::span<const uint8_t>* rest) {
    StatRecord record;
    const auto mask = LoadLittleEndian<uint32_t>(rest->data());
    *rest = rest->subspan(sizeof mask);
    // Goes through all 32 bits, including those without a StatDatum name: their bytes must be
    // passed over too, or the next record would be read from the wrong place.
    for (size_t bit = 0; bit < std::size(record.datums); ++bit) {
        if ((mask >> bit & 1) != 0) {
            const auto size = LoadLittleEndian<uint16_t>(rest->data());
            record.datums[bit] = rest->subspan(sizeof size, size);
            *rest = rest->subspan(sizeof size + size);
        }
    }
    return record;
}

// True when the statistic is new or differs from the last one with its id.
bool TakeStat(GuestStatsFields* fields, Stat stat) {
    const auto known = guestInfo.statPlaces.find(stat.statID);
    if (known == guestInfo.statPlaces.end()) {
        // When the list is full, new ids are dropped without counting as a change, but known ones
        // are still updated.
        if (fields->guestStats.size() == kMaxStats) {
            return false;
        }
        // The size before push_back is the index that the new element gets.
        guestInfo.statPlaces[stat.statID] = fields->guestStats.size();
        fields->guestStats.push_back(std::move(stat));
        return true;
    }
    Stat& old = fields->guestStats[known->second];
    // The time stamp isn't compared, so a statistic that stays the same keeps the time of its last
    // change and causes no news.
    if (old.units == stat.units && old.valueType == stat.valueType &&
        old.hasValue == stat.hasValue && old.value == stat.value) {
        return false;
    }
    old = std::move(stat);
    return true;
}

uint32_t TakeStats(GuestStatsFields* fields, std::span<const uint8_t> rest) {
    uint32_t changes = 0;
    // Declared outside the loop because a record without a namespace belongs to the one named last
    // before it.
    std::string nameSpace;
    while (!rest.empty()) {
        const StatRecord record = TakeStatRecord(&rest);
        const auto& datums = record.datums;
        if (datums[STAT_NAMESPACE]) {
            const auto bytes = *datums[STAT_NAMESPACE];
            // Drops the NUL and whatever follows it, so that the comparison below sees the bare
            // name.
            nameSpace.assign(bytes.begin(), std::ranges::find(bytes, 0));
        }
        // The record has already been taken off rest, so skipping it, here or below, loses only
        // that one statistic.
        if (nameSpace != kToolsNamespace || !datums[STAT_ID] || !datums[STAT_VALUE_TYPE] ||
            !datums[STAT_UNIT]) {
            continue;
        }
        // A statistic may come without a value; hasValue keeps that apart from a value of zero
        // bytes.
        const std::span<const uint8_t> value =
            datums[STAT_VALUE].value_or(std::span<const uint8_t>());
        const auto id = GuestStats_GetId(*datums[STAT_ID], 0);
        const auto type = GuestStats_GetValueType(*datums[STAT_VALUE_TYPE], 0);
        const auto unit = GuestStats_GetUnit(*datums[STAT_UNIT], 0);
        if (!id || !type || !unit || value.size() > kMaxStatSize) {
            continue;
        }
        changes += TakeStat(fields, {.timeStamp = fields->lastEvalTime,
                                     .statNameSpace = nameSpace,
                                     .statID = static_cast<int64_t>(*id),
                                     .units = static_cast<int32_t>(*unit),
                                     .valueType = static_cast<int32_t>(*type),
                                     .hasValue = datums[STAT_VALUE].has_value(),
                                     .value = {value.begin(), value.end()}});
    }
    return changes;
}

// Clients can ask not to be told more often than they care.
bool IsNotificationDue(const GuestStatsFields& fields) {
    // With the last notification at 1000 and a time of 20, the next is due at 1020. A time of 0
    // lets all news through at once, and a negative one holds it back for good.
    return guestInfo.hasNews && fields.notificationTime >= 0 &&
           fields.lastEvalTime >= guestInfo.lastNotification + fields.notificationTime;
}

void PublishStats() {
    // Called by the throttled job and not by the command, so it takes the lock itself and has to
    // expect that PowerOff has cleared the devices.
    const RecLockScope lock(Device_GetDefaultLock());
    if (guestInfo.stats == nullptr) {
        return;
    }
    const GuestStatsFields& fields = *GuestStats_GetFields(guestInfo.stats);
    if (IsNotificationDue(fields)) {
        // Uses the time of the report and not the clock, so that intervals are measured on the
        // same scale as lastEvalTime.
        guestInfo.lastNotification = fields.lastEvalTime;
        guestInfo.hasNews = false;
        GuestStats_Put(guestInfo.stats);
    } else {
        // Leaves hasNews set, so a change that came too early is told with a later report, even if
        // that one brings nothing new.
        ZoradStub_PutQuietly(guestInfo.stats);
    }
}
// A guest may report without a pause.
ThrottledJob publishStats(PublishStats, 1'000'000);

bool TakeMemInfo(const char*, std::string_view data, std::string* reply) {
    constexpr size_t kHeaderSize = 112;
    constexpr uint32_t kVersion = 5;
    constexpr int kDumpLevel = 140;
    if (data.size() < kHeaderSize) {
        return ToolsRefuse(reply, "GuestMemInfo: Invalid second argument");
    }
    // A layout of another version is accepted and ignored, so the guest sees no error.
    if (LoadLittleEndian<uint32_t>(Bytes(data).data()) != kVersion) {
        return true;
    }
    GuestStatsFields* const fields = GuestStats_GetFields(guestInfo.stats);
    // Set before TakeStats, which stamps new and changed statistics with it.
    fields->lastEvalTime = time(nullptr);
    const std::span<const uint8_t> records = Bytes(data.substr(kHeaderSize));
    // TakeStatRecord checks no sizes itself, so records must not reach it without passing this.
    if (!GuestStats_Validate(records)) {
        Log_HexDumpLevel(kDumpLevel, "Problematic guest stat data", records.data(), records.size());
        return true;
    }
    // Adds to what is there: a report without changes mustn't wipe out news that is still waiting.
    guestInfo.hasNews |= TakeStats(fields, records) != 0;
    // Requested even without changes, because the time has moved on and earlier news may be due by
    // now.
    publishStats.Request();
    return true;
}

bool SetNotificationTime(Device* device, int32_t seconds) {
    // -1 is the one negative value let through; IsNotificationDue then never reports anything as
    // due.
    if (seconds < -1) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.qev.guestStats.invalidNotificationTime)The notification time is invalid.");
        return false;
    }
    GuestStats_GetFields(device)->notificationTime = seconds;
    GuestStats_Put(device);
    return true;
}

// ---- The command -------------------------------------------------------------------------------

struct Kind {
    const char* name;
    bool (*take)(const char* name, std::string_view data, std::string* reply);
};
// The guest sends the place in this table, counted from 1, so the order is part of the protocol
// and new kinds belong at the end. Networks have three numbers: 2 for the fixed table, 9 and 10
// for XDR.
constexpr Kind kKinds[] = {
    {"dnsName", TakeText<&GuestInfoFields::dnsName>},
    {"nicInfo", TakeNicTable},
    {"diskInfo", TakeDisks},
    {"buildNumber", TakeText<&GuestInfoFields::buildNumber>},
    {"osNameFull", TakeText<&GuestInfoFields::osNameFull>},
    {"osName", TakeText<&GuestInfoFields::osName>},
    {"uptime", TakeUptime},
    {"memInfo", TakeMemInfo},
    {"nicInfo", TakeNicXdr},
    {"nicInfo", TakeNicXdr},
};

bool SetGuestInfo(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                  std::string* reply) {
    constexpr size_t kMinSize = 4;
    // The shortest request is a separator, one digit, a second separator and one byte of data.
    if (arguments.size() < kMinSize) {
        return ToolsRefuse(reply, "Request too small to be valid");
    }
    // For " 1 host" the separator is the space, end is 2, the kind is "1" and the data is "host".
    const size_t end = arguments.find(arguments[0], 1);
    if (end == std::string_view::npos) {
        return ToolsRefuse(reply, "At least two arguments expected");
    }
    const std::string kind(arguments.substr(1, end - 1));
    if (!Unicode_IsValidUTF8String(kind)) {
        GUEST_LOG("GuestInfo: Supplied infoType is not a valid UTF-8 string\n");
        return ToolsRefuse(reply, "Not a valid UTF-8 string");
    }
    uint32_t number;
    // Zero must be refused, since number - 1 would wrap round and index far outside the table.
    if (!StrUtil_ParseUint32(&number, kind) || number == 0 || number > std::size(kKinds)) {
        return ToolsRefuse(reply, "Invalid guest information type.");
    }
    // Runs to the end of the request. Later separators belong to the data, which binary layouts
    // depend on.
    const std::string_view data = arguments.substr(end + 1);
    if (data.empty()) {
        return ToolsRefuse(reply, "Invalid second argument.");
    }
    const Kind& record = kKinds[number - 1];
    // A handler that has explained its failure keeps its reply; one that just returned false, as
    // TakeDisks can, gets this general text.
    return record.take(record.name, data, reply) ||
           (reply->empty() ? ToolsRefuse(reply, "Error updating Vmdb") : false);
}

// ---- The sub-module ----------------------------------------------------------------------------

// The devices go before the module that they belong to. The first to go ends all publishing.
void PowerOff(Device* device) {
    GuestRpc_UnregisterCommand(GUESTRPC_SET_GUEST_INFO);
    {
        const RecLockScope lock(device->lock);
        // Clears all three devices at once, along with the statistics' places, although each
        // device has its own PowerOff. The later calls find the state empty already.
        guestInfo = {};
    }
    // Outside the lock, because the job's function takes the same lock.
    publishStats.Finish();
    Device_DefaultPowerOff(device);
}
constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};

Device* Register(const char* name, const ZoradClass* zoradClass) {
    auto* const device = new Device(name, &kDeviceOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = zoradClass;
    Device_Register(device);
    return device;
}

bool Init() {
    Device* const info = Register("GuestInfo", GuestInfo_GetZoradClass());
    Device* const stats = Register("GuestStats", GuestStats_GetZoradClass());
    Device* const periodic = Register("GuestPeriodic", GuestPeriodic_GetZoradClass());
    {
        const RecLockScope lock(Device_GetDefaultLock());
        // The handlers use these pointers without checking them, so they are set before the
        // command is registered at the end.
        guestInfo = {.info = info, .stats = stats, .periodic = periodic};
    }
    // -1 by -1 stands until a size is reported. The call also puts the GuestInfo module, as the
    // two lines after it do for the others.
    GuestInfo_SetVirtualScreen(-1, -1);
    GuestStats_Put(stats);
    GuestPeriodic_Put(periodic);
    GuestRpc_RegisterCommand(GUESTRPC_SET_GUEST_INFO, "setInfoDisable", "SetGuestInfo",
                             SetGuestInfo, nullptr);
    return true;
}

}  // namespace

TOOLS_MODULE(guestInfo, .init = Init, .exit = nullptr, .reset = nullptr);

const ZoradVTable_GuestInfo _zoradvtable_GuestInfo = {};
const ZoradVTable_GuestPeriodic _zoradvtable_GuestPeriodic = {};
const ZoradVTable_GuestStats _zoradvtable_GuestStats = {
    .SetNotificationTime = {.sync = SetNotificationTime},
};

void GuestInfo_SetIpAddress(const std::string& address) {
    const RecLockScope lock(Device_GetDefaultLock());
    // Can be called from outside while no devices exist, before Init or after PowerOff; the
    // address is then dropped.
    if (guestInfo.info == nullptr) {
        return;
    }
    std::optional<std::string>& known = GuestInfo_GetFields(guestInfo.info)->ip;
    // The letters of an IPv6 address may come in either case, so "FE80::1" after "fe80::1" is no
    // change. The new spelling is stored all the same.
    const bool changed = !known || strcasecmp(known->c_str(), address.c_str()) != 0;
    known = address;
    GuestInfo_PutIf(guestInfo.info, changed);
}

void GuestInfo_SetVirtualScreen(int32_t width, int32_t height) {
    const RecLockScope lock(Device_GetDefaultLock());
    if (guestInfo.info != nullptr) {
        GuestInfo_GetFields(guestInfo.info)->virtualScreen = {width, height};
        GuestInfo_Put(guestInfo.info);
    }
}
