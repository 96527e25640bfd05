// The device "MKSQEV": its fields, its part of checkpoints, and the last step of the MKS's
// power-on.
//
// Its operations are in mksQEVCommands.cc, the backdoor's commands in mksQEVBackdoor.cc.
#include "mks/main/mksQEV.h"

#include <atomic>

#include "lib/config/configDB.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/vmdbvmcfg/vnc.h"
#include "mks/input/mksInputMain.h"
#include "mks/main/mksControlSocket.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksQEVInt.h"
#include "mks/main/mksRemoteMgr.h"
#include "mks/main/mksScreenShotMgr.h"
#include "mks/main/mksThread.h"
#include "qev/calls/graphics.h"
#include "qev/calls/screen.h"
#include "qev/calls/tools.h"
#include "qev/checkpoint/migrate.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "zorad/modules/MKS.h"

namespace {

// Serves both as the limit that clients see and as the default for the configured maximum.
constexpr int32_t kMaxConnections = 40;

// Set at the end of registration in PowerOn and cleared first in PowerOff. Other threads read it,
// so each function copies it once and returns when it is null.
std::atomic<Device*> mksDevice = nullptr;

constexpr CfgEnumEntry kRenderers[] = {{"automatic", MKSFields::SVGA_RENDERER_AUTOMATIC},
                                       {"hardware", MKSFields::SVGA_RENDERER_HARDWARE},
                                       {"software", MKSFields::SVGA_RENDERER_SOFTWARE},
                                       {nullptr, -1}};
constexpr CfgEnumEntry kKeyboardFilters[] = {{"off", MKSFields::KEYBOARD_FILTER_OFF},
                                             {"allow", MKSFields::KEYBOARD_FILTER_ALLOW},
                                             {"require", MKSFields::KEYBOARD_FILTER_REQUIRE},
                                             {nullptr, -1}};

template <typename Enum>
Enum GetEnum(const char* key, const CfgEnumEntry* table) {
    return static_cast<Enum>(CfgView_GetEnum(ConfigDB_GetCfgView(), key, table));
}

// A password in the configuration is stored beside itself as the key that clients are checked with.
std::optional<std::string> ReadVNCKey() {
    // A password takes precedence over a stored key, so a new password replaces the old key at the
    // next reading. With neither, the result is empty and so is the field vncKey.
    if (std::optional<std::string> password =
            ConfigDB_GetString(nullptr, "RemoteDisplay.vnc.password")) {
        const std::string key = VNC_DeriveKey(&*password);
        ConfigDB_SetString(key.c_str(), "RemoteDisplay.vnc.key");
        return key;
    }
    return ConfigDB_GetString(nullptr, "RemoteDisplay.vnc.key");
}

// Assigns the whole structure, so fields that aren't named here go back to their defaults, among
// them the list of connections and what the guest's tools have reported. Whatever has to survive
// must be filled in afterwards, as Finalize does with the connections.
void ReadFields(MKSFields* fields) {
    *fields = {
        .autoDetect = ConfigDB_GetBool(true, "svga.autodetect"),
        .accel3d = ConfigDB_GetBool(false, "mks.enable3d"),
        .vramSize = static_cast<int32_t>(SVGAGFB_GetVRAMSize()),
        .maxWidth = ConfigDB_GetInt32(2560, "svga.maxWidth"),
        .maxHeight = ConfigDB_GetInt32(1600, "svga.maxHeight"),
        .numDisplays = ConfigDB_GetInt32(1, "svga.numDisplays"),
        .graphicsMemoryKB = ConfigDB_GetInt32(262144, "svga.graphicsMemoryKB"),
        .renderer = GetEnum<MKSFields::Renderer3dType>("mks.use3dRenderer", kRenderers),
        .keyboardAndMouseProfile = ConfigDB_GetString(nullptr, "keyboardAndMouseProfile"),
        .kvmDirectKey = ConfigDB_GetString(nullptr, "fullScreenSwitch.directKey"),
        .keyboardFilter =
            GetEnum<MKSFields::KeyboardFilterType>("mks.keyboardFilter", kKeyboardFilters),
        .remoteDisplayConnectionsLimit = kMaxConnections,
        .maxRemoteDisplayConnections =
            ConfigDB_GetInt32(kMaxConnections, "RemoteDisplay.maxConnections"),
        .fullScreenAtPowerOn = ConfigDB_GetBool(false, "gui.fullScreenAtPowerOn"),
        .fullScreenOnAllHostDisplays = ConfigDB_GetBool(false, "gui.fullScreenOnAllHostDisplays"),
        .vncEnabled = ConfigDB_GetBool(false, "RemoteDisplay.vnc.enabled"),
        .vncPort = ConfigDB_GetInt32(5900, "RemoteDisplay.vnc.port"),
        .vncIP = ConfigDB_GetString(nullptr, "RemoteDisplay.vnc.ip"),
        .vncKey = ReadVNCKey(),
        .vncKeyMapFile = ConfigDB_GetString(nullptr, "RemoteDisplay.vnc.keyMapFile"),
        .vncKeyMap = ConfigDB_GetString("us", "RemoteDisplay.vnc.keyMap"),
    };
    const std::span<const uint8_t> secret = MKSControlSocket_GetSecret();
    fields->mksctrlPipeInfo = {.pipeName = MKSControlSocket_GetName(),
                               .token = {secret.begin(), secret.end()}};
}

// ---- Remote connections ----------------------------------------------------------------------

std::atomic<bool> connectionsScheduled = false;

// The switch has no default, so a compiler can warn when a source is added. A value outside the
// enumeration ends up as RS_INVALID.
MKSFields::RemoteSource SourceOf(const MKSConsoleInfo& console) {
    switch (console.source) {
        case MKSConsoleSource::Port:
            return MKSFields::RS_VNCPORT;
        case MKSConsoleSource::Daemon:
            return MKSFields::RS_AUTHD;
    }
    return MKSFields::RS_INVALID;
}

void PublishConnections() {
    // Cleared before the list is fetched: a change that comes later schedules another run. If it
    // were cleared at the end, a change between the listing and the clearing would never be
    // published.
    connectionsScheduled = false;
    Device* const device = mksDevice;
    if (device == nullptr) {
        return;
    }
    // Fetched before the device's lock is taken, which is then held only while the fields are
    // filled.
    const MKSConsoleListing listing = MKSRemoteMgr_ListConsoles();
    {
        const RecLockScope lock(device->lock);
        MKSFields* const fields = MKS_GetFields(device);
        // The list is rebuilt from nothing each time, so consoles that have gone need no handling
        // of their own.
        fields->perConnection.clear();
        for (const MKSConsoleInfo& console : listing.consoles) {
            fields->perConnection.push_back({.label = console.label,
                                             .source = SourceOf(console),
                                             .userName = console.userName,
                                             .ipAddress = console.address,
                                             .connectedTime = console.connectTimeUs,
                                             .lastInputTime = console.lastInputTimeUs});
        }
        fields->newConnectionCount = listing.added;
        fields->disconnectionCount = listing.removed;
    }
    // Called after the scope above has released the device's lock, as in MKSQEV_SetGuestCaps.
    MKS_Put(device);
    Tools_SetConsoleConnectionCount(static_cast<uint32_t>(listing.consoles.size()));
}

// The guest starts: so every module has powered on. Viewers stay connected through a restart.
void Finalize(Device* device) {
    // The order matters: ReadFields resets the list of connections, so publishing has to follow
    // it, and the MKS thread enters its loop only when the fields are complete.
    ReadFields(MKS_GetFields(device));
    PublishConnections();
    MKS_StartThreadLoop();
}

// ---- Checkpoints -------------------------------------------------------------------------------

void SaveScreen(CheckpointState* state, int index, MKSScreenShot* shot) {
    // The checkpoint calls take addresses, so values of another type go through local copies. The
    // id is cut to 16 bits, and the flag becomes 0 or 1.
    uint16_t id = static_cast<uint16_t>(shot->screen.id);
    uint16_t isPrimary = (shot->screen.flags & SWB_SCREEN_PRIMARY) != 0;
    Checkpoint_Uint16(state, {"checkpoint.mks.displayTopology.displayId", index}, &id);
    Checkpoint_Uint16(state, {"checkpoint.mks.displayTopology.isPrimary", index}, &isPrimary);
    Checkpoint_Int32(state, {"checkpoint.mks.displayTopology.positionX", index}, &shot->screen.x);
    Checkpoint_Int32(state, {"checkpoint.mks.displayTopology.positionY", index}, &shot->screen.y);
}

// Pictures of the screens, for whoever lists the machine's snapshots. Nothing is restored.
int32_t Checkpoint(CheckpointState* state, void*) {
    const CheckpointOperation operation = Checkpoint_GetOperation(state);
    // Each of these cases returns CHECKPOINT_DONE, so going without pictures never makes the
    // checkpoint fail.
    if (!Checkpoint_IsSaving() || operation == CHECKPOINT_OPERATION_MIGRATION ||
        operation == CHECKPOINT_OPERATION_CHANGED_GROUPS || FSR_IsSource() ||
        !ConfigDB_GetBool(true, "checkpoint.mks.saveimage")) {
        return CHECKPOINT_DONE;
    }
    // GL lock first, then the MKS lock, then that of the screen buffers. All three stay held until
    // the function returns, so also while the pictures are written.
    const MKSGLLockScope gl;
    const MKSLockScope lock;
    const ExclLockScope buffers(mksLocks.mksScreenBufferLock);
    std::vector<MKSScreenShot> shots = MKSScreenShotMgr_Capture(MKSScreenShotOf::EachScreen);
    // Written before the pictures, so that a reader knows how many to look for. Without screens, a
    // count of 0 is all that is saved.
    uint32_t count = static_cast<uint32_t>(shots.size());
    Checkpoint_Uint32(state, "checkpoint.mks.numScreenshots", &count);
    for (uint32_t i = 0; i < count; i++) {
        std::vector<uint8_t>& png = shots[i].png;
        // Readers of a single picture look for the first one under its own name.
        Checkpoint_Block(
            state,
            i == 0 ? CheckpointItem("imageData") : CheckpointItem("checkpoint.mks.screenshot", i),
            png.data(), png.size());
        // With two screens the pictures are "imageData" and "checkpoint.mks.screenshot" with index
        // 1; index 0 of the latter isn't used. The topology items do start at 0, so index i
        // describes picture i in both cases.
        SaveScreen(state, static_cast<int>(i), &shots[i]);
    }
    return CHECKPOINT_DONE;
}

// While the machine is stunned nothing reaches the guest; before a suspend the user gets the input
// back.
int32_t Sync(CheckpointState* state, void*) {
    const CheckpointMode mode = Checkpoint_GetMode();
    // For a suspend, this runs when stunning and again at the continue sync. MKS_Release is told
    // which one it is: true only for stunning.
    if (Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_SUSPEND &&
        (mode == CHECKPOINT_MODE_STUNNING || mode == CHECKPOINT_MODE_CONTINUE_SYNC)) {
        const MKSLockScope lock;
        MKS_Release(mode == CHECKPOINT_MODE_STUNNING);
    }
    // Unlike the release above, the pause applies to every operation, not just a suspend. Each
    // pause needs one of the two later modes to lift it, or the input would stay held back.
    if (mode == CHECKPOINT_MODE_STUNNING) {
        MKSInput_SetDrainPaused(true);
    } else if (mode == CHECKPOINT_MODE_RESTORE_SYNC || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        MKSInput_SetDrainPaused(false);
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint, .sync = Sync, .saveNeeded = Checkpoint_SaveNotNeeded};

// ---- Power -------------------------------------------------------------------------------------

void PowerOff(Device* device) {
    // Comes before the device is taken down, so that calls from now on find null and return.
    mksDevice = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff, .postPowerOn = Finalize};

// Powering off goes through kDeviceOps, and Finalize follows as the step after power-on. Until
// then the fields haven't been read from the configuration.
bool PowerOn() {
    auto* const device = new Device("MKSQEV", &kDeviceOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = MKS_GetZoradClass();
    // Lock, class and checkpoint operations are all set before the device is registered, since
    // others can reach it from then on.
    device->checkpointOps = &kCheckpointOps;
    Device_Register(device);
    mksDevice = device;
    // A flag left over from an earlier power-on, whose run never came, would make
    // MKSQEV_PublishConnections believe that one is pending, and nothing would be published again.
    connectionsScheduled = false;
    MKSQEV_RegisterBackdoorCommands();
    // A machine that is being restored starts with its input held back; Sync lets it go at
    // CHECKPOINT_MODE_RESTORE_SYNC.
    if (Checkpoint_IsRestoring()) {
        MKSInput_SetDrainPaused(true);
    }
    return true;
}

POWERON_ROW(124, "MKSQEV", PowerOn, nullptr);

}  // namespace

void MKSQEV_SetGuestCaps(const MKSGuestCaps& caps) {
    // Without a device the report is dropped, not kept for later.
    Device* const device = mksDevice;
    if (device == nullptr) {
        return;
    }
    {
        const RecLockScope lock(device->lock);
        MKSFields* const fields = MKS_GetFields(device);
        // An empty value writes the field's own content back to it.
        const auto set = [](std::optional<bool> value, bool* field) {
            *field = value.value_or(*field);
        };
        set(caps.resolutionSet, &fields->resolutionSetSupported);
        set(caps.topologySet, &fields->displayTopologySetSupported);
        set(caps.topologyModesSet, &fields->displayTopologyModesSetSupported);
        set(caps.globalOffset, &fields->displayGlobalOffsetSupported);
    }
    MKS_Put(device);
}

void MKSQEV_PublishConnections() {
    // The device is tested first, so the flag isn't set when there is nothing to publish to. If
    // the flag was already set, the pending run will list this change too: ten quick changes can
    // end in a single run.
    if (mksDevice != nullptr && !connectionsScheduled.exchange(true) &&
        !MKSRole_RunOnMainThread(PublishConnections)) {
        // No run will come to clear the flag, so it is cleared here and the next change can try
        // again.
        connectionsScheduled = false;
    }
}
