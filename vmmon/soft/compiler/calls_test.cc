// Compiled code returns to its callers by the host's own returns. Random programs call and return
// in all the ways that there are, while they and a second processor write new code, the pages that
// they return to are mapped elsewhere, the privilege level changes and interrupts and kicks come.
// Compiled, they leave the same registers and memory as interpreted.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <regex>
#include <string>
#include <thread>
#include <vector>

#include "lib/misc/page.h"
#include "lib/string/str.h"
#include "vmmon/testing/randomCode.h"
#include "vmmon/testing/smallGuest.h"

namespace {

using namespace smallGuest;
using randomCode::Dice;

// Code is in slots of the same size, so that any address of one leads to something that makes sense
// in whatever is mapped there. The last slot of a page ends in the next one, within the distance of
// a jump or call.
constexpr uint32_t kSlotBytes = 32;
constexpr uint32_t kSlots = kPageSize / kSlotBytes;
// The last of the 128 slots starts at byte 4067 and so ends at 4099, three bytes into the next
// page.
constexpr uint32_t kFirstSlot = 3;

// In memory, which is mapped to itself.
constexpr uint32_t kOtherPML4 = 0x20000;   // of a second address space, with its PDPT and directory
constexpr uint32_t kCodeTables = 0x23000;  // of each space, and a shared one for global pages
constexpr uint32_t kPointers = 0x26000;    // to slots
constexpr uint32_t kSaved = 0x27000;       // another stack pointer
// The fixed code below has these two addresses as plain numbers, and also those of the first slot,
// the middle of the stacks and a register in the APIC page. They have to change together.
constexpr uint32_t kSource = 0x27008;      // what the second processor is to copy to where
constexpr uint32_t kTarget = 0x2700C;
constexpr uint32_t kFrames = 0x100000;  // of code
constexpr unsigned kNumFrames = 5;
constexpr uint32_t kTemplates = 0x110000;  // slots that are copied over others
constexpr uint32_t kNumTemplates = 256;
constexpr uint32_t kStacks = 0x120000;
constexpr uint32_t kStackBytes = 32 * kPageSize;
constexpr uint32_t kApicPage = 0x1FF000;

constexpr uint32_t kLocalCode = 0x400000;  // differs between the spaces
// The two areas are 2 MB apart, so each has an entry of its own in a page directory: number 2 for
// local code and 3 for global code.
constexpr uint32_t kGlobalCode = 0x600000;
constexpr unsigned kCodePages = 16;  // of each
// Page 8 of 16 leaves room on both sides for relative jumps, which go up to three pages back.
constexpr uint32_t kStart = kLocalCode + 8 * kPageSize + kFirstSlot;

constexpr uint32_t kOpenPage = 0x67;  // for users and writes, accessed and dirty
constexpr uint32_t kGlobalPage = 0x100;
constexpr uint64_t kWritable = 2;
constexpr uint64_t kNoExecute = uint64_t{1} << 63;

constexpr uint8_t kChangeLevel = 0x31;
constexpr uint8_t kInterrupt = 0x90;

// "%R" stands for the size of registers, and WORD for theirs in bytes. EBP counts down what could
// go on for ever.
//
// In this order: a recursion; a request to the second processor; a copy of a slot; another mapping,
// and another slot, for the caller; handlers of faults, of an interrupt and for a change of the
// privilege level; the second processor's loop. A fault is noted in EAX, and the program goes on
// elsewhere.
constexpr char kFixedCode[] = R"(
    .org 0x004; 1: dec %ecx; jle 2f; call 1b; 2: inc %eax; ret
    .org 0x044; mov %esi, 0x27008; mov %edi, 0x2700C
    1:  pause; cmpl $0, 0x2700C; jne 1b
        push %Rax; xor %eax, %eax; cpuid; pop %Rax; ret
    .org 0x0A4
    3:  movups (%Rsi), %xmm0; movups 16(%Rsi), %xmm1; movups %xmm0, (%Rdi); movups %xmm1, 16(%Rdi)
    4:  ret
    .org 0x0C4; mov (%Rsp), %ecx; mov %ecx, %edx; shr $12, %edx; and $0x1FF, %edx
        mov %esi, (%Rdi, %Rdx, 8); invlpg (%Rcx); ret
    .org 0x0E4; mov (%Rsp), %edi; mov %edi, %edx; not %edx; test $0xFC0, %edx; jnz 3b; jmp 4b
        .code64
    .org 0x104; pop %rdx
    1:  rol $5, %eax; add %edx, %eax; mov %cr2, %rdx; xor %edx, %eax; rol $9, %eax
        add (%rsp), %eax; rol $7, %eax; xor 24(%rsp), %eax; dec %ebp; js 2f
        mov %eax, %edx; and $0xFFE0, %edx; add $0x400003, %edx; mov %rdx, (%rsp)
        movq $0x130000, 24(%rsp); iretq
    2:  int $DONE
    .org 0x184; xor %edx, %edx; jmp 1b
    .org 0x1A4; clts; iretq
    .org 0x1C4; movl $0, 0x1FF0B0; iretq
    .org 0x204; testb $3, 8(%rsp); jnz 1f; movq $USER_CODE, 8(%rsp); movq $USER_DATA, 32(%rsp); iretq
    1:  movq $INNER_CODE, 8(%rsp); movq $DATA32, 32(%rsp); iretq
    .org 0x284
    1:  pause; mov 0x2700C, %edi; test %edi, %edi; jz 1b
        mov 0x27008, %esi; movups (%rsi), %xmm0; movups %xmm0, (%rdi)
        movups 16(%rsi), %xmm0; movups %xmm0, 16(%rdi); movl $0, 0x2700C; jmp 1b
)";
// Each of these addresses is 4 less than the .org of its routine counted from CODE. A new routine
// needs the same difference.
constexpr uint32_t kRecurse = CODE;
// The source is written before the target, because the second processor waits for a target that
// isn't 0. It clears the target after copying, and this routine waits for that, so the program
// sees the new code at the same point however the two are timed. CPUID then serializes.
constexpr uint32_t kAskOther = CODE + 0x40;
constexpr uint32_t kCopy = CODE + 0xA0;
// Finds the page in its own return address: 0x40A123 shifted by 12 and masked gives entry 10 of
// the table in EDI. If that table is in use, the RET goes to the same address in another frame.
constexpr uint32_t kMapCaller = CODE + 0xC0;
// Copies over the slot that it is about to return to, unless bits 6 to 11 of the return address
// are all set. Those are addresses from 0xFC0 in a page, which belong to the last two slots.
constexpr uint32_t kReplaceCaller = CODE + 0xE0;
// Mixes the error code, CR2, and the RIP and RSP of the fault into EAX, so a difference in any of
// them shows in the end. Then EAX chooses a slot of local code: 0x12345678 masked with 0xFFE0 is
// 0x5660, which leads to 0x405663. The stack pointer is reset, as it may be what caused the fault.
constexpr uint32_t kFaultWithError = CODE + 0x100;
// These faults push no error code, so EDX is set to 0 before joining the code above.
constexpr uint32_t kFault = CODE + 0x180;
// Once a disturbance has set TS, the next SSE instruction faults. This clears TS and runs the
// instruction again.
constexpr uint32_t kNoSSE = CODE + 0x1A0;
// Interrupts come at different times in the two guests. The handler only signals their end to the
// APIC and changes no register, so the time leaves no trace.
constexpr uint32_t kInterruptHandler = CODE + 0x1C0;
// Looks at the privilege level in the saved CS and returns to the same place at the other level,
// so the same interrupt serves both ways.
constexpr uint32_t kLevelHandler = CODE + 0x200;
constexpr uint32_t kCopier = CODE + 0x280;

