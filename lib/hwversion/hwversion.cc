/*
 * Tells what a virtual machine of a given hardware version can have, and what must change when a
 * machine moves to another version. Nearly all questions end in HWVersion_IsSupported, which looks
 * an option up in a constant table. For a move, HWVersion_GetUnsupportedDevices lists what the
 * target lacks and HWVersion_DisableUnsupportedDevices turns it off; HWVersion_GetUpgradeChanges
 * lists what an upgrade adds and HWVersion_ApplyUpgradeChanges writes it. The two listing calls
 * only read the dictionary, except that on a machine of version 3 they may write down its implied
 * USB controller.
 */
#include "lib/hwversion/hwversion.h"

#include <strings.h>

#include <string_view>

#include "lib/dict/dictionary.h"
#include "lib/hwversion/guestOS.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"

namespace {

// The words of hwversionOptions.def.
constexpr int32_t ANY = HWVERSION_ANY_PRODUCT;
constexpr int32_t HOSTED = ADAPTER_PRODUCT_HOSTED;
constexpr int32_t BARE_METAL = ADAPTER_PRODUCT_BARE_METAL;
// As a first version this makes HWVersion_IsSupported return false for every version below 255.
constexpr uint32_t NEVER = 255;

// A name may stand in several rows for different products. The first row that fits both name and
// product decides, so the order of the rows matters.
constexpr struct {
    uint32_t firstVersion;
    int32_t productMask;
    const char* name;
} kOptions[] = {
#define HWVERSION_OPTION(firstVersion, products, name) {firstVersion, products, name},
#include "lib/hwversion/hwversionOptions.def"
#undef HWVERSION_OPTION
};

// The rows of a limit table must run from the largest value to the smallest. A version with
// cpu.allow8, cpu.allow4 and cpu.allow2 gets 8; with the rows reversed it would get 2.
struct Limit {
    const char* option;
    uint32_t value;
};

// The first option that a version has gives its limit.
constexpr Limit kMaxVCPUs[] = {
    {"cpu.allowMax", 2048}, {"cpu.allow2048", 2048}, {"cpu.allow128", 128}, {"cpu.allow64", 64},
    {"cpu.allow32", 32},    {"cpu.allow8", 8},       {"cpu.allow4", 4},     {"cpu.allow2", 2},
};
// In MB. Some values are lower than the option's name suggests, so don't derive them from it:
// memory.allow64GB gives 65532, not 64 * 1024 = 65536.
constexpr Limit kMaxMemoryMB[] = {
    {"memory.allowMax", 8372224}, {"memory.allow6TB", 6275072},  {"memory.allow4TB", 4177920},
    {"memory.allow1TB", 1035264}, {"memory.allow255GB", 261120}, {"memory.allow64GB", 65532},
    {"memory.allow32GB", 32768},  {"memory.allow16GB", 16384},   {"memory.allow8GB", 8192},
};

uint32_t FindLimit(uint32_t version, int32_t productMask, std::span<const Limit> limits,
                   uint32_t otherwise) {
    // An option that the table doesn't have for this product logs a warning and is passed over
    // like one that the version lacks.
    for (const Limit& limit : limits) {
        if (HWVersion_IsSupported(version, productMask, limit.option)) {
            return limit.value;
        }
    }
    return otherwise;
}

bool IsPresent(Dictionary* dict, const std::string& device) {
    // A missing key counts as absent. Adapters that are there without such a key are covered by
    // `fixedCount` in CheckInstance.
    return Dictionary_GetBool(dict, false, "%s.present", device.c_str());
}

GuestOSId GetGuestOS(Dictionary* dict) {
    auto name = Dictionary_GetString(dict, nullptr, "guestOS");
    // The hint counts only when "guestOS" yields nothing. A "guestOS" with an unfamiliar name
    // gives GUEST_OS_UNKNOWN, and the hint isn't asked.
    if (!name) {
        name = Dictionary_GetString(dict, nullptr, "hint.guestOS");
    }
    return GuestOS_FromName(name ? name->c_str() : nullptr);
}

// Machines of version 3 have a USB controller unless they say otherwise; later ones must say so.
void WriteDownDefaultUSB(Dictionary* dict, uint32_t version) {
    // An explicit FALSE is defined too and stays. Without the written key, later reads of
    // "usb.present" would take the missing value for false and overlook the controller.
    if (version == 3 && !Dictionary_IsDefined(dict, "usb.present")) {
        Dictionary_SetBool(dict, true, "usb.present");
    }
}

// The row of that name; for a null name the first row that the current version has.
template <typename Row>
const Row* FindChoice(std::span<const Row> rows, const std::optional<std::string>& name,
                      uint32_t version) {
    for (const Row& row : rows) {
        // With a name, the row's version isn't looked at, so the callers must compare
        // `minHWVersion` with the target themselves. Without one, the order of the rows decides
        // which type is the default.
        if (name ? strcasecmp(row.name, name->c_str()) == 0
                 : static_cast<uint32_t>(row.minHWVersion) <= version) {
            return &row;
        }
    }
    return nullptr;
}

// What a machine's configuration has that another version hasn't.
class UnsupportedDevices {
  public:
    // `xhciPortsChange_` reads `xhciWorks_`, and both call methods that read `dict_`, `current_`
    // or `target_`. Members are initialised in the order of their declaration, so those fields
    // must stay declared first. The ports change when the controller can't stay, or when their
    // number isn't set and the two versions differ in the default.
    UnsupportedDevices(Dictionary* dict, uint32_t current, uint32_t target, int32_t productMask)
        : dict_(dict),
          current_(current),
          target_(target),
          productMask_(productMask),
          pciSlots_(HWVersion_IsAvailable(target, "pciBridge.available") ? 65 : 5),
          xhciWorks_(TargetHasXHCIForGuest()),
          xhciPortsChange_(!xhciWorks_ || (!Dictionary_IsDefined(dict, "usb_xhci.numPorts") &&
                                           !SameInBoth("usb_xhci.default8RootPorts"))) {}

