// A session with gdb itself, on a machine of a few bytes that only knows how to step over NOPs.
#include "lib/gdbServer/gdbServer.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <set>
#include <thread>
#include <vector>

namespace {

using testing::HasSubstr;

// The machine's 4096 bytes of memory start here. The gdb commands and the packets in the tests
// spell out addresses from this range as literals, so they have to change along with it.
constexpr uint64_t kMemoryAddress = 0xffffffff81000000;

// Every thread number gives the same registers and memory. Resume runs to its end before it
// returns and leaves only a note in hasStopped. It is called from within GdbSession::Receive, so
// whoever called Receive has to pass the stop on with ReportStop.
class NopMachine : public GdbTarget {
  public:
    NopMachine() : _memory(4096, 0x90) {
        _registers.rip = kMemoryAddress;
        // Index 3 is BX in encoding order, so gdb shows this value as $rbx.
        _registers.general[3] = 0x1122334455667788;
        _registers.flags = 0x202;
        // One value on the x87 stack: 1.0.
        constexpr uint8_t kControl[] = {0x7f, 0x03, 0x00, 0x38, 0x80};
        // The lowest byte comes first: the last two bytes make 0x3fff and the eight before them
        // 0x8000000000000000, as the expected line for R7 shows. FXSAVE keeps the top of the x87
        // stack at offset 32.
        constexpr uint8_t kOne[] = {0, 0, 0, 0, 0, 0, 0, 0x80, 0xff, 0x3f};
        std::ranges::copy(kControl, _registers.fx.begin());
        std::ranges::copy(kOne, _registers.fx.begin() + 32);
    }

    int ThreadCount() const override { return 2; }
    std::string ThreadName(int thread) const override { return "CPU " + std::to_string(thread); }
    GdbRegisters ReadRegisters(int) override { return _registers; }
    void WriteRegisters(int, const GdbRegisters& registers) override { _registers = registers; }
    size_t ReadMemory(int, uint64_t address, std::span<uint8_t> bytes) override {
        const size_t count = Available(address, bytes.size());
        // With a count of 0 the address may lie far outside the memory, so the iterator stays at
        // the start instead of being moved out of the vector.
        std::copy_n(_memory.begin() + (count ? address - kMemoryAddress : 0), count, bytes.begin());
        return count;
    }
    // A write across the end stores what fits and returns the smaller count: 4 bytes at offset
    // 0xffe store 2.
    size_t WriteMemory(int, uint64_t address, std::span<const uint8_t> bytes) override {
        const size_t count = Available(address, bytes.size());
        std::copy_n(bytes.begin(), count, _memory.begin() + (count ? address - kMemoryAddress : 0));
        return count;
    }
    // Kind and length are ignored and nothing is refused, so the errors that the tests expect for
    // a length of 9 or 3 can't come from here.
    bool AddBreakpoint(int, GdbBreakpoint, uint64_t address, int) override {
        _breakpoints.insert(address);
        return true;
    }
    bool RemoveBreakpoint(GdbBreakpoint, uint64_t address, int) override {
        return _breakpoints.erase(address) != 0;
    }
    void RemoveAllBreakpoints() override { _breakpoints.clear(); }
    void Resume(GdbResume how, int thread) override {
        resumedThread = thread;
        // The first step is taken before breakpoints are looked at, so that continuing from a
        // breakpoint's address leaves it. After gdb's stepi, rip is at offset 1 and continue
        // counts it up to the breakpoint at 0x40. Without a breakpoint the run ends at the first
        // address behind the memory.
        do {
            _registers.rip++;
        } while (how == GdbResume::Continue && !_breakpoints.contains(_registers.rip) &&
                 Available(_registers.rip, 1));
        hasStopped = true;
    }
    void Interrupt() override { interrupts++; }
    void PowerOff() override {}
    std::string Monitor(int, std::string_view command) override {
        return "you said " + std::string(command) + "\n";
    }

    bool hasStopped = false;
    int resumedThread = 0;
    int interrupts = 0;

