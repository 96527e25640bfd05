// The IDE controller as a driver meets it, with a disk and a CD-ROM drive on its first channel.
#include "devices/scsi/testing/storageGuest.h"
#include "devices/vide/ataIdentity.h"
#include "devices/vide/videShared.h"
#include "lib/misc/encoding/littleEndian.h"
#include "qev/calls/disk.h"

namespace {

using namespace storageGuest;
using testing::ElementsAre;

constexpr uint16_t kFunction = PCI_BDF(0, 7, 1);
// Unnumbered members count up from the one before, so ERROR is 0x1F1 and STATUS 0x1F7. Writing
// ERROR sets the features register and writing STATUS gives a command.
enum Port : uint16_t {
    DATA = 0x1F0,
    ERROR,
    COUNT,
    LBA_LOW,
    LBA_MID,
    LBA_HIGH,
    DEVICE,
    STATUS,
    CONTROL = 0x3F6,
    BM_COMMAND = 0x2000,
    BM_STATUS = 0x2002,
    BM_TABLE = 0x2004,
};
constexpr uint64_t kTable = 0x10FFC, kData = 0x20000;  // the first entry lies in two pages

class IDE : public Guest {
  protected:
    std::string Settings() {
        return Disk("ide0:0") + "ide0:0.forcelba48 = TRUE\n" + Disc("ide0:1");
    }
    void SetUp() override { StartMachine(Settings()); }
    void StartMachine(const std::string& settings) {
        Start(settings);
        // The base must be in place before the last write enables I/O, since the tests reach the
        // bus master at BM_COMMAND.
        WriteConfig(kFunction, PCI_REG_BAR4, BM_COMMAND);
        WriteConfig(kFunction, 0x40, 0x8000);
        WriteConfig(kFunction, PCI_REG_COMMAND, kPCICommandIO | kPCICommandBusMaster);
    }

    // The status, as an interrupt handler reads it; 0 when there has been no interrupt.
    uint32_t Acknowledge() {
        RunDelayed();
        // Sampled before the status is read, because that read acknowledges the interrupt. A
        // second call without a new interrupt therefore returns 0.
        const bool interrupted = kSharedVIDE.Get()->channels[0].intrPending != 0;
        return interrupted ? In(STATUS, 1) : 0;
    }
    // The drive is selected first and the command comes last, since writing it starts the drive.
    // The other registers are two deep: the high halves go in first and the low ones push them
    // into the HOB fields. Sector 1200 (0x4B0) goes out as 0, 0, 0 and then 0xB0, 0x04, 0.
    void Command(uint8_t command, uint64_t lba = 0, uint16_t count = 0, uint8_t device = 0x40) {
        Out(DEVICE, 1, device);
        for (const int half : {1, 0}) {
            Out(COUNT, 1, count >> 8 * half);
            for (int i = 0; i < 3; i++) {
                Out(static_cast<uint16_t>(LBA_LOW + i), 1, lba >> 8 * (3 * half + i) & 0xFF);
            }
        }
        Out(STATUS, 1, command);
    }
    // Appends to what the bytes already hold, low byte of each word first. An odd count would take
    // one byte too many from the port.
    void Receive(Bytes* bytes, uint32_t count) {
        for (uint32_t i = 0; i < count; i += 2) {
            const uint32_t word = In(DATA, 2);
            bytes->insert(bytes->end(),
                          {static_cast<uint8_t>(word), static_cast<uint8_t>(word >> 8)});
        }
    }
    // The size must be even, as each step reads two bytes of the span.
    void Send(std::span<const uint8_t> bytes) {
        for (size_t i = 0; i < bytes.size(); i += 2) {
            Out(DATA, 2, bytes[i] | bytes[i + 1] << 8);
        }
    }

