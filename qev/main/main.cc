// qev: runs one virtual machine from start to end.
//
// This file brings the process up: who it acts for, its standard streams, the libraries in the
// order in which they need each other, the command line, the log, the modules of the init table and
// the machine's configuration. Then the run loop (runLoop.cc) takes over for good.
#include <arpa/inet.h>
#include <fcntl.h>
#include <ifaddrs.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "lib/aiomgr/aioMgr.h"
#include "lib/config/configDB.h"
#include "lib/config/preference.h"
#include "lib/disklib/diskLib.h"
#include "lib/file/file.h"
#include "lib/file/fileOwner.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/panic/backtrace.h"
#include "lib/panic/panicSupport.h"
#include "lib/productState/productState.h"
#include "lib/sig/sig.h"
#include "lib/ssl/ssl.h"
#include "lib/string/str.h"
#include "lib/thread/vthread.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "lib/user/msgTerminal.h"
#include "lib/uuid/uuid.h"
#include "qev/calls/monitorDump.h"
#include "qev/calls/processMemory.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/appState.h"
#include "qev/main/commandLine.h"
#include "qev/main/config/configCheck.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/diskLibOptions.h"
#include "qev/main/config/hostConfig.h"
#include "qev/main/config/keyLocatorQEV.h"
#include "qev/main/host/executableSections.h"
#include "qev/main/host/host.h"
#include "qev/main/host/startMemory.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/logQEV.h"
#include "qev/main/moduleTable.h"
#include "qev/main/pollQEV.h"
#include "qev/main/qev.h"

