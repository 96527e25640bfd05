/*
 * Carries out requests to add or remove virtual devices while the machine runs, using the client's
 * property lists. An add request becomes a NewDevice, which Describe first names, by the place
 * asked for or a free one found through the configuration, and then fills with settings keyed by
 * that name; the result goes to Devices_HotAdd. A remove request only needs the name, which
 * NameToRemove works out for Devices_HotRemove. USB controllers take a separate path, since one
 * request may need two steps chained through UsbStepDone. Errors found beforehand are returned at
 * once, while the outcome of a started change arrives through the caller's done callback.
 */
#include "management/automation/hotPlugCommands.h"

#include <strings.h>

#include <memory>
#include <string>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/dict/dictionary.h"
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolProperties.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"

namespace {

// Values of JOL_PROPERTY_ADAPTER that GetDiskBus knows; a missing property counts as SCSI.
constexpr int32_t kAdapterSCSI = 0;
constexpr int32_t kAdapterSATA = 12;

// These limits are counts, so valid numbers run from 0 to one less: controllers are 0 to 3, SATA
// units 0 to 29.
constexpr int kMaxControllers = 4;
constexpr int kSCSIUnits = 16;
constexpr int kSCSIAdapterUnit = 7;  // the controller's own
constexpr int kSATAUnits = 30;
constexpr int kMaxNics = 10;
constexpr int kMaxPciPassthrus = 16;

// ---- Places ----------------------------------------------------------------------------------

// The configuration knows of devices that are being added, too.
bool IsPresent(const std::string& name) {
    return ConfigDB_GetBool(false, "%s.present", name.c_str());
}

// Relies on the getter leaving its output alone when the property is missing, so that the caller's
// default comes back. The status is dropped, so callers pass a default outside the valid range,
// such as -1, where they must notice a missing value.
int32_t GetInteger(const JolPropertyList& list, int32_t id, int32_t otherwise) {
    JolPropertyList_GetInteger(list, id, 0, &otherwise);
    return otherwise;
}

std::string NameOf(const char* kind, int32_t number) {
    return Str_AsprintfOrPanic("%s%d", kind, number);
}

// The number that the client names, or the first free one; -1 when there is none.
int32_t ChooseNumber(const JolPropertyList& device, int32_t property, const char* kind, int count) {
    int32_t number = GetInteger(device, property, -1);
    // A negative number counts as not named. A named one is only checked against the range: with a
    // count of 10, 9 is returned as it is and 10 gives -1, without a search for another.
    if (number >= 0) {
        return number < count ? number : -1;
    }
    for (number = 0; number < count; ++number) {
        if (!IsPresent(NameOf(kind, number))) {
            return number;
        }
    }
    return -1;
}

struct DiskBus {
    const char* kind;
    int units;
};
// JOL_E_NOT_SUPPORTED for other controllers.
JolError GetDiskBus(int32_t type, const JolPropertyList& device, DiskBus* bus) {
    // The bus is filled in even when an error is returned, because NameToRemove builds a name from
    // it before it looks at the error.
    const int32_t adapter = GetInteger(device, JOL_PROPERTY_ADAPTER, kAdapterSCSI);
    // Generic SCSI devices can't sit on SATA: with a SATA adapter they fall through to the SCSI
    // bus here, and then fail the adapter test below.
    const bool isSATA = adapter == kAdapterSATA && type != JOL_DEVICE_GENERIC_SCSI;
    *bus = isSATA ? DiskBus{"sata", kSATAUnits} : DiskBus{"scsi", kSCSIUnits};
    return isSATA || adapter == kAdapterSCSI ? JOL_OK : JOL_E_NOT_SUPPORTED;
}

std::string DiskName(const DiskBus& bus, VMAutomationSlot slot) {
    return Str_AsprintfOrPanic("%s%d:%d", bus.kind, slot.bus, slot.unit);
}

bool IsUnit(const DiskBus& bus, VMAutomationSlot slot) {
    return slot.bus >= 0 && slot.bus < kMaxControllers && slot.unit >= 0 && slot.unit < bus.units;
}

// The place that the client names, or the first free one.
JolError ChooseSlot(const DiskBus& bus, const JolPropertyList& device, VMAutomationSlot* slot) {
    const VMAutomationSlot wanted = {.bus = GetInteger(device, JOL_PROPERTY_BUS, -1),
                                     .unit = GetInteger(device, JOL_PROPERTY_UNIT, -1)};
    // Only when both numbers are given is the place used as it stands, with a check of its ranges.
    // Otherwise a free place is searched for, and a unit named without a bus plays no part in
    // that.
    if (wanted.bus >= 0 && wanted.unit >= 0) {
        *slot = wanted;
        return IsUnit(bus, wanted) ? JOL_OK : JOL_E_INVALID_ARG;
    }
    // A bus outside the range is treated like none at all if the unit is missing too.
    const bool anyBus = wanted.bus < 0 || wanted.bus >= kMaxControllers;
    // With a usable bus the loop runs once: bus 2 goes from 2 to below 3. Otherwise it goes
    // through buses 0 to 3 and takes the lowest free unit on the first bus that has one.
    for (int32_t number = anyBus ? 0 : wanted.bus;
         number < (anyBus ? kMaxControllers : wanted.bus + 1); ++number) {
        for (int32_t unit = 0; unit < bus.units; ++unit) {
            *slot = {number, unit};
            // SCSI is recognised by its number of units alone. If another kind of bus got the same
            // number, its unit 7 would be skipped as well.
            const bool isController = bus.units == kSCSIUnits && unit == kSCSIAdapterUnit;
            if (!isController && !IsPresent(DiskName(bus, *slot))) {
                return JOL_OK;
            }
        }
    }
    *slot = {};
    return kNoFreeSlot;
}

// ---- Settings --------------------------------------------------------------------------------

// A setting of the new device that is a property of the client's.
struct Setting {
    // The last part of the settings key, after the name of the device: "sharedBus" becomes
    // "scsi0.sharedBus".
    const char* key;
    int32_t property;
    // Picks the getter in NewDevice::Take, which reads whatever is neither a string nor an integer
    // as a bool. It must match the type that the client's property has.
    JolPropertyType type;
};

// Shared by CD-ROMs, generic SCSI devices, network adapters and sound, and read from the device's
// list, not the backing's.
constexpr Setting kConnection[] = {
    {"startConnected", JOL_PROPERTY_START_CONNECTED, JOL_PROPERTY_BOOL},
    {"allowGuestConnectionControl", JOL_PROPERTY_ALLOW_GUEST_CONTROL, JOL_PROPERTY_BOOL},
};
constexpr Setting kSCSIController[] = {
    {"sharedBus", JOL_PROPERTY_SCSI_SHARED_BUS, JOL_PROPERTY_STRING},
    {"virtualDev", JOL_PROPERTY_SCSI_VIRTUAL_DEV, JOL_PROPERTY_STRING},
};
constexpr Setting kSATAController[] = {
    {"virtualDev", JOL_PROPERTY_SATA_VIRTUAL_DEV, JOL_PROPERTY_STRING},
};
constexpr Setting kDiskBacking[] = {
    {"fileName", JOL_PROPERTY_FILE_NAME, JOL_PROPERTY_STRING},
    {"mode", JOL_PROPERTY_DISK_MODE, JOL_PROPERTY_STRING},
    {"writeThrough", JOL_PROPERTY_DISK_WRITE_THROUGH, JOL_PROPERTY_BOOL},
    {"ctkEnabled", JOL_PROPERTY_DISK_CHANGE_TRACKING, JOL_PROPERTY_BOOL},
};
// kFile and kHostDevice write the same key, "fileName", from different properties, so the kind of
// backing decides which of them is used.
constexpr Setting kFile[] = {{"fileName", JOL_PROPERTY_FILE_NAME, JOL_PROPERTY_STRING}};
constexpr Setting kHostDevice[] = {{"fileName", JOL_PROPERTY_HOST_DEVICE, JOL_PROPERTY_STRING}};
constexpr Setting kHostDrive[] = {{"exclusive", JOL_PROPERTY_EXCLUSIVE, JOL_PROPERTY_BOOL}};
constexpr Setting kNic[] = {
    {"virtualDev", JOL_PROPERTY_NIC_VIRTUAL_DEV, JOL_PROPERTY_STRING},
    {"features", JOL_PROPERTY_NIC_FEATURES, JOL_PROPERTY_INTEGER},
    {"wakeOnPcktRcv", JOL_PROPERTY_NIC_WAKE_ON_PACKET, JOL_PROPERTY_BOOL},
};
constexpr Setting kNetwork[] = {{"networkName", JOL_PROPERTY_NETWORK_NAME, JOL_PROPERTY_STRING}};
constexpr Setting kSwitchPort[] = {
    {"dvs.switchId", JOL_PROPERTY_SWITCH_ID, JOL_PROPERTY_STRING},
    {"dvs.portId", JOL_PROPERTY_SWITCH_PORT, JOL_PROPERTY_STRING},
    {"dvs.connectionId", JOL_PROPERTY_SWITCH_CONNECTION, JOL_PROPERTY_INTEGER},
    {"dvs.portgroupId", JOL_PROPERTY_SWITCH_PORT_GROUP, JOL_PROPERTY_STRING},
};
constexpr Setting kPciPassthru[] = {
    {"systemId", JOL_PROPERTY_PCI_SYSTEM, JOL_PROPERTY_STRING},
    {"deviceId", JOL_PROPERTY_PCI_DEVICE, JOL_PROPERTY_STRING},
    {"vendorId", JOL_PROPERTY_PCI_VENDOR, JOL_PROPERTY_STRING},
    {"id", JOL_PROPERTY_PCI_ID, JOL_PROPERTY_STRING},
};
constexpr Setting kVMCI[] = {
    {"unrestricted", JOL_PROPERTY_VMCI_UNRESTRICTED, JOL_PROPERTY_BOOL},
};

// A device that is to be added, and what is known of it so far.
struct NewDevice {
    int32_t type;
    // Both lists are references to the caller's, so a NewDevice must not outlive the request that
    // it was made for.
    const JolPropertyList& device;
    int32_t backingType;
    const JolPropertyList& backing;
    // Devices with a single number keep it in unit, and their bus stays at its default; disks use
    // both.
    VMAutomationSlot slot = {};
    // Must be set before the first Set, SetBool or Take, since it's the prefix of the keys they
    // write.
    std::string name = {};
    // Filled while the device is being described, then handed over to Devices_HotAdd.
    DictionaryPtr settings = Dictionary_Create();

