// Guest variables: settings named "guestinfo.NAME", through which the guest and its host tell each
// other things.
//
// A variable is in the machine's file, or else lasts as long as this run and its checkpoints. Some
// names are also nodes of the tree database, "guest/guestInfo/config/NAME", which clients can
// write. What the guest stores is limited, and so is by default what its host does.
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "lib/dict/dictll.h"
#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicode.h"
#include "management/tools/backup/throttledJob.h"
#include "management/tools/guestInfo.h"
#include "qev/calls/guestRpc.h"
#include "qev/calls/tools.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"

namespace {

constexpr char kPrefix[] = "guestinfo.";
// The subtracted byte is the terminating zero that sizeof counts, which leaves 10 characters for
// "guestinfo.".
constexpr size_t kPrefixLength = sizeof kPrefix - 1;
constexpr size_t kMaxKeyLength = 1'023;  // queries of the configuration cut longer ones
constexpr char kVmdbPath[] = "guest/guestInfo/config/";

// ---- Space -----------------------------------------------------------------------------------

struct NoCaseLess {
    // Names that differ only in case compare as equal, so "guestinfo.IP" and "guestinfo.ip" share
    // one charge.
    bool operator()(const std::string& a, const std::string& b) const {
        return strcasecmp(a.c_str(), b.c_str()) < 0;
    }
};

// The total is the sum of the charges. Charge keeps the two in step, and only CountConfigured
// replaces them as a whole. A variable without an entry is free: it may exist in the
// configuration, but uses up nothing.
struct Space {
    std::map<std::string, size_t, NoCaseLess> charges;  // of the variables that count
    size_t total = 0;
    size_t limit = 0;  // 0: none
    // When false, what the host sets is free as a rule, while what the guest sets counts all the
    // same.
    bool countsHost = true;
    bool changed = true;  // since the last save
};
Space space;  // guarded by its lock

// Created on first use. Its rank is that of a leaf, so the calls to the configuration and the tree
// database are made before it is taken or after it is released. Keep it that way when adding
// steps.
MXUserExclLock* SpaceLock() {
    static MXUserExclLock* lock = nullptr;
    return MXUser_GetOrCreateExclLock(&lock, "guestVarsLock", kLeafRank);
}

// For "guestinfo.ip" with the value "abc" this is 3 + 2 * 12 + 83 = 110. The result is never 0,
// which leaves 0 to mean "not counted".
size_t ChargeOf(const std::string& key, const std::string& value) {
    constexpr size_t kOverhead = 83;
    return value.size() + 2 * key.size() + kOverhead;
}

// Needs the lock. The result is 0 both for an unknown variable and for a free one.
size_t OldCharge(const std::string& key) {
    const auto found = space.charges.find(key);
    return found == space.charges.end() ? 0 : found->second;
}

// With the lock. A charge of 0 takes the variable out.
void Charge(const std::string& key, size_t charge) {
    // The difference may wrap around when a value shrinks, but unsigned addition wraps it back:
    // from 150 to 110 the total falls by 40. The old charge has to be read before the map changes
    // below.
    space.total += charge - OldCharge(key);
    if (charge == 0) {
        space.charges.erase(key);
    } else {
        space.charges[key] = charge;
    }
}

// Only asks, with the lock held, and charges nothing. With a limit of 1000, a total of 950 and an
// old charge of 100, a new charge of 140 fits (990) and one of 160 doesn't (1010). A charge that
// stays equal or shrinks passes even when the total is already above the limit, so an overfull
// space can still be reduced.
bool Exceeds(const std::string& key, size_t charge) {
    const size_t old = OldCharge(key);
    return space.limit != 0 && charge > old && space.total - old + charge > space.limit;
}

// Says it once in the life of the process.
void LogOverLimit(const char* format, const std::string& key) __attribute__((format(printf, 1, 0)));
void LogOverLimit(const char* format, const std::string& key) {
    // Shared by both messages: one about the configuration at power on silences a later one about
    // an update. Both callers hold the space lock, which guards this flag too.
    static bool logged = false;
    if (!std::exchange(logged, true)) {
        Log(format, key.c_str());
    }
}

// ---- The tree database -----------------------------------------------------------------------

// VMDB_FALSE when there is no node for the variable.
VmdbError Publish(const std::string& name, const std::string& value) {
    // Each call has a context of its own and leaves alone the one in "changes", which belongs to
    // the callback.
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr) {
        return VMDB_ERROR;
    }
    const std::string path = kVmdbPath + name;
    const VmdbError exists = Vmdb_IsSchemaPath(context.get(), path);
    return exists == VMDB_SUCCESS
               ? Vmdb_SetIfModified(context.get(), path, std::string_view(value), nullptr)
               : VMDB_FALSE;
}