    // Good for one call per object, since it uses up `pciSlots_` and moves the result out.
    // Adapters come first, in the order of the table, then single settings.
    std::vector<HWVersionDevice> Find() {
        for (const AdapterClass& row : adapterTable) {
            for (int32_t i = 0; i < row.maxInstances; i++) {
                CheckInstance(row, i);
            }
        }
        CheckSettings();
        return std::move(devices_);
    }

  private:
    using Status = HWVersionDeviceStatus;

    // Asks for any product. `productMask_` matters only for the types of adapters and of their
    // children.
    bool Has(uint32_t version, const char* option) const {
        return HWVersion_IsAvailable(version, option);
    }
    bool SameInBoth(const char* option) const {
        return Has(current_, option) == Has(target_, option);
    }
    // One direction only: an option that both versions lack, or that just the target has, isn't a
    // loss. SameInBoth sees a difference either way.
    bool Loses(const char* option) const { return Has(current_, option) && !Has(target_, option); }

    // Guests with a driver of their own for the xHCI controller expect one that behaves as in later
    // versions.
    bool TargetHasXHCIForGuest() const {
        const GuestOSId guest = GetGuestOS(dict_);
        if (GuestOS_IsDarwin(guest) || GuestOS_IsWin10OrHigher(guest)) {
            return target_ >= 11;
        }
        if (GuestOS_IsWin7(guest) || GuestOS_IsWin2008R2(guest)) {
            return target_ >= 12;
        }
        // Means only that the guest sets no limit of its own. CheckAdapter still compares the
        // target with the adapter's `minHWVersion`.
        return true;
    }

    // The other fields of the entry keep their defaults; CheckChildren fills them in itself.
    void Add(const std::string& key, Status status) { devices_.push_back({key, status}); }
    void AddIfTrue(const std::string& key, Status status) {
        if (Dictionary_GetBool(dict_, false, "%s", key.c_str())) {
            Add(key, status);
        }
    }