    // This and the methods below can be const because they change the dictionary behind the
    // pointer, not the pointer itself.
    void Set(const char* key, const std::string& value) const {
        Dictionary_SetString(settings.get(), value.c_str(), "%s.%s", name.c_str(), key);
    }
    void SetBool(const char* key, bool value) const {
        Dictionary_SetBool(settings.get(), value, "%s.%s", name.c_str(), key);
    }
    // What the client doesn't say isn't set.
    void Take(const JolPropertyList& from, std::span<const Setting> keys) const {
        // Presence is judged by the getter's status and not by the value, so a false, a zero or an
        // empty text that the client does give is still written.
        for (const Setting& setting : keys) {
            std::string text;
            int32_t number = 0;
            bool flag = false;
            switch (setting.type) {
                case JOL_PROPERTY_STRING:
                    if (JolPropertyList_GetString(from, setting.property, 0, &text) == JOL_OK) {
                        Set(setting.key, text);
                    }
                    break;
                case JOL_PROPERTY_INTEGER:
                    if (JolPropertyList_GetInteger(from, setting.property, 0, &number) == JOL_OK) {
                        Dictionary_SetInt32(settings.get(), number, "%s.%s", name.c_str(),
                                            setting.key);
                    }
                    break;
                default:
                    if (JolPropertyList_GetBool(from, setting.property, 0, &flag) == JOL_OK) {
                        SetBool(setting.key, flag);
                    }
            }
        }
    }
};

// A missing property gives an empty string, which matches none of the words that the callers
// compare it with.
std::string GetString(const JolPropertyList& list, int32_t id) {
    std::string text;
    JolPropertyList_GetString(list, id, 0, &text);
    return text;
}
bool GetBool(const JolPropertyList& list, int32_t id) {
    bool flag = false;
    JolPropertyList_GetBool(list, id, 0, &flag);
    return flag;
}
// Looks for a string property, so it only suits properties that are read as strings.
bool Has(const JolPropertyList& list, int32_t id) {
    return JolPropertyList_Exists(list, id, JOL_PROPERTY_STRING);
}

// ---- Kinds of devices ------------------------------------------------------------------------

// Devices of which there can be several.
JolError NameAdapter(NewDevice* add, int32_t property, const char* kind, int count) {
    add->slot.unit = ChooseNumber(add->device, property, kind, count);
    // The name is built even without a free number, as "scsi-1" for instance. Describe may go on
    // to write settings under it, but the error makes the caller drop them all.
    add->name = NameOf(kind, add->slot.unit);
    return add->slot.unit < 0 ? kNoFreeSlot : JOL_OK;
}

// Devices of which there can be one.
JolError NameSingle(NewDevice* add, const char* name) {
    // Set before the check so that the settings that Describe adds afterwards have a prefix
    // whatever the result.
    add->name = name;
    return IsPresent(name) ? kNoFreeSlot : JOL_OK;
}

// Unlike NameAdapter, this leaves the name empty on an error, so Describe goes on to the settings
// only after success.
JolError NameDisk(NewDevice* add) {
    DiskBus bus;
    JolError error = GetDiskBus(add->type, add->device, &bus);
    if (error == JOL_OK) {
        error = ChooseSlot(bus, add->device, &add->slot);
    }
    if (error == JOL_OK) {
        add->name = DiskName(bus, add->slot);
    }
    return error;
}

JolError DescribeDisk(NewDevice* add) {
    const bool isRaw = add->backingType == JOL_BACKING_HOST_DEVICE;
    // Files and raw host devices both need a file name. With another kind of backing, only the
    // device type is set.
    if (isRaw || add->backingType == JOL_BACKING_FILE) {
        if (!Has(add->backing, JOL_PROPERTY_FILE_NAME)) {
            return JOL_E_INVALID_ARG;
        }
        add->Take(add->backing, kDiskBacking);
        if (isRaw && StrUtil_EqualsNoCase(GetString(add->backing, JOL_PROPERTY_DISK_BACKING),
                                          "scsi-passthru-rdm")) {
            // Has to come after Take, which may have written the client's own mode under the same
            // key. The pass-through kind of raw disk is persistent whatever the client asked for.
            add->Set("mode", "persistent");
        }
        if (!isRaw && Has(add->device, JOL_PROPERTY_DISK_SHARES)) {
            // Written directly because Set puts the device name first, while here it stands in the
            // middle, as in "sched.scsi0:1.shares". The shares are a property of the device, not
            // of its backing, and are taken for file disks only.
            Dictionary_SetString(add->settings.get(),
                                 GetString(add->device, JOL_PROPERTY_DISK_SHARES).c_str(),
                                 "sched.%s.shares", add->name.c_str());
        }
    }
    add->Set("deviceType", "scsi-hardDisk");
    return JOL_OK;
}

JolError DescribeCdrom(NewDevice* add) {
    add->Take(add->device, kConnection);
    // An image file must be named. Every other kind of backing is handled as a drive of the host
    // below, and a missing name isn't an error there.
    if (add->backingType == JOL_BACKING_FILE) {
        if (!Has(add->backing, JOL_PROPERTY_FILE_NAME)) {
            return JOL_E_INVALID_ARG;
        }
        add->Take(add->backing, kFile);
        add->Set("deviceType", "cdrom-image");
        add->SetBool("clientDevice", false);
        return JOL_OK;
    }
    add->Set("deviceType",
             GetBool(add->backing, JOL_PROPERTY_RAW_ACCESS) ? "cdrom-raw" : "scsi-cdrom");
    add->Take(add->backing, kHostDrive);
    // Autodetection wins over a host device that the client names as well; that name is then not
    // read.
    if (GetBool(add->backing, JOL_PROPERTY_AUTODETECT)) {
        add->Set("fileName", "auto detect");
    } else {
        add->Take(add->backing, kHostDevice);
    }
    return JOL_OK;
}

JolError DescribeGenericSCSI(NewDevice* add) {
    // Checked before anything is written: there is no default for the host device, so the client
    // must name one.
    if (add->backingType != JOL_BACKING_HOST_DEVICE ||
        !Has(add->backing, JOL_PROPERTY_HOST_DEVICE)) {
        return JOL_E_INVALID_ARG;
    }
    add->Take(add->device, kConnection);
    add->Take(add->backing, kHostDevice);
    add->Set("deviceType", "scsi-passthru");
    return JOL_OK;
}

void DescribeNic(NewDevice* add) {
    add->Take(add->device, kConnection);
    add->Take(add->device, kNic);
    // Type and address count only as a pair; if either is missing, neither is written.
    if (Has(add->device, JOL_PROPERTY_NIC_ADDRESS_TYPE) &&
        Has(add->device, JOL_PROPERTY_NIC_ADDRESS)) {
        const std::string type = GetString(add->device, JOL_PROPERTY_NIC_ADDRESS_TYPE);
        const std::string address = GetString(add->device, JOL_PROPERTY_NIC_ADDRESS);
        add->Set("addressType", type);
        // The type decides which key holds the address. For a type that isn't one of these,
        // "addressType" is written without an address.
        if (StrUtil_EqualsNoCase(type, "static")) {
            add->Set("address", address);
        } else if (StrUtil_EqualsNoCase(type, "generated") || StrUtil_EqualsNoCase(type, "jyp")) {
            add->Set("generatedAddress", address);
        }
    }
    const std::string connection = GetString(add->backing, JOL_PROPERTY_CONNECTION_TYPE);
    // Writes the spelling of this list and not the client's, so "NAT" is stored as "nat". A
    // connection type that isn't listed is left out.
    for (const char* type : {"bridged", "hostonly", "nat", "monitor_dev"}) {
        if (StrUtil_EqualsNoCase(connection, type)) {
            add->Set("connectionType", type);
        }
    }
    const std::string device = GetString(add->backing, JOL_PROPERTY_NETWORK_DEVICE);
    // Here the client's own text is kept, because the prefix only tells the kind: "vmnic2" is
    // stored whole. No name can match two of the prefixes, so at most one write happens.
    for (const char* prefix : {"vmnic", "vmnet", "bond"}) {
        if (StrUtil_StartsWithNoCase(device, prefix)) {
            add->Set("devName", device);
        }
    }
    add->Take(add->backing, kNetwork);
    // Must follow the Take of kNetwork. A network backing keeps the "networkName" taken there,
    // while the default case writes that key again. Only a switch port gets its "dvs" settings
    // from the client.
    switch (add->backingType) {
        case JOL_BACKING_SWITCH_PORT:
            return add->Take(add->backing, kSwitchPort);
        case JOL_BACKING_NETWORK:
            return add->Set("dvs.switchId", "");
        default:
            add->Set("dvs.switchId", "");
            add->Set("networkName", "");
    }
}

void DescribeSound(NewDevice* add) {
    add->Take(add->device, kConnection);
    add->Set("virtualDev", add->type == JOL_DEVICE_SOUND_ES1371 ? "es1371" : "hdaudio");
    const bool autodetect = GetBool(add->backing, JOL_PROPERTY_AUTODETECT);
    add->SetBool("autodetect", autodetect);
    // The default comes first, so that the Take below can put the client's host device in its
    // place. With autodetection the client's device is not read.
    add->Set("fileName", autodetect ? "-1" : "/dev/dsp");
    if (!autodetect) {
        add->Take(add->backing, kHostDevice);
    }
}

// Names the device and finds its settings.
JolError Describe(NewDevice* add) {
    JolError error = JOL_OK;
    switch (add->type) {
        case JOL_DEVICE_SCSI_CONTROLLER:
            error = NameAdapter(add, JOL_PROPERTY_CONTROLLER, "scsi", kMaxControllers);
            add->Take(add->device, kSCSIController);
            return error;
        case JOL_DEVICE_SATA_CONTROLLER:
            error = NameAdapter(add, JOL_PROPERTY_CONTROLLER, "sata", kMaxControllers);
            add->Take(add->device, kSATAController);
            return error;
        case JOL_DEVICE_XHCI_CONTROLLER:
            return NameSingle(add, "usb_xhci");
        case JOL_DEVICE_DISK:
            error = NameDisk(add);
            return error == JOL_OK ? DescribeDisk(add) : error;
        case JOL_DEVICE_CDROM:
            error = NameDisk(add);
            return error == JOL_OK ? DescribeCdrom(add) : error;
        case JOL_DEVICE_GENERIC_SCSI:
            error = NameDisk(add);
            return error == JOL_OK ? DescribeGenericSCSI(add) : error;
        case JOL_DEVICE_NIC:
            error = NameAdapter(add, JOL_PROPERTY_UNIT, "ethernet", kMaxNics);
            DescribeNic(add);
            return error;
        case JOL_DEVICE_SOUND_ES1371:
        case JOL_DEVICE_SOUND_HD_AUDIO:
            error = NameSingle(add, "sound");
            DescribeSound(add);
            return error;
        case JOL_DEVICE_PCI_PASSTHRU:
            error = NameAdapter(add, JOL_PROPERTY_UNIT, "pciPassthru", kMaxPciPassthrus);
            add->Take(add->device, kPciPassthru);
            return error;
        case JOL_DEVICE_VMCI:
            error = NameSingle(add, "vmci0");
            add->Take(add->device, kVMCI);
            return error;
        default:
            return JOL_E_NOT_SUPPORTED;
    }
}

// ---- USB controllers -------------------------------------------------------------------------

// USB 2 has a host controller of its own, "ehci", beside that of "usb". One request may add or
// remove both, one after the other.
struct UsbChange {
    // The direction is the same for both steps of a request.
    bool add;
    std::string next;  // empty: this is the last step
    // Called once for the whole request, by UsbStepDone, with the status and messages of the last
    // step that ran.
    HotPlugDoneFn done;
    void* data;
};

// Declared early because UsbStepDone and StartUsbChange call on each other.
void StartUsbChange(const std::string& name, UsbChange change);

void UsbStepDone(void* data, int status, const MsgList& messages) {
    // Takes back the object that StartUsbChange allocated, so each step's state is freed here
    // whichever way the function ends.
    const std::unique_ptr<UsbChange> change(static_cast<UsbChange*>(data));
    // A failed first step ends the request: the second isn't tried, and the client gets the status
    // of the first.
    if (status < 0 || change->next.empty()) {
        return change->done(change->data, status, messages);
    }
    // Emptying next before the copy is made marks the following step as the last. Left in place,
    // it would start the same step again and again.
    const std::string next = std::exchange(change->next, {});
    StartUsbChange(next, *change);
}

void StartUsbChange(const std::string& name, UsbChange change) {
    // Read before the move below, after which change shouldn't be relied on.
    const bool add = change.add;
    // Each step gets its own copy on the heap, since it has to last until the callback;
    // UsbStepDone deletes it.
    auto* const data = new UsbChange(std::move(change));
    if (add) {
        Devices_HotAdd(name, Dictionary_Create(), true, UsbStepDone, data);
    } else {
        Devices_HotRemove(name, UsbStepDone, data);
    }
}

JolError AddUsb(const JolPropertyList& device, HotPlugDoneFn done, void* data) {
    const bool usb = IsPresent("usb");
    const bool wantsEhci = GetBool(device, JOL_PROPERTY_EHCI_ENABLED);
    // A request for "ehci" is refused only if that is present already; one without it is refused
    // if "usb" is. Asking for "ehci" beside an existing "usb" therefore adds just the missing one.
    if (wantsEhci ? IsPresent("ehci") : usb) {
        return kNoFreeSlot;
    }
    // With neither present and "ehci" wanted, "usb" is added first and "ehci" follows from
    // UsbStepDone. If "usb" exists, "ehci" is the only step.
    StartUsbChange(
        usb ? "ehci" : "usb",
        {.add = true, .next = wantsEhci && !usb ? "ehci" : "", .done = done, .data = data});
    return JOL_OK;
}

JolError RemoveUsb(const JolPropertyList& device, HotPlugDoneFn done, void* data) {
    const bool usb = IsPresent("usb");
    const bool ehci = IsPresent("ehci");
    // If the client doesn't mention "ehci", it goes along with "usb" whenever it is present.
    bool removeEhci = ehci;
    JolPropertyList_GetBool(device, JOL_PROPERTY_EHCI_ENABLED, 0, &removeEhci);
    if (removeEhci && !ehci) {
        return kUsbHostNotPresent;
    }
    // "usb" can't be removed from under an "ehci" that the client explicitly wants to keep.
    if (ehci && !removeEhci) {
        return kUsbHostStays;
    }
    if (!usb) {
        return kUsbHostNotPresent;
    }
    // The reverse of the order in AddUsb: "ehci" goes first and "usb" after it, so "ehci" is never
    // left without "usb" between the steps.
    StartUsbChange(removeEhci ? "ehci" : "usb",
                   {.add = false, .next = removeEhci ? "usb" : "", .done = done, .data = data});
    return JOL_OK;
}

// ---- Removing --------------------------------------------------------------------------------

JolError NameOfNumbered(const JolPropertyList& device, int32_t property, const char* kind,
                        int count, std::string* name) {
    // Removal never picks a number for the client: a missing one becomes -1 and is refused. The
    // name is written even then, so callers must check the error before they use it.
    const int32_t number = GetInteger(device, property, -1);
    *name = NameOf(kind, number);
    return number >= 0 && number < count ? JOL_OK : JOL_E_INVALID_ARG;
}

JolError NameToRemove(int32_t type, const JolPropertyList& device, std::string* name) {
    switch (type) {
        case JOL_DEVICE_SCSI_CONTROLLER:
            return NameOfNumbered(device, JOL_PROPERTY_CONTROLLER, "scsi", kMaxControllers, name);
        case JOL_DEVICE_SATA_CONTROLLER:
            return NameOfNumbered(device, JOL_PROPERTY_CONTROLLER, "sata", kMaxControllers, name);
        case JOL_DEVICE_NIC:
            return NameOfNumbered(device, JOL_PROPERTY_UNIT, "ethernet", kMaxNics, name);
        case JOL_DEVICE_PCI_PASSTHRU:
            return NameOfNumbered(device, JOL_PROPERTY_UNIT, "pciPassthru", kMaxPciPassthrus, name);
        case JOL_DEVICE_DISK:
        case JOL_DEVICE_CDROM:
        case JOL_DEVICE_GENERIC_SCSI: {
            DiskBus bus;
            const JolError error = GetDiskBus(type, device, &bus);
            // Both numbers are required here, whereas ChooseSlot would search for a missing one.
            const VMAutomationSlot slot = {.bus = GetInteger(device, JOL_PROPERTY_BUS, -1),
                                           .unit = GetInteger(device, JOL_PROPERTY_UNIT, -1)};
            *name = DiskName(bus, slot);
            // An unsupported adapter is reported ahead of a bad place. On a supported one, SCSI
            // 0:15 passes, while SATA 0:30 is an invalid argument because its units end at 29.
            return error != JOL_OK || IsUnit(bus, slot) ? error : JOL_E_INVALID_ARG;
        }
        case JOL_DEVICE_XHCI_CONTROLLER:
            *name = "usb_xhci";
            return JOL_OK;
        // Both kinds of sound device share one name, so either type removes whichever is there.
        case JOL_DEVICE_SOUND_ES1371:
        case JOL_DEVICE_SOUND_HD_AUDIO:
            *name = "sound";
            return JOL_OK;
        case JOL_DEVICE_VMCI:
            *name = "vmci0";
            return JOL_OK;
        default:
            return JOL_E_NOT_SUPPORTED;
    }
}

}  // namespace

