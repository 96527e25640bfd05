/*
 * Runs virtual CPUs in the monitor, serves some of its calls, and turns a failure inside it into
 * one report and the end of the process. Each virtual CPU's thread loops in Monitor_RunVCPU. A
 * failed check arrives as a call that formats and records its text in shared memory;
 * Monitor_PanicExit, reached by another call or from the loop, then picks one thread to report it
 * while the others sleep. A shared state word that moves by compare-and-exchange decides who
 * records and who reports. The texts depend on tables that the power-on reads from the monitor's
 * image.
 */
#include "vmcore/dump/monitorPanic.h"

#include <unistd.h>

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <memory>
#include <string_view>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/util.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/panic/panicSupport.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/calls/disk.h"
#include "qev/calls/mainMem.h"
#include "qev/main/config/numVCPUs.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/crossPage.h"
#include "vmcore/dump/coreDump.h"
#include "vmcore/linker/symbolTable.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedState.h"
#include "vmcore/userCalls.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/monitor_init"

std::atomic<int32_t> numVCPUsInVMM = 0;
std::atomic<bool> monGuestDumpOnPanic = false;

namespace {

// Stored as a virtual CPU's monitorSwitchError, this makes CheckSwitch return before it looks at
// the cross page.
constexpr uint64_t kIgnoreSwitchErrors = UINT64_MAX;
constexpr useconds_t kWaitForOthersUs = 250'000;
constexpr unsigned kSleepSeconds = 10;

// ---- Failed checks of the monitor --------------------------------------------------------------

// The monitor's section ".assert_info".
struct AssertInfo {
    uint64_t address;
    // 0x1F5 is kind 5 with bug 31; Monitor_FormatAssert turns the kind into a word.
    uint32_t kindAndBug;   // bits 0 to 3, the rest
    uint32_t pathAndLine;  // the path's offset in the list of paths, the line: 16 bits each
};
static_assert(sizeof(AssertInfo) == 16);

std::vector<AssertInfo> assertions;
std::string paths;  // each with its NUL

// The offset is clamped because substr throws beyond the end; an empty list or a large offset
// gives an empty path. If no NUL follows, the path runs to the end of the list.
std::string_view PathAt(size_t offset) {
    const std::string_view rest = std::string_view(paths).substr(std::min(offset, paths.size()));
    return rest.substr(0, rest.find('\0'));
}

// ---- State -------------------------------------------------------------------------------------

// Only ever goes up while the machine is on.
enum PanicState : uint32_t {
    PANIC_NONE = 0,
    PANIC_RECORDING = 1,  // a virtual CPU writes the message
    PANIC_RECORDED = 2,
    PANIC_HANDLING = 3,  // a virtual CPU reports it
    PANIC_LEAVE = 4,     // all virtual CPUs leave the monitor
};

constexpr size_t kMessageSize = 256;

std::atomic<uint32_t>* monPanicState = nullptr;
std::atomic<uint8_t>* monPanicNoCore = nullptr;
char* panicMsg = nullptr;
// One bit for each virtual CPU: number 70 has bit 6 of word 1.
std::atomic<uint64_t> leavingVCPUs[std::size(VCPUSet{}.words)];  // each leaves once

// When several threads try the same step, one gets true. For the rest the state is no longer
// `from`, and the exchange leaves it as it is.
bool Advance(PanicState from, PanicState to) {
    uint32_t expected = from;
    return monPanicState->compare_exchange_strong(expected, to);
}

bool PowerOn() {
    monPanicState = kSharedPanicState.Get();
    monPanicNoCore = SharedArea_GetPerVM<std::atomic<uint8_t>>("monPanicNoCore");
    panicMsg = static_cast<char*>(SharedArea_GetPerVM("panicMsg", kMessageSize));
    const auto info = VMLoader_ReadLinkedSection(".assert_info");
    const auto constants = VMLoader_ReadLinkedSection(".rodata");
    const SymbolTable* const symbols = VMLoader_GetSymbols();
    const SymbolRecord* const pathNames =
        symbols == nullptr ? nullptr : SymbolTable_Find(*symbols, "__vmm_pathnames_start");
    if (info) {
        // The division drops an incomplete entry at the end: 40 bytes make two entries. Without
        // the section the table stays empty, and the power-on succeeds all the same.
        assertions.resize(info->bytes.size() / sizeof(AssertInfo));
        memcpy(assertions.data(), info->bytes.data(), assertions.size() * sizeof(AssertInfo));
    }
    if (constants && pathNames != nullptr) {
        // The symbol's distance from the start of the section is its index in the section's bytes:
        // a symbol at 0x1200 in a section at 0x1000 starts the list at byte 0x200. An offset past
        // the end is clamped and leaves the list empty.
        const uint64_t offset = SymbolTable_SymbolAddress(*pathNames) - constants->address;
        paths = constants->bytes.substr(std::min<uint64_t>(offset, constants->bytes.size()));
    }
    *monPanicState = PANIC_NONE;
    *monPanicNoCore = 0;
    // A bit left over from an earlier power-on would make Monitor_PanicExit return at once instead
    // of reporting.
    for (std::atomic<uint64_t>& word : leavingVCPUs) {
        word = 0;
    }
    monGuestDumpOnPanic = ConfigDB_GetBool(false, "monitor.mini-suspend_on_panic");
    return true;
}

void PowerOff(Device*) {
    assertions.clear();
    paths.clear();
}
POWERON_ROW(51, "MonitorLog", PowerOn, PowerOff);

bool Start() { return true; }
void End() {}
INIT_ROW(22, "MonitorLog", Start, End);

// ---- The end -----------------------------------------------------------------------------------

// The message on one line.
std::string TakeMessage() {
    // The length is bounded, so a buffer without a NUL is read to its end and no further.
    std::string message(panicMsg, strnlen(panicMsg, kMessageSize));
    std::ranges::replace(message, '\n', ' ');
    // Also covers a message of blanks alone: npos + 1 is 0, and everything is erased.
    message.erase(message.find_last_not_of(' ') + 1);
    return message;
}

// Runs while the state is PANIC_HANDLING, before the other virtual CPUs are told to leave. The
// message is logged ahead of the dumps, so it doesn't depend on their completion.
void Report(const std::string& message) {
    Warning("MONITOR PANIC: %s\n", message.c_str());
    MainMem_PanicHook();
    Log("Core dump with build %s\n", ProductState_GetBuildNumberString());
    CoreDump(nullptr, true);
    Panic_CoreDump();
    if (Disk_LastIOWasMBR()) {
        Warning("Monitor Panic.  Last Disk I/O was to the MBR \n");
    }
    Msg_PanicReport("%s", message.c_str());
}

// ---- Calls -------------------------------------------------------------------------------------

void ServePanicExit(UserCallBlock*) { Monitor_PanicExit(); }
USER_CALL(USERCALL_PANIC_EXIT, UserCallVMLock::Free, ServePanicExit);

// The first byte is the log level and the text starts right after it. A text without a NUL ends
// with the block, hence the bounded length and "%.*s".
void ServeLogLine(UserCallBlock* block) {
    const char* const text = reinterpret_cast<const char*>(block->arguments) + 1;
    const int length = static_cast<int>(strnlen(text, sizeof block->arguments - 1));
    Log_Level(block->arguments[0], "%.*s", length, text);
}
USER_CALL(USERCALL_LOG_LINE, UserCallVMLock::Free, ServeLogLine);

// Keeps the first failure: a later one finds the state past PANIC_NONE, and its text is dropped.
void ServeFailureRecord(UserCallBlock* block) {
    const std::string text = Monitor_FormatAssert(*block->As<uint64_t>());
    if (Advance(PANIC_NONE, PANIC_RECORDING)) {
        *kSharedPanicVCPU.Get() = QEV_GetCurrentVCPU();
        // At most 255 characters are copied, which leaves room for the NUL. PANIC_RECORDED may be
        // stored only after that, since it lets Monitor_PanicExit read the message.
        panicMsg[text.copy(panicMsg, kMessageSize - 1)] = '\0';
        *monPanicState = PANIC_RECORDED;
    }
}
USER_CALL(USERCALL_RECORD_FAILURE, UserCallVMLock::Free, ServeFailureRecord);

// ---- The run loop ------------------------------------------------------------------------------

[[noreturn]] void FailSwitch(uint64_t address) {
    MonitorLoop_SetCoreDumpOnPanic(true);
    Panic("%s\n", Monitor_FormatAssert(address).c_str());
}

// The code that enters and leaves the monitor has noted a failure of its own.
void CheckSwitch(int vcpu, uint64_t* error) {
    const VMCrossPage* const crossPage = Monitor_GetCrossPage(vcpu);
    if (*error == kIgnoreSwitchErrors) {
        return;
    }
    // An error on the cross page replaces the one in the shared area. Either is the address of a
    // failed check, which FailSwitch can format.
    if (crossPage != nullptr && crossPage->switchError != 0) {
        *error = crossPage->switchError;
    }
    if (*error != 0) {
        FailSwitch(*error);
    }
}

}  // namespace

