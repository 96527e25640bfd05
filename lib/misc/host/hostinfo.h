// What the process knows about its host: clocks, processors, memory, names, programs, the operating
// system and a hypervisor below it.
//
// Every call may be made on any thread. Answers that can't change are read once and kept. The
// clocks take no lock and never fail.
#pragma once

#include <sys/types.h>

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

// Clocks

uint64_t Hostinfo_MonotonicTimeNS();  // never set back; runs on while clocks are adjusted
int64_t Hostinfo_GetTimeOfDayUS();    // wall clock, since 1970
uint64_t Hostinfo_UptimeUS();         // since the host started; 0 when unknown

// Processors and memory. Pages have 4,096 bytes.

int Hostinfo_NumProcessors();  // -1 when unknown
// Fields of the kernel's processor list. An index beyond the last processor gives the last one's.
bool Hostinfo_GetCpuMHz(int cpu, uint32_t* mhz);
std::optional<std::string> Hostinfo_GetCpuModelName(int cpu);

// What virtual machines may use: `maximum` is the host's memory rounded up to whole modules,
// `current` (may be null) what is free or cached now.
bool Hostinfo_GetMemoryInfoInPages(uint64_t* minimum, uint64_t* maximum, uint64_t* current);
bool Hostinfo_GetSwapInfoInPages(uint64_t* total, uint64_t* free);  // each may be null

bool Hostinfo_GetLoadAverage(uint32_t* hundredths);  // of the last minute, in 1/100
void Hostinfo_LogLoadAverage();
void Hostinfo_LogMemUsage();  // of this process, in pages

// Names

// The host's name; a name that the host can look up comes back in its official form.
std::optional<std::string> Hostinfo_HostName();
// The same, computed once (the look-up can block). Null when there is none.
const char* Hostinfo_HostNameCached();
std::optional<std::string> Hostinfo_GetUser();  // who started the process

struct HostinfoMachineID {
    uint32_t hostNameHash;     // 0 when the host has no name
    uint64_t hardwareAddress;  // of the first Ethernet interface, in the low 48 bits; 0 for none
};
// Tells this host from others, the same in every process and at every start.
HostinfoMachineID Hostinfo_MachineID();
// 32 hexadecimal digits that the system got at its installation. Empty where there are none, as in
// many containers, or where they last only until the host's next start.
std::string Hostinfo_InstallationID();

// Programs and processes

enum class HostinfoPrivilege : int {
    Root = 0,    // with the effective user raised for the step
    Caller = 1,  // as the thread runs
};
// The path of the running executable.
std::optional<std::string> Hostinfo_GetModulePath(HostinfoPrivilege privilege);
// The path of the executable or library that holds this address.
std::optional<std::string> Hostinfo_GetLibraryPath(const void* address);

enum class HostinfoProcess : int { Gone = 0, Exists = 1, Unknown = 2 };
HostinfoProcess Hostinfo_QueryProcessExistence(pid_t pid);

// Makes a freshly forked child fit for another program: timers off, signals unblocked and back to
// their defaults, every descriptor above 2 closed but those in `keep`, no limit on the address
// space, no right to use I/O ports. Only for the child between fork and exec; allocates nothing.
void Hostinfo_ResetProcessState(std::span<const int> keep);

// Runs a program, found on the search path, with only the standard streams and the descriptors in
// `keep`. Returns 0 once it is started, or with `wait` the status that waitpid gives when it ends
// (exit status 127: it could not be started). 1 without a path, -1 when nothing was started.
int Hostinfo_Execute(const std::string& path, const std::vector<std::string>& arguments, bool wait,
                     std::span<const int> keep = {});

enum HostinfoDaemonizeFlags : uint32_t {
    HOSTINFO_DAEMONIZE_KEEP_DIRECTORY = 0x1,  // else "/"
    HOSTINFO_DAEMONIZE_KEEP_SESSION = 0x2,    // else its own session, standard streams on /dev/null
    HOSTINFO_DAEMONIZE_EXIT = 0x4,            // ends the calling process once the daemon runs
    HOSTINFO_DAEMONIZE_LOCK_PID_FILE = 0x8,   // one daemon a PID file, for as long as it runs
};
// Starts a program as a daemon and waits until it runs. `pidPath` (may be null) gets its process
// id. False when it doesn't run: logged, errno tells why, and the PID file is gone.
bool Hostinfo_Daemonize(const std::string& path, const std::vector<std::string>& arguments,
                        uint32_t flags, const char* pidPath, std::span<const int> keep = {});

// The operating system

// "Linux 6.1.0-18-amd64 Debian GNU/Linux 12 (bookworm)", and its name among the guest systems, as
// "ubuntu-64". The first call runs a program of the host. Empty on an unknown kind of system.
std::optional<std::string> Hostinfo_OSFullName();
std::optional<std::string> Hostinfo_OSShortName();
// Finds both names and keeps them; the calls above do so by themselves.
bool HostinfoOSData();

int Hostinfo_OSVersion(unsigned index);  // of the kernel: 0 major, 1 minor, 2 patch, 3 fourth
const char* Hostinfo_OSVersionString();  // the kernel's release text
int Hostinfo_KernelWordSize();           // 64 or 32, -1 when unknown
bool Hostinfo_OSIsZULkernel();           // the bare-metal hypervisor's own kernel

// A hypervisor below this host

// The processor's hypervisor signature, 12 characters and NULs; empty on bare hardware.
std::optional<std::array<char, 16>> Hostinfo_HypervisorSignature();

// These execute instructions that fault where the probed hypervisor isn't there. The caller must
// turn the fault (SIGILL, SIGSEGV) into the answer false.
bool Hostinfo_TouchXen();
bool Hostinfo_TouchBackDoor();
bool Hostinfo_TouchVirtualPC();
bool Hostinfo_BackdoorNestingSupported();  // virtual machines may run inside this one
bool Hostinfo_BackdoorTSCsInSync();        // the time-stamp counters of all processors agree
