// What a machine has got since it was last run from the file to which it moves.
#pragma once

#include "qev/migrate/migrateSpec.h"

struct MsgList;

// Adds the devices that only the source's file has to this one, and gives it the source's memory
// and processors. All else stays as it is. False, with a reason and nothing changed, where the two
// files name different disks, or where a disk can't be reached.
//
// Main thread, without a machine.
[[nodiscard]] bool MigrateDevices_TakeOver(const MigrateSpec& spec, MsgList* messages);
