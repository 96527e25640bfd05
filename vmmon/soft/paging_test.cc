// Random programs that change their page tables, their own code and the ways to it, on one to four
// processors in turn, while interrupts come and a debugger and the host get in the way. After each
// step the guest has to have what a simple model has (modelMachine.h).
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <cstdlib>
#include <functional>
#include <mutex>
#include <optional>
#include <regex>
#include <thread>

#include "vmmon/testing/modelMachine.h"
#include "vmmon/testing/randomCode.h"
#include "vmmon/testing/smallGuest.h"

namespace {

using namespace modelMachine;
using namespace smallGuest;
using namespace soft;

// Where the guest has what it needs besides SmallGuest's tables. The first 2 MiB are mapped to
// themselves, but for the last page, which is the local APIC.
constexpr uint64_t kTurn = 0x1E00;  // the address of the step whose turn it is
// A task state segment for each processor, kTaskBytes apart.
constexpr uint64_t kTasks = 0x1A000;
constexpr uint64_t kTaskBytes = 0x100;
// Seven pages are in use for each: up to three for the upper levels, the table of the first 2 MiB,
// and three tables that programs fill and change.
constexpr uint64_t kSpaceTables = 0x20000;  // for each space
constexpr uint64_t kSpaceBytes = 0x8000;
// There is room for 24576 steps of 32 bytes before the first pool at 0x100000.
constexpr uint64_t kSteps = 0x40000;
constexpr uint64_t kApicPage = 0x1FF000;

// The pages that the programs play with: code and data, in places that large pages reach, too.
constexpr uint64_t kPools[] = {0x100000, 0x300000};
// Both pools are 1 MiB into a 2 MiB page. A large page at 0 or at 2 MiB thus shows one or the
// other at the same offset, 0x100000.
constexpr unsigned kPoolPages = 8;
constexpr uint64_t kPoolBytes = kPoolPages * kPageSize;
// A second slot of the guest, which shows one of the pools again, perhaps read-only, or is absent.
constexpr uint64_t kWindow = 0x600000;
constexpr uint64_t kDevice = 0x700000;

// Code is in slots of eight bytes. Each page has one row in its middle, and one that goes on in the
// next page. Both end with a RET.
constexpr unsigned kSlotBytes = 8;
constexpr unsigned kRowSlots = 8;
// The eight slots take 0x800 to 0x83F, and the RET is at 0x840.
constexpr uint64_t kRow = 0x800;
// Seven slots from 0xFE4 on end at 0x101C, so the RET is at 0x1C of the next page.
constexpr uint64_t kCrossingRow = 0xFE4;
constexpr uint64_t kCrossingSlot = 0xFFC;  // this one's immediate operand is on both pages
constexpr unsigned kCrossingRowSlots = 7;
constexpr uint8_t kReturn = 0xC3;

// The vector of the kernel and the port of the host stand as plain numbers in kStepCodes, too, as
// does kTurn. They have to be changed together.
constexpr uint8_t kInterruptVector = 0x90;
constexpr uint8_t kKernelVector = 0x80;
constexpr uint8_t kHostPort = 0x98;

// The steps of programs, and the code for each. It finds `address` in RBX and the first half of
// `value` in ECX, and may change RAX to RDX. 5 is the way back. "R" stands for the size of
// registers.
struct StepCode {
    const char* name;
    const char* code;
};
// The values are indices of kStepCodes and decide where the code is, so both need the same order.
// The last three are handlers and not steps.
enum StepKind : unsigned {
    kRead,
    kReadLong,
    kWriteByte,
    kWrite,
    kWriteLong,
    kAdd,
    kLockedAdd,
    kCall,  // `value`: of RBX; `result`: of ECX
    kInvalidate,
    kSetCR0,
    kSetCR3,
    kSetCR4,
    kSetEFER,
    kSetTables,  // of another format
    kGoToUser,
    kGoToKernel,
    kAskHost,
    kEnd,
    kFaultHandler,
    kKernelHandler,
    kInterruptHandler,
};
// Each piece has 0x40 bytes. The assembler refuses one that is longer, since .org can't go back.
constexpr StepCode kStepCodes[] = {
    {"read", "add (%Rbx), %eax; jmp 5b"},
    {"read long",
     "movq (%Rbx), %xmm1; movd %xmm1, %edx; add %edx, %eax; psrlq $32, %xmm1; movd %xmm1, %edx; "
     "xor %edx, %eax; jmp 5b"},
    {"write byte", "mov %cl, (%Rbx); jmp 5b"},
    {"write", "mov %ecx, (%Rbx); jmp 5b"},
    {"write long", "movq 16(%Rsi), %xmm0; movq %xmm0, (%Rbx); jmp 5b"},
    {"add", "add %ecx, (%Rbx); jmp 5b"},
    {"locked add", "lock add %ecx, (%Rbx); jmp 5b"},
    {"call", "mov %Rbx, %Rdx; mov 16(%Rsi), %Rbx; mov 24(%Rsi), %ecx; call *%Rdx; jmp 5b"},
    {"INVLPG", "invlpg (%Rbx); jmp 5b"},
    {"CR0", "mov %Rbx, %cr0; jmp 5b"},
    {"CR3", "mov %Rbx, %cr3; jmp 5b"},
    {"CR4", "mov %Rbx, %cr4; jmp 5b"},
    {"EFER",
     "push %Rax; mov $0xC0000080, %ecx; xor %edx, %edx; mov %ebx, %eax; wrmsr; pop %Rax; jmp 5b"},
    {"tables",
     ".code32; mov %cr0, %edx; btr $31, %edx; mov %edx, %cr0; mov %ecx, %cr4; mov %ebx, %cr3; "
     "bts $31, %edx; mov %edx, %cr0; jmp 5b"},
    {"user",
     "mov $STACK - 0x800, %ebp; mov %edi, %edx; shl $8, %edx; sub %edx, %ebp; push $USER_DATA; "
     "push %Rbp; pushf; push $USER_CODE; push $5b; IRET"},
    {"kernel", "int $0x80"},
    {"host", "out %al, $0x98; jmp 5b"},
    {"end", "lea 32(%Rsi), %edx; mov %edx, 0x1E00; int $DONE"},
    {"fault", "pop %Rdx; add %Rdx, %Rax; mov %cr2, %Rdx; add %Rdx, %Rax; movl $5b, (%Rsp); IRET"},
    {"kernel's handler",
     "mov $STACK, %ebp; mov %edi, %edx; shl $8, %edx; sub %edx, %ebp; mov %Rbp, %Rsp; sti; jmp 5b"},
    {"interrupt", "movl $0, 0x1FF0B0; IRET"},
};
// The loop that all processors run has the first 0x100 bytes.
constexpr uint64_t AddressOf(StepKind kind) { return CODE + 0x100 + 0x40 * kind; }

// The guest's code reads this by fixed offsets: 0, 4, 8, 16 and 24, with 32 bytes to the next
// step. A change of the layout has to be made there as well.
struct Step {
    uint32_t code;
    uint32_t cpu;
    uint64_t address;
    uint64_t value;
    uint64_t result;  // RAX
};

// All processors go through the same list. Each skips the steps of others and waits at its own
// until kTurn has the step's address. At 5 it stores RAX as the result and only then passes the
// turn on, so steps run strictly one after the other.
std::string AssembleSteps(bool is64Bit) {
    // EDI: the processor; RSI: the step; RBP: the stack's top.
    std::string source = R"(
        1:  cmp %edi, 4(%Rsi); jne 9f
        2:  cmp %esi, 0x1E00; je 3f; pause; jmp 2b
        3:  mov 8(%Rsi), %Rbx; mov 16(%Rsi), %ecx; mov (%Rsi), %edx; jmp *%Rdx
        5:  mov %Rbp, %Rsp; mov %Rax, 24(%Rsi); lea 32(%Rsi), %edx; mov %edx, 0x1E00
        9:  add $32, %Rsi; jmp 1b
    )";
    const std::string mode = is64Bit ? ".code64; " : ".code32; ";
    // The mode is set anew for each piece, because the one for "tables" is always 32-bit code.
    for (unsigned i = 0; i < std::size(kStepCodes); i++) {
        const uint64_t offset = AddressOf(static_cast<StepKind>(i)) - CODE + sizeof(uint32_t);
        source += ".org " + std::to_string(offset) + "; " + mode + kStepCodes[i].code + "\n";
    }
    source = std::regex_replace(mode + source, std::regex("%R"), is64Bit ? "%r" : "%e");
    source = std::regex_replace(source, std::regex("IRET"), is64Bit ? "iretq" : "iret");
    return SmallGuest_Assemble(std::regex_replace(source, std::regex("USER_CODE"),
                                                  is64Bit ? "USER_CODE64" : "USER_CODE32"));
}

