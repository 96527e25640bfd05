// Instructions with random operands, executed by the played processor and by the host's own.
#include "monitor/playedProcessor.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstring>
#include <random>
#include <string>
#include <string_view>

// Calls code that uses no stack. Only what it may change is loaded and stored.
struct NativeRegisters {
    uint32_t general[8];  // in the order of their numbers, without ESP
    uint64_t flags;
};
extern "C" void RunNatively(const void* code, NativeRegisters* registers);
// R8 and R9 keep the two arguments, since the tested code has no REX prefixes and can't name them.
// The flags are loaded last and stored first, as moves don't change them. RBX and RBP belong to
// the caller, and the direction flag has to be clear on return. Offset 16, the place of ESP, is
// neither loaded nor stored.
asm(R"(
        .text
RunNatively:
        push    %rbx
        push    %rbp
        mov     %rdi, %r9
        mov     %rsi, %r8
        mov     0(%r8), %eax
        mov     4(%r8), %ecx
        mov     8(%r8), %edx
        mov     12(%r8), %ebx
        mov     20(%r8), %ebp
        mov     24(%r8), %esi
        mov     28(%r8), %edi
        push    32(%r8)
        popf
        call    *%r9
        pushf
        pop     32(%r8)
        cld
        mov     %eax, 0(%r8)
        mov     %ecx, 4(%r8)
        mov     %edx, 8(%r8)
        mov     %ebx, 12(%r8)
        mov     %ebp, 20(%r8)
        mov     %esi, 24(%r8)
        mov     %edi, 28(%r8)
        pop     %rbp
        pop     %rbx
        ret
)");

namespace {

constexpr size_t kPage = 4096;
// With the direction flag set, strings run downwards, so there has to be room on both sides. At
// most 7 elements of 4 bytes are moved, 28 bytes, and EDI begins at most 8 bytes above ESI.
constexpr size_t kDataBytes = 256;  // string operations begin in the middle
constexpr uint32_t CF = 0x1, PF = 0x4, AF = 0x10, ZF = 0x40, SF = 0x80, DF = 0x400, OF = 0x800;
constexpr uint32_t kAll = CF | PF | AF | ZF | SF | OF;

// The machine is the process's own memory.
class FlatBus : public PlayedBus {
    uint32_t Read(uint32_t address, uint32_t size) override {
        // Starts at 0 so that values of 1 or 2 bytes come back extended with zeros.
        uint32_t value = 0;
        memcpy(&value, At(address), size);
        return value;
    }
    void Write(uint32_t address, uint32_t size, uint32_t value) override {
        memcpy(At(address), &value, size);
    }
    // Nobody else writes to this memory while an instruction is played, so the comparison with the
    // expected value can be left out.
    bool Replace(uint32_t address, uint32_t size, uint32_t, uint32_t value) override {
        Write(address, size, value);
        return true;
    }
    uint32_t In(uint16_t, uint32_t, uint32_t) override { return 0; }
    void Out(uint16_t, uint32_t, uint32_t, bool) override {}
    uint64_t ReadTSC() override { return 0; }
    bool ReadMSR(uint32_t, uint64_t*) override { return false; }
    bool WriteMSR(uint32_t, uint64_t) override { return false; }
    void CPUID(uint32_t*) override {}