std::string Monitor_FormatAssert(uint64_t address) {
    const auto found = std::ranges::find(assertions, address, &AssertInfo::address);
    const AssertInfo info = found == assertions.end() ? AssertInfo{} : *found;
    const int vcpu = QEV_GetCurrentVCPU();
    const std::string path(PathAt(info.pathAndLine & 0xFFFF));
    const int line = static_cast<int>(info.pathAndLine >> 16);
    const int bug = static_cast<int>(info.kindAndBug >> 4);
    const char* const name = path.c_str();
    switch (info.kindAndBug & 0xF) {
        case 1:
            return Str_AsprintfOrPanic("vcpu-%d:ASSERT %s:%d", vcpu, name, line);
        case 2:
            return Str_AsprintfOrPanic("vcpu-%d:VERIFY %s:%d", vcpu, name, line);
        case 3:
            return Str_AsprintfOrPanic("vcpu-%d:NOT_IMPLEMENTED %s:%d", vcpu, name, line);
        case 4:
            return Str_AsprintfOrPanic("vcpu-%d:NOT_REACHED %s:%d", vcpu, name, line);
        case 5:
            return Str_AsprintfOrPanic("vcpu-%d:PANIC %s:%d bugNr=%d", vcpu, name, line, bug);
        case 6:
            return Str_AsprintfOrPanic("vcpu-%d:ASSERT %s:%d bugNr=%d", vcpu, name, line, bug);
        case 7:
            return Str_AsprintfOrPanic("vcpu-%d:VERIFY %s:%d bugNr=%d", vcpu, name, line, bug);
        case 8:
            return Str_AsprintfOrPanic("vcpu-%d:NOT_IMPLEMENTED %s:%d bugNr=%d", vcpu, name, line,
                                       bug);
        case 9:
            return Str_AsprintfOrPanic("vcpu-%d:NOT_REACHED %s:%d bugNr=%d", vcpu, name, line, bug);
        case 10:
            return Str_AsprintfOrPanic("vcpu-%d:NOT_TESTED %s:%d", vcpu, name, line);
        default:
            return Str_AsprintfOrPanic("vcpu-%d:PANIC %s:%d", vcpu, name, line);
    }
}

