// An AHCI adapter as a driver meets it, with a disk on port 0 and a CD-ROM drive on port 1.
#include <numeric>

#include "devices/ahci/ahciShared.h"
#include "devices/scsi/testing/storageGuest.h"
#include "devices/vide/ataIdentity.h"

namespace {

using namespace storageGuest;
using testing::ElementsAre;

// Acts as the guest's driver: it programs the adapter through its registers, lays out commands in
// guest memory and checks causes, data and disk contents. StartPort sets up a port and makes it
// the one the other helpers use, so it comes before Issue, which builds a command and sets its bit
// in PxCI. All slots share one command table and one data area, so a test looks at a command's
// outcome before it issues the next. The areas lie on 4 KB boundaries, which meets each alignment
// AHCI asks for.
constexpr uint64_t kList = 0x10000, kFises = 0x11000, kTable = 0x12000, kData = 0x20000;

// Depends on the fixture's port_, so it works only inside the fixture and its tests. For port 1,
// PORT(ci) is kRegisters + 0x100 + 0x80 + 0x38.
#define PORT(field) (kRegisters + 0x100 + 0x80 * port_ + offsetof(AHCIPortRegs, field))

class AHCI : public Guest {
  protected:
    std::string Settings() {
        return "sata0.present = TRUE\nahci.port.hotplug.enabled = TRUE\n" + Disk("sata0:0") +
               Disc("sata0:1");
    }
    void SetUp() override { StartMachine(Settings()); }
    // The registers need an address before memory decoding is turned on, and bus mastering lets
    // the adapter reach the lists in guest memory. GHC.IE is the adapter-wide gate: without it no
    // port's cause reaches the interrupt.
    void StartMachine(const std::string& settings) {
        Start(settings);
        WriteConfig(BdfOf("sata0"), PCI_REG_BAR5, kRegisters);
        WriteConfig(BdfOf("sata0"), PCI_REG_COMMAND, kPCICommandMemory | kPCICommandBusMaster);
        Write(kRegisters + offsetof(AHCIRegs, ghc), 4, kAHCIGhcIE);
        StartPort(0);
    }
    void StartPort(uint32_t port) {
        port_ = port;
        // Clearing ST stops the port, which empties PxCI and ends a halt after an error. The
        // addresses below may be changed only while it is stopped.
        Write(PORT(cmd), 4, 0);
        // Eight bytes cover the low and the high half of the address, here and for PxFB.
        Write(PORT(clb), 8, kList);
        Write(PORT(fb), 8, kFises);
        Write(PORT(ie), 4, kAHCIIntrAll);
        Write(PORT(cmd), 4, kAHCICmdFRE | kAHCICmdST);
        // Drops causes left from before the start, so that a test sees only those of its own
        // commands.
        TakeCauses();
    }
    // The first StartPort gives the port its addresses, so that the device's answer has a place to
    // go. ST is then cleared with FRE kept, and DET goes to 1 and back to 0, which is a COMRESET.
    // The answer comes later, hence RunDelayed, and the second StartPort sets ST again.
    void ResetLink(uint32_t port) {
        StartPort(port);
        Write(PORT(cmd), 4, kAHCICmdFRE);
        Write(PORT(sctl), 4, kAHCIDetReset);
        Write(PORT(sctl), 4, 0);
        RunDelayed();
        StartPort(port);
    }
    uint64_t IdentifiedSectors() {
        Issue(ATA_IDENTIFY, 0, 0, 512);
        // The identify data has 512 bytes and so lies whole in the first piece. The constant
        // counts 16-bit words, hence the 2.
        return Peek<uint64_t>(kData + 2 * ATA_ID_CAPACITY_48);
    }
    uint32_t TakeCauses() {
        const auto causes = static_cast<uint32_t>(Read(PORT(is), 4));
        Write(PORT(is), 4, causes);
        // Both registers clear the bits that are written as 1. The port's goes first, since a
        // cause still set there would set the port's bit in IS again.
        Write(kRegisters + offsetof(AHCIRegs, is), 4, 1u << port_);
        return causes;
    }

