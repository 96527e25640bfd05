// What firmware asks of the process, as it asks: through the backdoor and the ROMs.
#include <numeric>

#include "devices/chipset/chipset.h"
#include "devices/chipset/testing/platformGuest.h"
#include "devices/firmware/backdoor.h"
#include "devices/firmware/biosConfig.h"
#include "devices/firmware/flashRam.h"
#include "devices/firmware/hostFirmware.h"
#include "devices/firmware/oprom.h"
#include "devices/firmware/smbiosTable.h"
#include "lib/misc/encoding/littleEndian.h"
#include "qev/calls/mainMem.h"
#include "qev/calls/tools.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/config/uuidQEV.h"
#include "qev/main/nvram/nvman.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "zorad/modules/Bios.h"

using namespace std::string_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr uint32_t kNone = 0xFFFFFFFF;
constexpr uint32_t kBuffer = 0x10000;  // in guest memory
int powerOffs;
uint32_t toolsVersion;
std::string hostTable;

}  // namespace

bool QEVRequestPowerOff() { return ++powerOffs != 0; }
void Chipset_GuestInitiatedPowerOff() { powerOffs++; }
uint32_t Tools_GetVersion() { return toolsVersion; }
int CPUID_GetCoresPerSocket(bool) { return 1; }
std::vector<uint8_t> Host_GetSMBIOSTable() { return {hostTable.begin(), hostTable.end()}; }
std::optional<UUID> UUIDQEV_GetValidBiosUUID() {
    return UUID{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
}

namespace {

class Firmware : public platformGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        powerOffs = 0;
        ASSERT_TRUE(PowerOnModule("Backdoor"));
    }
    void Set(const std::string& settings) {
        Configure("virtualHW.version = 16\n" + settings + "\n");
    }

    static VCPUContext& CPU() { return *vcpuContextPtrs[0]; }
    static uint64_t& Reg(int reg) { return CPU().generalRegisters[reg]; }
    // The upper half of `ecx` is the subcommand.
    uint32_t Call(uint32_t ecx, uint64_t rbx = 0, uint32_t size = 4) {
        Reg(VCPU_RAX) = kBackdoorMagic;
        Reg(VCPU_RCX) = ecx;
        Reg(VCPU_RBX) = rbx;
        return In(kBackdoorPort, size);
    }

    static void Poke(uint64_t address, std::string_view bytes) {
        PhysMem_Write(address, bytes.data(), bytes.size(), 0, PHYSMEM_REQUESTER_CPU);
    }
    static std::string Peek(uint64_t address, size_t length) {
        std::string bytes(length, '\0');
        PhysMem_Read(address, bytes.data(), length, 0, PHYSMEM_REQUESTER_CPU);
        return bytes;
    }
    template <typename Value>
    static void Put(std::string* bytes, size_t offset, Value value) {
        StoreLittleEndian(reinterpret_cast<uint8_t*>(&bytes->at(offset)), value);
    }
    static uint8_t Sum(std::string_view bytes) {
        return std::accumulate(bytes.begin(), bytes.end(), 0);
    }

    // The setting that names a new file with these contents.
    std::string File(const std::string& key, const std::string& contents) {
        std::ofstream(files_.Path(key), std::ios::binary) << contents;
        return key + " = \"" + files_.Path(key) + "\"\n";
    }

    const TestDirectory files_;
};

// ---- The backdoor ------------------------------------------------------------------------------

