// Machines from their power-on to their end, all modules being the real ones.
#include <gmock/gmock.h>

#include <cpuid.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "devices/firmware/backdoor.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/moduleTable/moduleRows.h"
#include "monitor/testing/wholeMachineTest.h"
#include "qev/calls/automation.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/intr/intr.h"
#include "vmcore/intr/intrSource.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/ports/ioSpace.h"

using testing::Contains;
using testing::HasSubstr;

extern "C" const char deviceGuest[0x10000];  // testing/deviceGuest.S
extern "C" const char stringGuest[0x10000];  // testing/stringGuest.S

namespace {

// ---- The device of that guest ------------------------------------------------------------------

constexpr uint64_t kPage = 0xD0000;
constexpr uint32_t kLine = 5;
uint32_t level;
uint32_t memoryRegion;
uint32_t mapping;  // of it

void AccessRegisters(void*, uint64_t busAddress, uint32_t size, uint32_t direction, void* buffer) {
    enum Register { TEXT, LINE = 4, NUMBER = 8, MESSAGE = 12, NMI = 16, MEMORY = 20 };
    uint32_t value = 0;
    memcpy(&value, buffer, size);
    const bool reads = (direction & PHYSMEM_DIRECTION_READ) != 0;
    if (reads) {  // what is read comes through, even when the device changes registers meanwhile
        VC_SetReg32(VCPU_RBP, VC_GetReg32(VCPU_RBP) + 1);
    }
    switch (busAddress & kPhysMemBusOffsetMask) {
        case TEXT:
            memcpy(buffer, "Here", size);
            break;
        case LINE:
            Intr_SetLevel(kLine, &level, value != 0);
            break;
        case NUMBER:
            if (reads) {
                value = 41;
                memcpy(buffer, &value, size);
            } else {
                Log("Device: %u\n", value);
            }
            break;
        case MESSAGE: {
            IntrSource source;
            IntrSource_Init(&source, kIntrNoLine, 0);
            IntrSource_SetMSI(&source, 0xFEE00000, value, false);
            IntrSource_Set(&source, 1);
            break;
        }
        case NMI:
            Intr_SendNMI(0);
            break;
        case MEMORY:
            if (value != 0) {
                mapping = PhysMem_MapRegion(memoryRegion, kPage + 1, PHYSMEM_PRIORITY_DEVICE);
            } else {
                PhysMem_UnmapRegion(mapping);
            }
            break;
        default:
            break;
    }
}

// A graphics aperture of three pages, the middle one empty. What it shows there is main memory.
constexpr uint64_t kAperture = 0xD0;
constexpr uint64_t kShownFirst = 0x30;
constexpr uint64_t kShownLast = 0x20;

// Written, a byte places the aperture, and a double word is logged.
uint32_t AccessPort(void*, uint16_t, uint32_t count, uint32_t size, uint32_t direction,
                    void* buffer) {
    constexpr std::string_view kText = "a string";
    static size_t place;
    if (direction == IOSPACE_IN) {
        memcpy(buffer, &kText[place], count * size);
        place = (place + count * size) % kText.size();
    } else if (size == 1) {
        const uint64_t pages[] = {PhysMem_BPN(kPhysMemMainMemory, kShownFirst), kPhysMemNoBPN,
                                  PhysMem_BPN(kPhysMemMainMemory, kShownLast)};
        PhysMem_SetGart(kAperture, pages, 0, PHYSMEM_PRIORITY_DEVICE);
    } else {
        uint32_t value;
        memcpy(&value, buffer, sizeof value);
        Log("Device: %#x\n", value);
    }
    return count;
}

// A command of the high-bandwidth port, which gives back what it got.
void Echo(void*, uint32_t count, uint32_t size, uint32_t direction, void* buffer) {
    static std::string kept;
    Log("Echo: %s %u x %u\n", direction == IOSPACE_IN ? "in" : "out", count, size);
    if (direction == IOSPACE_IN) {
        kept.copy(static_cast<char*>(buffer), size_t{count} * size);
    } else {
        kept.assign(static_cast<char*>(buffer), size_t{count} * size);
    }
}

bool AddDevice() {
    Backdoor_RegisterHBCommand(1, "", Echo, nullptr, nullptr);
    Intr_InitLine(&level);
    IOSpace_RegisterPort({.port = 0x1230, .name = "Device", .owner = kIOSpacePlatform}, AccessPort,
                         nullptr);
    const uint32_t region =
        PhysMem_CreateUserMMIORegion(1, 0, "Device", AccessRegisters, nullptr, nullptr);
    PhysMem_MapRegion(region, kPage, PHYSMEM_PRIORITY_DEVICE);
    memoryRegion = PhysMem_CreateBackedRegion(1, 0, "Device memory", OvhdUser_MainMem);
    return true;
}

}  // namespace

