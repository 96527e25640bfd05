// Settings, of the device and of all machines:
//
//     vmci0.id              the machine's context; the last bytes of its UUID unless set
//     vmci0.idPolicy        what happens when another machine has it: "regenerate", "fail" or "ask"
//     vmci.filter.enable    restricts the guest to
//     vmci.filter.filters   these rules (vmciFilterParse.h)
#include "devices/crosstalk/vmci.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

#include "devices/crosstalk/vmciFilter.h"
#include "devices/crosstalk/vmciInt.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/poll/poll.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/config/uuidQEV.h"
#include "qev/main/host/vmciUser.h"
#include "zorad/modules/VMCI.h"

// Set once PowerOn has succeeded and cleared by Stop. Calls from outside test it under the default
// device lock to learn whether there is a device.
VMCIDevice* vmciCurrentDevice = nullptr;

namespace {

constexpr uint32_t kFirstContextId = 16;  // lower ones are reserved

// Guarded by the default device lock, like the subscriptions.
struct Handler {
    VMCIDatagramFn function;
    void* data;
};
// Slot 0 belongs to VMCI_FIRST_FREE_RESOURCE. A null function marks a free slot.
std::array<Handler, VMCI_NUM_RESOURCES - VMCI_FIRST_FREE_RESOURCE> handlers = {};

struct Subscription {
    uint32_t id;
    VMCIEvent event;
    VMCIEventFn callback;
    void* data;
};
std::vector<Subscription> subscriptions;
// Incremented before use, so the first subscription gets 1.
uint32_t lastSubscription = 0;

// Null for a resource outside the free range, which callers have to check before they use the
// slot.
Handler* HandlerOf(uint32_t resource) {
    const bool isFree = resource >= VMCI_FIRST_FREE_RESOURCE && resource < VMCI_NUM_RESOURCES;
    return isFree ? &handlers[resource - VMCI_FIRST_FREE_RESOURCE] : nullptr;
}

// Relies on the values of these events being contiguous, 3 to 6. Those meant for the guest alone,
// 0 and 2, fall outside.
bool IsProcessEvent(VMCIEvent event) {
    return event >= VMCI_EVENT_PEER_ATTACHED && event <= VMCI_EVENT_MEMORY_OFF;
}

// ---- The context -------------------------------------------------------------------------------

// Empty when the machine can't have the device.
std::optional<uint32_t> ChooseContextId(const std::string& name) {
    // The default of -1 turns into 0xFFFFFFFF, which is kVMCINoId, so an explicit -1 counts as
    // unset as well.
    const auto configured = static_cast<uint32_t>(ConfigDB_GetInt32(-1, "%s.id", name.c_str()));
    if (configured != kVMCINoId) {
        if (configured >= kFirstContextId) {
            return configured;
        }
        Log("VMCI: Using reserved VMCI context id %d. Please use a context id above %d.\n",
            configured, kFirstContextId);
        Msg_AppendFormatted(
            "@&!*@*@(msg.vmci.reserved.id)You are using a reserved context ID 0x%x. Use a context "
            "ID above 0x%x.\n\n",
            configured, kFirstContextId);
        return {};
    }
    const std::optional<UUID> uuid = UUIDQEV_GetBiosUUID();
    if (!uuid) {
        Msg_AppendFormatted("@&!*@*@(msg.vmci.uuid.failedGetBiosUUID)Invalid VM UUID.\n\n");
        return {};
    }
    // Moves ids that have a special meaning out of the way: last bytes of 00 00 00 05 give 5,
    // which is raised to 16, and FF FF FF FF gives 0xFFFFFFFE, since all ones means no id.
    const auto id = LoadBigEndian<uint32_t>(uuid->data() + 12);
    return id == kVMCINoId ? id - 1 : std::max(id, kFirstContextId);
}

// Another machine has the id that this one wants: whether it goes on with the new one.
bool AcceptOtherId(const std::string& name, uint32_t wanted, uint32_t given) {
    // Only "regenerate", or "ask" answered with Continue, returns true. An unknown policy is
    // logged and then refuses, just as "fail" does.
    const std::string policy = *ConfigDB_GetString("regenerate", "%s.idPolicy", name.c_str());
    if (StrUtil_EqualsNoCase(policy, "regenerate")) {
        Log("VMCI: Powering on with VMCI context id 0x%x and policy %s.\n", given, policy.c_str());
        return true;
    }
    if (StrUtil_EqualsNoCase(policy, "ask")) {
        constexpr const char* kButtons[] = {"@&!*@*@(button.vmci.cancel)Cancel",
                                            "@&!*@*@(button.vmci.continue)Continue", nullptr};
        // The index of the button in kButtons.
        constexpr unsigned kContinue = 1;
        if (MsgQuestion(kButtons, kContinue,
                        "@&!*@*@(msg.vmci.collision)This virtual machine is using a VMCI context "
                        "ID that is already in use.\n\nIf you continue a new context ID (0x%x) is "
                        "used and the old context ID (0x%x) is deleted.\n\n",
                        given, wanted) == kContinue) {
            return true;
        }
    } else if (StrUtil_EqualsNoCase(policy, "fail")) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vmci.cid.fail)Failed to power on due to VMCI context ID collision using "
            "context ID 0x%x and policy %s.\n\n",
            wanted, policy.c_str());
    } else {
        Log("VMCI: Invalid VMCI context id policy %s.\n", policy.c_str());
    }
    Log("VMCI: Couldn't use context id 0x%x.\n", wanted);
    return false;
}

