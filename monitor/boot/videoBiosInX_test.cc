// The BIOS of the graphics adapter as X servers call it: in an emulator of their own, which isn't
// exact. Debian's is loaded here, and each call must do there what it does on a processor.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <array>
#include <cstdarg>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>

#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/testing/testShell.h"
#include "lib/string/str.h"
#include "vmmon/testing/bareMachine.h"

namespace {

// The server's copy of the lower memory has a HLT at 0x600, to which the BIOS returns, and two
// areas for its caller.
constexpr uint32_t kDataEnd = 0x600;
constexpr uint32_t kStack = 0x1000;
constexpr uint32_t kBuffer = 0x2000;
constexpr uint32_t kBufferBytes = 0x4000;
constexpr uint32_t kVideoMemory = 0xA0000;
constexpr uint32_t kVideoROM = 0xC0000;
constexpr uint32_t kMemoryBytes = 0x100000;

// ---- The chips ---------------------------------------------------------------------------------

struct Access {
    const char* direction;
    uint32_t port;
    uint32_t size;
    uint32_t value;
    bool operator==(const Access&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Access& access) {
    return out << Str_AsprintfOrPanic("%s %x/%u: %x", access.direction, access.port, access.size,
                                      access.value);
}

// Registers that keep what is written to them: the adapter's, and those of the VGA, whose ports are
// pairs of an index and its value.
class Ports {
  public:
    uint32_t In(uint32_t port, uint32_t size) {
        uint32_t value = 0;
        if (port == kAdapterValue) {
            value = adapter_[adapterIndex_];
        } else {
            for (uint32_t i = 0; i < size; i++) {
                value |= uint32_t{Register(port + i)} << 8 * i;
            }
        }
        accesses.push_back({"in", port, size, value});
        return value;
    }
    void Out(uint32_t port, uint32_t size, uint32_t value) {
        accesses.push_back({"out", port, size, value});
        if (port == kAdapterIndex) {
            adapterIndex_ = value;
        } else if (port == kAdapterValue) {
            if (adapterIndex_ != kBIOSRegister) {  // which has the settings, and takes reports
                adapter_[adapterIndex_] = value;
            }
        } else {
            for (uint32_t i = 0; i < size; i++) {
                Register(port + i) = last_[port + i] = static_cast<uint8_t>(value >> 8 * i);
            }
        }
    }

    std::vector<Access> accesses;

  private:
    // An X server that has been away from the screen may use no others.
    static constexpr uint32_t kPorts = 0x400;
    static constexpr uint32_t kAdapterIndex = 0x3D0;
    static constexpr uint32_t kAdapterValue = 0x3D1;
    static constexpr uint32_t kBIOSRegister = 1024 + 768 + 63;

    uint8_t& Register(uint32_t port) { return registers_.at(port)[last_.at(port - 1)]; }

    uint32_t adapterIndex_ = 0;
    std::map<uint32_t, uint32_t> adapter_ = {
        {4, 2560}, {5, 1600}, {12, 4096}, {13, 0xE8000000}, {15, 1 << 27}, {kBIOSRegister, 0x302}};
    std::array<uint8_t, kPorts> last_ = {};
    std::array<std::array<uint8_t, 256>, kPorts> registers_ = {};
};

// ---- Two ways to call the BIOS -----------------------------------------------------------------

struct Registers {
    uint32_t ax, bx, cx, dx, si, di, bp, es;
    bool operator==(const Registers&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Registers& r) {
    return out << Str_AsprintfOrPanic("ax %x bx %x cx %x dx %x si %x di %x bp %x es %x", r.ax, r.bx,
                                      r.cx, r.dx, r.si, r.di, r.bp, r.es);
}

// The software processor in real mode.
class Processor {
  public:
    Processor() {
        const std::filesystem::path program = QEV_BINARY;
        std::ifstream rom(program.parent_path().parent_path() / "roms/VGA.ROM", std::ios::binary);
        rom.read(reinterpret_cast<char*>(Memory() + kVideoROM), 0x8000);
        EXPECT_TRUE(rom.good());
        std::fill_n(&machine_.At<uint32_t>(0), 0x10, uint32_t{kDataEnd + 2});  // exceptions
        PutEnd();
        Run(3, {});
    }

    uint8_t* Memory() { return machine_.Memory(); }
    void PutEnd() { machine_.Put(kDataEnd, "\xE6\x99\xE6\x98"); }  // OUT 0x99, OUT 0x98
    Registers Call(const Registers& registers) {
        EXPECT_EQ(machine_.At<uint16_t>(0x10 * 4 + 2), kVideoROM >> 4);
        return Run(machine_.At<uint16_t>(0x10 * 4), registers);
    }

    Ports ports;

