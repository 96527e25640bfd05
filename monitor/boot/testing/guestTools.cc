// For tests: plays the tools in a Linux guest, through the machine's backdoor. A program of its
// own, which runs in the guest as root. Without arguments it tells what it can do.
//
// The service gives the machine all files of the guest. Before a snapshot it runs /tmp/quiesce, if
// there is one, and says that all is at rest. It asks for the snapshot's disks if /tmp/wantsDisks
// exists. When it hears of the snapshot it runs /tmp/snapshotDone with their UUIDs, and names
// /tmp/manifest if that is there.
//
// MANNERS are those of a program that can't be trusted: "wrong" answers, "twice", "never", "late"
// (after 8 seconds). A machine that asks for the programs that it has started hears
// "PID=NUMBER EXIT=NUMBER;" of each.
#include <sys/io.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/utsname.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <functional>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "monitor/boot/testing/guestFiles.h"
#include "monitor/boot/testing/guestHgfs.h"
#include "monitor/boot/testing/guestSVGA.h"
#include "monitor/boot/testing/guestVMCI.h"

namespace {

constexpr char kUsage[] = R"(usage: guestTools ...
  serve toolbox [MANNERS]   registers as an application and obeys the machine
  rpc COMMAND               sends a command, prints the answer, fails if that does
  info                      tells the machine about the guest
  noise COUNT SEED          random steps and messages on every channel
  flood SECONDS COMMAND...  sends these commands over and over, as fast as it can
  vmci                      asks the machine for its context by a datagram
  vmciNoise COUNT SEED      random datagrams, and queues with random indexes
  echo PORT BYTES           connects to the machine, and sends back what comes
  listen PORT BYTES         the same when the machine has connected
  vsockRpc COMMAND [FILE]   as rpc, over a socket; again when there is the file
  clipboard                 offers the user's clipboard, /tmp/clipboard
  hgfs get CHANNEL FROM TO  copies a tree out of a shared folder ("name/file")
  hgfs put CHANNEL FROM TO  and into one
  hgfs resize CHANNEL NAME BYTES
  hgfs noise CHANNEL COUNT SEED WORD NAME...   random requests about these files;
                                               counts the replies that have the word in them
  svga TAPE MEMORY PART     plays a part of a tape on the graphics adapter
  svgaOff MEMORY            gives the screen back to the console
CHANNEL is "rpc" or "vmci".
)";

// ---- The backdoor ------------------------------------------------------------------------------

constexpr uint32_t kMagic = 0x51455668;
constexpr uint32_t kPort = 0x5658;
constexpr uint32_t kHBPort = 0x5659;
constexpr uint32_t kMessageCommand = 30;

struct Registers {
    uint32_t eax, ebx, ecx, edx, esi, edi;
};

void Access(Registers* r) {
    asm volatile("inl %%dx, %%eax"
                 : "+a"(r->eax), "+b"(r->ebx), "+c"(r->ecx), "+d"(r->edx), "+S"(r->esi),
                   "+D"(r->edi)
                 :
                 : "memory");
}

// Moves a buffer whose pages are there. Returns what EBX holds then.
uint32_t SendBuffer(uint32_t channel, const uint32_t cookie[2], const void* buffer, size_t size) {
    uint64_t rbx = 1 << 16;
    uint64_t rcx = size;
    const void* rsi = buffer;
    uint64_t rbp = cookie[0];
    asm volatile(
        "xchg %%rbp, %[rbp]\n"
        "cld\n"
        "rep outsb\n"
        "xchg %%rbp, %[rbp]\n"
        : "+b"(rbx), "+c"(rcx), "+S"(rsi), [rbp] "+r"(rbp)
        : "a"(kMagic), "d"(kHBPort | channel << 16), "D"(uint64_t{cookie[1]})
        : "memory", "cc");
    return static_cast<uint32_t>(rbx);
}
uint32_t ReceiveBuffer(uint32_t channel, const uint32_t cookie[2], void* buffer, size_t size) {
    uint64_t rbx = 1 << 16;
    uint64_t rcx = size;
    void* rdi = buffer;
    uint64_t rbp = cookie[1];
    asm volatile(
        "xchg %%rbp, %[rbp]\n"
        "cld\n"
        "rep insb\n"
        "xchg %%rbp, %[rbp]\n"
        : "+b"(rbx), "+c"(rcx), "+D"(rdi), [rbp] "+r"(rbp)
        : "a"(kMagic), "d"(kHBPort | channel << 16), "S"(uint64_t{cookie[0]})
        : "memory", "cc");
    return static_cast<uint32_t>(rbx);
}

