/*
 * Gives a debugger access to the registers and memory of a stopped guest, and keeps its
 * breakpoints. Memory requests are split into pages, translated with the paging state of the
 * chosen virtual CPU, and go to guest memory or the VGA window. Breakpoints are either points
 * shared with the monitor or INT3 bytes recorded in `int3s`; reads hide those bytes and writes lay
 * them over the new data. Around a save, the INT3s are taken out and then put back, with
 * `int3sAreOut` set in between. Around a restart, points are kept first and restored afterwards.
 */
#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstring>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "qev/calls/graphics.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/debugStub/debugPoints.h"
#include "vmcore/debugStub/debugStubInt.h"
#include "vmcore/memory/guestPaging.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorControl.h"
#include "vmcore/sharedArea.h"
#include "vmcore/vprobe/vprobeGuest.h"

namespace {

constexpr uint64_t kPageSize = 4096;
constexpr uint8_t kINT3 = 0xCC;

// Threads count from 1 and virtual CPUs from 0, so thread 1 has the context at index 0. A thread
// of 0 would reach in front of the array.
VCPUContext& ContextOf(int thread) { return *vcpuContextPtrs[thread - 1]; }

// ---- Memory ------------------------------------------------------------------------------------

std::optional<uint64_t> ReadEntry(uint64_t address, int bytes) {
    // Starts at zero so that an entry of 4 bytes leaves the upper half clear.
    uint64_t entry = 0;
    // The guest's page tables can point anywhere, also to where there is no memory.
    if (!PhysMem_IsValidRange(address, bytes)) {
        return {};
    }
    PhysMem_Read(address, &entry, bytes, 0, PHYSMEM_REQUESTER_CPU);
    return entry;
}

// Calls `access` with the physical address, the offset and the length of each page's part, as far
// as there is memory. Returns how many bytes that were.
template <typename Access>
size_t ForEachPage(int thread, uint64_t address, size_t length, const Access& access) {
    const VCPUContext& context = ContextOf(thread);
    const GuestPagingState paging = {
        .cr0 = context.cr0, .cr3 = context.cr3, .cr4 = context.cr4, .efer = context.efer};
    size_t done = 0;
    while (done < length) {
        const uint64_t linear = address + done;
        // A part ends at the page boundary at the latest: 0x30 bytes at 0x1ff0 become 0x10 bytes
        // and then 0x20.
        const size_t part = std::min<uint64_t>(length - done, kPageSize - linear % kPageSize);
        // Translated afresh for each page, as neighbours in linear memory may lie far apart in
        // physical memory.
        const auto place = GuestPaging_Translate(paging, linear, ReadEntry);
        // Stops at the first gap. The parts before it have already been accessed, and the result
        // counts them.
        if (!place || !PhysMem_IsValidRange(place->physicalAddress, part)) {
            break;
        }
        access(place->physicalAddress, done, part);
        done += part;
    }
    return done;
}

struct RegionPlace {
    uint32_t region;
    uint64_t offset;
};
// The page number holds the region in its upper 32 bits and the page within the region in the
// lower ones. With 0x200000003 and an address that ends in 0x010, the result is region 2, offset
// 0x3010. The page is widened before the multiplication, which would overflow 32 bits from page
// 0x100000 on.
RegionPlace FindRegion(uint64_t physicalAddress) {
    const uint64_t bpn =
        PhysMem_GPPNToBPN(physicalAddress / kPageSize, PHYSMEM_READ, PHYSMEM_REQUESTER_CPU);
    return {static_cast<uint32_t>(bpn >> 32),
            uint64_t{static_cast<uint32_t>(bpn)} * kPageSize + physicalAddress % kPageSize};
}

// Of the registers of devices, the debugger reaches the memory of the VGA, where boot loaders
// write. Others change when they are read.
void ReadPhysical(uint64_t place, std::span<uint8_t> bytes) {
    // Only the first byte's page is looked up, so the bytes must not cross a page boundary.
    // ForEachPage sees to that.
    const auto [region, offset] = FindRegion(place);
    if (!VGA_ReadWindow(region, offset, bytes)) {
        PhysMem_Read(place, bytes.data(), bytes.size(), 0, PHYSMEM_REQUESTER_CPU);
    }
}

void WritePhysical(uint64_t place, std::span<const uint8_t> bytes) {
    const auto [region, offset] = FindRegion(place);
    if (!VGA_WriteWindow(region, offset, bytes)) {
        PhysMem_Write(place, bytes.data(), bytes.size(), 0, PHYSMEM_REQUESTER_CPU);
    }
}

// ---- Breakpoints in guest memory ---------------------------------------------------------------

// They come only while the machine is stopped, but go at any time. The physical address tells where
// the instruction is when other page tables are in use.
//
// The guest may have put other code or data there meanwhile, which stays: only a byte that is as
// the stub has left it is changed.
struct INT3 {
    bool isUsed;
    bool isThere;  // in guest memory, or it will be again when that has been saved
    // Linear, as the debugger gave it; entries are found by it.
    uint64_t address;
    uint64_t physicalAddress;
    // The guest's own byte under the INT3. Reads show it, and TakeOut writes it back.
    uint8_t replaced;
};
// The entries start out zeroed and thus free. Their number is the limit on INT3 breakpoints.
std::array<INT3, 32> int3s;
bool int3sAreOut = false;  // of guest memory, which is being saved

INT3* FindINT3(uint64_t address) {
    const auto found = std::ranges::find_if(
        int3s, [&](const INT3& int3) { return int3.isUsed && int3.address == address; });
    return found != int3s.end() ? &*found : nullptr;
}

// Calls `change` with each of the stub's instructions in a piece of memory, and with its byte
// there.
template <typename Bytes, typename Change>
void ForEachINT3(uint64_t place, Bytes bytes, const Change& change) {
    for (INT3& int3 : int3s) {
        // The unsigned difference checks both ends at once: an instruction at 0xff8 is in front of
        // a piece at 0x1000, and the subtraction wraps to a huge number that is beyond any size.
        if (int3.isUsed && int3.physicalAddress - place < bytes.size()) {
            change(&int3, bytes[int3.physicalAddress - place]);
        }
    }
}

void TellOfINT3s() {
    // Set before the message goes out, so that a virtual CPU that handles the message finds the
    // new value. It counts entries in use, also while their bytes are out of memory.
    kSharedDebugStub.Get()->hasINT3 =
        std::ranges::any_of(int3s, [](const INT3& int3) { return int3.isUsed; });
    const ChannelMsg msg = {.channel = static_cast<uint16_t>(kSharedDebugStub.Get()->channel),
                            .argument = DEBUGSTUB_MSG_CODE_CHANGED,
                            .payload = {}};
    MonitorAction_PostMsgToAll(MonitorAction_BuildMsg(MONITOR_MSG_CHANNEL, msg));
}

// In one step: the guest may be running. False where there is no memory, or it holds another byte.
bool Exchange(uint64_t physicalAddress, uint8_t expected, uint8_t value) {
    PhysMemHandle handle;
    PhysMem_Get(physicalAddress, 1, PHYSMEM_READ_WRITE, PHYSMEM_REQUESTER_CPU, &handle);
    // The pointer is used only if the handle is for memory. The handle is released either way.
    const bool isDone =
        handle.IsMemory() && std::atomic_ref(*handle.data).compare_exchange_strong(expected, value);
    PhysMem_Release(&handle);
    return isDone;
}

// Both do nothing to memory that is being saved.
void PutIn(INT3* int3) {
    // While the instructions are out, this only marks the entry, and DebugStubPutBackINT3s does
    // the exchange later. Otherwise the mark tells whether memory still held `replaced`.
    int3->isThere = int3sAreOut || Exchange(int3->physicalAddress, int3->replaced, kINT3);
}

void TakeOut(INT3* int3) {
    // The mark stays true after a successful exchange: it then means that the instruction is to
    // come back. It turns false if the guest has overwritten the INT3. Callers that remove the
    // breakpoint for good clear `isUsed` as well.
    int3->isThere =
        int3->isThere && (int3sAreOut || Exchange(int3->physicalAddress, kINT3, int3->replaced));
}

bool AddINT3(int thread, uint64_t address) {
    INT3* int3 = FindINT3(address);
    if (int3 != nullptr) {  // the guest may have loaded its code again
        // Has to come before the byte is read again below, or the stub's own INT3 would be
        // recorded as the guest's code.
        TakeOut(int3);
        int3->isUsed = false;
    } else {
        int3 = std::ranges::find(int3s, false, &INT3::isUsed);
    }
    if (int3 == int3s.end()) {
        Log("Debug stub cannot add breakpoint at address %#010lx: Too many breakpoints set\n",
            address);
        return false;
    }
    // With a length of 1 this runs at most once, and not at all if the address isn't mapped. The
    // entry then stays unused and the result is false.
    ForEachPage(thread, address, 1, [&](uint64_t place, size_t, size_t) {
        *int3 = {.address = address, .physicalAddress = place};
        // Read before PutIn, which expects to find exactly this byte in memory.
        PhysMem_Read(place, &int3->replaced, 1, 0, PHYSMEM_REQUESTER_CPU);
        PutIn(int3);
        int3->isUsed = int3->isThere;  // not in a ROM
    });
    // Sent even on failure, because an older instruction at the address may have gone.
    TellOfINT3s();
    return int3->isUsed;
}

bool RemoveINT3(uint64_t address) {
    INT3* const int3 = FindINT3(address);
    if (int3 == nullptr) {
        return false;
    }
    TakeOut(int3);
    // Cleared even if the guest's new byte was left alone. During a save, this is what keeps the
    // instruction from being put back. TellOfINT3s counts the entries in use, so it comes
    // afterwards.
    int3->isUsed = false;
    TellOfINT3s();
    return true;
}

// ---- Breakpoints that the processors hold ------------------------------------------------------

DebugStubPointKind KindOf(GdbBreakpoint kind) {
    // Whatever is neither Execute nor Write becomes an access point.
    return kind == GdbBreakpoint::Execute ? DEBUGSTUB_EXECUTE
           : kind == GdbBreakpoint::Write ? DEBUGSTUB_WRITE
                                          : DEBUGSTUB_ACCESS;
}

bool AddPoint(const DebugStubPoint& point) {
    // A duplicate counts as success but takes no second point.
    if (DebugPoints_Find(DebugPointUser::Debugger, point) >= 0) {
        Log("Attempting to set duplicate breakpoint (%lx).\n", point.address);
        return true;
    }
    int number = DebugPoints_Add(DebugPointUser::Debugger, point);
    // When no point is free, the probe scripts are asked to give up theirs, until the debugger's
    // fits or they have none to give.
    while (number < 0 && VProbeGuest_GivePoint()) {
        number = DebugPoints_Add(DebugPointUser::Debugger, point);
    }
    return number >= 0;
}

std::vector<DebugStubPoint> keptPoints;  // until the machine has restarted

bool RemovePoint(const DebugStubPoint& point) {
    const int number = DebugPoints_Find(DebugPointUser::Debugger, point);
    if (number < 0) {
        Log("Attempting to remove nonexistent breakpoint (%lx).\n", point.address);
        return false;
    }
    DebugPoints_Remove(number);
    return true;
}

}  // namespace

