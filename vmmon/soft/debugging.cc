#include "vmmon/soft/debugging.h"

#include <utility>

#include "vmmon/soft/cpu.h"
#include "vmmon/soft/memory.h"

namespace soft {
namespace {

constexpr unsigned kPoints = 4;

template <typename Visit>
void ForEachPoint(uint8_t points, const Visit& visit) {
    for (unsigned point = 0; point < kPoints; point++) {
        if ((points >> point & 1) != 0) {
            visit(point);
        }
    }
}

// A write is among the accesses that a point for both kinds sees; so is the write half of a
// changed operand.
uint8_t PointsFor(const Debugging& debugging, Access access) {
    return access == Access::Fetch   ? 0
           : access == Access::Write ? debugging.written | debugging.accessed
                                     : debugging.accessed;
}

uint64_t LinearRIP(const CPU& cpu) {
    return cpu.Is64Bit() ? cpu.RIP() : static_cast<uint32_t>(cpu.segments[CS].base + cpu.RIP());
}

}  // namespace

void ResumeAtBreakpoint(CPU& cpu) {
    cpu.debugging.resumes = true;
    cpu.debugging.resumed = LinearRIP(cpu);
}

void SetDebugging(CPU& cpu, const kvm_guest_debug& request) {
    constexpr uint8_t kLengths[] = {1, 2, 8, 4};
    const auto has = [&](uint32_t control) {
        return (request.control & KVM_GUESTDBG_ENABLE) != 0 && (request.control & control) != 0;
    };
    Debugging wanted = {.steps = has(KVM_GUESTDBG_SINGLESTEP),
                        .holdsInterrupts = has(KVM_GUESTDBG_BLOCKIRQ),
                        .takesINT3 = has(KVM_GUESTDBG_USE_SW_BP)};
    const uint64_t dr7 = has(KVM_GUESTDBG_USE_HW_BP) ? request.arch.debugreg[7] : 0;
    for (unsigned point = 0; point < kPoints; point++) {
        const uint64_t fields = dr7 >> (16 + 4 * point);
        wanted.addresses[point] = request.arch.debugreg[point];
        wanted.bytes[point] = kLengths[fields >> 2 & 3];
        if ((dr7 >> 2 * point & 3) != 0) {
            uint8_t& points = (fields & 3) == 0   ? wanted.executed
                              : (fields & 3) == 1 ? wanted.written
                                                  : wanted.accessed;
            points |= 1 << point;
        }
    }
    wanted.resumes = cpu.debugging.resumes;
    wanted.resumed = cpu.debugging.resumed;
    wanted.stepped = wanted.steps && cpu.debugging.stepped;
    cpu.debugging = wanted;
    DropTranslations(cpu);
}

bool MayBreakAt(const Debugging& debugging, uintptr_t address) {
    bool may = false;
    ForEachPoint(debugging.executed, [&](unsigned point) {
        may |= (debugging.addresses[point] ^ address) % kPageSize == 0;
    });
    return may;
}

bool MeetsBreakpoint(CPU& cpu) {
    Debugging& debugging = cpu.debugging;
    const uint64_t rip = LinearRIP(cpu);
    if (debugging.resumes && rip == debugging.resumed) {
        debugging.resumes = false;
        return false;
    }
    ForEachPoint(debugging.executed, [&](unsigned point) {
        debugging.found |= uint64_t{debugging.addresses[point] == rip} << point;
    });
    cpu.leave |= debugging.found != 0;
    return debugging.found != 0;
}

void NoteAccess(CPU& cpu, uint64_t linear, unsigned bytes, Access access) {
    Debugging& debugging = cpu.debugging;
    ForEachPoint(PointsFor(debugging, access), [&](unsigned point) {
        const uint64_t start = debugging.addresses[point];
        if (start < linear + bytes && linear < start + debugging.bytes[point]) {
            debugging.found |= uint64_t{1} << point;
            cpu.leave = true;
        }
    });
}

void HideWatched(const Debugging& debugging, uint64_t page, DataTranslation* entry) {
    for (const Access access : {Access::Read, Access::Write}) {
        ForEachPoint(PointsFor(debugging, access), [&](unsigned point) {
            const uint64_t start = debugging.addresses[point];
            if (start < page + kPageSize && page < start + debugging.bytes[point]) {
                entry->tags[static_cast<size_t>(access)] = kNoPage;
            }
        });
    }
}

bool TakeDebugExit(CPU& cpu, kvm_run* run) {
    Debugging& debugging = cpu.debugging;
    if (std::exchange(debugging.stepped, false)) {
        debugging.found |= kDR6SingleStep;
    }
    const uint64_t found = std::exchange(debugging.found, 0);
    const bool foundINT3 = std::exchange(debugging.foundINT3, false);
    if (found == 0 && !foundINT3) {
        return false;
    }
    run->exit_reason = KVM_EXIT_DEBUG;
    run->debug.arch = {.exception = foundINT3 ? kBreakpoint : kDebug,
                       .pad = 0,
                       .pc = LinearRIP(cpu),
                       .dr6 = found | kDR6AlwaysSet,
                       .dr7 = kDR7AlwaysSet};
    return true;
}

}  // namespace soft
