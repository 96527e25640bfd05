// Debian's kernel with the smaller devices of the platform: their state survives a suspend, and a
// reset sets them back.
#include <gmock/gmock.h>
#include <signal.h>

#include <cstdlib>
#include <fstream>

#include "monitor/boot/testing/linuxGuest.h"

using testing::HasSubstr;

namespace {

// Stands in for the driver of the host's management engine. Its one client is a watchdog, which
// confirms when it is started, and notes every message in a file.
constexpr char ENGINE[] = R"(
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

static const uint8_t kWatchdog[16] = {0x6F, 0x9A, 0xB7, 0x05, 0x28, 0x46, 0x7F, 0x4D,
                                      0x89, 0x9D, 0xA9, 0x15, 0x14, 0xCB, 0x32, 0xAB};
static bool isEngine[65536];  // by descriptor

static void Serve(int fd) {
    uint8_t message[64];
    while (read(fd, message, sizeof message) > 0) {
        FILE* const notes = fopen(getenv("ENGINE_NOTES"), "a");
        fprintf(notes, "%s\n", message[2] == 0x13 ? "start" : "stop");
        fclose(notes);
        const uint8_t started[] = {message[0], 4, 0x83, 0x10, 0, 0};
        if (message[2] == 0x13 && write(fd, started, sizeof started) < 0) {
            break;
        }
    }
    close(fd);
}

extern "C" int open64(const char* path, int flags, ...) {
    va_list arguments;
    va_start(arguments, flags);
    const int mode = va_arg(arguments, int);
    va_end(arguments);
    if (strcmp(path, "/dev/heci") != 0) {
        return reinterpret_cast<decltype(&open64)>(dlsym(RTLD_NEXT, "open64"))(path, flags, mode);
    }
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) {
        return -1;
    }
    fcntl(ends[0], F_SETFL, O_NONBLOCK);
    std::thread(Serve, ends[1]).detach();
    isEngine[ends[0]] = true;
    return ends[0];
}

extern "C" off64_t lseek64(int fd, off64_t offset, int whence) noexcept {
    const off64_t result =
        reinterpret_cast<decltype(&lseek64)>(dlsym(RTLD_NEXT, "lseek64"))(fd, offset, whence);
    return result == -1 && fd >= 0 && isEngine[fd] ? 0 : result;
}

extern "C" int ioctl(int fd, unsigned long request, ...) noexcept {
    struct [[gnu::packed]] Argument {
        uint32_t size;
        uint8_t* data;
    };
    va_list arguments;
    va_start(arguments, request);
    auto* const argument = va_arg(arguments, Argument*);
    va_end(arguments);
    switch (request) {
        case 0xC00C4820:
            memset(argument->data, 0, argument->size);
            argument->data[0] = 1 << 1;
            return 0;
        case 0xC00C4821:
            memset(argument->data, 0, argument->size);
            memcpy(argument->data, kWatchdog, sizeof kWatchdog);
            argument->data[16] = 2;   // version
            argument->data[17] = 1;   // connections
            argument->data[20] = 64;  // bytes of a message
            return 0;
        case 0xC00C4801:
            return memcmp(argument->data, kWatchdog, sizeof kWatchdog) == 0 ? 0 : -1;
        default:
            return reinterpret_cast<decltype(&ioctl)>(dlsym(RTLD_NEXT, "ioctl"))(fd, request,
                                                                                 argument);
    }
}
)";

// Compiles ENGINE into a shared library in a directory of its own. A machine started with that
// library in LD_PRELOAD opens /dev/heci and gets one end of a socket pair, whose other end Serve
// answers from a thread inside the machine's own process.
class LinuxPeriphery : public testing::Test {
  protected:
    LinuxPeriphery() {
        std::ofstream(directory_.Path("engine.cc")) << ENGINE;
        EXPECT_TRUE(
            RunOnHost("c++ -shared -fPIC -o " + library_ + " " + directory_.Path("engine.cc")));
        // Serve looks this up in the machine's process for every message, so it must be in the
        // environment before the machine starts.
        setenv("ENGINE_NOTES", directory_.Path("notes").c_str(), 1);
    }
    // A failed ASSERT between setenv and unsetenv leaves the test at once. Clearing the variable
    // here keeps later tests from starting their processes with this library.
    ~LinuxPeriphery() override { unsetenv("LD_PRELOAD"); }

    // Removes what it has read, so each call gives just the messages since the last one. Serve
    // opens the file anew for each message, which creates it again. If RunOnHost gives nothing,
    // the result is empty.
    std::string TakeNotes() const {
        return RunOnHost("cat " + directory_.Path("notes") + "; rm " + directory_.Path("notes"))
            .value_or("");
    }

    const TestDirectory directory_;
    // Built from directory_, so it must be declared after it: members are initialized in the order
    // of their declaration.
    const std::string library_ = directory_.Path("engine.so");
};

