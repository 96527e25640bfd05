// Compiled code against the interpreter: random sequences of instructions from random states, some
// of which run to their end and some into faults, leave the same state in every bit.
#include "vmmon/soft/compiler/compiler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "vmmon/soft/memory.h"
#include "vmmon/soft/rules.h"
#include "vmmon/testing/randomCode.h"
#include "vmmon/testing/smallGuest.h"

namespace {

using namespace randomCode;
using namespace smallGuest;

constexpr uint64_t kData = 0x40000;  // with nothing else around
constexpr size_t kDataBytes = 2 * kPageSize;
constexpr uint64_t kMiddle = kData + kDataBytes / 2;
constexpr uint64_t kCounter = 0x60000;
constexpr int kInstructions = 10;

struct Setting {
    GuestMode mode;
    bool asUser;
    bool isCompatible = false;  // 32-bit code in long mode
};

class Sequences {
  public:
    Sequences(const Setting& setting, uint64_t seed) : setting_(setting), dice_(seed) {
        for (const auto add : {soft::AddIntegerRows, soft::AddBranchRows, soft::AddStringRows,
                               soft::AddSSERows, soft::AddX87Rows}) {
            add(rows_);
        }
        std::erase_if(rows_, [&](const soft::Row& row) {
            return Has(row, Is64Bit() ? soft::kNot64 : soft::kOnly64) ||
                   IsIn(row.opcode & ~3u, {0x6C, 0xE4, 0xEC});  // ports
        });
        StartAnew();
        kicker_ = std::jthread([this](std::stop_token stop) {
            while (!stop.stop_requested()) {
                std::this_thread::sleep_for(std::chrono::milliseconds(50));
                const std::lock_guard guard(lock_);
                compiled_->Engine().Kick(0);
                interpreted_->Engine().Kick(0);
            }
        });
    }

    // Returns what differs.
    std::string Try();

  private:
    void StartAnew() {
        const std::lock_guard guard(lock_);
        compiled_ = std::make_unique<SmallGuest>(SoftCompiling::Always);
        interpreted_ = std::make_unique<SmallGuest>(SoftCompiling::Off);
        compiled_->Prepare(setting_.mode, "");
        interpreted_->Prepare(setting_.mode, "");
    }
    // Without them, the processor may go on with the translations that it has, or not.
    bool HasItsTables() {
        constexpr size_t kPages = 512;
        const auto* const entries = &interpreted_->At<uint64_t>(TABLE);
        size_t page = 0;
        while (page < kPages && entries[page] / kPageSize == page) {
            page++;
        }
        return page == kPages || setting_.mode == GuestMode::Protected;
    }
    // A string instruction that overwrites itself may be interrupted after any step, and goes on as
    // what it has become.
    bool HasItsCode(const std::string& code, uint64_t rip) {
        return memcmp(interpreted_->Memory() + rip, code.data(), code.size()) == 0 &&
               memcmp(compiled_->Memory() + rip, code.data(), code.size()) == 0;
    }
    bool Is64Bit() const { return setting_.mode == GuestMode::Long && !setting_.isCompatible; }
    uint64_t RandomWord();
    std::string RandomCode();
    kvm_regs RandomRegisters();
    kvm_xsave RandomVectors();
    static std::vector<std::string> Describe(SmallGuest& guest);
    bool Run(SmallGuest* guest, const std::string& code, const kvm_regs& regs,
             const kvm_xsave& extended);

