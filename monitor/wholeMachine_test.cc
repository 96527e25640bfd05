// The example machine from its power-on to its end, all modules being the real ones. Only KVM is
// played, with a processor that knows the instructions of the example's guest and fetches them from
// the memory that KVM was given. Where the host has KVM, the machine runs there, too.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <map>
#include <string>
#include <thread>

#include "lib/aiomgr/aioMgr.h"
#include "lib/log/logTest.h"
#include "lib/misc/testProcess.h"
#include "lib/thread/vthread.h"
#include "qev/main/configDB.h"
#include "qev/main/configFile.h"
#include "qev/main/moduleTable.h"
#include "qev/main/pollQEV.h"
#include "qev/main/qev.h"
#include "vmmon/kvm.h"

using testing::Contains;
using testing::HasSubstr;

namespace {

bool useHostKVM = false;
bool guestOnlyCrashes = false;

constexpr size_t kData = 4096;  // of a port access, in the run record

// Descriptors of the played KVM are files, told apart by their length.
enum PlayedFile : off_t { SYSTEM = 1, MACHINE = 2, VCPU = 8192 };

int NewFile(PlayedFile kind) {
    const int fd = static_cast<int>(syscall(SYS_memfd_create, "kvm", MFD_CLOEXEC));
    return fd >= 0 && ftruncate(fd, kind) == 0 ? fd : -1;
}

std::map<uint32_t, kvm_userspace_memory_region> slots;
kvm_run* run;

uint8_t ReadMemory(uint64_t address) {
    for (const auto& [number, slot] : slots) {
        if (address >= slot.guest_phys_addr && address - slot.guest_phys_addr < slot.memory_size) {
            return *reinterpret_cast<uint8_t*>(slot.userspace_addr + address -
                                               slot.guest_phys_addr);
        }
    }
    return 0xFF;
}

// In real mode, from reset on.
struct Processor {
    uint64_t codeBase = 0xFFFF0000;
    uint16_t cs = 0xF000;
    uint16_t ip = 0xFFF0;
    uint16_t ax = 0;
    uint16_t cx = 0;
    uint16_t dx = 0;
    uint16_t si = 0;
    uint16_t ds = 0;
    bool halted = false;

    uint8_t Fetch8() { return ReadMemory(codeBase + ip++); }
    uint16_t Fetch16() {
        const uint8_t low = Fetch8();
        return static_cast<uint16_t>(low | Fetch8() << 8);
    }