TEST_F(Firmware, BackdoorRefusesWhatItShould) {
    const auto answer = [](void*) -> uint32_t {
        return MXUser_IsCurThreadHoldingRecLock(theCurrentVM->vmLock) ? 0x11223344 : 0x55;
    };
    Set("isolation.tools.copy.disable = TRUE");
    Backdoor_RegisterCommand(90, "", answer, nullptr, nullptr, BACKDOOR_VM_LOCK);
    Backdoor_RegisterCommand(91, "pasteDisable", answer, nullptr, nullptr, BACKDOOR_ANY_PRIVILEGE);
    Backdoor_RegisterCommand(92, "copyDisable", answer, nullptr, nullptr, BACKDOOR_ANY_PRIVILEGE);
    const struct {
        uint32_t ecx, size, level, answer;
    } kCases[] = {
        {90, 4, 0, 0x11223344}, {0xABCD005A, 2, 0, 0x3344}, {90, 1, 3, 0xFF},
        {91, 4, 3, 0x55},       {92, 4, 0, kNone},          {94, 2, 0, 0xFFFF},
        {96, 4, 0, kNone},      {0xFFFF, 4, 0, kNone},      {16, 4, 0, kNone},
        {10, 4, 3, 6},
    };
    for (const auto& c : kCases) {
        CPU().privilegeLevel = c.level;
        EXPECT_EQ(Call(c.ecx, 0, c.size), c.answer) << c.ecx;
    }
    EXPECT_EQ(Reg(VCPU_RBX), kBackdoorMagic);
    EXPECT_THAT(TakeLog(), HasSubstr("Under attack?"));
    Reg(VCPU_RAX) = 0;
    Reg(VCPU_RCX) = 10;
    EXPECT_EQ(In(kBackdoorPort, 4), kNone);
}

TEST_F(Firmware, HighBandwidthCommandRunsUnderItsOwnLock) {
    const std::unique_ptr<MXUserRecLock> lock(MXUser_CreateRecLock("messages", 1500));
    const auto fill = [](void* own, uint32_t, uint32_t, uint32_t, void* buffer) {
        *static_cast<uint8_t*>(buffer) =
            MXUser_IsCurThreadHoldingRecLock(static_cast<MXUserRecLock*>(own)) +
            2 * MXUser_IsCurThreadHoldingRecLock(Device_GetDefaultLock());
    };
    Backdoor_RegisterHBCommand(0, "messageDisable", fill, lock.get(), lock.get());
    Reg(VCPU_RAX) = kBackdoorMagic;
    for (const auto [rbx, read] : {std::array{0x10000u, 1u}, {1u, 0xFFu}, {2u, 0xFFu}}) {
        Reg(VCPU_RBX) = rbx;
        EXPECT_EQ(In(kBackdoorHBPort, 1), read) << rbx;
    }
}

