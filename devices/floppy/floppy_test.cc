// The floppy controller through its ports, with the real DMA controller and image files.
#include <fstream>
#include <sstream>

#include "devices/chipset/testing/platformGuest.h"
#include "lib/aiomgr/aioMgr.h"
#include "lib/misc/encoding/littleEndian.h"
#include "qev/calls/disk.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/remoteDevice.h"
#include "qev/main/pollQEV.h"
#include "vmcore/memory/physMemHandle.h"
#include "zorad/modules/Floppy.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint16_t kDOR = 0x3F2, kMSR = 0x3F4, kFIFO = 0x3F5, kDIR = 0x3F7, kCCR = 0x3F7;
constexpr uint8_t kToMemory = 0x46, kFromMemory = 0x4A;  // modes of DMA channel 2
constexpr uint32_t kBuffer = 0x20000;
constexpr size_t k1440K = 1440 << 10;

// A remote client with a disk of its own.
struct Client {
    bool answers = true;
    std::string disk;
    Bytes request;
} client;

int edges;
// Callbacks the controller has scheduled. Virtual time stands still here: they run when Finish
// calls them, whatever delay was asked for.
std::vector<std::pair<PollCallbackFn, void*>> timers;

}  // namespace

void Intr_PostEdge(uint32_t line) { edges += line == 6; }
PollStatus PollQEV_AddVTimeTimer(PollCallbackFn callback, void* data, int64_t, MXUserRecLock*) {
    timers.emplace_back(callback, data);
    return PollSuccess;
}
bool PollQEV_RemoveVTimeTimer(PollCallbackFn callback, void* data) {
    return std::erase(timers, std::pair(callback, data)) != 0;
}

void RemoteDevice_SendData(Device*, uint32_t, std::span<const uint8_t> payload) {
    client.request.assign(payload.begin(), payload.end());
}
// Plays the client. The reply is made from the request itself, so the id, operation block and
// parameters that must come back unchanged already match. It is delivered through remoteData
// before this returns, which lets the waiting loop see its request answered. A false return stands
// for a silent client and ends the wait at once.
bool RemoteDevice_Wait(Device* device, int) {
    if (!client.answers || client.request.empty()) {
        return false;
    }
    Bytes reply = std::exchange(client.request, {});
    const auto field = [&](size_t at) { return LoadLittleEndian<uint32_t>(&reply[at]); };
    const Bytes parameters(&reply[64], &reply[80]);  // the reply grows
    // Sector numbers start at 1, cylinders and heads at 0. Cylinder 3, head 0, sector 2 gives (3 *
    // 2 + 0) * 18 + 2 - 1 = 109, so byte 55808.
    const size_t offset =
        ((parameters[2] * 2 + parameters[3]) * 18 + parameters[4] - 1) * size_t{512};
    const size_t length = field(60);
    uint32_t status = 0x0A;
    if (field(8) == 0) {
        status = 0x0E;
        StoreLittleEndian(&reply[108], static_cast<uint32_t>(length));
        reply.insert(reply.end(), &client.disk[offset], &client.disk[offset + length]);
    } else if (field(8) == 1) {
        std::copy_n(&reply[112], length, client.disk.begin() + static_cast<ptrdiff_t>(offset));
        // Data and length are dropped together, because TakeReply rejects a length greater than
        // the number of bytes that follow the 112-byte header.
        reply.resize(112);
        StoreLittleEndian<uint32_t>(&reply[108], 0);
    } else if (field(8) == 4) {
        StoreLittleEndian<uint32_t>(&reply[24], 1);
    } else if (field(8) == 5) {
        reply[80] = 0x28 | parameters[1];
    }
    if (field(8) < 2) {
        // Names the sector the command began with, where the local drive names the one after the
        // last. The remote test can thus tell that the client's results reach the guest as sent.
        const uint8_t results[] = {parameters[1], 0, 0, parameters[2], parameters[3],
                                   parameters[4], 2};
        std::ranges::copy(results, &reply[80]);
    }
    StoreLittleEndian(&reply[28], status);
    device->ops->remoteData(device, 0, reply);
    return true;
}

