// qev: runs one virtual machine from start to end.
#include <cstdio>

#include "qev/main/moduleTable.h"

int main(int argc, char**) {
    if (argc != 2) {
        fprintf(stderr, "Usage: qev FILE.qev\n");
        return 1;
    }
    if (!ModuleTable_Init()) {
        return 1;
    }
    ModuleTable_Exit();
    return 0;
}