    // The data lies in pieces of 1 KB with gaps between them.
    void Issue(uint8_t command, uint64_t lba, uint16_t count, uint32_t bytes, uint32_t slot = 0,
               const Bytes& packet = {}) {
        // A queued command carries its sector count in the features field, and its tag in bits 3
        // to 7 of the count field: slot 7 gives 0x38.
        const bool queued = command == ATA_READ_FPDMA_QUEUED || command == ATA_WRITE_FPDMA_QUEUED;
        AHCIRegisterFis fis = {AHCI_FIS_REGISTER_H2D, kAHCIFisIsCommand, command};
        fis.SetLBA(lba);
        fis.device = kATADeviceLBA;
        (queued ? fis.features : fis.count) = static_cast<uint8_t>(count);
        if (queued) {
            fis.count = static_cast<uint8_t>(slot << 3);
            // The tag must be in PxSACT before the slot is in PxCI, as AHCI demands of queued
            // commands.
            Write(PORT(sact), 4, 1u << slot);
        }
        Poke(kTable, fis);
        if (!packet.empty()) {
            Poke(kTable + kAHCITablePacket, packet);
        }
        uint16_t pieces = 0;
        // 2560 bytes become pieces of 1024, 1024 and 512 at kData, kData + 0x800 and kData +
        // 0x1000. The descriptor holds the length less one, so 1023, 1023 and 511. With 0 bytes
        // there is no descriptor at all.
        for (uint32_t done = 0; done < bytes; done += 1024, pieces++) {
            Poke(kTable + kAHCITableDescriptors + 16 * pieces,
                 AHCIDescriptor{kData + 2 * done, 0, std::min(bytes - done, 1024u) - 1});
        }
        // The 5 is the length of the FIS in dwords, 20 bytes / 4. The byte count starts at 0, so
        // what a test finds there later was written by the adapter.
        Poke(kList + 32 * slot, AHCICommandHeader{5, pieces, 0, kTable});
        // Comes last, because the adapter may fetch the header, the table and the descriptors as
        // soon as the bit is set.
        Write(PORT(ci), 4, 1u << slot);
    }
    void IssuePacket(Bytes packet, uint32_t bytes) {
        // Pads the packet with zeros to its full length, so that no bytes of an earlier packet
        // remain in the table.
        packet.resize(kATAPIPacketLength);
        Issue(ATA_PACKET, 0, 0, bytes, 0, packet);
    }
    // Undoes the scattering of Issue: it takes up to 1 KB from every second KB and leaves out the
    // gaps.
    static Bytes Data(uint32_t bytes) {
        Bytes data;
        for (uint32_t done = 0; done < bytes; done += 1024) {
            std::ranges::copy(Peek(kData + 2 * done, std::min(bytes - done, 1024u)),
                              std::back_inserter(data));
        }
        return data;
    }

    uint32_t port_ = 0;
};

TEST_F(AHCI, TransfersByEveryProtocol) {
    const struct {
        ATACommand read, write;
        uint32_t cause;
    } cases[] = {
        {ATA_READ_DMA, ATA_WRITE_DMA, kAHCIIntrDHRS},
        {ATA_READ_DMA_EXT, ATA_WRITE_DMA_EXT, kAHCIIntrDHRS},
        {ATA_READ_SECTORS, ATA_WRITE_SECTORS_EXT, kAHCIIntrPSS},
        {ATA_READ_FPDMA_QUEUED, ATA_WRITE_FPDMA_QUEUED, kAHCIIntrSDBS},
    };
    // Reads use slots 0, 10, 20 and 30 and writes the one after, so the last write tests slot 31,
    // the highest. The targets start at 1000, 1020, 1040 and 1060, clear of the sectors read.
    uint32_t slot = 0;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.read);
        const uint64_t from = 10 + slot, to = 1000 + 2 * slot;
        Issue(c.read, from, 5, 2560, slot);
        EXPECT_TRUE(IsAnyLineAsserted());
        EXPECT_EQ(TakeCauses(), c.cause);
        EXPECT_FALSE(IsAnyLineAsserted());
        EXPECT_EQ(Data(2560), Pattern(from * 512, 2560));
        EXPECT_EQ(Peek<AHCICommandHeader>(kList + 32 * slot).prdbc, 2560u);
        // Writes back what the read left in the buffer, so the disk must then hold the pattern of
        // the source sectors.
        Issue(c.write, to, 5, 2560, slot + 1);
        EXPECT_NE(TakeCauses() & c.cause, 0u);
        EXPECT_EQ(Read(PORT(sact), 8), 0u);  // and PxCI
        EXPECT_EQ(OnDisk("sata0:0", to, 5), Pattern(from * 512, 2560));
        slot += 10;
    }
}

