/*
 * Tells the state of up to two batteries and the mains adapter, read from the host's sysfs or, on
 * older hosts, from /proc/acpi. Readings stay in `known` and are renewed only when somebody asks
 * after their ticks have run out. Battery_Tick counts these down, or ends them at once when the
 * ACPI daemon tells of a change. Battery_GetChanges passes on what the daemon told and, without a
 * daemon, compares new readings with those it last reported. The queries start the module
 * themselves on first use and hold one recursive lock throughout.
 */
#include "lib/hostPower/battery.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <optional>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/file/file.h"
#include "lib/hostPower/acpid.h"
#include "lib/lock/userLock.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/string/strUtil.h"

namespace {

// Battery_GetInfo and Battery_Tick spell out the two batteries instead of using this constant, so
// they must change along with it.
constexpr size_t kMaxBatteries = 2;

using Charging = BatteryChargingState;
using Capacity = BatteryCapacityState;
using Unit = BatteryPowerUnit;

// ---- The host's files ---------------------------------------------------------------------------

struct Field {
    std::string name;
    std::string value;
};

// None when the file can't be read.
std::vector<std::string> ReadLines(const std::string& path) {
    std::vector<std::string> lines;
    // The "e" keeps the file from being inherited by programs the process starts. When opening
    // fails the pointer is null, the loop is skipped and fclose isn't called.
    const std::unique_ptr<FILE, int (*)(FILE*)> file(Posix_Fopen(path, "re"), fclose);
    std::string line;
    while (file != nullptr && Util_ReadLine(file.get(), &line) == UtilReadLine::Line) {
        lines.push_back(line);
    }
    return lines;
}

// The lines of a file, each a name, a separator and a value.
std::vector<Field> ReadFields(const std::string& path, char separator) {
    std::vector<Field> fields;
    for (const std::string& line : ReadLines(path)) {
        // Only the first separator splits. "present rate:   1200 mA" becomes "present rate" and
        // "1200 mA"; a line that ends at its separator gets an empty value, and one without any is
        // left out.
        const size_t at = line.find(separator);
        if (at != std::string::npos) {
            const size_t value = line.find_first_not_of(" \t", at + 1);
            fields.push_back(
                {line.substr(0, at), value == std::string::npos ? "" : line.substr(value)});
        }
    }
    return fields;
}

// Directories are listed in no dependable order; sorting gives BAT0 the lower number each time. A
// directory that can't be listed counts as empty.
std::vector<std::string> ListSorted(const std::string& directory) {
    auto names = File_ListDirectory(directory).value_or(std::vector<std::string>());
    std::ranges::sort(names);
    return names;
}

// Counts bytes, and leaves shorter texts as they are.
std::string CutText(const std::string& text) { return text.substr(0, 15); }

// What a kind of host offers.
class BatteryBackend {
  public:
    // Backends are destroyed through a pointer to this base.
    virtual ~BatteryBackend() = default;
    virtual BatteryACState ReadACState() const = 0;
    // False when nothing can be told about it.
    virtual bool ReadBattery(size_t index, BatteryInfo* info) const = 0;

    // Settled by the constructor of the derived class, which is the only place that fills the
    // list. ReadBattery takes an index below this and doesn't check it.
    size_t Count() const { return batteries_.size(); }
    Acpid& Events() { return events_; }

  protected:
    explicit BatteryBackend(std::string directory) : directory_(std::move(directory)) {}

    const std::string directory_;
    std::vector<std::string> batteries_;  // at most two
    std::string adapter_;                 // empty: none

  private:
    Acpid events_{"Battery"};
};

// ---- The power-supply class: /sys/class/power_supply/NAME/uevent -------------------------------

class SysfsBackend : public BatteryBackend {
  public:
    // The first line of each supply's "type" file decides what it is. Names such as "BAT0" just
    // fit the limit. In sorted order the first two batteries are kept, while among several mains
    // supplies the last one stays.
    explicit SysfsBackend(const std::string& directory) : BatteryBackend(directory) {
        constexpr size_t kMaxName = 4;  // longer ones are mice and telephones
        for (const std::string& name : ListSorted(directory)) {
            if (name.size() > kMaxName) {
                continue;
            }
            const std::vector<std::string> type = ReadLines(directory + "/" + name + "/type");
            if (type.empty()) {
                continue;
            }
            if (type[0] == "Battery" && batteries_.size() < kMaxBatteries) {
                batteries_.push_back(name);
            } else if (type[0] == "Mains") {
                adapter_ = name;
            }
        }
    }

