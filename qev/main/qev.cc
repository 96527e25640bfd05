// Facts about the process, and small services that the machine's modules ask of it.
#include "qev/main/qev.h"

#include <fcntl.h>
#include <unistd.h>

#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "qev/main/vm.h"

namespace {

thread_local int currentVCPU = -1;

}  // namespace

uint64_t qevThreadID = 0;

int32_t QEV_GetVMId() { return theCurrentVM == nullptr ? -1 : theCurrentVM->id; }

QEVProductInfo QEV_GetProductInfo() {
    return {.name = ProductState_GetName(),
            .version = ProductState_GetVersion(),
            .build = Str_AsprintfOrPanic("build-%05u", ProductState_GetProgramBuildNumber())};
}

int QEV_GetProcessType() { return 4; }

void QEV_SetCurrentVCPU(int vcpu) { currentVCPU = vcpu; }
int QEV_GetCurrentVCPU() { return currentVCPU; }

bool QEVRedirectStdio(int fd0, int fd1, int fd2) {
    VM* vm = theCurrentVM;
    if (vm == nullptr) {
        return false;
    }
    const bool toNull = fd0 == -1;
    Descriptor null;
    if (toNull) {
        Log("Redirecting stdin/stdout/stderr to /dev/null.\n");
        null.Reset(Posix_Open("/dev/null", O_RDWR | O_CLOEXEC));
        fd0 = fd1 = fd2 = null.Get();
    }
    if (dup2(fd0, STDIN_FILENO) < 0 || dup2(fd1, STDOUT_FILENO) < 0 ||
        dup2(fd2, STDERR_FILENO) < 0) {
        return false;
    }
    vm->stdioToDevNull = toNull;
    return true;
}

int QEV_OpenOwnExecutable() {
    const RootScope root;
    return Posix_Open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
}

void QEVSetMKSFlag(bool on) {
    if (theCurrentVM != nullptr) {
        theCurrentVM->mksFlag = on;
    }
}
