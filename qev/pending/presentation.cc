// The host's windows, and who listens to changes of the screens: there are none.
#include "mks/main/swbvmdb.h"
#include "mks/swb/swbListeners.h"
#include "qev/pending/pending.h"

PENDING void SWBVmdb_SWBManageScreen(const SWBScreen&, uint32_t) {}
PENDING void SWBVmdbLegacyScreenChanged(const SWBScreen&, uint32_t) {}
PENDING void MKSVmdb_UpdateLocalConsole(const SWBWindow&, uint64_t, uint64_t) {}
PENDING void MKSVmdb_RemoveLocalConsole(const SWBWindow&) {}
PENDING std::optional<SWBOverlayBitmap> SWBVmdb_ReadWindowOverlayBitmap(uint32_t) {
    return std::nullopt;
}