bool DebugStubIsBreakpoint(int thread, uint64_t linearAddress) {
    // If the address can't be read, this value remains and the table alone decides.
    uint8_t code = kINT3;
    // Reads memory directly, as ReadMemory would show the replaced byte in place of the stub's
    // INT3.
    ForEachPage(thread, linearAddress, 1, [&](uint64_t place, size_t, size_t) {
        ReadPhysical(place, {&code, 1});
    });
    // A byte that is no longer an INT3 means that the one the virtual CPU ran into has been
    // removed since.
    const bool isOurs = FindINT3(linearAddress) != nullptr || code != kINT3;
    Log("debugStub: is guest debugger bp? %d\n", isOurs);
    return isOurs;
}

void DebugStubTakeOutINT3s() {
    for (INT3& int3 : int3s) {
        if (int3.isUsed) {
            TakeOut(&int3);
        }
    }
    // Set only after the loop, since TakeOut leaves memory alone once it is set. A second call
    // therefore changes nothing.
    int3sAreOut = true;
}

void DebugStubPutBackINT3s() {
    // Does nothing unless the instructions were out. The flag has to be false before the loop, or
    // PutIn would only mark the entries.
    if (!std::exchange(int3sAreOut, false)) {
        return;
    }
    for (INT3& int3 : int3s) {
        if (int3.isUsed && int3.isThere) {
            PutIn(&int3);
        }
    }
}

