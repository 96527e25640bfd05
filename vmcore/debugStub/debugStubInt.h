// A debugger outside the guest: gdb attaches over TCP, and sees the virtual CPUs as threads.
//
//     debugStub.cc          the module: ports, connections, and the calls of the monitor
//     debugStubTarget.cc    registers, memory and breakpoints, for the protocol of lib/gdbServer
//     debugStubCommands.cc  what gdb's user types behind "monitor"
//     debugStubShared.h     what the monitor is told, and tells
//
// A machine has two instances, "guest32" and "guest64", each with a port of its own: gdb has to be
// told the width before it connects. All of it runs on the main thread, but for the monitor's calls
// (debugStub.cc), which it passes on.
//
// Settings: "debugStub.listen.guest64", and with ".remote" behind it for connections from other
// hosts; "debugStub.port.guest64"; the same for "guest32". "debugStub.hideBreakpoints"; for
// debuggers that trip over it, "debugStub.targetXML.enabled" turns the description of the registers
// off. "debugStub.allow" turns everything off. With "monitor.debugOnStartGuest64" the guest waits
// for gdb before its first instruction.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "lib/gdbServer/gdbServer.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/debugStub/debugStubShared.h"

// The guest as gdb sees it. The machine is stopped while it is used, but for Interrupt and for
// the removal of breakpoints.
class DebugStubTarget : public GdbTarget {
  public:
    // `hidesBreakpoints`: the processors' debug registers hold them, so that there are four. Else
    // INT3 instructions are written into guest memory.
    void Init(GdbSession::Width width, bool hidesBreakpoints);

    int ThreadCount() const override;
    std::string ThreadName(int thread) const override;
    GdbRegisters ReadRegisters(int thread) override;
    // Selectors stay as they are: their descriptors aren't the debugger's to load. So does the VM
    // flag, which gives them another meaning. Bits of MXCSR that the processor lacks stay clear.
    void WriteRegisters(int thread, const GdbRegisters& registers) override;
    size_t ReadMemory(int thread, uint64_t address, std::span<uint8_t> bytes) override;
    size_t WriteMemory(int thread, uint64_t address, std::span<const uint8_t> bytes) override;
    bool AddBreakpoint(int thread, GdbBreakpoint kind, uint64_t address, int length) override;
    bool RemoveBreakpoint(GdbBreakpoint kind, uint64_t address, int length) override;
    void RemoveAllBreakpoints() override;
    void Resume(GdbResume how, int thread) override;
    void Interrupt() override;
    void PowerOff() override;
    std::string Monitor(int thread, std::string_view command) override;

  private:
    uint64_t LinearBaseOf(int thread) const;

    GdbSession::Width width_ = GdbSession::Width::Code64;
    bool hidesBreakpoints_ = true;
};

// Whether the INT3 that a virtual CPU has met there is the stub's, or was: it may just have been
// removed. On the virtual CPU's thread.
bool DebugStubIsBreakpoint(int thread, uint64_t linearAddress);

// The stub's INT3 instructions aren't in guest memory while it is saved: whoever resumes the
// machine would have them without a debugger. They come back where the guest's code is still as it
// was. The machine is paused.
void DebugStubTakeOutINT3s();
void DebugStubPutBackINT3s();
// A guest that starts afresh uses the memory for something else. gdb can still remove them.
void DebugStubLoseINT3s();

// A machine that restarts in the process gets its breakpoints back. Those in guest memory are lost
// unless the guest goes on.
void DebugStubKeepBreakpoints();
void DebugStubRestoreBreakpoints();

// gdb no longer holds the machine, which is about to go on.
void DebugStubRelease();

// Returns the answer to what gdb's user has typed.
std::string DebugStubRunCommand(std::string_view command, const VCPUContext& context);