TEST_F(Firmware, CommandsAnswerFromTheSettings) {
    ASSERT_TRUE(PowerOnModule("ACPI"));
    auto* const adapter = new Device("sata1", &Device_DefaultOps);
    Device_Register(adapter);
    ASSERT_TRUE(PCI_RegisterFunctionAtSlot(
        PCI_GetRootBus(), 18, [](auto, auto, auto, auto) {}, nullptr, adapter, PCIHandle::None()));
    const std::string order = "bios.bootOrder = \"cdrom,efishell,bogus,HDD,sata1\"";
    const std::string nine = "bios.bootOrder = \"hdd,hdd,hdd,hdd,hdd,hdd,hdd,floppy,cdrom\"";
    const std::string disks = "bios.hddOrder = \"ide1:1,ide2:0,sata1:300,scsi0:1,sata1,sata1:5\"";
    const struct {
        std::string settings;
        uint32_t ecx, ebx, answer;
    } kCases[] = {
        {"", 17, 0, 4},
        {"", 19, 0, 0x03020100},
        {"", 34, 0, 0},
        {"acpi.present-SMP = FALSE", 34, 0, 1},
        {"guestOS = darwin14-64", 52, 0, 1},
        {"pciHole.dyn = TRUE", 78, 0, 0xC0000000},
        {"pciHole.dyn = FALSE", 78, 0, kNone},
        {"", 48, 0, kNone},
        {"bios.bootDelay = 250", 48, 0, 250},
        {"", 50, 0, kNone},
        {"bios.bootDeviceClasses = \"DENY:usb\"", 50, 0, 0xFFFFFFFD},
        {"bios.bootDeviceClasses = \"allow:\"", 50, 0, 0},
        {"bios.bootDeviceClasses = \"cd,what,hd\"", 50, 0, 0x18},
        {order, 50, 1, 0x80000003},
        {order, 1 << 16 | 50, 1, 0x80000002},
        {order, 2 << 16 | 50, 1, 18 << 3},
        {order, 3 << 16 | 50, 1, kNone},
        {order + "\nfirmware = efi", 1 << 16 | 50, 1, 0x80010000},
        {nine, 7 << 16 | 50, 1, 0x80000001},
        {nine, 8 << 16 | 50, 1, kNone},
        {disks, 50, 2, 0x40000003},
        {disks, 1 << 16 | 50, 2, 0x20050000 | 18 << 3},
        {"bios.bootRetry.enabled = TRUE", 50, 3, 10000},
        {"bios.bootRetry.enabled = TRUE\nbios.bootRetry.delay = -1", 50, 3, 0xFFFFFFFE},
        {"efi.bootOrder = \"legacy,x,EFI\"", 1 << 16 | 73, 0, 0xFFFFFF10},
        {"networkBootProtocol = IPv6", 3 << 16 | 73, 0, 2},
        {"", 6 << 16 | 73, 0, kNone},
        {"pcie.aer = TRUE", 65, 3, 0x1D},
        {"acpi.osc.pcie = 0", 65, 3, 0},
        {"acpi.apic.forcePhysical = TRUE", 65, 4, 0xFFFFFF01},
        {"acpi.s1.disable = TRUE\nacpi.s2.disable = FALSE", 65, 6, 0xFFFFFFF5},
        {"acpi.mouseZRV0003 = TRUE", 65, 8, 0x6A560003},
        {"", 65, 9, 0x207},
        {"", 65, 11, kNone},
        {"", 65, 12, 0},
        {"firmware = efi", 65, 12, 1},
    };
    for (const auto& c : kCases) {
        Set(c.settings);
        EXPECT_EQ(Call(c.ecx, c.ebx), c.answer)
            << c.settings << ": " << (c.ecx & 0xFFFF) << "/" << c.ebx;
    }
    PCI_UnregisterDevice(adapter);
}

TEST_F(Firmware, CommandsActOnTheMachine) {
    Set("hw.model = Model-123\nbios.bootDelay = 7");
    Reg(VCPU_RDI) = kBuffer;
    EXPECT_EQ(Call(74, 9), 0u);
    EXPECT_EQ(Reg(VCPU_RBX), 10u);
    EXPECT_EQ(Peek(kBuffer, 1), "\0"s);
    EXPECT_EQ(Call(74, 10), 10u);
    EXPECT_EQ(Peek(kBuffer, 10), "Model-123\0"s);

    Bios_SetBiosForceSetupOnce(true);
    EXPECT_FALSE(_zoradvtable_Bios.SetBiosBootDelay.sync(nullptr, -1));
    // There is no such firmware: the machine couldn't go on after a hot plug.
    EXPECT_FALSE(_zoradvtable_Bios.SetFirmware.sync(nullptr, BiosFields::FIRMWARE_EFI));
    EXPECT_TRUE(ConfigDB_NotSet("firmware"));
    EXPECT_THAT(Msg_TakeText(), HasSubstr("not in the range"));
    EXPECT_THAT(SavedConfig(), HasSubstr("forceSetupOnce"));
    EXPECT_EQ(Call(48), 0u);
    EXPECT_EQ(Call(48), 7u);
    EXPECT_THAT(SavedConfig(), Not(HasSubstr("forceSetupOnce")));

    ASSERT_TRUE(PowerOnModule("APM"));
    Call(7 << 16 | 2, 3);
    Call(4 << 16 | 71);
    EXPECT_EQ(powerOffs, 0);
    Call(7 << 16 | 2, 7);
    EXPECT_EQ(Call(2 << 16 | 71, 1024), 0u);
    EXPECT_EQ(powerOffs, 2);
    EXPECT_THAT(TakeLog(), HasSubstr("4096 KB of EPC"));
    PowerOffModule("APM");
}