// What a step asks of the host, as its address. All others are those of memory that it changes.
enum Wish : uint64_t { kMoveWindow, kTakeLog, kSetBreakpoint, kWatch };

// The constructor fills the guest's memory and gives the model its start. Write then chooses steps
// at random and tries each on the model at once, to keep what is expected. Run has the guest do
// them and compares. Each is to be called once, in this order.
class Program {
  public:
    Program(unsigned seed, bool is64Bit, unsigned numCPUs);
    void Write(size_t numSteps);
    void Run();

  private:
    // ---- Writing it ----
    void PutTables();
    void PutPools();
    // Copied bytewise, as slots in the crossing row aren't aligned to eight bytes.
    void PutSlot(uint64_t address, uint64_t code) {
        memcpy(guest_.Memory() + address, &code, sizeof code);
    }
    uint64_t AnyInstruction(uint64_t offset);
    uint64_t AnyPage();
    uint64_t AnySlot();
    uint64_t AnyData();
    uint64_t CR4Of(const Processor& cpu) const;
    void Take(Processor& cpu, StepKind kind, const Step& step);
    void Serve(Processor& cpu, const Step& step);
    bool Add(StepKind kind, uint64_t address = 0, uint64_t value = 0, uint64_t count = 0);
    void AddDrop(uint64_t linear);
    void AddChangeOfTables();
    void AddCalls();
    void AddWish();
    void AddSystemStep();
    void AddAny();

    // ---- Running it ----
    void StartProcessor(int vcpu);
    void RunProcessor(int vcpu);
    bool TakeExit(int vcpu);
    void Fulfil(int vcpu, const Step& step);
    void TakeLog();
    void Disturb(std::stop_token stop);
    // No step's code changes RSI, so at an exit it still points to the step that the processor is
    // at.
    size_t StepOf(int vcpu) { return (guest_.Registers(vcpu).rsi - kSteps) / sizeof(Step); }
    std::string Tell(size_t last) const;

    randomCode::Dice dice_;
    const bool is64Bit_;
    SmallGuest guest_;
    Space spaces_[2];
    std::array<uint64_t, 4> areas_;
    std::vector<Processor> cpus_;
    std::optional<Machine> model_;
    // The processor that steps are written for; Add changes its state in cpus_.
    unsigned current_ = 0;
    std::vector<Step> steps_;  // with the results that are expected
    // The steps as the guest gets them. For a wish, `result` is an argument here, while in steps_
    // it's the RAX that is expected.
    std::vector<Step> program_;
    std::vector<unsigned> expectedHits_;