    // The limit, shifted by 8, lands in LBA_MID and LBA_HIGH, where the drive looks for the most
    // bytes of one data phase. The packet is filled up with zeros, because the drive waits for its
    // full length.
    void SendPacket(Bytes packet, uint16_t limit, bool dma = false) {
        Out(ERROR, 1, dma);
        Command(ATA_PACKET, uint64_t{limit} << 8, 0, kATADeviceSelect);
        EXPECT_EQ(In(COUNT, 1), VIDE_REASON_PACKET);
        packet.resize(kATAPIPacketLength);
        Send(packet);
    }
    // Returns the data, and the length of each of its phases.
    Bytes ReadByPacket(const Bytes& packet, uint16_t limit,
                       std::vector<uint32_t>* phases = nullptr) {
        SendPacket(packet, limit);
        Bytes data;
        // Each interrupt with DRQ announces one phase, whose length must be read before its data.
        // The loop ends at the interrupt that only brings the status, or when none comes.
        while ((Acknowledge() & kATAStatusDRQ) != 0) {
            const uint32_t count = In(LBA_MID, 1) | In(LBA_HIGH, 1) << 8;
            Receive(&data, count);
            if (phases != nullptr) {
                phases->push_back(count);
            }
        }
        EXPECT_EQ(In(COUNT, 1), VIDE_REASON_STATUS);
        return data;
    }

    // Describes one buffer at kData in two entries, the first of 512 bytes, so bytes must be more
    // than 512. Bit 63 marks the end of the table; with last false the bus master finds no end
    // after the second entry. toMemory is the direction of a read from the drive.
    void StartBusMaster(bool toMemory, uint32_t bytes, bool last = true) {
        Poke(kTable, uint64_t{512} << 32 | kData);
        Poke(kTable + 8, uint64_t{last} << 63 | uint64_t{bytes - 512} << 32 | (kData + 512));
        Out(BM_TABLE, 4, kTable);
        Out(BM_COMMAND, 1, 0);
        // These bits are cleared by writing ones, so that a test sees only what its own transfer
        // sets.
        Out(BM_STATUS, 1, kVIDEBMError | kVIDEBMInterrupt);
        Out(BM_COMMAND, 1, kVIDEBMStart | (toMemory ? kVIDEBMToMemory : 0));
    }
};

TEST_F(IDE, KeepsWhatItsConfigurationAllows) {
    // The command register comes last because its value turns off I/O, which the check of the
    // status port below relies on. Of 0xFFFE only the bus master bit stays. The 0xFFFFFFF1 of BAR4
    // shows a range of 16 ports, with bit 0 marking it as I/O.
    const struct {
        uint32_t offset, written, read;
    } cases[] = {
        {PCI_REG_IDS, 0, 0x71118086},   {PCI_REG_BAR4, UINT32_MAX, 0xFFFFFFF1},
        {PCI_REG_CLASS, 0, 0x01018A01}, {0x48, 0x333300FF, 0x0F},
        {0x4C, UINT32_MAX, 0},          {PCI_REG_COMMAND, 0xFFFE, 0x02800004},
    };
    for (const auto& c : cases) {
        WriteConfig(kFunction, c.offset, c.written);
        EXPECT_EQ(ReadConfig(kFunction, c.offset), c.read) << c.offset;
    }
    EXPECT_EQ(In(STATUS, 1), 0xFFu);
    WriteConfig(kFunction, PCI_REG_COMMAND, kPCICommandIO);
    EXPECT_EQ(In(STATUS, 1), kVIDEStatusReady);
    // The status port of the second channel, which has no drives here.
    EXPECT_EQ(In(0x177, 1), 0xFFu);
}

TEST_F(IDE, RefusesASecondDriveWithoutAFirst) { EXPECT_FALSE(TryStart(Disk("ide1:1"))); }

TEST_F(IDE, ShowsSignaturesAfterAReset) {
    Command(ATA_READ_DMA, 5, 1);  // which waits for the bus master
    Out(CONTROL, 1, kATAControlSRST);
    // Reading this port gives the status without acknowledging an interrupt. The drive stays busy
    // for as long as the reset bit is set.
    EXPECT_EQ(In(CONTROL, 1), kATAStatusBSY);
    Out(CONTROL, 1, 0);
    EXPECT_THAT((std::array{In(STATUS, 1), In(ERROR, 1), In(LBA_LOW, 1), In(LBA_HIGH, 1)}),
                ElementsAre(kVIDEStatusReady, 1, 1, 0));
    // The packet device shows 0x14 and 0xEB instead, and isn't ready, which is how a driver tells
    // it from a disk.
    Out(DEVICE, 1, kATADeviceSelect);
    EXPECT_THAT((std::array{In(STATUS, 1), In(LBA_MID, 1), In(LBA_HIGH, 1)}),
                ElementsAre(0, 0x14, 0xEB));
}

// With 16 sectors in a block, 100 sectors take six full blocks and one of 4, so seven interrupts
// for a read. A write has no interrupt before its first block but one after its last, which makes
// the number the same.
TEST_F(IDE, InterruptsOnceForEachBlockOfProgrammedIO) {
    const struct {
        ATACommand read, write;
        uint16_t block;
    } cases[] = {
        {ATA_READ_SECTORS, ATA_WRITE_SECTORS, 1},
        {ATA_READ_SECTORS_EXT, ATA_WRITE_SECTORS_EXT, 1},
        {ATA_READ_MULTIPLE, ATA_WRITE_MULTIPLE, 16},
        {ATA_READ_MULTIPLE_EXT, ATA_WRITE_MULTIPLE_EXT, 24},
    };
    constexpr uint32_t kSectors = 100;
    uint64_t to = 1000;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.read);
        Command(ATA_SET_MULTIPLE_MODE, 0, c.block);
        EXPECT_EQ(Acknowledge(), kVIDEStatusReady);
        Bytes data;
        Command(c.read, 7, kSectors);
        for (uint32_t done = 0; done < kSectors; done += c.block) {
            ASSERT_EQ(Acknowledge(), kVIDEStatusData) << done;
            Receive(&data, std::min<uint32_t>(c.block, kSectors - done) * 512);
        }
        // The last block of a read has already been announced, so taking it brings no further
        // interrupt.
        EXPECT_EQ(Acknowledge(), 0u);
        ASSERT_EQ(data, Pattern(7 * 512, kSectors * 512));