namespace {

// What a parent sees of a process that ends during its start.
enum StartFailure : int {
    START_FAILED = -19,            // 237
    START_NO_CONFIGURATION = 238,  // the file can't be loaded, or the host's rules refuse it
    START_BAD_STATE = 248,
};

constexpr char kNotConfigured[] = "/etc/zorvan/not_configured";
constexpr size_t kMaxEnvironmentText = 512;
constexpr uint32_t kProductWithoutUIKeys = 2;

// --- The process's surroundings ---

// Files that the process opens must not take the place of a standard stream.
void FixStandardDescriptors() {
    Descriptor null(open("/dev/null", O_RDWR));
    struct stat nullStatus;
    bool ok = null && fstat(null.Get(), &nullStatus) == 0;
    for (int fd = 0; ok && fd <= 2; fd++) {
        struct stat status;
        const bool open = fstat(fd, &status) == 0;
        const bool isNull =
            open && status.st_dev == nullStatus.st_dev && status.st_ino == nullStatus.st_ino;
        // One that can't be written to would fail its users.
        if (!open || (isNull && (fcntl(fd, F_GETFL) & O_ACCMODE) != O_RDWR)) {
            ok = dup2(null.Get(), fd) == fd;
        }
    }
    if (null.Get() <= 2) {
        null.Take();  // it has become a standard stream itself
    }
    if (!ok) {
        MainFatal(MAIN_FATAL_ENVIRONMENT, "Unable to fix standard file descriptors.\n");
    }
}

void CheckEnvironment() {
    constexpr struct {
        const char* name;
        const char* problem;
    } kVariables[] = {
        {"HOME", "$HOME environment variable too long.\n"},
        {"DISPLAY", "$DISPLAY environment variable too long.\n"},
    };
    for (const auto& [name, problem] : kVariables) {
        const char* value = getenv(name);
        if (value != nullptr && strlen(value) > kMaxEnvironmentText) {
            MainFatal(MAIN_FATAL_ENVIRONMENT, "%s", problem);
        }
    }
}

// An installation that isn't set-uid root gets its rights thread by thread.
void MainThreadChildHook() { VMMon_SetUID(); }

void CheckInstallation(const char* program) {
    {
        const RootScope root;
        if (geteuid() != 0) {
            MainFatal(MAIN_FATAL_ENVIRONMENT,
                      "%s must be set-UID root, \"%s\" is not. Are you running %s from its "
                      "distribution directory? That copy of the program is not set-UID root.\n",
                      ProductState_GetName(), program, program);
        }
    }
    if (File_Exists(kNotConfigured)) {
        MainFatal(MAIN_FATAL_ENVIRONMENT,
                  "%s is installed, but it is not configured correctly for the running kernel. To "
                  "reconfigure it, the system administrator must find and run \"%s\". For more "
                  "information, see the %s documentation.\n",
                  ProductState_GetName(), "zorvan-config.pl", ProductState_GetName());
    }
}

// --- The log's first lines ---

void MainLogIPAddresses() {
    ifaddrs* interfaces = nullptr;
    if (getifaddrs(&interfaces) != 0) {
        Log("IP=(Unknown)\n");
        return;
    }
    bool any = false;
    for (const ifaddrs* i = interfaces; i != nullptr; i = i->ifa_next) {
        const int family = i->ifa_addr == nullptr ? AF_UNSPEC : i->ifa_addr->sa_family;
        if (family != AF_INET && family != AF_INET6) {
            continue;
        }
        const void* address =
            family == AF_INET ? static_cast<const void*>(
                                    &reinterpret_cast<const sockaddr_in*>(i->ifa_addr)->sin_addr)
                              : &reinterpret_cast<const sockaddr_in6*>(i->ifa_addr)->sin6_addr;
        char text[INET6_ADDRSTRLEN];
        Log("IP=%s (%s)\n",
            inet_ntop(family, address, text, sizeof text) == nullptr ? "(Unknown)" : text,
            i->ifa_name);
        any = true;
    }
    freeifaddrs(interfaces);
    if (!any) {
        Log("IP=(None)\n");
    }
}

// Settings on the command line can be secret like those of a file.
std::string WithoutSecret(const std::string& argument) {
    const size_t equals = argument.find('=');
    return equals != std::string::npos && Dictionary_IsSecretName(argument.substr(0, equals))
               ? argument.substr(0, equals + 1) + "<not printed>"
               : argument;
}

void LogStart(int argc, char** argv) {
    const char* host = Hostinfo_HostNameCached();
    Log("Hostname=%s\n", host == nullptr ? "(Unknown)" : host);
    MainLogIPAddresses();
    Log("System uptime %ld us\n", static_cast<long>(Hostinfo_UptimeUS()));
    std::string line;
    for (int i = 0; i < argc; i++) {
        line += " \"" + WithoutSecret(argv[i]) + "\"";
    }
    Log("Command line:%s\n", line.c_str());
}

// For failures that no message to the user explains.
__attribute__((format(printf, 1, 2))) void TellFailure(const char* format, ...) {
    va_list args;
    va_start(args, format);
    const std::string text = Str_VasprintfOrPanic(format, args);
    va_end(args);
    MsgTerminalWrite(STDERR_FILENO, text);
    Warning("%s", text.c_str());
}

// --- Modes that print something and end ---

bool ShowVersion() {
    Msg_AppendAndPost(MsgSeverity::Info, "@&!*@*@(msg.main.showVersion)%s %s %s\n",
                      ProductState_GetName(), ProductState_GetVersionWithBuild(), "Release");
    return true;
}

bool ShowLocationUUID(const std::string& configPath) {
    if (configPath.empty()) {
        return false;
    }
    puts(UUID_CreateLocation(configPath).c_str());
    return true;
}

bool ExtractResource(const std::string& name) {
    const std::optional<std::string> contents = VMLoader_LoadSection(name);
    if (!contents) {
        TellFailure("Failed to extract resource %s\n", name.c_str());
        return false;
    }
    return fwrite(contents->data(), 1, contents->size(), stdout) == contents->size() &&
           fflush(stdout) == 0;
}

[[noreturn]] void Inform(const CommandLine& line) {
    const bool ok = line.mode == MainMode::ShowVersion        ? ShowVersion()
                    : line.mode == MainMode::ShowLocationUUID ? ShowLocationUUID(line.configPath)
                                                              : ExtractResource(line.resource);
    const std::string logFile = Log_GetFileName();
    Log_Shutdown();
    if (!logFile.empty()) {
        File_Unlink(logFile);
    }
    exit(ok ? 0 : 1);
}

// --- The machine ---

// Nothing that has been started is ended: whoever started the process takes note of its status.
[[noreturn]] void FailStart(const char* reason) {
    TellFailure("%s", reason);
    if (const std::string path = LogQEV_FailedLogPath(); !path.empty()) {
        (void)File_Move(Log_GetFileName(), path);
    }
    Util_ExitImmediately(START_FAILED);
}

void AllowCoreDumps() {
    if (HostConfig_GetBool(false, "qev.coredump.unlimited")) {
        const RootScope root;
        const rlimit unlimited = {RLIM_INFINITY, RLIM_INFINITY};
        setrlimit(RLIMIT_CORE, &unlimited);
    }
}

// Relative paths in the machine's configuration start from here.
void EnterWorkingDirectory(const std::string& configDirectory) {
    if (!ConfigDB_GetBool(true, "changedirectory")) {
        return;
    }
    std::string directory = ConfigDB_GetPathName(".", "workingdirectory").value_or(".");
    if (!File_IsFullPath(directory)) {
        directory = directory == "." ? configDirectory : File_PathJoin(configDirectory, directory);
    }
    if (!Host_Chdir(directory)) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.gui.cannotchangedir)Cannot change directory to %s: %s\n",
                          directory.c_str(), Err_LastErrnoString());
    }
}