bool OpenContext(VMCIDevice* device) {
    const std::optional<uint32_t> wanted = ChooseContextId(device->name);
    if (!wanted) {
        return false;
    }
    if (!ConfigDB_NotSet("%s.unrestricted", device->name.c_str())) {
        Log("VMCI: Obsolete unrestricted setting was ignored.\n");
    }
    device->contextId = *wanted;
    // The id is passed by address and may come back changed. The comparison with the wanted one
    // below is how a collision is noticed.
    device->hostDevice = VMMon_VMCIInit(&device->contextId, 0);
    if (device->hostDevice < 0) {
        Log("VMCI: Failed to open handle to vmci.\n");
        return false;
    }
    if (device->contextId != *wanted && !AcceptOtherId(device->name, *wanted, device->contextId)) {
        return false;
    }
    // Saved only once the id is accepted, so a refusal leaves the setting alone. From then on the
    // machine asks for this id, even if it was first derived from the UUID.
    ConfigDB_SetInt32(static_cast<int32_t>(device->contextId), "%s.id", device->name.c_str());
    ConfigDB_WriteConfig();
    return true;
}

// ---- Filters -----------------------------------------------------------------------------------

bool InstallFilters(VMCIDevice* device) {
    // With filtering off the rules aren't even installed, so a bad rule text can't keep the
    // machine from powering on.
    device->isFiltering = HWVersionQEV_ConfigGetBool("vmci.filter.enable");
    return !device->isFiltering ||
           VMCIFilter_Install(*ConfigDB_GetString("", "vmci.filter.filters"));
}

bool VMCIDevice_SetFiltering(Device* record, bool enable, const std::optional<std::string>& text) {
    // Comes before any change, so that rules which can't be installed leave the device's flag and
    // the configuration as they were. A missing text counts as an empty one, which also removes
    // the stored rules below.
    if (!VMCIFilter_Install(text.value_or(""))) {
        Msg_AppendFormatted("@&!*@*@(msg.vmci.filter.notSet)Could not set the VMCI filter.");
        return false;
    }
    static_cast<VMCIDevice*>(record)->isFiltering = enable;
    if (text.value_or("").empty()) {
        ConfigDB_Unset("vmci.filter.filters");
    } else {
        ConfigDB_SetString(text->c_str(), "vmci.filter.filters");
    }
    // With the setting removed, the next line reads the default. The setting is written back only
    // if it has to differ: with a default of false, enabling stores true, while disabling leaves
    // no entry.
    ConfigDB_Unset("vmci.filter.enable");
    if (HWVersionQEV_ConfigGetBool("vmci.filter.enable") != enable) {
        ConfigDB_SetBool(enable, "vmci.filter.enable");
    }
    ConfigDB_WriteConfig();
    VMCI_Publish();
    return true;
}

// Whether filtering is on comes from the device itself; the other fields are read from the
// configuration.
void GetFields(Device* record, VMCIFields* fields) {
    const char* const name = record->name.c_str();
    fields->current = {.id = ConfigDB_GetInt32(-1, "%s.id", name),
                       .filterEnable = static_cast<VMCIDevice*>(record)->isFiltering,
                       .filters = ConfigDB_GetString("", "vmci.filter.filters"),
                       .present = ConfigDB_GetBool(false, "%s.present", name),
                       .unrestricted = ConfigDB_GetBool(false, "%s.unrestricted", name),
                       .pciSlotNumber = ConfigDB_GetInt32(-1, "%s.pciSlotNumber", name)};
}

// ---- Power -------------------------------------------------------------------------------------

constexpr PollClassMask kPollClasses = PollMaskMain;
// Start adds the callback and Stop removes it with these same flags, so that both calls name the
// same callback.
constexpr uint32_t kPollFlags = PollFlagPeriodic | PollFlagRead | PollFlagNoVMLock;