void DebugStubLoseINT3s() {
    for (INT3& int3 : int3s) {
        // The entries stay in use, so a later removal succeeds, but TakeOut then leaves memory as
        // it is.
        int3.isThere = false;
    }
}

void DebugStubKeepBreakpoints() {
    const DebugStubShared& shared = *kSharedDebugStub.Get();
    keptPoints.clear();
    for (size_t i = 0; i < kDebugStubPoints; i++) {
        // With `used` 0b0111 and `ofProbes` 0b0100, points 0 and 1 are kept. A bit in `ofProbes`
        // may outlast its point, so it means something only together with `used`.
        if ((shared.used & ~shared.ofProbes & 1u << i) != 0) {
            keptPoints.push_back(shared.points[i]);
        }
    }
    // When the guest resumes, the entries and `int3sAreOut` stay as they are, which lets
    // DebugStubRestoreBreakpoints put the instructions back.
    if (!PowerCycle_IsResuming()) {
        DebugStubLoseINT3s();
        int3sAreOut = false;
    }
}

void DebugStubRestoreBreakpoints() {
    // The exchange empties the list, so a second call adds nothing.
    for (const DebugStubPoint& point : std::exchange(keptPoints, {})) {
        AddPoint(point);
    }
    if (int3sAreOut) {
        DebugStubPutBackINT3s();
        TellOfINT3s();
    }
}