    // Needs no lock: a processor's thread counts only for that processor's own steps. The same
    // goes for debugging_.
    std::vector<unsigned> hits_;  // of a debugger's points
    std::array<kvm_guest_debug, 4> debugging_ = {};
    // For log_, which processors and Disturb both add to.
    std::mutex logLock_;
    std::array<uint64_t, NO_MEMORY / kPageSize / 64> log_ = {};
    std::atomic<bool> failed_ = false;
};

// ---- Memory ------------------------------------------------------------------------------------

Program::Program(unsigned seed, bool is64Bit, unsigned numCPUs)
    : dice_(seed),
      is64Bit_(is64Bit),
      guest_(BareEngine::Software, static_cast<int>(numCPUs)),
      cpus_(numCPUs) {
    static const std::string codes[] = {AssembleSteps(false), AssembleSteps(true)};
    guest_.Prepare(is64Bit ? GuestMode::Long : GuestMode::PAE, codes[is64Bit]);
    const unsigned gateBytes = is64Bit ? 16 : 8;
    for (const auto& [vector, kind] : {std::pair<unsigned, StepKind>{kPageFault, kFaultHandler},
                                       {kKernelVector, kKernelHandler},
                                       {kInterruptVector, kInterruptHandler}}) {
        // The gates are copies of that for DONE with only the low 16 bits of the address replaced,
        // so the handlers have to be in the same 64 KiB as DONE's.
        uint8_t* const gate = guest_.Memory() + IDT + vector * gateBytes;
        memcpy(gate, guest_.Memory() + IDT + DONE * gateBytes, gateBytes);
        guest_.At<uint16_t>(IDT + vector * gateBytes) = static_cast<uint16_t>(AddressOf(kind));
    }
    for (unsigned cpu = 0; cpu < numCPUs; cpu++) {
        const uint64_t task = kTasks + cpu * kTaskBytes;
        memcpy(guest_.Memory() + task, guest_.Memory() + TSS, kTaskBytes);
        // The stack pointer for entries from user mode. Processors can be interrupted at the same
        // time, so each has 0x200 bytes of its own.
        guest_.At<uint32_t>(task + 4) = INNER_STACK - cpu * 0x200;
    }
    PutTables();
    PutPools();
    // The model starts from the memory as it is now, so the tables and pools have to be in place.
    // The window is still absent, as in the guest.
    model_.emplace(std::span(guest_.Memory(), guest_.MemoryBytes()), spaces_,
                   Window{kWindow, kPoolBytes, kNothing, false});
}

void Program::PutTables() {
    constexpr uint64_t kOpen = kIsPresent | kIsWritable | kIsForUsers | kIsAccessed | kIsDirty;
    constexpr unsigned kPages = 512;
    // With 4 MiB for each entry of a directory, 0x600000 would share one with 0x400000. The second
    // area has to move to 0x800000 then.
    bool hasOldFormat = false;
    for (size_t i = 0; i < std::size(spaces_); i++) {
        // The levels from the highest on, the table of the first 2 MiB, and three for programs.
        const uint64_t base = kSpaceTables + i * kSpaceBytes;
        const uint64_t pointers = base + kPageSize;
        const uint64_t directory = pointers + kPageSize;
        const uint64_t table = directory + kPageSize;
        const bool isOld = !is64Bit_ && dice_.OneIn(2);
        hasOldFormat |= isOld;
        // CR3 points to the highest level that the format has: four levels start at `base`, PAE at
        // `pointers`, and the old format at `directory`. What is above that is written but not
        // used.
        spaces_[i] = {isOld ? 4u : 8u, is64Bit_ ? base : isOld ? directory : pointers, directory};
        guest_.At<uint64_t>(base) = pointers | kOpen;
        // With PAE, the bits for writing, users and dirty are reserved in this entry and would
        // make each access fault.
        guest_.At<uint64_t>(pointers) = directory | (is64Bit_ ? kOpen : kIsPresent);
        // In the old format these eight bytes are two entries, and the second becomes zero.
        guest_.At<uint64_t>(directory) = table | kOpen;
        for (uint64_t page = 0; page < kPages; page++) {
            const uint64_t address = page * kPageSize;
            const uint64_t entry = (address == kApicPage ? kApicAddress : address) | kOpen;
            // For entries of four bytes this takes the low half, which has the whole address, even
            // that of the APIC.
            memcpy(guest_.Memory() + table + page * spaces_[i].entryBytes, &entry,
                   spaces_[i].entryBytes);
        }
    }
    // The last two have their translations in the same places as the first, in one table or both.
    areas_ = {0x400000, hasOldFormat ? 0x800000u : 0x600000u, 0x1400000, 0x2400000};
}

void Program::PutPools() {
    for (const uint64_t pool : kPools) {
        // The crossing row of the last page ends in the page after the pool.
        for (uint64_t page = pool; page < pool + kPoolBytes; page += kPageSize) {
            for (const auto& [row, numSlots] :
                 {std::pair{kRow, kRowSlots}, {kCrossingRow, kCrossingRowSlots}}) {
                for (uint64_t slot = 0; slot < numSlots; slot++) {
                    const uint64_t offset = row + slot * kSlotBytes;
                    PutSlot(page + offset, AnyInstruction(offset));
                }
                guest_.At<uint8_t>(page + row + numSlots * kSlotBytes) = kReturn;
            }
        }
        // Tables may put any page after any other, so each one needs the end of a crossing row at
        // its start. The first has no page before it that would have left one there, so it gets
        // the second page's.
        memcpy(guest_.Memory() + pool, guest_.Memory() + pool + kPageSize, kRow);
    }
}

