/*
 * Turns the guest's file server on and off while the machine runs, and keeps its handle counter
 * across both and across checkpoints. Power-on registers the device and then goes through
 * HgfsServerManager_ChangeState, as later changes do; that publishes the new state and calls Start
 * or Stop. All share the manager, whose running member is null while the server is off.
 */
#include "management/tools/hgfs/hgfsServerManager.h"

#include <algorithm>
#include <map>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/strUtil.h"
#include "management/tools/hgfs/hgfsChannel.h"
#include "management/tools/hgfs/sharePolicy.h"
#include "management/tools/rpc/guestWork.h"
#include "qev/calls/tools.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/vmdb/qevVmdb.h"
#include "zorad/modules/HGFS.h"

namespace {

constexpr char kDisable[] = "isolation.tools.hgfs.disable";

struct ChannelRow {
    const char* name;
    std::unique_ptr<HgfsChannel> (*create)(HgfsServer* server);
};
constexpr ChannelRow kChannels[] = {{"backdoor", HgfsBackdoor_Create}, {"vmci", HgfsVmci_Create}};

// What there is while the server is on. Members end in the reverse order.
struct Running {
    // Runs before any member ends, so the policy is closed while the server still exists. The
    // policy is null when Start couldn't create it.
    ~Running() {
        if (policy != nullptr) {
            policy->Close();
        }
    }

