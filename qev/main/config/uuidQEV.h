// Who the machine is: the UUID in its firmware tables, and where its file was when it last ran.
//
// A machine whose file has been moved keeps its UUID; one whose file has been copied needs a new
// one. At power-on the module compares "uuid.location" with where the file is now, and finds out
// which it was: from "uuid.action" or from the user. Texts of UUIDs have the spaced form.
//
// Main thread, while the machine is powered on, unless a call says otherwise.
#pragma once

#include <optional>

#include "lib/uuid/uuid.h"

// The UUID that the guest sees. Empty until the module has powered on, and while the state of a
// suspended machine, which brings its own, isn't restored yet. Any thread.
std::optional<UUID> UUIDQEV_GetValidBiosUUID();
// That of the configuration, "uuid.bios". Empty as well when it isn't a UUID.
std::optional<UUID> UUIDQEV_GetBiosUUID();
// The user has said at this power-on that the machine is a copy.
bool UUIDQEV_WasCopied();

// Set "vc.uuid", given by a management server, or remove it with null, and write the machine's
// file. The second publishes the fields as well.
void UUIDQEV_SetVcUUID(const char* text);
void UUIDQEV_SetVcUUIDAndPublish(const char* text);