// A slot's eight bytes.
uint64_t Program::AnyInstruction(uint64_t offset) {
    constexpr uint64_t kNops = 0x9090909090909090;
    // The code's first byte is the lowest. padded(0x0389, 2) gives 89 03 and six NOPs. Bits of
    // `code` above `bytes` have to be zero.
    const auto padded = [](uint64_t code, unsigned bytes) { return code | kNops << 8 * bytes; };
    const bool isCrossing = offset >= kCrossingRow;
    const uint64_t slot = (offset - (isCrossing ? kCrossingRow : kRow)) / kSlotBytes;
    // The slot across the boundary always gets an immediate operand. Half of the others in its row
    // do, too, but only two in nine in the row in the middle.
    switch (offset == kCrossingSlot ? 0 : dice_.Below(isCrossing ? 14 : 9)) {
        case 1:
            return padded(0x0389, 2);  // MOV EAX, (RBX)
        case 2:
            return padded(0x0303, 2);  // ADD (RBX), EAX
        case 3:
            return padded(0x0301F0, 3);  // LOCK ADD EAX, (RBX)
        case 4:
            // JG skips the one byte of RET. RDX still has the function's address from the step's
            // code, so it starts again until ECX is used up.
            return 0xE2FFC3017F01E983;  // SUB 1, ECX; JG to JMP RDX; RET; JMP RDX
        case 5: {                       // SUB 1, ECX; JG to the row's start
            // Counted from the end of JG, five bytes into the slot. In slot 2 it's -(16 + 5) =
            // -21, or 0xEB.
            const auto distance = static_cast<uint8_t>(-(slot * kSlotBytes + 5));
            return padded(0x7F01E983 | uint64_t{distance} << 32, 5);
        }
        case 6:
        case 7: {  // JMP to a later slot, or to the other row, of this page or one beside it
            // A jump leads to a later slot, to the RET or to the crossing row, and from there only
            // to a RET at 0x1C. As written, the code can therefore go round only by counting ECX
            // down, and it comes to an end.
            const uint64_t target =
                isCrossing       ? kCrossingRow + kCrossingRowSlots * kSlotBytes - kPageSize
                : dice_.OneIn(3) ? kCrossingRow
                                 : kRow + (slot + 1 + dice_.Below(kRowSlots - slot)) * kSlotBytes;
            // Unsigned numbers wrap for the page before. From slot 0 to its crossing row this is
            // 0xFE4 - 0x800 - 5 - 0x1000, or 0xFFFFF7DF in 32 bits.
            const uint64_t distance = target - offset - 5 + (dice_.Below(3) - 1ul) * kPageSize;
            return padded(0xE9 | uint64_t{static_cast<uint32_t>(distance)} << 8, 5);
        }
        default:  // ADD or XOR immediate, EAX
            return padded(dice_.OneOf({0x05, 0x35}) | (dice_.Any() & UINT32_MAX) << 8, 5);
    }
}

// ---- The model's part --------------------------------------------------------------------------

uint64_t Program::CR4Of(const Processor& cpu) const {
    // PSE is always on, so that the old format has large pages, too.
    return kCR4PSE | kCR4OSFXSR | kCR4OSXMMEXCPT | (cpu.hasGlobal ? kCR4PGE : 0) |
           (spaces_[cpu.space].entryBytes != 4 ? kCR4PAE : 0);
}

// The counterpart of Fulfil, which does the same to the real guest. The two have to agree on what
// `value` and `result` mean for each wish. Taking the log changes nothing that a guest can see.
void Program::Serve(Processor& cpu, const Step& step) {
    switch (step.address) {
        case kMoveWindow:
            model_->window.from = step.value;
            model_->window.isReadOnly = step.result != 0;
            break;
        case kTakeLog:
            break;
        case kSetBreakpoint:
            cpu.breakpoint = step.value;
            break;
        case kWatch:
            cpu.watched = step.value;
            cpu.watchesReads = step.result != 0;
            break;
        default:
            model_->Put(step.address, step.value, kSlotBytes);
    }
}

// Has to do to the model just what the code in kStepCodes does to the guest, with RAX as the trace
// that most errors would leave.
void Program::Take(Processor& cpu, StepKind kind, const Step& step) {
    const auto value = static_cast<uint32_t>(step.value);
    switch (kind) {
        case kRead:
            cpu.rax = static_cast<uint32_t>(cpu.rax + model_->Load(cpu, step.address, 4));
            break;
        case kReadLong: {
            const uint64_t read = model_->Load(cpu, step.address, 8);
            // The low half is added and the high half then XORed. Both are operations on EAX,
            // which clear the upper half of RAX.
            cpu.rax = static_cast<uint32_t>(cpu.rax + read) ^ read >> 32;
            break;
        }
        case kWriteByte:
            model_->Store(cpu, step.address, value, 1);
            break;
        case kWrite:
            model_->Store(cpu, step.address, value, 4);
            break;
        case kWriteLong:
            model_->Store(cpu, step.address, step.value, 8);
            break;
        // Only one processor has its turn at a time, so the lock makes no difference to the
        // result.
        case kAdd:
        case kLockedAdd:
            model_->AddTo(cpu, step.address, value);
            break;
        case kCall:
            model_->Call(cpu, step.address, step.value, static_cast<uint32_t>(step.result));
            break;
        case kInvalidate:
            Machine::DropPage(cpu, step.address);
            break;
        case kSetCR0:
            cpu.protectsPages = (step.address & kCR0WP) != 0;
            break;
        case kSetCR3:
            cpu.space = step.address == spaces_[1].cr3;
            // Global translations outlive a load of CR3, and the model has to keep them.
            Machine::DropLocal(cpu);
            break;
        case kSetCR4:
            cpu.hasGlobal = (step.address & kCR4PGE) != 0;
            // The steps for CR4 always switch PGE, which drops global translations as well.
            cpu.cached.clear();
            break;
        case kSetEFER:
            cpu.hasNoExecute = (step.address & kEFERNXE) != 0;
            break;
        case kSetTables:
            cpu.space = step.address == spaces_[1].cr3;
            // The code turns paging off on the way, and nothing that is cached survives that.
            cpu.cached.clear();
            break;
        case kGoToUser:
        case kGoToKernel:
            cpu.isUser = kind == kGoToUser;
            break;
        case kAskHost:
            Serve(cpu, step);
            break;
        default:
            break;
    }
    // However often the step's own instruction touched what is watched, the debugger is told once.
    cpu.hits += std::exchange(cpu.isWatchHit, false);
}