    // Nothing when the target version has the adapter.
    std::optional<Status> CheckAdapter(const AdapterClass& row, int32_t instance,
                                       const std::string& name) {
        // Up to version 5 there are three network adapters: instances 0 to 2 pass, instance 3
        // doesn't.
        const bool fewNetworkAdapters = target_ <= 5 && std::string_view(row.name) == "ethernet";
        if (target_ < static_cast<uint32_t>(row.minHWVersion) ||
            instance >= (fewNetworkAdapters ? 3 : row.maxInstances)) {
            Log("HWVersion: Instance #%d of %s is not supported.\n", instance, row.name);
            return Status::AdapterNotSupported;
        }
        if (!row.virtualDevs.empty()) {
            // Without a "virtualDev" the adapter has the type that the current version picks by
            // default, so that type is the one to look for in the target. An unfamiliar name finds
            // no row and counts as not supported.
            const auto type = FindChoice(
                row.virtualDevs,
                Dictionary_GetString(dict_, nullptr, "%s.virtualDev", name.c_str()), current_);
            if (type == nullptr || target_ < static_cast<uint32_t>(type->minHWVersion) ||
                (type->productMask & productMask_) == 0) {
                return Status::AdapterNotSupported;
            }
        }
        if (IsXHCI(row) && !xhciWorks_) {
            return Status::AdapterNotSupported;
        }
        // Comes last, so that an adapter refused above doesn't use up a slot. Slots go out in the
        // order of the table: with 5 of them, the sixth PCI adapter that gets this far is out of
        // slots.
        if ((row.slotFlags & ADAPTER_SLOT_PCI) != 0) {
            if (pciSlots_ == 0) {
                return Status::OutOfPCISlots;
            }
            pciSlots_--;
        }
        return {};
    }

    void CheckInstance(const AdapterClass& row, int32_t instance) {
        const std::string name = AdapterTable_InstanceName(row, instance);
        // Has to happen before IsPresent below reads "usb.present".
        if (name == "usb") {
            WriteDownDefaultUSB(dict_, current_);
        }
        // The first `fixedCount` instances exist whether or not a ".present" key says so.
        if (instance < row.fixedCount || IsPresent(dict_, name)) {
            const std::optional<Status> status = CheckAdapter(row, instance, name);
            if (status) {
                Add(name + ".present", *status);
            }
            // Needed even when the adapter stays, because a device on it can have a type that the
            // target lacks.
            CheckChildren(row, name, status);
        } else if (IsXHCI(row) && xhciPortsChange_) {
            // The configuration can still list devices on an xHCI controller that isn't present.
            // They are checked as well when the ports change.
            CheckChildren(row, name, Status::BackendNotSupported);
        }
    }

    // `adapterStatus` is empty when the adapter itself stays.
    void CheckChildren(const AdapterClass& row, const std::string& adapter,
                       std::optional<Status> adapterStatus) {
        // Devices on a controller whose ports change find new ports when they are connected again.
        const bool moves = IsXHCI(row) && xhciPortsChange_;
        // An xHCI device is left unreported when its port changes or its controller isn't
        // supported. If the controller merely runs out of PCI slots and the ports stay,
        // `isReported` is true.
        const bool isReported =
            !IsXHCI(row) || (!moves && adapterStatus != Status::AdapterNotSupported);
        for (int32_t i = 0; i < row.childCount; i++) {
            const std::string name = adapter + ":" + std::to_string(i);
            if (!IsPresent(dict_, name)) {
                continue;
            }
            // A device shares the fate of its adapter. Its own type is examined only when the
            // adapter stays.
            std::optional<Status> status = adapterStatus;
            if (!status && !TargetHasChild(row, name)) {
                status = Status::BackendNotSupported;
            }
            // A device that the target supports but whose port changes is listed too, with
            // Status::Other.
            if (status || moves) {
                devices_.push_back(
                    {name + ".present", status.value_or(Status::Other), true, isReported});
            }
        }
    }

    bool TargetHasChild(const AdapterClass& row, const std::string& name) const {
        // No list of types means that the adapter takes any device.
        if (row.childTypes.empty()) {
            return true;
        }
        const auto type = FindChoice(
            row.childTypes, Dictionary_GetString(dict_, nullptr, "%s.deviceType", name.c_str()),
            current_);
        return type != nullptr && static_cast<uint32_t>(type->minHWVersion) <= target_ &&
               (type->productMask & productMask_) != 0;
    }