// Ends the program when EBP falls below 0. Whatever can repeat without end needs this in front.
constexpr char kGuard[] = "sub $1, %ebp; jns 1f; int $DONE; 1: ";

uint32_t AnySlot(Dice& dice) {
    return dice.OneOf({kLocalCode, kLocalCode, kGlobalCode}) + dice.Below(kCodePages) * kPageSize +
           kFirstSlot + dice.Below(kSlots) * kSlotBytes;
}

std::string CopySlot(Dice& dice) {
    const uint32_t from = kTemplates + dice.Below(kNumTemplates) * kSlotBytes;
    // The last two slots are never chosen: the last one holds the jump across the end of the page.
    const uint32_t to = kFrames + dice.Below(kNumFrames) * kPageSize + kFirstSlot +
                        dice.Below(kSlots - 2) * kSlotBytes;
    // CALL and POP yield an address in this slot. Slots start 3 bytes after a multiple of 32, so
    // rounding down and adding 35 gives the start of the next one: from 0x400070 to 0x400060, and
    // then to 0x400083.
    if (dice.OneIn(2)) {  // over the next slot, which is often in the same block
        return Str_AsprintfOrPanic("mov $%u, %%esi; call 1f; 1: pop %%Rdi; and $-32, %%edi; ",
                                   from) +
               dice.OneOf({"movups (%Rsi), %xmm0; movups %xmm0, 35(%Rdi); "
                           "movups 16(%Rsi), %xmm0; movups %xmm0, 51(%Rdi)",
                           "add $35, %edi; movsl; movsl; movsl; movsl; movsl; movsl; movsl; movsl",
                           "add $35, %edi; mov $8, %ecx; rep movsl"});
    }
    return Str_AsprintfOrPanic("mov $%u, %%esi; mov $%u, %%edi; mov $%u, %%edx; call *%%Rdx", from,
                               to, dice.OneOf({kAskOther, kCopy, kCopy, kReplaceCaller}));
}