// Serves power-off and also a Start that failed at any step, so it can't assume that everything
// was set up. The poll callback goes first, so that the host's events don't reach a device whose
// queue pairs and doorbells are already gone.
void Stop(VMCIDevice* device) {
    const RecLockScope lock(device->lock);
    // A negative descriptor means that Start never got as far as adding the callback.
    if (device->hostDevice >= 0) {
        Poll_CallbackRemove(kPollClasses, kPollFlags, VMCIPollHost, device, PollDevice);
    }
    VMCIQueuePairs_ReleaseAll();
    VMCIUnlinkAllDoorbells(device);
    VMCIFilter_Uninstall();
    PCIDevice_Unregister(&device->pci);
    vmciCurrentDevice = nullptr;
}

void PowerOff(Device* record) {
    Stop(static_cast<VMCIDevice*>(record));
    Device_DefaultPowerOff(record);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .reset = [](Device* record) { VMCIPCIReset(static_cast<VMCIDevice*>(record)); },
};

bool Start(VMCIDevice* device) {
    // Until a request has been answered, the result registers hold this error.
    device->resultLow = device->resultHigh = static_cast<uint32_t>(VMCI_ERROR_NOT_INITIALIZED);
    device->hostCapabilities = VMCI_CAPABILITY_DATAGRAM;
    if (HWVersionQEV_ConfigGetBool("vmci.notifications")) {
        device->hostCapabilities |= VMCI_CAPABILITY_NOTIFICATION;
    }
    if (HWVersionQEV_ConfigGetBool("mmu.pa44")) {
        device->hostCapabilities |= VMCI_CAPABILITY_PPN64;
    }
    if (!VMCIPCIInit(device)) {
        Log("VMCI: Failed to initialize VMCI PCI space.\n");
        return false;
    }
    // The order matters: polling needs the descriptor that OpenContext obtains, and it begins only
    // after the filters are in place. The first failure ends the chain, and PowerOn then calls
    // Stop.
    return OpenContext(device) && InstallFilters(device) &&
           Poll_Callback(kPollClasses, kPollFlags, VMCIPollHost, device, PollDevice,
                         device->hostDevice, device->lock) == PollSuccess;
}

bool PowerOn(const std::string& name, int, Device** result) {
    auto device = std::make_unique<VMCIDevice>(name, &kDeviceOps);
    // Must be set before Start, which hands the lock to the poll callback, and before Stop, which
    // takes it.
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &vmciCheckpointOps;
    device->zoradClass = VMCI_GetZoradClass();
    if (!Start(device.get())) {
        // Undoes the partial start while the device still exists; the unique_ptr frees it on
        // return.
        Stop(device.get());
        return false;
    }
    device->isActive = true;
    // Published only now, so outside calls answer VMCI_ERROR_NO_DEVICE while the start can still
    // fail. Ownership then passes to the caller through *result.
    vmciCurrentDevice = device.get();
    *result = device.release();
    Device_Register(*result);
    return true;
}

}  // namespace

const ZoradVTable_VMCI _zoradvtable_VMCI = {.fieldsGet = GetFields,
                                            .SetFiltering = {.sync = VMCIDevice_SetFiltering}};

ADAPTER_CLASS_FUNCTIONS(vmci0, nullptr, PowerOn, nullptr);

// Lays out the 24-byte header as destination, source and payload length, eight bytes each, all
// little-endian. A payload of 5 bytes makes a datagram of 29.
std::vector<uint8_t> VMCIEncode(const VMCIMessage& message) {
    std::vector<uint8_t> datagram(kVMCIDatagramHeader + message.payload.size());
    StoreLittleEndian(datagram.data(), message.destination.Word());
    StoreLittleEndian(datagram.data() + 8, message.source.Word());
    StoreLittleEndian<uint64_t>(datagram.data() + 16, message.payload.size());
    std::ranges::copy(message.payload, datagram.begin() + kVMCIDatagramHeader);
    return datagram;
}

// The datagram must hold at least the header. The payload is whatever follows it, not what the
// length field says, so callers pass a span that ends with the datagram. It is a view, valid only
// as long as the caller's bytes are.
VMCIMessage VMCIDecode(std::span<const uint8_t> datagram) {
    return {VMCIHandle::FromWord(LoadLittleEndian<uint64_t>(datagram.data())),
            VMCIHandle::FromWord(LoadLittleEndian<uint64_t>(datagram.data() + 8)),
            datagram.subspan(kVMCIDatagramHeader)};
}

bool VMCIHasHandler(uint32_t resource) {
    const Handler* const handler = HandlerOf(resource);
    return handler != nullptr && handler->function != nullptr;
}

int32_t VMCICallHandler(uint32_t resource, const VMCIMessage& message) {
    if (!VMCIHasHandler(resource)) {
        GUEST_LOG("VMCIDatagram: Destination resource %d unsupported.\n", resource);
        return VMCI_ERROR_DST_UNREACHABLE;
    }
    // Copied, so the handler may destroy its own registration while it runs.
    const Handler handler = *HandlerOf(resource);
    return handler.function(handler.data, message);
}

