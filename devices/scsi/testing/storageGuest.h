// For tests of storage controllers: the machine of pciGuest.h with real disks, whose requests end
// before the call that starts them does. Included by one source of a test program.
//
//     Start("sata0.present = TRUE\n" + Disk("sata0:0") + Disc("sata0:1"));
//
// Disks and discs hold what Pattern says.
#pragma once

#include <gmock/gmock.h>

#include <fstream>
#include <functional>
#include <string>
#include <vector>

#include "devices/disk/disk.h"
#include "devices/pci/testing/pciGuest.h"
#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "lib/disklib/create/diskCreate.h"
#include "lib/disklib/diskLib.h"
#include "qev/calls/disk.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/pollQEV.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/time/vtDelay.h"

namespace storageGuest {

using Bytes = std::vector<uint8_t>;

// A disk of the default size is filled completely: 4096 * 512 bytes are 2 MiB. A larger one holds
// the pattern in its first 4096 sectors only.
inline constexpr uint64_t kDiskSectors = 4096;
inline constexpr uint64_t kDiscSectors = 64;
inline constexpr uint64_t kRegisters = 0xE0000000;  // a place for a controller's

// What waits for the machine's time to pass.
inline std::vector<std::pair<VTDelayCallback, void*>> delayed;

// The bytes at that offset of a medium; no two sectors are alike.
inline Bytes Pattern(uint64_t offset, size_t length) {
    Bytes bytes(length);
    for (uint8_t& byte : bytes) {
        // The first term alone would repeat in each sector, because 512 * 7 is a multiple of 256.
        // The second moves a sector on by 13, and the third adds one after 256 sectors, where 13 *
        // 256 is a multiple of 256 again. So offset 0 gives 0, 1 gives 7, 512 gives 13 and 131072
        // gives 1.
        byte = static_cast<uint8_t>(offset * 7 + (offset >> 9) * 13 + (offset >> 17));
        offset++;
    }
    return bytes;
}

// The media directory and the disk library live as long as the fixture, while machines come and go
// in it. A test can therefore power on several times and find its disks again.
class Guest : public pciGuest::Guest {
  protected:
    // The library is needed before there is a machine: Disk() creates and fills its file while the
    // argument of Start is still being built.
    Guest() { EXPECT_TRUE(DiskLib_Init()); }
    ~Guest() override { DiskLib_Exit(); }

    // Without a machine, or when called again, this only empties the list of delayed callbacks.
    void TearDown() override {
        if (std::exchange(poweredOn_, false)) {
            HBACommon_FinishRemovals();
            pciGuest::Guest::TearDown();
            PowerOffModule("HBACommon");
        }
        // The list is global. An entry left in it would be called by a later RunDelayed, with data
        // of a machine that is gone.
        delayed.clear();
    }

    // The settings of a unit. A disk is made once, so it keeps what is written across power-ons.
    std::string Disk(const std::string& unit, uint64_t sectors = kDiskSectors) {
        const std::string path = Path(unit + ".vuvu");
        // The file itself tells that the disk was made. A second call for the unit returns the
        // settings of the existing disk, even with another number of sectors.
        if (!std::ifstream(path)) {
            DiskLibHandle* disk = nullptr;
            EXPECT_EQ(
                DiskLib_Create({.path = path,
                                .capacity = sectors,
                                .layout = DiskLibMonolithicSparse{},
                                .adapterType = unit.starts_with("ide") ? DISKLIB_ADAPTER_IDE
                                                                       : DISKLIB_ADAPTER_LSILOGIC}),
                DISKLIB_SUCCESS);
            EXPECT_EQ(DiskLib_Open(path, OPEN_LOCK | OPEN_PARENT, nullptr, &disk), DISKLIB_SUCCESS);
            EXPECT_EQ(DiskLib_Write(disk, 0, kDiskSectors, Pattern(0, kDiskSectors * 512).data()),
                      DISKLIB_SUCCESS);
            // Closed here, because the machine opens the disk by its file name at power-on.
            EXPECT_EQ(DiskLib_Close(disk), DISKLIB_SUCCESS);
        }
        return unit + ".present = TRUE\n" + unit + ".fileName = \"" + path + "\"\n";
    }
    // All units share one image file, which each call writes anew with the same bytes.
    std::string Disc(const std::string& unit) {
        const Bytes image = Pattern(0, kDiscSectors * kCDROMSectorSize);
        std::ofstream(Path("disc.iso")) << std::string(image.begin(), image.end());
        return "cdrom.iso.aiomgr = Simple\n" + unit + ".present = TRUE\n" + unit +
               ".deviceType = cdrom-image\n" + unit + ".fileName = \"" + Path("disc.iso") + "\"\n";
    }
    // Unit names contain a colon, which becomes a dash in file names: "sata0:0.vuvu" is kept as
    // "sata0-0.vuvu".
    std::string Path(std::string name) const {
        std::ranges::replace(name, ':', '-');
        return media_.Path(name);
    }