void RedirectStandardStreams() {
    constexpr struct {
        const char* name;
        int fd;
        int flags;
    } kStreams[] = {
        {"stdin", STDIN_FILENO, O_RDONLY},
        {"stdout", STDOUT_FILENO, O_WRONLY},
        {"stderr", STDERR_FILENO, O_WRONLY},
    };
    for (const auto& [name, fd, flags] : kStreams) {
        const auto path = ConfigDB_GetString(nullptr, "qev.%s", name);
        if (!path) {
            continue;
        }
        // Without O_NONBLOCK, opening a pipe would wait for a program at its other end.
        const Descriptor file(Posix_Open(
            *path, flags | O_CREAT | O_APPEND | O_CLOEXEC | O_NOCTTY | O_NONBLOCK, 0644));
        if (file && fcntl(file.Get(), F_SETFL, O_APPEND) == 0 && dup2(file.Get(), fd) == fd) {
            Log("Redirected %s to %s.\n", name, path->c_str());
        } else {
            const int error = errno;
            Log("Error redirecting %s to %s: (%d) %s.\n", name, path->c_str(), error,
                Err_ErrnoToString(error));
        }
    }
}

int CheckpointState() {
    const auto state = Checkpoint_FindVMStateFile();
    return !state || !File_Exists(state->path) ? APPSTATE_NO_CHECKPOINT
           : state->readOnly                   ? APPSTATE_SUSPENDED_READ_ONLY
                                               : APPSTATE_SUSPENDED;
}

[[noreturn]] void RunMachine(const std::string& configPath) {
    if (AppState_Get(AppStateVariable::Power) != APPSTATE_POWERED_OFF) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.config.loadbadstate)The virtual machine must be powered off "
                          "before loading a new configuration file.\n");
        QEVBootstrapFailExit(START_BAD_STATE);
    }
    if (!ConfigDB_Load(configPath)) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.main.cannotopen)Cannot open the configuration file %s.\n\n",
                          configPath.c_str());
        QEVBootstrapFailExit(START_NO_CONFIGURATION);
    }
    if (!ConfigCheck_PowerOnCheck()) {
        qevState.configCheckFailed = true;
        QEVBootstrapFailExit(START_NO_CONFIGURATION);
    }

    FileOwner_SetMachine(configPath);
    const std::string directory = ConfigDB_GetConfigDir().value();
    EnterWorkingDirectory(directory);
    Log("Config file: %s\n", configPath.c_str());
    AppState_Set(AppStateVariable::Checkpoint, CheckpointState());
    AppState_Set(AppStateVariable::Startup, APPSTATE_STARTED);
    MainLoadDiskLibOptions();
    LogQEV_UpdateStateAndSwitchFile(directory);
    CoreDump_RotateOld();
    Panic_SetCoreDumpFlags(ConfigDB_GetInt32(0, "coreDumpFlags"));
    if (ConfigDB_GetBool(false, "preloadDebugSupport")) {
        Panic_ReserveCoreDumpSpace();
    }
    if (!QEVVmdb_LateInit()) {
        QEVBootstrapFailExit(START_FAILED);
    }
    RedirectStandardStreams();
    QEV_Run();
}

}  // namespace