  private:
    size_t Available(uint64_t address, size_t size) const {
        // An address below the start wraps around to a huge offset, so one comparison rejects both
        // sides. Address 0 gives 0x7f000000, which is beyond 4096.
        const uint64_t offset = address - kMemoryAddress;
        return offset < _memory.size() ? std::min(size, _memory.size() - offset) : 0;
    }

    std::vector<uint8_t> _memory;
    GdbRegisters _registers;
    std::set<uint64_t> _breakpoints;
};

// Serves one connection, until gdb detaches, the connection ends or a call fails. A failed accept
// ends it too, as read then fails on the invalid descriptor.
void Serve(int listener) {
    const int connection = accept(listener, nullptr, nullptr);
    NopMachine machine;
    GdbSession session(&machine, GdbSession::Width::Code64);
    char bytes[1024];
    while (!session.IsDetached()) {
        const ssize_t count = read(connection, bytes, sizeof bytes);
        if (count <= 0) {
            break;
        }
        std::string output = session.Receive({bytes, size_t(count)});
        // Clearing the flag while reading it gives one stop report for each resume. The report
        // goes behind what Receive returned, so the acknowledgement of the resuming command
        // reaches gdb first.
        if (std::exchange(machine.hasStopped, false)) {
            output += session.ReportStop(GdbStop::Breakpoint, 1);
        }
        if (write(connection, output.data(), output.size()) != ssize_t(output.size())) {
            break;
        }
    }
    close(connection);
}

TEST(GdbServer, ServesGdb) {
    if (access("/usr/bin/gdb", X_OK) != 0) {
        GTEST_SKIP() << "gdb isn't installed";
    }
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    // The port stays 0, so that the system picks a free one; getsockname below reads it back for
    // gdb's command line.
    sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
    ASSERT_EQ(listen(listener, 1), 0);
    ASSERT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size), 0);
    std::thread server(Serve, listener);
    // Each p takes gdb's next $ number, while x takes none. A p added in the middle therefore
    // shifts the numbers in the expected texts below. The detach at the end is what lets Serve
    // leave its loop normally.
    const std::string command =
        "timeout 60 gdb -nx -batch -ex 'target remote localhost:" +
        std::to_string(ntohs(address.sin_port)) +
        "' -ex 'p/x $rbx' -ex 'stepi' -ex 'p/x $rip' -ex 'hbreak *0xffffffff81000040'"
        " -ex 'continue' -ex 'p/x $rip' -ex 'set $rax = 0x77' -ex 'p/x $rax'"
        " -ex 'set {int}0xffffffff81000100 = 0x12345678' -ex 'x/1xw 0xffffffff81000100'"
        " -ex 'p/x $xmm15.uint128' -ex 'info float' -ex 'set $ftag = 0x3fff' -ex 'p/x $ftag'"
        " -ex 'info threads' -ex 'p $eflags' -ex 'monitor hello' -ex "
        "detach 2>&1";
    std::string output;
    FILE* gdb = popen(command.c_str(), "r");
    ASSERT_TRUE(gdb);
    for (char line[512]; fgets(line, sizeof line, gdb);) {
        output += line;
    }
    pclose(gdb);
    // Wakes the server if it still waits in accept because gdb never connected; otherwise join
    // would wait forever.
    shutdown(listener, SHUT_RDWR);
    server.join();
    close(listener);
    for (const char* expected :
         {"$1 = 0x1122334455667788", "$2 = 0xffffffff81000001", "$3 = 0xffffffff81000040",
          "$4 = 0x77", "0xffffffff81000100:\t0x12345678", "$5 = 0x0",
          "=>R7: Valid   0x3fff8000000000000000 +1", "  R6: Empty", "$6 = 0x3fff",
          "Thread 2 ( Name: CPU 2)", "$7 = [ IF ]", "you said hello"}) {
        EXPECT_THAT(output, HasSubstr(expected));
    }
}

// Frames a payload with the sum of its bytes modulo 256 in two hex digits: "OK" is 0x4f + 0x4b =
// 0x9a and becomes "$OK#9a". Nothing is escaped, so a payload must not contain '#', '$' or '}'.
std::string Packet(const std::string& payload) {
    uint8_t sum = 0;
    for (char byte : payload) {
        sum += uint8_t(byte);
    }
    char digits[4];
    snprintf(digits, sizeof digits, "#%02x", sum);
    return "$" + payload + digits;
}