    BatteryACState ReadACState() const override {
        // Without an adapter the name is empty, ReadSupply gives no fields and the answer is
        // Unknown.
        for (const Field& field : ReadSupply(adapter_)) {
            if (field.name == "POWER_SUPPLY_ONLINE") {
                return field.value == "1" ? BatteryACState::OnLine : BatteryACState::OffLine;
            }
        }
        return BatteryACState::Unknown;
    }

    // The fields read here don't say whether a battery can be recharged, so that is set
    // beforehand. The rest of the old contents is dropped, lest values of an earlier reading
    // survive.
    bool ReadBattery(size_t index, BatteryInfo* info) const override {
        *info = {.technology = BatteryTechnology::Rechargeable};
        for (const Field& field : ReadSupply(batteries_[index])) {
            Take(field, info);
        }
        // A unit is set only by an energy, power, charge or current field. When the battery's
        // directory has vanished there are no fields at all, so this is false and Refresh records
        // the battery as absent.
        return info->powerUnit != Unit::Unknown;
    }

  private:
    std::vector<Field> ReadSupply(const std::string& name) const {
        return name.empty() ? std::vector<Field>()
                            : ReadFields(directory_ + "/" + name + "/uevent", '=');
    }

    // From millionths to thousandths.
    static int32_t ParseMicro(const std::string& text) {
        // "11400000" microvolts become 11400 millivolts; the division drops what is left over.
        // Text that isn't a number, or a result beyond 32 bits, gives -1, which the status
        // calculations pass over as unknown.
        int64_t value;
        if (!StrUtil_ParseInt64(&value, text) ||
            value / 1000 != static_cast<int32_t>(value / 1000)) {
            return -1;
        }
        return static_cast<int32_t>(value / 1000);
    }

    static void Take(const Field& field, BatteryInfo* info) {
        // Sysfs gives bare numbers, so the unit follows from the field's name: energy and power
        // are in milliwatts, charge and current in milliamperes. Voltage is marked Unknown, which
        // leaves a unit found earlier in place. Names are compared whole, so ENERGY_FULL doesn't
        // catch ENERGY_FULL_DESIGN.
        static constexpr struct {
            std::string_view name;
            int32_t BatteryInfo::*number;
            Unit unit;
        } kNumbers[] = {
            {"POWER_SUPPLY_VOLTAGE_NOW", &BatteryInfo::presentVoltageMV, Unit::Unknown},
            {"POWER_SUPPLY_ENERGY_FULL_DESIGN", &BatteryInfo::designCapacity, Unit::Milliwatt},
            {"POWER_SUPPLY_ENERGY_FULL", &BatteryInfo::lastFullCapacity, Unit::Milliwatt},
            {"POWER_SUPPLY_ENERGY_NOW", &BatteryInfo::remainingCapacity, Unit::Milliwatt},
            {"POWER_SUPPLY_POWER_NOW", &BatteryInfo::presentRate, Unit::Milliwatt},
            {"POWER_SUPPLY_CHARGE_FULL_DESIGN", &BatteryInfo::designCapacity, Unit::Milliampere},
            {"POWER_SUPPLY_CHARGE_FULL", &BatteryInfo::lastFullCapacity, Unit::Milliampere},
            {"POWER_SUPPLY_CHARGE_NOW", &BatteryInfo::remainingCapacity, Unit::Milliampere},
            {"POWER_SUPPLY_CURRENT_NOW", &BatteryInfo::presentRate, Unit::Milliampere},
        };
        static constexpr struct {
            std::string_view name;
            std::string BatteryInfo::*text;
        } kTexts[] = {
            {"POWER_SUPPLY_TECHNOLOGY", &BatteryInfo::batteryType},
            {"POWER_SUPPLY_MODEL_NAME", &BatteryInfo::modelNumber},
            {"POWER_SUPPLY_MANUFACTURER", &BatteryInfo::oemInfo},
            {"POWER_SUPPLY_SERIAL_NUMBER", &BatteryInfo::serialNumber},
        };
        for (const auto& row : kNumbers) {
            if (field.name == row.name) {
                info->*row.number = ParseMicro(field.value);
                info->powerUnit = row.unit == Unit::Unknown ? info->powerUnit : row.unit;
            }
        }
        for (const auto& row : kTexts) {
            if (field.name == row.name) {
                info->*row.text = CutText(field.value);
            }
        }
        if (field.name == "POWER_SUPPLY_PRESENT") {
            info->capacityState = field.value == "1" ? Capacity::Ok : Capacity::NotPresent;
        } else if (field.name == "POWER_SUPPLY_STATUS") {
            // Any other word, such as "Not charging", leaves the state as it was.
            info->chargingState = field.value == "Discharging" ? Charging::Discharging
                                  : field.value == "Charging"  ? Charging::Charging
                                  : field.value == "Full"      ? Charging::Full
                                                               : info->chargingState;
        }
    }
};

// ---- Older hosts: /proc/acpi/battery/NAME/{info,state}, /proc/acpi/ac_adapter/NAME/state --------

class ProcfsBackend : public BatteryBackend {
  public:
    explicit ProcfsBackend(const std::string& directory) : BatteryBackend(directory) {
        batteries_ = ListSorted(directory + "/battery");
        // The minimum matters for short lists too: a plain resize to two would add an empty name
        // to a single battery and raise the count.
        batteries_.resize(std::min(batteries_.size(), kMaxBatteries));
        const std::vector<std::string> adapters = ListSorted(directory + "/ac_adapter");
        adapter_ = adapters.empty() ? "" : adapters.front();
    }