TEST_F(Firmware, PCIHoleMovesUntilItIsLocked) {
    const auto moves = [&](uint32_t address) {
        guestMemoryTest::messages.clear();
        return Call(77, address) == 0 && !guestMemoryTest::messages.empty();
    };
    Set("pciHole.dyn = TRUE");
    EXPECT_FALSE(moves(0xC0000000));
    EXPECT_FALSE(moves(0x0FFFFFFF));
    EXPECT_FALSE(moves(0xF0100000));
    EXPECT_TRUE(moves(0xE0000000));

    Backdoor_LockPCIHole();
    Call(1 << 16 | 72, 0x123456789A);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("Backdoor"), CHECKPOINT_DONE);
    Device_Lookup("Backdoor")->ops->reset(nullptr);
    Call(1 << 16 | 72, 0);
    EXPECT_TRUE(moves(0x80000000));
    ASSERT_EQ(checkpoint.Restore("Backdoor"), CHECKPOINT_DONE);
    EXPECT_FALSE(moves(0x80000000));
    EXPECT_EQ(Backdoor_GetZulkEntryPoint(), 0x123456789Au);
}

// ---- ACPI --------------------------------------------------------------------------------------

class ACPI : public Firmware {
  protected:
    static std::string Table(const std::string& signature, const std::string& body = "") {
        std::string table = signature + std::string(32, '\0') + body;
        Put(&table, 4, static_cast<uint32_t>(table.size()));
        table[9] = static_cast<char>(-Sum(table));
        return table;
    }
};

TEST_F(ACPI, RefusesBadSettings) {
    const std::string table = Table("SSDT", "code");
    const auto archive = [&](const std::string& bytes) {
        return File("acpi.addtable.filename", bytes);
    };
    const std::pair<std::string, const char*> kArchives[] = {
        {"short", "Size of file"},
        {table + "0123456789", "10 bytes of garbage"},
        {table.substr(0, 37), "3 bytes is missing"},
        {table + std::string(36, '\0'), "0 byte table"},
        {std::string((1 << 20) + 1, 'x'), "bigger than"},
    };
    for (const auto& [bytes, logged] : kArchives) {
        Set(archive(bytes));
        EXPECT_FALSE(PowerOnModule("ACPI"));
        EXPECT_THAT(TakeLog(), HasSubstr(logged));
        EXPECT_THAT(Msg_TakeText(), HasSubstr("valid ACPI archive"));
    }
    for (const std::string list : {"HPET;WAET", "HPE", "HP ET", "HPETS", "HPET,,"}) {
        Set("acpi.skiptables = \"" + list + "\"");
        EXPECT_FALSE(PowerOnModule("ACPI")) << list;
        EXPECT_THAT(Msg_TakeText(), HasSubstr("comma separated"));
    }
}