// Its callback hears of clients' changes. Never destroyed: the process may end while a machine
// runs.
std::unique_ptr<VmdbCtx>& changes = *new std::unique_ptr<VmdbCtx>;

// Tells a variable that isn't set (no value) from one set to an empty string. The key goes in as
// an argument of "%s" because these functions take a format, and a percent sign in a key would
// otherwise be read as part of it.
std::optional<std::string> Current(const std::string& key) {
    return ConfigDB_NotSet("%s", key.c_str()) ? std::nullopt
                                              : ConfigDB_GetAsString("%s", key.c_str());
}

// Only the main thread may write the file.
ThrottledJob writeConfig([] { ConfigDB_WriteConfig(); });
void Store(const std::string& key, const std::string& value) {
    ConfigDB_SetAny(value, key);
    // On Linux the two numbers are equal only in the thread the process started with. Other
    // threads change the value at once but leave writing the file to the job.
    if (gettid() == getpid()) {
        ConfigDB_WriteConfig();
    } else {
        writeConfig.Request();
    }
}

// Carries what clients write in the tree over to the configuration. Only variables that already
// have a value there are taken, so a client can't create one this way.
void HaveChanges(void*, std::span<const VmdbUpdate> updates) {
    for (const VmdbUpdate& update : updates) {
        const size_t start = update.path.find(kVmdbPath);
        std::string value;
        if (start == std::string::npos ||
            Vmdb_Get(changes.get(), update.path, &value) != VMDB_SUCCESS) {
            continue;
        }
        // From a path ending in "guest/guestInfo/config/ip/" this leaves "ip/", the next line
        // makes it "ip", and the key becomes "guestinfo.ip".
        std::string name = update.path.substr(start + sizeof kVmdbPath - 1);
        // For a name that is empty or all slashes, the search returns npos, and adding 1 wraps to
        // 0, so the name becomes empty.
        name.resize(name.find_last_not_of('/') + 1);
        const std::string key = kPrefix + name;
        const std::optional<std::string> current = Current(key);
        if (!current || *current == value) {
            continue;  // an unknown one, or a change of our own
        }
        Store(key, value);
        const ExclLockScope lock(SpaceLock());
        const size_t charge = ChargeOf(key, value);
        // The value is stored by now, so the limit refuses nothing here. The excess is logged and
        // charged in full, and the total may stay above the limit, after which Exceeds turns down
        // further growth in Change.
        if (Exceeds(key, charge)) {
            LogOverLimit("GuestVars: guestInfo grows over limit due to %s update.\n", key);
        }
        Charge(key, charge);
        space.changed = true;
    }
}

// ---- Requests of the guest's tools -----------------------------------------------------------

bool Reply(GuestVarsStatus status, std::string* reply) {
    *reply = GuestVars_StatusText(status);
    return status == GUESTVARS_OK;
}

bool InfoGet(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply) {
    if (arguments.empty()) {
        *reply = "One and exactly one argument expected";
        return false;
    }
    std::string value;
    // The whole argument string is the key, blanks included.
    const GuestVarsStatus status = GuestVars_Get(std::string(arguments), &value);
    if (status != GUESTVARS_OK) {
        return Reply(status, reply);
    }
    *reply = std::move(value);
    return true;
}

bool InfoSet(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply) {
    // Only the first blank separates: "guestinfo.a b c" sets guestinfo.a to "b c". An empty value
    // is turned down, so the guest can't empty a variable through this command.
    const size_t blank = arguments.find(' ');
    if (blank == std::string_view::npos || blank + 1 == arguments.size()) {
        *reply = "Two and exactly two arguments expected";
        return false;
    }
    return Reply(GuestVars_Set(std::string(arguments.substr(0, blank)),
                               std::string(arguments.substr(blank + 1)), GUESTVARS_FROM_GUEST),
                 reply);
}

