/*
 * Boots a Linux kernel in a bare machine and plays the few devices it needs. The constructor
 * writes the ACPI tables, boot parameters, kernel and initial files into guest memory before the
 * first run. RunUntil then gives each processor a thread that alternates between guest code and
 * Serve, which answers exits under the lock. What the guest sends to the serial port gathers in
 * the console, where the caller waits for a text. Console and serial registers live outside the
 * machine, so they survive MoveTo.
 */
#include "vmmon/testing/bareLinux.h"

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <sstream>
#include <thread>
#include <utility>
#include <vector>

#include "lib/misc/host/hostinfo.h"
#include "lib/misc/testing/testShell.h"
#include "vmmon/soft/architecture.h"

namespace {

constexpr uint32_t kBootParameters = 0x10000;
constexpr uint32_t kCommandLine = 0x20000;
constexpr uint32_t kLowMemoryEnd = 0x9F000;
constexpr uint32_t kTables = 0xE0000;  // where the kernel looks for ACPI's root pointer
constexpr uint32_t kKernel = 0x100000;
// The archive starts this far below the end of memory and has to fit in here, since Put doesn't
// check sizes.
constexpr uint32_t kInitialFilesBytes = 4 << 20;  // at the end of memory

constexpr std::string_view kPanic = "end Kernel panic";

constexpr uint16_t kSerialPort = 0x3F8;
constexpr uint32_t kSerialLine = 4;
enum SerialRegister {
    kData,
    kInterruptEnable,
    kInterruptId,
    kLineControl,
    kModemControl,
    kLineStatus,
    kModemStatus
};
constexpr uint8_t kDivisorAccess = 0x80;
constexpr uint8_t kTransmitterEmpty = 0x02;  // of both registers about interrupts
constexpr uint8_t kNoInterrupt = 0x01;
constexpr uint8_t kLineIdle = 0x60;
constexpr uint8_t kPeerReady = 0xB0;

constexpr uint16_t kClockPort = 0x71;
constexpr uint16_t kPMEvents = 0x1000;
constexpr uint16_t kPMControl = 0x1004;
constexpr uint16_t kPMTimer = 0x1008;
constexpr uint64_t kPMTimerHz = 3'579'545;

std::string ReadFile(const std::string& path) {
    std::ostringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return bytes.str();
}

// Grows the string with zeros when the value ends past it and never shrinks it: 4 bytes at offset
// 36 of an empty string make 40 bytes. The value's type decides how many are written, so some
// calls name it.
template <typename T>
void Place(std::string* bytes, size_t offset, T value) {
    bytes->resize(std::max(bytes->size(), offset + sizeof value));
    memcpy(bytes->data() + offset, &value, sizeof value);
}

// ---- ACPI --------------------------------------------------------------------------------------

constexpr size_t kTableHeaderBytes = 36;

// Makes the bytes add up to 0 modulo 256: with a sum of 300 the byte becomes 212, as 300 + 212 =
// 512. It has to be 0 before, and nothing may change afterwards.
void SetChecksum(std::string* bytes, size_t offset) {
    (*bytes)[offset] = static_cast<char>(-std::accumulate(bytes->begin(), bytes->end(), 0));
}

// A table's address is known once it is put, so those that others point to come first. Each has
// 256 bytes of room. The APIC table takes 36 + 8 + 8 * numVCPUs + 12 bytes, which is exactly 256
// for 25 processors; the end of a longer one would be overwritten by the RSDT.
void PutTables(BareMachine& machine, int numVCPUs) {
    uint32_t next = kTables + 64;
    const auto put = [&](const char* signature, std::string table) {
        table.resize(std::max(table.size(), kTableHeaderBytes));
        table.replace(0, 4, signature);
        Place(&table, 4, static_cast<uint32_t>(table.size()));
        table[8] = 1;  // the revision
        SetChecksum(&table, 9);
        machine.Put(next, table);
        return std::exchange(next, next + 256);
    };
    std::string fixed(116, '\0');
    Place(&fixed, 36, put("FACS", std::string(64, '\0')));
    Place(&fixed, 40, put("DSDT", ""));
    Place<uint16_t>(&fixed, 46, 9);  // the SCI
    Place<uint32_t>(&fixed, 56, kPMEvents);
    Place<uint32_t>(&fixed, 64, kPMControl);
    Place<uint32_t>(&fixed, 76, kPMTimer);
    // In the order of memory: 4 bytes of events, 2 of control, 0 for a second control block, 4 of
    // timer.
    Place<uint32_t>(&fixed, 88, 0x04000204);  // the lengths of those three

    std::string controllers;
    Place<uint32_t>(&controllers, kTableHeaderBytes, soft::kApicAddress);
    Place<uint32_t>(&controllers, kTableHeaderBytes + 4, 1);  // there are 8259s
    for (char id = 0; id < numVCPUs; id++) {
        controllers += {0, 8, id, id, 1, 0, 0, 0};
    }
    controllers += {1, 12, 0, 0, 0, 0, '\xC0', '\xFE', 0, 0, 0, 0};  // the I/O APIC

    std::string root;
    Place(&root, kTableHeaderBytes, put("FACP", fixed));
    Place(&root, kTableHeaderBytes + 4, put("APIC", controllers));
    std::string pointer = "RSD PTR ";
    Place(&pointer, 16, put("RSDT", root));
    SetChecksum(&pointer, 8);
    machine.Put(kTables, pointer);
}

// ---- The kernel --------------------------------------------------------------------------------

// An entry of a cpio archive in its "newc" format, for an executable file.
std::string ArchiveEntry(const std::string& name, std::string_view content) {
    // Fills up to a multiple of 4. For "init" the header's 110 bytes and the name's 5 make 115,
    // and -115 modulo 4 is 1. As both parts are padded, entries can simply be joined.
    const auto pad = [](std::string bytes) { return bytes.append(-bytes.size() % 4, '\0'); };
    std::string header = "070701";
    for (const size_t field : {0ul, 0100755ul, 0ul, 0ul, 1ul, 0ul, content.size(), 0ul, 0ul, 0ul,
                               0ul, name.size() + 1, 0ul}) {
        char text[17];
        snprintf(text, sizeof text, "%08zX", field);
        header += text;
    }
    return pad(header + name + '\0') + pad(std::string(content));
}

// The image is a boot sector, setup sectors and the 32-bit kernel. The setup code isn't run: its
// header is copied into otherwise zero boot parameters, and the fields that a boot loader fills in
// are written over it.
void PutKernel(BareMachine& machine, const std::string& image, std::string_view commandLine,
               const std::string& archive) {
    enum Offset {
        kRanges = 0x1E8,
        kSetupSectors = 0x1F1,
        kLoader = 0x210,
        kFiles = 0x218,
        kFilesBytes = 0x21C,
        kLine = 0x228,
        kHeaderEnd = 0x290,
        kRangeTable = 0x2D0
    };
    constexpr size_t kSectorBytes = 512;
    constexpr size_t kRangeBytes = 20;
    const auto initialFiles = static_cast<uint32_t>(machine.MemoryBytes() - kInitialFilesBytes);
    std::string parameters =
        std::string(kSetupSectors, '\0') + image.substr(kSetupSectors, kHeaderEnd - kSetupSectors);
    Place<uint8_t>(&parameters, kLoader, 0xFF);
    Place(&parameters, kFiles, initialFiles);
    Place(&parameters, kFilesBytes, static_cast<uint32_t>(archive.size()));
    Place(&parameters, kLine, kCommandLine);
    // The hole between the two ranges keeps the kernel from using the ACPI tables' memory as its
    // own.
    for (const auto& [start, end] :
         {std::pair<uint64_t, uint64_t>{0, kLowMemoryEnd}, {kKernel, machine.MemoryBytes()}}) {
        const size_t range = kRangeTable + kRangeBytes * static_cast<size_t>(parameters[kRanges]++);
        Place(&parameters, range, start);
        Place(&parameters, range + 8, end - start);
        Place<uint32_t>(&parameters, range + 16, 1);  // usable
    }
    machine.Put(kBootParameters, parameters);
    machine.Put(kCommandLine, commandLine);
    // The header's count leaves out the boot sector: with 27 setup sectors the kernel starts at 28
    // * 512 = 14336. The cast keeps counts from 128 on from turning negative.
    machine.Put(kKernel, std::string_view(image).substr(
                             (static_cast<uint8_t>(image[kSetupSectors]) + 1u) * kSectorBytes));
    machine.Put(initialFiles, archive);

    // The segments are set together with their contents, so no descriptor table has to be in
    // memory. Just processor 0 is prepared here.
    kvm_sregs sregs = machine.SystemRegisters();
    sregs.cr0 = soft::kCR0PE | soft::kCR0ET;
    sregs.cs = BareMachine_CodeSegment(0x10, 32);
    sregs.ds = sregs.es = sregs.ss = BareMachine_DataSegment(0x18);
    machine.Set(KVM_SET_SREGS, sregs);
    machine.Set(KVM_SET_REGS,
                kvm_regs{.rsi = kBootParameters, .rip = kKernel, .rflags = soft::kAlwaysSetFlag});
}

}  // namespace