    void CheckSettings() {
        // The version test doesn't change during the loop: it runs four times for targets up to 6
        // and not at all above.
        for (int i = 0; target_ <= 6 && i < 4; i++) {
            const std::string port = "serial" + std::to_string(i);
            if (IsPresent(dict_, port) &&
                Dictionary_GetString(dict_, nullptr, "%s.fileType", port.c_str()) == "thinprint") {
                Add(port + ".present", Status::BackendNotSupported);
            }
        }
        if (!Has(target_, "virtualHW.atLeast7")) {
            for (const char* key : {"vcpu.hotadd", "vcpu.hotremove", "mem.hotadd"}) {
                AddIfTrue(key, Status::BackendNotSupported);
            }
        }
        // Only versions 5 to 7 have this, so an upgrade can lose it too, for example from 7 to 8.
        if (target_ < 5 || target_ > 7) {
            AddIfTrue("vmi.present", Status::AdapterNotSupported);
        }
        // The database file shows that the feature is in use, but the key listed is
        // "namespaceMgr.present", the one to be turned off.
        if (target_ <= 8 && !Dictionary_NotSet(dict_, "namespaceMgr.dbFile")) {
            Add("namespaceMgr.present", Status::BackendNotSupported);
        }
        if (!Has(target_, "virtualHW.atLeastKQ60")) {
            CheckDisplays();
        }
        // Ports 0 to 3 don't depend on this option. Ports 4 to 31 are listed only if the current
        // version has it and the target hasn't.
        for (int i = 4; Loses("sio.serial32") && i < 32; i++) {
            AddIfTrue("serial" + std::to_string(i) + ".present", Status::AdapterNotSupported);
        }
        if (Loses("vpmc.available")) {
            AddIfTrue("vpmc.enable", Status::Other);
        }
    }

    void CheckDisplays() {
        AddIfTrue("svga.autodetect", Status::BackendNotSupported);
        // Without a number of displays the size settings below aren't touched.
        if (!Dictionary_IsDefined(dict_, "svga.numDisplays")) {
            return;
        }
        Add("svga.numDisplays", Status::BackendNotSupported);
        // With one display only the count itself is listed; the size settings go along from two
        // displays on.
        if (Dictionary_GetInt32(dict_, 0, "svga.numDisplays") > 1) {
            for (const char* key : {"svga.maxWidth", "svga.maxHeight", "svga.vramSize"}) {
                if (Dictionary_IsDefined(dict_, key)) {
                    Add(key, Status::BackendNotSupported);
                }
            }
        }
    }

    static bool IsXHCI(const AdapterClass& row) { return std::string_view(row.name) == "usb_xhci"; }

    Dictionary* const dict_;
    const uint32_t current_;
    const uint32_t target_;
    const int32_t productMask_;
    // PCI slots still free in the target. CheckAdapter counts it down, so the result for one
    // adapter depends on those before it.
    int pciSlots_;
    const bool xhciWorks_;
    const bool xhciPortsChange_;
    std::vector<HWVersionDevice> devices_;
};

// What an upgrade adds to a machine's configuration.
class UpgradeChanges {
  public:
    // `isHosted_` is an exact comparison, not a test of a bit: a mask that combines several
    // products doesn't count as hosted.
    UpgradeChanges(Dictionary* dict, uint32_t current, uint32_t target, int32_t productMask)
        : dict_(dict),
          current_(current),
          target_(target),
          isHosted_(productMask == ADAPTER_PRODUCT_HOSTED),
          guest_(GetGuestOS(dict)) {}

    // Each step that the upgrade crosses adds its own changes, oldest first. They are only
    // collected here, so a later step doesn't see in the dictionary what an earlier one proposes.
    // The result is moved out, so call it once per object.
    std::vector<HWVersionChange> Find() {
        if (Crosses(6, "virtualHW.atLeastKQ60")) {
            AddFor6();
        }
        if (Crosses(7, "virtualHW.atLeast7")) {
            AddFor7();
        }
        if (Crosses(8, "virtualHW.atLeast8")) {
            AddFor8();
        }
        if (Crosses(10, "virtualHW.atLeast10") && isHosted_ && GuestOS_IsWin8OrHigher(guest_)) {
            AddSensors();
        }
        if (Crosses(12, "virtualHW.atLeast12")) {
            KeepOff("SMBIOS compatibility", "acpi.smbiosVersion2.7");
            if (GuestOS_IsWindows(guest_)) {
                KeepOff("Zorvan Pointing Device compatibility", "acpi.mouseZRV0003");
            }
        }
        // Unlike KeepOff, this respects a TRUE in the configuration. A missing key gets FALSE, so
        // the old form stays in use.
        if (Crosses(14, "virtualHW.atLeast14") && !IsOn("vorivi3.serialNumberV2")) {
            Add("Vorivi3 compatibility", {{"vorivi3.serialNumberV2", "FALSE"}});
        }
        return std::move(changes_);
    }