  private:
    static void Set(kvm_segment* segment, uint32_t selector) {
        segment->selector = static_cast<uint16_t>(selector);
        segment->base = selector << 4;
    }
    // From there in the ROM until it returns, from an interrupt or a far call.
    Registers Run(uint32_t offset, const Registers& r) {
        constexpr uint16_t kFlags = 0x3002;  // of a program that may use ports
        constexpr uint32_t kTop = 0x1000 - 6;
        const uint16_t frame[] = {kDataEnd, 0, kFlags};
        memcpy(Memory() + kStack + kTop, frame, sizeof frame);
        kvm_sregs sregs = machine_.SystemRegisters();
        Set(&sregs.cs, kVideoROM >> 4);
        Set(&sregs.ss, kStack >> 4);
        Set(&sregs.ds, 0x40);
        Set(&sregs.es, r.es);
        machine_.Set(KVM_SET_SREGS, sregs);
        machine_.Set(KVM_SET_REGS, kvm_regs{.rax = r.ax,
                                            .rbx = r.bx,
                                            .rcx = r.cx,
                                            .rdx = r.dx,
                                            .rsi = r.si,
                                            .rdi = r.di,
                                            .rsp = kTop,
                                            .rbp = r.bp,
                                            .rip = offset,
                                            .rflags = kFlags});
        const kvm_run& run = machine_.RunRecord();
        while (machine_.Run() && run.exit_reason == KVM_EXIT_IO && run.io.port != 0x99 &&
               run.io.port != 0x98) {
            uint32_t value = 0;
            if (run.io.direction == KVM_EXIT_IO_IN) {
                value = ports.In(run.io.port, run.io.size);
                memcpy(machine_.PortData(), &value, run.io.size);
            } else {
                memcpy(&value, machine_.PortData(), run.io.size);
                ports.Out(run.io.port, run.io.size, value);
            }
        }
        EXPECT_EQ(run.exit_reason, static_cast<uint32_t>(KVM_EXIT_IO));
        EXPECT_EQ(run.io.port, 0x99) << "an exception";
        machine_.Finish();
        const kvm_regs regs = machine_.Registers();
        const auto low = [](uint64_t value) { return static_cast<uint32_t>(value); };
        return {
            low(regs.rax), low(regs.rbx), low(regs.rcx), low(regs.rdx),
            low(regs.rsi), low(regs.rdi), low(regs.rbp), machine_.SystemRegisters().es.selector};
    }

    // Code stays where it is.
    BareMachine machine_{{.memoryBytes = 2 * kMemoryBytes, .keepsMemory = true}};
};

// The computer in which the X server believes to be.
struct {
    uint8_t memory[kMemoryBytes];
    Ports ports;
    std::string complaints;
} computer;

// The record of the server's module int10, as far as callers use it.
struct Int10 {
    int entity;
    uint16_t segment, time;
    void *screen, *processor, *saved;
    int flags;
    void *own, *memory;
    int number;
    uint32_t ax, bx, cx, dx, si, di, es, bp;
};

class XServer {
  public:
    // Returns why there is none, or nothing.
    std::string Load() {
        const TestShellResult fetched =
            TestShell_Run("'" QEV_SOURCE_DIR "/tools/fetchDebian' xserver-xorg-core '" +
                          directory_.Path() + "' usr/lib/xorg/modules/libint10.so 2>&1");
        if (fetched.status != 0) {
            return fetched.output;
        }
        module_ = dlopen(directory_.Path("libint10.so").c_str(), RTLD_LAZY);
        return module_ == nullptr ? dlerror() : "";
    }
    void Start() {
        int10_ = Find<Int10*(int, int)>("xf86ExtendedInitInt10")(0, 0);
        int offset = 0;
        Find<void*(Int10*, int, int*)>("xf86Int10AllocPages")(int10_, kBufferBytes / 0x1000,
                                                              &offset);
        EXPECT_EQ(offset, static_cast<int>(kBuffer));
    }
    uint8_t* LowMemory() { return Find<uint8_t*(Int10*, uint32_t)>("xf86int10Addr")(int10_, 0); }
    Registers Call(const Registers& r) {
        int10_->number = 0x10;
        std::tie(int10_->ax, int10_->bx, int10_->cx, int10_->dx) = std::tie(r.ax, r.bx, r.cx, r.dx);
        std::tie(int10_->si, int10_->di, int10_->bp, int10_->es) = std::tie(r.si, r.di, r.bp, r.es);
        Find<void(Int10*)>("xf86ExecX86int10")(int10_);
        return {int10_->ax, int10_->bx, int10_->cx, int10_->dx,
                int10_->si, int10_->di, int10_->bp, int10_->es};
    }

  private:
    template <typename Function>
    Function* Find(const char* name) {
        return reinterpret_cast<Function*>(dlsym(module_, name));
    }