// ---- Messages ----------------------------------------------------------------------------------

enum Step : uint32_t { OPEN, SEND_SIZE, SEND, RECEIVE_SIZE, RECEIVE, RECEIVE_STATUS, CLOSE };
enum Status : uint32_t { SUCCESS = 1, HAS_MESSAGE = 2, CHECKPOINT = 0x10, BULK = 0x80 };

class Channel {
  public:
    explicit Channel(std::string_view protocol) {
        memcpy(&protocol_, protocol.data(), sizeof protocol_);
    }
    ~Channel() { Close(); }
    Channel(const Channel&) = delete;
    Channel& operator=(const Channel&) = delete;

    bool IsOpen() const { return isOpen_; }
    bool Open() {
        Registers r = {kMagic, protocol_ | 0x80000000, kMessageCommand | OPEN << 16, kPort, 0, 0};
        Access(&r);
        isOpen_ = (r.ecx >> 16 & SUCCESS) != 0;
        id_ = r.edx >> 16;
        cookie_[0] = r.esi;
        cookie_[1] = r.edi;
        return isOpen_;
    }
    void Close() {
        if (isOpen_) {
            Do(CLOSE, 0);
            isOpen_ = false;
        }
    }

    bool Send(std::string_view message) {
        const uint32_t status = Do(SEND_SIZE, static_cast<uint32_t>(message.size())).ecx >> 16;
        if ((status & SUCCESS) == 0) {
            return false;
        }
        if ((status & BULK) != 0 && message.size() > 64) {
            return (SendBuffer(id_, cookie_, message.data(), message.size()) >> 16 & 1) != 0;
        }
        for (size_t i = 0; i < message.size(); i += 4) {
            uint32_t bytes = 0;
            memcpy(&bytes, message.data() + i, std::min<size_t>(4, message.size() - i));
            if ((Do(SEND, bytes).ecx >> 16 & SUCCESS) == 0) {
                return false;
            }
        }
        return true;
    }

    // False when the channel doesn't work any more; `message` is empty when there is none.
    bool Receive(std::optional<std::string>* message) {
        message->reset();
        const Registers size = Do(RECEIVE_SIZE, 0);
        const uint32_t status = size.ecx >> 16;
        if ((status & SUCCESS) == 0 || (status & HAS_MESSAGE) == 0) {
            return (status & SUCCESS) != 0;
        }
        std::string text(size.ebx, '\0');
        if ((status & BULK) != 0 && text.size() > 64) {
            if ((ReceiveBuffer(id_, cookie_, text.data(), text.size()) >> 16 & 1) == 0) {
                return false;
            }
        } else {
            for (size_t i = 0; i < text.size(); i += 4) {
                const Registers payload = Do(RECEIVE, 1);
                if ((payload.ecx >> 16 & SUCCESS) == 0) {
                    return false;
                }
                memcpy(text.data() + i, &payload.ebx, std::min<size_t>(4, text.size() - i));
            }
        }
        *message = text;
        return (Do(RECEIVE_STATUS, 1).ecx >> 16 & SUCCESS) != 0;
    }

  private:
    Registers Do(Step step, uint32_t argument) const {
        Registers r = {kMagic,     argument,  kMessageCommand | step << 16, kPort | id_ << 16,
                       cookie_[0], cookie_[1]};
        Access(&r);
        return r;
    }

    uint32_t protocol_ = 0;
    bool isOpen_ = false;
    uint32_t id_ = 0;
    uint32_t cookie_[2] = {};
};