std::optional<std::string> BareLinux_FetchFile(const std::string& package, const std::string& path,
                                               const std::string& name, std::string* reason) {
    const std::string directory = std::filesystem::path(QEV_BINARY).parent_path() / "../../guests";
    // The package stands outside the quotes so that "--kernel" and a name arrive as two arguments.
    // The quotes keep the shell from expanding a pattern such as "vmlinuz*".
    const std::string command = "'" QEV_SOURCE_DIR "/tools/fetchDebian' " + package + " '" +
                                directory + "' '" + path + "=" + name + "' 2>&1";
    const TestShellResult fetched = TestShell_Run(command);
    *reason += fetched.output;
    return fetched.status == 0 ? std::optional(ReadFile(directory + "/" + name)) : std::nullopt;
}

std::optional<BareLinuxFiles> BareLinux_Fetch(const std::string& package, std::string* reason) {
    const auto kernel = BareLinux_FetchFile("--kernel " + package, "vmlinuz*", package, reason);
    const auto busybox = BareLinux_FetchFile("busybox-static", "bin/busybox", "busybox", reason);
    return kernel && busybox ? std::optional(BareLinuxFiles{*kernel, *busybox}) : std::nullopt;
}

BareLinux::BareLinux(BareMachine::Options options, const BareLinuxFiles& files,
                     std::string_view commandLine, std::string_view script)
    : options_(options) {
    // Nothing here writes to guest memory between runs, so a run can do without the pass over its
    // pages. The machine copies the options, so this comes first.
    options_.keepsMemory = true;
    machine_ = std::make_unique<BareMachine>(options_);
    // The sleep keeps the first process alive after the script, as Linux panics when that process
    // exits.
    const std::string init =
        "#!/busybox sh\n/busybox mkdir /bin /proc; /busybox --install -s /bin\n"
        "mount -t proc proc /proc; mount -t devtmpfs dev /dev\n" +
        std::string(script) + "\nsleep 1000\n";
    PutTables(*machine_, options.numVCPUs);
    // On a busy host the timer's ticks come too rarely for the kernel's test of their route.
    PutKernel(*machine_, files.kernel,
              "console=ttyS0 earlyprintk=ttyS0 no_timer_check " + std::string(commandLine),
              ArchiveEntry("busybox", files.busybox) + ArchiveEntry("init", init) +
                  ArchiveEntry("TRAILER!!!", ""));
}