uint64_t Monitor_GetVCPUContext(int vcpu, MonitorRegisterBlock* registers) {
    return VMMon_GetMonitorContext(vcpu, registers);
}

bool Monitor_IsQuickExit() {
    // The monitor's flag alone isn't enough: the setting, true by default, can still demand the
    // dumps.
    return *monPanicNoCore != 0 && ConfigDB_GetBool(true, "allowPanicNoCore");
}

void Monitor_PanicExit() {
    const int vcpu = QEV_GetCurrentVCPU();
    const uint64_t bit = uint64_t{1} << vcpu % 64;
    // fetch_or returns the bits from before, so a second call on the same virtual CPU sees its own
    // bit and returns instead of sleeping or reporting again.
    if ((leavingVCPUs[vcpu / 64].fetch_or(bit) & bit) != 0) {
        return;
    }
    vcFetchSystemRegisters();  // for the core dump, which another thread may write
    // One thread gets past this. The others stay in the loop until the process ends under them.
    if (!Advance(PANIC_RECORDED, PANIC_HANDLING)) {
        Log("Exiting vcpu-%d\n", vcpu);
        for (;;) {
            sleep(kSleepSeconds);
        }
    }
    MXUser_MarkInPanic();
    const std::string message = TakeMessage();
    Log_DisableThrottling();
    const bool quick = Monitor_IsQuickExit();
    if (quick) {
        Warning("Monitor: Triggering QuickExit: %s\n", message.c_str());
    } else {
        Report(message);
    }
    *monPanicState = PANIC_LEAVE;
    // The state is set before the interrupts go out: a virtual CPU that they bring out of the
    // monitor must find PANIC_LEAVE in Monitor_RunVCPU.
    VMMon_SendIPISet(vcpuSetFull);
    if (quick) {
        Util_ExitImmediately(0);
    }
    // The calling thread isn't counted itself, because Monitor_RunVCPU lowers the count before it
    // comes here or dispatches a call. The last dump then finds no virtual CPU in the run request.
    while (numVCPUsInVMM != 0) {
        usleep(kWaitForOthersUs);
    }
    CoreDump(nullptr, false);
    Util_ExitImmediately(-1);
}

void Monitor_RunVCPU(int vcpu) {
    auto* const block = kSharedUserCallBlock.Get(vcpu);
    auto* const switchError = SharedArea_GetPerVCPU<uint64_t>(vcpu, "monitorSwitchError");
    int call;
    do {
        call = 0;
        // Counted before the state is read, while the reporting thread sets the state before it
        // reads the count. So a thread either sees PANIC_LEAVE and stays out, or is waited for.
        numVCPUsInVMM++;
        if (*monPanicState != PANIC_LEAVE) {
            call = VMMon_RunVCPU(vcpu);
        }
        numVCPUsInVMM--;
        // Read again, as the state may have changed while the virtual CPU was inside.
        if (*monPanicState == PANIC_LEAVE) {
            Monitor_PanicExit();
        }
        if (call < 0) {
            Panic("VCPU %d RunVM failed: %d.\n", vcpu, call);
        }
        CheckSwitch(vcpu, switchError);
        MonitorLoop_DispatchUserCall(block, call);
    } while (call != USERCALL_END_THREAD);
}
