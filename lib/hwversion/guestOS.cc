/*
 * Maps configuration names to guest numbers and guest numbers to display names, and tells which
 * family a number belongs to. Two constant tables are expanded from the same guestOS.def, each
 * time with one of the two macros left empty, so they stay in step with the enum in the header.
 * The lookups walk these tables from the top and stop at the first match. The family tests don't
 * use the tables: they compare numbers with inclusive ranges, so they depend on the order in which
 * guestOS.def numbers the systems.
 */
#include "lib/hwversion/guestOS.h"

#include <strings.h>

#include <algorithm>

#include "lib/user/msg.h"

namespace {

// Several names can lead to one constant, and a name needn't resemble its constant: "ubuntu-64"
// gives GUEST_OS_LINUX26_64.
constexpr GuestOSName kNames[] = {
#define GUEST_OS(number, constant, displayName)
#define GUEST_OS_NAME(name, constant) {name, GUEST_OS_##constant},
#include "lib/hwversion/guestOS.def"
#undef GUEST_OS
#undef GUEST_OS_NAME
};

// GUEST_OS_NOT_SET and GUEST_OS_UNKNOWN are added by the enum itself and not by guestOS.def, so
// they have no row here.
constexpr struct {
    GuestOSId id;
    const char* displayName;
} kSystems[] = {
#define GUEST_OS(number, constant, displayName) {GUEST_OS_##constant, displayName},
#define GUEST_OS_NAME(name, constant)
#include "lib/hwversion/guestOS.def"
#undef GUEST_OS
#undef GUEST_OS_NAME
};

// Bounds the walk through a list that has no closing 0: entry 63 is still read, entry 64 isn't.
constexpr size_t kMaxListLength = 64;

// One system, or a row of neighbours in guestOS.def.
struct Range {
    // Implicit on purpose of the lists below: a single system can stand in braces next to pairs,
    // as in GuestOS_IsWinNT32.
    constexpr Range(GuestOSId only) : first(only), last(only) {}
    // Both ends belong to the range. If `from` had the higher number, the range would match
    // nothing.
    constexpr Range(GuestOSId from, GuestOSId to) : first(from), last(to) {}

    GuestOSId first;
    GuestOSId last;
};

// Mind the braces in the callers: {{A, B}} is one range from A to B, while {A, B} is just the two
// systems A and B.
bool IsIn(GuestOSId id, std::initializer_list<Range> family) {
    return std::any_of(family.begin(), family.end(),
                       [id](const Range& range) { return range.first <= id && id <= range.last; });
}

}  // namespace

// Initialised at compile time, so static initialisers in other places can already read it.
constinit const std::span<const GuestOSName> guestOSList = kNames;

GuestOSId GuestOS_FromName(const char* name) {
    // strcasecmp can't take a null pointer, so this has to come before the search.
    if (name == nullptr) {
        return GUEST_OS_NOT_SET;
    }
    for (const GuestOSName& row : kNames) {
        if (strcasecmp(row.name, name) == 0) {
            return row.id;
        }
    }
    return GUEST_OS_UNKNOWN;
}

std::string GuestOS_GetDisplayName(GuestOSId id) {
    for (const auto& system : kSystems) {
        if (system.id == id) {
            return Msg_LocalizeString(system.displayName);
        }
    }
    // Reached for each number without a row, which includes GUEST_OS_NOT_SET and GUEST_OS_UNKNOWN.
    return Msg_LocalizeString("@&!*@*@(button.guestUnknown)Unknown");
}

// GUEST_OS_ANY is a wildcard only inside the list, not as `id`. A 0 doesn't end this list, and an
// empty list gives false.
bool GuestOS_IsOneOf(GuestOSId id, std::initializer_list<GuestOSId> list) {
    return std::any_of(list.begin(), list.end(),
                       [id](GuestOSId other) { return other == id || other == GUEST_OS_ANY; });
}

bool GuestOS_InList(GuestOSId id, std::span<const GuestOSId> list) {
    // The minimum keeps first() within the span, which it must not exceed: 2 entries give 2, 65
    // give 64.
    for (GuestOSId other : list.first(std::min(list.size(), kMaxListLength))) {
        // Checked before the match, so an `id` of 0 is never found, and a GUEST_OS_ANY behind the
        // 0 has no effect.
        if (other == 0) {
            return false;
        }
        if (other == id || other == GUEST_OS_ANY) {
            return true;
        }
    }
    return false;
}