bool VMCIDevice_IsPresent() { return vmciCurrentDevice != nullptr; }

uint32_t VMCIDevice_GetContextId() {
    const RecLockScope lock(Device_GetDefaultLock());
    return vmciCurrentDevice == nullptr ? kVMCINoId : vmciCurrentDevice->contextId;
}

int32_t VMCIDevice_CreateDatagramHandle(uint32_t resource, VMCIDatagramFn function, void* data,
                                        VMCIHandle* handle) {
    const RecLockScope lock(Device_GetDefaultLock());
    Handler* const handler = HandlerOf(resource);
    *handle = kVMCINoHandle;
    // By now *handle is kVMCINoHandle, so callers find a defined value there on every error. The
    // device is checked before the arguments: without one, even a bad resource gets
    // VMCI_ERROR_NO_DEVICE.
    if (vmciCurrentDevice == nullptr) {
        return VMCI_ERROR_NO_DEVICE;
    }
    if (handler == nullptr || function == nullptr) {
        return VMCI_ERROR_INVALID_ARGS;
    }
    if (handler->function != nullptr) {
        return VMCI_ERROR_ALREADY_EXISTS;
    }
    *handler = {function, data};
    *handle = {kVMCIHostContext, resource};
    return VMCI_SUCCESS;
}

// Looks at the resource alone and ignores the context. It needs no device, so an owner can still
// give up its resource after power-off.
int32_t VMCIDevice_DestroyDatagramHandle(VMCIHandle handle) {
    const RecLockScope lock(Device_GetDefaultLock());
    if (!VMCIHasHandler(handle.resource)) {
        return VMCI_ERROR_NOT_FOUND;
    }
    *HandlerOf(handle.resource) = {};
    return VMCI_SUCCESS;
}

int32_t VMCIDevice_SendDatagram(const VMCIMessage& message) {
    const RecLockScope lock(Device_GetDefaultLock());
    if (vmciCurrentDevice == nullptr) {
        return VMCI_ERROR_NO_DEVICE;
    }
    // The limit includes the header, which leaves 69632 - 24 = 69608 bytes for the payload.
    if (message.payload.size() > kVMCIMaxDatagram - kVMCIDatagramHeader) {
        return VMCI_ERROR_INVALID_ARGS;
    }
    VMCIMessage sent = message;
    // A sender that names only its resource gets this process's context filled in. A source of
    // kVMCINoHandle, with neither number set, goes out unchanged.
    if (sent.source.context == kVMCINoId && sent.source.resource != kVMCINoId) {
        sent.source.context = kVMCIHostContext;
    }
    const int32_t result = VMCIQueueForGuest(vmciCurrentDevice, VMCIEncode(sent));
    if (result < 0) {
        GUEST_LOG("VMCIDatagram: Failed to queue datagram (%d).\n", result);
    }
    return result;
}

// *id is written only on success.
int32_t VMCIDevice_SubscribeEvent(VMCIEvent event, VMCIEventFn callback, void* data, uint32_t* id) {
    const RecLockScope lock(Device_GetDefaultLock());
    if (vmciCurrentDevice == nullptr) {
        return VMCI_ERROR_NO_DEVICE;
    }
    if (!IsProcessEvent(event) || callback == nullptr) {
        return VMCI_ERROR_INVALID_ARGS;
    }
    *id = ++lastSubscription;
    subscriptions.push_back({*id, event, callback, data});
    return VMCI_SUCCESS;
}

int32_t VMCIDevice_UnsubscribeEvent(uint32_t id) {
    const RecLockScope lock(Device_GetDefaultLock());
    // The number of entries removed tells whether the id was known.
    return std::erase_if(subscriptions, [=](const Subscription& item) { return item.id == id; }) !=
                   0
               ? VMCI_SUCCESS
               : VMCI_ERROR_NOT_FOUND;
}

// Without subscribers, or without a device, this still succeeds; only an event outside 3 to 6 is
// an error.
int32_t VMCIDevice_DispatchEvent(VMCIEvent event, VMCIHandle handle) {
    if (!IsProcessEvent(event)) {
        return VMCI_ERROR_UNKNOWN_EVENT;
    }
    const RecLockScope lock(Device_GetDefaultLock());
    // The loop runs over a copy because callbacks run with the recursive lock held and may change
    // the list, which would invalidate its iterators. So a subscription that an earlier callback
    // has ended is still called in this round, and its data must last until then. One that is
    // added waits for the next event.
    for (const Subscription& item : std::vector(subscriptions)) {  // a callback may end its own
        if (item.event == event) {
            item.callback(item.data, event, handle);
        }
    }
    return VMCI_SUCCESS;
}