// ---- Checkpoints -----------------------------------------------------------------------------

constexpr char kStrings[] =
    "guestvars.strings";  // by variable: name, value, and whether it is free
constexpr char kCount[] = "guestvars.numvars";

// Collects the variables of the non-persistent layer first, then takes the lock just to look up
// which are free, and writes them out without it.
int32_t Save(CheckpointState* state) {
    // The count is stored in 16 bits. Without the cut, 65,536 variables would be recorded as 0.
    constexpr size_t kMax = 65'535;
    std::vector<std::pair<std::string, std::string>> variables;
    ConfigDB_IterateDictionary(
        [&](const std::string& name, const std::string& value, int) {
            if (StrUtil_StartsWithNoCase(name, kPrefix)) {
                variables.emplace_back(name, value);
            }
            return true;
        },
        ConfigLayer::NonPersistent);
    if (variables.size() > kMax) {
        Warning("GuestVars: Too many 'guestinfo.' variables to checkpoint.  Results truncated.\n");
        variables.resize(kMax);
    }
    std::vector<uint32_t> areFree;  // of charge
    {
        const ExclLockScope lock(SpaceLock());
        for (const auto& [name, value] : variables) {
            areFree.push_back(OldCharge(name) == 0);
        }
        // Change and HaveChanges set it again when a value is replaced, which makes the next save
        // necessary.
        space.changed = false;
    }
    int32_t index = 0;
    for (const auto& [name, value] : variables) {
        // The checkpoint calls serve both directions and take pointers to what they would fill in
        // a restore, hence the copies.
        std::optional<std::string> key = name;
        std::optional<std::string> text = value;
        uint32_t isFree = areFree[index];
        if (!Checkpoint_String(state, {kStrings, index, 0}, &key) ||
            !Checkpoint_String(state, {kStrings, index, 1}, &text) ||
            !Checkpoint_Uint32(state, {kStrings, index, 2}, &isFree)) {
            return CHECKPOINT_FAILED;
        }
        ++index;
    }
    auto count = static_cast<uint16_t>(variables.size());
    return Checkpoint_Uint16(state, kCount, &count) ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
}