// False for a step that the model can't take. Most of those that fault are left out, too.
bool Program::Add(StepKind kind, uint64_t address, uint64_t value, uint64_t count) {
    Processor& cpu = cpus_[current_];
    Step step = {static_cast<uint32_t>(AddressOf(kind)), current_, address, value, count};
    // Each attempt starts from the same state. When a translation is out of date, a step that
    // drops it is added first and this one is tried again, perhaps several times.
    for (;;) {
        model_->BeginStep();
        cpu.hits = 0;
        cpu.isWatchHit = false;
        const Processor before = cpu;
        // Undoes memory and processor alike, so a step that is left out has no trace in later
        // ones.
        const auto takeBack = [&] {
            model_->TakeBack();
            cpu = before;
        };
        uint64_t outOfDate;
        try {
            Take(cpu, kind, step);
            break;
        } catch (const PageFault& fault) {
            // One fault in eight is kept. What the step did before it stays done, and RAX changes
            // as in the fault handler, which adds the error code and CR2 and goes on at 5.
            if (dice_.OneIn(8)) {
                cpu.rax += fault.error + fault.address;
                cpu.rax = is64Bit_ ? cpu.rax : static_cast<uint32_t>(cpu.rax);
                break;
            }
            takeBack();
            return false;
        } catch (const OutOfDate& found) {
            takeBack();
            outOfDate = found.linear;
        } catch (const Unknown&) {
            takeBack();
            return false;
        }
        // This may have taken the processor from user to kernel mode, and the step is then tried
        // with the kernel's rights.
        AddDrop(outOfDate);
    }
    // Steps that AddDrop added are already in the lists, and so come before this one. The three
    // lists have the same indices.
    program_.push_back(step);
    step.result = cpu.rax;
    steps_.push_back(step);
    expectedHits_.push_back(cpu.hits);
    return true;
}

// ---- Random steps ------------------------------------------------------------------------------

uint64_t Program::AnyPage() {
    // A linear address: page 3 of the first area is 0x400000 + 0x100000 + 0x3000 = 0x503000.
    return areas_[dice_.Below(areas_.size())] + kPools[0] + dice_.Below(kPoolPages) * kPageSize;
}

uint64_t Program::AnySlot() {
    // In the crossing row only the four slots that begin on the page itself, the last being
    // kCrossingSlot.
    return dice_.OneIn(3) ? kCrossingRow + kSlotBytes * dice_.Below(4)
                          : kRow + kSlotBytes * dice_.Below(kRowSlots);
}

// Often an instruction's operand.
uint64_t Program::AnyData() { return dice_.OneIn(2) ? AnySlot() + 1 : 0x100 + dice_.Below(0x100); }

void Program::AddDrop(uint64_t linear) {
    const Processor& cpu = cpus_[current_];
    // What follows is allowed in kernel mode only.
    if (cpu.isUser) {
        Add(kGoToKernel);
    }
    switch (dice_.Below(8)) {
        case 0:
            Add(kSetCR4, CR4Of(cpu) ^ kCR4PGE);
            break;
        case 1:
        case 2:  // not enough for a global page
            // If the page is global, Add finds it out of date once more and comes back here for
            // another try.
            Add(kSetCR3, spaces_[cpu.space].cr3);
            break;
        default:
            // Only the offset is changed, as INVLPG takes any address in the page.
            Add(kInvalidate, linear ^ dice_.Below(kPageSize));
    }
}

void Program::AddChangeOfTables() {
    // Mostly the processor's own space, but in one of eight cases the other, whose changes show
    // after a later switch.
    const Space& space = spaces_[dice_.OneIn(4) ? dice_.Below(2) : cpus_[current_].space];
    const uint64_t firstTable = space.directory + 2 * kPageSize;
    const uint64_t table = firstTable + dice_.Below(3) * kPageSize;
    const bool isOld = space.entryBytes == 4;
    uint64_t entry = (dice_.OneIn(12) ? 0 : kIsPresent) | (dice_.OneIn(5) ? 0 : kIsWritable) |
                     (dice_.OneIn(5) ? 0 : kIsForUsers) | (dice_.OneIn(2) ? kIsAccessed : 0) |
                     (dice_.OneIn(2) ? kIsDirty : 0) | (dice_.OneIn(3) ? kIsGlobal : 0) |
                     (!isOld && dice_.OneIn(12) ? kIsData : 0);
    // An area's pages begin 1 MiB after its start, so their entries begin at index 256 in both
    // formats.
    uint64_t place = table + (kPools[0] / kPageSize + dice_.Below(kPoolPages)) * space.entryBytes;
    if (dice_.OneIn(4)) {
        // Several entries of the directory may come to name the same table, and one page then has
        // several linear addresses.
        place = space.directory +
                areas_[dice_.Below(areas_.size())] / space.LargeBytes() * space.entryBytes;
        // A large page at 0 has the first pool at the area's pages, one at 2 MiB the second. In
        // the old format the next large page would be at 4 MiB, where there is no pool.
        entry |= !dice_.OneIn(3)            ? table
                 : !isOld && dice_.OneIn(2) ? kIsLarge | space.LargeBytes()
                                            : kIsLarge;
    } else {
        entry |= (dice_.OneIn(10) ? kDevice : dice_.OneOf({kPools[0], kPools[1], kWindow})) +
                 dice_.Below(kPoolPages) * kPageSize;
    }
    // The tables are mapped to themselves and open to users, so this works in either mode. The
    // size is that of one entry, to leave its neighbour alone.
    Add(isOld ? kWrite : kWriteLong, place, entry);
}

