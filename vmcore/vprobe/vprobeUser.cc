// The module VProbe: scripts come from management clients, and their output goes to files. The
// setting "vprobe.enable" turns it on; without it nothing is allocated and every request refused.
//
// The memory of the engine (lib/vprobe/engine.h) is shared with the monitor, which is told of every
// load and unload, and calls back to have it done (vprobeShared.h). So scripts begin and end on a
// virtual CPU's thread, while requests are made and answered on the main thread.
#include <atomic>
#include <cstdio>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/file/fileReplacement.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/string/str.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "lib/vprobe/drain.h"
#include "lib/vprobe/engine.h"
#include "lib/vprobe/environment.h"
#include "lib/vprobe/exec.h"
#include "lib/vprobe/fire.h"
#include "lib/vprobe/language.h"
#include "qev/main/device/device.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/telemetryQEV.h"
#include "qev/main/vm.h"
#include "qev/zorad/zoradRequest.h"
#include "vmcore/linker/symbolTable.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorControl.h"
#include "vmcore/userCalls.h"
#include "vmcore/vprobe/vprobeShared.h"
#include "zorad/modules/VProbe.h"

namespace {

constexpr const char* kDisabled = "VProbes facility is disabled.";

constexpr uint32_t kHeapSize = 128 << 10;
constexpr uint32_t kBigHeapSize = 384 << 10;
constexpr int32_t kMostCodeBytes = kVProbeMostCodePages * kPageSize;
constexpr int kTicksPerSecond = 10;
constexpr uint32_t kMonitorOffset = 0x4000000;  // of the monitor's symbols from their addresses

// ---- Memory ------------------------------------------------------------------------------------

struct Unmap {
    void operator()(void* address) const { Mem_Unmap(address); }
};
template <typename Record>
using Mapping = std::unique_ptr<Record, Unmap>;

// Zeroed, locked, and in no core dump. Null on failure.
template <typename Record>
Mapping<Record> Map(size_t size) {
    return Mapping<Record>(
        static_cast<Record*>(Mem_Map(OvhdUser_VProbe, size, nullptr, MEM_LOCK | MEM_NO_DUMP)));
}

uint64_t PageNumber(const void* address) {
    return reinterpret_cast<uintptr_t>(address) >> kPageShift;
}

// From the power-on to the power-off of a machine whose scripts are enabled.
struct Memory {
    std::vector<Mapping<VpThreadCtx>> contexts;  // of the virtual CPUs
    Mapping<char> heap;
    Mapping<VpTransStore> code;
    VpDomSyms monitorSymbols;
};
std::unique_ptr<Memory> memory;

// Other threads may be about to look at these when a machine goes, so they stay.
VpThreadCtx mainThreadContext;
VpThreadCtx otherThreadsContext;

// ---- Output ------------------------------------------------------------------------------------

struct Close {
    void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, Close>;

// Used by one load or unload after the other.
File outputFile;
File errorFile;  // null when errors go to the output

void CloseFiles() {
    VpDrain_SetFiles(nullptr, nullptr);
    outputFile.reset();
    errorFile.reset();
}

// Both are appended to. False, with the reason in `error`.
bool OpenFiles(std::string* error) {
    const auto open = [](const char* name, const char* key) {
        const auto path = ConfigDB_GetPathName(name, "%s", key);
        if (path && ConfigDB_NotSet("%s", key)) {
            File_UnlinkIfSymbolicLink(*path);
        }
        return File(path ? fopen(path->c_str(), "ae") : nullptr);
    };
    CloseFiles();
    outputFile = open("vprobe.out", "vprobe.outFile");
    if (outputFile == nullptr) {
        *error = "unable to open output file";
        return false;
    }
    if (ConfigDB_GetBool(true, "vprobe.useErrorFile")) {
        errorFile = open("vprobe.err", "vprobe.errFile");
        if (errorFile == nullptr) {
            *error = "unable to open error file";
            return false;
        }
    }
    VpDrain_SetFiles(outputFile.get(), errorFile != nullptr ? errorFile.get() : outputFile.get());
    return true;
}

// ---- Requests ----------------------------------------------------------------------------------

// Called once, with the reason of a failure; on any thread.
using DoneFn = std::function<void(bool ok, const std::string& error)>;

struct Request {
    VProbeMsgType type;
    std::string script;
    DoneFn done;
    bool measure = false;  // what firing costs
};

std::mutex requestsLock;
std::map<uint64_t, Request> requests;  // that the monitor hasn't answered
uint64_t nextRequest = 1;
std::atomic<uint64_t> loadedScript = 0;  // the request that loaded it
std::string loadedText;                  // empty while none is loaded; guarded by requestsLock

void SetLoadedText(std::string text) {
    const std::lock_guard lock(requestsLock);
    loadedText = std::move(text);
}

// An unload may be of one script alone.
void Post(Request request, uint64_t script = 0) {
    Log(request.type == VPROBE_MSG_LOAD ? "VProbes: Initiating script load\n"
                                        : "VProbes: Initiating script unload\n");
    VProbeMsg msg = {
        .type = request.type, .measure = request.measure, .request = 0, .script = script};
    {
        const std::lock_guard lock(requestsLock);
        msg.request = nextRequest++;
        requests.emplace(msg.request, std::move(request));
    }
    MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_VPROBE, msg),
                             MonitorAction_TargetVCPU());
}

