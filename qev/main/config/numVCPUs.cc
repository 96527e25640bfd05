#include "qev/main/config/numVCPUs.h"

#include "lib/config/configDB.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/vm.h"

VCPUSet vcpuSetFull;

namespace {

void SetNumVCPUs(int count) {
    theCurrentVM->numVCPUs = count;
    vcpuSetFull = {};
    for (int vcpu = 0; vcpu < count; vcpu++) {
        vcpuSetFull.words[vcpu / 64] |= uint64_t{1} << vcpu % 64;
    }
}

bool NumVCPUs() {
    const int count = ConfigDB_GetInt32(1, "numVCPUs");
    int hostCPUs;
    switch (NumVCPUsCheck(count, &hostCPUs)) {
        case NumVCPUsCheckResult::Fine:
            SetNumVCPUs(count);
            return true;
        case NumVCPUsCheckResult::None:
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.qev.noVCPUsConfigured)This virtual machine may not be "
                              "powered on because it does not have any CPUs configured.\n");
            return false;
        case NumVCPUsCheckResult::TooMany:
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.qev.tooManyVCPUs)Virtual machines with more than %d "
                              "CPUs are not supported. This virtual machine may not be powered on "
                              "because it is configured to run with %d CPUs.\n",
                              kVMMonMaxVCPUs, count);
            return false;
        case NumVCPUsCheckResult::HostUnknown:
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.qev.countFailedForCPUs)This virtual machine cannot be "
                              "powered on because the number of CPUs on the host could not be "
                              "determined.\n");
            return false;
        case NumVCPUsCheckResult::TooFewHostCPUs:
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.qev.insufficientCPUs)This virtual machine is configured "
                              "to run with %d CPUs, but the host has only %d CPUs. This virtual "
                              "machine cannot be powered on.\n",
                              count, hostCPUs);
            return false;
    }
    return false;
}

}  // namespace

NumVCPUsCheckResult NumVCPUsCheck(int count, int* hostCPUs) {
    if (count <= 0) {
        return NumVCPUsCheckResult::None;
    }
    if (count == 1) {
        return NumVCPUsCheckResult::Fine;
    }
    if (count > kVMMonMaxVCPUs) {
        return NumVCPUsCheckResult::TooMany;
    }
    const int available = Hostinfo_NumProcessors();
    if (hostCPUs != nullptr) {
        *hostCPUs = available;
    }
    if (available <= 0) {
        return NumVCPUsCheckResult::HostUnknown;
    }
    return count <= available || ConfigDB_GetBool(false, "numVCPUs.overcommit")
               ? NumVCPUsCheckResult::Fine
               : NumVCPUsCheckResult::TooFewHostCPUs;
}

POWERON_ROW(2, "NumVCPUs", NumVCPUs, nullptr);
