// For tests and benchmarks: Debian's kernel with busybox on a bare machine. It is started by its
// 32-bit boot protocol, and gets a serial port, a PM timer and the ACPI tables that name its
// processors.
#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "vmmon/testing/bareMachine.h"

struct BareLinuxFiles {
    std::string kernel;
    std::string busybox;
};
// These download what the build directory doesn't have yet; when that fails, `reason` says why.
// The first returns the content of a file, which is kept as `name`.
std::optional<std::string> BareLinux_FetchFile(const std::string& package, const std::string& path,
                                               const std::string& name, std::string* reason);
// `package` is one that depends on a kernel's.
std::optional<BareLinuxFiles> BareLinux_Fetch(const std::string& package, std::string* reason);

class BareLinux {
  public:
    static constexpr size_t kKernelMemoryBytes = 256 << 20;

    // `script` is run by busybox's shell as the first process.
    BareLinux(BareMachine::Options options, const BareLinuxFiles& files,
              std::string_view commandLine, std::string_view script);

    // Runs all processors until the console has shown `text`, and stops them. False when the kernel
    // has panicked, the processor has shut down or the time is up.
    [[nodiscard]] bool RunUntil(std::string_view text, std::chrono::seconds limit);
    // For a debugger outside the guest.
    void Debug(const kvm_guest_debug& request);
    // Goes on in a new machine.
    void MoveTo(BareEngine engine);
    const std::string& Console() const { return console_; }

  private:
    void Serve(int vcpu);
    uint32_t ReadPort(uint16_t port);
    void WritePort(uint16_t port, uint8_t value);
    void SetSerialInterrupt(bool pending);

    BareMachine::Options options_;
    std::unique_ptr<BareMachine> machine_;

    std::mutex lock_;  // guards the rest
    std::condition_variable changed_;
    std::string console_;
    std::string awaited_;
    bool shutDown_ = false;
    uint8_t serialRegisters_[8] = {};
    bool serialInterrupt_ = false;  // the transmitter is empty, and the guest hasn't asked yet
};