void PostUnload(DoneFn done = {}) {
    Post({.type = VPROBE_MSG_UNLOAD, .script = {}, .done = std::move(done)});
}

// With all that the script has printed.
void EndScript() {
    VpStopScript();
    VpDrain_Finish();
    VpUnloadScript();
    SetLoadedText("");
}

// Whichever call of the monitor comes first answers the request; the others find none.
void Complete(uint64_t number, bool ok, const std::string& error) {
    Request request;
    {
        const std::lock_guard lock(requestsLock);
        const auto found = requests.extract(number);
        if (found.empty()) {
            return;
        }
        request = std::move(found.mapped());
    }
    if (!ok) {
        EndScript();
        CloseFiles();
    }
    if (request.done) {
        request.done(ok, error);
    }
}

// ---- Calls of the monitor ----------------------------------------------------------------------

bool Load(uint64_t number) {
    std::string script;
    bool measure;
    {
        const std::lock_guard lock(requestsLock);
        const auto request = requests.find(number);
        if (request == requests.end()) {
            return false;
        }
        script = request->second.script;
        measure = request->second.measure;
    }
    std::string error;
    if (OpenFiles(&error) && VpLoadScript(script, &error)) {
        loadedScript = number;
        SetLoadedText(measure ? "" : script);
        return true;
    }
    Log("VProbes: Load error: %s\n", error.c_str());
    Complete(number, false, error);
    return false;
}

void CompleteAsMonitorSays(uint64_t number) {
    const VProbeErrorText& error = *kSharedVProbeError.Get();
    Complete(number, *kSharedVProbeResult.Get() != 0,
             std::string(error.text, strnlen(error.text, sizeof error.text)));
}

void Tick() {
    static int ticks = 0;
    VProbe_FireStatic(VProbeStatic::QEV10Hz);
    // Those of the virtual CPUs have more to say, and are flushed when they are full.
    VpFlushThreadCtx(&mainThreadContext);
    VpFlushThreadCtx(&otherThreadsContext);
    if (++ticks == kTicksPerSecond) {
        ticks = 0;
        VProbe_FireStatic(VProbeStatic::QEV1Hz);
    }
}

void ServeMonitor(UserCallBlock* block) {
    auto* const call = block->As<VProbeCall>();
    call->result = 1;
    if (memory == nullptr) {
        Complete(call->request, false, kDisabled);
        call->result = 0;
        return;
    }
    switch (call->type) {
        case VPROBE_CALL_WAKE_DRAIN:
            return VpDrain_Wake();
        case VPROBE_CALL_LOAD:
            call->result = Load(call->request);
            return;
        case VPROBE_CALL_UNLOAD:
            VpUnloadScript();
            SetLoadedText("");
            CloseFiles();
            return Complete(call->request, true, "");
        case VPROBE_CALL_START:
            VpDrain_Begin();
            return VpStartScript();
        case VPROBE_CALL_STOP:
            VpStopScript();
            return VpDrain_Finish();
        case VPROBE_CALL_LOAD_VERDICT:
        case VPROBE_CALL_UNLOAD_VERDICT:
            return CompleteAsMonitorSays(call->request);
        case VPROBE_CALL_TICK:
            return Tick();
    }
    NOT_REACHED();
}
USER_CALL(USERCALL_VPROBE, UserCallVMLock::Free, ServeMonitor);

// ---- Management --------------------------------------------------------------------------------

bool firingMeasured = false;  // since the power-on