void Program::AddCalls() {
    const uint64_t function = AnyPage() + AnySlot();
    const uint64_t data = AnyPage() + AnyData();
    if (dice_.OneIn(8)) {
        // Zero takes the breakpoint away. Otherwise it's at the function's first instruction or
        // one of the next two slots.
        Add(kAskHost, kSetBreakpoint, dice_.OneIn(3) ? 0 : function + dice_.Below(3) * kSlotBytes);
    }
    if (dice_.OneIn(8)) {  // aligned, and so on one page
        Add(kAskHost, kWatch, dice_.OneIn(3) ? 0 : data & ~uint64_t{3}, dice_.Below(2));
    }
    // Goes to ECX, which the loops in the code count down.
    const unsigned rounds = dice_.OneIn(3) ? 1 + dice_.Below(30) : 1;
    for (unsigned calls = dice_.OneIn(4) ? 20 : 1; calls > 0; calls--) {
        // When the model can't take one call, the rest of the series is dropped.
        if (!Add(kCall, function, data, rounds)) {
            break;
        }
    }
}

void Program::AddWish() {
    if (dice_.OneIn(2)) {
        const uint64_t offset = AnySlot();
        // The host writes to the physical address, past the guest's tables and whatever it has
        // cached of the code.
        Add(kAskHost,
            dice_.OneOf({kPools[0], kPools[1]}) + dice_.Below(kPoolPages) * kPageSize + offset,
            AnyInstruction(offset));
    } else if (dice_.OneIn(2)) {
        Add(kAskHost, kTakeLog);
    } else {
        Add(kAskHost, kMoveWindow, dice_.OneOf({kPools[0], kPools[1], kNothing}), dice_.Below(2));
    }
}

void Program::AddSystemStep() {
    const Processor& cpu = cpus_[current_];
    // All the other steps here need the kernel's rights, so a user can only go back.
    if (cpu.isUser) {
        Add(kGoToKernel);
        return;
    }
    switch (dice_.Below(8)) {
        case 0:
            Add(kSetCR4, CR4Of(cpu) ^ kCR4PGE);
            break;
        case 1:
            // Switches WP and keeps paging and protection on.
            Add(kSetCR0,
                kCR0PE | kCR0MP | kCR0ET | kCR0NE | kCR0PG | (cpu.protectsPages ? 0 : kCR0WP));
            break;
        case 2:
            Add(kSetEFER, kEFERSCE | (is64Bit_ ? kEFERLME | kEFERLMA : 0) |
                              (cpu.hasNoExecute ? 0 : kEFERNXE));
            break;
        case 3:
        case 4: {
            Processor next = cpu;
            // A copy, so that CR4Of gives the PAE bit for the space to come while the processor's
            // PGE stays. For a mere load of CR3 the value has no effect.
            next.space = dice_.Below(2);
            const bool isSameFormat =
                spaces_[next.space].entryBytes == spaces_[cpu.space].entryBytes;
            Add(isSameFormat ? kSetCR3 : kSetTables, spaces_[next.space].cr3, CR4Of(next));
            break;
        }
        default:
            Add(kGoToUser);
    }
}

void Program::AddAny() {
    // Out of a hundred, 15 change tables, 40 call code, 10 write code, 20 access data, 3 ask the
    // host and 12 are system steps.
    const unsigned dice = dice_.Below(100);
    if (dice < 15) {
        AddChangeOfTables();
    } else if (dice < 55) {
        AddCalls();
    } else if (dice < 65) {
        const uint64_t offset = AnySlot();
        // A third of the new code for the first pool is written where memory is mapped to itself,
        // and is then run through another linear address.
        const uint64_t page =
            dice_.OneIn(3) ? kPools[0] + dice_.Below(kPoolPages) * kPageSize : AnyPage();
        Add(kWriteLong, page + offset, AnyInstruction(offset));
    } else if (dice < 85) {
        Add(dice_.OneOf({kRead, kReadLong, kWriteByte, kWrite, kAdd, kLockedAdd}),
            AnyPage() + AnyData(), dice_.Any());
    } else if (dice < 88) {
        AddWish();
    } else {
        AddSystemStep();
    }
}

void Program::Write(size_t numSteps) {
    // Add may refuse a step or put others before it, so the steps are counted rather than the
    // attempts.
    while (steps_.size() < numSteps) {
        if (dice_.OneIn(10)) {
            current_ = dice_.Below(cpus_.size());
        }
        AddAny();
    }
    // Leaves current_ past the last processor, so nothing can be added after this.
    for (current_ = 0; current_ < cpus_.size(); current_++) {
        Add(kEnd);
    }
    model_->BeginStep();
}

// ---- The guest and its host --------------------------------------------------------------------

