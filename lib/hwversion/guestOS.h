// Guest operating systems: their numbers, configuration names, families and display names.
//
// Everything that treats guests differently works on a GuestOSId. The systems and their names stand
// in guestOS.def. The calls are pure functions; any thread may call.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>

enum GuestOSId : uint32_t {
#define GUEST_OS(number, constant, displayName) GUEST_OS_##constant = number,
#define GUEST_OS_NAME(name, constant)
#include "lib/hwversion/guestOS.def"
#undef GUEST_OS
#undef GUEST_OS_NAME

    GUEST_OS_NOT_SET = 0x4FFF,      // no name was given
    GUEST_OS_UNKNOWN = 0xFFFFFFFF,  // the name isn't in the table
};

struct GuestOSName {
    const char* name;
    GuestOSId id;
};
extern const std::span<const GuestOSName> guestOSList;

// The system that "guestOS" or "hint.guestOS" names, without regard to case; GUEST_OS_NOT_SET for
// null, GUEST_OS_UNKNOWN for a name that isn't in the table.
GuestOSId GuestOS_FromName(const char* name);

// The name for people, localised; "Unknown" for every other number.
std::string GuestOS_GetDisplayName(GuestOSId id);

// Whether the list holds the system or GUEST_OS_ANY, which stands for every number, known or not.
bool GuestOS_IsOneOf(GuestOSId id, std::initializer_list<GuestOSId> list);
// The same for the lists in tables of settings: they end at the first 0, at most 64 entries long.
bool GuestOS_InList(GuestOSId id, std::span<const GuestOSId> list);

// --- Families ---

bool GuestOS_IsWindows(GuestOSId id);  // from Windows 95 on
bool GuestOS_IsWindows32(GuestOSId id);
bool GuestOS_IsWindows64(GuestOSId id);
bool GuestOS_IsWin9x(GuestOSId id);  // 95, 98 and Me
bool GuestOS_IsWinNT4(GuestOSId id);
bool GuestOS_IsWinNT(GuestOSId id);  // NT 4 and everything after it but Me
bool GuestOS_IsWinNT32(GuestOSId id);
bool GuestOS_IsWin2000(GuestOSId id);
bool GuestOS_IsWin2000OrHigher(GuestOSId id);
bool GuestOS_IsWinXP(GuestOSId id);
bool GuestOS_IsWinXPOrHigher(GuestOSId id);
bool GuestOS_IsWinNet(GuestOSId id);    // Server 2003
bool GuestOS_IsLonghorn(GuestOSId id);  // Server 2008
bool GuestOS_IsVista(GuestOSId id);
bool GuestOS_IsVistaOrHigher(GuestOSId id);  // with Server 2008 and Hyper-V
bool GuestOS_IsWin7(GuestOSId id);
bool GuestOS_IsWin2008R2(GuestOSId id);
bool GuestOS_IsWin7OrHigher(GuestOSId id);  // from here on without Hyper-V
bool GuestOS_IsWin8(GuestOSId id);
bool GuestOS_IsWin8Server(GuestOSId id);
bool GuestOS_IsWin8OrHigher(GuestOSId id);
bool GuestOS_IsWin10(GuestOSId id);
bool GuestOS_IsWin10Server(GuestOSId id);
bool GuestOS_IsWin10OrHigher(GuestOSId id);
bool GuestOS_IsHyperV(GuestOSId id);
bool GuestOS_IsOS2(GuestOSId id);  // with eComStation
bool GuestOS_IsEComStation(GuestOSId id);
bool GuestOS_IsEComStation2(GuestOSId id);
bool GuestOS_IsLinux(GuestOSId id);  // with ZUL kernel 4, without the later ones
bool GuestOS_IsLinux64(GuestOSId id);
bool GuestOS_IsFreeBSD(GuestOSId id);
bool GuestOS_IsSolaris(GuestOSId id);
bool GuestOS_IsSolaris32(GuestOSId id);
bool GuestOS_IsDarwin(GuestOSId id);
bool GuestOS_IsDarwin13OrHigher(GuestOSId id);  // OS X 10.9
bool GuestOS_IsDarwin15OrHigher(GuestOSId id);  // OS X 10.11
bool GuestOS_IsNetware(GuestOSId id);
bool GuestOS_IsZULkernel(GuestOSId id);
bool GuestOS_IsZULkernel4(GuestOSId id);
bool GuestOS_IsZULkernel5(GuestOSId id);
bool GuestOS_Is64Bit(GuestOSId id);  // of every family