std::string MapPage(Dice& dice) {
    const unsigned table = dice.Below(3);
    const unsigned page = dice.Below(kCodePages);
    if (dice.OneIn(2)) {  // that of the next slot
        return Str_AsprintfOrPanic(
            "mov $%u, %%esi; mov $%u, %%edi; mov $%u, %%edx; call *%%Rdx",
            (kFrames + dice.Below(kNumFrames) * uint32_t{kPageSize}) | kOpenPage,
            kCodeTables + dice.Below(2) * uint32_t{kPageSize}, kMapCaller);
    }
    // One entry in 30 is 0 in its low bits, so the page isn't present and its use ends in the
    // handler of page faults.
    const uint32_t entry = (kFrames + dice.Below(kNumFrames) * kPageSize) |
                           (dice.OneIn(30) ? 0 : kOpenPage) | (table == 2 ? kGlobalPage : 0);
    return Str_AsprintfOrPanic(
        "movl $%u, %u; invlpg %u", entry, kCodeTables + table * uint32_t{kPageSize} + page * 8,
        (table == 2 ? kGlobalCode : kLocalCode) + page * uint32_t{kPageSize});
}

// What a slot can hold besides jumps and calls of others by their distance.
std::string AnyPiece(Dice& dice) {
    const std::string slot = std::to_string(AnySlot(dice));
    const std::string pointer = std::to_string(kPointers + 8 * dice.Below(256));
    const std::string number = std::to_string(dice.Below(1 << 30));
    const std::string stack = std::to_string(kStacks + 8 * (1024 + dice.Below(8192)));
    switch (dice.Below(40)) {
        case 0 ... 1:
            return kGuard + ("mov $" + slot) + ", %edx; call *%Rdx";
        case 2 ... 3:
            return kGuard + ("call *" + pointer);
        case 4:
            return kGuard + ("jmp *" + pointer);
        case 5:
            return kGuard + ("push $" + slot) + "; ret";
        case 6:  // as compilers write jumps that nobody can predict
            return kGuard + ("call 2f; 1: sub $1, %ebp; jns 1b; int $DONE; 2: movl $" + slot) +
                   ", (%Rsp); ret";
        // Code that reads its own address this way has a call without a return. The old return
        // address, now below the stack pointer, is then overwritten with another slot.
        case 7:
            return "call 1f; 1: pop %Rcx; add %ecx, %eax; movl $" + slot +
                   ", -WORD(%Rsp); xor %ecx, %ecx";
        // A call at the end of a slot returns to the start of the next one, so adding the size of
        // a slot skips that one.
        case 8:
            return "addl $" + std::to_string(kSlotBytes) + ", (%Rsp); ret";
        case 9:
            return "pop %Rcx; jmp *%Rcx";
        case 10:
            return "ret $" + std::to_string(8 * dice.Below(3));
        case 11 ... 16:
            return "ret";
        case 17:
            return kGuard + ("xchg %Rsp, " + std::to_string(kSaved));
        case 18:
            return kGuard + ("mov $" + stack) + ", %esp";
        case 19:
            return kGuard + ("mov $" + std::to_string(1 + dice.Below(dice.OneIn(4) ? 2500 : 20))) +
                   ", %ecx; mov $" + std::to_string(kRecurse) + ", %edx; call *%Rdx";
        // Pushes the address of a slot that was never called, so a later RET goes there without a
        // matching call.
        case 20 ... 21:
            return kGuard + ("push %Rcx; push $" + slot) + "; push %Rbx; pop %Rdx";
        // 0x8D5 selects the six arithmetic flags from EAX, and 0x202 keeps interrupts on along
        // with the bit that is always set.
        case 22:
            return "mov %eax, %ebx; and $0x8D5, %ebx; or $0x202, %ebx; push %Rbx; popf";
        case 23:
            return "push %Rax; mov %Rsp, %Rdx; pop %Rbx";
        // Bit 63 or 48 alone makes an address that isn't canonical in 64 bits, and otherwise the
        // return goes to 0, where execution isn't allowed.
        case 24:  // where nothing can be
            return kGuard + std::string("xor %ecx, %ecx; ") +
                   dice.OneOf({"bts $63, %Rcx", "bts $48, %Rcx", "nop"}) + "; push %Rcx; ret";
        default:
            return dice.OneOf({"add $", "xor $", "sub $"}) + number + ", %eax; " +
                   dice.OneOf({"rol $3, %eax", "imul $77, %eax", "add %eax, %ebx", "xor %ebx, %eax",
                               "bswap %eax; adc %ebx, %eax", "test $1, %al; cmovz %eax, %ebx"});
    }
}