namespace {

// No two neighbouring sectors are alike.
std::string Pattern(size_t length) {
    std::string bytes(length, 0);
    for (size_t i = 0; i < length; i++) {
        // Each sector begins 7 higher than the one before: sector 0 with 0, sector 1 with 519,
        // which is 7 as a byte. Sectors 256 apart are equal again.
        bytes[i] = static_cast<char>(i + i / 512 * 7);
    }
    return bytes;
}

class Floppy : public platformGuest::Guest {
  protected:
    Floppy() { AIOMgr_Init(); }
    ~Floppy() override { AIOMgr_Exit(); }

    void SetUp() override {
        Guest::SetUp();
        Set("floppy.image.aiomgr=Simple");
        Set("floppy.synchronous=TRUE");
        Set("floppy.minVirtualTime=10");
        Set("floppy0.fileType=file");
        Set("floppy0.fileName=" + media_.Path("a.img"));
        ASSERT_TRUE(PowerOnModule("FloppyBackend") && PowerOnModule("DMA"));
        Floppy_EnablePorts(0x3F0, 6, 2);
        Insert(Pattern(k1440K));
        Reset();
    }
    static void Set(const std::string& setting) {
        ConfigDB_SetFromString(ConfigLayer::User, setting, ConfigReplace::Yes);
    }
    // The drive is disconnected while the file changes. The temporary stream closes at the end of
    // its statement, so the whole image is written out before the drive connects again.
    void Insert(const std::string& image) {
        ASSERT_EQ(Device_ConnectByName("floppy0", false), DEVICE_CONNECT_DONE);
        std::ofstream(media_.Path("a.img")) << image;
        ASSERT_EQ(Device_ConnectByName("floppy0", true), DEVICE_CONNECT_DONE);
    }
    std::string Image() const {
        return (std::stringstream() << std::ifstream(media_.Path("a.img")).rdbuf()).str();
    }
    // Bit 2 of the output register is low in 0x08, which holds the controller in reset, and high
    // in 0x1C, which releases it with drive 0 selected and its motor on. Interrupts up to here are
    // dropped from the count, but the status still waits to be fetched with command 0x08.
    void Reset() {
        Out(kDOR, 1, 0x08);
        Out(kDOR, 1, 0x1C);
        Out(kCCR, 1, 0);
        edges = 0;
    }

    void Send(const Bytes& command) {
        for (const uint8_t byte : command) {
            Out(kFIFO, 1, byte);
        }
    }
    Bytes Finish() {
        for (const auto& [callback, data] : std::exchange(timers, {})) {
            callback(data);
        }
        Bytes results;
        // 0xD0 means ready, direction to the CPU and busy. It goes away with the last result byte,
        // so a command without results, or one that stalls, yields an empty list.
        while (In(kMSR, 1) == 0xD0) {
            results.push_back(static_cast<uint8_t>(In(kFIFO, 1)));
        }
        return results;
    }
    Bytes Ask(const Bytes& command) { return Send(command), Finish(); }

    // Programs channel 2 for exactly as many bytes as the memory has, which must be 1 to 0x10000,
    // since the 16-bit count is one less than the length. For reads the filler shows which bytes
    // were touched.
    void StartDMA(uint8_t mode, const std::string& memory) {
        PhysMem_Write(kBuffer, memory.data(), memory.size(), 0, PHYSMEM_REQUESTER_CPU);
        const auto count = static_cast<uint32_t>(memory.size() - 1);
        // Port 0x0C resets the flip-flop that tells low from high byte, so it precedes the paired
        // writes to 0x04 and 0x05. For 1024 bytes the count is 0x3FF, low byte first. The channel
        // is unmasked last, when its setup is complete.
        const std::pair<uint16_t, uint32_t> kWrites[] = {
            {0x0B, mode},          {0x0C, 0},     {0x04, 0},          {0x04, 0},
            {0x81, kBuffer >> 16}, {0x05, count}, {0x05, count >> 8}, {0x0A, 2}};
        for (const auto& [port, value] : kWrites) {
            Out(port, 1, value);
        }
    }
    static std::string Memory(size_t length) {
        std::string bytes(length, 0);
        PhysMem_Read(kBuffer, bytes.data(), length, 0, PHYSMEM_REQUESTER_CPU);
        return bytes;
    }

