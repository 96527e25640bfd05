// For tests and benchmarks: a few instructions on a bare machine whose tables are all set up, so
// that each fault ends the run and can be told.
//
// Memory is 4 MiB. With paging, the first 2 MiB are mapped to themselves by one page table, for all
// privilege levels; the next 4 MiB of addresses have nothing, and large pages can be put there.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vmmon/soft/architecture.h"
#include "vmmon/testing/bareMachine.h"

enum class GuestMode { Real, Protected, Paged, PAE, Long };

// Assembler sources know these by the same names.
#define SMALL_GUEST_SYMBOLS(X)                                        \
    X(GDT, 0x1000)                                                    \
    X(TSS, 0x1200)                                                    \
    X(HANDLERS, 0x1800) /* four bytes for each vector */              \
    X(IDT, 0x2000)                                                    \
    X(STACK, 0x4000)       /* where the code's own begins */          \
    X(INNER_STACK, 0x5000) /* of level 0, in the TSS */               \
    X(OTHER_STACK, 0x6000) /* the TSS's first for interrupts */       \
    X(DATA, 0x6000)        /* two pages of zeros */                   \
    X(CODE, 0x8000)                                                   \
    X(PML4, 0x10000)                                                  \
    X(PDPT, 0x11000)                                                  \
    X(DIRECTORY, 0x12000)                                             \
    X(TABLE, 0x13000)                                                 \
    X(NO_MEMORY, 0x400000)                                            \
    X(CODE32, 0x08)                                                   \
    X(CODE64, 0x10)                                                   \
    X(DATA32, 0x18)                                                   \
    X(USER_CODE32, 0x23)                                              \
    X(USER_DATA, 0x2B)                                                \
    X(USER_CODE64, 0x33)                                              \
    X(TASK, 0x38)                                                     \
    X(SPARE, 0x48) /* four empty entries, the GDT's last */           \
    X(DONE, 0x30)  /* the vector with which code ends on any level */ \
    X(HANDLER_PORT, 0x99)

namespace smallGuest {
#define SMALL_GUEST_CONSTANT(name, value) inline constexpr uint32_t name = value;
SMALL_GUEST_SYMBOLS(SMALL_GUEST_CONSTANT)
}  // namespace smallGuest

// Assembles each source for the address CODE, with one call of the host's assembler, which they
// tell their mode. Labels have to be numbers. "@" puts the address of the next instruction into
// EBP.
std::vector<std::string> SmallGuest_Assemble(std::span<const std::string> sources);
std::string SmallGuest_Assemble(const std::string& source);

// Whether a debugger's breakpoints stop a guest. An emulated host's KVM knows only steps: that
// processor arms its debug registers when a program writes DR7, but not when a guest is entered
// with a DR7 from KVM, and it doesn't intercept INT3.
bool SmallGuest_HasBreakpoints(BareEngine engine);

class SmallGuest : public BareMachine {
  public:
    explicit SmallGuest(BareEngine engine = BareEngine::Software, int numVCPUs = 1,
                        soft::Vendor vendor = soft::HostVendor());
    explicit SmallGuest(SoftCompiling compiling, int numVCPUs = 1);

    // Writes the tables and the code, and clears DATA.
    void Prepare(GuestMode mode, std::string_view code);
    // Points a virtual CPU at CODE, with interrupts off.
    void Start(bool asUser = false, int vcpu = 0);

    // Runs until a handler is entered, the processor shuts down or half a minute is up, and tells
    // what has happened: a line for each exit, whose reads are answered with the letters from "a"
    // on, and at last "ax=VALUE" for the vector DONE, else the fault with its error code and CR2. A
    // fault whose return address isn't in EBP is said to be "elsewhere".
    std::string Tell(int vcpu = 0);

    // A handler that has been entered, and what the processor has pushed for it.
    struct Ending {
        unsigned vector;
        bool hasError;
        uint64_t error;
        uint64_t rip;
        uint64_t rflags;
        uint64_t rsp;  // only in long mode
    };
    bool IsInHandler(int vcpu = 0);  // after an exit
    Ending GetEnding(int vcpu = 0);

  private:
    void PutDescriptors();
    void PutPageTables();
    std::string TellExit(int vcpu, char* nextLetter);
    std::string TellEnding(int vcpu);

    GuestMode mode_ = GuestMode::Real;
};
