#include "qev/main/host/iopl.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <cstring>

#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/sig/sig.h"

extern "C" const ModuleInitEntry initRow14;

namespace {

// What the host looks like. A probe of a hypervisor that isn't there faults.
struct Host {
    const char* signature;
    bool xen;
    bool backdoor;
    bool nesting;
} host;

bool Answer(bool there) {
    if (!there) {
        raise(SIGSEGV);
    }
    return there;
}

TEST(IOPL, FindsTheHypervisorBelow) {
    PollDefault_Init();
    ASSERT_TRUE(Sig_Init());
    const struct {
        Host host;
        HypervisorKind kind;
    } cases[] = {
        {{nullptr, false, false, false}, HYPERVISOR_NONE},
        {{"KVMKVMKVM", false, false, false}, HYPERVISOR_KVM},
        {{"KVMKVMKVMXYZ", false, false, false}, HYPERVISOR_UNKNOWN},
        {{"Microsoft Hv", true, true, true}, HYPERVISOR_HYPERV},
        {{"SomethingNew", true, false, false}, HYPERVISOR_XEN},
        {{nullptr, false, true, false}, HYPERVISOR_OWN},
        {{"ZorvanZorvan", false, true, true}, HYPERVISOR_OWN},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.host.signature == nullptr ? "none" : row.host.signature);
        host = row.host;
        ASSERT_TRUE(initRow14.init());
        EXPECT_EQ(IOPL_GetHypervisor(), row.kind);
        EXPECT_EQ(IOPL_HasOwnBackdoor(), row.kind == HYPERVISOR_OWN);
        EXPECT_EQ(IOPL_SupportsNestedVMs(), row.kind == HYPERVISOR_OWN && row.host.nesting);
    }
    Sig_Exit();
}

}  // namespace

std::optional<std::array<char, 16>> Hostinfo_HypervisorSignature() {
    if (host.signature == nullptr) {
        return {};
    }
    std::array<char, 16> signature = {};
    memcpy(signature.data(), host.signature, strlen(host.signature));
    return signature;
}
bool Hostinfo_TouchXen() { return Answer(host.xen); }
bool Hostinfo_TouchBackDoor() { return Answer(host.backdoor); }
bool Hostinfo_BackdoorNestingSupported() { return host.nesting; }