    const TestDirectory media_;
};

// The steps share one controller and build on each other. After the reset four 0x08 commands fetch
// one status per drive and a fifth finds none. The seek to 200 is reported as 200, yet the
// register dump of 0x0E gives 79, the last of 80 cylinders. Stepping out 80 from there runs past
// cylinder 0 and reports 0x70.
TEST_F(Floppy, AnswersCommandsThatNeedNoMedium) {
    const struct {
        Bytes command, results;
        int edges = 0;
    } kSteps[] = {
        {{0x08}, {0xC0, 0}},        {{0x08}, {0xC1, 0}},
        {{0x08}, {0xC2, 0}},        {{0x08}, {0xC3, 0}},
        {{0x08}, {0x80}},           {{0x10}, {0x81}},
        {{0x06}, {0x80}},           {{0x04, 0x04}, {0x3C}},
        {{0x0F, 0x00, 200}, {}, 1}, {{0x08}, {0x20, 200}},
        {{0x03, 0xDF, 0x02}, {}},   {{0x13, 0, 0x57, 9}, {}},
        {{0x94}, {0x10}},           {{0x0E}, {79, 0, 0, 0, 0xDF, 0x02, 18, 0x80, 0x57, 9}},
        {{0x8F, 0x00, 80}, {}, 1},  {{0x08}, {0x70, 0}},
        {{0x07, 0x01}, {}, 1},      {{0x08}, {0x71, 0}},
    };
    for (const auto& step : kSteps) {
        SCOPED_TRACE(&step - kSteps);
        EXPECT_EQ(Ask(step.command), step.results);
        EXPECT_EQ(std::exchange(edges, 0), step.edges);
    }
}

TEST_F(Floppy, MovesSectorsAcrossHeadsButNoMoreThanItsBufferHolds) {
    std::string image = Pattern(k1440K);
    StartDMA(kFromMemory, std::string(1024, 'w'));
    // Starts at (1 * 2 + 0) * 18 + 17 = sector 53, the last on head 0, and goes on with sector 54
    // on head 1. The results name the sector after that.
    EXPECT_EQ(Ask({0xC5, 0, 1, 0, 18, 2, 18, 0x1B, 0xFF}), (Bytes{0, 0, 0, 1, 1, 2, 2}));
    // A single four-byte header: cylinder 2, head 1, sector 1, size code 2. The whole track is
    // still expected to be filled, from sector (2 * 2 + 1) * 18 = 90 to 107.
    StartDMA(kFromMemory, {2, 1, 1, 2});
    EXPECT_EQ(Ask({0x4D, 4, 2, 18, 0x54, 'f'}), (Bytes{4, 0, 0, 0, 0, 0, 0}));
    image.replace(53 * 512, 1024, 1024, 'w').replace(90 * 512, 18 * 512, 18 * 512, 'f');
    EXPECT_TRUE(Image() == image);

    // The channel would take 0x10000 bytes, but 0x9000 are expected, which is 72 sectors. The '-'
    // read behind them proves that the transfer stopped there.
    StartDMA(kToMemory, std::string(0x10000, '-'));
    EXPECT_EQ(Ask({0xE6, 0, 1, 0, 1, 2, 18, 0x1B, 0xFF}), (Bytes{0, 0, 0, 2, 0, 1, 2}));
    EXPECT_TRUE(Memory(0x9001) == image.substr(36 * 512, 0x9000) + "-");
    EXPECT_EQ(edges, 3);
}

// Each row must fail with 0x40 in the first status byte and leave the image as it was. In the
// second, 2 stands for a write-protected medium and 1 for a sector that can't be found. The last
// row starts at sector 2879, which exists, and must not write even that.
TEST_F(Floppy, RefusesWhatTheMediumCantDoAndLeavesItAlone) {
    const struct {
        const char* readOnly;
        uint8_t rate;
        Bytes command;
        uint8_t st1;
        size_t length = 512;
    } kCases[] = {
        {"TRUE", 0, {0x45, 0, 0, 0, 1, 2, 18, 0, 0}, 2},
        {"FALSE", 1, {0x45, 0, 0, 0, 1, 2, 18, 0, 0}, 1},
        {"FALSE", 0, {0x45, 0, 80, 0, 1, 2, 18, 0, 0}, 1},
        {"FALSE", 0, {0x45, 0, 0, 0, 1, 255, 18, 0, 0}, 1},
        {"FALSE", 0, {0x42, 0, 0, 0, 0, 2, 0, 0, 0}, 1},
        {"FALSE", 0, {0x4D, 0, 2, 18, 0, 0}, 1},                   // the header names cylinder 119
        {"FALSE", 0, {0xC5, 4, 79, 1, 18, 2, 18, 0, 0}, 1, 1024},  // the last sector and one more
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(&row - kCases);
        Set(std::string("floppy0.readonly=") + row.readOnly);
        Insert(Pattern(k1440K));
        Out(kCCR, 1, row.rate);
        StartDMA(kFromMemory, std::string(row.length, 'w'));
        const Bytes results = Ask(row.command);
        ASSERT_EQ(results.size(), 7u);
        EXPECT_EQ(results[0], 0x40 | row.command[1]);
        EXPECT_EQ(results[1], row.st1);
        EXPECT_TRUE(Image() == Pattern(k1440K));
    }
}

TEST_F(Floppy, OtherProgramsReadWhatIsWritten) {
    const std::string source = media_.Path("source.img");
    const std::string make = "mformat -C -f 1440 -i " + source + " && echo hello | mcopy -i " +
                             source + " - ::hello.txt";
    if (system(make.c_str()) != 0) {
        GTEST_SKIP() << "there is no mtools";
    }
    const std::string disk = (std::stringstream() << std::ifstream(source).rdbuf()).str();
    constexpr size_t kCylinder = 36 * 512;
    for (uint8_t cylinder = 0; cylinder < 80; cylinder++) {
        StartDMA(kFromMemory, disk.substr(cylinder * kCylinder, kCylinder));
        ASSERT_EQ(Ask({0xC5, 0, cylinder, 0, 1, 2, 18, 0x1B, 0xFF}).at(0), 0);
    }
    const std::string check =
        "[ \"$(mtype -i " + media_.Path("a.img") + " ::hello.txt)\" = hello ]";
    EXPECT_EQ(system(check.c_str()), 0);
}

TEST_F(Floppy, FindsTheGeometry) {
    // Fields of a FAT boot sector: 512 bytes per sector, 0x140 = 320 sectors in all, 8 per track.
    // One head makes that 320 / (1 * 8) = 40 cylinders. With no heads the sector is unusable, and
    // the default of 80, 2, 18 is expected.
    const auto withBootSector = [](char heads) {
        std::string image(320 * 512, 0);
        image[12] = 2, image[19] = 0x40, image[20] = 1, image[24] = 8, image[26] = heads;
        return image.replace(510, 2, "\x55\xAA");
    };
    const std::pair<std::string, Bytes> kCases[] = {
        {withBootSector(1), {40, 1, 8}},   {withBootSector(0), {80, 2, 18}},
        {Pattern(368'640), {40, 2, 9}},    {Pattern(1'763'328), {82, 2, 21}},
        {Pattern(2'949'120), {80, 2, 36}}, {"short", {80, 2, 18}},
    };
    for (const auto& [image, geometry] : kCases) {
        Insert(image);
        const auto entry = [&](int at) {
            return static_cast<uint8_t>(Read(kExtCfg + 0x3E0 + at, 1));
        };
        EXPECT_EQ((Bytes{entry(4), entry(2), entry(3)}), geometry) << image.size();
    }
    StartDMA(kToMemory, std::string(512, '-'));
    EXPECT_EQ(Ask({0x46, 0, 0, 0, 1, 2, 0, 0, 0}).at(0), 0);
    EXPECT_EQ(Memory(512), "short" + std::string(507, 0));
}

// Bit 7 of kDIR stays set after a change until a head movement finds a medium, so recalibrating
// clears it with a disk and not without. In the empty drive 0x4A gets no results: 0x50 is busy but
// not ready, which the reset ends.
TEST_F(Floppy, EmptyDriveShowsAChangeAndStallsUntilAReset) {
    EXPECT_EQ(In(kDIR, 1), 0x80u);
    Ask({0x07, 0});
    EXPECT_EQ(In(kDIR, 1), 0u);
    Device_ConnectByName("floppy0", false);
    Ask({0x07, 0});
    EXPECT_EQ(In(kDIR, 1), 0x80u);
    EXPECT_EQ(Ask({0x4A, 0}), Bytes{});
    EXPECT_EQ(In(kMSR, 1), 0x50u);
    Reset();
    Send({0x07, 0});
    // A write to this address reaches the data rate select register, whose bit 7 resets the
    // controller. The recalibration under way must lose its timer.
    Out(kMSR, 1, 0x80);
    EXPECT_TRUE(timers.empty());
    EXPECT_EQ(Ask({0x08}), (Bytes{0xC0, 0}));
}

TEST_F(Floppy, ARemoteClientCarriesCommandsOut) {
    Device* const drive = Device_Lookup("floppy0");
    EXPECT_EQ(drive->ops->connectAux(drive, true), DEVICE_CONNECT_NOT_CONNECTABLE);
    ASSERT_EQ(Device_ConnectByName("floppy0", false), DEVICE_CONNECT_DONE);
    client = {.disk = Pattern(k1440K)};
    ASSERT_EQ(drive->ops->connectAux(drive, true), DEVICE_CONNECT_DONE);
    Ask({0x07, 0});
    StartDMA(kToMemory, std::string(1024, '-'));
    EXPECT_EQ(Ask({0x46, 0, 3, 0, 2, 2, 18, 0x1B, 0xFF}), (Bytes{0, 0, 0, 3, 0, 2, 2}));
    EXPECT_EQ(Memory(1024), client.disk.substr((3 * 36 + 1) * 512, 1024));
    StartDMA(kFromMemory, std::string(512, 'w'));
    EXPECT_EQ(Ask({0x45, 0, 3, 0, 2, 2, 18, 0x1B, 0xFF}).at(0), 0);
    EXPECT_EQ(client.disk.substr((3 * 36 + 1) * 512, 512), std::string(512, 'w'));
    EXPECT_EQ(In(kDIR, 1), 0x80u);
    EXPECT_EQ(Ask({0x04, 0}), (Bytes{0x28}));

    // Replies that don't fit their request, and none at all.
    client.answers = false;
    StartDMA(kToMemory, std::string(512, '-'));
    EXPECT_EQ(Ask({0x46, 0, 0, 0, 1, 2, 18, 0x1B, 0xFF}), (Bytes{0x40, 1, 1, 0, 0, 1, 2}));
    // Takes the unanswered request and plays it back as a reply that comes too late. The drive no
    // longer waits for one, so it is ignored, as is a message one byte short of the header.
    Bytes late = std::exchange(client.request, {});
    EXPECT_EQ(drive->ops->remoteData(drive, 0, late), 0);
    EXPECT_EQ(drive->ops->remoteData(drive, 0, std::span(late).first(111)), 0);
    EXPECT_EQ(Memory(512), std::string(512, '-'));
    EXPECT_EQ(drive->ops->connectAux(drive, false), DEVICE_CONNECT_DONE);
    EXPECT_EQ(Ask({0x4A, 0}), Bytes{});
}

TEST_F(Floppy, ClientsSeeAndChangeDrives) {
    const ZoradVTable_Floppy& module = _zoradvtable_Floppy;
    const auto look = [&] {
        FloppyFields fields;
        module.fieldsGet(nullptr, &fields);
        EXPECT_EQ(fields.perDevice.size(), 1u);
        return fields.perDevice.at(0);
    };
    EXPECT_EQ(look().connectionStatus, FloppyFields::FLOPPY_IS_CONNECTED);
    // The machine's file doesn't get it.
    EXPECT_EQ(ConfigDB_GetAsStringInDictionary(ConfigLayer::Recording, "floppy0.connectionStatus",
                                               CfgSection::Current),
              "1");
    EXPECT_EQ(look().backingPathName, media_.Path("a.img"));
    // Refused because the drive is connected. The same call succeeds below after a disconnect.
    EXPECT_FALSE(module.SetReadOnly.sync(nullptr, "floppy0", true));
    EXPECT_FALSE(module.SetStartConnected.sync(nullptr, "floppy1", false));
    EXPECT_TRUE(module.SetStartConnected.sync(nullptr, "floppy0", false));
    EXPECT_FALSE(look().startConnected);

    EXPECT_TRUE(
        module.ConnectionControl.sync(nullptr, "floppy0", FloppyFields::FLOPPY_DISCONNECT_OP));
    EXPECT_TRUE(module.SetReadOnly.sync(nullptr, "floppy0", true));
    EXPECT_TRUE(module.ConnectionControl.sync(nullptr, "floppy0", FloppyFields::FLOPPY_CONNECT_OP));
    // 0x78 includes 0x40, write protected, so the new setting took effect with the connect.
    EXPECT_EQ(Ask({0x04, 0}), (Bytes{0x78}));
    EXPECT_TRUE(
        module.ConnectionControl.sync(nullptr, "floppy0", FloppyFields::FLOPPY_DISCONNECT_OP));

    EXPECT_FALSE(module.SetBackingInfo.sync(nullptr, "floppy0", FloppyFields::FLOPPY_BACKING_FILE,
                                            {}, false));
    EXPECT_FALSE(module.SetBackingInfo.sync(nullptr, "floppy0", FloppyFields::FLOPPY_BACKING_FILE,
                                            "b.img", true));
    EXPECT_TRUE(module.SetBackingInfo.sync(nullptr, "floppy0", FloppyFields::FLOPPY_BACKING_DEVICE,
                                           {}, false));
    EXPECT_TRUE(look().autoDetect);
    EXPECT_EQ(look().connectionStatus, FloppyFields::FLOPPY_CONNECTION_UNKNOWN);
    EXPECT_EQ(look().backingPathName, media_.Path("a.img"));
}

// Saves, wipes and restores the controller after every byte, so the saved state alone has to carry
// the command from one byte to the next.
TEST_F(Floppy, CommandsSurviveACheckpointAfterEachByte) {
    const std::pair<Bytes, Bytes> kCases[] = {
        {{0x0F, 0, 5}, {}}, {{0x46, 0, 0, 0, 1, 2, 18, 0x1B, 0xFF}, {0, 0, 0, 0, 0, 2, 2}}};
    TestCheckpoint checkpoint;
    for (const auto& [command, results] : kCases) {
        edges = 0;
        StartDMA(kToMemory, std::string(512, '-'));
        for (const uint8_t byte : command) {
            Send({byte});
            checkpoint.Sync("Floppy", CHECKPOINT_MODE_STUNNING);
            EXPECT_TRUE(timers.empty());
            ASSERT_EQ(checkpoint.Save("Floppy"), CHECKPOINT_DONE);
            Device* const device = Device_Lookup("Floppy");
            // Without this wipe the restore could do nothing and the test would still pass.
            device->ops->reset(device);
            EXPECT_EQ(In(kMSR, 1), 0u);
            ASSERT_EQ(checkpoint.Restore("Floppy"), CHECKPOINT_DONE);
            checkpoint.Sync("Floppy", CHECKPOINT_MODE_RESTORE_SYNC);
        }
        EXPECT_EQ(Finish(), results);
        EXPECT_EQ(edges, 1);
    }
    EXPECT_EQ(Memory(512), Pattern(512));

    const std::pair<const char*, uint8_t> kDamages[] = {
        {"status", 0xA0}, {"status", 0xD0}, {"nextByte", 16}, {"resultBytes", 17}};
    for (const auto& [item, value] : kDamages) {
        TestCheckpoint damaged = checkpoint;
        damaged.Bytes(item)[0] = value;
        EXPECT_EQ(damaged.Restore("Floppy"), CHECKPOINT_FAILED) << item;
    }
}

}  // namespace