std::string AnyDisturbance(Dice& dice) {
    switch (dice.Below(12)) {
        case 0 ... 3:
            return CopySlot(dice);
        case 4 ... 6:
            return MapPage(dice);
        case 7:
            return Str_AsprintfOrPanic("mov $%u, %%edx; mov %%Rdx, %%cr3",
                                       dice.OneIn(2) ? PML4 : kOtherPML4);
        // TS makes the next SSE instruction fault. Changing PGE twice leaves it as it was but
        // flushes the global translations too, which loading CR3 doesn't. At user level these
        // instructions fault instead.
        case 8:
            return dice.OneOf({"mov %cr0, %Rdx; bts $3, %edx; mov %Rdx, %cr0",  // TS
                               "mov %cr4, %Rdx; btc $7, %edx; mov %Rdx, %cr4; btc $7, %edx; mov "
                               "%Rdx, %cr4"});  // PGE
        case 9:
            return dice.OneOf({"cli", "sti; nop", "cli; nop; sti; ret"});
        default:
            return "int $0x31";
    }
}

// Assembles its pieces once for a mode, and Put then builds any number of programs from them. A
// program follows from its seed and these pieces alone, so two guests that are given the same seed
// by the same object start out equal.
class Programs {
  public:
    explicit Programs(bool is64Bit)
        : is64Bit_(is64Bit),
          fixed_(Assemble({kFixedCode})[0]),
          pieces_(Assemble(AnyPiece)),
          disturbances_(Assemble(AnyDisturbance)) {}

    // Writes one into memory.
    void Put(SmallGuest* guest, uint64_t seed) const;