    // Guest addresses are the process's own, which is why the test's memory has to lie where 32
    // bits reach it.
    static void* At(uint32_t address) { return reinterpret_cast<void*>(uintptr_t{address}); }
};

enum Operands {
    NONE,
    ANY,     // a ModRM byte with registers, or with memory at ESI
    BX_REG,  // the same, but only EBX or BL
    ADDRESS,
};
// As many bytes as the operand has, up to 4: 2 with the prefix 0x66, otherwise 4.
constexpr int kFullSize = -1;

struct Case {
    const char* name;
    std::string_view opcode;
    Operands operands;
    int reg = -1;            // of the ModRM byte; -1: any
    int immediate = 0;       // bytes
    // Those that the architecture leaves undefined after the instruction. Processors may differ in
    // them, so they aren't compared.
    uint32_t undefined = 0;  // flags
    // For double shifts: counts go up to 31, and with operands of 16 bits a count above 16 leaves
    // the result undefined.
    bool onlyFullSize = false;
};

using namespace std::string_view_literals;

// Where the reg field of the ModRM byte chooses the operation, as for 0x81, 0x83 and 0xD1, a row
// with -1 covers several operations and has to list the undefined flags of them all. `Encode`
// turns a random 4 into 5 for these opcodes, so AND and SHL, which are number 4, need the rows of
// their own.
const Case kCases[] = {
    {"ADD", "\x00"sv, ANY},
    {"ADD", "\x01", ANY},
    {"OR", "\x0A", ANY, -1, 0, AF},
    {"ADC", "\x10", ANY},
    {"ADC", "\x13", ANY},
    {"SBB", "\x18", ANY},
    {"SBB", "\x1B", ANY},
    {"AND", "\x25", NONE, 0, kFullSize, AF},
    {"SUB", "\x28", ANY},
    {"SUB", "\x2B", ANY},
    {"XOR", "\x31", ANY, -1, 0, AF},
    {"CMP", "\x3B", ANY},
    {"an operation with a value", "\x81", ANY, -1, kFullSize, AF},
    {"an operation with a short value", "\x83", ANY, -1, 1, AF},
    {"IMUL by a value", "\x69", ANY, -1, kFullSize, ZF | SF | PF | AF},
    {"IMUL by a short value", "\x6B", ANY, -1, 1, ZF | SF | PF | AF},
    {"TEST", "\x84", ANY, -1, 0, AF},
    {"XCHG", "\x87", ANY},
    {"MOV", "\x8A", ANY},
    {"LEA", "\x8D", ADDRESS},
    {"CBW", "\x98", NONE},
    {"CWD", "\x99", NONE},
    {"MOVS", "\xF3\xA5", NONE},
    {"CMPS", "\xF3\xA6", NONE},
    {"STOS", "\xF3\xAB", NONE},
    {"LODS", "\xAC", NONE},
    {"SCAS", "\xF2\xAE", NONE},
    {"ROL", "\xC1", ANY, 0, 1, OF},
    {"ROR", "\xC0", ANY, 1, 1, OF},
    {"RCL", "\xC1", ANY, 2, 1, OF},
    {"RCR", "\xC0", ANY, 3, 1, OF},
    {"SHL", "\xD3", ANY, 4, 0, OF | AF | CF},
    {"SHR", "\xC1", ANY, 5, 1, OF | AF | CF},
    {"SAR", "\xC1", ANY, 7, 1, OF | AF},
    {"a shift by one", "\xD1", ANY, -1, 0, AF},
    {"NOT", "\xF7", ANY, 2},
    {"NEG", "\xF7", ANY, 3},
    {"MUL", "\xF7", ANY, 4, 0, ZF | SF | PF | AF},
    {"MUL", "\xF6", ANY, 4, 0, ZF | SF | PF | AF},
    {"IMUL", "\xF7", ANY, 5, 0, ZF | SF | PF | AF},
    {"IMUL", "\xF6", ANY, 5, 0, ZF | SF | PF | AF},
    {"DIV", "\xF7", BX_REG, 6, 0, kAll},
    {"IDIV", "\xF7", BX_REG, 7, 0, kAll},
    {"INC", "\xFE", ANY, 0},
    {"DEC", "\xFF", ANY, 1},
    {"a flag", "\xF9", NONE},
    {"CMC", "\xF5", NONE},
    {"LAHF", "\x9F", NONE},
    {"SAHF", "\x9E", NONE},
    {"CMOVO", "\x0F\x40", ANY},
    {"CMOVNC", "\x0F\x43", ANY},
    {"CMOVBE", "\x0F\x46", ANY},
    {"CMOVL", "\x0F\x4C", ANY},
    {"SETNE", "\x0F\x95", ANY, 0},
    {"SETG", "\x0F\x9F", ANY, 0},
    {"SETPE", "\x0F\x9A", ANY, 0},
    {"SETS", "\x0F\x98", ANY, 0},
    {"BT", "\x0F\xBA", ANY, 4, 1, OF | SF | AF | PF},
    {"BTS", "\x0F\xBA", ANY, 5, 1, OF | SF | AF | PF},
    {"BTR", "\x0F\xBA", ANY, 6, 1, OF | SF | AF | PF},
    {"BTC", "\x0F\xBA", ANY, 7, 1, OF | SF | AF | PF},
    {"SHLD", "\x0F\xA5", ANY, -1, 0, OF | AF, true},
    {"SHRD", "\x0F\xAD", ANY, -1, 0, OF | AF, true},
    {"IMUL of registers", "\x0F\xAF", ANY, -1, 0, ZF | SF | PF | AF},
    {"CMPXCHG", "\x0F\xB1", ANY},
    {"MOVZX", "\x0F\xB6", ANY},
    {"MOVSX", "\x0F\xBE", ANY},
    {"MOVSX", "\x0F\xBF", ANY},
    {"BSF", "\x0F\xBC", BX_REG, -1, 0, kAll & ~ZF},
    {"BSR", "\x0F\xBD", BX_REG, -1, 0, kAll & ~ZF},
    {"XADD", "\x0F\xC1", ANY},
    {"BSWAP", "\x0F\xC9", NONE},
};

class PlayedProcessorTest : public testing::Test {
  protected:
    // The same addresses must do for a processor in 32-bit mode.
    void SetUp() override {
        // Executable, because `RunNatively` calls the code in the first page; the data is in the
        // second.
        void* const memory = mmap(nullptr, 2 * kPage, PROT_READ | PROT_WRITE | PROT_EXEC,
                                  MAP_PRIVATE | MAP_ANONYMOUS | MAP_32BIT, -1, 0);
        ASSERT_NE(memory, MAP_FAILED);
        memory_ = static_cast<uint8_t*>(memory);
    }
    void TearDown() override { munmap(memory_, 2 * kPage); }