        // Each case writes to its own place, 1200, 1400 and so on, so none can pass on the data of
        // the one before.
        Command(c.write, to += 200, kSectors);
        for (uint32_t done = 0; done < kSectors; done += c.block) {
            ASSERT_EQ(Acknowledge(), done == 0 ? 0 : kVIDEStatusData) << done;
            Send(std::span(data).subspan(done * 512,
                                         std::min<uint32_t>(c.block, kSectors - done) * 512));
        }
        EXPECT_EQ(Acknowledge(), kVIDEStatusReady);
        EXPECT_EQ(OnDisk("ide0:0", to, kSectors), data);
    }
}

// A machine whose processor then runs into garbage is told of a broken boot record.
TEST_F(IDE, TellsOfAReadOfTheBootRecord) {
    // Sector 1 comes second to show that the mark goes away again with the next read.
    for (const uint64_t sector : {0, 1}) {
        Bytes data;
        Command(ATA_READ_SECTORS, sector, 1);
        EXPECT_EQ(Acknowledge(), kVIDEStatusData);
        Receive(&data, 512);
        EXPECT_EQ(Disk_LastIOWasMBR(), sector == 0);
    }
}

// The read gives the command before it starts the bus master, the write does it the other way
// round. The write sends what the read left at kData, so the order of the two matters.
TEST_F(IDE, TransfersByDMAWhicheverComesFirst) {
    Command(ATA_READ_DMA_EXT, 20, 4);
    StartBusMaster(true, 2048);
    EXPECT_EQ(Acknowledge(), kVIDEStatusReady);
    // The exact comparison also demands that the active and error bits are off.
    EXPECT_EQ(In(BM_STATUS, 1), kVIDEBMInterrupt);
    StartBusMaster(false, 2048);
    Command(ATA_WRITE_DMA, 900, 4);
    EXPECT_EQ(Acknowledge(), kVIDEStatusReady);
    EXPECT_EQ(OnDisk("ide0:0", 900, 4), Pattern(20 * 512, 2048));
}

TEST_F(IDE, ReportsFailures) {
    // The first sector past the end. The address registers must still name it after the failure.
    Command(ATA_READ_SECTORS, kDiskSectors, 1);
    EXPECT_EQ(Acknowledge(), kVIDEStatusFailed);
    EXPECT_EQ(In(ERROR, 1), kATAErrorIDNF);
    EXPECT_EQ(In(LBA_MID, 1), kDiskSectors >> 8);

    Command(ATA_READ_DMA, 0, 4);
    // The entries cover all four sectors, but none is marked as the last. The bus master reports
    // this in its own status, while the channel has no interrupt pending.
    StartBusMaster(true, 2048, false);
    EXPECT_EQ(Acknowledge(), 0u);
    EXPECT_EQ(In(ERROR, 1), 0xC0u);
    EXPECT_EQ(In(BM_STATUS, 1), kVIDEBMError | kVIDEBMInterrupt);

    // A disk takes no packets, and READ MULTIPLE fails because no SET MULTIPLE MODE has come
    // before it.
    for (const uint8_t command : {ATA_PACKET, ATA_READ_FPDMA_QUEUED, ATA_READ_MULTIPLE}) {
        Command(command, 0, 1);
        EXPECT_EQ(Acknowledge(), kVIDEStatusFailed) << +command;
    }
    // The command still ends, as its status shows, but without an interrupt.
    Out(CONTROL, 1, kATAControlNIEN);
    Command(ATA_FLUSH_CACHE);
    EXPECT_EQ(Acknowledge(), 0u);
    EXPECT_EQ(In(STATUS, 1), kVIDEStatusReady);
}