TEST_F(AHCI, SendsMessagesInPlaceOfTheLine) {
    WriteConfig(BdfOf("sata0"), 0x4C, 0xFEE00000);
    WriteConfig(BdfOf("sata0"), 0x54, 0x41);
    // Bit 0 of the message control word turns MSI on. It is set after the address and the data, so
    // that no message goes out half configured.
    WriteConfig(BdfOf("sata0"), 0x4A, 1, 2);
    for (const ATACommand command : {ATA_FLUSH_CACHE, ATA_FLUSH_CACHE_EXT}) {
        Issue(command, 0, 0, 0);
        EXPECT_THAT(TakeMSIs(), ElementsAre(0x41));
        EXPECT_FALSE(IsAnyLineAsserted());
        EXPECT_EQ(TakeCauses(), kAHCIIntrDHRS);
    }
}

TEST_F(AHCI, IdentifiesItsDisk) {
    EXPECT_EQ(IdentifiedSectors(), kDiskSectors);
    const Bytes data = Data(512);
    // The last byte of the identify data is a checksum that makes all 512 bytes add up to 0 modulo
    // 256.
    EXPECT_EQ(std::accumulate(data.begin(), data.end(), 0) % 256, 0);
    // The field holds the depth less one, so 32 slots read as 31.
    EXPECT_EQ(Peek<uint16_t>(kData + 2 * ATA_ID_QUEUE_DEPTH), kAHCISlots - 1);
}

TEST_F(AHCI, HaltsAtAFailureUntilItIsRestarted) {
    const struct {
        const char* name;
        uint8_t command;
        uint64_t lba;
        uint32_t bytes;
    } cases[] = {
        {"beyond the end", ATA_READ_DMA_EXT, kDiskSectors - 1, 1024},
        {"far beyond it", ATA_WRITE_DMA_EXT, 0xFFFFFFFFFFFF, 1024},
        {"too little room", ATA_READ_DMA, 0, 512},
        {"no room", ATA_WRITE_DMA, 0, 0},
        {"a packet", ATA_PACKET, 0, 0},
        {"unknown", 0x5B, 0, 0},
    };
    for (const auto& c : cases) {
        // Each command asks for 2 sectors, 1024 bytes. The first case thus ends one sector beyond
        // the disk, and the room of 512 or 0 bytes is too small.
        Issue(c.command, c.lba, 2, c.bytes, 3);
        EXPECT_NE(TakeCauses() & kAHCIIntrTFES, 0u) << c.name;
        EXPECT_NE(Read(PORT(tfd), 4) & kATAStatusERR, 0u) << c.name;
        StartPort(0);
        EXPECT_EQ(Read(PORT(ci), 4), 0u) << c.name;
        Issue(ATA_READ_DMA, 0, 2, 1024);
        EXPECT_EQ(TakeCauses(), kAHCIIntrDHRS) << c.name;
    }
    // The failed writes must not have changed the disk.
    EXPECT_EQ(OnDisk("sata0:0", 0, 2), Pattern(0, 1024));
}

TEST_F(AHCI, NamesTheQueuedCommandThatFailed) {
    // The disk's sectors end at kDiskSectors - 1, so this is the first that doesn't exist.
    Issue(ATA_READ_FPDMA_QUEUED, kDiskSectors, 1, 512, 7);
    EXPECT_EQ(TakeCauses(), kAHCIIntrSDBS | kAHCIIntrTFES);
    // The failed tag stays set, and the restart clears it.
    EXPECT_EQ(Read(PORT(sact), 4), 1u << 7);
    StartPort(0);
    // LBA 0x10 selects the log of queued errors, whose first byte holds the tag that failed.
    Issue(ATA_READ_LOG_EXT, 0x10, 1, 512);
    EXPECT_EQ(Data(1)[0], 7);
    Issue(ATA_READ_FPDMA_QUEUED, 3, 1, 512, 7);
    EXPECT_EQ(Data(512), Pattern(3 * 512, 512));
}