std::string Program::Tell(size_t last) const {
    constexpr size_t kTold = 30;
    std::string text;
    // Up to 30 steps before the last one, or all there are when there are fewer.
    for (size_t i = last - std::min(last, kTold); i <= last; i++) {
        const Step& step = program_[i];
        char line[200];
        snprintf(
            line, sizeof line, "%zu: cpu %u %s %lx %lx %lx -> %lx, %u hits\n", i, step.cpu,
            kStepCodes[(step.code - AddressOf(kRead)) / (AddressOf(kReadLong) - AddressOf(kRead))]
                .name,
            step.address, step.value, step.result, steps_[i].result, expectedHits_[i]);
        text += line;
    }
    return text;
}

void Program::TakeLog() {
    const std::lock_guard guard(logLock_);
    std::array<uint64_t, std::tuple_size_v<decltype(log_)>> bitmap;
    kvm_dirty_log log = {};
    log.dirty_bitmap = bitmap.data();
    guest_.Set(KVM_GET_DIRTY_LOG, log, kVMMonMachineUnit);
    // A log that is taken starts again empty, so log_ collects the bits of all of them.
    std::ranges::transform(log_, bitmap, log_.begin(), std::bit_or());
}

void Program::Fulfil(int vcpu, const Step& step) {
    constexpr uint64_t kEnableCode = 1 << 0;
    constexpr uint64_t kEnableData = 1 << 2;
    constexpr uint64_t kDataFields = 0xF00000;
    constexpr uint64_t kWrites = 0xD00000;  // four bytes
    kvm_guest_debug& debugging = debugging_[static_cast<size_t>(vcpu)];
    auto& dr7 = debugging.arch.debugreg[7];
    switch (step.address) {
        case kMoveWindow:
            // A slot of no size removes the old one. Its host memory can't be changed in place.
            // Other processors are waiting for their turn meanwhile and don't miss the window.
            guest_.Unit(kVMMonMachineUnit)
                .Request(KVM_SET_USER_MEMORY_REGION,
                         std::array{kvm_userspace_memory_region{.slot = 1}}.data());
            if (step.value != kNothing) {
                guest_.AddSlot(1, kWindow, step.value, kPoolBytes,
                               step.result != 0 ? KVM_MEM_READONLY : 0);
            }
            break;
        case kTakeLog:
            TakeLog();
            break;
        case kSetBreakpoint:
            debugging.arch.debugreg[0] = step.value;
            dr7 = (dr7 & ~kEnableCode) | (step.value != 0 ? kEnableCode : 0);
            break;
        case kWatch:
            debugging.arch.debugreg[1] = step.value;
            // The fields for the second register are cleared first, or a change from reads and
            // writes to writes alone would leave the old bits.
            dr7 &= ~(kEnableData | kDataFields);
            dr7 |= step.value == 0    ? 0
                   : step.result != 0 ? kEnableData | kDataFields
                                      : kEnableData | kWrites;
            break;
        default:
            PutSlot(step.address, step.value);
    }
    if (step.address == kSetBreakpoint || step.address == kWatch) {
        // debugging_ keeps both registers, so setting one leaves the other as it was.
        debugging.control = KVM_GUESTDBG_ENABLE | KVM_GUESTDBG_USE_HW_BP;
        guest_.Set(KVM_SET_GUEST_DEBUG, debugging, vcpu);
    }
}

// False at the end.
bool Program::TakeExit(int vcpu) {
    constexpr uint64_t kCodeFound = 1 << 0;
    constexpr uint64_t kDataFound = 1 << 1;
    kvm_run& run = guest_.RunRecord(vcpu);
    if (run.exit_reason == KVM_EXIT_MMIO) {
        // Writes to the device have no effect. Reads get bytes that depend on the address alone.
        for (unsigned i = 0; run.mmio.is_write == 0 && i < run.mmio.len; i++) {
            run.mmio.data[i] = DeviceByte(run.mmio.phys_addr + i);
        }
        return true;
    }
    if (run.exit_reason == KVM_EXIT_IO && run.io.port == kHostPort) {
        Fulfil(vcpu, program_[StepOf(vcpu)]);
        return true;
    }
    if (run.exit_reason == KVM_EXIT_DEBUG) {
        const uint64_t found = run.debug.arch.dr6;
        kvm_guest_debug debugging = debugging_[static_cast<size_t>(vcpu)];
        // One exit can report both, the breakpoint and the data, and then counts twice.
        hits_[StepOf(vcpu)] += ((found & kCodeFound) != 0) + ((found & kDataFound) != 0);
        if ((found & kCodeFound) != 0) {  // one step without it
            // The breakpoint is reported before its instruction and would be again on return. This
            // copy turns it off for one instruction, without interrupts in between. The exit after
            // that finds no breakpoint and sets debugging_ as it was.
            debugging.control |= KVM_GUESTDBG_SINGLESTEP | KVM_GUESTDBG_BLOCKIRQ;
            debugging.arch.debugreg[7] &= ~kCodeFound;
        }
        guest_.Set(KVM_SET_GUEST_DEBUG, debugging, vcpu);
        return true;
    }
    // The one other exit that is expected is the end of the program, by kEnd.
    if (!guest_.IsInHandler(vcpu) || guest_.GetEnding(vcpu).vector != DONE) {
        ADD_FAILURE() << "exit " << run.exit_reason << " at " << std::hex
                      << guest_.Registers(vcpu).rip << "\n"
                      << Tell(StepOf(vcpu));
        failed_ = true;
    }
    guest_.Finish(vcpu);
    return false;
}

void Program::RunProcessor(int vcpu) {
    // A processor that waits for its turn never exits by itself. After a failure elsewhere it
    // takes a kick from Disturb to get back here and see failed_.
    while (!failed_ && (!guest_.Run(vcpu) || TakeExit(vcpu))) {
    }
}