TEST_F(IDE, ReadsADiscInPhasesOfTheGuestsSize) {
    ReadByPacket({SCSI_TEST_UNIT_READY}, 0);  // may tell of the new medium
    // 20 sectors are 40960 bytes, which come as 32768 and 8192 though the limit would allow more
    // at once. An odd limit of 3001 is rounded down, so 4096 bytes come as 3000 and 1096. READ CD
    // hands over a sector at a time, and a read of no sectors has no data phase.
    const struct {
        Bytes packet;
        uint16_t limit;
        uint32_t sectors;
        std::vector<uint32_t> phases;
    } cases[] = {
        {{SCSI_READ_10, 0, 0, 0, 0, 3, 0, 0, 20}, 0xFFFF, 20, {32768, 8192}},
        {{SCSI_READ_12, 0, 0, 0, 0, 3, 0, 0, 0, 2}, 3001, 2, {3000, 1096}},
        {{SCSI_READ_CD, 0, 0, 0, 0, 3, 0, 0, 2, 0x10}, 0xFFFF, 2, {2048, 2048}},
        {{SCSI_READ_10, 0, 0, 0, 0, 3}, 0xFFFF, 0, {}},
    };
    for (const auto& c : cases) {
        std::vector<uint32_t> phases;
        EXPECT_EQ(ReadByPacket(c.packet, c.limit, &phases), Pattern(3 * 2048, c.sectors * 2048));
        EXPECT_EQ(phases, c.phases);
    }
    // By DMA there are no data phases, so the limit of 0 doesn't matter and the only interrupt is
    // the one at the end.
    SendPacket({SCSI_READ_10, 0, 0, 0, 0, 9, 0, 0, 1}, 0, true);
    StartBusMaster(true, 2048);
    EXPECT_EQ(Acknowledge(), kVIDEStatusReady);
    EXPECT_EQ(Peek(kData, 2048), Pattern(9 * 2048, 2048));
}

TEST_F(IDE, KeepsTheSenseOfAPacketCommand) {
    ReadByPacket({0xDE}, 512);
    // The upper four bits hold the sense key, here 5 for an illegal request.
    EXPECT_EQ(In(ERROR, 1), 0x50u);
    // INQUIRY must leave the sense alone, so that REQUEST SENSE still finds that of the unknown
    // opcode.
    EXPECT_EQ(ReadByPacket({SCSI_INQUIRY, 0, 0, 0, 36}, 512)[0], SCSI_TYPE_CDROM);
    EXPECT_EQ(ReadByPacket({SCSI_REQUEST_SENSE, 0, 0, 0, 18}, 512)[12], kSenseInvalidOpcode.asc);

    SendPacket({SCSI_MODE_SELECT_10, 0x10, 0, 0, 0, 0, 0, 0, 8}, 512);
    EXPECT_EQ(Acknowledge(), kATAStatusDRQ);
    EXPECT_EQ(In(LBA_MID, 1), 8u);
    Send(Bytes(8));
    // The mask leaves out the error bit: this checks that the data phase ends, not that the drive
    // accepts the list.
    EXPECT_EQ(Acknowledge() & (kATAStatusDRQ | kATAStatusDRDY), kATAStatusDRDY);
}