    const Setting setting_;
    Dice dice_;
    soft::Rows rows_;
    std::mutex lock_;  // guards the pointers against the kicker
    std::unique_ptr<SmallGuest> compiled_;
    std::unique_ptr<SmallGuest> interpreted_;
    std::jthread kicker_;
};

uint64_t Sequences::RandomWord() {
    const uint64_t edge =
        (uint64_t{1} << dice_.OneOf({0, 7, 8, 15, 16, 31, 32, 63})) - dice_.Below(2);
    const double number = static_cast<double>(static_cast<int64_t>(dice_.Any())) / 3;
    return dice_.OneOf<uint64_t>(
        {dice_.Any(), dice_.Any() >> dice_.Below(64), edge, -edge, dice_.Below(70),
         std::bit_cast<uint64_t>(number),
         uint64_t{std::bit_cast<uint32_t>(static_cast<float>(number))} << 32 | dice_.Below(9)});
}

// Exchanges that change nothing mostly bring the data's pages into the TLB first, so that compiled
// code doesn't have to call the interpreter for them. Half of the sequences run several times.
std::string Sequences::RandomCode() {
    std::string code;
    const auto add = [&](const char* bytes, uint64_t value) {
        const auto number = static_cast<uint32_t>(value);
        code.append(bytes).append(reinterpret_cast<const char*>(&number), sizeof number);
    };
    for (uint64_t page = kData; page < kData + kDataBytes && !dice_.OneIn(4); page += kPageSize) {
        for (int i = 0; i < 2; i++) {
            add(Is64Bit() ? "\x86\x04\x25" : "\x86\x05", page);  // XCHG [page], AL
        }
    }
    const size_t first = code.size();
    const unsigned length = 1 + dice_.Below(kInstructions);
    for (unsigned i = 0; i < length; i++) {
        if (dice_.OneIn(8)) {  // as functions begin and end
            constexpr uint8_t kPush = 0x50;
            constexpr uint8_t kPop = 0x58;
            const uint8_t opcode = dice_.OneIn(2) ? kPush : kPop;
            for (unsigned count = dice_.Below(10); count != 0; count--) {
                code.append(Is64Bit() && dice_.OneIn(2), '\x41');
                code += static_cast<char>(opcode + dice_.Below(8));
            }
        }
        const soft::Row& row = rows_[dice_.Below(rows_.size())];
        std::string next = dice_.Encode(row, Is64Bit() ? 8 : 4);
        soft::Instruction in;
        soft::Decode({reinterpret_cast<const uint8_t*>(next.data()), next.size()}, 0,
                     {.codeBytes = static_cast<uint8_t>(Is64Bit() ? 8 : 4)}, &in);
        next.resize(in.end);
        const bool jumpsFar = Has(row, soft::kNear) && static_cast<uint64_t>(in.immediate) > 40;
        if (jumpsFar && !dice_.OneIn(16)) {
            i--;
            continue;
        }
        code += next;
    }
    if (dice_.OneIn(2)) {
        add(Is64Bit() ? "\xFF\x0C\x25" : "\xFF\x0D", kCounter);         // DEC dword [kCounter]
        add("\x0F\x85", first - (code.size() + 2 + sizeof(uint32_t)));  // JNZ
    }
    return code;
}

// Half of the registers point to the middle of the data.
kvm_regs Sequences::RandomRegisters() {
    std::array<uint64_t, soft::kRegisters> values;
    std::ranges::generate(values, [&] {
        return dice_.OneIn(3) ? RandomWord()
                              : kMiddle - 256 + (dice_.Below(512) & ~dice_.OneOf({0u, 7u, 15u}));
    });
    if (!Is64Bit()) {
        for (size_t i = 0; i < values.size(); i++) {
            const uint64_t kept = setting_.isCompatible && dice_.OneIn(2) ? UINT64_MAX : UINT32_MAX;
            values[i] = i < soft::R8 ? values[i] & kept : 0;
        }
    }
    kvm_regs regs = {};
    memcpy(&regs, values.data(), sizeof values);
    regs.rsp = kMiddle + 8 * dice_.Below(32);
    regs.rcx = dice_.OneIn(2) ? dice_.Below(40) : regs.rcx;
    regs.rip = CODE + (dice_.OneIn(2) ? 0 : kPageSize - dice_.Below(80));
    regs.rflags = soft::kAlwaysSetFlag | (dice_.Any() & soft::kArithmeticFlags) |
                  (dice_.OneIn(8) ? soft::kDF : 0);
    return regs;
}

kvm_xsave Sequences::RandomVectors() {
    constexpr uint32_t kSomeMasks = 0x380;
    soft::FXImage fx = {.control = soft::kX87InitialControl};
    fx.mxcsr = soft::kMXCSRInitial | (dice_.OneIn(2) ? dice_.Any() & 0xE07F : 0);
    fx.mxcsr &= dice_.OneIn(8) ? ~kSomeMasks : ~0u;
    for (soft::FXImage::XMM& value : fx.xmm) {
        value = {RandomWord(), RandomWord()};
    }
    kvm_xsave record = {};
    memcpy(record.region, &fx, sizeof fx);
    record.region[sizeof fx / sizeof(uint32_t)] = soft::kXSaveX87 | soft::kXSaveSSE;
    return record;
}

// All registers, and what a handler has found on its stack, a line each.
std::vector<std::string> Sequences::Describe(SmallGuest& guest) {
    constexpr size_t kFrameBytes = 48;
    std::vector<std::string> lines;
    const auto addWords = [&](const char* name, const void* data, size_t bytes) {
        const auto* const words = static_cast<const uint64_t*>(data);
        for (size_t i = 0; i < bytes / sizeof(uint64_t); i++) {
            char text[64];
            snprintf(text, sizeof text, "%s+%zu %lx", name, i * sizeof(uint64_t), words[i]);
            lines.emplace_back(text);
        }
    };
    const kvm_regs regs = guest.Registers();
    const uint64_t faultAddress = guest.SystemRegisters().cr2;
    const auto extended = guest.Get<kvm_xsave>(KVM_GET_XSAVE);
    addWords("kvm_regs", &regs, sizeof regs);
    addWords("cr2", &faultAddress, sizeof faultAddress);
    addWords("fx", extended.region, sizeof(soft::FXImage));
    addWords("frame", guest.Memory() + INNER_STACK - kFrameBytes, kFrameBytes);
    return lines;
}

// False for a sequence that goes round in circles until the kicker comes.
bool Sequences::Run(SmallGuest* guest, const std::string& code, const kvm_regs& regs,
                    const kvm_xsave& extended) {
    constexpr uint32_t kRounds = 6;
    memset(guest->Memory() + CODE, 0xCC, 2 * kPageSize);
    guest->Put(regs.rip, code);
    guest->At<uint32_t>(kCounter) = kRounds;
    guest->Start(setting_.asUser);
    if (setting_.isCompatible) {
        kvm_sregs sregs = guest->SystemRegisters();
        sregs.cs = BareMachine_CodeSegment(setting_.asUser ? USER_CODE32 : CODE32, 32);
        guest->Set(KVM_SET_SREGS, sregs);
    }
    guest->Set(KVM_SET_REGS, regs);
    guest->Set(KVM_SET_XSAVE, extended);
    for (int exits = 0; exits < 50; exits++) {
        if (!guest->Run()) {
            return false;
        }
        if (guest->IsInHandler() || guest->RunRecord().exit_reason == KVM_EXIT_SHUTDOWN) {
            break;
        }
        memset(guest->RunRecord().mmio.data, exits, 8);
    }
    return true;
}

std::string Sequences::Try() {
    const std::string code = RandomCode();
    const kvm_regs regs = RandomRegisters();
    const kvm_xsave extended = RandomVectors();
    std::vector<uint64_t> data(kDataBytes / sizeof(uint64_t));
    std::ranges::generate(data, [&] { return dice_.Any(); });
    std::vector<std::string> states[2];
    const auto run = [&](bool isCompiled) {
        SmallGuest& guest = isCompiled ? *compiled_ : *interpreted_;
        memcpy(guest.Memory() + kData, data.data(), kDataBytes);
        kvm_sregs sregs = guest.SystemRegisters();
        sregs.cr2 = 0;
        guest.Set(KVM_SET_SREGS, sregs);
        const bool ended = Run(&guest, code, regs, extended);
        states[isCompiled] = Describe(guest);
        return ended;
    };
    if (!run(false) || !run(true) || !HasItsTables() || !HasItsCode(code, regs.rip)) {
        StartAnew();
        return "";
    }
    std::string difference;
    for (size_t i = 0; i < states[0].size(); i++) {
        if (states[0][i] != states[1][i]) {
            difference += "interpreted " + states[0][i] + "\n   compiled " + states[1][i] + "\n";
        }
    }
    if (memcmp(compiled_->Memory() + kData, interpreted_->Memory() + kData, kDataBytes) != 0) {
        difference += "memory differs\n";
    }
    if (!difference.empty()) {
        // A jump into the data may have found an instruction that reads a clock.
        const std::vector<std::string> first = states[0];
        StartAnew();
        if (!run(false) || states[0] != first) {
            return "";
        }
        difference +=
            "after " + Hex(code.data(), code.size()) + "\nfrom\n" + Hex(&regs, sizeof regs);
    }
    return difference;
}

// QEV_SEQUENCES asks for a longer search, QEV_SEED for another one.
TEST(Compiler, DoesWhatTheInterpreterDoes) {
    const char* const wanted = getenv("QEV_SEQUENCES");
    const char* const seed = getenv("QEV_SEED");
    const int rounds = wanted != nullptr ? atoi(wanted) : 3000;
    constexpr int kMaxFailures = 20;
    int failures = 0;
    for (const Setting& setting : {Setting{GuestMode::Long, true},
                                   {GuestMode::Long, false},
                                   {GuestMode::Long, true, true},
                                   {GuestMode::Protected, false},
                                   {GuestMode::PAE, true}}) {
        Sequences sequences(setting, seed != nullptr ? static_cast<uint64_t>(atoi(seed)) : 1);
        for (int round = 0; round < rounds && failures < kMaxFailures; round++) {
            const std::string difference = sequences.Try();
            EXPECT_EQ(difference, "") << "mode " << static_cast<int>(setting.mode);
            failures += !difference.empty();
        }
    }
}

// More code than there is memory for, in an order that jumps about, three times: each part of the
// memory is used again, and nothing leads to what was there.
TEST(Compiler, ForgetsTheOldestCode) {
    constexpr uint32_t kFirst = 0x100000;
    constexpr uint32_t kPieces = 15000;
    constexpr uint32_t kStep = 7919;  // has no factor in common with the number of pieces
    constexpr uint32_t kLoads = soft::kBlockBytes - 5;
    constexpr uint32_t kPasses = 3;
    SmallGuest guest(SoftCompiling::Always);
    guest.Prepare(GuestMode::Long, SmallGuest_Assemble(R"(.code64
        mov $3, %ecx
    1:  mov $0x20000, %esi
        mov $0x100000, %eax; call *%rax
        add %rsi, %rbx
        loop 1b
        mov %rbx, %rax; int $DONE)"));
    uint32_t piece = 0;
    for (uint32_t i = 0; i < kPieces; i++) {
        const uint32_t next = (piece + kStep) % kPieces;
        std::string code(kLoads, '\xAC');  // LODSB
        const uint32_t distance = (next - piece - 1) * soft::kBlockBytes;
        code += next == 0 ? '\xC3' : '\xE9';
        code.append(reinterpret_cast<const char*>(&distance), sizeof distance);
        guest.Put(kFirst + piece * soft::kBlockBytes, code);
        piece = next;
    }
    guest.Start();
    char expected[32];
    snprintf(expected, sizeof expected, "ax=%x", kPasses * (0x20000 + kPieces * kLoads));
    EXPECT_EQ(guest.Tell(), expected);
}

}  // namespace