    BatteryACState ReadACState() const override {
        auto state = BatteryACState::Unknown;
        if (!adapter_.empty()) {
            // One "on-line" settles the matter wherever it stands, since "off-line" is only taken
            // while nothing is known.
            for (const Field& field :
                 ReadFields(directory_ + "/ac_adapter/" + adapter_ + "/state", ':')) {
                if (field.name == "state" && field.value == "on-line") {
                    state = BatteryACState::OnLine;
                } else if (field.name == "state" && field.value == "off-line" &&
                           state == BatteryACState::Unknown) {
                    state = BatteryACState::OffLine;
                }
            }
        }
        return state;
    }

    bool ReadBattery(size_t index, BatteryInfo* info) const override {
        *info = {};
        const std::string battery = directory_ + "/battery/" + batteries_[index];
        // Unlike in the sysfs backend, a battery that has gone is still reported, as an empty bay.
        // SumUp leaves such a bay out of its totals but still answers for it.
        if (!File_IsDirectory(battery)) {
            info->capacityState = Capacity::NotPresent;
            return true;
        }
        for (const Field& field : ReadFields(battery + "/info", ':')) {
            // An empty bay has no further values, so the state file isn't read.
            if (field.name == "present" && field.value == "no") {
                info->capacityState = Capacity::NotPresent;
                return true;
            }
            Take(field, info);
        }
        // Read second, so that a field found in both files keeps the value from here.
        for (const Field& field : ReadFields(battery + "/state", ':')) {
            Take(field, info);
        }
        return true;
    }

