#include "qev/main/commandLine.h"

#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>

#include "lib/log/log.h"
#include "lib/misc/posix.h"
#include "lib/policy/oqe.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "lib/user/msgTerminal.h"
#include "qev/calls/screen.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/qev.h"

namespace {

constexpr char kProgram[] = "zorvan-qev";

uint32_t productStateFields = 0;

[[noreturn]] void RefuseCommandLine() {
    MainPrintUsage();
    MainFatal(MAIN_FATAL_COMMAND_LINE, "Failed to parse command line options.\n");
}

// For this run only.
void Set(const char* assignment) {
    ConfigDB_SetFromString(ConfigLayer::NonPersistent, assignment, ConfigReplace::No);
}

void ParseOptions(int argc, char** argv, CommandLine* line) {
    int option;
    while ((option = getopt(argc, argv, "PE:oxXqs:uhfvA@:dCG#:e: ")) != -1) {
        switch (option) {
            case 'P':
                qevState.startPaused = true;
                break;
            case 'E':
                line->locale = optarg;
                break;
            case 'o':
                MKS_SetOutputGPUCaps();
                break;
            case 'X':
                Set("gui.viewModeAtPowerOn=fullscreen");
                Set("gui.fullScreenAtPowerOn=TRUE");
                [[fallthrough]];
            case 'x':
                qevState.powerOnRequested = true;
                break;
            case 'q':
                Set("gui.exitAtPowerOff=TRUE");
                break;
            case 's':
                Set(optarg);
                break;
            case 'v':
                line->mode = MainMode::ShowVersion;
                break;
            case 'h':
                if (line->mode != MainMode::ShowVersion) {
                    line->mode = MainMode::ShowLocationUUID;
                }
                break;
            case 'e':
                line->resource = optarg;
                if (line->mode == MainMode::Machine) {
                    line->mode = MainMode::ExtractResource;
                }
                break;
            case '@':
                line->vmdbArguments = optarg;
                break;
            case '#':
                productStateFields = ProductState_Deserialize(optarg);
                break;
            case 'A':  // from here on: accepted for those who still pass them
            case 'C':
            case 'd':
            case 'f':
            case 'u':
                break;
            case ' ':
                Msg_AppendAndPost(
                    MsgSeverity::Error,
                    "@&!*@*@(msg.main.parseOptions.space)There is a space character in the "
                    "options. Are you trying to pass two separate options (such as -q -x) in the "
                    "first line of the configuration file? If so, merge them (for example, "
                    "-qx).\n");
                MainPrintUsage();
                break;
            default:
                RefuseCommandLine();
        }
    }
}

void ParseConfigPath(int argc, char** argv, CommandLine* line) {
    if (optind < argc && argv[optind][0] != '-') {
        line->configPath = argv[optind++];
        if (line->configPath.empty()) {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.main.parseOptions.emptyConfigFileName)Invalid empty "
                              "configuration filename.\n");
            RefuseCommandLine();
        }
    }
    if (optind < argc && argv[optind][0] != '-') {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.main.parseOptions.multipleConfigFileName)The command line "
                          "specifies more than one configuration file.\n");
        RefuseCommandLine();
    }
}

// Paths are text in here. An argument that wasn't has lost some of its bytes and names no file any
// more; a file that is there can still have such names on its full path.
bool IsPathText(const std::string& path) {
    constexpr char kReplacement[] = "\xEF\xBF\xBD";  // U+FFFD
    return Posix_RealPath(path) ||
           (errno != EINVAL && path.find(kReplacement) == std::string::npos);
}

}  // namespace

CommandLine MainParseOptions(int argc, char** argv) {
    CommandLine line;
    ParseOptions(argc, argv, &line);
    Set("gui.available=TRUE");
    ParseConfigPath(argc, argv, &line);
    if (!line.configPath.empty()) {
        if (!IsPathText(line.configPath)) {
            MainFatal(MAIN_FATAL_CONFIG_FILE,
                      "The full path of QEV file %s is not valid %s. Rename the file or directory "
                      "that has such a name.\n",
                      line.configPath.c_str(), Unicode_EncodingEnumToName(UnicodeEncoding::Local));
        }
        if (!OQE_UseVM(line.configPath)) {
            Log("%s: OQE_UseVM failed\n", __func__);
            MainFatal(MAIN_FATAL_CONFIG_FILE, "Unable to find QEV file %s.\n",
                      line.configPath.c_str());
        }
    } else if (line.mode == MainMode::Machine && qevState.powerOnRequested) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.main.parseOptions.powerOnAtStartupNoConfig)Cannot power on "
                          "at startup without a configuration file.\n");
        RefuseCommandLine();
    }
    return line;
}

void MainPrintUsage() {
    fprintf(stderr, "To run the user interface, use %s and not %s.\n", "zorvan", kProgram);
    fprintf(stderr,
            "Usage: %s [<flags>] [configfile]\n"
            "where <flags> are:\n"
            "       -P                   start paused\n"
            "       -q                   exit at power off\n"
            "       -s name=value        set variable NAME to VALUE\n"
            "       -x                   power on when program starts\n"
            "       -X                   as -x, also go to full screen mode\n"
            "       -v                   print program version\n"
            "       -o                   Output GPU capabilities\n"
            "       -#                   Product-specific settings\n"
            "       -e name              extract a resource specified by name\n"
            "       -?                   Usage\n"
            "       -@                   VMDB connection to UI\n",
            kProgram);
    fprintf(stderr, "%s: this executable should not be invoked directly.\n", kProgram);
    fprintf(stderr, "Cannot start %s.\n", kProgram);
}

void MainFatal(MainFatalCode code, const char* format, ...) {
    va_list args;
    va_start(args, format);
    MsgTerminalWrite(STDERR_FILENO,
                     std::to_string(code) + " " + Str_VasprintfOrPanic(format, args));
    va_end(args);
    _exit(1);
}

bool MainProductStateHas(uint32_t fields) { return (productStateFields & fields) == fields; }
bool MainIsUIConnected() { return QEVVmdb_GetNumConnections("ui") > 0; }