TEST_F(ACPI, OffersAddedTablesAndSkipsOthers) {
    std::string damaged = Table("OEM1");
    damaged[20]++;
    Set(File("acpi.addtable.filename", Table("SSDT", "code") + damaged) +
        "acpi.skiptables = \" HPET , WAET,\"");
    ASSERT_TRUE(PowerOnModule("ACPI"));
    EXPECT_THAT(TakeLog(), HasSubstr("Table OEM1 has invalid checksum (found 01)"));
    EXPECT_THAT((std::array{Call(65), Call(1 << 16 | 65), Call(2 << 16 | 65)}),
                ElementsAre(40, 36, kNone));
    Reg(VCPU_RDI) = kBuffer;
    Reg(VCPU_RSI) = 35;
    EXPECT_EQ(Call(1 << 16 | 65, 1), kNone);
    Reg(VCPU_RSI) = 36;
    EXPECT_EQ(Call(1 << 16 | 65, 1), 36u);
    EXPECT_EQ(Peek(kBuffer, 36), damaged);
    EXPECT_EQ(Call(65, 5), kNone);
    Poke(kBuffer, "WAET");
    EXPECT_EQ(Call(65, 5), 0xFFFFFFFEu);

    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("ACPI"), CHECKPOINT_DONE);
    TestCheckpoint none = checkpoint;
    none.Erase("tablesCount");
    ASSERT_EQ(none.Restore("ACPI"), CHECKPOINT_DONE);
    EXPECT_EQ(Call(65), kNone);
    ASSERT_EQ(checkpoint.Restore("ACPI"), CHECKPOINT_DONE);
    EXPECT_EQ(Call(1 << 16 | 65), 36u);
    checkpoint.Set({"tableLength", 0}, uint32_t{38});
    EXPECT_EQ(checkpoint.Restore("ACPI"), CHECKPOINT_FAILED);
}

TEST_F(ACPI, HidesS1FromOldTools) {
    ASSERT_TRUE(PowerOnModule("ACPI"));
    Out(0xCF8, 4, 0x8000005C);  // RAM at 0xE0000
    Out(0xCFC, 4, 0x33330000);
    TakeOverMap();
    std::string rsdp = "RSD PTR " + std::string(28, '\0');
    Put(&rsdp, 16, kBuffer);
    rsdp[8] = static_cast<char>(-Sum(rsdp));
    Poke(0xE0010, rsdp);
    const std::string rsdt = Table("RSDT", "\0\0\2\0"s);
    Poke(0x20000, Table("FACP", "\0\0\0\0\0\0\3\0"s));
    const struct {
        uint32_t version;
        std::string rsdt;
        const char* names;
    } kCases[] = {
        {0x1800, rsdt, "_S1_S1_"},
        {0x17FF, Table("RSDT") + "\0\0\2\0"s, "_S1_S1_"},
        {0x17FF, rsdt, "FOO_S1_"},
    };
    for (const auto& c : kCases) {
        toolsVersion = c.version;
        Poke(kBuffer, c.rsdt);
        Poke(0x30000, Table("DSDT", "_S1_S1_"));
        EXPECT_EQ(Call(43), kBackdoorMagic);
        EXPECT_EQ(Peek(0x30000 + 36, 7), c.names);
        EXPECT_EQ(Sum(Peek(0x30000, 43)), 0);
    }
}

// ---- SMBIOS ------------------------------------------------------------------------------------

class SMBIOS : public Firmware {
  protected:
    static std::string Struct(uint8_t type, const std::string& fields, const std::string& strings) {
        return std::string{static_cast<char>(type), static_cast<char>(4 + fields.size()),
                           static_cast<char>(type), 0} +
               fields + strings + "\0\0"s;
    }
    void SetUp() override {
        Firmware::SetUp();
        ASSERT_TRUE(PowerOnModule("SMBIOS"));
        hostTable = Struct(1, "\1\2\0\3"s, "Compaq\0Desk\0H-42"s) + Struct(2, "\0\1"s, "Board") +
                    Struct(200, std::string(246, 'f'), "long");
    }
    SMBIOSTable Patch(uint32_t room = 0x1000) {
        Poke(kBuffer, guest_);
        Reg(VCPU_RDI) = kBuffer;
        Reg(VCPU_RSI) = 5;
        Call(30 << 16 | 37, room << 16 | guest_.size());
        const std::string bytes = Peek(kBuffer, Reg(VCPU_RBX) & 0xFFFF);
        return {{bytes.begin(), bytes.end()}, room};
    }

    const std::string guest_ = Struct(1, "\1\2\0\0"s, "Maker\0Machine"s) + Struct(2, "\0\0"s, "") +
                               Struct(3, "\0\0\0\0\1"s, "No tag") + Struct(11, "\2"s, "one\0two"s) +
                               Struct(127, "", "");
};

