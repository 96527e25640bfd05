/*
 * Replaces what the guest sees behind BAR 1 with pages listed in a memory object. Enable and
 * SetMob record the object's id, and SVGAGart_Remap does the work: it copies the list, translates
 * each number and installs the result. It has to run again whenever the list or memory changes, as
 * the installed pages are a snapshot.
 */
#include "devices/svga/memory/svgaGart.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/svgaPci.h"
#include "devices/svga/svgaShared.h"
#include "lib/misc/page.h"
#include "lib/svga/svga3dSurface.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr uint32_t kMaxPages = 0x8000;

uint32_t gartMob = kSVGA3dNoId;

// The page behind a place in the GART.
uint64_t Translate(uint64_t page) {
    // Bad numbers become empty places, so one of them doesn't spoil the rest.
    const bool isPage = page <= UINT32_MAX && PhysMem_ArePagesValid(&page, 1);
    const uint64_t bpn =
        isPage ? PhysMem_GPPNToBPN(page, PHYSMEM_READ_WRITE, svgaUser.requester) : 0;
    return bpn != 0 ? bpn : kPhysMemNoBPN;
}

}  // namespace

uint32_t SVGAGart_GetMob() { return gartMob; }

uint32_t SVGAGart_GetMaxPages() {
    return std::min(kMaxPages, static_cast<uint32_t>(SVGAPci_GetFrameBufferWindow() / kPageSize));
}

void SVGAGart_SetMob(uint32_t mobid) { gartMob = mobid; }

void SVGAGart_Enable(uint32_t mobid) {
    gartMob = mobid;
    SVGAGart_Remap();
}

void SVGAGart_Disable() {
    if (gartMob != kSVGA3dNoId) {
        gartMob = kSVGA3dNoId;
        PhysMem_RemoveGart();
    }
}

void SVGAGart_Remap() {
    if (gartMob == kSVGA3dNoId) {
        return;
    }
    // The id is kept, so a later Remap brings the GART back.
    if (svgaUser.shared->memoryEnabled == 0) {
        return PhysMem_RemoveGart();
    }
    // Places beyond the object's end, or all if it can't be mapped, stay empty.
    std::vector<uint64_t> pages(SVGAGart_GetMaxPages(), kPhysMemNoBPN);
    if (const SVGAMobMapping mob = SVGAMob_Map(gartMob, SVGA_MOB_READ)) {
        const size_t count = std::min<size_t>(pages.size(), mob.Size() / sizeof(uint64_t));
        memcpy(pages.data(), mob.Data(), count * sizeof(uint64_t));
        std::transform(pages.begin(), pages.begin() + static_cast<ptrdiff_t>(count), pages.begin(),
                       Translate);
    }
    PhysMem_SetGart(svgaUser.shared->Get(SVGA_REG_FB_START) >> kPageShift, pages, 0,
                    PHYSMEM_PRIORITY_DEVICE + 1);
}