int32_t Restore(CheckpointState* state) {
    // Starts at 0, so that without a stored count the loop has nothing to do and the restore
    // succeeds.
    uint16_t count = 0;
    Checkpoint_Uint16(state, kCount, &count);
    for (int32_t index = 0; index < count; ++index) {
        std::optional<std::string> key;
        std::optional<std::string> value;
        // Starts at 0, and the result of reading it isn't checked: a variable with no such mark is
        // treated as the guest's and is charged.
        uint32_t isFree = 0;
        if (!Checkpoint_String(state, {kStrings, index, 0}, &key) ||
            !Checkpoint_String(state, {kStrings, index, 1}, &value)) {
            return CHECKPOINT_FAILED;
        }
        Checkpoint_Uint32(state, {kStrings, index, 2}, &isFree);
        // A variable that was charged comes back as the guest's, so it counts whatever the host's
        // setting is. One that was free comes back as the host's, and is charged only if the host
        // counts now.
        const GuestVarsStatus status = GuestVars_Set(
            *key, *value,
            GUESTVARS_FROM_CHECKPOINT | (isFree == 0 ? int{GUESTVARS_FROM_GUEST} : 0));
        // The first is stored all the same: the limit was higher. The tree database has its own
        // idea of some values, without which the machine can go on.
        if (status != GUESTVARS_OK && status != GUESTVARS_NO_SPACE &&
            status != GUESTVARS_VMDB_ERROR) {
            Warning("Failed to restore guest variable (error %d, key=%.20s)\n", status,
                    key->c_str());
            return CHECKPOINT_FAILED;
        }
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = [](CheckpointState* state,
                     void*) { return Checkpoint_IsSaving() ? Save(state) : Restore(state); },
    .saveNeeded =
        [](void*) {
            const ExclLockScope lock(SpaceLock());
            return space.changed;
        },
};

// ---- Power -----------------------------------------------------------------------------------

void GuestVars_PowerOff(Device* device) {
    // The order matters: first no new requests can arrive, then no more callbacks from the tree
    // database, and only then is the writing job finished, since both of those could still ask it
    // for a write.
    GuestRpc_UnregisterCommand(GUESTRPC_INFO_GET);
    GuestRpc_UnregisterCommand(GUESTRPC_INFO_SET);
    changes.reset();
    writeConfig.Finish();
    Device_DefaultPowerOff(device);
}
constexpr DeviceOps kOps = {.powerOff = GuestVars_PowerOff};

// Starts the accounting afresh at power on. Variables already configured are charged only if the
// host counts; otherwise they all begin as free.
void CountConfigured() {
    constexpr int32_t kDefaultLimit = 1 << 20;
    // The default is 1,048,576 bytes. Zero and negative settings both end up as 0 below, which
    // means no limit.
    const int32_t limit = ConfigDB_GetInt32(kDefaultLimit, "tools.setInfo.sizeLimit");
    const bool countsHost = ConfigDB_GetBool(true, "tools.setInfo.limitHost");
    // Gathered before the lock is taken. A name that turns up twice is counted once, with its last
    // value.
    std::map<std::string, std::string> variables;
    if (countsHost) {
        ConfigDB_Iterate([&](const std::string& name, const std::string& value, int) {
            if (StrUtil_StartsWithNoCase(name, kPrefix)) {
                variables[name] = value;
            }
            return true;
        });
    }
    const ExclLockScope lock(SpaceLock());
    space = {.charges = {},
             .total = 0,
             .limit = static_cast<size_t>(std::max(limit, 0)),
             .countsHost = countsHost,
             .changed = true};
    for (const auto& [name, value] : variables) {
        // What is configured is charged even beyond the limit. The machine still starts, but
        // variables that count can't grow until others have shrunk.
        if (Exceeds(name, ChargeOf(name, value))) {
            LogOverLimit("GuestVars: guestInfo grows over limit due to %s in the config.\n", name);
        }
        Charge(name, ChargeOf(name, value));
    }
}

bool GuestVars_PowerOn() {
    // Has to come before the callback and the commands are registered, since it replaces all
    // charges and would wipe out any they had made.
    CountConfigured();
    changes = QEVVmdb_AllocCtxWithCallbacks();
    const VmdbError error =
        changes == nullptr ? VMDB_ERROR
                           : Vmdb_RegisterCallback(changes.get(), "guest/guestInfo/config",
                                                   VMDB_CB_SUBTREE | VMDB_CB_UPDATES, HaveChanges);
    if (error < 0) {
        Warning("GuestVars: Failed to initialize VMDB: %s\n", Vmdb_GetErrorText(error));
        changes.reset();
        return false;
    }
    auto* const device = new Device("GuestVars", &kOps);
    device->checkpointOps = &kCheckpointOps;
    Device_Register(device);
    GuestRpc_RegisterCommand(GUESTRPC_INFO_GET, "getInfoDisable", "info-get", InfoGet, nullptr);
    GuestRpc_RegisterCommand(GUESTRPC_INFO_SET, "setInfoDisable", "info-set", InfoSet, nullptr);
    return true;
}

}  // namespace

const char* GuestVars_StatusText(GuestVarsStatus status) {
    // Indexed by the number of the status, so the order must follow that of the enumeration.
    // Success has an empty text, which is what the guest receives after a successful info-set.
    constexpr const char* kTexts[] = {"",
                                      "Total guest info exceeds maximum allocated space",
                                      "Invalid key name supplied",
                                      "Invalid value supplied",
                                      "No value found",
                                      "Unexpected vmdb error"};
    return status >= 0 && status < static_cast<int>(std::size(kTexts)) ? kTexts[status]
                                                                       : "Invalid status code";
}