    // Powers off the machine before. False when a disk or a device refuses.
    [[nodiscard]] bool TryStart(const std::string& settings) {
        std::string all =
            settings + "floppy0.present = FALSE\nguestOS = debian10-64\ndisk.asyncOpen = FALSE\n";
        // Added only when the test doesn't name the setting, so that a test can ask for
        // asynchronous disks.
        if (settings.find("hard-disk.synchronous") == std::string::npos) {
            all += "hard-disk.synchronous = TRUE\n";
        }
        pciGuest::Guest::Start(all);
        // Set before the modules are powered on, so that TearDown also cleans up after a start
        // that a module refused.
        poweredOn_ = true;
        const RecLockScope scope(theCurrentVM->vmLock);
        // The order matters, and the first refusal ends the start: the modules after it stay off.
        for (const char* module : {"DiskEarly", "Disk", "HBACommon", "DevicePowerOn"}) {
            if (!PowerOnModule(module)) {
                return false;
            }
        }
        theCurrentVM->reportedPoweredOn = true;
        // The comma drops the result of Device_PostHotAdd, so the function returns true for each
        // disk.
        Disk_ForEach([](DiskHandle* disk) { return Device_PostHotAdd(disk), true; });
        return true;
    }
    // A failed assertion leaves only this function, not the test that called it.
    void Start(const std::string& settings) { ASSERT_TRUE(TryStart(settings)) << TakeLog(); }

    // Saves the group, powers a new machine on and restores it there, after `damage`.
    int32_t Resume(const std::string& group, const std::string& settings,
                   const std::function<void(TestCheckpoint*)>& damage = {}) {
        TestCheckpoint checkpoint;
        Locked([&] {
            EXPECT_EQ(checkpoint.Sync(group, CHECKPOINT_MODE_STUNNING), CHECKPOINT_DONE);
            EXPECT_EQ(checkpoint.Save(group), CHECKPOINT_DONE);
        });
        // A new machine doesn't have the old one's memory, so the first 512 KiB are carried over
        // by hand. What a controller shares with the guest must lie below kSavedMemory to survive.
        const Bytes memory = Peek(0, kSavedMemory);
        if (damage) {
            damage(&checkpoint);
        }
        Start(settings);
        // Memory comes back before the devices do, so a controller that reads it while being
        // restored finds what it left there.
        Poke(0, memory);
        const RecLockScope scope(theCurrentVM->vmLock);
        const int32_t result = checkpoint.Restore(group);
        // A refused restore is returned to the test without the final sync, which suits tests that
        // pass `damage`.
        if (result == CHECKPOINT_DONE) {
            EXPECT_EQ(checkpoint.Sync(group, CHECKPOINT_MODE_RESTORE_SYNC), CHECKPOINT_DONE);
        }
        return result;
    }