TEST_F(AHCI, ReadsADiscAndKeepsTheSenseOfAFailure) {
    StartPort(1);
    EXPECT_EQ(Read(PORT(sig), 4), kAHCISigPacket);
    IssuePacket({SCSI_TEST_UNIT_READY}, 0);  // may tell of the new medium
    // The command may have failed and halted the port, so it is started again whatever the result.
    StartPort(1);
    // The packet is big-endian: block 16 in bytes 2 to 5 and 2 blocks in bytes 7 and 8, each of
    // 2048 bytes.
    IssuePacket({SCSI_READ_10, 0, 0, 0, 0, 16, 0, 0, 2}, 4096);
    EXPECT_EQ(Data(4096), Pattern(16 * 2048, 4096));
    IssuePacket({SCSI_READ_10, 0, 0, 0, 0, kDiscSectors, 0, 0, 1}, 2048);
    // The error register is in bits 8 to 15 and a packet device puts the sense key in its upper
    // half, so key 5 reads as 0x50 there.
    EXPECT_EQ(Read(PORT(tfd), 4) >> 12, SCSI_KEY_ILLEGAL_REQUEST);
    StartPort(1);
    // An INQUIRY in between must not wipe the sense, which REQUEST SENSE then still reports. Its
    // byte 12 is the additional sense code.
    IssuePacket({SCSI_INQUIRY, 0, 0, 0, 36}, 36);
    EXPECT_EQ(Data(1)[0], SCSI_TYPE_CDROM);
    IssuePacket({SCSI_REQUEST_SENSE, 0, 0, 0, 18}, 18);
    EXPECT_EQ(Data(18)[12], kSenseBlockOutOfRange.asc);
}

TEST_F(AHCI, AnswersALinkResetLater) {
    // FRE stays on, since the device's answer is a FIS that the port must receive.
    Write(PORT(cmd), 4, kAHCICmdFRE);
    Write(PORT(sctl), 4, kAHCIDetReset);
    Write(PORT(sctl), 4, 0);
    EXPECT_NE(Read(PORT(tfd), 4) & kATAStatusBSY, 0u);
    RunDelayed();
    EXPECT_EQ(Read(PORT(ssts), 4) & kAHCIDetMask, 3u);
    EXPECT_EQ(Read(PORT(tfd), 4) & kATAStatusBSY, 0u);
    EXPECT_EQ(Peek<AHCIRegisterFis>(kFises + 0x40).type, AHCI_FIS_REGISTER_D2H);
}

TEST_F(AHCI, TellsOfARemovedDisk) {
    HotRemove(StorageKind::SATA, 0);
    EXPECT_NE(TakeCauses() & kAHCIIntrPRCS, 0u);
    EXPECT_EQ(Read(PORT(ssts), 4) & kAHCIDetMask, 0u);
    EXPECT_EQ(Disk_HandleLookupFromName("sata0:0"), nullptr);
}

// The guest's access had begun.
TEST_F(AHCI, IsRemovedBeforeAnAccessIsServed) {
    Locked([] { Device_Remove(Device_Lookup("sata0")); });
    *halvesGuest::callBlock.As<AHCIRequest>() = {.type = AHCI_REQUEST_FLUSH_PORT};
    // Nothing is checked afterwards: the test passes if the call returns although the device is
    // gone.
    Monitor_Call(nullptr, USERCALL_AHCI);
}

TEST_F(AHCI, ServesADiskThatIsAddedWhileItRuns) {
    // Called for the file alone: its settings are dropped, so the machine doesn't know the disk
    // yet.
    Disk("sata0:4");
    StartPort(4);
    // Stays -1 unless the callback runs, so the check for 0 also shows that it was called.
    int status = -1;
    Locked([&] {
        Disk_HotAddFile(
            StorageKind::SATA, 0, 4, Path("sata0:4.vuvu"), "", "",
            [](void* data, int result, const MsgList&) { *static_cast<int*>(data) = result; },
            &status);
    });
    EXPECT_EQ(status, 0) << TakeLog();
    EXPECT_NE(TakeCauses() & kAHCIIntrPCS, 0u);
    // PCS follows DIAG.X, so it can be cleared only by way of PxSERR.
    Write(PORT(serr), 4, UINT32_MAX);
    // CLO clears a busy status in PxTFD, which would keep the port from starting.
    Write(PORT(cmd), 4, kAHCICmdFRE | kAHCICmdCLO);
    StartPort(4);
    Issue(ATA_READ_DMA, 2, 1, 512);
    EXPECT_EQ(Data(512), Pattern(2 * 512, 512));
}

