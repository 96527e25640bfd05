// The guest's main memory: its size, and where the guest sees it.
//
// Main memory is region 1 of the guest-physical map (vmcore/memory/physMem.h). A page
// number counts within that region, without gaps; a PPN is a guest-physical page. Up to two holes
// split the memory into pieces, which are called regions here, too.
//
//     mainMem        size, power-on and power-off
//     layout         regions and holes
//     backing        the choice of the host file that holds the pages
//     pageFile       that file and its mapping
//     spaceMonitor   the free space that it needs
//     pages          handing pages out, and what is known about each
//     memCheckpoint  the group "memory"
//     imageFile      the memory file of a checkpoint
//     lazyIo         saving and restoring while the guest runs
//     faultTrap      stopping the guest at pages that those haven't reached yet
//
// The calls that lower layers make are defined in qev/calls/mainMem.h.
#pragma once

#include <cstdint>

#include "qev/calls/mainMem.h"
#include "vmcore/sharedArea.h"

inline constexpr uint64_t kMainMemPagesPerMB = 256;

enum class MainMemHoleKind : int {
    PCI = 0,             // ends at 4 GiB
    HyperTransport = 1,  // by default from 1012 GiB to 1 TiB
};

struct MainMemHole {
    uint64_t firstPPN;
    uint64_t numPages;
};
inline constexpr MainMemHole kMainMemNoHole = {UINT64_MAX, 0};

// The hole that memory meets when it reaches up to, but not including, `topPPN`. Any thread.
MainMemHole MainMem_GetHole(MainMemHoleKind kind, uint64_t topPPN);

// Places the memory anew after the PCI hole has moved. Main thread, or a virtual CPU's while the
// firmware starts.
void MainMem_Relayout();

struct MainMemShared {
    uint64_t lastAddress;
    uint64_t numPages;
    uint32_t region;
    uint32_t numHoles;
    MainMemHole holes[2];
};
static_assert(sizeof(MainMemShared) == 56);
inline constexpr SharedPerVM<MainMemShared> kSharedMainMem{"mainMem"};
