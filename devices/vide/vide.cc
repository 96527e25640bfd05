// The IDE controller's life: its channels and drives come at power-on and go at power-off.
#include <memory>

#include "devices/cdrom/scsiCdrom.h"
#include "devices/scsi/adapterClasses.h"
#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "devices/scsi/scsiDisk.h"
#include "devices/vide/videInt.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"
#include "vmcore/channel.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/userCalls.h"

namespace {

constexpr uint32_t kLockRank = 1205;
constexpr uint32_t kAdapterNumber = 1;  // the one adapter takes the index of "ide1"

constexpr struct {
    uint16_t baseAddr;
    uint16_t irq;
} kLegacyChannels[kVIDEChannels] = {{0x1F0, 14}, {0x170, 15}};

void PowerOff(Device* device) {
    auto* const controller = static_cast<VIDEController*>(device);
    HBACommon_UnregisterAdapter(controller);
    for (const VIDEUnit& unit : controller->units) {
        if (unit.disk != nullptr) {
            Disk_CancelDelayedContinuation(unit.disk);
        }
    }
    VIDEPCIExit(controller);
    Device_DefaultPowerOff(controller);
}

// A reset of the machine leaves the controller as it is; the firmware resets the drives.
constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff};

VIDEController* CreateController() {
    auto controller = std::make_unique<VIDEController>();
    HBACommon_RegisterAdapter(controller.get(), &controller->shared->lock, kLockRank);
    const int monitorChannel = Channel_Register("VIDE", 0);
    VERIFY(monitorChannel >= 0);
    controller->shared->monitorChannel = static_cast<uint16_t>(monitorChannel);
    if (!VIDEPCIInit(controller.get())) {
        HBACommon_UnregisterAdapter(controller.get());
        return nullptr;
    }
    Device_Register(controller.get());
    return controller.release();
}

bool VIDEUserCreateChannel(const std::string& name, int instance, Device** device) {
    if (ConfigDB_GetBool(false, "%s:1.present", name.c_str()) &&
        !ConfigDB_GetBool(false, "%s:0.present", name.c_str())) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.slavenomaster)The IDE device (disks/CD-ROM) configuration is "
            "incorrect. There is an IDE slave with no master at 'ide%d:1'. This configuration does "
            "not work correctly in virtual machines. Move the disk/CD-ROM from 'ide%d:1' to "
            "'ide%d:0' using the configuration editor.\n",
            instance, instance, instance);
        return false;
    }
    VIDEController* controller = VIDEGetController();
    if (controller == nullptr && (controller = CreateController()) == nullptr) {
        return false;
    }
    VIDEChannel& channel = controller->shared->channels[instance];
    channel.baseAddr = kLegacyChannels[instance].baseAddr;
    channel.irq = kLegacyChannels[instance].irq;
    *device = controller;
    return true;
}

VIDEUnit& UnitOf(VIDEController* controller, const DiskHandle& disk) {
    return controller->Unit(disk.bus, disk.target);
}

bool VIDEUserInitDrive(const std::string& name, int, Device* parent, Device** device) {
    auto* const controller = static_cast<VIDEController*>(parent);
    DiskHandle* const disk = Disk_HandleLookupFromName(name);
    if (disk == nullptr) {
        return ConfigDB_GetBool(false, "disk.powerOnWithDisabledDisk");
    }
    VIDEUnit& unit = UnitOf(controller, *disk);
    std::unique_ptr<SCSIDevice> target =
        Disk_IsCDROM(disk) ? ATAPICdrom_Create(name, controller->bus, unit.target)
                           : SCSIDisk_CreateDisk(name, controller->bus, unit.target);
    if (target == nullptr) {
        Log("VIDE: %s failed to initialize\n", name.c_str());
        return false;
    }
    SCSI_SetDevice(controller->bus, unit.target, std::move(target));
    disk->pacing.continuations = kVIDEContinuations;
    disk->pacing.delayLock = controller->lock;
    disk->pacing.action.channel = static_cast<uint8_t>(disk->bus);
    unit.disk = disk;
    unit.identity = ATAIdentity_Build(ATAController::IDE, disk);

    VIDEDrive& drive = *unit.drive;
    drive.present = 1;
    drive.atapi = Disk_IsCDROM(disk) ? VIDE_PHASE_IDLE : VIDE_NO_PACKET_DEVICE;
    drive.sectorSize = Disk_IsCDROM(disk) ? kCDROMSectorSize : disk->logicalSectorSize;
    drive.powerMode = ATA_POWER_ACTIVE;
    drive.geometry = ATAIdentity_GetGeometry(unit.identity);
    VIDEPublishIdentity(&unit);
    VIDESharedResetDrive(&drive);
    if (ConfigDB_GetBool(true, "%s.dmaCapable", name.c_str())) {
        unit.channel->bmStatus |= drive.number == 0 ? kVIDEBMDrive0Capable : kVIDEBMDrive1Capable;
    }
    *device = disk;
    return true;
}

void VIDEUserHandleMonitorRequest(UserCallBlock* block) {
    const VIDERequest request = *block->As<VIDERequest>();
    VIDEController* const controller = VIDEGetController();
    VERIFY(controller != nullptr && request.channel < kVIDEChannels &&
           request.drive < kVIDEDrivesPerChannel);
    const HBALockScope scope(controller->lock);
    VIDEUnit& unit = controller->Unit(request.channel, request.drive);
    VERIFY(unit.disk != nullptr);
    VIDEUserHandleRequest(&unit, request);
}

}  // namespace

VIDEController::VIDEController()
    : HBAAdapter("vide", &kDeviceOps, StorageKind::IDE, kAdapterNumber), shared(kSharedVIDE.Get()) {
    checkpointOps = &VIDE_CheckpointOps;
    lockAfterVMLock = true;
    for (uint32_t i = 0; i < kVIDEChannels; i++) {
        VIDEChannel& record = shared->channels[i];
        record = {.number = i, .bmDrive = kVIDENoDrive, .portOwner = IOSpace_NewOwnerId()};
        uint64_t page = reinterpret_cast<uintptr_t>(buffers[i].bytes) / kPageSize;
        for (uint64_t& entry : record.bufferPages) {
            entry = page++;
        }
        for (uint32_t j = 0; j < kVIDEDrivesPerChannel; j++) {
            record.drives[j] = {.number = j, .command = ATA_NO_COMMAND};
            Unit(i, j) = {this, &record, &record.drives[j], i * kVIDEDrivesPerChannel + j};
        }
    }
}

VIDEController* VIDEGetController() {
    return static_cast<VIDEController*>(
        HBACommon_GetAdapter(HBACommon_AdapterIndex(StorageKind::IDE, kAdapterNumber)));
}

void VIDEPublishIdentity(VIDEUnit* unit) {
    unit->drive->enabledFeatures = unit->identity.words[ATA_ID_ENABLED_2];
    unit->drive->multipleCount = static_cast<uint8_t>(unit->identity.words[ATA_ID_MULTIPLE]);
}

USER_CALL(USERCALL_IDE, UserCallVMLock::Held, VIDEUserHandleMonitorRequest);
ADAPTER_CLASS_FUNCTIONS(ide, AdapterClasses_CreateIDE, VIDEUserCreateChannel, VIDEUserInitDrive);
