// "QevSimple", the manager through which the files of the machine's disks are opened.
//
// It forwards everything to the manager that "aiomgr.simple" names. A transfer that fails is tried
// again, and then the user is asked: whoever frees space on a full file system or plugs a medium
// back in loses no write. What the host hadn't saved when the medium went is the exception, and
// fails the guest's next flush. The manager serves from the power-on of "QEVAIOManager" to its
// power-off.
#pragma once

#include "lib/aiomgr/aioMgrInterface.h"

extern const AIOMgrInterface gQevSimpleAIOMgr;

// False for a while after the user was asked to bring a medium back: a USB disk that appears then
// is meant for the host. Any thread.
bool QevAIOMgr_MayConnectUSB();