void ReplyToLoad(const ZoradRequest& request, const std::string& error) {
    if (!ZoradRequest_IsOpen(request)) {
        return;  // the device has gone
    }
    Device* const device = ZoradRequest_GetDevice(request);
    VProbeFields* const fields = VProbe_GetFields(device);
    fields->warnings.clear();
    fields->errors.clear();
    if (!error.empty()) {
        fields->errors.push_back(error);
        Warning("VProbes: Failed to load string: %s.\n", error.c_str());
    }
    VProbe_Put(device);
    if (error.empty()) {
        Zorad_ReplyDone(request);
    } else {
        MsgList messages = MsgList_CreateStr(error);
        MsgList_Append(&messages,
                       "@&!*@*@(msg.vprobe.loadString.failed)Cannot load the VProbe string.");
        Zorad_ReplyError(request, messages);
    }
}

struct LoadReply {
    ZoradRequest request;
    std::string error;
};
std::vector<LoadReply> loadReplies;  // for the main thread; guarded by requestsLock

void SendLoadReplies(void*) {
    std::vector<LoadReply> replies;
    {
        const std::lock_guard lock(requestsLock);
        replies.swap(loadReplies);
    }
    for (const LoadReply& reply : replies) {
        ReplyToLoad(reply.request, reply.error);
    }
}

void ReplyToLoadLater(const ZoradRequest& request, const std::string& error) {
    {
        const std::lock_guard lock(requestsLock);
        loadReplies.push_back({request, error});
    }
    VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, PollFlagRemoveAtPowerOff, SendLoadReplies,
                         nullptr, PollRTime, 0, nullptr) == PollSuccess);
}

void MeasureFiring() {
    Log("VProbes: Initiating fire overhead measurement\n");
    Post({.type = VPROBE_MSG_LOAD,
          .script = "(vprobe VMM:VMMLoad)",
          .done =
              [](bool ok, const std::string&) {
                  if (!ok) {
                      Warning("VProbes: Failed to load fire-path overhead measurement script.\n");
                  }
              },
          .measure = true});
    PostUnload([](bool, const std::string&) {
        vpexecDomainInfo.staticFiring = *kSharedVProbeStaticCost.Get();
        vpexecDomainInfo.dynamicFiring = *kSharedVProbeDynamicCost.Get();
    });
}

// From before a restart, until it is loaded again or a client decides otherwise. Main thread.
std::string scriptAfterRestart;

// Before another one is loaded, which would replace it without its last probes.
void EndLoadedScript() {
    if (!std::exchange(firingMeasured, true)) {
        MeasureFiring();
    } else {
        PostUnload();
    }
}

void VpModuleLoad(Device*, const ZoradRequest& request, const std::optional<std::string>& script) {
    if (memory == nullptr) {
        Warning("%s\n", kDisabled);
        return ReplyToLoad(request, kDisabled);
    }
    scriptAfterRestart.clear();
    EndLoadedScript();
    Post({.type = VPROBE_MSG_LOAD,
          .script = script.value_or(""),
          .done = [request](bool ok, const std::string& error) {
              ReplyToLoadLater(request, ok ? "" : error);
          }});
}

// A machine that restarts within the process, as for a hot add, goes on with its script.
void LoadAgain(void*) {
    if (memory == nullptr || scriptAfterRestart.empty()) {
        return;  // the machine has gone, or a client was quicker
    }
    Log("VProbes: Loading the script again. Its variables begin anew.\n");
    EndLoadedScript();
    Post({.type = VPROBE_MSG_LOAD, .script = std::exchange(scriptAfterRestart, {}), .done = {}});
}

void Reset(Device*, const ZoradRequest& request) {
    if (memory == nullptr) {
        Warning("%s\n", kDisabled);
        return Zorad_ReplyError(
            request,
            MsgList_Create("@&!*@*@(msg.vprobe.reset.failed)Failed to reset the VProbe device."));
    }
    scriptAfterRestart.clear();
    PostUnload([request](bool, const std::string&) { Zorad_ReplyDone(request); });
}

bool RefreshProbes(Device* device) {
    std::vector<std::string>& probes = VProbe_GetFields(device)->probes;
    probes.clear();
    if (memory == nullptr) {
        Warning("%s\n", kDisabled);
    } else {
        for (const VpStaticPoint& point : VpStaticPoints()) {
            if (point.isFired) {
                probes.emplace_back(point.name);
            }
        }
    }
    VProbe_Put(device);
    return true;
}

