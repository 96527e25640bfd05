/*
 * Assembles short sources and runs them on a bare machine, turning what happens into text. Prepare
 * stores the mode and writes descriptors, page tables and code to guest memory; Start then gives a
 * virtual CPU the registers that fit them, and Tell runs it from exit to exit. Every vector leads
 * to a tiny handler that writes to HANDLER_PORT, so faults and the deliberate end both arrive as
 * port exits, and the instruction pointer tells which vector it was. Prepare has to come first,
 * because the stored mode also decides how the pushed frame is read.
 */
#include "vmmon/testing/smallGuest.h"

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <fstream>
#include <regex>
#include <thread>
#include <utility>

#include "lib/misc/testing/testDirectory.h"
#include "lib/string/str.h"

using namespace smallGuest;
using namespace soft;

namespace {

constexpr unsigned kVectors = 256;
constexpr unsigned kHandlerBytes = 4;
constexpr uint16_t kGDTLimit = SPARE + 4 * 8 - 1;
constexpr uint32_t kTSSLimit = 0x67 + 0x20;  // with a bitmap that allows the first 240 ports
constexpr uint64_t kOpenPage = 7;            // present, writable, for users

uint64_t SegmentDescriptor(uint16_t selector, uint16_t rights) {
    // The segment has base 0 and limit 0xFFFFF, which covers 4 GiB in units of pages. Its
    // privilege level comes from the selector's low two bits: 3 for USER_DATA (0x2B), 0 for DATA32
    // (0x18).
    return 0x000F00000000FFFF | uint64_t{rights | kGranular | (selector & 3u) << kDPLShift} << 40;
}

bool PushesError(unsigned vector) {
    return vector == kDoubleFault || (vector >= kInvalidTSS && vector <= kPageFault);
}

}  // namespace

// Each source has a section of its own, and all of them the same address. In the file, each is
// preceded by its length.
std::vector<std::string> SmallGuest_Assemble(std::span<const std::string> sources) {
    const TestDirectory directory;
    std::ofstream text(directory.Path("a.s"));
    std::ofstream script(directory.Path("a.ld"));
#define SMALL_GUEST_SET(name, value) text << ".set " #name ", " #value "\n";
    SMALL_GUEST_SYMBOLS(SMALL_GUEST_SET)
    const std::regex marker("@");
    // The overlay begins four bytes below CODE, at 0x7FFC, so that the length lies there and the
    // code itself at 0x8000. Load addresses follow one another from 0, which packs the sections in
    // the binary.
    script << "SECTIONS { OVERLAY " << CODE - sizeof(uint32_t) << " : AT(0) {\n";
    for (size_t i = 0; i < sources.size(); i++) {
        // The length is the distance to label 999, less the four bytes of the length itself. In
        // the replacement, "$$" yields a single dollar sign.
        text << ".section .s" << i << ", \"ax\"\n.long 999f - . - 4\n"
             << std::regex_replace(sources[i], marker, "mov $$998f, %ebp; 998: ") << "\n999:\n";
        script << ".s" << i << " { *(.s" << i << ") }\n";
    }
    // Both files must be on disk before the tools read them: closing flushes this one, and
    // `std::endl` the script.
    text.close();
    script << "} /DISCARD/ : { *(*) } }" << std::endl;
    const std::string command =
        "cd '" + directory.Path("") +
        "' && as --64 a.s -o a.o && ld -T a.ld --oformat=binary a.o -o a.bin";
    VERIFY(system(command.c_str()) == 0);
    std::ifstream binary(directory.Path("a.bin"), std::ios::binary);
    std::vector<std::string> codes;
    // A length that can't be read in full ends the loop; the count is checked afterwards.
    for (uint32_t length; binary.read(reinterpret_cast<char*>(&length), sizeof length);) {
        binary.read(codes.emplace_back(length, '\0').data(), length);
    }
    VERIFY(codes.size() == sources.size());
    return codes;
}

std::string SmallGuest_Assemble(const std::string& source) {
    return SmallGuest_Assemble({&source, 1})[0];
}

SmallGuest::SmallGuest(BareEngine engine, int numVCPUs, Vendor vendor)
    : BareMachine(
          {.engine = engine, .memoryBytes = NO_MEMORY, .numVCPUs = numVCPUs, .vendor = vendor}) {}

