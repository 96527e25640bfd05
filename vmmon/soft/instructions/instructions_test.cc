// Every unprivileged row with random prefixes, operands and state, against the host's own
// processor; and the lengths of all rows against objdump's.
#include "vmmon/soft/instructions/instructions.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <ucontext.h>

#include <algorithm>
#include <bit>
#include <csignal>
#include <cstdio>
#include <fstream>
#include <random>
#include <string>

#include "lib/misc/testing/testDirectory.h"
#include "vmmon/soft/model.h"
#include "vmmon/soft/rules.h"
#include "vmmon/testing/randomCode.h"
#include "vmmon/testing/smallGuest.h"

namespace {

using namespace soft;
using namespace randomCode;

Instruction DecodeAndCut(std::string* code, unsigned codeBytes) {
    Instruction in;
    Decode({reinterpret_cast<const uint8_t*>(code->data()), code->size()}, 0,
           {.codeBytes = static_cast<uint8_t>(codeBytes)}, &in);
    code->resize(in.end);
    return in;
}

// ---- Lengths -----------------------------------------------------------------------------------

TEST(Instructions, HaveTheLengthsThatObjdumpFinds) {
    constexpr size_t kSlotBytes = 32;
    constexpr int kRounds = 8;
    const TestDirectory directory;
    Dice dice;
    for (const auto& [codeBytes, machine] :
         {std::pair{2u, "i8086"}, {4u, "i386"}, {8u, "i386:x86-64"}}) {
        std::vector<std::string> codes;
        std::ofstream file(directory.Path("code"), std::ios::binary);
        for (const Row& row : AllRows()) {
            // To objdump, WAIT is a prefix.
            for (int i = 0;
                 i < kRounds && !Has(row, codeBytes == 8 ? kNot64 : kOnly64) && row.opcode != 0x9B;
                 i++) {
                std::string& code = codes.emplace_back(dice.Encode(row, codeBytes));
                DecodeAndCut(&code, codeBytes);
                file << code << std::string(kSlotBytes - code.size(), '\x90');
            }
        }
        file.close();
        const std::string command =
            std::string("objdump -D -b binary --insn-width=16 -m ") + machine + " '" +
            directory.Path("code") +
            "' | grep -P '^ *([0-9a-f]*[02468ace])?0:\\t' | grep -v '(bad)'";
        FILE* const output = popen(command.c_str(), "r");
        size_t compared = 0;
        for (char line[256], bytes[64]; fgets(line, sizeof line, output) != nullptr; compared++) {
            size_t address;
            ASSERT_EQ(sscanf(line, "%zx:\t%63[^\t]", &address, bytes), 2) << line;
            const std::string& code = codes.at(address / kSlotBytes);
            std::string found = bytes;
            EXPECT_EQ(found.erase(found.find_last_not_of(' ') + 2), Hex(code.data(), code.size()))
                << machine << line;
        }
        pclose(output);
        EXPECT_GT(compared, codes.size() * 9 / 10) << machine;
    }
}

// ---- Against the host --------------------------------------------------------------------------

// The same addresses on the host and in the guest: a page of code and two of data, amid nothing.
constexpr uint64_t kArena = 0x100000;
constexpr uint64_t kArenaBytes = 0x100000;
constexpr uint64_t kCodePage = kArena + 0x40000;
constexpr uint64_t kData = kCodePage + 2 * kPageSize;
constexpr size_t kDataBytes = 2 * kPageSize;
constexpr uint64_t kStart = kCodePage + 0x800;

struct State {
    uint64_t regs[kRegisters];
    uint64_t rip;
    uint64_t rflags;
    unsigned vector;  // with which the instruction has ended
    FXImage fx;
};

// One signal puts the host's processor into the state; the next one finds what has become of it.
namespace native {

constexpr int kSignals[] = {SIGUSR1, SIGTRAP, SIGSEGV, SIGBUS, SIGILL, SIGFPE};
constexpr int kOrder[kRegisters] = {REG_RAX, REG_RCX, REG_RDX, REG_RBX, REG_RSP, REG_RBP,
                                    REG_RSI, REG_RDI, REG_R8,  REG_R9,  REG_R10, REG_R11,
                                    REG_R12, REG_R13, REG_R14, REG_R15};
constexpr size_t kImageBytes = offsetof(FXImage, unused);  // the kernel has notes in the rest
State current;
State caller;

void Save(const mcontext_t& context, State* state) {
    for (size_t i = 0; i < kRegisters; i++) {
        state->regs[i] = static_cast<uint64_t>(context.gregs[kOrder[i]]);
    }
    state->rip = static_cast<uint64_t>(context.gregs[REG_RIP]);
    state->rflags = static_cast<uint64_t>(context.gregs[REG_EFL]);
    state->vector = static_cast<unsigned>(context.gregs[REG_TRAPNO]);
    memcpy(&state->fx, context.fpregs, kImageBytes);
}

void Load(const State& state, mcontext_t* context) {
    for (size_t i = 0; i < kRegisters; i++) {
        context->gregs[kOrder[i]] = static_cast<greg_t>(state.regs[i]);
    }
    context->gregs[REG_RIP] = static_cast<greg_t>(state.rip);
    context->gregs[REG_EFL] = static_cast<greg_t>(state.rflags);
    memcpy(context->fpregs, &state.fx, kImageBytes);
}

void Switch(int signal, siginfo_t*, void* data) {
    mcontext_t& context = static_cast<ucontext_t*>(data)->uc_mcontext;
    Save(context, signal == SIGUSR1 ? &caller : &current);
    Load(signal == SIGUSR1 ? current : caller, &context);
}

State Run(const State& before) {
    current = before;
    raise(SIGUSR1);
    return current;
}

}  // namespace native

class AgainstTheHost : public testing::Test {
  protected:
    void SetUp() override;
    void TearDown() override;

