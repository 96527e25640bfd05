// What the adapter offers its guest in 3D: 250 capabilities (lib/svga/svga3dCaps.h).
//
// At power-on they follow from what the renderer can do, within the adapter's own limits and those
// of the machine's compatibility level, which its virtual hardware version chooses. So a guest sees
// the same on every host that is good enough. A restored machine has what its checkpoint says, as
// far as this host has as much.
//
// With the user lock held, unless said otherwise.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "lib/svga/svga3dCaps.h"
#include "lib/svga/svga3dLimits.h"

struct SVGA3dGuestCaps {
    SVGA3dCaps host;              // the renderer's, within the adapter's limits
    SVGA3dCaps guest;             // SVGA3d_GetDevCap reads them
    SVGA3dCapSet covered;         // of the guest's: those that its level knows
    SVGA3dFormatSupport formats;  // how the guest may use each format
};
extern SVGA3dGuestCaps svga3dGuestCaps;

// At power-on, when the renderers are known. A machine that is restored has no guest capabilities
// yet. Takes SVGA_CAP_3D away from the adapter when the renderer has no 3D. A renderer whose
// capabilities contradict each other ends the process.
void SVGA3dCaps_Init();
void SVGA3dCaps_Exit();

// Makes the guest's capabilities from the host's, all that depends on them, and the registers that
// limit screen targets.
void SVGA3dCaps_ApplyCompatLevel();

// After other changes to `guest`, or to the capability register: how formats may be used.
void SVGA3dCaps_DeriveFormatSets();

// Restored capabilities: takes away what this host lacks, and then derives the sets. False if that
// was anything.
[[nodiscard]] bool SVGA3dCaps_ClampToHost();

// Levels are 1 to 7. The requested one is 0 while guests may see more than their level promises.
// Any thread.
uint32_t SVGA3dCaps_ConfiguredLevel();
uint32_t SVGA3dCaps_RequestedLevel();
uint32_t SVGA3dCaps_LevelCount();  // capabilities that guests of the configured level know

// What a level promises; 8: the most that any guest is offered.
SVGA3dCaps SVGA3dCaps_OfLevel(uint32_t level);
inline constexpr uint32_t kSVGA3dLimitLevel = 8;

// ---- Records -----------------------------------------------------------------------------------

// Capabilities as guests and checkpoints hold them: see SVGA3dCaps_ParseBlock.
inline constexpr uint32_t kSVGA3dCapsRecord = 0x100;  // types of such records: to 0x1FF
inline constexpr uint32_t kSVGA3dCapsRecordLast = 0x1FF;
inline constexpr uint32_t kSVGA3dCapsRecordHeader = 2;  // words
inline constexpr uint32_t kSVGA3dCapsRecordMaxWords = kSVGA3dCapsRecordHeader + 2 * kSVGA3dCaps;

// The guest's capabilities in the order of their indexes: those in `which`, or all.
std::vector<uint32_t> SVGA3dCaps_BuildRecord(const SVGA3dCapSet* which);

// The words for the area in the FIFO from SVGA_FIFO_3D_CAPS on: as many capabilities as it takes,
// and the 0 that ends the list of records.
std::vector<uint32_t> SVGA3dCaps_FifoRecord();