// An error return means that no change was started, and done isn't called from here. After JOL_OK
// the outcome comes through done. The slot stays at its default for USB controllers and on errors;
// for devices with a single number, the unit holds it.
JolError VMAutomationHotAddDeviceImpl(int32_t type, const JolPropertyList& device,
                                      int32_t backingType, const JolPropertyList& backing,
                                      HotPlugDoneFn done, void* data, VMAutomationSlot* slot) {
    Log("VMAutomation: Hot add device. type=%d, backing=%d\n", type, backingType);
    *slot = {};
    if (type == JOL_DEVICE_USB_CONTROLLER) {
        return AddUsb(device, done, data);
    }
    NewDevice add = {
        .type = type, .device = device, .backingType = backingType, .backing = backing};
    if (const JolError error = Describe(&add); error != JOL_OK) {
        return error;
    }
    *slot = add.slot;
    // The slot is filled in before this call, so the caller's copy is right even if done runs
    // before the call returns.
    Devices_HotAdd(add.name, std::move(add.settings), true, done, data);
    return JOL_OK;
}

// As with adding, done belongs only to a removal that was started; an error found while working
// out the name is just returned.
JolError VMAutomationHotRemoveDeviceImpl(int32_t type, const JolPropertyList& device,
                                         HotPlugDoneFn done, void* data) {
    Log("VMAutomation: Hot remove device. type=%d\n", type);
    if (type == JOL_DEVICE_USB_CONTROLLER) {
        return RemoveUsb(device, done, data);
    }
    std::string name;
    if (const JolError error = NameToRemove(type, device, &name); error != JOL_OK) {
        return error;
    }
    Devices_HotRemove(name, done, data);
    return JOL_OK;
}