bool RefreshGlobalVariables(Device* device) {
    std::vector<std::string>& variables = VProbe_GetFields(device)->globalVariables;
    variables.clear();
    if (memory == nullptr) {
        Warning("%s\n", kDisabled);
    } else {
        for (const VpBuiltin* const builtin : VpBuiltinRows()) {
            if ((builtin->flags & (VP_BUILTIN_VARIABLE | VP_BUILTIN_EXPERIMENTAL)) ==
                VP_BUILTIN_VARIABLE) {
                variables.emplace_back(builtin->name);
            }
        }
    }
    VProbe_Put(device);
    return true;
}

// ---- Power -------------------------------------------------------------------------------------

bool IsEnabled() { return MonitorControl_IsSet(MONITOR_CONTROL_ENABLE_VPROBES); }

bool MapContexts(Memory* mapped) {
    for (int vcpu = 0; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        mapped->contexts.push_back(Map<VpThreadCtx>(sizeof(VpThreadCtx)));
        if (mapped->contexts.back() == nullptr) {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.vprobe.vcpu.allocation.failure)VProbes: Unable to "
                              "allocate memory during virtual machine power on.%s\n",
                              "");
            return false;
        }
        *kSharedVProbeContextVPN.Get(vcpu) = PageNumber(mapped->contexts.back().get());
    }
    return true;
}

// Returns its size; 0 on failure.
uint32_t MapHeap(Memory* mapped) {
    const uint32_t size = ConfigDB_GetInt32(0, "vprobe.bigHeap") != 0 ? kBigHeapSize : kHeapSize;
    mapped->heap = Map<char>(size);
    if (mapped->heap == nullptr) {
        Log("VProbes: Failed to allocate domain heap.\n");
        return 0;
    }
    Log("VProbes: Per-domain heap size: %uKB\n", size / 1024);
    *kSharedVProbeNumHeapPages.Get() = size >> kPageShift;
    *kSharedVProbeHeapVPN.Get() = PageNumber(mapped->heap.get());
    return size;
}

uint32_t CodeSize() {
    int32_t size = ConfigDB_GetInt32(65536, "vprobe.maxCodeBytes");
    if (size > kMostCodeBytes) {
        size = kMostCodeBytes;
        Warning("VProbes: Truncating vprobe.maxCodeBytes to %u bytes\n", size);
    } else if (size < 1) {
        size = kPageSize;
        Warning("VProbes: Increasing vprobe.maxCodeBytes to %u bytes\n", size);
    }
    return static_cast<uint32_t>((static_cast<uint64_t>(size) + kPageSize - 1) & ~(kPageSize - 1));
}

bool MapCode(Memory* mapped) {
    const uint32_t size = CodeSize();
    mapped->code = Map<VpTransStore>(size);
    if (mapped->code == nullptr) {
        Warning("VProbes: Failed to allocate memory for VProbeTC.\n");
        return false;
    }
    const uint32_t numPages = size >> kPageShift;
    *kSharedVProbeNumCodePages.Get() = numPages;
    for (uint32_t page = 0; page < numPages; page++) {
        kSharedVProbeCodePages.Get()->mpns[page] =
            VMMon_LookUpMPN(reinterpret_cast<const char*>(mapped->code.get()) + page * kPageSize);
    }
    mapped->code->capacity = size - static_cast<uint32_t>(sizeof(VpTransStore));
    return true;
}

void AddMonitorSymbols(VpDomSyms* symbols) {
    constexpr uint8_t kTypeMask = 0xf;
    constexpr uint8_t kFunction = 2;  // as ELF has it
    constexpr uint64_t kLongest = 0xffffd;
    const SymbolTable* const table = VMLoader_GetSymbols();
    if (table == nullptr) {
        Warning("VProbes: Failed to publish vmm symbols.\n");
        return;
    }
    for (const SymbolRecord& symbol : table->records) {
        if ((symbol.info & kTypeMask) == kFunction) {
            symbols->Add(static_cast<uint32_t>(SymbolTable_SymbolAddress(symbol)) + kMonitorOffset,
                         symbol.size > kLongest ? 0 : static_cast<uint32_t>(symbol.size),
                         symbol.name);
        }
    }
}

