// The ACPI tables but for the SSDT's content. Each is written in scratch memory and then installed
// in memory that the BIOS keeps.
#include "firmware/acpi.h"

#include "firmware/aml.h"
#include "firmware/memory.h"
#include "firmware/platform.h"

extern "C" uint8_t biosRSDP[], biosDSDT[];  // of entry.S

namespace {

// The process's services for tables, besides the settings.
constexpr uint32_t kGetAddedLength = 0;
constexpr uint32_t kCopyAdded = 1;
constexpr uint32_t kIsSkipped = 5;
constexpr uint32_t kSkipped = 0xFFFFFFFE;

// The header of a table.
constexpr uint32_t kLengthOffset = 4;
constexpr uint32_t kChecksumOffset = 9;
constexpr uint32_t kHeaderBytes = 36;
constexpr char kOEM[] = "ZORVAN";

constexpr uint8_t kSCI = 9;
constexpr uint8_t kSpaceMemory = 0;
constexpr uint8_t kSpacePorts = 1;

List<uint32_t, 128> tables;  // addresses, for the RSDT and the XSDT

AMLWriter Begin(const char* signature, uint8_t revision) {
    AMLWriter t(Pointer(kScratchAddress));
    t.Text(signature);
    t.U32(0);
    t.U8(revision, 0);
    t.Text(kOEM);
    t.Text("QEV BIOS");
    t.U32(1);
    t.Text("ZRVN");
    t.U32(1);
    return t;
}

uint32_t Install(const TableWriter& t) {
    uint8_t* const table = Memory_Allocate(t.Size(), 16);
    memcpy(table, t.Start(), t.Size());
    Field<uint32_t>(table, kLengthOffset) = t.Size();
    table[kChecksumOffset] = 0;
    table[kChecksumOffset] = Checksum(table, t.Size());
    return Address(table);
}

void Publish(const TableWriter& t) {
    if (Backdoor_Call(BACKDOOR_ACPI_SERVICE, kIsSkipped, 0, 4, Address(t.Start())).eax !=
        kSkipped) {
        tables.Add(Install(t));
    }
}

void WriteGenericAddress(TableWriter& t, uint8_t space, uint8_t bytes, uint64_t address) {
    t.U8(space, bytes * 8, 0, 0);
    t.U64(address);
}

// A sleep state that the machine shall not have loses its name.
uint32_t InstallDSDT() {
    TableWriter t(Pointer(kScratchAddress));
    t.Bytes(biosDSDT, Field<uint32_t>(biosDSDT, kLengthOffset));
    const uint32_t states = ACPI_GetSetting(ACPI_SETTING_SLEEP_STATES, UINT32_MAX);
    for (uint8_t* name = t.Start() + kHeaderBytes; name + 4 <= t.Start() + t.Size(); name++) {
        const uint32_t state = name[2] - '0';
        if (memcmp(name, "_S", 2) == 0 && state <= 4 && name[3] == '_' && !(states >> state & 1)) {
            name[0] = 'X';
        }
    }
    return Install(t);
}

uint32_t InstallFACS() {
    constexpr uint32_t kBytes = 64, kVersionOffset = 32;
    TableWriter t(Memory_Allocate(kBytes, 64));
    t.Text("FACS");
    t.U32(kBytes);
    t.Start()[kVersionOffset] = 2;
    return Address(t.Start());
}

void MakeFADT() {
    constexpr uint32_t kWbinvd = 1 << 0, kC1 = 1 << 2, kNoSleepButton = 1 << 5,
                       kResetRegister = 1 << 10, kPhysicalAPIC = 1 << 19;
    constexpr uint16_t kLegacyDevices = 0x1, kHas8042 = 0x2;
    constexpr uint16_t kNoC2 = 101, kNoC3 = 1001;  // latencies that rule the states out
    constexpr uint8_t kCMOSCentury = 0x32;
    constexpr uint8_t kMinorRevision = 3;  // from which on processors can be "online capable"
    constexpr uint8_t kEventBytes = 4, kControlBytes = 2, kTimerBytes = 4, kGPEBytes = 4;
    constexpr uint32_t kAddressBytes = 12;
    const uint32_t dsdt = InstallDSDT();
    const uint32_t facs = InstallFACS();
    const bool resets = ACPI_GetSetting(ACPI_SETTING_RESET_REGISTER, 0) != 0;
    const bool physical = ACPI_GetSetting(ACPI_SETTING_PHYSICAL_APIC, 0) != 0;

    AMLWriter t = Begin("FACP", 6);
    t.U32(facs, dsdt);
    t.U8(0, 0);
    t.U16(kSCI);
    t.Zeros(8);  // no SMI command port, nor values for it
    t.U32(kPMStatus, 0, kPMControl, 0, 0, kPMTimer, kGPEStatus, 0);
    t.U8(kEventBytes, kControlBytes, 0, kTimerBytes, kGPEBytes, 0, 0, 0);
    t.U16(kNoC2, kNoC3, 0, 0);
    t.U8(0, 0, 0, 0, kCMOSCentury);
    t.U16(kLegacyDevices | kHas8042);
    t.U8(0);
    t.U32(kWbinvd | kC1 | kNoSleepButton | (resets ? kResetRegister : 0) |
          (physical ? kPhysicalAPIC : 0));
    WriteGenericAddress(t, kSpacePorts, resets, resets ? kResetPort : 0);
    t.U8(resets ? kHardReset : 0, 0, 0, kMinorRevision);
    t.U64(0, dsdt);  // the FACS is named only once
    WriteGenericAddress(t, kSpacePorts, kEventBytes, kPMStatus);
    t.Zeros(kAddressBytes);
    WriteGenericAddress(t, kSpacePorts, kControlBytes, kPMControl);
    t.Zeros(2 * kAddressBytes);
    WriteGenericAddress(t, kSpacePorts, kTimerBytes, kPMTimer);
    WriteGenericAddress(t, kSpacePorts, kGPEBytes, kGPEStatus);
    t.Zeros(kAddressBytes);
    t.Zeros(2 * kAddressBytes + 8);  // no registers for sleep, nor a hypervisor's name
    Publish(t);
}

// Each entry begins with its type and length. Revision 5 is the first whose processors can be
// "online capable": absent, but possible by hot plug.
void MakeMADT() {
    constexpr uint32_t kHas8259s = 1;
    constexpr uint32_t kEnabled = 1 << 0, kOnlineCapable = 1 << 1;
    constexpr uint8_t kProcessor = 0, kIOAPICEntry = 1, kOverride = 2, kLocalNMI = 4;
    constexpr uint8_t kAllProcessors = 0xFF;
    constexpr uint16_t kAsTheBus = 0, kLevelHigh = 0xD;
    constexpr uint32_t kTimerPin = 2;
    AMLWriter t = Begin("APIC", 5);
    t.U32(kLocalAPIC, kHas8259s);
    for (size_t cpu = 0; cpu < platform.processors.Size(); cpu++) {
        t.U8(kProcessor, 8, cpu, platform.processors[cpu].apicId);
        t.U32(platform.processors[cpu].present ? kEnabled : kOnlineCapable);
    }
    t.U8(kIOAPICEntry, 12, 0, 0);
    t.U32(kIOAPIC, 0);
    t.U8(kOverride, 10, 0, 0);
    t.U32(kTimerPin);
    t.U16(kAsTheBus);
    t.U8(kOverride, 10, 0, kSCI);
    t.U32(kSCI);
    t.U16(kLevelHigh);
    t.U8(kLocalNMI, 6, kAllProcessors);
    t.U16(kAsTheBus);
    t.U8(1);
    Publish(t);
}

void MakeMCFG() {
    if (platform.chipsetVersion & CHIPSET_PCIE) {
        AMLWriter t = Begin("MCFG", 1);
        t.U64(0, kPCIeConfigWindow);
        t.U16(0);  // the segment
        t.U8(0, kLastPCIBus);
        t.U32(0);
        Publish(t);
    }
}

void MakeHPET() {
    constexpr uint16_t kShortestPeriod = 14318;  // ticks: a millisecond
    if (const uint32_t id = ExtCfg_Read32(EXTCFG_HPET_ID)) {
        AMLWriter t = Begin("HPET", 1);
        t.U32(id);
        WriteGenericAddress(t, kSpaceMemory, 0, ExtCfg_Read32(EXTCFG_HPET_ADDRESS));
        t.U8(0);
        t.U16(kShortestPeriod);
        t.U8(0);
        Publish(t);
    }
}

// Systems need it to tell nodes apart, and to keep room for memory that may come.
void MakeSRAT() {
    constexpr uint8_t kProcessor = 0, kMemory = 1;
    constexpr uint32_t kEnabled = 0x1, kHotPluggable = 0x2;
    AMLWriter t = Begin("SRAT", 2);
    t.U32(1, 0, 0);
    for (const Processor& processor : platform.processors) {
        t.U8(kProcessor, 16, ExtCfg_Read8(EXTCFG_CPU_NODES + processor.apicId), processor.apicId);
        t.U32(kEnabled, 0, 0);
    }
    bool needed = false;
    MemoryRange range;
    for (uint32_t i = 0; Memory_GetRange(i, &range); i++) {
        needed |= range.node != 0 || !range.present;
        if (range.start != range.end) {
            t.U8(kMemory, 40);
            t.U32(range.node);
            t.U16(0);
            t.U64(range.start, range.end - range.start);
            t.U32(0, range.present ? kEnabled : kEnabled | kHotPluggable, 0, 0);
        }
    }
    if (needed) {
        Publish(t);
    }
}

void MakeSSDT() {
    AMLWriter t = Begin("SSDT", 2);
    ACPI_WriteSSDT(t);
    Publish(t);
}

// Those of "acpi.addtable.filename", as they are.
void AddUsersTables() {
    for (uint32_t i = 0;; i++) {
        const uint32_t bytes = Backdoor_Call(BACKDOOR_ACPI_SERVICE, kGetAddedLength, i).eax;
        if (bytes == kNoAnswer) {
            return;
        }
        const uint32_t address = Address(Memory_Allocate(bytes, 16));
        Backdoor_Call(BACKDOOR_ACPI_SERVICE, kCopyAdded, i, bytes, address);
        tables.Add(address);
    }
}

void MakeRoots() {
    AMLWriter narrow = Begin("RSDT", 1);
    for (const uint32_t table : tables) {
        narrow.U32(table);
    }
    const uint32_t rsdt = Install(narrow);
    AMLWriter wide = Begin("XSDT", 1);
    for (const uint32_t table : tables) {
        wide.U64(table);
    }

    constexpr uint32_t kBytes = 36, kFirstPartBytes = 20, kChecksum = 8, kWholeChecksum = 32;
    TableWriter t(biosRSDP);
    t.Text("RSD PTR ");
    t.U8(0);
    t.Text(kOEM);
    t.U8(2);
    t.U32(rsdt, kBytes);
    t.U64(Install(wide));
    biosRSDP[kChecksum] = Checksum(biosRSDP, kFirstPartBytes);
    biosRSDP[kWholeChecksum] = Checksum(biosRSDP, kBytes);
}

}  // namespace

uint32_t ACPI_GetSetting(ACPISetting setting, uint32_t fallback) {
    const uint32_t value = Backdoor_Call(BACKDOOR_ACPI_SERVICE, setting).eax;
    return value == kNoAnswer ? fallback : value;
}

void ACPI_MakeTables() {
    if (Backdoor_Call(BACKDOOR_ACPI_IS_OFF).eax == 1) {
        return;
    }
    MakeFADT();  // first, where the process looks for it
    MakeMADT();
    MakeMCFG();
    MakeHPET();
    MakeSRAT();
    MakeSSDT();
    AddUsersTables();
    MakeRoots();
    Backdoor_Call(BACKDOOR_PATCH_ACPI);
}