  private:
    static void Take(const Field& field, BatteryInfo* info) {
        static constexpr struct {
            std::string_view name;
            int32_t BatteryInfo::*number;
        } kNumbers[] = {
            {"design capacity", &BatteryInfo::designCapacity},
            {"last full capacity", &BatteryInfo::lastFullCapacity},
            {"design capacity warning", &BatteryInfo::designCapacityWarning},
            {"design capacity low", &BatteryInfo::designCapacityLow},
            {"capacity granularity 1", &BatteryInfo::capacityGranularity1},
            {"capacity granularity 2", &BatteryInfo::capacityGranularity2},
            {"design voltage", &BatteryInfo::designVoltageMV},
            {"present rate", &BatteryInfo::presentRate},
            {"remaining capacity", &BatteryInfo::remainingCapacity},
            {"present voltage", &BatteryInfo::presentVoltageMV},
        };
        static constexpr struct {
            std::string_view name;
            std::string BatteryInfo::*text;
        } kTexts[] = {
            {"model number", &BatteryInfo::modelNumber},
            {"serial number", &BatteryInfo::serialNumber},
            {"battery type", &BatteryInfo::batteryType},
            {"OEM info", &BatteryInfo::oemInfo},
        };
        const std::string& value = field.value;
        for (const auto& row : kNumbers) {
            if (field.name == row.name) {
                TakeNumber(value, &(info->*row.number), &info->powerUnit);
            }
        }
        for (const auto& row : kTexts) {
            if (field.name == row.name) {
                info->*row.text = CutText(value);
            }
        }
        if (field.name == "battery technology") {
            info->technology = value == "rechargeable"       ? BatteryTechnology::Rechargeable
                               : value == "non-rechargeable" ? BatteryTechnology::NonRechargeable
                                                             : BatteryTechnology::Unknown;
        } else if (field.name == "capacity state") {
            info->capacityState = value == "ok"         ? Capacity::Ok
                                  : value == "critical" ? Capacity::Critical
                                                        : info->capacityState;
        } else if (field.name == "charging state") {
            info->chargingState = value == "discharging" ? Charging::Discharging
                                  : value == "charging"  ? Charging::Charging
                                  : value == "charged"   ? Charging::Full
                                                         : info->chargingState;
        }
    }