    const TestDirectory directory_;
    void* module_ = nullptr;
    Int10* int10_ = nullptr;
};

// ---- The calls ---------------------------------------------------------------------------------

// Any function with values that mean something to it, and lead it to no memory but the screen's.
Registers ChooseCall(std::mt19937* random) {
    const auto below = [&](uint32_t limit) { return static_cast<uint32_t>((*random)() % limit); };
    const auto any = [&](std::initializer_list<uint32_t> values) {
        return values.begin()[below(static_cast<uint32_t>(values.size()))];
    };
    Registers r = {.ax = below(0x14) << 8 | below(0x32),
                   .bx = below(2) << 8 | below(0x38),
                   .cx = below(0x200),
                   .dx = below(25) << 8 | below(80),
                   .si = below(UINT32_MAX),
                   .di = below(kBufferBytes / 2),
                   .bp = below(kBufferBytes / 2),
                   .es = kBuffer >> 4};
    if (const uint32_t function = r.ax >> 8; function == 0x05) {  // selects a page
        r.ax = function << 8 | below(2);
    } else if (function == 0x0C || function == 0x0D) {  // dots
        r.dx = below(200);
    }
    if (below(8) == 0) {
        r.ax = any({0x1A00, 0x1A01, 0x1B00, 0x2000});
    } else if (below(2) == 0) {
        r.ax = 0x4F00 | below(0x16);
        r.bx = any({below(3), below(0x14), any({0x4100, 0xC100}) + below(0x73), 0x800, 0x600});
        r.cx = any({0x100 + below(0x73), below(0x101), 0xFFFF});
        r.dx = any({0, below(0x100)});
    }
    return r;
}

// Forgets them.
std::string FirstDifference(std::vector<Access>* there, std::vector<Access>* here) {
    const Access end = {"the end", 0, 0, 0};
    there->push_back(end);
    here->push_back(end);
    const auto [x, processor] = std::ranges::mismatch(*there, *here);
    std::ostringstream difference;
    if (x != there->end()) {
        difference << *x << " in X, " << *processor << " on a processor";
    }
    there->clear();
    here->clear();
    return difference.str();
}

TEST(VideoBIOSInX, DoesTheSameAsOnAProcessor) {
    XServer server;
    if (const std::string obstacle = server.Load(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    Processor processor;
    processor.ports.accesses.clear();
    memcpy(computer.memory, processor.Memory(), kMemoryBytes);
    computer.ports = processor.ports;
    server.Start();
    std::mt19937 random(1);
    std::generate_n(server.LowMemory() + kBuffer, kBufferBytes, std::ref(random));
    memcpy(processor.Memory(), server.LowMemory(), kVideoMemory);
    processor.PutEnd();

    const auto isSame = [&](uint32_t from, uint32_t to) {
        const uint8_t* const there = (from < kVideoMemory ? server.LowMemory() : computer.memory);
        return std::equal(there + from, there + to, processor.Memory() + from);
    };
    for (int i = 0; i < 5000 && !HasFailure(); i++) {
        const Registers call = ChooseCall(&random);
        SCOPED_TRACE(testing::Message() << "call " << i << ": " << call);
        EXPECT_EQ(server.Call(call), processor.Call(call));
        EXPECT_EQ(FirstDifference(&computer.ports.accesses, &processor.ports.accesses), "");
        EXPECT_TRUE(isSame(0, kDataEnd)) << "the BIOS's data";
        EXPECT_TRUE(isSame(kBuffer, kVideoMemory)) << "the caller's memory";
        EXPECT_TRUE(isSame(kVideoMemory, kVideoROM)) << "the picture";
        EXPECT_EQ(computer.complaints, "");
    }
}

}  // namespace

// What the module needs of the X server and of libpciaccess.
extern "C" {
void* XNFalloc(unsigned long bytes) { return malloc(bytes); }
void* XNFcallocarray(size_t count, size_t bytes) { return calloc(count, bytes); }
void VErrorF(const char* format, va_list arguments) {
    computer.complaints += Str_VasprintfOrPanic(format, arguments);
}
void xf86DrvMsg(int, int, const char*, ...) {}
void xf86DrvMsgVerb(int, int, int, const char*, ...) {}
void OsBlockSignals() {}
void OsReleaseSignals() {}
void* xf86FindScreenForEntity(int) { return &computer; }
void* xf86GetEntityInfo(int) { return calloc(1, 1000); }  // which the caller frees
void* xf86GetPciInfoForEntity(int) { return &computer; }
int xf86IsEntityPrimary(int) { return 1; }

void* pci_legacy_open_io(void*, uint64_t, uint64_t) { return &computer; }
void pci_device_close_io(void*, void*) {}
int pci_device_map_legacy(void*, uint64_t base, uint64_t, unsigned, void** address) {
    *address = computer.memory + base;
    return 0;
}
int pci_device_unmap_legacy(void*, void*, uint64_t) { return 0; }
uint8_t pci_io_read8(void*, uint32_t port) {
    return static_cast<uint8_t>(computer.ports.In(port, 1));
}
uint16_t pci_io_read16(void*, uint32_t port) {
    return static_cast<uint16_t>(computer.ports.In(port, 2));
}
uint32_t pci_io_read32(void*, uint32_t port) { return computer.ports.In(port, 4); }
void pci_io_write8(void*, uint32_t port, uint8_t value) { computer.ports.Out(port, 1, value); }
void pci_io_write16(void*, uint32_t port, uint16_t value) { computer.ports.Out(port, 2, value); }
void pci_io_write32(void*, uint32_t port, uint32_t value) { computer.ports.Out(port, 4, value); }
}