  private:
    // The machine is older than `version`, and the upgrade takes it there or beyond.
    bool Crosses(uint32_t version, const char* option) const {
        // The current version is judged by the option table and the target by its number, so
        // `version` must be the first version with the option. Then an upgrade from 7 to 10
        // crosses 8 and 10, but not 6, 7 or 12.
        return !HWVersion_IsAvailable(current_, option) && target_ >= version;
    }
    bool IsOn(const char* key) const { return Dictionary_GetBool(dict_, false, "%s", key); }
    void Add(std::string description, std::vector<HWVersionSetting> settings) {
        changes_.push_back({std::move(description), std::move(settings)});
    }
    // The new version has the feature, which would change what an installed guest sees.
    void KeepOff(const char* description, const char* option) {
        // The default is true: a missing key would mean that the feature is on, so FALSE must be
        // written down. Only an explicit FALSE needs no change.
        if (Dictionary_GetBool(dict_, true, "%s", option)) {
            Add(description, {{option, "FALSE"}});
        }
    }

    void AddFor6() {
        if (!IsOn("pciBridge0.present")) {
            // The empty value makes Apply remove "pciBridge0.virtualDev", so that a type left over
            // there doesn't stay.
            Add("pciBridge0", {{"pciBridge0.present", "TRUE"}, {"pciBridge0.virtualDev", {}}});
        }
        // Must come before "usb.present" is read, or a version 3 machine with the implied
        // controller would get no EHCI.
        WriteDownDefaultUSB(dict_, current_);
        if (IsOn("usb.present") && !IsOn("ehci.present")) {
            Add("ehci", {{"ehci.present", "TRUE"}});
        }
    }

    void AddFor7() {
        for (int i = 4; i < 8; i++) {
            const std::string bridge = "pciBridge" + std::to_string(i);
            if (!IsPresent(dict_, bridge)) {
                Add(bridge, {{bridge + ".present", "TRUE"},
                             {bridge + ".virtualDev", "pcieRootPort"},
                             {bridge + ".pciSlotNumber", std::to_string(i + 17)},
                             {bridge + ".functions", "8"}});
            }
        }
        if (!IsOn("vmci0.present")) {
            Add("VMCI", {{"vmci0.present", "TRUE"}});
        }
        if (GuestOS_IsSolaris(guest_)) {
            KeepOff("LSILogic compatibility", "lsilogic.useSubsysID");
        }
    }

    void AddFor8() {
        if (!IsOn("hpet0.present")) {
            Add("HPET", {{"hpet0.present", "TRUE"}});
        }
        if (!IsOn("usb.vbluetooth.startConnected") &&
            (GuestOS_IsLinux(guest_) || GuestOS_IsWinXPOrHigher(guest_) ||
             GuestOS_IsDarwin(guest_))) {
            Add("Virtual Bluetooth", {{"usb.vbluetooth.startConnected", "TRUE"}});
        }
        const auto sound = Dictionary_GetString(dict_, nullptr, "sound.virtualDev");
        // Replaces the sound device only if none is named or it is "es1371"; any other choice
        // stays.
        if (isHosted_ && IsOn("sound.present") && GuestOS_IsVistaOrHigher(guest_) &&
            (!sound || strcasecmp(sound->c_str(), "es1371") == 0)) {
            Add("HDAudio", {{"sound.virtualDev", "hdaudio"}});
        }
    }

    void AddSensors() {
        static constexpr struct {
            const char* description;
            const char* key;
        } kSensors[] = {
            {"Virtual Accelerometer", "sensor.accelerometer"},
            {"Virtual Ambient Light Sensor", "sensor.ambientLight"},
            {"Virtual Compass", "sensor.compass"},
            {"Virtual Gyrometer", "sensor.gyrometer"},
            {"Virtual Inclinometer", "sensor.inclinometer"},
            {"Virtual Location Sensor", "sensor.location"},
            {"Virtual Orientation Sensor", "sensor.orientation"},
        };
        for (const auto& sensor : kSensors) {
            // Tests for the key and not for its value, so a sensor that was turned off explicitly
            // stays off.
            if (!Dictionary_IsDefined(dict_, sensor.key)) {
                Add(sensor.description, {{sensor.key, "pass-through"}});
            }
        }
    }

