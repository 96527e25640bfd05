// The GDB remote serial protocol, as the debugged machine speaks it: bytes from the debugger in,
// bytes for it out. What is debugged is behind GdbTarget. Nothing here blocks, or knows sockets.
//
// A session starts with a stopped target. It stays stopped until a command calls
// GdbTarget::Resume; whoever stops it again says so with GdbSession::ReportStop. Until then the
// debugger can only interrupt it, detach and end it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// The registers of one virtual CPU that a debugger sees.
struct GdbRegisters {
    std::array<uint64_t, 16> general{};  // in the order of their encoding: AX, CX, DX, BX, SP, ...
    uint64_t rip = 0;                    // an offset in CS
    uint64_t csBase = 0;
    uint32_t flags = 0;
    std::array<uint16_t, 6> selectors{};        // ES, CS, SS, DS, FS, GS
    alignas(16) std::array<uint8_t, 512> fx{};  // as FXSAVE writes it
};

enum class GdbBreakpoint { Execute, Write, Access };
enum class GdbResume { Continue, Step };

// Threads are numbered from 1. All calls come from within GdbSession::Receive.
class GdbTarget {
  public:
    virtual ~GdbTarget() = default;
    virtual int ThreadCount() const = 0;
    virtual std::string ThreadName(int thread) const = 0;
    virtual GdbRegisters ReadRegisters(int thread) = 0;
    virtual void WriteRegisters(int thread, const GdbRegisters& registers) = 0;
    // Linear memory. Return how many bytes were there from the start.
    virtual size_t ReadMemory(int thread, uint64_t address, std::span<uint8_t> bytes) = 0;
    virtual size_t WriteMemory(int thread, uint64_t address, std::span<const uint8_t> bytes) = 0;
    // False if there is no room for another one, or none such to remove. Adding one twice is one.
    virtual bool AddBreakpoint(int thread, GdbBreakpoint kind, uint64_t address, int length) = 0;
    virtual bool RemoveBreakpoint(GdbBreakpoint kind, uint64_t address, int length) = 0;
    virtual void RemoveAllBreakpoints() = 0;
    virtual void Resume(GdbResume how, int thread) = 0;
    virtual void Interrupt() = 0;  // asks for a stop, which ReportStop tells later
    virtual void PowerOff() = 0;
    // What the debugger's user typed behind "monitor". Returns the text to show.
    virtual std::string Monitor(int thread, std::string_view command) = 0;
};

enum class GdbStop { Interrupt, Breakpoint, Step, Watchpoint };

class GdbSession {
  public:
    enum class Width { Code32, Code64 };
    // Without a description of the registers, debuggers take those of an ordinary program.
    enum class TargetXml { Yes, No };
    GdbSession(GdbTarget* target, Width width, TargetXml targetXml = TargetXml::Yes)
        : _target(*target),
          _is64(width == Width::Code64),
          _describes(targetXml == TargetXml::Yes) {}

    // Takes what the debugger sent, in pieces of any size. Returns what to send to it.
    std::string Receive(std::string_view bytes);

    // The target has stopped. Returns what to send to the debugger, which is nothing if it believes
    // the target stopped anyway. `watchAddress` is that of the watchpoint.
    std::string ReportStop(GdbStop reason, int thread, uint64_t watchAddress = 0);

    // What to send to have the debugger show a text. The target runs.
    std::string Print(std::string_view text);

    // The debugger believes the target to be stopped, or has asked for a stop.
    bool AwaitsStop() const { return !_isRunning || _wantsInterrupt; }

    // The debugger has detached: close the connection when all is sent.
    bool IsDetached() const { return _isDetached; }

  private:
    enum class State { Idle, Payload, Overflow, Checksum1, Checksum2 };

    void ReceiveByte(char byte, std::string* output);
    void Send(std::string_view payload, std::string* output);
    std::string StopReply() const;
    // The reply; nothing is sent for a command that resumes the target.
    void Run(std::string_view command, std::string* output);
    std::string Query(std::string_view command, std::string* output);
    std::string ReadAllRegisters() const;
    std::string WriteAllRegisters(std::string_view digits);
    std::string ReadRegister(std::string_view number) const;
    std::string WriteRegister(std::string_view arguments);
    std::string ReadMemory(std::string_view arguments) const;
    std::string WriteMemory(std::string_view arguments);
    std::string ChangeBreakpoint(std::string_view command);
    std::string SelectThread(std::string_view arguments);
    std::string Features(std::string_view arguments) const;
    std::string ThreadInformation(std::string_view arguments) const;
    bool Resume(GdbResume how, std::string_view address);

    GdbTarget& _target;
    const bool _is64;
    const bool _describes;
    bool _isRunning = false;
    bool _isDetached = false;
    // The user's Ctrl-C may meet a breakpoint's stop on its way. The debugger resumes the target by
    // itself if the breakpoint's condition is false, and then still expects the interrupt.
    bool _wantsInterrupt = false;
    State _state = State::Idle;
    std::string _command;
    std::string _lastPacket;
    int _attempts = 0;
    uint8_t _sum = 0;
    char _digit = 0;
    int _thread = 1;      // whose registers and memory are shown
    int _stepThread = 0;  // which one a step is for; 0: the one that is shown
    int _listedThreads = 0;
    GdbStop _stop = GdbStop::Breakpoint;
    uint64_t _watchAddress = 0;
};