SmallGuest::SmallGuest(SoftCompiling compiling, int numVCPUs)
    : BareMachine({.memoryBytes = NO_MEMORY, .numVCPUs = numVCPUs, .compiling = compiling}) {}

void SmallGuest::PutDescriptors() {
    const bool isLong = mode_ == GuestMode::Long;
    for (const auto& [selector, rights] :
         {std::pair<uint16_t, uint16_t>{CODE32, kCodeRights | kBig},
          {CODE64, kCodeRights | kLong},
          {DATA32, kDataRights | kBig},
          {USER_CODE32, kCodeRights | kBig},
          {USER_DATA, kDataRights | kBig},
          {USER_CODE64, kCodeRights | kLong}}) {
        // Without its low three bits, a selector is the entry's offset in the table: 0x2B becomes
        // 0x28.
        At<uint64_t>(GDT + (selector & ~7u)) = SegmentDescriptor(selector, rights);
    }
    // In long mode this descriptor takes 16 bytes. Its upper half, at 0x40, stays zero from
    // Prepare, which is why SPARE starts only at 0x48.
    At<uint64_t>(GDT + TASK) = kTSSLimit | TSS << 16 | uint64_t{kPresent | kBusyTSS32} << 40;
    At<uint32_t>(TSS + 4) = INNER_STACK;
    // In long mode the stack pointer for level 0 fills offsets 4 to 11, so this is its upper half
    // and must be zero. In the 32-bit format it is the stack's segment.
    At<uint32_t>(TSS + 8) = isLong ? 0 : DATA32;
    At<uint32_t>(TSS + 0x24) = OTHER_STACK;
    At<uint16_t>(TSS + 0x66) = 0x68;
    // The bitmap goes from 0x68 to the limit, 0x87. Its 30 zero bytes allow ports 0 to 0xEF, and
    // the two last bytes refuse 0xF0 to 0xFF.
    At<uint16_t>(TSS + kTSSLimit - 1) = UINT16_MAX;
    for (unsigned vector = 0; vector < kVectors; vector++) {
        const uint32_t handler = HANDLERS + vector * kHandlerBytes;
        Put(handler,
            std::string{'\xE6', static_cast<char>(HANDLER_PORT), '\xF4', '\xF4'});  // OUT; HLT
        // User code may raise only these two vectors with an INT instruction; for others, the
        // gate's level makes it a general protection fault.
        const unsigned level = vector == DONE || vector == kBreakpoint ? kUserLevel : 0;
        // The last handler is at 0x1BFC, so each address fits the gate's low 16 bits, and the
        // fields for the higher ones can stay zero.
        const uint64_t gate = handler | (isLong ? CODE64 : CODE32) << 16 |
                              uint64_t{kPresent | level << kDPLShift | kInterruptGate32} << 40;
        if (mode_ == GuestMode::Real) {
            // Real mode has its table at address 0: the low half of an entry is the offset, the
            // high half the segment, here 0.
            At<uint32_t>(vector * 4) = handler;
        } else {
            At<uint64_t>(IDT + vector * (isLong ? 16 : 8)) = gate;
        }
    }
}

void SmallGuest::PutPageTables() {
    constexpr unsigned kPages = 512;
    At<uint64_t>(PML4) = PDPT | kOpenPage;
    // With PAE, the writable and user bits are reserved at this level, and loading CR3 with them
    // set would fault.
    At<uint64_t>(PDPT) = DIRECTORY | (mode_ == GuestMode::PAE ? 1 : kOpenPage);
    At<uint64_t>(DIRECTORY) = TABLE | kOpenPage;
    for (unsigned page = 0; page < kPages; page++) {
        const uint64_t entry = page * kPageSize | kOpenPage;
        // Entries of the old format have four bytes. The 512 written here fill only half of such a
        // table, so that 2 MiB are mapped in this mode, too.
        if (mode_ == GuestMode::Paged) {
            At<uint32_t>(TABLE + 4 * page) = static_cast<uint32_t>(entry);
        } else {
            At<uint64_t>(TABLE + 8 * page) = entry;
        }
    }
}

void SmallGuest::Prepare(GuestMode mode, std::string_view code) {
    mode_ = mode;
    // This must precede the other steps, which rely on zeros in what they don't write. Code is put
    // last and has to end below PML4, thus within 32 KiB, or it would overwrite the page tables.
    memset(Memory(), 0, TABLE + kPageSize);
    PutDescriptors();
    PutPageTables();
    Put(CODE, code);
}