// Sends a command to the machine. The answer begins with "1 " for success.
std::string Ask(const std::string& command) {
    for (int attempt = 0; attempt < 5; ++attempt) {  // a checkpoint can come between
        Channel channel("RPCI");
        std::optional<std::string> answer;
        if (channel.Open() && channel.Send(command) && channel.Receive(&answer) && answer) {
            return *answer;
        }
        usleep(100'000);
    }
    return "0 no answer";
}

// ---- What the machine asks for -----------------------------------------------------------------

std::map<pid_t, int> programs;         // -1 while it runs
std::map<pid_t, std::string> reports;  // the ids of the requests that want to know the end

pid_t StartProgram(const std::string& program, const std::string& arguments) {
    const pid_t pid = fork();
    if (pid == 0) {
        const std::string line = program + " " + arguments;
        execl("/bin/sh", "sh", "-c", line.c_str(), nullptr);
        _exit(127);
    }
    programs[pid] = -1;
    return pid;
}

void ReapPrograms() {
    int status;
    for (pid_t pid; (pid = waitpid(-1, &status, WNOHANG)) > 0;) {
        const int code = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
        programs[pid] = code;
        if (const auto report = reports.find(pid); report != reports.end()) {
            Ask("Run_Program_Done " + report->second + " 0 0 " + std::to_string(code) + " " +
                std::to_string(pid));
            reports.erase(report);
        }
    }
}

std::string ListPrograms() {
    std::string list;
    for (const auto& [pid, code] : programs) {
        list += "PID=" + std::to_string(pid) + " EXIT=" + std::to_string(code) + ";";
    }
    return list;
}

template <typename T>
T Read(std::string_view message, size_t offset) {
    T value = 0;
    if (offset + sizeof value <= message.size()) {
        memcpy(&value, message.data() + offset, sizeof value);
    }
    return value;
}
std::string ReadText(std::string_view message, size_t offset) {
    return offset < message.size() ? message.substr(offset).data() : "";
}

// A client's request, as the machine passes it on.
std::string Obey(const std::string& id, std::string_view request) {
    enum { RUN_PROGRAM = 4, GET_STATE = 62, CHECK_USER = 78, START_PROGRAM = 185, LIST = 186 };
    const auto command = Read<int32_t>(request, 23);
    switch (command) {
        case RUN_PROGRAM: {  // options, sizes of the program's name and of its arguments, the texts
            const std::string program = ReadText(request, 63);
            const pid_t pid = StartProgram(program, ReadText(request, 64 + program.size()));
            if ((Read<uint32_t>(request, 51) & 1) == 0) {
                reports[pid] = id;
            }
            return "0 0 " + std::to_string(pid);
        }
        case START_PROGRAM: {
            const std::string program = ReadText(request, 72);
            const std::string arguments =
                Read<uint32_t>(request, 56) != 0 ? ReadText(request, 73 + program.size()) : "";
            return "0 0 " + std::to_string(StartProgram(program, arguments));
        }
        case LIST:
            return "0 0 " + ListPrograms();
        case CHECK_USER:
        case GET_STATE:
            return "0 0 ";
        default:
            return "6 0 ";  // not supported
    }
}

void RunScript(const std::string& path, std::string_view arguments = {}) {
    if (access(path.c_str(), F_OK) == 0) {
        (void)!system(("sh " + path + std::string(arguments)).c_str());
    }
}

void TellBackup(const std::string& event) { Ask("vmbackup.eventSet " + event); }

void Announce() {
    for (const char* command :
         {"tools.capability.statechange", "tools.capability.softpowerop_retry",
          "tools.capability.hgfs_server toolbox 1", "tools.capability.features 4=1 7=0 17=1 x 18=1",
          "tools.capability.resolution_set 1"}) {
        Ask(command);
    }
}

// ---- The clipboard -----------------------------------------------------------------------------

// Packets have 14 words before their data: the command, sender, kind, session, status, 6 params,
// and three sizes. A clipboard is a list of formats, of which the first is text.
enum ClipboardCommand : uint32_t { PING = 1, ASK = 2000, GET = 2002, PUT = 2003 };

std::string ClipboardPacket(uint32_t command, uint32_t session, const std::string& data) {
    constexpr uint32_t kCopyPaste = 2;
    const auto size = static_cast<uint32_t>(data.size());
    const uint32_t words[14] = {command, 1, kCopyPaste, session, 0,    4, 0,
                                0,       0, 0,          0,       size, 0, size};
    return std::string(reinterpret_cast<const char*>(words), sizeof words) + data;
}

// Takes the host's text, or sends the user's own.
void UseClipboard(std::string_view packet) {
    constexpr size_t kText = 56 + 4 + 1;
    const char* const path = "/tmp/clipboard";
    if (Read<uint32_t>(packet, 0) == GET) {
        std::ofstream(path) << packet.substr(kText + 4, Read<uint32_t>(packet, kText));
    } else if (Read<uint32_t>(packet, 0) == ASK) {
        std::stringstream text;
        text << std::ifstream(path).rdbuf();
        const auto size = static_cast<uint32_t>(text.str().size());
        std::string clipboard("\x0B\0\0\0\1", 5);
        clipboard.append(reinterpret_cast<const char*>(&size), sizeof size);
        clipboard += text.str() + std::string(9 * 5 + 1, '\0');
        Ask("copypaste.transport " + ClipboardPacket(PUT, Read<uint32_t>(packet, 12), clipboard));
    }
}

int OfferClipboard() {
    for (const std::string& command : {std::string("tools.capability.dnd_version 4"),
                                       std::string("tools.capability.copypaste_version 4"),
                                       std::string("qev.capability.dnd_version"),
                                       "copypaste.transport " + ClipboardPacket(PING, 0, "")}) {
        printf("%s\n", Ask(command).c_str());
    }
    return 0;
}

struct Reaction {
    std::string answer;
    std::function<void()> afterwards = {};  // when the machine has the answer
};

Reaction ChangeState(int change, const char* command) {
    return {"OK ", [=] {
                const bool ok = access("/tmp/refuse", F_OK) != 0;
                Ask("tools.os.statechange.status " + std::string(ok ? "1 " : "0 ") +
                    std::to_string(change));
                if (ok && *command != '\0') {
                    (void)!system(command);
                }
            }};
}

// A backup's steps (management/tools/backup/toolsBackup.h).
Reaction Quiesce() {
    return {"OK ", [] {
                RunScript("/tmp/quiesce");
                const bool wantsDisks = access("/tmp/wantsDisks", F_OK) == 0;
                TellBackup("prov.snapshotCommit 0 " + std::string(wantsDisks ? "true" : "false"));
            }};
}
Reaction EndQuiesce(std::string_view uuids) {
    return {"OK ", [=, arguments = std::string(uuids)] {
                RunScript("/tmp/snapshotDone", arguments);
                if (access("/tmp/manifest", F_OK) == 0) {
                    TellBackup("req.manifest 0 /tmp/manifest");
                }
                TellBackup("req.done 0");
            }};
}

Reaction React(const std::string& application, std::string_view message) {
    constexpr std::string_view kRelay = "Jol_1_Relayed_Command \"";
    const std::string_view command =
        message.substr(0, message.find_first_of(std::string_view(" \0", 2)));
    if (command == "reset") {
        return {"OK ATR " + application};
    }
    if (command == "ping") {
        return {"OK "};
    }
    if (command == "Capabilities_Register") {
        return {"OK ", application == "toolbox" ? std::function<void()>(Announce) : nullptr};
    }
    if (command == "OS_Halt") {
        return ChangeState(1, "sync; poweroff");
    }
    if (command == "OS_Reboot") {
        return ChangeState(2, "sync; reboot");
    }
    if (command == "OS_PowerOn") {
        return ChangeState(3, "");
    }
    if (command == "OS_Resume") {
        return ChangeState(4, "");
    }
    if (command == "OS_Suspend") {
        return ChangeState(5, "");
    }
    if (message.starts_with(kRelay)) {
        const size_t end = message.find('"', kRelay.size());
        return {"OK " + Obey(std::string(message.substr(kRelay.size(), end - kRelay.size())),
                             message.substr(std::min(end + 2, message.size())))};
    }
    if (command == "copypaste.transport") {
        const std::string packet(message.substr(command.size() + 1));
        return {"OK ", [packet] { UseClipboard(packet); }};
    }
    if (command == "f") {
        return {"OK " + ServeFiles(message.substr(2))};
    }
    if (command == "vmbackup.start" || command == "vmbackup.startWithOpts") {
        return Quiesce();
    }
    if (command == "vmbackup.snapshotDone") {
        return EndQuiesce(message.substr(command.size()));
    }
    if (command == "vmbackup.snapshotCompleted" || command == "vmbackup.abort") {
        return {"OK ", [] { TellBackup("req.done 0"); }};
    }
    if (command == "Run_Program") {  // "ID" "PROGRAM ARGUMENTS"
        const size_t start = message.find("\" \"") + 3;
        StartProgram(std::string(message.substr(start, message.rfind('"') - start)), "");
        return {"OK "};
    }
    if (command == "upgrader.run") {
        return {"OK ", [] { Ask("toolinstall.end 1"); }};
    }
    if (command == "sskelp.get.bitmap") {  // for a machine whose guest is to pass for Windows
        return {"OK c:\\bitmap"};
    }
    if (command == "deployPkg.begin") {
        return {"OK /tmp/"};
    }
    if (command == "deployPkg.deploy") {
        return {"OK ", [] { Ask("deployPkg.update.state 5"); }};
    }
    if (command == "Time_Synchronize" || command == "Set_Option") {
        return {"OK "};
    }
    return {"OK Unknown command"};
}

void Note(const std::string& application, std::string_view message) {
    if (FILE* const log = fopen(("/tmp/" + application + ".log").c_str(), "a")) {
        fprintf(log, "%.*s\n", static_cast<int>(strnlen(message.data(), message.size())),
                message.data());
        fclose(log);
    }
}

int Serve(const std::string& application, const std::string& manners) {
    Channel channel("TCLO");
    std::string answer;
    std::optional<std::string> message;
    while (true) {
        ReapPrograms();
        if (!channel.IsOpen() || !channel.Send(answer) || !channel.Receive(&message)) {
            answer.clear();
            channel.Close();
            if (!channel.Open()) {
                usleep(200'000);
            }
            continue;
        }
        if (!message) {
            answer.clear();
            usleep(100'000);
            continue;
        }
        Note(application, *message);
        Reaction reaction = React(application, *message);
        answer = reaction.answer;
        if (*message != "reset") {
            if (manners == "wrong") {
                answer = "Perhaps";
            } else if (manners == "late") {
                sleep(8);
            } else if (manners == "never") {
                pause();
            } else if (manners == "twice") {
                channel.Send(answer);
            }
        }
        while (reaction.afterwards) {
            if (!channel.Send(answer) || !channel.Receive(&message)) {
                message.reset();
            }
            reaction.afterwards();
            reaction = {};
            if (message) {  // the next command came with the acknowledgement
                Note(application, *message);
                reaction = React(application, *message);
            }
            answer = reaction.answer;
        }
    }
}

// ---- Information -------------------------------------------------------------------------------

void Append(std::string* bytes, uint64_t value, size_t size) {
    bytes->append(reinterpret_cast<const char*>(&value), size);
}

std::string Info(int type, const std::string& data) {
    return "SetGuestInfo  " + std::to_string(type) + " " + data;
}

std::string DescribeDisk(const char* path) {
    struct statvfs volume = {};
    statvfs(path, &volume);
    std::string record(1, 1);
    Append(&record, volume.f_bavail * volume.f_frsize, 8);
    Append(&record, volume.f_blocks * volume.f_frsize, 8);
    record += path;
    record.resize(1 + 116);
    return record;
}

std::string DescribeMemory() {
    std::string record(112, '\0');
    record[0] = 5;  // version
    const auto datum = [&](std::string_view bytes) {
        Append(&record, bytes.size(), 2);
        record += bytes;
    };
    Append(&record, 1 << 1 | 1 << 2 | 1 << 3 | 1 << 5 | 1 << 7, 4);
    datum(std::string_view("_tools/v1", 10));
    datum("\x07");  // id
    datum("\x02");  // type of the value
    datum("\x03");  // unit
    datum("\x2A");
    return record;
}

int TellInfo() {
    utsname system = {};
    uname(&system);
    for (const std::string& message :
         {Info(1, system.nodename), Info(3, DescribeDisk("/")), Info(4, system.release),
          Info(5, std::string(system.sysname) + " " + system.machine), Info(6, system.sysname),
          Info(7, std::to_string(time(nullptr) & 0xFFFF)), Info(8, DescribeMemory())}) {
        const std::string answer = Ask(message);
        printf("%s\n", answer.c_str());
    }
    return 0;
}

// ---- Noise -------------------------------------------------------------------------------------

int MakeNoise(int count, uint32_t seed) {
    static constexpr const char* kCommands[] = {"log",
                                                "info-get",
                                                "info-set",
                                                "machine.id.get",
                                                "qev.set_option",
                                                "qev.capability.unified_loop",
                                                "SetGuestInfo",
                                                "tools.capability.features",
                                                "tools.capability.unity",
                                                "tools.capability.guest_temp_directory",
                                                "tools.capability.statechange",
                                                "tools.os.statechange.status",
                                                "Run_Program_Done",
                                                "unity.window.contents.start",
                                                "unity.window.contents.chunk",
                                                "tools.unity.push.update",
                                                "ghi.guest.trayIcon.update",
                                                "tools.zudireriz.status",
                                                "GuestAppMonitor.Cmd.PostAppState",
                                                "tools.capability.hgfs_server",
                                                "guestCustomization.update.state",
                                                "OK ATR toolbox",
                                                "OK "};
    std::minstd_rand random(seed);
    const auto text = [&](size_t most) {
        std::string bytes(random() % most, '\0');
        for (char& byte : bytes) {
            byte = static_cast<char>(random() % 3 != 0 ? ' ' + random() % 95 : random());
        }
        return bytes;
    };
    for (int i = 0; i < count; ++i) {
        if (random() % 2 == 0) {  // a step out of order
            Registers r = {kMagic,
                           static_cast<uint32_t>(random() % 3 == 0 ? random() : random() % 70'000),
                           static_cast<uint32_t>(kMessageCommand | (random() % 8) << 16),
                           static_cast<uint32_t>(kPort | (random() % 9) << 16),
                           static_cast<uint32_t>(random()),
                           static_cast<uint32_t>(random())};
            if (random() % 4 == 0) {
                r.ebx = random() % 2 == 0 ? 0x49435052 : 0x4F4C4354;
                r.ecx = kMessageCommand;
            }
            Access(&r);
            continue;
        }
        Channel channel(random() % 4 == 0 ? "TCLO" : "RPCI");
        std::optional<std::string> answer;
        if (!channel.Open()) {
            continue;
        }
        for (unsigned round = random() % 4; round > 0; --round) {
            const char* const command = kCommands[random() % std::size(kCommands)];
            if (!channel.Send(command + std::string(" ") +
                              text(random() % 8 == 0 ? 60'000 : 200))) {
                break;
            }
            if (random() % 8 != 0 && !channel.Receive(&answer)) {
                break;
            }
        }
    }
    printf("quiet\n");
    return 0;
}

int Flood(int seconds, const std::vector<std::string>& commands) {
    Channel channel("RPCI");
    std::optional<std::string> answer;
    size_t count = 0;
    for (const time_t end = time(nullptr) + seconds; time(nullptr) < end; ++count) {
        if (!channel.IsOpen() && !channel.Open()) {
            return 1;
        }
        if (!channel.Send(commands[count % commands.size()]) || !channel.Receive(&answer)) {
            channel.Close();
        }
    }
    printf("%zu commands\n", count);
    return 0;
}

// ---- VMCI --------------------------------------------------------------------------------------

template <typename Port>
int Echo(Port port, size_t bytes) {
    guestVMCI::VMCIDevice device;
    guestVMCI::Socket socket(&device, port);
    std::vector<uint8_t> buffer(65'536);  // the client sends multiples of it
    for (size_t done = 0; done < bytes;) {
        const size_t length = std::min(buffer.size(), bytes - done);
        if (!socket.Read({buffer.data(), length}) || !socket.Write({buffer.data(), length})) {
            printf("closed after %zu\n", done);
            return 1;
        }
        done += length;
    }
    printf("echoed %zu\n", bytes);
    return 0;
}

// A packet is a length and typed fields (lib/dict/dataMap.h), all big-endian.
enum class Question { First, Last };
bool AskOverSocket(guestVMCI::Socket* socket, const std::string& command, Question question) {
    constexpr uint32_t kKind = 1, kPayload = 2, kInt64 = 1, kString = 2;
    std::vector<uint8_t> packet;
    const auto size = static_cast<uint32_t>(command.size());
    for (const uint32_t word : {28 + size, kInt64, kKind, 1u, 0u, kString, kPayload, size}) {
        guestVMCI::Append(&packet, __builtin_bswap32(word));
    }
    packet.insert(packet.end(), command.begin(), command.end());
    std::vector<uint8_t> answer(4);
    if (!socket->Write(packet)) {
        return false;
    }
    if (question == Question::Last) {
        socket->EndWriting();
    }
    if (!socket->Read(answer)) {
        return false;
    }
    answer.resize(__builtin_bswap32(guestVMCI::Get<uint32_t>(answer, 0)));
    if (!socket->Read(answer) || answer.size() < 12) {
        return false;
    }
    printf("%.*s\n", static_cast<int>(answer.size() - 12),
           reinterpret_cast<const char*>(answer.data() + 12));
    return true;
}

int AskOverSocket(const std::string& command, const std::string& file) {
    constexpr uint32_t kPort = 976;
    guestVMCI::VMCIDevice device;
    guestVMCI::Socket socket(&device, kPort);
    if (!AskOverSocket(&socket, command, Question::First)) {
        return 1;
    }
    fflush(stdout);
    while (!file.empty() && access(file.c_str(), F_OK) != 0) {
        usleep(10'000);
    }
    return file.empty() || AskOverSocket(&socket, command, Question::Last) ? 0 : 1;
}

int MakeVMCINoise(int count, uint32_t seed) {
    using namespace guestVMCI;
    std::minstd_rand random(seed);
    VMCIDevice device;
    const auto context = static_cast<uint32_t>(device.Send(0, 1, {}));
    const uint64_t handle = uint64_t{seed} << 32 | context;
    Queues queues(8192);
    for (int i = 0; i < count; ++i) {
        const Bytes plain = random() % 4 == 0 ? queues.AllocRequest(handle) : Bytes(random() % 80);
        Bytes payload = plain;
        for (uint8_t& byte : payload) {
            if (random() % 8 == 0) {
                byte = static_cast<uint8_t>(random() % 3 != 0 ? random() % 16 : random());
            }
        }
        // The machine writes to the pages that a request names, which could be this program's own.
        // So other numbers than those of the queues are beyond the guest's memory.
        constexpr size_t kPageNumbers = 40;
        for (size_t end = kPageNumbers + 4; end <= payload.size(); end += 4) {
            if (!std::equal(&payload[end - 4], &payload[end - 1] + 1, &plain[end - 4])) {
                payload[end - 1] = 0xFF;
            }
        }
        if (payload.size() == 32) {
            payload[0] = 1;
        }
        device.Send(0, random() % 17, payload);
        Datagram datagram;
        device.Receive(&datagram);
    }
    outl(1, device.Port() + 4);
    printf("context %s\n",
           device.Send(0, 1, {}) == static_cast<int32_t>(context) ? "kept" : "lost");
    return 0;
}

// ---- Shared folders ----------------------------------------------------------------------------

guestHgfs::Bytes AskOverRpc(const guestHgfs::Bytes& request) {
    static Channel channel("RPCI");
    std::optional<std::string> answer;
    const std::string command = "f " + std::string(request.begin(), request.end());
    if ((!channel.IsOpen() && !channel.Open()) || !channel.Send(command) ||
        !channel.Receive(&answer) || !answer || !answer->starts_with("1 ")) {
        channel.Close();
        return {};
    }
    return {answer->begin() + 2, answer->end()};
}

int UseHgfs(const std::vector<std::string>& arguments) {
    const guestHgfs::Transfer transfer =
        arguments[2] == "vmci" ? guestHgfs::AskOverVMCI : AskOverRpc;
    guestHgfs::Client client(transfer);
    if (arguments[1] == "get") {
        client.CopyOut(arguments[3], arguments[4]);
        printf("%d files\n", client.files);
    } else if (arguments[1] == "put") {
        client.CopyIn(arguments[3], arguments[4]);
        printf("%d files\n", client.files);
    } else if (arguments[1] == "resize") {
        client.Resize(arguments[3], strtoull(arguments[4].c_str(), nullptr, 10));
    } else if (arguments.size() > 6) {
        const guestHgfs::Noise noise = guestHgfs::MakeNoise(
            transfer, {arguments.begin() + 6, arguments.end()}, atoi(arguments[3].c_str()),
            static_cast<uint32_t>(atoi(arguments[4].c_str())), arguments[5]);
        printf("%d succeeded\n%d found\n", noise.succeeded, noise.found);
    }
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    const std::vector<std::string> arguments(argv + 1, argv + argc);
    const std::string mode = argc > 1 ? arguments[0] : "";
    if (iopl(3) != 0) {
        perror("iopl");
        return 1;
    }
    if (mode == "serve" && argc > 2) {
        return Serve(arguments[1], argc > 3 ? arguments[2] : "");
    }
    if (mode == "rpc" && argc > 2) {
        const std::string answer = Ask(arguments[1]);
        printf("%s\n", answer.c_str());
        return answer.starts_with("1") ? 0 : 1;
    }
    if (mode == "clipboard") {
        return OfferClipboard();
    }
    if (mode == "info") {
        return TellInfo();
    }
    if (mode == "noise" && argc > 3) {
        return MakeNoise(atoi(argv[2]), static_cast<uint32_t>(atoi(argv[3])));
    }
    if (mode == "flood" && argc > 3) {
        return Flood(atoi(argv[2]), {arguments.begin() + 2, arguments.end()});
    }
    if (mode == "hgfs" && argc > 5) {
        return UseHgfs(arguments);
    }
    alarm(300);  // a machine that doesn't answer ends the program
    if (mode == "vmci") {
        const guestVMCI::VMCIDevice device;
        printf("context %d\n", device.Send(0, 1, {}));
        return 0;
    }
    if (mode == "svga" && argc > 4) {
        return guestSVGA::Play(arguments[1], strtoull(argv[3], nullptr, 0), atoi(argv[4]));
    }
    if (mode == "svgaOff" && argc > 2) {
        guestSVGA::Adapter(strtoull(argv[2], nullptr, 0)).Stop();
        return 0;
    }
    if (mode == "vmciNoise" && argc > 3) {
        return MakeVMCINoise(atoi(argv[2]), static_cast<uint32_t>(atoi(argv[3])));
    }
    if (mode == "echo" && argc > 3) {
        return Echo(static_cast<uint32_t>(atoi(argv[2])), strtoul(argv[3], nullptr, 10));
    }
    if (mode == "listen" && argc > 3) {
        return Echo(guestVMCI::Listen{static_cast<uint32_t>(atoi(argv[2]))},
                    strtoul(argv[3], nullptr, 10));
    }
    if (mode == "vsockRpc" && argc > 2) {
        return AskOverSocket(arguments[1], argc > 3 ? arguments[2] : "");
    }
    fputs(kUsage, stderr);
    return 2;
}