POWERON_ROW(122, "GuestAppMonitor", AddDevice, nullptr);

// A client that ends machines which halt for good. With more than one processor, they would wait
// for a reset.
bool VMAutomation_HandleCLIHLTEvent() { return theCurrentVM->numVCPUs > 1 && QEVRequestPowerOff(); }

namespace {

// ---- The machine -------------------------------------------------------------------------------

class WholeMachine : public WholeMachineTest {
  protected:
    // Its serial port writes to a file of its name.
    void RunExample(const std::string& name) {
        const std::string example = QEV_SOURCE_DIR "/examples/" + name;
        std::filesystem::copy_file(example + ".rom", directory_.Path(name + ".rom"));
        std::ofstream config(directory_.Path(name + ".qev"));
        for (const std::string& line : LogTest_ReadLines(example + ".qev")) {
            config << (line.starts_with("serial0.fileName") ? "serial0.fileName = " + name : line)
                   << std::endl;
        }
        Run(directory_.Path(name + ".qev"));
    }
};

TEST_P(WholeMachine, RunsTheExamples) {
    const struct {
        const char* name;
        std::vector<std::string> lines;
    } kExamples[] = {{"hello", {"Hello from the virtual machine."}},
                     {"countdown", {"3", "2", "1"}}};
    for (const auto& [name, lines] : kExamples) {
        RunExample(name);
        EXPECT_EQ(LogTest_ReadLines(directory_.Path(name)), lines) << name;
        EXPECT_THAT(Lines(), Contains(HasSubstr("Exiting on CLI;HLT at"))) << name;
        std::filesystem::remove(path_);
    }
}

TEST_P(WholeMachine, EndsWhenTheGuestOnlyCrashes) {
    // An interrupt without a table: LIDT CS:[0xFFF8], INT3.
    constexpr std::string_view kCode = "\x2E\x0F\x01\x1E\xF8\xFF\xCC";
    std::string image(0x10000, '\0');
    RunFirmware(image.replace(0xFFF0, kCode.size(), kCode), 1);
    EXPECT_THAT(Lines(), Contains(HasSubstr("Triple fault.")).Times(testing::Lt(20)));
    const char kPlace[] = "the fault was at 0xf000:0xfff6, CR2 0x0, CR3 0x0";
    const char* const orNone = GetParam() ? "the host doesn't tell" : kPlace;  // if it's an AMD
    EXPECT_THAT(Lines(), Contains(testing::AnyOf(HasSubstr(kPlace), HasSubstr(orNone))));
}

TEST_P(WholeMachine, OutlivesAnInstructionThatKVMCannotEmulate) {
    using namespace std::literals;
    constexpr std::string_view kCode =
        "\x31\xC0\x8E\xD8\xBC\x00\x70"  // DS = 0, SP = 0x7000
        "\xC7\x06\x18\x00\x1C\xFF"      // exception 6 goes to the last line
        "\xC7\x06\x1A\x00\x00\xF0"
        "\xB8\x00\xA0\x8E\xD8"  // DS = 0xA000, where no memory is
        "\xD9\x06\x00\x00"      // FLD DWORD [0]
        "\xFA\xF4"sv;           // CLI, HLT
    std::string image(0x10000, '\0');
    image.replace(0xFF00, kCode.size(), kCode).replace(0xFFF0, 3, "\xE9\x0D\xFF");
    RunFirmware(image, 1);
    EXPECT_THAT(Lines(), Contains(HasSubstr("Exiting on CLI;HLT at")));
    EXPECT_EQ(LinesWith("invalid opcode exception").size(), GetParam() ? 1 : 0);
}

TEST_P(WholeMachine, ShowsProcessorsWhatIsBehindTheGraphicsAperture) {
    using namespace std::literals;
    // Each value is written to one of two addresses of a page, and read from the other.
    constexpr std::string_view kCode =
        "\xBA\x30\x12\xEE"                          // MOV DX, 0x1230; OUT DX, AL
        "\xB8\x00\xD0\x8E\xD8"                      // DS: the aperture
        "\xB8\x00\x30\x8E\xC0"                      // ES: the first page
        "\x66\xC7\x06\x08\x00\x11\x00\x00\x0A"      // MOV DWORD [8], 0x0A000011
        "\x26\x66\xA1\x08\x00\x66\xEF"              // MOV EAX, ES:[8]; OUT DX, EAX
        "\x66\xA1\x08\x10\x66\xEF"                  // MOV EAX, [0x1008]; OUT DX, EAX
        "\xB8\x00\x20\x8E\xC0"                      // ES: the last page
        "\x26\x66\xC7\x06\x08\x00\x22\x00\x00\x0B"  // MOV DWORD ES:[8], 0x0B000022
        "\x66\xA1\x08\x20\x66\xEF"                  // MOV EAX, [0x2008]; OUT DX, EAX
        "\xFA\xF4"sv;                               // CLI, HLT
    std::string image(0x10000, '\0');
    image.replace(0xFF00, kCode.size(), kCode).replace(0xFFF0, 3, "\xE9\x0D\xFF");
    RunFirmware(image, 1);
    EXPECT_EQ(LinesWith("Device: "),
              (std::vector<std::string>{"0xa000011", "0xffffffff", "0xb000022"}));
}

std::string HostsVendor() {
    uint32_t unused;
    uint32_t text[3];
    __cpuid(0, unused, text[0], text[2], text[1]);
    return std::string(reinterpret_cast<char*>(text), sizeof text);
}

TEST_P(WholeMachine, ServesDevicesInterruptsAndProcessorsAfterACrashToo) {
    RunFirmware({deviceGuest, sizeof deviceGuest}, 2);
    const std::vector<std::string> once = {"32 bits",
                                           HostsVendor(),
                                           "Here",
                                           "a string",
                                           "a line",
                                           "an NMI",
                                           "a message",
                                           "a pin",
                                           "20 ticks",
                                           "processor 2",
                                           "memory came and went"};
    std::vector<std::string> twice = once;
    twice.insert(twice.end(), once.begin(), once.end());
    EXPECT_EQ(GuestLines(), twice);
    EXPECT_EQ(LinesWith("Device: "), std::vector<std::string>(2, "42"));
}

TEST_P(WholeMachine, MovesWholeStringsThroughTheBackdoor) {
    RunFirmware({stringGuest, sizeof stringGuest}, 1);
    EXPECT_THAT(GuestLines(), testing::ElementsAre("======"));
    EXPECT_THAT(LinesWith("Echo: "),
                testing::ElementsAre("out 9000 x 1", "in 9000 x 1",    // in real mode
                                     "out 2250 x 4", "in 4500 x 2",    // through page tables
                                     "out 4094 x 1", "out 2 x 1",      // into an untouched page
                                     "out 1 x 1",                      // without REP
                                     "out 9000 x 1", "in 9000 x 1"));  // in long mode
}

// As their sources say that it is done.
TEST(Examples, FirmwareIsMadeFromItsSource) {
    const TestDirectory directory;
    const std::string object = directory.Path("o");
    const std::string made = directory.Path("rom");
    for (const std::string name : {"hello", "countdown"}) {
        const std::string example = QEV_SOURCE_DIR "/examples/" + name;
        const std::string command = "as --32 -I" QEV_SOURCE_DIR "/examples " + example + ".S -o " +
                                    object + " && ld -m elf_i386 -Ttext=0 --oformat=binary " +
                                    object + " -o " + made + " && cmp " + made + " " + example +
                                    ".rom";
        EXPECT_EQ(system(command.c_str()), 0) << command;
    }
}

INSTANTIATE_TEST_SUITE_P(, WholeMachine, testing::Bool(), WholeMachineTest::NameOf);

}  // namespace