    Dictionary* const dict_;
    const uint32_t current_;
    const uint32_t target_;
    const bool isHosted_;
    const GuestOSId guest_;
    std::vector<HWVersionChange> changes_;
};

// A setting without a value removes its key, which isn't the same as FALSE: readers then fall back
// on their default.
void Apply(Dictionary* dict, const std::vector<HWVersionSetting>& settings) {
    for (const HWVersionSetting& setting : settings) {
        if (setting.value) {
            Dictionary_SetText(dict, setting.value->c_str(), "%s", setting.key.c_str());
        } else {
            Dictionary_Unset(dict, setting.key);
        }
    }
}

}  // namespace

// An option with first version 8 gives false for 7 and true for 8. A misspelt option, or one
// without a row for the product, also gives false, and only the warning in the log tells the
// difference.
bool HWVersion_IsSupported(uint32_t version, int32_t productMask, const std::string& option) {
    for (const auto& row : kOptions) {
        if ((row.productMask & productMask) != 0 && strcasecmp(row.name, option.c_str()) == 0) {
            return row.firstVersion <= version;
        }
    }
    Warning("HWVersion: HWVersion: No table entry for option: %s\n", option.c_str());
    return false;
}

bool HWVersion_IsAvailable(uint32_t version, const std::string& option) {
    return HWVersion_IsSupported(version, HWVERSION_ANY_PRODUCT, option);
}

bool HWVersion_IsSupportedLatest(int32_t productMask, const std::string& option) {
    return HWVersion_IsSupported(HWVERSION_FUTURE, productMask, option);
}

uint32_t HWVersion_GetMaxVCPUs(uint32_t version, int32_t productMask) {
    return FindLimit(version, productMask, kMaxVCPUs, 1);
}

uint32_t HWVersion_GetMaxMemoryMB(uint32_t version, int32_t productMask) {
    return FindLimit(version, productMask, kMaxMemoryMB, 3600);
}

// `current` must be the version that the configuration is used with now, as it decides which types
// stand for missing names.
std::vector<HWVersionDevice> HWVersion_GetUnsupportedDevices(Dictionary* dict, uint32_t current,
                                                             uint32_t target, int32_t productMask) {
    return UnsupportedDevices(dict, current, target, productMask).Find();
}

std::vector<HWVersionSetting> HWVersion_GetDisablingSettings(const HWVersionDevice& device) {
    const std::string& key = device.key;
    // These settings aren't simply on or off, so FALSE would be no use for a count or a size. The
    // key is removed instead.
    if (StrUtil_StartsWithNoCase(key, "svga.") || strcasecmp(key.c_str(), "numvcpus") == 0) {
        return {{key, {}}};
    }
    // The colon limits this to devices on the controller; "usb_xhci.present" itself gets FALSE
    // below. "usb_xhci:4.present" gives the unit "usb_xhci:4", whose type, port, parent and speed
    // go too, so that nothing ties the device to its old port.
    if (StrUtil_StartsWithNoCase(key, "usb_xhci:")) {
        const std::string unit = key.substr(0, key.find('.'));
        return {{key, {}},
                {unit + ".deviceType", {}},
                {unit + ".port", {}},
                {unit + ".parent", {}},
                {unit + ".speed", {}}};
    }
    return {{key, "FALSE"}};
}

void HWVersion_DisableUnsupportedDevices(Dictionary* dict,
                                         const std::vector<HWVersionDevice>& devices) {
    for (const HWVersionDevice& device : devices) {
        if (!device.disable) {
            continue;
        }
        // An adapter can be listed without having the key, as those counted by `fixedCount` can.
        // Nothing is written for it then.
        if (!Dictionary_IsDefined(dict, device.key)) {
            Log("HWVersion: Option '%s' is not present in the dictionary.\n", device.key.c_str());
            continue;
        }
        Apply(dict, HWVersion_GetDisablingSettings(device));
    }
}

// Doesn't apply what it lists, but may already write "usb.present" for a machine of version 3.
std::vector<HWVersionChange> HWVersion_GetUpgradeChanges(Dictionary* dict, uint32_t current,
                                                         uint32_t target, int32_t productMask) {
    return UpgradeChanges(dict, current, target, productMask).Find();
}

// Changes are written in the order of the list, so if two set the same key, the later one wins.
void HWVersion_ApplyUpgradeChanges(Dictionary* dict, const std::vector<HWVersionChange>& changes) {
    for (const HWVersionChange& change : changes) {
        Apply(dict, change.settings);
    }
}