    // "4400 mAh"; voltages say nothing about the unit.
    static void TakeNumber(const std::string& text, int32_t* number, Unit* unit) {
        // Seven characters and the terminator, to match the %7s below.
        char unitText[8] = "";
        // "4400 mAh" sets 4400 and milliampere, "47520 mWh" sets milliwatt, and "14800 mV" sets
        // just the number. With "unknown" nothing is converted and the number keeps its earlier
        // value.
        if (sscanf(text.c_str(), "%d %7s", number, unitText) == 2) {
            const std::string_view name(unitText);
            *unit = name.starts_with("mW")   ? Unit::Milliwatt
                    : name.starts_with("mA") ? Unit::Milliampere
                                             : *unit;
        }
    }
};

std::unique_ptr<BatteryBackend> FindBackend() {
    // One setting replaces both roots: with "/x" the places searched are "/x/class/power_supply"
    // and "/x/acpi".
    const auto root = ConfigDB_GetString(nullptr, "battery.configDir");
    const std::string sysfs = root.value_or("/sys") + "/class/power_supply";
    const std::string procfs = root.value_or("/proc") + "/acpi";
    std::unique_ptr<BatteryBackend> found;
    // Sysfs is preferred whenever its directory exists, even if no battery is found in it.
    if (File_IsDirectory(sysfs)) {
        found = std::make_unique<SysfsBackend>(sysfs);
    } else if (File_IsDirectory(procfs)) {
        found = std::make_unique<ProcfsBackend>(procfs);
    } else {
        return {};
    }
    // The result isn't needed here. Without a daemon, TakeTurn reads more often and
    // Battery_GetChanges compares readings, both by asking IsConnected each time.
    found->Events().Connect(
        ConfigDB_GetString(kAcpidDefaultSocket, "battery.acpidSocketName").value_or(""));
    return found;
}

// ---- What is known ------------------------------------------------------------------------------

struct Battery {
    // When false, info holds only defaults; Refresh sees to that.
    bool present = false;
    BatteryInfo info;
};
struct Known {
    // An empty slot differs from a reading that found no battery, which has a value whose present
    // is false. Compare depends on the distinction.
    std::optional<Battery> batteries[kMaxBatteries];  // empty: not read yet
    std::optional<BatteryACState> ac;
};

// "batteryLock" guards everything below.
MXUserRecLock* lockSlot = nullptr;
bool initialised = false;
std::unique_ptr<BatteryBackend> backend;  // null: the host has nothing
// Written only by Refresh, RefreshAC and Battery_Exit. Pointers from FindPresent lead into it, so
// they may be used only while the lock is held and until the next refresh.
Known known;
Known reported;                       // at the last look for changes
// At zero the next query reads the files; a tick alone never does.
int batteryTicksLeft[kMaxBatteries];  // until it is read again
int acTicksLeft;
BatteryChange pending;  // what the daemon has told

// Created on first use, and again after Battery_Exit has cleared the slot. It must be recursive:
// the queries call Battery_Init, and Battery_GetStatus calls Battery_GetInfo, with the lock
// already held.
MXUserRecLock* BatteryLock() {
    return MXUser_GetOrCreateRecLock(&lockSlot, "batteryLock", 0xf0000000);
}

// True when it is time to read again.
bool TakeTurn(int* ticksLeft) {
    // A reading lasts 60 ticks while the daemon is there to announce changes, and 10 when reading
    // is the only way to notice them. Without a backend it is never time, so `known` stays empty.
    if (backend == nullptr || *ticksLeft > 0) {
        return false;
    }
    *ticksLeft = backend->Events().IsConnected() ? 60 : 10;
    return true;
}

const std::optional<Battery>& Refresh(size_t index) {
    auto& battery = known.batteries[index];
    if (TakeTurn(&batteryTicksLeft[index])) {
        // Starts from an empty record, which also marks the slot as read even if no battery turns
        // up.
        battery.emplace();
        // The count is checked first because ReadBattery indexes the list of names directly.
        battery->present = index < backend->Count() && backend->ReadBattery(index, &battery->info);
        // A failed reading may have filled some fields. Clearing them makes any two readings
        // without a battery equal.
        if (!battery->present) {
            battery->info = {};
        }
    }
    return battery;
}

const std::optional<BatteryACState>& RefreshAC() {
    if (TakeTurn(&acTicksLeft)) {
        known.ac = backend->ReadACState();
    }
    return known.ac;
}

// Null stands for all three cases: no backend, no such battery, or one that couldn't be read.
const BatteryInfo* FindPresent(size_t index) {
    const auto& battery = Refresh(index);
    return battery && battery->present ? &battery->info : nullptr;
}

BatteryChange Compare(const std::optional<Battery>& before, const std::optional<Battery>& now) {
    // Once the first test has passed, both have a value or neither has, so looking at `now` is
    // enough before using `before`.
    if (before.has_value() != now.has_value() || (now && before->present != now->present)) {
        return BatteryChange::Information;
    }
    if (!now) {
        return BatteryChange::None;
    }
    // Rate and voltage change all the time.
    BatteryInfo old = before->info;
    // Copying the new values into the old record takes these fields out of the comparison that
    // follows.
    old.presentRate = now->info.presentRate;
    old.presentVoltageMV = now->info.presentVoltageMV;
    if (old == now->info) {
        return BatteryChange::None;
    }
    // The same again for what changes in normal use. If the remaining capacity alone goes from
    // 4000 to 3990 the records now match and it is Status; a full capacity that drops from 4400 to
    // 4300 still differs and is Information.
    old.capacityState = now->info.capacityState;
    old.chargingState = now->info.chargingState;
    old.remainingCapacity = now->info.remainingCapacity;
    return old == now->info ? BatteryChange::Status : BatteryChange::Information;
}

BatteryChange Compare(const std::optional<BatteryACState>& before,
                      const std::optional<BatteryACState>& now) {
    // A first reading counts as Information, plugging in or pulling the adapter as Status.
    return before.has_value() != now.has_value() ? BatteryChange::Information
           : before != now                       ? BatteryChange::Status
                                                 : BatteryChange::None;
}

// ---- Status -------------------------------------------------------------------------------------

BatteryStatus StatusOf(const BatteryInfo& info) {
    BatteryStatus status = {.capacityState = info.capacityState,
                            .chargingState = info.chargingState};
    // Wide enough for the multiplications below, which could exceed 32 bits.
    const int64_t remaining = info.remainingCapacity;
    // 3300 left of 4400 gives 75 percent. An unknown or zero full capacity leaves the default, and
    // avoids dividing by zero.
    if (info.lastFullCapacity > 0 && remaining >= 0) {
        status.percentRemaining = static_cast<int32_t>(remaining * 100 / info.lastFullCapacity);
    }
    // Capacity is per hour, so 3300 mAh at 1100 mA gives 10800 seconds. A tiny rate could give
    // more than 32 bits hold, hence the limit.
    if (info.presentRate > 0 && remaining >= 0) {
        status.secondsRemaining =
            static_cast<int32_t>(std::min<int64_t>(remaining * 3600 / info.presentRate, INT32_MAX));
    }
    return status;
}

// Values of zero or less count as unknown and must not enter the sum: adding -1 to 4400 would give
// 4399. An unknown total is replaced by the first known capacity.
void AddCapacity(int32_t* total, int32_t capacity) {
    if (capacity > 0) {
        *total = *total > 0 ? *total + capacity : capacity;
    }
}

// One battery may charge while the other is in use: the larger rate decides.
void AddRate(BatteryInfo* total, const BatteryInfo& battery) {
    if (battery.presentRate <= 0) {
        return;
    }
    // The battery so far has no rate, so the other one alone determines both rate and state.
    if (total->presentRate <= 0) {
        total->presentRate = battery.presentRate;
        total->chargingState = battery.chargingState;
        return;
    }
    // Charging counts as negative. A battery that gives 1000 while the other charges with 300 sums
    // to 700, discharging; the other way round it is -700, charging at 700.
    const auto use = [](const BatteryInfo& info) {
        return info.chargingState == Charging::Charging ? -info.presentRate : info.presentRate;
    };
    const int32_t sum = use(*total) + use(battery);
    if (sum < 0) {
        // Reached with a sum of zero or more. Equal states are kept, so two full batteries stay
        // full; differing ones, even with rates that cancel out, become discharging.
        total->chargingState = Charging::Charging;
    } else if (total->chargingState != battery.chargingState) {
        total->chargingState = Charging::Discharging;
    }
    total->presentRate = std::abs(sum);
}

// What the status tells of all batteries together, in their own units. Empty without a battery.
std::optional<BatteryInfo> SumUp() {
    // Kept apart from `total` because a battery can be known and yet be an empty bay.
    bool found = false;
    std::optional<BatteryInfo> total;
    for (size_t i = 0; i < kMaxBatteries; i++) {
        const BatteryInfo* battery = FindPresent(i);
        found |= battery != nullptr;
        if (battery == nullptr || battery->capacityState == Capacity::NotPresent) {
            continue;
        }
        // The first battery is taken whole, with its unit. Of the second, only the values that
        // StatusOf uses are merged in.
        if (!total) {
            total = *battery;
            continue;
        }
        // Picks the state declared first in the enumeration, so the order of its values matters
        // here.
        total->capacityState = std::min(total->capacityState, battery->capacityState);
        AddCapacity(&total->lastFullCapacity, battery->lastFullCapacity);
        AddCapacity(&total->remainingCapacity, battery->remainingCapacity);
        AddRate(&*total, *battery);
    }
    // With nothing but empty bays the caller gets a record of defaults; with no battery at all it
    // gets no value.
    return found ? total.value_or(BatteryInfo()) : total;
}

}  // namespace

