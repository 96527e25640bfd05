// qev: runs one virtual machine from start to end.
#include <unistd.h>

#include <cstdio>

#include "lib/config/preference.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/thread/vthread.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "qev/main/configCheck.h"
#include "qev/main/configDB.h"
#include "qev/main/configFile.h"
#include "qev/main/moduleTable.h"
#include "qev/main/pollQEV.h"

namespace {

constexpr int kExitCannotOpen = 238;

}  // namespace

int main(int argc, char** argv) {
    // The process's environment itself stays in the host's encoding: Posix_Getenv converts what it
    // reads there, and started programs inherit it.
    char** environment = environ;
    Unicode_InitProcess(&argv, &environment);
    if (argc != 2) {
        fprintf(stderr, "Usage: qev FILE.qev\n");
        return 1;
    }
    // Until the log has an output, whose own setting then holds.
    Log_SetStderrLevel(LOG_LEVEL_WARNING);
    VThread_Init("qev");
    ConfigDB_InitDictionaries(ConfigManagedVM::No);
    PollQEV_Install();
    Preference_Init();
    if (!ModuleTable_Init()) {
        return 1;
    }
    if (!ConfigDB_Load(argv[1])) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.main.cannotopen)Cannot open the configuration file %s.\n\n",
                          argv[1]);
        ModuleTable_Exit();
        return kExitCannotOpen;
    }
    if (!ConfigCheck_PowerOnCheck()) {
        ModuleTable_Exit();
        return 1;
    }
    ModuleTable_Exit();
    return 0;
}
