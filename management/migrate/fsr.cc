// Handing the machine over to a new process on this host. The two processes would have to tell each
// other when the state is saved and when it runs again, and have no channel for that: so none is
// started, and a hot-plug that asks for it suspends and resumes in this process.
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "qev/calls/disk.h"
#include "qev/checkpoint/migrate.h"

namespace {

FSRRole role = FSRRole::None;

}  // namespace

bool FSR_Start(FSRDoneFn, void*) {
    Log("FSRSRC: there is no channel to a second process.\n");
    return false;
}

void FSR_SetRole(FSRRole newRole) { role = newRole; }
bool FSR_IsSource() { return role == FSRRole::Source; }
bool FSR_IsDestination() { return role == FSRRole::Destination; }

void FSR_SourceDone() {
    if (FSR_IsSource()) {
        Disk_CloseAll();
        role = FSRRole::None;
    }
}

// A process that was started to take a machine over would read a state that isn't complete.
bool FSR_WaitForSource() {
    if (ConfigDB_GetInt32(0, "checkpoint.fastSuspResID") == 0) {
        return true;
    }
    Warning("FSRDST: SRC qev took too long to suspend. Aborting.\n");
    return false;
}