void DebugStubTarget::Init(GdbSession::Width width, bool hidesBreakpoints) {
    width_ = width;
    hidesBreakpoints_ = hidesBreakpoints;
}

int DebugStubTarget::ThreadCount() const { return theCurrentVM->numVCPUs; }

std::string DebugStubTarget::ThreadName(int thread) const {
    return "VCPU " + std::to_string(thread - 1);
}

// ---- Registers ---------------------------------------------------------------------------------

// A 64-bit gdb takes the instruction pointer for a linear address, which it isn't in the real-mode
// and 32-bit code that such a guest begins with. The 32-bit protocol converts by itself.
uint64_t DebugStubTarget::LinearBaseOf(int thread) const {
    const VCPUContext& context = ContextOf(thread);
    // With a CS base of 0xf0000 and an instruction pointer of 0xfff0, gdb sees 0xffff0.
    // ReadRegisters adds the base and WriteRegisters subtracts it.
    return width_ == GdbSession::Width::Code64 && context.codeSize != 8
               ? context.segments[VCPU_CS].base
               : 0;
}

GdbRegisters DebugStubTarget::ReadRegisters(int thread) {
    const VCPUContext& context = ContextOf(thread);
    // The context keeps system and arithmetic flags apart, so they are joined here. Bit 1 is
    // always set in the x86 flags register.
    GdbRegisters registers = {.rip = context.instructionPointer + LinearBaseOf(thread),
                              .csBase = context.segments[VCPU_CS].base,
                              .flags = context.systemFlags | context.arithmeticFlags | 2};
    std::ranges::copy(context.generalRegisters, registers.general.begin());
    // The count comes from the destination, because the context has further selectors, such as
    // that of the LDTR.
    std::copy_n(context.selectors, registers.selectors.size(), registers.selectors.begin());
    std::ranges::copy(context.fxsave, registers.fx.begin());
    return registers;
}

void DebugStubTarget::WriteRegisters(int thread, const GdbRegisters& registers) {
    VCPUContext& context = ContextOf(thread);
    std::ranges::copy(registers.general, context.generalRegisters);
    // The base depends on the code segment, which this method doesn't change, so a value that was
    // read and is written back gives the same instruction pointer.
    context.instructionPointer = registers.rip - LinearBaseOf(thread);
    constexpr uint32_t kVirtual8086 = 1 << 17;
    context.systemFlags =
        (registers.flags & kVCPUSystemFlags & ~kVirtual8086) | (context.systemFlags & kVirtual8086);
    context.arithmeticFlags = registers.flags & kVCPUArithmeticFlags;
    std::ranges::copy(registers.fx, context.fxsave);

    // The host refuses an image with others, and the guest could not go on.
    constexpr size_t kMXCSR = 24;  // in the FXSAVE image, with its mask behind it
    constexpr uint32_t kDefaultMask = 0xffbf;
    std::array<uint32_t, 2> control;
    memcpy(control.data(), context.fxsave + kMXCSR, sizeof control);
    // A mask of zero stands for the default one, which lacks bit 6: 0x1fc0 then becomes 0x1f80.
    control[0] &= control[1] != 0 ? control[1] : kDefaultMask;
    memcpy(context.fxsave + kMXCSR, control.data(), sizeof control[0]);
}