  private:
    using Pieces = std::vector<std::string>;
    Pieces Assemble(Pieces sources) const {
        for (std::string& source : sources) {
            // "%Rsp" becomes "%rsp" or "%esp". The handlers in the fixed code switch to .code64
            // themselves, as they run in 64 bits even if the program doesn't.
            source = (is64Bit_ ? ".code64; " : ".code32; ") +
                     std::regex_replace(source, std::regex("%R"), is64Bit_ ? "%r" : "%e");
            source = std::regex_replace(source, std::regex("WORD"), is64Bit_ ? "8" : "4");
            source = std::regex_replace(source, std::regex("USER_CODE"),
                                        is64Bit_ ? "USER_CODE64" : "USER_CODE32");
            source = std::regex_replace(source, std::regex("INNER_CODE"),
                                        is64Bit_ ? "CODE64" : "CODE32");
        }
        return SmallGuest_Assemble(sources);
    }
    Pieces Assemble(std::string (*write)(Dice& dice)) const {
        constexpr size_t kPieces = 1000;
        Dice dice;
        Pieces sources(kPieces);
        std::ranges::generate(sources, [&] { return write(dice); });
        return Assemble(sources);
    }
    std::string AnySlotCode(Dice& dice, unsigned disturbs, bool jumps) const;

    // Has to stay ahead of the other members: they are initialized in this order, and Assemble
    // reads it.
    const bool is64Bit_;
    const std::string fixed_;
    const Pieces pieces_;
    const Pieces disturbances_;
};

// `disturbs`: how many of 1,000 slots.
std::string Programs::AnySlotCode(Dice& dice, unsigned disturbs, bool jumps) const {
    // These instructions have the same bytes in 32 bits, so one copy serves both modes.
    static const std::string guard = SmallGuest_Assemble(std::string(".code64; ") + kGuard);
    // The length is given because the bytes contain zeros, at which a plain C string would end.
    constexpr std::string_view kNop("\x0F\x1F\x84\0\0\0\0\0", 8);
    std::string code;
    std::string end;
    if (jumps || dice.OneIn(4)) {
        const unsigned kind = jumps ? dice.Below(4) : dice.Below(6);
        code = guard;
        end = kind < 3    ? std::string("\xE8")
              : kind == 3 ? std::string("\xE9")
                          : std::string{'\x0F', static_cast<char>(0x80 + dice.Below(16))};
        const uint32_t pages = dice.OneIn(2) ? 0 : dice.Below(5) - 2;
        // Negative values wrap, which gives the right bytes for a signed distance. It is a
        // multiple of 32 and counts from the end of the slot, so it leads to the start of another.
        const uint32_t distance =
            pages * uint32_t{kPageSize} + (dice.Below(2 * kSlots) - kSlots) * kSlotBytes;
        end.append(reinterpret_cast<const char*>(&distance), sizeof distance);
    } else {
        const Pieces& pieces = dice.Below(1000) < disturbs ? disturbances_ : pieces_;
        code = pieces[dice.Below(pieces.size())];
    }
    EXPECT_LE(code.size() + end.size(), kSlotBytes);
    code += end;
    std::string padding;
    // The padding goes in front, so that code ends exactly with its slot. A guard and a
    // conditional jump take 13 bytes, which leaves two long NOPs and three short ones.
    while (code.size() + padding.size() + kNop.size() <= kSlotBytes) {
        padding += kNop;
    }
    padding.append(kSlotBytes - code.size() - padding.size(), '\x90');
    return padding + code;
}