    // Until a port is written or the processor halts. False for an unknown instruction.
    bool Run() {
        while (!halted) {
            switch (Fetch8()) {
                case 0x8C:
                    Fetch8();
                    ax = cs;
                    break;
                case 0x8E:
                    Fetch8();
                    ds = ax;
                    break;
                case 0xBE:
                    si = Fetch16();
                    break;
                case 0xB9:
                    cx = Fetch16();
                    break;
                case 0xBA:
                    dx = Fetch16();
                    break;
                case 0xAC:
                    ax = ReadMemory(ds * 16u + si++);
                    break;
                case 0xE2: {
                    const auto distance = static_cast<int8_t>(Fetch8());
                    ip = static_cast<uint16_t>(ip + (--cx != 0 ? distance : 0));
                    break;
                }
                case 0xEA: {
                    const uint16_t offset = Fetch16();
                    cs = Fetch16();
                    codeBase = cs * 16u;
                    ip = offset;
                    break;
                }
                case 0xEE:
                    return true;
                case 0xFA:  // CLI
                case 0xFC:  // CLD
                    break;
                case 0xF4:
                    halted = true;
                    break;
                default:
                    return false;
            }
        }
        return true;
    }
} processor;

int RunGuest() {
    if (guestOnlyCrashes) {
        run->exit_reason = KVM_EXIT_SHUTDOWN;
        return 0;
    }
    if (!processor.Run()) {
        Log("unknown instruction before %#lx\n", processor.codeBase + processor.ip);
        for (const auto& [number, slot] : slots) {
            Log("memory at %#llx: %#llx bytes\n", slot.guest_phys_addr, slot.memory_size);
        }
        Log_Shutdown();
        _exit(97);
    }
    if (processor.halted) {
        run->if_flag = 0;
        while (__atomic_load_n(&run->immediate_exit, __ATOMIC_SEQ_CST) == 0) {
            std::this_thread::yield();
        }
        errno = EINTR;
        return -1;
    }
    run->exit_reason = KVM_EXIT_IO;
    run->io = {.direction = KVM_EXIT_IO_OUT,
               .size = 1,
               .port = processor.dx,
               .count = 1,
               .data_offset = kData};
    reinterpret_cast<uint8_t*>(run)[kData] = static_cast<uint8_t>(processor.ax);
    return 0;
}

int PlayKVM(off_t file, unsigned long request, void* argument) {
    switch (request) {
        case KVM_GET_API_VERSION:
            return KVM_API_VERSION;
        case KVM_GET_VCPU_MMAP_SIZE:
            return VCPU;
        case KVM_GET_SUPPORTED_CPUID:
            static_cast<kvm_cpuid2*>(argument)->nent = 0;
            return 0;
        case KVM_GET_TSC_KHZ:
            return 2'000'000;
        case KVM_CREATE_VM:
            return NewFile(MACHINE);
        case KVM_CREATE_VCPU: {
            const int fd = NewFile(VCPU);
            run = static_cast<kvm_run*>(
                mmap(nullptr, VCPU, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
            return fd;
        }
        case KVM_SET_USER_MEMORY_REGION: {
            const auto& slot = *static_cast<kvm_userspace_memory_region*>(argument);
            slots[slot.slot] = slot;
            return 0;
        }
        case KVM_GET_MP_STATE:
            static_cast<kvm_mp_state*>(argument)->mp_state =
                processor.halted ? KVM_MP_STATE_HALTED : KVM_MP_STATE_RUNNABLE;
            return 0;
        case KVM_RUN:
            return file == VCPU ? RunGuest() : -1;
        default:
            return 0;
    }
}

}  // namespace

int File_OpenPrivileged(const std::string& path, int flags) {
    if (path != "/dev/kvm") {
        errno = EACCES;
        return -1;
    }
    return useHostKVM ? open(path.c_str(), flags) : NewFile(SYSTEM);
}

extern "C" int ioctl(int fd, unsigned long request, ...) noexcept {
    va_list arguments;
    va_start(arguments, request);
    void* const argument = va_arg(arguments, void*);
    va_end(arguments);
    struct stat status;
    if (_IOC_TYPE(request) == KVMIO && fstat(fd, &status) == 0 && S_ISREG(status.st_mode)) {
        return PlayKVM(status.st_size, request, argument);
    }
    return static_cast<int>(syscall(SYS_ioctl, fd, request, argument));
}

namespace {

class WholeMachine : public LogTest {
  protected:
    void Run();
    void RunExample();
};

void WholeMachine::Run() {
    for (const char* name : {"hello.qev", "hello.rom"}) {
        std::filesystem::copy_file(std::string(QEV_SOURCE_DIR "/examples/") + name,
                                   directory_.Path(name));
    }
    std::filesystem::current_path(directory_.Path());
    const int status = TestProcess_Run(directory_.Path("stderr"), [&] {
        StartFile();
        VThread_Init("qev");
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        ConfigDB_SetFromString(ConfigLayer::NonPersistent, "gui.shellMsg=TRUE", ConfigReplace::No);
        ConfigDB_SetFromString(ConfigLayer::NonPersistent, "gui.silentRebootOnOsCrash=TRUE",
                               ConfigReplace::No);
        PollQEV_Install();
        AIOMgr_Init();
        if (!ModuleTable_Init() || !ConfigDB_Load(directory_.Path("hello.qev"))) {
            _exit(98);
        }
        QEVRequestPowerOn();
        QEV_Run();
    });
    std::string errors;
    for (const std::string& line : LogTest_ReadLines(directory_.Path("stderr"))) {
        errors += line + "\n";
    }
    EXPECT_EQ(status, 0) << errors;
}

void WholeMachine::RunExample() {
    Run();
    EXPECT_THAT(Lines(), Contains(HasSubstr("Guest: Hello from the virtual machine.")));
    EXPECT_THAT(Lines(), Contains(HasSubstr("Exiting on CLI;HLT at")));
}

TEST_F(WholeMachine, WritesALineAndEnds) { RunExample(); }

TEST_F(WholeMachine, EndsWhenTheGuestOnlyCrashes) {
    guestOnlyCrashes = true;
    Run();
    guestOnlyCrashes = false;
    EXPECT_THAT(Lines(), Contains(HasSubstr("Triple fault.")).Times(testing::Lt(20)));
}

TEST_F(WholeMachine, RunsOnTheHostsKVM) {
    if (access("/dev/kvm", R_OK | W_OK) != 0) {
        GTEST_SKIP() << "no KVM";
    }
    useHostKVM = true;
    RunExample();
    useHostKVM = false;
}

}  // namespace