void Program::StartProcessor(int vcpu) {
    guest_.Start(false, vcpu);
    kvm_sregs sregs = guest_.SystemRegisters(vcpu);
    sregs.cr3 = spaces_[0].cr3;
    // That of a processor in its first state, which is what the model starts with.
    sregs.cr4 = CR4Of({});
    sregs.tr.base = kTasks + static_cast<unsigned>(vcpu) * kTaskBytes;
    // Segments for users serve the kernel as well, while the kernel's would be cleared on the way
    // to user mode.
    sregs.ds = sregs.es = BareMachine_DataSegment(USER_DATA);
    guest_.Set(KVM_SET_SREGS, sregs, vcpu);
    kvm_regs regs = guest_.Registers(vcpu);
    // These are the registers that the code from AssembleSteps relies on.
    regs.rdi = static_cast<uint64_t>(vcpu);
    regs.rsi = kSteps;
    regs.rbp = regs.rsp;
    regs.rflags |= kIF;
    guest_.Set(KVM_SET_REGS, regs, vcpu);
    auto apic = guest_.Get<kvm_lapic_state>(KVM_GET_LAPIC, vcpu);
    apic.regs[0xF1] |= 1;  // on
    guest_.Set(KVM_SET_LAPIC, apic, vcpu);
}

// Interrupts, kicks, logs that are taken and slots that come and go, at any time.
void Program::Disturb(std::stop_token stop) {
    constexpr uint64_t kOtherSlot = 0x800000;
    randomCode::Dice dice(program_.size());
    while (!stop.stop_requested()) {
        std::this_thread::sleep_for(std::chrono::microseconds(dice.Below(100)));
        const unsigned vcpu = dice.Below(cpus_.size());
        const unsigned choice = dice.Below(8);
        // After a failure there are only kicks, until all processors have noticed.
        if (choice == 0 || failed_) {
            guest_.Engine().Kick(static_cast<int>(vcpu));
        } else if (choice == 1) {
            TakeLog();
        } else if (choice == 2) {
            // Programs never use this address, so the change of slots must not show in any result.
            guest_.AddSlot(2, kOtherSlot, 0, kPageSize, 0);
            guest_.AddSlot(2, kOtherSlot, 0, 0, 0);
        } else {
            kvm_msi message = {};
            // The processor's number is the destination, from bit 12 of the address on.
            message.address_lo = static_cast<uint32_t>(kApicAddress) | vcpu << 12;
            message.data = kInterruptVector;
            guest_.Unit(kVMMonMachineUnit).Request(KVM_SIGNAL_MSI, &message);
        }
    }
}

void Program::Run() {
    memcpy(guest_.Memory() + kSteps, program_.data(), program_.size() * sizeof(Step));
    guest_.At<uint64_t>(kTurn) = kSteps;
    // Before the threads start, as they count in it without a lock.
    hits_.resize(program_.size());
    {
        // Declared before `threads`, and so destroyed after them: the processors are joined first,
        // and kicks go on until the last has ended.
        const std::jthread disturber([this](std::stop_token stop) { Disturb(stop); });
        std::vector<std::jthread> threads;
        for (int vcpu = 0; vcpu < std::ssize(cpus_); vcpu++) {
            StartProcessor(vcpu);
        }
        for (int vcpu = 0; vcpu < std::ssize(cpus_); vcpu++) {
            threads.emplace_back([this, vcpu] { RunProcessor(vcpu); });
        }
    }
    TakeLog();
    // The last steps, one for each processor, are kEnd, which stores no result.
    for (size_t i = 0; i < steps_.size() - cpus_.size(); i++) {
        const uint64_t result = guest_.At<Step>(kSteps + i * sizeof(Step)).result;
        ASSERT_TRUE(result == steps_[i].result && hits_[i] == expectedHits_[i])
            << std::hex << result << ", " << hits_[i] << " hits\n"
            << Tell(i);
    }
    // The tables are compared with their accessed and dirty bits. The pools have one page more,
    // for the end of the last crossing row.
    for (const auto& [from, bytes] : {std::pair{kSpaceTables, 2 * kSpaceBytes},
                                      {kPools[0], kPoolBytes + kPageSize},
                                      {kPools[1], kPoolBytes + kPageSize}}) {
        for (uint64_t at = from; at < from + bytes; at++) {
            ASSERT_EQ(guest_.Memory()[at], model_->Memory()[at]) << std::hex << at;
        }
    }
    // Only a missing page is an error; the log may have more than the model wrote. Page 259 is bit
    // 3 of word 4.
    for (const uint64_t page : model_->WrittenPages()) {
        EXPECT_NE(log_[page / 64] >> page % 64 & 1, 0u) << "page " << page << " isn't in the log";
    }
}

// QEV_PAGING_PROGRAMS asks for a longer search.
TEST(Paging, FollowsTheModel) {
    constexpr size_t kProgramSteps = 3000;
    constexpr unsigned kProcessors[] = {1, 1, 2, 4};
    const char* const wanted = getenv("QEV_PAGING_PROGRAMS");
    const unsigned numPrograms = wanted != nullptr ? static_cast<unsigned>(atoi(wanted)) : 16;
    for (unsigned seed = 0; seed < numPrograms && !HasFailure(); seed++) {
        SCOPED_TRACE(seed);
        // Odd seeds are 64-bit. Eight seeds in a row have each entry of kProcessors in both modes,
        // so the usual 16 go round twice.
        Program program(seed, seed % 2 != 0, kProcessors[seed / 2 % std::size(kProcessors)]);
        program.Write(kProgramSteps);
        program.Run();
    }
}

}  // namespace