void Battery_ConvertToMilliampere(BatteryInfo* info) {
    if (info->powerUnit == Unit::Milliampere) {
        return;
    }
    info->powerUnit = Unit::Milliampere;
    for (int32_t* value :
         {&info->designCapacity, &info->lastFullCapacity, &info->remainingCapacity,
          &info->presentRate, &info->designCapacityWarning, &info->designCapacityLow,
          &info->capacityGranularity1, &info->capacityGranularity2}) {
        // Power divided by voltage: 47520 mWh at 10800 mV are 4400 mAh. The product is formed in
        // 64 bits, since it passes 32 bits from about 2.1 million on. Zero and negative values
        // stay as they are.
        if (info->designVoltageMV > 0 && *value > 0) {
            *value = static_cast<int32_t>(int64_t{*value} * 1000 / info->designVoltageMV);
        }
    }
}

void Battery_Init() {
    const RecLockScope lock(BatteryLock());
    if (!initialised) {
        // Set before the search and whatever its outcome, so that a host without batteries, or
        // with the feature turned off, isn't searched again on each call.
        initialised = true;
        if (Preference_GetBool(true, "battery.enable")) {
            backend = FindBackend();
        }
    }
}

void Battery_Exit() {
    // Takes no lock, as it destroys that very lock at the end. No other thread may be in this
    // module meanwhile.
    backend.reset();
    initialised = false;
    known = reported = {};
    // Zero makes the first query after a new start read at once.
    std::ranges::fill(batteryTicksLeft, 0);
    acTicksLeft = 0;
    pending = BatteryChange::None;
    MXUser_DestroyRecLock(std::exchange(lockSlot, nullptr));
}

