// What the MKS calls of its own parts that aren't built: grab, filters, tree database, screenshots,
// and GL.
#include "mks/main/mks.h"
#include "mks/input/mksGrab.h"
#include "mks/main/mksScreenShotMgr.h"
#include "mks/main/mksVmdb.h"
#include "mks/main/swbvmdb.h"
#include "mks/renderers/gl/glHost.h"
#include "qev/pending/pending.h"

PENDING void GLHost_MakeCurrent() {}
PENDING void GLHost_ReleaseCurrent() {}
PENDING void SWBVmdbSignalFence() {}

PENDING bool MKSScreenShotMgr_Queue(MKSScreenShotOf, MKSScreenShotDoneFn, void*) {
    LOG_PENDING_ONCE();
    return false;
}
PENDING void MKSScreenShotMgr_Serve() {}
PENDING std::vector<MKSScreenShot> MKSScreenShotMgr_Capture(MKSScreenShotOf) { return {}; }

PENDING std::string MKSVmdb_X11GetDisplay() { return {}; }
PENDING std::vector<MKSX11Auth> MKSVmdb_X11GetAuth() { return {}; }
PENDING void MKSVmdb_UpdateLEDs(uint32_t) {}
PENDING void MKSVmdb_NotifySVGALimits(const MKSScreenLimits&) {}

PENDING void MKSVmdb_UpdateGrabState(MKSGrabState) {}
PENDING void MKSVmdb_SetAttemptDnDUngrab(miPoint) {}
PENDING void MKSVmdb_OnGHDnDUngrab() {}
PENDING std::string MKSVmdb_AddConnection(const MKSConsoleInfo&) { return {}; }
PENDING void MKSVmdb_RemoveConnection(const std::string&) {}
PENDING void MKSVmdb_UpdateConnectionLastInputTime(const std::string&, int64_t) {}
PENDING void MKSVmdb_SetListeningForConnections(bool) {}
PENDING void MKSVmdb_NotifyVNCConfig(bool, const MKSVNCSettings&, int) {}