TEST_F(IDE, GoesOnInTheMiddleOfACommandAfterAResume) {
    Bytes data;
    Command(ATA_READ_SECTORS, 7, 2);
    Acknowledge();
    Receive(&data, 100);
    ASSERT_EQ(Resume("vide", Settings()), CHECKPOINT_DONE);
    // The other 412 bytes of the first sector and all of the second, so the position in the buffer
    // has to survive.
    Receive(&data, 924);
    EXPECT_EQ(data, Pattern(7 * 512, 1024));

    // A command that still waits for the bus master must be carried out after the resume.
    Command(ATA_READ_DMA, 30, 2);
    ASSERT_EQ(Resume("vide", Settings()), CHECKPOINT_DONE);
    StartBusMaster(true, 1024);
    EXPECT_EQ(Acknowledge(), kVIDEStatusReady);
    EXPECT_EQ(Peek(kData, 1024), Pattern(30 * 512, 1024));
}

// Somebody has edited the suspended machine's file.
TEST_F(IDE, HasAnotherDriveAfterAResume) {
    constexpr uint64_t kSectors = 2 * kDiskSectors;
    // Called for the file it creates, which the settings in other then give to ide0:1.
    Disk("ide0:2", kSectors);
    const std::string disk = Disk("ide0:1"), disc = Disc("ide0:1");
    const std::string other =
        "ide0:1.present = TRUE\nide0:1.fileName = \"" + Path("ide0:2.vuvu") + "\"\n";
    const struct {
        std::string before, after;
        uint64_t sectors;  // 0: a CD-ROM drive
    } cases[] = {{disk, other, kSectors}, {disc, other, kSectors}, {disk, disc, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        StartMachine(Disk("ide0:0") + c.before);
        // Either way a write to the old drive is left waiting for the bus master when the machine
        // is suspended.
        if (c.before == disc) {
            SendPacket({SCSI_WRITE_10, 0, 0, 0, 0, 0, 0, 0, 2}, 0, true);
        } else {
            Command(ATA_WRITE_DMA, 0, 2, kATADeviceSelect);
        }
        ASSERT_EQ(Resume("vide", Disk("ide0:0") + c.after), CHECKPOINT_DONE);
        // The waiting write must not reach the new drive: there is no interrupt, and the disk
        // still holds its pattern.
        StartBusMaster(false, 1024);
        EXPECT_EQ(Acknowledge(), 0u);
        if (c.sectors != 0) {
            EXPECT_EQ(OnDisk("ide0:1", 0, 2), Pattern(0, 1024));
        }
        Out(CONTROL, 1, kATAControlSRST);
        Out(CONTROL, 1, 0);
        Bytes data;
        Command(c.sectors == 0 ? ATA_IDENTIFY_PACKET : ATA_IDENTIFY, 0, 0, kATADeviceSelect);
        EXPECT_EQ(Acknowledge(), kVIDEStatusData);
        Receive(&data, kATAIdentifyLength);
        // The index counts words of two bytes. A CD-ROM drive reports no capacity there.
        EXPECT_EQ(LoadLittleEndian<uint32_t>(&data[2 * ATA_ID_CAPACITY_28]), c.sectors);
    }
}

TEST_F(IDE, ForgetsOperationsThatNobodyWillEnd) {
    // The three operations belonged to the process that was suspended, so a count kept after the
    // resume would never fall to 0.
    EXPECT_EQ(Resume("ide0:0", Settings(),
                     [](TestCheckpoint* c) { c->Set("numActiveAsyncOps", int32_t{3}); }),
              CHECKPOINT_DONE);
    EXPECT_EQ(Disk_HandleLookupFromName("ide0:0")->pacing.numActiveAsyncOps, 0);
}

TEST_F(IDE, RefusesImpossibleCheckpoints) {
    const std::function<void(TestCheckpoint*)> damages[] = {
        [](TestCheckpoint* c) {
            c->Set({"nextDataIdx", 0}, int32_t{-2});
        },
        [](TestCheckpoint* c) {
            // One more than 32768, the longest data phase that these tests expect.
            c->Set({"lastDataIdx", 1}, int32_t{32769});
        },
        [](TestCheckpoint* c) {
            // A channel has only the drives 0 and 1.
            c->Set({"driveNum", 0}, uint8_t{2});
        },
        [](TestCheckpoint* c) {
            // Makes a packet device of ide0:0, which the settings say is a disk.
            c->Set({"atapi", 0, 0}, uint32_t{1});
        },
        [](TestCheckpoint* c) {
            c->Set({"BM diskID", 0, 0}, 'x');
        },
    };
    for (const auto& damage : damages) {
        Start(Settings());
        EXPECT_EQ(Resume("vide", Settings(), damage), CHECKPOINT_FAILED) << &damage - damages;
    }
}

}  // namespace