int Battery_GetCount() {
    const RecLockScope lock(BatteryLock());
    Battery_Init();
    // Bays that are empty at the moment count too.
    return backend == nullptr ? 0 : static_cast<int>(backend->Count());
}

BatteryACState Battery_GetACState() {
    const RecLockScope lock(BatteryLock());
    Battery_Init();
    return RefreshAC().value_or(BatteryACState::Unknown);
}

bool Battery_GetInfo(int battery, BatteryInfo* info) {
    const RecLockScope lock(BatteryLock());
    Battery_Init();
    // Batteries are numbered from 1 here and from 0 inside. Any other number finds nothing, and
    // then the caller's record is left untouched.
    const BatteryInfo* found =
        battery == 1 || battery == 2 ? FindPresent(static_cast<size_t>(battery - 1)) : nullptr;
    if (found != nullptr) {
        *info = *found;
    }
    return found != nullptr;
}

bool Battery_GetStatus(int battery, BatteryStatus* status) {
    const RecLockScope lock(BatteryLock());
    Battery_Init();
    std::optional<BatteryInfo> info;
    // Zero asks for all batteries together, 1 and 2 for a single one. On failure the caller's
    // status isn't written.
    if (battery == 0) {
        info = SumUp();
    } else if (BatteryInfo one; Battery_GetInfo(battery, &one)) {
        info = one;
    }
    if (info) {
        *status = StatusOf(*info);
    }
    return info.has_value();
}

void Battery_Tick() {
    const RecLockScope lock(BatteryLock());
    Battery_Init();
    if (backend == nullptr) {
        return;
    }
    auto told = BatteryChange::None;
    // Takes all waiting events, not just one, so that none lags behind by a tick. Buttons, the lid
    // and other classes are read and dropped.
    while (const auto event = backend->Events().Next()) {
        if (event->deviceClass == "battery" && event->type == ACPID_INFORMATION_CHANGED) {
            told = BatteryChange::Information;
        } else if ((event->deviceClass == "battery" || event->deviceClass == "ac_adapter") &&
                   event->type == ACPID_STATUS_CHANGED) {
            // The maximum relies on None, Status and Information being declared in rising order: a
            // Status after an Information doesn't weaken it.
            told = std::max(told, BatteryChange::Status);
        }
    }
    // The event's device isn't looked at, so any relevant event makes both batteries and the
    // adapter due for reading.
    const bool expire = told != BatteryChange::None;
    // Gathers over several ticks until Battery_GetChanges collects it.
    pending = std::max(pending, told);
    for (int* ticksLeft : {&batteryTicksLeft[0], &batteryTicksLeft[1], &acTicksLeft}) {
        *ticksLeft = expire ? 0 : std::max(*ticksLeft - 1, 0);
    }
}

BatteryChange Battery_GetChanges() {
    const RecLockScope lock(BatteryLock());
    Battery_Init();
    // Taken and cleared in one go, so each announced change is returned once.
    BatteryChange change = std::exchange(pending, BatteryChange::None);
    // The daemon may also have ended since the last call; what it told before is still in `change`
    // and is merged with the comparison.
    if (backend != nullptr && !backend->Events().IsConnected()) {
        // Must come before the comparison, which looks at `known`. For batteries, Refresh does
        // both in one expression.
        RefreshAC();
        change = std::max(change, Compare(reported.ac, known.ac));
        for (size_t i = 0; i < kMaxBatteries; i++) {
            change = std::max(change, Compare(reported.batteries[i], Refresh(i)));
        }
        // Only after everything has been compared. As this starts out empty, the first call that
        // gets here returns Information.
        reported = known;
    }
    return change;
}
