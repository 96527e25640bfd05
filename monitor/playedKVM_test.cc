// What KVM tells of guests in real mode: the played one, and the host's where there is one.
#include "monitor/playedKVM.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <atomic>
#include <csignal>
#include <cstring>
#include <string>
#include <string_view>
#include <thread>

#include "lib/misc/descriptor.h"
#include "vmmon/kvm.h"

namespace {

using namespace std::string_view_literals;

// Addresses from 0x10000 up to the ROM, and those above it, belong to no slot, so guest accesses
// there leave as MMIO.
constexpr size_t kMemoryBytes = 0x10000;  // from address 0 on
constexpr uint32_t kROM = 0x20000;        // a page
// Code lies in the same page as the strings at 0x1100 and 0x1200, so a row's code has to stay
// shorter than 0x100 bytes.
constexpr uint32_t kCode = 0x1000;

// Gives each test a machine of its own with one virtual CPU. The parameter chooses who answers:
// false is the played KVM, true the host's. Tests put code in place with `Start`, enter it with
// KVM_RUN and read the reason for leaving from `run_`, which is memory shared with KVM.
class PlayedKVM : public testing::TestWithParam<bool> {
  protected:
    void SetUp() override {
        playedKVM::useHostKVM = GetParam();
        // Skipping returns from here with `run_` still null, which tells `TearDown` that nothing
        // has been mapped.
        if (playedKVM::useHostKVM && access("/dev/kvm", R_OK | W_OK) != 0) {
            GTEST_SKIP() << "no KVM";
        }
        kvm_.Reset(File_OpenPrivileged("/dev/kvm", O_RDWR | O_CLOEXEC));
        vm_.Reset(ioctl(kvm_.Get(), KVM_CREATE_VM, 0));
        ASSERT_EQ(ioctl(vm_.Get(), KVM_SET_TSS_ADDR, 0xFEFFD000), 0);
        // One mapping backs both slots: the ROM's page follows the RAM here, at offset 0x10000,
        // though the guest finds it at 0x20000.
        void* const memory = mmap(nullptr, kMemoryBytes + 4096, PROT_READ | PROT_WRITE,
                                  MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        memory_ = static_cast<char*>(memory);
        AddSlot({.slot = 0, .flags = KVM_MEM_LOG_DIRTY_PAGES, .memory_size = kMemoryBytes}, 0);
        // Guest reads of a read-only slot come from memory, while writes leave guest code as MMIO.
        AddSlot(
            {.slot = 1, .flags = KVM_MEM_READONLY, .guest_phys_addr = kROM, .memory_size = 4096},
            kMemoryBytes);
        vcpu_.Reset(ioctl(vm_.Get(), KVM_CREATE_VCPU, 0));
        // The size is asked of the descriptor of /dev/kvm, not of the virtual CPU. It covers more
        // than `kvm_run`: the data of port accesses lies behind the record, in the same mapping.
        runBytes_ = static_cast<size_t>(ioctl(kvm_.Get(), KVM_GET_VCPU_MMAP_SIZE, 0));
        run_ = static_cast<kvm_run*>(
            mmap(nullptr, runBytes_, PROT_READ | PROT_WRITE, MAP_SHARED, vcpu_.Get(), 0));
    }
    void TearDown() override {
        if (run_ != nullptr) {
            munmap(run_, runBytes_);
            munmap(memory_, kMemoryBytes + 4096);
        }
    }
    void AddSlot(kvm_userspace_memory_region slot, size_t place) {
        slot.userspace_addr = reinterpret_cast<uintptr_t>(memory_ + place);
        ASSERT_EQ(ioctl(vm_.Get(), KVM_SET_USER_MEMORY_REGION, &slot), 0);
    }
    // May be called again on the same virtual CPU, but of the segments only CS is set anew. DS
    // keeps what earlier code has loaded, so code that counts on DS being 0 has to run before code
    // that changes it.
    void Start(std::string_view code) {
        code.copy(memory_ + kCode, code.size());
        kvm_sregs sregs;
        ASSERT_EQ(ioctl(vcpu_.Get(), KVM_GET_SREGS, &sregs), 0);
        // After a reset the base of CS is 0xFFFF0000; with 0, the instruction pointer is the
        // physical address itself.
        sregs.cs.base = sregs.cs.selector = 0;
        ASSERT_EQ(ioctl(vcpu_.Get(), KVM_SET_SREGS, &sregs), 0);
        // The other registers become 0. In the flags only the bit that is always 1 is set, so
        // interrupts are off and string instructions move upwards.
        kvm_regs regs = {.rip = kCode, .rflags = 2};
        ASSERT_EQ(ioctl(vcpu_.Get(), KVM_SET_REGS, &regs), 0);
    }
    std::string Describe(char* next);

    Descriptor kvm_;
    Descriptor vm_;
    Descriptor vcpu_;
    kvm_run* run_ = nullptr;
    size_t runBytes_ = 0;
    char* memory_ = nullptr;
};

// What guest code was left for. Readings are answered with letters.
std::string PlayedKVM::Describe(char* next) {
    char text[64];
    std::string data;
    // For readings, puts the next letters where KVM fetches the answer when it's entered again; a
    // word gets two, "ab". For writes the loop does nothing, and the guest's bytes are only copied
    // out.
    const auto transfer = [&](char* place, size_t bytes, bool isRead) {
        for (size_t i = 0; isRead && i < bytes; i++) {
            place[i] = (*next)++;
        }
        data.assign(place, bytes);
    };
    if (run_->exit_reason == KVM_EXIT_IO) {
        const bool isRead = run_->io.direction == KVM_EXIT_IO_IN;
        // A repeated IN may ask for several elements: three of one byte make three bytes here,
        // answered with "abc".
        transfer(reinterpret_cast<char*>(run_) + run_->io.data_offset,
                 run_->io.size * run_->io.count, isRead);
        snprintf(text, sizeof text, "%s %x: ", isRead ? "in" : "out", run_->io.port);
    } else if (run_->exit_reason == KVM_EXIT_MMIO) {
        const bool isRead = run_->mmio.is_write == 0;
        transfer(reinterpret_cast<char*>(run_->mmio.data), run_->mmio.len, isRead);
        snprintf(text, sizeof text, "%s %llx: ", isRead ? "read" : "write", run_->mmio.phys_addr);
    } else {
        snprintf(text, sizeof text, "reason %u", run_->exit_reason);
    }
    return text + data + "\n";
}

TEST_P(PlayedKVM, LeavesGuestCode) {
    struct {
        const char* name;
        // Code with zero bytes needs the suffix `sv`, as a view made from a plain literal ends at
        // the first zero.
        std::string_view code;  // ends with OUT 0x99, AL
        const char* exits;
    } constexpr kCases[] = {
        {"IN, OUT", "\xE4\x60\xE6\xE9\xE6\x99", "in 60: a\nout e9: a\nout 99: a\n"},
        {"IN with a word", "\xE5\x60\xE7\xE9\xE6\x99", "in 60: ab\nout e9: ab\nout 99: a\n"},
        {"REP OUTSB leaves for each element",
         "\xB0\x2E\xBE\x00\x11\xB9\x03\x00\xBA\xE9\x00\xF3\x6E\xE6\x99"sv,
         "out e9: x\nout e9: y\nout e9: z\nout 99: .\n"},
        {"REP INSB asks for all at once",
         "\xBF\x00\x12\xB9\x03\x00\xBA\x60\x00\xF3\x6C\xA0\x02\x12\xE6\x99"sv,
         "in 60: abc\nout 99: c\n"},
        // MOV AX, 0x3000; MOV DS, AX; INC BYTE [4]
        {"one instruction reads and writes a register",
         "\xB8\x00\x30\x8E\xD8\xFE\x06\x04\x00\xA0\x04\x00\xE6\x99"sv,
         "read 30004: a\nwrite 30004: b\nread 30004: b\nout 99: b\n"},
        // MOV AX, 0x2000; MOV DS, AX; MOV [8], AL; MOV AL, [8]
        {"a write to a ROM", "\xB8\x41\x20\x8E\xD8\xA2\x08\x00\xA0\x08\x00\xE6\x99"sv,
         "write 20418: A\nout 99: r\n"},
    };
    memcpy(memory_ + 0x1100, "xyz", 3);
    // The last row loads 0x2041 into AX and DS, so it writes AL, 'A', to 0x2041 * 16 + 8 =
    // 0x20418. Reading 'r' there afterwards, without an exit, shows that the ROM has kept its
    // content.
    memset(memory_ + kMemoryBytes, 'r', 4096);
    for (const auto& row : kCases) {
        Start(row.code);
        std::string exits;
        // The letters begin anew in each row. In the row with INC, the last reading gives 'b'
        // because it's the second letter, not because the write before it was stored anywhere.
        char next = 'a';
        do {
            ASSERT_EQ(ioctl(vcpu_.Get(), KVM_RUN, 0), 0) << row.name;
            // Has to come before the next KVM_RUN, which hands the letters to the guest. The limit
            // on the length ends the loop for a guest that never reaches port 0x99.
            exits += Describe(&next);
        } while (exits.size() < 200 && exits.find("out 99") == exits.npos);
        EXPECT_EQ(exits, row.exits) << row.name;
    }
}

TEST_P(PlayedKVM, CompletesAReadWithoutEntering) {
    Start("\xE4\x60\x00\xD8\xE6\x99"sv);  // IN AL, 0x60; ADD AL, BL; OUT 0x99, AL
    char next = 'a';
    ASSERT_EQ(ioctl(vcpu_.Get(), KVM_RUN, 0), 0);
    EXPECT_EQ(Describe(&next), "in 60: a\n");
    // This entry finishes the IN, with AL and the instruction pointer, but executes nothing after
    // it. Only then can registers be set without losing the value.
    run_->immediate_exit = 1;
    EXPECT_EQ(ioctl(vcpu_.Get(), KVM_RUN, 0), -1);
    EXPECT_EQ(errno, EINTR);
    kvm_regs regs;
    ASSERT_EQ(ioctl(vcpu_.Get(), KVM_GET_REGS, &regs), 0);
    EXPECT_EQ(regs.rax, uint64_t{'a'});
    EXPECT_EQ(regs.rip, kCode + 2);
    // The ADD that follows makes 'a' + 2 = 'c' of it, so the last exit shows both the value read
    // and the register set here.
    regs.rbx = 2;
    ASSERT_EQ(ioctl(vcpu_.Get(), KVM_SET_REGS, &regs), 0);
    // The flag lies in shared memory and stays set until it's cleared; the next entry would end
    // with EINTR again.
    run_->immediate_exit = 0;
    ASSERT_EQ(ioctl(vcpu_.Get(), KVM_RUN, 0), 0);
    EXPECT_EQ(Describe(&next), "out 99: c\n");
}

TEST_P(PlayedKVM, LeavesForSignals) {
    struct sigaction action = {};
    // Does nothing, but has to be there: by default, SIGUSR1 ends the process.
    action.sa_handler = [](int) {};
    sigaction(SIGUSR1, &action, nullptr);
    Start("\xEB\xFE");  // a jump to itself
    std::atomic<bool> left = false;
    std::thread kicker([&, thread = pthread_self()] {
        // One signal wouldn't do: if it came before KVM_RUN was entered, it would be handled
        // there, and the guest would then loop for good.
        while (!left) {
            pthread_kill(thread, SIGUSR1);
            usleep(1000);
        }
    });
    EXPECT_EQ(ioctl(vcpu_.Get(), KVM_RUN, 0), -1);
    EXPECT_EQ(errno, EINTR);
    left = true;
    kicker.join();
}

TEST_P(PlayedKVM, LogsWrittenPages) {
    Start("\xA2\x00\x50\xE6\x99"sv);  // MOV [0x5000], AL
    const auto getLog = [&] {
        // One bit for each page: the slot's 0x10000 bytes are 16 pages, so a single word is
        // enough.
        uint64_t pages = 0;
        kvm_dirty_log log = {.slot = 0};
        log.dirty_bitmap = &pages;
        EXPECT_EQ(ioctl(vm_.Get(), KVM_GET_DIRTY_LOG, &log), 0);
        return pages;
    };
    // Fetching the log also empties it, so that what follows sees only the guest's own write.
    getLog();
    ASSERT_EQ(ioctl(vcpu_.Get(), KVM_RUN, 0), 0);
    // 0x5000 / 4096 = 5. The page of the code, which is only read, isn't in the log.
    EXPECT_EQ(getLog(), uint64_t{1} << 5);
    EXPECT_EQ(getLog(), 0u);
}

// Changes what KVM has given and gives it back.
template <typename Record, typename Change>
bool Takes(int fd, unsigned long get, unsigned long set, const Change& change) {
    Record record = {};
    EXPECT_EQ(ioctl(fd, get, &record), 0);
    // The unchanged record has to be taken first; a refusal afterwards is then owed to the change
    // alone.
    EXPECT_EQ(ioctl(fd, set, &record), 0);
    change(&record);
    const int result = ioctl(fd, set, &record);
    EXPECT_TRUE(result == 0 || errno == EINVAL);
    return result == 0;
}

TEST_P(PlayedKVM, RefusesStateThatNoProcessorHas) {
    const int vcpu = vcpu_.Get();
    const auto takesSregs = [&](const auto& change) {
        return Takes<kvm_sregs>(vcpu, KVM_GET_SREGS, KVM_SET_SREGS, change);
    };
    EXPECT_FALSE(takesSregs([](kvm_sregs* sregs) { sregs->cs.l = 1; })) << "outside long mode";
    EXPECT_FALSE(takesSregs([](kvm_sregs* sregs) { sregs->apic_base |= 1; }));
    EXPECT_FALSE(takesSregs([](kvm_sregs* sregs) { sregs->apic_base |= uint64_t{1} << 60; }));
    EXPECT_FALSE(Takes<kvm_xcrs>(vcpu, KVM_GET_XCRS, KVM_SET_XCRS,
                                 [](kvm_xcrs* xcrs) { xcrs->xcrs[0].value = 2; }));
    // Word 6 is MXCSR, at byte 24, of which only the lower 16 bits may be set.
    EXPECT_FALSE(Takes<kvm_xsave>(vcpu, KVM_GET_XSAVE, KVM_SET_XSAVE,
                                  [](kvm_xsave* state) { state->region[6] = 1 << 20; }));
    EXPECT_FALSE(Takes<kvm_debugregs>(vcpu, KVM_GET_DEBUGREGS, KVM_SET_DEBUGREGS,
                                      [](kvm_debugregs* state) { state->dr7 = ~0ull; }));
    EXPECT_FALSE(Takes<kvm_vcpu_events>(vcpu, KVM_GET_VCPU_EVENTS, KVM_SET_VCPU_EVENTS,
                                        [](kvm_vcpu_events* events) { events->flags = 1u << 31; }));
}

TEST_P(PlayedKVM, RefusesWhatComesTooLate) {
    uint64_t identityMap = 0xFEFFC000;
    // Both this and the interrupt controllers have to come before the first virtual CPU, which
    // `SetUp` has already created.
    EXPECT_EQ(ioctl(vm_.Get(), KVM_SET_IDENTITY_MAP_ADDR, &identityMap), -1);
    EXPECT_EQ(ioctl(vm_.Get(), KVM_CREATE_IRQCHIP, 0), -1);
    // The entries of `kvm_cpuid2` follow its header in memory, so `widths` is entry 0 of `list`.
    // In its EAX, bits 0 to 7 are the physical width and bits 8 to 15 the linear one.
    struct {
        kvm_cpuid2 list;
        kvm_cpuid_entry2 widths;
    } cpuid = {.list = {.nent = 1}, .widths = {.function = 0x80000008, .eax = 40 << 8 | 36}};
    EXPECT_EQ(ioctl(vcpu_.Get(), KVM_SET_CPUID2, &cpuid), -1) << "linear addresses of 40 bits";
    cpuid.widths.eax = 48 << 8 | 36;
    EXPECT_EQ(ioctl(vcpu_.Get(), KVM_SET_CPUID2, &cpuid), 0);
    Start("\xE6\x99");  // OUT 0x99, AL
    ASSERT_EQ(ioctl(vcpu_.Get(), KVM_RUN, 0), 0);
    // The linear width stays at 48, which was accepted above, so it can't be the reason for the
    // refusal.
    cpuid.widths.eax = 48 << 8 | 40;
    EXPECT_EQ(ioctl(vcpu_.Get(), KVM_SET_CPUID2, &cpuid), -1) << "the guest has begun";
}

INSTANTIATE_TEST_SUITE_P(, PlayedKVM, testing::Bool(),
                         [](const auto& info) { return info.param ? "HostsKVM" : "Itself"; });

}  // namespace