TEST_F(SMBIOS, NamesTheMachine) {
    const std::string shortSerial = "SMBIOS.useShortSerialNumber = TRUE\n";
    const std::string mac = "guestOS = darwin14-64\n";
    const std::string vendor = "SMBIOS.addHostVendor = TRUE\nsmbios.virtualOEMLength = ";
    const struct {
        std::string settings;
        uint8_t type;
        unsigned string;
        std::string text;
    } kCases[] = {
        {"serialNumber = S", 1, 3, "Zorvan-00 01 02 03 04 05 06 07-08 09 0a 0b 0c 0d 0e 0f"},
        {shortSerial, 1, 3, "ZRVAAECAwQFBgcICQoLDA0ODw"},
        {shortSerial + "SMBIOS.use12CharSerialNumber = TRUE", 1, 3, "ZRAgMEBQYHCA"},
        {shortSerial + "SMBIOS.restrictSerialCharset = TRUE", 1, 3, "ZROqYQ42aQ6z"},
        {"smbios.reflectHost = TRUE", 1, 1, "Compaq"},
        {"smbios.reflectHost = TRUE", 1, 3, "H-42"},
        {mac + "serialNumber = S", 1, 3, "S"},
        {mac + "hw.model.reflectHost = TRUE", 1, 2, "Desk"},
        {mac + "board-id.reflectHost = TRUE", 2, 1, "Board"},
        {"SMBIOS.assetTag = " + std::string(70, 't'), 3, 1, std::string(64, 't')},
        {"SMBIOS.noOEMStrings = TRUE", 11, 2, "To be filled by O.E.M."},
        {vendor + "17", 11, 2, "Hewlett-Packard  "},
        {vendor + "4", 11, 3, "two"},
    };
    for (const auto& c : kCases) {
        Set(c.settings);
        const SMBIOSTable table = Patch();
        ASSERT_EQ(SMBIOSTable_ListStructs(table).size(), 5u) << c.settings;
        EXPECT_EQ(SMBIOSTable_GetString(table, *SMBIOSTable_FindType(table, c.type), c.string),
                  c.text)
            << c.settings;
    }
}

TEST_F(SMBIOS, WrapsTheHostsStructuresAsFarAsTheyFit) {
    Set("smbios.reflectHost.subtypes = detailed\nsmbios.reflectHost.subtype200 = TRUE");
    SMBIOSTable table = Patch();
    const std::string wrapped =
        "\xDD\xFF\x80\0Zrvn\xC8\xFA\xC8\0"s + std::string(243, 'f') + "long\0\0"s;
    EXPECT_THAT(std::string(table.bytes.begin(), table.bytes.end()),
                testing::EndsWith(wrapped + Struct(127, "", "")));
    EXPECT_EQ(Reg(VCPU_RSI), 6u);
    EXPECT_EQ(Reg(VCPU_RCX), wrapped.size() << 16);

    Set("smbios.reflectHost.subtypes = TRUE");
    for (auto room = static_cast<uint32_t>(guest_.size()); room < 300; room += 7) {
        table = Patch(room);
        EXPECT_LE(table.bytes.size(), room);
        EXPECT_EQ(SMBIOSTable_ListStructs(table).size(), Reg(VCPU_RSI)) << room;
    }
    EXPECT_EQ(Reg(VCPU_RSI), 7u);
}

TEST_F(SMBIOS, TakesAnyBytesForATable) {
    Set("guestOS = darwin14-64\nboard-id = B\nSMBIOS.assetTag = T\nSMBIOS.addHostVendor = TRUE\n"
        "smbios.reflectHost.subtypes = TRUE");
    for (size_t place = 0; place < guest_.size(); place++) {
        for (const char byte : {'\0', '\4', '\xFF'}) {
            Poke(kBuffer, std::string(guest_).replace(place, 1, 1, byte));
            Reg(VCPU_RDI) = kBuffer;
            Call(37, 200 << 16 | guest_.size());
            EXPECT_EQ(Peek(kBuffer + 200, 1), "\0"s);
        }
    }
}