void Programs::Put(SmallGuest* guest, uint64_t seed) const {
    Dice dice(seed);
    guest->Prepare(GuestMode::Long, fixed_);
    // The gate is a copy of the one for DONE with another low half of the address, so handlers
    // must share the upper bits with that one's.
    const auto setHandler = [&](unsigned vector, uint32_t address) {
        uint8_t* const gate = guest->Memory() + IDT + vector * 16;
        memcpy(gate, guest->Memory() + IDT + DONE * 16, 16);
        memcpy(gate, &address, sizeof(uint16_t));
    };
    for (const unsigned vector : {12, 13, 14}) {
        setHandler(vector, kFaultWithError);
    }
    setHandler(6, kFault);
    setHandler(7, kNoSSE);
    setHandler(kChangeLevel, kLevelHandler);
    setHandler(kInterrupt, kInterruptHandler);
    for (unsigned vector = 0; vector < 256; vector++) {
        guest->At<uint8_t>(IDT + 16 * vector + 4) = 1;            // a stack of its own
        guest->At<uint16_t>(HANDLERS + 4 * vector + 2) = 0x30CD;  // INT DONE in place of HLT
    }

    // A program that has lost its way can't harm what it needs.
    for (uint32_t page = 0; page < 512; page++) {
        // This covers the frames of code at their own addresses as well. They are executed through
        // the local and global mappings.
        if (page != HANDLERS / kPageSize && page != CODE / kPageSize) {
            guest->At<uint64_t>(TABLE + page * 8) |= kNoExecute;
        }
        if (page < kOtherPML4 / kPageSize && page != (OTHER_STACK - 1) / kPageSize) {
            guest->At<uint64_t>(TABLE + page * 8) &= ~kWritable;
        }
    }
    // Leads to the registers of the local APIC, where the handler of interrupts writes to offset
    // 0xB0.
    guest->At<uint64_t>(TABLE + kApicPage / kPageSize * 8) = 0xFEE00000 | kOpenPage;
    memset(guest->Memory() + kOtherPML4, 0, kPointers - kOtherPML4);
    guest->At<uint64_t>(kOtherPML4) = (kOtherPML4 + kPageSize) | kOpenPage;
    guest->At<uint64_t>(kOtherPML4 + kPageSize) = (kOtherPML4 + 2 * kPageSize) | kOpenPage;
    // Both spaces share the lowest 2 MB and the global code, and differ in the table of local
    // code.
    for (unsigned space = 0; space < 2; space++) {
        const uint64_t directory = space == 0 ? DIRECTORY : kOtherPML4 + 2 * kPageSize;
        guest->At<uint64_t>(directory) = TABLE | kOpenPage;
        guest->At<uint64_t>(directory + 16) = (kCodeTables + space * kPageSize) | kOpenPage;
        guest->At<uint64_t>(directory + 24) = (kCodeTables + 2 * kPageSize) | kOpenPage;
    }
    for (unsigned table = 0; table < 3; table++) {
        // With 16 pages to a table and only 5 frames, the same code appears at several addresses,
        // and writing to a frame changes it at all of them.
        for (unsigned page = 0; page < kCodePages; page++) {
            guest->At<uint64_t>(kCodeTables + table * kPageSize + page * 8) =
                (kFrames + dice.Below(kNumFrames) * kPageSize) | kOpenPage |
                (table == 2 ? kGlobalPage : 0);
        }
    }

    const unsigned disturbs = dice.OneOf({0, 5, 20, 80, 200});
    for (unsigned frame = 0; frame < kNumFrames; frame++) {
        const uint32_t start = kFrames + frame * uint32_t{kPageSize};
        // The slot before the last gets no disturbance here, since a copy over its next slot would
        // replace the jump across the pages.
        for (uint32_t slot = 0; slot < kSlots - 1; slot++) {
            guest->Put(start + kFirstSlot + slot * kSlotBytes,
                       AnySlotCode(dice, slot < kSlots - 2 ? disturbs : 0, false));
        }
        // The first 29 bytes go to the end of the frame and the other 3 to its start. Thus the
        // upper bytes of the distance come from whichever frame is mapped next. The low byte
        // remains a multiple of 32, so any combination leads to a slot.
        const std::string last = AnySlotCode(dice, 0, true);
        guest->Put(start + kPageSize - kSlotBytes + kFirstSlot,
                   last.substr(0, kSlotBytes - kFirstSlot));
        guest->Put(start, last.substr(kSlotBytes - kFirstSlot));
    }
    for (uint32_t i = 0; i < kNumTemplates; i++) {
        guest->Put(kTemplates + i * kSlotBytes, AnySlotCode(dice, disturbs, false));
    }
    for (uint32_t i = 0; i < kPageSize; i += 8) {
        guest->At<uint64_t>(kPointers + i) = AnySlot(dice);
    }
    // A RET without a call finds the address of some slot everywhere in here.
    for (uint32_t i = 0; i < kStackBytes; i += is64Bit_ ? 8 : 4) {
        const uint64_t slot = AnySlot(dice);
        memcpy(guest->Memory() + kStacks + i, &slot, is64Bit_ ? 8 : 4);
    }
    guest->At<uint64_t>(kSaved) = kStacks + kStackBytes / 4;
    // Clears the target too, which is in the upper half, so the second processor waits.
    guest->At<uint64_t>(kSource) = 0;

    guest->Start(false, 1);
    guest->Start();
    kvm_sregs sregs = guest->SystemRegisters();
    sregs.cr2 = 0;
    sregs.cr4 |= soft::kCR4PGE;
    // Only the first processor gets this segment. The second one's loop is 64-bit code in both
    // cases.
    if (!is64Bit_) {
        sregs.cs = BareMachine_CodeSegment(CODE32, 32);
    }
    guest->Set(KVM_SET_SREGS, sregs);
    guest->Set(KVM_SET_REGS, kvm_regs{.rsp = kStacks + kStackBytes / 2,
                                      .rbp = 500 + dice.Below(20000),
                                      .rip = kStart,
                                      .rflags = soft::kAlwaysSetFlag | soft::kIF});
    kvm_regs copier = guest->Registers(1);
    copier.rip = kCopier;
    guest->Set(KVM_SET_REGS, copier, 1);
    auto apic = guest->Get<kvm_lapic_state>(KVM_GET_LAPIC);
    // Byte 0xF1 holds bit 8 of the spurious interrupt vector register, which enables the APIC.
    apic.regs[0xF1] |= 1;  // on
    guest->Set(KVM_SET_LAPIC, apic);
}