    std::shared_ptr<HgfsSharePolicy> policy;
    std::unique_ptr<HgfsServer> server;
    // Compares the pointers, not the text, which works because the keys are the names in
    // kChannels. The channels stand last since they point to the server and must end before it.
    std::map<const char*, std::unique_ptr<HgfsChannel>> channels;  // by name
};

// Main thread; a reset comes on any, with the virtual CPUs paused.
struct Manager {
    Device* device = nullptr;
    std::unique_ptr<Running> running;  // null: the server is off
    uint32_t handleCounter = 0;        // while it is off
};
Manager manager;

HgfsServerConfig GetServerConfig() {
    HgfsServerConfig config = {.flags = 0};
    if (ConfigDB_GetBool(false, "hgfs.alwaysUseHostTime")) {
        config.flags |= HGFS_CONFIG_HOST_TIME;
    }
    // Whatever isn't "max", in upper or lower case, sets the flag, and so does a missing setting.
    if (!StrUtil_EqualsNoCase(*ConfigDB_GetString("min", "tools.hgfs.volumeInfoType"), "max")) {
        config.flags |= HGFS_CONFIG_LEAST_SPACE;
    }
    if (ConfigDB_GetBool(false, "isolation.tools.hgfs.shareAllHostDrives.enable")) {
        config.flags |= HGFS_CONFIG_WHOLE_HOST;
    }
    const int32_t nodes = ConfigDB_GetInt32(30, "hgfs.fdCache.maxNodes");
    // At least one node: without the bound, a setting of -1 would turn into 4294967295.
    config.maxCachedNodes = static_cast<uint32_t>(std::max(nodes, 1));
    return config;
}

bool Publish(bool enabled) {
    return QEVVmdb_Publish("HgfsServerManagerVmdbSet", [=](VmdbCtx* context) {
        return Vmdb_SetBool(context, "qev/guestTools/currentStatus/hgfsEnabled", enabled);
    });
}

std::unique_ptr<Running> Start() {
    auto running = std::make_unique<Running>();
    running->policy = HgfsSharePolicy::Create([] {
        // While Start still runs, manager.running is null, so a call that comes this early does
        // nothing.
        if (manager.running != nullptr) {
            HgfsChannel_Close(manager.running->server->InvalidateObjects());
        }
    });
    if (running->policy == nullptr) {
        return nullptr;
    }
    running->server = std::make_unique<HgfsServer>(running->policy, GetServerConfig());
    // Set before there is a channel, so that no request can open a file with a handle that an
    // earlier server gave out.
    running->server->SetHandleCounter(manager.handleCounter);
    for (const ChannelRow& row : kChannels) {
        std::unique_ptr<HgfsChannel> channel;
        if (ConfigDB_GetBool(true, "isolation.tools.hgfs.channel.%s", row.name)) {
            channel = row.create(running->server.get());
        }
        if (channel != nullptr) {
            Log("%s: HGFS [%s] channel ACTIVATED.\n", "HgfsChannelActivateChannel", row.name);
            running->channels[row.name] = std::move(channel);
        }
    }
    // A server that no channel reaches is of no use: it ends here, and the caller sees a failure.
    return running->channels.empty() ? nullptr : std::move(running);
}

void Stop() {
    if (manager.running != nullptr) {
        // The counter has to be read before the server goes; the next Start passes it on.
        manager.handleCounter = manager.running->server->GetHandleCounter();
        for (auto& [name, channel] : manager.running->channels) {
            channel.reset();
            Log("%s: HGFS [%s] channel DEACTIVATED.\n", "HgfsChannelDeactivateChannel", name);
        }
        manager.running.reset();
    }
}

void Reset(Device*) {
    if (manager.running != nullptr) {
        for (const auto& [name, channel] : manager.running->channels) {
            // The channels themselves stay, and the guest's next request connects them again.
            channel->Disconnect();
        }
    }
}

// Open files end with the machine that is saved, but a restored guest still has their handles: no
// new file may get one of them.
int32_t Checkpoint(CheckpointState* state, void*) {
    HgfsServer* const server = manager.running == nullptr ? nullptr : manager.running->server.get();
    uint32_t counter = server == nullptr ? manager.handleCounter : server->GetHandleCounter();
    // Saves the counter, or replaces it when restoring. It then goes to both places, so that it
    // holds whether the server is on now or is started later.
    Checkpoint_Uint32(state, "hgfs.handlecounter", &counter);
    if (Checkpoint_IsRestoring()) {
        manager.handleCounter = counter;
        if (server != nullptr) {
            server->SetHandleCounter(counter);
        }
    }
    return CHECKPOINT_DONE;
}

void HgfsServerManagerPowerOff(Device* device) {
    Stop();
    // Clears the counter that Stop has just kept, so the next run begins at 0. Without a device,
    // the server can't be turned on until the next power-on.
    manager = {};
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = HgfsServerManagerPowerOff, .reset = Reset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

bool HgfsServerManager_PowerOn() {
    GuestWork_PowerOn();
    auto* const device = new Device("Hgfs", &kDeviceOps);
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &kCheckpointOps;
    device->zoradClass = HGFS_GetZoradClass();
    Device_Register(device);
    manager.device = device;
    HGFS_Publish();
    // Needed because HgfsServerManager_ChangeState returns at once, without publishing, when the
    // server is to stay off.
    Publish(false);  // whatever an earlier run of the machine has left
    return HgfsServerManager_ChangeState(!ConfigDB_GetBool(true, kDisable));
}

}  // namespace

POWERON_ROW(123, "Hgfs", HgfsServerManager_PowerOn, nullptr);

bool HgfsServerManager_ChangeState(bool enable) {
    if (enable == (manager.running != nullptr)) {
        return true;
    }
    // A global setting can't be overruled: if it has disable = TRUE, enabling compares true with
    // true and is refused, while disabling passes. Publishing comes last, so a refused change
    // leaves no trace.
    if (manager.device == nullptr ||
        (ConfigDB_IsDefinedInDictionary(ConfigLayer::Global, kDisable) &&
         enable == ConfigDB_GetBool(true, kDisable)) ||
        !Publish(enable)) {
        return false;
    }
    if (enable) {
        manager.running = Start();
        if (manager.running == nullptr) {
            Log("%s: Failed to register the HGFS server.\n", __func__);
            // The state was published before the start, so it is taken back.
            Publish(false);
            return false;
        }
    } else {
        Stop();
    }
    Tools_BroadcastOption("mapRootHgfsShare");
    Tools_SetSpecialGuestShellFolders();
    return true;
}