TEST_F(LinuxPeriphery, KeepsItsStateInASuspendAndLosesItInAReset) {
    SKIP_WITHOUT_LINUX();
    LinuxGuest guest(LinuxGuest::kOnAHCI + R"(
heci.present = TRUE
smc.present = TRUE
nvdimm0.present = TRUE
mem.hotadd = TRUE
parallel0.present = TRUE
parallel0.fileType = file
parallel0.fileName = printed
signal.suspendOnHUP = TRUE
)");
    // Set only around the start: the machine's process inherits the variable, but the commands
    // that RunOnHost starts later must not.
    setenv("LD_PRELOAD", library_.c_str(), 1);
    ASSERT_TRUE(guest.Boot());
    unsetenv("LD_PRELOAD");

    // Opening a watchdog starts it. The letter V tells Linux that the close is meant, so that it
    // stops the watchdog then instead of letting it run on. One use is thus one start and one
    // stop.
    constexpr char kUseWatchdog[] = "echo -n V >/dev/watchdog0";
    guest.Run("modprobe mei_wdt; until [ -e /dev/watchdog0 ]; do sleep 0.1; done");
    guest.Run(kUseWatchdog);
    // The first pair comes from the driver itself, while it is loaded and tries the watchdog. The
    // second is the use above.
    EXPECT_EQ("start\nstop\nstart\nstop\n", TakeNotes());

    // The key MSDW gets the value 7; then half a command to read it.
    constexpr char kToPort[] =
        "put() { printf \"$2\" | dd of=/dev/port bs=1 seek=$(($1)) 2>/dev/null; }; "
        "get() { dd if=/dev/port bs=1 count=1 skip=$(($1)) 2>/dev/null | od -An -tu1; }; "
        "data() { for byte in $*; do put 0x300 $byte; done; }; ";
    // Port 0x304 takes the command, 0x11 to write and 0x10 to read. Port 0x300 takes the key's
    // four letters, the length 1 and the value 7. The read stops after two letters, so the suspend
    // finds the device in the middle of a command.
    guest.Run(std::string(kToPort) +
              R"(put 0x304 '\x11'; data M S D W '\x01' '\x07'; put 0x304 '\x10'; data M S)");
    guest.Run("devmem 0xFE803C00 32 5");  // selects an NVDIMM

    // Prints 108,894 bytes in the background, so that Run returns while they are still on their
    // way. The file /tmp/printed appears only once all have been written to the port.
    guest.Run("modprobe -a parport_pc lp; (seq 20000 >/dev/lp0; touch /tmp/printed) & true");
    const std::string printed = guest.Path("printed");
    // Waits for the first output on the host, so that the suspend falls into the printing and not
    // before it.
    EXPECT_TRUE(RunOnHost("until [ -s " + printed + " ]; do sleep 0.01; done"));

    kill(guest.Pid(), SIGHUP);
    ASSERT_EQ(0, guest.Wait());
    // The resumed machine is a new process, which needs the library again. Without it, the open of
    // /dev/heci would go to the host.
    setenv("LD_PRELOAD", library_.c_str(), 1);
    ASSERT_TRUE(guest.Start());
    unsetenv("LD_PRELOAD");
    // Sends the rest of the key and the length, but no new command: 7 comes back only if the
    // command and its first two letters were kept along with the value. od pads the number to four
    // columns.
    EXPECT_EQ("   7\n", guest.Run(std::string(kToPort) + R"(data D W '\x01'; get 0x300)"));
    EXPECT_EQ("0x00000005\n", guest.Run("devmem 0xFE803C00"));
    guest.Run("until [ -e /tmp/printed ]; do sleep 0.1; done");
    // The output from before and after the suspend must join without a gap or a repeated byte,
    // since cmp also fails when one side is longer.
    EXPECT_TRUE(RunOnHost("seq 20000 | cmp - " + printed));
    // The driver connects to the engine again.
    guest.Run("until [ -e /dev/watchdog0 ]; do sleep 0.1; done");
    // Drops whatever the driver sent when it connected again, so that the next notes hold the one
    // use alone.
    TakeNotes();
    guest.Run(kUseWatchdog);
    EXPECT_EQ("start\nstop\n", TakeNotes());

    // The drivers don't hear of this reset.
    guest.Send("echo b >/proc/sysrq-trigger\n");
    // Sent rather than run, as the shell that would report the end is gone at once. The same
    // process goes on with the library loaded, so LD_PRELOAD isn't needed here.
    ASSERT_TRUE(guest.AwaitShell());
    // Begins with the command this time, because the reset also ends a command that was under way.
    // The key is back to 0 from the 7 written above.
    EXPECT_EQ("   0\n", guest.Run(std::string(kToPort) +
                                  R"(put 0x304 '\x10'; data M S D W '\x01'; get 0x300)"));
    // The driver reports this state once it has finished its handshake with the engine, which the
    // reset had cut off without a goodbye.
    EXPECT_EQ("ENABLED", guest.Run("cat /sys/class/mei/mei0/dev_state"));
    guest.ExpectCleanLog();
    guest.PowerOff();
}

}  // namespace