    static void Locked(const std::function<void()>& function) {
        const RecLockScope scope(theCurrentVM->vmLock);
        function();
    }
    static void RunDelayed() {
        // The list is emptied before the first call. A callback that calls VTDelay_Add thus adds
        // to a new list, for the next RunDelayed, and doesn't change the one being walked.
        // VTDelay_Remove no longer reaches the callbacks taken here.
        for (const auto& [callback, data] : std::exchange(delayed, {})) {
            Locked([=] { callback(data, 1); });
        }
    }
    void HotRemove(StorageKind kind, uint32_t target) {
        Locked([&] {
            MsgList messages;
            EXPECT_TRUE(HBACommon_HotRemoveTarget(&messages, kind, 0, target, nullptr, nullptr));
        });
        // Called between the two locked steps and without the lock: the request comes first, then
        // its messages, then the end of the removal.
        DeliverMessages();
        Locked(HBACommon_FinishRemovals);
    }

    // Guest memory.
    static Bytes Peek(uint64_t address, size_t length) {
        Bytes bytes(length);
        Hba_PhysMemRead(address, bytes.data(), length, 0);
        return bytes;
    }
    template <typename Value>
    static Value Peek(uint64_t address) {
        // The bytes are copied as they are, so Value must be a plain type with the layout that the
        // guest uses.
        Value value;
        Hba_PhysMemRead(address, &value, sizeof value, 0);
        return value;
    }
    // Bytes come here and not to the template below, since a plain function wins an equal match.
    // The contents are written, not the vector object.
    static void Poke(uint64_t address, const Bytes& bytes) {
        EXPECT_TRUE(Hba_PhysMemWrite(address, bytes.data(), bytes.size(), 0));
    }
    template <typename Value>
    static void Poke(uint64_t address, const Value& value) {
        EXPECT_TRUE(Hba_PhysMemWrite(address, &value, sizeof value, 0));
    }

    // Reads through the handle of the running machine, so the unit must be powered on.
    static Bytes OnDisk(const std::string& unit, uint64_t sector, uint64_t count) {
        Bytes bytes(count * 512);
        Locked([&] {
            EXPECT_EQ(DiskLib_Read(Disk_HandleLookupFromID(unit), sector, count, bytes.data()),
                      DISKLIB_SUCCESS);
        });
        return bytes;
    }

    // The data of the interrupt messages since the last call.
    static std::vector<uint32_t> TakeMSIs() {
        std::vector<uint32_t> data;
        // Only interrupt messages leave the shared list; the others stay for whoever looks for
        // them.
        std::erase_if(guestMemoryTest::messages, [&](const MonitorActionMsg& msg) {
            if (msg.Kind() == MONITOR_MSG_MSI) {
                // The low byte of the message data is the interrupt vector.
                data.push_back(msg.As<IntrMSIMsg>().data & 0xFF);
            }
            return msg.Kind() == MONITOR_MSG_MSI;
        });
        return data;
    }
    static bool IsAnyLineAsserted() {
        return LineCount(16) + LineCount(17) + LineCount(18) + LineCount(19) != 0;
    }

  private:
    static constexpr size_t kSavedMemory = 0x80000;

    const TestDirectory media_;
    bool poweredOn_ = false;
};

}  // namespace storageGuest

// The delay is ignored: the callback waits until a test calls RunDelayed.
void VTDelay_Add(VTDelayCallback callback, void* data, uint32_t, int, MXUserRecLock*,
                 VTDelayNotify) {
    storageGuest::delayed.emplace_back(callback, data);
}
bool VTDelay_Remove(VTDelayCallback callback, void* data, int) {
    // True when the callback was still waiting with that data. All equal entries go at once.
    return std::erase(storageGuest::delayed, std::pair(callback, data)) != 0;
}
// The timer is accepted but never fires.
PollStatus PollQEV_AddVTimeTimer(PollCallbackFn, void*, int64_t, MXUserRecLock*) {
    return PollSuccess;
}
bool PollQEV_RemoveVTimeTimer(PollCallbackFn, void*) { return true; }