bool Start() {
    if (!ConfigDB_NotSet("vprobe.layeredModeEnable")) {
        Warning("VProbes: Layering is not supported on hosted builds.\n");
    }
    auto mapped = std::make_unique<Memory>();
    uint32_t heapSize = 0;
    if (!MapContexts(mapped.get()) || (heapSize = MapHeap(mapped.get())) == 0 ||
        !MapCode(mapped.get())) {
        return false;
    }
    AddMonitorSymbols(&mapped->monitorSymbols);

    VpEngineInit();
    VpRegisterThreadCtx(&mainThreadContext);
    VpRegisterThreadCtx(&otherThreadsContext);
    for (const auto& context : mapped->contexts) {
        VpRegisterThreadCtx(context.get());
    }
    if (!VpDrain_Create()) {
        Log("VProbes: Failed to start drain thread\n");
        VpEngineExit();
        return false;
    }
    VpSetProbeTables(kSharedVProbeStatics.Get(), kSharedVProbeTimers.Get());
    VpInstanceStart({.execState = kSharedVProbeExecState.Get(),
                     .transStore = mapped->code.get(),
                     .globalData = kSharedVProbeGlobalData.Get(),
                     .perDomainHeap = std::span(mapped->heap.get(), heapSize)});
    memory = std::move(mapped);
    firingMeasured = false;
    return true;
}

void PowerOff(Device* device) {
    if (memory != nullptr) {
        if (PowerCycle_IsRestarting()) {
            const std::lock_guard lock(requestsLock);
            if (!loadedText.empty()) {  // else one may still wait from the last restart
                scriptAfterRestart = loadedText;
            }
        }
        EndScript();
        VpInstanceStop();
        VpDrain_Destroy();
        VpEngineExit();
        VpSetProbeTables(nullptr, nullptr);
        CloseFiles();
        const std::lock_guard lock(requestsLock);
        requests.clear();
        loadReplies.clear();
        memory.reset();
    }
    Device_DefaultPowerOff(device);
}

const DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
};

bool PowerOn() {
    auto* const device = new Device("VProbe", &kDeviceOps);
    device->zoradClass = VProbe_GetZoradClass();
    Device_Register(device);
    TelemetryQEV_RegisterCallback([] {
        return TelemetryQEV_WriteData(
            {.name = "VPROBES",
             .count = 1,
             .items = {{.name = "Enabled", .val = IsEnabled() ? "true" : "false"}}});
    });

    const bool failed = IsEnabled() && !Start();
    if (failed) {
        Warning(
            "VProbes: Failed to initialize the vprobe module, will boot with VProbes disabled\n");
        MonitorControl_Clear(MONITOR_CONTROL_ENABLE_VPROBES);
        OvhdMem_SetPagesReserved(OvhdUser_VProbe, 0);
    }
    VProbeFields* const fields = VProbe_GetFields(device);
    fields->enabled = memory != nullptr;
    fields->version = Str_AsprintfOrPanic("VProbes version: %d.%d (%s%s)", kVpMajor, kVpMinor,
                                          fields->enabled ? "enabled" : "disabled",
                                          failed ? " - failed to power-on" : "");
    VProbe_Put(device);
    if (fields->enabled) {
        RefreshGlobalVariables(device);
        RefreshProbes(device);
        if (!scriptAfterRestart.empty()) {
            VERIFY(Poll_Callback(PollMaskMain, PollFlagRemoveAtPowerOff, LoadAgain, nullptr,
                                 PollRTime, 0, nullptr) == PollSuccess);
        }
    }
    return true;
}
POWERON_ROW(49, "VProbe", PowerOn, nullptr);

}  // namespace

const ZoradVTable_VProbe _zoradvtable_VProbe = {
    .fieldsGet = nullptr,
    .Reset = {.async = Reset},
    .RefreshProbes = {.sync = RefreshProbes},
    .RefreshGlobalVariables = {.sync = RefreshGlobalVariables},
    .Load = {.async = VpModuleLoad},
};

// ---- The engine's environment ------------------------------------------------------------------

VpThreadCtx* VpCurrentCtx() {
    if (const int vcpu = QEV_GetCurrentVCPU(); vcpu >= 0) {
        const auto index = static_cast<size_t>(vcpu);
        return index < memory->contexts.size() ? memory->contexts[index].get() : nullptr;
    }
    return VThread_CurID() == qevThreadID ? &mainThreadContext : &otherThreadsContext;
}

// By the time at which the monitor sees it, a client may have loaded another script.
void VpEnvRequestUnload() {
    Post({.type = VPROBE_MSG_UNLOAD, .script = {}, .done = {}}, loadedScript);
}

std::optional<VpDomSyms::Symbol> VpEnvSymbol(VpDomain domain, uint64_t address) {
    if (domain != VP_DOMAIN_VMM && domain != VP_DOMAIN_NONE) {
        return {};
    }
    return memory->monitorSymbols.Lookup(static_cast<uint32_t>(address) + kMonitorOffset);
}
