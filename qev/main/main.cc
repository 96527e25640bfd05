// qev: runs one virtual machine from start to end.
#include <unistd.h>

#include <cstdio>

#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/thread/vthread.h"
#include "lib/unicode/unicode.h"
#include "qev/main/moduleTable.h"
#include "qev/main/pollQEV.h"

int main(int argc, char** argv) {
    Unicode_InitProcess(&argv, &environ);
    if (argc != 2) {
        fprintf(stderr, "Usage: qev FILE.qev\n");
        return 1;
    }
    // Until the log has an output, whose own setting then holds.
    Log_SetStderrLevel(LOG_LEVEL_WARNING);
    VThread_Init("qev");
    PollQEV_Install();
    if (!ModuleTable_Init()) {
        return 1;
    }
    ModuleTable_Exit();
    return 0;
}
