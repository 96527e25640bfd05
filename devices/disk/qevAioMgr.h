// "QevSimple", the manager through which the files of the machine's disks are opened.
//
// It forwards everything to the manager that "aiomgr.simple" names. A transfer that fails is tried
// again, and then the user is asked: whoever frees space on a full file system or plugs a medium
// back in loses no write. What the host hadn't saved when the medium went is the exception, and
// fails the guest's next flush. The manager serves from the power-on of "QEVAIOManager" to its
// power-off.
//
// A write to a hard disk that the host has no room for isn't held back here, where others may be
// waiting for it: it ends with FIO_DEVICE_FULL, and is repeated by who has made it (diskRoom.cc).
#pragma once

#include <optional>
#include <string>

#include "lib/aiomgr/aioMgrInterface.h"

extern const AIOMgrInterface gQevSimpleAIOMgr;

// One of the disks' open files that couldn't be opened again under its name: it has been moved or
// replaced, or its medium is away. Empty when there is none. Main thread.
std::optional<std::string> QevAIOMgr_FindLostFile();

// The question about a full host: the disk's path, an error, the path, and the labels of
// Msg_RetryAbortButtons. Its default answer is the first.
inline constexpr char kHostIsFullQuestion[] =
    "@&!*@*@(msg.qevaiomgr.retryabort.diskfull)The operation on the file \"%s\" failed (%s).\nThe "
    "file system where disk \"%s\" resides is full.\nSelect %s to attempt the operation again.\n"
    "Select %s to end the session.\n";

// False for a while after the user was asked to bring a medium back: a USB disk that appears then
// is meant for the host. Any thread.
bool QevAIOMgr_MayConnectUSB();