    uint64_t RandomInteger();
    uint64_t RandomPointer();
    uint64_t RandomWord();
    State RandomState(const Row& row);
    State RunGuest(const State& before);
    // False when the instruction can't be tried.
    bool Try(const Row& row);

    Dice dice_;
    SmallGuest guest_;
    kvm_sregs user_;
    bool mapped_ = false;
    std::vector<char> signalStack_ = std::vector<char>(1 << 18);
    struct sigaction oldActions_[std::size(native::kSignals)];
    stack_t oldStack_;
    std::vector<uint64_t> pool_;  // of what data is made of
    size_t completed_ = 0;
};

uint8_t* HostAt(uint64_t address) { return reinterpret_cast<uint8_t*>(address); }

void AgainstTheHost::SetUp() {
    if (HostVendor() == Vendor::Intel && getenv("QEV_INSTRUCTION_ROUNDS") == nullptr) {
        GTEST_SKIP() << "only AMD's choices for undefined results are known here; "
                        "QEV_INSTRUCTION_ROUNDS=100 tries anyway";
    }
    mapped_ = mmap(HostAt(kArena), kArenaBytes, PROT_NONE,
                   MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED_NOREPLACE, -1, 0) == HostAt(kArena);
    if (!mapped_ ||
        mprotect(HostAt(kCodePage), kPageSize, PROT_READ | PROT_WRITE | PROT_EXEC) != 0) {
        GTEST_SKIP() << "the host allows no code at a low address";
    }
    ASSERT_EQ(mprotect(HostAt(kData), kDataBytes, PROT_READ | PROT_WRITE), 0);
    const stack_t stack = {
        .ss_sp = signalStack_.data(), .ss_flags = 0, .ss_size = signalStack_.size()};
    ASSERT_EQ(sigaltstack(&stack, &oldStack_), 0);
    struct sigaction action = {};
    action.sa_sigaction = native::Switch;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (size_t i = 0; i < std::size(native::kSignals); i++) {
        sigaction(native::kSignals[i], &action, &oldActions_[i]);
    }

    guest_.Prepare(GuestMode::Long, "");
    constexpr uint64_t kUserPage = 4;
    for (uint64_t address = 0; address < kArena + kArenaBytes; address += kPageSize) {
        if (address != kCodePage && address - kData >= kDataBytes) {
            guest_.At<uint64_t>(smallGuest::TABLE + address / kPageSize * 8) &= ~kUserPage;
        }
    }
    guest_.Start(true);
    user_ = guest_.SystemRegisters();
    pool_.resize(4 * kDataBytes);
    std::ranges::generate(pool_, [&] { return RandomWord(); });
}

void AgainstTheHost::TearDown() {
    if (mapped_) {
        munmap(HostAt(kArena), kArenaBytes);
    }
    if (!IsSkipped()) {
        sigaltstack(&oldStack_, nullptr);
        for (size_t i = 0; i < std::size(native::kSignals); i++) {
            sigaction(native::kSignals[i], &oldActions_[i], nullptr);
        }
    }
}

uint64_t AgainstTheHost::RandomInteger() {
    const uint64_t edge =
        (uint64_t{1} << dice_.OneOf({0, 7, 8, 15, 16, 31, 32, 63})) - dice_.Below(2);
    return dice_.OneOf<uint64_t>(
        {dice_.Any(), dice_.Any() >> dice_.Below(64), edge, -edge, dice_.Below(70)});
}

// Often aligned, or near the end of a page.
uint64_t AgainstTheHost::RandomPointer() {
    return kData +
           dice_.OneOf<uint64_t>({dice_.Below(kDataBytes) & ~15u, dice_.Below(kDataBytes) & ~15u,
                                  dice_.Below(kDataBytes), kPageSize - dice_.Below(16),
                                  kDataBytes - dice_.Below(32)});
}

// An integer, a double or two floats.
uint64_t AgainstTheHost::RandomWord() {
    const auto number = [&] {
        using Limits = std::numeric_limits<float>;
        const double plain =
            static_cast<double>(static_cast<int64_t>(RandomInteger())) / (dice_.Below(8) + 1);
        return dice_.OneIn(4) ? dice_.OneOf<double>({-0.0, Limits::infinity(), Limits::quiet_NaN(),
                                                     Limits::max(), Limits::denorm_min()})
                              : plain;
    };
    const auto single = [&]() -> uint64_t {
        return std::bit_cast<uint32_t>(static_cast<float>(number()));
    };
    return dice_.OneOf(
        {RandomInteger(), std::bit_cast<uint64_t>(number()), single() << 32 | single()});
}

State AgainstTheHost::RandomState(const Row& row) {
    State state = {.rip = kStart,
                   .rflags = kAlwaysSetFlag | kIF | (dice_.Any() & (kArithmeticFlags | kDF))};
    state.rflags |= Has(row, kNear) ? kTF : 0;  // others run into an INT3
    for (uint64_t& reg : state.regs) {
        reg = dice_.OneIn(2) ? RandomPointer() : RandomInteger();
    }
    state.regs[RSP] = RandomPointer();
    if (IsString(row)) {
        state.regs[RSI] = RandomPointer();
        state.regs[RDI] = dice_.OneIn(2) ? RandomPointer() : state.regs[RSI] + dice_.Below(40) - 20;
        state.regs[RCX] = dice_.Below(dice_.OneIn(2) ? 4 : 600);
    }
    const uint64_t* words = &pool_[dice_.Below(pool_.size() / 2)];
    FXImage& fx = state.fx;
    fx.mxcsr =
        (kMXCSRInitial | (dice_.Any() & 0xE07F)) & ~(dice_.OneIn(4) ? dice_.Any() & 0xB80 : 0);
    // What is inexact behind an unmasked underflow is judged without its exponent's limit.
    fx.mxcsr |= (fx.mxcsr & 0x800) == 0 ? 0x20 : 0;
    fx.control =
        static_cast<uint16_t>(0x40 | dice_.OneOf({0, 0x200, 0x300}) | dice_.Below(4) << 10 |
                              (dice_.OneIn(4) ? dice_.Below(64) : 63));
    fx.status = static_cast<uint16_t>(dice_.Any() & (0x7F00 | (fx.control & 0x3F)));
    fx.tags = static_cast<uint8_t>(dice_.Any() | dice_.Any());
    for (FXImage::Float& value : fx.stack) {
        const long double number = std::bit_cast<double>(*words++);
        memcpy(&value, dice_.OneIn(8) ? static_cast<const void*>(words) : &number, 10);
    }
    memcpy(fx.xmm, words, sizeof fx.xmm);
    return state;
}

State AgainstTheHost::RunGuest(const State& before) {
    constexpr __u64 kvm_regs::*kOrder[] = {
        &kvm_regs::rax, &kvm_regs::rcx, &kvm_regs::rdx, &kvm_regs::rbx,
        &kvm_regs::rsp, &kvm_regs::rbp, &kvm_regs::rsi, &kvm_regs::rdi,
        &kvm_regs::r8,  &kvm_regs::r9,  &kvm_regs::r10, &kvm_regs::r11,
        &kvm_regs::r12, &kvm_regs::r13, &kvm_regs::r14, &kvm_regs::r15};
    kvm_regs regs = {.rip = before.rip, .rflags = before.rflags};
    for (size_t i = 0; i < kRegisters; i++) {
        regs.*kOrder[i] = before.regs[i];
    }
    kvm_xsave extended = {};
    memcpy(extended.region, &before.fx, sizeof before.fx);
    extended.region[sizeof before.fx / sizeof(uint32_t)] = kXSaveX87 | kXSaveSSE;
    guest_.Set(KVM_SET_SREGS, user_);
    guest_.Set(KVM_SET_REGS, regs);
    guest_.Set(KVM_SET_XSAVE, extended);
    EXPECT_TRUE(guest_.Run() && guest_.IsInHandler());

    const SmallGuest::Ending ending = guest_.GetEnding();
    State after = {.rip = ending.rip, .rflags = ending.rflags, .vector = ending.vector};
    regs = guest_.Registers();
    regs.rsp = ending.rsp;
    for (size_t i = 0; i < kRegisters; i++) {
        after.regs[i] = regs.*kOrder[i];
    }
    memcpy(&after.fx, guest_.Get<kvm_xsave>(KVM_GET_XSAVE).region, sizeof after.fx);
    return after;
}

uint32_t UndefinedFlags(const Row& row) {
    const bool isGroup3 = IsIn(row.opcode, {0xF6, 0xF7});
    if (isGroup3 && row.digit >= 6) {  // DIV, IDIV
        return kArithmeticFlags;
    }
    if ((isGroup3 && row.digit >= 4) || IsIn(row.opcode, {0x69, 0x6B, 0x0FAF})) {  // MUL, IMUL
        return kSF | kZF | kAF | kPF;
    }
    if (IsIn(row.opcode, {0x0FA3, 0x0FAB, 0x0FB3, 0x0FBB, 0x0FBA})) {  // BT and its like
        return kOF | kSF | kAF | kPF;
    }
    if (IsIn(row.opcode, {0xC0, 0xC1, 0x0FA4, 0x0FAC})) {  // the host runs these with CL
        return kOF | kAF;
    }
    return IsIn(row.opcode, {0x0FBC, 0x0FBD}) ? kArithmeticFlags & ~kZF : 0;
}

// Where an image that the instruction stores has the last x87 instruction's pointers, and the like,
// which each processor fills in its own way.
std::pair<size_t, size_t> VagueBytes(const Row& row, const Instruction& in) {
    if (row.opcode == 0x0FAE && row.digit == 0) {
        return {offsetof(FXImage, reserved), offsetof(FXImage, stack)};
    }
    const size_t field = std::min<size_t>(in.operandBytes, 4);
    return IsIn(row.opcode, {0xD9, 0xDD}) && row.digit == 6 && in.inMemory
               ? std::pair{3 * field, 7 * field}
               : std::pair<size_t, size_t>{};
}

// Where the host may end in another way than with this vector, and be right.
bool HostsMayDiffer(const Row& row, unsigned vector) {
    if ((row.opcode & 0xFFFF) == 0x0FF7) {  // masked stores may fault for bytes that they leave out
        return vector != kBreakpoint;
    }
    if (vector == kInvalidOpcode) {  // more x87 encodings
        return IsX87(row);
    }
    // More bits of MXCSR; and a call may try its stack before its target.
    return vector == kGeneralProtection &&
           (row.opcode == 0x0FAE || (row.opcode == 0xFF && row.digit == 2));
}

std::string Describe(const State& state, uint32_t undefinedFlags) {
    FXImage fx = state.fx;
    fx.reserved = fx.opcode = fx.instruction = fx.data = fx.mxcsrMask = 0;
    char text[80];
    snprintf(text, sizeof text, "vector %u at %lx, flags %lx\n", state.vector, state.rip,
             state.rflags & (kArithmeticFlags | kDF) & ~undefinedFlags);
    std::string all = text;
    for (size_t i = 0; i < kRegisters; i++) {
        snprintf(text, sizeof text, "r%zu %lx\n", i, state.regs[i]);
        all += text;
    }
    for (size_t offset = 0; offset < native::kImageBytes; offset += 16) {
        const auto* const words = reinterpret_cast<const uint64_t*>(&fx) + offset / 8;
        snprintf(text, sizeof text, "fx+%zu %016lx %016lx\n", offset, words[1], words[0]);
        all += text;
    }
    return all;
}

bool AgainstTheHost::Try(const Row& row) {
    std::string code = dice_.Encode(row, 8);
    const Instruction in = DecodeAndCut(&code, 8);
    State before = RandomState(row);
    // Most operands in memory are made to be where there is some.
    uint64_t operand = 0;
    if (in.inMemory) {
        const auto valueOf = [&](uint8_t offset) {
            return RegisterAt(offset) < kRegisters ? before.regs[RegisterAt(offset)] : 0;
        };
        const auto address = [&] {
            return Truncate(valueOf(in.rm) + (valueOf(in.index) << in.scale) +
                                static_cast<uint64_t>(in.displacement) +
                                (RegisterAt(in.rm) == kRIPRegister ? kStart : 0),
                            in.addressBytes);
        };
        if (RegisterAt(in.rm) < kRegisters && !dice_.OneIn(16)) {
            before.regs[RegisterAt(in.rm)] += RandomPointer() - address();
        }
        operand = address();
    }
    // Hosts mishandle signals with a stack pointer that isn't canonical.
    if (operand - kCodePage < kPageSize || !IsCanonical(before.regs[RSP])) {
        return false;
    }
    for (uint8_t* const memory : {guest_.Memory() + kCodePage, HostAt(kCodePage)}) {
        memset(memory, 0xCC, kPageSize);
        memcpy(memory + (kStart - kCodePage), code.data(), code.size());
    }
    memcpy(HostAt(kData), &pool_[dice_.Below(pool_.size() / 2)], kDataBytes);
    memcpy(guest_.Memory() + kData, HostAt(kData), kDataBytes);

    State ours = RunGuest(before);
    const bool leavesArena =
        ours.vector == kPageFault && guest_.SystemRegisters().cr2 - kArena >= kArenaBytes;
    if (leavesArena || !IsCanonical(ours.regs[RSP]) || HostsMayDiffer(row, ours.vector)) {
        return false;
    }
    State hosts = native::Run(before);
    const bool completes = ours.vector == kBreakpoint || ours.vector == kDebug;
    completed_ += completes;
    if (const auto [from, to] = VagueBytes(row, in); completes && from != to) {
        memcpy(HostAt(operand + from), guest_.Memory() + operand + from, to - from);
    }
    // What a faulting instruction has already stored, and the flags of a string, are left open.
    const uint32_t undefined = !completes && IsString(row) ? kArithmeticFlags : UndefinedFlags(row);
    const std::string name = Hex(code.data(), code.size());
    EXPECT_EQ(Describe(ours, undefined), Describe(hosts, undefined)) << name << "from\n"
                                                                     << Describe(before, 0);
    EXPECT_TRUE(!completes || memcmp(HostAt(kData), guest_.Memory() + kData, kDataBytes) == 0)
        << name << "changes memory in another way";
    return true;
}

TEST_F(AgainstTheHost, EveryUnprivilegedRowDoesTheSame) {
    const char* const wanted = getenv("QEV_INSTRUCTION_ROUNDS");  // for a longer search
    const int rounds = wanted != nullptr ? atoi(wanted) : 100;
    Rows rows;
    for (const auto add : {AddIntegerRows, AddBranchRows, AddStringRows, AddSSERows, AddX87Rows}) {
        add(rows);
    }
    int failedRows = 0;
    const uint32_t missing = MissingFeatures(ModelLeaves(HostVendor()));
    for (const Row& row : rows) {
        const bool isPort = IsIn(row.opcode & ~3u, {0x6C, 0xE4, 0xEC});
        if (Has(row, kNot64) || isPort || (row.feature & missing) != 0) {
            continue;
        }
        const testing::TestResult& result =
            *testing::UnitTest::GetInstance()->current_test_info()->result();
        const int failures = result.total_part_count();
        completed_ = 0;
        for (int round = 0, tries = 0;
             (round < rounds || completed_ == 0) && tries < 200 * rounds &&
             result.total_part_count() == failures;
             tries++) {
            round += Try(row);
        }
        EXPECT_NE(completed_, 0u) << std::hex << row.opcode << "/" << row.digit
                                  << " never completes";
        failedRows += result.total_part_count() != failures;
        ASSERT_LT(failedRows, 40);
    }
}

// Only many tries meet a tiny result that is exact, while the guest has unmasked underflows.
TEST_F(AgainstTheHost, SumsAndProductsDoTheSame) {
    Rows rows;
    AddSSERows(rows);
    for (const Row& row : rows) {
        for (int round = 0; IsIn(row.opcode & 0xFFFF, {0x0F58, 0x0F59}) && round < 1500; round++) {
            Try(row);
            ASSERT_FALSE(HasFailure()) << std::hex << row.opcode;
        }
    }
}

}  // namespace