void SmallGuest::Start(bool asUser, int vcpu) {
    kvm_sregs sregs = SystemRegisters(vcpu);
    if (mode_ == GuestMode::Real) {
        // Real mode only needs a code segment at 0, which makes the instruction pointer equal to
        // the address.
        sregs.cs.base = sregs.cs.selector = 0;
    } else {
        const bool isLong = mode_ == GuestMode::Long;
        sregs.cs = isLong ? BareMachine_CodeSegment(asUser ? USER_CODE64 : CODE64, 64)
                          : BareMachine_CodeSegment(asUser ? USER_CODE32 : CODE32, 32);
        sregs.ss = sregs.ds = sregs.es = sregs.fs = sregs.gs =
            BareMachine_DataSegment(asUser ? USER_DATA : DATA32);
        // Intel's processors only take a busy one, and emulated ones of AMD only the other kind.
        const uint8_t tssType = HostVendor() == Vendor::Intel ? kBusyTSS32 : kTSS32;
        sregs.tr = {
            .base = TSS, .limit = kTSSLimit, .selector = TASK, .type = tssType, .present = 1};
        sregs.ldt = {.unusable = 1};
        sregs.gdt = {.base = GDT, .limit = kGDTLimit};
        sregs.idt = {.base = IDT, .limit = static_cast<uint16_t>(kVectors * (isLong ? 16 : 8) - 1)};
        sregs.cr0 = kCR0PE | kCR0MP | kCR0ET | kCR0NE | kCR0WP |
                    (mode_ == GuestMode::Protected ? 0 : kCR0PG);
        sregs.cr3 = isLong ? PML4 : mode_ == GuestMode::PAE ? PDPT : DIRECTORY;
        // The comparison relies on PAE and Long being the last modes of the enumeration.
        sregs.cr4 = kCR4PSE | kCR4OSFXSR | kCR4OSXMMEXCPT | (mode_ >= GuestMode::PAE ? kCR4PAE : 0);
        sregs.efer = kEFERSCE | kEFERNXE | (isLong ? kEFERLME | kEFERLMA : 0);
    }
    Set(KVM_SET_SREGS, sregs, vcpu);
    // Registers not named here become zero. Each virtual CPU has 0x100 bytes of stack: the second
    // one starts at 0x3F00.
    Set(KVM_SET_REGS,
        kvm_regs{.rsp = STACK - 0x100u * static_cast<unsigned>(vcpu),
                 .rip = CODE,
                 .rflags = kAlwaysSetFlag},
        vcpu);
    Set(KVM_SET_MP_STATE, kvm_mp_state{KVM_MP_STATE_RUNNABLE}, vcpu);
}

bool SmallGuest::IsInHandler(int vcpu) {
    const kvm_run& run = RunRecord(vcpu);
    return run.exit_reason == KVM_EXIT_IO && run.io.port == HANDLER_PORT;
}

SmallGuest::Ending SmallGuest::GetEnding(int vcpu) {
    const kvm_regs regs = Registers(vcpu);
    const unsigned bytes = mode_ == GuestMode::Real ? 2 : mode_ == GuestMode::Long ? 8 : 4;
    uint64_t top = regs.rsp;
    const auto pop = [&] {
        // The slot is narrower than `value` outside long mode, so the upper bytes have to be zero
        // beforehand. The remainder keeps the read within guest memory, whatever the stack pointer
        // is.
        uint64_t value = 0;
        memcpy(&value, Memory() + std::exchange(top, top + bytes) % (NO_MEMORY - sizeof value),
               bytes);
        return value;
    };
    // The division makes it irrelevant whether the instruction pointer is still at the OUT or
    // behind it: 0x1838 and 0x183A both give vector 14.
    Ending ending = {.vector = static_cast<unsigned>(regs.rip - HANDLERS) / kHandlerBytes};
    ending.hasError = mode_ != GuestMode::Real && PushesError(ending.vector);
    // The error code was pushed last, so it has to be popped before the return address.
    ending.error = ending.hasError ? pop() : 0;
    ending.rip = pop();
    // This skips the code segment.
    pop();
    ending.rflags = pop();
    ending.rsp = pop();
    return ending;
}