    uint32_t Random() { return static_cast<uint32_t>(random_()); }
    // Often one of those that are special.
    uint32_t RandomValue() {
        constexpr uint32_t kSpecial[] = {0,      1,      0x7F,       0x80,       0xFF,
                                         0x7FFF, 0x8000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
        return Random() % 2 == 0 ? Random() : kSpecial[Random() % std::size(kSpecial)];
    }
    std::string Encode(const Case& row, bool shortSize);
    NativeRegisters Play(const NativeRegisters& before, uint32_t codeBytes);

    uint8_t* memory_;  // code, and then data
    // A fixed seed: each run tries the same operands, and a failure can be repeated.
    std::mt19937 random_{1};
};

std::string PlayedProcessorTest::Encode(const Case& row, bool shortSize) {
    // The prefix makes operands 16 bits wide, both in the played 32-bit mode and in the host's
    // 64-bit mode. Instructions on bytes aren't changed by it.
    std::string code = shortSize ? "\x66" : "";
    code += row.opcode;
    uint32_t reg = row.reg >= 0 ? static_cast<uint32_t>(row.reg) : Random() % 8;
    const uint32_t four =
        row.opcode.size() == 1 && (row.opcode[0] & 1) == 0 ? 4 : 5;  // AH, not ESP
    // Only a random 4 is replaced. A 4 that the row gives is the number of an operation, like SHL,
    // and has to stay.
    reg = row.reg < 0 && reg == 4 ? four : reg;
    if (row.operands == ADDRESS) {
        // Mod 1 with rm 4: a second byte with scale, index and base follows, then a displacement
        // of 8 bits. Index 4 means none, so ESP is never read. The host adds with 64 bits, but the
        // result is cut to the operand's size and is the same.
        code += static_cast<char>(0x44 | reg << 3);  // EBX + index + 8 bits
        const uint32_t index = Random() % 8;
        code += static_cast<char>(Random() % 4 << 6 | index << 3 | 3);
        code += static_cast<char>(Random());
    } else if (row.operands != NONE) {
        uint32_t rm = row.operands == BX_REG ? 3 : Random() % 8;
        const bool inMemory = row.operands == ANY && Random() % 2 == 0;
        // Mod 0 with rm 6 is memory at ESI without a displacement. For register ECX, for example,
        // the byte is 0 | 1 << 3 | 6 = 0x0E.
        rm = inMemory ? 6 : rm == 4 ? four : rm;
        code += static_cast<char>((inMemory ? 0 : 0xC0) | reg << 3 | rm);
    }
    const int immediate = row.immediate != kFullSize ? row.immediate : shortSize ? 2 : 4;
    for (int i = 0; i < immediate; i++) {
        code += static_cast<char>(Random());
    }
    return code;
}

NativeRegisters PlayedProcessorTest::Play(const NativeRegisters& before, uint32_t codeBytes) {
    constexpr __u64 kvm_regs::*kOrder[8] = {&kvm_regs::rax, &kvm_regs::rcx, &kvm_regs::rdx,
                                            &kvm_regs::rbx, &kvm_regs::rsp, &kvm_regs::rbp,
                                            &kvm_regs::rsi, &kvm_regs::rdi};
    PlayedProcessor processor;
    // Protected mode, with flat segments of 32 bits below, so that an offset is the same address
    // that the host's processor uses.
    processor.sregs.cr0 |= 1;
    for (kvm_segment* segment :
         {&processor.sregs.cs, &processor.sregs.ds, &processor.sregs.es, &processor.sregs.ss}) {
        segment->base = 0;
        segment->limit = UINT32_MAX;
        segment->db = 1;
    }
    for (int i = 0; i < 8; i++) {
        processor.regs.*kOrder[i] = before.general[i];
    }
    const uint64_t start = reinterpret_cast<uintptr_t>(memory_);
    processor.regs.rip = start;
    processor.regs.rflags = before.flags;
    FlatBus bus;
    // A repeated instruction takes several steps: with ECX at 3, REP MOVS needs three for the
    // elements and one more to move on.
    while (processor.regs.rip != start + codeBytes) {
        // The difference is unsigned, so an instruction pointer below the start also counts as too
        // far and ends the loop.
        if (processor.Step(&bus) != PlayedStep::Done || processor.regs.rip - start > codeBytes) {
            ADD_FAILURE() << "can't be played";
            break;
        }
    }
    NativeRegisters after = {.flags = processor.regs.rflags};
    for (int i = 0; i < 8; i++) {
        after.general[i] = static_cast<uint32_t>(processor.regs.*kOrder[i]);
    }
    return after;
}

TEST_F(PlayedProcessorTest, CalculatesAsTheHostsProcessorDoes) {
    uint8_t* const data = memory_ + kPage;
    for (const Case& row : kCases) {
        for (int round = 0; round < 500; round++) {
            const std::string code = Encode(row, round % 2 != 0 && !row.onlyFullSize);
            // 0xC3 is RET, which brings the host's processor back to `RunNatively`. It isn't
            // counted in the bytes given to `Play`, which stops in front of it.
            memcpy(memory_, (code + '\xC3').data(), code.size() + 1);

            NativeRegisters registers = {.flags = 0x202 | (Random() & (kAll | DF))};
            for (uint32_t& value : registers.general) {
                value = RandomValue();
            }
            const auto place =
                static_cast<uint32_t>(reinterpret_cast<uintptr_t>(data + kDataBytes / 2));
            // ESI points to the data in every case, as memory operands and strings are both found
            // through it.
            registers.general[6] = place;
            if (row.operands == NONE) {  // of strings, which may be equal
                // 0, 4 or 8 bytes above ESI: the strings are the same or overlap, so the order in
                // which elements are moved matters. The count may be 0, when nothing must be
                // touched.
                registers.general[7] = place + 4 * (Random() % 3);
                registers.general[1] = Random() % 8;
            }
            if (row.operands == BX_REG) {  // the quotient fits
                // With EDX at 0, EAX at most 0x7FFF and EBX odd, there's no division by 0, and
                // even the signed quotient of 16 bits fits; 0x8000 / 1 wouldn't. An odd EBX also
                // gives BSF and BSR a bit to find, without which their result is undefined.
                registers.general[2] = 0;
                registers.general[0] &= 0x7FFF;
                registers.general[3] |= 1;
            }
            std::string before(kDataBytes, '\0');
            for (char& byte : before) {
                // Half of the bytes are 0 on purpose: comparisons of strings then find equal
                // elements often enough to go on past the first.
                byte = static_cast<char>(Random() % 2 == 0 ? 0 : Random());
            }

            memcpy(data, before.data(), before.size());
            NativeRegisters native = registers;
            RunNatively(memory_, &native);
            const std::string nativeData(data, data + before.size());
            // Both processors work on the same memory, so the data has to be put back before the
            // second one runs.
            memcpy(data, before.data(), before.size());
            const NativeRegisters played = Play(registers, static_cast<uint32_t>(code.size()));

            std::string bytes;
            for (const char byte : code) {
                char text[4];
                snprintf(text, sizeof text, "%02x ", static_cast<uint8_t>(byte));
                bytes += text;
            }
            const uint64_t flags = (kAll | DF) & ~row.undefined;
            ASSERT_EQ(played.flags & flags, native.flags & flags) << row.name << ": " << bytes;
            for (int i = 0; i < 8; i++) {
                // ESP is compared too: the native side keeps the random value that it was given,
                // so the played processor must not have changed its own.
                ASSERT_EQ(played.general[i], native.general[i])
                    << row.name << ": " << bytes << "register " << i;
            }
            ASSERT_EQ(memcmp(data, nativeData.data(), nativeData.size()), 0)
                << row.name << ": " << bytes;
        }
    }
}

}  // namespace