bool GuestOS_IsWindows(GuestOSId id) { return IsIn(id, {{GUEST_OS_WIN95, GUEST_OS_HYPERV}}); }
bool GuestOS_IsWindows32(GuestOSId id) { return GuestOS_IsWin9x(id) || GuestOS_IsWinNT32(id); }
// Found by subtraction: whatever lies in the Windows range and isn't known as 32-bit counts as
// 64-bit, Hyper-V included. A new 32-bit Windows must therefore be added to GuestOS_IsWinNT32, or
// it turns up here.
bool GuestOS_IsWindows64(GuestOSId id) { return GuestOS_IsWindows(id) && !GuestOS_IsWindows32(id); }
bool GuestOS_IsWin9x(GuestOSId id) { return IsIn(id, {{GUEST_OS_WIN95, GUEST_OS_WINME}}); }
bool GuestOS_IsWinNT4(GuestOSId id) { return id == GUEST_OS_WINNT; }
bool GuestOS_IsWinNT(GuestOSId id) { return IsIn(id, {{GUEST_OS_WINNT, GUEST_OS_HYPERV}}); }
bool GuestOS_IsWinNT32(GuestOSId id) {
    // Only the systems up to XP form a range. From GUEST_OS_WINNET on they are named singly,
    // because a range would take in 64-bit editions such as GUEST_OS_WINNET_64.
    return IsIn(id, {{GUEST_OS_WINNT, GUEST_OS_WINXP},
                     GUEST_OS_WINNET,
                     GUEST_OS_LONGHORN,
                     GUEST_OS_VISTA,
                     GUEST_OS_WIN7,
                     GUEST_OS_WIN8,
                     GUEST_OS_WIN10});
}
bool GuestOS_IsWin2000(GuestOSId id) { return id == GUEST_OS_WIN2000; }
bool GuestOS_IsWin2000OrHigher(GuestOSId id) {
    return IsIn(id, {{GUEST_OS_WIN2000, GUEST_OS_HYPERV}});
}
bool GuestOS_IsWinXP(GuestOSId id) { return IsIn(id, {{GUEST_OS_WINXP, GUEST_OS_WINXP_64}}); }
bool GuestOS_IsWinXPOrHigher(GuestOSId id) { return IsIn(id, {{GUEST_OS_WINXP, GUEST_OS_HYPERV}}); }
bool GuestOS_IsWinNet(GuestOSId id) { return IsIn(id, {{GUEST_OS_WINNET, GUEST_OS_WINNET_64}}); }
bool GuestOS_IsLonghorn(GuestOSId id) {
    return IsIn(id, {{GUEST_OS_LONGHORN, GUEST_OS_LONGHORN_64}});
}
bool GuestOS_IsVista(GuestOSId id) { return IsIn(id, {{GUEST_OS_VISTA, GUEST_OS_VISTA_64}}); }
bool GuestOS_IsVistaOrHigher(GuestOSId id) {
    return IsIn(id, {{GUEST_OS_LONGHORN, GUEST_OS_HYPERV}});
}
bool GuestOS_IsWin7(GuestOSId id) { return IsIn(id, {{GUEST_OS_WIN7, GUEST_OS_WIN7_64}}); }
bool GuestOS_IsWin2008R2(GuestOSId id) { return id == GUEST_OS_WIN2008R2_64; }
bool GuestOS_IsWin7OrHigher(GuestOSId id) {
    // A Windows numbered after GUEST_OS_WIN10_SERVER_64 is left out until this end is moved, here
    // as well as in GuestOS_IsWin8OrHigher and GuestOS_IsWin10OrHigher.
    return IsIn(id, {{GUEST_OS_WIN7, GUEST_OS_WIN10_SERVER_64}});
}
bool GuestOS_IsWin8(GuestOSId id) { return IsIn(id, {{GUEST_OS_WIN8, GUEST_OS_WIN8_64}}); }
bool GuestOS_IsWin8Server(GuestOSId id) { return id == GUEST_OS_WIN8_SERVER_64; }
bool GuestOS_IsWin8OrHigher(GuestOSId id) {
    return IsIn(id, {{GUEST_OS_WIN8, GUEST_OS_WIN10_SERVER_64}});
}
bool GuestOS_IsWin10(GuestOSId id) { return IsIn(id, {{GUEST_OS_WIN10, GUEST_OS_WIN10_64}}); }
bool GuestOS_IsWin10Server(GuestOSId id) { return id == GUEST_OS_WIN10_SERVER_64; }
bool GuestOS_IsWin10OrHigher(GuestOSId id) {
    return IsIn(id, {{GUEST_OS_WIN10, GUEST_OS_WIN10_SERVER_64}});
}
bool GuestOS_IsHyperV(GuestOSId id) { return id == GUEST_OS_HYPERV; }
bool GuestOS_IsOS2(GuestOSId id) { return IsIn(id, {{GUEST_OS_OS2, GUEST_OS_ECOMSTATION2}}); }
bool GuestOS_IsEComStation(GuestOSId id) {
    return IsIn(id, {{GUEST_OS_ECOMSTATION, GUEST_OS_ECOMSTATION2}});
}
bool GuestOS_IsEComStation2(GuestOSId id) { return id == GUEST_OS_ECOMSTATION2; }
bool GuestOS_IsLinux(GuestOSId id) {
    // ZUL kernel 4 is also in GuestOS_IsZULkernel, so the two families overlap. Code that treats
    // them differently must ask for the narrower one first.
    return IsIn(id, {{GUEST_OS_LINUX24, GUEST_OS_OTHER_LINUX_64},
                     {GUEST_OS_UBUNTU, GUEST_OS_RHEL_64},
                     GUEST_OS_ZULKERNEL4,
                     {GUEST_OS_GLIMRA_64, GUEST_OS_AMAZONLINUX2_64}});
}
bool GuestOS_IsLinux64(GuestOSId id) {
    // Picked by hand from the systems of GuestOS_IsLinux. A new 64-bit Linux outside these ranges
    // must be added here, or GuestOS_Is64Bit returns false for it.
    return IsIn(id, {GUEST_OS_LINUX24_64,
                     GUEST_OS_LINUX26_64,
                     GUEST_OS_LINUX3X_64,
                     GUEST_OS_LINUX4X_64,
                     GUEST_OS_OTHER_LINUX_64,
                     GUEST_OS_DEBIAN_64,
                     GUEST_OS_RHEL_64,
                     GUEST_OS_GLIMRA_64,
                     GUEST_OS_ORACLE_64,
                     {GUEST_OS_ORACLE6_64, GUEST_OS_ORACLE8_64},
                     GUEST_OS_CENTOS_64,
                     {GUEST_OS_CENTOS6_64, GUEST_OS_AMAZONLINUX2_64}});
}
bool GuestOS_IsFreeBSD(GuestOSId id) {
    return IsIn(id, {{GUEST_OS_FREEBSD, GUEST_OS_FREEBSD12_64}});
}
bool GuestOS_IsSolaris(GuestOSId id) {
    return IsIn(id, {{GUEST_OS_SOLARIS67, GUEST_OS_SOLARIS11_64}});
}
// Relies on the Solaris range in GuestOS_Is64Bit, which starts at GUEST_OS_SOLARIS10_64.
bool GuestOS_IsSolaris32(GuestOSId id) { return GuestOS_IsSolaris(id) && !GuestOS_Is64Bit(id); }
bool GuestOS_IsDarwin(GuestOSId id) { return IsIn(id, {{GUEST_OS_DARWIN9, GUEST_OS_DARWIN18_64}}); }
bool GuestOS_IsDarwin13OrHigher(GuestOSId id) {
    return IsIn(id, {{GUEST_OS_DARWIN13_64, GUEST_OS_DARWIN18_64}});
}
bool GuestOS_IsDarwin15OrHigher(GuestOSId id) {
    return IsIn(id, {{GUEST_OS_DARWIN15_64, GUEST_OS_DARWIN18_64}});
}
bool GuestOS_IsNetware(GuestOSId id) { return IsIn(id, {{GUEST_OS_NETWARE4, GUEST_OS_NETWARE6}}); }
bool GuestOS_IsZULkernel(GuestOSId id) {
    return IsIn(id, {{GUEST_OS_ZULKERNEL4, GUEST_OS_ZULKERNEL7}});
}
bool GuestOS_IsZULkernel4(GuestOSId id) { return id == GUEST_OS_ZULKERNEL4; }
bool GuestOS_IsZULkernel5(GuestOSId id) { return id == GUEST_OS_ZULKERNEL5; }
bool GuestOS_Is64Bit(GuestOSId id) {
    // False doesn't prove a 32-bit guest: a number that is in none of these lists gives false too.
    return GuestOS_IsWindows64(id) || GuestOS_IsLinux64(id) ||
           IsIn(id, {GUEST_OS_OTHER_64,
                     GUEST_OS_FREEBSD_64,
                     GUEST_OS_FREEBSD11_64,
                     GUEST_OS_FREEBSD12_64,
                     {GUEST_OS_SOLARIS10_64, GUEST_OS_SOLARIS11_64},
                     GUEST_OS_DARWIN9_64,
                     GUEST_OS_DARWIN10_64,
                     {GUEST_OS_DARWIN11_64, GUEST_OS_DARWIN18_64},
                     {GUEST_OS_ZULKERNEL4, GUEST_OS_ZULKERNEL7}});
}