GuestVarsStatus GuestVars_Get(const std::string& key, std::string* value) {
    // Done first, so that the caller finds an empty string after every failure. The status alone
    // tells an unset variable from an empty one.
    value->clear();
    if (!key.starts_with(kPrefix) || !Unicode_IsValidUTF8String(key)) {
        return GUESTVARS_BAD_KEY;
    }
    const std::optional<std::string> current = ConfigDB_GetAsString("%s", key.c_str());
    *value = current.value_or("");
    return current ? GUESTVARS_OK : GUESTVARS_NOT_FOUND;
}

namespace {

// Checks the names and the space, then publishes, stores and charges, in that order. Each early
// return comes before Store, so a change that fails leaves the configuration and the charges as
// they were.
GuestVarsStatus Change(const std::string& key, const std::string& value, int flags) {
    // The configuration would refuse other names with a message to the user, which neither the
    // guest nor a client without rights may bring about.
    if (!key.starts_with(kPrefix) || key.size() > kMaxKeyLength || !DictLL_IsName(key)) {
        return GUESTVARS_BAD_KEY;
    }
    if (!Unicode_IsValidUTF8String(value)) {
        return GUESTVARS_BAD_VALUE;
    }
    const std::string name = key.substr(kPrefixLength);
    // Others would be paths in the tree database.
    const bool isPublished = !name.empty() && name.find('/') == std::string::npos && name != "..";
    const bool restores = (flags & GUESTVARS_FROM_CHECKPOINT) != 0;
    const bool fromGuest = (flags & GUESTVARS_FROM_GUEST) != 0;
    // From the guest, "guestinfo.a/b" is refused. From the host or a checkpoint it is accepted,
    // but kept in the configuration only.
    if (!isPublished && fromGuest && !restores) {
        return GUESTVARS_BAD_KEY;
    }
    // An unset variable differs from every value, even the empty one, so setting it to "" still
    // stores it.
    const bool isNew = Current(key) != value;
    size_t charge = 0;  // none for what doesn't count
    GuestVarsStatus status = GUESTVARS_OK;
    {
        const ExclLockScope lock(SpaceLock());
        // Setting a variable from the configuration to the value it already has doesn't free it.
        // Otherwise, with the host not counted, something the guest had stored and been charged
        // for would drop out of the total.
        const bool keepsCharge =
            (flags & GUESTVARS_FROM_CONFIG) != 0 && !isNew && OldCharge(key) != 0;
        if (fromGuest || space.countsHost || keepsCharge) {
            charge = ChargeOf(key, value);
        }
        // A charge of 0 never exceeds, so variables that don't count can't be refused for space.
        if (Exceeds(key, charge)) {
            status = GUESTVARS_NO_SPACE;
        }
    }
    // A restore carries on over the limit: the variable is stored and charged, and the caller
    // still gets GUESTVARS_NO_SPACE at the end.
    if (status != GUESTVARS_OK && !restores) {
        return status;
    }
    // Comes before Store, so that an error here leaves the old value in the configuration.
    // VMDB_FALSE isn't negative and so doesn't count as an error: a variable without a node is
    // simply stored.
    const VmdbError published = isPublished ? Publish(name, value) : VMDB_FALSE;
    if (published < 0) {
        Warning("Unexpected error: %s\n", Vmdb_GetErrorText(published));
        return GUESTVARS_VMDB_ERROR;
    }
    if (isNew) {
        Store(key, value);
    }
    const ExclLockScope lock(SpaceLock());
    Charge(key, charge);
    // Only ever sets the mark. Assigning isNew would let an unchanged value hide an earlier change
    // from the next save.
    space.changed |= isNew;
    return status;
}

}  // namespace

GuestVarsStatus GuestVars_Set(const std::string& key, const std::string& value, int flags) {
    const GuestVarsStatus status = Change(key, value, flags);
    // Runs after Change has released the lock, and also when the value is the same as before. Case
    // matters only in the prefix, which Change has checked: "guestinfo.IP" gets here,
    // "GuestInfo.ip" doesn't.
    if (status == GUESTVARS_OK && StrUtil_EqualsNoCase(key, "guestinfo.ip")) {
        GuestInfo_SetIpAddress(value);
    }
    return status;
}

POWERON_ROW(43, "GuestVars", GuestVars_PowerOn, nullptr);