// ---- Memory ------------------------------------------------------------------------------------

size_t DebugStubTarget::ReadMemory(int thread, uint64_t address, std::span<uint8_t> bytes) {
    return ForEachPage(thread, address, bytes.size(),
                       [&](uint64_t place, size_t from, size_t length) {
                           const std::span<uint8_t> part = bytes.subspan(from, length);
                           ReadPhysical(place, part);
                           ForEachINT3(place, part, [](INT3* int3, uint8_t& byte) {
                               // A stub's 0xCC over 0x55 is shown as 0x55. If the guest has stored
                               // another byte there, that byte is shown.
                               byte = int3->isThere && byte == kINT3 ? int3->replaced : byte;
                           });
                       });
}

size_t DebugStubTarget::WriteMemory(int thread, uint64_t address, std::span<const uint8_t> bytes) {
    return ForEachPage(thread, address, bytes.size(),
                       [&](uint64_t place, size_t from, size_t length) {
                           const std::span<const uint8_t> part = bytes.subspan(from, length);
                           // Must come before the exchange in PutIn. If gdb writes 0x90 over a
                           // breakpoint, memory and `replaced` both become 0x90, and then the INT3
                           // goes over it again.
                           WritePhysical(place, part);
                           ForEachINT3(place, part, [](INT3* int3, uint8_t byte) {
                               int3->replaced = byte;
                               PutIn(int3);
                           });
                       });
}

// ---- Breakpoints -------------------------------------------------------------------------------

bool DebugStubTarget::AddBreakpoint(int thread, GdbBreakpoint kind, uint64_t address, int length) {
    // Watchpoints take a processor's point in either mode, as an INT3 only catches execution.
    return kind == GdbBreakpoint::Execute && !hidesBreakpoints_
               ? AddINT3(thread, address)
               : AddPoint({address, KindOf(kind), static_cast<uint32_t>(length)});
}

bool DebugStubTarget::RemoveBreakpoint(GdbBreakpoint kind, uint64_t address, int length) {
    // Has to make the same choice as AddBreakpoint, or it would search the wrong table.
    return kind == GdbBreakpoint::Execute && !hidesBreakpoints_
               ? RemoveINT3(address)
               : RemovePoint({address, KindOf(kind), static_cast<uint32_t>(length)});
}

void DebugStubTarget::RemoveAllBreakpoints() {
    const DebugStubShared& shared = *kSharedDebugStub.Get();
    for (size_t i = 0; i < kDebugStubPoints; i++) {
        // Leaves the points of probe scripts in place.
        if ((shared.used & ~shared.ofProbes & 1u << i) != 0 && !RemovePoint(shared.points[i])) {
            Log("Unable to delete all breakpoints.\n");
        }
    }
    for (const INT3& int3 : int3s) {
        if (int3.isUsed) {
            RemoveINT3(int3.address);
        }
    }
}

// ---- Running -----------------------------------------------------------------------------------

void DebugStubTarget::Resume(GdbResume how, int thread) {
    DebugStubShared* const shared = kSharedDebugStub.Get();
    if (how == GdbResume::Step) {
        // Threads are numbered like `stepping`, from 1, so no conversion is needed. The
        // guest-debugger flag stays set, and the machine stops again after the step.
        shared->stepping = thread;
    } else {
        MonitorControl_Clear(MONITOR_CONTROL_ENABLE_GUESTDEBUGGER);
    }
    shared->inDebugger = 0;
    DebugStubRelease();
    // Comes last, when the state that the virtual CPUs go by has been updated.
    MonitorAction_RaiseOnAll(MONITOR_ACTION_NOP);
}

void DebugStubTarget::Interrupt() {
    // Set before the message, so that the request to stop already stands when the virtual CPU
    // receives it.
    MonitorControl_Set(MONITOR_CONTROL_ENABLE_GUESTDEBUGGER);
    MonitorAction_PostMsgToVCPU(kSharedDebugStub.Get()->channel, DEBUGSTUB_MSG_STOP, nullptr, 0,
                                false, 0);
}

void DebugStubTarget::PowerOff() { QEVRequestPowerOff(); }

std::string DebugStubTarget::Monitor(int thread, std::string_view command) {
    return DebugStubRunCommand(command, ContextOf(thread));
}