// ---- ROMs --------------------------------------------------------------------------------------

TEST_F(Firmware, OptionROMFollowsItsRegisters) {
    std::string image(1024, '\0');
    image.replace(0, 3, "\x55\xAA\x02");
    Put(&image, 0x18, uint32_t{0x40 << 16 | 0x20});
    image[0x49] = 0;
    image.back() = static_cast<char>(-Sum(image));
    Set(File("sbios.filename", image));
    auto rom = OPROM_Create(3000, "SBIOS", "sbios", 0);
    const auto installed = OPROM_Create(0x18000, "VBIOS", "vbios", 0);
    EXPECT_EQ(OPROM_GetSize(installed.get()), 0x20000u);
    ASSERT_TRUE(PowerOnModule("OPROM"));
    ASSERT_TRUE(OPROM_SetIds(rom.get(), 0xC9B1, 0x0405));
    const auto seenAt = [&](uint64_t address) {
        TakeOverMap();
        return Peek(address, 2) == "\x55\xAA";
    };
    const struct {
        uint16_t command;
        uint32_t base;
        bool seen;
    } kSteps[] = {{2, 0xD0000801, true},
                  {2, 0xFFFFF801, false},
                  {0, 0xD0000001, false},
                  {2, 0xD0000000, false},
                  {2, 0xD0000001, true}};
    for (const auto& step : kSteps) {
        OPROM_UpdateMapping(rom.get(), step.command, step.base);
        EXPECT_EQ(seenAt(0xD0000000), step.seen) << step.base;
    }
    Poke(0xD0000024, "read-only");
    EXPECT_EQ(Peek(0xD0000024, 4), "\xB1\xC9\x05\x04");
    EXPECT_EQ(Sum(Peek(0xD0000000, 1024)), 0);
    EXPECT_EQ(Sum(Peek(0xD0000040, 32)), 0);

    uint32_t base = 0xE0000001;
    const auto move = [&](CheckpointState* state) {
        return OPROM_Checkpoint(state, rom.get(), -1, 2, &base, "romBase");
    };
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save(move), CHECKPOINT_DONE);
    rom = OPROM_Create(0, "SBIOS", "sbios", 0);
    base = 0;
    TestCheckpoint damaged = checkpoint;
    damaged.Set("oprom.size", uint64_t{1} << 40);
    EXPECT_EQ(damaged.Restore(move), CHECKPOINT_FAILED);
    ASSERT_EQ(checkpoint.Restore(move), CHECKPOINT_DONE);
    EXPECT_TRUE(seenAt(0xE0000000));
    EXPECT_FALSE(seenAt(0xD0000000));
}

TEST_F(Firmware, ImagesMustFit) {
    uint8_t buffer[8];
    Set(File("a.filename", "8 bytes.") + File("b.filename", "9 bytes..") +
        "sbios.filename = absent");
    EXPECT_EQ(ROMImage_Load("a", buffer), 8u);
    for (const char* name : {"b", "sbios", "unknown"}) {
        EXPECT_EQ(ROMImage_Load(name, buffer), std::nullopt) << name;
    }
    EXPECT_THAT(TakePosted(), ElementsAre("msg.loader.biossz3", "msg.loader.biosfd"));
    Set(File("bios440.filename", "short"));
    EXPECT_FALSE(PowerOnModule("FlashRam"));
    EXPECT_THAT(Msg_TakeText(), HasSubstr("unexpected file size 0x5."));
}

class Flash : public Firmware {
  protected:
    static constexpr uint64_t kROM = 0xFFF80000;
    static constexpr uint64_t kESCD = kROM + 0x7A000;

