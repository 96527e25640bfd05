#include "qev/main/host/iopl.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <cstdarg>
#include <cstring>
#include <string>

#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/sig/sig.h"
#include "lib/string/str.h"

extern "C" const ModuleInitEntry initRow14;

namespace {

// What the host looks like. A probe of a hypervisor that isn't there faults.
struct Host {
    const char* signature;
    bool xen;
    bool backdoor;
    bool nesting;
} host;

std::string logged;  // the last line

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
        const char* logged;  // of the last finding
    } cases[] = {
        {{nullptr, false, false, false}, ""},
        {{"KVMKVMKVM", false, false, false}, "IOPL_Init: KVM detected by CPUID\n"},
        {{"KVMKVMKVMXYZ", false, false, false},
         "IOPL_Init: Unknown hypervisor detected by CPUID: 0x4b4d564b 0x564b4d56 0x5a59584d\n"},
        {{"Microsoft Hv", true, true, true}, "IOPL_Init: Hyper-V detected by CPUID\n"},
        {{"SomethingNew", true, false, false}, "IOPL_Init: Xen detected by hypercall\n"},
        {{nullptr, false, true, false}, "IOPL_Init: Zorvan detected\n"},
        {{"ZorvanZorvan", false, true, true}, "IOPL_Init: Zorvan nested VM support detected\n"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.logged);
        host = row.host;
        logged.clear();
        ASSERT_TRUE(initRow14.init());
        EXPECT_EQ(logged, row.logged);
        const bool isOwn = logged.find("Zorvan") != std::string::npos;
        EXPECT_EQ(IOPL_InHypervisor(), !logged.empty());
        EXPECT_EQ(IOPL_IsOwnHypervisor(), isOwn);
        EXPECT_EQ(IOPL_HasOwnBackdoor(), isOwn);
        EXPECT_EQ(IOPL_SupportsNestedVMs(), isOwn && row.host.nesting);
    }
    Sig_Exit();
}

}  // namespace

void Log(const char* format, ...) {
    va_list args;
    va_start(args, format);
    logged = Str_VasprintfOrPanic(format, args);
    va_end(args);
}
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