int main(int argc, char** argv) {
    StartMemory_BringIn();
    const bool setUidRoot = geteuid() == 0;
    if (setUidRoot) {
        Id_RestoreEuid(getuid());
    }
    // The environment stays in the host's encoding: Posix_Getenv converts what it reads there, and
    // started programs inherit it. "-A" comes from callers whose arguments are in UTF-8 already.
    char* none[] = {nullptr};
    char** environment = none;
    char** noArguments = none;
    const bool isConverted = argc >= 2 && strncmp(argv[1], "-A", 2) == 0;
    Unicode_InitProcess(isConverted ? &noArguments : &argv, &environment);
    if (!setUidRoot && VMMon_SetUID()) {
        VMMon_UsePerUserDevice();
    }
    Sig_SetSetUid();
    FixStandardDescriptors();
    CheckEnvironment();

    VThread_Init("qev");
    qevThreadID = VThread_CurID();
    if (!setUidRoot) {
        VThread_SetChildHook(MainThreadChildHook);
    }
    const std::optional<std::string> language = Util_GetMessagesLanguage();
    Msg_SetLocaleEx(language ? language->c_str() : nullptr, "zorvan", nullptr);
    if (!KeyLocatorQEV_Init()) {
        MainFatal(MAIN_FATAL_ENVIRONMENT, "Failed to initialize the KeyLocator module\n");
    }
    ConfigDB_InitDictionaries(ConfigManagedVM::No);
    PollQEV_Install();

    const CommandLine line = MainParseOptions(argc, argv);
    AIOMgr_Init();
    DiskLib_Init();
    diskLibMiscOptions.memoryHook = OvhdMem_ChargeDiskLib;
    if (line.mode == MainMode::Machine) {
        CheckInstallation(argv[0]);
    }
    Preference_Init();
    SSL_SetPathResolver(HostConfig_GetPathName, "/usr/lib/zorvan", "libdir");

    if (!LogQEV_EarlyInit(line.configPath)) {
        Warning("Could not create temporary log file.\n");
    }
    LogStart(argc, argv);
    Panic_LoadSettings();
    if (line.locale) {
        Msg_SetLocaleEx(line.locale->c_str(), "zorvan", nullptr);
    }
    if (line.mode != MainMode::Machine) {
        Inform(line);
    }

    if (line.configPath.empty()) {
        MainPrintUsage();
        FailStart("No args to initialize the QEV VMDB instance\n");
    }
    const std::string configPath = File_FullPath(line.configPath).value_or(line.configPath);
    if (!QEVVmdb_ParseInstanceArgs(line.vmdbArguments, configPath)) {
        FailStart("Failed to initialize the QEV VMDB instance\n");
    }
    if (!ModuleTable_Init()) {
        FailStart("Failed to initialize VM.\n");
    }
    AllowCoreDumps();
    Backtrace_LogLoadedObjects(true);
    if (!ProductState_IsProduct(kProductWithoutUIKeys) && MainIsUIConnected() &&
        !KeyLocatorQEV_LoadCache()) {
        FailStart("Failed to load the KeyLocator cache from DIZO\n");
    }
    RunMachine(line.configPath);
}
