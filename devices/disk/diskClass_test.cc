// What management clients see of disks and their adapters, and may change.
#include "devices/cdrom/cdromDevice.h"
#include "devices/scsi/testing/storageGuest.h"
#include "lib/user/msg.h"
#include "qev/main/config/configLayers.h"
#include "qev/zorad/hotPlugManager.h"
#include "qev/zorad/testing/moduleFields.h"
#include "zorad/modules/Disk.h"
#include "zorad/modules/IDE.h"
#include "zorad/modules/SATA.h"
#include "zorad/modules/SCSI.h"

namespace {

using namespace storageGuest;

const ZoradVTable_Disk& disks = _zoradvtable_Disk;
const ZoradVTable_SCSI& scsi = _zoradvtable_SCSI;
const ZoradVTable_SATA& sata = _zoradvtable_SATA;

class StorageClasses : public Guest {
  protected:
    // The id of the message with which an operation is refused; empty when it succeeds.
    static std::string Refusal(const std::function<bool()>& operation) {
        std::string id;
        Locked([&] {
            // The messages are taken inside the same Locked call as the operation. A failure that
            // leaves no message gives "?", which no expectation here names, so it can't pass for a
            // success.
            if (!operation()) {
                const MsgList messages = Msg_TakeList();
                id = MsgList_HasMsg(messages) ? MsgList_GetMsgID(messages) : "?";
            }
        });
        return id;
    }
};

TEST_F(StorageClasses, ListWhatIsConfigured) {
    Start(Disk("sata0:0") + Disc("sata0:1") +
          R"(sata0.present = TRUE
sata0:0.mode = independent-persistent
sata0:2.present = TRUE
sata0:2.fileName = "auto detect"
sata0:2.deviceType = cdrom-raw
sata0:2.startConnected = FALSE
sched.sata0:0.bandwidthCap = "2 M"
sched.sata0:0.throughputCap = "3k"
scsi0.present = TRUE
scsi0.virtualDev = lsilogic
scsi0.sharedBus = virtual
sata1.present = TRUE
sata1.numPorts = 4
ide0:1.dmaCapable = FALSE
)");
    const DiskFields fields = ModuleFields(disks);
    ASSERT_EQ(fields.perDisk.size(), 1u);
    EXPECT_EQ(fields.perDisk[0].label, "sata0:0");
    EXPECT_EQ(fields.perDisk[0].backingPathName, Path("sata0:0.vuvu"));
    EXPECT_EQ(fields.perDisk[0].mode, DiskFields::DISKMODE_INDEPENDENT_PERSISTENT);
    // Bandwidth is counted in KB, so "2 M" is 2 * 1024 = 2048. Throughput counts operations, and
    // "3k" is 3 * 1024 = 3072.
    EXPECT_EQ(fields.perDisk[0].bandwidthCap, 2048);
    EXPECT_EQ(fields.perDisk[0].throughputCap, 3072);
    ASSERT_EQ(fields.perCdrom.size(), 2u);
    // Index 0 is sata0:1. Index 1 is sata0:2, where the file name "auto detect" sets autoDetect
    // and startConnected = FALSE keeps the drive disconnected.
    EXPECT_EQ(fields.perCdrom[0].connectionStatus, DiskFields::DISK_IS_CONNECTED);
    EXPECT_FALSE(fields.perCdrom[0].autoDetect);
    EXPECT_TRUE(fields.perCdrom[1].autoDetect);
    EXPECT_EQ(fields.perCdrom[1].connectionStatus, DiskFields::DISK_IS_NOT_CONNECTED);

    const SCSIFields scsiFields = ModuleFields(scsi);
    ASSERT_EQ(scsiFields.perHBA.size(), 1u);
    EXPECT_EQ(scsiFields.perHBA[0].hbaType, SCSIFields::SCSI_HBA_LSILOGIC);
    EXPECT_EQ(scsiFields.perHBA[0].busType, SCSIFields::SCSI_SHARED_VIRTUAL);
    const SATAFields sataFields = ModuleFields(sata);
    ASSERT_EQ(sataFields.perHBA.size(), 2u);
    EXPECT_EQ(sataFields.perHBA[1].maxDevices, 4);
    const IDEFields ideFields = ModuleFields(_zoradvtable_IDE);
    ASSERT_EQ(ideFields.perPort.size(), 4u);
    EXPECT_FALSE(ideFields.perPort[1].dmaCapable);
}

TEST_F(StorageClasses, ReadCaps) {
    // A number without a unit is KB for the bandwidth and a plain count for the operations, so
    // "500" gives 500 twice. With a unit the two part: "3 g" is 3 * 2^30 operations but 3 * 2^20
    // KB. An unknown suffix is passed over, as in "7x".
    const struct {
        const char* text;
        int64_t bandwidth;  // KB
        // The operations of "8E" would be 8 * 2^60 = 2^63, one more than an int64_t holds, so they
        // stop at INT64_MAX; in KB the same text is 2^53 and fits. The number with twenty digits
        // gives -1, as the unreadable "fast" does.
        int64_t operations;
    } cases[] = {
        {"", -1, -1},
        {"none", -1, -1},
        {"off", -2, -2},
        {"0", -2, -2},
        {"500", 500, 500},
        {"4096J", 4, 4096},
        {"3 g", 3 << 20, 3ll << 30},
        {"8E", 8ll << 50, INT64_MAX},
        {"7x", 7, 7},
        {"fast", -1, -1},
        {"99999999999999999999", -1, -1},
    };
    for (const auto& c : cases) {
        Start("sata0.present = TRUE\n" + Disk("sata0:0") + "sched.sata0:0.bandwidthCap = \"" +
              c.text + "\"\nsched.sata0:0.throughputCap = \"" + c.text + "\"\n");
        const DiskFields fields = ModuleFields(disks);
        EXPECT_EQ(fields.perDisk.at(0).bandwidthCap, c.bandwidth) << c.text;
        EXPECT_EQ(fields.perDisk.at(0).throughputCap, c.operations) << c.text;
    }
}

TEST_F(StorageClasses, ChangeDrivesThatAreDisconnected) {
    Start("sata0.present = TRUE\n" + Disk("sata0:0") + Disc("sata0:1"));
    const auto back = [&](const char* label, DiskFields::BackingType type,
                          const std::optional<std::string>& path) {
        return Refusal(
            [&] { return disks.SetBackingInfo.sync(nullptr, label, type, path, false); });
    };
    const auto connect = [&](const char* label, DiskFields::ConnectOp operation) {
        return Refusal([&] { return disks.ConnectionControl.sync(nullptr, label, operation); });
    };
    const std::string image = Path("disc.iso");
    // Disks refuse a new file by what they are, while a CD-ROM drive refuses it only as long as it
    // is connected.
    EXPECT_EQ(back("sata0:0", DiskFields::BACKING_DISK, "x"), "msg.disk.noDiskChanges");
    EXPECT_EQ(back("sata0:1", DiskFields::BACKING_CDROM_IMAGE, image), "msg.disk.online.connected");
    // Nothing is at sata0:5, so setting its backing counts as adding a device and needs a batch.
    // The label is checked before that: sata0:30 is refused for its label, though no batch is open
    // either.
    EXPECT_EQ(back("sata0:5", DiskFields::BACKING_DISK, image), "msg.zorad.noActiveBatch");
    EXPECT_EQ(back("sata0:30", DiskFields::BACKING_DISK, image), "msg.zorad.invalidDeviceLabel");
    EXPECT_EQ(connect("sata0:0", DiskFields::DISK_CONNECT_OP), "msg.disk.notConnectable");
    EXPECT_EQ(connect("sata0:5", DiskFields::DISK_CONNECT_OP), "msg.zorad.doesNotExist");

    EXPECT_EQ(connect("sata0:1", DiskFields::DISK_DISCONNECT_OP), "");
    // With the drive disconnected, what is refused is the backing itself: an image needs a path,
    // and a drive can't turn into a disk even when a path is given.
    EXPECT_EQ(back("sata0:1", DiskFields::BACKING_CDROM_IMAGE, {}), "msg.zorad.invalidBackingPath");
    EXPECT_EQ(back("sata0:1", DiskFields::BACKING_DISK, image), "msg.zorad.invalidBackingType");
    EXPECT_EQ(back("sata0:1", DiskFields::BACKING_CDROM_ATAPI, {}), "");
    EXPECT_TRUE(ModuleFields(disks).perCdrom.at(0).autoDetect);
    EXPECT_EQ(back("sata0:1", DiskFields::BACKING_CDROM_IMAGE, image), "");
    EXPECT_EQ(connect("sata0:1", DiskFields::DISK_CONNECT_OP), "");
    const DiskFields::CdromInfo drive = ModuleFields(disks).perCdrom.at(0);
    EXPECT_FALSE(drive.autoDetect);
    EXPECT_EQ(drive.connectionStatus, DiskFields::DISK_IS_CONNECTED);
    EXPECT_EQ(drive.backingPathName, image);
}

TEST_F(StorageClasses, DisconnectDiscs) {
    Start("sata0.present = TRUE\n" + Disc("sata0:1"));
    // The handle is looked up once and used again after the disconnects, because a drive that is
    // disconnected stays in the machine.
    DiskHandle* const disk = Disk_HandleLookupFromName("sata0:1");
    const auto disconnect = [&] {
        return Refusal([&] {
            return disks.ConnectionControl.sync(nullptr, "sata0:1", DiskFields::DISK_DISCONNECT_OP);
        });
    };
    const auto status = [&] { return ModuleFields(disks).perCdrom.at(0).connectionStatus; };
    // Bit 0 is the guest's lock on the medium, and bit 1 the persistent one. Values 1 and 3 have
    // bit 0 set and stop the disconnect; 2 has only bit 1, which doesn't. The row with 2 must come
    // last, because it undoes the lock of the rows before and leaves the drive disconnected for
    // the check after the loop.
    const struct {
        uint8_t prevent;  // with the bit for the persistent lock
        const char* refusal;
    } cases[] = {{1, "msg.disk.onlineConnectFail"}, {3, "msg.disk.onlineConnectFail"}, {2, ""}};
    for (const auto& c : cases) {
        CDROMCommand command = {.cdb = {SCSI_PREVENT_ALLOW_REMOVAL, 0, 0, 0, c.prevent},
                                .cdbLength = 6,
                                .done = [](CDROMCommand*) {}};
        Locked([&] { CDROMDevice_ProcessCommand(disk, &command); });
        EXPECT_EQ(disconnect(), c.refusal) << int{c.prevent};
    }
    EXPECT_EQ(status(), DiskFields::DISK_IS_NOT_CONNECTED);
    Locked([=] { EXPECT_EQ(RemoteCDROMQEV_ConnectCallback(disk, true), DEVICE_CONNECT_DONE); });
    EXPECT_EQ(status(), DiskFields::DISK_IS_CONNECTED);
    EXPECT_EQ(disconnect(), "");
    EXPECT_EQ(status(), DiskFields::DISK_IS_NOT_CONNECTED);
}

TEST_F(StorageClasses, StageWhatIsAddedLater) {
    Start("sata0.present = TRUE\nscsi0.present = TRUE\nscsi0.virtualDev = lsilogic\n" +
          Disk("scsi0:6") + Disc("sata0:1"));
    const auto type = [&](const char* label) {
        return Refusal(
            [&] { return scsi.SetType.sync(nullptr, label, SCSIFields::SCSI_HBA_PVSCSI); });
    };
    EXPECT_EQ(type("scsi1"), "msg.zorad.noActiveBatch");
    Locked([] { EXPECT_TRUE(ZoradHotPlugManager_Begin(0)); });
    // None of these names a SCSI adapter that can be added: the number is too high, has a leading
    // zero, belongs to SATA, or is absent.
    for (const char* const label : {"scsi4", "scsi01", "sata1", "scsi"}) {
        EXPECT_EQ(type(label), "msg.zorad.invalidDeviceLabel") << label;
    }
    EXPECT_EQ(type("scsi0"), "msg.zorad.hotAddOnly");
    EXPECT_EQ(type("scsi1"), "");
    // The middle row is half accepted: 256 devices are refused, slot -1 is taken. The last row
    // then replaces that slot, and its 32 and 160 are what the staged configuration holds at the
    // end.
    const struct {
        int32_t maxDevices, slot;
        const char* refusal[2];
    } cases[] = {{15, -2, {"msg.zorad.invalidMaxDevices", "msg.zorad.invalidPciSlot"}},
                 {256, -1, {"msg.zorad.invalidMaxDevices", ""}},
                 {32, 160, {"", ""}}};
    for (const auto& c : cases) {
        EXPECT_EQ(Refusal([&] { return scsi.SetMaxDevices.sync(nullptr, "scsi1", c.maxDevices); }),
                  c.refusal[0]);
        EXPECT_EQ(Refusal([&] { return scsi.SetPciSlotNumber.sync(nullptr, "scsi1", c.slot); }),
                  c.refusal[1]);
    }
    // Both this unit and sata0:1 are in the machine, yet the drive is refused for not being a
    // disk, so the kind is checked before hotAddOnly.
    EXPECT_EQ(Refusal([] { return disks.SetDigest.sync(nullptr, "scsi0:6", true); }),
              "msg.zorad.hotAddOnly");
    EXPECT_EQ(Refusal([] { return disks.SetDigest.sync(nullptr, "sata0:1", true); }),
              "msg.disk.notDisk");
    // The disk scsi1:0 isn't in the machine and its adapter is only staged, which is enough for
    // staging the disk too.
    EXPECT_EQ(Refusal([] { return disks.SetWriteThrough.sync(nullptr, "scsi1:0", true); }), "");

    const DictionaryPtr adapter = ZoradHotPlugManager_TakeStagedConfig("scsi1");
    ASSERT_NE(adapter, nullptr);
    EXPECT_EQ(Dictionary_GetString(adapter.get(), "", "scsi1.virtualDev"), "pvscsi");
    EXPECT_EQ(Dictionary_GetString(adapter.get(), "", "scsi1.maxTargets"), "32");
    EXPECT_EQ(Dictionary_GetString(adapter.get(), "", "scsi1.pciSlotNumber"), "160");
}

TEST_F(StorageClasses, FindFreeUnits) {
    Start("scsi0.present = TRUE\nscsi0.virtualDev = lsilogic\n" + Disk("scsi0:6"));
    const auto find = [](const char* label) {
        std::string text;
        Locked([&] {
            // FindFirstFree returns false even when it finds a unit; the answer is the text of its
            // message.
            EXPECT_FALSE(scsi.FindFirstFree.sync(nullptr, label));
            text = MsgList_ToString(Msg_TakeList());
        });
        return text;
    };
    const auto searchFrom = [](int32_t unit) {
        ConfigDB_Set(DictionaryValue::Int32(unit), ConfigLayer::Recording, "scsi0.searchPoint");
    };
    // The search begins at the stored point. Unit 6 holds the disk and 7 is no unit for a device,
    // as IsChildPresent shows below, so 8 is found and stored as the next starting point.
    searchFrom(6);
    EXPECT_EQ(find("scsi0"), "Search results are: 1 scsi0:8.\n");
    EXPECT_EQ(ConfigDB_GetInt32(0, "scsi0.searchPoint"), 8);
    searchFrom(-5);  // from a file that somebody has edited
    // A negative point wraps round the 16 units: -5 + 16 = 11, which is free.
    EXPECT_EQ(find("scsi0"), "Search results are: 1 scsi0:11.\n");
    for (int unit = 0; unit < 16; unit++) {
        ConfigDB_SetBool(true, "scsi0:%d.present", unit);
    }
    EXPECT_EQ(find("scsi0"), "Search results are: 0 invalid.\n");
    EXPECT_EQ(ConfigDB_GetInt32(0, "scsi0.searchPoint"), 11);
    EXPECT_EQ(find("scsi1"), "Device label 'scsi1' is invalid.\n");
    EXPECT_EQ(Refusal([] { return scsi.IsChildPresent.sync(nullptr, "scsi0:7"); }),
              "msg.zorad.invalidDeviceLabel");
    EXPECT_EQ(Refusal([] { return scsi.IsChildPresent.sync(nullptr, "scsi0:6"); }), "");
}

TEST_F(StorageClasses, TryDisksBeforeTheirAdapterComes) {
    Start("sata0.present = TRUE\n" + Disk("sata0:0"));
    // Only the disk's file is wanted here. The settings that Disk returns are dropped, so the
    // guest doesn't know of nvme1:0.
    Disk("nvme1:0");
    const auto add = [&](const std::string& file) {
        int status = 1;
        // The callback writes to a local variable, so the add has to report before Disk_HotAddFile
        // returns, also when the disk has to wait for its adapter.
        Disk_HotAddFile(
            StorageKind::NVMe, 1, 0, Path(file), "", "",
            [](void* data, int result, const MsgList&) { *static_cast<int*>(data) = result; },
            &status);
        EXPECT_EQ(Disk_HandleLookupFromName("nvme1:0"), nullptr);
        return status;
    };
    Locked([&] {
        ASSERT_EQ(Devices_HotPlugBeginBatch(HOTPLUG_BATCH_RUN), HOTPLUG_DONE);
        // The adapter is neither present nor queued yet. Once it is queued, a missing file is the
        // next thing that can fail, and it must leave nothing in the configuration.
        EXPECT_EQ(add("nvme1:0.vuvu"), HOTPLUG_FAILED);
        Devices_QueueHotPlugAction("nvme1", true, nullptr, nullptr);
        EXPECT_EQ(add("missing.vuvu"), HOTPLUG_FAILED);
        EXPECT_FALSE(ConfigDB_GetBool(false, "nvme1:0.present"));
        EXPECT_EQ(add("nvme1:0.vuvu"), HOTPLUG_DONE);
        EXPECT_TRUE(ConfigDB_GetBool(false, "nvme1:0.present"));
        Devices_HotPlugCommitBatch(
            false, [](void*, int, const MsgList&) {}, nullptr);
        // The entry was written when the disk was queued; QueuedAddDone turns it off again when
        // the queued add fails.
        EXPECT_FALSE(ConfigDB_GetBool(false, "nvme1:0.present"));
    });
}

}  // namespace