    void Start(char fill, const std::string& settings = "") {
        if (Device* const old = Device_Lookup("FlashRam")) {
            Device_Remove(old);
        }
        Set(File("bios440.filename", std::string(0x40000, '-') + std::string(0x40000, fill)) +
            settings);
        ASSERT_TRUE(PowerOnModule("FlashRam"));
        StartHalves();
    }
};

TEST_F(Flash, ProgramsAndErasesTheESCD) {
    Start('B');
    EXPECT_EQ(Peek(kROM, 1), "B");
    const struct {
        uint8_t written;
        std::string seen;
    } kSteps[] = {
        {0x90, "\x89\0\x70\x44"s},  {0x40, "\0\0\0\0"s},        {'x', "\x80\x80\x80\x80"},
        {0xFF, "\xFFx\xFF\xFF"},    {0x20, "\x80\x80\x80\x80"}, {0x00, "\xA0\xA0\xA0\xA0"},
        {0x50, "\xFFx\xFF\xFF"},    {0x20, "\x80\x80\x80\x80"}, {0xD0, "\x80\x80\x80\x80"},
        {0x12, "\xFF\xFF\xFF\xFF"}, {0x40, "\x80\x80\x80\x80"}, {'y', "\x80\x80\x80\x80"},
    };
    for (const auto& step : kSteps) {
        Write(kESCD + 0x1FFD, 1, step.written);
        EXPECT_EQ(Peek(kESCD + 0x1FFC, 5), step.seen + "B") << &step - kSteps;
    }
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("FlashRam"), CHECKPOINT_DONE);
    Start('C');
    EXPECT_EQ(Peek(kESCD + 0x1FFC, 5), "\xFFy\xFF\xFF"s + "C");
    ASSERT_EQ(checkpoint.Restore("FlashRam"), CHECKPOINT_DONE);
    EXPECT_EQ(Peek(kESCD + 0x1FFF, 2), "\x80"s + "B");
    checkpoint.Set("biosRomSize", int32_t{0x80000});
    EXPECT_EQ(checkpoint.Restore("FlashRam"), CHECKPOINT_FAILED);
}

TEST_F(Flash, KeepsItsOwnImageUntilTheFirmwareUpdatesIt) {
    const std::string persistent = "flashram.persistent = TRUE";
    Start('1', persistent);
    Start('2', persistent);
    EXPECT_EQ(Peek(kROM, 1), "1");
    Device* const flash = Device_Lookup("FlashRam");
    EXPECT_EQ(Call(2 << 16 | 93), 0u);
    EXPECT_EQ(Call(1 << 16 | 93), 1u);
    flash->ops->reset(flash);
    EXPECT_EQ(Call(1 << 16 | 93), 0u);
    EXPECT_EQ(Peek(kROM, 1), "1");
    flash->ops->reset(flash);
    EXPECT_EQ(Peek(kROM, 1), "2");
    Start('3');
    uint32_t size;
    EXPECT_FALSE(Nvman_GetEntrySize("firmware", &size));
}

TEST_F(Flash, FindsTheVersionOfAnEFIImage) {
    std::string image(56, '\0');
    image += std::string(20, 'o') + "\x1B\0\0\0"s + "another.";  // 27 bytes, and filling
    image += "\x4A\x1F\x6E\x8B\xC7\x52\x39\x4D\xA1\xE0\x7C\x94\xD2\xB3\x5F\x68....\x32\0\0\0"s;
    image += "\5\0\0\x10x...\x12\0\0\x19"s +
             "\2\0\6\0.."
             "\1\0\x08\0\x78\x56\x34\x12"s;
    image.replace(40, 4, "_FVH");
    Put(&image, 48, uint16_t{56});
    for (size_t length = 0; length <= image.size() + 1; length++) {
        Put(&image, 32, uint64_t{length});
        EXPECT_EQ(FlashRam_GetImageVersion(std::vector<uint8_t>(image.begin(), image.end())),
                  length == image.size() ? 0x12345678u : 0u)
            << length;
    }
}

}  // namespace
