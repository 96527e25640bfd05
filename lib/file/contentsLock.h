// A further way to open a file (FileIOFlags in fileIO.h), for those of virtual disks.
//
// The lock of FIO_LOCKFILE belongs to a name, and a file may have several: hard links. This one
// belongs to the file itself and to the open descriptor, and ends with it. Writers have it for
// themselves, readers share it. It isn't waited for: the open fails with FIO_LOCK_FAILED.
//
// It is for regular files of this host only. A file server may have no such locks, or take long to
// say so.
#pragma once

#include <cstdint>

inline constexpr uint32_t FIO_LOCK_CONTENTS = 0x400000;