void BareLinux::SetSerialInterrupt(bool pending) {
    serialInterrupt_ = pending && (serialRegisters_[kInterruptEnable] & kTransmitterEmpty) != 0;
    kvm_irq_level line = {.level = serialInterrupt_};
    line.irq = kSerialLine;
    machine_->Set(KVM_IRQ_LINE, line, kVMMonMachineUnit);
}

uint32_t BareLinux::ReadPort(uint16_t port) {
    switch (port) {
        case kClockPort:  // all ones would be an update that never ends
        case kPMEvents:
        case kPMEvents + 2:
            return 0;
        case kPMControl:
            return 1;  // ACPI is on
        case kPMTimer:
            // In 64 bits the product would overflow once the clock passes about 5150 seconds. The
            // mask makes a 24-bit counter, which wraps after about 4.7 seconds.
            return static_cast<uint32_t>(
                       static_cast<unsigned __int128>(Hostinfo_MonotonicTimeNS()) * kPMTimerHz /
                       1'000'000'000) &
                   0xFFFFFF;
        case kSerialPort + kInterruptId: {
            // Reading this register acknowledges the interrupt, so the answer is saved before the
            // line goes down.
            const bool pending = serialInterrupt_;
            SetSerialInterrupt(false);
            return pending ? kTransmitterEmpty : kNoInterrupt;
        }
        case kSerialPort + kLineStatus:
            return kLineIdle;
        case kSerialPort + kModemStatus:
            return kPeerReady;
        default:
            return (port & ~7) == kSerialPort ? serialRegisters_[port % 8] : UINT32_MAX;
    }
}

void BareLinux::WritePort(uint16_t port, uint8_t value) {
    // With divisor access on, the first two registers set the baud rate. Without this check the
    // divisor's low byte would appear on the console and its high byte would replace the interrupt
    // enables.
    const int reg = port - kSerialPort;
    if ((port & ~7) != kSerialPort ||
        (reg <= kInterruptEnable && (serialRegisters_[kLineControl] & kDivisorAccess) != 0)) {
        return;
    }
    if (reg != kData) {
        serialRegisters_[reg] = value;
    } else if (value != '\r') {
        console_ += static_cast<char>(value);
    }
    // A sent byte is gone at once, so the interrupt is due again. The register has to be stored by
    // now, because a write that disables the interrupt takes the line down through this same call.
    if (reg <= kInterruptEnable) {
        SetSerialInterrupt(true);
    }
    if (reg == kData && (console_.ends_with(awaited_) || console_.ends_with(kPanic))) {
        changed_.notify_all();
    }
}

void BareLinux::Serve(int vcpu) {
    kvm_run& run = machine_->RunRecord(vcpu);
    const std::lock_guard guard(lock_);
    if (run.exit_reason == KVM_EXIT_MMIO) {
        memset(run.mmio.data, 0xFF, sizeof run.mmio.data);
    } else if (run.exit_reason != KVM_EXIT_IO) {
        // Other exits end the session for good, as shutDown_ is never reset. The kick makes this
        // thread's next Run return false.
        console_ +=
            "\nExit " + std::to_string(run.exit_reason) + " of virtual CPU " + std::to_string(vcpu);
        shutDown_ = true;
        changed_.notify_all();
        machine_->Engine().Kick(vcpu);
    } else if (run.io.direction == KVM_EXIT_IO_OUT) {
        WritePort(run.io.port, *machine_->PortData(vcpu));
    } else {
        const uint32_t value = ReadPort(run.io.port);
        memcpy(machine_->PortData(vcpu), &value, run.io.size);
    }
}

// A kick completes the last exit before it ends the run.
bool BareLinux::RunUntil(std::string_view text, std::chrono::seconds limit) {
    awaited_ = text;
    // Their destructors join them, so no processor runs once this returns. The lock has to be free
    // by then, since a thread may need it to serve a last exit.
    std::vector<std::jthread> threads;
    for (int vcpu = 0; vcpu < options_.numVCPUs; vcpu++) {
        threads.emplace_back([this, vcpu] {
            while (machine_->Run(vcpu)) {
                Serve(vcpu);
            }
        });
    }
    std::unique_lock guard(lock_);
    const auto shows = [&](std::string_view wanted) {
        return console_.find(wanted) != std::string::npos;
    };
    // The condition is tested before the first wait and on the whole console, so a text from an
    // earlier run counts.
    changed_.wait_for(guard, limit, [&] { return shutDown_ || shows(text) || shows(kPanic); });
    const bool shown = shows(text);
    guard.unlock();
    for (int vcpu = 0; vcpu < options_.numVCPUs; vcpu++) {
        machine_->Engine().Kick(vcpu);
    }
    return shown;
}

// CopyFrom doesn't carry this request over, so it has to be made again after MoveTo.
void BareLinux::Debug(const kvm_guest_debug& request) {
    for (int vcpu = 0; vcpu < options_.numVCPUs; vcpu++) {
        machine_->Set(KVM_SET_GUEST_DEBUG, request, vcpu);
    }
}

void BareLinux::MoveTo(BareEngine engine) {
    options_.engine = engine;
    auto next = std::make_unique<BareMachine>(options_);
    next->CopyFrom(*machine_);
    machine_ = std::move(next);
    // CopyFrom takes over the interrupt controllers but not the level of this line, so it is set
    // again.
    SetSerialInterrupt(serialInterrupt_);
}