TEST_F(AHCI, IssuesAfterAResumeWhatWaitedAtTheSuspend) {
    Issue(ATA_READ_DMA, 6, 1, 512);
    TakeCauses();
    // The table and the list of the first read stay in memory, but its data is wiped. The pattern
    // can come back only if the command is executed again.
    Poke(kData, Bytes(512));
    ASSERT_EQ(Resume("sata0", Settings(),
                     [](TestCheckpoint* c) {
                         c->Set({"cmdsToIssue", 0}, uint32_t{1});
                         c->Set({"regPxCI", 0}, uint32_t{1});
                     }),
              CHECKPOINT_DONE);
    // Slot 0 is issued by way of a message, so nothing has been read before this call.
    DeliverMessages();
    EXPECT_EQ(TakeCauses(), kAHCIIntrDHRS);
    EXPECT_EQ(Data(512), Pattern(6 * 512, 512));
}

TEST_F(AHCI, GoesOnAfterAResume) {
    Issue(ATA_READ_DMA, 0, 1, 512);
    ASSERT_EQ(Resume("sata0", Settings()), CHECKPOINT_DONE);
    EXPECT_TRUE(IsAnyLineAsserted());
    EXPECT_EQ(TakeCauses(), kAHCIIntrDHRS);
    Issue(ATA_READ_FPDMA_QUEUED, 9, 1, 512, 4);
    EXPECT_EQ(Data(512), Pattern(9 * 512, 512));
}

// Somebody has edited the suspended machine's file.
TEST_F(AHCI, HasTheSizeOfAnotherDiskAfterAResume) {
    constexpr uint64_t kSectors = 2 * kDiskSectors;
    Disk("sata0:5", kSectors);
    // Puts the file of sata0:5, twice as large, behind port 4.
    const std::string other =
        "sata0:4.present = TRUE\nsata0:4.fileName = \"" + Path("sata0:5.vuvu") + "\"\n";
    const struct {
        const char* before;
        std::string settings;
        bool leaves;
    } cases[] = {
        {"nothing", "", false},
        {"a CD-ROM drive",
         "sata0:4.present = TRUE\nsata0:4.deviceType = cdrom-image\nsata0:4.fileName = \"" +
             Path("disc.iso") + "\"\n",
         false},
        {"a disk", Disk("sata0:4"), false},
        {"a disk without a name that has left", Disk("sata0:4") + "sata0:4.enableWWN = FALSE\n",
         true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.before);
        StartMachine(Settings() + c.settings);
        if (c.leaves) {
            HotRemove(StorageKind::SATA, 4);
        }
        ASSERT_EQ(Resume("sata0", Settings() + other + "sata0:4.enableWWN = FALSE\n"),
                  CHECKPOINT_DONE);
        // The guest looks at the port afresh after a link reset, and must then find the new disk,
        // whatever the port had at the suspend.
        ResetLink(4);
        EXPECT_EQ(Read(PORT(ssts), 4) & kAHCIDetMask, 3u);
        EXPECT_EQ(IdentifiedSectors(), kSectors);
    }
}

// Linux gives up a disk whose size changes.
TEST_F(AHCI, KeepsTheSizeThatTheGuestKnowsAcrossAResume) {
    ASSERT_EQ(Resume("sata0", Settings(),
                     [](TestCheckpoint* c) {
                         // The saved identity is made to differ from the disk itself, so the
                         // result shows which of the two the guest is told.
                         const uint64_t sectors = kDiskSectors / 2;
                         memcpy(&c->Bytes({"identifyData", 0})[2 * ATA_ID_CAPACITY_48], &sectors,
                                sizeof sectors);
                     }),
              CHECKPOINT_DONE);
    ResetLink(0);
    EXPECT_EQ(IdentifiedSectors(), kDiskSectors / 2);
}

}  // namespace