std::string SmallGuest::TellExit(int vcpu, char* nextLetter) {
    kvm_run& run = RunRecord(vcpu);
    const bool isPort = run.exit_reason == KVM_EXIT_IO;
    const bool reads = isPort ? run.io.direction == KVM_EXIT_IO_IN : run.mmio.is_write == 0;
    const std::span data = isPort ? std::span(PortData(vcpu), run.io.size * run.io.count)
                                  : std::span(run.mmio.data, run.mmio.len);
    // The answer is written to the exit's own buffer, from which the instruction takes it when the
    // processor runs on. The letters continue over exits: two reads of two bytes get "ab" and
    // "cd".
    if (reads) {
        std::ranges::generate(data, [&] { return (*nextLetter)++; });
    }
    return Str_AsprintfOrPanic(
               "%s %llx: ", isPort ? (reads ? "in" : "out") : (reads ? "read" : "write"),
               isPort ? run.io.port : run.mmio.phys_addr) +
           std::string(data.begin(), data.end()) + "\n";
}

std::string SmallGuest::TellEnding(int vcpu) {
    constexpr const char* kNames[] = {"DE", "DB", "NMI", "BP", "OF", "BR", "UD", "NM", "DF", "9",
                                      "TS", "NP", "SS",  "GP", "PF", "15", "MF", "AC", "MC", "XM"};
    const Ending ending = GetEnding(vcpu);
    const kvm_regs regs = Registers(vcpu);
    if (ending.vector == DONE) {
        return Str_AsprintfOrPanic("ax=%llx", regs.rax);
    }
    // The return address is compared with what "@" has put into EBP. A double fault is left out,
    // as the address saved for it is undefined.
    return (ending.vector < std::size(kNames) ? std::string("#") + kNames[ending.vector]
                                              : Str_AsprintfOrPanic("vector %x", ending.vector)) +
           (ending.hasError ? Str_AsprintfOrPanic("(%lx)", ending.error) : "") +
           (ending.vector == kPageFault
                ? Str_AsprintfOrPanic(" cr2=%llx", SystemRegisters(vcpu).cr2)
                : "") +
           (ending.rip != regs.rbp && ending.vector != kDoubleFault ? " elsewhere" : "");
}

std::string SmallGuest::Tell(int vcpu) {
    // Two processors that await each other are slow on a busy host.
    constexpr std::chrono::seconds kLimit{300};
    // This ends code that causes exits forever, which the time limit alone would let go on for
    // minutes.
    constexpr size_t kMaxLength = 1000;
    // On each return, the thread's destructor requests a stop and joins, so the wait ends at once
    // and a finished run doesn't last until the limit.
    const std::jthread watchdog([&](std::stop_token done) {
        std::mutex lock;
        std::unique_lock guard(lock);
        // What this returns doesn't tell a stop in its last moment from the end of the time.
        std::condition_variable_any().wait_for(guard, done, kLimit,
                                               [&] { return done.stop_requested(); });
        if (!done.stop_requested()) {
            Engine().Kick(vcpu);
        }
    });
    std::string told;
    char nextLetter = 'a';
    while (told.size() < kMaxLength && Run(vcpu)) {
        const uint32_t reason = RunRecord(vcpu).exit_reason;
        if (IsInHandler(vcpu)) {
            told += TellEnding(vcpu);
            Finish(vcpu);
            return told;
        }
        if (reason != KVM_EXIT_IO && reason != KVM_EXIT_MMIO) {
            return told +
                   (reason == KVM_EXIT_SHUTDOWN ? "shutdown" : "exit " + std::to_string(reason));
        }
        told += TellExit(vcpu, &nextLetter);
    }
    return told + "no end";
}

bool SmallGuest_HasBreakpoints(BareEngine engine) {
    SmallGuest guest(engine);
    guest.Prepare(GuestMode::Protected, SmallGuest_Assemble(".code32; nop; int $DONE"));
    guest.Start();
    kvm_guest_debug request = {};
    request.control = KVM_GUESTDBG_ENABLE | KVM_GUESTDBG_USE_HW_BP;
    request.arch.debugreg[0] = CODE;
    // This enables breakpoint 0 for execution, with the address from DR0. If it has no effect, the
    // code goes on to INT, and the first exit is the handler's port instead.
    request.arch.debugreg[7] = 0x402;
    guest.Set(KVM_SET_GUEST_DEBUG, request);
    return guest.Run() && guest.RunRecord().exit_reason == KVM_EXIT_DEBUG;
}