// Runs the program that has been put there, and returns its last state.
std::string Execute(SmallGuest* guest) {
    std::atomic<bool> isDone = false;
    std::jthread copier([&] {
        while (!isDone) {
            guest->Run(1);
        }
    });
    const std::jthread disturber([&] {
        Dice dice;
        while (!isDone) {
            std::this_thread::sleep_for(std::chrono::microseconds(dice.Below(1000)));
            if (dice.OneIn(5)) {
                guest->Engine().Kick(0);
            } else {
                kvm_msi message = {};
                message.address_lo = 0xFEE00000;
                message.data = kInterrupt;
                guest->Unit(kVMMonMachineUnit).Request(KVM_SIGNAL_MSI, &message);
            }
        }
        // The second processor's loop has no end, so its Run has to be interrupted from here. By
        // now isDone is set, and the copier's thread stops instead of entering the guest again.
        guest->Engine().Kick(1);
    });
    while (!guest->Run()) {
    }
    isDone = true;
    copier.join();
    if (!guest->IsInHandler()) {
        return "exit " + std::to_string(guest->RunRecord().exit_reason);
    }
    const SmallGuest::Ending ending = guest->GetEnding();
    guest->Finish();
    const kvm_regs regs = guest->Registers();
    return Str_AsprintfOrPanic("vector %x error %lx rip %lx rflags %lx rsp %lx\n", ending.vector,
                               ending.error, ending.rip, ending.rflags, ending.rsp) +
           randomCode::Hex(&regs, sizeof regs);
}

// QEV_CALL_PROGRAMS asks for a longer search.
TEST(CompiledCalls, ReturnToTheRightCode) {
    const char* const wanted = getenv("QEV_CALL_PROGRAMS");
    const uint64_t numPrograms = wanted != nullptr ? strtoul(wanted, nullptr, 0) : 60;
    for (const bool is64Bit : {true, false}) {
        const Programs programs(is64Bit);
        SmallGuest interpreted(SoftCompiling::Off, 2);
        SmallGuest compiled(SoftCompiling::Always, 2);
        // Stops after the first seed that fails, which the trace names.
        for (uint64_t seed = 0; seed < numPrograms && !HasFailure(); seed++) {
            SCOPED_TRACE((is64Bit ? "64 bits, seed " : "32 bits, seed ") + std::to_string(seed));
            programs.Put(&interpreted, seed);
            programs.Put(&compiled, seed);
            const std::string expected = Execute(&interpreted);
            EXPECT_EQ(Execute(&compiled), expected);
            // Covers the pointers, the code with all that was copied over it, the templates and
            // the stacks. The page tables are below this range.
            EXPECT_EQ(memcmp(compiled.Memory() + kPointers, interpreted.Memory() + kPointers,
                             kStacks + kStackBytes - kPointers),
                      0);
        }
    }
}

}  // namespace