TEST(GdbServer, AnswersWhatIsWrong) {
    NopMachine machine;
    GdbSession session(&machine, GdbSession::Width::Code64);
    // The sum of "g" is 0x67, not 0, so the packet is refused and no reply follows.
    EXPECT_EQ(session.Receive("$g#00"), "-");
    // The checksum is right here; the length alone makes the session refuse it.
    EXPECT_EQ(session.Receive(Packet(std::string(2000, 'x'))), "-");
    EXPECT_EQ(session.Receive(Packet("unknown")), "+" + Packet(""));
    // A "-" from the debugger asks for the last packet again, which comes without another "+".
    EXPECT_EQ(session.Receive("-"), Packet(""));
    // These arrive intact, hence the "+", but can't be carried out: memory outside the machine,
    // fewer data bytes than announced, numbers missing or out of range, a thread beyond the two, a
    // breakpoint that was never set.
    for (const char* command :
         {"m0,4", "m", "Mffffffff81000000,4:00", "Mffffffff81000ffe,4:00000000", "P0=00", "G00",
          "p99", "Z0,0,9", "Z2,0,3", "Hg9", "H", "cxyz", "z0,0,1", "qRcmd,1"}) {
        EXPECT_EQ(session.Receive(Packet(command)), "+" + Packet("E00")) << command;
    }
}

// The debugger chooses a thread for steps or leaves that to the one that it looks at, and remembers
// it over stops.
TEST(GdbServer, StepsTheChosenThread) {
    NopMachine machine;
    GdbSession session(&machine, GdbSession::Width::Code64);
    // Sends the choices, steps, and returns the thread that the machine was told to step. The stop
    // is always reported for thread 1, which also makes that the thread being looked at for the
    // next call.
    const auto step = [&](std::initializer_list<const char*> choices) {
        for (const char* choice : choices) {
            EXPECT_EQ(session.Receive(Packet(choice)), "+" + Packet("OK"));
        }
        session.Receive(Packet("s"));
        EXPECT_EQ(session.Receive(Packet("g")), "+" + Packet("E00"));  // it runs
        session.ReportStop(GdbStop::Step, 1);
        return machine.resumedThread;
    };
    // Hc0 leaves the step to the thread chosen by Hg, which is 2. The stop then moves the view to
    // thread 1, so the next step without a choice goes there.
    EXPECT_EQ(step({"Hg2", "Hc0"}), 2);
    EXPECT_EQ(step({}), 1);
    // An explicit Hc2 wins over Hg1 and outlasts the stop in thread 1, so the second step is for 2
    // again. Hc-1 then gives the choice back to the thread being looked at.
    EXPECT_EQ(step({"Hg1", "Hc2"}), 2);
    EXPECT_EQ(step({}), 2);
    EXPECT_EQ(step({"Hc-1"}), 1);
}

// Ctrl-C and a breakpoint's stop may cross: the debugger then resumes the target by itself.
TEST(GdbServer, AnInterruptIsDueUntilATargetHasStoppedForIt) {
    // The machine's own hasStopped is ignored here: the test decides when a stop is reported and
    // for which reason.
    NopMachine machine;
    GdbSession session(&machine, GdbSession::Width::Code64);
    session.Receive("\x03" + Packet("c"));
    EXPECT_EQ(machine.interrupts, 1);
    session.Receive("\x03");
    // A breakpoint's stop doesn't settle the Ctrl-C before it, so the next "c" asks the machine
    // again and the count reaches 3. Only the stop reported as Interrupt settles it, after which
    // "c" asks for nothing.
    session.ReportStop(GdbStop::Breakpoint, 1);
    session.Receive(Packet("c"));
    EXPECT_EQ(machine.interrupts, 3);
    session.ReportStop(GdbStop::Interrupt, 1);
    session.Receive(Packet("c"));
    EXPECT_EQ(machine.interrupts, 3);
}

}  // namespace
